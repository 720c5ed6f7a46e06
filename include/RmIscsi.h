/* iSCSI ports of converged adapters: initiator, targets and sessions.
 *
 * Numbers are in host order; texts end in a NUL within their field. Lists begin with a count that is the caller's room
 * on the way in and the number of entries on the way out (with status 7: the number needed). Members named "value" are
 * carried between the adapter's management and the caller without being looked at. */
#ifndef RM_ISCSI_H
#define RM_ISCSI_H

#include "RmIscsiNetwork.h"

/* ---- Login and authentication ---- */

typedef struct _RM_ISCSI_LOGIN_INFO {
    uint8_t InitialR2T;
    uint8_t ImmediateData;
    uint8_t HeaderDigest; /* 0 none, 1 CRC32C; as the next */
    uint8_t DataDigest;
} _RM_ISCSI_LOGIN_INFO;

typedef struct _RM_ISCSI_AUTH_INFO {
    uint32_t AuthMethod; /* 0 none, 1 one-way CHAP, else mutual CHAP */
    char InitCHAPName[512];
    char TargetCHAPName[512];
    uint8_t InitSecret[256]; /* the first 16 bytes count; as in the next */
    uint8_t TargetSecret[256];
    uint8_t InitNameValid;
    uint8_t TargetNameValid;
    uint8_t InitSecretValid;
    uint8_t TargetSecretValid;
} _RM_ISCSI_AUTH_INFO;

static_assert(sizeof(_RM_ISCSI_LOGIN_INFO) == 4, "travels between hosts");
static_assert(sizeof(_RM_ISCSI_AUTH_INFO) == 1544, "travels between hosts");
static_assert(offsetof(_RM_ISCSI_AUTH_INFO, InitSecret) == 1028 && offsetof(_RM_ISCSI_AUTH_INFO, InitNameValid) == 1540,
              "travels between hosts");

/* ---- Initiator ---- */

typedef struct _RM_ISCSI_INITIATOR_PROPERTIES {
    char InitiatoriScsiName[256];
    char InitiatorAlias[256];
    char DefaultiScsiName[256];
    _RM_ISCSI_LOGIN_INFO login;
    _RM_ISCSI_AUTH_INFO auth;
} _RM_ISCSI_INITIATOR_PROPERTIES;

typedef struct _RM_ISCSI_DEFAULT_LOGIN_OPTIONS {
    _RM_ISCSI_LOGIN_INFO login;
    uint32_t MaxConnections;
    uint32_t MaxOutstandingR2T;
    uint32_t FirstBurstLength;
    uint32_t MaxBurstLength;
    uint32_t MaxRecvDataSegLength;
    uint8_t DefaultTime2Wait;
    uint8_t DefaultTime2Retain;
    uint8_t ErrorRecoveryCycle;
    uint8_t DataPDUInOrder;
    uint8_t DataSeqInOrder;
    uint8_t reserved[7];
} _RM_ISCSI_DEFAULT_LOGIN_OPTIONS;

static_assert(sizeof(_RM_ISCSI_INITIATOR_PROPERTIES) == 2316, "travels between hosts");
static_assert(sizeof(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS) == 36, "travels between hosts");

/* ---- Portals that are asked for targets ---- */

typedef struct _RM_ISCSI_SEND_TARGET_PORTAL_PROPS {
    RM_IP_INFO portal;
    _RM_ISCSI_LOGIN_INFO login;
    _RM_ISCSI_AUTH_INFO auth;
    uint32_t value;
} _RM_ISCSI_SEND_TARGET_PORTAL_PROPS;

typedef struct _RM_ISCSI_SEND_TARGET_PORTAL_LIST {
    uint32_t num_entries;
    uint32_t max_entries;
    RM_IP_INFO entries[];
} _RM_ISCSI_SEND_TARGET_PORTAL_LIST;

static_assert(sizeof(_RM_ISCSI_SEND_TARGET_PORTAL_PROPS) == 1572, "travels between hosts");

/* ---- Targets ---- */

enum RM_IscsiTargetFlag {
    ISCSI_TARGET_SESSIONS = 0x40, /* the target has sessions */
    ISCSI_TARGET_CONNECTED = 0x80,
};

