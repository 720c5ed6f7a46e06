// Simulates the driver calls that send a mailbox command to an adapter. Handlers.h explains the handlers of the
// commands.
#include <algorithm>
#include <array>
#include <vector>

#include "common/Bytes.h"
#include "simulation/adapters/Restart.h"
#include "simulation/driverlibrary/Calls.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/config/SliConfig.h"

namespace sim {
namespace {

// Byte offsets in the mailbox.
constexpr size_t COMMAND = 1, STATUS = 2, AFTER_STATUS = 4;
constexpr size_t MAILBOX_SIZE = 256;
constexpr size_t LARGEST_TRANSFER = 64 * 1024;
constexpr uint8_t DATA_BUFFER_MODE = 5;

// Returns the registered handlers. The index is the command code. Handlers register themselves so early that a global
// variable may not exist yet.
std::array<MailboxFunction, 256>& getRegisteredHandlers()
{
    static std::array<MailboxFunction, 256> all{};
    return all;
}

uint16_t runHandler(Port& port, Mailbox& mailbox)
{
    if (port->overheated)
        return MAILBOX_OVERHEATED;
    switch (getCurrentAdapterState(port)) {
        case AdapterState::Dead:
            return MAILBOX_DEAD;
        case AdapterState::Restarting:
            return MAILBOX_BUSY;
        default:
            break;
    }
    const MailboxFunction handler = getRegisteredHandlers()[mailbox.u8(COMMAND)];
    return handler ? handler(port, mailbox) : static_cast<uint16_t>(MAILBOX_UNKNOWN_COMMAND);
}

// Runs the handler. If the adapter is restarting, repeats the command up to `retries` times, and before each retry
// waits up to `delayMs` milliseconds.
uint16_t runHandlerWithRetries(Port& port, Mailbox& mailbox, uint32_t retries, uint32_t delayMs)
{
    for (;;) {
        {
            std::lock_guard lock(port);
            const uint16_t status = runHandler(port, mailbox);
            if (status != MAILBOX_BUSY || retries == 0)
                return status;
        }
        waitForRestart(port, delayMs);
        --retries;
    }
}

// Converts the status of the mailbox into the return value of IssueMbox(), which does not contain the reason for a
// failure.
int convertStatusToOkOrFailed(uint16_t status)
{
    return status == MAILBOX_OK ? KDL_OK : KDL_FAILED;
}

// Converts the status of the mailbox into the return value of the newer functions, whose names begin with KDL_.
// KDL_MAILBOX_FAILED means that the caller finds the reason in the mailbox.
int convertStatusToDetailedResult(uint16_t status)
{
    switch (status) {
        case MAILBOX_OK:
            return KDL_OK;
        case MAILBOX_OVERHEATED:
            return KDL_OVERHEATED;
        case MAILBOX_DEAD:
        case MAILBOX_BUSY:
        case MAILBOX_TIMED_OUT:
        case MAILBOX_DRIVER_BUSY:
            return status;
        default:
            return KDL_MAILBOX_FAILED;
    }
}

// The arguments of a call. Sizes are in bytes.
struct Transfer {
    void* mailbox;         // the caller's mailbox
    size_t inSize;         // how much of the mailbox the adapter receives
    size_t outSize;        // how much of the mailbox the adapter returns
    void* data = nullptr;  // a separate buffer for data, or null if the call has none
    size_t dataInSize = 0;
    size_t dataOutSize = 0;
    uint32_t retries = 0;
    uint32_t delayMs = 0;
    uint8_t minSliMode = 0;  // the call fails if the adapter has a lower SLI mode
    int (*resultOf)(uint16_t status) = convertStatusToDetailedResult;
};

// Sends the caller's mailbox to the adapter, and copies the reply into the caller's mailbox. If a test has defined a
// fault, the caller receives its results.
int issueMailbox(int board, const char* call, const Transfer& transfer)
{
    Port* port = findBoardPort(board);
    const size_t size = std::max({MAILBOX_SIZE, transfer.inSize, transfer.outSize});
    const size_t dataSize = std::max(transfer.dataInSize, transfer.dataOutSize);
    if (!port || !transfer.mailbox || size > LARGEST_TRANSFER || dataSize > LARGEST_TRANSFER)
        return KDL_FAILED;

    // The handlers use the whole mailbox, but the caller's buffer can be smaller. So the handlers work on copies.
    std::vector<uint8_t> bytes(size);
    std::vector<uint8_t> data(dataSize);
    memcpy(bytes.data(), transfer.mailbox, transfer.inSize);
    if (transfer.data)
        memcpy(data.data(), transfer.data, transfer.dataInSize);
    Mailbox mailbox{bytes.data(), size, transfer.outSize, transfer.data ? data.data() : nullptr, dataSize};

    const uint8_t command = mailbox.u8(COMMAND);
    // Faults for configuration commands contain the code of the configuration command, and not SLI_CONFIG.
    const int commandForFaults = command == SLI_CONFIG ? getConfigCommandCode(mailbox) : command;
    Fault fault;
    const bool mustFail = recordCallAndApplyFault(board, call, commandForFaults, fault);
    if (!mustFail && port->state().sliMode < transfer.minSliMode)
        return KDL_NOT_SUPPORTED;
    int result = KDL_OK;
    if (!mustFail || fault.callTakesEffect) {
        const uint16_t status = runHandlerWithRetries(*port, mailbox, transfer.retries, transfer.delayMs);
        killProcessIfFaultRequiresIt(fault);
        mailbox.put16(STATUS, status);
        result = transfer.resultOf(status);
    }
    if (mustFail) {
        // Replace the result and the statuses by those of the fault.
        result = fault.result;
        mailbox.put16(STATUS, static_cast<uint16_t>(fault.status));
        if (command == SLI_CONFIG)
            putConfigCommandStatus(mailbox, static_cast<uint8_t>(fault.responseStatus),
                                   static_cast<uint16_t>(fault.additionalStatus));
    }
    // If the adapter or its driver was busy, only the command code and the status are valid in the reply.
    if (const uint16_t status = mailbox.u16(STATUS); status == MAILBOX_BUSY || status == MAILBOX_DRIVER_BUSY)
        fillRestWithMeaninglessBytes(bytes.data(), AFTER_STATUS, size);
    memcpy(transfer.mailbox, bytes.data(), transfer.outSize);
    if (transfer.data)
        memcpy(transfer.data, data.data(), transfer.dataOutSize);
    return result;
}

constexpr size_t convertWordsToBytes(uint32_t words)
{
    return size_t{words} * 4;
}

}  // namespace

MailboxHandler::MailboxHandler(uint8_t command, MailboxFunction function)
{
    getRegisteredHandlers()[command] = function;
}

uint16_t Mailbox::u16(size_t offset) const
{
    return loadLe<uint16_t>(bytes + offset);
}

uint32_t Mailbox::u32(size_t offset) const
{
    return loadLe<uint32_t>(bytes + offset);
}

void Mailbox::put16(size_t offset, uint16_t value)
{
    storeLe(bytes + offset, value);
}

void Mailbox::put32(size_t offset, uint32_t value)
{
    storeLe(bytes + offset, value);
}

}  // namespace sim

