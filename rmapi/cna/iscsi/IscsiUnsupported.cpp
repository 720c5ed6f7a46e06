// The functions of Iscsi.h that are not supported. They only return a status.
#include "rmapi/cna/iscsi/Iscsi.h"
#include "rmapi/cna/iscsi/IscsiLookups.h"

// Answers a group of public iSCSI, network and QoS calls with a fixed status, without contacting
// the management service or a device. The functions share no state and can be called in any order.
// Their parameters have no names, because no body reads an input or writes an output: a null
// pointer or a port without iSCSI gets the same answer as a valid argument, and output records
// keep what the caller put there. So callers must test the status before they use a result.
RM_STATUS CRM_iSCSI_SetQoS()
{
    // This code differs from the RM_STATUS_ERROR_NOT_SUPPORTED that the functions below return, so
    // a caller that tests for one of the two codes does not catch the other.
    return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_GetInitiatorProperties(HBA_NAME, _RM_ISCSI_INITIATOR_PROPERTIES*, _RM_ISCSI_DEFAULT_LOGIN_OPTIONS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_SetInitiatorProperties(HBA_NAME, const _RM_ISCSI_INITIATOR_PROPERTIES*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// Does not go through MAL_GetiSCSIStatistics(), so the counters in the caller's record are not
// even set to 0.
RM_STATUS CRM_iSCSI_GetPortStatistics(HBA_NAME, _RM_ISCSI_PORT_STATISTICS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// The output byte is not written, so its value after the call must not be read as "boot is
// disabled".
RM_STATUS CRM_iSCSI_isBootEnabled(HBA_NAME, uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// The flag that MAL_SetiSCSIPhysicalProperties() writes stays as it is, whatever value is passed
// here.
RM_STATUS CRM_iSCSI_SetBootBiosEnabled(HBA_NAME, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_GetQoS(HBA_NAME, _RM_QOS_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_SetQoS(HBA_NAME, const _RM_QOS_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// The list is not made empty either: a caller that goes through it in spite of the status reads
// its own old contents.
RM_STATUS CRM_iSCSI_GetSendTargetPortals(HBA_NAME, _RM_ISCSI_SEND_TARGET_PORTAL_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// The address is not looked up with iSCSI_getSendTargetPortalTag(), so the status does not tell
// whether such a portal exists.
RM_STATUS CRM_iSCSI_GetSendTargetPortalProperties(HBA_NAME, const RM_IP_INFO*, _RM_ISCSI_SEND_TARGET_PORTAL_PROPS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_SetSendTargetPortalProperties(HBA_NAME, const RM_IP_INFO*,
                                                  const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_AddSendTargetPortal(HBA_NAME, const RM_IP_INFO*, uint8_t, const _RM_ISCSI_LOGIN_INFO*,
                                        const _RM_ISCSI_AUTH_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_RemoveSendTargetPortal(HBA_NAME, const RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_GetTargets(HBA_NAME, uint8_t, _RM_ISCSI_TARGET_LIST*, int32_t, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_AddTarget(HBA_NAME, uint8_t, uint8_t, const char*, const RM_IP_INFO*, const _RM_ISCSI_LOGIN_INFO*,
                              const _RM_ISCSI_AUTH_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_RemoveTarget(HBA_NAME, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_GetTargetProperties(HBA_NAME, const char*, _RM_ISCSI_TARGET_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_SetTargetProperties(HBA_NAME, const char*, const _RM_ISCSI_TARGET_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_GetTargetLoginAuthProperties(HBA_NAME, const char*, _RM_ISCSI_AUTH_INFO*, _RM_ISCSI_LOGIN_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_SetTargetLoginAuthProperties(HBA_NAME, const char*, const _RM_ISCSI_AUTH_INFO*,
                                                 const _RM_ISCSI_LOGIN_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_GetTargetPortals(HBA_NAME, const char*, _RM_ISCSI_TARGET_PORTAL_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// Both records are untyped pointers, so the compiler accepts a pointer to any object here and
// cannot detect a wrong record type.
RM_STATUS CRM_iSCSI_SetTargetPortalProperties(HBA_NAME, const void*, const void*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_AddTargetPortalToTarget(HBA_NAME, const char*, const RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_TargetLogin(HBA_NAME, const char*, uint8_t, const RM_IP_INFO*, const _RM_ISCSI_LOGIN_INFO*,
                                const _RM_ISCSI_AUTH_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// The status says nothing about the session: one that was open before the call is still open after
// it.
RM_STATUS CRM_iSCSI_TargetLogout(HBA_NAME, const char*, const _RM_ISCSI_SESSION_ID*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_GetSessions(HBA_NAME, const char*, _RM_ISCSI_SESSION_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_GetSessionInfo(HBA_NAME, const char*, const _RM_ISCSI_SESSION_ID*, _RM_ISCSI_SESSION_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_GetLuns(HBA_NAME, const char*, _RM_ISCSI_LUN_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_GetLunProperties(HBA_NAME, const char*, uint32_t, _RM_ISCSI_LUN_PROPERTIES*)
{
    // This is the one side effect in these functions. The line appears only if the log is open and
    // TRACE_ISCSI_NIC is enabled, and the status is the same either way. The text is a printf
    // format, so a percent sign added to it must be doubled.
    iSCSI_WriteDebugLog("CRM_iSCSI_GetLunProperties has not been implemented yet.");
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_Ini_GetNetworkProperties(HBA_NAME, _RM_NIC_CONFIG*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_Ini_SetNetworkProperties(HBA_NAME, const _RM_NIC_CONFIG*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// No packet is sent and the result byte is not set, so this failure does not mean that the address
// is unreachable.
RM_STATUS CRM_Ping(HBA_NAME, const RM_IP_INFO*, uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_Ini_GetARPTable(HBA_NAME, _RM_ARP_TABLE*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_Ini_AddARPTableEntry(HBA_NAME, const _RM_ARP_TABLE_ENTRY*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_Ini_DeleteARPTableEntry(HBA_NAME, const _RM_ARP_TABLE_ENTRY*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// An unchanged table after this call does not mean that the port has no routes.
RM_STATUS CRM_Ini_GetRouteTable(HBA_NAME, _RM_ROUTE_TABLE*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_Ini_AddRouteTableEntry(HBA_NAME, const _RM_ROUTE_TABLE_ENTRY*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_Ini_DeleteRouteTableEntry(HBA_NAME, const _RM_ROUTE_TABLE_ENTRY*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_GetiSNSServers(HBA_NAME, _RM_ISNS_SERVER_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_AddiSNSServer(HBA_NAME, const RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_RemoveiSNSServer(HBA_NAME, const RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_GetiSNSState(HBA_NAME, uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_SetiSNSState(HBA_NAME, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

RM_STATUS CRM_iSCSI_DiscoveriSNSServersViaDHCP(HBA_NAME)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
