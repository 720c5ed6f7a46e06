// Runs the PCI loopback test: the adapter reads a buffer in the memory of the host, and writes the data into a second
// buffer.
#include <algorithm>
#include <array>
#include <ctime>
#include <random>

#include "common/Log.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/diag/RunFrame.h"

using DataBuffer = std::array<uint8_t, 1024>;

// Stores the length of a buffer (one word) and its address (two words) in the mailbox. `word` is the number of the
// first of these words.
static void writeBufferSizeAndAddress(SliMailbox& mailbox, size_t word, DataBuffer& buffer)
{
    const uint64_t address = reinterpret_cast<uintptr_t>(buffer.data());
    mailbox.setWord(word, uint32_t(buffer.size()));
    mailbox.setWord(word + 1, uint32_t(address));
    mailbox.setWord(word + 2, uint32_t(address >> 32));
}

static RM_DiagStatus convertToDiagStatus(RM_STATUS failure)
{
    if (failure == RM_STATUS_ERROR_RESPONSE_TIMEOUT)
        return RM_DIAG_STATUS_ERROR_TIMEOUT;
    return failure == RM_STATUS_ERROR_HBA_OVERHEAT ? RM_DIAG_STATUS_ERROR_OVERHEAT : RM_DIAG_STATUS_ERROR_MAILBOX;
}

RM_STATUS Diag_RunPCILoopbackTest(int board, uint32_t cycles, uint8_t stopOnError, rm_diag_results* results,
                                  uint8_t infinite, const char* pattern)
{
    constexpr size_t TRANSMIT_BUFFER_WORD = 2, RECEIVE_BUFFER_WORD = 5;
    trace(TRACE_ADAPTER,
          "[Diag_RunPCILoopbackTest] Entered (NumCycles: %d, StopFlag: %d, Infinite: %d, Pattern: %.8s)\n", cycles,
          stopOnError, infinite, pattern ? pattern : "");
    const RunningTest runningTest(board, RM_DIAG_TEST_PCI_LOOPBACK, *results);
    if (!runningTest)
        return RM_STATUS_ERROR_TEST_RUNNING;

    DataBuffer sent{}, received{};
    if (patternView(pattern).empty())
        std::ranges::generate(
            sent, [random = std::minstd_rand(uint32_t(time(nullptr)))]() mutable { return uint8_t(random()); });
    else
        fillWithPattern(sent, patternView(pattern));
    // Only the status of this command decides whether a cycle has passed. The test does not compare the two buffers.
    const RepeatedCommand& transfer =
        IsIssueMboxV2ExtSupported(board) ? repeated::LOOP_OVER_BUS_SLI4 : repeated::LOOP_OVER_BUS;

    // Contains the failure of the last cycle that has failed.
    RM_STATUS status = RM_STATUS_OK;
    const CycleLimits limits{.count = cycles, .stopOnError = stopOnError != 0, .infinite = infinite != 0};
    runTestCycles(limits, *results, [&](uint32_t index) {
        Sli4Mailbox mailbox{};
        writeBufferSizeAndAddress(mailbox, TRANSMIT_BUFFER_WORD, sent);
        writeBufferSizeAndAddress(mailbox, RECEIVE_BUFFER_WORD, received);
        const int result = sendCommandWithRetries(board, transfer, mailbox);
        if (result == KDL_OVERHEATED) {
            trace(TRACE_ADAPTER, "[Diag_RunPCILoopbackTest] Board is overheat during test. Returning...\n");
            atomicWord(results->DiagStatus) = RM_DIAG_STATUS_ERROR_OVERHEAT;
            status = RM_STATUS_ERROR_HBA_OVERHEAT;
            return CycleResult::StopTest;
        }
        ++atomicWord(results->ComplCycles);
        if (result == KDL_OK)
            return CycleResult::Passed;
        status = convertMailboxStatusToRmStatus(mailbox.status(), RM_STATUS_ERROR);
        recordCycleFailure(*results, convertToDiagStatus(status));
        trace(TRACE_ADAPTER, "[Diag_RunPCILoopbackTest](Error) ReturnStat=%d (mbx.mbxStatus=%x, rslt=%x). Cycle=%d\n",
              result, mailbox.status(), status, index);
        return CycleResult::Failed;
    });
    return status;
}
