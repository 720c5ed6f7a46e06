/**
 * @file
 * DH-CHAP: the protocol by which a Fibre Channel port and its fabric, or two ports, authenticate each other.
 *
 * # Terms
 *
 * - A pair consists of a local entity and a remote entity. The local entity is a port of the adapter, identified by its
 *   WWPN. The remote entity is the fabric or another port. The value for the fabric is 8 bytes of 0xFF. Another port is
 *   identified by its WWPN.
 * - An entry contains the settings of one pair: whether it authenticates, how, and how often.
 * - A secret is a password. Each pair has two. With the local secret, the local port proves its identity. With the
 *   remote secret, the remote entity does, if the entry demands it (see DHCHAP_BIDIRECTIONAL). The remote side must
 *   have the same secrets.
 *
 * Entries and secrets belong to the adapter, not to one of its ports. They contain the WWPN that the port is using. If
 * RM_ChangeWWN() changes this WWPN, add new entries and secrets after the restart of the host: the driver can refuse
 * them before. Until they exist, the port cannot authenticate itself, and can lose its disks. If the host boots from
 * one of these disks, set enable-auth to 0 permanently before the restart (see step 2 below), and to 1 when the entries
 * exist. In the meantime, the fabric must accept the port without authentication.
 *
 * # How to set up a pair
 *
 * 1. Add its entry with RM_SetAuthenticationConfigV2(), and its secrets with RM_SetAuthenticationSecret().
 * 2. Set the driver parameter enable-auth to 1 (see RM_SetDriverParam() in RmParams.h). To keep this setting when the
 *    host restarts, pass SET_PARAM_GLOBAL | SET_PARAM_PERMANENT. This changes all ports of the host, and a port without
 *    an entry can then lose its disks. So first do step 1 for every port. Do not use these flags if the host has an
 *    older adapter (see RmHost.h), because older adapters lose their entries when the host restarts.
 * 3. If RM_GetDriverParams() reads PARAM_AFTER_RESET as the `activation` of this parameter, reset the port with
 *    RM_ResetHBA() (see RmPortControl.h).
 * 4. Start the authentication with RM_InitiateAuthentication(), and read its result with RM_GetAuthenticationState().
 *
 * Take care: if the two sides have different settings or secrets, the port can lose its connection, and with it its
 * disks. This can happen long after the change, when the port logs in the next time.
 *
 * # What the functions share
 *
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host. Only RM_GetAuthenticationState() supports
 *   ports of remote hosts.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 * - RM_STATUS_ERROR_LOCAL_ONLY means that the port belongs to a remote host, that its WWPN is wrong, or that the user
 *   is not root: other users reach the ports of this host like those of a remote host (see RmLibrary.h).
 * - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED means that the port does not support DH-CHAP. Older adapters (see RmHost.h)
 *   only support a part of it, although RM_GetHBAFeature() reads 1 for their FEATURE_DHCHAP, too. No function reads
 *   whether the fabric supports DH-CHAP.
 * - RM_STATUS_ERROR means that a pointer is null, or that the driver has failed without a reason.
 * - The driver can refuse a request with a code of RM_DhchapStatus, or with another code from 70 to 96 whose meaning
 *   only the driver knows. Do not pass these codes to RM_StatusString(): it has no text for them, or a wrong one.
 */
#ifndef RM_DHCHAP_H
#define RM_DHCHAP_H

#include "RmTypes.h"

/* Status codes of these functions. */
enum RM_DhchapStatus {
    DHCHAP_STATUS_NO_MEMORY = 8,
    DHCHAP_STATUS_NOT_CONFIGURED = 70,        /* the port has no settings or no secret for this remote entity */
    DHCHAP_STATUS_BAD_VALUE = 74,             /* a setting is not valid */
    DHCHAP_STATUS_IN_USE = 76,                /* the driver parameter enable-auth of a port of the adapter is not 0 */
    DHCHAP_STATUS_STORE_FAILED = 80,          /* the driver has failed to save the settings, or to delete them */
    DHCHAP_STATUS_CONFIGURATION_FAILED = 650, /* the driver has failed to read or change entries or secrets */
    DHCHAP_STATUS_NOT_OFFERED = 86,           /* the adapter or this library does not support the function */
    DHCHAP_STATUS_PARTLY_DONE = 93,           /* some entries of a list have been refused */
    DHCHAP_STATUS_TOO_MANY_ENTRIES = 653      /* a list has more than DHCHAP_MAX_ENTRIES entries */
};

