// Virtual ports (NPIV): further names under which a port has logged in to its fabric. They last until the driver is
// loaded anew.
#pragma once

#include <span>

#include "simulation/adapters/Store.h"

namespace sim {

inline constexpr size_t MAX_VIRTUAL_PORTS = 64;

struct VirtualPort {
    uint8_t wwpn[8];
    uint8_t wwnn[8];
    char name[256];
    bool isManaged = false;  // made through the driver library, which removes no other
};

// The port must be locked while they are used.
std::span<const VirtualPort> virtualPorts(const Port& port);
const VirtualPort* findVirtualPort(const Port& port, const uint8_t wwpn[8]);
bool addVirtualPort(Port& port, const VirtualPort& added);  // false when there is no more room
bool removeVirtualPort(Port& port, const uint8_t wwpn[8]);

// The port's own name, or that of one of its virtual ports.
bool hasWwpn(const Port& port, const uint8_t wwpn[8]);

}  // namespace sim
