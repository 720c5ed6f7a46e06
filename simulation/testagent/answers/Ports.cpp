// The ports of the agent's host.
#include <algorithm>
#include <memory>

#include "RmPortControl.h"
#include "RmStorage.h"
#include "simulation/adapters/Store.h"
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

sim::Port* findPort(HBA_NAME name)
{
    return sim::Store::get() ? sim::Store::get()->findPortByWwpn(name.wwn) : nullptr;
}

static std::vector<HBA_NAME> realPorts()
{
    constexpr uint32_t ROOM = 1024;
    const auto list = std::make_unique<uint64_t[]>(1 + ROOM);  // names of eight bytes behind a head of eight
    RM_NodeAddrList* found = reinterpret_cast<RM_NodeAddrList*>(list.get());
    found->count = ROOM;
    if (LRM_GetAllNodeAddr({}, found) != RM_STATUS_OK)
        return {};
    return {found->ports, found->ports + std::min(found->count, ROOM)};
}

static HBA_NAME inventedPort(uint32_t index)
{
    return {{0x10, 0, 0, 0, 0xFA, 0xCE, uint8_t(index >> 8), uint8_t(index)}};
}

static bool isInvented(HBA_NAME port)
{
    return port == inventedPort(uint32_t(port.wwn[6]) << 8 | port.wwn[7]);
}

static std::vector<HBA_NAME> allPorts()
{
    std::vector<HBA_NAME> ports = realPorts();
    for (const Function& function : functions())
        if (function.kind != FCOE)
            ports.push_back(function.name);
    while (ports.size() < orders().ports)
        ports.push_back(inventedPort(uint32_t(ports.size())));
    return ports;
}

// 0x182: their number at byte 4, their names from byte 12.
static void listPorts(const Request&, Reply& reply)
{
    const std::vector<HBA_NAME> names = allPorts();
    reply.count(4, uint32_t(names.size()));
    reply.number(8, 0);
    reply.bytes(12, names.data(), names.size() * sizeof(HBA_NAME));
}
static const Handler list(0x182, listPorts);

// 0x151: does the port of the name at byte 8 answer?
static void queryPort(const Request& request, Reply& reply)
{
    const HBA_NAME port = request.name(8);
    if (isInvented(port))
        return;
    if (RM_STATUS status = LRM_QueryHBA(port))
        reply.refuseWith(status);
}
static const Handler query(0x151, queryPort);

}  // namespace agent
