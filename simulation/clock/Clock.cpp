// This library makes time run faster on a simulated host. All processes of the host load it through /etc/ld.so.preload.
// It replaces functions of the C library that read a clock or wait.
//
// "Real" time is the time of the machine on which the simulated host runs. If the host has the speed 50, an hour of the
// host is 72 seconds of real time.
//
// Time still runs at its normal speed for timers other than timerfd, for the time limits of sockets, and for code that
// calls the kernel directly, such as std::future and std::counting_semaphore.
#include <dlfcn.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <pthread.h>
#include <semaphore.h>
#include <sys/epoll.h>
#include <sys/select.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <sys/timerfd.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>

#include "simulation/clock/HostClock.h"

static constexpr int64_t SECOND = 1000000000;  // in nanoseconds

// A function of the C library that this file replaces. Other libraries can call it before the constructors of this file
// have run.
template <typename Function>
class Original {
public:
    constexpr explicit Original(const char* name) : m_name(name) {}

    Function find()
    {
        Function function = m_function.load(std::memory_order_relaxed);
        if (!function) {
            function = reinterpret_cast<Function>(dlsym(RTLD_NEXT, m_name));
            m_function.store(function, std::memory_order_relaxed);
        }
        return function;
    }

    bool isFound() const { return m_function.load(std::memory_order_relaxed); }

    template <typename... Arguments>
    auto operator()(Arguments... arguments)
    {
        return find()(arguments...);
    }

private:
    const char* m_name;
    std::atomic<Function> m_function{nullptr};
};

// Defines the object original_NAME. It calls the function NAME of the C library, and not the function with the same
// name in this file.
#define DEFINE_ORIGINAL_FUNCTION(name)                                   \
    static constinit Original<decltype(&::name)> original_##name(#name); \
    __attribute__((constructor)) static void find_##name()               \
    {                                                                    \
        original_##name.find();                                          \
    }

DEFINE_ORIGINAL_FUNCTION(clock_gettime)
DEFINE_ORIGINAL_FUNCTION(clock_nanosleep)
DEFINE_ORIGINAL_FUNCTION(pselect)
DEFINE_ORIGINAL_FUNCTION(ppoll)
DEFINE_ORIGINAL_FUNCTION(epoll_pwait)
DEFINE_ORIGINAL_FUNCTION(sem_clockwait)
DEFINE_ORIGINAL_FUNCTION(pthread_cond_clockwait)
DEFINE_ORIGINAL_FUNCTION(pthread_mutex_clocklock)
DEFINE_ORIGINAL_FUNCTION(timerfd_settime)
DEFINE_ORIGINAL_FUNCTION(setsockopt)

static int64_t toNanoseconds(const timespec& time)
{
    constexpr int64_t FOREVER = 9000000000;  // in seconds; a longer time would not fit into 64 bits of nanoseconds
    return std::clamp<int64_t>(time.tv_sec, 0, FOREVER) * SECOND + time.tv_nsec;
}

static timespec toTimespec(int64_t nanoseconds)
{
    return {nanoseconds / SECOND, nanoseconds % SECOND};
}

static int64_t readClockOfRealHost(clockid_t clock)
{
    timespec time;
    if (original_clock_gettime.isFound())
        original_clock_gettime(clock, &time);
    else
        // The search for the original function can itself read the time, because of a sanitizer. This must not start
        // another search, so the kernel is called directly.
        syscall(SYS_clock_gettime, clock, &time);
    return toNanoseconds(time);
}

