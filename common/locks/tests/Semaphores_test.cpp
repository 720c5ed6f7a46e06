// CTest runs this file on a simulated host: --clock-speed 10
// ./test.sh tsan also runs this file, to find data races.
//
// The clock is fast because many tests wait 3 seconds for a busy port.
#include "common/locks/Semaphores.h"

#include <chrono>
#include <filesystem>
#include <future>
#include <optional>
#include <thread>

#include "common/locks/RootLock.h"
#include "common/locks/SemaphoresMarks.h"
#include "common/locks/tests/SemaphoresFixture.h"
#include "simulation/testing/Timing.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Semaphores = SemaphoresFixture;

static constexpr uid_t ROOT = 0, USER = 1234;
static constexpr char HOLDERS_FILE[] = "/dev/shm/RizHbaSem_holders";  // see SemaphoresHolders.h
static constexpr char SEMAPHORE_OF_PORT_0[] = "/RizHbaSem_000";

TEST_F(Semaphores, AcquiresAPortByBoardNumberOrName)
{
    // Acquire each port by its board number. This must take only the semaphore of this port.
    static constexpr struct {
        int board;
        const char* countsWhileHeld;
    } ROWS[] = {{0, PORT_0_TAKEN}, {1, PORT_1_TAKEN}, {2, PORT_2_TAKEN}};
    for (const auto& [board, countsWhileHeld] : ROWS) {
        AdapterLock lock(board);
        EXPECT_TRUE(lock) << board;
        EXPECT_EQ(readSemaphoreCounts(), countsWhileHeld);
        lock.release();
        EXPECT_EQ(readSemaphoreCounts(), ALL_FREE);
    }

    // A port that was acquired by its name can also be released by its board number.
    EXPECT_EQ(acquireHbaSemaphore(PORT_1.name), RM_STATUS_OK);
    EXPECT_EQ(readSemaphoreCounts(), PORT_1_TAKEN);
    EXPECT_EQ(releaseHbaSemaphoreByBoardNumberLong(PORT_1.board), RM_STATUS_OK);
}

TEST_F(Semaphores, RefusesUnknownPorts)
{
    // The fixture has ports with the board numbers 0 to 2, and 255 is the largest board number that a port can have.
    // The status of releaseHbaSemaphoreByBoardNumber() distinguishes missing boards from impossible numbers.
    static constexpr struct {
        int board;
        RM_STATUS releaseStatus;
    } ROWS[] = {
        {-1, RM_STATUS_ERROR_INVALID_HANDLE},
        {3, RM_STATUS_ERROR},
        {255, RM_STATUS_ERROR},
        {256, RM_STATUS_ERROR_INVALID_HANDLE},
    };
    for (const auto& [board, releaseStatus] : ROWS) {
        EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(board), RM_STATUS_ERROR_INVALID_HANDLE) << board;
        EXPECT_EQ(acquireHbaSemaphoreByBoardNumberLong(board), RM_STATUS_ERROR_INVALID_HANDLE) << board;
        EXPECT_EQ(releaseHbaSemaphoreByBoardNumber(board), releaseStatus) << board;
        EXPECT_EQ(releaseHbaSemaphoreByBoardNumberLong(board), RM_STATUS_ERROR_INVALID_HANDLE) << board;
    }

    constexpr HBA_NAME UNKNOWN_PORT = {0x20};
    EXPECT_EQ(acquireHbaSemaphore(UNKNOWN_PORT), RM_STATUS_ERROR);
    EXPECT_EQ(acquireHbaSemaphoreLong(UNKNOWN_PORT), RM_STATUS_ERROR);
    EXPECT_EQ(releaseHbaSemaphore(UNKNOWN_PORT), RM_STATUS_ERROR);
    EXPECT_EQ(releaseHbaSemaphoreLong(UNKNOWN_PORT), RM_STATUS_ERROR);
    EXPECT_EQ(acquireAllAdapterSemaphores(UNKNOWN_PORT), RM_STATUS_ERROR);
    EXPECT_EQ(releaseAllAdapterSemaphores(UNKNOWN_PORT), RM_STATUS_ERROR);
}

