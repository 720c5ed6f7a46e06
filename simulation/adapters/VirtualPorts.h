// Virtual ports (NPIV) are additional names under which a port has logged in to the fabric. They exist until the driver
// is loaded again.
#pragma once

#include <span>

#include "simulation/adapters/Store.h"

namespace sim {

inline constexpr size_t MAX_VIRTUAL_PORTS = 64;

struct VirtualPort {
    uint8_t wwpn[8];
    uint8_t wwnn[8];
    char name[256];
    // True if the driver library has created the virtual port. The library removes only such ports.
    bool isCreatedByLibrary = false;
    uint32_t fcId = 0;  // address in the fabric; addVirtualPort() chooses it
};

// Keep the port locked while you use these functions and their results.
std::span<const VirtualPort> virtualPorts(const Port& port);
const VirtualPort* findVirtualPort(const Port& port, const uint8_t wwpn[8]);
// Returns false if the port already has MAX_VIRTUAL_PORTS virtual ports.
bool addVirtualPort(Port& port, const VirtualPort& added);
bool removeVirtualPort(Port& port, const uint8_t wwpn[8]);

// Returns whether `wwpn` is the name of this port or of one of its virtual ports.
bool hasPhysicalOrVirtualWwpn(const Port& port, const uint8_t wwpn[8]);

}  // namespace sim
