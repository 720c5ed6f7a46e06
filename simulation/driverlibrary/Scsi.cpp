// SCSI commands and requests to the fabric that management software sends through the driver.
#include "simulation/adapters/Scsi.h"

#include <algorithm>

#include "common/Bytes.h"
#include "simulation/adapters/Fabric.h"
#include "simulation/driverlibrary/Calls.h"

using namespace sim;

namespace {

// What SendFcpCmd sends and gets back: the payloads of an FCP_CMND and of an FCP_RSP. Their numbers are big-endian,
// but for the sense length, which the driver hands over in host order.
constexpr size_t FCP_COMMAND_SIZE = 32;
constexpr size_t FCP_COMMAND_BLOCK = 12;
constexpr size_t FCP_STATUS = 11;
constexpr size_t FCP_SENSE_LENGTH = 16;
constexpr size_t FCP_SENSE = 32;

constexpr uint32_t LUN_LIST_HEADER = 8;

// Delivers as much as fits, and tells how much that was.
template <typename Bytes>
void deliver(void* to, uint32_t* length, const Bytes& from)
{
    if (!to || !length)
        return;
    const size_t room = *length;
    *length = static_cast<uint32_t>(std::min(room, from.size()));
    std::copy_n(from.begin(), *length, static_cast<uint8_t*>(to));
    fillUnusedBytes(to, *length, room);
}

struct Buffers {
    void* data;
    uint32_t* dataLength;
    void* sense;
    uint32_t* senseLength;
};

// A check condition is no failure of the call: it leaves sense data. With the setting "unit-attention" targets answer
// every such command as they do after a reset.
int send(int board, const char* call, const HBA_NAME* initiator, const HBA_NAME* name, uint32_t lun,
         const ScsiCommand& command, const Buffers& buffers)
{
    return runOnBoard(board, call, [&](Port& port) -> int {
        const Target* target = initiator && name ? findTargetSeenBy(port, initiator->wwn, name->wwn) : nullptr;
        if (!target || target->scsiId < 0)
            return KDL_FAILED;
        const ScsiAnswer answer = port.settingNumber("unit-attention", 0)
                                      ? ScsiAnswer{.status = ScsiStatus::CheckCondition, .sense = senseAfterReset()}
                                      : sendScsi(port, *target, lun, command);
        const bool good = answer.status == ScsiStatus::Good;
        const uint32_t room = buffers.dataLength ? *buffers.dataLength : 0;
        deliver(buffers.data, buffers.dataLength, answer.data);
        deliver(buffers.sense, buffers.senseLength,
                std::span<const uint8_t>(answer.sense.data(), good ? 0 : answer.sense.size()));
        return buffers.dataLength && *buffers.dataLength < room ? int{KDL_SCSI_UNDERRUN} : int{KDL_OK};
    });
}

}  // namespace

int KDL_SendScsiInquiryByWWN(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint64_t fcpLun,
                             uint8_t evpd, uint8_t page, void* data, uint32_t* dataLength, void* sense,
                             uint32_t* senseLength)
{
    return send(board, __func__, initiator, target, loadLun(&fcpLun),
                inquiryCommand(evpd, page, dataLength ? *dataLength : 0), {data, dataLength, sense, senseLength});
}

int KDL_SendReadCapacityByWWN(int board, const HBA_NAME* initiator, const HBA_NAME* target, uint64_t lun, void* data,
                              uint32_t* dataLength, void* sense, uint32_t* senseLength)
{
    return send(board, __func__, initiator, target, static_cast<uint32_t>(lun), readCapacityCommand(),
                {data, dataLength, sense, senseLength});
}

int KDL_SendReportLUNsByWWN(int board, const HBA_NAME* initiator, const HBA_NAME* target, void* data,
                            uint32_t* dataLength, void* sense, uint32_t* senseLength)
{
    const uint32_t room = dataLength ? *dataLength : 0;
    const int result =
        send(board, __func__, initiator, target, 0, reportLunsCommand(room), {data, dataLength, sense, senseLength});
    if ((result != KDL_OK && result != KDL_SCSI_UNDERRUN) || (room >= LUN_LIST_HEADER && *dataLength < LUN_LIST_HEADER))
        return result;
    const bool fits = data && room >= LUN_LIST_HEADER && loadBe<uint32_t>(data) <= room - LUN_LIST_HEADER;
    return fits ? result : int{KDL_SCSI_TOO_SMALL};
}

int SendFcpCmd(int board, const HBA_NAME* name, const void* command, uint32_t commandLength, void* data,
               uint32_t* dataLength, void* response, uint32_t* responseLength)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        const Target* target = name ? findTarget(port, name->wwn) : nullptr;
        if (!target || target->scsiId < 0 || !command || commandLength < FCP_COMMAND_SIZE)
            return KDL_FAILED;
        ScsiCommand block;
        memcpy(block.data(), static_cast<const uint8_t*>(command) + FCP_COMMAND_BLOCK, block.size());
        const ScsiAnswer answer = sendScsi(port, *target, loadLun(command), block);

        std::array<uint8_t, FCP_SENSE + std::tuple_size_v<ScsiSense>> reply{};
        reply[FCP_STATUS] = static_cast<uint8_t>(answer.status);
        if (answer.status != ScsiStatus::Good) {
            // "fcp-sense-length" in the scenario: what a target that does not keep to the rules claims.
            const uint64_t length = port.settingNumber("fcp-sense-length", answer.sense.size());
            storeLe(&reply[FCP_SENSE_LENGTH], static_cast<uint32_t>(length));
            std::copy(answer.sense.begin(), answer.sense.end(), &reply[FCP_SENSE]);
        }
        deliver(data, dataLength, answer.data);
        deliver(response, responseLength, reply);
        return KDL_OK;
    });
}

int SendCTPassThru(int board, const void* request, uint32_t length, void* reply, uint32_t* replyLength)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        if (!request || !reply || !replyLength)
            return KDL_FAILED;
        const uint32_t room = *replyLength;
        *replyLength = static_cast<uint32_t>(sendCtRequest(port, request, length, reply, room));
        fillUnusedBytes(reply, *replyLength, room);
        return *replyLength ? KDL_OK : KDL_FAILED;
    });
}
