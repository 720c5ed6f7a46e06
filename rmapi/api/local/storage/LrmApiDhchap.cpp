// DH-CHAP on the adapters of this host. The driver library does the work; every call passes the gate, takes its
// semaphores, calls the driver, saves where it changed something, and maps the driver's status.
#include <algorithm>
#include <chrono>
#include <cstring>

#include "RmAttributes.h"
#include "RmDhchap.h"
#include "common/HexText.h"
#include "common/LetterCase.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/BoardList.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/storage/Dhchap.h"

namespace {

// ---- The frame of a call

RM_STATUS mapped(uint32_t driverStatus)
{
    mapDhchapStatus(&driverStatus);
    return driverStatus;
}

// The calls for entries and secrets have a status of their own for one of the driver's.
RM_STATUS ofConfiguration(RM_STATUS status)
{
    return status == DHCHAP_STATUS_STORE_FAILED ? RM_STATUS(DHCHAP_STATUS_CONFIGURATION_FAILED) : status;
}

// What a call does on an adapter that is no SLI-4 Fibre Channel adapter. Only those can save.
enum class OnOlder { Works, NotSupported, NotOffered };

// For what nobody is told of when it fails: an adapter that is busy for a moment is asked again, but not for long,
// since others wait only 3 s for it.
template <typename Ask>
int askPatiently(Ask ask)
{
    constexpr int ATTEMPTS = 3;
    constexpr uint32_t PAUSE = 100'000;  // microseconds
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    for (int attempt = 1;; ++attempt) {
        const int result = ask();
        const bool isAnswer = result == KDL_OK || result == KDL_NOT_SUPPORTED ||
                              mapped(uint32_t(result)) == RM_STATUS(DHCHAP_STATUS_NOT_CONFIGURED);
        if (isAnswer || attempt == ATTEMPTS || std::chrono::steady_clock::now() > end)
            return result;
        riz_usleep(PAUSE);
    }
}

class Call {
public:
    Call(const char* name, const HBA_NAME& port)
        : m_name(name),
          m_port(port),
          m_board(RizGetBoardNumber(&port)),
          m_isOlder(lacksFeature(port, FEATURE_IS_SLI4_FC_ADAPTER))
    {
    }

    int board() const { return m_board; }
    bool canSave() const { return !m_isOlder; }

    RM_STATUS gate(OnOlder older) const
    {
        if (m_isOlder && older == OnOlder::NotOffered)
            return DHCHAP_STATUS_NOT_OFFERED;
        if (m_board < 0)
            return RM_STATUS_ERROR_INVALID_HANDLE;
        const bool lacksIt = lacksFeature(m_port, FEATURE_DHCHAP) || (m_isOlder && older == OnOlder::NotSupported);
        return lacksIt ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_OK;
    }

    // Both run work() with the semaphores held. The configuration is the adapter's, so a change holds all its ports.
    template <typename Work>
    RM_STATUS reading(bool allPorts, Work work) const
    {
        if (allPorts)
            return holdingAllPorts(RM_STATUS_OK, work);
        const PortLock lock(m_board, m_name);
        return lock ? work() : lock.status();
    }
    template <typename Work>
    RM_STATUS changing(Work work) const
    {
        return holdingAllPorts(RM_STATUS_ERROR_HBA_BUSY, work);
    }

    // Our status for what a function of the driver library returned.
    RM_STATUS result(const char* function, int driverStatus) const
    {
        trace(TRACE_SECURITY, "%s: %s, status=0x%x, board=%d.", m_name, function, driverStatus, m_board);
        return mapped(uint32_t(driverStatus));
    }

    // The change is in force whether this succeeds or not.
    void save() const
    {
        if (const int failed = canSave() ? askPatiently([this] { return KDL_PersistAuthConfig(m_board); }) : KDL_OK)
            logUnsaved("KDL_PerstistAuthConfig", failed);
    }
    void logUnsaved(const char* function, int driverStatus) const
    {
        LogMessage2(LogFp, "%s: Board %d, WWPN %s %s, status=0x%x.", m_name, m_board,
                    upperCase(formatWwn(m_port)).c_str(), function, driverStatus);
    }

private:
    template <typename Work>
    RM_STATUS holdingAllPorts(RM_STATUS inPlaceOfLocks, Work work) const
    {
        trace(TRACE_SEMAPHORE, "%s: calling acquireAllAdapterSemaphores", m_name);
        const AllPortsLock lock(m_port);
        if (lock)
            return work();
        trace(TRACE_SEMAPHORE, "%s: error, unable to acquire HBA semaphore ", m_name);
        return inPlaceOfLocks ? inPlaceOfLocks : lock.status();
    }

