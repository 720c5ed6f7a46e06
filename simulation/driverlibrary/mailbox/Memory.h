// The memory of an adapter as its firmware fills it: the load lists and the programs in them, the result of the self
// test, and the size of the memory. A test can replace a part of the memory:
//
//     port.writeBlob("memory/0000079c", words, size);   // address in 8 hexadecimal digits
#pragma once

#include <cstddef>
#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

void readMemory(const Port& port, uint32_t address, void* to, size_t size);

// Returns the address of the first configuration region in flash. Management software derives this address from the
// address of the first program.
uint32_t firstRegionAddressOf(const Port& port);

}  // namespace sim
