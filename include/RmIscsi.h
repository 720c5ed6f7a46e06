/**
 * @file
 * iSCSI ports of remote hosts: their initiators, targets, sessions and LUNs. RmIscsiNetwork.h has their network
 * settings.
 *
 * These functions do not support ports of this host.
 *
 * # Terms
 *
 * - iSCSI gives access to disks over an IP network. An iSCSI port is a function of a converged adapter.
 * - The initiator is the part of an iSCSI port that requests access to disks.
 * - A target is a storage system, or a part of one, that offers disks. These disks are its LUNs.
 * - A portal is an IP address with a TCP port at which a target can be reached.
 * - A discovery portal is the address of a storage system, from which an iSCSI port requests the names of targets. The
 *   iSCSI standard calls this request "SendTargets".
 * - A session is a login of the port to a target. The remote host can use the LUNs of the target only during a session.
 * - CHAP is a method by which the port and the target prove their identity with a name and a secret.
 *
 * To let a remote host use new disks:
 * 1. Add a discovery portal with RM_iSCSI_AddSendTargetPortal().
 * 2. List the targets with RM_iSCSI_GetTargets(), with `refresh` 1.
 * 3. Log in to the target with RM_iSCSI_TargetLogin().
 * 4. List its disks with RM_iSCSI_GetLuns().
 *
 * # Parameters and records
 *
 * - `host` is the address of a remote host (see RmHost.h).
 * - `port` is the address of the iSCSI port, as RM_GetAllNodeAddr() lists it. Pass all 8 bytes: several ports can have
 *   the same MAC address, and differ only in the last 2 bytes. The attribute CNAType of an iSCSI port is
 *   FUNCTION_TYPE_ISCSI (see RM_GetPortAttributes()).
 * - `target` is the iSCSI name of a target, for example "iqn.2001-04.com.example:storage".
 * - The caller allocates all records. A pointer may be null only if the description of the parameter allows it.
 * - Numbers are in host byte order. Texts end with a NUL.
 * - Fields whose names begin with "value" have no known meaning. Ignore them in records that you read. In a record that
 *   you send, keep the values that you have read, or set them to 0.
 *
 * # Common failures
 *
 * - RM_STATUS_ERROR_ILLEGAL_MAC: `host` is not the address of a remote host that runs a management agent, or the remote
 *   host does not have this iSCSI port.
 * - RM_STATUS_ERROR_NOT_SUPPORTED: `port` is the WWPN of a port of this host, or the agent of the remote host does not
 *   support the request.
 * - RM_STATUS_ERROR_MAL or RM_STATUS_ERROR_PARAM_VALUE: a value is not valid, or the remote adapter has refused the
 *   request for another reason.
 * - RM_STATUS_ERROR_ENCRYPTION: this host does not have the key to encrypt a CHAP secret. docs/installing.md describes
 *   the key file.
 * - The failures that RmHost.h explains.
 */
#ifndef RM_ISCSI_H
#define RM_ISCSI_H

#include "RmIscsiNetwork.h"

/* ---- Login and authentication ---- */

/* Options for a login. InitialR2T and ImmediateData are 0 for no, or 1 for yes. The iSCSI standard explains them. */
typedef struct _RM_ISCSI_LOGIN_INFO {
    uint8_t InitialR2T;
    uint8_t ImmediateData;
    uint8_t HeaderDigest; /* the checksum of headers: 0 for none, 1 for CRC32C */
    uint8_t DataDigest;   /* the checksum of data: 0 for none, 1 for CRC32C */
} _RM_ISCSI_LOGIN_INFO;

/* Authentication by CHAP. The fields are named after the side that checks the identity, and not after the side that
 * proves it. With one-way CHAP, the port (the initiator) proves its identity to the target: by TargetCHAPName and
 * TargetSecret. With mutual CHAP, the target also proves its identity to the port: by InitCHAPName and InitSecret.
 *
 * For one-way CHAP, set `AuthMethod` and the four fields that begin with "Target". For mutual CHAP, also set the four
 * fields that begin with "Init". Each secret must have 12 to 16 bytes. Fill the rest of its field with zeros. A longer
 * secret is refused, and an empty or missing one can leave the port with its previous secret, or without any.
 *
 * In a record that you have read, the secrets can be missing, encrypted or readable. So do not show them, and write
 * them into the record again before you send it. */
