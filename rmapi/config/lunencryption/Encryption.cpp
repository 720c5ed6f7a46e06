#include "rmapi/config/lunencryption/Encryption.h"

#include <algorithm>
#include <memory>
#include <optional>

#include "common/Bytes.h"
#include "common/FreeMemory.h"
#include "common/Log.h"
#include "rmapi/config/lunencryption/RizSecLibrary.h"

// ---- Calls

enum class FunctionKind { ReturnsList, ReturnsNoList };

// After a failure, all calls are refused with the status of this failure, until the library is loaded again (see
// RmEncryption.h). If a list was too long for the caller's buffer, functions that return a list can still be called.
template <typename Function>
static RM_STATUS checkEncryptionCallIsPossible(const RizSecEntry<Function>& entry, bool hasValidArguments,
                                               FunctionKind kind)
{
    const int32_t lastStatus = gLastRizSecStatus;
    const bool canReadListAgain = kind == FunctionKind::ReturnsList && lastStatus == RIZSEC_MORE_DATA;
    if (lastStatus != RIZSEC_OK && !canReadListAgain)
        return RM_STATUS(lastStatus);
    if (!entry.function)
        return RM_STATUS_ERROR_RIZSEC_MODULE;
    return hasValidArguments ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_VALUE;
}

// Calls a function of the encryption library, and stores its status in gLastRizSecStatus.
template <typename Function>
static int32_t callEncryptionLibrary(const RizSecEntry<Function>& entry, auto... arguments)
{
    trace(TRACE_ENCRYPTION_MGMT, "Calling %s: ", entry.name);
    const int32_t status = entry.function(arguments...);
    if (isTracing(TRACE_ENCRYPTION_MGMT))
        rm_fprintf(LogFp, "eStatus=%d", status);
    gLastRizSecStatus = status;
    return status;
}

// Calls a function of the encryption library that does not return a list. See checkEncryptionCallIsPossible() for the
// reasons why a call is refused.
template <typename Function>
static RM_STATUS callEncryptionLibraryIfPossible(const RizSecEntry<Function>& entry, bool hasValidArguments,
                                                 auto... arguments)
{
    if (const RM_STATUS failed = checkEncryptionCallIsPossible(entry, hasValidArguments, FunctionKind::ReturnsNoList))
        return failed;
    return callEncryptionLibrary(entry, arguments...) == RIZSEC_OK ? RM_STATUS_OK : RM_STATUS_ERROR_RIZSEC;
}

// ---- Lists

// Converts the status of a library function that returns a list. Changes `count` from the capacity of the caller's
// buffer to the number of entries, or to the necessary capacity for RM_STATUS_ERROR_MORE_DATA.
static RM_STATUS convertStatusAndSetCount(int32_t status, int32_t reportedCount, int32_t& count)
{
    if (status == RIZSEC_OK) {
        count = std::clamp(reportedCount, 0, count);
        return RM_STATUS_OK;
    }
    count = status == RIZSEC_MORE_DATA ? std::max(reportedCount, 0) : 0;
    return status == RIZSEC_MORE_DATA ? RM_STATUS_ERROR_MORE_DATA : RM_STATUS_ERROR_RIZSEC;
}

// Allocates memory that is filled with zeros. It can contain several records, or one record with a list behind it.
template <typename Record>
static auto allocateZeroed(size_t count, size_t size)
{
    return std::unique_ptr<Record, FreeMemory>(static_cast<Record*>(calloc(count, size)));
}

constexpr bool NO_INPUT_TO_CHECK = true;  // for functions that have only output arguments

// Calls a library function that returns a list, and copies its entries to the caller's buffer. `input` is the argument
// before the count and the list, for example the name of a LUN. Check this argument first, and pass the result as
// isInputValid. convertStatusAndSetCount() explains `count`.
template <typename Function, typename To, typename From>
static RM_STATUS callEncryptionLibraryAndCopyList(const RizSecEntry<Function>& entry, bool isInputValid, int32_t* count,
                                                  To* entries, void (*copyEntry)(To& to, const From& from),
                                                  auto... input)
{
    const bool hasValidArguments = isInputValid && count && entries && *count > 0;
    if (const RM_STATUS failed = checkEncryptionCallIsPossible(entry, hasValidArguments, FunctionKind::ReturnsList))
        return failed;
    const auto found = allocateZeroed<From>(size_t(*count), sizeof(From));
    if (!found)
        return RM_STATUS_ERROR_MEMORY;
    int32_t reportedCount = *count;
    const int32_t libraryStatus = callEncryptionLibrary(entry, input..., &reportedCount, found.get());
    const RM_STATUS status = convertStatusAndSetCount(libraryStatus, reportedCount, *count);
    for (int32_t i = 0; status == RM_STATUS_OK && i < *count; ++i)
        copyEntry(entries[i], found.get()[i]);
    return status;
}

