// SCSI commands to a LUN: through the HBA API for the adapter's own port, through the driver library for a virtual port
// and for what the HBA API does not offer.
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

RM_STATUS checkScsiBuffers(const void* data, uint32_t size, uint32_t needed, const void* sense, uint32_t senseSize)
{
    if (!data || !sense)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return size < needed || senseSize < SCSI_SENSE_SIZE ? RM_STATUS_ERROR_BUFFER_TOO_SMALL : RM_STATUS_OK;
}

static constexpr uint32_t SHORT_CAPACITY_SIZE = offsetof(LunCapacity, lastBlock64);  // all that most targets tell

// Then the caller would take what the buffer held before for the rest.
static bool isCutOnTheWay(ScsiData what, const ScsiAnswer& answer, uint32_t room)
{
    if (answer.arrived == 0 || (answer.length <= room && answer.arrived < answer.length))
        return true;
    ByteReader data(answer.bytes, answer.arrived);
    const uint32_t first = data.u32be();
    if (what == ScsiData::LunList) {
        // A caller whose buffer is large enough by the list's length word takes all of it for LUNs.
        const uint64_t length = uint64_t{first} + SCSI_LUN_LIST_HEADER_SIZE;
        return !data.ok() || (length <= room && answer.arrived < length);
    }
    const bool isLonger = first == IN_64_BITS && answer.arrived > SHORT_CAPACITY_SIZE;
    return what == ScsiData::Capacity && (data.u32be() == 0 || (isLonger && answer.arrived < sizeof(LunCapacity)));
}

RM_STATUS deliver(ScsiData what, const ScsiAnswer& answer, const ScsiBuffer& to, RM_STATUS whole, RM_STATUS cut)
{
    if (isCutOnTheWay(what, answer, to.size))
        return RM_STATUS_ERROR_BAD_DATA;
    const size_t size = std::min<size_t>(answer.arrived, to.size);
    memmove(to.bytes, answer.bytes, size);
    if (what != ScsiData::LunList)
        memset(static_cast<uint8_t*>(to.bytes) + size, 0, to.size - size);
    return answer.length <= to.size ? whole : cut;
}

static RM_STATUS checkCommand(const HBA_NAME& port, const void* data, uint32_t size, uint32_t needed, const void* sense,
                              uint32_t senseSize)
{
    if (IsTargetModeUsingWWN(&port))
        return RM_STATUS_ERROR_TARGET_MODE;
    return checkScsiBuffers(data, size, needed, sense, senseSize);
}

// ---- Through the HBA API

// It does not tell how much arrived. So a byte that is never this in a full answer is set to it before.
static constexpr uint8_t UNTOUCHED = 0xFF;

// The target's own words go to the caller.
static RM_STATUS finish(HBA_STATUS status, const uint8_t (&sense)[LARGEST_SENSE], void* callersSense, uint32_t size)
{
    if (status != HBA_STATUS_SCSI_CHECK_CONDITION)
        return status;
    memcpy(callersSense, sense, std::min(size, LARGEST_SENSE));
    return RM_STATUS_ERROR_CHECK_CONDITION;
}

RM_STATUS GetScsiInquiry(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, void* response, uint32_t length, void* sense,
                         uint32_t senseLength)
{
    if (const RM_STATUS failed = checkCommand(port, response, length, SCSI_INQUIRY_SIZE, sense, senseLength))
        return failed;
    const LocalAdapter adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    uint8_t data[SCSI_INQUIRY_SIZE] = {UNTOUCHED};
    uint8_t senseData[LARGEST_SENSE] = {};
    const HBA_STATUS status = HBA_SendScsiInquiry(adapter.handle(), toHbaWwn(target), fcpLun, 0, 0, data, sizeof data,
                                                  senseData, sizeof senseData);
    if (status != HBA_STATUS_OK)
        return finish(status, senseData, sense, senseLength);
    const size_t arrived = data[0] == UNTOUCHED ? 0 : sizeof data;
    return deliver(ScsiData::Inquiry, {data, arrived, arrived}, {response, length});
}

