// Runs the ECHO test: sends data to a remote port, which must return the same data.
#include <algorithm>
#include <array>

#include "common/Log.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/diag/RunFrame.h"

namespace {

// A message of the extended link services (ELS). The first byte is an ElsCode. After ELS_REJECT, the message contains a
// RejectReason instead of data.
using ElsMessage = std::array<uint8_t, 104>;
constexpr size_t DATA_OFFSET = 4, REASON_OFFSET = 5;
enum ElsCode : uint8_t { ELS_REJECT = 0x01, ELS_ACCEPT = 0x02, ELS_ECHO = 0x10 };
enum RejectReason : uint8_t {
    INVALID_COMMAND = 1,
    LOGICAL_ERROR = 3,
    LOGICAL_BUSY = 5,
    UNABLE_TO_PERFORM = 9,
    NOT_SUPPORTED = 11
};

// Runs the cycles of an ECHO test, and stores their results.
class EchoCycles {
public:
    EchoCycles(int board, HBA_NAME destination, const char* pattern, rm_diag_results& results)
        : m_board(board), m_destination{.wwpn = destination}, m_results(results)
    {
        fillWithPattern(std::span(m_request).subspan(DATA_OFFSET), patternView(pattern));
    }

    CycleResult run(uint32_t cycle);
    RM_STATUS status() const { return m_status; }

private:
    CycleResult checkEchoReply(uint32_t cycle, const ElsMessage& reply, uint32_t length);
    CycleResult recordRejectedRequest(uint32_t cycle, uint8_t reason);
    static constexpr const char* TRACE_AS_UNKNOWN_ERROR = nullptr;  // for the argument `name` of setAndTraceStatus()
    void setAndTraceStatus(RM_DiagStatus status, const char* name, uint32_t cycle);

