// The name server of the fabric. It returns the symbolic names of the remote ports that an adapter finds. A symbolic
// name is a text, for example "Storage port 0".
#include "simulation/adapters/Fabric.h"
#include "simulation/adapters/Targets.h"

namespace sim {
namespace {

constexpr uint16_t GSPN_ID = 0x0118;  // returns the symbolic name of a port, which is identified by its address
constexpr uint16_t GSNN_NN = 0x0139;  // returns the symbolic name of a node, which is identified by its WWNN

// Replies with the symbolic name of the first target for which `matches` returns true.
template <typename Predicate>
CtReject replySymbolicName(Port& port, ByteWriter& reply, Predicate matches)
{
    for (const Target& target : targets(port)) {
        if (!matches(target))
            continue;
        const std::string_view name = target.name;
        reply.u8(static_cast<uint8_t>(name.size()));
        reply.bytes(name.data(), name.size());
        return {};
    }
    return {CT_UNABLE_TO_PERFORM};
}

CtReject replySymbolicPortName(Port& port, ByteReader& request, ByteWriter& reply)
{
    const uint32_t address = request.u32be() & 0xFFFFFF;
    return replySymbolicName(port, reply, [&](const Target& target) { return target.fcId == address; });
}

CtReject replySymbolicNodeName(Port& port, ByteReader& request, ByteWriter& reply)
{
    const uint64_t name = request.u64be();
    return replySymbolicName(port, reply, [&](const Target& target) { return loadBe<uint64_t>(target.wwnn) == name; });
}

const CtHandler portNameHandler(CT_NAME_SERVER, GSPN_ID, replySymbolicPortName);
const CtHandler nodeNameHandler(CT_NAME_SERVER, GSNN_NN, replySymbolicNodeName);

}  // namespace
}  // namespace sim
