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

TEST_F(Semaphores, PortIsFoundByBoardAndByName)
{
    for (const auto& [board, taken] : {std::pair(0, "011"), {1, "101"}, {2, "110"}}) {
        AdapterLock lock(board);
        EXPECT_TRUE(lock);
        EXPECT_EQ(readSemaphoreCounts(), taken);
        lock.release();
        EXPECT_EQ(readSemaphoreCounts(), "111");
    }
    EXPECT_EQ(acquireHbaSemaphore(PORTS[2].name), RM_STATUS_OK);
    EXPECT_EQ(readSemaphoreCounts(), "101");
    EXPECT_EQ(releaseHbaSemaphoreByBoardNumberLong(PORTS[2].board), RM_STATUS_OK);
}

TEST_F(Semaphores, UnknownPorts)
{
    static constexpr struct {
        int board;
        RM_STATUS acquire, release, releaseLong;
    } CASES[] = {{-1, 3, 3, 3}, {3, 3, 1, 3}, {255, 3, 1, 3}, {256, 3, 3, 3}};
    for (const auto& [board, acquire, release, releaseLong] : CASES) {
        EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(board), acquire) << board;
        EXPECT_EQ(acquireHbaSemaphoreByBoardNumberLong(board), acquire) << board;
        EXPECT_EQ(releaseHbaSemaphoreByBoardNumber(board), release) << board;
        EXPECT_EQ(releaseHbaSemaphoreByBoardNumberLong(board), releaseLong) << board;
    }
    for (auto function : {acquireHbaSemaphore, acquireHbaSemaphoreLong, releaseHbaSemaphore, releaseHbaSemaphoreLong,
                          acquireAllAdapterSemaphores, releaseAllAdapterSemaphores})
        EXPECT_EQ(function({0x20}), RM_STATUS_ERROR);
}

TEST_F(Semaphores, PortOfAnotherProcessIsBusy)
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

TEST_F(Semaphores, AllPortsOfAnAdapterOrNone)
{
    {
        AllPortsLock lock(PORTS[2].name);
        EXPECT_TRUE(lock);
        EXPECT_EQ(readSemaphoreCounts(), "100");
    }
    EXPECT_EQ(readSemaphoreCounts(), "111");

    OtherProcess other([] { return acquireHbaSemaphore(PORTS[2].name) == RM_STATUS_OK; },
                       [] { releaseHbaSemaphore(PORTS[2].name); });
    AllPortsLock lock(PORTS[0].name);
    EXPECT_EQ(lock.status(), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(readSemaphoreCounts(), "101");
}

TEST_F(Semaphores, AllPortsAreGivenBackWithoutOneThatWasLeftOut)
{
    static bool isGone = false;
    SemaphorePort ports[] = {PORTS[0], PORTS[1], PORTS[2]};
    ports[2].isBoardUnchanged = [](int) { return !isGone; };
    ASSERT_EQ(fillSemaphoreTable(ports), RM_STATUS_OK);
    std::thread([] { EXPECT_EQ(acquireHbaSemaphore(PORTS[2].name), RM_STATUS_OK); }).join();
    isGone = true;
    EXPECT_TRUE(AllPortsLock(PORTS[0].name));
    EXPECT_EQ(readSemaphoreCounts(), "101") << "the thread that took it before is still at work";
    EXPECT_EQ(releaseHbaSemaphore(PORTS[2].name), RM_STATUS_OK);

    ASSERT_EQ(acquireAllAdapterSemaphores(PORTS[0].name), RM_STATUS_OK);
    std::thread([] { EXPECT_EQ(releaseAllAdapterSemaphores(PORTS[0].name), RM_STATUS_OK); }).join();
    isGone = false;
    EXPECT_TRUE(AdapterLock(PORTS[2].board));
    EXPECT_EQ(readSemaphoreCounts(), "111") << "it is back, and given back";
}

TEST_F(Semaphores, HolderWithoutRecordIsTakenForAlive)
{
    // What is known of a removed semaphore says nothing of its successor.
    OtherProcess([] { return acquireHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK; }).kill();
    sem_unlink("/RizHbaSem_000");
    fillTable();

    sem_t* semaphore = sem_open("/RizHbaSem_000", 0);
    OtherProcess([=] { return sem_wait(semaphore) == 0; }).kill();
    EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(0), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(0), RM_STATUS_ERROR_HBA_BUSY) << "who gave up has left no record";
    EXPECT_EQ(readSemaphoreCounts(), "011");
    sem_post(semaphore);
    sem_close(semaphore);
}

