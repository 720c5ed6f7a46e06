#include "rmapi/remote/requests/RrmApiParams.h"

#include <algorithm>
#include <cstring>

#include "common/Log.h"
#include "rmapi/config/driver/DriverParams.h"
#include "rmapi/config/port/FwParams.h"
#include "rmapi/remote/ct/Request.h"
#include "rmapi/remote/requests/ExchangeTraces.h"

enum : uint16_t {
    DRIVER_PARAMS = 0x107,
    DRIVER_PARAMS_GLOBAL = 0x108,
    SET_FW_PARAM = 0x18A,
    FW_PARAMS = 0x18B,
};

// ---- Lists

constexpr uint32_t RECORDS_POSITION = 112;  // in a reply, from the beginning of its header

// Finds the records in a reply, where they are in network byte order. *count is the capacity of the caller's list, and
// afterwards the number of records. Returns RM_STATUS_ERROR_BUFFER_TOO_SMALL if the list is too small.
template <typename Record>
static RM_STATUS findDriverParamRecords(const CtExchange& exchange, const Record*& records, uint32_t* count)
{
    if (exchange.replyLength() <= RECORDS_POSITION)
        return RM_STATUS_ERROR_BAD_DATA;
    if (const RM_STATUS failed = rule::getVendorByteAsStatus(exchange))
        return failed;
    const uint32_t receivedSize = exchange.replyLength() - RECORDS_POSITION;  // of all records
    const uint64_t capacityInBytes = uint64_t(*count) * sizeof(Record);
    *count = receivedSize / sizeof(Record);  // also the needed capacity if the list is too small
    if (capacityInBytes < receivedSize)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    if (*count == 0)
        return RM_STATUS_ERROR;
    records = reinterpret_cast<const Record*>(exchange.readReplyFrom(RECORDS_POSITION).take(receivedSize));
    return records ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_DATA;
}

// ---- Firmware

RM_STATUS RRM_GetFwParams(HBA_NAME host, HBA_NAME port, RM_FwParam* params, uint32_t* count)
{
    constexpr uint32_t MAX_PARAMS = (CT_REPLY_SIZE - RECORDS_POSITION) / sizeof(RM_FwParam);
    const uint32_t replySize = RECORDS_POSITION + std::min(*count, MAX_PARAMS) * uint32_t(sizeof(RM_FwParam));
    trace(TRACE_ENTRY, "RRM_GetFwParams:");
    CtExchange exchange(FW_PARAMS, CT_REQUEST_SIZE, replySize, CT_GS3, TRACED_BY_CALLER);
    exchange.writePortAndHost(host, port);
    trace(TRACE_REMOTE, "\nRRM_GetFwParams: Before call IssueMgmtCmd: rSize=%08x", replySize);
    if (const RM_STATUS failed = exchange.send(host, port))
        return failed;
    const RM_FwParam* received = nullptr;
    if (const RM_STATUS failed = findDriverParamRecords(exchange, received, count))
        return failed;
    SwapFwParams(params, received, int(*count));
    return RM_STATUS_OK;
}

