// Functions for DH-CHAP on local adapters. RmDhchap.h explains the terms. The functions acquire the semaphores of the
// ports, and call the driver library. If the configuration has changed, they save it on the adapter.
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

// ---- Steps that all functions share

RM_STATUS convertDriverStatus(uint32_t driverStatus)
{
    mapDhchapStatus(&driverStatus);  // replaces the status
    return driverStatus;
}

// Replaces the code DHCHAP_STATUS_STORE_FAILED of the driver by DHCHAP_STATUS_CONFIGURATION_FAILED. RmDhchap.h promises
// this code if entries or secrets cannot be read or changed.
RM_STATUS convertStoreFailedToConfigurationFailed(RM_STATUS status)
{
    return status == DHCHAP_STATUS_STORE_FAILED ? RM_STATUS(DHCHAP_STATUS_CONFIGURATION_FAILED) : status;
}

// Says what a public function does on an older adapter, which is any adapter except for SLI-4 Fibre Channel adapters.
enum class OnOlderAdapter {
    Succeed,             // The driver uses the change until the host restarts. An older adapter cannot save it.
    ReturnNotSupported,  // RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED
    ReturnNotOffered     // DHCHAP_STATUS_NOT_OFFERED
};

// Says for which ports a function acquires the semaphores.
enum class LockedPorts { OnlyThis, AllOfAdapter };

// Converts the parameter `flag`, which is normally 0. Only the driver defines what other values mean. They may concern
// all ports of the adapter, so lock all ports.
LockedPorts getPortsToLockForDriverFlag(uint8_t flag)
{
    return flag ? LockedPorts::AllOfAdapter : LockedPorts::OnlyThis;
}

// Calls a function of the driver library up to three times, because the adapter may only be busy for a moment. Use this
// for calls whose failure is not reported to the user. There are no more attempts after one second, because other
// processes wait only 3 seconds for the semaphores of the ports.
template <typename Call>
int callWithRetries(Call call)
{
    constexpr int ATTEMPTS = 3;
    constexpr uint32_t PAUSE = 100'000;  // microseconds
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    for (int attempt = 1;; ++attempt) {
        const int result = call();
        // After these results, another attempt would return the same.
        const bool isDefinite = result == KDL_OK || result == KDL_NOT_SUPPORTED ||
                                convertDriverStatus(uint32_t(result)) == RM_STATUS(DHCHAP_STATUS_NOT_CONFIGURED);
        if (isDefinite || attempt == ATTEMPTS || std::chrono::steady_clock::now() > end)
            return result;
        riz_usleep(PAUSE);
    }
}

// A request to the driver library. The public functions in this file create such an object, and use it for the steps
// that all public functions have in common.
class Request {
public:
    // `name` is the name of the public function, for the log.
    Request(const char* name, const HBA_NAME& port)
        : m_name(name),
          m_port(port),
          m_board(RizGetBoardNumber(&port)),
          m_isOlderAdapter(lacksFeature(port, FEATURE_IS_SLI4_FC_ADAPTER))
    {
    }

    int board() const { return m_board; }
    bool canSaveConfiguration() const { return !m_isOlderAdapter; }

    // Returns RM_STATUS_OK if the port supports the public function that has created this Request.
    RM_STATUS checkDhchapSupport(OnOlderAdapter onOlderAdapter) const
    {
        if (m_isOlderAdapter && onOlderAdapter == OnOlderAdapter::ReturnNotOffered)
            return DHCHAP_STATUS_NOT_OFFERED;
        if (m_board < 0)
            return RM_STATUS_ERROR_INVALID_HANDLE;
        const bool isUnsupported = lacksFeature(m_port, FEATURE_DHCHAP) ||
                                   (m_isOlderAdapter && onOlderAdapter == OnOlderAdapter::ReturnNotSupported);
        return isUnsupported ? RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED : RM_STATUS_OK;
    }