TEST_F(Semaphores, ReportsBusyIfAnotherProcessHoldsThePort)
{
    OtherProcess other([] { return acquire(PORT_0); }, /* beforeExit */ [] { release(PORT_0); });

    // This process waits for the port for 3 seconds, and then gives up. Another port is free.
    const auto start = Clock::now();
    EXPECT_EQ(AdapterLock(PORT_0.board).status(), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_GE(Clock::now() - start, 3s);
    EXPECT_LT(Clock::now() - start, 30s);
    EXPECT_TRUE(AdapterLock(PORT_1.board));

    other.finish();
    EXPECT_TRUE(AdapterLock(PORT_0.board)) << "the port must be free after the other process has released it";
}

TEST_F(Semaphores, AcquiresAllPortsOfAnAdapterOrNone)
{
    // Any port identifies its adapter. The adapter of PORT_1 has the ports PORT_1 and PORT_2.
    {
        AllPortsLock lock(PORT_1.name);
        EXPECT_TRUE(lock);
        EXPECT_EQ(readSemaphoreCounts(), PORTS_1_AND_2_TAKEN);
    }
    EXPECT_EQ(readSemaphoreCounts(), ALL_FREE);

    // Another process holds PORT_1. So this process must not keep PORT_2 either.
    OtherProcess other([] { return acquireHbaSemaphore(PORT_1.name) == RM_STATUS_OK; },
                       /* beforeExit */ [] { releaseHbaSemaphore(PORT_1.name); });
    AllPortsLock lock(PORT_2.name);
    EXPECT_EQ(lock.status(), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(readSemaphoreCounts(), PORT_1_TAKEN);
}

TEST_F(Semaphores, ReleasingAllPortsSkipsAPortThatLostItsBoardNumber)
{
    // The driver can give the board number of PORT_1 to another port.
    static bool hasLostBoardNumber = false;
    SemaphorePort port1 = PORT_1;
    port1.isBoardUnchanged = [](int) { return !hasLostBoardNumber; };
    const SemaphorePort ports[] = {PORT_2, PORT_0, port1};
    ASSERT_EQ(openSemaphoresOfPorts(ports), RM_STATUS_OK);

    // Another thread acquires PORT_1, which then loses its board number. After that, this thread acquires and releases
    // the whole adapter. This must not release the port of the other thread.
    std::thread([] { EXPECT_EQ(acquireHbaSemaphore(PORT_1.name), RM_STATUS_OK); }).join();
    hasLostBoardNumber = true;
    EXPECT_TRUE(AllPortsLock(PORT_2.name));
    EXPECT_EQ(readSemaphoreCounts(), PORT_1_TAKEN);
    EXPECT_EQ(releaseHbaSemaphore(PORT_1.name), RM_STATUS_OK);

    // This thread acquires the adapter without the semaphore of PORT_1, and the library notes this. The next release by
    // this thread would remove the note. But another thread releases the adapter, so the note remains.
    ASSERT_EQ(acquireAllAdapterSemaphores(PORT_2.name), RM_STATUS_OK);
    std::thread([] { EXPECT_EQ(releaseAllAdapterSemaphores(PORT_2.name), RM_STATUS_OK); }).join();

    // PORT_1 gets its board number back. This thread can now acquire the semaphore of PORT_1, and must also release it,
    // despite the old note.
    hasLostBoardNumber = false;
    EXPECT_TRUE(AdapterLock(PORT_1.board));
    EXPECT_EQ(readSemaphoreCounts(), ALL_FREE);
}

TEST_F(Semaphores, StaysBusyIfAnotherProgramHoldsTheSemaphore)
{
    // A killed process has marked the semaphore as taken in the port holders' file. This flag must not be used for the
    // new semaphore that openSemaphores() creates.
    OtherProcess([] { return acquire(PORT_0); }).kill();
    sem_unlink(SEMAPHORE_OF_PORT_0);
    openSemaphores();

    // Another program takes the new semaphore without our library, and so sets no flag. The port stays busy, even after
    // the program has been killed. The first failed attempt must not set the flag either, or the second attempt would
    // succeed.
    sem_t* semaphore = sem_open(SEMAPHORE_OF_PORT_0, 0);
    OtherProcess([=] { return sem_wait(semaphore) == 0; }).kill();
    EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(PORT_0.board), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(PORT_0.board), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(readSemaphoreCounts(), PORT_0_TAKEN);
    sem_post(semaphore);
    sem_close(semaphore);
}

TEST_F(Semaphores, WaitingForLockAndSemaphoreHasOneTimeLimit)
{
    // Another program has taken the semaphore of the port. The first thread waits for the semaphore, and holds the lock
    // in the port holders' file meanwhile.
    sem_t* semaphore = sem_open(SEMAPHORE_OF_PORT_0, 0);
    ASSERT_EQ(sem_wait(semaphore), 0);
    const auto waitWithTwoThreads = [] {
        const std::jthread first([] { EXPECT_FALSE(AdapterLock(PORT_0.board)); });
        std::this_thread::sleep_for(1s);

        // This thread waits 2 seconds for the lock, until the first thread gives up, and then only 1 second for the
        // semaphore. So everything takes 4 seconds. With a limit for each wait, it would take 6 seconds.
        EXPECT_EQ(AdapterLock(PORT_0.board).status(), RM_STATUS_ERROR_HBA_BUSY);
    };
    EXPECT_TRUE(canBeDoneWithin(5500ms, waitWithTwoThreads));
    sem_post(semaphore);
    sem_close(semaphore);
}

TEST_F(Semaphores, AnyThreadOfTheProcessCanReleaseAPortButNoForkedChild)
{
    // A thread acquires the port, and then ends.
    std::thread([] { EXPECT_TRUE(acquire(PORT_0)); }).join();

    // A forked child can neither release the port nor acquire it.
    OtherProcess([] {
        release(PORT_0);
        return readSemaphoreCounts() == PORT_0_TAKEN && AdapterLock(PORT_0.board).status() == RM_STATUS_ERROR_HBA_BUSY;
    }).finish();
    EXPECT_EQ(AdapterLock(PORT_0.board).status(), RM_STATUS_ERROR_HBA_BUSY);

    // Another thread releases the port. A second release must have no effect.
    std::thread([] { EXPECT_TRUE(release(PORT_0)); }).join();
    release(PORT_0);
    EXPECT_EQ(readSemaphoreCounts(), ALL_FREE);
}

TEST_F(Semaphores, WorkWithoutTheHoldersFile)
{
    // The port holders' file contains an additional lock and the marks of each port (see SemaphoresHolders.h).
    //
    // This process opens the file. Then the file gets another owner, so this process must not use it any more.
    EXPECT_TRUE(AdapterLock(PORT_0.board));
    ASSERT_EQ(chown(HOLDERS_FILE, USER, USER), 0);

    // Root cannot replace the port holders' file either: this needs a lock file, and a directory has taken its name.
    constexpr char LOCK_FILE[] = "/run/dovove-shm.lock";
    std::filesystem::remove(LOCK_FILE);
    std::filesystem::create_directory(LOCK_FILE);

    // So only the semaphore protects the port, and the marks cannot be read.
    {
        const AdapterLock lock(PORT_0.board);
        EXPECT_TRUE(lock);
        EXPECT_EQ(readCrashRecoveryMarks(PORT_0.board), std::nullopt);
        EXPECT_EQ(AdapterLock(PORT_0.board).status(), RM_STATUS_ERROR_HBA_BUSY);
    }

    // Now the port holders' file can be created again. So a port is free again after its holder has been killed.
    std::filesystem::remove(LOCK_FILE);
    ASSERT_EQ(unlink(HOLDERS_FILE), 0);
    OtherProcess([] { return acquire(PORT_0); }).kill();
    EXPECT_TRUE(AdapterLock(PORT_0.board));
}

TEST_F(Semaphores, AreNotAcquiredAfterTheProcessHasGivenUpRootForGood)
{
    // A service can fork processes that are not root, and so cannot send commands that change an adapter. For them,
    // acquiring a port succeeds without taking the semaphore.

    const auto acquireAsUser = [](uid_t real, uid_t effective, uid_t saved) {
        return setresuid(real, effective, saved) == 0 && acquire(PORT_0);
    };
    static constexpr struct {
        uid_t real, effective, saved;
        const char* counts;
    } ROWS[] = {
        // This process cannot become root again, so it takes no semaphore.
        {USER, USER, USER, ALL_FREE},
        // These processes can become root again.
        {ROOT, USER, ROOT, PORT_0_TAKEN},
        {USER, USER, ROOT, PORT_0_TAKEN},
        {ROOT, USER, USER, PORT_0_TAKEN},
    };
    for (const auto& [real, effective, saved, counts] : ROWS) {
        SCOPED_TRACE(testing::Message() << "user ids: " << real << ' ' << effective << ' ' << saved);
        OtherProcess worker([=] { return acquireAsUser(real, effective, saved); },
                            /* beforeExit */ [] { release(PORT_0); });
        EXPECT_EQ(readSemaphoreCounts(), counts);
        worker.finish();
        EXPECT_EQ(readSemaphoreCounts(), ALL_FREE);
    }

    // This process holds PORT_0, and the file in which processes lock their ports is missing (see SemaphoresHolders.h).
    // A process that is not root must neither create this file nor wait for the port.
    const AdapterLock lock(PORT_0.board);
    ASSERT_EQ(unlink(HOLDERS_FILE), 0);
    OtherProcess([=] { return acquireAsUser(USER, USER, USER); }).finish();
    EXPECT_EQ(readSemaphoreCounts(), PORT_0_TAKEN);
}

static bool runInThread(bool (*work)())
{
    return std::async(std::launch::async, work).get();
}

TEST_F(Semaphores, CallsWithoutRootRightsDoNotReleaseAPortThatWasAcquiredAsRoot)
{
    // A service acquires and marks a port, and then gives up the rights of root. After that, acquiring and releasing
    // the port succeeds, but must not change the port and its marks.
    const auto acquireAndRelease = [] {
        const bool isAcquired = acquire(PORT_0);
        clearCrashRecoveryMarks(PORT_0.board, IN_LOOPBACK);
        return isAcquired && release(PORT_0);
    };
    const auto acquireOnly = [] { return acquire(PORT_0); };
    const auto acquireAsRootAndThenAsUser = [=] {
        if (!acquire(PORT_0))
            return false;
        addCrashRecoveryMarks(PORT_0.board, IN_LOOPBACK);
        return setuid(USER) == 0 && acquireAndRelease() && runInThread(acquireAndRelease) && runInThread(acquireOnly);
    };
    OtherProcess service(acquireAsRootAndThenAsUser, /* beforeExit */ [] { release(PORT_0); });
    EXPECT_EQ(readSemaphoreCounts(), PORT_0_TAKEN);

    // The thread that has acquired the port as root releases it once. This must be sufficient, although another thread
    // has called acquire() and not release().
    service.finish();
    EXPECT_EQ(readSemaphoreCounts(), ALL_FREE);
    const AdapterLock lock(PORT_0.board);
    EXPECT_EQ(readCrashRecoveryMarks(PORT_0.board), IN_LOOPBACK);
    clearCrashRecoveryMarks(PORT_0.board, IN_LOOPBACK);
}

TEST_F(Semaphores, AreNotAcquiredIfTheProcessGivesUpRootMeanwhile)
{
    // The port holders' file is missing, and acquire() must create it. This process has the lock that is necessary to
    // create the file.
    ASSERT_EQ(unlink(HOLDERS_FILE), 0);
    std::optional<RootLock> lockForCreation(std::in_place, "shm", 3s);

    // A thread of a service calls acquire(), which waits for this lock. Meanwhile, another thread of the service gives
    // up the rights of root.
    std::future<bool> acquireCall;
    const auto callAcquireAndGiveUpRoot = [&] {
        acquireCall = std::async(std::launch::async, [] { return acquire(PORT_0); });
        std::this_thread::sleep_for(500ms);
        return setuid(USER) == 0;
    };
    const auto waitForAcquireCall = [&] { acquireCall.wait(); };
    OtherProcess service(callAcquireAndGiveUpRoot, /* beforeExit */ waitForAcquireCall);

    // Release the lock, so that acquire() can continue. The service is no longer root, so acquire() must not take the
    // semaphore of the port.
    lockForCreation.reset();
    service.finish();
    EXPECT_EQ(readSemaphoreCounts(), ALL_FREE);
}

TEST_F(Semaphores, OutputOfADaemonDoesNotDamageTheHoldersFile)
{
    // A daemon closes its standard streams, but still writes messages to their numbers. So the port holders' file must
    // not get one of these numbers.
    const auto becomeDaemonAndAcquirePort = [] {
        for (int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
            close(stream);
        if (fork() != 0) {
            wait(nullptr);
            _exit(0);
        }
        const bool isAcquired = acquire(PORT_2);
        for (int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
            (void)!write(stream, "a message", 9);
        return isAcquired;
    };
    OtherProcess daemon(becomeDaemonAndAcquirePort, /* beforeExit */ [] { release(PORT_2); });

    // The daemon has written its messages. It must still hold the port.
    EXPECT_EQ(AdapterLock(PORT_2.board).status(), RM_STATUS_ERROR_HBA_BUSY);
}