/* ---- Entries ---- */

enum RM_DhchapMode {
    DHCHAP_DISABLED = 1,
    DHCHAP_ENABLED = 2,
    DHCHAP_PASSIVE = 3 /* the port replies to an authentication, but does not start one */
};

enum RM_DhchapHash { DHCHAP_MD5 = 1, DHCHAP_SHA1 = 2 };

/* The Diffie-Hellman groups, by the length of their numbers in bits. */
enum RM_DhchapGroup {
    DHCHAP_GROUP_NULL = 1, /* no Diffie-Hellman exchange */
    DHCHAP_GROUP_1024 = 2,
    DHCHAP_GROUP_1280 = 3,
    DHCHAP_GROUP_1536 = 4,
    DHCHAP_GROUP_2048 = 5
};

/* A bit of the field `flags` of an entry: the remote entity must authenticate itself, too. */
#define DHCHAP_BIDIRECTIONAL 0x1

/* An entry: the settings with which a port (the local entity) and the fabric or another port (the remote entity)
 * authenticate each other. `localEntity` is the WWPN of the port. `remoteEntity` is 8 bytes of 0xFF for the fabric, or
 * the WWPN of the other port.
 *
 * The arrays whose names end with "Priority" contain the values that the port may use, in the order of preference. Fill
 * the rest of each array with zeros. */
typedef struct _RM_DHCHAP_CONFIG_V2 {
    HBA_NAME localEntity;
    HBA_NAME remoteEntity;
    uint16_t timeout;         /* usually 45; the driver defines the unit and the limits */
    uint8_t mode;             /* see RM_DhchapMode */
    uint8_t flags;            /* DHCHAP_BIDIRECTIONAL or 0 */
    uint8_t typePriority[4];  /* the methods of authentication: always { 1 }, which is DH-CHAP */
    uint8_t hashPriority[4];  /* values of RM_DhchapHash, usually { DHCHAP_SHA1, DHCHAP_MD5 } */
    uint8_t groupPriority[8]; /* values of RM_DhchapGroup, usually { 5, 4, 3, 2, 1 } */
    uint32_t reauthInterval;  /* minutes until the two sides authenticate each other again; 0 for never */
    uint32_t status;          /* only set after DHCHAP_STATUS_PARTLY_DONE: the result for this entry */
    uint32_t reserved;
} _RM_DHCHAP_CONFIG_V2;

/* Which entries RM_GetAuthenticationConfigV2() reads. Set the names to look for in `entries[0]` of the list that you
 * pass. Any other value selects all entries of the adapter. */
enum RM_DhchapSelector {
    DHCHAP_OF_PORT = 1, /* all entries with the `localEntity` of `entries[0]` */
    DHCHAP_OF_PAIR = 2  /* the entry with the `localEntity` and the `remoteEntity` of `entries[0]` */
};

#define DHCHAP_MAX_ENTRIES 16 /* the largest number of entries that one call can set or delete */

typedef struct _RM_DHCHAP_CONFIG_LIST {
    uint32_t version;  /* ignored */
    uint32_t count;    /* the number of entries; before a call that reads entries, the capacity of the list */
    uint32_t selector; /* see RM_DhchapSelector; used only when entries are read */
    uint32_t reserved;
    _RM_DHCHAP_CONFIG_V2 entries[];
} _RM_DHCHAP_CONFIG_LIST;

static_assert(sizeof(_RM_DHCHAP_CONFIG_V2) == 48 && offsetof(_RM_DHCHAP_CONFIG_V2, reauthInterval) == 36,
              "the driver's format");
static_assert(offsetof(_RM_DHCHAP_CONFIG_LIST, entries) == 16, "a caller's format");

