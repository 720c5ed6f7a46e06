// run: threads
#include "common/Threads.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <chrono>
#include <thread>

#include "simulation/testing/NoMoreThreads.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

static void* countRun(void* counter)
{
    ++*static_cast<std::atomic<int>*>(counter);
    return nullptr;
}

TEST(Threads, CreateStartsOnlyOneThreadAtATime)
{
    std::atomic<int> runs{0};
    CRizThread thread;
    for (int direct : {0, 1}) {
        EXPECT_NE(thread.Create(countRun, &runs, 0, direct), 0u);
        EXPECT_EQ(thread.Create(countRun, &runs, 0, direct), 0u);
        EXPECT_FALSE(thread.Terminated());
        thread.Terminate();
        EXPECT_TRUE(thread.Terminated());
        EXPECT_EQ(runs, 1 + direct);
    }
    EXPECT_EQ(thread.WaitForTermination(), 1);
}

TEST(Threads, SignalIsKeptUntilOneWaitHasUsedIt)
{
    // Two signals before the wait count as one.
    CRizThread thread;
    thread.Signal();
    thread.Signal();
    EXPECT_EQ(thread.WaitForSignal(-1), 0);
    EXPECT_EQ(thread.WaitForSignal(0), -1);
    // A signal that is cleared does not end the wait.
    thread.Signal();
    thread.UnSignal();
    const auto start = Clock::now();
    EXPECT_EQ(thread.WaitForSignal(30), -1);
    EXPECT_GE(Clock::now() - start, 30ms);
}

TEST(Threads, SignalWakesTheThreadImmediately)
{
    static constexpr int ROUNDS = 200;
    struct Pair {
        CRizThread ping, pong;
    } pair;
    const auto replyToSignals = [](void* data) -> void* {
        auto& [ping, pong] = *static_cast<Pair*>(data);
        for (int i = 0; i < ROUNDS; ++i) {
            ping.WaitForSignal(i % 2 ? -1 : 60000);
            pong.Signal();
        }
        return nullptr;
    };
    const auto start = Clock::now();
    pair.ping.Create(replyToSignals, &pair);
    for (int i = 0; i < ROUNDS; ++i) {
        pair.ping.Signal();
        ASSERT_EQ(pair.pong.WaitForSignal(60000), 0);
    }
    pair.ping.WaitForTermination();
    EXPECT_LT(Clock::now() - start, 10s);  // a wait that polls would need half a second in each round
}

namespace {
// A thread that sleeps until its end is requested. It then needs 20 milliseconds to end.
struct Sleeper {
    std::atomic<bool>& ended;
    CRizThread thread{};

    explicit Sleeper(std::atomic<bool>& ended) : ended(ended) { thread.Create(sleep, this); }

    static void* sleep(void* data)
    {
        auto& self = *static_cast<Sleeper*>(data);
        while (!self.thread.Terminated())
            self.thread.WaitForSignal(-1);
        std::this_thread::sleep_for(20ms);
        self.ended = true;
        return nullptr;
    }
};
}  // namespace

TEST(Threads, AllCallersOfTerminateWaitForTheEnd)
{
    std::atomic<bool> ended{false};
    Sleeper sleeper(ended);
    std::thread other([&] {
        sleeper.thread.Terminate();
        EXPECT_TRUE(ended);
    });
    sleeper.thread.Terminate();
    EXPECT_TRUE(ended);
    other.join();
}

TEST(Threads, DestructorEndsTheThread)
{
    std::atomic<bool> ended{false};
    {
        Sleeper sleeper(ended);
    }
    EXPECT_TRUE(ended);
}

TEST(Threads, ThreadCanEndAndDeleteItself)
{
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
    // Without a handler, the signal would end this process.
    signal(SIGALRM, SIG_DFL);
    CRizThread first;
    raise(SIGALRM);

    // The program has its own handler.
    static std::atomic<int> alarms = 0;
    signal(SIGALRM, [](int) { ++alarms; });
    CRizThread second;
    raise(SIGALRM);
    EXPECT_EQ(alarms, 1);
}

namespace {
// Units of work for a pool. Each unit takes the time `unit`.
struct Work {
    std::atomic<int> left{0};
    std::atomic<int> running{0};  // worker functions that have not returned
    std::atomic<int> started{0};
    std::chrono::microseconds unit{0};
    std::atomic<bool> isHeld{false};  // while this is set, no unit ends

    void release()
    {
        isHeld = false;
        isHeld.notify_all();
    }

    static void run(CRizTpThread* worker, void* data)
    {
        auto& work = *static_cast<Work*>(data);
        ++work.running;
        ++work.started;
        while (!worker->Terminated()) {
            worker->WaitForSignal(-1);
            while (!worker->Terminated() && worker->IsEnabled() && work.left.fetch_sub(1) > 0) {
                std::this_thread::sleep_for(work.unit);
                work.isHeld.wait(true);
            }
            worker->SetIdle();
        }
        --work.running;
    }
};
}  // namespace

