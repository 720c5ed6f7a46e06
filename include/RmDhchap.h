/**
 * @file
 * DH-CHAP: the protocol by which a Fibre Channel port and its fabric, or two ports, authenticate each other.
 *
 * An adapter stores one entry with settings and two secrets for each pair of a local port and a remote entity. The
 * remote entity is the fabric or another port.
 *
 * Only RM_GetAuthenticationState() supports ports of remote hosts.
 *
 * Parameters that the functions share:
 * - `host` is the address of a host (see RmHost.h). All zeros mean this host.
 * - `port` is the WWPN of a port. A port of this host is found by its WWPN alone, whatever `host` is.
 */
#ifndef RM_DHCHAP_H
#define RM_DHCHAP_H

#include "RmTypes.h"

/* Status codes of these functions that have no text. The driver can also report other codes from 70 to 96. */
enum RM_DhchapStatus {
    DHCHAP_STATUS_NO_MEMORY = 8,
    DHCHAP_STATUS_NOT_CONFIGURED = 70,
    DHCHAP_STATUS_BAD_VALUE = 74,
    DHCHAP_STATUS_IN_USE = 76,
    DHCHAP_STATUS_STORE_FAILED = 80, /* reported as DHCHAP_STATUS_CONFIGURATION_FAILED for entries and secrets */
    DHCHAP_STATUS_CONFIGURATION_FAILED = 650,
    DHCHAP_STATUS_NOT_OFFERED = 86,
    DHCHAP_STATUS_PARTLY_DONE = 93,
    DHCHAP_STATUS_TOO_MANY_ENTRIES = 653
};

/* ---- Entries ---- */

enum RM_DhchapMode { DHCHAP_DISABLED = 1, DHCHAP_ENABLED = 2, DHCHAP_PASSIVE = 3 };
enum RM_DhchapHash { DHCHAP_MD5 = 1, DHCHAP_SHA1 = 2 };
enum RM_DhchapGroup {
    DHCHAP_GROUP_NULL = 1,
    DHCHAP_GROUP_1024 = 2,
    DHCHAP_GROUP_1280 = 3,
    DHCHAP_GROUP_1536 = 4,
    DHCHAP_GROUP_2048 = 5
};

#define DHCHAP_BIDIRECTIONAL 0x1 /* a bit of the field `flags` of an entry */

/* The settings for one pair. Each list of priorities begins with the preferred value, and ends at the first 0. */
typedef struct _RM_DHCHAP_CONFIG_V2 {
    HBA_NAME localEntity;
    HBA_NAME remoteEntity;
    uint16_t timeout; /* passed on to the driver; usually 45 */
    uint8_t mode;
    uint8_t flags;
    uint8_t typePriority[4]; /* the only type is 1 */
    uint8_t hashPriority[4];
    uint8_t groupPriority[8];
    uint32_t reauthInterval; /* in minutes; 0 turns reauthentication off */
    uint32_t status;         /* result for this entry if a function returns DHCHAP_STATUS_PARTLY_DONE */
    uint32_t reserved;
} _RM_DHCHAP_CONFIG_V2;

/* Which entries RM_GetAuthenticationConfigV2() reads. Any other value selects all entries of the adapter. */
enum RM_DhchapSelector {
    DHCHAP_OF_PORT = 1, /* the entries with the same `localEntity` as entry 0 */
    DHCHAP_OF_PAIR = 2  /* the entry with the same two names as entry 0 */
};

#define DHCHAP_MAX_ENTRIES 16 /* the largest number of entries that one call can set or delete */

typedef struct _RM_DHCHAP_CONFIG_LIST {
    uint32_t version; /* ignored */
    uint32_t count;
    uint32_t selector;
    uint32_t reserved;
    _RM_DHCHAP_CONFIG_V2 entries[];
} _RM_DHCHAP_CONFIG_LIST;

static_assert(sizeof(_RM_DHCHAP_CONFIG_V2) == 48 && offsetof(_RM_DHCHAP_CONFIG_V2, reauthInterval) == 36,
              "the driver's format");
static_assert(offsetof(_RM_DHCHAP_CONFIG_LIST, entries) == 16, "a caller's format");

