#include "rmapi/remote/requests/RrmApiPortControl.h"

#include "common/Log.h"
#include "rmapi/remote/ct/Request.h"
#include "rmapi/remote/requests/ExchangeTraces.h"

enum : uint16_t {
    RESET = 0x124,
    REQUEST_QUERY_ADAPTER = 0x151,
    STATUS = 0x152,
    DRIVER_LIBRARY_VERSION = 0x183,
};

constexpr RequestTrace PORT_ENABLED_TRACE = {
    .before = nullptr,
    .after = "\n%s: After call IssueMgmtCmd: rmStatus=%08x, rSize=%08x",
    .accepted = "\n%s: rSize=%08x",
};
constexpr RequestFormat PORT_ENABLED = {.style = {.traceFormats = PORT_ENABLED_TRACE},
                                        .opcode = 0x431,
                                        .size = 132,
                                        .nameOffsets = {.port = 12, .host = 20},
                                        .timeoutSeconds = 30};

RM_STATUS RRM_ResetHBA(HBA_NAME host, HBA_NAME port, int type)
{
    constexpr uint8_t NO_SUCH_PORT = 16;  // value of the vendor byte if the remote host does not have the port
    CtExchange exchange(RESET, CT_REQUEST_SIZE, CT_REPLY_SIZE);
    exchange.writePortAndHost(host, port, uint32_t(type));
    if (const RM_STATUS failed = exchange.send(host, port)) {
        LogMessage2(LogFp, "\nRRM_ResetHba: IssueMgmtCmd status error: rmStatus=%08x", failed);
        return failed;
    }
    if (!exchange.isRejected())
        return RM_STATUS_OK;
    const uint8_t errorCode = exchange.vendorByte();
    // If the error code is 0, getErrorIfRejected() returns a general error.
    return errorCode == NO_SUCH_PORT ? RM_STATUS_ERROR_WWN_FORMAT : exchange.getErrorIfRejected(errorCode);
}

RM_STATUS RRM_SetPortEnabled(HBA_NAME host, HBA_NAME port, int enable, uint8_t* activation)
{
    constexpr uint32_t ENABLE = 8;      // offset in the payload of the request
    constexpr uint32_t ACTIVATION = 8;  // offset in the payload of the reply
    // Agents can ignore all bytes except the lowest one. They would then take a port out of service for the value 256.
    const uint32_t zeroOrOne = enable != 0;
    return Request(PORT_ENABLED, host, port).writeWord(ENABLE, zeroOrOne).readWord(ACTIVATION, activation);
}

// Checks whether the agent of the host can be reached.
RM_STATUS RRM_QueryHBA(HBA_NAME host, HBA_NAME port)
{
    trace(TRACE_ENTRY, "\n\nRRM_QueryHBA:");
    CtExchange exchange(REQUEST_QUERY_ADAPTER, CT_REQUEST_SIZE, CT_REPLY_SIZE, CT_GS3, TRACED_BY_CALLER);
    exchange.writePortAndHost(host, port);
    constexpr uint32_t TIMEOUT_SECONDS = 2;
    constexpr ExchangeTrace TRACES = {.name = "RRM_QueryHBA", .flagsBefore = TRACE_DETAIL, .flagsAfter = TRACE_DETAIL};
    // After any reply, sendWithTraces() returns RM_STATUS_OK, even if the agent has rejected the request.
    const RM_STATUS status = sendWithTraces(exchange, TRACES, host, port, TIMEOUT_SECONDS);
    if (status != RM_STATUS_OK)
        LogMessage2(LogFp, "\nRRM_QueryHBA: IssueMgmtCmd status error: rmStatus=%08x", status);
    return status;
}

// Reads no data from the reply. The function only reports whether the agent accepts the request. `valueForAgent` is
// sent with the request, and only agents know its meaning.
RM_STATUS RRM_GetStatus(HBA_NAME host, HBA_NAME port, uint32_t valueForAgent)
{
    constexpr uint32_t REQUEST_SIZE = 116, REPLY_SIZE = 124;
    constexpr uint32_t VALUE_FOR_AGENT = 8;  // offset in the payload
    CtExchange exchange(STATUS, REQUEST_SIZE, REPLY_SIZE);
    exchange.getPayloadWriterAt(VALUE_FOR_AGENT).u32be(valueForAgent);
    if (const RM_STATUS failed = exchange.send(host, port))
        return failed;
    return exchange.isRejected() ? exchange.getErrorIfRejected(CT_NO_ERROR_CODE) : RM_STATUS_OK;
}

// Reads the version of the driver library (libkdl) on the remote host. For example, the version "5.2" has the first
// number 5 and the second number 2.
RM_STATUS RRM_getKdlLibraryVersion(HBA_NAME host, HBA_NAME port, int32_t* first, int32_t* second)
{
    constexpr uint32_t REQUEST_SIZE = 124, REPLY_SIZE = 120;
    constexpr uint32_t TRACES = TRACE_CT_MEDIUM | TRACE_CT_WHOLE;
    *first = 0;
    *second = 0;
    CtExchange exchange(DRIVER_LIBRARY_VERSION, REQUEST_SIZE, REPLY_SIZE, CT_GS3, TRACED_BY_CALLER);
    trace(TRACES, "\nRRM_getKdlLibraryVersion: Before call IssueMgmtCmd: rSize=%08x", REPLY_SIZE);
    if (exchange.send(host, port) != RM_STATUS_OK)
        return RM_STATUS_ERROR;
    if (const RM_STATUS failed = exchange.getStatusFromVendorByte())
        return failed;
    if (exchange.replyLength() != REPLY_SIZE) {
        trace(TRACES, "\nRRM_getKdlLibraryVersion: error: bad response size=%08x", exchange.replyLength());
        return RM_STATUS_ERROR_BAD_DATA;
    }
    ByteReader reply = exchange.readReplyFrom(CT_GS3_REPLY_DATA);
    const uint32_t versions[] = {reply.u32be(), reply.u32be()};
    const RM_STATUS status = reply.u32be();
    if (status != RM_STATUS_OK)
        return status;
    *first = int32_t(versions[0]);
    *second = int32_t(versions[1]);
    return RM_STATUS_OK;
}
