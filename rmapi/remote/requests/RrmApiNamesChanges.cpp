// Requests that read, change and restore the names (WWPN and WWNN) of remote ports.
#include "rmapi/remote/ct/Request.h"
#include "rmapi/remote/requests/RrmApiNames.h"

// Returns the status of a reply to a request below. The explanation byte contains an error code only if the reason in
// the header is CT_REASON_VENDOR.
static RM_STATUS getStatusFromPortNamesReply(const CtExchange& exchange)
{
    return exchange.reason() == CT_REASON_VENDOR ? rule::getExplanationAsStatus(exchange)
                                                 : rule::getGeneralErrorIfRejected(exchange);
}

constexpr RequestStyle NAMES = {.rule = getStatusFromPortNamesReply, .noReplyStatus = RM_STATUS_ERROR};

// Each format lists its style, opcode, request size, reply capacity, and offsets of the port and the host (see
// RequestFormat).
constexpr RequestFormat NAME_CAPABILITY = {NAMES, 0x1F7, 124, 112, {4, 12}};
constexpr RequestFormat READ_NAMES = {NAMES, 0x1F8, CT_REQUEST_SIZE, 128};
constexpr RequestFormat CHANGE_NAMES = {NAMES, 0x1F9, 144, 112, {24, 32}};
constexpr RequestFormat RESTORE_NAMES = {NAMES, 0x1FA, CT_REQUEST_SIZE, 112};

constexpr uint32_t KIND = 4;  // offset of the argument `kind` in the payloads that contain it

// Copies the RM_WWN_STATUS from the reply. The caller must already have sent the request. A refusal with the reason
// CT_REASON_VENDOR also contains this status.
static RM_STATUS readWwnStatusFromReply(Request& request, RM_WWN_STATUS* status)
{
    constexpr uint32_t NAMES_STATUS = 4;  // offset in the payload
    if (request.status() == RM_STATUS_OK)
        return request.markFailedIfNull(status, RM_STATUS_ERROR).readWord(NAMES_STATUS, status);
    ByteReader reply = request.readReplyPayloadFrom(NAMES_STATUS);
    const RM_WWN_STATUS received = reply.u32be();
    if (status && reply.ok() && request.exchange().reason() == CT_REASON_VENDOR)
        *status = received;
    return request.status();
}

// Reads whether the names of a port (WWPN and WWNN) can be changed.
RM_STATUS RRM_GetWWNCapability(HBA_NAME host, HBA_NAME port, uint32_t* capability)
{
    Request request(NAME_CAPABILITY, host, port);
    // Send the request before checking the pointer: if the request fails and the pointer is null, the caller must get
    // the status of the request.
    request.send();
    return request.markFailedIfNull(capability, RM_STATUS_ERROR).readWord(FIRST_FIELD, capability);
}

// Reads one pair of names of a port, a WWPN and a WWNN. `kind` is a value of RM_WwnReadKind. It selects the pair, for
// example the current names or the factory names.
RM_STATUS RRM_ReadWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn,
                      RM_WWN_STATUS* status)
{
    Request request(READ_NAMES, host, port);
    // Send the request before checking the pointers: if the request fails and a pointer is null, the caller must get
    // the status of the request.
    request.writeWord(KIND, kind).send();
    constexpr uint32_t RECEIVED_NAMES = 8;  // offset in the payload
    HBA_NAME names[2];
    request.markFailedUnless(wwpn && wwnn, RM_STATUS_ERROR).readBytes(RECEIVED_NAMES, names, sizeof names);
    if (const RM_STATUS failed = readWwnStatusFromReply(request, status))
        return failed;
    *wwpn = names[0];
    *wwnn = names[1];
    return RM_STATUS_OK;
}

// Changes both names of a port, its WWPN and its WWNN. `kind` is a value of RM_WwnChangeKind, which says whether the
// new names are volatile. The flag WWN_UNCHECKED can be added.
RM_STATUS RRM_ChangeWWN(HBA_NAME host, HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind,
                        RM_WWN_STATUS* status)
{
    constexpr uint32_t WWPN = 8, WWNN = 16;  // offsets in the payload
    Request request(CHANGE_NAMES, host, port);
    // Check the pointer before the request is sent, because a call that fails must not change the names.
    request.markFailedIfNull(status, RM_STATUS_ERROR);
    request.writeWord(KIND, kind).writeName(WWPN, wwpn).writeName(WWNN, wwnn).send();
    return readWwnStatusFromReply(request, status);
}

// Restores the factory names of a port, or removes its volatile names. `kind` is a value of RM_WwnRestoreKind, which
// says which of the two. The flag WWN_UNCHECKED can be added.
RM_STATUS RRM_RestoreWWN(HBA_NAME host, HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status)
{
    Request request(RESTORE_NAMES, host, port);
    request.markFailedIfNull(status, RM_STATUS_ERROR);  // before the request is sent, as in RRM_ChangeWWN()
    request.writeWord(KIND, kind).send();
    return readWwnStatusFromReply(request, status);
}
