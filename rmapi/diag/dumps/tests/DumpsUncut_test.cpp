// run: simhost
// run: threads
#include <csignal>
#include <thread>

#include "common/locks/Semaphores.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/diag/dumps/tests/DumpTest.h"
#include "simulation/testing/Processes.h"

class EndDuringADump : public DumpTest {
protected:
    EndDuringADump() { sim::injectFault({.call = "KDL_GetDriverDumpRegion", .delayMs = 500, .takesEffect = true}); }

    static void waitUntilOffline(const sim::Port& port)
    {
        while (sim::callCount(port->board, "KDL_GetDriverDumpRegion") == 0)
            usleep(1000);
    }
    void dumpBeside(RM_STATUS (*take)(const sim::Port&) = generateDump) const { dumpBeside(take, adapter); }
    void dumpBeside(RM_STATUS (*take)(const sim::Port&), const sim::Port& port) const
    {
        std::thread([take, &port] { take(port); }).detach();
        waitUntilOffline(port);
    }
    void TearDown() override
    {
        EXPECT_TRUE(isOnline(adapter));
        EXPECT_TRUE(AdapterLock(adapter->board));
        DumpTest::TearDown();
    }

    const sim::Port& adapter = port(0xFE00);
};

TEST_F(EndDuringADump, BySignal)
{
    const pid_t child = fork();
    if (child == 0) {
        generateDump(adapter);
        _exit(0);
    }
    waitUntilOffline(adapter);
    kill(child, SIGTERM);
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status));
}

TEST_F(EndDuringADump, ByExit)
{
    EXPECT_TRUE(runInOtherProcess([&]() -> bool {
        atexit([] { _exit(0); });  // the rest of the test program is not taken down
        dumpBeside();
        exit(0);
    }));
    EXPECT_THAT(readSingleDumpFile(".txt"), testing::EndsWith("Dump File End\n"));
}

// It is waited for until its files are closed, and the logs of the chip come last.
TEST_F(EndDuringADump, OfAnAdapterWithAChip)
{
    const sim::Port& port = this->port(0xFE05);
    ASSERT_TRUE(runInOtherProcess([&] { return generateDump(port) == RM_STATUS_OK; }));
    const std::string whole = readSingleDumpFile(".cee");
    clearDumps();
    sim::resetCallCounts();
    EXPECT_TRUE(runInOtherProcess([&]() -> bool {
        atexit([] { _exit(0); });
        dumpBeside(generateDump, port);
        exit(0);
    }));
    EXPECT_THAT(readSingleDumpFile(".txt"), testing::EndsWith("Dump File End\n"));
    EXPECT_EQ(readSingleDumpFile(".cee").size(), whole.size());

    clearDumps();
    sim::resetCallCounts();
    const pid_t child = forkWhileOtherThreadsSleep();
    if (child == 0) {
        generateDump(port);
        _exit(0);
    }
    waitUntilOffline(port);
    kill(child, SIGTERM);
    waitpid(child, nullptr, 0);
    EXPECT_EQ(readSingleDumpFile(".cee").size(), whole.size()) << "by a signal";
}

TEST_F(EndDuringADump, ByTheEndOfTheLibrary)
{
    EXPECT_TRUE(runInOtherProcess([&] {
        dumpBeside();
        UncutWork::forbidAndWait();
        return generateDump(adapter) == RM_STATUS_ERROR_HBA_BUSY;
    }));
}

TEST_F(EndDuringADump, ThatTheDriverAsksFor)
{
    EXPECT_TRUE(runInOtherProcess([&]() -> bool {
        atexit([] { _exit(0); });
        dumpBeside(generateDriverDump);
        exit(0);
    }));
    EXPECT_THAT(readSingleDumpFile(".txt"), testing::EndsWith("Dump File End\n"));
    ASSERT_EQ(KDL_SetDumpEnv(adapter->board, KDL_ENV_ONLINE), KDL_ENV_ONLINE);  // as the driver does in the end
}

TEST_F(EndDuringADump, DoesNotWaitForWhoElseHasThePort)
{
    EXPECT_TRUE(runInOtherProcess([&] {
        dumpBeside(generateDriverDump);
        std::thread([this] {
            std::optional<AdapterLock> lock;
            while (!lock.emplace(adapter->board)) {
            }
            pause();
        }).detach();
        const auto begin = std::chrono::steady_clock::now();
        UncutWork::forbidAndWait();
        return std::chrono::steady_clock::now() - begin < std::chrono::minutes(2);
    }));
}
