// Declares the records and the functions of the external library that manages the encryption of LUNs. Also declares the
// variable that contains the status of the last call.
#pragma once

#include <atomic>

#include "RmEncryption.h"

// ---- Records

// A text and its length in bytes. The text needs no null character at its end.
template <size_t SIZE>
struct RizSecText {
    uint32_t length;
    char text[SIZE];
};
using RizSecELun = RizSecText<128>;
using RizSecKey = RizSecText<1024>;

struct RizSecAdapter {
    uint32_t unused;
    RizSecText<1024> name;
};

struct RizSecAdapterEntry {
    RizSecAdapter adapter;
    uint32_t value;
    char text[512];
};

struct RizSecKeyAttribute {
    RizSecText<64> name;
    RizSecText<448> value;
};

struct RizSecClientName {
    char text[RM_KEY_MANAGER_TEXT_SIZE];
};

struct RizSecELunEntry {
    uint64_t values[2];
    RizSecELun lun;
    uint32_t unused;
};

struct RizSecELunInfo {
    uint32_t value;
    char text[256];
    uint32_t values[8];
    int32_t count;
    RizSecELunEntry entries[];
};

struct RizSecMigration {
    RizSecELun lun;
    uint32_t firstValues[2];
    uint32_t unused;
    uint64_t wideValues[2];
    uint32_t lastValues[2];
    RM_PackedValue packed[2];
};

struct RizSecInfo {
    RM_RizSecInfo numbers;
    char text[RM_RIZSEC_INFO_TEXT_SIZE];
};

static_assert(sizeof(RizSecAdapter) == 1032 && sizeof(RizSecAdapterEntry) == 1548 && sizeof(RizSecELun) == 132 &&
              sizeof(RizSecKey) == 1028 && sizeof(RizSecKeyAttribute) == 520 && sizeof(RizSecELunEntry) == 152 &&
              offsetof(RizSecELunInfo, entries) == 296 && sizeof(RizSecMigration) == 184);

// ---- Status codes

// The status codes that our code distinguishes. All other status codes of the encryption library are other failures,
// which are all treated alike.
enum RizSecStatus : int32_t {
    RIZSEC_OK = 0,
    RIZSEC_START_FAILED = -10016,  // the library could not be initialized
    RIZSEC_MORE_DATA = -10017,     // the caller's buffer is too small for a list
};

// The status of the last call. After a failure, no function is called until the library is loaded again (see
// checkEncryptionCallIsPossible() in Encryption.cpp).
extern std::atomic<int32_t> gLastRizSecStatus;

// ---- Functions
//
// Each row contains the prefix, the name and the type of a function. The first function really has the prefix
// "RIzSec_", with a capital I.

// clang-format off
#define RIZSEC_FUNCTIONS(X) \
    X(RIzSec_, ApplyPolicies,                 int32_t(const char*)) \
    X(RizSec_, AssociateELun,                 int32_t(const char*, const RizSecELun*)) \
    X(RizSec_, ChooseKeyManagerClient,        int32_t(RizSecClientName)) \
    X(RizSec_, ConfigureKeyManagerClient,     int32_t(const char*)) \
    X(RizSec_, CreateKey,                     int32_t(RizSecKey*, int32_t)) \
    X(RizSec_, ExportELunAssociation,         int32_t(const RizSecELun*, const char*)) \
    X(RizSec_, GetCurrentCryptoParameters,    int32_t(uint32_t*)) \
    X(RizSec_, GetELunInformation,            int32_t(const RizSecELun*, RizSecELunInfo*)) \
    X(RizSec_, GetELunStatus,                 int32_t(const RizSecELun*, void*)) \
    X(RizSec_, GetErrorString,                const char*(int32_t)) \
    X(RizSec_, GetInfo,                       int32_t(RizSecInfo*)) \
    X(RizSec_, GetKeyManagerClientParameters, int32_t(const char*)) \
    X(RizSec_, GetKeyManagerVersion,          int32_t(RizSecClientName*)) \
    X(RizSec_, GetSelectedKeyManagerClient,   int32_t(RizSecClientName*)) \
    X(RizSec_, InitializeKeyManagerClient,    int32_t()) \
    X(RizSec_, InstallKey,                    int32_t(const char*)) \
    X(RizSec_, LibraryClose,                  int32_t()) \
    X(RizSec_, LibraryInitialize,             int32_t()) \
    X(RizSec_, ListAvailableELuns,            int32_t(int32_t*, RizSecELun*)) \
    X(RizSec_, ListCurrentPolicies,           int32_t(const char*)) \
    X(RizSec_, ListEAdapters,                 int32_t(int32_t*, RizSecAdapterEntry*)) \
    X(RizSec_, ListELunMigrationStatus,       int32_t(const RizSecELun*, int32_t*, RizSecMigration*)) \
    X(RizSec_, ListKeyAttributes,             int32_t(const RizSecKey*, int32_t*, RizSecKeyAttribute*)) \
    X(RizSec_, ListKeyManagerClients,         int32_t(int32_t*, RizSecClientName*)) \
    X(RizSec_, ListKeys,                      int32_t(int32_t*, RizSecKey*)) \
    X(RizSec_, ListSupportedCryptoParameters, int32_t(int32_t*, uint32_t*)) \
    X(RizSec_, PauseELunMigration,            int32_t(const RizSecELun*)) \
    X(RizSec_, ProvisionELun,                 int32_t(const RizSecELun*)) \
    X(RizSec_, ResumeELunMigration,           int32_t(const RizSecELun*)) \
    X(RizSec_, SetCryptoParameters,           int32_t(uint32_t)) \
    X(RizSec_, SetSoftwareEncryption,         int32_t(const RizSecAdapter*, int32_t)) \
    X(RizSec_, ShredELun,                     int32_t(const RizSecELun*)) \
    X(RizSec_, StartELunMigration,            int32_t(const RizSecELun*)) \
    X(RizSec_, StopELunMigration,             int32_t(const RizSecELun*)) \
    X(RizSec_, UnprovisionELun,               int32_t(const RizSecELun*))
// clang-format on

template <typename Function>
struct RizSecEntry {
    const char* name;
    Function* function = nullptr;  // null if the library is not loaded, or does not have this function
};

#define RIZSEC_DEFINE(prefix, name, type) inline RizSecEntry<type> pRizSec_##name{#prefix #name};
RIZSEC_FUNCTIONS(RIZSEC_DEFINE)
#undef RIZSEC_DEFINE
