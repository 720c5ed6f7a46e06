#include "rmapi/remote/requests/RrmApiServices.h"

#include <algorithm>

#include "common/Log.h"
#include "rmapi/remote/ct/CtFrame.h"
#include "rmapi/remote/requests/ExchangeTraces.h"

enum : uint16_t {
    REQUEST_ECHO = 0x1FF,
    START_DISCOVERY = 0x606,
};

// `valueForAgent` is sent with the request. Only agents know its meaning.
RM_STATUS RRM_StartDiscoveryDaemon(HBA_NAME host, uint64_t valueForAgent)
{
    constexpr uint32_t REQUEST_SIZE = 264, REPLY_SIZE = 256;
    trace(TRACE_ENTRY, "RRM_StartDiscoveryDaemon:");
    CtExchange exchange(START_DISCOVERY, REQUEST_SIZE, REPLY_SIZE, CT_GS4, TRACED_BY_CALLER);
    constexpr uint32_t VALUE_FOR_AGENT = 8;  // offset in the payload; the host follows
    ByteWriter& payload = exchange.getPayloadWriterAt(VALUE_FOR_AGENT);
    payload.raw(valueForAgent);
    payload.raw(host);
    trace(TRACE_REMOTE, "RRM_StartDiscoveryDaemon: before call IssueMgmtCmd: rSize=%08x", REPLY_SIZE);
    const RM_STATUS failed = exchange.send(host, {});
    trace(TRACE_REMOTE, "RRM_StartDiscoveryDaemon: after call IssueMgmtCmd: rmStatus=%08x, rSize=%08x", failed,
          exchange.replyLength());
    if (failed)
        return failed;
    // Only replies with the reason CT_REASON_VENDOR have a status word. For an accepted request, both functions below
    // return RM_STATUS_OK.
    if (exchange.reason() != CT_REASON_VENDOR)
        return exchange.getErrorIfRejected(RM_STATUS_ERROR);
    const RM_STATUS status = exchange.getStatusFromStatusWord();
    if (status)
        trace(TRACE_REMOTE, "RRM_StartDiscoveryDaemon failed. Status=%d\n", int(status));
    return status;
}

// Returns one byte of the test pattern. In patterns of 32-bit words, the bytes after the last whole word are 0.
static uint8_t getPatternByte(const RM_TestRecord& record, uint32_t position)
{
    enum {
        INDEX_WORDS = 0,  // each 32-bit word contains its own index
        INDEX_BYTES = 1,  // each byte contains its own index
        FIXED_WORD = 2,   // all words have the same value
    };
    const bool inWord = position < uint32_t(record.length) / 4 * 4;
    const uint32_t shift = position % 4 * 8;
    switch (record.patternKind) {
        case INDEX_WORDS:
            return inWord ? uint8_t(position / 4 >> shift) : 0;
        case INDEX_BYTES:
            return uint8_t(position);
        case FIXED_WORD:
            return inWord ? uint8_t(record.patternWord >> shift) : 0;
        default:
            return 0;
    }
}

// Tests the connection to an agent: sends a pattern, and compares the pattern in the reply.
RM_STATUS RRM_Test(HBA_NAME host, HBA_NAME port, RM_TestRecord* record)
{
    constexpr uint32_t LENGTH = 4, PATTERN = 16;                         // offsets in the payload
    constexpr uint32_t PATTERN_POSITION = CT_GS3_HEADER_SIZE + PATTERN;  // offset in the whole request or reply
    constexpr uint32_t TIMEOUT_SECONDS = 2;

    trace(TRACE_ENTRY, "\n\nRRM_Test:");
    if (record->length < 0)
        return RM_STATUS_ERROR_INVALID_ARG;
    const uint32_t length = uint32_t(record->length);
    const uint32_t requestSize = PATTERN_POSITION + length;
    CtExchange exchange(REQUEST_ECHO, requestSize, CT_REPLY_SIZE, CT_GS3, TRACED_BY_CALLER);
    ByteWriter& payload = exchange.getPayloadWriterAt(LENGTH);
    payload.u32be(length);
    payload.u32be(record->compareLength);
    payload.u32be(uint32_t(record->sequence));
    record->sequence = int32_t(uint32_t(record->sequence) + 1);
    for (uint32_t i = 0; i < length && payload.ok(); ++i)
        payload.u8(getPatternByte(*record, i));

    constexpr ExchangeTrace TRACES = {.name = "RRM_Test", .flagsBefore = TRACE_DETAIL, .flagsAfter = TRACE_DETAIL};
    const RM_STATUS status = sendWithTraces(exchange, TRACES, host, port, TIMEOUT_SECONDS);
    if (status != RM_STATUS_OK) {
        LogMessage2(LogFp, "\nRRM_Test: IssueMgmtCmd status error: rmStatus=%x", status);
        return status;
    }

    ByteReader reply = exchange.readReplyFrom(PATTERN_POSITION);
    const uint32_t compared = uint32_t(std::min<size_t>({length, record->compareLength, reply.remaining()}));
    for (uint32_t i = 0; i < compared; ++i) {
        // The agent sends the pattern back with all its bits inverted.
        if (reply.u8() == uint8_t(~getPatternByte(*record, i)))
            continue;
        LogMessage2(LogFp,
                    "\nCT_Test: Data Error: Logging entire Command and Response"
                    "\nFirst Data Error at Data Offset %04x, Buffer Offset %04x",
                    i, i + PATTERN_POSITION);
        LogWords(LogFp, exchange.request(), requestSize, "TEST:Command");
        LogWords(LogFp, exchange.readReplyFrom(0).take(exchange.receivedLength()), exchange.receivedLength(),
                 "TEST:Response");
        break;
    }
    // If the agent has sent back a different pattern, this is only logged. RM_STATUS_OK means that the agent has
    // replied (see RmServices.h).
    return RM_STATUS_OK;
}
