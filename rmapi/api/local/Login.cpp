// The public functions for secure management: they check the password of a user, and read whether secure management is
// enabled.
#include "RmLibrary.h"
#include "RmServices.h"
#include "common/security/SecureMgmt.h"

RM_STATUS RM_AuthenticateUser(const char* user, const char* password, uint32_t* group)
{
    if (!user || !password || !group)
        return RM_STATUS_ERROR_INVALID_ARG;
    return SM_AuthenticateUser(user, password, group);
}

RM_STATUS RM_GetSecureMgmtConfig(uint32_t* on)
{
    if (!on)
        return RM_STATUS_ERROR_INVALID_ARG;
    *on = uint32_t(getSecureEnabled());
    return RM_STATUS_OK;
}
