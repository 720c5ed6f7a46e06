// Runs the loopback test of a Fibre Channel port. In loopback mode, the port receives the frames that it sends, either
// inside the adapter (internal loopback) or through a loopback plug (external loopback).
#include <algorithm>
#include <array>

#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/outofservice/Guards.h"
#include "rmapi/adapters/outofservice/Restarts.h"
#include "rmapi/diag/RunFrame.h"

// ---- Entering and leaving loopback mode

// Failures of KDL_ConfigLoopback() after which a second call may succeed
enum { CONFIG_FAILED = 1, CONFIG_TIMED_OUT = 2 };

static bool canRetryLoopbackConfigAfter(int result)
{
    return result == CONFIG_FAILED || result == CONFIG_TIMED_OUT;
}

static int getLoopbackMode(uint8_t internal)
{
    return internal ? KDL_LOOPBACK_INTERNAL : KDL_LOOPBACK_EXTERNAL;
}

static RM_DiagStatus convertConfigFailureToDiagStatus(int result)
{
    return result == CONFIG_TIMED_OUT ? RM_DIAG_STATUS_ERROR_TIMEOUT : RM_DIAG_STATUS_ERROR;
}

static RM_DiagStatus convertResetResultToDiagStatus(int result)
{
    if (result == KDL_NOT_SUPPORTED)
        return RM_DIAG_STATUS_ERROR_RESET_REFUSED;
    return result == KDL_OVERHEATED ? RM_DIAG_STATUS_ERROR_RESET_OVERHEAT : RM_DIAG_STATUS_ERROR;
}

// Logs a failure of KDL_ConfigLoopback(), and converts it. Returns RM_STATUS_ERROR if a second call may succeed, and
// RM_STATUS_ERROR_INVALID_ARG after an unknown failure.
static RM_STATUS logConfigFailureAndConvertToRmStatus(int result, int mode)
{
    if (canRetryLoopbackConfigAfter(result)) {
        trace(TRACE_ADAPTER,
              "[Diag_RunLoopbackTest] KDL_ConfigLoopback failed (Status = %d, TestType = %d). Retrying...\n", result,
              mode);
        return RM_STATUS_ERROR;
    }
    trace(
        TRACE_ADAPTER,
        "[Diag_RunLoopbackTest] KDL_ConfigLoopback failed (Unknown error). Status = %d, TestType = %d. Returning...\n",
        result, mode);
    rm_printf("\nDiag_RunLoopbackTest: Failed KDL_ConfigLoopback (Unknown error). Status = %d, TestType = %d\n", result,
              mode);
    return RM_STATUS_ERROR_INVALID_ARG;
}

// Resets the port. If the reset fails, stores the reason in the results, and returns false.
static bool resetPortAndStoreFailure(int board, int mode, rm_diag_results& results)
{
    const int result = resetPort(board);
    if (result != KDL_OK) {
        trace(TRACE_ADAPTER, "[RetryConfigLoopback] KDL_ResetAdapter failed (Status=%d, TestType=%d). Returning...\n",
              result, mode);
        atomicWord(results.DiagStatus) = convertResetResultToDiagStatus(result);
    }
    return result == KDL_OK;
}

// Switches loopback mode off and on again. Returns 0 if the port is in loopback mode afterwards, and otherwise 1.
int RetryConfigLoopback(int board, uint8_t internal, rm_diag_results* results, LoopbackMode& loopback)
{
    const int mode = getLoopbackMode(internal);
    trace(TRACE_ADAPTER, "[RetryConfigLoopback] Calling KDL_EndLoopback...\n");
    if (const int failed = KDL_EndLoopback(board)) {
        trace(TRACE_ADAPTER,
              "[RetryConfigLoopback] KDL_EndLoopback failed (Status=%d, TestType=%d). Trying KDL_ResetAdapter...\n",
              failed, mode);
        if (!resetPortAndStoreFailure(board, mode, *results))
            return 1;
    }

    trace(TRACE_ADAPTER, "[RetryConfigLoopback] Calling KDL_ConfigLoopback...\n");
    const int firstResult = loopback.enter(mode);
    if (firstResult == KDL_OK)
        return 0;
    trace(TRACE_ADAPTER,
          "[RetryConfigLoopback] KDL_ConfigLoopback failed (Status=%d, TestType=%d). Trying reset and retry...\n",
          firstResult, mode);
    if (!resetPortAndStoreFailure(board, mode, *results))
        return 1;

    const int secondResult = loopback.enter(mode);
    if (secondResult == KDL_OK)
        return 0;
    trace(TRACE_ADAPTER, "[RetryConfigLoopback] KDL_ConfigLoopback failed. (Status=%d, TestType=%d).\n", secondResult,
          mode);
    // If the first attempt for a link of a trunk has timed out, the results show this timeout. The reason for this
    // exception is unknown.
    const bool keepsFirstResult = loopback.isTrunked() && firstResult == CONFIG_TIMED_OUT;
    atomicWord(results->DiagStatus) = convertConfigFailureToDiagStatus(keepsFirstResult ? firstResult : secondResult);
    resetPort(board);
    return 1;
}

