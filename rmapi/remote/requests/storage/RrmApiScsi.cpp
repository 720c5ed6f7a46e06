#include "rmapi/remote/requests/storage/RrmApiScsi.h"

#include <optional>

#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/Pages.h"
#include "rmapi/remote/ct/Request.h"
#include "rmapi/storage/Luns.h"

// ---- The mapping of LUNs to devices

// Returns the status of the reply to RRM_GetFcpTargetMapping(). For a rejected request, this is one of three error
// codes that concern the port, or RM_STATUS_ERROR.
static RM_STATUS getStatusFromTargetMappingReply(const CtExchange& exchange)
{
    const RM_STATUS status = exchange.vendorByte();
    const bool isExpected = status == RM_STATUS_ERROR_WWN_FORMAT || status == RM_STATUS_ERROR_TARGET_MODE ||
                            status == RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    return exchange.getErrorIfRejected(isExpected ? status : RM_STATUS_ERROR);
}

constexpr PagedListFormat TARGET_MAPPING = {.opcode = 0x161,
                                            .getCountReplyStatus = getStatusFromTargetMappingReply,
                                            .brokenEntryText = "\nSwapGftmData: Bad Buffer Length. Aborting"};

RM_STATUS RRM_GetFcpTargetMapping(HBA_NAME host, HBA_NAME port, RM_FcpTargetMapping* mapping)
{
    if (!mapping)
        return RM_STATUS_ERROR_NULL_BUFFER;
    // SwapRcvdGftmData() converts the entries. "Gftm" stands for "get FCP target mapping".
    return readPagedList(TARGET_MAPPING, {host, port}, mapping, SwapRcvdGftmData);
}

// ---- SCSI commands
//
// The reply contains the data that the target has returned. If the target reports a check condition, the reply contains
// the sense data instead.

namespace {

// Returns the status of a reply. RM_STATUS_ERROR_CHECK_CONDITION means that the reply contains sense data.
RM_STATUS getStatusFromScsiReply(const CtExchange& exchange)
{
    constexpr uint8_t CHECK_CONDITION = 0x11;
    if (exchange.replyLength() <= CT_GS3_REPLY_DATA)
        return RM_STATUS_ERROR_BAD_DATA;
    const bool hasSenseData = exchange.vendorByte() == CHECK_CONDITION;
    return exchange.getErrorIfRejected(hasSenseData ? RM_STATUS_ERROR_CHECK_CONDITION : RM_STATUS_ERROR);
}

// Like getStatusFromScsiReply(), but returns RM_STATUS_ERROR_CHECK_CONDITION only if the reason in the header is
// CT_REASON_VENDOR and the explanation byte is 0.
RM_STATUS getStatusFromScsiReplyCheckingReason(const CtExchange& exchange)
{
    const RM_STATUS status = getStatusFromScsiReply(exchange);
    const bool mayBeCheckCondition =
        exchange.isRejected() && exchange.reason() == CT_REASON_VENDOR && exchange.explanation() == 0;
    return status == RM_STATUS_ERROR_CHECK_CONDITION && !mayBeCheckCondition ? RM_STATUS_ERROR : status;
}

// A SCSI command, and the request that makes a remote host send it.
struct Command {
    RequestFormat format;
    ScsiData dataKind;
    uint32_t minResponseSize;
    // If the data do not fit into the caller's buffer, this library copies only their beginning, and returns this
    // status.
    RM_STATUS statusIfDataCut = RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    // If sense data are too long for their buffer, true means that their beginning is copied, with
    // RM_STATUS_ERROR_BUFFER_TOO_SMALL. False means that nothing is copied, with RM_STATUS_ERROR.
    bool maySenseBeCut = true;
};

constexpr RequestStyle ANY = {.rule = getStatusFromScsiReply}, STRICT = {.rule = getStatusFromScsiReplyCheckingReason};
constexpr uint32_t SHORT_REPLY = CT_GS3_REPLY_DATA + 255;

// REPORT_LUNS succeeds even if the list does not fit into the buffer. The length at the beginning of the list shows the
// caller that LUNs are missing.
constexpr Command REPORT_LUNS = {{ANY, 0x162, 136}, ScsiData::LunList, SCSI_LUN_LIST_LENGTH_SIZE, RM_STATUS_OK, false};
constexpr Command INQUIRY = {{STRICT, 0x163, 144, SHORT_REPLY, {16, 24}}, ScsiData::Inquiry, SCSI_INQUIRY_SIZE};
constexpr Command CAPACITY = {{STRICT, 0x164, 144, SHORT_REPLY, {16, 24}}, ScsiData::Capacity, sizeof(LunCapacity)};
constexpr Command VIRTUAL_REPORT_LUNS = {{ANY, 0x165, 144}, ScsiData::LunList, SCSI_LUN_LIST_LENGTH_SIZE};
constexpr Command VIRTUAL_INQUIRY = {{ANY, 0x166, 152, SHORT_REPLY, {16, 24}}, ScsiData::Inquiry, SCSI_INQUIRY_SIZE};
constexpr Command VIRTUAL_CAPACITY = {
    {ANY, 0x167, 152, SHORT_REPLY, {16, 24}}, ScsiData::Capacity, sizeof(LunCapacity)};

struct Destination {
    HBA_NAME host;
    HBA_NAME port;
    std::optional<HBA_NAME> virtualPort;
    HBA_NAME target;
    std::optional<uint64_t> lun;  // empty if the command reads the list of all LUNs
};

constexpr std::optional<HBA_NAME> NO_VIRTUAL_PORT;
constexpr std::optional<uint64_t> ALL_LUNS;

// Returns the data in the reply. If the reply did not fit into its buffer, the end of the data is missing. Then the
// received length is less than the whole length.
ReceivedScsiData getReceivedScsiData(const Request& request)
{
    ByteReader data = request.readReplyPayloadFrom(FIRST_FIELD);
    const size_t arrived = data.remaining();
    return {data.take(arrived), arrived, request.exchange().replyLength() - CT_GS3_REPLY_DATA};
}

// Sends a SCSI command through the agent. If the command succeeds, copies the data to `response`. If the target reports
// a check condition, copies the sense data to `sense`.
RM_STATUS sendScsiCommand(const Command& command, const Destination& to, const ScsiBuffer& response,
                          const ScsiBuffer& sense, const char* callerName = __builtin_FUNCTION())
{
    Request request(command.format, to.host, to.port, callerName);
    if (const RM_STATUS failed =
            checkScsiBuffers(response.bytes, response.size, command.minResponseSize, sense.bytes, sense.size))
        return failed;
    constexpr uint32_t LUN = 8;  // offset in the payload
    const uint32_t offsetAfterHost = command.format.nameOffsets.host + sizeof(HBA_NAME);
    if (to.lun)
        request.writeBytes(LUN, &*to.lun, sizeof *to.lun);
    // The name of the target follows that of the host, or that of the virtual port if there is one.
    if (to.virtualPort)
        request.writeName(offsetAfterHost, *to.virtualPort);
    const uint32_t targetOffset = offsetAfterHost + (to.virtualPort ? sizeof(HBA_NAME) : 0);
    const RM_STATUS status = request.writeName(targetOffset, to.target).send();

    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_CHECK_CONDITION)
        return status;
    const ReceivedScsiData received = getReceivedScsiData(request);
    if (status == RM_STATUS_OK)
        return copyScsiReplyToBuffer(command.dataKind, received, response, status, command.statusIfDataCut);
    // The reply contains sense data.
    if (received.length > sense.size && !command.maySenseBeCut)
        return RM_STATUS_ERROR;
    return copyScsiReplyToBuffer(ScsiData::Sense, received, sense, status);
}

}  // namespace

