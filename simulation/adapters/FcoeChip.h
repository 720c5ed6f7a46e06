// The converged FCoE chip that the ports of a Tamrel adapter share. The driver library answers its commands
// (simulation/driverlibrary/FcoeChip.cpp); a fault names one of them by chipCommand(), and its status is the chip's.
//
// What the scenario can say of it, at the adapter's first port:
//   fcoe-chip.version      of the operational image; with a highest byte of 0 it is of the first generation
//   fcoe-chip.fcfs         forwarders that channel 0 sees; channel 1 sees one less
//   fcoe-chip.silent-ms    after a reset to the operational image
//   fcoe-chip.log-lines    written to each log so far; they have 8 and 4 entries, the panic log has 6
//   fcoe-chip.damage       what it tells wrongly: table-size, log-count, log-head, panic-size, panic-entries, texts
//                          (none has its end), fcf-count
#pragma once

#include "simulation/adapters/Store.h"

namespace sim {

inline constexpr char CHIP_CALL[] = "KDL_SendZozoviCommand";

// The command of a fault or a count. The two codes with the highest bit become 0x101 (reset) and 0x102 (mode).
constexpr int chipCommand(uint32_t code)
{
    return static_cast<int>((code & 0xFF) | (code >> 31) << 8);
}

struct ChipChannel {
    uint32_t pauseType, pausePriorities, fcoePriority, portType;
    uint32_t loopback;
    uint32_t fipMode;
    uint8_t fip[22];  // as the chip tells it
};

struct FcoeChip {
    bool exists;  // the rest has its first values
    bool isInMaintenance;
    bool runsGoldenImage;     // that image runs
    uint32_t flashedVersion;  // 0: the scenario's; as the next
    uint32_t runningVersion;
    uint32_t resets, panics, diagnosticLoops;
    uint64_t silentUntilNs;
    ChipChannel channels[2];
    uint32_t frameFormat;
    uint32_t pfcFlag;
    uint8_t priorityGroups[16];  // their priorities, then their bandwidths
    uint32_t fru[5];
    uint32_t memory[2048];
};

// Under the lock of the adapter's first port.
FcoeChip& fcoeChipOf(const Port& port);

}  // namespace sim
