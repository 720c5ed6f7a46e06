// run: simhost --scenario ten_ports.scn
// run: threads
#include <random>

#include "platform/testing/NoMoreThreads.h"
#include "rmapi/diag/DiagService.h"
#include "rmapi/diag/tests/DiagTest.h"

namespace {

class DiagQueue : public DiagTest {
protected:
    DiagQueue() { slowCycles(); }

    sim::Port& first = store().port(0);
    sim::Port& second = store().port(1);
};

}  // namespace

TEST_F(DiagQueue, EightPortsRunAtOnceAndEachOneTestAtATime)
{
    constexpr int PORTS = 9;
    uint32_t running[PORTS], waiting[PORTS];
    for (int i = 0; i < PORTS; ++i) {
        running[i] = i < 8 ? endlessLoopback(store().port(i)) : startLoopback(store().port(i), 3);
        EXPECT_EQ(RM_DiagPciLoopBackTest(HERE, nameOf(store().port(i)), 3, 0, &waiting[i]), 0u);
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(resultsOf(store().port(8), running[8]).DiagState, 1u) << "there is no ninth worker";
    for (int i = 0; i < PORTS; ++i)
        EXPECT_EQ(resultsOf(store().port(i), waiting[i]).DiagState, 1u);

    EXPECT_EQ(cancel(first, running[0]), 0u);
    EXPECT_EQ(waitFor(store().port(8), waiting[8]).ComplCycles, 3u);
    for (int i = 1; i < 8; ++i)
        EXPECT_EQ(cancel(store().port(i), running[i]), 0u);
    for (int i = 0; i < PORTS; ++i) {
        EXPECT_EQ(waitFor(store().port(i), waiting[i]).ComplCycles, 3u);
        EXPECT_EQ(resultsOf(store().port(i), running[i]).DiagState, i < 8 ? 5u : 6u);
        EXPECT_TRUE(isInService(store().port(i)));
    }
}

TEST_F(DiagQueue, RandomStartsAndCancelsLeaveAllSlotsUsable)
{
    const auto play = [&](unsigned seed) {
        std::minstd_rand random(seed);
        for (int round = 0; round < 150; ++round) {
            uint32_t handle = 0;
            rm_diag_results results;
            if (RM_DiagLoopBackTest(HERE, nameOf(first), 1, 1 + random() % 2, 0, &handle) != 0)
                handle = SlotToDiagHandle(nameOf(first), uint8_t(random() % 32));
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 3000));
            if (random() % 4) {
                EXPECT_EQ(cancel(first, handle), 0u);
            }
            RM_DiagGetResults(HERE, nameOf(first), handle, &results);
            EXPECT_EQ(results.DiagStatus, 0u) << "it met another test on the port";
        }
    };
    {
        std::jthread players[] = {std::jthread(play, 1), std::jthread(play, 2), std::jthread(play, 3)};
    }
    for (uint8_t slot = 0; slot < 32; ++slot)
        EXPECT_EQ(cancel(first, SlotToDiagHandle(nameOf(first), slot)), 0u);
    for (uint8_t slot = 0; slot < 32; ++slot)
        waitFor(first, SlotToDiagHandle(nameOf(first), slot));

    const uint32_t endless = endlessLoopback(first);
    uint32_t last = 0, refused = 0;
    for (int i = 1; i < 32; ++i)
        last = startLoopback(first, 1);
    EXPECT_EQ(RM_DiagLoopBackTest(HERE, nameOf(first), 1, 1, 0, &refused), 63u);
    EXPECT_EQ(cancel(first, last), 0u);
    EXPECT_EQ(startLoopback(first, 7), last) << "the only free slot";
    EXPECT_EQ(cancel(first, endless), 0u);
    EXPECT_EQ(waitFor(first, last).ComplCycles, 7u);
}

