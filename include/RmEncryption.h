/**
 * @file
 * Encrypted LUNs of this host, their keys and their key managers.
 *
 * To use these functions, you need the documentation of the encryption library, which does the work. This library is
 * /usr/local/lib/libsealClient.so, and not a part of this software. Some names in this header call it RizSec. The
 * functions only pass their arguments on to it, and return its results. So only its documentation says:
 * - which key and which adapter encrypt a LUN: no function takes a LUN together with a key or an adapter;
 * - which port belongs to a name that RM_ListEAdapters() lists;
 * - what happens to the data of a LUN, whether programs can use the LUN in the meantime, and how long a call takes;
 * - what the members `value`, `values` and `text` of the records below mean.
 *
 * All functions run on this host. They ignore `host` and `port`, which can be all zeros: a call with the address of
 * another host changes the LUNs of this host.
 *
 * Call RM_LoadRizSecLibrary() before all other functions. Call the functions from one thread at a time, because the
 * encryption library has only one status for the whole process.
 *
 * # Terms
 *
 * - An encrypted LUN is a LUN whose data the encryption library encrypts. RM_ListELuns() lists the names of all.
 * - A key is the secret number that encrypts the data. Functions select a key by its name, and never show the number.
 * - A key manager stores keys, usually on a server. A key manager client is the part of the encryption library that
 *   connects to one kind of key manager. One client is selected at a time.
 * - A migration is an operation on an encrypted LUN. It continues in the background after the call that starts it.
 * - A policy is a set of rules that says what is encrypted, and how.
 * - A crypto mode is an encryption algorithm with its settings. Functions select it by a number from 0 to 12 (see
 *   RM_SetCryptoParams()).
 *
 * # Failures that all functions share
 *
 * - RM_STATUS_ERROR_RIZSEC_MODULE: the encryption library is not loaded, or its version does not have this function.
 * - RM_STATUS_ERROR_RIZSEC: the encryption library has failed. RM_GetRizSecErrorString() returns the reason.
 * - A number from 0x80000000 on: an earlier call has failed, and this call has done nothing. The number is the status
 *   code of the encryption library, which is negative, converted to RM_STATUS. To continue, call RM_LoadRizSecLibrary()
 *   again.
 * - RM_STATUS_ERROR_MEMORY: the process does not have enough memory.
 *
 * RM_STATUS_ERROR_MORE_DATA, which means that the array for a list was too small, also counts as a failure. Most
 * functions then do nothing, and return 0xFFFFD8DF. This code has no name: it is the status code -10017 of the
 * encryption library, converted to RM_STATUS. Only the functions that return a list still work. To continue, repeat the
 * call for the list with a larger array.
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

/* An adapter that can encrypt data. */
typedef struct RM_EAdapter {
    char name[1024];
    uint32_t value;
    char text[256];
} RM_EAdapter;

typedef char RM_ELunName[128];
typedef char RM_KeyManagerName[RM_KEY_MANAGER_TEXT_SIZE];

/* An entry in the description of an encrypted LUN. */
typedef struct RM_ELunEntry {
    uint64_t values[2];
    RM_ELunName name;
} RM_ELunEntry;

/* The description of an encrypted LUN. */
typedef struct RM_ELunInfo {
    uint32_t value;
    char text[256];
    uint32_t values[8];
    uint32_t count; /* the number of entries */
    RM_ELunEntry entries[];
} RM_ELunInfo;

/* Eight numbers in the state of a migration. Only the documentation of the encryption library explains them. Their
 * sizes suggest a date with a time. */
typedef struct RM_PackedValue {
    uint32_t fields; /* five numbers of 10, 6, 6, 5 and 5 bits, beginning with the least significant bit */
    uint8_t bytes[2];
    uint16_t halfWord;
} RM_PackedValue;

/* The state of a migration (see RM_StartELunMigration()). Only the documentation of the encryption library explains the
 * numbers. */
typedef struct RM_ELunMigration {
    RM_ELunName name; /* the name of the LUN */
    uint32_t firstValues[2];
    uint64_t wideValues[2];
    uint32_t lastValues[2];
    RM_PackedValue packed[2];
} RM_ELunMigration;

