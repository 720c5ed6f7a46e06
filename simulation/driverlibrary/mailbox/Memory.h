// The memory of an adapter, which contains the lists of its programs. A test can replace a part of the memory:
//
//     port.writeBlob("memory/0000079c", words, size);   // address in 8 hexadecimal digits
#pragma once

#include <cstddef>
#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

void readMemory(const Port& port, uint32_t address, void* to, size_t size);

// Returns the address of the first configuration region in the flash. The adapter does not report this address. So the
// management library derives it from the address of the first firmware program.
uint32_t getFirstConfigRegionAddress(const Port& port);

}  // namespace sim
