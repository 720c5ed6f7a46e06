// The FCoE chip that the ports of a Tamrel adapter share. The commands of the chip are in
// simulation/driverlibrary/FcoeChip.cpp. To let a command fail, use a fault with chipCommand() as its command; the
// status of the fault becomes the status of the chip.
//
// A scenario can set these values for the first port of the adapter:
//
//     fcoe-chip.version      version of the operational image; the chip is of the first generation if the highest byte
//     is 0 fcoe-chip.fcfs         number of forwarders that channel 0 finds; channel 1 finds one less
//     fcoe-chip.silent-ms    time without replies after a reset to the operational image
//     fcoe-chip.log-lines    number of lines that were written to each log; two logs keep the last 8 and 4 lines, the
//                            panic log the last 6
//     fcoe-chip.damage       the value that the chip reports wrongly: table-size, log-count, log-head, panic-size,
//                            panic-entries, texts (without a terminating zero), fcf-count
#pragma once

#include "simulation/adapters/Store.h"

namespace sim {

inline constexpr char CHIP_CALL[] = "KDL_SendZozoviCommand";

// Returns the command number for a fault or a call count. The codes of "reset" and "mode" have the highest bit set, and
// become 0x101 and 0x102.
constexpr int chipCommand(uint32_t code)
{
    return static_cast<int>((code & 0xFF) | (code >> 31) << 8);
}

struct ChipChannel {
    uint32_t pauseType, pausePriorities, fcoePriority, portType;
    uint32_t loopback;
    uint32_t fipMode;
    uint8_t fip[22];  // in the format of the chip
};

struct FcoeChip {
    bool exists;  // false until the other members have their initial values
    bool isInMaintenance;
    bool runsGoldenImage;     // true while the golden image runs instead of the operational image
    uint32_t flashedVersion;  // 0 for the version in the scenario; the same holds for runningVersion
    uint32_t runningVersion;
    uint32_t resets, panics, diagnosticLoops;
    uint64_t silentUntilNs;
    ChipChannel channels[2];
    uint32_t frameFormat;
    uint32_t pfcFlag;
    uint8_t priorityGroups[16];  // priority groups, followed by the bandwidth of each group
    uint32_t fru[5];
    uint32_t memory[2048];
};

// Hold the lock of the adapter's first port while you use the chip.
FcoeChip& fcoeChipOf(const Port& port);

}  // namespace sim