static void waitFor(const std::atomic<int>& value, int expected)
{
    while (value != expected)
        std::this_thread::sleep_for(1ms);
}

TEST(ThreadPool, HasAtMostFifteenWorkersAndCanShrink)
{
    // All operations work on an empty pool.
    Work work;
    CRizThreadPool pool;
    EXPECT_TRUE(pool.AllThreadsIdle());
    pool.TerminateThreads();
    pool.TerminateThreadsImmediate();
    pool.WaitUntilTerminated();

    // Request 20 workers, and then 3.
    pool.AdjustThreadCount(20, Work::run, &work);
    waitFor(work.running, 15);
    pool.AdjustThreadCount(3, Work::run, &work);
    EXPECT_EQ(work.running, 3);
    pool.TerminateThreads();
    EXPECT_EQ(work.running, 0);
    EXPECT_EQ(work.started, 15);
}

TEST(ThreadPool, IsBusyUntilAllWorkersAreIdle)
{
    Work work;
    work.unit = 100us;
    CRizThreadPool pool;
    pool.AdjustThreadCount(4, Work::run, &work);
    EXPECT_TRUE(pool.AllThreadsIdle());
    for (int round = 0; round < 2; ++round) {
        work.left = 100;
        pool.EnableThreads();
        while (!pool.AllThreadsIdle())
            std::this_thread::sleep_for(1ms);
        EXPECT_LE(work.left, 0);
    }
}

TEST(ThreadPool, WaitUntilIdleEndsWithTheLastWorker)
{
    Work work;
    work.unit = 50ms;
    work.isHeld = true;
    CRizThreadPool pool;
    EXPECT_TRUE(pool.WaitUntilIdle(0));
    pool.AdjustThreadCount(3, Work::run, &work);
    work.left = 4;
    const auto start = Clock::now();
    pool.EnableThreads();
    EXPECT_FALSE(pool.WaitUntilIdle(1));
    work.release();
    EXPECT_TRUE(pool.WaitUntilIdle(60000));
    EXPECT_GE(Clock::now() - start, 100ms);  // three workers had four units, so one worker had two
    EXPECT_LT(Clock::now() - start, 30s);
}

TEST(ThreadPool, TerminateImmediateDoesNotWaitForWorkers)
{
    // Three workers are in the middle of a unit.
    Work work;
    work.left = 1 << 30;
    work.isHeld = true;
    CRizThreadPool pool;
    pool.AdjustThreadCount(3, Work::run, &work);
    pool.EnableThreads();
    waitFor(work.running, 3);
    while (work.left > (1 << 30) - 3)
        std::this_thread::sleep_for(1ms);

    pool.TerminateThreadsImmediate();
    EXPECT_EQ(work.running, 3);
    EXPECT_TRUE(pool.AllThreadsIdle());

    // The pool can start new workers at once.
    Work next;
    pool.AdjustThreadCount(2, Work::run, &next);

    work.release();
    pool.WaitUntilTerminated();
    EXPECT_EQ(work.running, 0);
    waitFor(next.running, 2);
}

TEST(ThreadPool, DestructorEndsBusyWorkers)
{
    for (int round = 0; round < 50; ++round) {
        auto work = std::make_unique<Work>();
        work->left = 1 << 30;
        work->unit = std::chrono::microseconds(round % 5 * 100);
        {
            CRizThreadPool pool;
            pool.AdjustThreadCount(15, Work::run, work.get());
            pool.EnableThreads();
            if (round % 2) {
                pool.TerminateThreadsImmediate();
                pool.AdjustThreadCount(15, Work::run, work.get());
                pool.EnableThreads();
            }
        }
        EXPECT_EQ(work->running, 0);
        EXPECT_GT(work->left, 0);
    }
}

TEST(ThreadPool, DoesNotWaitForWorkersThatCouldNotBeStarted)
{
    // One pool has a worker when the system runs out of threads. The other pool is new.
    Work work;
    CRizThreadPool pool;
    pool.AdjustThreadCount(1, Work::run, &work);
    waitFor(work.running, 1);

    CRizThreadPool second;
    {
        const NoMoreThreads none;
        pool.AdjustThreadCount(5, Work::run, &work);
        second.AdjustThreadCount(5, Work::run, &work);
    }

    EXPECT_EQ(work.started, 1);
    // All operations of both pools still end. The second pool has no thread that waits for workers.
    second.AdjustThreadCount(2, Work::run, &work);

    for (auto* each : {&pool, &second}) {
        each->EnableThreads();
        while (!each->AllThreadsIdle())
            std::this_thread::sleep_for(1ms);
        each->TerminateThreadsImmediate();
        each->WaitUntilTerminated();
    }
    EXPECT_EQ(work.running, 0);
}