/* A key with which the encryption library can encrypt LUNs. RM_ListServerKeys() leaves `unused` unchanged. */
typedef struct RM_ServerKey {
    uint32_t unused;
    char name[1024];
} RM_ServerKey;

/* An attribute of a key: its name and its value, as texts. RM_ListServerKeyAttributes() leaves the other members
 * unchanged. */
typedef struct RM_ServerKeyAttribute {
    uint32_t unused1;
    char name[64];
    uint32_t unused2;
    char value[448];
} RM_ServerKeyAttribute;

/* Three numbers that describe the encryption library. */
typedef struct RM_RizSecInfo {
    uint32_t values[3];
} RM_RizSecInfo;

static_assert(sizeof(RM_EAdapter) == 1284 && sizeof(RM_ELunEntry) == 144 && offsetof(RM_ELunInfo, entries) == 296 &&
                  sizeof(RM_ELunMigration) == 176 && sizeof(RM_ServerKey) == 1028 &&
                  sizeof(RM_ServerKeyAttribute) == 520,
              "a caller's format");

/* ---- Start and end of the encryption library ---- */

/**
 * Loads and starts the encryption library (RizSec), /usr/local/lib/libsealClient.so. It encrypts LUNs, and is not a
 * part of this software.
 *
 * After another function has returned RM_STATUS_ERROR_RIZSEC, call this function again. Until then, most other
 * functions do nothing and fail. You need not call RM_CloseRizSecLibrary() first.
 *
 * @return RM_STATUS_OK if the encryption library has been loaded, even if its start has failed. To check the start,
 *         call RM_GetRizSecInfo(). If that call fails, RM_GetRizSecErrorString() returns the reason;
 *         RM_STATUS_ERROR if the encryption library is not installed or cannot be loaded.
 */
RM_API RM_STATUS RM_LoadRizSecLibrary(void);

/**
 * Tells the encryption library that this process does not use it any more. This can also end its use by other parts of
 * the program, because the calls of RM_LoadRizSecLibrary() are not counted.
 *
 * Call RM_LoadRizSecLibrary() before you use the encryption library again. Other calls are not refused in the meantime,
 * but only the documentation of the encryption library says what they do.
 *
 * A program can also end without this call. If encrypted LUNs are in use, read the documentation of the encryption
 * library before the call. Only this documentation says whether programs can still use these LUNs afterwards, and
 * whether migrations of LUNs continue (see RM_StartELunMigration()).
 *
 * @return Always RM_STATUS_OK, even if the encryption library is not loaded or reports a failure.
 */
RM_API RM_STATUS RM_CloseRizSecLibrary(void);

/**
 * Returns the text for the result of the last call to the encryption library. So call this function directly after a
 * failure.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @return A text for display to a user. It is never null. The caller must not change or free it. Copy the text before
 *         you call another function of this header, because the encryption library may then change it.
 */
RM_API const char* RM_GetRizSecErrorString(HBA_NAME host, HBA_NAME port);

/**
 * Returns the text for the result of the last call to the encryption library, like RM_GetRizSecErrorString() without
 * `host` and `port`.
 */
RM_API const char* LRM_GetRizSecErrorString(void);

/* ---- Adapters ---- */

/**
 * Lists the adapters that can encrypt data.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param count The capacity of `adapters` before the call, at least 1. Receives the number of entries.
 * @param adapters An array that receives the adapters.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the array is too small. Repeat the call with an array for `count` entries;
 *         RM_STATUS_ERROR_PARAM_VALUE if a pointer is null or `count` is less than 1;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_ListEAdapters(HBA_NAME host, HBA_NAME port, int32_t* count, RM_EAdapter* adapters);

/** Lists the adapters that can encrypt data, like RM_ListEAdapters() without `host` and `port`. */
RM_API RM_STATUS LRM_ListEAdapters(int32_t* count, RM_EAdapter* adapters);