RM_STATUS GetScsiReadCapacity(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, LunCapacity* capacity, uint32_t length,
                              void* sense, uint32_t senseLength)
{
    if (const RM_STATUS failed = checkCommand(port, capacity, length, sizeof *capacity, sense, senseLength))
        return failed;
    const LocalAdapter adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    uint8_t data[32] = {};
    uint8_t& last = data[SHORT_CAPACITY_SIZE - 1] = UNTOUCHED;
    uint8_t senseData[LARGEST_SENSE] = {};
    const HBA_STATUS status = HBA_SendReadCapacity(adapter.handle(), toHbaWwn(target), fcpLun, data, sizeof data,
                                                   senseData, sizeof senseData);
    if (status != HBA_STATUS_OK)
        return finish(status, senseData, sense, senseLength);
    const size_t arrived = last == UNTOUCHED ? 0 : SHORT_CAPACITY_SIZE;
    if (const RM_STATUS failed = deliver(ScsiData::Capacity, {data, arrived, arrived}, {capacity, sizeof *capacity}))
        return failed;
    if (capacity->lastBlock == IN_64_BITS)  // stays as it is when this fails
        GetExtScsiReadCapacity(port, target, fcpLun, capacity, sizeof *capacity, senseData, sizeof senseData);
    return RM_STATUS_OK;
}

RM_STATUS GetScsiReportLUNs(HBA_NAME port, HBA_NAME target, void* response, uint32_t length, void* sense,
                            uint32_t senseLength)
{
    constexpr uint32_t LONGEST_LIST = 16384;
    if (const RM_STATUS failed = checkScsiBuffers(response, length, SCSI_LUN_LIST_LENGTH_SIZE, sense, senseLength))
        return failed;
    const std::unique_ptr<uint8_t, FreeMemory> list(static_cast<uint8_t*>(malloc(LONGEST_LIST)));
    if (!list) {
        rm_printf("\nLRM_ScsiReportLUNs: Malloc error");
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    }
    const LocalAdapter adapter(port);
    if (!adapter)
        return RM_STATUS_ERROR_WWN_FORMAT;
    // A LUN may end in any byte. So a list that ends in what the buffer held before is read again, over another byte.
    for (const uint8_t before : {UNTOUCHED, uint8_t{0}}) {
        memset(list.get(), before, LONGEST_LIST);
        uint8_t senseData[LARGEST_SENSE] = {};
        const HBA_STATUS status = HBA_SendReportLUNs(adapter.handle(), toHbaWwn(target), list.get(), LONGEST_LIST,
                                                     senseData, sizeof senseData);
        if (status != HBA_STATUS_OK)
            return finish(status, senseData, sense, senseLength);

        const uint64_t size = uint64_t(loadBe<uint32_t>(list.get())) + SCSI_LUN_LIST_HEADER_SIZE;
        const bool fits = size <= std::min(length, LONGEST_LIST);
        if (list.get()[(fits ? size : SCSI_LUN_LIST_HEADER_SIZE) - 1] == before)
            continue;
        if (size > LONGEST_LIST)
            return RM_STATUS_ERROR;
        memcpy(response, list.get(), fits ? size_t(size) : SCSI_LUN_LIST_LENGTH_SIZE);
        return RM_STATUS_OK;
    }
    return RM_STATUS_ERROR_BAD_DATA;
}

// ---- READ CAPACITY(16)

namespace {

// An FCP_CMND that reads; numbers are big-endian.
struct FcpReadCommand {
    uint64_t fcpLun;
    uint8_t reserved[3];
    uint8_t direction = 0x02;
    uint8_t block[16];
    uint8_t dataLength[4];
};
static_assert(sizeof(FcpReadCommand) == 32);

// What the driver library returns of an FCP_RSP. The sense length is in host order.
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

std::string inHex(const void* bytes, size_t size)
{
    return hexText(bytes, size, " ") + ' ';
}

void logSense(const FcpResponse& response, size_t size)
{
    constexpr size_t LINE = 8;
    std::string text;
    for (size_t i = 0; i < size; i += LINE)
        text += '\n' + inHex(response.sense + i, std::min(LINE, size - i));
    LogMessage2(LogFp, "GetExtScsiReadCapacity:  check condition (%zu bytes of sense data):%s", size, text.c_str());
}

}  // namespace

