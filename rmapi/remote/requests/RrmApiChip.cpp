#include "rmapi/remote/requests/RrmApiChip.h"

#include <algorithm>

#include "rmapi/fcoechip/ChipSettings.h"
#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/requests/RrmApiFirmware.h"
#include "rmapi/remote/requests/SelectorRequest.h"

// ---- Parameters, tests and firmware

constexpr RequestFormat GET_CHIP_PARAMS = [] {
    RequestFormat format = selector::makeSelectorFormat(0x10E, CT_REPLY_SIZE);
    // This trace line contains an old name of the function, because texts in the log must not change. "%.0s" skips the
    // current name, which is the first argument.
    format.style.traceFormats.after = "%.0sRRM_GetSaxtarParams: After call IssueMgmtCmd: rmStatus=%08x, rSize=%08x";
    return format;
}();
constexpr RequestFormat SET_CHIP_PARAM = selector::makeSelectorFormat(0x11C, selector::HEAD_SIZE);
constexpr RequestFormat RUN_CHIP_TEST = selector::makeSelectorFormat(0x12A, selector::HEAD_SIZE);

// Reads the parameters of the FCoE chip.
RM_STATUS RRM_GetZozoviParams(HBA_NAME host, HBA_NAME port, ZozoviParams* params)
{
    return Request(GET_CHIP_PARAMS, host, port).readRecord(selector::RECORD, params, CRM_XfrZozoviParams);
}

// Changes one parameter of the FCoE chip.
RM_STATUS RRM_SetZozoviParam(HBA_NAME host, HBA_NAME port, uint32_t parameter, uint32_t value)
{
    return Request(SET_CHIP_PARAM, host, port)
        .writeWord(selector::SELECTOR, parameter)
        .writeWord(selector::VALUE, value)
        .send();
}

// Runs a command of the maintenance console of the FCoE chip. `test` is the number of the command.
RM_STATUS RRM_ZozoviTest(HBA_NAME host, HBA_NAME port, uint32_t test)
{
    return Request(RUN_CHIP_TEST, host, port).writeWord(selector::SELECTOR, test).send();
}

// Downloads firmware to the FCoE chip.
RM_STATUS RRM_ZozoviDownload(HBA_NAME host, HBA_NAME port, const char* name, uint32_t flags)
{
    // The reply to this download may take longer than usual. But at present, SetOOBTimeout() has no effect (see
    // CtFrame.h), so the usual time limit applies.
    constexpr uint32_t DOWNLOAD_SECONDS = 60;
    const uint32_t previousTimeout = GetOOBTimeout();
    SetOOBTimeout(DOWNLOAD_SECONDS);
    const RM_STATUS status = RRM_DownloadFirmware(host, port, name, flags);
    SetOOBTimeout(previousTimeout);
    return status;
}

// ---- DCB and FIP

// Returns the status of a reply. If the agent does not support the request, this is always
// RM_STATUS_ERROR_NOT_SUPPORTED. For all other refusals, the vendor byte of the header contains the error code.
static RM_STATUS getStatusFromDcbReply(const CtExchange& exchange)
{
    const bool isUnknown = !exchange.isAccepted() && exchange.reason() == CT_REASON_UNKNOWN_COMMAND;
    return isUnknown ? RM_STATUS_ERROR_NOT_SUPPORTED : rule::getVendorByteAsStatus(exchange);
}

constexpr RequestStyle DCB = {.rule = getStatusFromDcbReply};
constexpr NameOffsets NAMES = {4, 12};
constexpr uint32_t SENT_RECORD_OFFSET = 20, RECEIVED_RECORD_OFFSET = 4;  // offsets in the payload

// Each format lists its style, opcode, request size, reply capacity, and offsets of the port and the host (see
// RequestFormat). RRM_GetFcfList() adds the size of the entries to the reply capacity of GET_FCFS.
constexpr RequestFormat GET_ADDITIONAL = {DCB, 0x134, 128, 124, NAMES};
constexpr RequestFormat GET_ETS = {DCB, 0x135, 124, 188, NAMES};
constexpr RequestFormat SET_ETS = {DCB, 0x136, 148, 112, NAMES};
constexpr RequestFormat GET_FIP = {DCB, 0x137, 124, 144, NAMES};
constexpr RequestFormat SET_FIP = {DCB, 0x138, 160, 112, NAMES};
constexpr RequestFormat GET_FCFS = {DCB, 0x139, 128, 116, NAMES};

// The sizes of the records as they are sent, without padding. FIP_SIZE is the longer of two forms.
constexpr size_t ADDITIONAL_SIZE = 12, ETS_SIZE = 20, ETS_INFO_SIZE = 80, FIP_SIZE = 27;
constexpr size_t FCF_HEAD_SIZE = 8, FCF_SIZE = 42;

