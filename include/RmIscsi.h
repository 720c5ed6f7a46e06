/**
 * @file
 * iSCSI ports of converged adapters: their initiators, targets, sessions and LUNs.
 *
 * The functions manage ports of remote hosts. They do not support ports of this host.
 *
 * Parameters and records that the functions share:
 * - `host` is the address of a remote host (see RmHost.h).
 * - `port` is the MAC address of the port, followed by two zero bytes.
 * - `target` is the iSCSI name of a target, for example "iqn.2001-04.com.example:storage".
 * - The caller allocates all records. A pointer may be null only if the description of the parameter allows it.
 * - Numbers are in host byte order. Texts end with a NUL.
 * - A list begins with `num_entries`. Before the call, the caller sets this number to the capacity of the list. After
 *   the call, it is the number of entries that the library has stored.
 * - Fields whose names begin with "value" have no known meaning. The library passes them on unchanged.
 *
 * Common failures of most functions:
 * - RM_STATUS_ERROR_NULL_BUFFER if a pointer is null.
 * - RM_STATUS_ERROR_ILLEGAL_MAC if the remote host does not have an iSCSI port with this name, or if `host` is not the
 *   address of an out-of-band host.
 */
#ifndef RM_ISCSI_H
#define RM_ISCSI_H

#include "RmIscsiNetwork.h"

/* ---- Login and authentication ---- */

typedef struct _RM_ISCSI_LOGIN_INFO {
    uint8_t InitialR2T;
    uint8_t ImmediateData;
    uint8_t HeaderDigest; /* 0 for none, 1 for CRC32C */
    uint8_t DataDigest;   /* 0 for none, 1 for CRC32C */
} _RM_ISCSI_LOGIN_INFO;

/* Authentication by CHAP. The library encrypts the secrets that it sends. It does not decrypt secrets that it reads. */
typedef struct _RM_ISCSI_AUTH_INFO {
    uint32_t AuthMethod; /* 0 for none, 1 for one-way CHAP, any other value for mutual CHAP */
    char InitCHAPName[512];
    char TargetCHAPName[512];
    uint8_t InitSecret[256];   /* only the first 16 bytes are used */
    uint8_t TargetSecret[256]; /* only the first 16 bytes are used */
    uint8_t InitNameValid;     /* 1 if InitCHAPName is set */
    uint8_t TargetNameValid;   /* 1 if TargetCHAPName is set */
    uint8_t InitSecretValid;   /* 1 if InitSecret is set; with 0, the secret would be sent without encryption */
    uint8_t TargetSecretValid; /* 1 if TargetSecret is set; with 0, the secret would be sent without encryption */
} _RM_ISCSI_AUTH_INFO;

static_assert(sizeof(_RM_ISCSI_LOGIN_INFO) == 4, "travels between hosts");
static_assert(sizeof(_RM_ISCSI_AUTH_INFO) == 1544, "travels between hosts");
static_assert(offsetof(_RM_ISCSI_AUTH_INFO, InitSecret) == 1028 && offsetof(_RM_ISCSI_AUTH_INFO, InitNameValid) == 1540,
              "travels between hosts");

/* ---- Initiator ---- */

typedef struct _RM_ISCSI_INITIATOR_PROPERTIES {
    char InitiatoriScsiName[256];
    char InitiatorAlias[256];
    char DefaultiScsiName[256]; /* the name that the adapter gives the initiator by default */
    _RM_ISCSI_LOGIN_INFO login;
    _RM_ISCSI_AUTH_INFO auth;
} _RM_ISCSI_INITIATOR_PROPERTIES;

/* The values that the initiator proposes at a login. */
typedef struct _RM_ISCSI_DEFAULT_LOGIN_OPTIONS {
    _RM_ISCSI_LOGIN_INFO login;
    uint32_t MaxConnections;
    uint32_t MaxOutstandingR2T;
    uint32_t FirstBurstLength;     /* in bytes */
    uint32_t MaxBurstLength;       /* in bytes */
    uint32_t MaxRecvDataSegLength; /* in bytes */
    uint8_t DefaultTime2Wait;      /* in seconds */
    uint8_t DefaultTime2Retain;    /* in seconds */
    uint8_t ErrorRecoveryCycle;
    uint8_t DataPDUInOrder;
    uint8_t DataSeqInOrder;
    uint8_t reserved[7];
} _RM_ISCSI_DEFAULT_LOGIN_OPTIONS;

