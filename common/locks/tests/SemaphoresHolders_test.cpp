// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <sys/mman.h>

#include <atomic>
#include <random>
#include <thread>
#include <vector>

#include "common/locks/tests/SemaphoresFixture.h"

using namespace std::chrono_literals;
using SemaphoresHolders = SemaphoresFixture;

// Returns an object of this type in memory that forked children share. Its members are 0 at first.
template <typename T>
static T& createSharedObject()
{
    return *static_cast<T*>(
        mmap(nullptr, sizeof(T), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1 /* no file */, 0));
}

namespace {
// Eight processes that wait for PORT_0. Set shared.start to let them begin at the same time. Then each process calls
// prepare(), acquires the port, and holds it for a millisecond.
struct Waiters {
    struct Shared {
        std::atomic<bool> start;
        std::atomic<int> holders;           // how many processes hold the port now
        std::atomic<int> exclusiveHolders;  // how many processes held the port alone
        std::atomic<int> refused;           // how many processes did not get the port
    };
    static constexpr int COUNT = 8;
    Shared& shared = createSharedObject<Shared>();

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
        const AdapterLock lock(PORT_0.board);
        if (!lock) {
            ++shared.refused;
            return;
        }
        const int holders = ++shared.holders;
        std::this_thread::sleep_for(1ms);
        if (holders == 1)
            ++shared.exclusiveHolders;
        --shared.holders;
    }
    // Waits until all processes have ended. Returns how many of them held the port while no other process held it.
    int waitAndCountExclusiveHolders()
    {
        while (wait(nullptr) > 0) {
        }
        return shared.exclusiveHolders;
    }
    // Returns a text for the message of a failed check.
    std::string describeFailures() const
    {
        const int additionalHolders = COUNT - shared.exclusiveHolders - shared.refused;
        return std::to_string(shared.refused) + " processes did not get the port, and " +
               std::to_string(additionalHolders) + " got it while another process held it";
    }
};
}  // namespace

TEST_F(SemaphoresHolders, WaitersGetThePortOfAKilledProcessOneAfterAnother)
{
    // Open the port holders' file, which contains the locks of the ports. The forked processes must not use this open
    // file, because they would share the locks of this process.
    EXPECT_TRUE(AdapterLock(PORT_1.board));
    for (int round = 0; round < 20; ++round) {
        SCOPED_TRACE(round);
        OtherProcess holder([] { return acquire(PORT_0); });
        Waiters waiters;

        // The processes of Waiters acquire PORT_0 when `start` is set. In the first round, this happens before the
        // holder is killed, and in the other rounds after that.
        if (round == 0) {
            waiters.shared.start = true;
            std::this_thread::sleep_for(50ms);
            EXPECT_EQ(waiters.shared.exclusiveHolders, 0);
        }

        // After the holder has been killed, all processes get the port, but never two at the same time: a process is
        // not counted if another one held the port together with it.
        holder.kill();
        waiters.shared.start = true;
        EXPECT_EQ(waiters.waitAndCountExclusiveHolders(), Waiters::COUNT) << waiters.describeFailures();
        EXPECT_EQ(readSemaphoreCounts(), ALL_FREE);
    }
}

TEST_F(SemaphoresHolders, ProcessesThatReplaceFilesOfOtherUsersNeverHoldAPortTogether)
{
    // The port holders' file and the semaphore of the port belong to another user. Eight processes replace these files
    // at the same time, and then acquire the port. A process is not counted if another one held the port together with
    // it.
    constexpr uid_t OTHER_USER = 1234;
    for (int round = 0; round < 30; ++round) {
        for (const char* file : {"/dev/shm/RizHbaSem_holders", "/dev/shm/sem.RizHbaSem_000"})
            ASSERT_EQ(chown(file, OTHER_USER, OTHER_USER), 0);
        Waiters waiters(openSemaphores);
        waiters.shared.start = true;
        ASSERT_EQ(waiters.waitAndCountExclusiveHolders(), Waiters::COUNT)
            << waiters.describeFailures() << " in round " << round;
    }
}

namespace {
// Shared by the test and the processes that startBusyProcess() starts. These processes record here how they use PORT_0.
struct PortUse {
    std::atomic<int> lastHolder;  // the number of the process that acquired the port last
    std::atomic<int> count;       // how often the port was acquired
    std::atomic<bool> hasFailed;  // a process did not get the port, or two processes held it at the same time
};
}  // namespace

// Starts a process that acquires and releases PORT_0 without a pause until it is killed.
static pid_t startBusyProcess(int number, PortUse& use)
{
    const pid_t process = fork();
    if (process != 0)
        return process;
    for (;;) {
        const AdapterLock lock(PORT_0.board);
        use.lastHolder = number;
        ++use.count;
        const bool hasOtherHolder = use.lastHolder != number;
        if (!lock || hasOtherHolder)
            use.hasFailed = true;
    }
}

