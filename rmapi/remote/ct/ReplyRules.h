// Finds the status of a request in its reply. If an agent rejects a request, the reply says why, but the place of this
// information depends on the command. So there is a function, called a rule, for each place.
//
// A rule never returns RM_STATUS_OK if the agent has rejected the request: if the reply contains the status 0, the rule
// returns RM_STATUS_ERROR instead.
//
// If a command needs a rule that no other command uses, the rule is in the file of the command.
#pragma once

#include "rmapi/remote/ct/CtFrame.h"

using ReplyRule = RM_STATUS (*)(const CtExchange& exchange);

namespace rule {

// All rules return RM_STATUS_OK if the agent has accepted the request, unless their comment says otherwise. The
// comments say what the rules return if the agent has rejected the request.

// Returns RM_STATUS_ERROR.
RM_STATUS okOrError(const CtExchange& exchange);
// Returns the explanation byte of the reply.
RM_STATUS explanation(const CtExchange& exchange);
// Returns RM_STATUS_ERROR_NOT_SUPPORTED if the agent does not support the command, and otherwise the explanation byte.
RM_STATUS explanationOrUnknown(const CtExchange& exchange);
// Returns the vendor byte of the reply.
RM_STATUS vendorByte(const CtExchange& exchange);
// Returns the vendor byte. If this byte is 0 and the agent does not support the command, returns
// RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS vendorByteOrUnknown(const CtExchange& exchange);
// Returns the vendor byte if the reason is CT_REASON_VENDOR, and otherwise RM_STATUS_ERROR.
RM_STATUS vendorReject(const CtExchange& exchange);
// Returns the status word behind the header if the reason is CT_REASON_VENDOR, and otherwise RM_STATUS_ERROR.
RM_STATUS statusWord(const CtExchange& exchange);
// Like statusWord(), but returns RM_STATUS_ERROR_NOT_SUPPORTED if the agent does not support the command.
RM_STATUS statusWordOrUnknown(const CtExchange& exchange);

// Like statusWordOrUnknown(). Also returns RM_STATUS_ERROR_NOT_SUPPORTED if the reply has no GS4 header, even if the
// agent has accepted the request.
RM_STATUS gs4StatusWord(const CtExchange& exchange);
// Like statusWordOrUnknown(). Returns RM_STATUS_ERROR_REBOOT_REQUIRED if the agent has accepted the request, but the
// remote host must be restarted.
RM_STATUS statusWordOrReboot(const CtExchange& exchange);

// Returns the vendor byte of the reply if the agent has accepted the request. Otherwise, uses another rule.
template <ReplyRule Refusal>
RM_STATUS acceptStatusOr(const CtExchange& exchange)
{
    return exchange.isAccepted() ? exchange.vendorUnique() : Refusal(exchange);
}

}  // namespace rule