    const char* const m_name;
    const HBA_NAME m_port;
    const int m_board;
    const bool m_isOlder;
};

// ---- Entries as the driver takes them

using Entry = _RM_DHCHAP_CONFIG_V2;

struct DriverList {
    uint32_t version;
    uint32_t count;
    uint32_t reserved;
    Entry entries[];

    KdlAuthConfig* head() { return reinterpret_cast<KdlAuthConfig*>(this); }
};
static_assert(offsetof(DriverList, entries) == sizeof(KdlAuthConfig));

constexpr HBA_NAME KEY_OF_PAIR = {};  // which entry 0 names
constexpr HBA_NAME KEY_OF_ALL = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};

EntryList<DriverList> makeDriverList(uint32_t room)
{
    EntryList<DriverList> list = makeEntryList(&DriverList::count, room);
    if (list)
        list->version = 1;
    return list;
}

template <typename Record>
void copyPair(Entry& to, const Record& from)
{
    to.localEntity = from.localEntity;
    to.remoteEntity = from.remoteEntity;
}

// The status, the reserved word and the other flags stay as they are.
void copySettings(Entry& to, const Entry& from)
{
    copyPair(to, from);
    to.timeout = from.timeout;
    to.mode = from.mode;
    to.flags = uint8_t((to.flags & ~DHCHAP_BIDIRECTIONAL) | (from.flags & DHCHAP_BIDIRECTIONAL));
    std::ranges::copy(from.typePriority, to.typePriority);
    std::ranges::copy(from.hashPriority, to.hashPriority);
    std::ranges::copy(from.groupPriority, to.groupPriority);
    to.reauthInterval = from.reauthInterval;
}

// Tells the caller what became of each entry. True when the driver took one of them.
bool tellStatuses(_RM_DHCHAP_CONFIG_LIST& list, const DriverList& tried)
{
    bool isAnyTaken = false;
    for (uint32_t i = 0; i < list.count; ++i) {
        list.entries[i].status = mapped(tried.entries[i].status);
        isAnyTaken |= list.entries[i].status == RM_STATUS_OK;
    }
    return isAnyTaken;
}

// Hands what copy takes of the caller's entries to change, and saves when that changed anything.
template <typename Change>
RM_STATUS changeEntries(const Call& call, _RM_DHCHAP_CONFIG_LIST* list, void (*copy)(Entry&, const Entry&),
                        Change change)
{
    if (!list)
        return RM_STATUS_ERROR;
    if (list->count > DHCHAP_MAX_ENTRIES)
        return DHCHAP_STATUS_TOO_MANY_ENTRIES;
    const EntryList<DriverList> entries = makeDriverList(list->count);
    if (!entries)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    for (uint32_t i = 0; i < list->count; ++i)
        copy(entries->entries[i], list->entries[i]);

    return call.changing([&] {
        const RM_STATUS status = change(entries->head());
        if (status == RM_STATUS_OK || (status == DHCHAP_STATUS_PARTLY_DONE && tellStatuses(*list, *entries)))
            call.save();
        return ofConfiguration(status);
    });
}

// With the semaphores held. Secrets without an entry are not worth saving. When the driver cannot tell, they stay
// unsaved too, and the log says so.
void saveWhenPairHasEntry(const Call& call, const _RM_DHCHAP_SECRETS_V2& secrets)
{
    struct {
        KdlAuthConfig head{.version = 1, .count = 1};
        Entry entry{};
    } one;
    copyPair(one.entry, secrets);
    const int result = askPatiently([&] {
        auto asked = one;
        return KDL_GetAuthConfigV2(call.board(), KEY_OF_PAIR, &asked.head, 0);
    });
    const RM_STATUS status = call.result("KDL_GetAuthConfigV2", result);
    if (status == RM_STATUS_OK)
        call.save();
    else if (status != DHCHAP_STATUS_NOT_CONFIGURED)
        call.logUnsaved("KDL_GetAuthConfigV2", result);
}

// ---- Whether the driver authenticates on any port of an adapter

RM_STATUS failedAt(const char* function, RM_STATUS status, int board)
{
    trace(TRACE_DETAIL, "[LRM_DeleteAuthConfigObject] ERROR: %s status %d, board %d", function, int(status), board);
    return status;
}

