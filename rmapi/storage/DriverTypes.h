// What bindings and device names are like with a type of driver (GetDriverType). On Linux there are the types 4 and 5.
#pragma once

#include <cstdint>

enum class Bindings {
    None,
    InDriver,  // the driver library lists and adds them
    TargetMode,
};

// How the operating system names a target, after the name of the port.
enum class TargetNames {
    None,
    Appended,    // "PORT0,3"
    DiskNode,    // "PORT/sd@0,3"
    DeviceTree,  // below the port's SCSI host in sysfs
};

struct DriverTraits {
    uint32_t type;
    Bindings bindings;
    TargetNames targetNames;
    uint32_t lastTarget;  // SCSI target number
    bool manyBuses;
    bool mapsLuns;  // the HBA API tells the LUNs' device names
};

// Null for a type without any of it.
const DriverTraits* driverTraits(uint32_t type);
inline Bindings bindingsOf(uint32_t type)
{
    const DriverTraits* traits = driverTraits(type);
    return traits ? traits->bindings : Bindings::None;
}