typedef struct _RM_ISCSI_AUTH_INFO {
    uint32_t AuthMethod; /* 0 for none, 1 for one-way CHAP, 2 or higher for mutual CHAP */
    char InitCHAPName[512];
    char TargetCHAPName[512];
    uint8_t InitSecret[256];   /* 12 to 16 bytes, then zeros */
    uint8_t TargetSecret[256]; /* 12 to 16 bytes, then zeros */
    uint8_t InitNameValid;     /* 1 if InitCHAPName is set */
    uint8_t TargetNameValid;   /* 1 if TargetCHAPName is set */
    uint8_t InitSecretValid;   /* 1 if InitSecret is set */
    uint8_t TargetSecretValid; /* 1 if TargetSecret is set */
} _RM_ISCSI_AUTH_INFO;

static_assert(sizeof(_RM_ISCSI_LOGIN_INFO) == 4, "travels between hosts");
static_assert(sizeof(_RM_ISCSI_AUTH_INFO) == 1544, "travels between hosts");
static_assert(offsetof(_RM_ISCSI_AUTH_INFO, InitSecret) == 1028 && offsetof(_RM_ISCSI_AUTH_INFO, InitNameValid) == 1540,
              "travels between hosts");

/* ---- Initiator ---- */

/* The names of an initiator, and its settings for logins. */
typedef struct _RM_ISCSI_INITIATOR_PROPERTIES {
    char InitiatoriScsiName[256]; /* the name under which targets know the port; an empty name changes nothing */
    char InitiatorAlias[256];     /* a name for display */
    char DefaultiScsiName[256];   /* the name that the adapter gives the initiator by default */
    _RM_ISCSI_LOGIN_INFO login;
    _RM_ISCSI_AUTH_INFO auth;
} _RM_ISCSI_INITIATOR_PROPERTIES;

