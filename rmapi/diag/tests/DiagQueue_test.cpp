// run: simhost --scenario ten_ports.scn
// run: threads
#include <random>

#include "rmapi/diag/DiagService.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "simulation/testing/NoMoreThreads.h"

namespace {

constexpr uint8_t TEST_SLOTS = 32;  // the largest number of unfinished tests of a port

class DiagQueue : public DiagTest {
protected:
    DiagQueue() { slowDownLoopbacks(); }

    static uint32_t startPciLoopback(const sim::Port& port, uint32_t cycles)
    {
        uint32_t handle = 0;
        EXPECT_EQ(RM_DiagPciLoopBackTest(LOCAL_HOST, wwpnOf(port), cycles, CONTINUE_ON_ERROR, &handle), RM_STATUS_OK);
        return handle;
    }

    sim::Port& firstPort = store().port(0);
    sim::Port& secondPort = store().port(1);
};

}  // namespace

TEST_F(DiagQueue, RunsTestsOnEightPortsAtOnceAndOneTestOnEachPort)
{
    constexpr int PORTS = 9, WORKERS = 8;
    const auto port = [](int index) -> sim::Port& { return store().port(index); };

    // Each port gets two tests. The first test of the ninth port must wait until a worker is free.
    uint32_t firstTests[PORTS], secondTests[PORTS];
    for (int i = 0; i < PORTS; ++i) {
        firstTests[i] = i < WORKERS ? startEndlessLoopback(port(i)) : startLoopback(port(i), 3);
        secondTests[i] = startPciLoopback(port(i), 3);
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(readResults(port(8), firstTests[8]).DiagState, RM_DIAG_STATE_WAITING) << "there is no ninth worker";
    for (int i = 0; i < PORTS; ++i)
        EXPECT_EQ(readResults(port(i), secondTests[i]).DiagState, RM_DIAG_STATE_WAITING);

    // The end of one endless loopback lets the ninth port run its tests.
    EXPECT_EQ(cancelTest(port(0), firstTests[0]), RM_STATUS_OK);
    EXPECT_EQ(waitForResults(port(8), secondTests[8]).ComplCycles, 3u);

    for (int i = 1; i < WORKERS; ++i)
        EXPECT_EQ(cancelTest(port(i), firstTests[i]), RM_STATUS_OK);
    for (int i = 0; i < PORTS; ++i) {
        EXPECT_EQ(waitForResults(port(i), secondTests[i]).ComplCycles, 3u);
        EXPECT_EQ(readResults(port(i), firstTests[i]).DiagState,
                  i < WORKERS ? RM_DIAG_STATE_CANCELED : RM_DIAG_STATE_COMPLETE);
        EXPECT_TRUE(isInService(port(i)));
    }
}

TEST_F(DiagQueue, KeepsAllSlotsUsableAfterRandomStartsAndCancels)
{
    // Several threads start and cancel tests of the same port.
    const auto startAndCancelTests = [&](unsigned seed) {
        std::minstd_rand random(seed);
        for (int round = 0; round < 150; ++round) {
            uint32_t handle = 0;
            rm_diag_results results;
            const uint32_t cycles = 1 + random() % 2;
            if (RM_DiagLoopBackTest(LOCAL_HOST, wwpnOf(firstPort), RM_DIAG_LB_INTERNAL, cycles, CONTINUE_ON_ERROR,
                                    &handle) != RM_STATUS_OK)
                handle = SlotToDiagHandle(wwpnOf(firstPort), uint8_t(random() % TEST_SLOTS));
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 3000));
            if (random() % 4) {
                EXPECT_EQ(cancelTest(firstPort, handle), RM_STATUS_OK);
            }
            RM_DiagGetResults(LOCAL_HOST, wwpnOf(firstPort), handle, &results);
            EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_OK) << "two tests have run on the port at the same time";
        }
    };
    {
        std::jthread threads[] = {std::jthread(startAndCancelTests, 1), std::jthread(startAndCancelTests, 2),
                                  std::jthread(startAndCancelTests, 3)};
    }
    for (uint8_t slot = 0; slot < TEST_SLOTS; ++slot)
        EXPECT_EQ(cancelTest(firstPort, SlotToDiagHandle(wwpnOf(firstPort), slot)), RM_STATUS_OK);
    for (uint8_t slot = 0; slot < TEST_SLOTS; ++slot)
        waitForResults(firstPort, SlotToDiagHandle(wwpnOf(firstPort), slot));

    // All slots can be used, and the next test is refused.
    const uint32_t endlessLoopback = startEndlessLoopback(firstPort);
    uint32_t lastLoopback = 0, refusedLoopback = 0;
    for (int i = 1; i < TEST_SLOTS; ++i)
        lastLoopback = startLoopback(firstPort, 1);
    EXPECT_EQ(
        RM_DiagLoopBackTest(LOCAL_HOST, wwpnOf(firstPort), RM_DIAG_LB_INTERNAL, 1, CONTINUE_ON_ERROR, &refusedLoopback),
        RM_STATUS_ERROR_NO_DIAGNOSTICS);

    // A canceled test frees its slot for another one.
    EXPECT_EQ(cancelTest(firstPort, lastLoopback), RM_STATUS_OK);
    EXPECT_EQ(startLoopback(firstPort, 7), lastLoopback) << "the new test must use the only free slot";
    EXPECT_EQ(cancelTest(firstPort, endlessLoopback), RM_STATUS_OK);
    EXPECT_EQ(waitForResults(firstPort, lastLoopback).ComplCycles, 7u);
}

