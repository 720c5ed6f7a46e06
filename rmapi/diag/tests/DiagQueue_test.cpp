// CTest runs this file on a simulated host: --scenario ten_ports.scn
// ./test.sh tsan also runs this file, to find data races.
#include <random>

#include "rmapi/diag/DiagService.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "simulation/testing/NoMoreThreads.h"

namespace {

constexpr uint8_t TEST_SLOTS = 32;  // a port can have one unfinished test in each slot

class DiagQueue : public DiagTest {
protected:
    DiagQueue() { slowDownLoopbacks(); }

    static uint32_t startPciLoopback(const sim::Port& port, uint32_t cycles)
    {
        uint32_t handle = 0;
        EXPECT_EQ(RM_DiagPciLoopBackTest(LOCAL_HOST, wwpnOf(port), cycles, CONTINUE_ON_ERROR, &handle), RM_STATUS_OK);
        return handle;
    }

    sim::Port& firstPort = simulatedAdapters().port(0);
    sim::Port& secondPort = simulatedAdapters().port(1);
};

}  // namespace

TEST_F(DiagQueue, RunsTestsOnEightPortsAtOnceAndOneTestOnEachPort)
{
    // Eight worker threads run the diagnostic tests of all ports. This test uses nine ports.
    constexpr int PORTS = 9, WORKERS = 8;
    constexpr int LAST = PORTS - 1;  // the index of the ninth port
    constexpr uint32_t CYCLES = 3;
    const auto port = [](int index) -> sim::Port& { return simulatedAdapters().port(index); };

    // Endless loopbacks on the first eight ports keep all workers busy, so the ninth port must wait for a worker. The
    // second test of each port must wait for the first one.
    uint32_t firstTests[PORTS], secondTests[PORTS];
    for (int i = 0; i < PORTS; ++i) {
        firstTests[i] = i < WORKERS ? startEndlessLoopback(port(i)) : startLoopback(port(i), CYCLES);
        secondTests[i] = startPciLoopback(port(i), CYCLES);
    }
    // The endless loopbacks are already running (see startEndlessLoopback). The other tests must still wait after a
    // short time, in which a free worker would have started them.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(readResults(port(LAST), firstTests[LAST]).DiagState, RM_DIAG_STATE_WAITING);
    for (int i = 0; i < PORTS; ++i)
        EXPECT_EQ(readResults(port(i), secondTests[i]).DiagState, RM_DIAG_STATE_WAITING) << "port " << i;

    // One endless loopback is canceled. Now its worker must run the tests of the ninth port.
    EXPECT_EQ(cancelTest(port(0), firstTests[0]), RM_STATUS_OK);
    EXPECT_EQ(waitForResults(port(LAST), secondTests[LAST]).ComplCycles, CYCLES);

    // The other endless loopbacks are canceled. All second tests must run now.
    for (int i = 1; i < WORKERS; ++i)
        EXPECT_EQ(cancelTest(port(i), firstTests[i]), RM_STATUS_OK);
    for (int i = 0; i < PORTS; ++i) {
        SCOPED_TRACE(testing::Message() << "port " << i);
        EXPECT_EQ(waitForResults(port(i), secondTests[i]).ComplCycles, CYCLES);
        EXPECT_EQ(readResults(port(i), firstTests[i]).DiagState,
                  i < WORKERS ? RM_DIAG_STATE_CANCELED : RM_DIAG_STATE_COMPLETE);
        EXPECT_TRUE(isInService(port(i)));
    }
}