static_assert(sizeof(_RM_ISCSI_INITIATOR_PROPERTIES) == 2316, "travels between hosts");
static_assert(sizeof(_RM_ISCSI_DEFAULT_LOGIN_OPTIONS) == 36, "travels between hosts");

/**
 * Reads the names of a port's initiator and its settings for logins.
 *
 * @param properties Receives the names and the settings that the initiator has now.
 * @param options Receives the values that the initiator proposes by default.
 * @return RM_STATUS_OK if both records have been filled;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_GetInitiatorProperties(HBA_NAME host, HBA_NAME port,
                                                 _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                                 _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetInitiatorProperties(HBA_NAME port, _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                                  _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options);

/**
 * Changes the names of a port's initiator and its settings for logins.
 *
 * @param properties All settings of the record are sent. To change only some of them, read the record first.
 * @return RM_STATUS_OK if the initiator has the new settings;
 *         RM_STATUS_ERROR_ENCRYPTION if the library cannot encrypt a CHAP secret;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_SetInitiatorProperties(HBA_NAME host, HBA_NAME port,
                                                 const _RM_ISCSI_INITIATOR_PROPERTIES* properties);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_SetInitiatorProperties(HBA_NAME port, const _RM_ISCSI_INITIATOR_PROPERTIES* properties);

/* ---- Discovery portals: the port asks them for the names of targets (SendTargets) ---- */

typedef struct _RM_ISCSI_SEND_TARGET_PORTAL_PROPS {
    RM_IP_INFO portal;
    _RM_ISCSI_LOGIN_INFO login;
    _RM_ISCSI_AUTH_INFO auth;
    uint32_t value;
} _RM_ISCSI_SEND_TARGET_PORTAL_PROPS;

typedef struct _RM_ISCSI_SEND_TARGET_PORTAL_LIST {
    uint32_t num_entries;
    uint32_t max_entries; /* how many portals the port can have, as the remote host reports it */
    RM_IP_INFO entries[];
} _RM_ISCSI_SEND_TARGET_PORTAL_LIST;

static_assert(sizeof(_RM_ISCSI_SEND_TARGET_PORTAL_PROPS) == 1572, "travels between hosts");

/**
 * Lists the discovery portals of a port.
 *
 * @param list `num_entries` is the capacity before the call, at most 128, and the number of portals after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `num_entries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if the capacity is above 128;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_GetSendTargetPortals(HBA_NAME host, HBA_NAME port, _RM_ISCSI_SEND_TARGET_PORTAL_LIST* list);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetSendTargetPortals(HBA_NAME port, _RM_ISCSI_SEND_TARGET_PORTAL_LIST* list);

/**
 * Adds a discovery portal to a port. The call waits up to 60 seconds for the remote host.
 *
 * To find the targets of the portal, call RM_iSCSI_GetTargets() with `refresh` 1.
 *
 * @param flag Sent with the request. The remote host defines its meaning.
 * @param login Login options for this portal, or null to send none.
 * @param auth Authentication for this portal, or null to send none.
 * @return RM_STATUS_OK if the port has the new portal;
 *         RM_STATUS_ERROR_DUPLICATE if the port already had this portal;
 *         RM_STATUS_ERROR_ENCRYPTION if the library cannot encrypt a CHAP secret;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_AddSendTargetPortal(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal, uint8_t flag,
                                              const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_AddSendTargetPortal(HBA_NAME port, const RM_IP_INFO* portal, uint8_t flag,
                                               const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);

/**
 * Removes a discovery portal from a port. The call waits up to 60 seconds for the remote host.
 *
 * @return RM_STATUS_OK if the portal has been removed;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this portal;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_RemoveSendTargetPortal(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_RemoveSendTargetPortal(HBA_NAME port, const RM_IP_INFO* portal);

/**
 * Reads the login options and the authentication of a discovery portal.
 *
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this portal;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_GetSendTargetPortalProperties(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                                        _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetSendTargetPortalProperties(HBA_NAME port, const RM_IP_INFO* portal,
                                                         _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);

/**
 * Changes the login options and the authentication of a discovery portal.
 *
 * @param properties All settings of the record are sent. To change only some of them, read the record first.
 * @return RM_STATUS_OK if the portal has the new settings;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this portal;
 *         RM_STATUS_ERROR_ENCRYPTION if the library cannot encrypt a CHAP secret;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_SetSendTargetPortalProperties(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                                        const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_SetSendTargetPortalProperties(HBA_NAME port, const RM_IP_INFO* portal,
                                                         const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);

/* ---- Targets ---- */

