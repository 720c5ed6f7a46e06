// Reads the data of iSCSI ports of converged adapters: their network settings and their iSCSI initiators. A port can
// have several initiators, which are called logical HBAs.
#pragma once

#include "RmIscsi.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

// ---- The port

inline constexpr Field ISCSI_PORT[] = {
    {"PermMAC", CnaPortText804},
    {"CNAType", CNAType, {"HBA", FUNCTION_TYPES}},
    {"LDTO", CnaPortAttr785, DECIMAL},
    {"DefaultETO", CnaPortAttr786, DECIMAL},
    {"MaximumMTU", CnaPortAttr784, DECIMAL},
    {"MAXCDBLength", CnaPortAttr801, DECIMAL},
    {"MAXPortSpeed", PortSupportedSpeed, formattedBy(formatPortSpeeds)},
    {"LinkSpeed"},
    {"LinkStatus", PortState, PORT_STATE},
};

inline constexpr Field TCP_IP[] = {
    {"DHCPEnabled", MEMBER(_RM_NIC_CONFIG, DHCPEnabled), YES_UPPER},
    {"IPAddress", MEMBER(_RM_NIC_CONFIG, IPAddress), IP_ADDRESS},
    {"SubnetMask", MEMBER(_RM_NIC_CONFIG, SubnetMask), IP_ADDRESS},
    {"Gateway", MEMBER(_RM_NIC_CONFIG, Gateway), IP_ADDRESS},
    {"VLANEnabled", MEMBER(_RM_NIC_CONFIG, VLANEnabled), YES_UPPER},
    {"VLANID", MEMBER(_RM_NIC_CONFIG, VLANID), DECIMAL},
    {"VLANPriority", MEMBER(_RM_NIC_CONFIG, VLANPriority), DECIMAL},
};

inline constexpr Field ISCSI_QOS[] = {
    {"MaxBytesPerSecond", MEMBER(_RM_QOS_INFO, MaxBytesPerSecond), DECIMAL},
    {"MaxIOsPerSecond", MEMBER(_RM_QOS_INFO, MaxIOsPerSecond), DECIMAL},
};

inline constexpr View IscsiPortAttributes = {
    macAddress,
    {ISCSI_PORT, "PermMAC"},
    installedDriverType,
    driverVersion,
    deviceId,
    {ADAPTER, "VendorId", "SubsystemVendorId"},
    pciFunction,
    {ISCSI_PORT, "LDTO", "MAXCDBLength"},
    {ISCSI_PORT, "CNAType"},
};

// The CSV document shows these fields after the name of the adapter and the fields of IscsiPortAttributes.
inline constexpr View PortAttribCSVHeader = {
    {TCP_IP, "DHCPEnabled"},
    {TCP_IP, "VLANEnabled", "VLANID"},
    {TCP_IP, "IPAddress"},
    {TCP_IP, "VLANPriority"},
    {TCP_IP, "SubnetMask", "Gateway"},
    {ISCSI_PORT, "MAXPortSpeed", "LinkStatus"},
    ISCSI_QOS,
};

// ---- Network tables of a port

inline constexpr Field RouteEntry[] = {{"IPAddress"}, {"SubNetMask"}, {"Gateway"}};
inline constexpr View RouteTableCSVHeader = {adapterName, macAddress, RouteEntry};

Text formatArpMac(Value value);

inline constexpr Field ArpEntry[] = {
    {"MACAddress", MEMBER(_RM_ARP_TABLE_ENTRY, MACAddress), formattedBy(formatArpMac)},
    {"IPAddress", MEMBER(_RM_ARP_TABLE_ENTRY, IPAddress), IP_ADDRESS},
};
inline constexpr View ArpTableCSVHeader = {adapterName, macAddress, {ArpEntry, "IPAddress"}, {ArpEntry, "MACAddress"}};

inline constexpr Field iSNS_LIST[] = {{"iSNSState"}};
inline constexpr Field ISNS_SERVER[] = {
    {"IPAddress", WHOLE(RM_IP_INFO), IP_ADDRESS},
    {"Port", MEMBER(RM_IP_INFO, port), DECIMAL},
};
inline constexpr View iScsiSnsCSVHeader = {adapterModel, macAddress, iSNS_LIST, ISNS_SERVER};

