// Encryption on this host.
#include "rmapi/config/lunencryption/Encryption.h"

#define HAND_ON(name, arguments, ...) \
    RM_STATUS LRM_##name(__VA_ARGS__) \
    {                                 \
        return CRM_##name arguments;  \
    }

RM_ENCRYPTION_CALLS(HAND_ON)
HAND_ON(InitializeKeyManagerClient, ())

const char* LRM_GetRizSecErrorString()
{
    return CRM_GetRizSecErrorString();
}
