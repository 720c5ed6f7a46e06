// Requests that list and check the ports of this host.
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

static std::vector<HBA_NAME> listLocalPorts()
{
    constexpr uint32_t MAX_PORTS = 1024;
    // The buffer contains 8 bytes for the head of the list, and 8 bytes for each name.
    const auto buffer = std::make_unique<uint64_t[]>(1 + MAX_PORTS);
    RM_NodeAddrList* list = reinterpret_cast<RM_NodeAddrList*>(buffer.get());
    list->count = MAX_PORTS;
    constexpr HBA_NAME UNUSED_HOST{};  // LRM_GetAllNodeAddr() ignores this argument
    if (LRM_GetAllNodeAddr(UNUSED_HOST, list) != RM_STATUS_OK)
        return {};
    return {list->ports, list->ports + std::min(list->count, MAX_PORTS)};
}

// A test can send the command "ports" to the agent. Then the agent reports more ports than the host has. This function
// creates the names of these additional, invented ports.
static HBA_NAME createInventedPortName(uint32_t index)
{
    return {{0x10, 0, 0, 0, 0xFA, 0xCE, uint8_t(index >> 8), uint8_t(index)}};
}

// Returns whether the name is one that createInventedPortName() has created. The host has no port with this name.
static bool isInventedPortName(HBA_NAME port)
{
    return port == createInventedPortName(uint32_t(port.wwn[6]) << 8 | port.wwn[7]);
}

static std::vector<HBA_NAME> listAllPorts()
{
    std::vector<HBA_NAME> ports = listLocalPorts();  // includes the FCoE functions
    for (const Function& function : pciFunctions())
        if (function.kind != FCOE)
            ports.push_back(function.name);
    while (ports.size() < getTestOrders().ports)
        ports.push_back(createInventedPortName(uint32_t(ports.size())));
    return ports;
}

// Request 0x182: the reply contains the number of ports at byte 4, and their names from byte 12 on.
static void listPorts(const Request&, Reply& reply)
{
    const std::vector<HBA_NAME> names = listAllPorts();
    reply.writeCount(4, uint32_t(names.size()));
    reply.writeNumber(8, 0);
    reply.writeBytes(12, names.data(), names.size() * sizeof(HBA_NAME));
}
static const Handler portList(0x182, listPorts);

// Request 0x151 checks whether the port at byte 8 exists and works. The ports that the agent has invented for a test
// (see createInventedPortName()) always work.
static void checkPortExistsAndWorks(const Request& request, Reply& reply)
{
    const HBA_NAME port = request.name(8);
    if (isInventedPortName(port))
        return;
    if (RM_STATUS status = LRM_QueryHBA(port))
        reply.refuseWith(status);
}
static const Handler query(0x151, checkPortExistsAndWorks);

}  // namespace agent
