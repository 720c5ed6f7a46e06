// How a reply tells the status of its request. Commands differ in where a refusal says why; each way is a rule here.
//
// No rule gives 0 for a reply that is no accept: where the place that it reads holds 0, the status is 1, or 2 as told
// below. "Unknown" is a refusal with the reason that the agent does not know the command. A command with a way of its
// own has its rule, a function of this type, in its file.
#pragma once

#include "rmapi/remote/ct/CtFrame.h"

using ReplyRule = RM_STATUS (*)(const CtExchange& exchange);

namespace rule {

// ---- An accept is 0, and any other reply is ...

RM_STATUS okOrError(const CtExchange& exchange);                 // 1
RM_STATUS explanation(const CtExchange& exchange);           // its explanation byte
RM_STATUS explanationOrUnknown(const CtExchange& exchange);  // the same, but unknown is 2
RM_STATUS vendorByte(const CtExchange& exchange);            // its vendor byte, whatever the reason
RM_STATUS vendorByteOrUnknown(const CtExchange& exchange);   // the same, but unknown without such a byte is 2
RM_STATUS vendorReject(const CtExchange& exchange);          // its vendor byte when the reason is the vendor's, else 1
RM_STATUS statusWord(const CtExchange& exchange);            // its status word when the reason is the vendor's, else 1
RM_STATUS statusWordOrUnknown(const CtExchange& exchange);   // the same, but unknown is 2

// ---- As statusWordOrUnknown, and ...

RM_STATUS gs4StatusWord(const CtExchange& exchange);  // a reply that is not in the form of GS4 is 2, even an accept
RM_STATUS statusWordOrReboot(const CtExchange& exchange);  // an accept that is marked so is 247

// An accept carries its status in the vendor byte; other replies go by this rule.
template <ReplyRule Refusal>
RM_STATUS acceptStatusOr(const CtExchange& exchange)
{
    return exchange.isAccepted() ? exchange.vendorUnique() : Refusal(exchange);
}

}  // namespace rule