RM_STATUS GetExtScsiReadCapacity(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, LunCapacity* capacity,
                                 uint32_t length, void* sense, uint32_t senseLength)
{
    constexpr uint8_t SERVICE_ACTION_IN = 0x9E, READ_CAPACITY_16 = 0x10;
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
    FcpReadCommand command{.fcpLun = fcpLun, .block = {SERVICE_ACTION_IN, READ_CAPACITY_16}};
    storeBe(command.block + 10, dataLength);
    storeBe(command.dataLength, dataLength);
    const int result =
        SendFcpCmd(board, &target, &command, sizeof command, &data, &dataLength, &response, &responseLength);
    if (result != KDL_OK) {
        trace(TRACE_DETAIL, "GetExtScsiReadCapacity:  SendFcpCmd failed (%d)", result);
        return RM_STATUS_ERROR;
    }

    if (response.status == GOOD) {
        const LunCapacity told{IN_64_BITS, data.blockLength, data.lastBlock};
        const size_t arrived = dataLength < offsetof(LongCapacity, reserved) ? 0 : sizeof told;
        if (const RM_STATUS failed = deliver(ScsiData::Capacity, {&told, arrived, sizeof told}, {capacity, length}))
            return failed;
        if (tracing(TRACE_DETAIL))
            LogMessage2(LogFp, "GetExtScsiReadCapacity:  block len %s num blocks %s",
                        inHex(&capacity->blockLength, sizeof capacity->blockLength).c_str(),
                        inHex(&capacity->lastBlock64, sizeof capacity->lastBlock64).c_str());
        return RM_STATUS_OK;
    }
    if (response.status == CHECK_CONDITION) {
        const uint32_t size = std::min({senseLength, response.senseLength, uint32_t{sizeof response.sense}});
        memcpy(sense, response.sense, size);
        if (tracing(TRACE_DETAIL))
            logSense(response, size);
        return RM_STATUS_ERROR_CHECK_CONDITION;
    }
    trace(TRACE_DETAIL, "GetExtScsiReadCapacity:  error status %d", response.status);
    return RM_STATUS_ERROR;
}

// ---- Through a virtual port

// The driver library has put the answer into the caller's buffer. For it a check condition is no failure: that leaves
// sense data, and no others.
static RM_STATUS finish(int result, ScsiData what, const ScsiBuffer& response, uint32_t received,
                        uint32_t senseReceived)
{
    if (result != KDL_OK && result != KDL_SCSI_UNDERRUN)
        return RM_STATUS_ERROR;
    if (received == 0 && senseReceived != 0)
        return RM_STATUS_ERROR_CHECK_CONDITION;
    const uint32_t arrived = std::min(received, response.size);
    return deliver(what, {response.bytes, arrived, arrived}, response);
}

RM_STATUS GetVpScsiInquiry(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t fcpLun, void* response,
                           uint32_t length, void* sense, uint32_t senseLength)
{
    if (const RM_STATUS failed = checkCommand(port, response, length, SCSI_INQUIRY_SIZE, sense, senseLength))
        return failed;
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    uint32_t received = length;
    const int result =
        KDL_SendScsiInquiryByWWN(board, &virtualPort, &target, fcpLun, 0, 0, response, &received, sense, &senseLength);
    return finish(result, ScsiData::Inquiry, {response, length}, received, senseLength);
}

RM_STATUS GetVpScsiReadCapacity(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t fcpLun,
                                LunCapacity* capacity, uint32_t length, void* sense, uint32_t senseLength)
{
    constexpr int ATTEMPTS = 2;  // a target that was reset says so once
    constexpr uint16_t LUN_NUMBER = 0x3FFF;

    if (const RM_STATUS failed = checkCommand(port, capacity, length, sizeof *capacity, sense, senseLength))
        return failed;
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        *capacity = {};
        uint32_t received = length, senseReceived = senseLength;
        const int result =
            KDL_SendReadCapacityByWWN(board, &virtualPort, &target, loadBe<uint16_t>(&fcpLun) & LUN_NUMBER, capacity,
                                      &received, sense, &senseReceived);
        if (result != KDL_OK && result != KDL_SCSI_UNDERRUN)
            return static_cast<RM_STATUS>(result);
        if (senseReceived == 0)
            return finish(result, ScsiData::Capacity, {capacity, length}, received, senseReceived);
    }
    return RM_STATUS_ERROR_CHECK_CONDITION;
}

RM_STATUS GetVpScsiReportLUNs(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, void* response, uint32_t length,
                              void* sense, uint32_t senseLength)
{
    if (const RM_STATUS failed = checkCommand(port, response, length, SCSI_LUN_LIST_LENGTH_SIZE, sense, senseLength))
        return failed;
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    uint32_t received = length;
    const int result = KDL_SendReportLUNsByWWN(board, &virtualPort, &target, response, &received, sense, &senseLength);
    if (result == KDL_SCSI_TOO_SMALL)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    return finish(result, ScsiData::LunList, {response, length}, received, senseLength);
}
