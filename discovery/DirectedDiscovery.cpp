// Directed discovery: reads a single port again when a program calls HBADisc_DirectedDiscoveryUpdate().
#include "RmAdapterInfo.h"
#include "discovery/DiscLog.h"
#include "discovery/DiscoveryRun.h"

static constexpr uint32_t LOG_DIRECTED = DISC_LOG_IN_BAND | DISC_LOG_OOB;

// Requests that m_directedThread reads these items of the port again.
bool DiscoveryRun::DirectedDiscoveryUpdate(const HBA_NAME& port, uint32_t items)
{
    constexpr uint32_t ALL_ITEMS = DISC_UPDATE_ATTRIBUTES | DISC_UPDATE_TARGETS | DISC_UPDATE_VPORTS;
    disco_printf(LOG_DIRECTED, nullptr, "-- Directed Discovery Call --");
    if (!m_mainList->CopyEntry(port)) {
        disco_printf(LOG_DIRECTED, &port, "Directed Discovery error - did not find existing HBA entry");
        disco_printf(LOG_DIRECTED, &port, "Directed Discovery not done");
        return false;
    }
    std::lock_guard lock(m_updatesLock);
    m_pendingUpdates[port] |= items ? items : ALL_ITEMS;
    if (m_directedThread.IsIdle())
        m_directedThread.Enable();
    return true;
}

// Removes the next update from m_pendingUpdates, and returns it. If there is none, marks the thread as idle.
//
// The function takes the port whose name follows `lastPort`. So a port that is requested again and again cannot delay
// the others.
std::optional<DiscoveryRun::PortUpdate> DiscoveryRun::TakeNextUpdate(const HBA_NAME& lastPort)
{
    std::lock_guard lock(m_updatesLock);
    auto next = m_pendingUpdates.upper_bound(lastPort);
    if (next == m_pendingUpdates.end())
        next = m_pendingUpdates.begin();
    if (next == m_pendingUpdates.end()) {
        m_directedThread.SetIdle();
        return std::nullopt;
    }
    const PortUpdate update = *next;
    m_pendingUpdates.erase(next);  // if the port is requested again from now on, it is also read again
    return update;
}

// Waits until no cycle is running, and returns the locked m_discoveryLock. If discovery has ended, the returned object
// holds no lock.
//
// During the wait, the mutex is not locked, because other threads need it to request a cycle.
std::unique_lock<std::mutex> DiscoveryRun::WaitForEndOfCycleAndLock()
{
    while (m_cycles.WaitUntilIdle()) {
        std::unique_lock lock(m_discoveryLock);
        if (!m_cycles.IsCycleRunning())
            return lock;
    }
    return {};
}

void DiscoveryRun::DirectedDiscoveryThreadProc()
{
    HBA_NAME port{};  // the port that was read last; TakeNextUpdate() continues with the port that follows it
    for (;;) {
        m_directedThread.WaitForSignal(NO_TIME_LIMIT);
        if (m_directedThread.Terminated())
            return;
        while (const std::optional<PortUpdate> update = TakeNextUpdate(port)) {
            port = update->first;
            disco_printf(LOG_DIRECTED, &port, "Directed Discovery - getting discovery lock");
            std::unique_lock lock = WaitForEndOfCycleAndLock();
            if (!lock)
                return;  // discovery has ended
            const bool changed = ReadAndUpdatePort(port, update->second, lock);
            m_sharedState->listener.Notify(PORT_NOTIFICATION, changed, m_cycles.GetDiscoveryEndedFlag(), &port);
            disco_printf(LOG_DIRECTED, nullptr, "-- Directed Discovery Done --");
        }
    }
}

// Reads a port again, and updates its entry in the main list. Returns whether the callback must report a change, also
// if the port was removed before this call. If the port is removed during this call, a cycle reports this change.
bool DiscoveryRun::ReadAndUpdatePort(const HBA_NAME& name, uint32_t items, std::unique_lock<std::mutex>& discoveryLock)
{
    std::optional<CHbaEntry> port = m_mainList->CopyEntry(name);
    if (!port)
        return true;
    // A remote host may reply only after minutes. So release the lock to let cycles begin. In-band cycles do not read a
    // port that can be managed only through a remote host.
    if (port->ProxyOnly())
        discoveryLock.unlock();
    disco_printf(LOG_DIRECTED, &name, "Directed Discovery - starting");
    const int adapterUsers = port->IsLocalPort() ? 1 : 0;
    m_sharedState->adapterUsers.Add(adapterUsers);
    ReadAttributesTargetsOrVPorts(*port, items);
    m_sharedState->adapterUsers.Add(-adapterUsers);
    if (!m_directedThread.IsEnabled())  // discovery ends
        return false;
    std::lock_guard lock(*m_mainList);
    CHbaEntry* stored = m_mainList->FindEntry(name);
    return stored && stored->MergeHbaEntry(*port);
}

// Reads the attributes of the port. If this fails, the port keeps its old attributes.
static void readAttributes(CHbaEntry& port, CRizTpThread* worker)
{
    CHbaEntry newer = port;
    const RM_STATUS status = GetRemotePortAttr(&newer, worker);
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_HBA_OVERHEAT)
        return;
    if (newer.GetLinkStatus() == 0)  // some agents do not report the link status with these attributes
        newer.SetLinkStatus(port.GetLinkStatus());
    if (port.IsLocalPort()) {  // keep the flags that only RM_GetLocalHBAInfoV4() reports
        newer.GetHbaInfo().adapterType |= ADAPTER_TYPE_LOCAL;
        newer.GetHbaInfo().functionFlags |= port.GetHbaInfo().functionFlags & FUNCTION_NVME;
    }
    port = newer;
}

void DiscoveryRun::ReadAttributesTargetsOrVPorts(CHbaEntry& port, uint32_t items)
{
    CRizTpThread* worker = &m_directedThread;
    if (items & DISC_UPDATE_ATTRIBUTES && worker->IsEnabled())
        readAttributes(port, worker);
    if (items & DISC_UPDATE_TARGETS && worker->IsEnabled())
        AddTargetInfo(&port, worker, REFRESH_TARGETS, IN_BAND);
    if (items & DISC_UPDATE_VPORTS && worker->IsEnabled())
        AddVPortInfo(&port, worker, IN_BAND);
}
