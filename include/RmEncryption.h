/**
 * @file
 * Encrypted LUNs, their keys and their key managers.
 *
 * An external encryption library does the work. Call RM_LoadRizSecLibrary() before all other functions of this header.
 *
 * All functions run on this host. The parameters `host` and `port` have no effect.
 *
 * When the encryption library fails, the call returns RM_STATUS_ERROR_RIZSEC. All later calls then return the status
 * code of the encryption library itself, a negative number converted to RM_STATUS, and do nothing else. To continue,
 * call RM_LoadRizSecLibrary() again.
 *
 * The same happens after RM_STATUS_ERROR_MORE_DATA, with one difference: functions that have a `count` still work.
 * After one of them has succeeded, all functions work again. So repeat the call with a larger array.
 */
#ifndef RM_ENCRYPTION_H
#define RM_ENCRYPTION_H

#include "RmTypes.h"

/* The encryption library has failed. RM_StatusString() has no text for this code. */
#define RM_STATUS_ERROR_RIZSEC 500u

/* Sizes of buffers for texts, in bytes with the terminating NUL. */
#define RM_KEY_MANAGER_TEXT_SIZE 80
#define RM_RIZSEC_INFO_TEXT_SIZE 268
#define RM_SERVER_KEY_NAME_SIZE 1025

/* In these records, the encryption library defines the meaning of members such as `value`, `values` and `text`. */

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
    uint32_t fields; /* five numbers of 10, 6, 6, 5 and 5 bits, beginning with the least significant bit */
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

/* The functions leave the members whose names begin with "unused" unchanged. */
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

/* ---- Start and end of the encryption library ---- */

/**
 * Loads the encryption library and starts it. While this function runs, no other function of this header may run.
 *
 * @return RM_STATUS_OK if the encryption library has been loaded. If its start has failed, the other functions return
 *         the reason;
 *         RM_STATUS_ERROR if the encryption library is not installed or cannot be loaded.
 */
RM_API RM_STATUS RM_LoadRizSecLibrary(void);

/**
 * Ends the work of the encryption library, which stays loaded. While this function runs, no other function of this
 * header may run.
 *
 * @return Always RM_STATUS_OK.
 */
RM_API RM_STATUS RM_CloseRizSecLibrary(void);

/**
 * Returns the text of the encryption library's last status code, for display to a user.
 *
 * @return A text that the caller must not change or free. It is never null.
 */
RM_API const char* RM_GetRizSecErrorString(HBA_NAME host, HBA_NAME port);

/** Like RM_GetRizSecErrorString(), without a host and a port. */
RM_API const char* LRM_GetRizSecErrorString(void);

/* ---- Adapters ---- */

/**
 * Lists the adapters that can encrypt data.
 *
 * @param count The capacity of `adapters` before the call, at least 1. Receives the number of entries.
 * @param adapters An array that receives the adapters.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the array is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if a pointer is null or `count` is less than 1;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_ListEAdapters(HBA_NAME host, HBA_NAME port, int32_t* count, RM_EAdapter* adapters);

/** Like RM_ListEAdapters(), without a host and a port. */
RM_API RM_STATUS LRM_ListEAdapters(int32_t* count, RM_EAdapter* adapters);

/**
 * Switches software encryption on or off for an adapter.
 *
 * @param adapter The name of the adapter, at most 1023 characters. It can be empty, but not null.
 * @param on 1 switches software encryption on, 0 switches it off.
 * @return RM_STATUS_OK if the setting has been changed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `adapter` is null or too long, or `on` is neither 0 nor 1;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_SetSoftwareEncryption(HBA_NAME host, HBA_NAME port, const char* adapter, int32_t on);

/** Like RM_SetSoftwareEncryption(), without a host and a port. */
RM_API RM_STATUS LRM_SetSoftwareEncryption(const char* adapter, int32_t on);

/* ---- Encrypted LUNs ---- */

/**
 * Lists the names of the encrypted LUNs.
 *
 * @param count The capacity of `luns` before the call, at least 1. Receives the number of entries.
 * @param luns An array that receives the names.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the array is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if a pointer is null or `count` is less than 1;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_ListELuns(HBA_NAME host, HBA_NAME port, int32_t* count, RM_ELunName* luns);

/** Like RM_ListELuns(), without a host and a port. */
RM_API RM_STATUS LRM_ListELuns(int32_t* count, RM_ELunName* luns);

