// run: simhost --speed 10
// run: threads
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

static constexpr uid_t USER = 1234;  // a user who is not root

TEST_F(Semaphores, AcquiresAPortByBoardNumberOrName)
{
    for (const auto& [board, counts] : {std::pair(0, "011"), {1, "101"}, {2, "110"}}) {
        AdapterLock lock(board);
        EXPECT_TRUE(lock);
        EXPECT_EQ(readSemaphoreCounts(), counts);
        lock.release();
        EXPECT_EQ(readSemaphoreCounts(), "111");
    }
    EXPECT_EQ(acquireHbaSemaphore(PORTS[2].name), RM_STATUS_OK);
    EXPECT_EQ(readSemaphoreCounts(), "101");
    EXPECT_EQ(releaseHbaSemaphoreByBoardNumberLong(PORTS[2].board), RM_STATUS_OK);
}

TEST_F(Semaphores, RefusesUnknownPorts)
{
    static constexpr struct {
        int board;
        RM_STATUS releaseStatus;
    } CASES[] = {
        {-1, RM_STATUS_ERROR_INVALID_HANDLE},
        {3, RM_STATUS_ERROR},
        {255, RM_STATUS_ERROR},
        {256, RM_STATUS_ERROR_INVALID_HANDLE},
    };
    for (const auto& [board, releaseStatus] : CASES) {
        EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(board), RM_STATUS_ERROR_INVALID_HANDLE) << board;
        EXPECT_EQ(acquireHbaSemaphoreByBoardNumberLong(board), RM_STATUS_ERROR_INVALID_HANDLE) << board;
        EXPECT_EQ(releaseHbaSemaphoreByBoardNumber(board), releaseStatus) << board;
        EXPECT_EQ(releaseHbaSemaphoreByBoardNumberLong(board), RM_STATUS_ERROR_INVALID_HANDLE) << board;
    }
    constexpr HBA_NAME UNKNOWN_PORT = {0x20};
    for (auto function : {acquireHbaSemaphore, acquireHbaSemaphoreLong, releaseHbaSemaphore, releaseHbaSemaphoreLong,
                          acquireAllAdapterSemaphores, releaseAllAdapterSemaphores})
        EXPECT_EQ(function(UNKNOWN_PORT), RM_STATUS_ERROR);
}