enum RM_IscsiTargetFlag {
    ISCSI_TARGET_SESSIONS = 0x40, /* the port has sessions with the target */
    ISCSI_TARGET_CONNECTED = 0x80,
};

typedef struct _RM_ISCSI_TARGET {
    char name[256];
    char alias[256];
    uint8_t flags; /* a combination of RM_IscsiTargetFlag */
    uint8_t reserved[3];
} _RM_ISCSI_TARGET;

typedef struct _RM_ISCSI_TARGET_LIST {
    uint32_t num_entries;
    uint32_t value;
    _RM_ISCSI_TARGET entries[];
} _RM_ISCSI_TARGET_LIST;

typedef struct _RM_ISCSI_TARGET_INFO {
    _RM_ISCSI_TARGET target;
    uint16_t ETO;     /* extended time-out */
    uint16_t ETO_min; /* the lowest value that ETO can have */
    uint16_t ETO_max; /* the highest value that ETO can have */
    uint8_t num_portals;
    uint8_t ETO_supported; /* 1 if ETO can be changed */
} _RM_ISCSI_TARGET_INFO;

typedef struct _RM_ISCSI_TARGET_PORTAL {
    RM_IP_INFO portal;
    uint16_t group_tag; /* tag of the portal group */
    uint8_t persistent;
    uint8_t value;
} _RM_ISCSI_TARGET_PORTAL;

typedef struct _RM_ISCSI_TARGET_PORTAL_LIST {
    uint32_t num_entries;
    uint32_t max_entries; /* how many portals a target can have, as the remote host reports it */
    _RM_ISCSI_TARGET_PORTAL entries[];
} _RM_ISCSI_TARGET_PORTAL_LIST;

static_assert(sizeof(_RM_ISCSI_TARGET) == 516 && sizeof(_RM_ISCSI_TARGET_INFO) == 524, "travels between hosts");
static_assert(sizeof(_RM_ISCSI_TARGET_PORTAL) == 24, "travels between hosts");

/**
 * Lists the targets of a port.
 *
 * The library reads a long list in several requests. It waits up to 60 seconds for each reply.
 *
 * @param refresh 1 lets the port search for new targets first, 0 does not.
 * @param list `num_entries` is the capacity before the call, and the number of targets after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `num_entries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_GetTargets(HBA_NAME host, HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetTargets(HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list);

/**
 * Adds a target to a port. The call waits up to 60 seconds for the remote host.
 *
 * @param autoLogin 1 lets the port log in to the target automatically, 0 does not.
 * @param portal Address at which the port reaches the target.
 * @param login Login options for this target, or null to send none.
 * @param auth Authentication for this target, or null to send none.
 * @return RM_STATUS_OK if the port has the new target;
 *         RM_STATUS_ERROR_DUPLICATE if the port already had this target;
 *         RM_STATUS_ERROR_AUTHENTICATION if the target has refused the automatic login. The port may have the new
 *         target nevertheless;
 *         RM_STATUS_ERROR_ENCRYPTION if the library cannot encrypt a CHAP secret;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_AddTarget(HBA_NAME host, HBA_NAME port, uint8_t autoLogin, const char* target,
                                    const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                    const _RM_ISCSI_AUTH_INFO* auth);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_AddTarget(HBA_NAME port, uint8_t autoLogin, const char* target, const RM_IP_INFO* portal,
                                     const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);

/** Like RM_iSCSI_AddTarget(), for a target from which the remote host boots. */
RM_API RM_STATUS RM_iSCSI_AddBootTarget(HBA_NAME host, HBA_NAME port, uint8_t autoLogin, const char* target,
                                        const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                        const _RM_ISCSI_AUTH_INFO* auth);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_AddBootTarget(HBA_NAME port, uint8_t autoLogin, const char* target, const RM_IP_INFO* portal,
                                         const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);