/**
 * Chooses who encrypts the data that an adapter transfers: the host (software encryption) or the adapter itself.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param adapter The name of the adapter, as RM_ListEAdapters() lists it.
 * @param on 1 for the host, 0 for the adapter.
 * @return RM_STATUS_OK if the setting has been changed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `adapter` is null or longer than 1023 characters, or `on` is neither 0 nor 1;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_SetSoftwareEncryption(HBA_NAME host, HBA_NAME port, const char* adapter, int32_t on);

/** Chooses whether this host or an adapter encrypts data, like RM_SetSoftwareEncryption() without `host` and `port`. */
RM_API RM_STATUS LRM_SetSoftwareEncryption(const char* adapter, int32_t on);

/* ---- Encrypted LUNs ---- */

/**
 * Lists the names of the encrypted LUNs.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param count The capacity of `luns` before the call, at least 1. Receives the number of entries.
 * @param luns An array that receives the names.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the array is too small. Repeat the call with an array for `count` entries;
 *         RM_STATUS_ERROR_PARAM_VALUE if a pointer is null or `count` is less than 1;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_ListELuns(HBA_NAME host, HBA_NAME port, int32_t* count, RM_ELunName* luns);

/** Lists the names of the encrypted LUNs, like RM_ListELuns() without `host` and `port`. */
RM_API RM_STATUS LRM_ListELuns(int32_t* count, RM_ELunName* luns);

/**
 * Reads the record in which the encryption library describes an encrypted LUN.
 *
 * The documentation of the encryption library explains the values in this record.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param lun The name of the LUN, as RM_ListELuns() lists it, 1 to 127 characters.
 * @param info Receives the record. The array `entries` is its last part, so allocate sizeof(RM_ELunInfo) bytes, and
 *        sizeof(RM_ELunEntry) for each entry. `count` is the capacity of `entries` before the call, at least 1, and the
 *        number of entries after it.
 * @return RM_STATUS_OK if the record is complete;
 *         RM_STATUS_ERROR_MORE_DATA if `entries` is too small. Repeat the call with space for `count` entries;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long, `info` is null, or its `count` is 0;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_GetELunInformation(HBA_NAME host, HBA_NAME port, const char* lun, RM_ELunInfo* info);

/**
 * Reads the record in which the encryption library describes an encrypted LUN, like RM_GetELunInformation() without
 * `host` and `port`.
 *
 * @param lun The name of the LUN, as RM_ListELuns() lists it.
 * @param info Receives the record. Before the call, set `count` to the capacity of `entries`, at least 1.
 */
RM_API RM_STATUS LRM_GetELunInformation(const char* lun, RM_ELunInfo* info);

/**
 * Provisions a LUN of this host, even if `host` is the address of another host: makes it an encrypted LUN.
 *
 * Save the data of the LUN before the call, because the call may erase them. Only the documentation of the encryption
 * library says whether it does.
 *
 * @param lun The name of the LUN, 1 to 127 characters. The encryption library defines the form of these names, and its
 *        documentation describes it. RM_ListELuns() shows the names of LUNs that are already encrypted.
 * @return RM_STATUS_OK if the LUN has been provisioned;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_ProvisionELun(HBA_NAME host, HBA_NAME port, const char* lun);

/**
 * Makes a LUN an encrypted LUN, like RM_ProvisionELun() without `host` and `port`. Save the data of the LUN before the
 * call, because the call may erase them.
 */
RM_API RM_STATUS LRM_ProvisionELun(const char* lun);

/**
 * Makes an encrypted LUN of this host a normal LUN again, even if `host` is the address of another host. This reverses
 * RM_ProvisionELun().
 *
 * Save the data of the LUN before the call, because they may be lost. Only the documentation of the encryption library
 * says whether the call decrypts them.
 *
 * @param lun The name of the LUN, as RM_ListELuns() lists it, 1 to 127 characters.
 * @return RM_STATUS_OK if the LUN is no longer encrypted;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_UnprovisionELun(HBA_NAME host, HBA_NAME port, const char* lun);

/**
 * Makes an encrypted LUN a normal LUN again, like RM_UnprovisionELun() without `host` and `port`. Save the data of the
 * LUN before the call, because they may be lost.
 *
 * @param lun The name of the LUN, as RM_ListELuns() lists it.
 */
RM_API RM_STATUS LRM_UnprovisionELun(const char* lun);