    // Acquires the semaphore of the port, or the semaphores of all ports of the adapter. Then calls work(), which does
    // not change the configuration. Returns the result of work().
    template <typename Work>
    RM_STATUS runUnderSemaphores(LockedPorts lockedPorts, Work work) const
    {
        constexpr RM_STATUS STATUS_OF_SEMAPHORE = RM_STATUS_OK;  // see runWithSemaphoresOfAllPorts()
        if (lockedPorts == LockedPorts::AllOfAdapter)
            return runWithSemaphoresOfAllPorts(STATUS_OF_SEMAPHORE, work);
        const PortLock lock(m_board, m_name);
        return lock ? work() : lock.status();
    }
    // Acquires the semaphores of all ports of the adapter, because they share the configuration. Then calls work(),
    // which changes the configuration. Returns the result of work().
    template <typename Work>
    RM_STATUS changeUnderSemaphores(Work work) const
    {
        return runWithSemaphoresOfAllPorts(RM_STATUS_ERROR_HBA_BUSY, work);
    }

    // Traces the status that a function of the driver library has returned, and converts it to an RM_STATUS.
    RM_STATUS traceAndConvert(const char* function, int driverStatus) const
    {
        trace(TRACE_SECURITY, "%s: %s, status=0x%x, board=%d.", m_name, function, driverStatus, m_board);
        return convertDriverStatus(uint32_t(driverStatus));
    }

    // Saves the configuration on the adapter, so that it remains when the host restarts. A failure is only logged,
    // because the driver already uses the new configuration.
    void save() const
    {
        if (!canSaveConfiguration())
            return;
        const int status = callWithRetries([this] { return KDL_PersistAuthConfig(m_board); });
        if (status != KDL_OK)
            logSaveFailure("KDL_PerstistAuthConfig", status);
    }
    void logSaveFailure(const char* function, int driverStatus) const
    {
        LogMessage2(LogFp, "%s: Board %d, WWPN %s %s, status=0x%x.", m_name, m_board,
                    upperCase(formatWwn(m_port)).c_str(), function, driverStatus);
    }

private:
    // Returns the result of work(), or `lockFailure` if a semaphore cannot be acquired. If `lockFailure` is
    // RM_STATUS_OK, returns the status of the semaphore instead.
    template <typename Work>
    RM_STATUS runWithSemaphoresOfAllPorts(RM_STATUS lockFailure, Work work) const
    {
        trace(TRACE_SEMAPHORE, "%s: calling acquireAllAdapterSemaphores", m_name);
        const AllPortsLock lock(m_port);
        if (lock)
            return work();
        trace(TRACE_SEMAPHORE, "%s: error, unable to acquire HBA semaphore ", m_name);
        return lockFailure ? lockFailure : lock.status();
    }

    const char* const m_name;
    const HBA_NAME m_port;
    const int m_board;
    const bool m_isOlderAdapter;  // true if the adapter is not an SLI-4 Fibre Channel adapter
};

// ---- Entries in the format of the driver

using Entry = _RM_DHCHAP_CONFIG_V2;

// A list of entries in the format of the driver library: a header (KdlAuthConfig), and the entries.
struct DriverList {
    uint32_t version;
    uint32_t count;
    uint32_t reserved;
    Entry entries[];

    KdlAuthConfig* header() { return reinterpret_cast<KdlAuthConfig*>(this); }
};
static_assert(offsetof(DriverList, entries) == sizeof(KdlAuthConfig));

// These keys, or the WWPN of a port, select the entries that KDL_GetAuthConfigV2() reads. For KEY_OF_PAIR, the first
// entry of the list must contain the names of the local and the remote port.
constexpr HBA_NAME KEY_OF_PAIR = {};
constexpr HBA_NAME KEY_OF_ALL = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};

EntryList<DriverList> makeDhchapListForDriver(uint32_t capacity)
{
    EntryList<DriverList> list = makeEntryList(&DriverList::count, capacity);
    if (list)
        list->version = 1;  // the only version of KdlAuthConfig
    return list;
}

template <typename Record>
void copyLocalAndRemotePortNames(Entry& to, const Record& from)
{
    to.localEntity = from.localEntity;
    to.remoteEntity = from.remoteEntity;
}

