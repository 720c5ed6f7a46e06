// The LUNs that a port sees, and SCSI commands to them.
#include <algorithm>
#include <cstring>

#include "RmScsi.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// ---- 0x161: at byte 4 whether a page is wanted or the count, at 8 the index, at 16 the port

static void putMapping(Reply& reply, size_t offset, const RM_FcpScsiEntry& entry)
{
    reply.bytes(offset, entry.OSDeviceName, 256);
    reply.number(offset + 256, entry.ScsiBusNumber);
    reply.number(offset + 260, entry.ScsiTargetNumber);
    reply.number(offset + 264, entry.ScsiOSLun);
    reply.number(offset + 268, 0xEEEEEEEE);
    reply.number(offset + 272, entry.FcId);
    reply.bytes(offset + 276, entry.NodeWWN.wwn, 8);
    reply.bytes(offset + 284, entry.PortWWN.wwn, 8);
    reply.number(offset + 292, 0xEEEEEEEE);
    reply.number(offset + 296, uint32_t(entry.FcpLun >> 32));
    reply.number(offset + 300, uint32_t(entry.FcpLun));
}

static void listMappings(const Request& request, Reply& reply)
{
    constexpr uint32_t ENTRY_SIZE = 304, PAGE = (MAX_REPLY_SIZE - 120) / ENTRY_SIZE;
    RM_STATUS status = RM_STATUS_OK;
    const auto list =
        readEntryList(&RM_FcpTargetMapping::NumberOfEntries, PAGE, status,
                      [&](RM_FcpTargetMapping* room) { return LRM_GetFcpTargetMapping(request.name(16), room); });
    if (reply.refuseOnFailure(status))
        return;
    if (!request.number(4))
        return reply.count(16, list->NumberOfEntries);
    const uint32_t index = request.number(8);
    reply.number(12, 0);
    for (uint32_t i = 0; i < PAGE && index + i < list->NumberOfEntries; ++i)
        putMapping(reply, 16 + i * ENTRY_SIZE, list->entries[index + i]);
}
static const Handler mappings(0x161, listMappings);

// ---- Commands. Their data, or the sense data of a check condition, go back from byte 4.

namespace {
struct Buffers {
    Bytes data = Bytes(16384);
    Bytes sense = Bytes(255);
};
}  // namespace

static void tell(RM_STATUS status, const Buffers& buffers, size_t length, Reply& reply)
{
    constexpr uint8_t CHECK_CONDITION = 0x11;
    if (status == RM_STATUS_ERROR_CHECK_CONDITION) {
        reply.refuse(VENDOR_SPECIFIC, 0, CHECK_CONDITION);
        reply.bytes(4, buffers.sense.data(), std::min<size_t>(8 + buffers.sense[7], buffers.sense.size()));
    } else if (!reply.refuseOnFailure(status)) {
        reply.bytes(4, buffers.data.data(), std::min<size_t>(length, MAX_REPLY_SIZE - 108));
    }
}

// 0x162: the port at byte 8, the target at 24. 0x165: a virtual port there, and the target behind it.
static void reportLuns(const Request& request, Reply& reply)
{
    Buffers to;
    const HBA_NAME port = request.name(8);
    const RM_STATUS status =
        request.opcode() == 0x162
            ? LRM_ScsiReportLUNs(port, request.name(24), to.data.data(), 16384, to.sense.data(), 255)
            : LRM_VpScsiReportLUNs(port, request.name(32), request.name(24), to.data.data(), 16384, to.sense.data(),
                                   255);
    tell(status, to, size_t(8) + numberAt(to.data, 0), reply);
}
static const Handler luns(0x162, reportLuns), virtualLuns(0x165, reportLuns);

// The LUN at byte 8, the port at 16, the target at 32; or a virtual port there, and the target behind it.
template <auto call, uint32_t LENGTH>
static void askLun(const Request& request, Reply& reply)
{
    Buffers to;
    uint64_t lun;
    memcpy(&lun, request.name(8).wwn, sizeof lun);
    RM_STATUS status;
    if constexpr (requires { call({}, {}, lun, nullptr, LENGTH, nullptr, LENGTH); })
        status = call(request.name(16), request.name(32), lun, to.data.data(), LENGTH, to.sense.data(), 255);
    else
        status = call(request.name(16), request.name(40), request.name(32), lun, to.data.data(), LENGTH,
                      to.sense.data(), 255);
    tell(status, to, LENGTH, reply);
}
static const Handler inquiry(0x163, askLun<LRM_ScsiInquiry, 252>);
static const Handler capacity(0x164, askLun<LRM_ScsiReadCapacity, 16>);
static const Handler virtualInquiry(0x166, askLun<LRM_VpScsiInquiry, 252>);
static const Handler virtualCapacity(0x167, askLun<LRM_VpScsiReadCapacity, 16>);

}  // namespace agent