// ---- Texts

static bool hasText(const char* text)
{
    return text && *text;
}

// Returns no value if the name is missing or too long. A long name is not shortened, because the result could be the
// name of a different LUN or key.
template <typename Record>
static std::optional<Record> convertNameForEncryptionLibrary(const char* name)
{
    Record record{};
    if (!hasText(name) || strnlen(name, sizeof record.text) == sizeof record.text)
        return std::nullopt;
    record.length = uint32_t(strlen(name));
    memcpy(record.text, name, record.length);
    return record;
}

template <typename Record>
static const Record* getPointerOrNull(const std::optional<Record>& record)
{
    return record ? &*record : nullptr;
}

template <size_t SIZE>
static std::string_view getText(const RizSecText<SIZE>& from)
{
    return {from.text, std::min<size_t>(from.length, SIZE)};
}

// Copies a text into the caller's buffer. RmEncryption.h requires that this buffer is large enough for every text.
static void copyTextToCallerBuffer(char* to, std::string_view text)
{
    to[text.copy(to, text.size())] = '\0';
}

template <size_t SIZE>
static void copyTextToCallerBuffer(char* to, const char (&field)[SIZE])
{
    copyTextToCallerBuffer(to, std::string_view(field, strnlen(field, SIZE - 1)));
}

// Calls a function of the encryption library whose only parameter is a text.
static RM_STATUS callEncryptionLibraryWithText(const RizSecEntry<int32_t(const char*)>& entry, const char* text)
{
    return callEncryptionLibraryIfPossible(entry, hasText(text), text);
}

// ---- Adapters

static void copyEncryptionAdapterToCaller(RM_EAdapter& to, const RizSecAdapterEntry& from)
{
    copyText(to.name, getText(from.adapter.name));
    to.value = from.value;
    copyText(to.text, from.text);
}

RM_STATUS CRM_ListEAdapters(int32_t* count, RM_EAdapter* adapters)
{
    return callEncryptionLibraryAndCopyList(pRizSec_ListEAdapters, NO_INPUT_TO_CHECK, count, adapters,
                                            copyEncryptionAdapterToCaller);
}

RM_STATUS CRM_SetSoftwareEncryption(const char* adapter, int32_t on)
{
    const auto name = convertNameForEncryptionLibrary<decltype(RizSecAdapter::name)>(adapter);
    RizSecAdapter record{};
    if (name)
        record.name = *name;
    // convertNameForEncryptionLibrary() returns no value for an empty name. But this function accepts an empty name:
    // the encryption library defines what it means.
    const bool isValidName = name || (adapter && !*adapter);
    const bool hasValidArguments = isValidName && (on == 0 || on == 1);
    return callEncryptionLibraryIfPossible(pRizSec_SetSoftwareEncryption, hasValidArguments, &record, on);
}

// ---- LUNs

// Calls a library function whose only parameter is a LUN.
static RM_STATUS callEncryptionLibraryWithLun(const RizSecEntry<int32_t(const RizSecELun*)>& entry, const char* name)
{
    const auto lun = convertNameForEncryptionLibrary<RizSecELun>(name);
    return callEncryptionLibraryIfPossible(entry, lun.has_value(), getPointerOrNull(lun));
}

static void copyLunName(RM_ELunName& to, const RizSecELun& from)
{
    copyText(to, getText(from));
}

RM_STATUS CRM_ListELuns(int32_t* count, RM_ELunName* luns)
{
    return callEncryptionLibraryAndCopyList(pRizSec_ListAvailableELuns, NO_INPUT_TO_CHECK, count, luns, copyLunName);
}

