// The list of test suites, which the build creates for each test program (cmake/Folders.cmake).
#pragma once

namespace sim {

struct Suite {
    const char* name;
    const char* host;  // options for simhost; null if the suite does not need a simulated host
};

extern const Suite SUITES[];  // ends with an element that has no name

}  // namespace sim