// Returns the clock of the simulated host. The first call reads it from its file.
static const sim::HostClock& hostClock()
{
    static sim::HostClock clock;
    static std::atomic<bool> isRead;
    if (isRead.load(std::memory_order_acquire))
        return clock;

    // This code calls the kernel directly, because open() and read() may not work yet: a sanitizer replaces them, and
    // can read the time before its replacements are ready.
    const int fd = syscall(SYS_openat, AT_FDCWD, sim::HOST_CLOCK_FILE, O_RDONLY | O_CLOEXEC);
    if (fd < 0 || syscall(SYS_read, fd, &clock, sizeof clock) != sizeof clock) {
        // This host has no clock of its own, so it uses real time.
        constexpr int64_t NORMAL_SPEED = 1;
        const int64_t steady = readClockOfRealHost(CLOCK_MONOTONIC);
        clock = {NORMAL_SPEED, steady, steady, readClockOfRealHost(CLOCK_REALTIME)};
    }
    if (fd >= 0)
        syscall(SYS_close, fd);
    isRead.store(true, std::memory_order_release);
    return clock;
}

// Reads the clock of the host when this library is loaded. At that time, the program has no other threads yet. This is
// important, because hostClock() has no lock for its first call.
__attribute__((constructor)) static void readClock()
{
    hostClock();
}

// Returns what `clock` showed when the simulated host was started, or -1 if `clock` is not simulated.
static int64_t getTimeAtHostStart(clockid_t clock)
{
    switch (clock) {
        case CLOCK_REALTIME:
        case CLOCK_REALTIME_COARSE:
        case CLOCK_TAI:
            return hostClock().wallStart;
        case CLOCK_MONOTONIC:
        case CLOCK_MONOTONIC_RAW:
        case CLOCK_MONOTONIC_COARSE:
        case CLOCK_BOOTTIME:
            return hostClock().steadyStart;
        default:
            return -1;
    }
}

// Returns whether this clock shows the time. Only such clocks run faster on the simulated host. Other clocks show, for
// example, how long a thread has used the processor.
static bool isSimulated(clockid_t clock)
{
    return getTimeAtHostStart(clock) >= 0;
}

static int64_t readSimulatedClock(clockid_t clock)
{
    return getTimeAtHostStart(clock) +
           (readClockOfRealHost(CLOCK_MONOTONIC) - hostClock().realStart) * hostClock().speed;
}

// Converts a duration on the host to real time, which is shorter. Rounds up, so that no wait ends too early.
static int64_t convertSimulatedToRealDuration(int64_t duration)
{
    return (duration + hostClock().speed - 1) / hostClock().speed;
}

static bool isValid(const timespec& time)
{
    return time.tv_nsec >= 0 && time.tv_nsec < SECOND;
}

// Converts a deadline on a clock of the simulated host to the real CLOCK_MONOTONIC. Returns an invalid time unchanged,
// so that the C library refuses it.
static timespec convertToRealMonotonicTime(clockid_t clock, const timespec& time)
{
    if (!isValid(time))
        return time;
    const int64_t sinceStart = toNanoseconds(time) - getTimeAtHostStart(clock);
    return toTimespec(std::max<int64_t>(0, hostClock().realStart + convertSimulatedToRealDuration(sinceStart)));
}

// Returns the clock of a condition variable, which no function reports. The deadline shows it: CLOCK_MONOTONIC has far
// fewer seconds than CLOCK_REALTIME, which counts from 1970.
static clockid_t guessClockOfDeadline(const timespec& deadline)
{
    constexpr time_t YEAR_2001 = 1000000000;
    return deadline.tv_sec > YEAR_2001 ? CLOCK_REALTIME : CLOCK_MONOTONIC;
}

