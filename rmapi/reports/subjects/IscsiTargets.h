// Reads the targets of a logical HBA, with their portals, sessions and LUNs. A logical HBA is one of several iSCSI
// initiators of a port.
#pragma once

#include "RmIscsi.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

inline constexpr Field iSCSI_TARGS[] = {
    {"Target iScsi Name", MEMBER(_RM_ISCSI_TARGET, name), TEXT, "TargetiScsiName"},
    {"Alias Name", MEMBER(_RM_ISCSI_TARGET, alias), TEXT, "AliasName"},
    {"Status", MEMBER(_RM_ISCSI_TARGET, flags), {"Connected", {{0, "Not Connected"}}, ISCSI_TARGET_CONNECTED}},
    {"Sessions", MEMBER(_RM_ISCSI_TARGET, flags), masked(YES_CAPITAL, ISCSI_TARGET_SESSIONS)},
};
inline constexpr Fields iscsiTarget = Fields(iSCSI_TARGS, "Target iScsi Name").as("Target");
inline constexpr View TargetHeader = {adapterModel, macAddress, iSCSI_TARGS};

inline constexpr Field iSCSI_PORTAL[] = {
    {"PortalGroupTag", MEMBER(_RM_ISCSI_TARGET_PORTAL, group_tag), DECIMAL},
    {"TargetPortalIP Address", MEMBER(_RM_ISCSI_TARGET_PORTAL, portal), IP_ADDRESS, "TargetPortalIPAddress"},
    {"TargetPortalIPPort", MEMBER(_RM_ISCSI_TARGET_PORTAL, portal.port), DECIMAL},
};
inline constexpr View TargtPotalHeader = {adapterModel, macAddress, iscsiTarget, iSCSI_PORTAL};

