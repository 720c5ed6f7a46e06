// The targets of an iSCSI initiator as the management service knows them: portals to ask, targets, sessions, LUNs.
// Members named "flags" hold MAL_IPV6. What is deleted is named by its tag (21: there is none such).
#pragma once

#include "rmapi/cna/iscsi/MalInitiator.h"
#include "rmapi/cna/iscsi/MalNetwork.h"

constexpr uint32_t MAL_MAX_SEND_TARGET_PORTALS = 128;
constexpr uint32_t MAL_MAX_TARGET_PORTALS = 64;

// ---- Portals that are asked for targets

struct MAL_SendTargetPortal {
    MAL_IpAddress address;
    uint8_t flags;
    uint8_t PortMacAddress[6];
    int32_t PortNumber;
    int32_t Persistent;  // left alone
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
// count is the room, at least 64 (else 29), then the number of entries.
RM_API RM_STATUS MAL_GetSendTargetPortals(int32_t initiator, uint32_t* count, MAL_SendTargetPortal* portals);
RM_API RM_STATUS MAL_GetSendTargetPortalProperties(int32_t portal, MAL_SendTargetPortalProperties* properties);
RM_API RM_STATUS MAL_AddSendTargetPortal(int32_t initiator, const MAL_PortalRequest* request);  // 4, 120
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
    MAL_TargetPortal portals[MAL_MAX_TARGET_PORTALS];  // those that the target lacks are left alone
    MAL_LoginOptions login;
    MAL_AuthOptions auth;
    char TargetISCSIName[256];
    char TargetAlias[256];
    int32_t ETO;
};

struct MAL_AddTargetRequest {
    char name[256];
    MAL_IpAddress address;
    int32_t PortNumber;
    int32_t option;  // true or false; the service gives it its meaning
    int32_t tag;     // out: of the new target, or 0
    uint8_t flags;
};

RM_API RM_STATUS MAL_GetGroup_Target(int32_t target, MAL_TargetProperties* properties);  // name, alias and ETO
RM_API RM_STATUS MAL_GetGroup_TargetPortal(int32_t portal, MAL_TargetPortal* entry);
RM_API RM_STATUS MAL_GetTargetProperties(int32_t target, MAL_TargetProperties* properties);
RM_API RM_STATUS MAL_SetTargetProperties(int32_t target, const int32_t* eto);
// 21 for what is missing, 120 for what is there already. Other failures of the first two are the service's own.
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
    int32_t MaxSendDataSegmentLength;  // this and the next four are negotiated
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
    MAL_Connection connections[4];  // only the first is filled
    uint64_t ISID;
    uint32_t ISIDQualifier;
    int32_t SessionTSIH;
    char SessionInitiatorName[224];
    char SessionStatus[32];
    char iSCSIBoot[16];
    int32_t Persistent;  // MalState
};

// What is empty, zero or MAL_NOT_GIVEN is the service's choice.
struct MAL_LoginRequest {
    MAL_IpAddress address;
    int32_t PortNumber;
    char name[224];
    int32_t value;
    uint8_t flags;
};

RM_API RM_STATUS MAL_GetGroup_Session(int32_t session, MAL_SessionProperties* properties);  // from ISID on
RM_API RM_STATUS MAL_GetGroup_SessionNegotiatedLoginOptions(int32_t session, MAL_NegotiatedLoginOptions* options);
RM_API RM_STATUS MAL_GetGroup_iSCSISessionStatistics(int32_t session, MAL_SessionStatistics* statistics);
RM_API RM_STATUS MAL_GetGroup_Connection(int32_t session, MAL_Connection* connection);
RM_API RM_STATUS MAL_GetGroup_ConnectionNegotiatedLoginOptions(int32_t session, MAL_Connection* connection);
RM_API RM_STATUS MAL_GetSessionProperties(int32_t session, MAL_SessionProperties* properties);
RM_API RM_STATUS MAL_TargetLogin(int32_t target, const MAL_LoginRequest* request);  // 206: not authenticated
RM_API RM_STATUS MAL_TargetLogout(int32_t target, int32_t session);                 // 126: the host boots from it
RM_API RM_STATUS MAL_SetSession_iSCSIBoot(int32_t session, int32_t boot);           // 1 or 0, else 21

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
