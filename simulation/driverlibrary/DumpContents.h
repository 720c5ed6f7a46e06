// What adapters and their driver give to dumps. The contents follow from their places, so they take no room, and a test
// can tell what it must find.
//
// What a scenario can say of a port:
//   dump-table          0: an older adapter has none
//   event-log-size      bytes in the flash of a Pellix adapter; event-log-piece: the most that one command reads
//   firmware-log-size   bytes of the driver's ring; 0: the driver has given it no memory
//   firmware-log-burst  bytes that the firmware writes between the start of a capture and its stop
//   firmware-log-piece  the most that one read delivers
//   dump-size           bytes of the next dump that the firmware of a newer adapter takes (ObjectStore.h)
#pragma once

#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

// ---- The memory of older adapters

inline constexpr uint32_t DUMP_TABLE_POINTER = 0x654, DUMP_TABLE_ADDRESS = 0x3000;
inline constexpr uint32_t DUMPED_MEMORY = 0x800000, DUMPED_MEMORY_END = 0x900000;
inline constexpr uint32_t DUMP_REGION_POINTER = 0x3800, POINTED_REGION = 0x830000;

// clang-format off
inline constexpr uint32_t DUMP_TABLE[] = {
    0x01000000,                                    // no region
    0x000001F4, 0x800000,                          // a block of 500 bytes
    0x05000100, 0x3E0000,                          // what must not be read
    0x21040040, 0x810000,                          // 64 elements of 4 bytes
    0x22020000, 0x820000,                          // 256 of 2
    0x06000060, 0xC0000000 | DUMP_REGION_POINTER,  // a block behind a pointer
    0x03000000,                                    // the end
};
// clang-format on

constexpr uint32_t dumpedWord(int board, uint32_t address)
{
    return address * 0x9E3779B1 + static_cast<uint32_t>(board);
}
// The table, its pointers and its regions; zero elsewhere.
uint32_t readDumpWord(const Port& port, uint32_t address);

// ---- Logs, by the bytes written before

constexpr uint8_t loggedByte(uint64_t position)
{
    return static_cast<uint8_t>(' ' + (position * 7 + position / 95) % 95);
}

}  // namespace sim
