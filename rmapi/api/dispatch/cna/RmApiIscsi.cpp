// The public functions for iSCSI initiators, targets and sessions. Each function calls its implementation for local
// ports, for remote ports or for CIM hosts (see Dispatch.h).
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/requests/cna/IscsiRequests.h"

RM_STATUS RM_iSCSI_GetInitiatorProperties(HBA_NAME host, HBA_NAME port, _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                          _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options)
{
    return Call(host, port, properties, options)
        .traceFunctionName()
        .requireNonNull(properties, options)
        .runLocalOrRemote(LRM_iSCSI_GetInitiatorProperties, RRM_iSCSI_GetInitiatorProperties);
}

RM_STATUS RM_iSCSI_SetInitiatorProperties(HBA_NAME host, HBA_NAME port,
                                          const _RM_ISCSI_INITIATOR_PROPERTIES* properties)
{
    return Call(host, port, properties)
        .traceFunctionName()
        .requireNonNull(properties)
        .runLocalOrRemote(LRM_iSCSI_SetInitiatorProperties, RRM_iSCSI_SetInitiatorProperties);
}

RM_STATUS RM_iSCSI_GetPortStatistics(HBA_NAME host, HBA_NAME port, _RM_ISCSI_PORT_STATISTICS* statistics)
{
    return Call(host, port, statistics)
        .traceFunctionName()
        .requireNonNull(statistics)
        .runLocalOrRemote(LRM_iSCSI_GetPortStatistics, RRM_iSCSI_GetPortStatistics);
}

RM_STATUS RM_iSCSI_GetSendTargetPortals(HBA_NAME host, HBA_NAME port, _RM_ISCSI_SEND_TARGET_PORTAL_LIST* list)
{
    return Call(host, port, list)
        .traceFunctionName()
        .requireNonNull(list)
        .runLocalOrRemote(LRM_iSCSI_GetSendTargetPortals, RRM_iSCSI_GetSendTargetPortals);
}

RM_STATUS RM_iSCSI_AddSendTargetPortal(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal, uint8_t isPersistent,
                                       const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth)
{
    return Call(host, port, portal, isPersistent, login, auth)
        .traceFunctionName()
        .requireNonNull(portal)
        .runLocalOrRemote(LRM_iSCSI_AddSendTargetPortal, RRM_iSCSI_AddSendTargetPortal);
}

RM_STATUS RM_iSCSI_RemoveSendTargetPortal(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal)
{
    return Call(host, port, portal)
        .traceFunctionName()
        .requireNonNull(portal)
        .runLocalOrRemote(LRM_iSCSI_RemoveSendTargetPortal, RRM_iSCSI_RemoveSendTargetPortal);
}

RM_STATUS RM_iSCSI_GetSendTargetPortalProperties(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                                 _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties)
{
    return Call(host, port, portal, properties)
        .traceFunctionName()
        .requireNonNull(portal, properties)
        .runLocalOrRemote(LRM_iSCSI_GetSendTargetPortalProperties, RRM_iSCSI_GetSendTargetPortalProperties);
}

RM_STATUS RM_iSCSI_SetSendTargetPortalProperties(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                                 const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties)
{
    return Call(host, port, portal, properties)
        .traceFunctionName()
        .requireNonNull(portal, properties)
        .runLocalOrRemote(LRM_iSCSI_SetSendTargetPortalProperties, RRM_iSCSI_SetSendTargetPortalProperties);
}

RM_STATUS RM_iSCSI_GetTargets(HBA_NAME host, HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list)
{
    return Call(host, port, refresh, list)
        .traceFunctionName()
        .requireNonNull(list)
        .runLocalOrRemote(LRM_iSCSI_GetTargets, RRM_iSCSI_GetTargets);
}

RM_STATUS RM_iSCSI_AddTarget(HBA_NAME host, HBA_NAME port, uint8_t autoLogin, const char* target,
                             const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                             const _RM_ISCSI_AUTH_INFO* auth)
{
    return Call(host, port, autoLogin, target, portal, login, auth)
        .traceFunctionName()
        .requireNonNull(target, portal)
        .runLocalOrRemote(LRM_iSCSI_AddTarget, RRM_iSCSI_AddTarget);
}

RM_STATUS RM_iSCSI_AddBootTarget(HBA_NAME host, HBA_NAME port, uint8_t autoLogin, const char* target,
                                 const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                 const _RM_ISCSI_AUTH_INFO* auth)
{
    // This function writes the same trace as RM_iSCSI_AddTarget(). So the trace does not show which of them was called.
    return Call(host, port, autoLogin, target, portal, login, auth)
        .traceFunctionName("RM_iSCSI_AddTarget")
        .requireNonNull(target, portal)
        .runLocalOrRemote(LRM_iSCSI_AddBootTarget, RRM_iSCSI_AddBootTarget);
}

RM_STATUS RM_iSCSI_RemoveTarget(HBA_NAME host, HBA_NAME port, const char* target)
{
    return Call(host, port, target)
        .traceFunctionName()
        .requireNonNull(target)
        .runLocalOrRemote(LRM_iSCSI_RemoveTarget, RRM_iSCSI_RemoveTarget);
}