/**
 * Shreds an encrypted LUN of this host, even if `host` is the address of another host. Nobody can read the data of the
 * LUN any more. RM_ListELuns() can still list the LUN.
 *
 * @param lun The name of the LUN, as RM_ListELuns() lists it, 1 to 127 characters.
 * @return RM_STATUS_OK if the LUN has been shredded;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_ShredELun(HBA_NAME host, HBA_NAME port, const char* lun);

/**
 * Makes the data of an encrypted LUN permanently unreadable, like RM_ShredELun() without `host` and `port`.
 *
 * @param lun The name of the LUN, as RM_ListELuns() lists it.
 */
RM_API RM_STATUS LRM_ShredELun(const char* lun);

/**
 * Associates an encrypted LUN with a text.
 *
 * The documentation of the encryption library says which LUNs need such a text, and what the text must contain. Do not
 * use this call without this documentation.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param lun The name of the LUN, as RM_ListELuns() lists it, at most 127 characters. Null or an empty name is
 *        passed on as "no LUN": only the documentation of the encryption library says what this means.
 * @param association The text for the LUN.
 * @return RM_STATUS_OK if the encryption library has accepted the text;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is too long, or `association` is null or empty;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_AssociateELun(HBA_NAME host, HBA_NAME port, const char* lun, const char* association);

/** Associates an encrypted LUN with a text, like RM_AssociateELun() without `host` and `port`. */
RM_API RM_STATUS LRM_AssociateELun(const char* lun, const char* association);

/**
 * Exports the text that RM_AssociateELun() has associated with an encrypted LUN.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param lun The name of the LUN, as RM_ListELuns() lists it, 1 to 127 characters.
 * @param association Despite its name, the destination of the export. The documentation of the encryption library says
 *        how to name it.
 * @return RM_STATUS_OK if the text has been exported;
 *         RM_STATUS_ERROR_PARAM_VALUE if a text is null or empty, or `lun` is too long;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_ExportELunAssociation(HBA_NAME host, HBA_NAME port, const char* lun, const char* association);

/**
 * Exports the text that is associated with an encrypted LUN, like RM_ExportELunAssociation() without `host` and `port`.
 * Despite its name, `association` is the destination of the export.
 */
RM_API RM_STATUS LRM_ExportELunAssociation(const char* lun, const char* association);

/* ---- Migrations of encrypted LUNs ---- */

/**
 * Starts the migration of an encrypted LUN of this host, even if `host` is the address of another host. The call does
 * not wait for its end: RM_GetELunMigrationStatus() reads its state.
 *
 * Only the documentation of the encryption library says what a migration does with the data of the LUN, for example
 * whether it encrypts or decrypts them. Do not use this call without this documentation.
 *
 * @param lun The name of the LUN, as RM_ListELuns() lists it, 1 to 127 characters.
 * @return RM_STATUS_OK if the migration has been started;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_StartELunMigration(HBA_NAME host, HBA_NAME port, const char* lun);

/**
 * Starts the migration of an encrypted LUN, like RM_StartELunMigration() without `host` and `port`. Only the
 * documentation of the encryption library says what a migration does with the data of the LUN. Do not use this call
 * without this documentation.
 *
 * @param lun The name of the LUN, as RM_ListELuns() lists it.
 */
RM_API RM_STATUS LRM_StartELunMigration(const char* lun);

/**
 * Pauses the migration of an encrypted LUN, until you call RM_ResumeELunMigration().
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param lun The name of the LUN, as RM_ListELuns() lists it, 1 to 127 characters.
 * @return RM_STATUS_OK if the migration has been paused;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_PauseELunMigration(HBA_NAME host, HBA_NAME port, const char* lun);

/** Pauses the migration of an encrypted LUN, like RM_PauseELunMigration() without `host` and `port`. */
RM_API RM_STATUS LRM_PauseELunMigration(const char* lun);

/**
 * Continues the migration of an encrypted LUN, which RM_PauseELunMigration() has paused.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param lun The name of the LUN, as RM_ListELuns() lists it, 1 to 127 characters.
 * @return RM_STATUS_OK if the migration has been resumed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_ResumeELunMigration(HBA_NAME host, HBA_NAME port, const char* lun);

/** Continues the migration of an encrypted LUN, like RM_ResumeELunMigration() without `host` and `port`. */
RM_API RM_STATUS LRM_ResumeELunMigration(const char* lun);