/* Values of the iSCSI protocol that the initiator proposes to a target when it logs in. The iSCSI standard explains
 * them. */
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
 * Reads the names of a remote iSCSI port's initiator, and its settings for logins.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param properties Receives the names of the initiator, its login options and its authentication. Do not use or show
 *        the CHAP secrets: they can be missing, encrypted or readable.
 * @param options Receives further values of the iSCSI protocol, such as the largest length of a burst. The initiator
 *        proposes these values to a target when it logs in. They cannot be changed.
 * @return RM_STATUS_OK if both records have been filled;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_GetInitiatorProperties(HBA_NAME host, HBA_NAME port,
                                                 _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                                 _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetInitiatorProperties(HBA_NAME port, _RM_ISCSI_INITIATOR_PROPERTIES* properties,
                                                  _RM_ISCSI_DEFAULT_LOGIN_OPTIONS* options);

/**
 * Changes the names of a remote iSCSI port's initiator, and its settings for logins.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param properties The record must contain all settings. So read it with RM_iSCSI_GetInitiatorProperties(), and change
 *        it. If the port uses CHAP, also write the secrets into `auth` again, because those that you have read can be
 *        encrypted, or missing (see _RM_ISCSI_AUTH_INFO).
 * @return RM_STATUS_OK if the initiator has the new settings;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_SetInitiatorProperties(HBA_NAME host, HBA_NAME port,
                                                 const _RM_ISCSI_INITIATOR_PROPERTIES* properties);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_SetInitiatorProperties(HBA_NAME port, const _RM_ISCSI_INITIATOR_PROPERTIES* properties);

/* ---- Discovery portals ---- */

/* The settings with which a port logs in to a discovery portal. From this address, the port requests the names of
 * targets. */
typedef struct _RM_ISCSI_SEND_TARGET_PORTAL_PROPS {
    RM_IP_INFO portal;
    _RM_ISCSI_LOGIN_INFO login;
    _RM_ISCSI_AUTH_INFO auth;
    uint32_t value; /* unknown meaning; keep the value that you have read, or set it to 0 */
} _RM_ISCSI_SEND_TARGET_PORTAL_PROPS;

/* The discovery portals of a port: the addresses from which the port requests the names of targets. */
typedef struct _RM_ISCSI_SEND_TARGET_PORTAL_LIST {
    uint32_t num_entries; /* before a call the capacity of `entries`, after it the number of portals */
    uint32_t max_entries; /* how many portals the port can have; valid only after RM_STATUS_OK */
    RM_IP_INFO entries[];
} _RM_ISCSI_SEND_TARGET_PORTAL_LIST;

static_assert(sizeof(_RM_ISCSI_SEND_TARGET_PORTAL_PROPS) == 1572, "travels between hosts");

/**
 * Lists the discovery portals of a remote iSCSI port. A discovery portal is the address of a storage system, from which
 * the port requests the names of targets.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param list `entries` has no fixed size, so allocate memory for the entries behind the record. `num_entries` is the
 *        capacity before the call, at most 128, and the number of portals after it. If the port has more than 128
 *        portals, the call cannot read any of them.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if `list` is too small. `num_entries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if the capacity is above 128;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_GetSendTargetPortals(HBA_NAME host, HBA_NAME port, _RM_ISCSI_SEND_TARGET_PORTAL_LIST* list);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetSendTargetPortals(HBA_NAME port, _RM_ISCSI_SEND_TARGET_PORTAL_LIST* list);

/**
 * Adds a discovery portal to a remote iSCSI port. A discovery portal is the address of a storage system, from which the
 * port requests the names of targets. The call can take 60 seconds.
 *
 * To find the targets of the portal, call RM_iSCSI_GetTargets() with `refresh` 1.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param portal IP address and TCP port of the portal. The TCP port must not be 0. The standard port is 3260.
 * @param flag 1 keeps the portal when the remote host restarts. With 0, the portal can be lost at a restart.
 * @param login Login options for this portal, or null to use the defaults of the port. To change only some options,
 *        copy those of the port, which RM_iSCSI_GetInitiatorProperties() reads.
 * @param auth Authentication for this portal, or null to use the default of the port (see _RM_ISCSI_AUTH_INFO). The
 *        targets of the portal can need their own authentication (see RM_iSCSI_TargetLogin()).
 * @return RM_STATUS_OK if the port has the new portal;
 *         RM_STATUS_ERROR_DUPLICATE if the port already had this portal;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_AddSendTargetPortal(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal, uint8_t flag,
                                              const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_AddSendTargetPortal(HBA_NAME port, const RM_IP_INFO* portal, uint8_t flag,
                                               const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);

/**
 * Removes a discovery portal from a remote iSCSI port. A discovery portal is the address of a storage system, from
 * which the port requests the names of targets. The call can take 60 seconds.
 *
 * The port may keep the targets that it has found there. RM_iSCSI_RemoveTarget() removes them.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param portal An entry of the list from RM_iSCSI_GetSendTargetPortals().
 * @return RM_STATUS_OK if the portal has been removed;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this portal;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_RemoveSendTargetPortal(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_RemoveSendTargetPortal(HBA_NAME port, const RM_IP_INFO* portal);

/**
 * Reads the login options and the authentication for a discovery portal of a remote iSCSI port. A discovery portal is
 * the address of a storage system, from which the port requests the names of targets.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param portal An entry of the list from RM_iSCSI_GetSendTargetPortals().
 * @param properties Receives the login options and the authentication. Do not use or show the CHAP secrets: they can be
 *        missing, encrypted or readable.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this portal;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_GetSendTargetPortalProperties(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                                        _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetSendTargetPortalProperties(HBA_NAME port, const RM_IP_INFO* portal,
                                                         _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);

/**
 * Changes the login options and the authentication for a discovery portal of a remote iSCSI port. A discovery portal is
 * the address of a storage system, from which the port requests the names of targets.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param portal An entry of the list from RM_iSCSI_GetSendTargetPortals().
 * @param properties The record must contain all settings. So read it with RM_iSCSI_GetSendTargetPortalProperties(), and
 *        change it. If the port uses CHAP, also write the secrets into `auth` again, because those that you have read
 *        can be encrypted, or missing (see _RM_ISCSI_AUTH_INFO).
 * @return RM_STATUS_OK if the portal has the new settings;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this portal;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_SetSendTargetPortalProperties(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* portal,
                                                        const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_SetSendTargetPortalProperties(HBA_NAME port, const RM_IP_INFO* portal,
                                                         const _RM_ISCSI_SEND_TARGET_PORTAL_PROPS* properties);

/* ---- Targets ---- */

/* The state of a target, as flags. The adapter sets them independently. To decide whether the remote host can use the
 * disks of the target, use ISCSI_TARGET_SESSIONS. */
enum RM_IscsiTargetFlag {
    ISCSI_TARGET_SESSIONS = 0x40,  /* the port has at least one session with the target: it is logged in */
    ISCSI_TARGET_CONNECTED = 0x80, /* the adapter reports a connection to the target */
};

/* A target: a storage system, or a part of one, that offers disks. */
typedef struct _RM_ISCSI_TARGET {
    char name[256];  /* the parameter `target` of other functions */
    char alias[256]; /* a name for display */
    uint8_t flags;   /* a combination of RM_IscsiTargetFlag */
    uint8_t reserved[3];
} _RM_ISCSI_TARGET;

/* The targets of a port. */
typedef struct _RM_ISCSI_TARGET_LIST {
    uint32_t num_entries; /* before a call the capacity of `entries`, after it the number of targets */
    uint32_t value;       /* unknown meaning; ignore it */
    _RM_ISCSI_TARGET entries[];
} _RM_ISCSI_TARGET_LIST;

/* The state of a target and its extended time-out (ETO), which says how long the port waits for a target that does not
 * respond. RM_iSCSI_SetTargetProperties() explains how to choose a value. */
typedef struct _RM_ISCSI_TARGET_INFO {
    _RM_ISCSI_TARGET target;
    uint16_t ETO;     /* the time-out */
    uint16_t ETO_min; /* the lowest value that ETO can have */
    uint16_t ETO_max; /* the highest value that ETO can have */
    uint8_t num_portals;
    uint8_t ETO_supported; /* 1 if ETO can be changed */
} _RM_ISCSI_TARGET_INFO;

/* A portal of a target: an address at which the port can reach the target. */
typedef struct _RM_ISCSI_TARGET_PORTAL {
    RM_IP_INFO portal;
    uint16_t group_tag; /* tag of the portal group */
    uint8_t persistent; /* 1 if the portal is kept when the remote host restarts */
    uint8_t value;      /* unknown meaning; ignore it */
} _RM_ISCSI_TARGET_PORTAL;

/* The portals of a target. */
typedef struct _RM_ISCSI_TARGET_PORTAL_LIST {
    uint32_t num_entries; /* before a call the capacity of `entries`, after it the number of portals */
    uint32_t max_entries; /* how many portals a target can have; valid only after RM_STATUS_OK */
    _RM_ISCSI_TARGET_PORTAL entries[];
} _RM_ISCSI_TARGET_PORTAL_LIST;

static_assert(sizeof(_RM_ISCSI_TARGET) == 516 && sizeof(_RM_ISCSI_TARGET_INFO) == 524, "travels between hosts");
static_assert(sizeof(_RM_ISCSI_TARGET_PORTAL) == 24, "travels between hosts");

/**
 * Lists the targets of a remote iSCSI port, which are storage systems that offer disks. The library reads a long list
 * in several requests, each of which can take 60 seconds.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param refresh 1 lets the port first ask its discovery portals for new targets. 0 lists the targets that the port
 *        already has.
 * @param list `entries` has no fixed size, so allocate memory for the entries behind the record. `num_entries` is the
 *        capacity before the call, and the number of targets after it.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if `list` is too small. `num_entries` is then the capacity that is needed;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_GetTargets(HBA_NAME host, HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetTargets(HBA_NAME port, uint8_t refresh, _RM_ISCSI_TARGET_LIST* list);

/**
 * Adds a target to a remote iSCSI port. A target is a storage system that offers disks. The call can take 60 seconds.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param autoLogin 1 lets the port log in to the target automatically. The adapter decides whether it does so only now,
 *        or also after each restart. With 0, call RM_iSCSI_TargetLogin() afterwards.
 * @param target iSCSI name of the new target, for example "iqn.2001-04.com.example:storage".
 * @param portal IP address and TCP port at which the port reaches the target. The TCP port must not be 0. The standard
 *        port is 3260.
 * @param login Login options for this target, or null to use the defaults of the port. To change only some options,
 *        copy those of the port, which RM_iSCSI_GetInitiatorProperties() reads.
 * @param auth Authentication for this target, or null to use the default of the port (see _RM_ISCSI_AUTH_INFO).
 * @return RM_STATUS_OK if the port has the new target;
 *         RM_STATUS_ERROR_DUPLICATE if the port already had this target;
 *         RM_STATUS_ERROR_AUTHENTICATION if the target has refused the automatic login. If RM_iSCSI_GetTargets() lists
 *         the target nevertheless, call RM_iSCSI_TargetLogin() with the right `auth`. Otherwise, repeat this call;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_AddTarget(HBA_NAME host, HBA_NAME port, uint8_t autoLogin, const char* target,
                                    const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                    const _RM_ISCSI_AUTH_INFO* auth);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_AddTarget(HBA_NAME port, uint8_t autoLogin, const char* target, const RM_IP_INFO* portal,
                                     const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);

/**
 * Adds a target to a remote iSCSI port, like RM_iSCSI_AddTarget(), and marks this target as one from which the remote
 * host boots if the attribute IscsiBootBiosState is 1 (see RM_iSCSI_SetBootSession()). The call can take 60 seconds.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param autoLogin 1 lets the port log in to the target automatically. The adapter decides whether it does so only now,
 *        or also after each restart. With 0, call RM_iSCSI_TargetLogin() and RM_iSCSI_SetBootSession() afterwards.
 * @param target iSCSI name of the new target, for example "iqn.2001-04.com.example:storage".
 * @param portal IP address and TCP port at which the port reaches the target. The TCP port must not be 0. The standard
 *        port is 3260.
 * @param login Login options for this target, or null to use the defaults of the port. To change only some options,
 *        copy those of the port, which RM_iSCSI_GetInitiatorProperties() reads.
 * @param auth Authentication for this target, or null to use the default of the port (see _RM_ISCSI_AUTH_INFO).
 * @return RM_STATUS_OK if the port has the new target;
 *         RM_STATUS_ERROR_DUPLICATE if the port already had this target;
 *         RM_STATUS_ERROR_AUTHENTICATION if the target has refused the automatic login. If RM_iSCSI_GetTargets() lists
 *         the target nevertheless, call RM_iSCSI_TargetLogin() with the right `auth`, and then
 *         RM_iSCSI_SetBootSession(). Otherwise, repeat this call;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_AddBootTarget(HBA_NAME host, HBA_NAME port, uint8_t autoLogin, const char* target,
                                        const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                        const _RM_ISCSI_AUTH_INFO* auth);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_AddBootTarget(HBA_NAME port, uint8_t autoLogin, const char* target, const RM_IP_INFO* portal,
                                         const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);

/**
 * Removes a target from a remote iSCSI port, and ends the sessions with it. Afterwards, the remote host can no longer
 * use the disks of the target. The call can take 60 seconds.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param target iSCSI name of the target, from RM_iSCSI_GetTargets().
 * @return RM_STATUS_OK if the target has been removed;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         RM_STATUS_ERROR_VIRTUAL_WWPN if the remote host boots from this target (see RM_iSCSI_SetBootSession()).
 *         Ignore the name of this code: the remote host uses the same number, 126, with its own meaning;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_RemoveTarget(HBA_NAME host, HBA_NAME port, const char* target);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_RemoveTarget(HBA_NAME port, const char* target);

/**
 * Reads the state of a remote iSCSI port's target, its number of portals and its extended time-out. This time-out says
 * how long the port waits for a target that does not respond.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param target iSCSI name of the target, from RM_iSCSI_GetTargets().
 * @param info Receives the state of the target, its time-out `ETO`, and the limits between which the time-out can be
 *        changed. The firmware of the adapter defines the unit of the time-out, and no function reads this unit. A
 *        larger value means a longer time.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_GetTargetProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                              _RM_ISCSI_TARGET_INFO* info);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetTargetProperties(HBA_NAME port, const char* target, _RM_ISCSI_TARGET_INFO* info);

/**
 * Changes the extended time-out of a remote iSCSI port's target. This time-out says how long the port waits for a
 * target that does not respond.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param target iSCSI name of the target, from RM_iSCSI_GetTargets().
 * @param info Read the record with RM_iSCSI_GetTargetProperties() first, and change only `ETO`, the time-out. The
 *        firmware of the adapter defines its unit, and no function reads this unit. So choose the new value in
 *        proportion to the present one: for example, twice the value to wait twice as long.
 * @return RM_STATUS_OK if the target has the new time-out;
 *         RM_STATUS_ERROR_PARAM_VALUE if `ETO` is not between `ETO_min` and `ETO_max`;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_SetTargetProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                              const _RM_ISCSI_TARGET_INFO* info);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_SetTargetProperties(HBA_NAME port, const char* target, const _RM_ISCSI_TARGET_INFO* info);

/**
 * Reads the authentication and the login options with which a remote iSCSI port logs in to a target.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param target iSCSI name of the target, from RM_iSCSI_GetTargets().
 * @param auth Receives the authentication. Do not use or show the CHAP secrets: they can be missing, encrypted or
 *        readable.
 * @param login Receives the login options.
 * @return RM_STATUS_OK if both records have been filled;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_GetTargetLoginAuthProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                                       _RM_ISCSI_AUTH_INFO* auth, _RM_ISCSI_LOGIN_INFO* login);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetTargetLoginAuthProperties(HBA_NAME port, const char* target, _RM_ISCSI_AUTH_INFO* auth,
                                                        _RM_ISCSI_LOGIN_INFO* login);

/**
 * Changes the authentication with which a remote iSCSI port logs in to a target, the login options, or both.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param target iSCSI name of the target, from RM_iSCSI_GetTargets().
 * @param auth New authentication, or null to keep the present one (see _RM_ISCSI_AUTH_INFO).
 * @param login New login options, or null to keep the present ones. To change only some options, read the present ones
 *        with RM_iSCSI_GetTargetLoginAuthProperties() first.
 * @return RM_STATUS_OK if the target has the new settings;
 *         RM_STATUS_ERROR_NULL_BUFFER if both `auth` and `login` are null;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_SetTargetLoginAuthProperties(HBA_NAME host, HBA_NAME port, const char* target,
                                                       const _RM_ISCSI_AUTH_INFO* auth,
                                                       const _RM_ISCSI_LOGIN_INFO* login);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_SetTargetLoginAuthProperties(HBA_NAME port, const char* target,
                                                        const _RM_ISCSI_AUTH_INFO* auth,
                                                        const _RM_ISCSI_LOGIN_INFO* login);

/**
 * Lists the portals of a remote iSCSI port's target. These are the addresses at which the port can reach the target.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param target iSCSI name of the target, from RM_iSCSI_GetTargets().
 * @param list `entries` has no fixed size, so allocate memory for the entries behind the record. `num_entries` is the
 *        capacity before the call, at most 64, and the number of portals after it. If the target has more than 64
 *        portals, the call cannot read any of them.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if `list` is too small. `num_entries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if the capacity is above 64;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_GetTargetPortals(HBA_NAME host, HBA_NAME port, const char* target,
                                           _RM_ISCSI_TARGET_PORTAL_LIST* list);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetTargetPortals(HBA_NAME port, const char* target, _RM_ISCSI_TARGET_PORTAL_LIST* list);

/** Not supported: returns RM_STATUS_ERROR_NOT_SUPPORTED, or RM_STATUS_ERROR_NULL_BUFFER if a pointer is null. */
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

/* The sessions of a port with a target. */
typedef struct _RM_ISCSI_SESSION_LIST {
    uint32_t num_entries; /* before a call the capacity of `entries`, after it the number of sessions */
    uint32_t max_entries; /* how many sessions a target can have; valid only after RM_STATUS_OK */
    _RM_ISCSI_SESSION_ID entries[];
} _RM_ISCSI_SESSION_LIST;

/* The values that the initiator and the target have agreed on at the login. The iSCSI standard explains them. */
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
    uint8_t value; /* unknown meaning; ignore it */
} RM_IscsiSessionLogin;