/**
 * Reads the entries with the DH-CHAP settings of an adapter.
 *
 * The call does not change the fields `status` and `reserved` of an entry, and sets only the bit DHCHAP_BIDIRECTIONAL
 * of its flags. So set the entries to zero before the call.
 *
 * @param list `count` is the capacity before the call, and the number of entries after it. If more entries exist, they
 *        are left out. `selector` is a value of RM_DhchapSelector, and entry 0 then names the port or the pair.
 * @param flag Passed on to the driver, which defines its meaning. Normally 0.
 * @return RM_STATUS_OK if the entries have been read;
 *         RM_STATUS_ERROR_INVALID_ARG if `selector` needs entry 0, but `count` is 0;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support DH-CHAP, or if its adapter is too old
 *         (before SLI-4);
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_LOCAL_ONLY if the port belongs to a remote host;
 *         RM_STATUS_ERROR if `list` is null;
 *         another code of RM_DhchapStatus if the driver refuses the request.
 */
RM_API RM_STATUS RM_GetAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag);

/** Like RM_GetAuthenticationConfigV2(), for a port of this host. */
RM_API RM_STATUS LRM_GetAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag);

/**
 * Adds or changes entries with DH-CHAP settings.
 *
 * The new settings are in force at once. The library also saves them on the adapter, so that they outlast a restart. If
 * saving fails, only the log reports it. Adapters before SLI-4 cannot save them.
 *
 * @param list `count` is the number of entries, at most DHCHAP_MAX_ENTRIES.
 * @return RM_STATUS_OK if the adapter has accepted all entries;
 *         DHCHAP_STATUS_PARTLY_DONE if it has not accepted all. The field `status` of each entry then holds the result
 *         for this entry;
 *         DHCHAP_STATUS_TOO_MANY_ENTRIES if `count` is too large;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support DH-CHAP;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_LOCAL_ONLY if the port belongs to a remote host;
 *         RM_STATUS_ERROR if `list` is null;
 *         another code of RM_DhchapStatus if the driver refuses the request.
 */
RM_API RM_STATUS RM_SetAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list);

/** Like RM_SetAuthenticationConfigV2(), for a port of this host. */
RM_API RM_STATUS LRM_SetAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list);

/* A flag of RM_DeleteAuthenticationConfigV2(). */
#define DHCHAP_DELETE_ALL 1

/**
 * Deletes entries with DH-CHAP settings. The change is saved as by RM_SetAuthenticationConfigV2().
 *
 * @param list The pairs whose entries are deleted. Only their names are used. Can be null with DHCHAP_DELETE_ALL.
 * @param flag 0 to delete the entries of the list, or DHCHAP_DELETE_ALL to delete all entries.
 * @return The status codes of RM_SetAuthenticationConfigV2().
 */
RM_API RM_STATUS RM_DeleteAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list,
                                                 uint8_t flag);

/** Like RM_DeleteAuthenticationConfigV2(), for a port of this host. */
RM_API RM_STATUS LRM_DeleteAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag);

/**
 * Saves the entries and secrets of an adapter, so that they outlast a restart.
 *
 * @return RM_STATUS_OK if they have been saved;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support DH-CHAP, or if its adapter is too old
 *         (before SLI-4);
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_LOCAL_ONLY if the port belongs to a remote host;
 *         another code of RM_DhchapStatus if the driver refuses the request.
 */
RM_API RM_STATUS RM_PersistAuthenticationConfig(HBA_NAME host, HBA_NAME port);

/** Like RM_PersistAuthenticationConfig(), for a port of this host. */
RM_API RM_STATUS LRM_PersistAuthenticationConfig(HBA_NAME port);

/**
 * Deletes all saved entries and secrets of an adapter.
 *
 * @return The status codes of RM_PersistAuthenticationConfig(), and also:
 *         DHCHAP_STATUS_IN_USE if authentication is enabled on a port of the adapter. To disable it, set the driver
 *         parameter "enable-auth" to 0 (see RmParams.h).
 */
RM_API RM_STATUS RM_DeleteAuthConfigObject(HBA_NAME host, HBA_NAME port);

/** Like RM_DeleteAuthConfigObject(), for a port of this host. */
RM_API RM_STATUS LRM_DeleteAuthConfigObject(HBA_NAME port);

/* ---- Secrets ---- */

