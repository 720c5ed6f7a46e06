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

int64_t machineTimeNs()
{
    // Calls the kernel directly, because the function of the library may return the faster time of a simulated host.
    timespec time;
    syscall(SYS_clock_gettime, CLOCK_MONOTONIC, &time);
    return toNanoseconds(time);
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
    speed = 0;  // time cannot run faster under the thread sanitizer, because its own waits do not use the changed clock
#endif
    if (speed == 0)
        return;
    // The clock starts with the time that this program sees. So hosts inside a host continue with the time of that
    // host.
    const HostClock clock{speed, machineTimeNs(), readClock(CLOCK_MONOTONIC), readClock(CLOCK_REALTIME)};
    writeFile(HOST_CLOCK_FILE, {reinterpret_cast<const char*>(&clock), sizeof clock}, 0644);
    const std::string library = std::string(BUILD_DIR) + "/lib/libsimclock.so";
    if (access(library.c_str(), R_OK))
        exitWithError("cannot read " + library + ", which makes time run faster");
    writeFile("/etc/ld.so.preload", library + "\n", 0644);
}

}  // namespace sim
