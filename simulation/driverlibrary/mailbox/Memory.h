// Memory of an adapter as its firmware lays it out: the load lists with the programs that they point at, the result of
// the self test, the size of the memory. A test lays words of its own over it:
//
//     port.writeBlob("memory/0000079c", words, size);   // address in 8 hexadecimal digits
#pragma once

#include <cstddef>
#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

void readMemory(const Port& port, uint32_t address, void* to, size_t size);

// Where configuration regions lie in flash: the address of the first one. The first program's address tells it.
uint32_t regionBase(const Port& port);

}  // namespace sim
