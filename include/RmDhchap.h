/* DH-CHAP: how a Fibre Channel port and the fabric, or a remote port, prove to each other who they are.
 *
 * An adapter keeps one entry and two secrets for each pair of a local port and a remote entity. Only adapters of this
 * host are served; for others all calls but the query of the state give 122. Common statuses: 1 without a record, 3 for
 * a port without a board, 64 when another process holds the adapter, 251 for a port without DH-CHAP, and those below.
 */
#ifndef RM_DHCHAP_H
#define RM_DHCHAP_H

#include "RmTypes.h"

/* Statuses that have no text. The driver's other refusals lie between 70 and 96. */
enum RM_DhchapStatus {
    DHCHAP_STATUS_NO_MEMORY = 8,
    DHCHAP_STATUS_NOT_CONFIGURED = 70,
    DHCHAP_STATUS_BAD_VALUE = 74,
    DHCHAP_STATUS_IN_USE = 76,
    DHCHAP_STATUS_STORE_FAILED = 80, /* the calls for entries and secrets report the next one in its place */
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

#define DHCHAP_BIDIRECTIONAL 0x1 /* of flags */

/* Each list of codes is in the order of preference and ends at a 0. */
typedef struct _RM_DHCHAP_CONFIG_V2 {
    HBA_NAME localEntity;
    HBA_NAME remoteEntity;
    uint16_t timeout; /* usually 45 */
    uint8_t mode;
    uint8_t flags;
    uint8_t typePriority[4]; /* the one type is 1 */
    uint8_t hashPriority[4];
    uint8_t groupPriority[8];
    uint32_t reauthInterval; /* minutes; 0: never */
    uint32_t status;         /* of this entry, after DHCHAP_STATUS_PARTLY_DONE */
    uint32_t reserved;
} _RM_DHCHAP_CONFIG_V2;

/* What a read asks for; any other value means all entries of the adapter. */
enum RM_DhchapSelector {
    DHCHAP_OF_PORT = 1, /* the entries of the local entity of entry 0 */
    DHCHAP_OF_PAIR = 2  /* the one with both names of entry 0 */
};

#define DHCHAP_MAX_ENTRIES 16 /* that one call sets or deletes */

typedef struct _RM_DHCHAP_CONFIG_LIST {
    uint32_t version; /* not looked at */
    uint32_t count;
    uint32_t selector;
    uint32_t reserved;
    _RM_DHCHAP_CONFIG_V2 entries[];
} _RM_DHCHAP_CONFIG_LIST;

static_assert(sizeof(_RM_DHCHAP_CONFIG_V2) == 48 && offsetof(_RM_DHCHAP_CONFIG_V2, reauthInterval) == 36,
              "the driver's format");
static_assert(offsetof(_RM_DHCHAP_CONFIG_LIST, entries) == 16, "a caller's format");

/* Reads as many entries as there is room for, and leaves their status, their reserved word and the other bits of their
 * flags alone. flag goes to the driver; with it the whole adapter is held. 4 when the selector needs entry 0 and there
 * is no room for one, 251 for all but SLI-4 Fibre Channel adapters. */
RM_API RM_STATUS RM_GetAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag);
/* Both save what they changed where the adapter can do that. When saving fails the change is in force all the same, and
 * only the log tells. 93: the status of each entry says whether it was taken. 653: too many entries. */
RM_API RM_STATUS RM_SetAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list);
#define DHCHAP_DELETE_ALL 1 /* a flag that needs no list */
RM_API RM_STATUS RM_DeleteAuthenticationConfigV2(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list,
                                                 uint8_t flag);
/* Saves the entries and secrets of the adapter, so that they outlast a restart. */
RM_API RM_STATUS RM_PersistAuthenticationConfig(HBA_NAME host, HBA_NAME port);
/* Removes all of them. 76 while the driver authenticates on one of the adapter's ports ("enable-auth"). */
RM_API RM_STATUS RM_DeleteAuthConfigObject(HBA_NAME host, HBA_NAME port);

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

