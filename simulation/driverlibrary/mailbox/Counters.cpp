// Simulates the mailbox commands that read the counters of a port: READ STATUS (0x0E) for exchanges and sequences, and
// READ LINK STATUS (0x12) for errors of the link.
#include <algorithm>
#include <span>

#include "simulation/adapters/FcPort.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"

namespace sim {
namespace {

constexpr uint8_t READ_STATUS = 0x0E;
constexpr uint8_t READ_LINK_STATUS = 0x12;

// Both commands can also reset the counters that they report. The word at this offset of the mailbox says whether a
// command resets the counters.
constexpr size_t CLEAR = 4;
constexpr uint32_t CLEAR_STATUS = 0x1;              // a flag
constexpr uint32_t CLEAR_LINK_STATUS = 0xC0000000;  // the whole word must have this value

// Byte offsets of the counters in the mailbox.
constexpr size_t STATUS_OFFSETS[] = {28, 32, 36, 40, 44, 48};  // counters of sequences, exchanges and busy replies
constexpr size_t LINK_STATUS_OFFSETS[] = {32, 36, 40, 88, 92};

struct Counters {
    uint8_t filled;
    uint32_t status[std::size(STATUS_OFFSETS)];
    uint32_t link[std::size(LINK_STATUS_OFFSETS)];
};

// Returns the counters of a port. At first, all counters of all ports have different values. So a test notices if a
// program confuses two of them.
Counters& getPortCounters(const Port& port)
{
    Counters& counters = port.record<Counters>("counters");
    if (counters.filled)
        return counters;
    uint32_t value = static_cast<uint32_t>(port.index() + 1) * 1000;
    for (uint32_t& counter : counters.status)
        counter = ++value;
    for (uint32_t& counter : counters.link)
        counter = ++value;
    counters.filled = 1;
    return counters;
}

// Copies the counters to these offsets of the mailbox, and then resets the counters if `mustClear` is true.
template <size_t N>
void reportCounters(Mailbox& mailbox, const size_t (&offsets)[N], uint32_t (&counters)[N], bool mustClear)
{
    for (size_t i = 0; i < N; ++i)
        mailbox.put32(offsets[i], counters[i]);
    if (mustClear)
        std::fill(std::begin(counters), std::end(counters), 0);
}

// The HBA API reports further counters of the adapter (see portStatistics()). Each command also resets its share of
// them.
using ApiCounter = HBA_INT64 HBA_PORTSTATISTICS::*;
constexpr ApiCounter TRAFFIC_COUNTERS[] = {&HBA_PORTSTATISTICS::SecondsSinceLastReset,
                                           &HBA_PORTSTATISTICS::TxFrames,
                                           &HBA_PORTSTATISTICS::TxWords,
                                           &HBA_PORTSTATISTICS::RxFrames,
                                           &HBA_PORTSTATISTICS::RxWords,
                                           &HBA_PORTSTATISTICS::LIPCount,
                                           &HBA_PORTSTATISTICS::NOSCount,
                                           &HBA_PORTSTATISTICS::ErrorFrames,
                                           &HBA_PORTSTATISTICS::DumpedFrames};
constexpr ApiCounter LINK_ERROR_COUNTERS[] = {
    &HBA_PORTSTATISTICS::LinkFailureCount,   &HBA_PORTSTATISTICS::LossOfSyncCount,
    &HBA_PORTSTATISTICS::LossOfSignalCount,  &HBA_PORTSTATISTICS::PrimitiveSeqProtocolErrCount,
    &HBA_PORTSTATISTICS::InvalidTxWordCount, &HBA_PORTSTATISTICS::InvalidCRCCount};

// Negative counters do not change, because the driver does not support them.
void resetApiCounters(const Port& port, std::span<const ApiCounter> counters)
{
    HBA_PORTSTATISTICS& statistics = portStatistics(port);
    for (const ApiCounter counter : counters)
        statistics.*counter = std::min<HBA_INT64>(statistics.*counter, 0);
}

uint16_t handleReadStatusCommand(Port& port, Mailbox& mailbox)
{
    constexpr size_t LOGIN_COUNT = 8, EXCHANGE_COUNT = 10;  // byte offsets in the mailbox
    constexpr uint16_t LOGINS = 3, EXCHANGES = 7;           // invented numbers
    const bool mustClear = mailbox.u32(CLEAR) & CLEAR_STATUS;
    mailbox.put16(LOGIN_COUNT, port->link == LinkState::Up ? LOGINS : 0);
    mailbox.put16(EXCHANGE_COUNT, port->link == LinkState::Up ? EXCHANGES : 0);
    reportCounters(mailbox, STATUS_OFFSETS, getPortCounters(port).status, mustClear);
    if (mustClear)
        resetApiCounters(port, TRAFFIC_COUNTERS);
    return MAILBOX_OK;
}

uint16_t handleReadLinkStatusCommand(Port& port, Mailbox& mailbox)
{
    const bool mustClear = mailbox.u32(CLEAR) == CLEAR_LINK_STATUS;
    reportCounters(mailbox, LINK_STATUS_OFFSETS, getPortCounters(port).link, mustClear);
    if (mustClear)
        resetApiCounters(port, LINK_ERROR_COUNTERS);
    return MAILBOX_OK;
}

const MailboxHandler handlers[] = {{READ_STATUS, handleReadStatusCommand},
                                   {READ_LINK_STATUS, handleReadLinkStatusCommand}};

}  // namespace
}  // namespace sim
