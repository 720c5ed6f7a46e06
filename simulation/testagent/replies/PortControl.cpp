// Requests that restart ports, take them out of service, or read the version of the driver library.
#include <cstdio>

#include "RmPortControl.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// Request 0x124: the kind of reset is at byte 4, the port at byte 8. The library expects a special code if the port is
// unknown.
static void resetPort(const Request& request, Reply& reply)
{
    constexpr RM_STATUS UNKNOWN_PORT = 16;
    const RM_STATUS status = LRM_ResetHBA(request.name(8), int(request.number(4)));
    if (status)
        reply.refuseWith(status == RM_STATUS_ERROR_WWN_FORMAT ? UNKNOWN_PORT : status);
}
static const Handler reset(0x124, resetPort);

// Request 0x431: byte 8 is 0 to take the port out of service, or 1 to put it back. The reply says what must happen
// before the change takes effect.
static void setPortEnabled(const Request& request, Reply& reply)
{
    uint8_t activation = 0;
    if (const RM_STATUS status = LRM_SetPortEnabled(request.name(12), int(request.number(8)), &activation))
        return reply.refuseWith(status);
    reply.writeNumber(8, activation);
}
static const Handler enable(0x431, setPortEnabled);

// Request 0x152: the library only checks whether the agent accepts the request. So the reply contains no data.
static void sendReplyWithoutData(const Request&, Reply&) {}
static const Handler status(0x152, sendReplyWithoutData);

// Request 0x183: the reply contains the two parts of the version of the driver library from byte
// 4 on, and then a status.
static void replyDriverLibraryVersion(const Request&, Reply& reply)
{
    char text[256] = "";
    uint32_t major = 0, minor = 0;
    const bool isValid = KDL_GetLibVer(text) == KDL_OK && sscanf(text, "%u.%u", &major, &minor) == 2;
    reply.writeNumber(4, major);
    reply.writeNumber(8, minor);
    reply.writeNumber(12, isValid ? RM_STATUS_OK : RM_STATUS_ERROR);
}
static const Handler driverLibrary(0x183, replyDriverLibraryVersion);

}  // namespace agent
