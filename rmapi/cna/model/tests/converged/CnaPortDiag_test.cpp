// run: simhost --scenario converged.scn
// run: threads
#include <thread>

#include "rmapi/diag/Results.h"
#include "simulation/testing/ModelTest.h"

using EndlessLoopback = ModelTest;

TEST_F(EndlessLoopback, EndsWhenItIsCancelled)
{
    constexpr uint32_t STOP_ON_ERRORS = 0, INFINITE = 1;
    rm_diag_results results{};
    char pattern[] = "";
    const auto runTest = [&] {
        return RizCNALoopback(SECOND_NIC, RM_DIAG_TEST_DDR_DMA_LOOPBACK, 1, STOP_ON_ERRORS, INFINITE, pattern,
                              &results);
    };

    // Cancel a running test.
    std::jthread test([&] { EXPECT_EQ(runTest(), RM_STATUS_OK); });
    while (copyResults(results).ComplCycles < 25000)
        std::this_thread::yield();
    EXPECT_TRUE(changeState(results, RM_DIAG_STATE_RUNNING, RM_DIAG_STATE_CANCELING));
    test.join();

    // Cancel a test before it begins.
    results = {.DiagState = RM_DIAG_STATE_CANCELING};
    runTest();
    EXPECT_EQ(results.ComplCycles, 0u);
}
