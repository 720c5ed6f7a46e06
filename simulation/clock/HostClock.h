// The clock of a simulated host. Its processes read it from a file, and all of them count from one start.
#pragma once

#include <cstdint>

namespace sim {

inline constexpr char HOST_CLOCK_FILE[] = "/run/simhost/clock";

struct HostClock {
    int64_t speed;
    int64_t realStart;    // the machine's CLOCK_MONOTONIC, in nanoseconds, when this clock began ...
    int64_t steadyStart;  // ... at this time since boot ...
    int64_t wallStart;    // ... and this time of day
};

}  // namespace sim
