// ./test.sh tsan also runs this file, to find data races.
#include "common/Threads.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <chrono>
#include <thread>

#include "simulation/testing/NoMoreThreads.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

static constexpr int NO_LIMIT = -1;                  // for WaitForSignal()
static constexpr int SIGNALLED = 0, TIMED_OUT = -1;  // results of WaitForSignal()

static void* countRun(void* counter)
{
    ++*static_cast<std::atomic<int>*>(counter);
    return nullptr;
}

TEST(Threads, CreateStartsOnlyOneThreadAtATime)
{
    // While the object has a thread, Create() fails. When this thread has ended, the object can start another one.
    constexpr pthread_t FAILED = 0;
    constexpr int UNUSED = 0;
    std::atomic<int> runs{0};
    CRizThread thread;
    int expectedRuns = 0;
    // The last parameter of Create() selects one of two ways to start the function. Both must work in the same way.
    for (const int withoutRunThread : {false, true}) {
        SCOPED_TRACE(withoutRunThread ? "without RunThread()" : "with RunThread()");
        EXPECT_NE(thread.Create(countRun, &runs, UNUSED, withoutRunThread), FAILED);
        EXPECT_EQ(thread.Create(countRun, &runs, UNUSED, withoutRunThread), FAILED);
        EXPECT_FALSE(thread.Terminated());
        thread.Terminate();
        EXPECT_TRUE(thread.Terminated());
        EXPECT_EQ(runs, ++expectedRuns);
    }
    EXPECT_EQ(thread.WaitForTermination(), 1) << "without a thread, the call must return at once";
}

TEST(Threads, SignalIsKeptUntilOneWaitHasUsedIt)
{
    // Two signals before the wait count as one.
    CRizThread thread;
    thread.Signal();
    thread.Signal();
    EXPECT_EQ(thread.WaitForSignal(NO_LIMIT), SIGNALLED);
    EXPECT_EQ(thread.WaitForSignal(0), TIMED_OUT);

    // A signal that is cleared does not end the wait.
    thread.Signal();
    thread.UnSignal();
    const auto start = Clock::now();
    EXPECT_EQ(thread.WaitForSignal(30), TIMED_OUT);
    EXPECT_GE(Clock::now() - start, 30ms);
}

TEST(Threads, SignalWakesTheThreadImmediately)
{
    // This thread and another one signal each other in turn. Waits with and without a time limit must end immediately.
    static constexpr int ROUNDS = 200, ONE_MINUTE = 60000;
    struct Pair {
        CRizThread ping, pong;
    } pair;
    const auto replyToSignals = [](void* data) -> void* {
        auto& [ping, pong] = *static_cast<Pair*>(data);
        for (int i = 0; i < ROUNDS; ++i) {
            ping.WaitForSignal(i % 2 ? NO_LIMIT : ONE_MINUTE);
            pong.Signal();
        }
        return nullptr;
    };
    const auto start = Clock::now();
    pair.ping.Create(replyToSignals, &pair);
    for (int i = 0; i < ROUNDS; ++i) {
        pair.ping.Signal();
        ASSERT_EQ(pair.pong.WaitForSignal(ONE_MINUTE), SIGNALLED);
    }
    pair.ping.WaitForTermination();
    EXPECT_LT(Clock::now() - start, 10s);  // if the waits polled every half second, this would take more than a minute
}

namespace {
// A thread that sleeps until its end is requested. It then needs 20 milliseconds to end.
struct Sleeper {
    std::atomic<bool>& hasEnded;
    CRizThread thread{};

    explicit Sleeper(std::atomic<bool>& hasEnded) : hasEnded(hasEnded) { thread.Create(sleep, this); }

    static void* sleep(void* data)
    {
        auto& self = *static_cast<Sleeper*>(data);
        while (!self.thread.Terminated())
            self.thread.WaitForSignal(NO_LIMIT);
        std::this_thread::sleep_for(20ms);
        self.hasEnded = true;
        return nullptr;
    }
};
}  // namespace

TEST(Threads, AllCallersOfTerminateWaitForTheEnd)
{
    // Two threads call Terminate() for the same sleeping thread. Both calls must wait until this thread has ended.
    std::atomic<bool> hasEnded{false};
    Sleeper sleeper(hasEnded);
    std::thread otherCaller([&] {
        sleeper.thread.Terminate();
        EXPECT_TRUE(hasEnded);
    });
    sleeper.thread.Terminate();
    EXPECT_TRUE(hasEnded);
    otherCaller.join();
}