/**
 * Reads the description of an encrypted LUN.
 *
 * @param lun The name of the LUN, 1 to 127 characters.
 * @param info Receives the description. Its member `count` is the capacity of `entries` before the call, at least 1,
 *        and the number of entries after it.
 * @return RM_STATUS_OK if the description is complete;
 *         RM_STATUS_ERROR_MORE_DATA if `entries` is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long, `info` is null, or its `count` is 0;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_GetELunInformation(HBA_NAME host, HBA_NAME port, const char* lun, RM_ELunInfo* info);

/** Like RM_GetELunInformation(), without a host and a port. */
RM_API RM_STATUS LRM_GetELunInformation(const char* lun, RM_ELunInfo* info);

/**
 * Provisions a LUN as an encrypted LUN.
 *
 * @param lun The name of the LUN, 1 to 127 characters.
 * @return RM_STATUS_OK if the LUN has been provisioned;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_ProvisionELun(HBA_NAME host, HBA_NAME port, const char* lun);

/** Like RM_ProvisionELun(), without a host and a port. */
RM_API RM_STATUS LRM_ProvisionELun(const char* lun);

/**
 * Reverses RM_ProvisionELun().
 *
 * @param lun The name of the LUN, 1 to 127 characters.
 * @return RM_STATUS_OK if the LUN is no longer provisioned;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_UnprovisionELun(HBA_NAME host, HBA_NAME port, const char* lun);

/** Like RM_UnprovisionELun(), without a host and a port. */
RM_API RM_STATUS LRM_UnprovisionELun(const char* lun);

/**
 * Shreds an encrypted LUN. Expect that its data are lost.
 *
 * @param lun The name of the LUN, 1 to 127 characters.
 * @return RM_STATUS_OK if the LUN has been shredded;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_ShredELun(HBA_NAME host, HBA_NAME port, const char* lun);

/** Like RM_ShredELun(), without a host and a port. */
RM_API RM_STATUS LRM_ShredELun(const char* lun);

/**
 * Gives an association to an encrypted LUN. The encryption library defines what an association is.
 *
 * @param lun The name of the LUN, at most 127 characters. It can be null or empty.
 * @param association A text that the encryption library receives unchanged.
 * @return RM_STATUS_OK if the LUN has the association;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is too long, or `association` is null or empty;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_AssociateELun(HBA_NAME host, HBA_NAME port, const char* lun, const char* association);

/** Like RM_AssociateELun(), without a host and a port. */
RM_API RM_STATUS LRM_AssociateELun(const char* lun, const char* association);

/**
 * Exports the association of an encrypted LUN.
 *
 * @param lun The name of the LUN, 1 to 127 characters.
 * @param association A text that the encryption library receives unchanged. It defines the meaning, for example the
 *        name of a file.
 * @return RM_STATUS_OK if the association has been exported;
 *         RM_STATUS_ERROR_PARAM_VALUE if a text is null or empty, or `lun` is too long;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_ExportELunAssociation(HBA_NAME host, HBA_NAME port, const char* lun, const char* association);

/** Like RM_ExportELunAssociation(), without a host and a port. */
RM_API RM_STATUS LRM_ExportELunAssociation(const char* lun, const char* association);

/* ---- Migrations of encrypted LUNs ---- */

/**
 * Starts the migration of an encrypted LUN.
 *
 * @param lun The name of the LUN, 1 to 127 characters.
 * @return RM_STATUS_OK if the migration has been started;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_StartELunMigration(HBA_NAME host, HBA_NAME port, const char* lun);

/** Like RM_StartELunMigration(), without a host and a port. */
RM_API RM_STATUS LRM_StartELunMigration(const char* lun);

/**
 * Pauses the migration of an encrypted LUN.
 *
 * @param lun The name of the LUN, 1 to 127 characters.
 * @return RM_STATUS_OK if the migration has been paused;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_PauseELunMigration(HBA_NAME host, HBA_NAME port, const char* lun);

/** Like RM_PauseELunMigration(), without a host and a port. */
RM_API RM_STATUS LRM_PauseELunMigration(const char* lun);

/**
 * Resumes the paused migration of an encrypted LUN.
 *
 * @param lun The name of the LUN, 1 to 127 characters.
 * @return RM_STATUS_OK if the migration has been resumed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_ResumeELunMigration(HBA_NAME host, HBA_NAME port, const char* lun);

/** Like RM_ResumeELunMigration(), without a host and a port. */
RM_API RM_STATUS LRM_ResumeELunMigration(const char* lun);

