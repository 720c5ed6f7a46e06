// The FCoE chip that the ports of a Tamrel adapter share. To let a command of the chip fail, use a fault with
// chipCommand() as its command, and a status of the chip as its status.
//
// A scenario can set these values for the first port of the adapter:
//
// - fcoe-chip.version: version of the operational image. Its highest byte is 0 for a chip of the first generation.
// - fcoe-chip.fcfs: number of FCoE forwarders of channel 0. Channel 1 has one less.
// - fcoe-chip.silent-ms: time without replies after a reset to the operational image.
// - fcoe-chip.log-lines: number of lines that the chip has written to each of its logs.
// - fcoe-chip.damage: the value that the chip reports wrongly: table-size, log-count, log-head, panic-size,
//   panic-entries, texts (without a terminating zero) or fcf-count.
#pragma once

#include "simulation/adapters/Store.h"

namespace sim {

inline constexpr char CHIP_CALL[] = "KDL_SendZozoviCommand";

// Converts the code of a chip command into a number for Fault::command and callCount(), which must not be negative:
// 0x80000001 becomes 0x101.
constexpr int chipCommand(uint32_t code)
{
    return static_cast<int>((code & 0xFF) | (code >> 31) << 8);
}

struct ChipChannel {
    uint32_t pauseType, pausePriorities, fcoePriority, portType;
    uint32_t loopback;
    uint32_t fipMode;
    uint8_t fip[22];  // the FIP settings, in the format of the chip
};

struct FcoeChip {
    bool exists;  // false until the other members have their initial values
    bool isInMaintenance;
    bool runsGoldenImage;     // true while the golden image runs instead of the operational image
    uint32_t flashedVersion;  // version of the operational image in the flash; 0 for the version in the scenario
    uint32_t runningVersion;  // version of the running operational image; 0 for the version in the scenario
    uint32_t resets, panics, diagnosticLoops;
    uint64_t silentUntilNs;
    ChipChannel channels[2];
    uint32_t frameFormat;
    uint32_t pfcFlag;
    uint8_t priorityGroups[16];  // 8 bytes with the priorities of each group, and 8 bytes with its bandwidth
    uint32_t fru[5];             // two MAC addresses, which take up two words each, and a word with flags
    uint32_t memory[2048];
};

// Returns whether the port belongs to a Tamrel adapter. Only these adapters have an FCoE chip.
bool hasFcoeChip(const Port& port);
// Returns the chip of the port's adapter. The first call creates the chip. Hold the lock of the adapter's first port
// while you use the chip.
FcoeChip& getFcoeChip(const Port& port);

}  // namespace sim