TEST(Threads, DestructorEndsTheThread)
{
    // The thread sets hasEnded shortly after its end was requested. The destructor must wait for this.
    std::atomic<bool> hasEnded{false};
    {
        Sleeper sleeper(hasEnded);
    }
    EXPECT_TRUE(hasEnded);
}

TEST(Threads, ThreadCanEndAndDeleteItself)
{
    // The thread requests its own end, and deletes its object. It must not wait for its end, because this wait would
    // never finish.
    struct Data {
        CRizThread* thread;
        std::atomic<bool> deleted;
    } data{new CRizThread, false};
    const auto deleteThread = [](void* pointer) -> void* {
        auto& data = *static_cast<Data*>(pointer);
        data.thread->Terminate();
        delete data.thread;
        data.deleted = true;
        return nullptr;
    };
    data.thread->Create(deleteThread, &data);
    while (!data.deleted)
        std::this_thread::yield();
}

TEST(Threads, AlarmSignalDoesNotEndTheProcessAndReachesItsHandler)
{
    // The program has no handler, so the signal would end this process. The first CRizThread installs a handler.
    signal(SIGALRM, SIG_DFL);
    const CRizThread first;
    raise(SIGALRM);

    // The program has its own handler, which the next CRizThread must not replace.
    static std::atomic<int> alarms = 0;
    signal(SIGALRM, [](int) { ++alarms; });
    const CRizThread second;
    raise(SIGALRM);
    EXPECT_EQ(alarms, 1);
}

namespace {
// Many units of work, which the workers of a pool carry out. Each worker takes one unit after another, and becomes idle
// when no unit is left.
struct Work {
    std::atomic<int> unitsLeft{0};  // becomes negative when idle workers look for more
    std::chrono::microseconds timeOfUnit{0};
    std::atomic<bool> isHeld{false};     // while this is set, no unit ends
    std::atomic<int> runningWorkers{0};  // worker functions that have not returned
    std::atomic<int> startedWorkers{0};  // how often the worker function was called

    void release()
    {
        isHeld = false;
        isHeld.notify_all();
    }

    static void run(CRizTpThread* worker, void* data)
    {
        auto& work = *static_cast<Work*>(data);
        ++work.runningWorkers;
        ++work.startedWorkers;
        while (!worker->Terminated()) {
            worker->WaitForSignal(NO_LIMIT);
            while (!worker->Terminated() && worker->IsEnabled() && work.unitsLeft.fetch_sub(1) > 0) {
                std::this_thread::sleep_for(work.timeOfUnit);
                work.isHeld.wait(true);
            }
            worker->SetIdle();
        }
        --work.runningWorkers;
    }
};
}  // namespace

static constexpr int ENDLESS = 1 << 30;  // more units of work than the workers of any test can do

static void waitUntilEqual(const std::atomic<int>& value, int expected)
{
    while (value != expected)
        std::this_thread::sleep_for(1ms);
}

static void waitUntilIdle(CRizThreadPool& pool)
{
    while (!pool.AllThreadsIdle())
        std::this_thread::sleep_for(1ms);
}

TEST(ThreadPool, HasAtMostFifteenWorkersAndCanShrink)
{
    // All operations of an empty pool must return at once.
    Work work;
    CRizThreadPool pool;
    EXPECT_TRUE(pool.AllThreadsIdle());
    pool.TerminateThreads();
    pool.TerminateThreadsImmediate();
    pool.WaitUntilRemovedThreadsHaveEnded();

    // A pool has at most 15 workers. So if 20 workers are requested, only 15 start.
    pool.AdjustThreadCount(20, Work::run, &work);
    waitUntilEqual(work.runningWorkers, 15);

    // Now only 3 workers are requested. The other 12 workers must end before the call returns.
    pool.AdjustThreadCount(3, Work::run, &work);
    EXPECT_EQ(work.runningWorkers, 3);
    pool.TerminateThreads();
    EXPECT_EQ(work.runningWorkers, 0);
    EXPECT_EQ(work.startedWorkers, 15);
}

TEST(ThreadPool, IsBusyUntilAllWorkersAreIdle)
{
    // The pool has four workers. Each unit of their work takes 100 microseconds.
    Work work;
    work.timeOfUnit = 100us;
    CRizThreadPool pool;
    pool.AdjustThreadCount(4, Work::run, &work);
    EXPECT_TRUE(pool.AllThreadsIdle());

    // When the pool reports that all workers are idle, no work may be left. The same workers can then get new work.
    for (int round = 0; round < 2; ++round) {
        work.unitsLeft = 100;
        pool.EnableThreads();
        waitUntilIdle(pool);
        EXPECT_LE(work.unitsLeft, 0);  // negative if idle workers have looked for more units
    }
}