/**
 * Stops the migration of an encrypted LUN.
 *
 * @param lun The name of the LUN, 1 to 127 characters.
 * @return RM_STATUS_OK if the migration has been stopped;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_StopELunMigration(HBA_NAME host, HBA_NAME port, const char* lun);

/** Like RM_StopELunMigration(), without a host and a port. */
RM_API RM_STATUS LRM_StopELunMigration(const char* lun);

/**
 * Lists the migrations of one encrypted LUN, or of all.
 *
 * @param lun The name of the LUN, at most 127 characters. If it is null or empty, the migrations of all LUNs are
 *        listed.
 * @param count The capacity of `migrations` before the call, at least 1. Receives the number of entries.
 * @param migrations An array that receives the state of each migration.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the array is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is too long, another pointer is null, or `count` is less than 1;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_GetELunMigrationStatus(HBA_NAME host, HBA_NAME port, const char* lun, int32_t* count,
                                           RM_ELunMigration* migrations);

/** Like RM_GetELunMigrationStatus(), without a host and a port. */
RM_API RM_STATUS LRM_GetELunMigrationStatus(const char* lun, int32_t* count, RM_ELunMigration* migrations);

/* ---- Crypto modes: encryption algorithms with their key lengths, numbered from 0 to 12 ---- */

/**
 * Lists the crypto modes that the encryption library supports.
 *
 * @param count The capacity of `modes` before the call, at least 1. Receives the number of entries.
 * @param modes An array that receives the numbers of the modes. If a mode has no number, its entry stays unchanged.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the array is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if a pointer is null or `count` is less than 1;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_ListCryptoParams(HBA_NAME host, HBA_NAME port, int32_t* count, int32_t* modes);

/** Like RM_ListCryptoParams(), without a host and a port. */
RM_API RM_STATUS LRM_ListCryptoParams(int32_t* count, int32_t* modes);

/**
 * Reads the current crypto mode.
 *
 * @param mode Receives the number of the mode.
 * @return RM_STATUS_OK if the mode has been read;
 *         RM_STATUS_ERROR_INTERNAL_CALL if the current mode has no number. `mode` then stays unchanged;
 *         RM_STATUS_ERROR_PARAM_VALUE if `mode` is null;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_GetCryptoParams(HBA_NAME host, HBA_NAME port, int32_t* mode);

/** Like RM_GetCryptoParams(), without a host and a port. */
RM_API RM_STATUS LRM_GetCryptoParams(int32_t* mode);

/**
 * Changes the crypto mode.
 *
 * @param mode The number of the new mode, 0 to 12.
 * @return RM_STATUS_OK if the mode has been changed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `mode` is more than 12;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_SetCryptoParams(HBA_NAME host, HBA_NAME port, uint32_t mode);

/** Like RM_SetCryptoParams(), without a host and a port. */
RM_API RM_STATUS LRM_SetCryptoParams(uint32_t mode);

/* ---- Key managers ---- */

/**
 * Lists the names of the key manager clients.
 *
 * @param count The capacity of `clients` before the call, at least 1. Receives the number of entries.
 * @param clients An array that receives the names.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the array is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if a pointer is null or `count` is less than 1;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_ListKeyManagerClients(HBA_NAME host, HBA_NAME port, int32_t* count, RM_KeyManagerName* clients);

/** Like RM_ListKeyManagerClients(), without a host and a port. */
RM_API RM_STATUS LRM_ListKeyManagerClients(int32_t* count, RM_KeyManagerName* clients);

/**
 * Selects the key manager client that the encryption library uses.
 *
 * @param client The name of the client, at most 79 characters. It can be empty, but not null.
 * @return RM_STATUS_OK if the client has been selected;
 *         RM_STATUS_ERROR_PARAM_VALUE if `client` is null or too long;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_SelectKeyManagerClient(HBA_NAME host, HBA_NAME port, const char* client);

/** Like RM_SelectKeyManagerClient(), without a host and a port. */
RM_API RM_STATUS LRM_SelectKeyManagerClient(const char* client);

/**
 * Reads which key manager client is selected.
 *
 * @param client Receives the name. The buffer needs RM_KEY_MANAGER_TEXT_SIZE bytes.
 * @return RM_STATUS_OK if the name has been read;
 *         RM_STATUS_ERROR_PARAM_VALUE if `client` is null;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_GetSelectedKeyManagerClient(HBA_NAME host, HBA_NAME port, char* client);

/** Like RM_GetSelectedKeyManagerClient(), without a host and a port. */
RM_API RM_STATUS LRM_GetSelectedKeyManagerClient(char* client);

