// Sends SCSI commands to targets and LUNs: through the HBA API or, for virtual ports and for READ CAPACITY(16), through
// the driver library.
#include <algorithm>
#include <cstring>
#include <memory>
#include <string>

#include "common/Bytes.h"
#include "common/HexText.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/storage/Luns.h"

RM_STATUS checkScsiBuffers(const void* data, uint32_t size, uint32_t minSize, const void* sense, uint32_t senseSize)
{
    if (!data || !sense)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return size < minSize || senseSize < SCSI_SENSE_SIZE ? RM_STATUS_ERROR_BUFFER_TOO_SMALL : RM_STATUS_OK;
}

// READ CAPACITY(10) returns only the fields before lastBlock64.
static constexpr uint32_t SHORT_CAPACITY_SIZE = offsetof(LunCapacity, lastBlock64);

// A list of LUNs begins with its length. If the buffer is large enough for this length, the caller reads all LUNs from
// it. So all of them must have arrived.
static bool isLunListIncomplete(const ReceivedScsiData& reply, uint32_t bufferSize)
{
    ByteReader data(reply.bytes, reply.receivedLength);
    const uint64_t listSize = uint64_t{data.u32be()} + SCSI_LUN_LIST_HEADER_SIZE;
    return !data.ok() || (listSize <= bufferSize && reply.receivedLength < listSize);
}

static bool isCapacityIncomplete(const ReceivedScsiData& reply)
{
    ByteReader data(reply.bytes, reply.receivedLength);
    const uint32_t lastBlock = data.u32be();
    const uint32_t blockLength = data.u32be();
    if (blockLength == 0)  // no disk has blocks of 0 bytes, so this number did not arrive
        return true;
    // The short reply to READ CAPACITY(10) contains only these two numbers. A longer reply must also contain the number
    // of the last block with 64 bits, if it needs them.
    const bool isLongReply = reply.receivedLength > SHORT_CAPACITY_SIZE;
    return isLongReply && lastBlock == LAST_BLOCK_NEEDS_64_BITS && reply.receivedLength < sizeof(LunCapacity);
}

// Returns true if data are missing although the caller's buffer has space for them. The caller could not detect such a
// loss by itself.
static bool isReplyIncomplete(ScsiData kind, const ReceivedScsiData& reply, uint32_t bufferSize)
{
    const size_t sentLength = reply.length;
    if (reply.receivedLength == 0 || (sentLength <= bufferSize && reply.receivedLength < sentLength))
        return true;
    if (kind == ScsiData::LunList)
        return isLunListIncomplete(reply, bufferSize);
    return kind == ScsiData::Capacity && isCapacityIncomplete(reply);
}

// Copies a reply to the buffer of the caller. Returns fullStatus if the buffer is large enough for the whole reply, and
// truncatedStatus if it is not.
RM_STATUS copyScsiReplyToBuffer(ScsiData kind, const ReceivedScsiData& reply, const ScsiBuffer& buffer,
                                RM_STATUS fullStatus, RM_STATUS truncatedStatus)
{
    if (isReplyIncomplete(kind, reply, buffer.size))
        return RM_STATUS_ERROR_BAD_DATA;
    const size_t size = std::min<size_t>(reply.receivedLength, buffer.size);
    memmove(buffer.bytes, reply.bytes, size);
    // A list of LUNs begins with its length, so the caller ignores the bytes after it. After other data, the rest of
    // the buffer is filled with zeros.
    if (kind != ScsiData::LunList)
        memset(static_cast<uint8_t*>(buffer.bytes) + size, 0, buffer.size - size);
    return reply.length <= buffer.size ? fullStatus : truncatedStatus;
}

static RM_STATUS checkPortAndBuffers(const HBA_NAME& port, const void* data, uint32_t size, uint32_t minSize,
                                     const void* sense, uint32_t senseSize)
{
    if (IsTargetModeUsingWWN(&port))
        return RM_STATUS_ERROR_TARGET_MODE;
    return checkScsiBuffers(data, size, minSize, sense, senseSize);
}

