// Replies to requests about the fabric. A scenario can set these values for a port:
//
//     fabric.objects           0 for an older switch, which rejects requests for priority levels
//     fabric.priority-levels   number of levels; 0 if the fabric does not support them
//     fabric.hops              number of switches on each route
#include "simulation/adapters/Fabric.h"
#include "simulation/adapters/Targets.h"

namespace sim {
namespace {

constexpr uint16_t GET_FABRIC_OBJECT = 0x0103;
constexpr uint16_t TRACE_ROUTE = 0x0400;

// A fabric object is a list of entries. Each entry consists of a tag, the length of the whole entry, and a value. These
// are the tags:
constexpr uint16_t OBJECT_HEAD = 1, PRIORITY_SUPPORT = 2, PRIORITY_LEVEL = 3;
// The lengths of entries, in bytes. They include the 4 bytes for the tag and the length itself.
constexpr uint16_t HEAD_LENGTH = 12;
constexpr uint16_t ENTRY_LENGTH = 8;

// A request for a route contains two names. The word before each name says what kind of name follows: this value
// announces the WWPN of a port.
constexpr uint16_t PORT_NAME = 2;

void writeFabricObjectEntry(ByteWriter& reply, uint16_t tag, uint32_t value)
{
    reply.u16be(tag);
    reply.u16be(ENTRY_LENGTH);
    reply.u32be(value);
}

// Replies with the fabric object that lists the priority levels.
CtReject replyFabricPriorityLevels(Port& port, ByteReader&, ByteWriter& reply)
{
    constexpr uint32_t SUPPORTED = 1u << 24;  // the highest byte says whether the fabric supports levels
    const bool isOlderSwitch = port.getNumericSetting("fabric.objects", 1) == 0;
    if (isOlderSwitch)
        return {CT_NOT_SUPPORTED};  // an older switch has no fabric objects
    const uint32_t levels = static_cast<uint32_t>(port.getNumericSetting("fabric.priority-levels", 3));
    reply.u32be(2 + levels);  // number of entries: the head, PRIORITY_SUPPORT, and one for each level
    reply.u16be(OBJECT_HEAD);
    reply.u16be(HEAD_LENGTH);
    reply.zeros(HEAD_LENGTH - 4);  // the 4 bytes of the tag and the length have already been written
    writeFabricObjectEntry(reply, PRIORITY_SUPPORT, levels ? SUPPORTED : 0);
    for (uint32_t level = 0; level < levels; ++level) {
        // The first two bytes of the value are the limits of the range: 0 to 31, 32 to 63, 64 to 95.
        constexpr uint32_t RANGE_SIZE = 32;
        const uint32_t lowest = level * RANGE_SIZE, highest = lowest + RANGE_SIZE - 1;
        writeFabricObjectEntry(reply, PRIORITY_LEVEL, lowest << 24 | highest << 16);
    }
    return {};
}

// Reads a port name from a request for a route. The kind and the length of the name stand before the name. Returns
// false if the request contains another kind of name.
bool readPortName(ByteReader& request, uint8_t (&name)[8])
{
    const bool isPortName = request.u16be() == PORT_NAME && request.u16be() == sizeof name;
    const uint8_t* from = request.take(sizeof name);
    if (from)
        memcpy(name, from, sizeof name);
    return isPortName && from;
}

// Replies with the route from this port to one of its targets. Each switch on the route has three names, and a number
// for each name.
CtReject replyFabricRouteToTarget(Port& port, ByteReader& request, ByteWriter& reply)
{
    uint8_t source[8], destination[8];
    constexpr uint32_t FIRST_WORD = 1;  // each request for a route begins with this word
    if (request.u32be() != FIRST_WORD || !readPortName(request, source) || !readPortName(request, destination))
        return {CT_LOGICAL_ERROR};
    if (memcmp(source, port->wwpn, sizeof source) != 0 || !findTarget(port, destination))
        return {CT_UNABLE_TO_PERFORM};

    constexpr uint64_t FIRST_NAME = 0x2000A5A500000000;  // the other invented names differ only in their last two bytes
    constexpr uint32_t NAMES_PER_HOP = 3;
    const uint32_t hops = static_cast<uint32_t>(port.getNumericSetting("fabric.hops", 1));
    constexpr size_t FIELDS_BEFORE_STATUS = 24;  // the management library ignores these bytes
    reply.zeros(FIELDS_BEFORE_STATUS);
    reply.u32be(0);  // status
    reply.u32be(hops);
    for (uint32_t hop = 0; hop < hops; ++hop) {
        for (uint32_t i = 0; i < NAMES_PER_HOP; ++i) {
            reply.u64be(FIRST_NAME | hop << 8 | i);
            reply.u32be(hop << 8 | i);
        }
    }
    return {};
}

const CtHandler priorityLevelsHandler(CT_FABRIC_OBJECTS, GET_FABRIC_OBJECT, replyFabricPriorityLevels);
const CtHandler routeHandler(CT_FABRIC_TRACE, TRACE_ROUTE, replyFabricRouteToTarget);

}  // namespace
}  // namespace sim
