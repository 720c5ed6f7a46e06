// The clock of a simulated host. It can run faster than real time, which is the time of the machine. All processes of
// the host read this record from a file.
#pragma once

#include <cstdint>

namespace sim {

inline constexpr char HOST_CLOCK_FILE[] = "/run/simhost/clock";

struct HostClock {
    int64_t speed;  // how many times faster than real time
    // What different clocks showed when the clock of the host was started, in nanoseconds:
    int64_t realStart;    // CLOCK_MONOTONIC in real time
    int64_t steadyStart;  // CLOCK_MONOTONIC of the host
    int64_t wallStart;    // CLOCK_REALTIME of the host
};

}  // namespace sim