/**
 * Reads the version of the key manager.
 *
 * @param version Receives the version as text. The buffer needs RM_KEY_MANAGER_TEXT_SIZE bytes.
 * @return RM_STATUS_OK if the version has been read;
 *         RM_STATUS_ERROR_PARAM_VALUE if `version` is null;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_GetKeyManagerVersion(HBA_NAME host, HBA_NAME port, char* version);

/** Like RM_GetKeyManagerVersion(), without a host and a port. */
RM_API RM_STATUS LRM_GetKeyManagerVersion(char* version);

/**
 * Configures the selected key manager client.
 *
 * @param parameters A text that the encryption library receives unchanged: parameters, or the name of a file with
 *        parameters.
 * @return RM_STATUS_OK if the client has been configured;
 *         RM_STATUS_ERROR_PARAM_VALUE if `parameters` is null or empty;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_ConfigureKeyManagerClient(HBA_NAME host, HBA_NAME port, const char* parameters);

/** Like RM_ConfigureKeyManagerClient(), without a host and a port. */
RM_API RM_STATUS LRM_ConfigureKeyManagerClient(const char* parameters);

/**
 * Writes the parameters of the selected key manager client to a file.
 *
 * @param file The name of the file.
 * @return RM_STATUS_OK if the file has been written;
 *         RM_STATUS_ERROR_PARAM_VALUE if `file` is null or empty;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_GetKeyManagerClientParamsFile(HBA_NAME host, HBA_NAME port, const char* file);

/** Like RM_GetKeyManagerClientParamsFile(), without a host and a port. */
RM_API RM_STATUS LRM_GetKeyManagerClientParamsFile(const char* file);

/**
 * Initializes the selected key manager client.
 *
 * @return RM_STATUS_OK if the client has been initialized;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_InitializeKeyManagerClient(HBA_NAME host, HBA_NAME port);

/** Like RM_InitializeKeyManagerClient(), without a host and a port. */
RM_API RM_STATUS LRM_InitializeKeyManagerClient(void);

/* ---- Policies and keys ---- */

/**
 * Applies an encryption policy.
 *
 * @param policy A text that the encryption library receives unchanged: a policy, or the name of a file with policies.
 * @return RM_STATUS_OK if the policy has been applied;
 *         RM_STATUS_ERROR_PARAM_VALUE if `policy` is null or empty;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_ApplyPolicy(HBA_NAME host, HBA_NAME port, const char* policy);

/** Like RM_ApplyPolicy(), without a host and a port. */
RM_API RM_STATUS LRM_ApplyPolicy(const char* policy);

/**
 * Writes the current encryption policies to a file.
 *
 * @param file The name of the file.
 * @return RM_STATUS_OK if the file has been written;
 *         RM_STATUS_ERROR_PARAM_VALUE if `file` is null or empty;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_GetPolicyFile(HBA_NAME host, HBA_NAME port, const char* file);

/** Like RM_GetPolicyFile(), without a host and a port. */
RM_API RM_STATUS LRM_GetPolicyFile(const char* file);

/**
 * Creates a key.
 *
 * @param bits The length of the key: 128, 256 or 512.
 * @param name Receives the name of the new key. The buffer needs RM_SERVER_KEY_NAME_SIZE bytes.
 * @return RM_STATUS_OK if the key has been created;
 *         RM_STATUS_ERROR_PARAM_VALUE if `bits` has another value or `name` is null;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_CreateServerKey(HBA_NAME host, HBA_NAME port, int32_t bits, char* name);

/** Like RM_CreateServerKey(), without a host and a port. */
RM_API RM_STATUS LRM_CreateServerKey(int32_t bits, char* name);

/**
 * Installs keys.
 *
 * @param keys A text that the encryption library receives unchanged: keys, or the name of a file with keys.
 * @return RM_STATUS_OK if the keys have been installed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `keys` is null or empty;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_InstallServerKeys(HBA_NAME host, HBA_NAME port, const char* keys);

/** Like RM_InstallServerKeys(), without a host and a port. */
RM_API RM_STATUS LRM_InstallServerKeys(const char* keys);

/**
 * Lists the names of the keys.
 *
 * @param count The capacity of `keys` before the call, at least 1. Receives the number of entries.
 * @param keys An array that receives the names.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the array is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if a pointer is null or `count` is less than 1;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_ListServerKeys(HBA_NAME host, HBA_NAME port, int32_t* count, RM_ServerKey* keys);

/** Like RM_ListServerKeys(), without a host and a port. */
RM_API RM_STATUS LRM_ListServerKeys(int32_t* count, RM_ServerKey* keys);