// ---- Through the HBA API

// The HBA API does not report how many bytes it received. So this value is written to one byte of the buffer before the
// command. If the byte has not changed after the command, the reply did not arrive. No real reply contains 0xFF there:
// - After INQUIRY, it is the first byte, which contains the type of the device.
// - After READ CAPACITY(10), it is the last byte of the block length, which is never odd.
static constexpr uint8_t UNTOUCHED = 0xFF;

// Describes a reply for copyScsiReplyToBuffer(). `receivedLength` is 0 if there is no reply. It is not known how many
// bytes the target has sent, so assume that none were lost.
static ReceivedScsiData makeReceivedScsiData(const void* bytes, size_t receivedLength)
{
    return {.bytes = bytes, .receivedLength = receivedLength, .length = receivedLength};
}

// Returns the status for a command that failed. After a check condition, copies the sense data to the caller.
static RM_STATUS convertFailureAndCopySenseData(HBA_STATUS status, const uint8_t (&sense)[MAX_SENSE_SIZE],
                                                void* callersSense, uint32_t size)
{
    if (status != HBA_STATUS_SCSI_CHECK_CONDITION)
        return status;
    memcpy(callersSense, sense, std::min(size, MAX_SENSE_SIZE));
    return RM_STATUS_ERROR_CHECK_CONDITION;
}

RM_STATUS GetScsiInquiry(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, void* response, uint32_t length, void* sense,
                         uint32_t senseLength)
{
    if (const RM_STATUS failed = checkPortAndBuffers(port, response, length, SCSI_INQUIRY_SIZE, sense, senseLength))
        return failed;
    const LocalAdapterHandle adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    constexpr uint8_t STANDARD_DATA = 0, NO_PAGE = 0;  // arguments of INQUIRY
    uint8_t data[SCSI_INQUIRY_SIZE] = {UNTOUCHED};
    uint8_t senseData[MAX_SENSE_SIZE] = {};
    const HBA_STATUS status = HBA_SendScsiInquiry(adapter.handle(), toHbaWwn(target), fcpLun, STANDARD_DATA, NO_PAGE,
                                                  data, sizeof data, senseData, sizeof senseData);
    if (status != HBA_STATUS_OK)
        return convertFailureAndCopySenseData(status, senseData, sense, senseLength);
    // The HBA API does not report how many bytes have arrived. But a reply would have changed the first byte.
    const size_t arrived = data[0] == UNTOUCHED ? 0 : sizeof data;
    return copyScsiReplyToBuffer(ScsiData::Inquiry, makeReceivedScsiData(data, arrived), {response, length});
}

RM_STATUS GetScsiReadCapacity(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, LunCapacity* capacity, uint32_t length,
                              void* sense, uint32_t senseLength)
{
    if (const RM_STATUS failed = checkPortAndBuffers(port, capacity, length, sizeof *capacity, sense, senseLength))
        return failed;
    const LocalAdapterHandle adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    uint8_t data[32] = {};  // only the first SHORT_CAPACITY_SIZE bytes are used
    // The HBA API does not report how many bytes have arrived. But a reply changes the last byte.
    uint8_t& lastByte = data[SHORT_CAPACITY_SIZE - 1];
    lastByte = UNTOUCHED;
    uint8_t senseData[MAX_SENSE_SIZE] = {};
    const HBA_STATUS status = HBA_SendReadCapacity(adapter.handle(), toHbaWwn(target), fcpLun, data, sizeof data,
                                                   senseData, sizeof senseData);
    if (status != HBA_STATUS_OK)
        return convertFailureAndCopySenseData(status, senseData, sense, senseLength);
    const size_t arrived = lastByte == UNTOUCHED ? 0 : SHORT_CAPACITY_SIZE;
    if (const RM_STATUS failed = copyScsiReplyToBuffer(ScsiData::Capacity, makeReceivedScsiData(data, arrived),
                                                       {capacity, sizeof *capacity}))
        return failed;
    // The number of the last block needs 64 bits, which only the next command returns. If this command fails, the
    // capacity does not change.
    if (capacity->lastBlock == LAST_BLOCK_NEEDS_64_BITS)
        GetExtScsiReadCapacity(port, target, fcpLun, capacity, sizeof *capacity, senseData, sizeof senseData);
    return RM_STATUS_OK;
}

