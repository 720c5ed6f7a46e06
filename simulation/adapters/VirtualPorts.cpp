#include "simulation/adapters/VirtualPorts.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "simulation/adapters/Control.h"

namespace sim {
namespace {

struct VirtualPortState {
    uint32_t count;
    uint8_t lastAddress;  // the last byte of the fabric address of the newest virtual port
    VirtualPort ports[MAX_VIRTUAL_PORTS];
};

VirtualPortState& getVirtualPortState(const Port& port)
{
    return port.record<VirtualPortState>("virtual ports");
}

// Virtual ports exist only until the driver is loaded again.
const OnChange onChange([](Port& port, Change change) {
    if (change != Change::Driver)
        return;
    std::lock_guard lock(port);
    const uint32_t removedCount = std::exchange(getVirtualPortState(port).count, 0);
    if (removedCount > 0)
        notifyChange(port, Change::VirtualPorts);
});

}  // namespace

std::span<const VirtualPort> virtualPorts(const Port& port)
{
    const VirtualPortState& state = getVirtualPortState(port);
    return {state.ports, state.count};
}

const VirtualPort* findVirtualPort(const Port& port, const uint8_t wwpn[8])
{
    for (const VirtualPort& virtualPort : virtualPorts(port)) {
        if (memcmp(virtualPort.wwpn, wwpn, sizeof virtualPort.wwpn) == 0)
            return &virtualPort;
    }
    return nullptr;
}

bool addVirtualPort(Port& port, const VirtualPort& added)
{
    VirtualPortState& state = getVirtualPortState(port);
    if (state.count == MAX_VIRTUAL_PORTS)
        return false;
    state.ports[state.count] = added;
    // The fabric address of a virtual port differs from that of its physical port only in the last byte.
    state.ports[state.count].fcId = (port->fcId & 0xFFFF00) | ++state.lastAddress;
    ++state.count;
    notifyChange(port, Change::VirtualPorts);
    return true;
}

bool removeVirtualPort(Port& port, const uint8_t wwpn[8])
{
    const VirtualPort* removed = findVirtualPort(port, wwpn);
    if (!removed)
        return false;
    VirtualPortState& state = getVirtualPortState(port);
    // Move the virtual ports after the removed one forward by one place.
    std::copy(removed + 1, static_cast<const VirtualPort*>(state.ports + state.count),
              state.ports + (removed - state.ports));
    --state.count;
    notifyChange(port, Change::VirtualPorts);
    return true;
}

bool hasPhysicalOrVirtualWwpn(const Port& port, const uint8_t wwpn[8])
{
    return memcmp(port->wwpn, wwpn, sizeof port->wwpn) == 0 || findVirtualPort(port, wwpn);
}

}  // namespace sim
