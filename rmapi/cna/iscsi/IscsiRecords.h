// Copies iSCSI records of the management service to records of the public API, and back.
#pragma once

#include "rmapi/cna/iscsi/Iscsi.h"
#include "rmapi/cna/iscsi/MalTargets.h"

void iSCSI_CopyFromMal_IPv6Address(RM_IP_INFO* to, const uint8_t address[16], uint16_t port);
// Copies only the id of a connection, and its addresses if they are IPv6 addresses. The functions for the other members
// are not supported.
void iSCSI_CopyFromMal_Connection(RM_IscsiConnection* to, const MAL_Connection* from);

// The following functions do nothing, because the calls that would need them are not supported (see Iscsi.h).
void iSCSI_CopyFromMal_IPAddress(RM_IP_INFO* to, const uint8_t address[4], uint16_t port);
void iSCSI_CopyFromMal_Target(_RM_ISCSI_TARGET* to, const MAL_TargetProperties* from);
void iSCSI_CopyFromMal_LoginOptions(_RM_ISCSI_LOGIN_INFO* to, const MAL_LoginOptions* from);
void iSCSI_CopyFromMal_AuthInfo(_RM_ISCSI_AUTH_INFO* to, const MAL_AuthOptions* from);
void iSCSI_CopyFromMal_SessionStatus(uint32_t* to, const char* from);
void iSCSI_CopyFromMal_ConnectionStatus(uint32_t* to, const char* from);
void iSCSI_CopyFromMal_ConnectionNegoLoginOptions(RM_IscsiConnection* to, const MAL_Connection* from);
void iSCSI_CopyFromMal_SessionLoginOptions(RM_IscsiSessionLogin* to, const MAL_NegotiatedLoginOptions* from);
void iSCSI_CopyFromMal_SessionStatistics(RM_IscsiSessionStatistics* to, const MAL_SessionStatistics* from);
void iSCSI_CopyFromMal_ARPTableEntry(_RM_ARP_TABLE_ENTRY* to, const MAL_ArpEntry* from);
void iSCSI_CopyFromMal_RouteTableEntry(_RM_ROUTE_TABLE_ENTRY* to, const MAL_RouteEntry* from);
void iSCSI_CopyToMal_IPAddress(uint8_t to[4], const RM_IP_INFO* from);
void iSCSI_CopyToMal_IPv6Address(MAL_Ipv6Address* to, const RM_IP_INFO* from);
void iSCSI_CopyToMal_iSCSIPortal(MAL_PortalRequest* to, const RM_IP_INFO* from);
void iSCSI_CopyToMal_LoginOptions(MAL_LoginOptions* to, const _RM_ISCSI_LOGIN_INFO* from);
void iSCSI_CopyToMal_AuthInfo(MAL_AuthOptions* to, const _RM_ISCSI_AUTH_INFO* from);
void iSCSI_CopyToMal_ARPTableEntry(MAL_ArpEntry* to, const _RM_ARP_TABLE_ENTRY* from);
void iSCSI_CopyToMal_RouteTableEntry(MAL_RouteEntry* to, const _RM_ROUTE_TABLE_ENTRY* from);
