// The remote ports that a simulated port finds in the fabric: storage systems with their LUNs and NVMe namespaces, and
// other hosts. By default, a Fibre Channel port finds two storage ports with two disks each. A scenario can change this
// for one port, or for all ports in its [host] section:
//
//     targets = 40                      number of targets
//     target.KEY = VALUE                a value for all targets
//     target.3.KEY = VALUE              a value for the fourth target
//     target.3.lun.0.KEY = VALUE        a value for its first LUN
//     target.3.namespace.0.KEY = VALUE  a value for its first NVMe namespace
//
// Keys of a target are wwpn, wwnn, fc-id, name (the symbolic name at the name server), luns (number of LUNs), nqn
// (makes the target an NVMe subsystem) and namespaces (number of namespaces). Keys of a LUN or namespace are number,
// blocks, block-size, type (SCSI device type), vendor and product.
//
// Virtual ports find the same targets as their port. With "virtual.targets = 3", they find 3 other targets instead,
// whose keys also begin with "virtual.", for example "virtual.target.0.luns".
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "simulation/adapters/Store.h"

namespace sim {

inline constexpr size_t MAX_TARGETS = 256;
inline constexpr size_t MAX_LUNS = 4096;  // total number for all targets of a port

inline constexpr uint8_t SCSI_DISK = 0;  // a value of Lun::type

// A SCSI logical unit or an NVMe namespace.
struct Lun {
    uint32_t number;  // LUN, or ID of the namespace
    uint8_t isNamespace;
    uint8_t type;  // SCSI device type: SCSI_DISK, 1 for a tape, 13 for an enclosure
    uint32_t blockSize;
    uint64_t blocks;
    char vendor[9];
    char product[17];
    char deviceName[16];  // the name of the disk in the operating system, such as "sdb"; set when the target is added
};

struct Target {
    uint8_t wwpn[8];
    uint8_t wwnn[8];
    uint32_t fcId;
    char name[256];
    char nqn[224];  // empty if the target is not an NVMe subsystem

    // These members are set when the target is added.
    uint32_t number;  // number of the remote port in sysfs
    int32_t scsiId;   // target number on the SCSI bus of the port; -1 if the target has no LUNs or is not mapped
    uint32_t firstLun;
    uint32_t lunCount;
    bool isOfVirtualPorts;  // true if only virtual ports find the target
};

// Returns the targets that the port finds now. There are none while its link is down. Keep the port locked as long as
// you use the targets or LUNs.
std::span<Target> targets(Port& port);
std::span<Lun> luns(Port& port, const Target& target);
bool hasScsiLuns(std::span<const Lun> luns);  // returns false if there are only NVMe namespaces
Target* findTarget(Port& port, const uint8_t wwpn[8]);
// These functions return the targets that an initiator finds. `initiator` is the WWPN of the port, or of one of its
// virtual ports.
std::span<Target> targetsSeenBy(Port& port, const uint8_t initiator[8]);
Target* findTargetSeenBy(Port& port, const uint8_t initiator[8], const uint8_t wwpn[8]);

// addTarget() returns false if the port already has a target with this name, or cannot have more targets.
// removeTarget() returns false if the target does not exist.
bool addTarget(Port& port, const Target& target, const std::vector<Lun>& luns);
bool removeTarget(Port& port, const uint8_t wwpn[8]);
// Assigns the numbers on the SCSI bus again, as the driver does when it is loaded. Targets without a binding get the
// lowest free numbers, or none if the driver parameter automap is 0.
void assignTargetNumbers(Port& port);

}  // namespace sim
