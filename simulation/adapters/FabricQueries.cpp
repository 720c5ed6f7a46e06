// What the fabric tells of itself: the priority levels that it offers, and the way from one port to another. A port's
// settings say how many levels ("fabric.priority-levels", 0: it has none) and switches ("fabric.hops") there are.
#include "simulation/adapters/Fabric.h"
#include "simulation/adapters/Targets.h"

namespace sim {
namespace {

constexpr uint16_t GET_FABRIC_OBJECT = 0x0103;
constexpr uint16_t TRACE_ROUTE = 0x0400;

// An entry of the object: its length includes the head.
void entry(ByteWriter& answer, uint16_t tag, uint32_t value)
{
    answer.u16be(tag);
    answer.u16be(8);
    answer.u32be(value);
}

CtReject priorityLevels(Port& port, ByteReader&, ByteWriter& answer)
{
    if (!port.settingNumber("fabric.objects", 1))  // an older switch
        return {CT_NOT_SUPPORTED};
    const uint32_t levels = static_cast<uint32_t>(port.settingNumber("fabric.priority-levels", 3));
    answer.u32be(2 + levels);
    answer.u16be(1);
    answer.u16be(12);
    answer.zeros(8);
    entry(answer, 2, levels ? 1u << 24 : 0);
    for (uint32_t level = 1; level <= levels; ++level)
        entry(answer, 3, level << 16);
    return {};
}

// A port name with the head of its kind.
bool readName(ByteReader& request, uint8_t (&name)[8])
{
    const bool isPortName = request.u16be() == 2 && request.u16be() == sizeof name;
    const uint8_t* from = request.take(sizeof name);
    if (from)
        memcpy(name, from, sizeof name);
    return isPortName && from;
}

CtReject traceRoute(Port& port, ByteReader& request, ByteWriter& answer)
{
    uint8_t source[8], destination[8];
    if (request.u32be() != 1 || !readName(request, source) || !readName(request, destination))
        return {CT_LOGICAL_ERROR};
    if (memcmp(source, port->wwpn, sizeof source) != 0 || !findTarget(port, destination))
        return {CT_UNABLE_TO_PERFORM};

    constexpr uint64_t SWITCH_PORTS = 0x2000A5A500000000;
    const uint32_t hops = static_cast<uint32_t>(port.settingNumber("fabric.hops", 1));
    answer.zeros(24);
    answer.u32be(0);  // status
    answer.u32be(hops);
    for (uint32_t hop = 0; hop < hops; ++hop) {
        for (uint32_t place = 0; place < 3; ++place) {
            answer.u64be(SWITCH_PORTS | hop << 8 | place);
            answer.u32be(hop << 8 | place);
        }
    }
    return {};
}

const CtHandler objects(CT_FABRIC_OBJECTS, GET_FABRIC_OBJECT, priorityLevels);
const CtHandler routes(CT_FABRIC_TRACE, TRACE_ROUTE, traceRoute);

}  // namespace
}  // namespace sim
