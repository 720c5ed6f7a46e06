/* Encrypted LUNs, their keys and key managers. An external library does the work; nothing loads it but
 * RM_LoadRizSecLibrary. The calls run on this host, whatever host and port they name.
 *
 * 501: the library, or its entry for the call, is not loaded. 21: an argument is null, empty, too long for its record
 * or out of range. 500: the library failed. From then on every call returns the library's own, negative status, until
 * it is loaded or closed again. A count is the room of its array, at least 1, and then the number of entries; with 7 it
 * tells what is needed. After a 7 only the calls with a count work, until one of them has succeeded.
 * What the members without a telling name mean is the library's matter. */
#ifndef RM_ENCRYPTION_H
#define RM_ENCRYPTION_H

#include "RmTypes.h"

#define RM_STATUS_ERROR_RIZSEC 500u /* it has no text */

#define RM_KEY_MANAGER_TEXT_SIZE 80
#define RM_RIZSEC_INFO_TEXT_SIZE 268
#define RM_SERVER_KEY_NAME_SIZE 1025

typedef struct RM_EAdapter {
    char name[1024];
    uint32_t value;
    char text[256];
} RM_EAdapter;

typedef char RM_ELunName[128];
typedef char RM_KeyManagerName[RM_KEY_MANAGER_TEXT_SIZE];

typedef struct RM_ELunEntry {
    uint64_t values[2];
    RM_ELunName name;
} RM_ELunEntry;

typedef struct RM_ELunInfo {
    uint32_t value;
    char text[256];
    uint32_t values[8];
    uint32_t count;
    RM_ELunEntry entries[];
} RM_ELunInfo;

typedef struct RM_PackedValue {
    uint32_t fields; /* of 10, 6, 6, 5 and 5 bits, from the least significant on */
    uint8_t bytes[2];
    uint16_t halfWord;
} RM_PackedValue;

typedef struct RM_ELunMigration {
    RM_ELunName name;
    uint32_t firstValues[2];
    uint64_t wideValues[2];
    uint32_t lastValues[2];
    RM_PackedValue packed[2];
} RM_ELunMigration;

/* The calls leave the unused members as they are. */
typedef struct RM_ServerKey {
    uint32_t unused;
    char name[1024];
} RM_ServerKey;

typedef struct RM_ServerKeyAttribute {
    uint32_t unused1;
    char name[64];
    uint32_t unused2;
    char value[448];
} RM_ServerKeyAttribute;

typedef struct RM_RizSecInfo {
    uint32_t values[3];
} RM_RizSecInfo;

static_assert(sizeof(RM_EAdapter) == 1284 && sizeof(RM_ELunEntry) == 144 && offsetof(RM_ELunInfo, entries) == 296 &&
                  sizeof(RM_ELunMigration) == 176 && sizeof(RM_ServerKey) == 1028 &&
                  sizeof(RM_ServerKeyAttribute) == 520,
              "a caller's format");

/* 1: it cannot be opened. 0 also when its start fails, which the other calls then tell. It stays loaded when it is
 * closed. No other call of this header may run meanwhile. */
RM_API RM_STATUS RM_LoadRizSecLibrary(void);
RM_API RM_STATUS RM_CloseRizSecLibrary(void);
/* Of the library's last status. The text is not the caller's. */
RM_API const char* RM_GetRizSecErrorString(HBA_NAME host, HBA_NAME port);
RM_API const char* LRM_GetRizSecErrorString(void);

/* Each row declares a call in two layers:
 *
 *     RM_STATUS RM_ShredELun(HBA_NAME host, HBA_NAME port, const char* lun);
 *     RM_STATUS LRM_ShredELun(const char* lun);
 *
 * A row is the name, the arguments by their names, and their declarations. */