static constexpr uint32_t MAX_LUN_LIST_SIZE = 16384;  // in bytes: the header and 2047 LUNs

// Fills the buffer `list` with the byte `filler`, and sends the command REPORT LUNS, which writes the list of LUNs into
// the buffer.
static RM_STATUS fillBufferAndRequestLunList(const LocalAdapterHandle& adapter, const HBA_NAME& target, uint8_t* list,
                                             uint8_t filler, void* sense, uint32_t senseLength)
{
    memset(list, filler, MAX_LUN_LIST_SIZE);
    uint8_t senseData[MAX_SENSE_SIZE] = {};
    const HBA_STATUS status =
        HBA_SendReportLUNs(adapter.handle(), toHbaWwn(target), list, MAX_LUN_LIST_SIZE, senseData, sizeof senseData);
    if (status != HBA_STATUS_OK)
        return convertFailureAndCopySenseData(status, senseData, sense, senseLength);
    return RM_STATUS_OK;
}

// Sends the SCSI command REPORT LUNS to a target, and copies the list of its LUNs to the buffer `response`.
RM_STATUS GetScsiReportLUNs(HBA_NAME port, HBA_NAME target, void* response, uint32_t length, void* sense,
                            uint32_t senseLength)
{
    if (const RM_STATUS failed = checkScsiBuffers(response, length, SCSI_LUN_LIST_LENGTH_SIZE, sense, senseLength))
        return failed;
    const std::unique_ptr<uint8_t, FreeMemory> list(static_cast<uint8_t*>(malloc(MAX_LUN_LIST_SIZE)));
    if (!list) {
        rm_printf("\nLRM_ScsiReportLUNs: Malloc error");
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    }
    const LocalAdapterHandle adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    // If the list has not arrived, its last byte is still the filler. But the last byte of a real list can have the
    // same value. So try again with another filler.
    for (const uint8_t filler : {UNTOUCHED, uint8_t{0}}) {
        if (const RM_STATUS failed =
                fillBufferAndRequestLunList(adapter, target, list.get(), filler, sense, senseLength))
            return failed;
        const uint64_t listSize = uint64_t(loadBe<uint32_t>(list.get())) + SCSI_LUN_LIST_HEADER_SIZE;
        const bool fits = listSize <= std::min(length, MAX_LUN_LIST_SIZE);
        // If the list does not fit, the caller receives only its length. Then only the header must have arrived, which
        // consists of the length and some unused bytes.
        const uint64_t neededSize = fits ? listSize : SCSI_LUN_LIST_HEADER_SIZE;
        const bool hasArrived = list.get()[neededSize - 1] != filler;
        if (!hasArrived)
            continue;
        if (listSize > MAX_LUN_LIST_SIZE)  // this function cannot read so many LUNs, even for a larger buffer
            return RM_STATUS_ERROR;
        memcpy(response, list.get(), fits ? size_t(listSize) : SCSI_LUN_LIST_LENGTH_SIZE);
        return RM_STATUS_OK;
    }
    return RM_STATUS_ERROR_BAD_DATA;
}

// ---- READ CAPACITY(16)

