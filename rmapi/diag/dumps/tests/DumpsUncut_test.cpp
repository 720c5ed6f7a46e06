// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
//
// If the process ends during a dump, it must first complete the dump and bring the port back into service.
#include <csignal>
#include <thread>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/diag/dumps/tests/DumpTest.h"
#include "simulation/testing/Processes.h"

class ExitDuringDump : public DumpTest {
protected:
    // Makes the dump take some time, so that the process can end before the dump is complete.
    ExitDuringDump() { sim::injectFault({.call = "KDL_GetDriverDumpRegion", .delayMs = 500, .callTakesEffect = true}); }

    static void waitUntilOffline(const sim::Port& port)
    {
        while (sim::callCount(port->board, "KDL_GetDriverDumpRegion") == 0)
            usleep(1000);
    }
    // Starts a dump on another thread, and waits until the port is offline.
    void startDump(RM_STATUS (*createDump)(const sim::Port&) = generateDump) const { startDump(createDump, adapter); }
    void startDump(RM_STATUS (*createDump)(const sim::Port&), const sim::Port& port) const
    {
        std::thread([createDump, &port] { createDump(port); }).detach();
        waitUntilOffline(port);
    }
    // Sends SIGTERM to a child process during its dump, and returns the exit status of the child. forkProcess() is
    // fork(), or forkWhenOtherThreadsSleep() if other threads may be active.
    static int terminateProcessDuringDump(const sim::Port& port, pid_t (*forkProcess)())
    {
        const pid_t child = forkProcess();
        if (child == 0) {
            generateDump(port);
            _exit(0);
        }
        waitUntilOffline(port);
        kill(child, SIGTERM);
        int exitStatus = 0;
        waitpid(child, &exitStatus, 0);
        return exitStatus;
    }

    // Starts a dump, and exits while the port is offline. Must be called in a child process.
    [[noreturn]] void exitDuringDump(RM_STATUS (*createDump)(const sim::Port&), const sim::Port& port) const
    {
        // The exit handlers run in reverse order. So this handler runs after that of the library, which waits for the
        // end of the dump. It ends the process before the handlers of the test program.
        atexit([] { _exit(0); });
        startDump(createDump, port);
        exit(0);
    }

    void TearDown() override
    {
        EXPECT_TRUE(isOnline(adapter));
        EXPECT_TRUE(AdapterLock(adapter->board)) << "the semaphore must be free";
        DumpTest::TearDown();
    }

    const sim::Port& adapter = port(OLDER_ADAPTER);
};

TEST_F(ExitDuringDump, RestoresPortAfterSignal)
{
    // TearDown() checks that the port is back in service after the signal.
    const int exitStatus = terminateProcessDuringDump(adapter, fork);
    EXPECT_TRUE(WIFSIGNALED(exitStatus));
}

TEST_F(ExitDuringDump, CompletesDumpAndRestoresPort)
{
    // exitDuringDump() does not return, so the lambda function has no return value. TearDown() checks that the port is
    // back in service.
    EXPECT_TRUE(runInOtherProcess([&]() -> bool { exitDuringDump(generateDump, adapter); }));
    EXPECT_THAT(readSingleDumpFile(".txt"), testing::EndsWith("Dump File End\n"));
}

TEST_F(ExitDuringDump, WaitsForLogsOfFcoeChip)
{
    // The logs of the FCoE chip are the last part of a dump. To know their size, the test first creates a dump without
    // interruption.
    const sim::Port& port = this->port(ADAPTER_WITH_FCOE_CHIP);
    ASSERT_TRUE(runInOtherProcess([&] { return generateDump(port) == RM_STATUS_OK; }));
    const size_t completeSize = readSingleDumpFile(".cee").size();

    // The process exits during the dump. exitDuringDump() waits for the first call that reads the memory of the
    // adapter, so the calls of the earlier dump must not count.
    clearDumps();
    sim::resetCallCounts();
    EXPECT_TRUE(runInOtherProcess([&]() -> bool { exitDuringDump(generateDump, port); }));
    EXPECT_THAT(readSingleDumpFile(".txt"), testing::EndsWith("Dump File End\n"));
    EXPECT_EQ(readSingleDumpFile(".cee").size(), completeSize);

    // A signal ends the process during the dump.
    clearDumps();
    sim::resetCallCounts();
    terminateProcessDuringDump(port, forkWhenOtherThreadsSleep);
    EXPECT_EQ(readSingleDumpFile(".cee").size(), completeSize);
}

TEST_F(ExitDuringDump, EndOfLibraryRestoresPortAndForbidsNewDumps)
{
    // The library ends while the port is out of service for a dump. TearDown() checks that the port is back in service.
    EXPECT_TRUE(runInOtherProcess([&] {
        startDump();
        UncutWork::forbidNewWorkAndWaitForRunningWork();  // as the library does when it ends
        return generateDump(adapter) == RM_STATUS_ERROR_HBA_BUSY;
    })) << "a dump was possible after the end of the library";
}

TEST_F(ExitDuringDump, CompletesDumpForDriver)
{
    // The process exits while it creates a dump that the driver has requested. The dump must be complete.
    // exitDuringDump() does not return, so the lambda function has no return value.
    EXPECT_TRUE(runInOtherProcess([&]() -> bool { exitDuringDump(generateDriverDump, adapter); }));
    EXPECT_THAT(readSingleDumpFile(".txt"), testing::EndsWith("Dump File End\n"));

    // Normally, the driver now brings the adapter online. The simulated host has no such driver, so the test does this
    // for the check in TearDown().
    ASSERT_EQ(KDL_SetDumpEnv(adapter->board, KDL_ENV_ONLINE), KDL_ENV_ONLINE);
}

TEST_F(ExitDuringDump, DoesNotWaitForOtherUserOfPort)
{
    // A dump for the driver releases the semaphore of the port, and later acquires it again. In this test, another
    // thread acquires the semaphore between these two steps. Then the library ends.
    EXPECT_TRUE(runInOtherProcess([&] {
        startDump(generateDriverDump);

        // This thread acquires the semaphore as soon as the dump releases it, and keeps it.
        std::thread([this] {
            std::optional<AdapterLock> semaphore;
            while (!semaphore.emplace(adapter->board)) {
            }
            pause();
        }).detach();

        // Normally, the dump would wait for the semaphore for ten minutes. It must give up early, because the library
        // ends.
        const auto begin = std::chrono::steady_clock::now();
        UncutWork::forbidNewWorkAndWaitForRunningWork();  // as the library does when it ends
        return std::chrono::steady_clock::now() - begin < std::chrono::minutes(2);
    })) << "the end of the library has waited too long";
}
