#include "rmapi/config/lunencryption/Encryption.h"

#include <algorithm>
#include <memory>
#include <optional>

#include "common/Bytes.h"
#include "common/FreeMemory.h"
#include "common/Log.h"
#include "rmapi/config/lunencryption/RizSecLibrary.h"

// ---- One call

// What keeps a call from the library. A list may be asked for again after it had too little room.
template <typename Function>
static RM_STATUS obstacle(const RizSecEntry<Function>& entry, bool hasGoodArguments, bool isList)
{
    const int32_t last = gLastRizSecStatus;
    if (last != RIZSEC_OK && !(isList && last == RIZSEC_MORE_DATA))
        return RM_STATUS(last);
    if (!entry.function)
        return RM_STATUS_ERROR_RIZSEC_MODULE;
    return hasGoodArguments ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_VALUE;
}

template <typename Function>
static int32_t enter(const RizSecEntry<Function>& entry, auto... arguments)
{
    trace(TRACE_ENCRYPTION_MGMT, "Calling %s: ", entry.name);
    const int32_t status = entry.function(arguments...);
    if (tracing(TRACE_ENCRYPTION_MGMT))
        rm_fprintf(LogFp, "eStatus=%d", status);
    gLastRizSecStatus = status;
    return status;
}

template <typename Function>
static RM_STATUS call(const RizSecEntry<Function>& entry, bool hasGoodArguments, auto... arguments)
{
    if (const RM_STATUS refused = obstacle(entry, hasGoodArguments, false))
        return refused;
    return enter(entry, arguments...) == RIZSEC_OK ? RM_STATUS_OK : RM_STATUS_ERROR_RIZSEC;
}

// ---- Lists

// count: the room, then how many entries there are to take, or to make room for.
static RM_STATUS judgeList(int32_t status, int32_t told, int32_t& count)
{
    if (status == RIZSEC_OK) {
        count = std::clamp(told, 0, count);
        return RM_STATUS_OK;
    }
    count = status == RIZSEC_MORE_DATA ? std::max(told, 0) : 0;
    return status == RIZSEC_MORE_DATA ? RM_STATUS_ERROR_MORE_DATA : RM_STATUS_ERROR_RIZSEC;
}

template <typename Record>
static auto allocate(size_t count, size_t size)
{
    return std::unique_ptr<Record, FreeMemory>(static_cast<Record*>(calloc(count, size)));
}

// The subject, if there is one, goes before the count and the library's list.
template <typename Function, typename To, typename From>
static RM_STATUS list(const RizSecEntry<Function>& entry, bool hasGoodSubject, int32_t* count, To* entries,
                      void (*take)(To& to, const From& from), auto... subject)
{
    if (const RM_STATUS refused = obstacle(entry, hasGoodSubject && count && entries && *count > 0, true))
        return refused;
    const auto found = allocate<From>(size_t(*count), sizeof(From));
    if (!found)
        return RM_STATUS_ERROR_MEMORY;
    int32_t told = *count;
    const int32_t answer = enter(entry, subject..., &told, found.get());
    const RM_STATUS status = judgeList(answer, told, *count);
    for (int32_t i = 0; status == RM_STATUS_OK && i < *count; ++i)
        take(entries[i], found.get()[i]);
    return status;
}

// ---- Texts

static bool isGiven(const char* text)
{
    return text && *text;
}

// None for a name that is not given, or too long: a part of it might name something else.
template <typename Record>
static std::optional<Record> named(const char* name)
{
    Record record{};
    if (!isGiven(name) || strnlen(name, sizeof record.text) == sizeof record.text)
        return std::nullopt;
    record.length = uint32_t(strlen(name));
    memcpy(record.text, name, record.length);
    return record;
}

template <typename Record>
static const Record* orNull(const std::optional<Record>& record)
{
    return record ? &*record : nullptr;
}

template <size_t SIZE>
static std::string_view textOf(const RizSecText<SIZE>& from)
{
    return {from.text, std::min<size_t>(from.length, SIZE)};
}

// Into a buffer that has room for it.
static void handOut(char* to, std::string_view text)
{
    to[text.copy(to, text.size())] = '\0';
}

template <size_t SIZE>
static void handOut(char* to, const char (&field)[SIZE])
{
    handOut(to, std::string_view(field, strnlen(field, SIZE - 1)));
}

static RM_STATUS passText(const RizSecEntry<int32_t(const char*)>& entry, const char* text)
{
    return call(entry, isGiven(text), text);
}

// ---- Adapters

static void takeAdapter(RM_EAdapter& to, const RizSecAdapterEntry& from)
{
    copyText(to.name, textOf(from.adapter.name));
    to.value = from.value;
    copyText(to.text, from.text);
}

RM_STATUS CRM_ListEAdapters(int32_t* count, RM_EAdapter* adapters)
{
    return list(pRizSec_ListEAdapters, true, count, adapters, takeAdapter);
}

