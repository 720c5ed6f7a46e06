// Simulates the target-mode driver on the ports that a test has selected with the order "target-mode".
#include "simulation/testagent/Handlers.h"
#include "simulation/testagent/Orders.h"

namespace agent {

static constexpr uint32_t TARGET_MODE_DRIVER = 9;

// Request 0x180: the port is at byte 8. If the port has a normal driver, the function returns false, and the normal
// handler of this opcode replies.
static bool replyDriverTypeIfInTargetMode(const Request& request, Reply& reply)
{
    const bool isInTargetMode = getTestOrders().targetPorts.contains(request.name(8));
    if (isInTargetMode)
        reply.writeNumber(4, TARGET_MODE_DRIVER);
    return isInTargetMode;
}
static const OverridingHandler driverType(0x180, replyDriverTypeIfInTargetMode);

// Request 0x106: the reply contains 8 bytes, the 64-bit counters, and the 32-bit counters. All values are invented.
static void replyTargetModeStatistics(const Request& request, Reply& reply)
{
    constexpr size_t WIDE_COUNTERS = 39, NARROW_COUNTERS = 16;
    constexpr size_t RECORD = 32, FIRST_WIDE = RECORD + 8, FIRST_NARROW = FIRST_WIDE + 8 * WIDE_COUNTERS;  // offsets
    if (!getTestOrders().targetPorts.contains(request.name(16)))
        return reply.refuseWith(RM_STATUS_ERROR_TARGET_MODE);  // only a target-mode driver has these statistics
    reply.writeNumberOfWidth(RECORD, 0x0102030405060708, 8);
    for (size_t i = 0; i < WIDE_COUNTERS; ++i)
        reply.writeNumberOfWidth(FIRST_WIDE + 8 * i, 0x100000001 + i, 8);
    for (size_t i = 0; i < NARROW_COUNTERS; ++i)
        reply.writeNumberOfWidth(FIRST_NARROW + 4 * i, 101 + i, 4);
}
static const Handler statistics(0x106, replyTargetModeStatistics);

}  // namespace agent
