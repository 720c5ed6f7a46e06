// Describes how bindings and device names depend on the type of the driver. GetDriverType returns the type of a port's
// driver. On Linux, this is LINUX_UP_TO_7 or LINUX_FROM_8.
#pragma once

#include <cstdint>

enum class Bindings {
    None,
    InDriver,  // the driver library lists and adds bindings
    TargetMode,
};

// How the operating system builds a target's device name. In the examples, PORT is the name of the local port, 0 is the
// SCSI bus number, and 3 is the SCSI target number.
enum class TargetNameFormat {
    None,
    Appended,    // "PORT0,3"
    DiskNode,    // "PORT/sd@0,3"
    DeviceTree,  // a path in sysfs, below the port's SCSI host
};

struct DriverTraits {
    uint32_t type;
    Bindings bindings;
    TargetNameFormat targetNameFormat;
    uint32_t maxTarget;  // highest SCSI target number
    bool hasSeveralBuses;
    bool reportsLunNames;  // the HBA API reports the device names of LUNs
};

// Returns null for an unknown type.
const DriverTraits* findDriverTraits(uint32_t type);
inline Bindings getBindingSupportOfDriver(uint32_t type)
{
    const DriverTraits* traits = findDriverTraits(type);
    return traits ? traits->bindings : Bindings::None;
}