/* The counters of a session. */
typedef struct RM_IscsiSessionStatistics {
    uint32_t CmdPDUs;
    uint32_t ResponsePDUs;
    uint32_t TransmitDataOctets; /* data sent; bytes or a larger unit, the adapter does not say which */
    uint32_t RecievDataOctets;   /* data received, in the same unit as TransmitDataOctets */
    uint32_t DigestErrors;
    uint32_t ConnectionTimeoutErrors;
    char SessionTargetAlias[256];
    uint32_t SessionDirection; /* a number of the adapter; its values are not documented */
} RM_IscsiSessionStatistics;

/* The TCP connection of a session. */
typedef struct RM_IscsiConnection {
    RM_IP_INFO SourceIPAddress;
    RM_IP_INFO DestinationIPAddress;
    RM_IP_INFO RedirectedDestinationIPAddress;
    uint32_t MaxSendDataSegmentLength; /* in bytes */
    uint32_t TCPMSS;                   /* maximum segment size of TCP, in bytes */
    uint32_t AuthenticationMethod;     /* 0 for none, 1 for one-way CHAP, 2 for mutual CHAP */
    uint16_t value;                    /* unknown meaning; ignore it */
    uint8_t HeaderDigest;              /* 0 for none, 1 for CRC32C */
    uint8_t DataDigest;                /* 0 for none, 1 for CRC32C */
    uint32_t iScsiConnectionID;
    uint32_t ConnectionStatus; /* 0 for logged in, 1 for logged out, any other value for unknown */
} RM_IscsiConnection;

