// Requests for the LUNs that a port can see, and for SCSI commands to these LUNs.
#include <algorithm>
#include <bit>

#include "RmScsi.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/replies/storage/LunMasks.h"

namespace agent {

// ---- The mapping of targets: which LUN has which device name on the host

static constexpr uint32_t PADDING = 0xEEEEEEEE;  // fills unused fields

// Writes an entry that says under which device name and SCSI address the host uses a LUN.
static void writeLunMapping(Reply& reply, size_t offset, const RM_FcpScsiEntry& entry)
{
    reply.writeBytes(offset, entry.OSDeviceName, 256);
    reply.writeNumber(offset + 256, entry.ScsiBusNumber);
    reply.writeNumber(offset + 260, entry.ScsiTargetNumber);
    reply.writeNumber(offset + 264, entry.ScsiOSLun);
    reply.writeNumber(offset + 268, PADDING);
    reply.writeNumber(offset + 272, entry.FcId);
    reply.writeBytes(offset + 276, entry.NodeWWN.wwn, 8);
    reply.writeBytes(offset + 284, entry.PortWWN.wwn, 8);
    reply.writeNumber(offset + 292, PADDING);
    reply.writeNumber(offset + 296, uint32_t(entry.FcpLun >> 32));
    reply.writeNumber(offset + 300, uint32_t(entry.FcpLun));
}

// Request 0x161 lists the LUNs of a port with their device names on the host. Byte 4 contains 0 to get the number of
// entries, or 1 to get a page of entries from the index at byte 8 on.
static void listLunMappings(const Request& request, Reply& reply)
{
    constexpr uint32_t FIRST_ENTRY = 16, ENTRY_SIZE = 304, PAGE = (MAX_PAYLOAD_SIZE - FIRST_ENTRY) / ENTRY_SIZE;
    constexpr uint32_t INITIAL_CAPACITY = PAGE;  // readEntryList() allocates a larger list if there are more entries
    RM_STATUS status = RM_STATUS_OK;
    const auto list =
        readEntryList(&RM_FcpTargetMapping::NumberOfEntries, INITIAL_CAPACITY, status,
                      [&](RM_FcpTargetMapping* buffer) { return LRM_GetFcpTargetMapping(request.name(16), buffer); });
    if (reply.refuseOnFailure(status))
        return;
    RM_FcpScsiEntry* const end = list->entries + list->NumberOfEntries;
    const auto isMasked = [&](const RM_FcpScsiEntry& entry) {
        return isLunMasked(request.name(16), entry.PortWWN, entry.FcpLun);
    };
    list->NumberOfEntries = uint32_t(std::remove_if(list->entries, end, isMasked) - list->entries);
    const bool wantsPage = request.number(4) != 0;
    if (!wantsPage)
        return reply.writeCount(16, list->NumberOfEntries);
    const uint32_t index = request.number(8);
    reply.writeNumber(12, 0);  // a reserved field
    for (uint32_t i = 0; i < PAGE && index + i < list->NumberOfEntries; ++i)
        writeLunMapping(reply, FIRST_ENTRY + i * ENTRY_SIZE, list->entries[index + i]);
}
static const Handler mappings(0x161, listLunMappings);

// ---- SCSI commands. The reply contains the data of the command from byte 4 on. If the command has ended with a check
// condition, the reply contains the sense data instead.

static constexpr uint32_t DATA_SIZE = 16384, SENSE_SIZE = 255;

namespace {
struct Buffers {
    Bytes data = Bytes(DATA_SIZE);
    Bytes sense = Bytes(SENSE_SIZE);
};
}  // namespace

static void replyScsiDataOrSense(RM_STATUS status, const Buffers& buffers, size_t length, Reply& reply)
{
    constexpr uint8_t CHECK_CONDITION = 0x11;
    if (status == RM_STATUS_ERROR_CHECK_CONDITION) {
        reply.refuse(VENDOR_SPECIFIC, 0, CHECK_CONDITION);
        // Byte 7 of the sense data contains the number of bytes after it.
        reply.writeBytes(4, buffers.sense.data(), std::min<size_t>(8 + buffers.sense[7], buffers.sense.size()));
    } else if (!reply.refuseOnFailure(status)) {
        reply.writeBytes(4, buffers.data.data(), std::min<size_t>(length, MAX_PAYLOAD_SIZE - 4));
    }
}

static constexpr uint16_t REPORT_LUNS = 0x162;

// Request 0x162: the port is at byte 8, the target at byte 24. Request 0x165: a virtual port is at byte 24, the target
// at byte 32.
static void sendReportLunsCommand(const Request& request, Reply& reply)
{
    Buffers buffers;
    const HBA_NAME port = request.name(8);
    const RM_STATUS status = request.opcode() == REPORT_LUNS
                                 ? LRM_ScsiReportLUNs(port, request.name(24), buffers.data.data(), DATA_SIZE,
                                                      buffers.sense.data(), SENSE_SIZE)
                                 : LRM_VpScsiReportLUNs(port, request.name(32), request.name(24), buffers.data.data(),
                                                        DATA_SIZE, buffers.sense.data(), SENSE_SIZE);
    // The data have a head of 8 bytes. It begins with the length of the list that follows.
    const size_t length = size_t(8) + readNumberAt(buffers.data, 0);
    replyScsiDataOrSense(status, buffers, length, reply);
}
static const Handler luns(REPORT_LUNS, sendReportLunsCommand), virtualLuns(0x165, sendReportLunsCommand);

// Sends a SCSI command from a physical or a virtual port to a LUN.
template <auto call, uint32_t LENGTH>
static void sendScsiCommandToLun(const Request& request, Reply& reply)
{
    Buffers buffers;
    const auto lun = std::bit_cast<uint64_t>(request.name(8));  // a LUN has 8 bytes, like the name of a port
    const HBA_NAME port = request.name(16);
    uint8_t *data = buffers.data.data(), *sense = buffers.sense.data();
    RM_STATUS status;
    // Only functions for physical ports accept these arguments. A function for virtual ports has one parameter more:
    // the name of the virtual port.
    if constexpr (requires { call({}, {}, lun, nullptr, LENGTH, nullptr, LENGTH); }) {
        const HBA_NAME target = request.name(32);
        status = call(port, target, lun, data, LENGTH, sense, SENSE_SIZE);
    } else {
        const HBA_NAME virtualPort = request.name(32), target = request.name(40);
        status = call(port, target, virtualPort, lun, data, LENGTH, sense, SENSE_SIZE);
    }
    replyScsiDataOrSense(status, buffers, LENGTH, reply);
}
static const Handler inquiry(0x163, sendScsiCommandToLun<LRM_ScsiInquiry, 252>);
static const Handler capacity(0x164, sendScsiCommandToLun<LRM_ScsiReadCapacity, 16>);
static const Handler virtualInquiry(0x166, sendScsiCommandToLun<LRM_VpScsiInquiry, 252>);
static const Handler virtualCapacity(0x167, sendScsiCommandToLun<LRM_VpScsiReadCapacity, 16>);

}  // namespace agent
