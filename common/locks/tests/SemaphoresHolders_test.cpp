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

static bool take()
{
    return acquireHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK;
}

namespace {
// Processes that use the port for a moment each, all from the same instant on.
struct Waiters {
    struct Shared {
        std::atomic<bool> start;
        std::atomic<int> inside, served;
    };
    static constexpr int COUNT = 8;
    Shared& shared =
        *static_cast<Shared*>(mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));

    explicit Waiters(const std::function<void()>& begin = [] {})
    {
        for (int i = 0; i < COUNT; ++i) {
            if (fork() == 0) {
                use(begin);
                _exit(0);
            }
        }
    }
    ~Waiters() { munmap(&shared, sizeof shared); }

    void use(const std::function<void()>& begin)
    {
        while (!shared.start)
            std::this_thread::yield();
        begin();
        AdapterLock lock(0);
        const bool alone = lock && ++shared.inside == 1;
        std::this_thread::sleep_for(1ms);
        shared.served += alone;
        --shared.inside;
    }
    // How many had the port to themselves.
    int served()
    {
        while (wait(nullptr) > 0) {
        }
        return shared.served;
    }
};
}  // namespace

TEST_F(SemaphoresHolders, PortOfAKilledProcessPassesFromWaiterToWaiter)
{
    EXPECT_TRUE(AdapterLock(1));  // the others are children of a process that keeps records itself
    for (int round = 0; round < 20; ++round) {
        OtherProcess holder(take);
        Waiters waiters;
        const bool waitingAlready = round == 0;
        if (waitingAlready) {
            waiters.shared.start = true;
            std::this_thread::sleep_for(50ms);
            EXPECT_EQ(waiters.shared.served, 0);
        }
        holder.kill();
        waiters.shared.start = true;
        EXPECT_EQ(waiters.served(), Waiters::COUNT);
        EXPECT_EQ(readSemaphoreCounts(), "111");
    }
}

TEST_F(SemaphoresHolders, ProcessesThatStartTogetherOverAStrangersFilesHoldNoPortTogether)
{
    for (int round = 0; round < 30; ++round) {
        for (const char* file : {"/dev/shm/RizHbaSem_holders", "/dev/shm/sem.RizHbaSem_000"})
            ASSERT_EQ(chown(file, 1234, 1234), 0);
        Waiters waiters(fillTable);
        waiters.shared.start = true;
        ASSERT_EQ(waiters.served(), Waiters::COUNT) << round;
    }
}

// Two processes take the port in turn without a pause. Each is killed at some instruction.
TEST_F(SemaphoresHolders, ProcessesMayEndAtAnyInstruction)
{
    constexpr int ROUNDS = 150;
    struct Shared {
        std::atomic<int> holder, holds;
        std::atomic<bool> isShared;
    };
    void* memory = mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    Shared& shared = *static_cast<Shared*>(memory);
    const auto startBusy = [&](int self) {
        const pid_t process = fork();
        while (process == 0) {
            const AdapterLock lock(0);
            shared.holder = self;
            ++shared.holds;
            if (!lock || shared.holder != self)
                shared.isShared = true;
        }
        return process;
    };
    std::minstd_rand random(std::random_device{}());
    for (int round = 0; round < ROUNDS; ++round) {
        const int holds = shared.holds;
        const pid_t processes[] = {startBusy(0), round % 2 ? startBusy(1) : 0};
        while (shared.holds < holds + 2)
            std::this_thread::sleep_for(100us);
        for (const pid_t process : processes) {
            std::this_thread::sleep_for(random() % 300 * 1us);
            if (process && kill(process, SIGKILL) == 0)
                waitpid(process, nullptr, 0);
        }
        AdapterLock lock(0);
        ASSERT_TRUE(lock) << round;
        ASSERT_EQ(readSemaphoreCounts(), "011") << round;
        lock.release();
        ASSERT_EQ(readSemaphoreCounts(), "111") << round;
    }
    EXPECT_FALSE(shared.isShared);
    munmap(memory, sizeof(Shared));
}

TEST_F(SemaphoresHolders, WaiterGetsItsTurnBesideBusyThreads)
{
    constexpr int BUSY = 3, WAITS = 31;
    int holds = 0;  // under the lock
    std::atomic<int> seenHolds = 0;
    std::vector<std::jthread> busy(BUSY);
    for (std::jthread& thread : busy)
        thread = std::jthread([&](std::stop_token stop) {
            while (!stop.stop_requested()) {
                const AdapterLock lock(0);
                ASSERT_TRUE(lock);
                const int before = holds;
                std::this_thread::sleep_for(1ms);
                seenHolds = holds = before + 1;
            }
        });
    int onTime = 0;
    for (int wait = 0; wait < WAITS; ++wait) {
        std::this_thread::sleep_for(2ms);
        const int before = seenHolds;
        const AdapterLock lock(0);
        ASSERT_TRUE(lock);
        const int found = holds;
        onTime += found - before <= BUSY + 1;
        std::this_thread::sleep_for(1ms);
        EXPECT_EQ(holds, found) << "there were two holders";
    }
    EXPECT_GT(onTime, WAITS / 2) << "but for the moments when this thread had no processor";
}

TEST_F(SemaphoresHolders, ChildrenOfBusyThreadsKeepNothing)
{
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
    EXPECT_LT(std::chrono::steady_clock::now() - start, 2s) << "a child has kept a place in the queue";
}

TEST_F(SemaphoresHolders, ChildOfAKilledProcessDoesNotKeepItsPort)
{
    OtherProcess holder([] {
        const bool taken = take();
        if (fork() == 0)
            pause();  // until the simulated host ends
        return taken;
    });
    holder.kill();
    EXPECT_TRUE(AdapterLock(0));
}

TEST_F(SemaphoresHolders, ThreadsMayOutliveTheClosing)
{
    AdapterLock lock(0);
    std::thread waiter([] { AdapterLock late(0); });
    std::this_thread::sleep_for(50ms);  // the waiter waits for a port that is closed now
    closeHbaSemaphore();
    EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(1), RM_STATUS_ERROR);
    EXPECT_EQ(releaseHbaSemaphoreByBoardNumber(1), RM_STATUS_ERROR);
    EXPECT_EQ(readSemaphoreCounts(), "011");
    lock.release();
    waiter.join();
    EXPECT_EQ(readSemaphoreCounts(), "111");
}