TEST_F(Semaphores, ReportsBusyIfAnotherProcessHoldsThePort)
{
    OtherProcess other([] { return acquireHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK; },
                       [] { releaseHbaSemaphoreByBoardNumber(0); });
    const auto start = Clock::now();
    EXPECT_EQ(AdapterLock(0).status(), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_GE(Clock::now() - start, 3s);
    EXPECT_LT(Clock::now() - start, 30s);
    EXPECT_TRUE(AdapterLock(1));

    other.finish();
    EXPECT_TRUE(AdapterLock(0));
}

TEST_F(Semaphores, AcquiresAllPortsOfAnAdapterOrNone)
{
    // The adapter has the boards 1 and 2.
    {
        AllPortsLock lock(PORTS[2].name);
        EXPECT_TRUE(lock);
        EXPECT_EQ(readSemaphoreCounts(), "100");
    }
    EXPECT_EQ(readSemaphoreCounts(), "111");

    // Another process holds board 1. So board 2 is not acquired either.
    OtherProcess other([] { return acquireHbaSemaphore(PORTS[2].name) == RM_STATUS_OK; },
                       [] { releaseHbaSemaphore(PORTS[2].name); });
    AllPortsLock lock(PORTS[0].name);
    EXPECT_EQ(lock.status(), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(readSemaphoreCounts(), "101");
}

TEST_F(Semaphores, ReleasingAllPortsSkipsAPortThatLostItsBoardNumber)
{
    // Another thread acquires a port. After that, the port loses its board number.
    static bool isGone = false;
    SemaphorePort ports[] = {PORTS[0], PORTS[1], PORTS[2]};
    ports[2].isBoardUnchanged = [](int) { return !isGone; };
    ASSERT_EQ(fillSemaphoreTable(ports), RM_STATUS_OK);
    std::thread([] { EXPECT_EQ(acquireHbaSemaphore(PORTS[2].name), RM_STATUS_OK); }).join();
    isGone = true;
    // This thread acquires and releases the adapter, which must not release the port of the other thread.
    EXPECT_TRUE(AllPortsLock(PORTS[0].name));
    EXPECT_EQ(readSemaphoreCounts(), "101") << "the other thread still holds its port";
    EXPECT_EQ(releaseHbaSemaphore(PORTS[2].name), RM_STATUS_OK);

    // This thread acquires the adapter, except for the port without a board number, and another thread releases the
    // adapter. Then the port gets its board number back.
    ASSERT_EQ(acquireAllAdapterSemaphores(PORTS[0].name), RM_STATUS_OK);
    std::thread([] { EXPECT_EQ(releaseAllAdapterSemaphores(PORTS[0].name), RM_STATUS_OK); }).join();
    isGone = false;
    EXPECT_TRUE(AdapterLock(PORTS[2].board));
    EXPECT_EQ(readSemaphoreCounts(), "111") << "the port must be released";
}

TEST_F(Semaphores, StaysBusyIfAnotherProgramHoldsTheSemaphore)
{
    // A killed process leaves a record in the slot. The record must not be applied to a new semaphore.
    OtherProcess([] { return acquireHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK; }).kill();
    sem_unlink("/RizHbaSem_000");
    fillTable();

    // A program without our library takes the semaphore, and leaves no record.
    sem_t* semaphore = sem_open("/RizHbaSem_000", 0);
    OtherProcess([=] { return sem_wait(semaphore) == 0; }).kill();
    EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(0), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(0), RM_STATUS_ERROR_HBA_BUSY)
        << "the first attempt must not leave a record";
    EXPECT_EQ(readSemaphoreCounts(), "011");
    sem_post(semaphore);
    sem_close(semaphore);
}

TEST_F(Semaphores, WaitingForLockAndSemaphoreHasOneTimeLimit)
{
    // The semaphore is taken. The first thread holds the lock of the slot while it waits for the semaphore.
    sem_t* semaphore = sem_open("/RizHbaSem_000", 0);
    ASSERT_EQ(sem_wait(semaphore), 0);
    EXPECT_TRUE(canBeDoneWithin(5500ms, [] {
        const std::jthread first([] { EXPECT_FALSE(AdapterLock(0)); });
        std::this_thread::sleep_for(1s);
        EXPECT_EQ(AdapterLock(0).status(), RM_STATUS_ERROR_HBA_BUSY);
    }));
    sem_post(semaphore);
    sem_close(semaphore);
}

TEST_F(Semaphores, AnyThreadOfTheProcessCanReleaseAPortButNoForkedChild)
{
    std::thread([] { EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(0), RM_STATUS_OK); }).join();
    OtherProcess([] {
        releaseHbaSemaphoreByBoardNumber(0);
        return readSemaphoreCounts() == "011" && AdapterLock(0).status() == RM_STATUS_ERROR_HBA_BUSY;
    }).finish();
    EXPECT_EQ(AdapterLock(0).status(), RM_STATUS_ERROR_HBA_BUSY);
    std::thread([] { EXPECT_EQ(releaseHbaSemaphoreByBoardNumber(0), RM_STATUS_OK); }).join();
    releaseHbaSemaphoreByBoardNumber(0);  // the port is already released
    EXPECT_EQ(readSemaphoreCounts(), "111");
}

TEST_F(Semaphores, WorkWithoutTheHoldersFile)
{
    // The holders' file belongs to another user. It cannot be replaced, because a directory has the name of the lock
    // file.
    constexpr char HOLDERS[] = "/dev/shm/RizHbaSem_holders", ROOTS_LOCK[] = "/run/dovove-shm.lock";
    EXPECT_TRUE(AdapterLock(0));
    ASSERT_EQ(chown(HOLDERS, USER, USER), 0);
    std::filesystem::remove(ROOTS_LOCK);
    std::filesystem::create_directory(ROOTS_LOCK);
    {
        const AdapterLock lock(0);
        EXPECT_TRUE(lock);
        EXPECT_EQ(readPortMarks(0), std::nullopt) << "without the file, the marks are unknown";
        EXPECT_EQ(AdapterLock(0).status(), RM_STATUS_ERROR_HBA_BUSY);
    }
    // The file can be created again.
    std::filesystem::remove(ROOTS_LOCK);
    ASSERT_EQ(unlink(HOLDERS), 0);
    OtherProcess([] { return acquireHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK; }).kill();
    EXPECT_TRUE(AdapterLock(0)) << "the port of a killed process must be free";
}