/**
 * Stops the migration of an encrypted LUN.
 *
 * To continue the migration later, call RM_PauseELunMigration() instead. Before you stop a migration, read in the
 * documentation whether it can be started again, and whether the data of the LUN can still be read.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param lun The name of the LUN, as RM_ListELuns() lists it, 1 to 127 characters.
 * @return RM_STATUS_OK if the migration has been stopped;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is null, empty or too long;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_StopELunMigration(HBA_NAME host, HBA_NAME port, const char* lun);

/**
 * Stops the migration of an encrypted LUN, like RM_StopELunMigration() without `host` and `port`. Before the call, read
 * in the documentation of the encryption library whether the data of the LUN can still be read afterwards.
 */
RM_API RM_STATUS LRM_StopELunMigration(const char* lun);

/**
 * Lists the migrations of one encrypted LUN, or of all encrypted LUNs. RM_StartELunMigration() starts a migration.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param lun The name of the LUN, at most 127 characters. If it is null or empty, the migrations of all LUNs are
 *        listed.
 * @param count The capacity of `migrations` before the call, at least 1. Receives the number of entries.
 * @param migrations An array that receives the name of the LUN and the state of each migration. The documentation of
 *        the encryption library explains the numbers in the state, for example which of them shows that the migration
 *        has finished.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the array is too small. Repeat the call with an array for `count` entries;
 *         RM_STATUS_ERROR_PARAM_VALUE if `lun` is too long, another pointer is null, or `count` is less than 1;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_GetELunMigrationStatus(HBA_NAME host, HBA_NAME port, const char* lun, int32_t* count,
                                           RM_ELunMigration* migrations);

/**
 * Lists the migrations of one encrypted LUN, or of all encrypted LUNs if `lun` is null or empty, like
 * RM_GetELunMigrationStatus() without `host` and `port`.
 */
RM_API RM_STATUS LRM_GetELunMigrationStatus(const char* lun, int32_t* count, RM_ELunMigration* migrations);

/* ---- Crypto modes ---- */

/**
 * Lists the crypto modes that the encryption library supports. A crypto mode is an encryption algorithm with its
 * settings.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param count The capacity of `modes` before the call, at least 1. Receives the number of entries.
 * @param modes An array that receives the numbers of the modes (see RM_SetCryptoParams()).
 *
 *        The call reports some modes with the number of a similar mode (see RM_GetCryptoParams()).
 *
 *        If the encryption library supports a mode that has no number, the call leaves its entry unchanged. So fill the
 *        array with -1 before the call, and then ignore each entry that is still -1.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the array is too small. Repeat the call with an array for `count` entries;
 *         RM_STATUS_ERROR_PARAM_VALUE if a pointer is null or `count` is less than 1;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_ListCryptoParams(HBA_NAME host, HBA_NAME port, int32_t* count, int32_t* modes);

/**
 * Lists the crypto modes that the encryption library supports, like RM_ListCryptoParams() without `host` and `port`.
 */
RM_API RM_STATUS LRM_ListCryptoParams(int32_t* count, int32_t* modes);

/**
 * Reads the current crypto mode of the encryption library. A crypto mode is an encryption algorithm with its settings.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param mode Receives the number of the mode (see RM_SetCryptoParams()).
 *
 *        The call reports some modes with the number of a similar mode: mode 3 as 1, 4 as 2, 9 as 5, 10 as 6, 11 as 7,
 *        and 12 as 8. So do not save the number to restore the mode later: RM_SetCryptoParams() would select mode 1 for
 *        the number 1, even if the mode was 3.
 * @return RM_STATUS_OK if the mode has been read;
 *         RM_STATUS_ERROR_INTERNAL_CALL if the current mode is none of those that RM_SetCryptoParams() can select.
 *         `mode` is then unchanged;
 *         RM_STATUS_ERROR_PARAM_VALUE if `mode` is null;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_GetCryptoParams(HBA_NAME host, HBA_NAME port, int32_t* mode);

/**
 * Reads the current crypto mode of the encryption library, like RM_GetCryptoParams() without `host` and `port`.
 *
 * @param mode Receives a number from 0 to 12 (see RM_SetCryptoParams()). Some modes are reported with the number of a
 *        similar mode (see RM_GetCryptoParams()).
 */
