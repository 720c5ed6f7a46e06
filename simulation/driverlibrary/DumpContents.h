// The memory and the logs of simulated adapters, which programs store in dumps. Each byte is calculated from its
// address or position, so a test can calculate what a dump must contain.
//
// Settings of a port in the scenario (all sizes are in bytes):
//   dump-table          0 if an adapter below SLI-4 has no table of the memory regions to dump
//   event-log-size      size of the event log in the flash of a Pellix adapter
//   event-log-piece     maximum size of a read from the event log
//   firmware-log-size   size of the driver's buffer for the firmware log; 0 if the log is disabled
//   firmware-log-burst  size of the data that the firmware writes during a capture
//   firmware-log-piece  maximum size of a read from the firmware log
//   dump-size           size of the next firmware dump of an SLI-4 adapter (see ObjectStore.h)
#pragma once

#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

// ---- The memory of adapters below SLI-4

// Addresses in the memory of the adapter. The words at the two pointers contain the address of a table of the memory
// regions for a dump, and the address of one of these regions.
inline constexpr uint32_t DUMP_TABLE_POINTER = 0x654, DUMP_TABLE_ADDRESS = 0x3000;
inline constexpr uint32_t DUMP_REGION_POINTER = 0x3800, POINTED_REGION_ADDRESS = 0x830000;
inline constexpr uint32_t DUMPED_MEMORY = 0x800000, DUMPED_MEMORY_END = 0x900000;  // contains the regions

// The table at DUMP_TABLE_ADDRESS. Each entry describes a memory region by its size and its address.
// clang-format off
inline constexpr uint32_t DUMP_TABLE[] = {
    0x01000000,                                    // an entry without a region
    0x000001F4, 0x800000,                          // a block of 500 bytes
    0x05000100, 0x3E0000,                          // a region that must not be read
    0x21040040, 0x810000,                          // 64 elements of 4 bytes
    0x22020000, 0x820000,                          // 256 elements of 2 bytes
    0x06000060, 0xC0000000 | DUMP_REGION_POINTER,  // a block whose address is stored at DUMP_REGION_POINTER
    0x03000000,                                    // end of the table
};
// clang-format on

// Returns the word at an address between DUMPED_MEMORY and DUMPED_MEMORY_END. The multiplication only makes the words
// different.
constexpr uint32_t dumpedWord(int board, uint32_t address)
{
    return address * 0x9E3779B1 + static_cast<uint32_t>(board);
}
// Returns the word at an address of the adapter's memory. Returns 0 for addresses without a simulated content, and for
// SLI-4 adapters, which do not have this memory.
uint32_t readAdapterMemoryWord(const Port& port, uint32_t address);

// ---- Logs

// Returns one byte of a log. `position` is the number of bytes that were written to the log before this byte. All bytes
// are printable characters.
constexpr uint8_t loggedByte(uint64_t position)
{
    constexpr uint64_t PRINTABLE_CHARACTERS = 95;  // beginning with the blank
    return static_cast<uint8_t>(' ' + (position * 7 + position / PRINTABLE_CHARACTERS) % PRINTABLE_CHARACTERS);
}

}  // namespace sim
