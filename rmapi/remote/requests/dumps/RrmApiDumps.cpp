// Requests that make a remote host write a dump or a firmware log.
#include "rmapi/remote/requests/dumps/RrmApiDumps.h"

#include "rmapi/remote/ct/Request.h"

constexpr RequestStyle DUMPS = {.rule = rule::getVendorByteIfAcceptedElse<rule::getVendorByteOrNotSupported>};
constexpr RequestStyle LOG = {.rule = rule::getVendorByteIfAcceptedElse<rule::getVendorByteOrError>,
                              .noReplyStatus = RM_STATUS_ERROR};
constexpr RequestStyle LOG_FILE = {.rule = rule::getVendorByteIfAcceptedElse<rule::getStatusWordOrError>,
                                   .type = CT_GS4,
                                   .noReplyStatus = RM_STATUS_ERROR};

// Each format lists its style, opcode, request size, reply capacity, offsets of the port and the host, and timeout in
// seconds (see RequestFormat).
constexpr RequestFormat GENERATE = {DUMPS, 0x11B, CT_REQUEST_SIZE, 108, {}, 30};
constexpr RequestFormat SET_CAPTURE = {LOG, 0x770, CT_REQUEST_SIZE, 112};
constexpr RequestFormat SAVE_LOG = {LOG_FILE, 0x771, 264, 248};
constexpr RequestFormat GET_CAPTURE = {LOG, 0x772, CT_REQUEST_SIZE, 112};

// ---- Dumps

RM_STATUS RRM_GenerateDump(HBA_NAME host, HBA_NAME port)
{
    return Request(GENERATE, host, port).send();
}

// An EFD dump contains the log of a converged adapter's processor.
RM_STATUS RRM_GenerateEfdDump(HBA_NAME host, HBA_NAME port, uint32_t mode, uint32_t /* unused */)
{
    constexpr uint32_t KIND = 4;          // offset in the payload
    constexpr uint32_t EFD = 0xEFD00000;  // this flag requests an EFD dump, and not a normal dump
    return Request(GENERATE, host, port).writeWord(KIND, EFD | uint8_t(mode)).send();
}

// Not supported: core dumps can only be written on this host (see RmDiag.h).
RM_STATUS RRM_GenerateCoreDump(HBA_NAME, HBA_NAME, const char*)
{
    return RM_STATUS_ERROR_LOCAL_ONLY;
}

// ---- The firmware log

constexpr uint32_t LOG_STATE = 4, LOG_LEVEL = 5;  // offsets in the payload of requests and replies

// Starts or stops the capture of the firmware log.
RM_STATUS RRM_SetFWLog(HBA_NAME host, HBA_NAME port, uint8_t enable, uint8_t level)
{
    return Request(SET_CAPTURE, host, port).writeByte(LOG_STATE, enable).writeByte(LOG_LEVEL, level).send();
}

// Makes the remote host write the firmware log to a file in its own dump directory. RRM_GetDumpFile() can copy this
// file.
RM_STATUS RRM_GetFWLog(HBA_NAME host, HBA_NAME port)
{
    return Request(SAVE_LOG, host, port).send();
}

// Reads whether a capture of the firmware log is running, and its level.
//
// The agent can accept the request, but report an error in the reply. Such a reply also contains both values.
RM_STATUS RRM_GetFWLogConfig(HBA_NAME host, HBA_NAME port, uint8_t* state, uint8_t* level)
{
    Request request(GET_CAPTURE, host, port);
    // This request has the same fields as the request of RRM_SetFWLog(). So it also contains the caller's values.
    const RM_STATUS status = request.writeBytes(LOG_STATE, state, 1).writeBytes(LOG_LEVEL, level, 1).send();
    const bool isAccepted = request.hasReply() && request.exchange().isAccepted();
    const uint8_t* received = isAccepted ? request.readReplyPayloadFrom(LOG_STATE).take(2) : nullptr;
    if (!received)
        return status ? status : RM_STATUS_ERROR_BAD_DATA;
    *state = received[0];
    *level = received[1];
    return status;
}
