// Persistent bindings.
#include "RmBindings.h"
#include "platform/agent/Handlers.h"

namespace agent {

// 0x176: the source at byte 4, the port at 8; the answer goes back at byte 4.
static void tellSupport(const Request& request, Reply& reply)
{
    int32_t support = 0;
    if (const RM_STATUS status = LRM_GetBindingSupport(request.name(8), int(request.number(4)), &support))
        return reply.refuseWith(status);
    reply.number(4, uint32_t(support));
}
static const Handler support(0x176, tellSupport);

}  // namespace agent
