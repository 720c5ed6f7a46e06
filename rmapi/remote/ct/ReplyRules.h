// Rules: functions that find the status of a request in its reply. Each command names the rule that reads the error
// code from the right field.
//
// A rule never returns RM_STATUS_OK for a rejected request, even if its error code is 0.
//
// A rule that only one command needs is in the file of this command.
#pragma once

#include "rmapi/remote/ct/CtFrame.h"

using ReplyRule = RM_STATUS (*)(const CtExchange& exchange);

namespace rule {

// ---- Rules that return RM_STATUS_OK if the agent has accepted the request
//
// The comment of each rule says what the rule returns if the agent has rejected the request.

// For a rejected request, returns RM_STATUS_ERROR.
RM_STATUS getGeneralErrorIfRejected(const CtExchange& exchange);
// For a rejected request, returns the explanation byte of the reply.
RM_STATUS getExplanationAsStatus(const CtExchange& exchange);
// For a rejected request, returns RM_STATUS_ERROR_NOT_SUPPORTED if the agent does not support the command, and
// otherwise the explanation byte of the reply.
RM_STATUS getReplyExplanationOrNotSupported(const CtExchange& exchange);
// For a rejected request, returns the vendor byte of the reply.
RM_STATUS getVendorByteAsStatus(const CtExchange& exchange);
// For a rejected request, returns the vendor byte of the reply. If this byte is 0 and the agent does not support the
// command, returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS getVendorByteOrNotSupported(const CtExchange& exchange);
// For a rejected request, returns the vendor byte of the reply if the reason is CT_REASON_VENDOR, and otherwise
// RM_STATUS_ERROR.
RM_STATUS getVendorByteOrError(const CtExchange& exchange);
// For a rejected request, returns the status word of the reply if the reason is CT_REASON_VENDOR, and otherwise
// RM_STATUS_ERROR.
RM_STATUS getStatusWordOrError(const CtExchange& exchange);
// Like getStatusWordOrError(), but returns RM_STATUS_ERROR_NOT_SUPPORTED if the agent does not support the command.
RM_STATUS getStatusWordOrNotSupported(const CtExchange& exchange);

// ---- Rules that can return an error even if the agent has accepted the request

// Like getStatusWordOrNotSupported(), but returns RM_STATUS_ERROR_NOT_SUPPORTED for all replies without a GS4 header.
RM_STATUS getGs4StatusWord(const CtExchange& exchange);
// Like getStatusWordOrNotSupported(), but returns RM_STATUS_ERROR_REBOOT_REQUIRED if the agent has accepted the request
// and reports that the remote host must be restarted.
RM_STATUS getStatusWordOrRebootRequired(const CtExchange& exchange);

// Returns the vendor byte of the reply if the agent has accepted the request. For a rejected request, returns the
// result of the rule in the template argument.
template <ReplyRule RuleForRejected>
RM_STATUS getVendorByteIfAcceptedElse(const CtExchange& exchange)
{
    return exchange.isAccepted() ? exchange.vendorByte() : RuleForRejected(exchange);
}

}  // namespace rule