extern "C" {

// The address sanitizer reads its options from this function. By default, it refuses to run if another library is
// loaded first. On a simulated host, simclock is always loaded first.
const char* __asan_default_options()
{
    return "verify_asan_link_order=0";
}

int clock_gettime(clockid_t clock, timespec* time)
{
    if (!isSimulated(clock))
        return original_clock_gettime(clock, time);
    *time = toTimespec(readSimulatedClock(clock));
    return 0;
}

int gettimeofday(timeval* time, void*)
{
    const int64_t now = readSimulatedClock(CLOCK_REALTIME);
    *time = {now / SECOND, now % SECOND / 1000};
    return 0;
}

time_t time(time_t* time)
{
    const time_t now = readSimulatedClock(CLOCK_REALTIME) / SECOND;
    if (time)
        *time = now;
    return now;
}

int clock_nanosleep(clockid_t clock, int flags, const timespec* time, timespec* remaining)
{
    if (!isSimulated(clock) || !isValid(*time))
        return original_clock_nanosleep(clock, flags, time, remaining);
    if (flags & TIMER_ABSTIME) {  // `time` is the time at which the sleep ends, and not a duration
        const timespec end = convertToRealMonotonicTime(clock, *time);
        return original_clock_nanosleep(CLOCK_MONOTONIC, flags, &end, nullptr);
    }
    const timespec duration = toTimespec(convertSimulatedToRealDuration(toNanoseconds(*time)));
    timespec left{};
    const int result = original_clock_nanosleep(CLOCK_MONOTONIC, flags, &duration, &left);
    if (result == EINTR && remaining)
        *remaining = toTimespec(toNanoseconds(left) * hostClock().speed);
    return result;
}

// The C library's own nanosleep(), usleep() and sleep() do not call the clock_nanosleep() above, and would sleep in
// real time. So they are replaced, too.
int nanosleep(const timespec* time, timespec* remaining)
{
    const int result = clock_nanosleep(CLOCK_REALTIME, 0, time, remaining);
    if (result == 0)
        return 0;
    errno = result;
    return -1;
}

// Replaced like nanosleep(), so that the program sleeps in the time of the simulated host.
int usleep(useconds_t microseconds)
{
    const timespec time = toTimespec(int64_t(microseconds) * 1000);
    return nanosleep(&time, nullptr);
}

// Replaced like nanosleep(), so that the program sleeps in the time of the simulated host.
unsigned sleep(unsigned seconds)
{
    const timespec time{seconds, 0};
    timespec left{};
    return nanosleep(&time, &left) == 0 ? 0 : left.tv_sec + (left.tv_nsec > 0);
}

int pselect(int count, fd_set* reads, fd_set* writes, fd_set* errors, const timespec* timeout, const sigset_t* signals)
{
    if (!timeout || !isValid(*timeout))
        return original_pselect(count, reads, writes, errors, timeout, signals);
    const timespec duration = toTimespec(convertSimulatedToRealDuration(toNanoseconds(*timeout)));
    return original_pselect(count, reads, writes, errors, &duration, signals);
}

int select(int count, fd_set* reads, fd_set* writes, fd_set* errors, timeval* timeout)
{
    if (!timeout)
        return pselect(count, reads, writes, errors, nullptr, nullptr);
    // Unlike other functions, select() allows a tv_usec of more than a second.
    const timespec duration{timeout->tv_sec + timeout->tv_usec / 1000000, timeout->tv_usec % 1000000 * 1000};
    const int64_t end = readSimulatedClock(CLOCK_MONOTONIC) + toNanoseconds(duration);
    const int result = pselect(count, reads, writes, errors, &duration, nullptr);
    const int64_t left = std::max<int64_t>(0, end - readSimulatedClock(CLOCK_MONOTONIC));
    *timeout = {left / SECOND, left % SECOND / 1000};
    return result;
}

int ppoll(pollfd* fds, nfds_t count, const timespec* timeout, const sigset_t* signals)
{
    if (!timeout || !isValid(*timeout))
        return original_ppoll(fds, count, timeout, signals);
    const timespec duration = toTimespec(convertSimulatedToRealDuration(toNanoseconds(*timeout)));
    return original_ppoll(fds, count, &duration, signals);
}

// Replaced because the poll() of the C library would not call the ppoll() above.
int poll(pollfd* fds, nfds_t count, int milliseconds)
{
    const timespec timeout = toTimespec(int64_t(milliseconds) * 1000000);
    return ppoll(fds, count, milliseconds < 0 ? nullptr : &timeout, nullptr);
}

int epoll_pwait(int epoll, epoll_event* events, int count, int milliseconds, const sigset_t* signals)
{
    // 0 means that the function returns at once, and -1 that it waits without a limit.
    const bool hasTimeLimit = milliseconds > 0;
    return original_epoll_pwait(epoll, events, count,
                                hasTimeLimit ? convertSimulatedToRealDuration(milliseconds) : milliseconds, signals);
}

// Replaced because the epoll_wait() of the C library would not call the epoll_pwait() above.
int epoll_wait(int epoll, epoll_event* events, int count, int milliseconds)
{
    return epoll_pwait(epoll, events, count, milliseconds, nullptr);
}

// Waits for the semaphore, but not longer than until `clock` shows this time on the simulated host. The C library can
// only wait in real time, so the time is converted.
int sem_clockwait(sem_t* semaphore, clockid_t clock, const timespec* time)
{
    const timespec end = convertToRealMonotonicTime(clock, *time);
    return original_sem_clockwait(semaphore, CLOCK_MONOTONIC, &end);
}

// Replaced because the sem_timedwait() of the C library would not call the sem_clockwait() above.
int sem_timedwait(sem_t* semaphore, const timespec* time)
{
    return sem_clockwait(semaphore, CLOCK_REALTIME, time);
}

// Waits for the condition, but not longer than until `clock` shows this time on the simulated host.
int pthread_cond_clockwait(pthread_cond_t* condition, pthread_mutex_t* mutex, clockid_t clock, const timespec* time)
{
    const timespec end = convertToRealMonotonicTime(clock, *time);
    return original_pthread_cond_clockwait(condition, mutex, CLOCK_MONOTONIC, &end);
}

int pthread_cond_timedwait(pthread_cond_t* condition, pthread_mutex_t* mutex, const timespec* time)
{
    // The program has chosen the clock when it created the condition variable. No function reports this clock, but the
    // size of the deadline shows which one it is.
    return pthread_cond_clockwait(condition, mutex, guessClockOfDeadline(*time), time);
}

// Waits for the mutex, but not longer than until `clock` shows this time on the simulated host.
int pthread_mutex_clocklock(pthread_mutex_t* mutex, clockid_t clock, const timespec* time)
{
    const timespec end = convertToRealMonotonicTime(clock, *time);
    return original_pthread_mutex_clocklock(mutex, CLOCK_MONOTONIC, &end);
}

// Replaced because the pthread_mutex_timedlock() of the C library would not call the pthread_mutex_clocklock() above.
int pthread_mutex_timedlock(pthread_mutex_t* mutex, const timespec* time)
{
    return pthread_mutex_clocklock(mutex, CLOCK_REALTIME, time);
}

// Shortens the times of a timer if they are relative. This library does not support timers with absolute times: they
// are passed on unchanged, and run at the speed of real time.
int timerfd_settime(int timer, int flags, const itimerspec* time, itimerspec* previous)
{
    const bool isRelative = flags == 0;
    if (!isRelative || !isValid(time->it_value) || !isValid(time->it_interval))
        return original_timerfd_settime(timer, flags, time, previous);
    const itimerspec shorter{toTimespec(convertSimulatedToRealDuration(toNanoseconds(time->it_interval))),
                             toTimespec(convertSimulatedToRealDuration(toNanoseconds(time->it_value)))};
    return original_timerfd_settime(timer, flags, &shorter, previous);
}

// Shortens the timeouts for connections to a silent host, because the kernel measures them in real time. The shortest
// timeout is one second, because most of these options have whole seconds.
int setsockopt(int socket, int level, int option, const void* value, socklen_t size)
{
    const int second = option == TCP_USER_TIMEOUT ? 1000 : 1;  // in the unit of the option
    const bool isTime = option == TCP_KEEPIDLE || option == TCP_KEEPINTVL || option == TCP_USER_TIMEOUT;
    if (level != IPPROTO_TCP || !isTime || size != sizeof(int))
        return original_setsockopt(socket, level, option, value, size);
    const int time = *static_cast<const int*>(value);
    const int shorter = std::min<int64_t>(time, std::max<int64_t>(second, convertSimulatedToRealDuration(time)));
    return original_setsockopt(socket, level, option, &shorter, size);
}

}  // extern "C"
