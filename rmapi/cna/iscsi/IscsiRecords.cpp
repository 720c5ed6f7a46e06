#include "rmapi/cna/iscsi/IscsiRecords.h"

void iSCSI_CopyFromMal_IPv6Address(RM_IP_INFO* to, const uint8_t address[16], uint16_t port)
{
    to->flags |= RM_IP_V6;
    to->port = port;
    memcpy(to->address, address, sizeof to->address);
}

void iSCSI_CopyFromMal_Connection(RM_IscsiConnection* to, const MAL_Connection* from)
{
    if (!to || !from)
        return;
    const auto copyAddress = [from](RM_IP_INFO& copy, const MAL_IpAddress& address, int32_t port) {
        if (from->flags & MAL_IPV6)
            iSCSI_CopyFromMal_IPv6Address(&copy, address.v6.bytes, uint16_t(port));
        else
            iSCSI_CopyFromMal_IPAddress(&copy, address.v4, uint16_t(port));
    };
    copyAddress(to->SourceIPAddress, from->SourceIPAddress, from->SourcePortNumber);
    copyAddress(to->DestinationIPAddress, from->DestinationIPAddress, from->DestinationPortNumber);
    copyAddress(to->RedirectedDestinationIPAddress, from->RedirectedDestinationIPAddress,
                from->RedirectedDestinationPort);
    iSCSI_CopyFromMal_ConnectionNegoLoginOptions(to, from);
    to->iScsiConnectionID = uint32_t(from->iSCSIConnectionID);
    iSCSI_CopyFromMal_ConnectionStatus(&to->ConnectionStatus, from->Status);
}

// ---- Placeholders for calls that are not supported

// These functions copy nothing. They are placeholders: no supported call reads IPv4 addresses, targets or login options
// (see Iscsi.h).
void iSCSI_CopyFromMal_IPAddress(RM_IP_INFO*, const uint8_t[4], uint16_t) {}
void iSCSI_CopyFromMal_Target(_RM_ISCSI_TARGET*, const MAL_TargetProperties*) {}
void iSCSI_CopyFromMal_LoginOptions(_RM_ISCSI_LOGIN_INFO*, const MAL_LoginOptions*) {}
void iSCSI_CopyFromMal_AuthInfo(_RM_ISCSI_AUTH_INFO*, const MAL_AuthOptions*) {}

// These functions copy nothing. They are placeholders: no supported call reads sessions or connections (see Iscsi.h).
void iSCSI_CopyFromMal_SessionStatus(uint32_t*, const char*) {}
void iSCSI_CopyFromMal_ConnectionStatus(uint32_t*, const char*) {}
void iSCSI_CopyFromMal_ConnectionNegoLoginOptions(RM_IscsiConnection*, const MAL_Connection*) {}
void iSCSI_CopyFromMal_SessionLoginOptions(RM_IscsiSessionLogin*, const MAL_NegotiatedLoginOptions*) {}
void iSCSI_CopyFromMal_SessionStatistics(RM_IscsiSessionStatistics*, const MAL_SessionStatistics*) {}

// These functions copy nothing. They are placeholders: no supported call reads ARP or route tables (see Iscsi.h).
void iSCSI_CopyFromMal_ARPTableEntry(_RM_ARP_TABLE_ENTRY*, const MAL_ArpEntry*) {}
void iSCSI_CopyFromMal_RouteTableEntry(_RM_ROUTE_TABLE_ENTRY*, const MAL_RouteEntry*) {}

// These functions copy nothing. They are placeholders: no supported call writes iSCSI settings (see Iscsi.h).
void iSCSI_CopyToMal_IPAddress(uint8_t[4], const RM_IP_INFO*) {}
void iSCSI_CopyToMal_IPv6Address(MAL_Ipv6Address*, const RM_IP_INFO*) {}
void iSCSI_CopyToMal_iSCSIPortal(MAL_PortalRequest*, const RM_IP_INFO*) {}
void iSCSI_CopyToMal_LoginOptions(MAL_LoginOptions*, const _RM_ISCSI_LOGIN_INFO*) {}
void iSCSI_CopyToMal_AuthInfo(MAL_AuthOptions*, const _RM_ISCSI_AUTH_INFO*) {}
void iSCSI_CopyToMal_ARPTableEntry(MAL_ArpEntry*, const _RM_ARP_TABLE_ENTRY*) {}
void iSCSI_CopyToMal_RouteTableEntry(MAL_RouteEntry*, const _RM_ROUTE_TABLE_ENTRY*) {}