// A service can fork processes that are not root. They have its semaphores, but cannot open the holders' file.
TEST_F(Semaphores, AreNotAcquiredAfterTheProcessHasGivenUpRootForGood)
{
    const auto acquireAsUser = [](uid_t real, uid_t effective, uid_t saved) {
        return setresuid(real, effective, saved) == 0 && acquireHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK;
    };
    static constexpr struct {
        uid_t real, effective, saved;
        const char* counts;
    } CASES[] = {{USER, USER, USER, "111"}, {0, USER, 0, "011"}, {USER, USER, 0, "011"}, {0, USER, USER, "011"}};
    for (const auto& [real, effective, saved, counts] : CASES) {
        OtherProcess worker([=] { return acquireAsUser(real, effective, saved); },
                            [] { releaseHbaSemaphoreByBoardNumber(0); });
        EXPECT_EQ(readSemaphoreCounts(), counts) << real << ' ' << effective << ' ' << saved;
        worker.finish();
        EXPECT_EQ(readSemaphoreCounts(), "111") << real << ' ' << effective << ' ' << saved;
    }
    // The holders' file is missing. A process that is not root could create a new one, but must not do this.
    const AdapterLock lock(0);
    ASSERT_EQ(unlink("/dev/shm/RizHbaSem_holders"), 0);
    OtherProcess([=] { return acquireAsUser(USER, USER, USER); }).kill();
    EXPECT_EQ(readSemaphoreCounts(), "011");
}

static bool acquireFirstPort()
{
    return acquireHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK;
}

static bool releaseFirstPort()
{
    return releaseHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK;
}

TEST_F(Semaphores, PortAcquiredAsRootIsHeldUntilItsOwnRelease)
{
    // After a process has given up root, its threads can still "acquire" a port. This has no effect on the port and its
    // marks.
    const auto runInThread = [](bool (*work)()) { return std::async(std::launch::async, work).get(); };
    const auto acquireAndRelease = [] {
        const bool isAcquired = acquireFirstPort();
        clearPortMarks(0, IN_LOOPBACK);
        return isAcquired && releaseFirstPort();
    };
    OtherProcess service(
        [=] {
            if (!acquireFirstPort())
                return false;
            addPortMarks(0, IN_LOOPBACK);
            return setuid(USER) == 0 && acquireAndRelease() && runInThread(acquireAndRelease) &&
                   runInThread(acquireFirstPort);
        },
        releaseFirstPort);
    EXPECT_EQ(readSemaphoreCounts(), "011");
    service.finish();
    EXPECT_EQ(readSemaphoreCounts(), "111") << "the last acquisition of another thread must not hold the port";
    const AdapterLock lock(0);
    EXPECT_EQ(readPortMarks(0), IN_LOOPBACK);
    clearPortMarks(0, IN_LOOPBACK);
}

// A thread acquires a port, and has to create the holders' file again. This takes some time, because another process
// holds the lock for it. Meanwhile, another thread gives up the rights of root.
TEST_F(Semaphores, AreNotAcquiredIfTheProcessGivesUpRootMeanwhile)
{
    ASSERT_EQ(unlink("/dev/shm/RizHbaSem_holders"), 0);
    std::optional<RootLock> otherProcess(std::in_place, "shm", 3s);
    std::future<bool> isAcquired;
    OtherProcess service(
        [&] {
            isAcquired = std::async(std::launch::async, acquireFirstPort);
            std::this_thread::sleep_for(500ms);
            return setuid(USER) == 0;
        },
        [&] { isAcquired.wait(); });
    otherProcess.reset();
    service.finish();
    EXPECT_EQ(readSemaphoreCounts(), "111");
}

TEST_F(Semaphores, OutputOfADaemonDoesNotDamageTheHoldersFile)
{
    // The daemon closes its standard streams before it opens the holders' file, and writes to them afterwards.
    OtherProcess daemon(
        [] {
            for (int stream : {0, 1, 2})
                close(stream);
            if (fork() != 0) {
                wait(nullptr);
                _exit(0);
            }
            const bool isAcquired = acquireHbaSemaphoreByBoardNumber(2) == RM_STATUS_OK;
            for (int stream : {0, 1, 2})
                (void)!write(stream, "a message", 9);
            return isAcquired;
        },
        [] { releaseHbaSemaphoreByBoardNumber(2); });
    EXPECT_EQ(AdapterLock(2).status(), RM_STATUS_ERROR_HBA_BUSY);
}