// Copies the settings for the authentication of a pair of ports from one entry to another. Does not copy `status`,
// `reserved` and the flags other than DHCHAP_BIDIRECTIONAL.
void copyAuthenticationSettings(Entry& to, const Entry& from)
{
    copyLocalAndRemotePortNames(to, from);
    to.timeout = from.timeout;
    to.mode = from.mode;
    to.flags = uint8_t((to.flags & ~DHCHAP_BIDIRECTIONAL) | (from.flags & DHCHAP_BIDIRECTIONAL));
    std::ranges::copy(from.typePriority, to.typePriority);
    std::ranges::copy(from.hashPriority, to.hashPriority);
    std::ranges::copy(from.groupPriority, to.groupPriority);
    to.reauthInterval = from.reauthInterval;
}

// Copies the status of each entry from the driver's list to the caller's list. Returns true if the driver has accepted
// at least one entry.
bool copyStatusesAndCheckIfAnyIsOk(_RM_DHCHAP_CONFIG_LIST& list, const DriverList& driverList)
{
    bool hasAccepted = false;
    for (uint32_t i = 0; i < list.count; ++i) {
        list.entries[i].status = convertDriverStatus(driverList.entries[i].status);
        hasAccepted |= list.entries[i].status == RM_STATUS_OK;
    }
    return hasAccepted;
}

// Changes entries of the DH-CHAP configuration. copy(to, from) converts an entry into the format of the driver, and
// change(entries) passes all entries to the driver. If the driver has accepted at least one entry, saves the
// configuration.
template <typename Change>
RM_STATUS changeAndSaveDhchapEntries(const Request& request, _RM_DHCHAP_CONFIG_LIST* list,
                                     void (*copy)(Entry&, const Entry&), Change change)
{
    if (!list)
        return RM_STATUS_ERROR;
    if (list->count > DHCHAP_MAX_ENTRIES)
        return DHCHAP_STATUS_TOO_MANY_ENTRIES;
    const EntryList<DriverList> entries = makeDhchapListForDriver(list->count);
    if (!entries)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    for (uint32_t i = 0; i < list->count; ++i)
        copy(entries->entries[i], list->entries[i]);

    return request.changeUnderSemaphores([&] {
        const RM_STATUS status = change(entries->header());
        bool hasChanged = status == RM_STATUS_OK;
        if (status == DHCHAP_STATUS_PARTLY_DONE)
            hasChanged = copyStatusesAndCheckIfAnyIsOk(*list, *entries);
        if (hasChanged)
            request.save();
        return convertStoreFailedToConfigurationFailed(status);
    });
}

// Saves the configuration after a change of the secrets of two ports, if it contains an entry for these ports. Without
// such an entry, the driver does not use the secrets. If the driver cannot say whether the entry exists, only writes a
// line to the log. The caller must hold the semaphores of the ports.
void saveDhchapConfigurationIfItUsesSecrets(const Request& request, const _RM_DHCHAP_SECRETS_V2& secrets)
{
    struct {
        KdlAuthConfig header{.version = 1, .count = 1};
        Entry entry{};
    } entryOfPair;
    copyLocalAndRemotePortNames(entryOfPair.entry, secrets);
    constexpr uint8_t NO_FLAGS = 0;
    const int result = callWithRetries([&] {
        auto copy = entryOfPair;  // each attempt needs a new copy, because the driver writes to it
        return KDL_GetAuthConfigV2(request.board(), KEY_OF_PAIR, &copy.header, NO_FLAGS);
    });
    const RM_STATUS status = request.traceAndConvert("KDL_GetAuthConfigV2", result);
    if (status == RM_STATUS_OK)
        request.save();
    else if (status != DHCHAP_STATUS_NOT_CONFIGURED)
        request.logSaveFailure("KDL_GetAuthConfigV2", result);
}

// ---- Check whether the driver uses DH-CHAP on a port of an adapter

// Traces a failure of one of the checks below, and returns `status`. The trace names LRM_DeleteAuthConfigObject(),
// because only this public function makes these checks.
RM_STATUS traceFailure(const char* function, RM_STATUS status, int board)
{
    trace(TRACE_DETAIL, "[LRM_DeleteAuthConfigObject] ERROR: %s status %d, board %d", function, int(status), board);
    return status;
}

