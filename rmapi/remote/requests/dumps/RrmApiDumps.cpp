// Requests that make another host write a dump or a firmware log.
#include "rmapi/remote/requests/dumps/RrmApiDumps.h"

#include "rmapi/remote/ct/Request.h"

constexpr RequestStyle DUMPS = {.rule = rule::acceptStatusOr<rule::vendorByte>};
constexpr RequestStyle LOG = {.rule = rule::acceptStatusOr<rule::vendorReject>, .noReplyStatus = RM_STATUS_ERROR};
constexpr RequestStyle LOG_FILE = {
    .rule = rule::acceptStatusOr<rule::statusWord>, .type = CT_GS4, .noReplyStatus = RM_STATUS_ERROR};

constexpr RequestRow GENERATE = {DUMPS, 0x11B, CT_REQUEST_SIZE, 108, {}, 30};
constexpr RequestRow SET_CAPTURE = {LOG, 0x770, CT_REQUEST_SIZE, 112};
constexpr RequestRow SAVE_LOG = {LOG_FILE, 0x771, 264, 248};
constexpr RequestRow GET_CAPTURE = {LOG, 0x772, CT_REQUEST_SIZE, 112};

// ---- Dumps

RM_STATUS RRM_GenerateDump(HBA_NAME host, HBA_NAME port)
{
    return Request(GENERATE, host, port).send();
}

RM_STATUS RRM_GenerateEfdDump(HBA_NAME host, HBA_NAME port, uint32_t mode, uint32_t)
{
    constexpr uint32_t EFD = 0xEFD00000;
    return Request(GENERATE, host, port).word(4, EFD | uint8_t(mode)).send();
}

RM_STATUS RRM_GenerateCoreDump(HBA_NAME, HBA_NAME, const char*)
{
    return RM_STATUS_ERROR_LOCAL_ONLY;
}

// ---- The firmware log

RM_STATUS RRM_SetFWLog(HBA_NAME host, HBA_NAME port, uint8_t enable, uint8_t level)
{
    return Request(SET_CAPTURE, host, port).byte(4, enable).byte(5, level).send();
}

RM_STATUS RRM_GetFWLog(HBA_NAME host, HBA_NAME port)
{
    return Request(SAVE_LOG, host, port).send();
}

// An accept has both values, whatever status it tells.
RM_STATUS RRM_GetFWLogConfig(HBA_NAME host, HBA_NAME port, uint8_t* state, uint8_t* level)
{
    Request request(GET_CAPTURE, host, port);
    const RM_STATUS status = request.bytes(4, state, 1).bytes(5, level, 1).send();
    const uint8_t* told = request.hasReply() && request.exchange().isAccepted() ? request.replyAt(4).take(2) : nullptr;
    if (!told)
        return status ? status : RM_STATUS_ERROR_BAD_DATA;
    *state = told[0];
    *level = told[1];
    return status;
}
