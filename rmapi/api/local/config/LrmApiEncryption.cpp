// Functions for LUN encryption on this host. The macro below defines an LRM_ function for each entry of the list
// RM_ENCRYPTION_CALLS. The LRM_ function calls the CRM_ function of the same name.
#include "rmapi/config/lunencryption/Encryption.h"

#define DEFINE_LRM_FUNCTION(name, arguments, ...) \
    RM_STATUS LRM_##name(__VA_ARGS__)             \
    {                                             \
        return CRM_##name arguments;              \
    }

RM_ENCRYPTION_CALLS(DEFINE_LRM_FUNCTION)
DEFINE_LRM_FUNCTION(InitializeKeyManagerClient, ())  // not in the list, because it has no parameters

const char* LRM_GetRizSecErrorString()
{
    return CRM_GetRizSecErrorString();
}
