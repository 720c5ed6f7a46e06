// Functions for LUN encryption on this host.
//
// RM_ENCRYPTION_CALLS lists them with their parameters. For each, this file defines an LRM_ function that calls the
// CRM_ function of the same name.
#include "rmapi/config/lunencryption/Encryption.h"

#define DEFINE_LRM_FUNCTION(name, arguments, ...) \
    RM_STATUS LRM_##name(__VA_ARGS__)             \
    {                                             \
        return CRM_##name arguments;              \
    }

RM_ENCRYPTION_CALLS(DEFINE_LRM_FUNCTION)
DEFINE_LRM_FUNCTION(InitializeKeyManagerClient, ())

const char* LRM_GetRizSecErrorString()
{
    return CRM_GetRizSecErrorString();
}