/**
 * Removes a target from a port. The call waits up to 60 seconds for the remote host.
 *
 * @return RM_STATUS_OK if the target has been removed;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         RM_STATUS_ERROR_VIRTUAL_WWPN if the remote host boots from this target;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_RemoveTarget(HBA_NAME host, HBA_NAME port, const char* target);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_RemoveTarget(HBA_NAME port, const char* target);

/**
 * Reads the state of a target, its extended time-out and its number of portals.
 *
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_GetTargetProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                              _RM_ISCSI_TARGET_INFO* info);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetTargetProperties(HBA_NAME port, const char* target, _RM_ISCSI_TARGET_INFO* info);

/**
 * Changes the extended time-out of a target.
 *
 * @param info `ETO` is the new time-out. The other fields are sent too, but need not have an effect.
 * @return RM_STATUS_OK if the target has the new time-out;
 *         RM_STATUS_ERROR_PARAM_VALUE if `ETO` is outside its limits. RM_iSCSI_GetTargetProperties() reads them;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_SetTargetProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                              const _RM_ISCSI_TARGET_INFO* info);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_SetTargetProperties(HBA_NAME port, const char* target, const _RM_ISCSI_TARGET_INFO* info);

/**
 * Reads the authentication and the login options of a target.
 *
 * @return RM_STATUS_OK if both records have been filled;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_GetTargetLoginAuthProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                                       _RM_ISCSI_AUTH_INFO* auth, _RM_ISCSI_LOGIN_INFO* login);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetTargetLoginAuthProperties(HBA_NAME port, const char* target, _RM_ISCSI_AUTH_INFO* auth,
                                                        _RM_ISCSI_LOGIN_INFO* login);

/**
 * Changes the authentication of a target, its login options, or both.
 *
 * @param auth New authentication, or null to send none.
 * @param login New login options, or null to send none.
 * @return RM_STATUS_OK if the target has the new settings;
 *         RM_STATUS_ERROR_NULL_BUFFER if both `auth` and `login` are null;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         RM_STATUS_ERROR_ENCRYPTION if the library cannot encrypt a CHAP secret;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_SetTargetLoginAuthProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                                       const _RM_ISCSI_AUTH_INFO* auth,
                                                       const _RM_ISCSI_LOGIN_INFO* login);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_SetTargetLoginAuthProperties(HBA_NAME port, const char* target,
                                                        const _RM_ISCSI_AUTH_INFO* auth,
                                                        const _RM_ISCSI_LOGIN_INFO* login);

/**
 * Lists the portals of a target.
 *
 * @param list `num_entries` is the capacity before the call, at most 64, and the number of portals after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `num_entries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if the capacity is above 64;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_GetTargetPortals(HBA_NAME host, HBA_NAME port, const char* target,
                                           _RM_ISCSI_TARGET_PORTAL_LIST* list);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetTargetPortals(HBA_NAME port, const char* target, _RM_ISCSI_TARGET_PORTAL_LIST* list);

/**
 * Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_NULL_BUFFER if a pointer is null.
 */
RM_API RM_STATUS RM_iSCSI_SetTargetPortalProperties(HBA_NAME host, HBA_NAME port, const void* portal,
                                                    const void* properties);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_SetTargetPortalProperties(HBA_NAME port, const void* portal, const void* properties);