inline constexpr Field iSCSI_SESSION[] = {
    {"SessionISID", MEMBER(_RM_ISCSI_SESSION_INFO, SessionISID), DECIMAL},
    {"SessionInitiatorName", MEMBER(_RM_ISCSI_SESSION_INFO, SessionInitiatorName)},
    {"Status", MEMBER(_RM_ISCSI_SESSION_INFO, connection.ConnectionStatus), DECIMAL},
    {"TSIH", MEMBER(_RM_ISCSI_SESSION_INFO, TSIH), {"%d", {{0, "N/A"}}}},
    {"iScsiBoot", MEMBER(_RM_ISCSI_SESSION_INFO, iScsiBoot), DECIMAL},
    {"SessionDirection", MEMBER(_RM_ISCSI_SESSION_INFO, statistics.SessionDirection), DECIMAL},
    {"CmdPDUs", MEMBER(_RM_ISCSI_SESSION_INFO, statistics.CmdPDUs), DECIMAL},
    {"ResponsePDUs", MEMBER(_RM_ISCSI_SESSION_INFO, statistics.ResponsePDUs), DECIMAL},
    {"TransmitDataOctets", MEMBER(_RM_ISCSI_SESSION_INFO, statistics.TransmitDataOctets), DECIMAL},
    {"RecievDataOctets", MEMBER(_RM_ISCSI_SESSION_INFO, statistics.RecievDataOctets), DECIMAL},
    {"DigestErrors", MEMBER(_RM_ISCSI_SESSION_INFO, statistics.DigestErrors), DECIMAL},
    {"ConnectionTimeoutErrors", MEMBER(_RM_ISCSI_SESSION_INFO, statistics.ConnectionTimeoutErrors), DECIMAL},
    {"SessionTargetAlias", MEMBER(_RM_ISCSI_SESSION_INFO, statistics.SessionTargetAlias)},
    {"iScsiConnectionID", MEMBER(_RM_ISCSI_SESSION_INFO, connection.iScsiConnectionID), DECIMAL},
    {"ConnectionStatus",
     MEMBER(_RM_ISCSI_SESSION_INFO, connection.ConnectionStatus),
     {"Unknown", {{0, "Logged-In"}, {1, "Logged-Out"}}}},
    {"SourceIPAddress", MEMBER(_RM_ISCSI_SESSION_INFO, connection.SourceIPAddress), IP_ADDRESS},
    {"SourceIPPort", MEMBER(_RM_ISCSI_SESSION_INFO, connection.SourceIPAddress.port), DECIMAL},
    {"DestinationIPAddress", MEMBER(_RM_ISCSI_SESSION_INFO, connection.DestinationIPAddress), IP_ADDRESS},
    {"DestinationIPPort", MEMBER(_RM_ISCSI_SESSION_INFO, connection.DestinationIPAddress.port), DECIMAL},
    {"RedirectedDestinationIP Address", MEMBER(_RM_ISCSI_SESSION_INFO, connection.RedirectedDestinationIPAddress),
     IP_ADDRESS, "RedirectedDestinationIPAddress"},
    {"RedirectedDestinationIP Port", MEMBER(_RM_ISCSI_SESSION_INFO, connection.RedirectedDestinationIPAddress.port),
     DECIMAL, "RedirectedDestinationIPPort"},
    {"InitialR2T", MEMBER(_RM_ISCSI_SESSION_INFO, login.InitialR2T), DECIMAL},
    {"ImmediateData", MEMBER(_RM_ISCSI_SESSION_INFO, login.ImmediateData), DECIMAL},
    {"MAXConnections", MEMBER(_RM_ISCSI_SESSION_INFO, login.MAXConnections), DECIMAL},
    {"MAXOutstandingR2T", MEMBER(_RM_ISCSI_SESSION_INFO, login.MAXOutstandingR2T), DECIMAL},
    {"FirstBurstLength", MEMBER(_RM_ISCSI_SESSION_INFO, login.FirstBurstLength), DECIMAL},
    {"MAXBurstLength", MEMBER(_RM_ISCSI_SESSION_INFO, login.MAXBurstLength), DECIMAL},
    {"DefaultTimeToWait", MEMBER(_RM_ISCSI_SESSION_INFO, login.DefaultTimeToWait), DECIMAL},
    {"DefaulttimeToRetain", MEMBER(_RM_ISCSI_SESSION_INFO, login.DefaulttimeToRetain), DECIMAL},
    {"ErrorRecoveryLevel", MEMBER(_RM_ISCSI_SESSION_INFO, login.ErrorRecoveryLevel), DECIMAL},
    {"DataPDUInOrder", MEMBER(_RM_ISCSI_SESSION_INFO, login.DataPDUInOrder), DECIMAL},
    {"DataSequnceInOrder", MEMBER(_RM_ISCSI_SESSION_INFO, login.DataSequnceInOrder), DECIMAL},
    {"AuthenticationMethod", MEMBER(_RM_ISCSI_SESSION_INFO, connection.AuthenticationMethod), DECIMAL},
    {"HeaderDigest", MEMBER(_RM_ISCSI_SESSION_INFO, connection.HeaderDigest), DECIMAL},
    {"DataDigest", MEMBER(_RM_ISCSI_SESSION_INFO, connection.DataDigest), DECIMAL},
    {"MaxSendDataSegmentLength", MEMBER(_RM_ISCSI_SESSION_INFO, connection.MaxSendDataSegmentLength), DECIMAL},
    {"TCPMSS", MEMBER(_RM_ISCSI_SESSION_INFO, connection.TCPMSS), DECIMAL},
};
inline constexpr View TargtSessionHeader = {adapterModel, macAddress, iscsiTarget, iSCSI_SESSION};

inline constexpr Field iSCSI_LUN[] = {
    {"LunNumber"},
    {"VendorName", MEMBER(_RM_ISCSI_LUN_PROPERTIES, VendorName)},
    {"ModelNumber", MEMBER(_RM_ISCSI_LUN_PROPERTIES, ModelNumber)},
    {"LunName", MEMBER(_RM_ISCSI_LUN_PROPERTIES, LunName)},
    {"SerialNumber", MEMBER(_RM_ISCSI_LUN_PROPERTIES, SerialNumber)},
    {"Capacity", MEMBER(_RM_ISCSI_LUN_PROPERTIES, Capacity)},
    {"BlockSize", MEMBER(_RM_ISCSI_LUN_PROPERTIES, BlockSize)},
};
inline constexpr View lunHeader = {adapterModel, macAddress, iscsiTarget, iSCSI_LUN};

void HBA_INFOGetiScsiTargets(iSCSI_LOGICAL_HBA& hba, _HOSTINFO& host);
void GetTargetPortals(const HBA_NAME& hba, Record& target, const char* name, _HOSTINFO& host);
void GetTargetSessions(const HBA_NAME& hba, Record& target, const char* name, _HOSTINFO& host);
void GetLunList(const HBA_NAME& hba, Record& target, const char* name, _HOSTINFO& host);

}  // namespace report
