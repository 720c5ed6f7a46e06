#include "rmapi/remote/ct/ReplyRules.h"

#include <algorithm>

namespace rule {

// Replaces the status 0 by RM_STATUS_ERROR.
static RM_STATUS toFailure(RM_STATUS status)
{
    return std::max<RM_STATUS>(status, RM_STATUS_ERROR);
}

RM_STATUS okOrError(const CtExchange& exchange)
{
    return exchange.refusal(RM_STATUS_ERROR);
}

RM_STATUS explanation(const CtExchange& exchange)
{
    return exchange.refusal(toFailure(exchange.explanation()));
}

RM_STATUS explanationOrUnknown(const CtExchange& exchange)
{
    // For RM_STATUS_OK, refusal() returns RM_STATUS_ERROR_NOT_SUPPORTED if the command is unknown.
    return exchange.refusal(exchange.reason() == CT_REASON_UNKNOWN_COMMAND ? RM_STATUS_OK : exchange.explanation());
}

RM_STATUS vendorByte(const CtExchange& exchange)
{
    return exchange.refusal(toFailure(exchange.vendorUnique()));
}

RM_STATUS vendorByteOrUnknown(const CtExchange& exchange)
{
    return exchange.refusal(exchange.vendorUnique());
}

RM_STATUS vendorReject(const CtExchange& exchange)
{
    return exchange.checkVendorByte();
}

RM_STATUS statusWord(const CtExchange& exchange)
{
    return exchange.reason() == CT_REASON_VENDOR ? exchange.extendedRefusal() : okOrError(exchange);
}

RM_STATUS statusWordOrUnknown(const CtExchange& exchange)
{
    return exchange.extendedRefusal();
}

RM_STATUS gs4StatusWord(const CtExchange& exchange)
{
    const CtPreamble preamble = exchange.preamble();
    if (preamble.revision != CT_REVISION_GS4 || !(preamble.options & CT_OPTION_SECURITY))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    return exchange.extendedRefusal();
}

RM_STATUS statusWordOrReboot(const CtExchange& exchange)
{
    if (exchange.isAccepted() && exchange.reason() == CT_REASON_VENDOR &&
        exchange.vendorUnique() == ADAPTER_REBOOT_NEEDED)
        return RM_STATUS_ERROR_REBOOT_REQUIRED;
    return exchange.extendedRefusal();
}

}  // namespace rule