TEST_F(DiagQueue, RunsTestThatStartsWhileWorkerBecomesIdle)
{
    for (int round = 0; round < 300; ++round) {
        const sim::Port& port = round % 3 ? firstPort : secondPort;
        uint32_t handle = 0;
        ASSERT_EQ(RM_DiagPciLoopBackTest(LOCAL_HOST, wwpnOf(port), 1, CONTINUE_ON_ERROR, &handle), RM_STATUS_OK);

        // Checks the state without a pause at first, so that the next round begins right after the end of this test.
        for (int check = 0; readResults(port, handle).DiagState != RM_DIAG_STATE_COMPLETE && check < 2000; ++check)
            std::this_thread::yield();
        ASSERT_EQ(waitForResults(port, handle).DiagState, RM_DIAG_STATE_COMPLETE);
        RM_BEACON_STATE beacon;
        ASSERT_EQ(RM_DiagBeaconState(LOCAL_HOST, wwpnOf(port), &beacon), RM_STATUS_OK)
            << "a completed test must not count as running";
    }
}

TEST_F(DiagQueue, RefusesTestIfNoWorkerCanBeStarted)
{
    const uint32_t endlessLoopback = startEndlessLoopback(firstPort);
    uint32_t handle = 0;
    {
        const NoMoreThreads noMoreThreads;
        EXPECT_EQ(
            RM_DiagLoopBackTest(LOCAL_HOST, wwpnOf(secondPort), RM_DIAG_LB_INTERNAL, 1, CONTINUE_ON_ERROR, &handle),
            RM_STATUS_ERROR);
    }
    EXPECT_EQ(waitForResults(secondPort, startLoopback(secondPort, 1)).ComplCycles, 1u);
    EXPECT_EQ(cancelTest(firstPort, endlessLoopback), RM_STATUS_OK);
}

TEST_F(DiagQueue, CancelsTestThatWaitsForSemaphore)
{
    std::optional<AdapterLock> semaphore(firstPort->board);
    const uint32_t canceledTest = startLoopback(firstPort, 1);
    const uint32_t otherTest = startLoopback(firstPort, 2);
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    rm_diag_results results;
    EXPECT_EQ(RM_DiagGetResults(LOCAL_HOST, wwpnOf(firstPort), canceledTest, &results), RM_STATUS_ERROR_TEST_RUNNING);

    EXPECT_EQ(cancelTest(firstPort, canceledTest), RM_STATUS_OK);
    EXPECT_EQ(readResults(firstPort, canceledTest).DiagState, RM_DIAG_STATE_CANCELED);
    semaphore.reset();

    EXPECT_EQ(waitForResults(firstPort, otherTest).ComplCycles, 2u);
    EXPECT_EQ(sim::callCount(firstPort->board, "KDL_RunLoopbackTest"), 2u) << "the canceled test must not run";
}