RM_API RM_STATUS LRM_GetCryptoParams(int32_t* mode);

/**
 * Changes the crypto mode of the encryption library. A crypto mode is an encryption algorithm with its settings.
 *
 * Only the documentation of the encryption library says whether LUNs that are already encrypted keep their mode.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param mode The number of the new mode. The documentation of the encryption library explains the modes, but
 *        identifies them by the codes in this list: 0=0x0, 1=0x10210, 2=0x10220, 3=0x1010210, 4=0x1010220, 5=0x10010,
 *        6=0x10020, 7=0x10120, 8=0x10140, 9=0x2010010, 10=0x2010020, 11=0x2010120, 12=0x2010140.
 * @return RM_STATUS_OK if the mode has been changed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `mode` is more than 12;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_SetCryptoParams(HBA_NAME host, HBA_NAME port, uint32_t mode);

/**
 * Changes the crypto mode of the encryption library, like RM_SetCryptoParams() without `host` and `port`.
 *
 * @param mode A number from 0 to 12. RM_SetCryptoParams() lists the codes by which the documentation of the encryption
 *        library explains the modes. Only this documentation says which mode is usual.
 */
RM_API RM_STATUS LRM_SetCryptoParams(uint32_t mode);

/* ---- Key managers ---- */

/**
 * Lists the names of the key manager clients. Each client connects the encryption library to one kind of key manager,
 * which stores keys.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param count The capacity of `clients` before the call, at least 1. Receives the number of entries.
 * @param clients An array that receives the names.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the array is too small. Repeat the call with an array for `count` entries;
 *         RM_STATUS_ERROR_PARAM_VALUE if a pointer is null or `count` is less than 1;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_ListKeyManagerClients(HBA_NAME host, HBA_NAME port, int32_t* count, RM_KeyManagerName* clients);

/** Lists the names of the key manager clients, like RM_ListKeyManagerClients() without `host` and `port`. */
RM_API RM_STATUS LRM_ListKeyManagerClients(int32_t* count, RM_KeyManagerName* clients);

/**
 * Selects the key manager client that the encryption library uses. Each client connects the encryption library to one
 * kind of key manager, which stores keys.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param client The name of the client, as RM_ListKeyManagerClients() lists it.
 * @return RM_STATUS_OK if the client has been selected;
 *         RM_STATUS_ERROR_PARAM_VALUE if `client` is null or longer than 79 characters;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_SelectKeyManagerClient(HBA_NAME host, HBA_NAME port, const char* client);

/** Selects the key manager client that is used, like RM_SelectKeyManagerClient() without `host` and `port`. */
RM_API RM_STATUS LRM_SelectKeyManagerClient(const char* client);

/**
 * Reads which key manager client is selected (see RM_SelectKeyManagerClient()). A client connects the encryption
 * library to one kind of key manager, which stores keys.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param client Receives the name. The buffer needs RM_KEY_MANAGER_TEXT_SIZE bytes.
 * @return RM_STATUS_OK if the name has been read;
 *         RM_STATUS_ERROR_PARAM_VALUE if `client` is null;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_GetSelectedKeyManagerClient(HBA_NAME host, HBA_NAME port, char* client);

/**
 * Reads which key manager client is selected, like RM_GetSelectedKeyManagerClient() without `host` and `port`. The
 * buffer `client` needs RM_KEY_MANAGER_TEXT_SIZE bytes.
 */
RM_API RM_STATUS LRM_GetSelectedKeyManagerClient(char* client);

/**
 * Reads the version of the key manager, which stores the keys of encrypted LUNs.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param version Receives the version as text. The buffer needs RM_KEY_MANAGER_TEXT_SIZE bytes.
 * @return RM_STATUS_OK if the version has been read;
 *         RM_STATUS_ERROR_PARAM_VALUE if `version` is null;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_GetKeyManagerVersion(HBA_NAME host, HBA_NAME port, char* version);

/**
 * Reads the version of the key manager, like RM_GetKeyManagerVersion() without `host` and `port`. The buffer `version`
 * needs RM_KEY_MANAGER_TEXT_SIZE bytes.
 */
