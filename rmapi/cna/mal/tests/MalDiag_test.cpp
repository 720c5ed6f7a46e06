// CTest runs this file on a simulated host: --clock-speed 100
// ./test.sh tsan also runs this file, to find data races.
#include "rmapi/cna/mal/MalDiag.h"

#include <atomic>
#include <future>

#include "rmapi/cna/mal/MalRows.h"
#include "simulation/testing/MalOperations.h"

using namespace converged;

namespace {

constexpr uint32_t CYCLES_PER_CHUNK = 4096;  // the library requests at most this number of cycles at once

class MalDiag : public MalOperations {
protected:
    RM_STATUS runDmaTest() { return RunDIZADmaTest(controller, &control); }
    RM_STATUS runLoopbackTest()
    {
        constexpr int32_t SECOND_PORT_NUMBER = 1;
        return RunNUVINWLoopbackTest(controller, SECOND_PORT_NUMBER, &control);
    }

    const int32_t controller = tag(OLDER_ADAPTER), twistedPairPort = tag(TWISTED_PAIR_PORT);
    // The settings and the results of a test
    DIZA_DiagCtl control = {
        .RunTest = 1, .LBTest = MAL_PHY_LOOPBACK, .TestPattern = "ABCDEFGH", .ByteCount = 4096, .NumCycles = 10000};
};

}  // namespace

TEST_F(MalDiag, RunsTheCyclesInChunks)
{
    // The library requests at most 4096 cycles at once, so 10000 cycles need three chunks. The arguments are the test
    // pattern, the number of bytes in a cycle, and the number of cycles.
    EXPECT_EQ(runDmaTest(), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(),
              "HostToDDRDMATest(ABCDEFGH,4096,4096) HostToDDRDMATest(ABCDEFGH,4096,4096) "
              "HostToDDRDMATest(ABCDEFGH,4096,1808)");
    EXPECT_EQ(control.ComplCycles, 10000u);

    // The library enters the loopback mode before a test, and leaves it afterwards. "1,1" means that port 1 is
    // connected with itself. The completed cycles are added to those of the first test.
    control.NumCycles = CYCLES_PER_CHUNK;
    EXPECT_EQ(runLoopbackTest(), RM_STATUS_OK);
    EXPECT_EQ(service.takeWritesAndActions(),
              "EnterLoopBackMode(1,1,PhyLoopBack) NetworkLoopBackTest(ABCDEFGH,4096,4096,1,1,PhyLoopBack) "
              "ExitLoopBackMode(1,1)");
    EXPECT_EQ(control.ComplCycles, 10000 + CYCLES_PER_CHUNK);

    // With an unknown kind of loopback, the test does not run. The library requests the end of the loopback mode
    // nevertheless.
    constexpr uint8_t UNKNOWN_LOOPBACK = 4;
    control.LBTest = UNKNOWN_LOOPBACK;
    EXPECT_EQ(runLoopbackTest(), RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(service.takeWritesAndActions(), "ExitLoopBackMode(1,1)");
}

TEST_F(MalDiag, ChecksTheByteCount)
{
    // The DMA test accepts 4 to 4096 bytes, and the loopback test accepts 64 to 8192 bytes.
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
        EXPECT_EQ(runDmaTest(), row.dmaStatus) << row.byteCount;
        EXPECT_EQ(runLoopbackTest(), row.loopbackStatus) << row.byteCount;
    }
}

TEST_F(MalDiag, ReturnsAFailureAlthoughLaterChunksPass)
{
    // The first of three chunks fails. If the test continues after errors, the other two chunks pass. In both cases,
    // the test must return the failure of the first chunk.
    constexpr uint8_t CONTINUE = 0, STOP = 1;
    const struct {
        uint8_t stopOnError;
        uint32_t completedCycles;
    } cases[] = {{CONTINUE, 10000 - CYCLES_PER_CHUNK}, {STOP, 0}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.stopOnError == STOP ? "stops on errors" : "continues after errors");
        control.StopOnError = row.stopOnError;
        control.ComplCycles = 0;
        service.injectFault({.verb = "do", .times = 1, .status = MAL_ADAPTER_BUSY});
        EXPECT_EQ(runDmaTest(), RM_STATUS_ERROR_HBA_BUSY);
        EXPECT_EQ(control.ComplCycles, row.completedCycles);
    }
}

