// ECHO: a remote port is asked to send data back.
#include <algorithm>
#include <array>

#include "common/Log.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/diag/RunFrame.h"

namespace {

// A command word, then the data; in a reject the reason.
using Els = std::array<uint8_t, 104>;
constexpr size_t DATA = 4, REASON = 5;
enum ElsCode : uint8_t { ELS_REJECT = 0x01, ELS_ACCEPT = 0x02, ELS_ECHO = 0x10 };
enum RejectReason : uint8_t {
    INVALID_COMMAND = 1,
    LOGICAL_ERROR = 3,
    LOGICAL_BUSY = 5,
    UNABLE = 9,
    NOT_SUPPORTED = 11
};

class EchoCycles {
public:
    EchoCycles(int board, HBA_NAME destination, const char* pattern, rm_diag_results& results)
        : m_board(board), m_destination{.wwpn = destination}, m_results(results)
    {
        fillWithPattern(std::span(m_request).subspan(DATA), patternView(pattern));
    }

    CycleResult run(uint32_t index);
    RM_STATUS status() const { return m_status; }

private:
    CycleResult judgeReply(uint32_t index, const Els& reply, uint32_t length);
    CycleResult judgeReject(uint32_t index, uint8_t reason);
    void report(RM_DiagStatus status, const char* name, uint32_t index);

    const int m_board;
    const KdlElsDestination m_destination;
    rm_diag_results& m_results;
    Els m_request{ELS_ECHO};
    int m_unknownAnswers = 0;
    RM_STATUS m_status = RM_STATUS_OK;
};

CycleResult EchoCycles::run(uint32_t index)
{
    Els reply{};
    uint32_t length = sizeof reply;
    const int answer =
        KDL_SendELSCmd(m_board, &m_destination, m_request.data(), sizeof m_request, reply.data(), &length);
    m_status = RM_STATUS(answer);
    ++atomicWord(m_results.ComplCycles);
    switch (answer) {
        case KDL_OK:
            return judgeReply(index, reply, length);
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
                  answer, index);
            return ++m_unknownAnswers < 2 ? CycleResult::Failed : CycleResult::StopTest;
    }
}

void EchoCycles::report(RM_DiagStatus status, const char* name, uint32_t index)
{
    atomicWord(m_results.DiagStatus) = status;
    if (name)
        trace(TRACE_ADAPTER, "[Diag_RunEchoTest](Reject) %s (%d). Cycle = %d\n", name, status, index);
    else
        trace(TRACE_ADAPTER, "[Diag_RunEchoTest](Reject) UNKNOWN ERROR!!! (%d); Cycle = %d\n", status, index);
}

CycleResult EchoCycles::judgeReply(uint32_t index, const Els& reply, uint32_t length)
{
    if (reply[0] == ELS_REJECT)
        return judgeReject(index, reply[REASON]);
    if (reply[0] != ELS_ACCEPT) {
        report(RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED, nullptr, index);
        return CycleResult::Passed;
    }
    const size_t end = std::clamp<size_t>(length, DATA, sizeof reply);
    if (std::equal(reply.begin() + DATA, reply.begin() + end, m_request.begin() + DATA))
        return CycleResult::Passed;
    report(RM_DIAG_STATUS_ECHO_INVALID_DATA, "RM_DIAG_STATUS_ECHO_INVALID_DATA", index);
    return CycleResult::StopTest;
}

CycleResult EchoCycles::judgeReject(uint32_t index, uint8_t reason)
{
    ++atomicWord(m_results.CycleErrors);
    switch (reason) {
        case LOGICAL_ERROR:
        case LOGICAL_BUSY:
        case UNABLE:
            report(RM_DIAG_STATUS_ERROR_ECHO_FAILED, "RM_DIAG_STATUS_ERROR_ECHO_FAILED", index);
            return CycleResult::Failed;
        case INVALID_COMMAND:
        case NOT_SUPPORTED:
            report(RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED, "RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED", index);
            return CycleResult::StopTest;
        default:
            report(RM_DIAG_STATUS_ERROR_ECHO_NOT_SUPPORTED, nullptr, index);
            return CycleResult::Failed;
    }
}

}  // namespace

RM_STATUS Diag_RunEchoTest(int board, const HBA_NAME* destination, uint32_t cycles, uint8_t stopOnError,
                           rm_diag_results* results, uint8_t infinite, const char* pattern)
{
    trace(TRACE_ADAPTER, "[Diag_RunEchoTest] Entered (NumCycles: %d, StopFlag: %d, Infinite: %d, Pattern: %.8s)\n",
          cycles, stopOnError, infinite, pattern ? pattern : "");
    const BodyFrame frame(board, RM_DIAG_TEST_ECHO, *results);
    if (!frame)
        return RM_STATUS_ERROR_TEST_RUNNING;
    EchoCycles test(board, *destination, pattern, *results);
    runCycles({cycles, stopOnError != 0, infinite != 0}, *results, [&](uint32_t index) { return test.run(index); });
    return test.status();
}