namespace {

// An FCP_CMND for a command that reads data. Numbers are big-endian.
struct FcpReadCommand {
    uint64_t fcpLun;
    uint8_t reserved[3];
    uint8_t flags = 0x02;  // RDDATA
    uint8_t cdb[16];
    uint8_t dataLength[4];
};
static_assert(sizeof(FcpReadCommand) == 32);

// An FCP_RSP as the driver library returns it. The sense length is in host byte order.
struct FcpResponse {
    uint8_t reserved[11];
    uint8_t status;
    uint8_t reserved2[4];
    uint32_t senseLength;
    uint8_t reserved3[12];
    uint8_t sense[128];
};
static_assert(sizeof(FcpResponse) == 160);

struct LongCapacity {
    uint64_t lastBlock;
    uint32_t blockLength;
    uint8_t reserved[20];
};
static_assert(sizeof(LongCapacity) == 32);

// Formats bytes for the log. A blank follows each byte, also the last one.
std::string formatHex(const void* bytes, size_t size)
{
    return hexText(bytes, size, " ") + ' ';
}

void logSenseData(const FcpResponse& response, size_t size)
{
    constexpr size_t BYTES_PER_LINE = 8;
    std::string text;
    for (size_t i = 0; i < size; i += BYTES_PER_LINE)
        text += '\n' + formatHex(response.sense + i, std::min(BYTES_PER_LINE, size - i));
    LogMessage2(LogFp, "GetExtScsiReadCapacity:  check condition (%zu bytes of sense data):%s", size, text.c_str());
}

// Copies the capacity of a large disk to the caller. `dataLength` says how many bytes of `data` have arrived.
RM_STATUS copyLongCapacityToCaller(const LongCapacity& data, uint32_t dataLength, LunCapacity* capacity,
                                   uint32_t length)
{
    // The caller receives the same record as for a small disk. Its first field says that the number of the last block
    // is in the field lastBlock64.
    const LunCapacity reply{LAST_BLOCK_NEEDS_64_BITS, data.blockLength, data.lastBlock};
    // If the block length or the last block is missing, the other number is of no use for the caller. So the whole
    // reply counts as lost.
    const bool hasBothNumbers = dataLength >= offsetof(LongCapacity, reserved);
    const ReceivedScsiData received{
        .bytes = &reply, .receivedLength = hasBothNumbers ? sizeof reply : 0, .length = sizeof reply};
    if (const RM_STATUS failed = copyScsiReplyToBuffer(ScsiData::Capacity, received, {capacity, length}))
        return failed;
    if (isTracing(TRACE_DETAIL))
        LogMessage2(LogFp, "GetExtScsiReadCapacity:  block len %s num blocks %s",
                    formatHex(&capacity->blockLength, sizeof capacity->blockLength).c_str(),
                    formatHex(&capacity->lastBlock64, sizeof capacity->lastBlock64).c_str());
    return RM_STATUS_OK;
}

}  // namespace

// Sends the command READ CAPACITY(16), which returns the number of the last block with 64 bits.
RM_STATUS GetExtScsiReadCapacity(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, LunCapacity* capacity,
                                 uint32_t length, void* sense, uint32_t senseLength)
{
    constexpr uint8_t SERVICE_ACTION_IN = 0x9E, READ_CAPACITY_16 = 0x10;
    constexpr size_t ALLOCATION_LENGTH_OFFSET = 10;  // in the command descriptor block
    constexpr uint8_t GOOD = 0, CHECK_CONDITION = 2;

    const int board = RizGetBoardNumber(&port);
    trace(TRACE_DETAIL, "GetScsiReadCapacity: in GetExtScsiReadCapacity for large LUN");
    if (board < 0)
        return RM_STATUS_ERROR_WWN_FORMAT;
    if (const RM_STATUS failed = checkScsiBuffers(capacity, length, sizeof *capacity, sense, senseLength))
        return failed;
    memset(sense, 0, senseLength);

    LongCapacity data{};
    uint32_t dataLength = sizeof data;
    FcpResponse response{};
    uint32_t responseLength = sizeof response;
    FcpReadCommand command{.fcpLun = fcpLun, .cdb = {SERVICE_ACTION_IN, READ_CAPACITY_16}};
    storeBe(command.cdb + ALLOCATION_LENGTH_OFFSET, dataLength);
    storeBe(command.dataLength, dataLength);
    const int result =
        SendFcpCmd(board, &target, &command, sizeof command, &data, &dataLength, &response, &responseLength);
    if (result != KDL_OK) {
        trace(TRACE_DETAIL, "GetExtScsiReadCapacity:  SendFcpCmd failed (%d)", result);
        return RM_STATUS_ERROR;
    }

    if (response.status == GOOD)
        return copyLongCapacityToCaller(data, dataLength, capacity, length);
    if (response.status == CHECK_CONDITION) {
        const uint32_t size = std::min({senseLength, response.senseLength, uint32_t{sizeof response.sense}});
        memcpy(sense, response.sense, size);
        if (isTracing(TRACE_DETAIL))
            logSenseData(response, size);
        return RM_STATUS_ERROR_CHECK_CONDITION;
    }
    trace(TRACE_DETAIL, "GetExtScsiReadCapacity:  error status %d", response.status);
    return RM_STATUS_ERROR;
}

