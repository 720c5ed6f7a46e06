// What the ports of the agent's host can do.
#include "RmAttributes.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// The builders of these requests find the status in the explanation.
static void refuseWith(Reply& reply, RM_STATUS status)
{
    reply.refuse(VENDOR_SPECIFIC, uint8_t(status));
}

// 0x200: of the port at byte 8, the capability whose number stands at byte 4.
static void tellCapability(const Request& request, Reply& reply)
{
    uint32_t value = 0;
    if (const RM_STATUS status = LRM_GetHBAFeature(request.name(8), request.number(4), &value))
        return refuseWith(reply, status);
    reply.number(4, value);
}
static const Handler one(0x200, tellCapability);

// 0x201: as many as byte 4 says, a byte for each.
static void listCapabilities(const Request& request, Reply& reply)
{
    uint8_t values[512] = {};
    const uint32_t count = request.number(4);
    if (const RM_STATUS status = LRM_GetHBAFeatureList(request.name(8), count, values))
        return refuseWith(reply, status);
    reply.bytes(4, values, count);
}
static const Handler all(0x201, listCapabilities);

}  // namespace agent
