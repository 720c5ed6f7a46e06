// The functions of this library write the fields of a record at byte offsets, and do not use the structures of the
// product. So tests can find mistakes in these structures.
#include "simulation/encryptionlibrary/Seal.h"

#include <algorithm>
#include <fstream>
#include <mutex>

#include "common/Bytes.h"

#define ENTRY extern "C" __attribute__((visibility("default")))

using namespace seal;

enum Status : int32_t { DONE = 0, UNKNOWN_OBJECT = -10001, NO_FILE = -10002, WRONG_STATE = -10003, MORE_DATA = -10017 };

static State state;
static std::mutex lock;

ENTRY State* Seal_GetSimulationState()
{
    return &state;
}

// Runs `work` with the state locked, and returns its result, or DONE if `work` returns nothing. If a test has set a
// failure for the calling function (`exportedFunction`), returns this failure instead.
static int32_t runCallOrSimulateFault(auto work, const char* exportedFunction = __builtin_FUNCTION())
{
    const std::lock_guard guard(lock);
    ++state.calls;
    const char* nameWithoutPrefix = strchr(exportedFunction, '_') + 1;
    const auto failure = state.failures.find(nameWithoutPrefix);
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

// The field of a name begins with the length of the name, a number of 4 bytes. The name has no terminating zero.
static constexpr size_t NAME_LENGTH_SIZE = 4;
// How much space the fields have for different names, in bytes.
static constexpr size_t LUN_NAME_WIDTH = 128, ADAPTER_NAME_WIDTH = 1024, KEY_NAME_WIDTH = 1024;

static std::string readName(const uint8_t* field)
{
    return {reinterpret_cast<const char*>(field + NAME_LENGTH_SIZE), loadLe<uint32_t>(field)};
}

static void putText(uint8_t* field, size_t width, const std::string& text)
{
    // A test can request a text without a terminating zero.
    memset(field, state.returnsDamagedTexts ? 'x' : 0, width);
    memcpy(field, text.data(), std::min(text.size(), width));
}

// Writes the length of a name, and then the name, into a field. `width` is the space for the name, in bytes.
static void putName(uint8_t* field, size_t width, const std::string& name)
{
    // A test can request a length that is much too large.
    storeLe(field, state.returnsDamagedTexts ? UINT32_MAX : uint32_t(name.size()));
    // The bytes after the name are not zero. So a test fails if a program ignores the length, and searches for a
    // terminating zero.
    memset(field + NAME_LENGTH_SIZE, 'x', width);
    memcpy(field + NAME_LENGTH_SIZE, name.data(), std::min(name.size(), width));
}

// Writes invented values for all numbers between two offsets of a record. The value of each byte is its offset, so that
// a test fails if a program confuses two numbers.
static void fillBytesWithOffsets(uint8_t* record, size_t begin, size_t end)
{
    for (size_t offset = begin; offset < end; ++offset)
        record[offset] = uint8_t(offset);
}

// Writes an entry for each item of `all` into the list, and their number to `count`. If the capacity in `count` is too
// small, writes no entries, and returns MORE_DATA.
static int32_t writeCountAndEntries(void* count, uint8_t* list, size_t entrySize, const auto& all, auto put)
{
    const bool fits = int32_t(all.size()) <= loadLe<int32_t>(count);
    // A test can let the list report more entries than it contains (extraCount).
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

// This function has nothing to do. But runCallOrSimulateFault() counts the call, and returns a failure if a test has
// set one.
ENTRY int32_t RizSec_LibraryInitialize()
{
    return runCallOrSimulateFault([] {});
}

ENTRY int32_t RizSec_LibraryClose()
{
    return runCallOrSimulateFault([] { state.isClientStarted = false; });
}

ENTRY const char* RizSec_GetErrorString(int32_t status)
{
    switch (status) {
        case DONE:
            return "Done";
        case UNKNOWN_OBJECT:
            return "No such object";
        case MORE_DATA:
            return "More data";
        default:
            return "Failed";
    }
}

// The record consists of three numbers, which take up 12 bytes, and a text.
ENTRY int32_t RizSec_GetInfo(uint8_t* info)
{
    constexpr size_t TEXT = 12, TEXT_WIDTH = 268;
    return runCallOrSimulateFault([&] {
        fillBytesWithOffsets(info, 0, TEXT);
        putText(info + TEXT, TEXT_WIDTH, "Simulated encryption");
    });
}

// ---- Adapters

static constexpr size_t ADAPTER_NAME = 4;  // offset in the record of an adapter

ENTRY int32_t RizSec_ListEAdapters(int32_t* count, uint8_t* list)
{
    constexpr size_t IS_ENABLED = 1032, DESCRIPTION = 1036, DESCRIPTION_WIDTH = 512;
    constexpr size_t ENTRY_SIZE = DESCRIPTION + DESCRIPTION_WIDTH;
    return runCallOrSimulateFault([&] {
        return writeCountAndEntries(count, list, ENTRY_SIZE, state.adapters, [](uint8_t* entry, const auto& adapter) {
            putName(entry + ADAPTER_NAME, ADAPTER_NAME_WIDTH, adapter.first);
            storeLe(entry + IS_ENABLED, uint32_t(adapter.second));
            putText(entry + DESCRIPTION, DESCRIPTION_WIDTH, "Adapter " + adapter.first);
        });
    });
}

ENTRY int32_t RizSec_SetSoftwareEncryption(const uint8_t* adapter, int32_t on)
{
    return runCallOrSimulateFault([&] {
        const auto found = state.adapters.find(readName(adapter + ADAPTER_NAME));
        if (found == state.adapters.end())
            return UNKNOWN_OBJECT;
        bool& isEncryptionEnabled = found->second;
        isEncryptionEnabled = on;
        return DONE;
    });
}

// ---- LUNs

// Like runCallOrSimulateFault(), but runs work(lun) with the LUN whose name is in the record. Returns UNKNOWN_OBJECT if
// there is no such LUN.
static int32_t findLunAndRun(const uint8_t* record, auto work, const char* exportedFunction = __builtin_FUNCTION())
{
    const auto findAndWork = [&]() -> int32_t {
        const auto found = state.luns.find(readName(record));
        return found == state.luns.end() ? int32_t{UNKNOWN_OBJECT} : int32_t{work(found->second)};
    };
    return runCallOrSimulateFault(findAndWork, exportedFunction);
}

ENTRY int32_t RizSec_ProvisionELun(const uint8_t* lun)
{
    return runCallOrSimulateFault([&] { return state.luns.try_emplace(readName(lun)).second ? DONE : WRONG_STATE; });
}

ENTRY int32_t RizSec_UnprovisionELun(const uint8_t* lun)
{
    return runCallOrSimulateFault([&] { return state.luns.erase(readName(lun)) ? DONE : UNKNOWN_OBJECT; });
}

// `record` contains the name of the LUN.
ENTRY int32_t RizSec_ShredELun(const uint8_t* record)
{
    return findLunAndRun(record, [](Lun& lun) {
        lun.isShredded = true;
        return DONE;
    });
}

// If `record` is null, the function creates a new LUN. The name of this LUN is the name of the association.
ENTRY int32_t RizSec_AssociateELun(const char* association, const uint8_t* record)
{
    if (!record)
        return runCallOrSimulateFault([&] { state.luns[association].association = association; });
    return findLunAndRun(record, [&](Lun& lun) {
        lun.association = association;
        return DONE;
    });
}

ENTRY int32_t RizSec_ExportELunAssociation(const uint8_t* record, const char* file)
{
    return findLunAndRun(record, [&](Lun& lun) { return writeFile(file, lun.association); });
}

ENTRY int32_t RizSec_GetELunStatus(const uint8_t* record, uint32_t* status)
{
    return findLunAndRun(record, [&](Lun& lun) {
        *status = lun.migration;
        return DONE;
    });
}

// Describes an encrypted LUN ("ELun"): some numbers, the text that RizSec_AssociateELun() has set, and a list of its
// parts. Each simulated LUN has two parts.
ENTRY int32_t RizSec_GetELunInformation(const uint8_t* record, uint8_t* info)
{
    constexpr size_t ASSOCIATION = 4, ASSOCIATION_WIDTH = 256, PART_COUNT = 292, PARTS = 296;
    constexpr size_t PART_SIZE = 152, PART_NAME = 16;  // size of a part, and the offset of its name
    return findLunAndRun(record, [&](Lun& lun) {
        // Fill everything before the list with invented numbers, and then write the association over some of them.
        fillBytesWithOffsets(info, 0, PART_COUNT);
        putText(info + ASSOCIATION, ASSOCIATION_WIDTH, lun.association);
        const std::vector parts = {readName(record) + "a", readName(record) + "b"};
        return writeCountAndEntries(
            info + PART_COUNT, info + PARTS, PART_SIZE, parts, [](uint8_t* entry, const std::string& part) {
                fillBytesWithOffsets(entry, 0, PART_NAME);  // each part begins with some numbers
                putName(entry + PART_NAME, LUN_NAME_WIDTH, part);
            });
    });
}

ENTRY int32_t RizSec_ListAvailableELuns(int32_t* count, uint8_t* list)
{
    constexpr size_t ENTRY_SIZE = NAME_LENGTH_SIZE + LUN_NAME_WIDTH;
    return runCallOrSimulateFault([&] {
        return writeCountAndEntries(count, list, ENTRY_SIZE, state.luns,
                                    [](uint8_t* entry, const auto& lun) { putName(entry, LUN_NAME_WIDTH, lun.first); });
    });
}

// ---- Migrations

// Changes the state of the LUN's migration. Returns WRONG_STATE if its current state is not one of `allowedStates`.
static int32_t changeMigrationState(const uint8_t* record, std::initializer_list<Migration> allowedStates,
                                    Migration newState, const char* exportedFunction = __builtin_FUNCTION())
{
    const auto change = [&](Lun& lun) {
        if (!std::ranges::count(allowedStates, lun.migration))
            return WRONG_STATE;
        lun.migration = newState;
        return DONE;
    };
    return findLunAndRun(record, change, exportedFunction);  // a test can make this exported function fail
}

ENTRY int32_t RizSec_StartELunMigration(const uint8_t* lun)
{
    return changeMigrationState(lun, {NONE, STOPPED}, RUNNING);
}

ENTRY int32_t RizSec_PauseELunMigration(const uint8_t* lun)
{
    return changeMigrationState(lun, {RUNNING}, PAUSED);
}

ENTRY int32_t RizSec_ResumeELunMigration(const uint8_t* lun)
{
    return changeMigrationState(lun, {PAUSED}, RUNNING);
}

ENTRY int32_t RizSec_StopELunMigration(const uint8_t* lun)
{
    return changeMigrationState(lun, {RUNNING, PAUSED}, STOPPED);
}

// Offsets in the record of a migration, and its size. The record begins with the name of the LUN. The numbers after the
// state are invented.
static constexpr size_t MIGRATION_STATE = 132, MIGRATION_NUMBERS = 136, MIGRATION_SIZE = 184;

// Lists the migrations of all LUNs. If `record` is not null, lists only the migration of the LUN in this record.
ENTRY int32_t RizSec_ListELunMigrationStatus(const uint8_t* record, int32_t* count, uint8_t* list)
{
    return runCallOrSimulateFault([&] {
        auto migratingLuns = state.luns;
        std::erase_if(migratingLuns, [&](const auto& lun) {
            const bool isUnwanted = record && lun.first != readName(record);
            return isUnwanted || lun.second.migration == NONE;
        });
        return writeCountAndEntries(count, list, MIGRATION_SIZE, migratingLuns, [](uint8_t* entry, const auto& lun) {
            putName(entry, LUN_NAME_WIDTH, lun.first);
            storeLe(entry + MIGRATION_STATE, lun.second.migration);
            fillBytesWithOffsets(entry, MIGRATION_NUMBERS, MIGRATION_SIZE);  // all bytes after the state
        });
    });
}

// ---- Crypto modes

ENTRY int32_t RizSec_ListSupportedCryptoParameters(int32_t* count, uint8_t* list)
{
    return runCallOrSimulateFault(
        [&] { return writeCountAndEntries(count, list, sizeof(uint32_t), state.modes, storeLe<uint32_t>); });
}

ENTRY int32_t RizSec_GetCurrentCryptoParameters(uint32_t* mode)
{
    return runCallOrSimulateFault([&] { *mode = state.mode; });
}

ENTRY int32_t RizSec_SetCryptoParameters(uint32_t mode)
{
    return runCallOrSimulateFault([&] { state.mode = mode; });
}

// ---- Key managers

static constexpr size_t CLIENT_NAME_WIDTH = 80;

struct ClientName {
    char text[CLIENT_NAME_WIDTH];
};

ENTRY int32_t RizSec_ListKeyManagerClients(int32_t* count, uint8_t* list)
{
    return runCallOrSimulateFault([&] {
        return writeCountAndEntries(
            count, list, CLIENT_NAME_WIDTH, state.clients,
            [](uint8_t* entry, const std::string& client) { putText(entry, CLIENT_NAME_WIDTH, client); });
    });
}

ENTRY int32_t RizSec_ChooseKeyManagerClient(ClientName name)
{
    return runCallOrSimulateFault([&] { state.client = name.text; });
}

ENTRY int32_t RizSec_GetSelectedKeyManagerClient(uint8_t* name)
{
    return runCallOrSimulateFault([&] { putText(name, CLIENT_NAME_WIDTH, state.client); });
}

ENTRY int32_t RizSec_GetKeyManagerVersion(uint8_t* version)
{
    constexpr size_t VERSION_WIDTH = 80;
    return runCallOrSimulateFault([&] { putText(version, VERSION_WIDTH, state.client + " 2.1"); });
}

ENTRY int32_t RizSec_ConfigureKeyManagerClient(const char* parameters)
{
    return runCallOrSimulateFault([&] { state.parameters = parameters; });
}

ENTRY int32_t RizSec_GetKeyManagerClientParameters(const char* file)
{
    return runCallOrSimulateFault([&] { return writeFile(file, state.parameters); });
}

ENTRY int32_t RizSec_InitializeKeyManagerClient()
{
    return runCallOrSimulateFault([] { state.isClientStarted = true; });
}

// ---- Policies and keys

ENTRY int32_t RIzSec_ApplyPolicies(const char* policy)
{
    return runCallOrSimulateFault([&] { state.policy = policy; });
}

ENTRY int32_t RizSec_ListCurrentPolicies(const char* file)
{
    return runCallOrSimulateFault([&] { return writeFile(file, state.policy); });
}

ENTRY int32_t RizSec_CreateKey(uint8_t* key, int32_t bits)
{
    return runCallOrSimulateFault([&] {
        const std::string name = "key" + std::to_string(state.keys.size());
        state.keys[name] = bits;
        putName(key, KEY_NAME_WIDTH, name);
    });
}

ENTRY int32_t RizSec_InstallKey(const char* name)
{
    constexpr int32_t BITS = 256;
    return runCallOrSimulateFault([&] { state.keys[name] = BITS; });
}

ENTRY int32_t RizSec_ListKeys(int32_t* count, uint8_t* list)
{
    constexpr size_t ENTRY_SIZE = NAME_LENGTH_SIZE + KEY_NAME_WIDTH;
    return runCallOrSimulateFault([&] {
        return writeCountAndEntries(count, list, ENTRY_SIZE, state.keys,
                                    [](uint8_t* entry, const auto& key) { putName(entry, KEY_NAME_WIDTH, key.first); });
    });
}

ENTRY int32_t RizSec_ListKeyAttributes(const uint8_t* key, int32_t* count, uint8_t* list)
{
    constexpr size_t NAME_WIDTH = 64, VALUE = NAME_LENGTH_SIZE + NAME_WIDTH, VALUE_WIDTH = 448;
    constexpr size_t ENTRY_SIZE = VALUE + NAME_LENGTH_SIZE + VALUE_WIDTH;
    return runCallOrSimulateFault([&]() -> int32_t {
        const auto found = state.keys.find(readName(key));
        if (found == state.keys.end())
            return UNKNOWN_OBJECT;
        const std::map<std::string, std::string> all = {{"bits", std::to_string(found->second)},
                                                        {"owner", state.client}};
        return writeCountAndEntries(count, list, ENTRY_SIZE, all, [](uint8_t* entry, const auto& attribute) {
            putName(entry, NAME_WIDTH, attribute.first);
            putName(entry + VALUE, VALUE_WIDTH, attribute.second);
        });
    });
}
