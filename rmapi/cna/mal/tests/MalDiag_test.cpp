// run: simhost --speed 100
// run: threads
#include "rmapi/cna/mal/MalDiag.h"

#include <atomic>
#include <future>

#include "rmapi/cna/mal/MalRows.h"
#include "simulation/testing/MalOperations.h"

using namespace converged;

namespace {

class MalDiag : public MalOperations {
protected:
    const int32_t controller = tag(OLDER_ADAPTER), twistedPairPort = tag(TWISTED_PAIR_PORT);
    DIZA_DiagCtl control = {
        .RunTest = 1, .LBTest = MAL_PHY_LOOPBACK, .TestPattern = "ABCDEFGH", .ByteCount = 4096, .NumCycles = 10000};
};

}  // namespace

TEST_F(MalDiag, RunsTheCyclesInChunks)
{
    // 10000 cycles need three chunks.
    EXPECT_EQ(RunDIZADmaTest(controller, &control), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(),
              "HostToDDRDMATest(ABCDEFGH,4096,4096) HostToDDRDMATest(ABCDEFGH,4096,4096) "
              "HostToDDRDMATest(ABCDEFGH,4096,1808)");
    EXPECT_EQ(control.ComplCycles, 10000u);

    // A loopback test enters and leaves the loopback mode. The completed cycles are added.
    control.NumCycles = 4096;
    EXPECT_EQ(RunNUVINWLoopbackTest(controller, 1, &control), RM_STATUS_OK);
    EXPECT_EQ(service.takeChanges(),
              "EnterLoopBackMode(1,1,PhyLoopBack) NetworkLoopBackTest(ABCDEFGH,4096,4096,1,1,PhyLoopBack) "
              "ExitLoopBackMode(1,1)");
    EXPECT_EQ(control.ComplCycles, 14096u);

    constexpr uint8_t UNKNOWN_LOOPBACK = 4;
    control.LBTest = UNKNOWN_LOOPBACK;
    EXPECT_EQ(RunNUVINWLoopbackTest(controller, 1, &control), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(service.takeChanges(), "ExitLoopBackMode(1,1)");
}

TEST_F(MalDiag, ChecksTheByteCount)
{
    constexpr RM_STATUS OK = RM_STATUS_OK, REFUSED = RM_STATUS_ERROR_CNA_MAXIMUM;
    const struct {
        uint32_t byteCount;
        RM_STATUS dmaStatus, loopbackStatus;
    } cases[] = {
        {3, REFUSED, REFUSED}, {4, OK, REFUSED},    {63, OK, REFUSED},        {64, OK, OK},
        {4097, REFUSED, OK},   {8192, REFUSED, OK}, {8193, REFUSED, REFUSED},
    };
    control.NumCycles = 1;
    for (const auto& row : cases) {
        control.ByteCount = row.byteCount;
        EXPECT_EQ(RunDIZADmaTest(controller, &control), row.dmaStatus) << row.byteCount;
        EXPECT_EQ(RunNUVINWLoopbackTest(controller, 0, &control), row.loopbackStatus) << row.byteCount;
    }
}

TEST_F(MalDiag, ReturnsAFailureAlthoughLaterChunksPass)
{
    // The first of three chunks fails. The others only run if the test does not stop on errors.
    const struct {
        uint8_t stopOnError;
        uint32_t completedCycles;
    } cases[] = {{0, 5904}, {1, 0}};
    for (const auto& row : cases) {
        control.StopOnError = row.stopOnError;
        control.ComplCycles = 0;
        service.injectFault({.verb = "do", .times = 1, .status = MAL_ADAPTER_BUSY});
        EXPECT_EQ(RunDIZADmaTest(controller, &control), RM_STATUS_ERROR_HBA_BUSY);
        EXPECT_EQ(control.ComplCycles, row.completedCycles);
    }
}

TEST_F(MalDiag, RunsAnEndlessTestUntilItIsCancelled)
{
    constexpr uint32_t ENDLESS = 0;
    control.NumCycles = ENDLESS;
    failNextAction(1);
    auto run = std::async(std::launch::async, [&] { return RunNUVINWLoopbackTest(controller, 1, &control); });
    while (std::ranges::count(service.calls(), sim::Call{"do NetworkLoopBackTest"}) < 4)
        std::this_thread::sleep_for(std::chrono::milliseconds(100));

    std::atomic_ref(control.RunTest).store(0);

    EXPECT_EQ(run.get(), MAL_TEST_CANCELLED);
    EXPECT_GE(control.ComplCycles, 4 * 4096u);
    EXPECT_EQ(service.at(SECOND_PORT).text(".Loopback"), "") << "the port must not be in loopback mode";
}

// Lets each call to the service fail in turn. Only if the call fails that takes the port out of loopback mode, the port
// remains in this mode.
TEST_F(MalDiag, LeavesLoopbackModeAfterAFailure)
{
    control.NumCycles = 5;
    sim::testWithEachCallFailing(
        {.prepare = [&] { service.reset(); },
         .operation = [&] { return RunNUVINWLoopbackTest(controller, 1, &control); },
         .check =
             [&](const sim::Outcome& outcome) {
                 EXPECT_EQ(outcome.status, RM_STATUS_ERROR_MAL);
                 const bool wasLeaving = outcome.failedCall.name.ends_with("ExitLoopBackMode") ||
                                         (outcome.failedCall.name == "find Diagnostics" && outcome.callsBefore == 2);
                 EXPECT_EQ(service.at(SECOND_PORT).text(".Loopback"), wasLeaving ? "PhyLoopBack" : "");
                 // Even if the port could not enter the mode, the library tries to leave it.
                 if (outcome.failedCall.name == "do EnterLoopBackMode") {
                     EXPECT_THAT(service.takeChanges(), testing::EndsWith("PhyLoopBack) ExitLoopBackMode(1,1)"));
                 }
             },
         .sources = {&service}});
}

TEST_F(MalDiag, TestsTwistedPairPortsAndTheirCables)
{
    constexpr uint32_t PASSED = 0, FAILED = 1;

    // The self-test passes. If a call to the service fails, the result must not be "passed".
    uint32_t result = 9;
    EXPECT_EQ(RunMDIOSelfTest(twistedPairPort, &result), RM_STATUS_OK);
    EXPECT_EQ(result, PASSED);
    sim::testWithEachCallFailing({.prepare = [&] { service.reset(); },
                                  .operation = [&] { return RunMDIOSelfTest(twistedPairPort, &result); },
                                  .check =
                                      [&](const sim::Outcome& outcome) {
                                          EXPECT_EQ(std::pair(outcome.status, result),
                                                    std::pair(RM_STATUS_ERROR_MAL, FAILED));
                                      },
                                  .sources = {&service}});

    // The test of the cable has a result and a length for each of the four pairs. It only works on a twisted-pair port.
    Mal10GBaseTTdrResult cable{};
    EXPECT_EQ(RunTDRTest(tag(PORT), &cable), RM_STATUS_ERROR_MAL);
    ASSERT_EQ(RunTDRTest(twistedPairPort, &cable), RM_STATUS_OK);
    EXPECT_THAT((std::bit_cast<std::array<uint32_t, 9>>(cable)), testing::ElementsAre(1, 2, 3, 4, 41, 42, 17, 43, 67));

    int32_t loopbackSupported = 0;
    EXPECT_EQ(MAL_GetDiagnosticsProperties(controller, &loopbackSupported), RM_STATUS_OK);
    EXPECT_EQ(loopbackSupported, MAL_ENABLED);
}