TEST_F(DiagQueue, KeepsAllSlotsUsableAfterRandomStartsAndCancels)
{
    // Starts tests on the first port, and cancels three of four tests after a random time. If all slots are in use,
    // cancels the test in a random slot.
    const auto startAndCancelTests = [&](unsigned seed) {
        std::minstd_rand random(seed);
        for (int round = 0; round < 150; ++round) {
            uint32_t handle = 0;
            rm_diag_results results;
            const uint32_t cycles = 1 + random() % 2;
            const RM_STATUS startStatus = RM_DiagLoopBackTest(LOCAL_HOST, wwpnOf(firstPort), RM_DIAG_LB_INTERNAL,
                                                              cycles, CONTINUE_ON_ERROR, &handle);
            if (startStatus != RM_STATUS_OK)
                handle = SlotToDiagHandle(wwpnOf(firstPort), uint8_t(random() % TEST_SLOTS));
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 3000));
            const bool mustCancel = random() % 4 != 0;
            if (mustCancel) {
                EXPECT_EQ(cancelTest(firstPort, handle), RM_STATUS_OK);
            }
            RM_DiagGetResults(LOCAL_HOST, wwpnOf(firstPort), handle, &results);
            // A loopback fails if another loopback is already running on the port.
            EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_OK) << "two tests have run on the port at the same time";
        }
    };
    {
        // Three threads start and cancel tests at the same time. This block ends when all threads have ended.
        std::jthread threads[] = {std::jthread(startAndCancelTests, 1), std::jthread(startAndCancelTests, 2),
                                  std::jthread(startAndCancelTests, 3)};
    }

    // All tests are canceled, so that their slots can be used again.
    for (uint8_t slot = 0; slot < TEST_SLOTS; ++slot)
        EXPECT_EQ(cancelTest(firstPort, SlotToDiagHandle(wwpnOf(firstPort), slot)), RM_STATUS_OK);
    for (uint8_t slot = 0; slot < TEST_SLOTS; ++slot)
        waitForResults(firstPort, SlotToDiagHandle(wwpnOf(firstPort), slot));

    // The port must accept as many tests as it has slots, and refuse one more test. The status is that of a port
    // without diagnostics.
    const uint32_t endlessLoopback = startEndlessLoopback(firstPort);
    uint32_t lastLoopback = 0, refusedLoopback = 0;
    for (int i = 1; i < TEST_SLOTS; ++i)  // the endless loopback already uses one slot
        lastLoopback = startLoopback(firstPort, ONE_CYCLE);
    EXPECT_EQ(RM_DiagLoopBackTest(LOCAL_HOST, wwpnOf(firstPort), RM_DIAG_LB_INTERNAL, ONE_CYCLE, CONTINUE_ON_ERROR,
                                  &refusedLoopback),
              RM_STATUS_ERROR_NO_DIAGNOSTICS);

    // A canceled test frees its slot. The next test must use this slot, and so gets the same handle. It starts when the
    // endless loopback is canceled.
    constexpr uint32_t CYCLES = 7;
    EXPECT_EQ(cancelTest(firstPort, lastLoopback), RM_STATUS_OK);
    EXPECT_EQ(startLoopback(firstPort, CYCLES), lastLoopback);
    EXPECT_EQ(cancelTest(firstPort, endlessLoopback), RM_STATUS_OK);
    EXPECT_EQ(waitForResults(firstPort, lastLoopback).ComplCycles, CYCLES);
}

TEST_F(DiagQueue, RunsTestThatStartsWhileWorkerBecomesIdle)
{
    // Each round starts a test immediately after the previous test has ended. At this moment, the worker finds no more
    // tests, and becomes idle. It must not miss the new test.
    for (int round = 0; round < 300; ++round) {
        SCOPED_TRACE(testing::Message() << "round " << round);
        // Sometimes the next test uses the same port, and sometimes the other port, which has a separate queue.
        const sim::Port& port = round % 3 ? firstPort : secondPort;
        uint32_t handle = 0;
        ASSERT_EQ(RM_DiagPciLoopBackTest(LOCAL_HOST, wwpnOf(port), ONE_CYCLE, CONTINUE_ON_ERROR, &handle),
                  RM_STATUS_OK);

        // waitForResults() pauses between its checks. So this loop first checks the state without a pause.
        for (int check = 0; readResults(port, handle).DiagState != RM_DIAG_STATE_COMPLETE && check < 2000; ++check)
            std::this_thread::yield();
        ASSERT_EQ(waitForResults(port, handle).DiagState, RM_DIAG_STATE_COMPLETE);

        // The beacon can be read only while no test is running.
        RM_BEACON_STATE beacon;
        ASSERT_EQ(RM_DiagBeaconState(LOCAL_HOST, wwpnOf(port), &beacon), RM_STATUS_OK)
            << "a completed test must not count as running";
    }
}

TEST_F(DiagQueue, RefusesTestIfNoWorkerCanBeStarted)
{
    // The only worker is busy with an endless loopback. A test of another port needs a second worker, but the process
    // cannot start any more threads.
    const uint32_t endlessLoopback = startEndlessLoopback(firstPort);
    uint32_t handle = 0;
    {
        const NoMoreThreads noMoreThreads;
        EXPECT_EQ(RM_DiagLoopBackTest(LOCAL_HOST, wwpnOf(secondPort), RM_DIAG_LB_INTERNAL, ONE_CYCLE, CONTINUE_ON_ERROR,
                                      &handle),
                  RM_STATUS_ERROR);
    }

    // The process can start threads again. So a new loopback on the second port must run.
    EXPECT_EQ(waitForResults(secondPort, startLoopback(secondPort, ONE_CYCLE)).ComplCycles, ONE_CYCLE);
    EXPECT_EQ(cancelTest(firstPort, endlessLoopback), RM_STATUS_OK);
}

TEST_F(DiagQueue, CancelsTestThatWaitsForSemaphore)
{
    // This thread holds the semaphore of the port. So two tests must wait.
    constexpr uint32_t CYCLES = 2;
    std::optional<AdapterLock> semaphore(firstPort->board);
    const uint32_t canceledTest = startLoopback(firstPort, ONE_CYCLE);
    const uint32_t otherTest = startLoopback(firstPort, CYCLES);
    // During this time, a worker takes the first test, and begins to wait for the semaphore.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    rm_diag_results results;
    EXPECT_EQ(RM_DiagGetResults(LOCAL_HOST, wwpnOf(firstPort), canceledTest, &results), RM_STATUS_ERROR_TEST_RUNNING);

    // The first test is canceled while it waits.
    EXPECT_EQ(cancelTest(firstPort, canceledTest), RM_STATUS_OK);
    EXPECT_EQ(readResults(firstPort, canceledTest).DiagState, RM_DIAG_STATE_CANCELED);

    // The semaphore is released. Only the second test must run.
    semaphore.reset();
    EXPECT_EQ(waitForResults(firstPort, otherTest).ComplCycles, CYCLES);
    EXPECT_EQ(sim::callCount(firstPort->board, "KDL_RunLoopbackTest"), CYCLES) << "the canceled test must not run";
}