// Returns RM_STATUS_OK if the driver does not use DH-CHAP on this port, and DHCHAP_STATUS_IN_USE if it does. The driver
// parameter enable-auth contains this setting.
RM_STATUS checkDhchapIsOffOnPort(int board)
{
    HBA_NAME port;
    if (const int failed = RizGetWwpn(board, &port))
        return traceFailure("RizGetWwpn", RM_STATUS(failed), board);
    uint32_t* enabled = nullptr;
    if (const RM_STATUS failed = getDriverParamVal(port, "enable-auth", &enabled))
        return traceFailure("getDriverParamVal", failed, board);
    if (!*enabled)
        return RM_STATUS_OK;
    trace(TRACE_ADAPTER, "[LRM_DeleteAuthConfigObject]: getDriverParamVal status %d, board %d, enableAuth=%d",
          RM_STATUS_OK, board, int(*enabled));
    return DHCHAP_STATUS_IN_USE;
}

// Returns RM_STATUS_OK if the driver uses DH-CHAP on no port of the adapter, and DHCHAP_STATUS_IN_USE if it uses
// DH-CHAP on any of them. The ports of one adapter have the same serial number.
RM_STATUS checkDhchapIsOffOnAdapter(int board)
try {
    char serial[64] = {};
    if (const RM_STATUS failed = GetSerialNumUsingBoardNum(board, serial))
        return traceFailure("GetSerialNumUsingBoardNum", failed, board);
    std::vector<uint32_t> boards;
    if (const RM_STATUS failed = listLocalBoards(boards))
        return traceFailure("GetAllLocalHBAInstances", failed, board);

    for (const uint32_t number : boards) {
        const int other = int(number);
        if (other >= MAX_BOARDS)  // skip NIC and iSCSI functions, which have a different driver
            continue;
        char otherSerial[64] = {};
        if (const RM_STATUS failed = GetSerialNumUsingBoardNum(other, otherSerial))
            return traceFailure("GetSerialNumUsingBoardNum", failed, other);
        if (strncmp(serial, otherSerial, sizeof serial) != 0)
            continue;
        if (const RM_STATUS refused = checkDhchapIsOffOnPort(other))
            return refused;
    }
    return RM_STATUS_OK;
} catch (const std::bad_alloc&) {
    return traceFailure("GetAllLocalHBAInstances", DHCHAP_STATUS_NO_MEMORY, board);
}

// Returns the key with which the driver reads the selected entries. For a pair of ports, the driver also needs their
// names in the first entry of `listForDriver`.
HBA_NAME buildKey(const _RM_DHCHAP_CONFIG_LIST& list, DriverList& listForDriver)
{
    if (list.selector == DHCHAP_OF_PORT)
        return list.entries[0].localEntity;
    if (list.selector != DHCHAP_OF_PAIR)
        return KEY_OF_ALL;
    copyLocalAndRemotePortNames(listForDriver.entries[0], list.entries[0]);
    return KEY_OF_PAIR;
}

}  // namespace

// ---- Entries

// Lists the entries of the DH-CHAP configuration. list->selector selects all entries, those of one port, or the entry
// of one pair of ports. The caller's first entry contains the names of this port or pair. `flag` is normally 0. Only
// the driver defines what other values mean.
RM_STATUS LRM_GetAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag)
{
    const Request request(__func__, port);
    if (const RM_STATUS refused = request.checkDhchapSupport(OnOlderAdapter::ReturnNotSupported))
        return refused;
    if (!list)
        return RM_STATUS_ERROR;
    const bool needsFirstEntry = list->selector == DHCHAP_OF_PORT || list->selector == DHCHAP_OF_PAIR;
    if (needsFirstEntry && list->count == 0)
        return RM_STATUS_ERROR_INVALID_ARG;
    const EntryList<DriverList> found = makeDhchapListForDriver(list->count);
    if (!found)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    const HBA_NAME key = buildKey(*list, *found);

    const RM_STATUS failed = request.runUnderSemaphores(getPortsToLockForDriverFlag(flag), [&] {
        return request.traceAndConvert("KDL_GetAuthConfigV2",
                                       KDL_GetAuthConfigV2(request.board(), key, found->header(), flag));
    });
    if (failed)
        return convertStoreFailedToConfigurationFailed(failed);
    list->count = std::min(list->count, found->count);
    trace(TRACE_SECURITY, "LRM_GetAuthenticationConfigV2: # of entries returned=%d.", int(list->count));
    for (uint32_t i = 0; i < list->count; ++i)
        copyAuthenticationSettings(list->entries[i], found->entries[i]);
    return RM_STATUS_OK;
}

