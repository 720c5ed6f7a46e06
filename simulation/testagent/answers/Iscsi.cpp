// iSCSI on hosts without converged adapters: an initiator, and invented targets, as many as a port's setting says.
#include <algorithm>
#include <cstring>

#include "simulation/adapters/Store.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// 0x301: targets of the port at byte 16, from the one on that byte 8 says. The reply tells their number at byte 4, at 8
// whether more follow, at 12 how many it holds.
static void listTargets(const Request& request, Reply& reply)
{
    constexpr uint32_t PAGE = 17, ENTRY_SIZE = 516;
    constexpr uint8_t CONNECTED = 0xC0;
    const sim::Port* port = findPort(request.name(16));
    if (!port)
        return reply.refuseWith(RM_STATUS_ERROR_INVALID_HANDLE);
    const auto total = uint32_t(port->settingNumber("iscsi-targets"));
    const uint32_t first = std::min(request.number(8), total), end = std::min(first + PAGE, total);
    reply.count(4, total);
    reply.number(8, end < total);
    reply.number(12, end - first);
    reply.number(16, 0x01020304);
    for (uint32_t i = first; i < end; ++i) {
        const size_t entry = 20 + (i - first) * ENTRY_SIZE;
        reply.text(entry, "iqn.2001-04.com.example:storage" + std::to_string(i), 256);
        reply.text(entry + 256, "Storage " + std::to_string(i), 256);
        const uint8_t state[4] = {i == 0 ? CONNECTED : uint8_t(0)};
        reply.bytes(entry + 512, state, sizeof state);
    }
}
static const Handler targets(0x301, listTargets);

// 0x302: default login options at byte 8, then the initiator: its name, alias and default name, and more.
static void tellInitiator(const Request&, Reply& reply)
{
    constexpr size_t OPTIONS = 8, OPTIONS_SIZE = 29, INITIATOR = 44, INITIATOR_SIZE = 2316;
    reply.zeros(OPTIONS, OPTIONS_SIZE);
    reply.number(OPTIONS + 4, 8);  // connections of a session
    reply.zeros(INITIATOR, INITIATOR_SIZE);
    reply.text(INITIATOR, "iqn.2001-04.com.example:initiator", 256);
    reply.text(INITIATOR + 256, "Initiator", 256);
    reply.text(INITIATOR + 512, "iqn.2001-04.com.example:default", 256);
    reply.number(INITIATOR + 772, 1);  // one-way CHAP
}
static const Handler initiator(0x302, tellInitiator);

}  // namespace agent
