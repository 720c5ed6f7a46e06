// The life of the list, and its passes over what discovery has found.
#include "clients/cachedlist/HbaList.h"

#include <algorithm>
#include <utility>

#include "common/ProcessWide.h"

namespace cachedlist {

using namespace std::chrono_literals;

CHbaList& g_HbaList()
{
    static constinit ProcessWide<CHbaList, AfterFork::Recreate> list;
    return list.get();
}

// ---- Calling back

static void call(std::monostate, HbaListEvent, CHbaListEntry*, void*) {}

template <typename Record>
static void call(void (*function)(uint32_t, Record*, void*), HbaListEvent type, CHbaListEntry* entry, void* userData)
{
    if (!entry)
        return function(type, nullptr, userData);
    std::vector<RM_NodeInfoEntry*> vportTargets;
    Record record = entry->createCallbackRecord<Record>(vportTargets);
    function(type, &record, userData);
}

void ListCallback::operator()(HbaListEvent type, CHbaListEntry* entry) const
{
    std::visit([&](auto function) { call(function, type, entry, m_userData); }, m_function);
}

// ---- Start and end

// Callback and list change in one step: no callback hears of a change of a port that it was not told of.
void CHbaList::BuildNewList(const ListCallback& callback)
{
    const std::lock_guard control(m_controlLock);
    m_fillThread.Terminate();
    const std::lock_guard lock(m_listLock);
    m_callback = callback;
    m_entries.clear();
    startDiscovery();
    m_expiryThread.Create(HbaExpireHbasThread, this);  // unless it runs
    m_fillThread.Create(HbaFillListThread, this);
}

void CHbaList::startDiscovery()
{
    if (!std::exchange(m_registered, true))
        HBADisc_RegisterCallBack(DiscoveryCallback, DISC_REASON_FORCED | DISC_REASON_CHANGED | DISC_REASON_DIRECTED,
                                 this);
    if (!m_started)
        m_started = HBADisc_StartupEx(discInterval.cachedSeconds(), oobDiscInterval.cachedSeconds(), 0) == 1;
}

void CHbaList::TerminateDiscovery()
{
    const std::lock_guard control(m_controlLock);
    m_expiryThread.Terminate();
    m_fillThread.Terminate();
    {
        // Before discovery forgets its ports: a pass that is under way would tell them all as gone.
        const std::lock_guard lock(m_listLock);
        m_entries.clear();
        m_registered = m_started = false;
    }
    HBADisc_Terminate();
    m_onDemandPending = false;
    m_isRemovalCycleRefused = m_isRemovalCycleDue = false;
    m_isExpirySkipped = false;
}

// ---- Adding ports

void* CHbaList::HbaFillListThread(void* list)
{
    static_cast<CHbaList*>(list)->FillList();
    return nullptr;
}

void CHbaList::FillList()
{
    const std::lock_guard lock(m_listLock);
    const Clock::time_point now = Clock::now();
    hba_discovery_info_V3 record;
    for (int more = HBADisc_GetFirstHbaV3(&record); more && !m_fillThread.Terminated();
         more = HBADisc_GetNextHbaV3(&record))
        if (!FindEntry(record) && isSupportedByCallback(record))
            add(record, now);
}

CHbaListEntry* CHbaList::FindEntry(const hba_discovery_info_V3& record)
{
    const auto found = m_entries.find(record.info.wwpn);
    return found == m_entries.end() ? nullptr : &found->second;
}

// Older callers are spared the ports that their records cannot describe.
bool CHbaList::isSupportedByCallback(const hba_discovery_info_V3& record) const
{
    const bool needsIpv6 = record.proxyOnly && record.proxyIp.flags & RM_IP_V6;
    const bool isConverged = record.specialFeatures & (FUNCTION_ISCSI | FUNCTION_NIC);
    return (!needsIpv6 || m_callback.supportsProxyIp()) && (!isConverged || m_callback.supportsConvergedPorts());
}

void CHbaList::add(const hba_discovery_info_V3& record, Clock::time_point now)
{
    CHbaListEntry& entry = m_entries.try_emplace(record.info.wwpn, record, now).first->second;
    entry.lastSeenPass = m_currentPass;
    entry.TargetUpdate(record);
    entry.VPortUpdate(record);
    entry.iSCSINamesUpdate();
    entry.VFuncUpdate(record);
    DoClientCallBack(HBALIST_ADDED, entry);
}

// ---- Following changes

void CHbaList::DiscoveryCallback(uint32_t reason, void* list)
{
    static_cast<CHbaList*>(list)->handlePush(reason);
}

void CHbaList::handlePush(uint32_t reason)
{
    const bool dropsUnseen = m_isExpirySkipped;  // set from now on, it is for a cycle that has not ended yet
    std::unique_lock lock(m_listLock);
    if (!m_registered)
        return;
    if (m_runningRemovals == 0)
        UpdateList();
    const ListCallback callback = m_callback;
    lock.unlock();

    if (reason & DISC_REASON_DIRECTED)
        callback(HBALIST_DIRECTED_DONE, nullptr);
    if (reason & DISC_REASON_FORCED) {
        HBADisc_UpdateCimEntries();
        if (m_isRemovalCycleRefused.exchange(false)) {
            m_isRemovalCycleDue = true;
            m_expiryThread.Signal();
        } else if (dropsUnseen) {
            m_isExpirySkipped = false;
        }
        if (m_onDemandPending.exchange(false))
            callback(HBALIST_ON_DEMAND_CYCLE_DONE, nullptr);
    }
}

void CHbaList::UpdateList()
{
    const Clock::time_point now = Clock::now();
    ++m_currentPass;
    hba_discovery_info_V3 record;
    for (int more = HBADisc_GetFirstHbaV3(&record); more; more = HBADisc_GetNextHbaV3(&record)) {
        if (CHbaListEntry* entry = FindEntry(record)) {
            entry->lastSeenPass = m_currentPass;
            entry->lastSeenTime = now;
            update(*entry, record);
        } else if (isSupportedByCallback(record)) {
            add(record, now);
        }
    }
    handleMissingPorts(now);
}

void CHbaList::update(CHbaListEntry& entry, const hba_discovery_info_V3& record)
{
    using enum CHbaListEntry::VPortChange;
    const auto tellIf = [&](bool isChanged, HbaListEvent type) {
        if (isChanged)
            DoClientCallBack(type, entry);
    };
    tellIf(std::exchange(entry.undiscovered, false), HBALIST_REDISCOVERED);
    tellIf(entry.HbaInfoUpdate(record, m_callback.supportsProxyIp()), HBALIST_INFO_CHANGED);
    tellIf(entry.TargetUpdate(record), HBALIST_TARGETS_CHANGED);
    const auto vports = entry.VPortUpdate(record);
    tellIf(vports != None, vports == Ports ? HBALIST_VPORTS_CHANGED : HBALIST_VPORT_TARGETS_CHANGED);
    tellIf(entry.iSCSINamesUpdate(), HBALIST_ISCSI_NAMES_CHANGED);
    tellIf(entry.VFuncUpdate(record), HBALIST_VFS_CHANGED);
}

// ---- Ports that are gone

void CHbaList::handleMissingPorts(Clock::time_point now)
{
    const bool atOnce = m_isExpirySkipped || m_expirationTime == HBALIST_EXPIRE_AT_ONCE;
    for (auto next = m_entries.begin(); next != m_entries.end();) {
        const auto place = next++;
        CHbaListEntry& entry = place->second;
        if (entry.lastSeenPass == m_currentPass)
            continue;
        if (atOnce) {
            DoClientCallBack(HBALIST_REMOVED, entry);
            m_entries.erase(place);
        } else if (!std::exchange(entry.undiscovered, true)) {
            entry.lastSeenTime = now;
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

// A port that is missed, a new expiration time, and a cycle that is due are signalled.
void CHbaList::HbaExpireHbasProc()
{
    constexpr int NO_LIMIT = -1;
    constexpr Clock::duration MARGIN = 500ms, LONGEST_WAIT = 24h;  // the wait counts milliseconds in an int
    while (!m_expiryThread.Terminated()) {
        if (m_isRemovalCycleDue.exchange(false))
            startCycleAfterRemoval();
        const std::optional<Clock::duration> left = removeExpiredPorts();
        m_expiryThread.WaitForSignal(left ? int((std::min(*left, LONGEST_WAIT) + MARGIN) / 1ms) : NO_LIMIT);
    }
}

// Removes the ports whose time is up. Returns the time that the next one has left.
std::optional<Clock::duration> CHbaList::removeExpiredPorts()
{
    const std::lock_guard lock(m_listLock);
    const int32_t seconds = m_expirationTime;
    std::optional<Clock::duration> least;
    for (auto next = m_entries.begin(); next != m_entries.end() && seconds != HBALIST_EXPIRE_NEVER;) {
        const auto place = next++;
        CHbaListEntry& entry = place->second;
        if (!entry.undiscovered)
            continue;
        const Clock::duration left = entry.lastSeenTime + std::chrono::seconds(seconds) - Clock::now();
        if (left > 0s) {
            least = std::min(left, least.value_or(left));
        } else {
            DoClientCallBack(HBALIST_REMOVED, entry);
            m_entries.erase(place);
        }
    }
    return least;
}

}  // namespace cachedlist