// Adds or changes entries of the DH-CHAP configuration.
RM_STATUS LRM_SetAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list)
{
    const Request request(__func__, port);
    if (const RM_STATUS refused = request.checkDhchapSupport(OnOlderAdapter::Succeed))
        return refused;
    return changeAndSaveDhchapEntries(request, list, copyAuthenticationSettings, [&](KdlAuthConfig* entries) {
        return request.traceAndConvert("KDL_SetAuthConfigV2", KDL_SetAuthConfigV2(request.board(), entries));
    });
}

RM_STATUS LRM_DeleteAuthenticationConfigV2(HBA_NAME port, _RM_DHCHAP_CONFIG_LIST* list, uint8_t flag)
{
    const Request request(__func__, port);
    if (const RM_STATUS refused = request.checkDhchapSupport(OnOlderAdapter::Succeed))
        return refused;
    const auto deleteEntries = [&](KdlAuthConfig* entries) {
        return request.traceAndConvert("KDL_DeleteAuthConfigV2",
                                       KDL_DeleteAuthConfigV2(request.board(), entries, flag));
    };
    // To find an entry, the driver needs only the names of its ports.
    if (flag != DHCHAP_DELETE_ALL)
        return changeAndSaveDhchapEntries(request, list, copyLocalAndRemotePortNames<Entry>, deleteEntries);
    return request.changeUnderSemaphores([&] {
        const RM_STATUS status = deleteEntries(nullptr);  // the driver needs no list, because it deletes all entries
        if (status == RM_STATUS_OK)
            request.save();
        return convertStoreFailedToConfigurationFailed(status);
    });
}

// Saves the DH-CHAP configuration on the adapter.
RM_STATUS LRM_PersistAuthenticationConfig(HBA_NAME port)
{
    const Request request(__func__, port);
    if (const RM_STATUS refused = request.checkDhchapSupport(OnOlderAdapter::ReturnNotSupported))
        return refused;
    return request.changeUnderSemaphores(
        [&] { return request.traceAndConvert("KDL_PersistAuthConfig", KDL_PersistAuthConfig(request.board())); });
}

// Deletes the whole DH-CHAP configuration of the adapter. This is refused while a port of the adapter uses DH-CHAP.
RM_STATUS LRM_DeleteAuthConfigObject(HBA_NAME port)
{
    const Request request(__func__, port);
    if (const RM_STATUS refused = request.checkDhchapSupport(OnOlderAdapter::ReturnNotSupported))
        return refused;
    if (const RM_STATUS refused = checkDhchapIsOffOnAdapter(request.board()))
        return refused;
    return request.changeUnderSemaphores([&] {
        return request.traceAndConvert("KDL_DeleteAuthConfigObject", KDL_DeleteAuthConfigObject(request.board()));
    });
}

// ---- Secrets

// Reads the secrets with which the port and a remote entity authenticate each other. `flag` is normally 0 (see
// getPortsToLockForDriverFlag()).
RM_STATUS LRM_GetAuthenticationSecret(HBA_NAME port, _RM_DHCHAP_SECRETS_V2* secrets, uint8_t flag)
{
    if (!secrets)
        return RM_STATUS_ERROR;
    const Request request(__func__, port);
    if (const RM_STATUS refused = request.checkDhchapSupport(OnOlderAdapter::ReturnNotSupported))
        return refused;
    const RM_STATUS failed = request.runUnderSemaphores(getPortsToLockForDriverFlag(flag), [&] {
        return request.traceAndConvert("KDL_GetAuthPasswordV2", KDL_GetAuthPasswordV2(request.board(), secrets, flag));
    });
    if (failed)
        return convertStoreFailedToConfigurationFailed(failed);
    const bool hasNone =
        secrets->localSecret.kind == DHCHAP_SECRET_NONE && secrets->remoteSecret.kind == DHCHAP_SECRET_NONE;
    return hasNone ? RM_STATUS(DHCHAP_STATUS_NOT_CONFIGURED) : RM_STATUS_OK;
}

