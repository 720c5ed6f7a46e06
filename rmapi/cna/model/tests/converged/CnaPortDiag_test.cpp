// run: simhost --scenario converged.scn
// run: threads
#include <thread>

#include "rmapi/diag/Results.h"
#include "simulation/testing/ModelTest.h"

using EndlessLoopback = ModelTest;

TEST_F(EndlessLoopback, EndsWhenItIsCancelled)
{
    rm_diag_results results{};
    char pattern[] = "";
    const auto run = [&] {
        return RizCNALoopback(SECOND_NIC, RM_DIAG_TEST_DDR_DMA_LOOPBACK, 1, 0, 1, pattern, &results);
    };
    std::jthread test([&] { EXPECT_EQ(run(), 0u); });
    while (copyResults(results).ComplCycles < 25000)
        std::this_thread::yield();
    EXPECT_TRUE(changeState(results, RM_DIAG_STATE_RUNNING, RM_DIAG_STATE_CANCELING));
    test.join();

    results = {.DiagState = RM_DIAG_STATE_CANCELING};  // before it has begun
    run();
    EXPECT_EQ(results.ComplCycles, 0u);
}