/**
 * Reads the DH-CHAP entries of an adapter. An entry contains the settings with which a port authenticates itself to a
 * remote entity, which is the fabric or another port.
 *
 * @param host All zeros, for this host. Remote hosts are not supported.
 * @param port WWPN of any port of the adapter.
 * @param list Receives the entries (see _RM_DHCHAP_CONFIG_V2). Before the call, fill all entries with zeros, because
 *        the call does not set all of their fields. Set `count` to the capacity, and `selector` to one of these values:
 *        - 0 reads all entries of the adapter.
 *        - DHCHAP_OF_PORT reads the entries of one port of the adapter. Set `entries[0].localEntity` to its WWPN.
 *        - DHCHAP_OF_PAIR reads a single entry. Also set `entries[0].remoteEntity`: to 8 bytes of 0xFF for the fabric,
 *          or to the WWPN of another port.
 *
 *        After the call, `count` is the number of entries in the list. If the list is full, some entries can be
 *        missing: repeat the call with a larger list.
 * @param flag Pass 0. Only the documentation of the driver says what other values mean.
 * @return RM_STATUS_OK if the entries have been read;
 *         DHCHAP_STATUS_NOT_CONFIGURED if `selector` is DHCHAP_OF_PAIR, and there is no such entry;
 *         RM_STATUS_ERROR_INVALID_ARG if `selector` needs `entries[0]`, but `count` is 0;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not support DH-CHAP, or is an older one (before
 *         SLI-4);
 *         DHCHAP_STATUS_CONFIGURATION_FAILED or a code of the driver (70 to 96) if the driver refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag);

/** Reads the DH-CHAP entries of an adapter of this host, like RM_GetAuthenticationConfigV2(). */
RM_API RM_STATUS LRM_GetAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag);

/**
 * Adds DH-CHAP entries to an adapter, or changes them. An entry contains the settings with which a port authenticates
 * itself to a remote entity, which is the fabric or another port.
 *
 * The driver uses the new settings at once. The library also saves them on the adapter, so that they are kept when the
 * host restarts. If saving fails, the call still returns RM_STATUS_OK. To be sure, call
 * RM_PersistAuthenticationConfig(), which saves them again and reports a failure. Older adapters (before SLI-4) cannot
 * save entries.
 *
 * @param host All zeros, for this host. Remote hosts are not supported.
 * @param port WWPN of any port of the adapter.
 * @param list The entries. `count` is their number, at most DHCHAP_MAX_ENTRIES. `selector` is not used. Fill in all
 *        settings of each entry: _RM_DHCHAP_CONFIG_V2 lists them, with their usual values. `localEntity` is the WWPN of
 *        a port of the adapter. `remoteEntity` is 8 bytes of 0xFF for the fabric, or the WWPN of another port. Entries
 *        of the adapter that are not in the list do not change.
 * @return RM_STATUS_OK if the driver has accepted all entries;
 *         DHCHAP_STATUS_PARTLY_DONE if the driver has refused some entries. The field `status` of each entry then
 *         contains the result for this entry;
 *         DHCHAP_STATUS_TOO_MANY_ENTRIES if `count` is too large;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not support DH-CHAP;
 *         DHCHAP_STATUS_CONFIGURATION_FAILED or a code of the driver (70 to 96) if the driver refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list);

/** Adds DH-CHAP entries to an adapter of this host, or changes them, like RM_SetAuthenticationConfigV2(). */
RM_API RM_STATUS LRM_SetAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list);

/* A flag of RM_DeleteAuthenticationConfigV2(). */
#define DHCHAP_DELETE_ALL 1

