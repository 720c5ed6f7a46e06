#include "rmapi/remote/requests/RrmApiHosts.h"

#include <cstring>

#include "common/Log.h"
#include "rmapi/remote/requests/ExchangeTraces.h"
#include "rmapi/remote/transport/AddressTable.h"

enum : uint16_t {
    REQUEST_REGISTER_HOST = 0x460,
    REQUEST_HOST_ADDRESSES = 0x461,
};

// Sends a request to the agent of the host with this IP address. Returns RM_STATUS_OK only if the agent accepts the
// request.
static RM_STATUS sendRequestToIpAddress(CtExchange& exchange, const char* name, const RM_IP_INFO& address)
{
    constexpr uint32_t TIMEOUT_SECONDS = 30;
    // Requests need an 8-byte host address. The table of IP addresses creates one for this IP address.
    HBA_NAME host;
    if (int failed = IPAddrTbl_AddIpAddress(&host, address))
        return RM_STATUS(failed);
    constexpr HBA_NAME NO_PORT = {};  // the request concerns the whole host
    const ExchangeTrace traces = {.name = name, .flagsBefore = TRACE_REMOTE, .flagsAfter = TRACE_DETAIL};
    RM_STATUS status = sendWithTraces(exchange, traces, host, NO_PORT, TIMEOUT_SECONDS);
    if (status != RM_STATUS_OK) {
        trace(TRACE_REMOTE, "\n%s: IssueMgmtCmd status error: rmStatus=%08x", name, status);
        return status;
    }
    status = exchange.getStatusFromStatusWord();
    if (status != RM_STATUS_OK)
        trace(TRACE_REMOTE, "\n%s failed. Status=%d\n", name, int(status));
    return status;
}

RM_STATUS RRM_RegisterWithManagementHost(const char* thisHost, uint8_t unregister, void* /* unused */, RM_IP_INFO host)
{
    constexpr uint32_t REQUEST_SIZE = 316;
    constexpr uint32_t UNREGISTER = 8, HOST_NAME = 12;  // offsets in the payload
    constexpr size_t NAME_SIZE = 64;

    trace(TRACE_ENTRY, "\nRRM_RegisterWithManagementHost %s ", unregister ? "(unregister):" : ":");
    CtExchange exchange(REQUEST_REGISTER_HOST, REQUEST_SIZE, CT_REPLY_SIZE, CT_GS4, TRACED_BY_CALLER);
    exchange.getPayloadWriterAt(UNREGISTER).u8(unregister != 0);
    exchange.getPayloadWriterAt(HOST_NAME).bytes(thisHost, strnlen(thisHost, NAME_SIZE));
    return sendRequestToIpAddress(exchange, "RRM_RegisterWithManagementHost", host);
}

RM_STATUS RRM_GetHostIpAddrs(uint32_t* count, RM_IP_INFO* addresses, RM_IP_INFO host)
{
    constexpr uint32_t REQUEST_SIZE = 248;
    constexpr uint32_t LIST = CT_GS4_REPLY_DATA + 8;  // position in the reply, from the beginning of its header

    trace(TRACE_ENTRY, "\nRRM_GetHostIpAddrs");
    CtExchange exchange(REQUEST_HOST_ADDRESSES, REQUEST_SIZE, CT_REPLY_SIZE, CT_GS4, TRACED_BY_CALLER);
    if (RM_STATUS status = sendRequestToIpAddress(exchange, "RRM_GetHostIpAddrs", host))
        return status;
    // Without a list, the function only checks that the agent accepts the request.
    if (!count || !addresses)
        return RM_STATUS_OK;

    ByteReader reply = exchange.readReplyFrom(LIST);
    const uint32_t found = reply.u32be();
    const bool isComplete = found <= reply.remaining() / sizeof(RM_IP_INFO);
    const uint8_t* list = isComplete ? reply.take(found * sizeof(RM_IP_INFO)) : nullptr;
    if (!list)
        return RM_STATUS_ERROR_BAD_DATA;
    const uint32_t capacity = *count;
    *count = found;
    if (found > capacity)
        return RM_STATUS_ERROR_MORE_DATA;
    memcpy(addresses, list, found * sizeof(RM_IP_INFO));
    return RM_STATUS_OK;
}
