#include "common/security/SecureMgmt.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

// Request 0x441 creates a key for one request with secure management. The reply contains the key at byte 8.
static void replyKeyForSecureRequest(const Request&, Reply& reply)
{
    constexpr int CREATE_NEW_KEY = 2;  // with 1, the function would return the current key
    uint8_t key[4];
    if (RM_STATUS status = SM_GetSecureRequestKey(CREATE_NEW_KEY, key))
        reply.refuseWith(status);
    else
        reply.writeBytes(8, key, sizeof key);
}
static const Handler key(0x441, replyKeyForSecureRequest);

}  // namespace agent