enum RM_DhchapSecretKind { DHCHAP_SECRET_TEXT = 1, DHCHAP_SECRET_BINARY = 2, DHCHAP_SECRET_NONE = 3 };

typedef struct _RM_DHCHAP_SECRET {
    uint16_t length;
    uint16_t kind;
    uint8_t value[128];
} _RM_DHCHAP_SECRET;

typedef struct _RM_DHCHAP_SECRETS_V2 {
    HBA_NAME localEntity;
    HBA_NAME remoteEntity;
    _RM_DHCHAP_SECRET localSecret;
    _RM_DHCHAP_SECRET remoteSecret;
} _RM_DHCHAP_SECRETS_V2;

static_assert(sizeof(_RM_DHCHAP_SECRET) == 132 && sizeof(_RM_DHCHAP_SECRETS_V2) == 280, "the driver's format");

/**
 * Reads the two secrets of a pair.
 *
 * @param secrets Before the call, `localEntity` and `remoteEntity` name the pair. The call fills in the secrets.
 * @param flag Passed on to the driver, which defines its meaning. Normally 0.
 * @return RM_STATUS_OK if the pair has at least one secret;
 *         DHCHAP_STATUS_NOT_CONFIGURED if the pair has none;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support DH-CHAP, or if its adapter is too old
 *         (before SLI-4);
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_LOCAL_ONLY if the port belongs to a remote host;
 *         RM_STATUS_ERROR if `secrets` is null;
 *         another code of RM_DhchapStatus if the driver refuses the request.
 */
RM_API RM_STATUS RM_GetAuthenticationSecret(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_SECRETS_V2* secrets, uint8_t flag);

/** Like RM_GetAuthenticationSecret(), for a port of this host. */
RM_API RM_STATUS LRM_GetAuthenticationSecret(HBA_NAME port, _RM_DHCHAP_SECRETS_V2* secrets, uint8_t flag);

/**
 * Changes the secrets of a pair.
 *
 * The new secrets are in force at once. They are saved on the adapter only if the pair has an entry, so add the entry
 * first, or call RM_PersistAuthenticationConfig() afterwards. If saving fails, only the log reports it.
 *
 * @param secrets The pair and its new secrets. A secret of kind DHCHAP_SECRET_NONE keeps its value.
 * @return RM_STATUS_OK if the adapter has the new secrets;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support DH-CHAP;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_LOCAL_ONLY if the port belongs to a remote host;
 *         RM_STATUS_ERROR if `secrets` is null;
 *         another code of RM_DhchapStatus if the driver refuses the request.
 */
RM_API RM_STATUS RM_SetAuthenticationSecret(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_SECRETS_V2* secrets);

/** Like RM_SetAuthenticationSecret(), for a port of this host. */
RM_API RM_STATUS LRM_SetAuthenticationSecret(HBA_NAME port, const _RM_DHCHAP_SECRETS_V2* secrets);

/* ---- Authentication ---- */

enum RM_DhchapState { DHCHAP_INACTIVE = 1, DHCHAP_AUTHENTICATING = 2, DHCHAP_AUTHENTICATED = 3, DHCHAP_FAILED = 4 };

/* Bits of the field `flags` of a state, one for each side of the pair. The driver sets them. */
#define DHCHAP_STATE_LOCAL 0x1
#define DHCHAP_STATE_REMOTE 0x2

/* The state of the authentication of a pair. The driver defines the fields `failureReason`, `details` and `values`. */
typedef struct _RM_DHCHAP_STATE {
    HBA_NAME localEntity;
    HBA_NAME remoteEntity;
    uint8_t state;
    uint8_t failureReason;
    uint8_t details[3];
    uint8_t flags;
    uint8_t padding[2];
    uint32_t values[2];
    uint8_t reserved[8];
} _RM_DHCHAP_STATE;

static_assert(sizeof(_RM_DHCHAP_STATE) == 40 && offsetof(_RM_DHCHAP_STATE, values) == 24, "travels between hosts");

/**
 * Starts the authentication between a port and a remote entity. The result is reported by RM_GetAuthenticationState().
 *
 * @param entity The name of the remote entity, as in the entries.
 * @return RM_STATUS_OK if the driver has accepted the request;
 *         DHCHAP_STATUS_NOT_OFFERED if the adapter is too old (before SLI-4);
 *         DHCHAP_STATUS_NOT_CONFIGURED if the adapter has no entry for the pair;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support DH-CHAP;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         RM_STATUS_ERROR_LOCAL_ONLY if the port belongs to a remote host;
 *         another code of RM_DhchapStatus if the driver refuses the request.
 */