// Switches the port, or a link of a trunk, to loopback mode. After a failure, RetryConfigLoopback() tries again, but
// only for a whole port, and not for a link of a trunk.
static RM_STATUS enterLoopback(int board, uint8_t internal, rm_diag_results& results, LoopbackMode& loopback)
{
    const int result = loopback.enter(getLoopbackMode(internal));
    if (result == KDL_OK)
        return RM_STATUS_OK;
    const RM_STATUS status = logConfigFailureAndConvertToRmStatus(result, getLoopbackMode(internal));
    if (canRetryLoopbackConfigAfter(result) && !loopback.isTrunked())
        return RM_STATUS(RetryConfigLoopback(board, internal, &results, loopback));
    setStatusIfFirstFailure(results, convertConfigFailureToDiagStatus(result));
    return status;
}

// Switches off loopback mode, and so brings the port back into service. If the port stays out of service, the reason
// replaces the status in the results.
static RM_STATUS leaveLoopback(uint8_t internal, rm_diag_results& results, LoopbackMode& loopback)
{
    const bool isPortRestored = loopback.end() == RM_STATUS_OK;
    const LoopbackMode::EndResults& endResults = loopback.getEndResults();
    RM_STATUS linkStatus = RM_STATUS_OK;  // can only fail in a test of one link of a trunk
    if (endResults.link != KDL_OK) {
        linkStatus = logConfigFailureAndConvertToRmStatus(endResults.link, getLoopbackMode(internal));
        setStatusIfFirstFailure(results, convertConfigFailureToDiagStatus(endResults.link));
    }
    // If the port cannot leave loopback mode, LoopbackMode::end() resets it. So this failure is only traced: the test
    // fails if the reset has failed, too.
    if (endResults.mode != KDL_OK)
        trace(TRACE_ADAPTER, "[Diag_RunLoopbackTest] (EndTest) KDL_EndLoopback failed. Status = %d\n", endResults.mode);
    if (isPortRestored)
        return linkStatus;
    atomicWord(results.DiagStatus) = convertResetResultToDiagStatus(endResults.reset);
    return RM_STATUS_ERROR;
}

// ---- The cycles

namespace {

// Runs the cycles of the test, and stores their results.
class LoopbackCycles {
public:
    LoopbackCycles(int board, uint8_t internal, const char* pattern, rm_diag_results& results, LoopbackMode& loopback)
        : m_board(board), m_internal(internal), m_results(results), m_loopback(loopback)
    {
        fillWithPattern(m_sent, patternView(pattern));
    }

    CycleResult run(uint32_t index);
    RM_STATUS status() const { return m_status; }

private:
    static constexpr uint32_t DATA_SIZE = 4096;
    static constexpr int NOT_READY_RETRIES = 2, BUSY_RETRIES = 3;

    CycleResult prepareRetryOfFirstCycle();
    CycleResult checkReceivedDataOrRecordFailure(uint32_t index, int result);
    CycleResult compareSentAndReceivedData(uint32_t index);
    CycleResult recordFailureAndContinue(RM_DiagStatus status);