    const int m_board;
    const KdlElsDestination m_destination;
    rm_diag_results& m_results;
    ElsMessage m_request{ELS_ECHO};
    int m_unknownErrors = 0;  // the second unknown error of the driver library ends the test
    RM_STATUS m_status = RM_STATUS_OK;
};

CycleResult EchoCycles::run(uint32_t cycle)
{
    ElsMessage reply{};
    uint32_t length = sizeof reply;
    const int result =
        KDL_SendELSCmd(m_board, &m_destination, m_request.data(), sizeof m_request, reply.data(), &length);
    // The test returns the result of the driver library as its status. Two of the cases below replace this status.
    m_status = RM_STATUS(result);
    ++atomicWord(m_results.ComplCycles);
    switch (result) {
        case KDL_OK:
            return checkEchoReply(cycle, reply, length);
        case KDL_NO_LINK:
            m_status = RM_STATUS_ERROR_LINK_UNAVAILABLE;
            recordCycleFailure(m_results, RM_DIAG_STATUS_ERROR_LINK_DOWN);
            trace(TRACE_ADAPTER, "[Diag_RunEchoTest](Error) RM_DIAG_STATUS_ERROR_LINK_DOWN\n");
            return CycleResult::StopTest;
        case KDL_UNREACHABLE:
            m_status = RM_STATUS_ERROR;
            recordCycleFailure(m_results, RM_DIAG_STATUS_ECHO_TARGET_UNREACHABLE);
            trace(TRACE_ADAPTER, "[Diag_RunEchoTest](Error) RM_DIAG_STATUS_ECHO_TARGET_UNREACHABLE\n");
            return CycleResult::StopTest;
        default:
            recordCycleFailure(m_results, RM_DIAG_STATUS_ERROR_ECHO_FAILED);
            trace(TRACE_ADAPTER,
                  "[Diag_RunEchoTest](Error/Unknown) RM_DIAG_STATUS_ERROR_ECHO_FAILED. ReturnStat = %d, Cycle = %d\n",
                  result, cycle);
            constexpr int MAX_UNKNOWN_ERRORS = 1;  // the second unknown error stops the test
            ++m_unknownErrors;
            return m_unknownErrors <= MAX_UNKNOWN_ERRORS ? CycleResult::Failed : CycleResult::StopTest;
    }
}

// Stores the status of a reply that is not correct. `name` is the name of the status for the trace. With
// TRACE_AS_UNKNOWN_ERROR, the trace says that the error is unknown.
void EchoCycles::setAndTraceStatus(RM_DiagStatus status, const char* name, uint32_t cycle)
{
    atomicWord(m_results.DiagStatus) = status;
    if (name == TRACE_AS_UNKNOWN_ERROR)
        trace(TRACE_ADAPTER, "[Diag_RunEchoTest](Reject) UNKNOWN ERROR!!! (%d); Cycle = %d\n", status, cycle);
    else
        trace(TRACE_ADAPTER, "[Diag_RunEchoTest](Reject) %s (%d). Cycle = %d\n", name, status, cycle);
}

CycleResult EchoCycles::checkEchoReply(uint32_t cycle, const ElsMessage& reply, uint32_t length)
{
    if (reply[0] == ELS_REJECT)
        return recordRejectedRequest(cycle, reply[REASON_OFFSET]);
    if (reply[0] != ELS_ACCEPT) {
        setAndTraceStatus(RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED, TRACE_AS_UNKNOWN_ERROR, cycle);
        return CycleResult::Passed;  // an unknown reply sets the status, but does not count as a failed cycle
    }
    const size_t dataEnd = std::clamp<size_t>(length, DATA_OFFSET, sizeof reply);
    if (std::equal(reply.begin() + DATA_OFFSET, reply.begin() + dataEnd, m_request.begin() + DATA_OFFSET))
        return CycleResult::Passed;
    setAndTraceStatus(RM_DIAG_STATUS_ECHO_INVALID_DATA, "RM_DIAG_STATUS_ECHO_INVALID_DATA", cycle);
    return CycleResult::StopTest;
}

CycleResult EchoCycles::recordRejectedRequest(uint32_t cycle, uint8_t reason)
{
    ++atomicWord(m_results.CycleErrors);
    switch (reason) {
        case LOGICAL_ERROR:
        case LOGICAL_BUSY:
        case UNABLE_TO_PERFORM:
            setAndTraceStatus(RM_DIAG_STATUS_ERROR_ECHO_FAILED, "RM_DIAG_STATUS_ERROR_ECHO_FAILED", cycle);
            return CycleResult::Failed;
        case INVALID_COMMAND:
        case NOT_SUPPORTED:
            setAndTraceStatus(RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED, "RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED",
                              cycle);
            return CycleResult::StopTest;  // the remote port would reject all further cycles, too
        default:
            // The RejectReason is unknown. The test reports the same status as above, but continues with the next
            // cycle.
            setAndTraceStatus(RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED, TRACE_AS_UNKNOWN_ERROR, cycle);
            return CycleResult::Failed;
    }
}

}  // namespace

RM_STATUS Diag_RunEchoTest(int board, const HBA_NAME* destination, uint32_t cycles, uint8_t stopOnError,
                           rm_diag_results* results, uint8_t infinite, const char* pattern)
{
    trace(TRACE_ADAPTER, "[Diag_RunEchoTest] Entered (NumCycles: %d, StopFlag: %d, Infinite: %d, Pattern: %.8s)\n",
          cycles, stopOnError, infinite, pattern ? pattern : "");
    const RunningTest runningTest(board, RM_DIAG_TEST_ECHO, *results);
    if (!runningTest)
        return RM_STATUS_ERROR_TEST_RUNNING;
    EchoCycles test(board, *destination, pattern, *results);
    const CycleLimits limits{.count = cycles, .stopOnError = stopOnError != 0, .infinite = infinite != 0};
    runTestCycles(limits, *results, [&](uint32_t cycle) { return test.run(cycle); });
    return test.status();
}
