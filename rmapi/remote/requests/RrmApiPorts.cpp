#include "rmapi/remote/requests/RrmApiPorts.h"

#include <algorithm>

#include "RmHost.h"
#include "common/Log.h"
#include "rmapi/remote/ct/CtFrame.h"

constexpr uint16_t CLEAR_PHY_COUNTERS = 0x11F;
constexpr uint16_t DRIVER_TYPE = 0x180;
constexpr uint16_t NODE_ADDRESSES = 0x182;

RM_STATUS RRM_GetDriverType(HBA_NAME host, HBA_NAME port, uint32_t* type)
{
    CtExchange exchange(DRIVER_TYPE, CT_REQUEST_SIZE, CT_GS3_REPLY_DATA + sizeof *type);
    exchange.address(host, port);
    if (const RM_STATUS failed = exchange.issue(host, port))
        return failed;
    if (const RM_STATUS refused = exchange.refusal(RM_STATUS_ERROR))
        return refused;
    return exchange.readNumber(CT_GS3_REPLY_DATA, type);
}

RM_STATUS RRM_Clear10GBaseTCounter(HBA_NAME host, HBA_NAME port)
{
    constexpr uint32_t PORT = 4;  // the host follows
    CtExchange exchange(CLEAR_PHY_COUNTERS, 124, CT_GS3_REPLY_DATA);
    ByteWriter& payload = exchange.payload(PORT);
    payload.raw(port);
    payload.raw(host);
    if (const RM_STATUS failed = exchange.issue(host, port))
        return failed;
    return exchange.refusal(std::max<RM_STATUS>(exchange.vendorUnique(), RM_STATUS_ERROR));
}

RM_STATUS RRM_GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list)
{
    constexpr uint32_t NAMES = 116;  // in the reply, behind their number and another word
    const uint32_t room = list->count;
    trace(TRACE_ENTRY, "EPT: RRM_GetAllNodeAddr");
    trace(TRACE_DETAIL, "RRM_GetAllNodeAddr: pNodeAddr->NumberOfEntries=%08x, HBA_NAME=%08x", room,
          loadBe<uint32_t>(host.wwn + 4));

    CtExchange exchange(NODE_ADDRESSES, CT_REQUEST_SIZE, CT_REPLY_SIZE);
    exchange.address(host, {});
    if (const RM_STATUS failed = exchange.issue(host, {}))
        return host.wwn[0] == HOST_OUT_OF_BAND ? failed : RM_STATUS(RM_STATUS_ERROR);
    if (const RM_STATUS refused = exchange.refusal(RM_STATUS_ERROR))
        return refused;

    uint32_t count;
    if (const RM_STATUS failed = exchange.readNumber(CT_GS3_REPLY_DATA, &count))
        return failed;
    if (count > room) {
        if (room > 0)
            list->count = count;
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    }
    const size_t size = count * sizeof(HBA_NAME);
    const uint8_t* names = exchange.reply(NAMES).take(size);
    if (!names && size > 0)
        return RM_STATUS_ERROR_BAD_DATA;
    list->count = count;
    list->reserved = 0;
    std::copy_n(names, size, reinterpret_cast<uint8_t*>(list->ports));
    return RM_STATUS_OK;
}