/* The login values, the counters and the connection of a session. */
typedef struct _RM_ISCSI_SESSION_INFO {
    RM_IscsiSessionLogin login;
    RM_IscsiSessionStatistics statistics;
    RM_IscsiConnection connection;
    uint64_t value;       /* unknown meaning; ignore it, like value2 and value3 */
    uint32_t SessionISID; /* a part of the ID that the initiator has given the session */
    uint32_t value2;
    uint16_t TSIH; /* the ID that the target has given the session, or 0 */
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
 * Logs a remote iSCSI port in to a target, so that the remote host can use the disks of the target. The call can take
 * 60 seconds.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param target iSCSI name of the target, from RM_iSCSI_GetTargets().
 * @param autoLogin 1 asks the port to log in to this target automatically in future. 0 can end an earlier automatic
 *        login, so pass 1 if the remote host needs the disks after a restart.
 * @param portal An address from RM_iSCSI_GetTargetPortals(), or null to let the remote host choose. The target may keep
 *        a new address until you remove the target, even if the login fails.
 * @param login New login options for this target, or null to keep the present ones. To change only some options, read
 *        the present ones with RM_iSCSI_GetTargetLoginAuthProperties() first.
 * @param auth New authentication for this target, or null to keep the present one (see _RM_ISCSI_AUTH_INFO).
 * @return RM_STATUS_OK if the port has logged in;
 *         RM_STATUS_ERROR_AUTHENTICATION if the target has refused the CHAP name or the CHAP secret. The port may have
 *         stored `login` and `auth` nevertheless, so pass the right values of both with the next login;
 *         RM_STATUS_ERROR_NO_ENTITY if RM_iSCSI_GetTargets() does not list this target. Add it with
 *         RM_iSCSI_AddTarget();
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_TargetLogin(HBA_NAME host, HBA_NAME port, const char* target, uint8_t autoLogin,
                                      const RM_IP_INFO* portal, const _RM_ISCSI_LOGIN_INFO* login,
                                      const _RM_ISCSI_AUTH_INFO* auth);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_TargetLogin(HBA_NAME port, const char* target, uint8_t autoLogin, const RM_IP_INFO* portal,
                                       const _RM_ISCSI_LOGIN_INFO* login, const _RM_ISCSI_AUTH_INFO* auth);

/**
 * Ends a session of a remote iSCSI port with a target. After the last session, the remote host can no longer use the
 * disks of the target. The call can take 60 seconds.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param target iSCSI name of the target, from RM_iSCSI_GetTargets().
 * @param session An entry of the list from RM_iSCSI_GetSessions().
 * @return RM_STATUS_OK if the session has ended;
 *         RM_STATUS_ERROR_VIRTUAL_WWPN if the remote host boots from this session (see RM_iSCSI_SetBootSession()).
 *         Ignore the name of this code: the remote host uses the same number, 126, with its own meaning;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target or this session;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_TargetLogout(HBA_NAME host, HBA_NAME port, const char* target,
                                       const _RM_ISCSI_SESSION_ID* session);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_TargetLogout(HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session);

/**
 * Lists the sessions of a remote iSCSI port with a target. Each session is a login of the port to the target.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param target iSCSI name of the target, from RM_iSCSI_GetTargets().
 * @param list `entries` has no fixed size, so allocate memory for the entries behind the record. `num_entries` is the
 *        capacity before the call, at most 64, and the number of sessions after it. If the target has more than 64
 *        sessions, the call cannot read any of them.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if `list` is too small. `num_entries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if the capacity is above 64;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_GetSessions(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_SESSION_LIST* list);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetSessions(HBA_NAME port, const char* target, _RM_ISCSI_SESSION_LIST* list);

/**
 * Reads the login values, the counters and the connection of a session, which is a login of a remote iSCSI port to a
 * target.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param target iSCSI name of the target, from RM_iSCSI_GetTargets().
 * @param session An entry of the list from RM_iSCSI_GetSessions().
 * @param info Receives the data of the session.
 * @return RM_STATUS_OK if `info` has been filled;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target or this session;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_GetSessionInfo(HBA_NAME host, HBA_NAME port, const char* target,
                                         const _RM_ISCSI_SESSION_ID* session, _RM_ISCSI_SESSION_INFO* info);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetSessionInfo(HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session,
                                          _RM_ISCSI_SESSION_INFO* info);

/**
 * Sets whether a remote host boots from a session of its iSCSI port. A session is a login of the port to a target,
 * which is a storage system. To boot, the attribute IscsiBootBiosState must also be 1 (see RM_SetAdapterAttribute()).
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param target iSCSI name of the target, from RM_iSCSI_GetTargets().
 * @param session An entry of the list from RM_iSCSI_GetSessions().
 * @param boots 1 if the host boots from this session, 0 if it does not. The adapter decides whether other sessions keep
 *        their setting: RM_iSCSI_GetSessionInfo() reads it in `iScsiBoot`.
 * @return RM_STATUS_OK if the session has the new setting;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target or this session;
 *         RM_STATUS_ERROR_PARAM_VALUE if `boots` has another value;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if `host` is not the address of a remote host that runs a management agent;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_SetBootSession(HBA_NAME host, HBA_NAME port, const char* target,
                                         const _RM_ISCSI_SESSION_ID* session, uint32_t boots);

/** Not supported: returns RM_STATUS_ERROR_ILLEGAL_MAC for every port of this host. */
RM_API RM_STATUS LRM_iSCSI_SetBootSession(HBA_NAME port, const char* target, const _RM_ISCSI_SESSION_ID* session,
                                          uint32_t boots);

/* ---- LUNs of a target ---- */

/* A LUN of a target. */
typedef struct RM_IscsiLun {
    uint32_t lun;   /* the number of the LUN */
    uint32_t value; /* unknown meaning; ignore it */
} RM_IscsiLun;

/* The LUNs of a target. */
typedef struct _RM_ISCSI_LUN_LIST {
    uint32_t num_entries; /* before a call the capacity of `entries`, after it the number of LUNs */
    uint32_t value;       /* unknown meaning; ignore it */
    RM_IscsiLun entries[];
} _RM_ISCSI_LUN_LIST;

/* The capacity, the model and the names of a LUN, as texts for display. */
typedef struct _RM_ISCSI_LUN_PROPERTIES {
    uint32_t value; /* unknown meaning; ignore it, like value2 and value3 */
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
 * Lists the LUNs of a remote iSCSI port's target. The port must be logged in to the target (see
 * RM_iSCSI_TargetLogin()). If the port is not logged in, the remote host decides what the call returns. The call can
 * take 60 seconds.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param target iSCSI name of the target, from RM_iSCSI_GetTargets().
 * @param list `entries` has no fixed size, so allocate memory for the entries behind the record. `num_entries` is the
 *        capacity before the call, at most 512, and the number of LUNs after it. If the target has more than 512 LUNs,
 *        the call cannot read any of them.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if `list` is too small. `num_entries` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if the capacity is above 512;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_GetLuns(HBA_NAME host, HBA_NAME port, const char* target, _RM_ISCSI_LUN_LIST* list);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetLuns(HBA_NAME port, const char* target, _RM_ISCSI_LUN_LIST* list);

/**
 * Reads the capacity, the model, the serial number and the name of a LUN, which is a disk that a remote iSCSI port
 * reaches.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param target iSCSI name of the target, from RM_iSCSI_GetTargets().
 * @param lun Number of the LUN, from RM_iSCSI_GetLuns().
 * @param properties Receives texts for display to a user.
 * @return RM_STATUS_OK if the record has been filled;
 *         RM_STATUS_ERROR_LUN_NOT_FOUND if the target does not have this LUN;
 *         RM_STATUS_ERROR_NO_ENTITY if the port does not have this target;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_GetLunProperties(HBA_NAME host, HBA_NAME port, const char* target, uint32_t lun,
                                           _RM_ISCSI_LUN_PROPERTIES* properties);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetLunProperties(HBA_NAME port, const char* target, uint32_t lun,
                                            _RM_ISCSI_LUN_PROPERTIES* properties);

/* ---- Statistics of a port ---- */

/* The counters and the last failures of an iSCSI port. The iSCSI MIB (RFC 4544) explains the fields, because it has
 * objects with similar names: for example, PortRowStatus corresponds to iscsiPortalRowStatus. The library passes on the
 * texts and numbers of the adapter, and does not know the unit of LastFailureTime. */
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
 * Reads the counters of a remote iSCSI port's sessions and logins, and its last failures.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port 8-byte address of the iSCSI port, as RM_GetAllNodeAddr() lists it.
 * @param statistics Receives the counters. The iSCSI MIB (RFC 4544) explains most of them (see
 *        _RM_ISCSI_PORT_STATISTICS).
 * @return RM_STATUS_OK if the record has been filled;
 *         or a common failure (see RmIscsi.h).
 */
RM_API RM_STATUS RM_iSCSI_GetPortStatistics(HBA_NAME host, HBA_NAME port, _RM_ISCSI_PORT_STATISTICS* statistics);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_iSCSI_GetPortStatistics(HBA_NAME port, _RM_ISCSI_PORT_STATISTICS* statistics);

#endif
