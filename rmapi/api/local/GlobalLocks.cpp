// Small calls that need no adapter and no other host.
#include "RmAdapterInfo.h"
#include "RmCim.h"
#include "RmHost.h"
#include "RmLibrary.h"
#include "RmPortControl.h"
#include "RmServices.h"
#include "common/HostAddress.h"
#include "common/locks/Semaphores.h"
#include "common/security/SecureMgmt.h"
#include "rmapi/adapters/boards/BoardMap.h"

RM_STATUS RM_IsLocalHBA(HBA_NAME port, uint32_t* local)
{
    if (!local)
        return RM_STATUS_ERROR_INVALID_ARG;
    *local = RizGetBoardNumber(&port) != -1;
    return RM_STATUS_OK;
}

RM_STATUS LRM_QueryHBA(HBA_NAME)
{
    return RM_STATUS_OK;  // a port of this host always answers
}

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

RM_STATUS RM_GetRemoteCimServerHostName(HBA_NAME, char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// ---- Named locks

static RM_STATUS statusOf(int succeeded)
{
    return succeeded == 1 ? RM_STATUS_OK : RM_STATUS_ERROR;
}

RM_STATUS RM_OpenGlobalLock(const char* name, int32_t* handle)
{
    return name && handle ? statusOf(RM_createSemaphore(0, name, handle)) : RM_STATUS_ERROR;
}

RM_STATUS RM_GetGlobalLock(int32_t handle)
{
    return statusOf(RM_acquireSemaphore(handle));
}

RM_STATUS RM_ReleaseGlobalLock(int32_t handle)
{
    return statusOf(RM_releaseSemaphore(handle));
}

RM_STATUS RM_CloseGlobalLock(int32_t handle)
{
    return statusOf(RM_closeSemaphore(handle));
}

// ---- Addresses as texts

char* RM_IPtoStrA(const RM_IP_INFO* info, char* text)
{
    return info && text ? CRM_IPtoStrA(info, text) : nullptr;
}

wchar_t* RM_IPtoStrW(const RM_IP_INFO* info, wchar_t* text)
{
    return text ? CRM_IPtoStrW(info, text) : nullptr;
}

// ---- What callers do around their work; nothing is needed here

RM_STATUS RM_VSInit()
{
    return RM_STATUS_OK;
}

RM_STATUS RM_VDSInit()
{
    return RM_STATUS_OK;
}

RM_STATUS RM_VSExit()
{
    return RM_STATUS_OK;
}

void RM_NewThread() {}

void RM_ThreadExit() {}