/* ---- Sessions ---- */

/* Identifies a session. RM_iSCSI_GetSessions() returns these records, and other functions take them unchanged. */
typedef struct _RM_ISCSI_SESSION_ID {
    uint8_t SessionIdType;
    uint8_t reserved[3];
    uint32_t SessionId;
    uint8_t reserved2[4];
    RM_IP_INFO portal; /* the portal of the target that the session uses */
} _RM_ISCSI_SESSION_ID;

typedef struct _RM_ISCSI_SESSION_LIST {
    uint32_t num_entries;
    uint32_t max_entries; /* how many sessions a target can have, as the remote host reports it */
    _RM_ISCSI_SESSION_ID entries[];
} _RM_ISCSI_SESSION_LIST;

/* The values that the initiator and the target have agreed on at the login. */
typedef struct RM_IscsiSessionLogin {
    uint32_t MAXConnections;
    uint32_t MAXOutstandingR2T;
    uint32_t FirstBurstLength; /* in bytes */
    uint32_t MAXBurstLength;   /* in bytes */
    uint8_t InitialR2T;
    uint8_t ImmediateData;
    uint8_t DefaultTimeToWait;   /* in seconds */
    uint8_t DefaulttimeToRetain; /* in seconds */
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
    uint32_t MaxSendDataSegmentLength; /* in bytes */
    uint32_t TCPMSS;                   /* maximum segment size of TCP, in bytes */
    uint32_t AuthenticationMethod;     /* a value of _RM_ISCSI_AUTH_INFO.AuthMethod */
    uint16_t value;
    uint8_t HeaderDigest; /* 0 for none, 1 for CRC32C */
    uint8_t DataDigest;   /* 0 for none, 1 for CRC32C */
    uint32_t iScsiConnectionID;
    uint32_t ConnectionStatus; /* 0 for logged in, 1 for logged out, any other value for unknown */
} RM_IscsiConnection;

