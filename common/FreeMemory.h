// For a std::unique_ptr that owns what malloc or calloc gave.
#pragma once

#include <cstdlib>

struct FreeMemory {
    void operator()(void* memory) const { free(memory); }
};
