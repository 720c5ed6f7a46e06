// Sends SCSI commands to LUNs, through a port or through a virtual port.
#include <algorithm>
#include <bit>
#include <utility>

#include "RmScsi.h"
#include "common/Bytes.h"
#include "jni/luns/JniLun.h"

TargetPath readTargetPath(Java& java, jobject host, jobject port, jobject target)
{
    return {.host = java.readWwn(host),
            .port = java.readWwn(port),
            .virtualPort = std::nullopt,
            .target = java.readWwn(target)};
}

TargetPath readTargetPath(Java& java, jobject host, jobject port, jobject virtualPort, jobject target)
{
    return {.host = java.readWwn(host),
            .port = java.readWwn(port),
            .virtualPort = java.readWwn(virtualPort),
            .target = java.readWwn(target)};
}

// Sends a command to the target. If the path contains a virtual port, the command is sent with
// `sendThroughVirtualPort`, and otherwise with `sendThroughPort`.
template <auto sendThroughPort, auto sendThroughVirtualPort, typename... Arguments>
static RM_STATUS sendScsiCommand(const TargetPath& path, Arguments... arguments)
{
    uint8_t sense[128] = {};
    if (path.virtualPort)
        return sendThroughVirtualPort(path.host, path.port, *path.virtualPort, path.target, arguments..., sense,
                                      sizeof sense);
    return sendThroughPort(path.host, path.port, path.target, arguments..., sense, sizeof sense);
}

// ---- REPORT LUNS

std::vector<FcpLun> TargetPath::readLuns() const
{
    constexpr FetchOptions OPTIONS = {.firstCapacity = SCSI_LUN_LIST_HEADER_SIZE + 256 * sizeof(FcpLun),
                                      .retryCodes = {RM_STATUS_ERROR_BUFFER_TOO_SMALL},
                                      .maxEntries = INT32_MAX};
    // If the list does not fit into the buffer, the first call can fail, but the buffer begins with the required size.
    // So the call is repeated with a larger buffer. After any other failure, the buffer contains zeros. They look like
    // an empty list, which fits, and so the status of the failure is returned.
    bool isSecondCall = false;
    const auto reply = fetchEntries<uint8_t>(OPTIONS, [&](uint8_t* buffer, uint32_t* size) -> RM_STATUS {
        const RM_STATUS status = sendScsiCommand<RM_ScsiReportLUNs, RM_VpScsiReportLUNs>(*this, buffer, int32_t(*size));
        if (isSecondCall && status != RM_STATUS_OK)
            return status;
        isSecondCall = true;
        const uint64_t requiredSize = uint64_t(loadBe<uint32_t>(buffer)) + SCSI_LUN_LIST_HEADER_SIZE;
        const bool fits = requiredSize <= *size;
        *size = uint32_t(std::min<uint64_t>(requiredSize, UINT32_MAX));  // for the second call
        return fits ? status : RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    });
    throwIfFailed(reply.status);

    std::vector<FcpLun> luns;
    for (size_t offset = SCSI_LUN_LIST_HEADER_SIZE; offset + sizeof(FcpLun) <= reply.entries.size();
         offset += sizeof(FcpLun))
        luns.push_back(loadLe<FcpLun>(&reply.entries[offset]));
    return luns;
}

// ---- Commands to one LUN

static constexpr uint32_t REPLY_SIZE = 255;

std::optional<InquiryData> TargetPath::readInquiryData(const FcpLun& lun) const
{
    uint8_t reply[REPLY_SIZE] = {};
    if (sendScsiCommand<RM_ScsiInquiry, RM_VpScsiInquiry>(*this, std::bit_cast<uint64_t>(lun), reply, REPLY_SIZE))
        return std::nullopt;
    return loadLe<InquiryData>(reply);
}

std::optional<Capacity> parseCapacity(std::span<const uint8_t> data)
{
    if (data.size() < offsetof(LunCapacity, lastBlock64))
        return std::nullopt;
    ByteReader in(data.data(), data.size());
    Capacity capacity = {in.u32be(), in.u32be()};
    // If 32 bits are not sufficient, `lastBlock` has its highest value, and a number with 64 bits follows. Older hosts
    // do not send the second number, and u64be() then returns 0.
    if (const uint64_t lastBlock64 = in.u64be(); capacity.lastBlock == UINT32_MAX && lastBlock64 != 0)
        capacity.lastBlock = lastBlock64;
    return capacity;
}

std::optional<Capacity> TargetPath::readCapacity(const FcpLun& lun) const
{
    constexpr int MAX_ATTEMPTS = 2;  // a target refuses the first command after its reset
    for (int i = 0; i < MAX_ATTEMPTS; ++i) {
        alignas(LunCapacity) uint8_t reply[REPLY_SIZE] = {};
        if (sendScsiCommand<RM_ScsiReadCapacity, RM_VpScsiReadCapacity>(*this, std::bit_cast<uint64_t>(lun), reply,
                                                                        REPLY_SIZE) == RM_STATUS_OK)
            return parseCapacity(reply);
    }
    return std::nullopt;
}