// ---- Logical HBAs of a port

inline constexpr Field iSCSI_PORT_STATS[] = {
    {"FormatErrors", MEMBER(_RM_ISCSI_PORT_STATISTICS, FormatErrors), DECIMAL},
    {"LastFailureTargetAddress", MEMBER(_RM_ISCSI_PORT_STATISTICS, LastFailureTargetAddress)},
    {"LastFailureTargetName", MEMBER(_RM_ISCSI_PORT_STATISTICS, LastFailureTargetName)},
    {"LastFailureTime", MEMBER(_RM_ISCSI_PORT_STATISTICS, LastFailureTime), DECIMAL},
    {"LastFailureType", MEMBER(_RM_ISCSI_PORT_STATISTICS, LastFailureType)},
    {"LoginAcceptResponses", MEMBER(_RM_ISCSI_PORT_STATISTICS, LoginAcceptResponses), DECIMAL},
    {"LoginAuthFailureResponses", MEMBER(_RM_ISCSI_PORT_STATISTICS, LoginAuthFailureResponses), DECIMAL},
    {"LoginAuthFailures", MEMBER(_RM_ISCSI_PORT_STATISTICS, LoginAuthFailures), DECIMAL},
    {"LoginFailures", MEMBER(_RM_ISCSI_PORT_STATISTICS, LoginFailures), DECIMAL},
    {"LoginNegFailures", MEMBER(_RM_ISCSI_PORT_STATISTICS, LoginNegFailures), DECIMAL},
    {"LoginOtherFailureResponses", MEMBER(_RM_ISCSI_PORT_STATISTICS, LoginOtherFailureResponses), DECIMAL},
    {"LoginOtherRedirectResponses", MEMBER(_RM_ISCSI_PORT_STATISTICS, LoginRedirectResponses), DECIMAL},
    {"LoginRedirectResponses", MEMBER(_RM_ISCSI_PORT_STATISTICS, LoginRedirectResponses), DECIMAL},
    {"LogoutNormals", MEMBER(_RM_ISCSI_PORT_STATISTICS, LogoutNormals), DECIMAL},
    {"LogoutOthers", MEMBER(_RM_ISCSI_PORT_STATISTICS, LogoutOthers), DECIMAL},
    {"LastSessionFailureType", MEMBER(_RM_ISCSI_PORT_STATISTICS, LastSessionFailureType)},
    {"LastSessionRemoteNodeName", MEMBER(_RM_ISCSI_PORT_STATISTICS, LastSessionRemoteNodeName)},
    {"NodeCount", MEMBER(_RM_ISCSI_PORT_STATISTICS, NodeCount), DECIMAL},
    {"NodeRoles", MEMBER(_RM_ISCSI_PORT_STATISTICS, NodeRoles), DECIMAL},
    {"PortalCount", MEMBER(_RM_ISCSI_PORT_STATISTICS, PortalCount), DECIMAL},
    {"PortalProtocol", MEMBER(_RM_ISCSI_PORT_STATISTICS, PortalProtocol), DECIMAL},
    {"PortalRole", MEMBER(_RM_ISCSI_PORT_STATISTICS, PortalRole), DECIMAL},
    {"PortalTag", MEMBER(_RM_ISCSI_PORT_STATISTICS, PortalTag), DECIMAL},
    {"PortRowStatus", MEMBER(_RM_ISCSI_PORT_STATISTICS, PortRowStatus), DECIMAL},
    {"SessionCount", MEMBER(_RM_ISCSI_PORT_STATISTICS, SessionCount), DECIMAL},
    {"SessionFailureCount", MEMBER(_RM_ISCSI_PORT_STATISTICS, SessionFailureCount), DECIMAL},
    {"SessionConnectionTimeout", MEMBER(_RM_ISCSI_PORT_STATISTICS, SessionConnectionTimeout), DECIMAL},
    {"SessionDigestErrors", MEMBER(_RM_ISCSI_PORT_STATISTICS, SessionDigestErrors), DECIMAL},
};
inline constexpr View CnaPortStatHeader = {adapterModel, macAddress, iSCSI_PORT_STATS};

