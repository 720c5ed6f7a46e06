// The targets that a port sees, in pages.
#include "simulation/testagent/answers/Targets.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "RmStorage.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

void putNodeEntry(Reply& reply, size_t offset, const RM_NodeInfoEntry& node)
{
    reply.number(offset, node.Type);
    reply.bytes(offset + 4, node.OSDeviceName, 256);
    reply.number(offset + 260, node.pathID);
    reply.number(offset + 264, node.targetID);
    reply.number(offset + 268, node.lun);
    reply.number(offset + 272, node.d_id);
    reply.bytes(offset + 276, node.wwnn.wwn, 8);
    reply.bytes(offset + 284, node.wwpn.wwn, 8);
    reply.number(offset + 292, 0xEEEEEEEE);
    reply.number(offset + 296, uint32_t(node.FcpLun >> 32));
    reply.number(offset + 300, uint32_t(node.FcpLun));
    reply.bytes(offset + 304, node.LUID, 256);
    reply.number(offset + 560, node.nodeState);
}

void putNodeEntries(Reply& reply, const RM_NodeInfo& nodes, uint32_t index)
{
    constexpr uint32_t PAGE = (MAX_REPLY_SIZE - 120) / NODE_ENTRY_SIZE;
    reply.number(12, 0);
    for (uint32_t i = 0; i < PAGE && index + i < nodes.NumberOfEntries; ++i) {
        putNodeEntry(reply, 16 + NODE_ENTRY_SIZE * i, nodes.entries[index + i]);
        reply.number(16 + NODE_ENTRY_SIZE * i + 564, 0xEEEEEEEE);
    }
    const bool isLast = index + PAGE >= nodes.NumberOfEntries;
    reply.number(4, isLast);
}

using Nodes = std::unique_ptr<RM_NodeInfo, decltype(&free)>;

static RM_STATUS readNodes(HBA_NAME port, int kind, Nodes& nodes)
{
    constexpr uint32_t ROOM = 256;
    nodes.reset(static_cast<RM_NodeInfo*>(calloc(1, sizeof(RM_NodeInfo) + ROOM * sizeof(RM_NodeInfoEntry))));
    nodes->NumberOfEntries = ROOM;
    return LRM_GetAllNodeInfoV2(port, kind, nodes.get());
}

static void tellCount(HBA_NAME port, int kind, Reply& reply)
{
    Nodes nodes(nullptr, free);
    if (const RM_STATUS status = readNodes(port, kind, nodes))
        return reply.refuseWith(status);
    reply.count(16, nodes->NumberOfEntries);
}

static void tellPage(HBA_NAME port, int kind, uint32_t index, Reply& reply)
{
    Nodes nodes(nullptr, free);
    if (const RM_STATUS status = readNodes(port, kind, nodes))
        return reply.refuseWith(status);
    putNodeEntries(reply, *nodes, index);
}

// 0x178: at byte 4 whether a page is wanted or the count, at 8 the index. Newer hosts say at 12 which kind of targets
// they want; the port then stands at 20 in place of 16.
static void listNodes(const Request& request, Reply& reply)
{
    constexpr int FCP = 1;
    const int kind = int(request.number(12));
    const HBA_NAME port = request.name(kind ? 20 : 16);
    if (request.number(4))
        tellPage(port, kind ? kind : FCP, request.number(8), reply);
    else
        tellCount(port, FCP, reply);
}
static const Handler nodes(0x178, listNodes);

// 0x17C: the count for these newer hosts, whatever kind they will want.
static void countNodes(const Request& request, Reply& reply)
{
    constexpr int ALL = 3;
    tellCount(request.name(20), ALL, reply);
}
static const Handler nodeCount(0x17C, countNodes);

}  // namespace agent
