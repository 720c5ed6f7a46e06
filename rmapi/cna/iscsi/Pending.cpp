// What is declared and called but not built yet. A real definition replaces the weak one here; what has one goes from
// this list.
#include "rmapi/cna/iscsi/Iscsi.h"
#include "rmapi/cna/iscsi/MalInitiator.h"
#include "rmapi/cna/iscsi/MalNetwork.h"
#include "rmapi/cna/iscsi/MalTargets.h"

// Gives these iSCSI calls a fallback definition, so that programs calling them link and get
// RM_STATUS_ERROR_NOT_SUPPORTED at run time. The functions keep no state, do not call one another
// and need no order of calls. Weak linkage works function by function: a normal definition of the
// same function elsewhere in the link wins without a duplicate symbol error, and callers stay as
// they are. If that definition is in a static library, the linker does not extract it merely to
// replace a weak one that it already has.
#define WEAK __attribute__((weak))

// Iscsi.h
WEAK RM_STATUS CRM_iSCSI_GetQoS(HBA_NAME, CRM_iSCSI_QoS*)
{
    // The status is the only result. The caller's record is not written, so the caller must check
    // the status before it reads the record. The parameters have no names because nothing uses
    // them, which also avoids warnings about unused parameters.
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_NIC_iSCSI_GetVPD(HBA_NAME, uint8_t*, uint32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_SetBootSession(HBA_NAME, const char*, const _RM_ISCSI_SESSION_ID*, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// In C++ an empty list means exactly no arguments. A definition with parameters, like that of
// CRM_SetQoS(), would be a different function and would not replace this one.
WEAK RM_STATUS CRM_iSCSI_SetQoS()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_GetInitiatorProperties(HBA_NAME, _RM_ISCSI_INITIATOR_PROPERTIES*,
                                                _RM_ISCSI_DEFAULT_LOGIN_OPTIONS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_SetInitiatorProperties(HBA_NAME, const _RM_ISCSI_INITIATOR_PROPERTIES*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_GetPortStatistics(HBA_NAME, _RM_ISCSI_PORT_STATISTICS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_isBootEnabled(HBA_NAME, uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_SetBootBiosEnabled(HBA_NAME, uint32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_GetQoS(HBA_NAME, _RM_QOS_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_SetQoS(HBA_NAME, const _RM_QOS_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_GetSendTargetPortals(HBA_NAME, _RM_ISCSI_SEND_TARGET_PORTAL_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_GetSendTargetPortalProperties(HBA_NAME, const RM_IP_INFO*, _RM_ISCSI_SEND_TARGET_PORTAL_PROPS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_SetSendTargetPortalProperties(HBA_NAME, const RM_IP_INFO*,
                                                       const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_AddSendTargetPortal(HBA_NAME, const RM_IP_INFO*, uint8_t, const _RM_ISCSI_LOGIN_INFO*,
                                             const _RM_ISCSI_AUTH_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_RemoveSendTargetPortal(HBA_NAME, const RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_GetTargets(HBA_NAME, uint8_t, _RM_ISCSI_TARGET_LIST*, int32_t, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_AddTarget(HBA_NAME, uint8_t, uint8_t, const char*, const RM_IP_INFO*,
                                   const _RM_ISCSI_LOGIN_INFO*, const _RM_ISCSI_AUTH_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_RemoveTarget(HBA_NAME, const char*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_GetTargetProperties(HBA_NAME, const char*, _RM_ISCSI_TARGET_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_SetTargetProperties(HBA_NAME, const char*, const _RM_ISCSI_TARGET_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// Here the authentication record comes before the login record. CRM_iSCSI_AddTarget() and
// CRM_iSCSI_TargetLogin() take them in the opposite order.
WEAK RM_STATUS CRM_iSCSI_GetTargetLoginAuthProperties(HBA_NAME, const char*, _RM_ISCSI_AUTH_INFO*,
                                                      _RM_ISCSI_LOGIN_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_SetTargetLoginAuthProperties(HBA_NAME, const char*, const _RM_ISCSI_AUTH_INFO*,
                                                      const _RM_ISCSI_LOGIN_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_GetTargetPortals(HBA_NAME, const char*, _RM_ISCSI_TARGET_PORTAL_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// Both records are untyped, so the compiler accepts a pointer to any object here and does not
// notice swapped arguments.
WEAK RM_STATUS CRM_iSCSI_SetTargetPortalProperties(HBA_NAME, const void*, const void*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_AddTargetPortalToTarget(HBA_NAME, const char*, const RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_TargetLogin(HBA_NAME, const char*, uint8_t, const RM_IP_INFO*, const _RM_ISCSI_LOGIN_INFO*,
                                     const _RM_ISCSI_AUTH_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_TargetLogout(HBA_NAME, const char*, const _RM_ISCSI_SESSION_ID*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_GetSessions(HBA_NAME, const char*, _RM_ISCSI_SESSION_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_GetSessionInfo(HBA_NAME, const char*, const _RM_ISCSI_SESSION_ID*, _RM_ISCSI_SESSION_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_GetLuns(HBA_NAME, const char*, _RM_ISCSI_LUN_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_GetLunProperties(HBA_NAME, const char*, uint32_t, _RM_ISCSI_LUN_PROPERTIES*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_Ini_GetNetworkProperties(HBA_NAME, _RM_NIC_CONFIG*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_Ini_SetNetworkProperties(HBA_NAME, const _RM_NIC_CONFIG*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_Ping(HBA_NAME, const RM_IP_INFO*, uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_Ini_GetARPTable(HBA_NAME, _RM_ARP_TABLE*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_Ini_AddARPTableEntry(HBA_NAME, const _RM_ARP_TABLE_ENTRY*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_Ini_DeleteARPTableEntry(HBA_NAME, const _RM_ARP_TABLE_ENTRY*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_Ini_GetRouteTable(HBA_NAME, _RM_ROUTE_TABLE*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_Ini_AddRouteTableEntry(HBA_NAME, const _RM_ROUTE_TABLE_ENTRY*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_Ini_DeleteRouteTableEntry(HBA_NAME, const _RM_ROUTE_TABLE_ENTRY*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_GetiSNSServers(HBA_NAME, _RM_ISNS_SERVER_LIST*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_AddiSNSServer(HBA_NAME, const RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_RemoveiSNSServer(HBA_NAME, const RM_IP_INFO*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_GetiSNSState(HBA_NAME, uint8_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// The state is an unsigned byte, so a caller's -1 arrives as 255. MAL_SetiSNSState() takes a
// signed number, and there -1 stays -1.
WEAK RM_STATUS CRM_iSCSI_SetiSNSState(HBA_NAME, uint8_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS CRM_iSCSI_DiscoveriSNSServersViaDHCP(HBA_NAME)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalInitiator.h
WEAK RM_STATUS MAL_GetGroup_iSCSIPhysicalHBA(int32_t, MAL_IscsiPhysicalProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// MalIscsiReads passes this function as a pointer, and its helper template deduces the record type
// from the signature. Another parameter would break that match, even with a default value, because
// a function pointer does not carry default arguments.
WEAK RM_STATUS MAL_GetiSCSIPhysicalProperties(int32_t, MAL_IscsiPhysicalProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetiSCSIPhysicalProperties(int32_t, const int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_InitiatorDefaultLoginOptions(int32_t, MAL_DefaultLoginOptions*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_InitiatoriSCSIName(int32_t, MAL_InitiatorName*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_iSCSIQoS(int32_t, MAL_QosGroup*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_iSCSIStatistics(int32_t, MAL_IscsiStatistics*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// MalIscsiReads lists no optional or ignored properties for the statistics. So a missing property
// must give RM_STATUS_ERROR_MAL, and a busy adapter RM_STATUS_ERROR_HBA_BUSY.
WEAK RM_STATUS MAL_GetiSCSIStatistics(int32_t, MAL_IscsiStatistics*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// The tests treat the bandwidth and I/O limits, such as MaxBitsPerSecond, as ignored: neither
// their absence nor a busy adapter may fail the read. "Enabled" may be absent too, but a busy
// adapter at this property must be reported.
WEAK RM_STATUS MAL_GetiSCSILogicalProperties(int32_t, MAL_IscsiLogicalProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetiSCSILogicalProperties(int32_t, const MAL_InitiatorName*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_LoginOptions(int32_t, const char*, MAL_LoginOptions*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetiSCSILoginOptions(int32_t, const MAL_LoginOptions*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetSendTargetPortalLoginOptions(int32_t, const MAL_LoginOptions*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetTargetLoginOptions(int32_t, const MAL_LoginOptions*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetiSCSIAuthOptions(int32_t, const MAL_AuthOptions*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetSendTargetPortalAuthOptions(int32_t, const MAL_AuthOptions*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetTargetAuthOptions(int32_t, const MAL_AuthOptions*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_Authentication(int32_t, MAL_AuthOptions*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_ConfigureCHAP(int32_t, const MAL_AuthOptions*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_DeleteCHAP(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalNetwork.h
WEAK RM_STATUS MAL_GetGroup_NicConfiguration(int32_t, MAL_NicConfigGroup*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// The tests expect the current MAC address in place of a missing permanent one, and
// RM_STATUS_ERROR_MAL if both are missing. If the adapter is also busy at PortSpeed, the busy
// status takes precedence, and the numbers are still read, for example an MTU of 8342.
WEAK RM_STATUS MAL_GetiSCSINicConfigProperties(int32_t, MAL_NicConfigGroup*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// An array parameter is only a pointer, so the compiler does not check the size of the caller's
// buffer. The tests expect the text "n/a" in the buffer even when the call returns
// RM_STATUS_ERROR_MAL.
WEAK RM_STATUS MAL_GetiSCSILogicalLinkStatus(int32_t, char[MAL_TEXT])
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_Network(int32_t, MAL_TcpIpConfig*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// If the IPv6 state is "N/A", the tests expect Ipv6Available to be 0 and the IPv6 gateway in the
// record to keep its old bytes.
WEAK RM_STATUS MAL_GetTcpIpConfig(int32_t, MAL_TcpIpConfig*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetTcpIpConfig(int32_t, const MAL_TcpIpConfig*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS Int_MAL_ToggleDHCP(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// The 4 is not enforced, because the parameter is a plain pointer; a test passes a 16-byte array.
// That address of zeros must give RM_STATUS_ERROR_INVALID_ARG, but a host that does not reply
// RM_STATUS_ERROR_MAL.
WEAK RM_STATUS MAL_Ping(int32_t, const uint8_t[4])
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_PingIPv6(int32_t, const uint8_t[16])
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// The tests use the count as output only: it is 2 before a call that must fill all
// MAL_MAX_TABLE_ENTRIES entries. So the buffer needs space for that many, whatever the count says.
// A failed read must leave the count unchanged.
WEAK RM_STATUS MAL_GetArpTable(int32_t, uint32_t*, MAL_ArpEntry*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// The tests expect a refresh of the table before the entry is added. A MAC address of zeros is an
// invalid argument, and a duplicate gives RM_STATUS_ERROR_MAL.
WEAK RM_STATUS MAL_AddArpTableEntry(int32_t, const MAL_ArpEntry*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// The second number is the tag of an entry from MAL_GetArpTable(), not its index. The tests expect
// RM_STATUS_ERROR_PARAM_VALUE when the same tag is deleted twice.
WEAK RM_STATUS MAL_DeleteArpTableEntry(int32_t, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_RefreshArpTable()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetRouteTable(int32_t, uint32_t*, MAL_RouteEntry*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_AddRouteTableEntry(int32_t, const MAL_RouteEntry*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_DeleteRouteTableEntry(int32_t, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_RefreshRouteTable()
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// The servers are stored inside the one record, which limits the count to MAL_MAX_ISNS_SERVERS. In
// the test five servers exist, and the first four are returned in list order.
WEAK RM_STATUS MAL_GetiSNSProperties(int32_t, uint32_t*, MAL_IsnsProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetiSNSState(int32_t, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_AddiSNSServer(int32_t, const MAL_IsnsServer*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_DeleteiSNSServer(int32_t, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// The test expects the server that DHCP reports to be appended to the list, after those added
// earlier.
WEAK RM_STATUS MAL_DiscoveriSNSServers(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}

// MalTargets.h
WEAK RM_STATUS MAL_GetGroup_SendTargetPortal(int32_t, MAL_SendTargetPortal*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// The read test allocates MAL_MAX_SEND_TARGET_PORTALS entries, the longest of the lists, and
// passes the node of the initiator.
WEAK RM_STATUS MAL_GetSendTargetPortals(int32_t, uint32_t*, MAL_SendTargetPortal*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// Unlike the list above, this read starts from the node of a single portal, such as
// Discovery/SendTargetPortal1.
WEAK RM_STATUS MAL_GetSendTargetPortalProperties(int32_t, MAL_SendTargetPortalProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_AddSendTargetPortal(int32_t, const MAL_PortalRequest*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_DelSendTargetPortal(int32_t, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_DiscoverTargets(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_RefreshTargets(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_Target(int32_t, MAL_TargetProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_TargetPortal(int32_t, MAL_TargetPortal*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetTargetProperties(int32_t, MAL_TargetProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetTargetProperties(int32_t, const int32_t*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// The request is not const, unlike that of MAL_AddSendTargetPortal(), so callers cannot pass a
// constant record.
WEAK RM_STATUS MAL_AddTarget(int32_t, MAL_AddTargetRequest*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_DelTarget(int32_t, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_AddTargetPortalToTarget(int32_t, const MAL_TargetPortal*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_Session(int32_t, MAL_SessionProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_SessionNegotiatedLoginOptions(int32_t, MAL_NegotiatedLoginOptions*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_iSCSISessionStatistics(int32_t, MAL_SessionStatistics*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_Connection(int32_t, MAL_Connection*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_ConnectionNegotiatedLoginOptions(int32_t, MAL_Connection*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// The tests let this read succeed without several counters, such as CmdPdus and DigestErrors, even
// if the adapter is busy at them. "Persistent" may only be absent.
WEAK RM_STATUS MAL_GetSessionProperties(int32_t, MAL_SessionProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_TargetLogin(int32_t, const MAL_LoginRequest*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_TargetLogout(int32_t, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_SetSession_iSCSIBoot(int32_t, int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_GetGroup_LUN(int32_t, MAL_LunProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
// LUNSize and BlockSize may be absent in the tests, but a busy adapter at either must give
// RM_STATUS_ERROR_HBA_BUSY.
WEAK RM_STATUS MAL_GetLunProperties(int32_t, MAL_LunProperties*)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
WEAK RM_STATUS MAL_RescanLuns(int32_t)
{
    return RM_STATUS_ERROR_NOT_SUPPORTED;
}