/**
 * Deletes DH-CHAP entries of an adapter. An entry contains the settings with which a port authenticates itself to a
 * remote entity, which is the fabric or another port.
 *
 * The driver stops using the entries at once. The call also removes them from the list that the adapter has saved for
 * the next restart of the host. If this second step fails, the call still returns RM_STATUS_OK. To be sure, call
 * RM_PersistAuthenticationConfig(), which saves the remaining entries again and reports a failure.
 *
 * Take care: while the driver parameter enable-auth of a port is 1, the port can lose its disks if it has no entry, at
 * once or after the next restart of the host.
 *
 * The driver decides whether it also deletes the secrets of these entries. RM_GetAuthenticationSecret() shows whether a
 * secret still exists.
 *
 * @param host All zeros, for this host. Remote hosts are not supported.
 * @param port WWPN of any port of the adapter.
 * @param list The entries to delete. `count` is their number, at most DHCHAP_MAX_ENTRIES. In each entry, set only
 *        `localEntity` to the WWPN of its port, and `remoteEntity` to 8 bytes of 0xFF for the fabric, or to the WWPN of
 *        another port. With DHCHAP_DELETE_ALL, `list` is not used and can be null.
 * @param flag 0 to delete the entries of the list, or DHCHAP_DELETE_ALL to delete all entries of the adapter.
 * @return RM_STATUS_OK if the entries have been deleted;
 *         DHCHAP_STATUS_PARTLY_DONE if the driver has refused to delete some entries. The field `status` of each entry
 *         then contains the result for this entry;
 *         DHCHAP_STATUS_TOO_MANY_ENTRIES if `count` is too large;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not support DH-CHAP;
 *         DHCHAP_STATUS_CONFIGURATION_FAILED or a code of the driver (70 to 96) if the driver refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DeleteAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list,
                                                 uint8_t flag);

/** Deletes DH-CHAP entries of an adapter of this host, like RM_DeleteAuthenticationConfigV2(). */
RM_API RM_STATUS LRM_DeleteAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag);

/**
 * Saves the DH-CHAP entries and secrets on an adapter, so that they are kept when the host restarts. These are the
 * settings and the passwords with which the ports of the adapter and the fabric authenticate each other.
 *
 * @param host All zeros, for this host. Remote hosts are not supported.
 * @param port WWPN of any port of the adapter.
 * @return RM_STATUS_OK if the entries and secrets have been saved;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not support DH-CHAP, or is an older one (before
 *         SLI-4);
 *         DHCHAP_STATUS_STORE_FAILED or another code of the driver (70 to 96) if the driver refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_PersistAuthenticationConfig(HBA_NAME host, HBA_NAME port);

/** Saves the DH-CHAP entries and secrets of an adapter of this host, like RM_PersistAuthenticationConfig(). */
RM_API RM_STATUS LRM_PersistAuthenticationConfig(HBA_NAME port);

/**
 * Deletes all DH-CHAP entries and secrets of an adapter. These are the settings and the passwords with which the ports
 * of the adapter and the fabric authenticate each other.
 *
 * Before the call, set the driver parameter enable-auth to 0 for all ports of the adapter (see RM_SetDriverParam()). If
 * it was set to 1 permanently, it is 1 again after a restart of the host, and a port without an entry can then lose its
 * disks. So before the restart, add new entries and secrets for the ports of this adapter. Or set enable-auth to 0
 * permanently, if no adapter of the host needs DH-CHAP any more.
 *
 * @param host All zeros, for this host. Remote hosts are not supported.
 * @param port WWPN of any port of the adapter.
 * @return RM_STATUS_OK if the entries and secrets have been deleted;
 *         DHCHAP_STATUS_IN_USE if enable-auth is not 0 for a port of the adapter;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter does not support DH-CHAP, or is an older one (before
 *         SLI-4);
 *         DHCHAP_STATUS_STORE_FAILED or another code of the driver (70 to 96) if the driver refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_DeleteAuthConfigObject(HBA_NAME host, HBA_NAME port);

/** Deletes all DH-CHAP entries and secrets of an adapter of this host, like RM_DeleteAuthConfigObject(). */
RM_API RM_STATUS LRM_DeleteAuthConfigObject(HBA_NAME port);

/* ---- Secrets ---- */

enum RM_DhchapSecretKind { DHCHAP_SECRET_TEXT = 1, DHCHAP_SECRET_BINARY = 2, DHCHAP_SECRET_NONE = 3 };

typedef struct _RM_DHCHAP_SECRET {
    uint16_t length; /* of the value in bytes, without a terminating NUL */
    uint16_t kind;   /* see RM_DhchapSecretKind */
    uint8_t value[128];
} _RM_DHCHAP_SECRET;

