// The records of this library are written with offsets in bytes. The product's structures are not used here: if they
// were, tests could not find a mistake in them.
#include "simulation/encryptionlibrary/Seal.h"

#include <algorithm>
#include <fstream>
#include <mutex>

#include "common/Bytes.h"

#define ENTRY extern "C" __attribute__((visibility("default")))

using namespace seal;

// Results of the library's functions.
enum Status : int32_t { DONE = 0, UNKNOWN_OBJECT = -10001, NO_FILE = -10002, WRONG_STATE = -10003, MORE_DATA = -10017 };

static State state;
static std::mutex lock;

ENTRY State* Seal_GetState()
{
    return &state;
}

// Runs the work of an exported function with the state locked, and counts the call. If a test has set a failure for
// this function, returns the failure instead.
static int32_t runCall(auto work, const char* entry = __builtin_FUNCTION())
{
    const std::lock_guard guard(lock);
    ++state.calls;
    const auto failure = state.failures.find(strchr(entry, '_') + 1);
    if (failure != state.failures.end())
        return failure->second;
    if constexpr (std::is_void_v<decltype(work())>) {
        work();
        return DONE;
    } else {
        return work();
    }
}

// ---- Fields

// Reads a name. The field begins with the length of the name.
static std::string readName(const uint8_t* field)
{
    return {reinterpret_cast<const char*>(field + 4), loadLe<uint32_t>(field)};
}

static void putText(uint8_t* field, size_t width, const std::string& text)
{
    memset(field, state.fillsFields ? 'x' : 0, width);
    memcpy(field, text.data(), std::min(text.size(), width));
}

// Writes the length of the name, and then the name without a terminating zero.
static void putName(uint8_t* field, size_t width, const std::string& name)
{
    storeLe(field, state.fillsFields ? UINT32_MAX : uint32_t(name.size()));
    memset(field + 4, 'x', width);
    memcpy(field + 4, name.data(), std::min(name.size(), width));
}

// Fills numbers that the library only reports. The value of each byte is its offset, so that a test notices if a
// program confuses two numbers.
static void putOffsets(uint8_t* record, size_t begin, size_t end)
{
    for (size_t offset = begin; offset < end; ++offset)
        record[offset] = uint8_t(offset);
}