TEST_F(DiagQueue, TestFailsIfThereIsNoSemaphore)
{
    closeHbaSemaphore();  // closes the semaphores of all ports
    const rm_diag_results results = waitForResults(firstPort, startLoopback(firstPort, ONE_CYCLE));
    EXPECT_EQ(results.DiagState, RM_DIAG_STATE_COMPLETE);
    EXPECT_EQ(results.DiagStatus, RM_DIAG_STATUS_ERROR);
    EXPECT_EQ(sim::callCount(firstPort->board, "KDL_ConfigLoopback"), 0u) << "the port must not enter loopback";
}

TEST_F(DiagQueue, RunningTestAffectsOnlyItsPort)
{
    const uint32_t handle = startEndlessLoopback(firstPort);
    rm_diag_results results;

    // The handle of the test belongs to the first port. So the second port must not accept it.
    EXPECT_EQ(RM_DiagGetResults(LOCAL_HOST, wwpnOf(secondPort), handle, &results), RM_STATUS_ERROR_NO_SUCH_TEST);
    EXPECT_EQ(cancelTest(secondPort, handle), RM_STATUS_ERROR_INVALID_HANDLE);

    // The lowest byte of a handle is the slot of the test. The endless loopback has slot 0. There is no test in slot 1,
    // and slot 32 does not exist.
    for (const uint32_t unusedSlot : {1, 32}) {
        SCOPED_TRACE(testing::Message() << "slot " << unusedSlot);
        EXPECT_EQ(RM_DiagGetResults(LOCAL_HOST, wwpnOf(firstPort), handle + unusedSlot, &results),
                  RM_STATUS_ERROR_NO_SUCH_TEST);
        EXPECT_EQ(cancelTest(firstPort, handle + unusedSlot), RM_STATUS_ERROR_NO_SUCH_TEST);
    }

    // The first port accepts the handle, but a running test cannot be paused. To resume a test that is not paused has
    // no effect, and succeeds.
    EXPECT_EQ(gMainDiagnostic().PauseDiagnostic(wwpnOf(firstPort), handle), RM_STATUS_ERROR);
    EXPECT_EQ(gMainDiagnostic().ResumeDiagnostic(wwpnOf(firstPort), handle), RM_STATUS_OK);

    // While the test runs, the PCI registers of this port cannot be read, but those of other ports can.
    RM_PCI_REGISTERS registers;
    EXPECT_EQ(RM_DiagReadPCIRegisters(LOCAL_HOST, wwpnOf(firstPort), &registers), RM_STATUS_ERROR_TEST_RUNNING);
    EXPECT_EQ(RM_DiagReadPCIRegisters(LOCAL_HOST, wwpnOf(secondPort), &registers), RM_STATUS_OK);
}

TEST_F(DiagQueue, DoesNotCancelFirmwareDownloadThatHasStarted)
{
    // A firmware download can run as a diagnostic test. Without a file, it does not start.
    constexpr uint32_t NO_OPTIONS = 0;
    uint32_t handle = 0;
    EXPECT_EQ(_IntDiagDownloadFW(wwpnOf(firstPort), nullptr, NO_OPTIONS, &handle), RM_STATUS_ERROR_INVALID_ARG);

    // This download starts, and fails soon, because the file does not exist.
    ASSERT_EQ(_IntDiagDownloadFW(wwpnOf(firstPort), "/nowhere.grp", NO_OPTIONS, &handle), RM_STATUS_OK);
    ASSERT_TRUE(waitUntil([&] { return readResults(firstPort, handle).DiagState != RM_DIAG_STATE_WAITING; }));

    // A running download refuses to be canceled. If the download has already finished, the call has no effect, and
    // succeeds.
    const RM_STATUS cancelStatus = cancelTest(firstPort, handle);
    const bool hasFinished = readResults(firstPort, handle).DiagState == RM_DIAG_STATE_COMPLETE;
    EXPECT_TRUE(cancelStatus == RM_STATUS_ERROR || hasFinished) << "canceling has returned " << cancelStatus;

    // The results must show the failure of the download, and not that it was canceled.
    const rm_diag_results results = waitForResults(firstPort, handle);
    EXPECT_EQ(results.DiagState, RM_DIAG_STATE_COMPLETE);
    EXPECT_NE(results.AddlErrInfo, RM_STATUS_OK) << "the status of the download";
    EXPECT_EQ(cancelTest(firstPort, handle), RM_STATUS_OK) << "the download has finished";
}
