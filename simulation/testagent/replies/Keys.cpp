#include "common/security/SecureMgmt.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// Request 0x441 creates a key for one request with secure management. The reply contains the key at byte 8.
static void replyRequestKey(const Request&, Reply& reply)
{
    uint8_t key[4];
    if (RM_STATUS status = SM_GetSecureRequestKey(2, key))
        reply.refuseWith(status);
    else
        reply.writeBytes(8, key, sizeof key);
}
static const Handler key(0x441, replyRequestKey);

}  // namespace agent
