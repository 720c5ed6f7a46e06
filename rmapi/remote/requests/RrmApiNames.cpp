#include "rmapi/remote/requests/RrmApiNames.h"

#include <algorithm>

#include "RmAttributes.h"
#include "rmapi/fabric/Fabric.h"
#include "rmapi/remote/ct/CtFrame.h"

enum : uint16_t { CAPABILITY = 0x200, CAPABILITY_LIST = 0x201 };

static RM_STATUS refusalOf(const CtExchange& exchange)
{
    return exchange.refusal(exchange.reason() == CT_REASON_UNKNOWN_COMMAND ? 0 : exchange.explanation());
}

RM_STATUS RRM_GetHBAFeature(HBA_NAME host, HBA_NAME port, uint32_t tag, uint32_t* value)
{
    if (!value)
        return RM_STATUS_ERROR_NULL_BUFFER;
    CtExchange exchange(CAPABILITY, CT_REQUEST_SIZE, CT_GS3_REPLY_DATA + sizeof *value);
    exchange.address(host, port, tag);
    if (const RM_STATUS failed = exchange.issue(host, port))
        return failed;
    if (const RM_STATUS refused = refusalOf(exchange))
        return refused;
    return exchange.readNumber(CT_GS3_REPLY_DATA, value);
}

RM_STATUS RRM_GetHBAFeatureList(HBA_NAME host, HBA_NAME port, uint32_t count, uint8_t* values)
{
    if (!values)
        return RM_STATUS_ERROR_NULL_BUFFER;
    CtExchange exchange(CAPABILITY_LIST, CT_REQUEST_SIZE, CT_GS3_REPLY_DATA + FEATURE_COUNT);
    exchange.address(host, port, count);
    if (const RM_STATUS failed = exchange.issue(host, port))
        return failed;
    if (const RM_STATUS refused = refusalOf(exchange))
        return refused;
    const size_t size = std::min<uint32_t>(count, FEATURE_COUNT);
    const uint8_t* told = exchange.reply(CT_GS3_REPLY_DATA).take(size);
    if (!told)
        return RM_STATUS_ERROR_BAD_DATA;
    std::copy_n(told, size, values);
    return RM_STATUS_OK;
}

RM_STATUS RRM_GetSymbolicNodeName(HBA_NAME host, HBA_NAME node, char name[256])
{
    return RM_STATUS(GetSymbolicNodeName(host, node, name));
}
