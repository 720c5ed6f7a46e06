// The thread that runs the in-band cycles.
#include <algorithm>

#include "discovery/DiscLog.h"
#include "discovery/DiscoveryRun.h"

using namespace std::chrono_literals;
using std::chrono::steady_clock;

static constexpr uint32_t LOG_CYCLE = DISC_LOG_CYCLES | DISC_LOG_IN_BAND;
static constexpr uint32_t LOG_IN_BAND_AND_OOB = DISC_LOG_IN_BAND | DISC_LOG_OOB;
static constexpr int CHECK_INTERVAL =
    250;  // in milliseconds: how often waiting loops check for a stop and report progress

// Limits how often a cycle reports its progress.
class DiscoveryRun::ProgressTimer {
public:
    explicit ProgressTimer(uint32_t seconds) : m_interval(seconds) {}

    // Returns true, and starts the next interval, if the interval has passed.
    bool RestartIfDue()
    {
        if (steady_clock::now() - m_last < m_interval)
            return false;
        m_last = steady_clock::now();
        return true;
    }

private:
    const std::chrono::seconds m_interval;
    steady_clock::time_point m_last = steady_clock::now();
};

void DiscoveryRun::DiscoveryProc()
{
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Main in-band discovery thread running");
    for (bool first = true; m_cycles.WaitForCycle(); first = false)
        if (BeginCycle())
            DoDiscoveryCycle(first);
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Main in-band discovery thread terminating");
}

bool DiscoveryRun::BeginCycle()
{
    std::lock_guard lock(m_discoveryLock);
    return m_cycles.BeginCycle();
}

void DiscoveryRun::DoDiscoveryCycle(bool first)
{
    const bool forced = m_cycles.IsInRequestedCycle();
    CPortInfo ports;
    // A lite cycle writes its results into the main list, a full cycle into a new list.
    const std::shared_ptr<CHbaList> results = CollectPorts(ports, !first && !forced && !m_sharedState->fullDiscovery);
    ReadPorts({ports.GetDiscoPortsList(), results, m_slowDiscover.GetHbaList()}, forced);

    if (m_cycles.IsStopRequested()) {
        disco_printf(LOG_CYCLE, nullptr, "Forced stop of discovery cycle");
        m_readers.Stop();
        m_hasUnreportedChanges |= m_mainList->IsModified() || HasOutOfBandChanges();  // reported after the next cycle
    } else {
        m_hasUnreportedChanges |= results == m_mainList ? RemoveUndiscoveredPorts() : UpdateDiscoveryLists(*results);
        if (forced)
            WaitForOutOfBandCycle();
    }
    EndCycle(forced);
}

void DiscoveryRun::EndCycle(bool forced)
{
    const bool mustReport = m_cycles.EndCycle();
    if (mustReport) {
        if (forced && m_oobDiscover)
            m_hasUnreportedChanges |= m_oobDiscover->ClearListChanged();
        disco_printf(DISC_LOG_IN_BAND, nullptr, "Main Discovery: doing callback\n");
        DoCallBack(std::exchange(m_hasUnreportedChanges, false), forced, false);
    }
    m_sharedState->firstCyclePending = false;
    if (mustReport)
        disco_printf(LOG_CYCLE, nullptr, "** DISCOVERY CYCLE DONE Adapter Ports=%u **\n\n",
                     m_mainList->InterlockedGetCount());
    else
        disco_printf(LOG_CYCLE, nullptr, "** DISCOVERY CYCLE DONE **\n\n");
}

// ---- Reading the local ports

std::shared_ptr<CHbaList> DiscoveryRun::CollectPorts(CPortInfo& ports, bool lite)
{
    static constexpr const char* REASONS_FOR_FULL_CYCLE[] = {
        nullptr, "Target info change", "Local HBA port state change", "Local HBA port VFCount change"};
    disco_printf(LOG_CYCLE, nullptr, "In-Band Discovery: Doing %s discovery cycle", lite ? "Lite" : "full");
    const std::shared_ptr<CHbaList> slowList = m_slowDiscover.GetHbaList();
    auto newList = lite ? nullptr : std::make_shared<CHbaList>();
    const int result = ports.BuildDiscoPortsList(m_mainList, newList, slowList, lite, lite ? ++m_discoveryMark : 0);
    disco_printf(DISC_LOG_IN_BAND, nullptr, "In-Band Discovery: Back from BuildDiscoPortsList - result = %d", result);
    if (result != DISCO_PORTS_READY) {
        disco_printf(LOG_CYCLE, nullptr, "%s - DOING FULL DISCOVERY CYCLE!", REASONS_FOR_FULL_CYCLE[result]);
        // The lite cycle may have changed the list before it found the reason for a full cycle.
        m_hasUnreportedChanges |= m_mainList->IsModified();
        newList = std::make_shared<CHbaList>();
        ports.BuildDiscoPortsList(m_mainList, newList, slowList, false, 0);
    }
    return newList ? newList : m_mainList;
}

