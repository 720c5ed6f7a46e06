// Reads and writes the discovery portals, targets, sessions and LUNs of an iSCSI initiator in the management service. A
// discovery portal (SendTargets portal) is an address that lists the targets of a storage system.
//
// In each record, `flags` contains MAL_IPV6 if the addresses are IPv6 addresses. The functions that delete an entry
// take its tag.
#pragma once

#include "rmapi/cna/iscsi/MalInitiator.h"
#include "rmapi/cna/iscsi/MalNetwork.h"

constexpr uint32_t MAL_MAX_SEND_TARGET_PORTALS = 128;
constexpr uint32_t MAL_MAX_TARGET_PORTALS = 64;

// ---- Discovery portals

struct MAL_SendTargetPortal {
    MAL_IpAddress address;
    uint8_t flags;
    uint8_t PortMacAddress[6];
    int32_t PortNumber;
    int32_t Persistent;  // never filled
};

struct MAL_SendTargetPortalProperties {
    MAL_LoginOptions login;
    MAL_AuthOptions auth;
};

struct MAL_PortalRequest {
    MAL_IpAddress address;
    int32_t PortNumber;
    uint8_t flags;
};

RM_API RM_STATUS MAL_GetGroup_SendTargetPortal(int32_t portal, MAL_SendTargetPortal* entry);
// `count` is the capacity of `portals` before the call, and the number of portals after it. Returns
// RM_STATUS_ERROR_SMALL_BUFFER if the capacity is below 64, even if the initiator has fewer portals.
RM_API RM_STATUS MAL_GetSendTargetPortals(int32_t initiator, uint32_t* count, MAL_SendTargetPortal* portals);
RM_API RM_STATUS MAL_GetSendTargetPortalProperties(int32_t portal, MAL_SendTargetPortalProperties* properties);
// Returns RM_STATUS_ERROR_INVALID_ARG if the address or the TCP port is missing, and RM_STATUS_ERROR_DUPLICATE if the
// initiator already has this portal.
RM_API RM_STATUS MAL_AddSendTargetPortal(int32_t initiator, const MAL_PortalRequest* request);
RM_API RM_STATUS MAL_DelSendTargetPortal(int32_t initiator, int32_t portal);
RM_API RM_STATUS MAL_DiscoverTargets(int32_t node);
RM_API RM_STATUS MAL_RefreshTargets(int32_t initiator);

// ---- Targets

struct MAL_TargetPortal {
    MAL_IpAddress address;
    int32_t TargetPortNumber;
    int32_t PortalGroupTag;
    uint8_t flags;
};

struct MAL_TargetProperties {
    MAL_TargetPortal portals[MAL_MAX_TARGET_PORTALS];  // elements after the last portal keep their values
    MAL_LoginOptions login;
    MAL_AuthOptions auth;
    char TargetISCSIName[256];
    char TargetAlias[256];
    // The extended time-out: how long the port waits for a target that does not respond. The firmware defines the unit.
    int32_t ETO;
};

struct MAL_AddTargetRequest {
    char name[256];
    MAL_IpAddress address;
    int32_t PortNumber;
    int32_t option;  // sent as "True" or "False"; its meaning is unknown
    int32_t tag;     // receives the tag of the new target, or 0 if no target was added
    uint8_t flags;
};

// Reads only the name, the alias and the extended time-out (ETO) of a target.
RM_API RM_STATUS MAL_GetGroup_Target(int32_t target, MAL_TargetProperties* properties);
RM_API RM_STATUS MAL_GetGroup_TargetPortal(int32_t portal, MAL_TargetPortal* entry);
RM_API RM_STATUS MAL_GetTargetProperties(int32_t target, MAL_TargetProperties* properties);
RM_API RM_STATUS MAL_SetTargetProperties(int32_t target, const int32_t* eto);
// The next three functions return RM_STATUS_ERROR_PARAM_VALUE if a value is missing or the target does not exist, and
// RM_STATUS_ERROR_DUPLICATE if the target or portal already exists. If the service refuses the request for another
// reason, MAL_AddTarget() and MAL_DelTarget() return a number of the service, which is not an RM_STATUS.
RM_API RM_STATUS MAL_AddTarget(int32_t initiator, MAL_AddTargetRequest* request);
RM_API RM_STATUS MAL_DelTarget(int32_t initiator, int32_t target);
RM_API RM_STATUS MAL_AddTargetPortalToTarget(int32_t target, const MAL_TargetPortal* portal);