RM_API RM_STATUS LRM_GetKeyManagerVersion(char* version);

/**
 * Configures the key manager client that RM_SelectKeyManagerClient() has selected. A client connects the encryption
 * library to a key manager, which stores keys.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param parameters The settings of the client, in the format that the documentation of the encryption library
 *        describes.
 * @return RM_STATUS_OK if the client has been configured;
 *         RM_STATUS_ERROR_PARAM_VALUE if `parameters` is null or empty;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_ConfigureKeyManagerClient(HBA_NAME host, HBA_NAME port, const char* parameters);

/** Configures the selected key manager client, like RM_ConfigureKeyManagerClient() without `host` and `port`. */
RM_API RM_STATUS LRM_ConfigureKeyManagerClient(const char* parameters);

/**
 * Writes to a file the parameters of the key manager client that is selected (see RM_SelectKeyManagerClient()). A
 * client connects the encryption library to a key manager, which stores keys.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param file The path of the file. Pass the whole path, because the encryption library decides what a name without a
 *        directory means. It also decides what becomes of a file that already exists.
 * @return RM_STATUS_OK if the file has been written;
 *         RM_STATUS_ERROR_PARAM_VALUE if `file` is null or empty;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_GetKeyManagerClientParamsFile(HBA_NAME host, HBA_NAME port, const char* file);

/**
 * Writes the parameters of the selected key manager client to a file, like RM_GetKeyManagerClientParamsFile() without
 * `host` and `port`.
 *
 * @param file The whole path of the file. The encryption library decides what becomes of a file that already exists.
 */
RM_API RM_STATUS LRM_GetKeyManagerClientParamsFile(const char* file);

/**
 * Initializes the key manager client that RM_SelectKeyManagerClient() has selected. A client connects the encryption
 * library to a key manager, which stores keys.
 *
 * The documentation of the encryption library says when a client must be initialized, and whether you must configure it
 * first with RM_ConfigureKeyManagerClient().
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @return RM_STATUS_OK if the client has been initialized;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_InitializeKeyManagerClient(HBA_NAME host, HBA_NAME port);

/** Initializes the selected key manager client, like RM_InitializeKeyManagerClient() without `host` and `port`. */
RM_API RM_STATUS LRM_InitializeKeyManagerClient(void);

/* ---- Policies and keys ---- */

/**
 * Applies an encryption policy: a set of rules that says what is encrypted, and how.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param policy The policy, in the format that the documentation of the encryption library describes.
 * @return RM_STATUS_OK if the policy has been applied;
 *         RM_STATUS_ERROR_PARAM_VALUE if `policy` is null or empty;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_ApplyPolicy(HBA_NAME host, HBA_NAME port, const char* policy);

/** Applies an encryption policy, like RM_ApplyPolicy() without `host` and `port`. */
RM_API RM_STATUS LRM_ApplyPolicy(const char* policy);

/**
 * Writes the current encryption policies to a file.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param file The path of the file. Pass the whole path, because the encryption library decides what a name without a
 *        directory means. It also decides what becomes of a file that already exists.
 * @return RM_STATUS_OK if the file has been written;
 *         RM_STATUS_ERROR_PARAM_VALUE if `file` is null or empty;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_GetPolicyFile(HBA_NAME host, HBA_NAME port, const char* file);

/**
 * Writes the current encryption policies to a file, like RM_GetPolicyFile() without `host` and `port`.
 *
 * @param file The whole path of the file. The encryption library decides what becomes of a file that already exists.
 */
RM_API RM_STATUS LRM_GetPolicyFile(const char* file);

/**
 * Creates a key with which the encryption library can encrypt LUNs. The key manager stores the key (see
 * RM_SelectKeyManagerClient()).
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param bits The length of the key in bits: 128, 256 or 512. Only the documentation of the encryption library says
 *        which length a crypto mode needs.
 * @param name Receives the name of the new key. The buffer needs RM_SERVER_KEY_NAME_SIZE bytes.
 * @return RM_STATUS_OK if the key has been created;
 *         RM_STATUS_ERROR_PARAM_VALUE if `bits` has another value or `name` is null;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_CreateServerKey(HBA_NAME host, HBA_NAME port, int32_t bits, char* name);

/**
 * Creates a key with which LUNs can be encrypted, like RM_CreateServerKey() without `host` and `port`.
 *
 * @param bits The length of the key in bits: 128, 256 or 512.
 * @param name Receives the name of the new key. The buffer needs RM_SERVER_KEY_NAME_SIZE bytes.
 */