typedef struct _RM_ISCSI_TARGET {
    char name[256];
    char alias[256];
    uint8_t flags; /* RM_IscsiTargetFlag */
    uint8_t reserved[3];
} _RM_ISCSI_TARGET;

typedef struct _RM_ISCSI_TARGET_LIST {
    uint32_t num_entries;
    uint32_t value;
    _RM_ISCSI_TARGET entries[];
} _RM_ISCSI_TARGET_LIST;

typedef struct _RM_ISCSI_TARGET_INFO {
    _RM_ISCSI_TARGET target;
    uint16_t ETO; /* extended time-out */
    uint16_t ETO_min;
    uint16_t ETO_max;
    uint8_t num_portals;
    uint8_t ETO_supported;
} _RM_ISCSI_TARGET_INFO;

typedef struct _RM_ISCSI_TARGET_PORTAL {
    RM_IP_INFO portal;
    uint16_t group_tag;
    uint8_t persistent;
    uint8_t value;
} _RM_ISCSI_TARGET_PORTAL;

typedef struct _RM_ISCSI_TARGET_PORTAL_LIST {
    uint32_t num_entries;
    uint32_t max_entries;
    _RM_ISCSI_TARGET_PORTAL entries[];
} _RM_ISCSI_TARGET_PORTAL_LIST;

static_assert(sizeof(_RM_ISCSI_TARGET) == 516 && sizeof(_RM_ISCSI_TARGET_INFO) == 524, "travels between hosts");
static_assert(sizeof(_RM_ISCSI_TARGET_PORTAL) == 24, "travels between hosts");

/* ---- Sessions ---- */

typedef struct _RM_ISCSI_SESSION_ID {
    uint8_t SessionIdType;
    uint8_t reserved[3];
    uint32_t SessionId;
    uint8_t reserved2[4];
    RM_IP_INFO portal; /* of the target */
} _RM_ISCSI_SESSION_ID;

typedef struct _RM_ISCSI_SESSION_LIST {
    uint32_t num_entries;
    uint32_t max_entries;
    _RM_ISCSI_SESSION_ID entries[];
} _RM_ISCSI_SESSION_LIST;

/* The parts of _RM_ISCSI_SESSION_INFO. */
typedef struct RM_IscsiSessionLogin {
    uint32_t MAXConnections;
    uint32_t MAXOutstandingR2T;
    uint32_t FirstBurstLength;
    uint32_t MAXBurstLength;
    uint8_t InitialR2T;
    uint8_t ImmediateData;
    uint8_t DefaultTimeToWait; /* s; as the next */
    uint8_t DefaulttimeToRetain;
    uint8_t ErrorRecoveryLevel;
    uint8_t DataPDUInOrder;
    uint8_t DataSequnceInOrder;
    uint8_t value;
} RM_IscsiSessionLogin;

typedef struct RM_IscsiSessionStatistics {
    uint32_t CmdPDUs;
    uint32_t ResponsePDUs;
    uint32_t TransmitDataOctets;
    uint32_t RecievDataOctets;
    uint32_t DigestErrors;
    uint32_t ConnectionTimeoutErrors;
    char SessionTargetAlias[256];
    uint32_t SessionDirection;
} RM_IscsiSessionStatistics;

typedef struct RM_IscsiConnection {
    RM_IP_INFO SourceIPAddress;
    RM_IP_INFO DestinationIPAddress;
    RM_IP_INFO RedirectedDestinationIPAddress;
    uint32_t MaxSendDataSegmentLength;
    uint32_t TCPMSS;
    uint32_t AuthenticationMethod;
    uint16_t value;
    uint8_t HeaderDigest;
    uint8_t DataDigest;
    uint32_t iScsiConnectionID;
    uint32_t ConnectionStatus; /* 0 logged in, 1 logged out, else unknown */
} RM_IscsiConnection;

typedef struct _RM_ISCSI_SESSION_INFO {
    RM_IscsiSessionLogin login;
    RM_IscsiSessionStatistics statistics;
    RM_IscsiConnection connection;
    uint64_t value;
    uint32_t SessionISID;
    uint32_t value2;
    uint16_t TSIH; /* 0: none */
    char SessionInitiatorName[256];
    uint8_t iScsiBoot; /* the adapter boots from this session */
    uint8_t value3;
    uint8_t padding[4];
} _RM_ISCSI_SESSION_INFO;

