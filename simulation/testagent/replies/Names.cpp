// Requests for the names of ports. Byte 4 of each reply contains details about the names, for example
// RM_WWN_STATUS_IN_USE. A refusal also contains these details, and the status code in its explanation byte.
#include "RmNames.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// Writes the details about the names of a port, and refuses the request if `status` is a failure. The details can say
// why the names cannot be used, for example RM_WWN_STATUS_IN_USE.
static void replyPortNameDetailsAndStatus(Reply& reply, RM_STATUS status, uint32_t details)
{
    reply.writeNumber(4, details);
    if (status)
        reply.refuse(VENDOR_SPECIFIC, statusByte(status));
}

// Request 0x1F7 reads whether the names of a port can be changed. The port is at byte 4. The details are flags of
// RM_WwnCapability.
static void replyWhetherPortNamesCanBeChanged(const Request& request, Reply& reply)
{
    uint32_t capability = 0;
    const RM_STATUS status = LRM_GetWWNCapability(request.name(4), &capability);
    replyPortNameDetailsAndStatus(reply, status, capability);
}
static const Handler capability(0x1F7, replyWhetherPortNamesCanBeChanged);

// Request 0x1F8: the kind of names is at byte 4, the port at byte 8. The reply contains the names at bytes 8 and 16.
static void replyPortNames(const Request& request, Reply& reply)
{
    HBA_NAME wwpn{}, wwnn{};
    RM_WWN_STATUS details = 0;
    const RM_STATUS status = LRM_ReadWWN(request.name(8), request.number(4), &wwpn, &wwnn, &details);
    replyPortNameDetailsAndStatus(reply, status, details);
    reply.writeBytes(8, &wwpn, 8);
    reply.writeBytes(16, &wwnn, 8);
}
static const Handler names(0x1F8, replyPortNames);

// Request 0x1F9: the kind of names is at byte 4, the new names at bytes 8 and 16, the port at byte 24.
static void changePortNames(const Request& request, Reply& reply)
{
    RM_WWN_STATUS details = 0;
    const RM_STATUS status =
        LRM_ChangeWWN(request.name(24), request.name(8), request.name(16), request.number(4), &details);
    replyPortNameDetailsAndStatus(reply, status, details);
}
static const Handler change(0x1F9, changePortNames);

// Request 0x1FA: the kind of names is at byte 4, the port at byte 8.
static void restorePortNames(const Request& request, Reply& reply)
{
    RM_WWN_STATUS details = 0;
    const RM_STATUS status = LRM_RestoreWWN(request.name(8), request.number(4), &details);
    replyPortNameDetailsAndStatus(reply, status, details);
}
static const Handler restore(0x1FA, restorePortNames);

}  // namespace agent