typedef struct _RM_ISCSI_SESSION_INFO {
    RM_IscsiSessionLogin login;
    RM_IscsiSessionStatistics statistics;
    RM_IscsiConnection connection;
    uint64_t value;
    uint32_t SessionISID;
    uint32_t value2;
    uint16_t TSIH; /* 0 if the session has none */
    char SessionInitiatorName[256];
    uint8_t iScsiBoot; /* 1 if the remote host boots from this session */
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

/**
 * Logs a port in to a target, which opens a session. The call waits up to 60 seconds for the remote host.
 *
 * @param autoLogin Sent with the request: 1 asks for automatic logins, 0 does not. The remote host defines the effect.
 * @param portal Portal of the target that the session uses, or null to let the remote host choose.
 * @param login New login options for this target, or null to send none.
 * @param auth New authentication for this target, or null to send none.
 * @return RM_STATUS_OK if the port has logged in;
 *         RM_STATUS_ERROR_AUTHENTICATION if the target has refused the CHAP name or the CHAP secret;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         RM_STATUS_ERROR_ENCRYPTION if the library cannot encrypt a CHAP secret;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_TargetLogin(HBA_NAME host, HBA_NAME port, const char* target, uint8_t autoLogin,
                                      const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                      const _RM_ISCSI_AUTH_INFO* auth);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_TargetLogin(HBA_NAME port, const char* target, uint8_t autoLogin, const RM_IP_INFO* portal,
                                       const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);

/**
 * Ends a session of a port with a target. The call waits up to 60 seconds for the remote host.
 *
 * @param session A session from RM_iSCSI_GetSessions().
 * @return RM_STATUS_OK if the session has ended;
 *         RM_STATUS_ERROR_VIRTUAL_WWPN if the remote host has booted from this session;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target or this session;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_TargetLogout(HBA_NAME host, HBA_NAME port, const char* target,
                                       const _RM_ISCSI_SESSION_ID* session);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_TargetLogout(HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session);

/**
 * Lists the sessions of a port with a target.
 *
 * @param list `num_entries` is the capacity before the call, at most 64, and the number of sessions after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `num_entries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if the capacity is above 64;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_GetSessions(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_SESSION_LIST* list);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetSessions(HBA_NAME port, const char* target, _RM_ISCSI_SESSION_LIST* list);

/**
 * Reads the login values, the counters and the connection of a session.
 *
 * @param session A session from RM_iSCSI_GetSessions().
 * @return RM_STATUS_OK if `info` has been filled;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target or this session;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_GetSessionInfo(HBA_NAME host, HBA_NAME port, const char* target,
                                         const _RM_ISCSI_SESSION_ID* session, _RM_ISCSI_SESSION_INFO* info);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetSessionInfo(HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session,
                                          _RM_ISCSI_SESSION_INFO* info);

/**
 * Chooses whether the remote host boots from a session.
 *
 * @param session A session from RM_iSCSI_GetSessions().
 * @param boots 1 if the host boots from this session, 0 if it does not.
 * @return RM_STATUS_OK if the session has the new setting;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target or this session;
 *         RM_STATUS_ERROR_ILLEGAL_MAC if the port belongs to this host;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is not the address of an out-of-band host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_SetBootSession(HBA_NAME host, HBA_NAME port, const char* target,
                                         const _RM_ISCSI_SESSION_ID* session, uint32_t boots);

/** Not supported: always returns RM_STATUS_ERROR_ILLEGAL_MAC. */
RM_API RM_STATUS LRM_iSCSI_SetBootSession(HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session,
                                          uint32_t boots);

/* ---- LUNs of a target ---- */

typedef struct RM_IscsiLun {
    uint32_t lun;
    uint32_t value;
} RM_IscsiLun;

typedef struct _RM_ISCSI_LUN_LIST {
    uint32_t num_entries;
    uint32_t value;
    RM_IscsiLun entries[];
} _RM_ISCSI_LUN_LIST;

/* The texts are for display. */
typedef struct _RM_ISCSI_LUN_PROPERTIES {
    uint32_t value;
    uint32_t value2;
    char Capacity[256]; /* with its unit, for example "2048 GB" */
    char BlockSize[256];
    char ModelNumber[256];
    char VendorName[256];
    char SerialNumber[256];
    char LunName[226];
    uint16_t value3;
} _RM_ISCSI_LUN_PROPERTIES;

static_assert(sizeof(_RM_ISCSI_LUN_PROPERTIES) == 1516 && offsetof(_RM_ISCSI_LUN_PROPERTIES, LunName) == 1288,
              "travels between hosts");

/**
 * Lists the LUNs of a target. The call waits up to 60 seconds for the remote host.
 *
 * @param list `num_entries` is the capacity before the call, at most 512, and the number of LUNs after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `num_entries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if the capacity is above 512;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_GetLuns(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_LUN_LIST* list);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetLuns(HBA_NAME port, const char* target, _RM_ISCSI_LUN_LIST* list);

/**
 * Reads the capacity, the model, the serial number and the name of a LUN.
 *
 * @param lun Number of the LUN, from RM_iSCSI_GetLuns().
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_LUN_NOT_FOUND if the target does not have this LUN;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_GetLunProperties(HBA_NAME host, HBA_NAME port, const char* target, uint32_t lun,
                                           _RM_ISCSI_LUN_PROPERTIES* properties);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetLunProperties(HBA_NAME port, const char* target, uint32_t lun,
                                            _RM_ISCSI_LUN_PROPERTIES* properties);

/* ---- Statistics of a port ---- */

/* The texts and the numbers are those that the adapter reports. */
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

/**
 * Reads the counters of a port's sessions and logins, and its last failures.
 *
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_iSCSI_GetPortStatistics(HBA_NAME host, HBA_NAME port, _RM_ISCSI_PORT_STATISTICS* statistics);

/** Not supported: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetPortStatistics(HBA_NAME port, _RM_ISCSI_PORT_STATISTICS* statistics);

#endif
