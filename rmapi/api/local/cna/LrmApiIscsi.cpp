// Functions for the iSCSI initiators, targets and sessions of local converged adapters.
#include "RmIscsi.h"
#include "common/Log.h"
#include "rmapi/cna/iscsi/Iscsi.h"

RM_STATUS LRM_iSCSI_GetInitiatorProperties(HBA_NAME port, _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                           _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_GetInitiatorProperties(port, properties, options);
}

RM_STATUS LRM_iSCSI_SetInitiatorProperties(HBA_NAME port, const _RM_ISCSI_INITIATOR_PROPERTIES* properties)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_SetInitiatorProperties(port, properties);
}

RM_STATUS LRM_iSCSI_GetPortStatistics(HBA_NAME port, _RM_ISCSI_PORT_STATISTICS* statistics)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_GetPortStatistics(port, statistics);
}

RM_STATUS LRM_iSCSI_GetSendTargetPortals(HBA_NAME port, _RM_ISCSI_SEND_TARGET_PORTAL_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_GetSendTargetPortals(port, list);
}

RM_STATUS LRM_iSCSI_AddSendTargetPortal(HBA_NAME port, const RM_IP_INFO* portal, uint8_t isPersistent,
                                        const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_AddSendTargetPortal(port, portal, isPersistent, login, auth);
}

RM_STATUS LRM_iSCSI_RemoveSendTargetPortal(HBA_NAME port, const RM_IP_INFO* portal)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_RemoveSendTargetPortal(port, portal);
}

RM_STATUS LRM_iSCSI_GetSendTargetPortalProperties(HBA_NAME port, const RM_IP_INFO* portal,
                                                  _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_GetSendTargetPortalProperties(port, portal, properties);
}

RM_STATUS LRM_iSCSI_SetSendTargetPortalProperties(HBA_NAME port, const RM_IP_INFO* portal,
                                                  const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_SetSendTargetPortalProperties(port, portal, properties);
}

RM_STATUS LRM_iSCSI_GetTargets(HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list)
{
    constexpr int32_t NO_FIRST_TARGET = -1, NO_LAST_TARGET = -1;  // these values select the whole list
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_GetTargets(port, refresh, list, NO_FIRST_TARGET, NO_LAST_TARGET);
}

RM_STATUS LRM_iSCSI_AddTarget(HBA_NAME port, uint8_t autoLogin, const char* target, const RM_IP_INFO* portal,
                              const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth)
{
    constexpr bool NORMAL_TARGET = false;
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_AddTarget(port, autoLogin, NORMAL_TARGET, target, portal, login, auth);
}

RM_STATUS LRM_iSCSI_AddBootTarget(HBA_NAME port, uint8_t autoLogin, const char* target, const RM_IP_INFO* portal,
                                  const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth)
{
    constexpr bool BOOT_TARGET = true;
    trace(TRACE_ENTRY, "LRM_iSCSI_AddTarget:");  // the same text as for a normal target
    return CRM_iSCSI_AddTarget(port, autoLogin, BOOT_TARGET, target, portal, login, auth);
}

RM_STATUS LRM_iSCSI_RemoveTarget(HBA_NAME port, const char* target)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_RemoveTarget(port, target);
}

RM_STATUS LRM_iSCSI_GetTargetProperties(HBA_NAME port, const char* target, _RM_ISCSI_TARGET_INFO* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_GetTargetProperties(port, target, info);
}

RM_STATUS LRM_iSCSI_SetTargetProperties(HBA_NAME port, const char* target, const _RM_ISCSI_TARGET_INFO* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_SetTargetProperties(port, target, info);
}

RM_STATUS LRM_iSCSI_GetTargetLoginAuthProperties(HBA_NAME port, const char* target, _RM_ISCSI_AUTH_INFO* auth,
                                                 _RM_ISCSI_LOGIN_INFO* login)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_GetTargetLoginAuthProperties(port, target, auth, login);
}

RM_STATUS LRM_iSCSI_SetTargetLoginAuthProperties(HBA_NAME port, const char* target, const _RM_ISCSI_AUTH_INFO* auth,
                                                 const _RM_ISCSI_LOGIN_INFO* login)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_SetTargetLoginAuthProperties(port, target, auth, login);
}

RM_STATUS LRM_iSCSI_GetTargetPortals(HBA_NAME port, const char* target, _RM_ISCSI_TARGET_PORTAL_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_GetTargetPortals(port, target, list);
}

RM_STATUS LRM_iSCSI_SetTargetPortalProperties(HBA_NAME port, const void* portal, const void* properties)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_SetTargetPortalProperties(port, portal, properties);
}

RM_STATUS LRM_iSCSI_TargetLogin(HBA_NAME port, const char* target, uint8_t autoLogin, const RM_IP_INFO* portal,
                                const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_TargetLogin(port, target, autoLogin, portal, login, auth);
}

RM_STATUS LRM_iSCSI_TargetLogout(HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_TargetLogout(port, target, session);
}

RM_STATUS LRM_iSCSI_GetSessions(HBA_NAME port, const char* target, _RM_ISCSI_SESSION_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_GetSessions(port, target, list);
}

RM_STATUS LRM_iSCSI_GetSessionInfo(HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session,
                                   _RM_ISCSI_SESSION_INFO* info)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_GetSessionInfo(port, target, session, info);
}

// Sets whether the host boots from this session: `boots` is 1 if it does, and otherwise 0.
RM_STATUS LRM_iSCSI_SetBootSession(HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session,
                                   uint32_t boots)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_SetBootSession(port, target, session, boots);
}

RM_STATUS LRM_iSCSI_GetLuns(HBA_NAME port, const char* target, _RM_ISCSI_LUN_LIST* list)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_GetLuns(port, target, list);
}

RM_STATUS LRM_iSCSI_GetLunProperties(HBA_NAME port, const char* target, uint32_t lun,
                                     _RM_ISCSI_LUN_PROPERTIES* properties)
{
    trace(TRACE_ENTRY, "%s:", __func__);
    return CRM_iSCSI_GetLunProperties(port, target, lun, properties);
}