// Copies the information about a LUN to the caller's record. `to.count` must already contain the number of entries.
// Only the documentation of the encryption library explains the values.
static void copyLunInfoToCaller(RM_ELunInfo& to, const RizSecELunInfo& from)
{
    to.value = from.value;
    copyText(to.text, from.text);
    std::ranges::copy(from.values, to.values);
    for (uint32_t i = 0; i < to.count; ++i) {
        std::ranges::copy(from.entries[i].values, to.entries[i].values);
        copyLunName(to.entries[i].name, from.entries[i].lun);
    }
}

RM_STATUS CRM_GetELunInformation(const char* lunName, RM_ELunInfo* info)
{
    // The library returns a header and a list of entries in one block. calloc() allocates only whole entries, so the
    // size of the header is converted into a number of entries.
    constexpr size_t ENTRY_SIZE = sizeof(RizSecELunEntry);
    constexpr size_t HEADER_ENTRIES = (sizeof(RizSecELunInfo) + ENTRY_SIZE - 1) / ENTRY_SIZE;
    const auto lun = convertNameForEncryptionLibrary<RizSecELun>(lunName);
    int32_t count = info ? int32_t(info->count) : 0;
    const bool hasValidArguments = lun && count > 0;
    if (const RM_STATUS failed =
            checkEncryptionCallIsPossible(pRizSec_GetELunInformation, hasValidArguments, FunctionKind::ReturnsList))
        return failed;
    const auto found = allocateZeroed<RizSecELunInfo>(HEADER_ENTRIES + size_t(count), ENTRY_SIZE);
    if (!found)
        return RM_STATUS_ERROR_MEMORY;
    found->count = count;  // the capacity; the library replaces it by the number of entries
    const int32_t libraryStatus = callEncryptionLibrary(pRizSec_GetELunInformation, &*lun, found.get());
    const RM_STATUS status = convertStatusAndSetCount(libraryStatus, found->count, count);
    info->count = uint32_t(count);  // if the list is too long, this is the necessary capacity
    if (status == RM_STATUS_OK)
        copyLunInfoToCaller(*info, *found);
    return status;
}

RM_STATUS CRM_ProvisionELun(const char* lun)
{
    return callEncryptionLibraryWithLun(pRizSec_ProvisionELun, lun);
}

RM_STATUS CRM_UnprovisionELun(const char* lun)
{
    return callEncryptionLibraryWithLun(pRizSec_UnprovisionELun, lun);
}

RM_STATUS CRM_ShredELun(const char* lun)
{
    return callEncryptionLibraryWithLun(pRizSec_ShredELun, lun);
}

// Associates the LUN `lunName` with the text `association`. If `lunName` is null or empty, the encryption library
// receives a null pointer instead of a LUN, and decides what this means.
RM_STATUS CRM_AssociateELun(const char* lunName, const char* association)
{
    const auto lun = convertNameForEncryptionLibrary<RizSecELun>(lunName);
    const bool isValidLun = lun || !hasText(lunName);
    const bool hasValidArguments = isValidLun && hasText(association);
    return callEncryptionLibraryIfPossible(pRizSec_AssociateELun, hasValidArguments, association,
                                           getPointerOrNull(lun));
}

RM_STATUS CRM_ExportELunAssociation(const char* lunName, const char* association)
{
    const auto lun = convertNameForEncryptionLibrary<RizSecELun>(lunName);
    const bool hasValidArguments = lun && hasText(association);
    return callEncryptionLibraryIfPossible(pRizSec_ExportELunAssociation, hasValidArguments, getPointerOrNull(lun),
                                           association);
}

// ---- Migrations

RM_STATUS CRM_StartELunMigration(const char* lun)
{
    return callEncryptionLibraryWithLun(pRizSec_StartELunMigration, lun);
}

RM_STATUS CRM_PauseELunMigration(const char* lun)
{
    return callEncryptionLibraryWithLun(pRizSec_PauseELunMigration, lun);
}

RM_STATUS CRM_ResumeELunMigration(const char* lun)
{
    return callEncryptionLibraryWithLun(pRizSec_ResumeELunMigration, lun);
}

RM_STATUS CRM_StopELunMigration(const char* lun)
{
    return callEncryptionLibraryWithLun(pRizSec_StopELunMigration, lun);
}

