// Requests for the targets that a port can see. The list is sent in pages.
#include "simulation/testagent/replies/Targets.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "RmStorage.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

static constexpr uint32_t PADDING = 0xEEEEEEEE;  // fills unused fields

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

void writeNodeEntries(Reply& reply, const RM_NodeInfo& nodes, uint32_t index)
{
    constexpr size_t FIRST_ENTRY = 16;
    constexpr uint32_t PAGE = (MAX_PAYLOAD_SIZE - FIRST_ENTRY) / NODE_ENTRY_SIZE;
    reply.writeNumber(12, 0);
    for (uint32_t i = 0; i < PAGE && index + i < nodes.NumberOfEntries; ++i) {
        const size_t entry = FIRST_ENTRY + NODE_ENTRY_SIZE * i;
        writeNodeEntry(reply, entry, nodes.entries[index + i]);
        reply.writeNumber(entry + 564, PADDING);
    }
    const bool isLast = index + PAGE >= nodes.NumberOfEntries;
    reply.writeNumber(4, isLast);
}

using Nodes = std::unique_ptr<RM_NodeInfo, decltype(&free)>;

static RM_STATUS readTargets(HBA_NAME port, int kind, Nodes& nodes)
{
    constexpr uint32_t MAX_NODES = 256;
    nodes.reset(static_cast<RM_NodeInfo*>(calloc(1, sizeof(RM_NodeInfo) + MAX_NODES * sizeof(RM_NodeInfoEntry))));
    nodes->NumberOfEntries = MAX_NODES;
    return LRM_GetAllNodeInfoV2(port, kind, nodes.get());
}

static void replyTargetCount(HBA_NAME port, int kind, Reply& reply)
{
    Nodes nodes(nullptr, free);
    if (const RM_STATUS status = readTargets(port, kind, nodes))
        return reply.refuseWith(status);
    reply.writeCount(16, nodes->NumberOfEntries);
}

static void replyPageOfTargets(HBA_NAME port, int kind, uint32_t index, Reply& reply)
{
    Nodes nodes(nullptr, free);
    if (const RM_STATUS status = readTargets(port, kind, nodes))
        return reply.refuseWith(status);
    writeNodeEntries(reply, *nodes, index);
}

// Request 0x178: byte 4 contains 0 to get the number of entries, or 1 to get a page that begins at the index in byte
// 8. Byte 16 contains the port. Newer hosts send the kind of targets at byte 12, and the port at byte 20.
static void listTargets(const Request& request, Reply& reply)
{
    constexpr int FCP = 1;
    const int kind = int(request.number(12));
    const HBA_NAME port = request.name(kind ? 20 : 16);
    if (request.number(4))
        replyPageOfTargets(port, kind ? kind : FCP, request.number(8), reply);
    else
        replyTargetCount(port, FCP, reply);
}
static const Handler nodes(0x178, listTargets);

// Request 0x17C: newer hosts use this request to get the number of entries. The number includes all kinds of targets.
static void countTargets(const Request& request, Reply& reply)
{
    constexpr int ALL_KINDS = 3;
    replyTargetCount(request.name(20), ALL_KINDS, reply);
}
static const Handler nodeCount(0x17C, countTargets);

}  // namespace agent