RM_STATUS RRM_SetFwParam(HBA_NAME host, HBA_NAME port, RM_FwParam* param)
{
    constexpr uint32_t REQUEST_SIZE = 380, REPLY_SIZE = 116;
    CtExchange exchange(SET_FW_PARAM, REQUEST_SIZE, REPLY_SIZE);
    ByteWriter& payload = exchange.getPayloadWriterAt(FIRST_FIELD);
    payload.raw(port);
    payload.raw(host);
    // The record is sent in the byte order of this host, except for the value.
    RM_FwParam sent = *param;
    storeBe(&sent.value, uint32_t(param->value));
    payload.raw(sent);
    if (const RM_STATUS failed = exchange.send(host, port))
        return failed;

    // Store the received value of `activation`, even if the agent has rejected the request. Agents send this number in
    // little-endian byte order, although all other numbers are big-endian.
    ByteReader reply = exchange.readReplyFrom(CT_GS3_REPLY_DATA);
    const uint32_t activation = reply.u32le();
    if (reply.ok()) {
        param->activation = activation;
        trace(TRACE_REMOTE, "RRM_SetFwParam: Activation requirememt: dynamic=%08x", activation);
    }
    if (exchange.isAccepted())
        return reply.ok() ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_DATA;
    if (exchange.reason() == CT_REASON_UNKNOWN_COMMAND)
        trace(TRACE_REMOTE, "RRM_SetFwParam: Got a reject - not supported on remote host");
    // A reply that neither accepts nor rejects the request is invalid. So its vendor byte is not an error code.
    const RM_STATUS errorCode = exchange.isRejected() ? exchange.vendorByte() : CT_NO_ERROR_CODE;
    return exchange.getErrorIfRejected(errorCode);
}

// Not supported: these statistics can only be read for ports of this host (see RmParams.h).
RM_STATUS RRM_GetCongestStats(HBA_NAME, HBA_NAME, void*, uint32_t*, uint8_t)
{
    trace(TRACE_ENTRY, "RRM_GetCongestStats:");
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// ---- Driver

// Returns true for the parameters that switch authentication on. RRM_GetDriverParams() does not return these
// parameters, because other functions read and change them (see RrmApiDhchap.h).
static bool isAuthenticationParam(const RM_DriverParam& param)
{
    return !strcmp(param.name, "enable-auth") || !strcmp(param.name, "EnableAUTH");
}

// Reads the driver parameters of one port or of the whole host, as the opcode says. *count is the capacity of `params`,
// and afterwards the number of parameters.
static RM_STATUS readDriverParams(uint16_t opcode, const char* callerName, HBA_NAME host, HBA_NAME port,
                                  RM_DriverParam* params, uint32_t* count)
{
    constexpr uint32_t REPLY_SIZE = 21236;  // sufficient for MAX_DRIVER_PARAMS parameters
    CtExchange exchange(opcode, CT_REQUEST_SIZE, REPLY_SIZE, CT_GS3, callerName);
    exchange.writePortAndHost(host, port);
    if (const RM_STATUS failed = exchange.send(host, port))
        return failed;
    const RM_DriverParam* received = nullptr;
    if (const RM_STATUS failed = findDriverParamRecords(exchange, received, count))
        return failed;
    SwapDriverParams(params, received, int(*count));
    // Callers read and change the parameters for authentication with other functions (see RrmApiDhchap.h).
    *count = uint32_t(std::remove_if(params, params + *count, isAuthenticationParam) - params);
    return RM_STATUS_OK;
}

RM_STATUS RRM_GetDriverParams(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count)
{
    return readDriverParams(DRIVER_PARAMS, __func__, host, port, params, count);
}

RM_STATUS RRM_GetDriverParamsGlobal(HBA_NAME host, HBA_NAME port, RM_DriverParam* params, uint32_t* count)
{
    return readDriverParams(DRIVER_PARAMS_GLOBAL, __func__, host, port, params, count);
}

RM_STATUS RRM_SetDriverParam(HBA_NAME host, HBA_NAME port, const char* request, int flags)
{
    // The size is that of a request with an empty text. It already includes the four zero bytes that follow each text.
    // The first of these bytes is the NUL of the text.
    constexpr RequestFormat SET_DRIVER_PARAM = {
        .style = {.rule = rule::getVendorByteOrNotSupported}, .opcode = 0x117, .size = 132, .replyCapacity = 112};
    constexpr uint32_t FLAGS = 4, TEXT = 24;  // offsets in the payload
    const uint32_t length = uint32_t(strlen(request));
    return Request(SET_DRIVER_PARAM.withSize(SET_DRIVER_PARAM.size + length), host, port)
        .writeWord(FLAGS, uint32_t(flags))
        .writeBytes(TEXT, request, length + 1)
        .send();
}