static_assert(sizeof(_RM_ISCSI_SESSION_ID) == 32 && offsetof(_RM_ISCSI_SESSION_ID, portal) == 12,
              "travels between hosts");
static_assert(sizeof(_RM_ISCSI_SESSION_INFO) == 672, "travels between hosts");
static_assert(offsetof(_RM_ISCSI_SESSION_INFO, statistics) == 24 &&
                  offsetof(_RM_ISCSI_SESSION_INFO, connection) == 308 &&
                  offsetof(_RM_ISCSI_SESSION_INFO, value) == 392 &&
                  offsetof(_RM_ISCSI_SESSION_INFO, SessionInitiatorName) == 410,
              "travels between hosts");

/* ---- LUNs behind a target ---- */

typedef struct RM_IscsiLun {
    uint32_t lun;
    uint32_t value;
} RM_IscsiLun;

typedef struct _RM_ISCSI_LUN_LIST {
    uint32_t num_entries;
    uint32_t value;
    RM_IscsiLun entries[];
} _RM_ISCSI_LUN_LIST;

typedef struct _RM_ISCSI_LUN_PROPERTIES {
    uint32_t value;
    uint32_t value2;
    char Capacity[256];
    char BlockSize[256];
    char ModelNumber[256];
    char VendorName[256];
    char SerialNumber[256];
    char LunName[226];
    uint16_t value3;
} _RM_ISCSI_LUN_PROPERTIES;

static_assert(sizeof(_RM_ISCSI_LUN_PROPERTIES) == 1516 && offsetof(_RM_ISCSI_LUN_PROPERTIES, LunName) == 1288,
              "travels between hosts");

/* ---- Statistics of a port ---- */

typedef struct _RM_ISCSI_PORT_STATISTICS {
    uint32_t NodeRoles;
    uint32_t PortalCount;
    uint32_t NodeCount;
    uint32_t SessionCount;
    uint32_t SessionFailureCount;
    uint32_t SessionDigestErrors;
    uint32_t SessionConnectionTimeout;
    uint32_t FormatErrors;
    uint32_t LoginFailures;
    uint32_t LastFailureTime;
    uint32_t LoginAcceptResponses;
    uint32_t LoginOtherFailureResponses;
    uint32_t LoginRedirectResponses;
    uint32_t LoginAuthFailureResponses;
    uint32_t LoginAuthFailures;
    uint32_t LoginNegFailures;
    uint32_t LogoutNormals;
    uint32_t LogoutOthers;
    uint32_t PortRowStatus;
    uint32_t PortalRole;
    uint32_t PortalProtocol;
    uint32_t PortalTag;
    char LastFailureType[256];
    char LastSessionFailureType[256];
    char LastFailureTargetAddress[256];
    char LastSessionRemoteNodeName[225];
    char LastFailureTargetName[225];
    uint8_t padding[2];
} _RM_ISCSI_PORT_STATISTICS;

static_assert(sizeof(_RM_ISCSI_PORT_STATISTICS) == 1308, "travels between hosts");
static_assert(offsetof(_RM_ISCSI_PORT_STATISTICS, LastFailureType) == 88 &&
                  offsetof(_RM_ISCSI_PORT_STATISTICS, LastFailureTargetName) == 1081,
              "travels between hosts");

/* ---- Calls. The records are the caller's, and those that go in stay as they are; 186 when one is missing that is not
 * called optional. Ports of this host answer 2, and hosts that are not reached out of band 106. 176: a CHAP secret
 * could not be enciphered. Targets go by their iSCSI name. ---- */

RM_API RM_STATUS RM_iSCSI_GetInitiatorProperties(HBA_NAME host, HBA_NAME port,
                                                 _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                                 _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options);
RM_API RM_STATUS RM_iSCSI_SetInitiatorProperties(HBA_NAME host, HBA_NAME port,
                                                 const _RM_ISCSI_INITIATOR_PROPERTIES* properties);
RM_API RM_STATUS RM_iSCSI_GetPortStatistics(HBA_NAME host, HBA_NAME port, _RM_ISCSI_PORT_STATISTICS* statistics);

