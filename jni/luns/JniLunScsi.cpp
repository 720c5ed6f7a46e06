// SCSI commands through a port or a virtual port.
#include <algorithm>
#include <bit>
#include <utility>

#include "RmScsi.h"
#include "common/Bytes.h"
#include "jni/luns/JniLun.h"

TargetPath readTargetPath(Java& java, jobject host, jobject port, jobject target)
{
    return {java.wwn(host), java.wwn(port), std::nullopt, java.wwn(target)};
}

TargetPath readTargetPath(Java& java, jobject host, jobject port, jobject virtualPort, jobject target)
{
    return {java.wwn(host), java.wwn(port), java.wwn(virtualPort), java.wwn(target)};
}

// With the form of the call that suits the path.
template <auto throughPort, auto throughVirtualPort, typename... Arguments>
static RM_STATUS send(const TargetPath& path, Arguments... arguments)
{
    uint8_t sense[128] = {};
    if (path.virtualPort)
        return throughVirtualPort(path.host, path.port, *path.virtualPort, path.target, arguments..., sense,
                                  sizeof sense);
    return throughPort(path.host, path.port, path.target, arguments..., sense, sizeof sense);
}

// ---- REPORT LUNS

std::vector<FcpLun> TargetPath::readLuns() const
{
    constexpr FetchOptions RETRY = {.first = SCSI_LUN_LIST_HEADER_SIZE + 256 * sizeof(FcpLun),
                             .retryCodes = {RM_STATUS_ERROR_BUFFER_TOO_SMALL},
                             .maxEntries = INT32_MAX};
    bool wasAsked = false;
    const auto answer = fetchEntries<uint8_t>(RETRY, [&](uint8_t* room, uint32_t* size) -> RM_STATUS {
        const RM_STATUS status = send<RM_ScsiReportLUNs, RM_VpScsiReportLUNs>(*this, room, int32_t(*size));
        if (std::exchange(wasAsked, true) && status != RM_STATUS_OK)
            return status;
        const uint64_t needed = uint64_t(loadBe<uint32_t>(room)) + SCSI_LUN_LIST_HEADER_SIZE;
        const bool fits = needed <= *size;
        *size = uint32_t(std::min<uint64_t>(needed, UINT32_MAX));
        return fits ? status : RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    });
    requireSuccess(answer.status);

    std::vector<FcpLun> luns;
    for (size_t at = SCSI_LUN_LIST_HEADER_SIZE; at + sizeof(FcpLun) <= answer.entries.size(); at += sizeof(FcpLun))
        luns.push_back(loadLe<FcpLun>(&answer.entries[at]));
    return luns;
}

// ---- Commands to one LUN

static constexpr uint32_t ANSWER_ROOM = 255;

std::optional<InquiryData> TargetPath::readInquiryData(const FcpLun& lun) const
{
    uint8_t answer[ANSWER_ROOM] = {};
    if (send<RM_ScsiInquiry, RM_VpScsiInquiry>(*this, std::bit_cast<uint64_t>(lun), answer, ANSWER_ROOM))
        return std::nullopt;
    return loadLe<InquiryData>(answer);
}

std::optional<Capacity> parseCapacity(std::span<const uint8_t> data)
{
    if (data.size() < offsetof(LunCapacity, lastBlock64))
        return std::nullopt;
    ByteReader in(data.data(), data.size());
    Capacity capacity = {in.u32be(), in.u32be()};
    if (const uint64_t lastBlock64 = in.u64be(); capacity.lastBlock == UINT32_MAX && lastBlock64 != 0)
        capacity.lastBlock = lastBlock64;
    return capacity;
}

std::optional<Capacity> TargetPath::readCapacity(const FcpLun& lun) const
{
    constexpr int TRIES = 2;  // a target that was reset refuses the first command
    for (int i = 0; i < TRIES; ++i) {
        alignas(LunCapacity) uint8_t answer[ANSWER_ROOM] = {};
        if (send<RM_ScsiReadCapacity, RM_VpScsiReadCapacity>(*this, std::bit_cast<uint64_t>(lun), answer,
                                                             ANSWER_ROOM) == RM_STATUS_OK)
            return parseCapacity(answer);
    }
    return std::nullopt;
}