TEST_F(Semaphores, LockAndSemaphoreShareOneLimit)
{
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

TEST_F(Semaphores, HoldBelongsToItsProcessAndToNoThread)
{
    std::thread([] { EXPECT_EQ(acquireHbaSemaphoreByBoardNumber(0), RM_STATUS_OK); }).join();
    OtherProcess([] {
        releaseHbaSemaphoreByBoardNumber(0);
        return readSemaphoreCounts() == "011" && AdapterLock(0).status() == RM_STATUS_ERROR_HBA_BUSY;
    }).finish();
    EXPECT_EQ(AdapterLock(0).status(), RM_STATUS_ERROR_HBA_BUSY);
    std::thread([] { EXPECT_EQ(releaseHbaSemaphoreByBoardNumber(0), RM_STATUS_OK); }).join();
    releaseHbaSemaphoreByBoardNumber(0);  // once too often
    EXPECT_EQ(readSemaphoreCounts(), "111");
}

TEST_F(Semaphores, ServeAloneWhenTheHoldersFileCannotBeHad)
{
    constexpr char HOLDERS[] = "/dev/shm/RizHbaSem_holders", ROOTS_LOCK[] = "/run/dovove-shm.lock";
    EXPECT_TRUE(AdapterLock(0));
    ASSERT_EQ(chown(HOLDERS, 1234, 1234), 0);
    std::filesystem::remove(ROOTS_LOCK);
    std::filesystem::create_directory(ROOTS_LOCK);  // so nobody may put another in its place
    {
        const AdapterLock lock(0);
        EXPECT_TRUE(lock);
        EXPECT_EQ(readPortMarks(0), std::nullopt) << "which is not the same as none";
        EXPECT_EQ(AdapterLock(0).status(), RM_STATUS_ERROR_HBA_BUSY);
    }
    std::filesystem::remove(ROOTS_LOCK);
    ASSERT_EQ(unlink(HOLDERS), 0);
    OtherProcess([] { return acquireHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK; }).kill();
    EXPECT_TRUE(AdapterLock(0)) << "all use the new file";
}

// The workers of a service have its semaphores, but cannot open the holders' file.
TEST_F(Semaphores, WhoHasGivenUpRootForGoodTakesNothingAndWaitsForNobody)
{
    constexpr uid_t USER = 1234;
    const auto takeAs = [](uid_t real, uid_t effective, uid_t saved) {
        return setresuid(real, effective, saved) == 0 && acquireHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK;
    };
    static constexpr struct {
        uid_t real, effective, saved;
        const char* taken;
    } CASES[] = {{USER, USER, USER, "111"}, {0, USER, 0, "011"}, {USER, USER, 0, "011"}, {0, USER, USER, "011"}};
    for (const auto& [real, effective, saved, taken] : CASES) {
        OtherProcess worker([=] { return takeAs(real, effective, saved); },
                            [] { releaseHbaSemaphoreByBoardNumber(0); });
        EXPECT_EQ(readSemaphoreCounts(), taken) << real << ' ' << effective << ' ' << saved;
        worker.finish();
        EXPECT_EQ(readSemaphoreCounts(), "111") << real << ' ' << effective << ' ' << saved;
    }
    const AdapterLock lock(0);
    ASSERT_EQ(unlink("/dev/shm/RizHbaSem_holders"), 0);  // he could make one of his own
    OtherProcess([=] { return takeAs(USER, USER, USER); }).kill();
    EXPECT_EQ(readSemaphoreCounts(), "011");
}

static bool takeFirst()
{
    return acquireHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK;
}

static bool releaseFirst()
{
    return releaseHbaSemaphoreByBoardNumber(0) == RM_STATUS_OK;
}

TEST_F(Semaphores, AHoldFromBeforeItsProcessGaveUpRootEndsWithItsOwnRelease)
{
    const auto inThread = [](bool (*work)()) { return std::async(std::launch::async, work).get(); };
    const auto visit = [] {
        const bool isTaken = takeFirst();
        clearPortMarks(0, IN_LOOPBACK);
        return isTaken && releaseFirst();
    };
    OtherProcess service(
        [=] {
            if (!takeFirst())
                return false;
            addPortMarks(0, IN_LOOPBACK);
            return setuid(1234) == 0 && visit() && inThread(visit) && inThread(takeFirst);
        },
        releaseFirst);
    EXPECT_EQ(readSemaphoreCounts(), "011");
    service.finish();
    EXPECT_EQ(readSemaphoreCounts(), "111") << "although another thread still has it";
    const AdapterLock lock(0);
    EXPECT_EQ(readPortMarks(0), IN_LOOPBACK);
    clearPortMarks(0, IN_LOOPBACK);
}

// The file has to be made anew, which waits for others of root's processes.
TEST_F(Semaphores, WhoGivesUpRootWhileAThreadOpensTheHoldersFileTakesNothing)
{
    ASSERT_EQ(unlink("/dev/shm/RizHbaSem_holders"), 0);
    std::optional<RootLock> others(std::in_place, "shm", 3s);
    std::future<bool> taken;
    OtherProcess service(
        [&] {
            taken = std::async(std::launch::async, takeFirst);
            std::this_thread::sleep_for(500ms);
            return setuid(1234) == 0;
        },
        [&] { taken.wait(); });
    others.reset();
    service.finish();
    EXPECT_EQ(readSemaphoreCounts(), "111");
}

TEST_F(Semaphores, OutputOfADaemonDoesNotEndItsHold)
{
    OtherProcess daemon(
        [] {
            for (int stream : {0, 1, 2})
                close(stream);
            if (fork() != 0) {
                wait(nullptr);
                _exit(0);
            }
            const bool taken = acquireHbaSemaphoreByBoardNumber(2) == RM_STATUS_OK;
            for (int stream : {0, 1, 2})
                (void)!write(stream, "a message", 9);
            return taken;
        },
        [] { releaseHbaSemaphoreByBoardNumber(2); });
    EXPECT_EQ(AdapterLock(2).status(), RM_STATUS_ERROR_HBA_BUSY);
}