// Reads two settings of the FCoE chip: whether priority flow control is enabled, and the mode of DCBX.
RM_STATUS RRM_CEE_GetAddlParams(HBA_NAME host, HBA_NAME port, RM_CEE_ADDL_PARAMS* params)
{
    Request request(GET_ADDITIONAL, host, port);
    if (const uint8_t* wire =
            request.markFailedIfNull(params).findReplyBytes(RECEIVED_RECORD_OFFSET, ADDITIONAL_SIZE)) {
        UnpackAddlCeeParams(wire, params);
        params->version = byteSwap(params->version);  // agents send this number in the wrong byte order
    }
    return request.status();
}

// Reads the priority groups (PGs) of the FCoE chip, and the share of the bandwidth that each group has.
RM_STATUS RRM_GetEtsPgInfo(HBA_NAME host, HBA_NAME port, RM_ETS_PG_INFO* info)
{
    constexpr size_t MAY_BE_MISSING = 4;  // some agents leave out the last 4 bytes, which are always 0
    Request request(GET_ETS, host, port);
    if (const uint8_t* received =
            request.markFailedIfNull(info).findReplyBytes(RECEIVED_RECORD_OFFSET, ETS_INFO_SIZE - MAY_BE_MISSING)) {
        uint8_t wire[ETS_INFO_SIZE] = {};
        std::copy_n(received, std::min(sizeof wire, request.readReplyPayloadFrom(RECEIVED_RECORD_OFFSET).remaining()),
                    wire);
        UnpackEtsGetPgInfo(wire, info);
    }
    return request.status();
}

// Changes the priority groups (PGs) of the FCoE chip, and their shares of the bandwidth.
RM_STATUS RRM_SetEtsPgInfo(HBA_NAME host, HBA_NAME port, const RM_ETS_PG* groups)
{
    uint8_t wire[ETS_SIZE] = {};
    if (groups)
        PackEtsPg(groups, wire);
    return Request(SET_ETS, host, port)
        .markFailedIfNull(groups)
        .writeBytes(SENT_RECORD_OFFSET, wire, sizeof wire)
        .send();
}

RM_STATUS RRM_GetFcoeFipParams(HBA_NAME host, HBA_NAME port, RM_CHIP_FIP_PARAMS* params)
{
    Request request(GET_FIP, host, port);
    // The packed fields are shorter than the struct. But agents send unused bytes after the fields, so that a complete
    // reply always has at least the size of the struct.
    if (const uint8_t* wire = request.markFailedIfNull(params).findReplyBytes(RECEIVED_RECORD_OFFSET, sizeof *params))
        UnpackFCoEFIPParams(wire, params);
    return request.status();
}

// Changes the settings with which the FCoE chip searches for forwarders (FIP).
RM_STATUS RRM_SetFcoeFipParams(HBA_NAME host, HBA_NAME port, const RM_CHIP_FIP_PARAMS* params)
{
    uint8_t wire[FIP_SIZE] = {};
    if (params)
        PackFCoEFIPParams(params, wire);
    return Request(SET_FIP, host, port)
        .markFailedIfNull(params)
        .writeBytes(SENT_RECORD_OFFSET, wire, sizeof wire)
        .send();
}

// Lists the FCoE forwarders (FCFs) that the chip has found.
RM_STATUS RRM_GetFcfList(HBA_NAME host, HBA_NAME port, RM_CHIP_FCF_LIST* list)
{
    constexpr uint32_t SIZE_WITHOUT_ENTRIES = GET_FCFS.replyCapacity;
    constexpr uint32_t MAX_ENTRIES = (CT_REPLY_SIZE - SIZE_WITHOUT_ENTRIES) / FCF_SIZE;
    const uint32_t capacity = list ? list->count : 0;
    const uint32_t replySize = SIZE_WITHOUT_ENTRIES + std::min(capacity, MAX_ENTRIES) * FCF_SIZE;
    Request request(GET_FCFS.withReplyCapacity(replySize), host, port);
    // readWord() sends the request, and reads the number of forwarders from the reply.
    uint32_t count = 0;
    if (const RM_STATUS failed = request.markFailedUnless(list && capacity <= MAX_ENTRIES)
                                     .writeWord(SENT_RECORD_OFFSET, capacity)
                                     .readWord(RECEIVED_RECORD_OFFSET, &count))
        return failed;
    if (count > capacity) {
        list->count = count;
        return RM_STATUS_ERROR_MORE_DATA;
    }
    if (const uint8_t* wire = request.findReplyBytes(RECEIVED_RECORD_OFFSET, FCF_HEAD_SIZE + count * FCF_SIZE))
        UnpackFcfList(wire, list);
    return request.status();
}