RM_STATUS CRM_SetSoftwareEncryption(const char* adapter, int32_t on)
{
    const auto name = named<decltype(RizSecAdapter::name)>(adapter);
    RizSecAdapter record{};
    if (name)
        record.name = *name;
    const bool isName = name || (adapter && !*adapter);
    return call(pRizSec_SetSoftwareEncryption, isName && (on == 0 || on == 1), &record, on);
}

// ---- LUNs

static RM_STATUS passLun(const RizSecEntry<int32_t(const RizSecELun*)>& entry, const char* name)
{
    const auto lun = named<RizSecELun>(name);
    return call(entry, lun.has_value(), orNull(lun));
}

static void takeLun(RM_ELunName& to, const RizSecELun& from)
{
    copyText(to, textOf(from));
}

RM_STATUS CRM_ListELuns(int32_t* count, RM_ELunName* luns)
{
    return list(pRizSec_ListAvailableELuns, true, count, luns, takeLun);
}

static void takeLunInfo(RM_ELunInfo& to, const RizSecELunInfo& from)
{
    to.value = from.value;
    copyText(to.text, from.text);
    std::ranges::copy(from.values, to.values);
    for (uint32_t i = 0; i < to.count; ++i) {
        std::ranges::copy(from.entries[i].values, to.entries[i].values);
        takeLun(to.entries[i].name, from.entries[i].lun);
    }
}

RM_STATUS CRM_GetELunInformation(const char* name, RM_ELunInfo* info)
{
    constexpr size_t ENTRY = sizeof(RizSecELunEntry), HEAD = (sizeof(RizSecELunInfo) + ENTRY - 1) / ENTRY;
    const auto lun = named<RizSecELun>(name);
    int32_t count = info ? int32_t(info->count) : 0;
    if (const RM_STATUS refused = obstacle(pRizSec_GetELunInformation, lun && count > 0, true))
        return refused;
    const auto found = allocate<RizSecELunInfo>(HEAD + size_t(count), ENTRY);
    if (!found)
        return RM_STATUS_ERROR_MEMORY;
    found->count = count;
    const int32_t answer = enter(pRizSec_GetELunInformation, &*lun, found.get());
    const RM_STATUS status = judgeList(answer, found->count, count);
    info->count = uint32_t(count);
    if (status == RM_STATUS_OK)
        takeLunInfo(*info, *found);
    return status;
}

RM_STATUS CRM_ProvisionELun(const char* lun)
{
    return passLun(pRizSec_ProvisionELun, lun);
}

RM_STATUS CRM_UnprovisionELun(const char* lun)
{
    return passLun(pRizSec_UnprovisionELun, lun);
}

RM_STATUS CRM_ShredELun(const char* lun)
{
    return passLun(pRizSec_ShredELun, lun);
}

RM_STATUS CRM_AssociateELun(const char* name, const char* association)
{
    const auto lun = named<RizSecELun>(name);
    return call(pRizSec_AssociateELun, (lun || !isGiven(name)) && isGiven(association), association, orNull(lun));
}

RM_STATUS CRM_ExportELunAssociation(const char* name, const char* association)
{
    const auto lun = named<RizSecELun>(name);
    return call(pRizSec_ExportELunAssociation, lun && isGiven(association), orNull(lun), association);
}

// ---- Migrations

RM_STATUS CRM_StartELunMigration(const char* lun)
{
    return passLun(pRizSec_StartELunMigration, lun);
}

RM_STATUS CRM_PauseELunMigration(const char* lun)
{
    return passLun(pRizSec_PauseELunMigration, lun);
}

RM_STATUS CRM_ResumeELunMigration(const char* lun)
{
    return passLun(pRizSec_ResumeELunMigration, lun);
}

RM_STATUS CRM_StopELunMigration(const char* lun)
{
    return passLun(pRizSec_StopELunMigration, lun);
}

static void takeMigration(RM_ELunMigration& to, const RizSecMigration& from)
{
    takeLun(to.name, from.lun);
    std::ranges::copy(from.firstValues, to.firstValues);
    std::ranges::copy(from.wideValues, to.wideValues);
    std::ranges::copy(from.lastValues, to.lastValues);
    std::ranges::copy(from.packed, to.packed);
}

RM_STATUS CRM_GetELunMigrationStatus(const char* name, int32_t* count, RM_ELunMigration* migrations)
{
    const auto lun = named<RizSecELun>(name);
    return list(pRizSec_ListELunMigrationStatus, lun || !isGiven(name), count, migrations, takeMigration, orNull(lun));
}

// ---- Crypto modes

// The library's value of each mode.
constexpr uint32_t CryptoModeTable[] = {0x0,     0x10210, 0x10220,   0x1010210, 0x1010220, 0x10010,  0x10020,
                                        0x10120, 0x10140, 0x2010010, 0x2010020, 0x2010120, 0x2010140};

