// Requests for the targets that a port can see. Each reply contains one page of the list of targets.
#include "simulation/testagent/replies/Targets.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "RmStorage.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

static constexpr uint32_t PADDING = 0xEEEEEEEE;  // a meaningless value for unused fields

void writeNodeEntry(Reply& reply, size_t offset, const RM_NodeInfoEntry& node)
{
    reply.writeNumber(offset, node.Type);
    reply.writeBytes(offset + 4, node.OSDeviceName, 256);
    reply.writeNumber(offset + 260, node.pathID);
    reply.writeNumber(offset + 264, node.targetID);
    reply.writeNumber(offset + 268, node.lun);
    reply.writeNumber(offset + 272, node.d_id);
    reply.writeBytes(offset + 276, node.wwnn.wwn, 8);
    reply.writeBytes(offset + 284, node.wwpn.wwn, 8);
    reply.writeNumber(offset + 292, PADDING);
    reply.writeNumber(offset + 296, uint32_t(node.FcpLun >> 32));
    reply.writeNumber(offset + 300, uint32_t(node.FcpLun));
    reply.writeBytes(offset + 304, node.LUID, 256);
    reply.writeNumber(offset + 560, node.nodeState);
}

void writePageOfNodeEntries(Reply& reply, const RM_NodeInfo& nodes, uint32_t index)
{
    constexpr size_t IS_LAST_PAGE = 4, RESERVED = 12, FIRST_ENTRY = 16;    // offsets in the reply
    constexpr size_t PADDING_OF_ENTRY = NODE_ENTRY_SIZE - sizeof PADDING;  // offset in an entry
    constexpr uint32_t PAGE = (MAX_PAYLOAD_SIZE - FIRST_ENTRY) / NODE_ENTRY_SIZE;
    reply.writeNumber(RESERVED, 0);
    for (uint32_t i = 0; i < PAGE && index + i < nodes.NumberOfEntries; ++i) {
        const size_t entry = FIRST_ENTRY + NODE_ENTRY_SIZE * i;
        writeNodeEntry(reply, entry, nodes.entries[index + i]);
        reply.writeNumber(entry + PADDING_OF_ENTRY, PADDING);
    }
    reply.writeNumber(IS_LAST_PAGE, index + PAGE >= nodes.NumberOfEntries);
}

using Nodes = std::unique_ptr<RM_NodeInfo, decltype(&free)>;

// The values of `targetKind` are 1 for SCSI targets, 2 for NVMe targets, and 3 for both.
static RM_STATUS readTargets(HBA_NAME port, int targetKind, Nodes& nodes)
{
    constexpr uint32_t MAX_NODES = 256;
    nodes.reset(static_cast<RM_NodeInfo*>(calloc(1, sizeof(RM_NodeInfo) + MAX_NODES * sizeof(RM_NodeInfoEntry))));
    nodes->NumberOfEntries = MAX_NODES;
    return LRM_GetAllNodeInfoV2(port, targetKind, nodes.get());
}

static void replyTargetCount(HBA_NAME port, int targetKind, Reply& reply)
{
    Nodes nodes(nullptr, free);
    if (const RM_STATUS status = readTargets(port, targetKind, nodes))
        return reply.refuseWith(status);
    reply.writeCount(16, nodes->NumberOfEntries);
}

static void replyPageOfTargets(HBA_NAME port, int targetKind, uint32_t index, Reply& reply)
{
    Nodes nodes(nullptr, free);
    if (const RM_STATUS status = readTargets(port, targetKind, nodes))
        return reply.refuseWith(status);
    writePageOfNodeEntries(reply, *nodes, index);
}

// Request 0x178: byte 4 contains 0 to get the number of targets, or 1 to get a page of targets from the index at byte 8
// on. Version 1 is only for SCSI targets. Version 2 contains the kind of targets at byte 12, and only returns pages.
static void listTargets(const Request& request, Reply& reply)
{
    constexpr int SCSI_TARGETS = 1;
    const int targetKind = int(request.number(12));  // 0 in version 1
    const HBA_NAME port = request.name(targetKind ? 20 : 16);
    if (request.number(4))
        replyPageOfTargets(port, targetKind ? targetKind : SCSI_TARGETS, request.number(8), reply);
    else
        replyTargetCount(port, SCSI_TARGETS, reply);
}
static const Handler nodes(0x178, listTargets);

// Request 0x17C returns the number of targets for version 2 of request 0x178. The number includes all kinds of targets.
static void replyTotalTargetCount(const Request& request, Reply& reply)
{
    constexpr int ALL_KINDS = 3;
    replyTargetCount(request.name(20), ALL_KINDS, reply);
}
static const Handler nodeCount(0x17C, replyTotalTargetCount);

}  // namespace agent
