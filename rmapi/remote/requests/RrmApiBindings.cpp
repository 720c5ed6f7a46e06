#include "rmapi/remote/requests/RrmApiBindings.h"

#include "rmapi/remote/ct/CtFrame.h"

enum : uint16_t { BINDING_SUPPORT = 0x176 };

RM_STATUS RRM_GetBindingSupport(HBA_NAME host, HBA_NAME port, int source, int32_t* support)
{
    constexpr int PRESENT = 1;
    CtExchange exchange(BINDING_SUPPORT, CT_REQUEST_SIZE, 112);
    exchange.address(host, port, source == PRESENT);
    if (const RM_STATUS failed = exchange.issue(host, port))
        return failed;
    if (const RM_STATUS refused = exchange.refusal(exchange.vendorUnique()))
        return refused;
    uint32_t value;
    if (const RM_STATUS failed = exchange.readNumber(CT_GS3_REPLY_DATA, &value))
        return failed;
    *support = int32_t(value);
    return RM_STATUS_OK;
}
