// An iSCSI function as the management service knows it: the physical function, the initiator on it (its logical HBA),
// and the login options that initiators, portals and targets share.
#pragma once

#include "rmapi/cna/mal/MalFunction.h"

// In what is written, an empty text leaves its property as it is; as in the next.
struct MAL_AuthOptions {
    char AuthenticationMethod[256];  // "None", "One-Way CHAP" or "Mutual CHAP"
    char InitiatorCHAPName[256];
    char InitiatorSecret[20];
    char TargetCHAPName[256];
    char TargetSecret[20];
};

struct MAL_LoginOptions {
    char InitialR2T[16];
    char ImmediateData[16];
    char HeaderDigest[32];
    char DataDigest[32];
};

struct MAL_DefaultLoginOptions {
    MAL_LoginOptions login;
    int32_t MaxConnections;
    int32_t MaxOutstandingR2T;
    int32_t FirstBurstLength;
    int32_t MaxBurstLength;
    int32_t DefaultTime2Wait;
    int32_t DefaultTime2Retain;
    int32_t ErrorRecoveryLevel;
    int32_t DataPDUInOrder;
    int32_t DataSequenceInOrder;
    int32_t MaxRecvDataSegmentLength;
};

struct MAL_InitiatorName {
    char InitiatoriSCSIName[224];
    char InitiatorAlias[32];
};

struct MAL_QosGroup {
    int32_t MinBitsPerSecond;
    int32_t MaxBitsPerSecond;
    int32_t MaxBytesPerSecond;
    int32_t MaxIosPerSecond;
};

struct MAL_IscsiStatistics {
    int32_t LastFailureTime;
    int32_t LoginAcceptRsps;
    int32_t LoginAuthFailRsps;
    int32_t LoginAuthFails;
    int32_t LoginFailures;
    int32_t LoginNegoFails;
    int32_t LoginOtherFailRsps;
    int32_t LoginRedirectRsps;
    int32_t LogoutNormals;
    int32_t LogoutOthers;
    int32_t NodeCount;
    int32_t NodeRoles;
    int32_t PortalCount;
    int32_t PortalProtocol;
    int32_t PortalRole;
    int32_t PortalTag;
    int32_t PortRowStatus;
    int32_t SessionConnectionTimeout;
    int32_t SessionCount;
    int32_t SessionDigestErrors;
    int32_t SessionFailureCount;
    int32_t SessionFormatErrors;
    char LastFailureType[256];
    char LastSessionFailureType[256];
    char LastSessionRmtNodeName[224];
    char LastTgtFailureAddr[256];
    char LastTgtFailureName[224];
};

struct MAL_IscsiPhysicalProperties {
    MAL_PciGroup pci;
    MAL_DriverGroup driver;
    MAL_VnicGroup vnic;
    int32_t DefaultETO;  // -1: it has none; as the next
    int32_t LDTO;
    int32_t MaxCDBLength;
    int32_t PortNumber;
    int32_t iSCSIBIOSEnable;  // MalState
    uint8_t pciConfig[MAL_PCI_CONFIG_BYTES];
};

struct MAL_IscsiLogicalProperties {
    MAL_InitiatorName name;
    char DefaultiSCSIName[224];  // left alone
    MAL_DefaultLoginOptions defaults;
    int32_t unused;
    MAL_LoginOptions login;
    MAL_AuthOptions auth;
    MAL_QosGroup qos;  // 0 where it cannot be read
    int32_t Enabled;   // MalState
};

// ---- The physical function

// Leaves the groups and pciConfig alone.
RM_API RM_STATUS MAL_GetGroup_iSCSIPhysicalHBA(int32_t physical, MAL_IscsiPhysicalProperties* properties);
RM_API RM_STATUS MAL_GetiSCSIPhysicalProperties(int32_t physical, MAL_IscsiPhysicalProperties* properties);
RM_API RM_STATUS MAL_SetiSCSIPhysicalProperties(int32_t physical, const int32_t* enableBios);  // 1 or 0, else 21

// ---- The initiator

// Leaves the member "login" alone.
RM_API RM_STATUS MAL_GetGroup_InitiatorDefaultLoginOptions(int32_t initiator, MAL_DefaultLoginOptions* options);
RM_API RM_STATUS MAL_GetGroup_InitiatoriSCSIName(int32_t initiator, MAL_InitiatorName* name);
RM_API RM_STATUS MAL_GetGroup_iSCSIQoS(int32_t initiator, MAL_QosGroup* qos);
RM_API RM_STATUS MAL_GetGroup_iSCSIStatistics(int32_t function, MAL_IscsiStatistics* statistics);
RM_API RM_STATUS MAL_GetiSCSIStatistics(int32_t function, MAL_IscsiStatistics* statistics);
RM_API RM_STATUS MAL_GetiSCSILogicalProperties(int32_t initiator, MAL_IscsiLogicalProperties* properties);
// An empty alias clears it; an empty name is not written.
RM_API RM_STATUS MAL_SetiSCSILogicalProperties(int32_t initiator, const MAL_InitiatorName* name);

// ---- Login options

RM_API RM_STATUS MAL_GetGroup_LoginOptions(int32_t owner, const char* prefix, MAL_LoginOptions* options);
// All four are tried; a refusal of InitialR2T is none.
RM_API RM_STATUS MAL_SetiSCSILoginOptions(int32_t initiator, const MAL_LoginOptions* options);
RM_API RM_STATUS MAL_SetSendTargetPortalLoginOptions(int32_t portal, const MAL_LoginOptions* options);
RM_API RM_STATUS MAL_SetTargetLoginOptions(int32_t target, const MAL_LoginOptions* options);

// 21 for an unknown method, and for a secret of the method that has not 12 to 16 characters.
RM_API RM_STATUS MAL_SetiSCSIAuthOptions(int32_t initiator, const MAL_AuthOptions* options);
RM_API RM_STATUS MAL_SetSendTargetPortalAuthOptions(int32_t portal, const MAL_AuthOptions* options);
RM_API RM_STATUS MAL_SetTargetAuthOptions(int32_t target, const MAL_AuthOptions* options);

// By the tag of a node "Authentication".
RM_API RM_STATUS MAL_GetGroup_Authentication(int32_t authentication, MAL_AuthOptions* options);
RM_API RM_STATUS MAL_ConfigureCHAP(int32_t authentication, const MAL_AuthOptions* options);
RM_API RM_STATUS MAL_DeleteCHAP(int32_t authentication);

// Of the login options that begin with the prefix.
RM_STATUS readAuthentication(int32_t owner, const char* prefix, MAL_AuthOptions& options);
