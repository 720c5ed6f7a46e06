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
constexpr RequestRow PORT_ENABLED = {{.traceFormats = PORT_ENABLED_TRACE}, 0x431, 132, CT_REPLY_SIZE, {12, 20}, 30};

RM_STATUS RRM_ResetHBA(HBA_NAME host, HBA_NAME port, int type)
{
    constexpr uint8_t NO_SUCH_PORT = 16;  // a vendor byte of the agent
    CtExchange exchange(RESET, CT_REQUEST_SIZE, CT_REPLY_SIZE);
    exchange.address(host, port, uint32_t(type));
    if (const RM_STATUS failed = exchange.issue(host, port)) {
        LogMessage2(LogFp, "\nRRM_ResetHba: IssueMgmtCmd status error: rmStatus=%08x", failed);
        return failed;
    }
    if (!exchange.isRejected())
        return RM_STATUS_OK;
    return exchange.vendorUnique() == NO_SUCH_PORT ? RM_STATUS_ERROR_WWN_FORMAT
                                                   : exchange.refusal(exchange.vendorUnique());
}

RM_STATUS RRM_SetPortEnabled(HBA_NAME host, HBA_NAME port, int enable, uint8_t* activation)
{
    constexpr uint32_t ENABLE = 8, ACTIVATION = 8;  // offsets in the request and in the reply
    return Request(PORT_ENABLED, host, port).word(ENABLE, uint8_t(enable)).readWord(ACTIVATION, activation);
}

RM_STATUS RRM_QueryHBA(HBA_NAME host, HBA_NAME port)
{
    trace(TRACE_ENTRY, "\n\nRRM_QueryHBA:");
    CtExchange exchange(REQUEST_QUERY_ADAPTER, CT_REQUEST_SIZE, CT_REPLY_SIZE, CT_GS3, nullptr);
    exchange.address(host, port);
    constexpr uint32_t TIMEOUT_SECONDS = 2;
    const RM_STATUS status =
        issueWithTraces(exchange, {"RRM_QueryHBA", TRACE_DETAIL, TRACE_DETAIL}, host, port, TIMEOUT_SECONDS);
    if (status != RM_STATUS_OK)
        LogMessage2(LogFp, "\nRRM_QueryHBA: IssueMgmtCmd status error: rmStatus=%08x", status);
    return status;  // any reply is a success, because this function only checks whether the agent can be reached
}

RM_STATUS RRM_GetStatus(HBA_NAME host, HBA_NAME port, uint32_t value)
{
    CtExchange exchange(STATUS, 116, 124);
    exchange.payload(8).u32be(value);
    if (const RM_STATUS failed = exchange.issue(host, port))
        return failed;
    return exchange.isRejected() ? exchange.refusal(RM_STATUS_OK) : RM_STATUS_OK;
}

RM_STATUS RRM_getKdlLibraryVersion(HBA_NAME host, HBA_NAME port, int32_t* first, int32_t* second)
{
    constexpr uint32_t REPLY_SIZE = 120;
    constexpr uint32_t TRACES = TRACE_CT_MEDIUM | TRACE_CT_WHOLE;
    *first = 0;
    *second = 0;
    CtExchange exchange(DRIVER_LIBRARY_VERSION, 124, REPLY_SIZE, CT_GS3, nullptr);
    trace(TRACES, "\nRRM_getKdlLibraryVersion: Before call IssueMgmtCmd: rSize=%08x", REPLY_SIZE);
    if (exchange.issue(host, port) != RM_STATUS_OK)
        return RM_STATUS_ERROR;
    if (const RM_STATUS refused = exchange.checkVendorByte())
        return refused;
    if (exchange.replyLength() != REPLY_SIZE) {
        trace(TRACES, "\nRRM_getKdlLibraryVersion: error: bad response size=%08x", exchange.replyLength());
        return RM_STATUS_ERROR_BAD_DATA;
    }
    ByteReader reply = exchange.reply(CT_GS3_REPLY_DATA);
    const uint32_t versions[] = {reply.u32be(), reply.u32be()};
    const RM_STATUS status = reply.u32be();
    if (status != RM_STATUS_OK)
        return status;
    *first = int32_t(versions[0]);
    *second = int32_t(versions[1]);
    return RM_STATUS_OK;
}
