// The loopback of a Fibre Channel port: frames that it sends come back to it, inside the adapter or through a plug.
#include <algorithm>
#include <array>

#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/outofservice/Guards.h"
#include "rmapi/adapters/outofservice/Restarts.h"
#include "rmapi/diag/RunFrame.h"

// ---- Entering and leaving

// The two failures of entering after which it may be tried again.
enum { CONFIG_FAILED = 1, CONFIG_TIMED_OUT = 2 };

static int modeOf(uint8_t internal)
{
    return internal ? KDL_LOOPBACK_INTERNAL : KDL_LOOPBACK_EXTERNAL;
}

static RM_DiagStatus statusOfConfig(int result)
{
    return result == CONFIG_TIMED_OUT ? RM_DIAG_STATUS_ERROR_TIMEOUT : RM_DIAG_STATUS_ERROR;
}

static RM_DiagStatus statusOfReset(int result)
{
    if (result == KDL_NOT_SUPPORTED)
        return RM_DIAG_STATUS_ERROR_RESET_REFUSED;
    return result == KDL_OVERHEATED ? RM_DIAG_STATUS_ERROR_RESET_OVERHEAT : RM_DIAG_STATUS_ERROR;
}

// 1 for a failure that may be tried again, 4 for one that is not known.
static RM_STATUS reportConfigFailure(int result, int mode)
{
    if (result == CONFIG_FAILED || result == CONFIG_TIMED_OUT) {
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

static bool resetForRetry(int board, int mode, rm_diag_results& results)
{
    const int result = resetPort(board);
    if (result != KDL_OK) {
        trace(TRACE_ADAPTER, "[RetryConfigLoopback] KDL_ResetAdapter failed (Status=%d, TestType=%d). Returning...\n",
              result, mode);
        atomicWord(results.DiagStatus) = statusOfReset(result);
    }
    return result == KDL_OK;
}

int RetryConfigLoopback(int board, uint8_t internal, rm_diag_results* results, LoopbackMode& loopback)
{
    const int mode = modeOf(internal);
    trace(TRACE_ADAPTER, "[RetryConfigLoopback] Calling KDL_EndLoopback...\n");
    if (const int failed = KDL_EndLoopback(board)) {
        trace(TRACE_ADAPTER,
              "[RetryConfigLoopback] KDL_EndLoopback failed (Status=%d, TestType=%d). Trying KDL_ResetAdapter...\n",
              failed, mode);
        if (!resetForRetry(board, mode, *results))
            return 1;
    }

    trace(TRACE_ADAPTER, "[RetryConfigLoopback] Calling KDL_ConfigLoopback...\n");
    const int first = loopback.enter(mode);
    if (first == KDL_OK)
        return 0;
    trace(TRACE_ADAPTER,
          "[RetryConfigLoopback] KDL_ConfigLoopback failed (Status=%d, TestType=%d). Trying reset and retry...\n",
          first, mode);
    if (!resetForRetry(board, mode, *results))
        return 1;

    const int second = loopback.enter(mode);
    if (second == KDL_OK)
        return 0;
    trace(TRACE_ADAPTER, "[RetryConfigLoopback] KDL_ConfigLoopback failed. (Status=%d, TestType=%d).\n", second, mode);
    atomicWord(results->DiagStatus) =
        statusOfConfig(loopback.isTrunked() && first == CONFIG_TIMED_OUT ? first : second);
    resetPort(board);
    return 1;
}

static RM_STATUS enterLoopback(int board, uint8_t internal, rm_diag_results& results, LoopbackMode& loopback)
{
    const int result = loopback.enter(modeOf(internal));
    if (result == KDL_OK)
        return RM_STATUS_OK;
    const RM_STATUS status = reportConfigFailure(result, modeOf(internal));
    if (status == RM_STATUS_ERROR && !loopback.isTrunked())
        return RM_STATUS(RetryConfigLoopback(board, internal, &results, loopback));
    setFirstFailure(results, statusOfConfig(result));
    return status;
}

// A port that stays in loopback matters more than what the test found.
static RM_STATUS leaveLoopback(int mode, rm_diag_results& results, LoopbackMode& loopback)
{
    const bool isBack = loopback.end() == RM_STATUS_OK;
    const LoopbackMode::EndResults& ending = loopback.getEndResults();
    RM_STATUS status = RM_STATUS_OK;
    if (ending.link != KDL_OK) {
        status = reportConfigFailure(ending.link, mode);
        setFirstFailure(results, statusOfConfig(ending.link));
    }
    if (ending.mode != KDL_OK)
        trace(TRACE_ADAPTER, "[Diag_RunLoopbackTest] (EndTest) KDL_EndLoopback failed. Status = %d\n", ending.mode);
    if (isBack)
        return status;
    atomicWord(results.DiagStatus) = statusOfReset(ending.reset);
    return RM_STATUS_ERROR;
}

// ---- The cycles

namespace {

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
    static constexpr uint32_t SIZE = 4096;
    static constexpr int NOT_READY_RETRIES = 2, BUSY_RETRIES = 3;

    CycleResult waitForAdapter();
    CycleResult judge(uint32_t index, int answer);
    CycleResult compare(uint32_t index);
    CycleResult fail(RM_DiagStatus status);

    const int m_board;
    const uint8_t m_internal;
    rm_diag_results& m_results;
    LoopbackMode& m_loopback;
    std::array<uint8_t, SIZE> m_sent, m_received;
    bool m_isFirst = true;
    int m_notReady = 0;
    int m_busy = 0;
    RM_STATUS m_status = RM_STATUS_OK;
};

CycleResult LoopbackCycles::run(uint32_t index)
{
    m_received.fill(0);
    KdlLoopbackRequest request{.length = SIZE, .transmit = m_sent.data(), .receive = m_received.data()};
    const int answer = KDL_RunLoopbackTest(m_board, &request);
    if (answer == KDL_NOT_READY && m_isFirst && m_notReady < NOT_READY_RETRIES)
        return waitForAdapter();
    if (answer == KDL_DRIVER_BUSY && m_busy < BUSY_RETRIES) {
        ++m_busy;
        trace(TRACE_ADAPTER, "[Diag_RunLoopbackTest] (RunTest) Error: DIAG_DRIVER_BUSY(9). Cycle: %d, Retry#: %d",
              index, m_busy);
        riz_usleep(ONE_SECOND);
        return CycleResult::NotCounted;
    }
    m_isFirst = false;
    m_busy = 0;
    ++atomicWord(m_results.ComplCycles);
    return judge(index, answer);
}

// The link may take a while to come up in loopback; when time does not help, it is entered anew.
CycleResult LoopbackCycles::waitForAdapter()
{
    ++m_notReady;
    trace(TRACE_ADAPTER, "[Diag_RunLoopbackTest] (RunTest) First cycle. Board not ready. Retrying#%d...\n", m_notReady);
    if (m_notReady == 1) {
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

RM_DiagStatus statusOfCycle(int answer)
{
    static constexpr std::pair<int, RM_DiagStatus> STATUSES[] = {
        {3, RM_DIAG_STATUS_ERROR_CYCLE_3},  {4, RM_DIAG_STATUS_ERROR_CYCLE_4}, {5, RM_DIAG_STATUS_ERROR_CYCLE_5},
        {6, RM_DIAG_STATUS_ERROR_TRANSMIT}, {7, RM_DIAG_STATUS_ERROR_CYCLE_7}, {8, RM_DIAG_STATUS_ERROR_CYCLE_8},
    };
    for (const auto& [told, status] : STATUSES)
        if (told == answer)
            return status;
    return RM_DIAG_STATUS_ERROR;
}

CycleResult LoopbackCycles::judge(uint32_t index, int answer)
{
    switch (answer) {
        case KDL_OK:
            return compare(index);
        case KDL_NO_LINK:
            trace(TRACE_ADAPTER, "[Diag_RunLoopbackTest] (RunTest) Error: RM_DIAG_STATUS_ERROR_LINK_DOWN.\n");
            rm_printf("\nDiag_RunLoopbackTest: Error: RM_DIAG_STATUS_ERROR_LINK_DOWN.");
            recordCycleFailure(m_results, RM_DIAG_STATUS_ERROR_LINK_DOWN);
            m_status = RM_STATUS_ERROR_LINK_UNAVAILABLE;
            return CycleResult::StopTest;
        case KDL_DRIVER_BUSY:
            trace(TRACE_ADAPTER, "[Diag_RunLoopbackTest] (RunTest) Error: DIAG_DRIVER_BUSY(9). Retry failed. Cycle: %d",
                  index);
            return fail(RM_DIAG_STATUS_ERROR_DRIVER_BUSY);
        default:
            trace(TRACE_ADAPTER, "[Diag_RunLoopbackTest] (RunTest) Error: Status = %d. TestType: %d. Cycle = %d.\n",
                  answer, modeOf(m_internal), index);
            if (statusOfCycle(answer) == RM_DIAG_STATUS_ERROR_TRANSMIT)
                ++atomicWord(m_results.XmitErrors);
            return fail(statusOfCycle(answer));
    }
}

CycleResult LoopbackCycles::compare(uint32_t index)
{
    if (m_received == m_sent)
        return CycleResult::Passed;
    const auto [received, sent] = std::ranges::mismatch(m_received, m_sent);
    const int place = int(sent - m_sent.begin());
    trace(TRACE_ADAPTER, "[Diag_RunLoopbackTest] (RunTest) Error: Data mis-compare. Cycle: %d, Byte index: %d\n", index,
          place);
    trace(TRACE_ADAPTER, "\tRcvBuf[%d] = %x,\tXmitBuf[%d] = %x\n", place, *received, place, *sent);
    rm_printf("\nDiag_RunLoopbackTest: Error: Data mis-compare.");
    ++atomicWord(m_results.RecvErrors);
    return fail(RM_DIAG_STATUS_ERROR_MISCOMPARE);
}

CycleResult LoopbackCycles::fail(RM_DiagStatus status)
{
    recordCycleFailure(m_results, status);
    m_status = RM_STATUS_ERROR;
    return CycleResult::Failed;
}

// The port's counters over the time from its making to read().
class CounterWatch {
public:
    CounterWatch(int board, uint32_t mode) : m_board(board), m_mode(mode)
    {
        if (mode == RM_DIAG_STATS_DIFFERENCE)
            m_hasStart = Diag_GetPortStatistics(board, &m_start, &m_additionalStart) == RM_STATUS_OK;
        else if (mode == RM_DIAG_STATS_CLEARED)
            m_hasStart = ResetPortStatistics(board) == 0;
    }

    // Without their start the totals would pass for what the test did: the records are then left alone.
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
    const int mode = modeOf(internal);
    trace(TRACE_ADAPTER,
          "[Diag_RunLoopbackTest] Entered (TestType: %d, NumCycles: %d, StopFlag: %d, Infinite: %d, Pattern: %.8s)\n",
          mode, cycles, stopOnError, infinite, pattern ? pattern : "");
    const BodyFrame frame(board, RM_DIAG_TEST_LOOPBACK, *results);
    if (!frame)
        return RM_STATUS_ERROR_TEST_RUNNING;

    const bool isTrunked = atomicWord(results->TrunkLink) != 0;
    LoopbackMode loopback(board, isTrunked ? std::optional(--atomicWord(results->TrunkLink)) : std::nullopt);
    RM_STATUS status = enterLoopback(board, internal, *results, loopback);
    if (status == RM_STATUS_OK) {
        const CounterWatch counters(board, isTrunked ? uint32_t(RM_DIAG_STATS_NONE) : statisticsMode);
        LoopbackCycles test(board, internal, pattern, *results, loopback);
        runCycles(
            {cycles, stopOnError != 0, infinite != 0}, *results, [&](uint32_t index) { return test.run(index); }, mode);
        counters.read(statistics, additional);
        status = test.status();
    }
    const RM_STATUS left = leaveLoopback(mode, *results, loopback);
    return status ? status : left;
}
