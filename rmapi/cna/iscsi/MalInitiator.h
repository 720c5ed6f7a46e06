// Reads and writes the settings of an iSCSI function in the management service. Each iSCSI function has two nodes: the
// physical function, and the initiator, which the service calls the logical HBA.
#pragma once

#include "rmapi/cna/mal/MalFunction.h"

// When these options are written, an empty text means "keep the present value". AuthenticationMethod must not be empty.
//
// The CHAP names and secrets are named after the side that checks them. With one-way CHAP, the initiator proves its
// identity with TargetCHAPName and TargetSecret. With mutual CHAP, the target also proves its identity, with
// InitiatorCHAPName and InitiatorSecret.
struct MAL_AuthOptions {
    char AuthenticationMethod[256];  // "None", "One-Way CHAP" or "Mutual CHAP"
    char InitiatorCHAPName[256];
    char InitiatorSecret[20];
    char TargetCHAPName[256];
    char TargetSecret[20];
};

// When these options are written, an empty text means "keep the present value".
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
    int32_t DefaultETO;  // the default extended time-out of targets; -1 if not available
    int32_t LDTO;        // a time-out whose exact meaning is unknown; -1 if not available
    int32_t MaxCDBLength;
    int32_t PortNumber;
    int32_t iSCSIBIOSEnable;  // a value of MalState
    uint8_t pciConfig[MAL_PCI_CONFIG_BYTES];
};

struct MAL_IscsiLogicalProperties {
    MAL_InitiatorName name;
    char DefaultiSCSIName[224];  // never filled
    MAL_DefaultLoginOptions defaults;
    int32_t unused;
    MAL_LoginOptions login;
    MAL_AuthOptions auth;
    MAL_QosGroup qos;  // all members are 0 if one of them cannot be read
    int32_t Enabled;   // a value of MalState
};

// ---- The physical function

// Reads only the time-outs DefaultETO and LDTO, and the members MaxCDBLength, PortNumber and iSCSIBIOSEnable.
RM_API RM_STATUS MAL_GetGroup_iSCSIPhysicalHBA(int32_t physical, MAL_IscsiPhysicalProperties* properties);
RM_API RM_STATUS MAL_GetiSCSIPhysicalProperties(int32_t physical, MAL_IscsiPhysicalProperties* properties);
// Enables the iSCSI boot BIOS if `*enableBios` is 1, or disables it if `*enableBios` is 0. Returns
// RM_STATUS_ERROR_PARAM_VALUE for any other value.
RM_API RM_STATUS MAL_SetiSCSIPhysicalProperties(int32_t physical, const int32_t* enableBios);

// ---- The initiator

// Reads all default options except the member `login`.
RM_API RM_STATUS MAL_GetGroup_InitiatorDefaultLoginOptions(int32_t initiator, MAL_DefaultLoginOptions* options);
RM_API RM_STATUS MAL_GetGroup_InitiatoriSCSIName(int32_t initiator, MAL_InitiatorName* name);
RM_API RM_STATUS MAL_GetGroup_iSCSIQoS(int32_t initiator, MAL_QosGroup* qos);
RM_API RM_STATUS MAL_GetGroup_iSCSIStatistics(int32_t function, MAL_IscsiStatistics* statistics);
RM_API RM_STATUS MAL_GetiSCSIStatistics(int32_t function, MAL_IscsiStatistics* statistics);
RM_API RM_STATUS MAL_GetiSCSILogicalProperties(int32_t initiator, MAL_IscsiLogicalProperties* properties);
// Writes the alias and the name of the initiator. If the alias is empty, the initiator loses its alias. If the name is
// empty, the initiator keeps its name.
RM_API RM_STATUS MAL_SetiSCSILogicalProperties(int32_t initiator, const MAL_InitiatorName* name);

// ---- Login options

// Reads the options of an initiator, a discovery portal or a target. `prefix` is the first part of the node's name:
// "Initiator", "InitiatorDefault", "SendTargetPortal" or "Target".
RM_API RM_STATUS MAL_GetGroup_LoginOptions(int32_t owner, const char* prefix, MAL_LoginOptions* options);
// The next three functions write all options that are not empty. They continue after a refusal, and return the first
// failure. They ignore a refusal of InitialR2T. The reason is not known.
RM_API RM_STATUS MAL_SetiSCSILoginOptions(int32_t initiator, const MAL_LoginOptions* options);
RM_API RM_STATUS MAL_SetSendTargetPortalLoginOptions(int32_t portal, const MAL_LoginOptions* options);
RM_API RM_STATUS MAL_SetTargetLoginOptions(int32_t target, const MAL_LoginOptions* options);

// The next three functions return RM_STATUS_ERROR_PARAM_VALUE if the method is unknown, or if a new secret does not
// have 12 to 16 characters. An empty text keeps the present secret.
RM_API RM_STATUS MAL_SetiSCSIAuthOptions(int32_t initiator, const MAL_AuthOptions* options);
RM_API RM_STATUS MAL_SetSendTargetPortalAuthOptions(int32_t portal, const MAL_AuthOptions* options);
RM_API RM_STATUS MAL_SetTargetAuthOptions(int32_t target, const MAL_AuthOptions* options);

// The next three functions take the tag of a node "Authentication".
RM_API RM_STATUS MAL_GetGroup_Authentication(int32_t authentication, MAL_AuthOptions* options);
RM_API RM_STATUS MAL_ConfigureCHAP(int32_t authentication, const MAL_AuthOptions* options);
RM_API RM_STATUS MAL_DeleteCHAP(int32_t authentication);

// Reads the authentication options of an initiator, a discovery portal or a target. For `prefix`, see
// MAL_GetGroup_LoginOptions().
RM_STATUS readAuthentication(int32_t owner, const char* prefix, MAL_AuthOptions& options);
