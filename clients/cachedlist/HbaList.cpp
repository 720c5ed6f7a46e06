// Builds and clears the cached list of ports, and updates it when the daemon has sent a new list (a push).
#include "clients/cachedlist/HbaList.h"

#include <algorithm>
#include <utility>

#include "common/ProcessWide.h"

namespace cachedlist {

using namespace std::chrono_literals;

// Returns the cached list of this process. A forked child gets a new list.
CHbaList& g_HbaList()
{
    static constinit ProcessWide<CHbaList, AfterFork::Recreate> list;
    return list.get();
}

// ---- Callbacks

static void invokeCallback(std::monostate, HbaListEvent, CHbaListEntry*, void*) {}  // used if no callback is registered

template <typename Record>
static void invokeCallback(void (*function)(uint32_t, Record*, void*), HbaListEvent type, CHbaListEntry* entry,
                           void* userData)
{
    if (!entry)
        return function(type, nullptr, userData);
    std::vector<RM_NodeInfoEntry*> vportTargets;  // `record` points to this array
    Record record = entry->createCallbackRecord<Record>(vportTargets);
    function(type, &record, userData);
}

void ListCallback::operator()(HbaListEvent type, CHbaListEntry* entry) const
{
    std::visit([&](auto function) { invokeCallback(function, type, entry, m_userData); }, m_function);
}

// ---- Start and end

// Clears the list, and starts a thread that adds all ports again. The callback receives each of them as a new port.
void CHbaList::BuildNewList(const ListCallback& callback)
{
    const std::lock_guard control(m_controlLock);
    m_fillThread.Terminate();
    // Keep the list locked until the callback is replaced and the list is empty. So the new callback receives
    // HBALIST_ADDED for each port before it receives a change of this port.
    const std::lock_guard lock(m_listLock);
    m_callback = callback;
    m_entries.clear();
    startDiscovery();
    m_expiryThread.Create(HbaExpireHbasThread, this);  // does nothing if the thread is running
    m_fillThread.Create(HbaFillListThread, this);
}

void CHbaList::startDiscovery()
{
    if (!m_registered) {
        m_registered = true;
        HBADisc_RegisterCallBack(DiscoveryCallback, DISC_REASON_FORCED | DISC_REASON_CHANGED | DISC_REASON_DIRECTED,
                                 this);
    }
    if (m_started)
        return;
    constexpr int STARTED = 1;
    constexpr uint32_t WITH_REMOTE_HOSTS = 0;  // the last parameter is "localOnly"
    m_started =
        HBADisc_StartupEx(discInterval.cachedSeconds(), oobDiscInterval.cachedSeconds(), WITH_REMOTE_HOSTS) == STARTED;
}

// Ends the threads of the list, clears the list, and stops discovery in this process.
void CHbaList::TerminateDiscovery()
{
    const std::lock_guard control(m_controlLock);
    m_expiryThread.Terminate();
    m_fillThread.Terminate();
    {
        // Clear this list before HBADisc_Terminate() clears the list of the discovery client. Otherwise a running
        // handlePushFromDaemon() could report all ports as missing.
        const std::lock_guard lock(m_listLock);
        m_entries.clear();
        m_registered = m_started = false;
    }
    HBADisc_Terminate();
    m_onDemandPending = false;
    m_cycleAfterRemoval.cancel();
    m_cycleAfterAddition.cancel();
    m_removesMissingPortsAtOnce = false;
}

// ---- Adding ports

void* CHbaList::HbaFillListThread(void* list)
{
    static_cast<CHbaList*>(list)->FillList();
    return nullptr;
}

// Adds all discovered ports, except those that the list already contains: another thread can have added ports before,
// in UpdateList().
void CHbaList::FillList()
{
    const std::lock_guard lock(m_listLock);
    const Clock::time_point now = Clock::now();
    hba_discovery_info_V3 record;
    for (int hasPort = HBADisc_GetFirstHbaV3(&record); hasPort && !m_fillThread.Terminated();
         hasPort = HBADisc_GetNextHbaV3(&record))
        if (!FindEntry(record) && canCallbackReceivePort(record))
            addPort(record, now);
}

CHbaListEntry* CHbaList::FindEntry(const hba_discovery_info_V3& record)
{
    const auto found = m_entries.find(record.info.wwpn);
    return found == m_entries.end() ? nullptr : &found->second;
}

// Returns whether the callback can receive this port. The records of older callbacks have no fields for converged ports
// and IPv6 addresses.
bool CHbaList::canCallbackReceivePort(const hba_discovery_info_V3& record) const
{
    // If a port can be managed only through a remote host, the program must know the IP address of this host.
    const bool needsIpv6 = record.proxyOnly && record.proxyIp.flags & RM_IP_V6;
    const bool isConverged = record.specialFeatures & (FUNCTION_ISCSI | FUNCTION_NIC);
    return (!needsIpv6 || m_callback.supportsProxyIp()) && (!isConverged || m_callback.supportsConvergedPorts());
}

void CHbaList::addPort(const hba_discovery_info_V3& record, Clock::time_point now)
{
    CHbaListEntry& entry = m_entries.try_emplace(record.info.wwpn, record, now).first->second;
    entry.lastSeenPass = m_currentPass;
    // These functions also return what has changed. This does not matter here, because the whole port is new.
    entry.TargetUpdate(record);
    entry.VPortUpdate(record);
    entry.iSCSINamesUpdate();
    entry.VFuncUpdate(record);
    DoClientCallBack(HBALIST_ADDED, entry);
}

// ---- Changes

// startDiscovery() registers this function with the discovery client, which calls it when the daemon has sent a new
// list.
void CHbaList::DiscoveryCallback(uint32_t reason, void* list)
{
    static_cast<CHbaList*>(list)->handlePushFromDaemon(reason);
}

void CHbaList::handlePushFromDaemon(uint32_t reason)
{
    // RemoveHosts() sets this flag, and the end of its cycle clears it. Read the flag first: if it is set while this
    // function is running, this push belongs to an earlier cycle, and must not clear it.
    const bool hadRemovedHosts = m_removesMissingPortsAtOnce;
    std::unique_lock lock(m_listLock);
    if (!m_registered)
        return;
    // While RemoveHosts() is running, do not update the list. Otherwise the callback would receive HBALIST_UNDISCOVERED
    // for the ports of the removed hosts, and not HBALIST_REMOVED.
    if (m_runningRemovals == 0)
        UpdateList();
    const ListCallback callback = m_callback;
    lock.unlock();

    if (reason & DISC_REASON_DIRECTED)
        callback(HBALIST_DIRECTED_DONE, nullptr);
    if (reason & DISC_REASON_FORCED) {
        // The file of CIM hosts may have changed since the last requested cycle. So copy it to the table of the
        // management library again.
        HBADisc_UpdateCimEntries();
        handleEndOfRequestedCycle(hadRemovedHosts);
        if (m_onDemandPending.exchange(false))  // the program has called HBAList_DoDiscoveryNow()
            callback(HBALIST_ON_DEMAND_CYCLE_DONE, nullptr);
    }
}

// Called at the end of a requested discovery cycle. If the daemon has refused another cycle meanwhile, wakes the expiry
// thread, which then starts the refused cycle. hadRemovedHosts says whether RemoveHosts() had already removed its hosts
// when the push of the ended cycle arrived.
void CHbaList::handleEndOfRequestedCycle(bool hadRemovedHosts)
{
    const bool isRemovalCycleDue = m_cycleAfterRemoval.markDueIfRefused();
    const bool isAdditionCycleDue = m_cycleAfterAddition.markDueIfRefused();
    if (hadRemovedHosts && !isRemovalCycleDue)
        m_removesMissingPortsAtOnce = false;  // this was the cycle of RemoveHosts()
    if (isRemovalCycleDue || isAdditionCycleDue)
        m_expiryThread.Signal();
}

void CHbaList::UpdateList()
{
    const Clock::time_point now = Clock::now();
    ++m_currentPass;
    hba_discovery_info_V3 record;
    for (int hasPort = HBADisc_GetFirstHbaV3(&record); hasPort; hasPort = HBADisc_GetNextHbaV3(&record)) {
        if (CHbaListEntry* entry = FindEntry(record)) {
            entry->lastSeenPass = m_currentPass;
            entry->expirationStart = now;
            updatePort(*entry, record);
        } else if (canCallbackReceivePort(record)) {
            addPort(record, now);
        }
    }
    removeOrMarkMissingPorts(now);
}

void CHbaList::updatePort(CHbaListEntry& entry, const hba_discovery_info_V3& record)
{
    using enum CHbaListEntry::VPortChange;
    const auto reportIf = [&](bool isChanged, HbaListEvent type) {
        if (isChanged)
            DoClientCallBack(type, entry);
    };
    reportIf(std::exchange(entry.undiscovered, false), HBALIST_REDISCOVERED);
    // If the callback does not receive the IP address of a host, its change must not be reported either.
    reportIf(entry.HbaInfoUpdate(record, m_callback.supportsProxyIp()), HBALIST_INFO_CHANGED);
    reportIf(entry.TargetUpdate(record), HBALIST_TARGETS_CHANGED);
    // `Ports` means that the number of virtual ports has changed. All other changes are reported as
    // HBALIST_VPORT_TARGETS_CHANGED.
    const auto vportChange = entry.VPortUpdate(record);
    reportIf(vportChange != None, vportChange == Ports ? HBALIST_VPORTS_CHANGED : HBALIST_VPORT_TARGETS_CHANGED);
    reportIf(entry.iSCSINamesUpdate(), HBALIST_ISCSI_NAMES_CHANGED);
    reportIf(entry.VFuncUpdate(record), HBALIST_VFS_CHANGED);
}

// ---- Missing ports

// Removes the ports that the latest UpdateList() has not found, or marks them as undiscovered until they expire.
void CHbaList::removeOrMarkMissingPorts(Clock::time_point now)
{
    const bool removesAtOnce = m_removesMissingPortsAtOnce || m_expirationTime == HBALIST_EXPIRE_AT_ONCE;
    for (auto next = m_entries.begin(); next != m_entries.end();) {
        const auto current = next++;
        CHbaListEntry& entry = current->second;
        if (entry.lastSeenPass == m_currentPass)
            continue;
        if (removesAtOnce) {
            DoClientCallBack(HBALIST_REMOVED, entry);
            m_entries.erase(current);
        } else if (!std::exchange(entry.undiscovered, true)) {
            entry.expirationStart = now;
            DoClientCallBack(HBALIST_UNDISCOVERED, entry);
            m_expiryThread.Signal();
        }
    }
}

void* CHbaList::HbaExpireHbasThread(void* list)
{
    static_cast<CHbaList*>(list)->HbaExpireHbasProc();
    return nullptr;
}

// Removes ports that have expired, until the expiry thread is terminated. Other threads wake this thread with
// m_expiryThread.Signal() when a port is missing, when the expiration time changes, or when a cycle that was refused
// can start.
void CHbaList::HbaExpireHbasProc()
{
    constexpr Clock::duration MARGIN = 500ms;      // so that the port has certainly expired when the thread wakes up
    constexpr Clock::duration LONGEST_WAIT = 24h;  // so that the number of milliseconds fits into an int
    while (!m_expiryThread.Terminated()) {
        m_cycleAfterRemoval.startIfDue();
        m_cycleAfterAddition.startIfDue();
        int milliseconds = CRizThread::NO_TIME_LIMIT;
        if (const std::optional<Clock::duration> remaining = removeExpiredPortsAndGetWaitTime())
            milliseconds = int((std::min(*remaining, LONGEST_WAIT) + MARGIN) / 1ms);
        m_expiryThread.WaitForSignal(milliseconds);
    }
}

// Removes the undiscovered ports that have expired. Returns the time until the next port expires, or nullopt if no port
// will expire.
std::optional<Clock::duration> CHbaList::removeExpiredPortsAndGetWaitTime()
{
    const std::lock_guard lock(m_listLock);
    const int32_t seconds = m_expirationTime;
    std::optional<Clock::duration> shortestRemaining;
    for (auto next = m_entries.begin(); next != m_entries.end() && seconds != HBALIST_EXPIRE_NEVER;) {
        const auto current = next++;
        CHbaListEntry& entry = current->second;
        if (!entry.undiscovered)
            continue;
        const Clock::duration remaining = entry.expirationStart + std::chrono::seconds(seconds) - Clock::now();
        if (remaining > 0s) {
            shortestRemaining = std::min(remaining, shortestRemaining.value_or(remaining));
        } else {
            DoClientCallBack(HBALIST_REMOVED, entry);
            m_entries.erase(current);
        }
    }
    return shortestRemaining;
}

}  // namespace cachedlist
