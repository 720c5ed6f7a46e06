// Ports are restarted, taken out of service and asked for their state.
#include <cstdio>

#include "RmPortControl.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// 0x124: the port stands at byte 8. An unknown one has a code of its own.
static void resetPort(const Request& request, Reply& reply)
{
    constexpr RM_STATUS UNKNOWN_PORT_SENT = 16;
    const RM_STATUS status = LRM_ResetHBA(request.name(8), int(request.number(4)));
    if (status)
        reply.refuseWith(status == RM_STATUS_ERROR_WWN_FORMAT ? UNKNOWN_PORT_SENT : status);
}
static const Handler reset(0x124, resetPort);

// 0x431: in or out of service at byte 8, the port at 12; what activates the change goes back at byte 8.
static void enablePort(const Request& request, Reply& reply)
{
    uint8_t activation = 0;
    if (const RM_STATUS status = LRM_SetPortEnabled(request.name(12), int(request.number(8)), &activation))
        return reply.refuseWith(status);
    reply.number(8, activation);
}
static const Handler enable(0x431, enablePort);

// 0x152: no port, only a value at byte 8.
static void tellStatus(const Request&, Reply&) {}
static const Handler status(0x152, tellStatus);

// 0x183: two numbers from byte 4 and a status.
static void tellDriverLibrary(const Request&, Reply& reply)
{
    char text[256] = "";
    uint32_t first = 0, second = 0;
    const bool isKnown = KDL_GetLibVer(text) == KDL_OK && sscanf(text, "%u.%u", &first, &second) == 2;
    reply.number(4, first);
    reply.number(8, second);
    reply.number(12, isKnown ? RM_STATUS_OK : RM_STATUS_ERROR);
}
static const Handler driverLibrary(0x183, tellDriverLibrary);

}  // namespace agent
