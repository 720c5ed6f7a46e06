// run: simhost
// run: threads
#include <sys/mman.h>

#include <atomic>
#include <thread>

#include "common/tests/SemaphoresFixture.h"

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

    Waiters()
    {
        for (int i = 0; i < COUNT; ++i) {
            if (fork() == 0) {
                use();
                _exit(0);
            }
        }
    }
    ~Waiters() { munmap(&shared, sizeof shared); }

    void use()
    {
        while (!shared.start)
            std::this_thread::yield();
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
        EXPECT_EQ(counts(), "111");
    }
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
    std::this_thread::sleep_for(50ms);  // the waiter sleeps in the semaphore that is closed now
    closeHbaSemaphore();
    EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(1), RM_STATUS_ERROR);
    EXPECT_EQ(releaseHbaSemaphoreByBoardNumber(1), RM_STATUS_ERROR);
    EXPECT_EQ(counts(), "101");
    lock.release();
    waiter.join();
    EXPECT_EQ(counts(), "111");
}
