// Requests that read, change and restore the names (WWPN and WWNN) of remote ports.
#include "rmapi/remote/ct/Request.h"
#include "rmapi/remote/requests/RrmApiNames.h"

static RM_STATUS checkNamesReply(const CtExchange& exchange)
{
    return exchange.reason() == CT_REASON_VENDOR ? rule::explanation(exchange) : rule::okOrError(exchange);
}

constexpr RequestStyle NAMES = {.rule = checkNamesReply, .noReplyStatus = RM_STATUS_ERROR};
constexpr RequestRow NAME_CAPABILITY = {NAMES, 0x1F7, 124, 112, {4, 12}};
constexpr RequestRow READ_NAMES = {NAMES, 0x1F8, CT_REQUEST_SIZE, 128};
constexpr RequestRow CHANGE_NAMES = {NAMES, 0x1F9, 144, 112, {24, 32}};
constexpr RequestRow RESTORE_NAMES = {NAMES, 0x1FA, CT_REQUEST_SIZE, 112};

// Sends the request, and reads the status of the names. A vendor-specific reject contains this status too, so it is
// also copied after a failure. The pointer is checked only after the request was sent.
static RM_STATUS sendAndReadNamesStatus(Request& request, RM_WWN_STATUS* status)
{
    constexpr uint32_t NAMES_STATUS = 4;
    if (request.send() == RM_STATUS_OK)
        return request.require(status, RM_STATUS_ERROR).readWord(NAMES_STATUS, status);
    ByteReader reply = request.replyAt(NAMES_STATUS);
    const RM_WWN_STATUS received = reply.u32be();
    if (status && reply.ok() && request.exchange().reason() == CT_REASON_VENDOR)
        *status = received;
    return request.status();
}

RM_STATUS RRM_GetWWNCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability)
{
    Request request(NAME_CAPABILITY, host, port);
    request.send();
    return request.require(capability, RM_STATUS_ERROR).readWord(4, capability);
}

RM_STATUS RRM_ReadWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn,
                      RM_WWN_STATUS* status)
{
    Request request(READ_NAMES, host, port);
    request.word(4, kind).send();
    HBA_NAME names[2];
    request.require(wwpn && wwnn, RM_STATUS_ERROR).readBytes(8, names, sizeof names);
    if (const RM_STATUS failed = sendAndReadNamesStatus(request, status))
        return failed;
    *wwpn = names[0];
    *wwnn = names[1];
    return RM_STATUS_OK;
}

RM_STATUS RRM_ChangeWWN(HBA_NAME host, HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind,
                        RM_WWN_STATUS* status)
{
    return sendAndReadNamesStatus(Request(CHANGE_NAMES, host, port).word(4, kind).name(8, wwpn).name(16, wwnn), status);
}

RM_STATUS RRM_RestoreWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status)
{
    return sendAndReadNamesStatus(Request(RESTORE_NAMES, host, port).word(4, kind), status);
}