// Writes all entries into the caller's list. On entry, count is the capacity of the list; on return, it is the number
// of entries. Returns MORE_DATA, and writes no entry, if the list is too small.
static int32_t putList(void* count, uint8_t* list, size_t entrySize, const auto& all, auto put)
{
    const bool fits = int32_t(all.size()) <= loadLe<int32_t>(count);
    storeLe(count, int32_t(all.size()) + (fits ? state.extraCount : 0));
    if (!fits)
        return MORE_DATA;
    for (const auto& item : all) {
        put(list, item);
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
    return runCall([] {});
}

ENTRY int32_t RizSec_LibraryClose()
{
    return runCall([] { state.isClientStarted = false; });
}

ENTRY const char* RizSec_GetErrorString(int32_t status)
{
    return status == DONE             ? "Done"
           : status == UNKNOWN_OBJECT ? "No such object"
           : status == MORE_DATA      ? "More data"
                                      : "Failed";
}

ENTRY int32_t RizSec_GetInfo(uint8_t* info)
{
    return runCall([&] {
        putOffsets(info, 0, 12);
        putText(info + 12, 268, "Simulated encryption");
    });
}

// ---- Adapters

ENTRY int32_t RizSec_ListEAdapters(int32_t* count, uint8_t* list)
{
    return runCall([&] {
        return putList(count, list, 1548, state.adapters, [](uint8_t* entry, const auto& adapter) {
            putName(entry + 4, 1024, adapter.first);
            storeLe(entry + 1032, uint32_t(adapter.second));
            putText(entry + 1036, 512, "Adapter " + adapter.first);
        });
    });
}

ENTRY int32_t RizSec_SetSoftwareEncryption(const uint8_t* adapter, int32_t on)
{
    return runCall([&] {
        const auto found = state.adapters.find(readName(adapter + 4));
        if (found == state.adapters.end())
            return UNKNOWN_OBJECT;
        found->second = on;
        return DONE;
    });
}

// ---- LUNs

// Runs work(lun) for the LUN that the record names. Returns UNKNOWN_OBJECT if there is no such LUN.
static int32_t runOnLun(const uint8_t* record, auto work, const char* entry = __builtin_FUNCTION())
{
    const auto findAndWork = [&]() -> int32_t {
        const auto found = state.luns.find(readName(record));
        return found == state.luns.end() ? int32_t{UNKNOWN_OBJECT} : int32_t{work(found->second)};
    };
    return runCall(findAndWork, entry);
}

ENTRY int32_t RizSec_ProvisionELun(const uint8_t* lun)
{
    return runCall([&] { return state.luns.try_emplace(readName(lun)).second ? DONE : WRONG_STATE; });
}

ENTRY int32_t RizSec_UnprovisionELun(const uint8_t* lun)
{
    return runCall([&] { return state.luns.erase(readName(lun)) ? DONE : UNKNOWN_OBJECT; });
}

ENTRY int32_t RizSec_ShredELun(const uint8_t* record)
{
    return runOnLun(record, [](Lun& lun) {
        lun.isShredded = true;
        return DONE;
    });
}

// If the caller passes no LUN, a new LUN with the name of the association is created.
ENTRY int32_t RizSec_AssociateELun(const char* association, const uint8_t* record)
{
    if (!record)
        return runCall([&] { state.luns[association].association = association; });
    return runOnLun(record, [&](Lun& lun) {
        lun.association = association;
        return DONE;
    });
}

ENTRY int32_t RizSec_ExportELunAssociation(const uint8_t* record, const char* file)
{
    return runOnLun(record, [&](Lun& lun) { return writeFile(file, lun.association); });
}

ENTRY int32_t RizSec_GetELunStatus(const uint8_t* record, uint32_t* status)
{
    return runOnLun(record, [&](Lun& lun) {
        *status = lun.migration;
        return DONE;
    });
}

// Reports the association of the LUN, and a list of its two parts.
ENTRY int32_t RizSec_GetELunInformation(const uint8_t* record, uint8_t* info)
{
    return runOnLun(record, [&](Lun& lun) {
        putOffsets(info, 0, 292);
        putText(info + 4, 256, lun.association);
        const std::vector parts = {readName(record) + "a", readName(record) + "b"};
        return putList(info + 292, info + 296, 152, parts, [](uint8_t* entry, const std::string& part) {
            putOffsets(entry, 0, 16);
            putName(entry + 16, 128, part);
        });
    });
}

ENTRY int32_t RizSec_ListAvailableELuns(int32_t* count, uint8_t* list)
{
    return runCall([&] {
        return putList(count, list, 132, state.luns,
                       [](uint8_t* entry, const auto& lun) { putName(entry, 128, lun.first); });
    });
}

// ---- Migrations

// Changes the state of a migration. Returns WRONG_STATE if the current state is not in the list.
static int32_t changeMigration(const uint8_t* record, std::initializer_list<Migration> allowedStates,
                               Migration newState, const char* entry = __builtin_FUNCTION())
{
    const auto change = [&](Lun& lun) {
        if (!std::ranges::count(allowedStates, lun.migration))
            return WRONG_STATE;
        lun.migration = newState;
        return DONE;
    };
    return runOnLun(record, change, entry);
}

ENTRY int32_t RizSec_StartELunMigration(const uint8_t* lun)
{
    return changeMigration(lun, {NONE, STOPPED}, RUNNING);
}

ENTRY int32_t RizSec_PauseELunMigration(const uint8_t* lun)
{
    return changeMigration(lun, {RUNNING}, PAUSED);
}

ENTRY int32_t RizSec_ResumeELunMigration(const uint8_t* lun)
{
    return changeMigration(lun, {PAUSED}, RUNNING);
}

ENTRY int32_t RizSec_StopELunMigration(const uint8_t* lun)
{
    return changeMigration(lun, {RUNNING, PAUSED}, STOPPED);
}

// Lists the migrations of all LUNs, or only that of the given LUN.
ENTRY int32_t RizSec_ListELunMigrationStatus(const uint8_t* record, int32_t* count, uint8_t* list)
{
    return runCall([&] {
        auto migrating = state.luns;
        std::erase_if(migrating, [&](const auto& lun) {
            return lun.second.migration == NONE || (record && lun.first != readName(record));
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
    return runCall([&] { return putList(count, list, 4, state.modes, storeLe<uint32_t>); });
}

ENTRY int32_t RizSec_GetCurrentCryptoParameters(uint32_t* mode)
{
    return runCall([&] { *mode = state.mode; });
}

ENTRY int32_t RizSec_SetCryptoParameters(uint32_t mode)
{
    return runCall([&] { state.mode = mode; });
}

// ---- Key managers

struct ClientName {
    char text[80];
};

ENTRY int32_t RizSec_ListKeyManagerClients(int32_t* count, uint8_t* list)
{
    return runCall([&] {
        return putList(count, list, 80, state.clients,
                       [](uint8_t* entry, const std::string& client) { putText(entry, 80, client); });
    });
}

ENTRY int32_t RizSec_ChooseKeyManagerClient(ClientName name)
{
    return runCall([&] { state.client = name.text; });
}

ENTRY int32_t RizSec_GetSelectedKeyManagerClient(uint8_t* name)
{
    return runCall([&] { putText(name, 80, state.client); });
}

ENTRY int32_t RizSec_GetKeyManagerVersion(uint8_t* version)
{
    return runCall([&] { putText(version, 80, state.client + " 2.1"); });
}

ENTRY int32_t RizSec_ConfigureKeyManagerClient(const char* parameters)
{
    return runCall([&] { state.parameters = parameters; });
}

ENTRY int32_t RizSec_GetKeyManagerClientParameters(const char* file)
{
    return runCall([&] { return writeFile(file, state.parameters); });
}

ENTRY int32_t RizSec_InitializeKeyManagerClient()
{
    return runCall([] { state.isClientStarted = true; });
}

// ---- Policies and keys

ENTRY int32_t RIzSec_ApplyPolicies(const char* policy)
{
    return runCall([&] { state.policy = policy; });
}

ENTRY int32_t RizSec_ListCurrentPolicies(const char* file)
{
    return runCall([&] { return writeFile(file, state.policy); });
}

ENTRY int32_t RizSec_CreateKey(uint8_t* key, int32_t bits)
{
    return runCall([&] {
        const std::string name = "key" + std::to_string(state.keys.size());
        state.keys[name] = bits;
        putName(key, 1024, name);
    });
}

ENTRY int32_t RizSec_InstallKey(const char* name)
{
    return runCall([&] { state.keys[name] = 256; });
}

ENTRY int32_t RizSec_ListKeys(int32_t* count, uint8_t* list)
{
    return runCall([&] {
        return putList(count, list, 1028, state.keys,
                       [](uint8_t* entry, const auto& key) { putName(entry, 1024, key.first); });
    });
}

ENTRY int32_t RizSec_ListKeyAttributes(const uint8_t* key, int32_t* count, uint8_t* list)
{
    return runCall([&]() -> int32_t {
        const auto found = state.keys.find(readName(key));
        if (found == state.keys.end())
            return UNKNOWN_OBJECT;
        const std::map<std::string, std::string> all = {{"bits", std::to_string(found->second)},
                                                        {"owner", state.client}};
        return putList(count, list, 520, all, [](uint8_t* entry, const auto& attribute) {
            putName(entry, 64, attribute.first);
            putName(entry + 68, 448, attribute.second);
        });
    });
}