/* Of the pair that the record names. 70: it has none. flag as for the entries. */
RM_API RM_STATUS RM_GetAuthenticationSecret(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_SECRETS_V2* secrets, uint8_t flag);
/* A secret of kind DHCHAP_SECRET_NONE stays as it is. They are saved only when the pair has an entry. */
RM_API RM_STATUS RM_SetAuthenticationSecret(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_SECRETS_V2* secrets);

/* ---- Authenticating. 86 for all but SLI-4 Fibre Channel adapters. ---- */

enum RM_DhchapState { DHCHAP_INACTIVE = 1, DHCHAP_AUTHENTICATING = 2, DHCHAP_AUTHENTICATED = 3, DHCHAP_FAILED = 4 };

/* Bits of the flags of a state. */
#define DHCHAP_STATE_LOCAL 0x1
#define DHCHAP_STATE_REMOTE 0x2

/* The caller names the pair; all else is the driver's, and is handed on as it is, from other hosts too. */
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

RM_API RM_STATUS RM_InitiateAuthentication(HBA_NAME host, HBA_NAME port, HBA_NAME entity);
RM_API RM_STATUS RM_GetAuthenticationState(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_STATE* state);

/* ---- The first version. Adapters of this host do not offer it: 86. ---- */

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

RM_API RM_STATUS RM_GetAuthConfigList(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_ENTITY_LIST* list);
RM_API RM_STATUS RM_GetAuthenticationConfig(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_CONFIG* config);
RM_API RM_STATUS RM_SetAuthenticationConfig(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_CONFIG* config,
                                            const _RM_DHCHAP_SECRET* secret);
RM_API RM_STATUS RM_DeleteAuthenticationConfig(HBA_NAME host, HBA_NAME port, HBA_NAME entity,
                                               const _RM_DHCHAP_SECRET* secret);
RM_API RM_STATUS RM_GetAuthenticationPassWord(HBA_NAME host, HBA_NAME port, _RM_DHCHAP_PASSWORD* password);
RM_API RM_STATUS RM_SetAuthenticationPassWord(HBA_NAME host, HBA_NAME port, const _RM_DHCHAP_PASSWORD* password);

/* ---- The same for ports of this host ---- */

RM_API RM_STATUS LRM_GetAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag);
RM_API RM_STATUS LRM_SetAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list);
RM_API RM_STATUS LRM_DeleteAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag);
RM_API RM_STATUS LRM_PersistAuthenticationConfig(HBA_NAME port);
RM_API RM_STATUS LRM_DeleteAuthConfigObject(HBA_NAME port);
RM_API RM_STATUS LRM_GetAuthenticationSecret(HBA_NAME port, _RM_DHCHAP_SECRETS_V2* secrets, uint8_t flag);
RM_API RM_STATUS LRM_SetAuthenticationSecret(HBA_NAME port, const _RM_DHCHAP_SECRETS_V2* secrets);
RM_API RM_STATUS LRM_InitiateAuthentication(HBA_NAME port, HBA_NAME entity);
RM_API RM_STATUS LRM_GetAuthenticationState(HBA_NAME port, _RM_DHCHAP_STATE* state);
RM_API RM_STATUS LRM_GetAuthConfigList(HBA_NAME port, _RM_DHCHAP_ENTITY_LIST* list);
RM_API RM_STATUS LRM_GetAuthenticationConfig(HBA_NAME port, _RM_DHCHAP_CONFIG* config);
RM_API RM_STATUS LRM_SetAuthenticationConfig(HBA_NAME port, const _RM_DHCHAP_CONFIG* config,
                                             const _RM_DHCHAP_SECRET* secret);
RM_API RM_STATUS LRM_DeleteAuthenticationConfig(HBA_NAME port, HBA_NAME entity, const _RM_DHCHAP_SECRET* secret);
RM_API RM_STATUS LRM_GetAuthenticationPassWord(HBA_NAME port, _RM_DHCHAP_PASSWORD* password);
RM_API RM_STATUS LRM_SetAuthenticationPassWord(HBA_NAME port, const _RM_DHCHAP_PASSWORD* password);

#endif