// ---- Sessions

struct MAL_NegotiatedLoginOptions {
    char InitialR2T[16];
    char ImmediateData[16];
    int32_t MaxConnections;
    int32_t MaxOutstandingR2T;
    int32_t FirstBurstLength;
    int32_t MaxBurstLength;
    int32_t DefaultTime2Wait;
    int32_t DefaultTime2Retain;
    int32_t ErrorRecoveryLevel;
    int32_t DataPDUInOrder;
    int32_t DataSequenceInOrder;
};

struct MAL_SessionStatistics {
    int32_t CmdPdus;
    int32_t RspPdus;
    int32_t TxDataOctetsHigh;
    int32_t RxDataOctetsHigh;
    int32_t DigestErrors;
    int32_t CxnTimeoutErrors;
    char SessionDirection[256];
    char SessionTargetAlias[256];
};

struct MAL_Connection {
    // The first five members were negotiated with the target.
    int32_t MaxSendDataSegmentLength;
    int32_t TCPMSS;
    char AuthenticationMethod[32];
    char DataDigest[32];
    char HeaderDigest[32];
    MAL_IpAddress SourceIPAddress;
    MAL_IpAddress DestinationIPAddress;
    MAL_IpAddress RedirectedDestinationIPAddress;
    int32_t iSCSIConnectionID;
    int32_t SourcePortNumber;
    int32_t DestinationPortNumber;
    int32_t RedirectedDestinationPort;
    char Status[32];
    uint8_t flags;
};

struct MAL_SessionProperties {
    MAL_NegotiatedLoginOptions login;
    MAL_SessionStatistics statistics;
    MAL_Connection connections[4];  // only the first entry is filled
    uint64_t ISID;
    uint32_t ISIDQualifier;
    int32_t SessionTSIH;
    char SessionInitiatorName[224];
    char SessionStatus[32];
    char iSCSIBoot[16];
    int32_t Persistent;  // a value of MalState
};

// The service chooses each value that is not specified: an empty name, an address whose bits are all 0, or the number
// MAL_NOT_GIVEN.
struct MAL_LoginRequest {
    MAL_IpAddress address;
    int32_t PortNumber;
    char name[224];
    int32_t value;  // sent to the service; its meaning is unknown
    uint8_t flags;
};

// Reads only the members from ISID to Persistent.
RM_API RM_STATUS MAL_GetGroup_Session(int32_t session, MAL_SessionProperties* properties);
RM_API RM_STATUS MAL_GetGroup_SessionNegotiatedLoginOptions(int32_t session, MAL_NegotiatedLoginOptions* options);
RM_API RM_STATUS MAL_GetGroup_iSCSISessionStatistics(int32_t session, MAL_SessionStatistics* statistics);
RM_API RM_STATUS MAL_GetGroup_Connection(int32_t session, MAL_Connection* connection);
RM_API RM_STATUS MAL_GetGroup_ConnectionNegotiatedLoginOptions(int32_t session, MAL_Connection* connection);
RM_API RM_STATUS MAL_GetSessionProperties(int32_t session, MAL_SessionProperties* properties);
// Returns RM_STATUS_ERROR_AUTHENTICATION if the target refuses the CHAP name or secret.
RM_API RM_STATUS MAL_TargetLogin(int32_t target, const MAL_LoginRequest* request);
// Returns 126, a code of the management service, if the host boots from this session.
RM_API RM_STATUS MAL_TargetLogout(int32_t target, int32_t session);
// Marks a session as the boot session if `boot` is 1, or removes this mark if `boot` is 0. Returns
// RM_STATUS_ERROR_PARAM_VALUE for any other value.
RM_API RM_STATUS MAL_SetSession_iSCSIBoot(int32_t session, int32_t boot);

// ---- LUNs

struct MAL_LunProperties {
    uint32_t LUNType;
    char LUNNumber[256];
    char LUNSize[256];
    char BlockSize[256];
    char DeviceVendorName[256];
    char DeviceModelNumber[256];
    char LUNSerialNumber[256];
};

RM_API RM_STATUS MAL_GetGroup_LUN(int32_t lun, MAL_LunProperties* properties);
RM_API RM_STATUS MAL_GetLunProperties(int32_t lun, MAL_LunProperties* properties);
RM_API RM_STATUS MAL_RescanLuns(int32_t node);
