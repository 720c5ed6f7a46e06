// What the build tells each test program of its tests (cmake/Folders.cmake).
#pragma once

namespace sim {

struct Suite {
    const char* name;
    const char* host;  // the options of the simulated host that it needs; null when it runs anywhere
};

extern const Suite SUITES[];  // the last one has no name

}  // namespace sim
