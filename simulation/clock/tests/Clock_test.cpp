// CTest runs this file on a simulated host: --clock-speed 50
#include <errno.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <pthread.h>
#include <semaphore.h>
#include <sys/epoll.h>
#include <sys/select.h>
#include <sys/syscall.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <functional>
#include <thread>

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using std::chrono::steady_clock;
using std::chrono::system_clock;

// The clocks of this simulated host run 50 times faster than real time.

// Returns the real time in seconds. This function calls the kernel directly, because clock_gettime() returns the faster
// time of the simulated host.
static double readRealSeconds()
{
    timespec time;
    syscall(SYS_clock_gettime, CLOCK_MONOTONIC, &time);
    return time.tv_sec + time.tv_nsec * 1e-9;
}

// Returns the time that this clock will show after some seconds.
static timespec getDeadline(clockid_t clock, int seconds)
{
    timespec time;
    clock_gettime(clock, &time);
    time.tv_sec += seconds;
    return time;
}

// Waits for a condition that never becomes true, until this clock shows the deadline.
static int waitForCondition(clockid_t clock, const timespec& deadline)
{
    pthread_condattr_t attributes;
    pthread_condattr_init(&attributes);
    pthread_condattr_setclock(&attributes, clock);
    pthread_cond_t condition;
    pthread_cond_init(&condition, &attributes);
    pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    pthread_mutex_lock(&mutex);
    const int result = pthread_cond_timedwait(&condition, &mutex, &deadline);
    pthread_mutex_unlock(&mutex);
    pthread_cond_destroy(&condition);
    return result;
}

// Each function waits for 5 seconds of the host. In real time, all 14 waits together must take much less than 70
// seconds.
TEST(HostClock, ShortensAllFunctionsThatWait)
{
    // Nothing ever posts this semaphore, and no event occurs for `epoll`. So each wait below ends only when its 5
    // seconds have passed.
    sem_t semaphore;
    sem_init(&semaphore, 0, 0);
    const int epoll = epoll_create1(0);
    std::mutex mutex;
    std::condition_variable condition;
    const std::pair<const char*, std::function<void()>> waits[] = {
        {"sleep", [] { sleep(5); }},
        {"usleep", [] { usleep(5000000); }},
        {"sleep_for", [] { std::this_thread::sleep_for(5s); }},
        {"clock_nanosleep until",
         [] {
             const timespec end = getDeadline(CLOCK_MONOTONIC, 5);
             clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &end, nullptr);
         }},
        {"select",
         [] {
             timeval time{5, 0};
             select(0, nullptr, nullptr, nullptr, &time);
             EXPECT_EQ(time.tv_sec, 0);
         }},
        {"poll", [] { poll(nullptr, 0, 5000); }},
        {"epoll_wait",
         [&] {
             epoll_event event;
             EXPECT_EQ(epoll_wait(epoll, &event, 1, 5000), 0);
         }},
        {"timerfd_settime",
         [] {
             const int timer = timerfd_create(CLOCK_MONOTONIC, 0);
             const itimerspec time{{}, {5, 0}};
             timerfd_settime(timer, 0, &time, nullptr);
             uint64_t times;
             EXPECT_EQ(read(timer, &times, sizeof times), ssize_t(sizeof times));
             close(timer);
         }},
        {"sem_timedwait",
         [&] {
             const timespec end = getDeadline(CLOCK_REALTIME, 5);
             EXPECT_EQ(sem_timedwait(&semaphore, &end), -1);
             EXPECT_EQ(errno, ETIMEDOUT);
         }},
        {"sem_clockwait",
         [&] {
             const timespec end = getDeadline(CLOCK_MONOTONIC, 5);
             EXPECT_EQ(sem_clockwait(&semaphore, CLOCK_MONOTONIC, &end), -1);
             EXPECT_EQ(errno, ETIMEDOUT);
         }},
        {"pthread_cond_timedwait, time of day",
         [] { EXPECT_EQ(waitForCondition(CLOCK_REALTIME, getDeadline(CLOCK_REALTIME, 5)), ETIMEDOUT); }},
        {"pthread_cond_timedwait, steady",
         [] { EXPECT_EQ(waitForCondition(CLOCK_MONOTONIC, getDeadline(CLOCK_MONOTONIC, 5)), ETIMEDOUT); }},
        {"wait_for",
         [&] {
             std::unique_lock lock(mutex);
             EXPECT_FALSE(condition.wait_for(lock, 5s, [] { return false; }));
         }},
        {"wait_until",
         [&] {
             std::unique_lock lock(mutex);
             EXPECT_FALSE(condition.wait_until(lock, system_clock::now() + 5s, [] { return false; }));
         }},
    };
    constexpr double MAX_REAL_SECONDS = 20;  // much more than needed, because the machine can be busy
    const double realStart = readRealSeconds();
    for (const auto& [name, wait] : waits) {
        SCOPED_TRACE(name);
        const auto steadyStart = steady_clock::now();
        const auto wallStart = system_clock::now();
        wait();
        EXPECT_GE(steady_clock::now() - steadyStart, 5s);
        EXPECT_GE(system_clock::now() - wallStart, 5s);
    }
    EXPECT_LT(readRealSeconds() - realStart, MAX_REAL_SECONDS);
    close(epoll);
}

TEST(HostClock, LetsAWaitEndEarlyIfItsEventOccurs)
{
    // Another thread notifies the condition variable at once. Without this event, the wait would last for an hour.
    std::mutex mutex;
    std::condition_variable condition;
    bool done = false;
    std::thread other([&] {
        const std::lock_guard lock(mutex);
        done = true;
        condition.notify_one();
    });
    std::unique_lock lock(mutex);
    EXPECT_TRUE(condition.wait_for(lock, 1h, [&] { return done; }));
    other.join();
}

// Runs a shell command that prints a number. Returns this number.
static long readOutputOf(const std::string& command)
{
    FILE* output = popen(command.c_str(), "r");
    long number = 0;
    EXPECT_EQ(fscanf(output, "%ld", &number), 1);
    pclose(output);
    return number;
}

TEST(HostClock, IsSharedByAllProcesses)
{
    // The host runs 50 times faster than real time. So after these 10 seconds of the host, its clocks are far ahead of
    // real time.
    std::this_thread::sleep_for(10s);
    const fs::path simhost = fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "bin/simhost";

    // The program "date" runs on this host, and on a simulated host that this host starts. Both must have the same
    // time.
    const std::string date = "date +%s";
    const struct {
        const char* title;
        std::string command;
    } rows[] = {
        {"on this host", date},
        {"on a host that this host starts", "'" + simhost.string() + "' --scenario none -- " + date},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        const time_t timeBefore = time(nullptr);
        const long timeOfDate = readOutputOf(row.command);
        EXPECT_GE(timeOfDate, timeBefore);
        EXPECT_LE(timeOfDate, time(nullptr));
    }
}
