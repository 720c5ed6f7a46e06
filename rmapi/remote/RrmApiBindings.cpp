// Requests for persistent bindings.
#include "rmapi/remote/CtFrame.h"
#include "rmapi/remote/RrmApi.h"

enum : uint16_t { BINDING_SUPPORT = 0x176 };

constexpr uint32_t TIMEOUT = 4;  // seconds

RM_STATUS RRM_GetBindingSupport(HBA_NAME host, HBA_NAME port, int source, int32_t* support)
{
    constexpr int PRESENT = 1;
    CtExchange exchange(BINDING_SUPPORT, 128, 112);
    exchange.address(host, port, source == PRESENT);
    if (const RM_STATUS failed = exchange.issue(host, port, TIMEOUT))
        return failed;
    if (const RM_STATUS refused = exchange.refusal(exchange.vendorUnique()))
        return refused;
    ByteReader reply = exchange.reply(CT_GS3_REPLY_DATA);
    const uint32_t value = reply.u32be();
    if (!reply.ok())
        return RM_STATUS_ERROR_BAD_DATA;
    *support = int32_t(value);
    return RM_STATUS_OK;
}
