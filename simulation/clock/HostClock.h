// The clock of a simulated host. All processes of the host read it from a file, so they all see the same time.
#pragma once

#include <cstdint>

namespace sim {

inline constexpr char HOST_CLOCK_FILE[] = "/run/simhost/clock";

struct HostClock {
    int64_t speed;
    int64_t realStart;    // CLOCK_MONOTONIC of the machine when the clock of the host was started, in nanoseconds
    int64_t steadyStart;  // CLOCK_MONOTONIC of the host at this moment
    int64_t wallStart;    // CLOCK_REALTIME of the host at this moment
};

}  // namespace sim