using namespace sim;

int IssueMbox(int board, void* mailbox, uint32_t inSize, uint32_t outSize)
{
    return issueMailbox(
        board, __func__,
        {.mailbox = mailbox, .inSize = inSize, .outSize = outSize, .resultOf = convertStatusToOkOrFailed});
}

int KDL_IssueMboxWithRetry(int board, void* mailbox, uint32_t inWords, uint32_t outWords, uint32_t retries,
                           uint32_t delay)
{
    return issueMailbox(board, __func__,
                        {.mailbox = mailbox,
                         .inSize = convertWordsToBytes(inWords),
                         .outSize = convertWordsToBytes(outWords),
                         .retries = retries,
                         .delayMs = delay});
}

int KDL_IssueMboxWithRetryV2(int board, void* mailbox, uint32_t words, uint32_t retries, uint32_t delay)
{
    return issueMailbox(board, __func__,
                        {.mailbox = mailbox,
                         .inSize = convertWordsToBytes(words),
                         .outSize = convertWordsToBytes(words),
                         .retries = retries,
                         .delayMs = delay,
                         .minSliMode = 4});
}

// Sends a mailbox command whose data are in the separate buffer `data`. `mode` must be DATA_BUFFER_MODE. Other modes
// are not known.
int KDL_IssueMboxWithRetryEx(int board, void* mailbox, void* data, uint8_t mode, uint32_t inWords, uint32_t outWords,
                             uint32_t retries, uint32_t delay)
{
    if (mode != DATA_BUFFER_MODE || !data)
        return KDL_NOT_SUPPORTED;
    return issueMailbox(board, __func__,
                        {.mailbox = mailbox,
                         .inSize = MAILBOX_SIZE,
                         .outSize = MAILBOX_SIZE,
                         .data = data,
                         .dataInSize = convertWordsToBytes(inWords),
                         .dataOutSize = convertWordsToBytes(outWords),
                         .retries = retries,
                         .delayMs = delay});
}