RM_STATUS refuseWhenPortAuthenticates(int board)
{
    HBA_NAME port;
    if (const int failed = RizGetWwpn(board, &port))
        return failedAt("RizGetWwpn", RM_STATUS(failed), board);
    uint32_t* enabled = nullptr;
    if (const RM_STATUS failed = getDriverParamVal(port, "enable-auth", &enabled))
        return failedAt("getDriverParamVal", failed, board);
    if (!*enabled)
        return RM_STATUS_OK;
    trace(TRACE_ADAPTER, "[LRM_DeleteAuthConfigObject]: getDriverParamVal status %d, board %d, enableAuth=%d",
          RM_STATUS_OK, board, int(*enabled));
    return DHCHAP_STATUS_IN_USE;
}

RM_STATUS refuseWhenAdapterAuthenticates(int board)
try {
    char serial[64] = {};
    if (const RM_STATUS failed = GetSerialNumUsingBoardNum(board, serial))
        return failedAt("GetSerialNumUsingBoardNum", failed, board);
    std::vector<uint32_t> boards;
    if (const RM_STATUS failed = listLocalBoards(boards))
        return failedAt("GetAllLocalHBAInstances", failed, board);

    for (const uint32_t number : boards) {
        const int other = int(number);
        if (other >= MAX_BOARDS)  // a NIC or iSCSI function, which this driver does not serve
            continue;
        char otherSerial[64] = {};
        if (const RM_STATUS failed = GetSerialNumUsingBoardNum(other, otherSerial))
            return failedAt("GetSerialNumUsingBoardNum", failed, other);
        if (strncmp(serial, otherSerial, sizeof serial) != 0)
            continue;
        if (const RM_STATUS refused = refuseWhenPortAuthenticates(other))
            return refused;
    }
    return RM_STATUS_OK;
} catch (const std::bad_alloc&) {
    return failedAt("GetAllLocalHBAInstances", DHCHAP_STATUS_NO_MEMORY, board);
}

}  // namespace

// ---- Entries

RM_STATUS LRM_GetAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag)
{
    const Call call(__func__, port);
    if (const RM_STATUS refused = call.gate(OnOlder::NotSupported))
        return refused;
    if (!list)
        return RM_STATUS_ERROR;
    const bool ofPort = list->selector == DHCHAP_OF_PORT, ofPair = list->selector == DHCHAP_OF_PAIR;
    if ((ofPort || ofPair) && list->count == 0)
        return RM_STATUS_ERROR_INVALID_ARG;
    const EntryList<DriverList> found = makeDriverList(list->count);
    if (!found)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    if (ofPair)
        copyPair(found->entries[0], list->entries[0]);
    const HBA_NAME key = ofPort ? list->entries[0].localEntity : ofPair ? KEY_OF_PAIR : KEY_OF_ALL;

    const RM_STATUS failed = call.reading(flag, [&] {
        return call.result("KDL_GetAuthConfigV2", KDL_GetAuthConfigV2(call.board(), key, found->head(), flag));
    });
    if (failed)
        return ofConfiguration(failed);
    list->count = std::min(list->count, found->count);
    trace(TRACE_SECURITY, "LRM_GetAuthenticationConfigV2: # of entries returned=%d.", int(list->count));
    for (uint32_t i = 0; i < list->count; ++i)
        copySettings(list->entries[i], found->entries[i]);
    return RM_STATUS_OK;
}

RM_STATUS LRM_SetAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list)
{
    const Call call(__func__, port);
    if (const RM_STATUS refused = call.gate(OnOlder::Works))
        return refused;
    return changeEntries(call, list, copySettings, [&](KdlAuthConfig* entries) {
        return call.result("KDL_SetAuthConfigV2", KDL_SetAuthConfigV2(call.board(), entries));
    });
}

RM_STATUS LRM_DeleteAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag)
{
    const Call call(__func__, port);
    if (const RM_STATUS refused = call.gate(OnOlder::Works))
        return refused;
    const auto remove = [&](KdlAuthConfig* entries) {
        return call.result("KDL_DeleteAuthConfigV2", KDL_DeleteAuthConfigV2(call.board(), entries, flag));
    };
    if (flag != DHCHAP_DELETE_ALL)
        return changeEntries(call, list, copyPair<Entry>, remove);
    return call.changing([&] {
        const RM_STATUS status = remove(nullptr);
        if (status == RM_STATUS_OK)
            call.save();
        return ofConfiguration(status);
    });
}

RM_STATUS LRM_PersistAuthenticationConfig(HBA_NAME port)
{
    const Call call(__func__, port);
    if (const RM_STATUS refused = call.gate(OnOlder::NotSupported))
        return refused;
    return call.changing([&] { return call.result("KDL_PersistAuthConfig", KDL_PersistAuthConfig(call.board())); });
}

