#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <fstream>

#include "simulation/clock/HostClock.h"
#include "simulation/simhost/Host.h"
#include "simulation/simhost/Setup.h"

namespace sim {

static int64_t toNanoseconds(const timespec& time)
{
    return time.tv_sec * 1000000000 + time.tv_nsec;
}

static int64_t readClock(clockid_t clock)
{
    timespec time;
    clock_gettime(clock, &time);
    return toNanoseconds(time);
}

int64_t readMachineMonotonicTimeNs()
{
    // The kernel is called directly, because clock_gettime() returns the time of the simulated host (see
    // simulation/clock).
    timespec time;
    syscall(SYS_clock_gettime, CLOCK_MONOTONIC, &time);
    return toNanoseconds(time);
}

int64_t readHostClockSpeed()
{
    HostClock clock{};
    std::ifstream(HOST_CLOCK_FILE, std::ios::binary).read(reinterpret_cast<char*>(&clock), sizeof clock);
    return clock.speed;
}

// Makes time on the simulated host run `speed` times as fast as on the real machine. If `speed` is 0, the simulated
// host uses the normal clock.
void setHostClockSpeed(int64_t speed)
{
#ifdef __SANITIZE_THREAD__
    speed = 0;  // the thread sanitizer replaces the functions that wait, and its functions do not use the faster clock
#endif
    if (speed == 0)
        return;
    // At first, the new clock shows the same time as the clock of this process. So if this process runs on another
    // simulated host, both hosts have the same time.
    const HostClock clock{speed, readMachineMonotonicTimeNs(), readClock(CLOCK_MONOTONIC), readClock(CLOCK_REALTIME)};
    writeFile(HOST_CLOCK_FILE, {reinterpret_cast<const char*>(&clock), sizeof clock}, 0644);
    const std::string library = std::string(BUILD_DIR) + "/lib/libsimclock.so";
    if (access(library.c_str(), R_OK))
        exitWithError("cannot read " + library + ", which makes time run faster");
    writeFile("/etc/ld.so.preload", library + "\n", 0644);
}

}  // namespace sim
