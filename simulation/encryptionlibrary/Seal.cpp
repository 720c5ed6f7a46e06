// Records are written out by their offsets: nothing of how the product lays them out is used.
#include "simulation/encryptionlibrary/Seal.h"

#include <algorithm>
#include <fstream>
#include <mutex>

#include "common/Bytes.h"

#define ENTRY extern "C" __attribute__((visibility("default")))

using namespace seal;

enum Status : int32_t { DONE = 0, UNKNOWN = -10001, NO_FILE = -10002, WRONG_STATE = -10003, MORE_DATA = -10017 };

static State state;
static std::mutex lock;

ENTRY State* Seal_GetState()
{
    return &state;
}

// What every entry point does around its own work.
static int32_t run(auto work, const char* entry = __builtin_FUNCTION())
{
    const std::lock_guard guard(lock);
    ++state.calls;
    const auto failure = state.failures.find(strchr(entry, '_') + 1);
    if (failure != state.failures.end())
        return failure->second;
    if constexpr (std::is_void_v<decltype(work())>)
        return work(), DONE;
    else
        return work();
}

// ---- Fields

// A length, and the text behind it.
static std::string nameAt(const uint8_t* field)
{
    return {reinterpret_cast<const char*>(field + 4), loadLe<uint32_t>(field)};
}

static void putText(uint8_t* field, size_t width, const std::string& text)
{
    memset(field, state.fillsFields ? 'x' : 0, width);
    memcpy(field, text.data(), std::min(text.size(), width));
}

// Only its length tells where it ends.
static void putName(uint8_t* field, size_t width, const std::string& name)
{
    storeLe(field, state.fillsFields ? UINT32_MAX : uint32_t(name.size()));
    memset(field + 4, 'x', width);
    memcpy(field + 4, name.data(), std::min(name.size(), width));
}

// Numbers that nobody looks at. All differ, so that none can be taken for another: each byte is its own offset.
static void putOffsets(uint8_t* record, size_t begin, size_t end)
{
    for (size_t offset = begin; offset < end; ++offset)
        record[offset] = uint8_t(offset);
}

static int32_t putList(void* count, uint8_t* list, size_t entrySize, const auto& all, auto put)
{
    const bool fits = int32_t(all.size()) <= loadLe<int32_t>(count);
    storeLe(count, int32_t(all.size()) + (fits ? state.extraCount : 0));
    if (!fits)
        return MORE_DATA;
    for (const auto& each : all) {
        put(list, each);
        list += entrySize;
    }
    return DONE;
}

static int32_t writeFile(const char* path, const std::string& text)
{
    return std::ofstream(path) << text << std::flush ? DONE : NO_FILE;
}

// ---- The library

ENTRY int32_t RizSec_LibraryInitialize()
{
    return run([] {});
}

ENTRY int32_t RizSec_LibraryClose()
{
    return run([] { state.isClientStarted = false; });
}

ENTRY const char* RizSec_GetErrorString(int32_t status)
{
    return status == DONE        ? "Done"
           : status == UNKNOWN   ? "No such object"
           : status == MORE_DATA ? "More data"
                                 : "Failed";
}

ENTRY int32_t RizSec_GetInfo(uint8_t* info)
{
    return run([&] {
        putOffsets(info, 0, 12);
        putText(info + 12, 268, "Simulated encryption");
    });
}

// ---- Adapters

ENTRY int32_t RizSec_ListEAdapters(int32_t* count, uint8_t* list)
{
    return run([&] {
        return putList(count, list, 1548, state.adapters, [](uint8_t* entry, const auto& adapter) {
            putName(entry + 4, 1024, adapter.first);
            storeLe(entry + 1032, uint32_t(adapter.second));
            putText(entry + 1036, 512, "Adapter " + adapter.first);
        });
    });
}

ENTRY int32_t RizSec_SetSoftwareEncryption(const uint8_t* adapter, int32_t on)
{
    return run([&] {
        const auto found = state.adapters.find(nameAt(adapter + 4));
        if (found == state.adapters.end())
            return UNKNOWN;
        found->second = on;
        return DONE;
    });
}

// ---- LUNs

static int32_t withLun(const uint8_t* record, auto work, const char* entry = __builtin_FUNCTION())
{
    const auto onLun = [&]() -> int32_t {
        const auto found = state.luns.find(nameAt(record));
        return found == state.luns.end() ? int32_t{UNKNOWN} : int32_t{work(found->second)};
    };
    return run(onLun, entry);
}

ENTRY int32_t RizSec_ProvisionELun(const uint8_t* lun)
{
    return run([&] { return state.luns.try_emplace(nameAt(lun)).second ? DONE : WRONG_STATE; });
}

ENTRY int32_t RizSec_UnprovisionELun(const uint8_t* lun)
{
    return run([&] { return state.luns.erase(nameAt(lun)) ? DONE : UNKNOWN; });
}

ENTRY int32_t RizSec_ShredELun(const uint8_t* record)
{
    return withLun(record, [](Lun& lun) { return lun.isShredded = true, DONE; });
}

// Without a LUN the association names a new one.
ENTRY int32_t RizSec_AssociateELun(const char* association, const uint8_t* record)
{
    if (!record)
        return run([&] { state.luns[association].association = association; });
    return withLun(record, [&](Lun& lun) { return lun.association = association, DONE; });
}

ENTRY int32_t RizSec_ExportELunAssociation(const uint8_t* record, const char* file)
{
    return withLun(record, [&](Lun& lun) { return writeFile(file, lun.association); });
}

ENTRY int32_t RizSec_GetELunStatus(const uint8_t* record, uint32_t* status)
{
    return withLun(record, [&](Lun& lun) { return *status = lun.migration, DONE; });
}

