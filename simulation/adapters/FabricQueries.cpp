// Replies to requests about the fabric itself: its priority levels, and the route between two ports. The settings of a
// port define the number of levels ("fabric.priority-levels", 0 for none) and of switches on each route
// ("fabric.hops").
#include "simulation/adapters/Fabric.h"
#include "simulation/adapters/Targets.h"

namespace sim {
namespace {

constexpr uint16_t GET_FABRIC_OBJECT = 0x0103;
constexpr uint16_t TRACE_ROUTE = 0x0400;

// The tags in a fabric object. It is a list of entries, each with a tag, a length and a value.
constexpr uint16_t OBJECT_HEAD = 1, PRIORITY_SUPPORT = 2, PRIORITY_LEVEL = 3;

// The type of a port name in a request for a route.
constexpr uint16_t PORT_NAME = 2;

// Writes an entry of the fabric object. Its length includes the tag and the length.
void writeEntry(ByteWriter& reply, uint16_t tag, uint32_t value)
{
    reply.u16be(tag);
    reply.u16be(8);
    reply.u32be(value);
}

CtReject replyPriorityLevels(Port& port, ByteReader&, ByteWriter& reply)
{
    if (!port.settingNumber("fabric.objects", 1))  // an older switch does not support this request
        return {CT_NOT_SUPPORTED};
    const uint32_t levels = static_cast<uint32_t>(port.settingNumber("fabric.priority-levels", 3));
    reply.u32be(2 + levels);  // number of entries
    reply.u16be(OBJECT_HEAD);
    reply.u16be(12);  // length of this entry
    reply.zeros(8);
    writeEntry(reply, PRIORITY_SUPPORT, levels ? 1u << 24 : 0);
    for (uint32_t level = 1; level <= levels; ++level)
        writeEntry(reply, PRIORITY_LEVEL, level << 16);
    return {};
}

// Reads a port name, which begins with its type and its length.
bool readName(ByteReader& request, uint8_t (&name)[8])
{
    const bool isPortName = request.u16be() == PORT_NAME && request.u16be() == sizeof name;
    const uint8_t* from = request.take(sizeof name);
    if (from)
        memcpy(name, from, sizeof name);
    return isPortName && from;
}

CtReject replyRoute(Port& port, ByteReader& request, ByteWriter& reply)
{
    uint8_t source[8], destination[8];
    if (request.u32be() != 1 || !readName(request, source) || !readName(request, destination))
        return {CT_LOGICAL_ERROR};
    if (memcmp(source, port->wwpn, sizeof source) != 0 || !findTarget(port, destination))
        return {CT_UNABLE_TO_PERFORM};

    constexpr uint64_t SWITCH_PORTS = 0x2000A5A500000000;
    constexpr uint32_t PORTS_PER_HOP = 3;
    const uint32_t hops = static_cast<uint32_t>(port.settingNumber("fabric.hops", 1));
    reply.zeros(24);
    reply.u32be(0);  // status
    reply.u32be(hops);
    for (uint32_t hop = 0; hop < hops; ++hop) {
        for (uint32_t i = 0; i < PORTS_PER_HOP; ++i) {
            reply.u64be(SWITCH_PORTS | hop << 8 | i);
            reply.u32be(hop << 8 | i);
        }
    }
    return {};
}

const CtHandler priorityLevelsHandler(CT_FABRIC_OBJECTS, GET_FABRIC_OBJECT, replyPriorityLevels);
const CtHandler routeHandler(CT_FABRIC_TRACE, TRACE_ROUTE, replyRoute);

}  // namespace
}  // namespace sim
