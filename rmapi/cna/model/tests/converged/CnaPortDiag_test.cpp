// CTest runs this file on a simulated host: --scenario converged.scn
// ./test.sh tsan also runs this file, to find data races.
#include <thread>

#include "rmapi/diag/Results.h"
#include "simulation/testing/ModelTest.h"

using EndlessLoopback = ModelTest;

TEST_F(EndlessLoopback, EndsWhenItIsCancelled)
{
    // A test runs until another thread changes its state in the record with the results.
    rm_diag_results results{};
    const auto runTest = [&] {
        constexpr uint32_t CYCLES = 1, CONTINUE_ON_ERRORS = 0, INFINITE = 1;  // CYCLES has no effect
        char defaultPattern[] = "";
        return RizCNALoopback(SECOND_NIC, RM_DIAG_TEST_DDR_DMA_LOOPBACK, CYCLES, CONTINUE_ON_ERRORS, INFINITE,
                              defaultPattern, &results);
    };

    // Cancel a test after many cycles.
    constexpr uint32_t MANY_CYCLES = 25000;
    std::jthread test([&] { EXPECT_EQ(runTest(), RM_STATUS_OK); });
    while (copyResults(results).ComplCycles < MANY_CYCLES)
        std::this_thread::yield();
    EXPECT_TRUE(compareAndSetTestState(results, RM_DIAG_STATE_RUNNING, RM_DIAG_STATE_CANCELING));
    test.join();

    // Cancel a test before it begins. It must not run any cycle.
    results = {.DiagState = RM_DIAG_STATE_CANCELING};
    runTest();
    EXPECT_EQ(results.ComplCycles, 0u);
}