    const int m_board;
    const uint8_t m_internal;
    rm_diag_results& m_results;
    LoopbackMode& m_loopback;
    std::array<uint8_t, DATA_SIZE> m_sent, m_received;
    bool m_isFirstCycle = true;
    int m_notReadyCount = 0;
    int m_busyCount = 0;
    RM_STATUS m_status = RM_STATUS_OK;
};

CycleResult LoopbackCycles::run(uint32_t index)
{
    m_received.fill(0);
    KdlLoopbackRequest request{.length = DATA_SIZE, .transmit = m_sent.data(), .receive = m_received.data()};
    const int result = KDL_RunLoopbackTest(m_board, &request);
    if (result == KDL_NOT_READY && m_isFirstCycle && m_notReadyCount < NOT_READY_RETRIES)
        return prepareRetryOfFirstCycle();
    if (result == KDL_DRIVER_BUSY && m_busyCount < BUSY_RETRIES) {
        ++m_busyCount;
        trace(TRACE_ADAPTER, "[Diag_RunLoopbackTest] (RunTest) Error: DIAG_DRIVER_BUSY(9). Cycle: %d, Retry#: %d",
              index, m_busyCount);
        riz_usleep(ONE_SECOND);
        return CycleResult::NotCounted;
    }
    m_isFirstCycle = false;
    m_busyCount = 0;
    ++atomicWord(m_results.ComplCycles);
    return checkReceivedDataOrRecordFailure(index, result);
}

// Handles an adapter that is not ready for the first cycle. The first call waits for the link, and the second call
// restarts loopback mode.
CycleResult LoopbackCycles::prepareRetryOfFirstCycle()
{
    ++m_notReadyCount;
    trace(TRACE_ADAPTER, "[Diag_RunLoopbackTest] (RunTest) First cycle. Board not ready. Retrying#%d...\n",
          m_notReadyCount);
    if (m_notReadyCount == 1) {
        riz_usleep(2 * ONE_SECOND);
        return CycleResult::NotCounted;
    }
    if (RetryConfigLoopback(m_board, m_internal, &m_results, m_loopback) == 0)
        return CycleResult::NotCounted;
    trace(TRACE_ADAPTER,
          "[Diag_RunLoopbackTest] (RunTest) RetryConfigLoopback failed. (RetryFlag == 1). Returning...\n");
    atomicWord(m_results.DiagStatus) = RM_DIAG_STATUS_ERROR;
    m_status = RM_STATUS_ERROR;
    return CycleResult::StopTest;
}

// Converts a failure of KDL_RunLoopbackTest(). The meaning of the results 3, 4, 5, 7 and 8 is unknown. So each of them
// has its own status, which shows the original result.
RM_DiagStatus convertCycleResultToDiagStatus(int result)
{
    static constexpr std::pair<int, RM_DiagStatus> STATUSES[] = {
        {3, RM_DIAG_STATUS_ERROR_CYCLE_3},  {4, RM_DIAG_STATUS_ERROR_CYCLE_4}, {5, RM_DIAG_STATUS_ERROR_CYCLE_5},
        {6, RM_DIAG_STATUS_ERROR_TRANSMIT}, {7, RM_DIAG_STATUS_ERROR_CYCLE_7}, {8, RM_DIAG_STATUS_ERROR_CYCLE_8},
    };
    for (const auto& [driverResult, status] : STATUSES)
        if (driverResult == result)
            return status;
    return RM_DIAG_STATUS_ERROR;
}

CycleResult LoopbackCycles::checkReceivedDataOrRecordFailure(uint32_t index, int result)
{
    switch (result) {
        case KDL_OK:
            return compareSentAndReceivedData(index);
        case KDL_NO_LINK:
            trace(TRACE_ADAPTER, "[Diag_RunLoopbackTest] (RunTest) Error: RM_DIAG_STATUS_ERROR_LINK_DOWN.\n");
            rm_printf("\nDiag_RunLoopbackTest: Error: RM_DIAG_STATUS_ERROR_LINK_DOWN.");
            recordCycleFailure(m_results, RM_DIAG_STATUS_ERROR_LINK_DOWN);
            m_status = RM_STATUS_ERROR_LINK_UNAVAILABLE;
            return CycleResult::StopTest;
        case KDL_DRIVER_BUSY:  // run() has already repeated this cycle
            trace(TRACE_ADAPTER, "[Diag_RunLoopbackTest] (RunTest) Error: DIAG_DRIVER_BUSY(9). Retry failed. Cycle: %d",
                  index);
            return recordFailureAndContinue(RM_DIAG_STATUS_ERROR_DRIVER_BUSY);
        default:
            trace(TRACE_ADAPTER, "[Diag_RunLoopbackTest] (RunTest) Error: Status = %d. TestType: %d. Cycle = %d.\n",
                  result, getLoopbackMode(m_internal), index);
            if (convertCycleResultToDiagStatus(result) == RM_DIAG_STATUS_ERROR_TRANSMIT)
                ++atomicWord(m_results.XmitErrors);
            return recordFailureAndContinue(convertCycleResultToDiagStatus(result));
    }
}

CycleResult LoopbackCycles::compareSentAndReceivedData(uint32_t index)
{
    if (m_received == m_sent)
        return CycleResult::Passed;
    const auto [received, sent] = std::ranges::mismatch(m_received, m_sent);
    const int byteIndex = int(sent - m_sent.begin());
    trace(TRACE_ADAPTER, "[Diag_RunLoopbackTest] (RunTest) Error: Data mis-compare. Cycle: %d, Byte index: %d\n", index,
          byteIndex);
    trace(TRACE_ADAPTER, "\tRcvBuf[%d] = %x,\tXmitBuf[%d] = %x\n", byteIndex, *received, byteIndex, *sent);
    rm_printf("\nDiag_RunLoopbackTest: Error: Data mis-compare.");
    ++atomicWord(m_results.RecvErrors);
    return recordFailureAndContinue(RM_DIAG_STATUS_ERROR_MISCOMPARE);
}

// Stores a failure after which the test can continue with the next cycle.
CycleResult LoopbackCycles::recordFailureAndContinue(RM_DiagStatus status)
{
    recordCycleFailure(m_results, status);
    m_status = RM_STATUS_ERROR;
    return CycleResult::Failed;
}

// Reads what the counters of the port have counted since the object was created. The mode is one of RM_DIAG_STATS_....
class CounterReader {
public:
    CounterReader(int board, uint32_t mode) : m_board(board), m_mode(mode)
    {
        if (mode == RM_DIAG_STATS_DIFFERENCE)
            m_hasStart = Diag_GetPortStatistics(board, &m_start, &m_additionalStart) == RM_STATUS_OK;
        else if (mode == RM_DIAG_STATS_CLEARED)
            m_hasStart = ResetPortStatistics(board) == 0;
        // With RM_DIAG_STATS_NONE, read() does nothing.
    }

