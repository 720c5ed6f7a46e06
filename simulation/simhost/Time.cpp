#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <fstream>

#include "simulation/clock/HostClock.h"
#include "simulation/simhost/Host.h"
#include "simulation/simhost/Setup.h"

namespace sim {

static int64_t nanoseconds(const timespec& time)
{
    return time.tv_sec * 1000000000 + time.tv_nsec;
}

static int64_t now(clockid_t clock)
{
    timespec time;
    clock_gettime(clock, &time);
    return nanoseconds(time);
}

int64_t machineTimeNs()
{
    // The library's function may be one that shows a host's time.
    timespec time;
    syscall(SYS_clock_gettime, CLOCK_MONOTONIC, &time);
    return nanoseconds(time);
}

int64_t readClockSpeed()
{
    HostClock clock{};
    std::ifstream(HOST_CLOCK_FILE, std::ios::binary).read(reinterpret_cast<char*>(&clock), sizeof clock);
    return clock.speed;
}

void startClock(int64_t speed)
{
#ifdef __SANITIZE_THREAD__
    speed = 0;  // its own waits would not agree with the clock
#endif
    if (speed == 0)
        return;
    // Begins with the time that this program sees, so hosts inside hosts agree on it.
    const HostClock clock{speed, machineTimeNs(), now(CLOCK_MONOTONIC), now(CLOCK_REALTIME)};
    writeFile(HOST_CLOCK_FILE, {reinterpret_cast<const char*>(&clock), sizeof clock}, 0644);
    const std::string library = std::string(BUILD_DIR) + "/lib/libsimclock.so";
    if (access(library.c_str(), R_OK))
        exitWithError("reading " + library);
    writeFile("/etc/ld.so.preload", library + "\n", 0644);
}

}  // namespace sim