/* 21: room for more than 128. */
RM_API RM_STATUS RM_iSCSI_GetSendTargetPortals(HBA_NAME host, HBA_NAME port, _RM_ISCSI_SEND_TARGET_PORTAL_LIST* list);
/* login and auth are optional; flag is the agent's to understand. */
RM_API RM_STATUS RM_iSCSI_AddSendTargetPortal(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal, uint8_t flag,
                                              const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);
RM_API RM_STATUS RM_iSCSI_RemoveSendTargetPortal(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal);
RM_API RM_STATUS RM_iSCSI_GetSendTargetPortalProperties(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                                        _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);
RM_API RM_STATUS RM_iSCSI_SetSendTargetPortalProperties(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                                        const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);

/* refresh 1: the function looks for its targets first. */
RM_API RM_STATUS RM_iSCSI_GetTargets(HBA_NAME host, HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list);
/* login and auth are optional. */
RM_API RM_STATUS RM_iSCSI_AddTarget(HBA_NAME host, HBA_NAME port, uint8_t autoLogin, const char* target,
                                    const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                    const _RM_ISCSI_AUTH_INFO* auth);
RM_API RM_STATUS RM_iSCSI_AddBootTarget(HBA_NAME host, HBA_NAME port, uint8_t autoLogin, const char* target,
                                        const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                        const _RM_ISCSI_AUTH_INFO* auth);
RM_API RM_STATUS RM_iSCSI_RemoveTarget(HBA_NAME host, HBA_NAME port, const char* target);
RM_API RM_STATUS RM_iSCSI_GetTargetProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                              _RM_ISCSI_TARGET_INFO* info);
RM_API RM_STATUS RM_iSCSI_SetTargetProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                              const _RM_ISCSI_TARGET_INFO* info);
RM_API RM_STATUS RM_iSCSI_GetTargetLoginAuthProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                                       _RM_ISCSI_AUTH_INFO* auth, _RM_ISCSI_LOGIN_INFO* login);
/* One of auth and login may be left out. */
RM_API RM_STATUS RM_iSCSI_SetTargetLoginAuthProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                                       const _RM_ISCSI_AUTH_INFO* auth,
                                                       const _RM_ISCSI_LOGIN_INFO* login);
/* 21: room for more than 64. */
RM_API RM_STATUS RM_iSCSI_GetTargetPortals(HBA_NAME host, HBA_NAME port, const char* target,
                                           _RM_ISCSI_TARGET_PORTAL_LIST* list);
/* 2 on every host; the records are not looked at. */
RM_API RM_STATUS RM_iSCSI_SetTargetPortalProperties(HBA_NAME host, HBA_NAME port, const void* portal,
                                                    const void* properties);

/* portal, login and auth are optional. 206: the target refused the name or the secret. */
RM_API RM_STATUS RM_iSCSI_TargetLogin(HBA_NAME host, HBA_NAME port, const char* target, uint8_t autoLogin,
                                      const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                      const _RM_ISCSI_AUTH_INFO* auth);
/* 126: the host has booted from this session. */
RM_API RM_STATUS RM_iSCSI_TargetLogout(HBA_NAME host, HBA_NAME port, const char* target,
                                       const _RM_ISCSI_SESSION_ID* session);
/* 21: room for more than 64. */
RM_API RM_STATUS RM_iSCSI_GetSessions(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_SESSION_LIST* list);
RM_API RM_STATUS RM_iSCSI_GetSessionInfo(HBA_NAME host, HBA_NAME port, const char* target,
                                         const _RM_ISCSI_SESSION_ID* session, _RM_ISCSI_SESSION_INFO* info);
/* Whether the adapter boots from the session. 2 in place of 106 for hosts that are not reached out of band; 106 for a
 * port of this host that is no iSCSI function. */
RM_API RM_STATUS RM_iSCSI_SetBootSession(HBA_NAME host, HBA_NAME port, const char* target,
                                         const _RM_ISCSI_SESSION_ID* session, uint32_t boots);

/* 21: room for more than 512. */
RM_API RM_STATUS RM_iSCSI_GetLuns(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_LUN_LIST* list);
RM_API RM_STATUS RM_iSCSI_GetLunProperties(HBA_NAME host, HBA_NAME port, const char* target, uint32_t lun,
                                           _RM_ISCSI_LUN_PROPERTIES* properties);

