// Requests for iSCSI on hosts without converged adapters. The initiator and its targets are invented. The setting
// "iscsi-targets" of a port is the number of targets.
#include <algorithm>
#include <cstring>

#include "simulation/adapters/Store.h"
#include "simulation/testagent/converged/Functions.h"

namespace agent {

// On a host with converged adapters, the handlers in this file receive only requests for ports without iSCSI. Refuses
// such a request, and returns true.
static bool refuseOnConvergedHost(Reply& reply)
{
    if (pciFunctions().empty())
        return false;
    reply.refuseWith(RM_STATUS_ERROR_ILLEGAL_MAC);
    return true;
}

// Request 0x301 lists the iSCSI targets, from the index at byte 8 on. The setting "iscsi-targets" of the port is their
// number.
static void listTargets(const Request& request, Reply& reply)
{
    constexpr uint32_t PAGE = 17, ENTRY_SIZE = 516, INVENTED_VALUE = 0x01020304;
    constexpr uint8_t CONNECTED = 0xC0;
    if (refuseOnConvergedHost(reply))
        return;
    const sim::Port* port = findPort(request.name(16));
    if (!port)
        return reply.refuseWith(RM_STATUS_ERROR_INVALID_HANDLE);
    const auto total = uint32_t(port->getNumericSetting("iscsi-targets"));
    const uint32_t first = std::min(request.number(8), total), end = std::min(first + PAGE, total);
    reply.writeCount(4, total);
    reply.writeNumber(8, end < total);
    reply.writeNumber(12, end - first);
    reply.writeNumber(16, INVENTED_VALUE);
    for (uint32_t i = first; i < end; ++i) {
        const size_t entry = 20 + (i - first) * ENTRY_SIZE;
        reply.writeText(entry, "iqn.2001-04.com.example:storage" + std::to_string(i), 256);
        reply.writeText(entry + 256, "Storage " + std::to_string(i), 256);
        // Only the first target is connected.
        const uint8_t state[4] = {i == 0 ? CONNECTED : uint8_t(0)};
        reply.writeBytes(entry + 512, state, sizeof state);
    }
}
static const Handler targets(0x301, listTargets);

// Request 0x302: the reply contains the default login options at byte 8. The data of the initiator follow: its name,
// alias, default name and other fields.
static void replyInitiatorSettings(const Request&, Reply& reply)
{
    constexpr size_t OPTIONS = 8, OPTIONS_SIZE = 29, INITIATOR = 44, INITIATOR_SIZE = 2316;
    if (refuseOnConvergedHost(reply))
        return;
    reply.writeZeros(OPTIONS, OPTIONS_SIZE);
    reply.writeNumber(OPTIONS + 4, 8);  // maximum number of connections in a session
    reply.writeZeros(INITIATOR, INITIATOR_SIZE);
    reply.writeText(INITIATOR, "iqn.2001-04.com.example:initiator", 256);
    reply.writeText(INITIATOR + 256, "Initiator", 256);
    reply.writeText(INITIATOR + 512, "iqn.2001-04.com.example:default", 256);
    reply.writeNumber(INITIATOR + 772, 1);  // one-way CHAP
}
static const Handler initiator(0x302, replyInitiatorSettings);

}  // namespace agent