// Copies the state of a migration. Only the documentation of the encryption library explains the numbers.
static void copyLunMigrationStateToCaller(RM_ELunMigration& to, const RizSecMigration& from)
{
    copyLunName(to.name, from.lun);
    std::ranges::copy(from.firstValues, to.firstValues);
    std::ranges::copy(from.wideValues, to.wideValues);
    std::ranges::copy(from.lastValues, to.lastValues);
    std::ranges::copy(from.packed, to.packed);
}

RM_STATUS CRM_GetELunMigrationStatus(const char* lunName, int32_t* count, RM_ELunMigration* migrations)
{
    const auto lun = convertNameForEncryptionLibrary<RizSecELun>(lunName);
    // Without a name, the library receives a null pointer, and lists the migrations of all LUNs.
    const bool isLunValid = lun || !hasText(lunName);
    return callEncryptionLibraryAndCopyList(pRizSec_ListELunMigrationStatus, isLunValid, count, migrations,
                                            copyLunMigrationStateToCaller, getPointerOrNull(lun));
}

// ---- Crypto modes

// The encryption library identifies a crypto mode by one of these values. The callers of this file identify it by the
// index of the value.
constexpr uint32_t CryptoModeTable[] = {0x0,     0x10210, 0x10220,   0x1010210, 0x1010220, 0x10010,  0x10020,
                                        0x10120, 0x10140, 0x2010010, 0x2010020, 0x2010120, 0x2010140};

// For an unknown reason, only the low 24 bits are compared. So some modes are reported as a different mode, for example
// mode 3 as mode 1. RM_ListCryptoParams() documents this.
static std::optional<int32_t> findCryptoModeByLibraryValue(uint32_t value)
{
    constexpr uint32_t COMPARED_BITS = 0xFFFFFF;
    const auto* found =
        std::ranges::find(CryptoModeTable, value & COMPARED_BITS, [](uint32_t each) { return each & COMPARED_BITS; });
    return found == std::end(CryptoModeTable) ? std::nullopt : std::optional(int32_t(found - CryptoModeTable));
}

// Like findCryptoModeByLibraryValue(), but writes the mode to `to`. If the value is unknown, `to` does not change.
static void copyCryptoModeToCaller(int32_t& to, const uint32_t& from)
{
    if (const auto mode = findCryptoModeByLibraryValue(from))
        to = *mode;
}

RM_STATUS CRM_ListCryptoParams(int32_t* count, int32_t* modes)
{
    return callEncryptionLibraryAndCopyList(pRizSec_ListSupportedCryptoParameters, NO_INPUT_TO_CHECK, count, modes,
                                            copyCryptoModeToCaller);
}

RM_STATUS CRM_GetCryptoParams(int32_t* mode)
{
    const bool hasValidArguments = mode != nullptr;
    uint32_t value = 0;
    if (const RM_STATUS failed =
            callEncryptionLibraryIfPossible(pRizSec_GetCurrentCryptoParameters, hasValidArguments, &value))
        return failed;
    const std::optional<int32_t> found = findCryptoModeByLibraryValue(value);
    if (!found)
        return RM_STATUS_ERROR_INTERNAL_CALL;
    *mode = *found;
    return RM_STATUS_OK;
}

RM_STATUS CRM_SetCryptoParams(uint32_t mode)
{
    const bool isMode = mode < std::size(CryptoModeTable);
    return callEncryptionLibraryIfPossible(pRizSec_SetCryptoParameters, isMode, isMode ? CryptoModeTable[mode] : 0);
}

// ---- Key managers

static void copyKeyManagerClientName(RM_KeyManagerName& to, const RizSecClientName& from)
{
    copyText(to, from.text);
}

RM_STATUS CRM_ListKeyManagerClients(int32_t* count, RM_KeyManagerName* clients)
{
    return callEncryptionLibraryAndCopyList(pRizSec_ListKeyManagerClients, NO_INPUT_TO_CHECK, count, clients,
                                            copyKeyManagerClientName);
}

RM_STATUS CRM_SelectKeyManagerClient(const char* client)
{
    RizSecClientName name{};
    const bool isValidName = client && strnlen(client, sizeof name.text) < sizeof name.text;
    if (isValidName)
        copyText(name.text, client);
    // If the name is missing or too long, this only returns a failure, and does not call the library.
    return callEncryptionLibraryIfPossible(pRizSec_ChooseKeyManagerClient, isValidName, name);
}

