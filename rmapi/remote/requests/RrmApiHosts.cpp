#include "rmapi/remote/requests/RrmApiHosts.h"

#include <cstring>

#include "common/Log.h"
#include "rmapi/remote/requests/ExchangeTraces.h"
#include "rmapi/remote/transport/AddressTable.h"

enum : uint16_t {
    REQUEST_REGISTER_HOST = 0x460,
    REQUEST_HOST_ADDRESSES = 0x461,
};

// To a host that is known by its address, not by an adapter. 0 only when it accepted.
static RM_STATUS askHost(CtExchange& exchange, const char* name, const RM_IP_INFO& address)
{
    HBA_NAME host;
    if (int failed = IPAddrTbl_AddIpAddress(&host, address))
        return RM_STATUS(failed);
    RM_STATUS status = issueWithTraces(exchange, {name, TRACE_REMOTE, TRACE_DETAIL}, host, {}, 30);
    if (status != RM_STATUS_OK) {
        trace(TRACE_REMOTE, "\n%s: IssueMgmtCmd status error: rmStatus=%08x", name, status);
        return status;
    }
    status = exchange.extendedRefusal();
    if (status != RM_STATUS_OK)
        trace(TRACE_REMOTE, "\n%s failed. Status=%d\n", name, int(status));
    return status;
}

RM_STATUS RRM_RegisterWithManagementHost(const char* thisHost, uint8_t unregister, void*, RM_IP_INFO host)
{
    constexpr size_t NAME_SIZE = 64;

    trace(TRACE_ENTRY, "\nRRM_RegisterWithManagementHost %s ", unregister ? "(unregister):" : ":");
    CtExchange exchange(REQUEST_REGISTER_HOST, 316, CT_REPLY_SIZE, CT_GS4, nullptr);
    exchange.payload(8).u8(unregister != 0);
    exchange.payload(12).bytes(thisHost, strnlen(thisHost, NAME_SIZE));
    return askHost(exchange, "RRM_RegisterWithManagementHost", host);
}

RM_STATUS RRM_GetHostIpAddrs(uint32_t* count, RM_IP_INFO* addresses, RM_IP_INFO host)
{
    constexpr uint32_t LIST = CT_GS4_REPLY_DATA + 8;

    trace(TRACE_ENTRY, "\nRRM_GetHostIpAddrs");
    CtExchange exchange(REQUEST_HOST_ADDRESSES, 248, CT_REPLY_SIZE, CT_GS4, nullptr);
    if (RM_STATUS status = askHost(exchange, "RRM_GetHostIpAddrs", host))
        return status;
    if (!count || !addresses)
        return RM_STATUS_OK;

    ByteReader reply = exchange.reply(LIST);
    const uint32_t found = reply.u32be();
    const uint8_t* list = found > reply.remaining() / sizeof(RM_IP_INFO) ? nullptr : reply.take(found * sizeof(RM_IP_INFO));
    if (!list)
        return RM_STATUS_ERROR_BAD_DATA;
    const uint32_t room = *count;
    *count = found;
    if (found > room)
        return RM_STATUS_ERROR_MORE_DATA;
    memcpy(addresses, list, found * sizeof(RM_IP_INFO));
    return RM_STATUS_OK;
}
