// Simulates the driver calls that send SCSI commands to targets, and CT requests to the fabric.
#include "simulation/adapters/Scsi.h"

#include <algorithm>

#include "common/Bytes.h"
#include "simulation/adapters/Fabric.h"
#include "simulation/driverlibrary/Calls.h"

using namespace sim;

namespace {

// Sizes and offsets in the command (FCP_CMND) and the response (FCP_RSP) of SendFcpCmd(). All numbers are big-endian,
// except for the length of the sense data.
constexpr size_t FCP_COMMAND_SIZE = 32;
constexpr size_t FCP_COMMAND_BLOCK = 12;
constexpr size_t FCP_STATUS = 11;
constexpr size_t FCP_SENSE_LENGTH = 16;
constexpr size_t FCP_SENSE = 32;

constexpr uint32_t LUN_LIST_HEADER = 8;

// Copies as many bytes as fit into the caller's buffer. `length` is first the size of this buffer, and afterwards the
// number of copied bytes.
template <typename Bytes>
void copyToCaller(void* to, uint32_t* length, const Bytes& from)
{
    if (!to || !length)
        return;
    const size_t bufferSize = *length;
    *length = static_cast<uint32_t>(std::min(bufferSize, from.size()));
    std::copy_n(from.begin(), *length, static_cast<uint8_t*>(to));
    fillRestWithMeaninglessBytes(to, *length, bufferSize);
}

struct Buffers {
    void* data;
    uint32_t* dataLength;
    void* sense;
    uint32_t* senseLength;
};

// Sends a SCSI command to a target that the initiator finds. Returns KDL_SCSI_UNDERRUN if the reply contains less data
// than the caller's buffer can hold, or only sense data.
//
// With the setting "unit-attention = 1", targets report a unit attention for every command.
int sendScsiCommandToTarget(int board, const char* call, const HBA_NAME* initiator, const HBA_NAME* targetName,
                            uint32_t lun, const ScsiCommand& command, const Buffers& buffers)
{
    return runOnBoard(board, call, [&](Port& port) -> int {
        const Target* target =
            initiator && targetName ? findTargetSeenBy(port, initiator->wwn, targetName->wwn) : nullptr;
        if (!target || target->scsiId < 0)
            return KDL_FAILED;
        const ScsiReply scsiReply =
            port.getNumericSetting("unit-attention", 0)
                ? ScsiReply{.status = ScsiStatus::CheckCondition, .sense = createUnitAttentionSense()}
                : sendScsiCommand(port, *target, lun, command);
        const bool isGood = scsiReply.status == ScsiStatus::Good;
        const uint32_t bufferSize = buffers.dataLength ? *buffers.dataLength : 0;
        copyToCaller(buffers.data, buffers.dataLength, scsiReply.data);
        copyToCaller(buffers.sense, buffers.senseLength,
                     std::span<const uint8_t>(scsiReply.sense.data(), isGood ? 0 : scsiReply.sense.size()));
        return buffers.dataLength && *buffers.dataLength < bufferSize ? int{KDL_SCSI_UNDERRUN} : int{KDL_OK};
    });
}

}  // namespace

int KDL_SendScsiInquiryByWWN(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint64_t fcpLun,
                             uint8_t evpd, uint8_t page, void* data, uint32_t* dataLength, void* sense,
                             uint32_t* senseLength)
{
    return sendScsiCommandToTarget(board, __func__, initiator, target, decodeLun(&fcpLun),
                                   createInquiryCommand(evpd, page, dataLength ? *dataLength : 0),
                                   {data, dataLength, sense, senseLength});
}

int KDL_SendReadCapacityByWWN(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint64_t lun, void* data,
                              uint32_t* dataLength, void* sense, uint32_t* senseLength)
{
    return sendScsiCommandToTarget(board, __func__, initiator, target, static_cast<uint32_t>(lun),
                                   createReadCapacityCommand(), {data, dataLength, sense, senseLength});
}

int KDL_SendReportLUNsByWWN(int board, const HBA_NAME* initiator, const HBA_NAME* target, void* data,
                            uint32_t* dataLength, void* sense, uint32_t* senseLength)
{
    const uint32_t bufferSize = dataLength ? *dataLength : 0;
    const int result =
        sendScsiCommandToTarget(board, __func__, initiator, target, 0, createReportLunsCommand(bufferSize),
                                {data, dataLength, sense, senseLength});
    const bool hasFailed = result != KDL_OK && result != KDL_SCSI_UNDERRUN;
    // The reply normally begins with the length of the whole list. But a test can replace the reply by data that are
    // too short for this length.
    const bool hasNoListLength = bufferSize >= LUN_LIST_HEADER && *dataLength < LUN_LIST_HEADER;
    if (hasFailed || hasNoListLength)
        return result;
    // A missing buffer counts as a buffer that is too small.
    const bool hasAllLuns =
        data && bufferSize >= LUN_LIST_HEADER && loadBe<uint32_t>(data) <= bufferSize - LUN_LIST_HEADER;
    return hasAllLuns ? result : int{KDL_SCSI_TOO_SMALL};
}

int SendFcpCmd(int board, const HBA_NAME* targetName, const void* command, uint32_t commandLength, void* data,
               uint32_t* dataLength, void* response, uint32_t* responseLength)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        const Target* target = targetName ? findTarget(port, targetName->wwn) : nullptr;
        if (!target || target->scsiId < 0 || !command || commandLength < FCP_COMMAND_SIZE)
            return KDL_FAILED;
        ScsiCommand scsiCommand;
        memcpy(scsiCommand.data(), static_cast<const uint8_t*>(command) + FCP_COMMAND_BLOCK, scsiCommand.size());
        const ScsiReply scsiReply = sendScsiCommand(port, *target, decodeLun(command), scsiCommand);

        std::array<uint8_t, FCP_SENSE + std::tuple_size_v<ScsiSense>> reply{};
        reply[FCP_STATUS] = static_cast<uint8_t>(scsiReply.status);
        if (scsiReply.status != ScsiStatus::Good) {
            // With the setting "fcp-sense-length", the target reports a wrong length of its sense data.
            const uint64_t length = port.getNumericSetting("fcp-sense-length", scsiReply.sense.size());
            storeLe(&reply[FCP_SENSE_LENGTH], static_cast<uint32_t>(length));
            std::copy(scsiReply.sense.begin(), scsiReply.sense.end(), &reply[FCP_SENSE]);
        }
        copyToCaller(data, dataLength, scsiReply.data);
        copyToCaller(response, responseLength, reply);
        return KDL_OK;
    });
}

int SendCTPassThru(int board, const void* request, uint32_t length, void* reply, uint32_t* replyLength)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        if (!request || !reply || !replyLength)
            return KDL_FAILED;
        const uint32_t bufferSize = *replyLength;
        *replyLength = static_cast<uint32_t>(sendCtRequest(port, request, length, reply, bufferSize));
        fillRestWithMeaninglessBytes(reply, *replyLength, bufferSize);
        return *replyLength ? KDL_OK : KDL_FAILED;
    });
}