// ---- Through a virtual port

// Returns the status for a reply in the caller's buffer. The driver library reports a check condition as a success,
// with sense data but no other data.
static RM_STATUS checkVirtualPortReply(int result, ScsiData kind, const ScsiBuffer& response, uint32_t received,
                                       uint32_t senseReceived)
{
    if (result != KDL_OK && result != KDL_SCSI_UNDERRUN)
        return RM_STATUS_ERROR;
    if (received == 0 && senseReceived != 0)
        return RM_STATUS_ERROR_CHECK_CONDITION;
    const uint32_t arrived = std::min(received, response.size);
    // The reply is already in the buffer. So this call only checks it, and clears the rest of the buffer.
    return copyScsiReplyToBuffer(kind, makeReceivedScsiData(response.bytes, arrived), response);
}

RM_STATUS GetVpScsiInquiry(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t fcpLun, void* response,
                           uint32_t length, void* sense, uint32_t senseLength)
{
    if (const RM_STATUS failed = checkPortAndBuffers(port, response, length, SCSI_INQUIRY_SIZE, sense, senseLength))
        return failed;
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    constexpr uint8_t STANDARD_DATA = 0, NO_PAGE = 0;  // arguments of INQUIRY
    uint32_t received = length;
    const int result = KDL_SendScsiInquiryByWWN(board, &virtualPort, &target, fcpLun, STANDARD_DATA, NO_PAGE, response,
                                                &received, sense, &senseLength);
    return checkVirtualPortReply(result, ScsiData::Inquiry, {response, length}, received, senseLength);
}

RM_STATUS GetVpScsiReadCapacity(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t fcpLun,
                                LunCapacity* capacity, uint32_t length, void* sense, uint32_t senseLength)
{
    constexpr int ATTEMPTS = 2;  // after a reset, a target refuses the first command
    constexpr uint16_t LUN_NUMBER_MASK = 0x3FFF;

    if (const RM_STATUS failed = checkPortAndBuffers(port, capacity, length, sizeof *capacity, sense, senseLength))
        return failed;
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        *capacity = {};
        uint32_t received = length, senseReceived = senseLength;
        const int result =
            KDL_SendReadCapacityByWWN(board, &virtualPort, &target, loadBe<uint16_t>(&fcpLun) & LUN_NUMBER_MASK,
                                      capacity, &received, sense, &senseReceived);
        if (result != KDL_OK && result != KDL_SCSI_UNDERRUN)
            // This code of the driver library is not converted. It can have the number of an unrelated RM_STATUS, so
            // callers should only check whether it is RM_STATUS_OK.
            return static_cast<RM_STATUS>(result);
        if (senseReceived == 0)
            return checkVirtualPortReply(result, ScsiData::Capacity, {capacity, length}, received, senseReceived);
    }
    return RM_STATUS_ERROR_CHECK_CONDITION;
}

RM_STATUS GetVpScsiReportLUNs(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, void* response, uint32_t length,
                              void* sense, uint32_t senseLength)
{
    if (const RM_STATUS failed =
            checkPortAndBuffers(port, response, length, SCSI_LUN_LIST_LENGTH_SIZE, sense, senseLength))
        return failed;
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    uint32_t received = length;
    const int result = KDL_SendReportLUNsByWWN(board, &virtualPort, &target, response, &received, sense, &senseLength);
    if (result == KDL_SCSI_TOO_SMALL)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    return checkVirtualPortReply(result, ScsiData::LunList, {response, length}, received, senseLength);
}
