// Ports that a test has made target-mode ports.
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

static constexpr uint32_t TARGET_MODE_DRIVER = 9;

// 0x180
static bool tellDriverType(const Request& request, Reply& reply)
{
    const bool isTarget = orders().targetPorts.contains(request.name(8));
    if (isTarget)
        reply.number(4, TARGET_MODE_DRIVER);
    return isTarget;
}
static const SpecialHandler driverType(0x180, tellDriverType);

// 0x106: of the port at byte 16. Behind 8 bytes that count up from 1, the wide counters count up from 0x100000001 and
// the narrow ones from 101.
static void tellStatistics(const Request& request, Reply& reply)
{
    constexpr size_t RECORD = 32, WIDE = 39, NARROW = 16;
    if (!orders().targetPorts.contains(request.name(16)))
        return reply.refuseWith(RM_STATUS_ERROR_TARGET_MODE);
    reply.numberOfWidth(RECORD, 0x0102030405060708, 8);
    for (size_t i = 0; i < WIDE; ++i)
        reply.numberOfWidth(RECORD + 8 + 8 * i, 0x100000001 + i, 8);
    for (size_t i = 0; i < NARROW; ++i)
        reply.numberOfWidth(RECORD + 320 + 4 * i, 101 + i, 4);
}
static const Handler statistics(0x106, tellStatistics);

}  // namespace agent
