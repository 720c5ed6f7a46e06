// Requests for the capabilities of local ports.
#include "RmAttributes.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// Refuses a request for capabilities. The library reads the status of such a request from the explanation byte.
static void refuseWithStatusInExplanation(Reply& reply, RM_STATUS status)
{
    reply.refuse(VENDOR_SPECIFIC, uint8_t(status));
}

// Request 0x200: the number of the capability is at byte 4, the port at byte 8.
static void replyCapability(const Request& request, Reply& reply)
{
    uint32_t value = 0;
    if (const RM_STATUS status = LRM_GetHBAFeature(request.name(8), request.number(4), &value))
        return refuseWithStatusInExplanation(reply, status);
    reply.writeNumber(4, value);
}
static const Handler oneCapability(0x200, replyCapability);

// Request 0x201: the number of capabilities is at byte 4, the port at byte 8. The reply has one byte for each
// capability.
static void listPortCapabilities(const Request& request, Reply& reply)
{
    uint8_t values[512] = {};  // LRM_GetHBAFeatureList() refuses a larger count
    const uint32_t count = request.number(4);
    if (const RM_STATUS status = LRM_GetHBAFeatureList(request.name(8), count, values))
        return refuseWithStatusInExplanation(reply, status);
    reply.writeBytes(4, values, count);
}
static const Handler allCapabilities(0x201, listPortCapabilities);

}  // namespace agent