/* The two secrets (passwords) of a pair. `localEntity` is the WWPN of a port of the adapter. `remoteEntity` is 8 bytes
 * of 0xFF for the fabric, or the WWPN of another port. */
typedef struct _RM_DHCHAP_SECRETS_V2 {
    HBA_NAME localEntity;
    HBA_NAME remoteEntity;
    _RM_DHCHAP_SECRET localSecret;
    _RM_DHCHAP_SECRET remoteSecret;
} _RM_DHCHAP_SECRETS_V2;

static_assert(sizeof(_RM_DHCHAP_SECRET) == 132 && sizeof(_RM_DHCHAP_SECRETS_V2) == 280, "the driver's format");

/**
 * Reads the two secrets (passwords) with which a port and a remote entity authenticate each other. The remote entity is
 * the fabric or another port.
 *
 * @param host All zeros, for this host. Remote hosts are not supported.
 * @param port WWPN of the port.
 * @param secrets Before the call, set `localEntity` to the WWPN of the port, and `remoteEntity` to 8 bytes of 0xFF for
 *        the fabric, or to the WWPN of another port. The call fills in two secrets: with `localSecret`, the port proves
 *        its identity, and with `remoteSecret`, the remote entity does. A missing secret has the kind
 *        DHCHAP_SECRET_NONE.
 * @param flag Pass 0. Only the documentation of the driver says what other values mean.
 * @return RM_STATUS_OK if there is at least one secret;
 *         DHCHAP_STATUS_NOT_CONFIGURED if there is none;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support DH-CHAP, or belongs to an older adapter
 *         (before SLI-4);
 *         DHCHAP_STATUS_CONFIGURATION_FAILED or a code of the driver (70 to 96) if the driver refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetAuthenticationSecret(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_SECRETS_V2* secrets, uint8_t flag);

/** Reads the secrets (passwords) of a port of this host and a remote entity, like RM_GetAuthenticationSecret(). */
RM_API RM_STATUS LRM_GetAuthenticationSecret(HBA_NAME port, _RM_DHCHAP_SECRETS_V2* secrets, uint8_t flag);

/**
 * Changes the two secrets (passwords) with which a port and a remote entity authenticate each other. The remote entity
 * is the fabric or another port. It must have the same secrets.
 *
 * The driver uses the new secrets at once. The library also saves them on the adapter, but only if the DH-CHAP
 * configuration of the adapter has an entry for the port and the remote entity. So add this entry first, with
 * RM_SetAuthenticationConfigV2(). If saving fails, the call still returns RM_STATUS_OK. To be sure, call
 * RM_PersistAuthenticationConfig(), which saves them again and reports a failure. Older adapters (before SLI-4) cannot
 * save secrets.
 *
 * No function removes a single secret. But an entry without DHCHAP_BIDIRECTIONAL does not use the remote secret, and
 * RM_DeleteAuthConfigObject() deletes all entries and secrets of the adapter.
 *
 * @param host All zeros, for this host. Remote hosts are not supported.
 * @param port WWPN of the port.
 * @param secrets The new secrets. With `localSecret`, the port proves its identity, and with `remoteSecret`, the remote
 *        entity does. For each secret, `length` is the number of bytes in `value`, 12 to 128. Check it
 *        yourself, because the library does not. `kind` is DHCHAP_SECRET_TEXT for a normal password,
 *        DHCHAP_SECRET_BINARY for other data, or DHCHAP_SECRET_NONE to keep the present secret. `localEntity` is the
 *        WWPN of the port. `remoteEntity` is 8 bytes of 0xFF for the fabric, or the WWPN of another port.
 * @return RM_STATUS_OK if the driver has accepted the secrets;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support DH-CHAP;
 *         DHCHAP_STATUS_CONFIGURATION_FAILED or a code of the driver (70 to 96) if the driver refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_SetAuthenticationSecret(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_SECRETS_V2* secrets);

/** Changes the secrets (passwords) of a port of this host and a remote entity, like RM_SetAuthenticationSecret(). */
RM_API RM_STATUS LRM_SetAuthenticationSecret(HBA_NAME port, const _RM_DHCHAP_SECRETS_V2* secrets);

