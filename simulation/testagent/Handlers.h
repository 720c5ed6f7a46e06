// The agent has one handler for each opcode. The file that implements a handler also registers it:
//
//     static void checkPortExistsAndWorks(const Request& request, Reply& reply) { ... }
//     static const Handler query(0x151, checkPortExistsAndWorks);
//
// Handlers read the adapters through the local functions of the management library. Only one handler runs at a time.
#pragma once

#include <functional>

#include "simulation/testagent/Message.h"

namespace sim {
class Port;
}

namespace agent {

using HandlerFunction = void (*)(const Request& request, Reply& reply);
struct Handler {
    Handler(uint16_t opcode, HandlerFunction function);
};
bool hasHandler(uint16_t opcode);

// An overriding handler is called before the normal handler of its opcode, for example for converged adapters. If it
// returns false, the normal handler runs.
struct OverridingHandler {
    using Function = std::function<bool(const Request& request, Reply& reply)>;
    OverridingHandler(uint16_t opcode, Function function);
};

// Returns the simulated port with this name, or null if there is none. Handlers use the simulated port directly for
// data that the management library cannot read locally.
sim::Port* findPort(HBA_NAME name);

}  // namespace agent
