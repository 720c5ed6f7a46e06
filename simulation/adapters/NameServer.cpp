// What the fabric's name server tells of the ports that an adapter sees.
#include "simulation/adapters/Fabric.h"
#include "simulation/adapters/Targets.h"

namespace sim {
namespace {

constexpr uint16_t GSPN_ID = 0x0118;  // symbolic name of a port, by its address
constexpr uint16_t GSNN_NN = 0x0139;  // symbolic name of a node, by its name

template <typename Predicate>
CtReject symbolicName(Port& port, ByteWriter& answer, Predicate isMeant)
{
    for (const Target& target : targets(port)) {
        if (!isMeant(target))
            continue;
        const std::string_view name = target.name;
        answer.u8(static_cast<uint8_t>(name.size()));
        answer.bytes(name.data(), name.size());
        return {};
    }
    return {CT_UNABLE_TO_PERFORM};
}

CtReject portName(Port& port, ByteReader& request, ByteWriter& answer)
{
    const uint32_t address = request.u32be() & 0xFFFFFF;
    return symbolicName(port, answer, [&](const Target& target) { return target.fcId == address; });
}

CtReject nodeName(Port& port, ByteReader& request, ByteWriter& answer)
{
    const uint64_t name = request.u64be();
    return symbolicName(port, answer, [&](const Target& target) { return loadBe<uint64_t>(target.wwnn) == name; });
}

const CtHandler byAddress(CT_NAME_SERVER, GSPN_ID, portName);
const CtHandler byName(CT_NAME_SERVER, GSNN_NN, nodeName);

}  // namespace
}  // namespace sim