// Each LUN has two parts.
ENTRY int32_t RizSec_GetELunInformation(const uint8_t* record, uint8_t* info)
{
    return withLun(record, [&](Lun& lun) {
        putOffsets(info, 0, 292);
        putText(info + 4, 256, lun.association);
        const std::vector parts = {nameAt(record) + "a", nameAt(record) + "b"};
        return putList(info + 292, info + 296, 152, parts, [](uint8_t* entry, const std::string& part) {
            putOffsets(entry, 0, 16);
            putName(entry + 16, 128, part);
        });
    });
}

ENTRY int32_t RizSec_ListAvailableELuns(int32_t* count, uint8_t* list)
{
    return run([&] {
        return putList(count, list, 132, state.luns,
                       [](uint8_t* entry, const auto& lun) { putName(entry, 128, lun.first); });
    });
}

// ---- Migrations

static int32_t migrate(const uint8_t* record, std::initializer_list<Migration> from, Migration to,
                       const char* entry = __builtin_FUNCTION())
{
    const auto change = [&](Lun& lun) {
        if (!std::ranges::count(from, lun.migration))
            return WRONG_STATE;
        lun.migration = to;
        return DONE;
    };
    return withLun(record, change, entry);
}

ENTRY int32_t RizSec_StartELunMigration(const uint8_t* lun)
{
    return migrate(lun, {NONE, STOPPED}, RUNNING);
}

ENTRY int32_t RizSec_PauseELunMigration(const uint8_t* lun)
{
    return migrate(lun, {RUNNING}, PAUSED);
}

ENTRY int32_t RizSec_ResumeELunMigration(const uint8_t* lun)
{
    return migrate(lun, {PAUSED}, RUNNING);
}

ENTRY int32_t RizSec_StopELunMigration(const uint8_t* lun)
{
    return migrate(lun, {RUNNING, PAUSED}, STOPPED);
}

// The first number of an entry is its state.
ENTRY int32_t RizSec_ListELunMigrationStatus(const uint8_t* record, int32_t* count, uint8_t* list)
{
    return run([&] {
        auto migrating = state.luns;
        std::erase_if(migrating, [&](const auto& lun) {
            return lun.second.migration == NONE || (record && lun.first != nameAt(record));
        });
        return putList(count, list, 184, migrating, [](uint8_t* entry, const auto& lun) {
            putName(entry, 128, lun.first);
            storeLe(entry + 132, lun.second.migration);
            putOffsets(entry, 136, 184);
        });
    });
}

// ---- Crypto modes

ENTRY int32_t RizSec_ListSupportedCryptoParameters(int32_t* count, uint8_t* list)
{
    return run([&] { return putList(count, list, 4, state.modes, storeLe<uint32_t>); });
}

ENTRY int32_t RizSec_GetCurrentCryptoParameters(uint32_t* mode)
{
    return run([&] { *mode = state.mode; });
}

ENTRY int32_t RizSec_SetCryptoParameters(uint32_t mode)
{
    return run([&] { state.mode = mode; });
}

// ---- Key managers

struct ClientName {
    char text[80];
};

ENTRY int32_t RizSec_ListKeyManagerClients(int32_t* count, uint8_t* list)
{
    return run([&] {
        return putList(count, list, 80, state.clients,
                       [](uint8_t* entry, const std::string& client) { putText(entry, 80, client); });
    });
}

ENTRY int32_t RizSec_ChooseKeyManagerClient(ClientName name)
{
    return run([&] { state.client = name.text; });
}

ENTRY int32_t RizSec_GetSelectedKeyManagerClient(uint8_t* name)
{
    return run([&] { putText(name, 80, state.client); });
}

ENTRY int32_t RizSec_GetKeyManagerVersion(uint8_t* version)
{
    return run([&] { putText(version, 80, state.client + " 2.1"); });
}

ENTRY int32_t RizSec_ConfigureKeyManagerClient(const char* parameters)
{
    return run([&] { state.parameters = parameters; });
}

ENTRY int32_t RizSec_GetKeyManagerClientParameters(const char* file)
{
    return run([&] { return writeFile(file, state.parameters); });
}

ENTRY int32_t RizSec_InitializeKeyManagerClient()
{
    return run([] { state.isClientStarted = true; });
}

// ---- Policies and keys

ENTRY int32_t RIzSec_ApplyPolicies(const char* policy)
{
    return run([&] { state.policy = policy; });
}

ENTRY int32_t RizSec_ListCurrentPolicies(const char* file)
{
    return run([&] { return writeFile(file, state.policy); });
}

ENTRY int32_t RizSec_CreateKey(uint8_t* key, int32_t bits)
{
    return run([&] {
        const std::string name = "key" + std::to_string(state.keys.size());
        state.keys[name] = bits;
        putName(key, 1024, name);
    });
}

ENTRY int32_t RizSec_InstallKey(const char* name)
{
    return run([&] { state.keys[name] = 256; });
}

ENTRY int32_t RizSec_ListKeys(int32_t* count, uint8_t* list)
{
    return run([&] {
        return putList(count, list, 1028, state.keys,
                       [](uint8_t* entry, const auto& key) { putName(entry, 1024, key.first); });
    });
}

ENTRY int32_t RizSec_ListKeyAttributes(const uint8_t* key, int32_t* count, uint8_t* list)
{
    return run([&]() -> int32_t {
        const auto found = state.keys.find(nameAt(key));
        if (found == state.keys.end())
            return UNKNOWN;
        const std::map<std::string, std::string> all = {{"bits", std::to_string(found->second)},
                                                        {"owner", state.client}};
        return putList(count, list, 520, all, [](uint8_t* entry, const auto& attribute) {
            putName(entry, 64, attribute.first);
            putName(entry + 68, 448, attribute.second);
        });
    });
}