void DiscoveryRun::ReadPorts(const PortJob& job, bool showProgress)
{
    const uint32_t count = job.ports->GetCount();
    disco_printf(DISC_LOG_IN_BAND, nullptr, "In-Band Discovery: Number of disco ports: %u", count);
    if (!count || m_cycles.IsStopRequested())
        return;
    disco_printf(DISC_LOG_IN_BAND, nullptr, "In-Band Discovery: Enabling port discovery threads");
    m_readers.Start(job, std::min(count, m_sharedState->maxWorkers));
    ProgressTimer progress(GetIntermediateCBInterval());
    while (!m_readers.WaitUntilDone(CHECK_INTERVAL) && !m_cycles.IsStopRequested())
        if (showProgress && progress.RestartIfDue())
            ReportProgress(*job.results);
    disco_printf(DISC_LOG_IN_BAND, nullptr, "In-Band Discovery: All port discovery threads idle");
}

void DiscoveryRun::ReportProgress(CHbaList& newList)
{
    disco_printf(LOG_IN_BAND_AND_OOB, nullptr, "Main Discovery wating for IB & OOB: checking to do int. callback\n");
    const bool changed = m_mainList->MergeLists(newList, true, false);
    if (changed || HasOutOfBandChanges())
        DoCallBack(false, false, true);
}

// ---- Updating the main list, and removing ports that were not found

bool DiscoveryRun::UpdateDiscoveryLists(CHbaList& newList)
{
    disco_printf(DISC_LOG_IN_BAND, nullptr, "In-Band Discovery: Full discovery - updating discovery lists");
    RecordStoragePorts(newList);
    return m_mainList->MergeLists(newList, true, true);
}

static void logRemoval(const CHbaEntry& port)
{
    const std::string host = port.GetHostName();
    disco_printf(DISC_LOG_IN_BAND, &port.GetKey(), "In-Band Discovery: No longer discovered%s%s, removed from list",
                 host.empty() ? "" : " on system ", host.c_str());
}

// Removes the remote ports that the lite cycle `mark` has not found. Ports that can still be managed through a proxy
// host stay. Local ports stay until the next full cycle. The caller holds the lock of the list.
static bool removePortsWithoutMark(CHbaList& list, uint32_t mark)
{
    bool removed = false;
    for (CHbaEntry* port = list.GetFirstEntry(); port; port = list.GetNextEntry()) {
        if (port->IsLocalPort() && port->GetLinkStatus() == LINK_STATUS_OVERHEATED)
            disco_printf(DISC_LOG_IN_BAND, &port->GetKey(),
                         "In-Band Discovery: Keeping local adapter with above operating temperature");
        if (port->IsLocalPort() || port->ProxyOnly() || port->GetDiscoveryMark() == mark)
            continue;
        if (port->GetProxyAddress().wwn[0] != HOST_LOCAL) {
            port->SetProxyOnlyAccess(true);
            continue;
        }
        logRemoval(*port);
        list.RemoveCurrentEntry();
        removed = true;
    }
    return removed;
}

bool DiscoveryRun::RemoveUndiscoveredPorts()
{
    std::lock_guard lock(*m_mainList);
    disco_printf(DISC_LOG_IN_BAND, nullptr, "In-Band Discovery: Checking for undiscovered HBAs on main discovery list");
    const bool removed = removePortsWithoutMark(*m_mainList, m_discoveryMark);
    if (const auto slowList = m_slowDiscover.GetHbaList(); slowList && !m_cycles.IsStopRequested()) {
        disco_printf(DISC_LOG_IN_BAND, nullptr,
                     "In-Band Discovery: Checking for undiscovered HBAs on slow discovery list");
        std::lock_guard slowLock(*slowList);
        removePortsWithoutMark(*slowList, m_discoveryMark);
    }
    return removed || m_mainList->IsModified();
}

// ---- Out-of-band discovery

bool DiscoveryRun::HasOutOfBandChanges() const
{
    return m_oobDiscover && m_oobDiscover->DiscoveryListChanged();
}

// A requested cycle ends only when the out-of-band cycle has ended, too. This function waits for that end, and reports
// changes in the meantime.
void DiscoveryRun::WaitForOutOfBandCycle()
{
    if (!m_oobDiscover || !(m_oobDiscover->GetDiscoveryState() & OOB_THREAD_RUNNING))
        return;
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Main Discovery: Waiting for OOB discovery to complete");
    bool hasNewPorts = m_hasUnreportedChanges;
    ProgressTimer progress(GetIntermediateCBInterval());
    while (!m_oobDiscover->WaitUntilIdle(CHECK_INTERVAL) && !m_cycles.IsStopRequested()) {
        if (!progress.RestartIfDue())
            continue;
        disco_printf(DISC_LOG_IN_BAND, nullptr, "Main Discovery waiting for OOB: checking to do int. callback\n");
        if (m_oobDiscover->ClearListChanged() || hasNewPorts)
            DoCallBack(false, false, true);
        hasNewPorts = false;
    }
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Main Discovery: OOB discovery completed");
    if (m_hasUnreportedChanges)
        return;
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Main Discovery: Checking OOB discovery for changes.");
    m_hasUnreportedChanges = HasOutOfBandChanges();
    if (m_hasUnreportedChanges)
        disco_printf(DISC_LOG_IN_BAND, nullptr, "Main Discovery: OOB discovery list changed");
}
