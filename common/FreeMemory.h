// A deleter for a std::unique_ptr to memory from malloc() or calloc().
#pragma once

#include <cstdlib>

struct FreeMemory {
    void operator()(void* memory) const { free(memory); }
};
