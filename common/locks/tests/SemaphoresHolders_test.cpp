// run: simhost
// run: threads
#include <sys/mman.h>

#include <atomic>
#include <random>
#include <thread>
#include <vector>

#include "common/locks/tests/SemaphoresFixture.h"

using namespace std::chrono_literals;
using SemaphoresHolders = SemaphoresFixture;

static bool acquireFirstPort()
{
    return acquireHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK;
}

namespace {
// Several processes that start to wait for the first port at the same time. Each one holds the port for a millisecond.
struct Waiters {
    struct Shared {
        std::atomic<bool> start;
        std::atomic<int> holders, succeeded;
    };
    static constexpr int COUNT = 8;
    Shared& shared =
        *static_cast<Shared*>(mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));

    explicit Waiters(const std::function<void()>& prepare = [] {})
    {
        for (int i = 0; i < COUNT; ++i) {
            if (fork() == 0) {
                usePort(prepare);
                _exit(0);
            }
        }
    }
    ~Waiters() { munmap(&shared, sizeof shared); }

    void usePort(const std::function<void()>& prepare)
    {
        while (!shared.start)
            std::this_thread::yield();
        prepare();
        AdapterLock lock(0);
        const bool isOnlyHolder = lock && ++shared.holders == 1;
        std::this_thread::sleep_for(1ms);
        shared.succeeded += isOnlyHolder;
        --shared.holders;
    }
    // Waits until all processes have ended. Returns how many of them were the only holder of the port.
    int waitAndCountSuccesses()
    {
        while (wait(nullptr) > 0) {
        }
        return shared.succeeded;
    }
};
}  // namespace

TEST_F(SemaphoresHolders, WaitersGetThePortOfAKilledProcessOneAfterAnother)
{
    EXPECT_TRUE(AdapterLock(1));  // so that this process has opened the holders' file before it forks
    for (int round = 0; round < 20; ++round) {
        OtherProcess holder(acquireFirstPort);
        Waiters waiters;
        // In the first round, the processes already wait when the holder is killed.
        const bool startsBeforeKill = round == 0;
        if (startsBeforeKill) {
            waiters.shared.start = true;
            std::this_thread::sleep_for(50ms);
            EXPECT_EQ(waiters.shared.succeeded, 0);
        }
        holder.kill();
        waiters.shared.start = true;
        EXPECT_EQ(waiters.waitAndCountSuccesses(), Waiters::COUNT);
        EXPECT_EQ(readSemaphoreCounts(), "111");
    }
}

TEST_F(SemaphoresHolders, ProcessesThatReplaceForeignFilesTogetherNeverHoldAPortTogether)
{
    constexpr uid_t OTHER_USER = 1234;
    for (int round = 0; round < 30; ++round) {
        for (const char* file : {"/dev/shm/RizHbaSem_holders", "/dev/shm/sem.RizHbaSem_000"})
            ASSERT_EQ(chown(file, OTHER_USER, OTHER_USER), 0);
        Waiters waiters(fillTable);
        waiters.shared.start = true;
        ASSERT_EQ(waiters.waitAndCountSuccesses(), Waiters::COUNT) << round;
    }
}

// One or two processes acquire and release the port without a pause. They are killed at random times.
TEST_F(SemaphoresHolders, PortCanBeUsedAfterAProcessDiedAtAnyInstruction)
{
    constexpr int ROUNDS = 150;
    struct Shared {
        std::atomic<int> holder, holds;
        std::atomic<bool> hadTwoHolders;
    };
    void* memory = mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    Shared& shared = *static_cast<Shared*>(memory);
    const auto startBusyProcess = [&](int self) {
        const pid_t process = fork();
        while (process == 0) {
            const AdapterLock lock(0);
            shared.holder = self;
            ++shared.holds;
            if (!lock || shared.holder != self)
                shared.hadTwoHolders = true;
        }
        return process;
    };
    std::minstd_rand random(std::random_device{}());
    for (int round = 0; round < ROUNDS; ++round) {
        // Start the processes, wait until they have held the port, and kill them.
        const int holds = shared.holds;
        const pid_t processes[] = {startBusyProcess(0), round % 2 ? startBusyProcess(1) : 0};
        while (shared.holds < holds + 2)
            std::this_thread::sleep_for(100us);
        for (const pid_t process : processes) {
            std::this_thread::sleep_for(random() % 300 * 1us);
            if (process && kill(process, SIGKILL) == 0)
                waitpid(process, nullptr, 0);
        }
        // This process can acquire and release the port.
        AdapterLock lock(0);
        ASSERT_TRUE(lock) << round;
        ASSERT_EQ(readSemaphoreCounts(), "011") << round;
        lock.release();
        ASSERT_EQ(readSemaphoreCounts(), "111") << round;
    }
    EXPECT_FALSE(shared.hadTwoHolders);
    munmap(memory, sizeof(Shared));
}