static std::optional<int32_t> modeOf(uint32_t value)
{
    constexpr uint32_t COMPARED = 0xFFFFFF;
    const auto* found =
        std::ranges::find(CryptoModeTable, value & COMPARED, [](uint32_t each) { return each & COMPARED; });
    return found == std::end(CryptoModeTable) ? std::nullopt : std::optional(int32_t(found - CryptoModeTable));
}

static void takeMode(int32_t& to, const uint32_t& from)
{
    if (const auto mode = modeOf(from))
        to = *mode;
}

RM_STATUS CRM_ListCryptoParams(int32_t* count, int32_t* modes)
{
    return list(pRizSec_ListSupportedCryptoParameters, true, count, modes, takeMode);
}

RM_STATUS CRM_GetCryptoParams(int32_t* mode)
{
    uint32_t value = 0;
    if (const RM_STATUS failed = call(pRizSec_GetCurrentCryptoParameters, mode, &value))
        return failed;
    takeMode(*mode, value);
    return modeOf(value) ? RM_STATUS_OK : RM_STATUS_ERROR_INTERNAL_CALL;
}

RM_STATUS CRM_SetCryptoParams(uint32_t mode)
{
    const bool isMode = mode < std::size(CryptoModeTable);
    return call(pRizSec_SetCryptoParameters, isMode, isMode ? CryptoModeTable[mode] : 0);
}

// ---- Key managers

static void takeClient(RM_KeyManagerName& to, const RizSecClientName& from)
{
    copyText(to, from.text);
}

RM_STATUS CRM_ListKeyManagerClients(int32_t* count, RM_KeyManagerName* clients)
{
    return list(pRizSec_ListKeyManagerClients, true, count, clients, takeClient);
}

RM_STATUS CRM_SelectKeyManagerClient(const char* client)
{
    RizSecClientName name{};
    const bool fits = client && strnlen(client, sizeof name.text) < sizeof name.text;
    if (fits)
        copyText(name.text, client);
    return call(pRizSec_ChooseKeyManagerClient, fits, name);
}

static RM_STATUS readClientText(const RizSecEntry<int32_t(RizSecClientName*)>& entry, char* text)
{
    RizSecClientName found{};
    const RM_STATUS status = call(entry, text, &found);
    if (status == RM_STATUS_OK)
        handOut(text, found.text);
    return status;
}

RM_STATUS CRM_GetSelectedKeyManagerClient(char* client)
{
    return readClientText(pRizSec_GetSelectedKeyManagerClient, client);
}

RM_STATUS CRM_GetKeyManagerVersion(char* version)
{
    return readClientText(pRizSec_GetKeyManagerVersion, version);
}

RM_STATUS CRM_ConfigureKeyManagerClient(const char* parameters)
{
    return passText(pRizSec_ConfigureKeyManagerClient, parameters);
}

RM_STATUS CRM_GetKeyManagerClientParamsFile(const char* file)
{
    return passText(pRizSec_GetKeyManagerClientParameters, file);
}

RM_STATUS CRM_InitializeKeyManagerClient()
{
    return call(pRizSec_InitializeKeyManagerClient, true);
}

// ---- Policies and keys

RM_STATUS CRM_ApplyPolicy(const char* policy)
{
    return passText(pRizSec_ApplyPolicies, policy);
}

RM_STATUS CRM_GetPolicyFile(const char* file)
{
    return passText(pRizSec_ListCurrentPolicies, file);
}

RM_STATUS CRM_CreateServerKey(int32_t bits, char* name)
{
    RizSecKey key{};
    const RM_STATUS status = call(pRizSec_CreateKey, name && (bits == 128 || bits == 256 || bits == 512), &key, bits);
    if (status == RM_STATUS_OK)
        handOut(name, textOf(key));
    return status;
}

RM_STATUS CRM_InstallServerKeys(const char* keys)
{
    return passText(pRizSec_InstallKey, keys);
}

static void takeKey(RM_ServerKey& to, const RizSecKey& from)
{
    copyText(to.name, textOf(from));
}

RM_STATUS CRM_ListServerKeys(int32_t* count, RM_ServerKey* keys)
{
    return list(pRizSec_ListKeys, true, count, keys, takeKey);
}

static void takeAttribute(RM_ServerKeyAttribute& to, const RizSecKeyAttribute& from)
{
    copyText(to.name, textOf(from.name));
    copyText(to.value, textOf(from.value));
}

RM_STATUS CRM_ListServerKeyAttributes(const char* name, int32_t* count, RM_ServerKeyAttribute* attributes)
{
    const auto key = named<RizSecKey>(name);
    return list(pRizSec_ListKeyAttributes, key.has_value(), count, attributes, takeAttribute, orNull(key));
}

// ---- The library

RM_STATUS CRM_GetRizSecInfo(char* text, RM_RizSecInfo* info)
{
    RizSecInfo found{};
    if (const RM_STATUS failed = call(pRizSec_GetInfo, text && info, &found))
        return failed;
    handOut(text, found.text);
    *info = found.words;
    return RM_STATUS_OK;
}