RM_API RM_STATUS LRM_CreateServerKey(int32_t bits, char* name);

/**
 * Installs keys that were created elsewhere, so that the encryption library can encrypt LUNs with them.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param keys The keys, in the format that the documentation of the encryption library describes.
 * @return RM_STATUS_OK if the keys have been installed;
 *         RM_STATUS_ERROR_PARAM_VALUE if `keys` is null or empty;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_InstallServerKeys(HBA_NAME host, HBA_NAME port, const char* keys);

/** Installs keys that were created elsewhere, like RM_InstallServerKeys() without `host` and `port`. */
RM_API RM_STATUS LRM_InstallServerKeys(const char* keys);

/**
 * Lists the names of the keys with which the encryption library can encrypt LUNs. The key manager stores these keys.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param count The capacity of `keys` before the call, at least 1. Receives the number of entries.
 * @param keys An array that receives the names.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the array is too small. Repeat the call with an array for `count` entries;
 *         RM_STATUS_ERROR_PARAM_VALUE if a pointer is null or `count` is less than 1;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_ListServerKeys(HBA_NAME host, HBA_NAME port, int32_t* count, RM_ServerKey* keys);

/** Lists the names of the keys for encrypted LUNs, like RM_ListServerKeys() without `host` and `port`. */
RM_API RM_STATUS LRM_ListServerKeys(int32_t* count, RM_ServerKey* keys);

/**
 * Lists the attributes of a key with which the encryption library can encrypt LUNs.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param key The name of the key, as RM_ListServerKeys() lists it, 1 to 1023 characters.
 * @param count The capacity of `attributes` before the call, at least 1. Receives the number of entries.
 * @param attributes An array that receives the names and the values of the attributes.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the array is too small. Repeat the call with an array for `count` entries;
 *         RM_STATUS_ERROR_PARAM_VALUE if `key` is null, empty or too long, another pointer is null, or `count` is less
 *         than 1;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_ListServerKeyAttributes(HBA_NAME host, HBA_NAME port, const char* key, int32_t* count,
                                            RM_ServerKeyAttribute* attributes);

/** Lists the attributes of a key for encrypted LUNs, like RM_ListServerKeyAttributes() without `host` and `port`. */
RM_API RM_STATUS LRM_ListServerKeyAttributes(const char* key, int32_t* count, RM_ServerKeyAttribute* attributes);

/* ---- The encryption library ---- */

/**
 * Reads how the encryption library (RizSec) describes itself.
 *
 * @param host Has no effect, like `port`. The call always concerns this host.
 * @param text Receives a text that describes the encryption library. The buffer needs RM_RIZSEC_INFO_TEXT_SIZE bytes.
 * @param info Receives three numbers. Ignore them, unless the documentation of the encryption library explains them.
 * @return RM_STATUS_OK if the description has been read;
 *         RM_STATUS_ERROR_PARAM_VALUE if `text` or `info` is null;
 *         or another code if the encryption library fails or is not loaded (see RmEncryption.h).
 */
RM_API RM_STATUS RM_GetRizSecInfo(HBA_NAME host, HBA_NAME port, char* text, RM_RizSecInfo* info);

/**
 * Reads how the encryption library (RizSec) describes itself, like RM_GetRizSecInfo() without `host` and `port`.
 *
 * @param text Receives a text that describes the encryption library. The buffer needs RM_RIZSEC_INFO_TEXT_SIZE bytes.
 * @param info Receives three numbers, which only the documentation of the encryption library explains.
 */
RM_API RM_STATUS LRM_GetRizSecInfo(char* text, RM_RizSecInfo* info);

/* The functions above that pass arguments to the encryption library: name, arguments, and declarations of the
 * arguments. This library generates inner functions from the table. Programs do not need it. */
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