TEST_F(MalDiag, RunsAnEndlessTestUntilItIsCancelled)
{
    // Run an endless test in a second thread. The first chunk fails, because the port cannot enter the loopback mode,
    // but the test continues. Wait until four further chunks have started.
    constexpr uint32_t ENDLESS = 0, CHUNKS = 4;
    control.NumCycles = ENDLESS;
    failNextAction(service::FAILED);
    auto test = std::async(std::launch::async, [&] { return runLoopbackTest(); });
    while (std::ranges::count(service.calls(), sim::Call{"do NetworkLoopBackTest"}) < CHUNKS)
        std::this_thread::sleep_for(std::chrono::milliseconds(100));

    // Cancel the test. It returns MAL_TEST_CANCELLED, and not the failure of the first action.
    std::atomic_ref(control.RunTest).store(0);
    EXPECT_EQ(test.get(), MAL_TEST_CANCELLED);
    EXPECT_GE(control.ComplCycles, CHUNKS * CYCLES_PER_CHUNK) << "a chunk that has started must also be completed";
    EXPECT_EQ(service.at(SECOND_PORT).text(".Loopback"), "") << "the port must not be in loopback mode";
}

TEST_F(MalDiag, LeavesLoopbackModeAfterAFailure)
{
    // Runs a loopback test several times. Each time, a different call to the management service fails.
    control.NumCycles = 5;
    const auto checkMode = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(outcome.status, RM_STATUS_ERROR_MAL);

        // The port may only remain in loopback mode if a call has failed that ends this mode: the action
        // "ExitLoopBackMode", or the search for its node "Diagnostics". The library finds this node three times: for
        // the test, to enter the mode, and to leave it.
        constexpr uint32_t EARLIER_SEARCHES = 2;
        const bool wasThirdSearch =
            outcome.failedCall.name == "find Diagnostics" && outcome.callsBefore == EARLIER_SEARCHES;
        const bool wasLeavingMode = outcome.failedCall.name.ends_with("ExitLoopBackMode") || wasThirdSearch;
        EXPECT_EQ(service.at(SECOND_PORT).text(".Loopback"), wasLeavingMode ? "PhyLoopBack" : "");

        // Even if the service reports that the port could not enter the mode, the library tries to leave it.
        if (outcome.failedCall.name == "do EnterLoopBackMode") {
            EXPECT_THAT(service.takeWritesAndActions(), testing::EndsWith("PhyLoopBack) ExitLoopBackMode(1,1)"));
        }
    };
    sim::testWithEachCallFailing({
        .prepare = [&] { service.reset(); },
        .operation = [&] { return runLoopbackTest(); },
        .check = checkMode,
        .sources = {&service},
    });
}

TEST_F(MalDiag, TestsTwistedPairPortsAndTheirCables)
{
    constexpr uint32_t PASSED = 0, FAILED = 1, NO_RESULT = 9;
    uint32_t result = NO_RESULT;
    EXPECT_EQ(RunMDIOSelfTest(twistedPairPort, &result), RM_STATUS_OK);
    EXPECT_EQ(result, PASSED);

    // Run the self-test several times. Each time, a different call to the management service fails. The result must
    // then be "failed".
    const auto checkResult = [&](const sim::Outcome& outcome) {
        EXPECT_EQ(outcome.status, RM_STATUS_ERROR_MAL);
        EXPECT_EQ(result, FAILED);
    };
    sim::testWithEachCallFailing({
        .prepare = [&] { service.reset(); },
        .operation = [&] { return RunMDIOSelfTest(twistedPairPort, &result); },
        .check = checkResult,
        .sources = {&service},
    });

    // The cable can only be tested on a twisted-pair port. The results of the four pairs of wires are invented. The
    // NVP, a setting of the port, is the speed of signals in percent of the speed of light.
    Mal10GBaseTTdrResult cable{};
    EXPECT_EQ(RunTDRTest(tag(PORT), &cable), RM_STATUS_ERROR_MAL);
    ASSERT_EQ(RunTDRTest(twistedPairPort, &cable), RM_STATUS_OK);
    EXPECT_THAT((std::array{cable.PairAResult, cable.PairBResult, cable.PairCResult, cable.PairDResult}),
                testing::ElementsAre(1, 2, 3, 4));
    EXPECT_THAT((std::array{cable.PairALengthEstimation, cable.PairBLengthEstimation, cable.PairCLengthEstimation,
                            cable.PairDLengthEstimation}),
                testing::ElementsAre(41, 42, 17, 43));
    EXPECT_EQ(cable.NVPUsed, 67u);

    // A property of the controller says whether its ports support loopback tests.
    int32_t loopbackSupported = 0;
    EXPECT_EQ(MAL_GetDiagnosticsProperties(controller, &loopbackSupported), RM_STATUS_OK);
    EXPECT_EQ(loopbackSupported, MAL_ENABLED);
}
