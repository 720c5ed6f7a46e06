// Requests that set whether and how the host boots through a port.
#include "RmServices.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// Request 0x118: the state is at byte 4, the port at byte 8.
static void setBootBiosEnabled(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_SetBootBiosState(request.name(8), request.number(4)));
}
static const Handler bootBios(0x118, setBootBiosEnabled);

// Request 0x12E: byte 4 contains 1 to enable booting over the network, or 0 to disable it. The name of the boot method
// is at byte 8, the port at byte 24.
static void setNetworkBoot(const Request& request, Reply& reply)
{
    const std::string method = request.text(8, 16);
    reply.refuseOnFailure(
        LRM_SetNetbootParams(request.name(24), request.number(4), method.empty() ? nullptr : method.c_str()));
}
static const Handler netboot(0x12E, setNetworkBoot);

}  // namespace agent
