#include "rmapi/remote/ct/ReplyRules.h"

namespace rule {

// Returns RM_STATUS_ERROR in place of the error code 0, because a rejected request must not return RM_STATUS_OK.
static RM_STATUS replaceOkByError(RM_STATUS errorCode)
{
    return errorCode == RM_STATUS_OK ? RM_STATUS_ERROR : errorCode;
}

// Returns RM_STATUS_OK for an accepted request, and RM_STATUS_ERROR for a rejected one.
RM_STATUS getGeneralErrorIfRejected(const CtExchange& exchange)
{
    return exchange.getErrorIfRejected(RM_STATUS_ERROR);
}

// Returns RM_STATUS_OK for an accepted request, and the explanation byte of the reply for a rejected one.
RM_STATUS getExplanationAsStatus(const CtExchange& exchange)
{
    return exchange.getErrorIfRejected(replaceOkByError(exchange.explanation()));
}

// Returns RM_STATUS_OK for an accepted request. For a rejected one, returns RM_STATUS_ERROR_NOT_SUPPORTED if the agent
// does not support the command, and otherwise the explanation byte of the reply.
RM_STATUS getReplyExplanationOrNotSupported(const CtExchange& exchange)
{
    // With CT_NO_ERROR_CODE, getErrorIfRejected() returns RM_STATUS_ERROR_NOT_SUPPORTED for an unknown command.
    const bool isUnknownCommand = exchange.reason() == CT_REASON_UNKNOWN_COMMAND;
    return exchange.getErrorIfRejected(isUnknownCommand ? CT_NO_ERROR_CODE : exchange.explanation());
}

// Returns RM_STATUS_OK for an accepted request, and the vendor byte of the reply for a rejected one.
RM_STATUS getVendorByteAsStatus(const CtExchange& exchange)
{
    return exchange.getErrorIfRejected(replaceOkByError(exchange.vendorByte()));
}

// Returns RM_STATUS_OK for an accepted request, and the vendor byte of the reply for a rejected one. If this byte is 0,
// returns RM_STATUS_ERROR_NOT_SUPPORTED for an unknown command, and otherwise RM_STATUS_ERROR.
RM_STATUS getVendorByteOrNotSupported(const CtExchange& exchange)
{
    // If its argument is 0 (CT_NO_ERROR_CODE), getErrorIfRejected() chooses the error by the reason in the reply.
    return exchange.getErrorIfRejected(exchange.vendorByte());
}

// Returns RM_STATUS_OK for an accepted request. For a rejected one, returns the vendor byte of the reply, or
// RM_STATUS_ERROR if this byte contains no error code.
RM_STATUS getVendorByteOrError(const CtExchange& exchange)
{
    return exchange.getStatusFromVendorByte();
}

// Returns RM_STATUS_OK for an accepted request. For a rejected one, returns the status word of the reply, or
// RM_STATUS_ERROR if the reply has none.
RM_STATUS getStatusWordOrError(const CtExchange& exchange)
{
    const bool hasStatusWord = exchange.reason() == CT_REASON_VENDOR;
    return hasStatusWord ? exchange.getStatusFromStatusWord() : getGeneralErrorIfRejected(exchange);
}

// Returns RM_STATUS_OK for an accepted request, and the status word of the reply for a rejected one. Without a status
// word, returns RM_STATUS_ERROR_NOT_SUPPORTED for an unknown command, and otherwise RM_STATUS_ERROR.
RM_STATUS getStatusWordOrNotSupported(const CtExchange& exchange)
{
    return exchange.getStatusFromStatusWord();
}

// Returns the status of a request whose reply must have a GS4 header. The status word of the reply contains the error
// code of a rejected request.
RM_STATUS getGs4StatusWord(const CtExchange& exchange)
{
    // Agents that do not support the request reply with the short GS3 header.
    const CtPreamble preamble = exchange.replyPreamble();
    if (preamble.revision != CT_REVISION_GS4 || !(preamble.options & CT_OPTION_SECURITY))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    return exchange.getStatusFromStatusWord();
}

// Returns RM_STATUS_ERROR_REBOOT_REQUIRED if the agent accepted the request, but the remote host must be restarted. For
// a rejected request, returns the status word of the reply.
RM_STATUS getStatusWordOrRebootRequired(const CtExchange& exchange)
{
    if (exchange.isAccepted() && exchange.reason() == CT_REASON_VENDOR &&
        exchange.vendorByte() == ADAPTER_REBOOT_NEEDED)
        return RM_STATUS_ERROR_REBOOT_REQUIRED;
    return exchange.getStatusFromStatusWord();
}

}  // namespace rule