TEST_F(DiagQueue, TestFailsIfThereIsNoSemaphore)
{
    closeHbaSemaphore();
    const rm_diag_results results = waitForResults(firstPort, startLoopback(firstPort, 1));
    EXPECT_EQ(results.DiagState, RM_DIAG_STATE_COMPLETE);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_ERROR);
    EXPECT_EQ(sim::callCount(firstPort->board, "KDL_ConfigLoopback"), 0u);
}

TEST_F(DiagQueue, AcceptsHandleOnlyForItsPort)
{
    const uint32_t handle = startEndlessLoopback(firstPort);
    rm_diag_results results;
    RM_PCI_REGISTERS registers;
    EXPECT_EQ(RM_DiagGetResults(LOCAL_HOST, wwpnOf(secondPort), handle, &results), RM_STATUS_ERROR_NO_SUCH_TEST);
    EXPECT_EQ(cancelTest(secondPort, handle), RM_STATUS_ERROR_INVALID_HANDLE);
    // The lowest byte of a handle is the slot of the test. The test has slot 0. Slot 1 is empty, and slot 32 does not
    // exist.
    for (const uint32_t unusedSlot : {1, 32}) {
        EXPECT_EQ(RM_DiagGetResults(LOCAL_HOST, wwpnOf(firstPort), handle + unusedSlot, &results),
                  RM_STATUS_ERROR_NO_SUCH_TEST);
        EXPECT_EQ(cancelTest(firstPort, handle + unusedSlot), RM_STATUS_ERROR_NO_SUCH_TEST);
    }

    EXPECT_EQ(gMainDiagnostic().PauseDiagnostic(wwpnOf(firstPort), handle), RM_STATUS_ERROR) << "no test can pause";
    EXPECT_EQ(gMainDiagnostic().ResumeDiagnostic(wwpnOf(firstPort), handle), RM_STATUS_OK);

    // While the test runs, the PCI registers of this port cannot be read, but those of other ports can.
    EXPECT_EQ(RM_DiagReadPCIRegisters(LOCAL_HOST, wwpnOf(firstPort), &registers), RM_STATUS_ERROR_TEST_RUNNING);
    EXPECT_EQ(RM_DiagReadPCIRegisters(LOCAL_HOST, wwpnOf(secondPort), &registers), RM_STATUS_OK);
}

TEST_F(DiagQueue, DoesNotCancelFirmwareDownloadThatHasStarted)
{
    uint32_t handle = 0;
    EXPECT_EQ(_IntDiagDownloadFW(wwpnOf(firstPort), nullptr, 0, &handle), RM_STATUS_ERROR_INVALID_ARG);
    ASSERT_EQ(_IntDiagDownloadFW(wwpnOf(firstPort), "/nowhere.grp", 0, &handle), RM_STATUS_OK);
    ASSERT_TRUE(waitUntil([&] { return readResults(firstPort, handle).DiagState != RM_DIAG_STATE_WAITING; }));

    // The download fails quickly, because there is no such file. So it may already have finished.
    const RM_STATUS cancelStatus = cancelTest(firstPort, handle);
    EXPECT_TRUE(cancelStatus == RM_STATUS_ERROR || readResults(firstPort, handle).DiagState == RM_DIAG_STATE_COMPLETE);

    const rm_diag_results results = waitForResults(firstPort, handle);
    EXPECT_EQ(results.DiagState, RM_DIAG_STATE_COMPLETE);
    EXPECT_NE(results.AddlErrInfo, RM_STATUS_OK) << "the status of the download";
    EXPECT_EQ(cancelTest(firstPort, handle), RM_STATUS_OK);
}