TEST(ThreadPool, WaitUntilIdleEndsWithTheLastWorker)
{
    // The pool gets three workers. Each unit of their work takes 50 milliseconds, and cannot end before work.release().
    constexpr int ONE_MINUTE = 60000;
    Work work;
    work.timeOfUnit = 50ms;
    work.isHeld = true;
    CRizThreadPool pool;
    EXPECT_TRUE(pool.WaitUntilIdle(0)) << "an empty pool must be idle";
    pool.AdjustThreadCount(3, Work::run, &work);

    // As long as the work is blocked, WaitUntilIdle() must end with a time-out.
    work.unitsLeft = 4;
    const auto start = Clock::now();
    pool.EnableThreads();
    EXPECT_FALSE(pool.WaitUntilIdle(1));

    // Now the work can end. Three workers have four units, so they need at least the time of two units.
    work.release();
    EXPECT_TRUE(pool.WaitUntilIdle(ONE_MINUTE));
    EXPECT_GE(Clock::now() - start, 2 * work.timeOfUnit);
    EXPECT_LT(Clock::now() - start, 30s);
}

TEST(ThreadPool, TerminateImmediateDoesNotWaitForWorkers)
{
    // Three workers are in the middle of a unit, which does not end yet.
    Work work;
    work.unitsLeft = ENDLESS;
    work.isHeld = true;
    CRizThreadPool pool;
    pool.AdjustThreadCount(3, Work::run, &work);
    pool.EnableThreads();
    waitUntilEqual(work.runningWorkers, 3);
    waitUntilEqual(work.unitsLeft, ENDLESS - 3);

    // The pool removes the workers, although they are still running.
    pool.TerminateThreadsImmediate();
    EXPECT_EQ(work.runningWorkers, 3);
    EXPECT_TRUE(pool.AllThreadsIdle()) << "the pool must be empty";

    // The pool can start new workers at once. They only wait for work, because EnableThreads() is not called, but they
    // also count as running.
    Work next;
    pool.AdjustThreadCount(2, Work::run, &next);

    // WaitUntilRemovedThreadsHaveEnded() waits for the removed workers, and not for the new ones.
    work.release();
    pool.WaitUntilRemovedThreadsHaveEnded();
    EXPECT_EQ(work.runningWorkers, 0);
    waitUntilEqual(next.runningWorkers, 2);
}

TEST(ThreadPool, DestructorEndsBusyWorkers)
{
    // The work is deleted after each round, so that the sanitizers find workers that still use it.
    for (int round = 0; round < 50; ++round) {
        auto work = std::make_unique<Work>();
        work->unitsLeft = ENDLESS;
        work->timeOfUnit = round % 5 * 100us;  // so that the workers are not always at the same point of their work
        {
            CRizThreadPool pool;
            pool.AdjustThreadCount(15, Work::run, work.get());
            pool.EnableThreads();

            // In each second round, the pool removes its workers, and starts new ones. The destructor then has to wait
            // for the removed workers, too.
            if (round % 2 == 1) {
                pool.TerminateThreadsImmediate();
                pool.AdjustThreadCount(15, Work::run, work.get());
                pool.EnableThreads();
            }
        }
        EXPECT_EQ(work->runningWorkers, 0);
        EXPECT_GT(work->unitsLeft, 0);
    }
}

TEST(ThreadPool, DoesNotWaitForWorkersThatCouldNotBeStarted)
{
    // The system runs out of threads. At this time, the first pool has one worker, and the second pool is new.
    Work work;
    CRizThreadPool first, second;
    first.AdjustThreadCount(1, Work::run, &work);
    waitUntilEqual(work.runningWorkers, 1);
    {
        const NoMoreThreads none;
        first.AdjustThreadCount(5, Work::run, &work);
        second.AdjustThreadCount(5, Work::run, &work);
    }
    EXPECT_EQ(work.startedWorkers, 1);

    // Now threads can be started again. The second pool still has no thread that waits for the end of its workers, but
    // all operations must end nevertheless.
    second.AdjustThreadCount(2, Work::run, &work);
    for (CRizThreadPool* pool : {&first, &second}) {
        pool->EnableThreads();
        waitUntilIdle(*pool);
        pool->TerminateThreadsImmediate();
        pool->WaitUntilRemovedThreadsHaveEnded();
    }
    EXPECT_EQ(work.runningWorkers, 0);
}
