#include "rmapi/remote/ct/ReplyRules.h"

namespace rule {

// Returns RM_STATUS_ERROR in place of the error code 0, because a rejected request must not return RM_STATUS_OK.
static RM_STATUS replaceOkByError(RM_STATUS errorCode)
{
    return errorCode == RM_STATUS_OK ? RM_STATUS_ERROR : errorCode;
}

RM_STATUS okOrError(const CtExchange& exchange)
{
    return exchange.checkStatus(RM_STATUS_ERROR);
}

// Returns RM_STATUS_OK for an accepted request, and the explanation byte of the reply for a rejected one.
RM_STATUS explanationAsStatus(const CtExchange& exchange)
{
    return exchange.checkStatus(replaceOkByError(exchange.explanation()));
}

RM_STATUS explanationOrNotSupported(const CtExchange& exchange)
{
    // With CT_NO_ERROR_CODE, checkStatus() returns RM_STATUS_ERROR_NOT_SUPPORTED for an unknown command.
    const bool isUnknownCommand = exchange.reason() == CT_REASON_UNKNOWN_COMMAND;
    return exchange.checkStatus(isUnknownCommand ? CT_NO_ERROR_CODE : exchange.explanation());
}

// Returns RM_STATUS_OK for an accepted request, and the vendor byte of the reply for a rejected one.
RM_STATUS vendorByteAsStatus(const CtExchange& exchange)
{
    return exchange.checkStatus(replaceOkByError(exchange.vendorByte()));
}

RM_STATUS vendorByteOrNotSupported(const CtExchange& exchange)
{
    return exchange.checkStatus(exchange.vendorByte());
}

RM_STATUS vendorByteOrError(const CtExchange& exchange)
{
    return exchange.checkVendorByte();
}

RM_STATUS statusWord(const CtExchange& exchange)
{
    return exchange.reason() == CT_REASON_VENDOR ? exchange.checkStatusWord() : okOrError(exchange);
}

RM_STATUS statusWordOrNotSupported(const CtExchange& exchange)
{
    return exchange.checkStatusWord();
}

RM_STATUS gs4StatusWord(const CtExchange& exchange)
{
    // Agents that do not support the request reply with the short GS3 header.
    const CtPreamble preamble = exchange.preamble();
    if (preamble.revision != CT_REVISION_GS4 || !(preamble.options & CT_OPTION_SECURITY))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    return exchange.checkStatusWord();
}

RM_STATUS statusWordOrReboot(const CtExchange& exchange)
{
    if (exchange.isAccepted() && exchange.reason() == CT_REASON_VENDOR &&
        exchange.vendorByte() == ADAPTER_REBOOT_NEEDED)
        return RM_STATUS_ERROR_REBOOT_REQUIRED;
    return exchange.checkStatusWord();
}

}  // namespace rule