TEST_F(SemaphoresHolders, WaitingThreadGetsItsTurnBesideBusyThreads)
{
    constexpr int BUSY_THREADS = 3, ATTEMPTS = 31;
    int holds = 0;                         // how often the busy threads have held the port; guarded by the port
    std::atomic<int> holdsBeforeWait = 0;  // the same number, for reading without the port
    std::vector<std::jthread> busy(BUSY_THREADS);
    for (std::jthread& thread : busy)
        thread = std::jthread([&](std::stop_token stop) {
            while (!stop.stop_requested()) {
                const AdapterLock lock(0);
                ASSERT_TRUE(lock);
                const int before = holds;
                std::this_thread::sleep_for(1ms);
                holdsBeforeWait = holds = before + 1;
            }
        });
    // This thread is on time if each busy thread has held the port at most about once while this thread waited.
    int onTime = 0;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        std::this_thread::sleep_for(2ms);
        const int before = holdsBeforeWait;
        const AdapterLock lock(0);
        ASSERT_TRUE(lock);
        const int after = holds;
        onTime += after - before <= BUSY_THREADS + 1;
        std::this_thread::sleep_for(1ms);
        EXPECT_EQ(holds, after) << "only one thread may hold the port";
    }
    EXPECT_GT(onTime, ATTEMPTS / 2) << "the thread must be on time in most attempts";
}

TEST_F(SemaphoresHolders, ForkedChildrenOfWaitingThreadsDoNotStayInTheQueue)
{
    // Threads of a process use the port all the time, while the process forks children that live on.
    OtherProcess parent([] {
        for (int thread = 0; thread < 3; ++thread)
            std::thread([] {
                for (;;)
                    AdapterLock lock(0);
            }).detach();
        for (int child = 0; child < 20; ++child) {
            std::this_thread::sleep_for(1ms);
            if (fork() == 0)
                pause();  // until the simulated host ends
        }
        return true;
    });
    parent.kill();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(AdapterLock(0));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 2s) << "no child may have a place in the queue";
}

TEST_F(SemaphoresHolders, ForkedChildOfAKilledProcessDoesNotHoldItsPort)
{
    OtherProcess holder([] {
        const bool isAcquired = acquireFirstPort();
        if (fork() == 0)
            pause();  // until the simulated host ends
        return isAcquired;
    });
    holder.kill();
    EXPECT_TRUE(AdapterLock(0));
}

TEST_F(SemaphoresHolders, ThreadsCanReleasePortsAfterTheSemaphoresAreClosed)
{
    // One thread holds the port, and another one waits for it, when the semaphores are closed.
    AdapterLock lock(0);
    std::thread waiter([] { AdapterLock late(0); });
    std::this_thread::sleep_for(50ms);
    closeHbaSemaphore();
    EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(1), RM_STATUS_ERROR);
    EXPECT_EQ(releaseHbaSemaphoreByBoardNumber(1), RM_STATUS_ERROR);
    // The holder can still release the port, and then the waiting thread gets it.
    EXPECT_EQ(readSemaphoreCounts(), "011");

    lock.release();
    waiter.join();
    EXPECT_EQ(readSemaphoreCounts(), "111");
}