/* ---- Authentication ---- */

enum RM_DhchapState { DHCHAP_INACTIVE = 1, DHCHAP_AUTHENTICATING = 2, DHCHAP_AUTHENTICATED = 3, DHCHAP_FAILED = 4 };

/* Bits of the field `flags` of _RM_DHCHAP_STATE: one concerns the local entity, and one the remote entity. Only the
 * documentation of the driver says what it means if they are set. To see whether the authentication was successful, use
 * the field `state` instead. */
#define DHCHAP_STATE_LOCAL 0x1
#define DHCHAP_STATE_REMOTE 0x2

/* The state of the authentication between a port (the local entity) and the fabric or another port (the remote entity).
 * `localEntity` is the WWPN of the port. `remoteEntity` is 8 bytes of 0xFF for the fabric, or the WWPN of the other
 * port. The driver defines the meaning of `failureReason`, `details` and `values`. */
typedef struct _RM_DHCHAP_STATE {
    HBA_NAME localEntity;
    HBA_NAME remoteEntity;
    uint8_t state; /* see RM_DhchapState */
    uint8_t failureReason;
    uint8_t details[3];
    uint8_t flags;
    uint8_t padding[2];
    uint32_t values[2];
    uint8_t reserved[8];
} _RM_DHCHAP_STATE;

static_assert(sizeof(_RM_DHCHAP_STATE) == 40 && offsetof(_RM_DHCHAP_STATE, values) == 24, "travels between hosts");

/**
 * Starts the authentication between a port and a remote entity, which is the fabric or another port.
 * RM_GetAuthenticationState() reads the result.
 *
 * If the authentication fails, the port can lose its connection to the remote entity, and with it its disks.
 *
 * @param host All zeros, for this host. Remote hosts are not supported.
 * @param port WWPN of the port.
 * @param entity The remote entity: 8 bytes of 0xFF for the fabric, or the WWPN of another port.
 * @return RM_STATUS_OK if the driver has accepted the request. The authentication can still fail, for example because a
 *         secret is missing;
 *         DHCHAP_STATUS_NOT_CONFIGURED if the port has no DH-CHAP settings for this remote entity. Add them with
 *         RM_SetAuthenticationConfigV2(), and the secrets with RM_SetAuthenticationSecret();
 *         DHCHAP_STATUS_NOT_OFFERED if the port belongs to an older adapter (before SLI-4);
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port belongs to a newer adapter that does not support DH-CHAP;
 *         another code of the driver (70 to 96) if the driver refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_InitiateAuthentication(HBA_NAME host, HBA_NAME port, HBA_NAME entity);

/** Starts the authentication between a port of this host and a remote entity, like RM_InitiateAuthentication(). */
RM_API RM_STATUS LRM_InitiateAuthentication(HBA_NAME port, HBA_NAME entity);

/**
 * Reads the state of the authentication between a port and a remote entity, which is the fabric or another port. Ports
 * of remote hosts are supported, too.
 *
 * @param host Address of the port's host, or all zeros for this host (see RmHost.h).
 * @param port WWPN of the port.
 * @param state Before the call, set `localEntity` to the WWPN of the port, and `remoteEntity` to 8 bytes of 0xFF for
 *        the fabric, or to the WWPN of another port. The call fills in the other fields.
 * @return RM_STATUS_OK if the state has been read;
 *         DHCHAP_STATUS_NOT_CONFIGURED if this port and this remote entity have no settings for authentication;
 *         DHCHAP_STATUS_NOT_OFFERED if the port belongs to an older adapter (before SLI-4);
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port belongs to a newer adapter that does not support DH-CHAP;
 *         RM_STATUS_ERROR if `state` is null, or if a remote host cannot be reached or does not reply;
 *         another code of the driver (70 to 96) if the driver refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetAuthenticationState(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_STATE* state);

/**
 * Reads the state of the authentication between a port of this host and a remote entity, like
 * RM_GetAuthenticationState(). The remote entity is the fabric or another port: name it in `state` before the call.
 */