TEST_F(DiagQueue, ATestThatComesAsTheWorkerGoesIdleIsRun)
{
    for (int round = 0; round < 300; ++round) {
        uint32_t handle = 0;
        ASSERT_EQ(RM_DiagPciLoopBackTest(HERE, nameOf(round % 3 ? first : second), 1, 0, &handle), 0u);
        for (int look = 0; resultsOf(round % 3 ? first : second, handle).DiagState != 6 && look < 2000; ++look)
            std::this_thread::yield();
        ASSERT_EQ(waitFor(round % 3 ? first : second, handle).DiagState, 6u);
        RM_BEACON_STATE state;
        ASSERT_EQ(RM_DiagBeaconState(HERE, nameOf(round % 3 ? first : second), &state), 0u)
            << "a test that has ended does not run";
    }
}

TEST_F(DiagQueue, ATestThatNoWorkerWouldRunIsNotStarted)
{
    const uint32_t endless = endlessLoopback(first);
    uint32_t handle = 0;
    {
        const NoMoreThreads none;
        EXPECT_EQ(RM_DiagLoopBackTest(HERE, nameOf(second), 1, 1, 0, &handle), 1u);
    }
    EXPECT_EQ(waitFor(second, startLoopback(second, 1)).ComplCycles, 1u);
    EXPECT_EQ(cancel(first, endless), 0u);
}

TEST_F(DiagQueue, ATestWaitsForTheSemaphoreAndCanBeCancelledMeanwhile)
{
    std::optional<AdapterLock> held(first->board);
    const uint32_t withdrawn = startLoopback(first, 1), kept = startLoopback(first, 2);
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    rm_diag_results results;
    EXPECT_EQ(RM_DiagGetResults(HERE, nameOf(first), withdrawn, &results), 60u);
    EXPECT_EQ(cancel(first, withdrawn), 0u);
    EXPECT_EQ(resultsOf(first, withdrawn).DiagState, 5u);
    held.reset();
    EXPECT_EQ(waitFor(first, kept).ComplCycles, 2u);
    EXPECT_EQ(sim::callCount(first->board, "KDL_RunLoopbackTest"), 2u);
}

TEST_F(DiagQueue, ASemaphoreThatCannotBeHadAtAllEndsTheTest)
{
    closeHbaSemaphore();
    const rm_diag_results results = waitFor(first, startLoopback(first, 1));
    EXPECT_EQ(results.DiagState, 6u);
    EXPECT_EQ(results.DiagStatus, 1u);
    EXPECT_EQ(sim::callCount(first->board, "KDL_ConfigLoopback"), 0u);
}

TEST_F(DiagQueue, HandlesBelongToTheirPort)
{
    const uint32_t handle = endlessLoopback(first);
    rm_diag_results results;
    RM_PCI_REGISTERS registers;
    EXPECT_EQ(RM_DiagGetResults(HERE, nameOf(second), handle, &results), 61u);
    EXPECT_EQ(cancel(second, handle), 3u);
    for (const uint32_t slot : {1, 32}) {
        EXPECT_EQ(RM_DiagGetResults(HERE, nameOf(first), handle + slot, &results), 61u);
        EXPECT_EQ(cancel(first, handle + slot), 61u);
    }
    EXPECT_EQ(gMainDiagnostic().PauseDiagnostic(nameOf(first), handle), 1u);
    EXPECT_EQ(gMainDiagnostic().ResumeDiagnostic(nameOf(first), handle), 0u);
    EXPECT_EQ(RM_DiagReadPCIRegisters(HERE, nameOf(first), &registers), 60u);
    EXPECT_EQ(RM_DiagReadPCIRegisters(HERE, nameOf(second), &registers), 0u);
}

TEST_F(DiagQueue, ADownloadThatHasBegunGoesOn)
{
    uint32_t handle = 0;
    EXPECT_EQ(_IntDiagDownloadFW(nameOf(first), nullptr, 0, &handle), 4u);
    ASSERT_EQ(_IntDiagDownloadFW(nameOf(first), "/nowhere.grp", 0, &handle), 0u);
    ASSERT_TRUE(eventually([&] { return resultsOf(first, handle).DiagState != 1; }));
    const RM_STATUS canceled = cancel(first, handle);
    EXPECT_TRUE(canceled == 1 || resultsOf(first, handle).DiagState == 6);
    const rm_diag_results results = waitFor(first, handle);
    EXPECT_EQ(results.DiagState, 6u);
    EXPECT_NE(results.AddlErrInfo, 0u);
    EXPECT_EQ(cancel(first, handle), 0u);
}