RM_STATUS LRM_DeleteAuthConfigObject(HBA_NAME port)
{
    const Call call(__func__, port);
    if (const RM_STATUS refused = call.gate(OnOlder::NotSupported))
        return refused;
    if (const RM_STATUS refused = refuseWhenAdapterAuthenticates(call.board()))
        return refused;
    return call.changing(
        [&] { return call.result("KDL_DeleteAuthConfigObject", KDL_DeleteAuthConfigObject(call.board())); });
}

// ---- Secrets

RM_STATUS LRM_GetAuthenticationSecret(HBA_NAME port, _RM_DHCHAP_SECRETS_V2* secrets, uint8_t flag)
{
    if (!secrets)
        return RM_STATUS_ERROR;
    const Call call(__func__, port);
    if (const RM_STATUS refused = call.gate(OnOlder::NotSupported))
        return refused;
    const RM_STATUS failed = call.reading(
        flag, [&] { return call.result("KDL_GetAuthPasswordV2", KDL_GetAuthPasswordV2(call.board(), secrets, flag)); });
    if (failed)
        return ofConfiguration(failed);
    const bool hasNone =
        secrets->localSecret.kind == DHCHAP_SECRET_NONE && secrets->remoteSecret.kind == DHCHAP_SECRET_NONE;
    return hasNone ? RM_STATUS(DHCHAP_STATUS_NOT_CONFIGURED) : RM_STATUS_OK;
}

RM_STATUS LRM_SetAuthenticationSecret(HBA_NAME port, const _RM_DHCHAP_SECRETS_V2* secrets)
{
    if (!secrets)
        return RM_STATUS_ERROR;
    const Call call(__func__, port);
    if (const RM_STATUS refused = call.gate(OnOlder::Works))
        return refused;
    return call.changing([&] {
        const RM_STATUS status = call.result("KDL_SetAuthPasswordV2", KDL_SetAuthPasswordV2(call.board(), secrets));
        if (status == RM_STATUS_OK && call.canSave())
            saveWhenPairHasEntry(call, *secrets);
        return ofConfiguration(status);
    });
}

// ---- Authenticating

RM_STATUS LRM_InitiateAuthentication(HBA_NAME port, HBA_NAME entity)
{
    const Call call(__func__, port);
    if (const RM_STATUS refused = call.gate(OnOlder::NotOffered))
        return refused;
    return call.reading(false, [&] {
        return call.result("KDL_InitiateAuthentication", KDL_InitiateAuthentication(call.board(), port, entity));
    });
}

RM_STATUS LRM_GetAuthenticationState(HBA_NAME port, _RM_DHCHAP_STATE* state)
{
    const Call call(__func__, port);
    if (const RM_STATUS refused = call.gate(OnOlder::NotOffered))
        return refused;
    if (!state)
        return RM_STATUS_ERROR;
    const RM_STATUS status =
        call.reading(false, [&] { return call.result("KDL_GetAuthStatus", KDL_GetAuthStatus(call.board(), state)); });
    if (status == RM_STATUS_OK)
        trace(TRACE_SECURITY, "LRM_GetAuthenticationState: auth state=%d, failure reason=%d, local=%d and remote=%d.",
              state->state, state->failureReason, !!(state->flags & DHCHAP_STATE_LOCAL),
              !!(state->flags & DHCHAP_STATE_REMOTE));
    return status;
}

// ---- The first version

RM_STATUS LRM_GetAuthConfigList(HBA_NAME, _RM_DHCHAP_ENTITY_LIST*)
{
    return DHCHAP_STATUS_NOT_OFFERED;
}

RM_STATUS LRM_GetAuthenticationConfig(HBA_NAME, _RM_DHCHAP_CONFIG*)
{
    return DHCHAP_STATUS_NOT_OFFERED;
}

RM_STATUS LRM_SetAuthenticationConfig(HBA_NAME, const _RM_DHCHAP_CONFIG*, const _RM_DHCHAP_SECRET*)
{
    return DHCHAP_STATUS_NOT_OFFERED;
}

RM_STATUS LRM_DeleteAuthenticationConfig(HBA_NAME, HBA_NAME, const _RM_DHCHAP_SECRET*)
{
    return DHCHAP_STATUS_NOT_OFFERED;
}

RM_STATUS LRM_GetAuthenticationPassWord(HBA_NAME, _RM_DHCHAP_PASSWORD*)
{
    return DHCHAP_STATUS_NOT_OFFERED;
}

RM_STATUS LRM_SetAuthenticationPassWord(HBA_NAME, const _RM_DHCHAP_PASSWORD*)
{
    return DHCHAP_STATUS_NOT_OFFERED;
}