RM_STATUS RRM_ScsiInquiry(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t lun, void* response, uint32_t size,
                          void* sense, uint32_t senseSize)
{
    return sendScsiCommand(INQUIRY, {host, port, NO_VIRTUAL_PORT, target, lun}, {response, size}, {sense, senseSize});
}

RM_STATUS RRM_ScsiReadCapacity(HBA_NAME host, HBA_NAME port, HBA_NAME target, uint64_t lun, void* response,
                               uint32_t size, void* sense, uint32_t senseSize)
{
    return sendScsiCommand(CAPACITY, {host, port, NO_VIRTUAL_PORT, target, lun}, {response, size}, {sense, senseSize});
}

RM_STATUS RRM_ScsiReportLUNs(HBA_NAME host, HBA_NAME port, HBA_NAME target, void* response, int32_t size, void* sense,
                             uint32_t senseSize)
{
    return sendScsiCommand(REPORT_LUNS, {host, port, NO_VIRTUAL_PORT, target, ALL_LUNS},
                           {response, convertNegativeSizeToZero(size)}, {sense, senseSize});
}

RM_STATUS RRM_VpScsiInquiry(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t lun,
                            void* response, uint32_t size, void* sense, uint32_t senseSize)
{
    return sendScsiCommand(VIRTUAL_INQUIRY, {host, port, virtualPort, target, lun}, {response, size},
                           {sense, senseSize});
}

RM_STATUS RRM_VpScsiReadCapacity(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t lun,
                                 void* response, uint32_t size, void* sense, uint32_t senseSize)
{
    return sendScsiCommand(VIRTUAL_CAPACITY, {host, port, virtualPort, target, lun}, {response, size},
                           {sense, senseSize});
}

RM_STATUS RRM_VpScsiReportLUNs(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, void* response,
                               int32_t size, void* sense, uint32_t senseSize)
{
    return sendScsiCommand(VIRTUAL_REPORT_LUNS, {host, port, virtualPort, target, ALL_LUNS},
                           {response, convertNegativeSizeToZero(size)}, {sense, senseSize});
}
