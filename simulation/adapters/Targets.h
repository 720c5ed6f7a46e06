// The remote ports that a port of the simulated host sees in its fabric: storage with its LUNs and NVMe namespaces, and
// other hosts. The HBA API lists them, sysfs shows them, and the SCSI commands of both libraries are answered by them
// (see Scsi.h).
//
// Without a word from the scenario a Fibre Channel port sees two storage ports with two disks each. A scenario changes
// that by keys of a port, or in its [host] section for all ports:
//
//     targets = 40              how many
//     target.KEY = VALUE        for each of them
//     target.3.KEY = VALUE      for the fourth
//     target.3.lun.0.KEY = ...  for its first LUN, or target.3.namespace.0.KEY for its first NVMe namespace
//
// The keys: wwpn, wwnn, fc-id, name (what it registered with the name server), luns (their number), nqn (makes it an
// NVMe subsystem, too), namespaces (their number); of a LUN or namespace: number, blocks, block-size, type (SCSI device
// type), vendor, product.
//
// Virtual ports see what their port sees, unless "virtual.targets" gives them storage of their own; its keys begin with
// "virtual." too.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "simulation/adapters/Store.h"

namespace sim {

inline constexpr size_t MAX_TARGETS = 256;
inline constexpr size_t MAX_LUNS = 4096;  // of all targets of a port

// A SCSI logical unit or an NVMe namespace.
struct Lun {
    uint32_t number;  // LUN, or namespace id
    uint8_t isNamespace;
    uint8_t type;  // SCSI device type: 0 disk, 1 tape, 13 enclosure
    uint32_t blockSize;
    uint64_t blocks;
    char vendor[9];
    char product[17];
    char deviceName[16];  // the operating system's name for a disk, such as "sdb"; given when it appears
};

struct Target {
    uint8_t wwpn[8];
    uint8_t wwnn[8];
    uint32_t fcId;
    char name[256];
    char nqn[224];  // empty: no NVMe subsystem

    // Given when it appears.
    uint32_t number;  // of its remote port in sysfs
    int32_t scsiId;   // target number on the port's SCSI bus; -1 without LUNs
    uint32_t firstLun;
    uint32_t lunCount;
    bool isOfVirtualPorts;
};

// What the port sees at this moment: nothing while its link is down. The port must be locked while they are used.
std::span<Target> targets(Port& port);
std::span<Lun> luns(Port& port, const Target& target);
Target* findTarget(Port& port, const uint8_t wwpn[8]);
// The same under one of its names.
std::span<Target> targetsSeenBy(Port& port, const uint8_t initiator[8]);
Target* findTargetSeenBy(Port& port, const uint8_t initiator[8], const uint8_t wwpn[8]);

// Changes what the port sees; the HBA API and sysfs show it at once. False when the name is known already or there is
// no more room; when there is no such target.
bool addTarget(Port& port, const Target& target, const std::vector<Lun>& luns);
bool removeTarget(Port& port, const uint8_t wwpn[8]);
// As a driver does that has just been loaded: by its bindings, and the others in their order.
void renumberTargets(Port& port);

}  // namespace sim
