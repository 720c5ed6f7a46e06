#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/RecordFields.h"

// SENT_FIELDS() lists the fields of a record that are sent, and so must be converted. RecordFields.h explains this
// macro and its arguments. Some fields have no known meaning, such as `value` (see RmIscsi.h and RmIscsiNetwork.h).
SENT_FIELDS(RM_IP_INFO, FIELD(address), FIELD(port), FIELD(flags), FIELD(spare))

// ---- Login and authentication

SENT_FIELDS(_RM_ISCSI_LOGIN_INFO, FIELD_RANGE(InitialR2T, DataDigest))
SENT_FIELDS(_RM_ISCSI_AUTH_INFO, FIELD(AuthMethod), FIELD(InitCHAPName), FIELD(TargetCHAPName),
            FIELD_RANGE(InitSecret, TargetSecretValid))
SENT_FIELDS(_RM_ISCSI_INITIATOR_PROPERTIES, FIELD(InitiatoriScsiName), FIELD(InitiatorAlias), FIELD(DefaultiScsiName),
            FIELD(login), FIELD(auth))
SENT_FIELDS(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS, FIELD(login), FIELD_RANGE(MaxConnections, MaxRecvDataSegLength),
            FIELD_RANGE(DefaultTime2Wait, DataSeqInOrder))
SENT_FIELDS(_RM_ISCSI_SEND_TARGET_PORTAL_PROPS, FIELD(portal), FIELD(login), FIELD(auth), FIELD(value))

// ---- Targets

SENT_FIELDS(_RM_ISCSI_TARGET, FIELD(name), FIELD(alias), BITS_OF(flags, ISCSI_TARGET_SESSIONS | ISCSI_TARGET_CONNECTED))
SENT_FIELDS(_RM_ISCSI_TARGET_INFO, FIELD(target), FIELD_RANGE(ETO, ETO_max), FIELD(num_portals), FIELD(ETO_supported))
SENT_FIELDS(_RM_ISCSI_TARGET_PORTAL, FIELD(portal), FIELD(group_tag), FIELD(persistent), FIELD(value))

// ---- Sessions

SENT_FIELDS(_RM_ISCSI_SESSION_ID, FIELD(SessionIdType), FIELD(SessionId), FIELD(portal))
SENT_FIELDS(RM_IscsiSessionLogin, FIELD_RANGE(MAXConnections, MAXBurstLength), FIELD_RANGE(InitialR2T, value))
SENT_FIELDS(RM_IscsiSessionStatistics, FIELD_RANGE(CmdPDUs, ConnectionTimeoutErrors), FIELD(SessionTargetAlias),
            FIELD(SessionDirection))
SENT_FIELDS(RM_IscsiConnection, FIELD(SourceIPAddress), FIELD(DestinationIPAddress),
            FIELD(RedirectedDestinationIPAddress), FIELD_RANGE(MaxSendDataSegmentLength, AuthenticationMethod),
            FIELD(value), FIELD(HeaderDigest), FIELD(DataDigest), FIELD_RANGE(iScsiConnectionID, ConnectionStatus))
SENT_FIELDS(_RM_ISCSI_SESSION_INFO, FIELD(login), FIELD(statistics), FIELD(connection), FIELD(value),
            FIELD(SessionISID), FIELD(value2), FIELD(TSIH), FIELD(SessionInitiatorName), FIELD(iScsiBoot),
            FIELD(value3))

// ---- LUNs

SENT_FIELDS(RM_IscsiLun, FIELD(lun), FIELD(value))
SENT_FIELDS(_RM_ISCSI_LUN_PROPERTIES, FIELD(value), FIELD(value2), FIELD(Capacity), FIELD(BlockSize),
            FIELD(ModelNumber), FIELD(VendorName), FIELD(SerialNumber), FIELD(LunName), FIELD(value3))

// ---- Ports

constexpr size_t ISCSI_NAME_LENGTH = 223;
SENT_FIELDS(_RM_ISCSI_PORT_STATISTICS, FIELD_RANGE(NodeRoles, PortalTag), FIELD(LastFailureType),
            FIELD(LastSessionFailureType), FIELD(LastFailureTargetAddress),
            TEXT_OF(LastSessionRemoteNodeName, ISCSI_NAME_LENGTH), TEXT_OF(LastFailureTargetName, ISCSI_NAME_LENGTH))
SENT_FIELDS(_RM_NIC_CONFIG, FIELD(value), FIELD(IPAddress), FIELD(SubnetMask), FIELD(Gateway), FIELD(value2),
            FIELD(VLANID), FIELD_RANGE(VLANEnabled, value4))
SENT_FIELDS(_RM_ROUTE_TABLE_ENTRY, FIELD(isIpv6), FIELD(IPAddress), FIELD(SubNetMask), FIELD(Gateway))

// Define the functions that ByteOrder.h lists, for example swap_NicConfig(). Each converts one type of record or list.
SWAP_ISCSI_RECORDS(SWAP_RECORD)
SWAP_ISCSI_LISTS(SWAP_LIST)

void swap_NicConfigIPv6(_RM_NIC_CONFIG* to, const _RM_NIC_CONFIG* from)
{
    swap_NicConfig(to, from);
    // Without IPv6 settings in the source, the destination keeps its own, even Ipv6Available. So the caller must clear
    // Ipv6Available before the call.
    if (!from->Ipv6Available)
        return;
    to->Ipv6Available = from->Ipv6Available;
    to->Ipv6AutoAssign = from->Ipv6AutoAssign;
    to->Ipv6LinkLocalAddress = from->Ipv6LinkLocalAddress;
    to->Ipv6RoutableAddress1 = from->Ipv6RoutableAddress1;
    to->Ipv6RoutableAddress2 = from->Ipv6RoutableAddress2;
    to->Ipv6Gateway = from->Ipv6Gateway;
}

namespace {
FIELD_LIST(QosHead, _RM_QOS_INFO, FIELD(valid), FIELD(kind))
FIELD_LIST(QosLimitInBits, _RM_QOS_INFO, FIELD(MaxBitsPerSecond), FIELD(value))
FIELD_LIST(QosLimitsInBytesAndIos, _RM_QOS_INFO, FIELD(MaxBytesPerSecond), FIELD(MaxIOsPerSecond))
}  // namespace

// Converts the bandwidth limits of a port. The record itself also contains `valid` and `kind`. But it can be in network
// order, so the caller passes their values in host order.
void swap_QoSInfo(_RM_QOS_INFO* to, const _RM_QOS_INFO* from, uint16_t valid, uint16_t kind)
{
    constexpr uint16_t BITS_PER_SECOND = 1, BYTES_AND_IOS_PER_SECOND = 2;  // values of `kind`
    convertFieldsByteOrder(to, from, QosHead::FIELDS);
    if (valid == 1 && kind == BITS_PER_SECOND)
        convertFieldsByteOrder(to, from, QosLimitInBits::FIELDS);
    if (valid == 1 && kind == BYTES_AND_IOS_PER_SECOND)
        convertFieldsByteOrder(to, from, QosLimitsInBytesAndIos::FIELDS);
}