RM_STATUS LRM_SetAuthenticationSecret(HBA_NAME port, const _RM_DHCHAP_SECRETS_V2* secrets)
{
    if (!secrets)
        return RM_STATUS_ERROR;
    const Request request(__func__, port);
    if (const RM_STATUS refused = request.checkDhchapSupport(OnOlderAdapter::Succeed))
        return refused;
    return request.changeUnderSemaphores([&] {
        const RM_STATUS status =
            request.traceAndConvert("KDL_SetAuthPasswordV2", KDL_SetAuthPasswordV2(request.board(), secrets));
        if (status == RM_STATUS_OK && request.canSaveConfiguration())
            saveDhchapConfigurationIfItUsesSecrets(request, *secrets);
        return convertStoreFailedToConfigurationFailed(status);
    });
}

// ---- Start an authentication, and read its state

RM_STATUS LRM_InitiateAuthentication(HBA_NAME port, HBA_NAME entity)
{
    const Request request(__func__, port);
    if (const RM_STATUS refused = request.checkDhchapSupport(OnOlderAdapter::ReturnNotOffered))
        return refused;
    // The authentication does not change the configuration, so the semaphore of this port is enough.
    return request.runUnderSemaphores(LockedPorts::OnlyThis, [&] {
        return request.traceAndConvert("KDL_InitiateAuthentication",
                                       KDL_InitiateAuthentication(request.board(), port, entity));
    });
}

RM_STATUS LRM_GetAuthenticationState(HBA_NAME port, _RM_DHCHAP_STATE* state)
{
    const Request request(__func__, port);
    if (const RM_STATUS refused = request.checkDhchapSupport(OnOlderAdapter::ReturnNotOffered))
        return refused;
    if (!state)
        return RM_STATUS_ERROR;
    const RM_STATUS status = request.runUnderSemaphores(LockedPorts::OnlyThis, [&] {
        return request.traceAndConvert("KDL_GetAuthStatus", KDL_GetAuthStatus(request.board(), state));
    });
    if (status == RM_STATUS_OK)
        trace(TRACE_SECURITY, "LRM_GetAuthenticationState: auth state=%d, failure reason=%d, local=%d and remote=%d.",
              state->state, state->failureReason, !!(state->flags & DHCHAP_STATE_LOCAL),
              !!(state->flags & DHCHAP_STATE_REMOTE));
    return status;
}

// ---- The first version of the functions above, which is not supported for local ports

// Not supported for ports of this host. LRM_GetAuthenticationConfigV2() lists the entries.
RM_STATUS LRM_GetAuthConfigList(HBA_NAME, _RM_DHCHAP_ENTITY_LIST*)
{
    return DHCHAP_STATUS_NOT_OFFERED;
}

// Not supported for ports of this host: use LRM_GetAuthenticationConfigV2().
RM_STATUS LRM_GetAuthenticationConfig(HBA_NAME, _RM_DHCHAP_CONFIG*)
{
    return DHCHAP_STATUS_NOT_OFFERED;
}

// Not supported for ports of this host: use LRM_SetAuthenticationConfigV2().
RM_STATUS LRM_SetAuthenticationConfig(HBA_NAME, const _RM_DHCHAP_CONFIG*, const _RM_DHCHAP_SECRET*)
{
    return DHCHAP_STATUS_NOT_OFFERED;
}

// Not supported for ports of this host: use LRM_DeleteAuthenticationConfigV2().
RM_STATUS LRM_DeleteAuthenticationConfig(HBA_NAME, HBA_NAME, const _RM_DHCHAP_SECRET*)
{
    return DHCHAP_STATUS_NOT_OFFERED;
}

// Not supported for ports of this host: use LRM_GetAuthenticationSecret().
RM_STATUS LRM_GetAuthenticationPassWord(HBA_NAME, _RM_DHCHAP_PASSWORD*)
{
    return DHCHAP_STATUS_NOT_OFFERED;
}

// Not supported for ports of this host: use LRM_SetAuthenticationSecret().
RM_STATUS LRM_SetAuthenticationPassWord(HBA_NAME, const _RM_DHCHAP_PASSWORD*)
{
    return DHCHAP_STATUS_NOT_OFFERED;
}
