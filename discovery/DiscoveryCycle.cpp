// The thread that runs the in-band cycles.
#include <algorithm>

#include "discovery/DiscLog.h"
#include "discovery/DiscoveryRun.h"

using namespace std::chrono_literals;
using std::chrono::steady_clock;

static constexpr uint32_t LOG_CYCLE = DISC_LOG_CYCLES | DISC_LOG_IN_BAND;
static constexpr uint32_t LOG_IN_BAND_AND_OOB = DISC_LOG_IN_BAND | DISC_LOG_OOB;
// While a cycle waits, it checks at this interval (in milliseconds) whether it must stop or report its progress.
static constexpr int CHECK_INTERVAL = 250;

// Limits how often a cycle reports its progress.
class DiscoveryRun::ProgressTimer {
public:
    explicit ProgressTimer(uint32_t seconds) : m_interval(seconds) {}

    // Returns true if the interval has passed. The next interval then begins.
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

// Runs in-band cycles until discovery ends.
void DiscoveryRun::DiscoveryProc()
{
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Main in-band discovery thread running");
    for (bool first = true; m_cycles.WaitForCycle(); first = false)
        if (BeginCycleIfDue())
            DoDiscoveryCycle(first);
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Main in-band discovery thread terminating");
}

bool DiscoveryRun::BeginCycleIfDue()
{
    std::lock_guard lock(m_discoveryLock);  // no cycle may begin while a local port is read on request
    return m_cycles.BeginCycleIfDue();
}

void DiscoveryRun::DoDiscoveryCycle(bool first)
{
    const bool forced = m_cycles.IsRequestedCycleRunning();
    CPortInfo ports;
    // A lite cycle only looks for changes, and updates the main list. If it finds a change, it continues as a full
    // cycle. Full cycles read everything into a new list.
    const bool beginsAsLiteCycle = !first && !forced && !m_sharedState->fullDiscovery;
    const std::shared_ptr<CHbaList> results = CollectPortsAndGetResultList(ports, beginsAsLiteCycle);
    const bool isFullCycle = results != m_mainList;
    ReadPorts({.ports = ports.GetDiscoPortsList(), .results = results, .slowPorts = m_slowDiscover.GetHbaList()},
              /* showProgress */ forced);

    if (m_cycles.IsStopRequested()) {
        disco_printf(LOG_CYCLE, nullptr, "Forced stop of discovery cycle");
        m_readers.Stop();
        // The end of a stopped cycle is not reported. So the next cycle reports the changes of the stopped cycle.
        m_hasChangesToReport |= m_mainList->IsModified() || HasOutOfBandChanges();
    } else {
        m_hasChangesToReport |= isFullCycle ? UpdateDiscoveryLists(*results) : RemoveMissingPortsAndDetectChange();
        if (forced)
            WaitForEndOfOutOfBandCycle();
    }
    EndCycle(forced);
}

void DiscoveryRun::EndCycle(bool forced)
{
    const bool mustReport = m_cycles.EndCycle();
    if (mustReport) {
        if (forced && m_oobDiscover)  // a requested ("forced") cycle also reports changes on remote hosts
            m_hasChangesToReport |= m_oobDiscover->ClearListChanged();
        disco_printf(DISC_LOG_IN_BAND, nullptr, "Main Discovery: doing callback\n");
        const bool changed = std::exchange(m_hasChangesToReport, false);
        DoCallBack(changed, forced, /* intermediate */ false);
    }
    m_sharedState->firstCyclePending = false;  // m_slowDiscover may now read the ports that this cycle could not read
    if (mustReport)
        disco_printf(LOG_CYCLE, nullptr, "** DISCOVERY CYCLE DONE Adapter Ports=%u **\n\n",
                     m_mainList->InterlockedGetCount());
    else
        disco_printf(LOG_CYCLE, nullptr, "** DISCOVERY CYCLE DONE **\n\n");
}

// ---- Reading the local ports

static void logResultOfPortCollection(int result)
{
    disco_printf(DISC_LOG_IN_BAND, nullptr, "In-Band Discovery: Back from BuildDiscoPortsList - result = %d", result);
}

// Collects the local ports that workers must read in a lite cycle. Returns false if a full cycle must follow, because a
// local port has changed. `slowList` contains the ports that slow discovery reads.
bool DiscoveryRun::CollectPortsOfLiteCycle(CPortInfo& ports, const std::shared_ptr<CHbaList>& slowList)
{
    ++m_discoveryMark;
    const int result =
        ports.BuildDiscoPortsList(m_mainList, /* newList */ nullptr, slowList, /* lite */ true, m_discoveryMark);
    logResultOfPortCollection(result);
    if (result == DISCO_PORTS_READY)
        return true;
    static constexpr const char* REASONS_FOR_FULL_CYCLE[] = {
        // the index is a DiscoPortsResult
        nullptr, "Target info change", "Local HBA port state change", "Local HBA port VFCount change"};
    disco_printf(LOG_CYCLE, nullptr, "%s - DOING FULL DISCOVERY CYCLE!", REASONS_FOR_FULL_CYCLE[result]);
    // The lite cycle may have changed the list before it found the reason for a full cycle.
    m_hasChangesToReport |= m_mainList->IsModified();
    return false;
}

// Collects the local ports that workers must read. Returns the list for the results of the workers: the main list, or a
// new list in a full cycle. A lite cycle that finds a change continues as a full cycle.
std::shared_ptr<CHbaList> DiscoveryRun::CollectPortsAndGetResultList(CPortInfo& ports, bool lite)
{
    disco_printf(LOG_CYCLE, nullptr, "In-Band Discovery: Doing %s discovery cycle", lite ? "Lite" : "full");
    const std::shared_ptr<CHbaList> slowList = m_slowDiscover.GetHbaList();
    if (lite && CollectPortsOfLiteCycle(ports, slowList))
        return m_mainList;
    constexpr uint32_t NO_MARK = 0;  // only lite cycles mark the ports that they find
    const auto newList = std::make_shared<CHbaList>();
    const int result = ports.BuildDiscoPortsList(m_mainList, newList, slowList, /* lite */ false, NO_MARK);
    if (!lite)  // otherwise the result of the lite cycle is already in the log
        logResultOfPortCollection(result);
    return newList;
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
            MergeIntoMainListAndReportChange(*job.results);
    disco_printf(DISC_LOG_IN_BAND, nullptr, "In-Band Discovery: All port discovery threads idle");
}

// Merges the ports that the running cycle has found so far into the main list, and reports a change ("int. callback" in
// the log).
void DiscoveryRun::MergeIntoMainListAndReportChange(CHbaList& newList)
{
    disco_printf(LOG_IN_BAND_AND_OOB, nullptr, "Main Discovery wating for IB & OOB: checking to do int. callback\n");
    const bool changed = m_mainList->MergeLists(newList, IN_BAND, CYCLE_RUNNING);
    if (changed || HasOutOfBandChanges())
        ReportIntermediateChange();
}

// ---- Updating the main list, and removing ports that were not found

// Stores the results of a full cycle in the main list. Returns true if the main list has changed.
bool DiscoveryRun::UpdateDiscoveryLists(CHbaList& newList)
{
    disco_printf(DISC_LOG_IN_BAND, nullptr, "In-Band Discovery: Full discovery - updating discovery lists");
    RecordStoragePorts(newList);  // for comparison in the next lite cycle, which only looks for changes
    return m_mainList->MergeLists(newList, IN_BAND, CYCLE_ENDED);
}

static void logRemoval(const CHbaEntry& port)
{
    const std::string host = port.GetHostName();
    disco_printf(DISC_LOG_IN_BAND, &port.GetKey(), "In-Band Discovery: No longer discovered%s%s, removed from list",
                 host.empty() ? "" : " on system ", host.c_str());
}

// Removes the ports without `mark`, the number of the lite cycle that has just ended. Returns true if a port was
// removed. The caller must hold the lock of the list. Some missing ports remain:
// - Local ports remain until the next full cycle.
// - Ports with a proxy host remain, but can be managed only through this host from now on.
static bool removePortsNotFoundInCycle(CHbaList& list, uint32_t mark)
{
    bool removed = false;
    for (CHbaEntry* port = list.GetFirstEntry(); port; port = list.GetNextEntry()) {
        if (port->IsLocalPort() && port->GetLinkStatus() == LINK_STATUS_OVERHEATED)
            disco_printf(DISC_LOG_IN_BAND, &port->GetKey(),
                         "In-Band Discovery: Keeping local adapter with above operating temperature");
        // All local ports remain in the list, not only the overheated ones that are logged above.
        if (port->IsLocalPort() || port->ProxyOnly() || port->GetDiscoveryMark() == mark)
            continue;
        if (port->HasProxy()) {
            port->SetProxyOnlyAccess(true);
            continue;
        }
        logRemoval(*port);
        list.RemoveCurrentEntry();
        removed = true;
    }
    return removed;
}

// Ends a lite cycle: removes the ports that it has not found from the main list and the slow list. Returns true if the
// main list has changed since the cycle began. Programs do not see the slow list, so its changes do not count.
bool DiscoveryRun::RemoveMissingPortsAndDetectChange()
{
    std::lock_guard lock(*m_mainList);
    disco_printf(DISC_LOG_IN_BAND, nullptr, "In-Band Discovery: Checking for undiscovered HBAs on main discovery list");
    const bool removed = removePortsNotFoundInCycle(*m_mainList, m_discoveryMark);
    if (const auto slowList = m_slowDiscover.GetHbaList(); slowList && !m_cycles.IsStopRequested()) {
        disco_printf(DISC_LOG_IN_BAND, nullptr,
                     "In-Band Discovery: Checking for undiscovered HBAs on slow discovery list");
        std::lock_guard slowLock(*slowList);
        removePortsNotFoundInCycle(*slowList, m_discoveryMark);
    }
    return removed || m_mainList->IsModified();
}

// ---- Out-of-band discovery

bool DiscoveryRun::HasOutOfBandChanges() const
{
    return m_oobDiscover && m_oobDiscover->DiscoveryListChanged();
}

// Waits for the end of the out-of-band cycle. Meanwhile, sends intermediate reports of changes at regular intervals.
// The final report follows in EndCycle(), when both requested cycles have ended.
void DiscoveryRun::WaitForEndOfOutOfBandCycle()
{
    if (!m_oobDiscover || !(m_oobDiscover->GetDiscoveryState() & OOB_THREAD_RUNNING))
        return;
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Main Discovery: Waiting for OOB discovery to complete");
    // The first intermediate report includes the changes of the in-band cycle. m_hasChangesToReport keeps its value,
    // because the final report includes these changes, too.
    bool hasUnreportedInBandChanges = m_hasChangesToReport;
    ProgressTimer progress(GetIntermediateCBInterval());
    while (!m_oobDiscover->WaitUntilIdle(CHECK_INTERVAL) && !m_cycles.IsStopRequested()) {
        if (!progress.RestartIfDue())
            continue;
        disco_printf(DISC_LOG_IN_BAND, nullptr, "Main Discovery waiting for OOB: checking to do int. callback\n");
        if (m_oobDiscover->ClearListChanged() || hasUnreportedInBandChanges)
            ReportIntermediateChange();
        hasUnreportedInBandChanges = false;
    }
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Main Discovery: OOB discovery completed");
    if (m_hasChangesToReport)
        return;  // the final report mentions a change in any case
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Main Discovery: Checking OOB discovery for changes.");
    m_hasChangesToReport = HasOutOfBandChanges();
    if (m_hasChangesToReport)
        disco_printf(DISC_LOG_IN_BAND, nullptr, "Main Discovery: OOB discovery list changed");
}