inline constexpr Format DIGEST = {"", {{0, "None"}, {1, "CRC32C"}}};

// _RM_ISCSI_INITIATOR_PROPERTIES also contains secrets. This table has no fields for them, so no report shows them.
inline constexpr Field iSCSI_INITIATOR_DETAILS[] = {
    {"AuthMethod",
     MEMBER(_RM_ISCSI_INITIATOR_PROPERTIES, auth.AuthMethod),
     {"Mutual CHAP", {{0, "None"}, {1, "One-Way CHAP"}}}},
    {"DataDigest", MEMBER(_RM_ISCSI_INITIATOR_PROPERTIES, login.DataDigest), DIGEST},
    {"DefaultiScsiName", MEMBER(_RM_ISCSI_INITIATOR_PROPERTIES, DefaultiScsiName)},
    {"HeaderDigest", MEMBER(_RM_ISCSI_INITIATOR_PROPERTIES, login.HeaderDigest), DIGEST},
    {"ImmediateData", MEMBER(_RM_ISCSI_INITIATOR_PROPERTIES, login.ImmediateData), YES_CAPITAL},
    {"InitiatorAlias", MEMBER(_RM_ISCSI_INITIATOR_PROPERTIES, InitiatorAlias)},
    {"InitiatorCHAPName", MEMBER(_RM_ISCSI_INITIATOR_PROPERTIES, auth.InitCHAPName)},
    {"InitiatoriScsiName", MEMBER(_RM_ISCSI_INITIATOR_PROPERTIES, InitiatoriScsiName)},
    {"IntialR2T", MEMBER(_RM_ISCSI_INITIATOR_PROPERTIES, login.InitialR2T), YES_CAPITAL},
    {"TargetCHAPName", MEMBER(_RM_ISCSI_INITIATOR_PROPERTIES, auth.TargetCHAPName)},
};

inline constexpr Field DEFAULT_LOGIN_OPTIONS[] = {
    {"DataPDUInOrder", MEMBER(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS, DataPDUInOrder), DECIMAL},
    {"DataSeqInOrder", MEMBER(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS, DataSeqInOrder), DECIMAL},
    {"DefaultTime2Retain", MEMBER(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS, DefaultTime2Retain), DECIMAL},
    {"DefaultTime2Wait", MEMBER(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS, DefaultTime2Wait), DECIMAL},
    {"ErrorRecoveryCycle", MEMBER(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS, ErrorRecoveryCycle), DECIMAL},
    {"FirstBurstLength", MEMBER(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS, FirstBurstLength), DECIMAL},
    {"MaxBurstLength", MEMBER(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS, MaxBurstLength), DECIMAL},
    {"MaxConnections", MEMBER(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS, MaxConnections), DECIMAL},
    {"MaxOutstandingR2T", MEMBER(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS, MaxOutstandingR2T), DECIMAL},
    {"MaxRecvDataSegLength", MEMBER(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS, MaxRecvDataSegLength), DECIMAL},
    {"TCPWindowSize"},
};
inline constexpr View InitiatorInfoHeader = {adapterModel, macAddress, iSCSI_INITIATOR_DETAILS, DEFAULT_LOGIN_OPTIONS};

// ---- Functions that read the data. They set fields to NA if a call fails.

void HBA_INFOGetCNAPortAttrib(iSCSI_PORT& port, _HOSTINFO& host);
void HBAINFO_GetRouteTable(iSCSI_PORT& port, _HOSTINFO& host);
void HBAINFO_GetArpTable(iSCSI_PORT& port, _HOSTINFO& host);
// Reads the servers for the iSNS sections of the documents. At present, these sections are always empty, because
// reports do not call this function.
void HBA_INFOGetiSNSServers(iSCSI_PORT& port, _HOSTINFO& host);
void HBA_INFOiScsiPortStat(iSCSI_LOGICAL_HBA& hba, _HOSTINFO& host);
void HBA_INFOGetiScsiIntiatorDetails(iSCSI_LOGICAL_HBA& hba, _HOSTINFO& host);

}  // namespace report