/* ---- The same for ports of this host ---- */

RM_API RM_STATUS LRM_iSCSI_GetInitiatorProperties(HBA_NAME port, _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                                  _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options);
RM_API RM_STATUS LRM_iSCSI_SetInitiatorProperties(HBA_NAME port, const _RM_ISCSI_INITIATOR_PROPERTIES* properties);
RM_API RM_STATUS LRM_iSCSI_GetPortStatistics(HBA_NAME port, _RM_ISCSI_PORT_STATISTICS* statistics);
RM_API RM_STATUS LRM_iSCSI_GetSendTargetPortals(HBA_NAME port, _RM_ISCSI_SEND_TARGET_PORTAL_LIST* list);
RM_API RM_STATUS LRM_iSCSI_AddSendTargetPortal(HBA_NAME port, const RM_IP_INFO* portal, uint8_t flag,
                                               const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);
RM_API RM_STATUS LRM_iSCSI_RemoveSendTargetPortal(HBA_NAME port, const RM_IP_INFO* portal);
RM_API RM_STATUS LRM_iSCSI_GetSendTargetPortalProperties(HBA_NAME port, const RM_IP_INFO* portal,
                                                         _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);
RM_API RM_STATUS LRM_iSCSI_SetSendTargetPortalProperties(HBA_NAME port, const RM_IP_INFO* portal,
                                                         const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);
RM_API RM_STATUS LRM_iSCSI_GetTargets(HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list);
RM_API RM_STATUS LRM_iSCSI_AddTarget(HBA_NAME port, uint8_t autoLogin, const char* target, const RM_IP_INFO* portal,
                                     const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);
RM_API RM_STATUS LRM_iSCSI_AddBootTarget(HBA_NAME port, uint8_t autoLogin, const char* target, const RM_IP_INFO* portal,
                                         const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);
RM_API RM_STATUS LRM_iSCSI_RemoveTarget(HBA_NAME port, const char* target);
RM_API RM_STATUS LRM_iSCSI_GetTargetProperties(HBA_NAME port, const char* target, _RM_ISCSI_TARGET_INFO* info);
RM_API RM_STATUS LRM_iSCSI_SetTargetProperties(HBA_NAME port, const char* target, const _RM_ISCSI_TARGET_INFO* info);
RM_API RM_STATUS LRM_iSCSI_GetTargetLoginAuthProperties(HBA_NAME port, const char* target, _RM_ISCSI_AUTH_INFO* auth,
                                                        _RM_ISCSI_LOGIN_INFO* login);
RM_API RM_STATUS LRM_iSCSI_SetTargetLoginAuthProperties(HBA_NAME port, const char* target,
                                                        const _RM_ISCSI_AUTH_INFO* auth,
                                                        const _RM_ISCSI_LOGIN_INFO* login);
RM_API RM_STATUS LRM_iSCSI_GetTargetPortals(HBA_NAME port, const char* target, _RM_ISCSI_TARGET_PORTAL_LIST* list);
RM_API RM_STATUS LRM_iSCSI_SetTargetPortalProperties(HBA_NAME port, const void* portal, const void* properties);
RM_API RM_STATUS LRM_iSCSI_TargetLogin(HBA_NAME port, const char* target, uint8_t autoLogin, const RM_IP_INFO* portal,
                                       const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);
RM_API RM_STATUS LRM_iSCSI_TargetLogout(HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session);
RM_API RM_STATUS LRM_iSCSI_GetSessions(HBA_NAME port, const char* target, _RM_ISCSI_SESSION_LIST* list);
RM_API RM_STATUS LRM_iSCSI_GetSessionInfo(HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session,
                                          _RM_ISCSI_SESSION_INFO* info);
RM_API RM_STATUS LRM_iSCSI_SetBootSession(HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session,
                                          uint32_t boots);
RM_API RM_STATUS LRM_iSCSI_GetLuns(HBA_NAME port, const char* target, _RM_ISCSI_LUN_LIST* list);
RM_API RM_STATUS LRM_iSCSI_GetLunProperties(HBA_NAME port, const char* target, uint32_t lun,
                                            _RM_ISCSI_LUN_PROPERTIES* properties);

#endif