/**
 * Lists the attributes of a key.
 *
 * @param key The name of the key, 1 to 1023 characters.
 * @param count The capacity of `attributes` before the call, at least 1. Receives the number of entries.
 * @param attributes An array that receives the names and the values of the attributes.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the array is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `key` is null, empty or too long, another pointer is null, or `count` is less
 *         than 1;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_ListServerKeyAttributes(HBA_NAME host, HBA_NAME port, const char* key, int32_t* count,
                                            RM_ServerKeyAttribute* attributes);

/** Like RM_ListServerKeyAttributes(), without a host and a port. */
RM_API RM_STATUS LRM_ListServerKeyAttributes(const char* key, int32_t* count, RM_ServerKeyAttribute* attributes);

/* ---- The encryption library ---- */

/**
 * Reads a description of the encryption library.
 *
 * @param text Receives a text. The buffer needs RM_RIZSEC_INFO_TEXT_SIZE bytes.
 * @param info Receives three numbers. The encryption library defines their meaning.
 * @return RM_STATUS_OK if the description has been read;
 *         RM_STATUS_ERROR_PARAM_VALUE if `text` or `info` is null;
 *         RM_STATUS_ERROR_RIZSEC if the encryption library fails (see RM_GetRizSecErrorString());
 *         RM_STATUS_ERROR_RIZSEC_MODULE if the encryption library is not loaded;
 *         or the status code of an earlier failure (see the head of this header).
 */
RM_API RM_STATUS RM_GetRizSecInfo(HBA_NAME host, HBA_NAME port, char* text, RM_RizSecInfo* info);

/** Like RM_GetRizSecInfo(), without a host and a port. */
RM_API RM_STATUS LRM_GetRizSecInfo(char* text, RM_RizSecInfo* info);

/* The functions above that pass arguments to the encryption library: name, arguments, and declarations of the
 * arguments. The library generates its inner functions from this table. Programs do not need it. */
/* clang-format off */
#define RM_ENCRYPTION_CALLS(X) \
    X(ListEAdapters, (count, adapters), int32_t* count, RM_EAdapter* adapters) \
    X(SetSoftwareEncryption, (adapter, on), const char* adapter, int32_t on) \
    X(ListELuns, (count, luns), int32_t* count, RM_ELunName* luns) \
    X(GetELunInformation, (lun, info), const char* lun, RM_ELunInfo* info) \
    X(ProvisionELun, (lun), const char* lun) \
    X(UnprovisionELun, (lun), const char* lun) \
    X(ShredELun, (lun), const char* lun) \
    X(AssociateELun, (lun, association), const char* lun, const char* association) \
    X(ExportELunAssociation, (lun, association), const char* lun, const char* association) \
    X(StartELunMigration, (lun), const char* lun) \
    X(PauseELunMigration, (lun), const char* lun) \
    X(ResumeELunMigration, (lun), const char* lun) \
    X(StopELunMigration, (lun), const char* lun) \
    X(GetELunMigrationStatus, (lun, count, migrations), const char* lun, int32_t* count, RM_ELunMigration* migrations) \
    X(ListCryptoParams, (count, modes), int32_t* count, int32_t* modes) \
    X(GetCryptoParams, (mode), int32_t* mode) \
    X(SetCryptoParams, (mode), uint32_t mode) \
    X(ListKeyManagerClients, (count, clients), int32_t* count, RM_KeyManagerName* clients) \
    X(SelectKeyManagerClient, (client), const char* client) \
    X(GetSelectedKeyManagerClient, (client), char* client) \
    X(GetKeyManagerVersion, (version), char* version) \
    X(ConfigureKeyManagerClient, (parameters), const char* parameters) \
    X(GetKeyManagerClientParamsFile, (file), const char* file) \
    X(ApplyPolicy, (policy), const char* policy) \
    X(GetPolicyFile, (file), const char* file) \
    X(CreateServerKey, (bits, name), int32_t bits, char* name) \
    X(InstallServerKeys, (keys), const char* keys) \
    X(ListServerKeys, (count, keys), int32_t* count, RM_ServerKey* keys) \
    X(ListServerKeyAttributes, (key, count, attributes), \
      const char* key, int32_t* count, RM_ServerKeyAttribute* attributes) \
    X(GetRizSecInfo, (text, info), char* text, RM_RizSecInfo* info)
/* clang-format on */

#endif