RM_API RM_STATUS LRM_GetAuthenticationState(HBA_NAME port, _RM_DHCHAP_STATE* state);

/* ---- The first version of the interface, which no adapter supports ---- */

typedef struct _RM_DHCHAP_CONFIG {
    HBA_NAME localEntity;
    HBA_NAME remoteEntity;
    uint16_t timeout;
    uint8_t mode;
    uint8_t flags;
    uint8_t typePriority[4];
    uint8_t hashPriority[4];
    uint8_t groupPriority[8];
    uint32_t reauthInterval;
} _RM_DHCHAP_CONFIG;

typedef struct _RM_DHCHAP_PASSWORD {
    HBA_NAME localEntity;
    HBA_NAME remoteEntity;
    _RM_DHCHAP_SECRET currentLocal;
    _RM_DHCHAP_SECRET currentRemote;
    _RM_DHCHAP_SECRET newLocal;
    _RM_DHCHAP_SECRET newRemote;
} _RM_DHCHAP_PASSWORD;

#define DHCHAP_MAX_ENTITIES 256

typedef struct _RM_DHCHAP_ENTITY_LIST {
    uint32_t count;
    HBA_NAME entities[];
} _RM_DHCHAP_ENTITY_LIST;

static_assert(sizeof(_RM_DHCHAP_CONFIG) == 40 && sizeof(_RM_DHCHAP_PASSWORD) == 544 &&
                  offsetof(_RM_DHCHAP_ENTITY_LIST, entities) == 4,
              "travels between hosts");

/** Not supported: returns DHCHAP_STATUS_NOT_OFFERED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_GetAuthConfigList(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_ENTITY_LIST* list);

/** Not supported: always returns DHCHAP_STATUS_NOT_OFFERED. */
RM_API RM_STATUS LRM_GetAuthConfigList(HBA_NAME port, _RM_DHCHAP_ENTITY_LIST* list);

/** Not supported: returns DHCHAP_STATUS_NOT_OFFERED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_GetAuthenticationConfig(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG* config);

/** Not supported: always returns DHCHAP_STATUS_NOT_OFFERED. */
RM_API RM_STATUS LRM_GetAuthenticationConfig(HBA_NAME port, _RM_DHCHAP_CONFIG* config);

/** Not supported: returns DHCHAP_STATUS_NOT_OFFERED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_SetAuthenticationConfig(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_CONFIG* config,
                                            const _RM_DHCHAP_SECRET* secret);

/** Not supported: always returns DHCHAP_STATUS_NOT_OFFERED. */
RM_API RM_STATUS LRM_SetAuthenticationConfig(HBA_NAME port, const _RM_DHCHAP_CONFIG* config,
                                             const _RM_DHCHAP_SECRET* secret);

/** Not supported: returns DHCHAP_STATUS_NOT_OFFERED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_DeleteAuthenticationConfig(HBA_NAME host, HBA_NAME port, HBA_NAME entity,
                                               const _RM_DHCHAP_SECRET* secret);

/** Not supported: always returns DHCHAP_STATUS_NOT_OFFERED. */
RM_API RM_STATUS LRM_DeleteAuthenticationConfig(HBA_NAME port, HBA_NAME entity, const _RM_DHCHAP_SECRET* secret);

/** Not supported: returns DHCHAP_STATUS_NOT_OFFERED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_GetAuthenticationPassWord(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_PASSWORD* password);

/** Not supported: always returns DHCHAP_STATUS_NOT_OFFERED. */
RM_API RM_STATUS LRM_GetAuthenticationPassWord(HBA_NAME port, _RM_DHCHAP_PASSWORD* password);

/** Not supported: returns DHCHAP_STATUS_NOT_OFFERED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host. */
RM_API RM_STATUS RM_SetAuthenticationPassWord(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_PASSWORD* password);

/** Not supported: always returns DHCHAP_STATUS_NOT_OFFERED. */
RM_API RM_STATUS LRM_SetAuthenticationPassWord(HBA_NAME port, const _RM_DHCHAP_PASSWORD* password);

#endif
