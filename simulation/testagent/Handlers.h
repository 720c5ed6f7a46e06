// How the agent answers: one handler for each opcode, registered in the file of its subject.
//
//     // 0x151: is the port there?
//     static void queryPort(const Request& request, Reply& reply) { ... }
//     static const Handler query(0x151, queryPort);
//
// What a handler reports comes from the adapters of its own host, through the local calls of the management library.
// Handlers run one at a time.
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

// Is asked before the handler of its opcode. False when the request is none of its own.
struct SpecialHandler {
    using Function = std::function<bool(const Request& request, Reply& reply)>;
    SpecialHandler(uint16_t opcode, Function function);
};

// The simulated port itself, for what the library has no local calls for; null when there is none of that name.
sim::Port* findPort(HBA_NAME name);

}  // namespace agent