RM_API RM_STATUS RM_InitiateAuthentication(HBA_NAME host, HBA_NAME port, HBA_NAME entity);

/** Like RM_InitiateAuthentication(), for a port of this host. */
RM_API RM_STATUS LRM_InitiateAuthentication(HBA_NAME port, HBA_NAME entity);

/**
 * Reads the state of the authentication between a port and a remote entity. Ports of remote hosts are supported, too.
 *
 * @param state Before the call, `localEntity` and `remoteEntity` name the pair. The call fills in the other fields.
 * @return RM_STATUS_OK if the state has been read;
 *         DHCHAP_STATUS_NOT_OFFERED if the adapter is too old (before SLI-4);
 *         DHCHAP_STATUS_NOT_CONFIGURED if the adapter has no entry for the pair;
 *         RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support DH-CHAP;
 *         RM_STATUS_ERROR_HBA_BUSY if another operation is using the port;
 *         another code of RM_DhchapStatus if the driver refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetAuthenticationState(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_STATE* state);

/** Like RM_GetAuthenticationState(), for a port of this host. */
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

/**
 * Not supported: always returns DHCHAP_STATUS_NOT_OFFERED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host.
 */
RM_API RM_STATUS RM_GetAuthConfigList(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_ENTITY_LIST* list);

/** Not supported: always returns DHCHAP_STATUS_NOT_OFFERED. */
RM_API RM_STATUS LRM_GetAuthConfigList(HBA_NAME port, _RM_DHCHAP_ENTITY_LIST* list);

/**
 * Not supported: always returns DHCHAP_STATUS_NOT_OFFERED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host.
 */
RM_API RM_STATUS RM_GetAuthenticationConfig(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG* config);

/** Not supported: always returns DHCHAP_STATUS_NOT_OFFERED. */
RM_API RM_STATUS LRM_GetAuthenticationConfig(HBA_NAME port, _RM_DHCHAP_CONFIG* config);

/**
 * Not supported: always returns DHCHAP_STATUS_NOT_OFFERED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host.
 */
RM_API RM_STATUS RM_SetAuthenticationConfig(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_CONFIG* config,
                                            const _RM_DHCHAP_SECRET* secret);

/** Not supported: always returns DHCHAP_STATUS_NOT_OFFERED. */
RM_API RM_STATUS LRM_SetAuthenticationConfig(HBA_NAME port, const _RM_DHCHAP_CONFIG* config,
                                             const _RM_DHCHAP_SECRET* secret);

/**
 * Not supported: always returns DHCHAP_STATUS_NOT_OFFERED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host.
 */
RM_API RM_STATUS RM_DeleteAuthenticationConfig(HBA_NAME host, HBA_NAME port, HBA_NAME entity,
                                               const _RM_DHCHAP_SECRET* secret);

/** Not supported: always returns DHCHAP_STATUS_NOT_OFFERED. */
RM_API RM_STATUS LRM_DeleteAuthenticationConfig(HBA_NAME port, HBA_NAME entity, const _RM_DHCHAP_SECRET* secret);

/**
 * Not supported: always returns DHCHAP_STATUS_NOT_OFFERED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host.
 */
RM_API RM_STATUS RM_GetAuthenticationPassWord(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_PASSWORD* password);

/** Not supported: always returns DHCHAP_STATUS_NOT_OFFERED. */
RM_API RM_STATUS LRM_GetAuthenticationPassWord(HBA_NAME port, _RM_DHCHAP_PASSWORD* password);

/**
 * Not supported: always returns DHCHAP_STATUS_NOT_OFFERED, or RM_STATUS_ERROR_LOCAL_ONLY for a port of a remote host.
 */
RM_API RM_STATUS RM_SetAuthenticationPassWord(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_PASSWORD* password);

/** Not supported: always returns DHCHAP_STATUS_NOT_OFFERED. */
RM_API RM_STATUS LRM_SetAuthenticationPassWord(HBA_NAME port, const _RM_DHCHAP_PASSWORD* password);

#endif