TEST_F(SemaphoresHolders, PortCanBeUsedAfterAProcessDiedAtAnyInstruction)
{
    // Processes that use the port all the time are killed at random times. They set use.hasFailed if a process does not
    // get the port, or if two processes hold it together.
    constexpr int ROUNDS = 150;
    PortUse& use = createSharedObject<PortUse>();
    std::minstd_rand random(std::random_device{}());
    for (int round = 0; round < ROUNDS; ++round) {
        SCOPED_TRACE(round);

        // Start one busy process, and in every other round also a second one. Wait until the port has been used twice.
        const int countBefore = use.count;
        std::vector<pid_t> processes = {startBusyProcess(0, use)};
        if (round % 2 == 1)
            processes.push_back(startBusyProcess(1, use));
        while (use.count < countBefore + 2)
            std::this_thread::sleep_for(100us);

        for (const pid_t process : processes) {
            std::this_thread::sleep_for(random() % 300 * 1us);
            if (kill(process, SIGKILL) == 0)
                waitpid(process, nullptr, 0);
        }

        // This process must be able to acquire and release the port.
        AdapterLock lock(PORT_0.board);
        ASSERT_TRUE(lock);
        ASSERT_EQ(readSemaphoreCounts(), PORT_0_TAKEN);
        lock.release();
        ASSERT_EQ(readSemaphoreCounts(), ALL_FREE);
    }
    EXPECT_FALSE(use.hasFailed);
    munmap(&use, sizeof use);
}

TEST_F(SemaphoresHolders, WaitingThreadGetsItsTurnBesideBusyThreads)
{
    // Three busy threads acquire the port again and again, and hold it for a millisecond each time.
    constexpr int BUSY_THREADS = 3, ATTEMPTS = 31;
    int uses = 0;  // how often the busy threads have held the port; only the holder of the port changes it
    std::atomic<int> unguardedUses = 0;  // a copy of `uses` for a thread that does not hold the port
    std::vector<std::jthread> busy(BUSY_THREADS);
    for (std::jthread& thread : busy)
        thread = std::jthread([&](std::stop_token stop) {
            while (!stop.stop_requested()) {
                const AdapterLock lock(PORT_0.board);
                ASSERT_TRUE(lock);
                const int usesBefore = uses;
                std::this_thread::sleep_for(1ms);
                uses = usesBefore + 1;
                unguardedUses = uses;
            }
        });

    // This thread acquires the port too. The wait is fair if each busy thread has held the port at most about once
    // during this time.
    int fairWaits = 0;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        std::this_thread::sleep_for(2ms);
        const int usesBeforeWait = unguardedUses;
        const AdapterLock lock(PORT_0.board);
        ASSERT_TRUE(lock);
        const int usesAfterWait = uses;
        if (usesAfterWait - usesBeforeWait <= BUSY_THREADS + 1)
            ++fairWaits;
        std::this_thread::sleep_for(1ms);
        EXPECT_EQ(uses, usesAfterWait) << "no other thread may hold the port now";
    }
    EXPECT_GT(fairWaits, ATTEMPTS / 2) << "on a busy machine, some attempts may take longer, but not most of them";
}

TEST_F(SemaphoresHolders, ForkedChildrenOfWaitingThreadsDoNotStayInTheQueue)
{
    // Threads of a process use the port all the time. Meanwhile, the process forks children, which live on after it has
    // been killed.
    OtherProcess parent([] {
        for (int thread = 0; thread < 3; ++thread)
            std::thread([] {
                for (;;)
                    AdapterLock lock(PORT_0.board);
            }).detach();
        for (int child = 0; child < 20; ++child) {
            std::this_thread::sleep_for(1ms);
            if (fork() == 0)
                pause();  // until the simulated host ends
        }
        return true;
    });
    parent.kill();

    // If a child had kept the place of a waiting thread in the queue, this process would wait for 3 seconds.
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(AdapterLock(PORT_0.board));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
}

TEST_F(SemaphoresHolders, ForkedChildOfAKilledProcessDoesNotHoldItsPort)
{
    // A process acquires the port and forks a child. Then only the process is killed, and the child lives on.
    OtherProcess holder([] {
        const bool isAcquired = acquire(PORT_0);
        if (fork() == 0)
            pause();  // until the simulated host ends
        return isAcquired;
    });
    holder.kill();
    EXPECT_TRUE(AdapterLock(PORT_0.board));
}

TEST_F(SemaphoresHolders, ThreadsCanReleasePortsAfterTheSemaphoresAreClosed)
{
    // One thread holds the port, and another one waits for it, when the semaphores are closed.
    AdapterLock lock(PORT_0.board);
    std::thread waiter([] { AdapterLock late(PORT_0.board); });
    std::this_thread::sleep_for(50ms);
    closeHbaSemaphore();

    // From now on, no port can be acquired.
    EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(PORT_1.board), RM_STATUS_ERROR);
    EXPECT_EQ(releaseHbaSemaphoreByBoardNumber(PORT_1.board), RM_STATUS_ERROR);
    EXPECT_EQ(readSemaphoreCounts(), PORT_0_TAKEN);

    // The holder can still release its port. Then the waiting thread gets the port, and can release it too.
    lock.release();
    waiter.join();
    EXPECT_EQ(readSemaphoreCounts(), ALL_FREE);
}
