// Whether and how the host boots through a port.
#include "RmServices.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// 0x118: the state at byte 4, the port at 8.
static void setBootBios(const Request& request, Reply& reply)
{
    reply.refuseOnFailure(LRM_SetBootBiosState(request.name(8), request.number(4)));
}
static const Handler bootBios(0x118, setBootBios);

// 0x12E: the method at byte 4, its text at 8, the port at 24.
static void setNetboot(const Request& request, Reply& reply)
{
    const std::string text = request.text(8, 16);
    reply.refuseOnFailure(
        LRM_SetNetbootParams(request.name(24), request.number(4), text.empty() ? nullptr : text.c_str()));
}
static const Handler netboot(0x12E, setNetboot);

}  // namespace agent