    // Stores the counts in the records. If the constructor could not read or clear the counters, leaves the records
    // empty, because the present values would also contain earlier events.
    void read(HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional) const
    {
        if (m_hasStart && Diag_GetPortStatistics(m_board, statistics, additional) == RM_STATUS_OK &&
            m_mode == RM_DIAG_STATS_DIFFERENCE)
            Diag_GetDifferenceStatistics(statistics, &m_start, additional, &m_additionalStart);
    }

private:
    const int m_board;
    const uint32_t m_mode;
    bool m_hasStart = false;
    HBA_PORTSTATISTICS m_start{};
    AddlHbaStatistics m_additionalStart{};
};

}  // namespace

RM_STATUS Diag_RunLoopbackTest(int board, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                               rm_diag_results* results, uint8_t infinite, const char* pattern, uint32_t statisticsMode,
                               HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional)
{
    const int testType = getLoopbackMode(internal);  // only for the trace
    trace(TRACE_ADAPTER,
          "[Diag_RunLoopbackTest] Entered (TestType: %d, NumCycles: %d, StopFlag: %d, Infinite: %d, Pattern: %.8s)\n",
          testType, cycles, stopOnError, infinite, pattern ? pattern : "");
    const RunningTest runningTest(board, RM_DIAG_TEST_LOOPBACK, *results);
    if (!runningTest)
        return RM_STATUS_ERROR_TEST_RUNNING;

    // If TrunkLink is 0, the test uses the whole port. Otherwise, TrunkLink is the number of a link, beginning with 1.
    // The driver library and the results of a running test count the links from 0.
    const bool isTrunked = atomicWord(results->TrunkLink) != 0;
    std::optional<uint32_t> link;
    if (isTrunked)
        link = --atomicWord(results->TrunkLink);

    LoopbackMode loopback(board, link);
    RM_STATUS status = enterLoopback(board, internal, *results, loopback);
    if (status == RM_STATUS_OK) {
        // The port has no counters for a single link of a trunk.
        const uint32_t counterMode = isTrunked ? uint32_t(RM_DIAG_STATS_NONE) : statisticsMode;
        const CounterReader counters(board, counterMode);
        LoopbackCycles loopbackCycles(board, internal, pattern, *results, loopback);
        const auto runCycle = [&](uint32_t index) { return loopbackCycles.run(index); };
        const CycleLimits limits{.count = cycles, .stopOnError = stopOnError != 0, .infinite = infinite != 0};
        runTestCycles(limits, *results, runCycle, testType);
        counters.read(statistics, additional);
        status = loopbackCycles.status();
    }

    const RM_STATUS leaveStatus = leaveLoopback(internal, *results, loopback);
    return status != RM_STATUS_OK ? status : leaveStatus;
}