RM_STATUS RM_iSCSI_GetTargetProperties(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_TARGET_INFO* info)
{
    return Call(host, port, target, info)
        .traceFunctionName()
        .requireNonNull(target, info)
        .runLocalOrRemote(LRM_iSCSI_GetTargetProperties, RRM_iSCSI_GetTargetProperties);
}

RM_STATUS RM_iSCSI_SetTargetProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                       const _RM_ISCSI_TARGET_INFO* info)
{
    return Call(host, port, target, info)
        .traceFunctionName()
        .requireNonNull(target, info)
        .runLocalOrRemote(LRM_iSCSI_SetTargetProperties, RRM_iSCSI_SetTargetProperties);
}

RM_STATUS RM_iSCSI_GetTargetLoginAuthProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                                _RM_ISCSI_AUTH_INFO* auth, _RM_ISCSI_LOGIN_INFO* login)
{
    return Call(host, port, target, auth, login)
        .traceFunctionName()
        .requireNonNull(target, auth, login)
        .runLocalOrRemote(LRM_iSCSI_GetTargetLoginAuthProperties, RRM_iSCSI_GetTargetLoginAuthProperties);
}

RM_STATUS RM_iSCSI_SetTargetLoginAuthProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                                const _RM_ISCSI_AUTH_INFO* auth, const _RM_ISCSI_LOGIN_INFO* login)
{
    return Call(host, port, target, auth, login)
        .traceFunctionName()
        .requireNonNull(target)
        .require(auth || login, RM_STATUS_ERROR_NULL_BUFFER)
        .runLocalOrRemote(LRM_iSCSI_SetTargetLoginAuthProperties, RRM_iSCSI_SetTargetLoginAuthProperties);
}

RM_STATUS RM_iSCSI_GetTargetPortals(HBA_NAME host, HBA_NAME port, const char* target,
                                    _RM_ISCSI_TARGET_PORTAL_LIST* list)
{
    return Call(host, port, target, list)
        .traceFunctionName()
        .requireNonNull(target, list)
        .runLocalOrRemote(LRM_iSCSI_GetTargetPortals, RRM_iSCSI_GetTargetPortals);
}

RM_STATUS RM_iSCSI_SetTargetPortalProperties(HBA_NAME host, HBA_NAME port, const void* portal, const void* properties)
{
    return Call(host, port, portal, properties)
        .traceFunctionName()
        .requireNonNull(portal, properties)
        .runLocalOrRemote(LRM_iSCSI_SetTargetPortalProperties, RRM_iSCSI_SetTargetPortalProperties);
}

RM_STATUS RM_iSCSI_TargetLogin(HBA_NAME host, HBA_NAME port, const char* target, uint8_t autoLogin,
                               const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                               const _RM_ISCSI_AUTH_INFO* auth)
{
    return Call(host, port, target, autoLogin, portal, login, auth)
        .traceFunctionName()
        .requireNonNull(target)
        .runLocalOrRemote(LRM_iSCSI_TargetLogin, RRM_iSCSI_TargetLogin);
}

RM_STATUS RM_iSCSI_TargetLogout(HBA_NAME host, HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session)
{
    return Call(host, port, target, session)
        .traceFunctionName()
        .requireNonNull(target, session)
        .runLocalOrRemote(LRM_iSCSI_TargetLogout, RRM_iSCSI_TargetLogout);
}

RM_STATUS RM_iSCSI_GetSessions(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_SESSION_LIST* list)
{
    return Call(host, port, target, list)
        .traceFunctionName()
        .requireNonNull(target, list)
        .runLocalOrRemote(LRM_iSCSI_GetSessions, RRM_iSCSI_GetSessions);
}

RM_STATUS RM_iSCSI_GetSessionInfo(HBA_NAME host, HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session,
                                  _RM_ISCSI_SESSION_INFO* info)
{
    return Call(host, port, target, session, info)
        .traceFunctionName()
        .requireNonNull(target, session, info)
        .runLocalOrRemote(LRM_iSCSI_GetSessionInfo, RRM_iSCSI_GetSessionInfo);
}

// Sets whether a host boots from a session of its iSCSI port: `boots` is 1 for yes, and 0 for no.
RM_STATUS RM_iSCSI_SetBootSession(HBA_NAME host, HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session,
                                  uint32_t boots)
{
    return Call(host, port, target, session, boots)
        .require(!isCimHost(host), RM_STATUS_ERROR_NOT_SUPPORTED)  // for a CIM host, even if a pointer is null
        .requireNonNull(target, session)
        .runLocalOrRemote(LRM_iSCSI_SetBootSession, RRM_iSCSI_SetBootSession);
}

RM_STATUS RM_iSCSI_GetLuns(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_LUN_LIST* list)
{
    return Call(host, port, target, list)
        .traceFunctionName()
        .requireNonNull(target, list)
        .runLocalOrRemote(LRM_iSCSI_GetLuns, RRM_iSCSI_GetLuns);
}

RM_STATUS RM_iSCSI_GetLunProperties(HBA_NAME host, HBA_NAME port, const char* target, uint32_t lun,
                                    _RM_ISCSI_LUN_PROPERTIES* properties)
{
    return Call(host, port, target, lun, properties)
        .traceFunctionName()
        .requireNonNull(target, properties)
        .runLocalOrRemote(LRM_iSCSI_GetLunProperties, RRM_iSCSI_GetLunProperties);
}