// Calls a library function that returns a text about the key manager, and copies this text to the caller's buffer.
static RM_STATUS readKeyManagerText(const RizSecEntry<int32_t(RizSecClientName*)>& entry, char* text)
{
    RizSecClientName found{};
    const RM_STATUS status = callEncryptionLibraryIfPossible(entry, text != nullptr, &found);
    if (status == RM_STATUS_OK)
        copyTextToCallerBuffer(text, found.text);
    return status;
}

RM_STATUS CRM_GetSelectedKeyManagerClient(char* client)
{
    return readKeyManagerText(pRizSec_GetSelectedKeyManagerClient, client);
}

RM_STATUS CRM_GetKeyManagerVersion(char* version)
{
    return readKeyManagerText(pRizSec_GetKeyManagerVersion, version);
}

RM_STATUS CRM_ConfigureKeyManagerClient(const char* parameters)
{
    return callEncryptionLibraryWithText(pRizSec_ConfigureKeyManagerClient, parameters);
}

// Writes the parameters of the selected client to `file`.
RM_STATUS CRM_GetKeyManagerClientParamsFile(const char* file)
{
    return callEncryptionLibraryWithText(pRizSec_GetKeyManagerClientParameters, file);
}

RM_STATUS CRM_InitializeKeyManagerClient()
{
    constexpr bool HAS_VALID_ARGUMENTS = true;  // the function has no arguments
    return callEncryptionLibraryIfPossible(pRizSec_InitializeKeyManagerClient, HAS_VALID_ARGUMENTS);
}

// ---- Policies and keys

RM_STATUS CRM_ApplyPolicy(const char* policy)
{
    return callEncryptionLibraryWithText(pRizSec_ApplyPolicies, policy);
}

// Writes the current policies to `file`.
RM_STATUS CRM_GetPolicyFile(const char* file)
{
    return callEncryptionLibraryWithText(pRizSec_ListCurrentPolicies, file);
}

RM_STATUS CRM_CreateServerKey(int32_t bits, char* name)
{
    RizSecKey key{};
    const bool hasValidArguments = name && (bits == 128 || bits == 256 || bits == 512);
    const RM_STATUS status = callEncryptionLibraryIfPossible(pRizSec_CreateKey, hasValidArguments, &key, bits);
    if (status == RM_STATUS_OK)
        copyTextToCallerBuffer(name, getText(key));
    return status;
}

RM_STATUS CRM_InstallServerKeys(const char* keys)
{
    return callEncryptionLibraryWithText(pRizSec_InstallKey, keys);
}

static void copyServerKeyName(RM_ServerKey& to, const RizSecKey& from)
{
    copyText(to.name, getText(from));
}

RM_STATUS CRM_ListServerKeys(int32_t* count, RM_ServerKey* keys)
{
    return callEncryptionLibraryAndCopyList(pRizSec_ListKeys, NO_INPUT_TO_CHECK, count, keys, copyServerKeyName);
}

static void copyKeyAttributeToCaller(RM_ServerKeyAttribute& to, const RizSecKeyAttribute& from)
{
    copyText(to.name, getText(from.name));
    copyText(to.value, getText(from.value));
}

RM_STATUS CRM_ListServerKeyAttributes(const char* name, int32_t* count, RM_ServerKeyAttribute* attributes)
{
    const auto key = convertNameForEncryptionLibrary<RizSecKey>(name);
    const bool isKeyValid = key.has_value();
    return callEncryptionLibraryAndCopyList(pRizSec_ListKeyAttributes, isKeyValid, count, attributes,
                                            copyKeyAttributeToCaller, getPointerOrNull(key));
}

// ---- The library

// Reads how the encryption library describes itself: a text, and three numbers that only its documentation explains.
RM_STATUS CRM_GetRizSecInfo(char* text, RM_RizSecInfo* info)
{
    const bool hasValidArguments = text && info;
    RizSecInfo found{};
    if (const RM_STATUS failed = callEncryptionLibraryIfPossible(pRizSec_GetInfo, hasValidArguments, &found))
        return failed;
    copyTextToCallerBuffer(text, found.text);
    *info = found.numbers;
    return RM_STATUS_OK;
}
