// run: simhost --speed 100
// run: threads
#include "rmapi/cna/mal/MalDiag.h"

#include <atomic>
#include <future>

#include "simulation/testing/MalOperations.h"

using namespace converged;

namespace {

class MalDiag : public MalOperations {
protected:
    const int32_t controller = tag(OLDER_ADAPTER), phy = tag(TWISTED_PAIR_PORT);
    DIZA_DiagCtl control = {
        .RunTest = 1, .LBTest = MAL_PHY_LOOPBACK, .TestPattern = "ABCDEFGH", .ByteCount = 4096, .NumCycles = 10000};
};

}  // namespace

TEST_F(MalDiag, CyclesRunInChunks)
{
    EXPECT_EQ(RunDIZADmaTest(controller, &control), 0u);
    EXPECT_EQ(service.takeChanges(),
              "HostToDDRDMATest(ABCDEFGH,4096,4096) HostToDDRDMATest(ABCDEFGH,4096,4096) "
              "HostToDDRDMATest(ABCDEFGH,4096,1808)");
    EXPECT_EQ(control.ComplCycles, 10000u);

    control.NumCycles = 4096;
    EXPECT_EQ(RunNUVINWLoopbackTest(controller, 1, &control), 0u);
    EXPECT_EQ(service.takeChanges(),
              "EnterLoopBackMode(1,1,PhyLoopBack) NetworkLoopBackTest(ABCDEFGH,4096,4096,1,1,PhyLoopBack) "
              "ExitLoopBackMode(1,1)");
    EXPECT_EQ(control.ComplCycles, 14096u);

    control.LBTest = 4;
    EXPECT_EQ(RunNUVINWLoopbackTest(controller, 1, &control), 21u);
    EXPECT_EQ(service.takeChanges(), "ExitLoopBackMode(1,1)");
}

TEST_F(MalDiag, ByteCounts)
{
    control.NumCycles = 1;
    for (const auto& [bytes, dma, loopback] : {std::tuple{3u, 107u, 107u},
                                               {4, 0, 107},
                                               {63, 0, 107},
                                               {64, 0, 0},
                                               {4097, 107, 0},
                                               {8192, 107, 0},
                                               {8193, 107, 107}}) {
        control.ByteCount = bytes;
        EXPECT_EQ(RunDIZADmaTest(controller, &control), dma) << bytes;
        EXPECT_EQ(RunNUVINWLoopbackTest(controller, 0, &control), loopback) << bytes;
    }
}

TEST_F(MalDiag, AGoodChunkDoesNotWipeOutAFailure)
{
    for (const auto& [stop, completed] : {std::pair{0, 5904u}, {1, 0u}}) {
        control.StopOnError = uint8_t(stop);
        control.ComplCycles = 0;
        service.injectFault({.verb = "do", .times = 1, .status = MAL_ADAPTER_BUSY});
        EXPECT_EQ(RunDIZADmaTest(controller, &control), 64u);
        EXPECT_EQ(control.ComplCycles, completed);
    }
}

TEST_F(MalDiag, AnEndlessRunIsCancelled)
{
    control.NumCycles = 0;
    failNextAction(1);
    auto run = std::async(std::launch::async, [&] { return RunNUVINWLoopbackTest(controller, 1, &control); });
    while (std::ranges::count(service.calls(), sim::Call{"do NetworkLoopBackTest"}) < 4)
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    std::atomic_ref(control.RunTest).store(0);
    EXPECT_EQ(run.get(), 22u);
    EXPECT_GE(control.ComplCycles, 4 * 4096u);
    EXPECT_EQ(service.at(SECOND_PORT).text(".Loopback"), "");
}

TEST_F(MalDiag, ThePortLeavesLoopbackModeAfterAnyOtherFailure)
{
    control.NumCycles = 5;
    sim::testWithEachCallFailing(
        {.prepare = [&] { service.reset(); },
         .operation = [&] { return RunNUVINWLoopbackTest(controller, 1, &control); },
         .check =
             [&](const sim::Outcome& outcome) {
                 EXPECT_EQ(outcome.status, 114u);
                 const bool wasLeaving = outcome.failedCall.name.ends_with("ExitLoopBackMode") ||
                                         (outcome.failedCall.name == "find Diagnostics" && outcome.callsBefore == 2);
                 EXPECT_EQ(service.at(SECOND_PORT).text(".Loopback"), wasLeaving ? "PhyLoopBack" : "");
                 if (outcome.failedCall.name == "do EnterLoopBackMode") {
                     EXPECT_THAT(service.takeChanges(), testing::EndsWith("PhyLoopBack) ExitLoopBackMode(1,1)"));
                 }
             },
         .sources = {&service}});
}

TEST_F(MalDiag, TestsOfThePhy)
{
    uint32_t result = 9;
    EXPECT_EQ(RunMDIOSelfTest(phy, &result), 0u);
    EXPECT_EQ(result, 0u);
    sim::testWithEachCallFailing(
        {.prepare = [&] { service.reset(); },
         .operation = [&] { return RunMDIOSelfTest(phy, &result); },
         .check =
             [&](const sim::Outcome& outcome) { EXPECT_EQ(std::pair(outcome.status, result), std::pair(114u, 1u)); },
         .sources = {&service}});

    Mal10GBaseTTdrResult cable{};
    EXPECT_EQ(RunTDRTest(tag(PORT), &cable), 114u);
    ASSERT_EQ(RunTDRTest(phy, &cable), 0u);
    EXPECT_THAT((std::bit_cast<std::array<uint32_t, 9>>(cable)), testing::ElementsAre(1, 2, 3, 4, 41, 42, 17, 43, 67));

    int32_t supported = 0;
    EXPECT_EQ(MAL_GetDiagnosticsProperties(controller, &supported), 0u);
    EXPECT_EQ(supported, 1);
}