/* clang-format off */
#define RM_ENCRYPTION_CALLS(X) \
    /* ---- Adapters */ \
    X(ListEAdapters, (count, adapters), int32_t* count, RM_EAdapter* adapters) \
    /* on: 1 or 0. */ \
    X(SetSoftwareEncryption, (adapter, on), const char* adapter, int32_t on) \
    /* ---- Encrypted LUNs */ \
    X(ListELuns, (count, luns), int32_t* count, RM_ELunName* luns) \
    /* The record's count is that of a list. */ \
    X(GetELunInformation, (lun, info), const char* lun, RM_ELunInfo* info) \
    X(ProvisionELun, (lun), const char* lun) \
    X(UnprovisionELun, (lun), const char* lun) \
    X(ShredELun, (lun), const char* lun) \
    /* The LUN may be null or empty. */ \
    X(AssociateELun, (lun, association), const char* lun, const char* association) \
    X(ExportELunAssociation, (lun, association), const char* lun, const char* association) \
    /* ---- Their migrations */ \
    X(StartELunMigration, (lun), const char* lun) \
    X(PauseELunMigration, (lun), const char* lun) \
    X(ResumeELunMigration, (lun), const char* lun) \
    X(StopELunMigration, (lun), const char* lun) \
    /* Of all LUNs when the name is null or empty. */ \
    X(GetELunMigrationStatus, (lun, count, migrations), const char* lun, int32_t* count, RM_ELunMigration* migrations) \
    /* ---- Crypto modes, 0 to 12 */ \
    /* The place of a mode that has no number stays as it was. */ \
    X(ListCryptoParams, (count, modes), int32_t* count, int32_t* modes) \
    /* 28: it has no number. */ \
    X(GetCryptoParams, (mode), int32_t* mode) \
    X(SetCryptoParams, (mode), uint32_t mode) \
    /* ---- Key managers */ \
    X(ListKeyManagerClients, (count, clients), int32_t* count, RM_KeyManagerName* clients) \
    /* The name may be empty. */ \
    X(SelectKeyManagerClient, (client), const char* client) \
    /* These two need room for RM_KEY_MANAGER_TEXT_SIZE bytes. */ \
    X(GetSelectedKeyManagerClient, (client), char* client) \
    X(GetKeyManagerVersion, (version), char* version) \
    X(ConfigureKeyManagerClient, (parameters), const char* parameters) \
    X(GetKeyManagerClientParamsFile, (file), const char* file) \
    /* ---- Policies and keys */ \
    X(ApplyPolicy, (policy), const char* policy) \
    X(GetPolicyFile, (file), const char* file) \
    /* bits: 128, 256 or 512. The name needs room for RM_SERVER_KEY_NAME_SIZE bytes. */ \
    X(CreateServerKey, (bits, name), int32_t bits, char* name) \
    X(InstallServerKeys, (keys), const char* keys) \
    X(ListServerKeys, (count, keys), int32_t* count, RM_ServerKey* keys) \
    X(ListServerKeyAttributes, (key, count, attributes), \
      const char* key, int32_t* count, RM_ServerKeyAttribute* attributes) \
    /* ---- The library */ \
    /* The text needs room for RM_RIZSEC_INFO_TEXT_SIZE bytes. */ \
    X(GetRizSecInfo, (text, info), char* text, RM_RizSecInfo* info)
/* clang-format on */

#define RM_DECLARE_ENCRYPTION_CALL(name, arguments, ...)                   \
    RM_API RM_STATUS RM_##name(HBA_NAME host, HBA_NAME port, __VA_ARGS__); \
    RM_API RM_STATUS LRM_##name(__VA_ARGS__);
RM_ENCRYPTION_CALLS(RM_DECLARE_ENCRYPTION_CALL)
#undef RM_DECLARE_ENCRYPTION_CALL

RM_API RM_STATUS RM_InitializeKeyManagerClient(HBA_NAME host, HBA_NAME port);
RM_API RM_STATUS LRM_InitializeKeyManagerClient(void);

#endif
