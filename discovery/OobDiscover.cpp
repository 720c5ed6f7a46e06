#include "discovery/OobDiscover.h"

#include <algorithm>
#include <cstdlib>

#include "RmHost.h"
#include "common/DiscSettings.h"
#include "common/Files.h"
#include "common/Settings.h"
#include "discovery/DiscLog.h"
#include "discovery/HostFiles.h"

using namespace std::chrono_literals;

constexpr unsigned MAX_WORKERS = 14;

// ---- Settings

// Returns the TCP port of agents from the discovery settings. If there are several values, the last one is used.
// Returns 0 if the value is not a TCP port. Out-of-band discovery then does not start.
static uint16_t GetOobSocketNumber()
{
    std::string file;
    readWholeFile(DISC_SETTINGS_FILE, file);
    uint16_t port = DEFAULT_OOB_PORT;
    for (size_t key = file.find(AGENT_PORT_KEY); key != std::string::npos; key = file.find(AGENT_PORT_KEY, key + 1)) {
        const std::string line = file.substr(key, file.find('\n', key) - key);
        const size_t value = line.find_first_not_of(":", line.find(':'));
        if (value == std::string::npos)
            continue;
        const long number = strtol(line.c_str() + value, nullptr, 0);
        port = number >= 0 && number <= UINT16_MAX ? uint16_t(number) : 0;
    }
    return port;
}

// ---- Start, end and requests

COOBHbaDiscover::COOBHbaDiscover(DiscoveryOwner* owner) : m_owner(owner), m_agentPort(GetOobSocketNumber()) {}

COOBHbaDiscover::~COOBHbaDiscover()
{
    Terminate();
}

void COOBHbaDiscover::Startup(uint32_t interval)
{
    constexpr uint32_t REQUEST_TIMEOUT = 10;  // in seconds
    m_agentPort = GetOobSocketNumber();
    RM_SetOOBTimeout(REQUEST_TIMEOUT);
    if (!isValidAgentPort(m_agentPort)) {
        disco_printf(DISC_LOG_OOB, nullptr, "OOB discovery not started (illegal port number %d", m_agentPort.load());
        return;
    }
    std::lock_guard lock(m_lock);
    if (m_state || interval == DISC_NO_OUT_OF_BAND)
        return;
    m_interval = isAllowedInterval(interval) ? interval : DEFAULT_INTERVAL;
    disco_printf(DISC_LOG_OOB, nullptr, "OOB discovery startup (interval = %d seconds)", m_interval);
    const auto run = [](void* self) -> void* {
        static_cast<COOBHbaDiscover*>(self)->DiscoveryProc();
        return nullptr;
    };
    m_isTerminating = false;
    // The first cycle begins at once, and counts as a requested cycle.
    if (m_thread.Create(run, this))
        m_state = OOB_THREAD_RUNNING | OOB_PERIODIC | OOB_FORCED | OOB_IN_CYCLE;
}

void COOBHbaDiscover::Terminate()
{
    {
        std::lock_guard lock(m_lock);
        m_state &= ~OOB_PERIODIC;
        m_isTerminating = true;
    }
    m_change.notify_all();
    m_pool.TerminateThreadsImmediate();  // does not wait for the workers
    m_thread.Terminate();                // waits for the thread that runs the cycles
}

// Requests a cycle. If a cycle is already running, it becomes the requested cycle, and the function returns false.
bool COOBHbaDiscover::StartDiscoveryCycle()
{
    // From now on, connections to remote hosts stay open for the next request. AddOOBHost() may have switched this off
    // (see OOB_HOST_BATCH).
    int32_t keepOpen = OOB_CACHE_KEEP_OPEN;
    RM_OOBHandleCacheControl(&keepOpen);
    std::lock_guard lock(m_lock);
    if (!(m_state & OOB_THREAD_RUNNING))
        return false;
    const bool startsNewCycle = !(m_state & OOB_IN_CYCLE);
    m_state |= OOB_FORCED;
    if (startsNewCycle)
        m_state |= OOB_IN_CYCLE | OOB_PERIODIC;  // OOB_PERIODIC ends a pause: regular cycles follow the requested one
    m_change.notify_all();
    return startsNewCycle;
}

// Stops the running cycle, and waits for its end. With `hasWaitLimit`, the function waits at most 5 seconds.
void COOBHbaDiscover::KillDiscoveryCycle(bool hasWaitLimit)
{
    std::unique_lock lock(m_lock);
    if (!(m_state & OOB_IN_CYCLE))
        return;
    m_state |= OOB_STOP_REQUESTED;
    m_change.notify_all();
    const auto hasEnded = [this, cyclesDoneBefore = m_cyclesDone] { return m_cyclesDone != cyclesDoneBefore; };
    if (!hasWaitLimit)
        m_change.wait(lock, hasEnded);
    else if (!m_change.wait_for(lock, 5s, hasEnded))
        disco_printf(DISC_LOG_CYCLES | DISC_LOG_OOB, nullptr,
                     "OOB Discovery terminating - giving up wait for current discovery cycle to end");
}

bool COOBHbaDiscover::WaitUntilIdle(int milliseconds)
{
    std::unique_lock lock(m_lock);
    return m_change.wait_for(lock, std::chrono::milliseconds(milliseconds),
                             [this] { return !(m_state & OOB_IN_CYCLE); });
}

void COOBHbaDiscover::PauseDiscovery()
{
    {
        std::lock_guard lock(m_lock);
        m_state &= ~OOB_PERIODIC;
    }
    KillDiscoveryCycle(WAIT_UNTIL_STOPPED);
}

void COOBHbaDiscover::ChangeDiscoveryInterval(uint32_t seconds)
{
    std::lock_guard lock(m_lock);
    if (!(m_state & OOB_THREAD_RUNNING))
        return;
    if (isAllowedInterval(seconds))  // 0 is allowed, too
        m_interval = seconds;
    if (seconds == 0) {
        disco_printf(DISC_LOG_OOB, nullptr, "Discovery interval = 0 - pausing OOB discovery");
        m_state &= ~OOB_PERIODIC;  // begins the pause; only StartDiscoveryCycle() ends it
        if (m_state & OOB_IN_CYCLE)
            // Do not wait for the end of the cycle. The caller may be a callback of this cycle, and would wait for
            // itself.
            m_state |= OOB_STOP_REQUESTED;
    } else {
        disco_printf(DISC_LOG_OOB, nullptr, "New OOB discovery interval = %d seconds", m_interval);
        // Start a cycle at once, even if the new interval is not allowed. But during a pause, or with the interval 0,
        // cycles run only on request.
        const bool runsOnlyOnRequest = m_interval == 0 || !(m_state & OOB_PERIODIC);
        if (!runsOnlyOnRequest)
            m_state |= OOB_IN_CYCLE;
    }
    m_change.notify_all();
}

uint32_t COOBHbaDiscover::GetDiscoveryState() const
{
    std::lock_guard lock(m_lock);
    return m_state;
}

// Returns true if the list of discovered ports has changed since the program's callback was last notified.
bool COOBHbaDiscover::DiscoveryListChanged() const
{
    return m_listChanged;
}

bool COOBHbaDiscover::ClearListChanged()
{
    return m_listChanged.exchange(false);
}

// Returns the TCP port of the management agents.
uint16_t COOBHbaDiscover::GetIpPortNumber() const
{
    return m_agentPort;
}

// ---- The thread

static void closeIdleConnections()
{
    constexpr int32_t CHANGE_NOTHING = -1;
    int32_t control = CHANGE_NOTHING;
    RM_OOBHandleCacheControl(&control);  // stores the current setting in `control`
    control |= OOB_CACHE_FLUSH;          // the next call keeps this setting, and closes all idle connections
    RM_OOBHandleCacheControl(&control);
}

void COOBHbaDiscover::DiscoveryProc()
{
    disco_printf(DISC_LOG_OOB, nullptr, "Main OOB discovery thread running");
    while (WaitAndBeginCycle()) {
        DoOOBDiscovery(*m_cycle);
        closeIdleConnections();
        EndCycle();
    }
    disco_printf(DISC_LOG_OOB, nullptr, "OOB main discovery thread terminated");
    std::lock_guard lock(m_lock);
    m_state = 0;
    // If a cycle was requested shortly before this thread ends, the cycle never runs. Count this cycle as done
    // nevertheless, because KillDiscoveryCycle() may be waiting for its end.
    ++m_cyclesDone;
    m_change.notify_all();
}

// Waits until a cycle is requested or due. Returns false if the thread must end.
bool COOBHbaDiscover::WaitAndBeginCycle()
{
    std::unique_lock lock(m_lock);
    const auto waitBegin = std::chrono::steady_clock::now();
    while (!m_isTerminating && !(m_state & OOB_IN_CYCLE)) {
        const auto waitEnd = waitBegin + std::chrono::seconds(m_interval);
        if (!(m_state & OOB_PERIODIC) || m_interval == 0)
            m_change.wait(lock);  // during a pause, or with an interval of 0, cycles begin only on request
        else if (std::chrono::steady_clock::now() < waitEnd)
            m_change.wait_until(lock, waitEnd);
        else
            m_state |= OOB_IN_CYCLE;
    }
    if (m_isTerminating)
        return false;
    m_cycle = std::make_shared<Cycle>();
    return true;
}

void COOBHbaDiscover::EndCycle()
{
    std::lock_guard lock(m_lock);
    m_cycle = nullptr;
    m_state &= ~(OOB_IN_CYCLE | OOB_FORCED | OOB_STOP_REQUESTED);
    ++m_cyclesDone;
    m_change.notify_all();
}

bool COOBHbaDiscover::IsStopRequested() const
{
    std::lock_guard lock(m_lock);
    return m_isTerminating || m_state & OOB_STOP_REQUESTED;
}

// ---- One cycle

void COOBHbaDiscover::DoOOBDiscovery(Cycle& cycle)
{
    constexpr uint32_t LOG_MILESTONE = DISC_LOG_CYCLES | DISC_LOG_OOB;
    disco_printf(LOG_MILESTONE, nullptr, "OOB DISCOVERY CYCLE - Starting discovery cycle");
    ProcessHostsFile(cycle);
    if (IsStopRequested()) {
        disco_printf(LOG_MILESTONE | DISC_LOG_OOB_SUMMARY, nullptr, "Forced stop of OOB discovery cycle");
        return;
    }
    const uint32_t discovered = cycle.CountHosts() ? ReadPortsOfAllHosts(cycle) : 0;
    if (!IsStopRequested()) {
        RemoveUnDiscOOBEntries(cycle);  // removes the ports that no host has reported in this cycle
        ReportMainListChangeIfAny();
    }
    disco_printf(LOG_MILESTONE | DISC_LOG_OOB_SUMMARY, nullptr, "OOB DISCOVERY CYCLE DONE (%d)\n", discovered);
}

// Calls the callback if the main list has changed. Does nothing in a requested cycle: then DiscoveryRun reports the
// changes, together with those of the in-band cycle.
void COOBHbaDiscover::ReportMainListChangeIfAny()
{
    if (GetDiscoveryState() & OOB_FORCED || !ClearListChanged())
        return;
    disco_printf(DISC_LOG_OOB, nullptr, "OOB DISCOVERY callback\n");
    m_owner->ReportChange();
}

static Lines readHostLines(const HostListFileKind& file, const char* missingFileMessage)
{
    std::optional<Lines> lines = ReadHostsFileUnderLock(file);
    if (!lines)
        disco_printf(DISC_LOG_OOB, nullptr, "%s", missingFileMessage);
    return std::move(lines).value_or(Lines());
}

static void addHost(COobIpAddressList& hosts, const RM_IP_INFO& address)
{
    const bool isNew = hosts.AddEntry(address);
    disco_printf(DISC_LOG_OOB, nullptr,
                 isNew ? "OOB: Adding host %s to host list" : "OOB: Duplicate host %s in host file",
                 FmtIpAddress(address).c_str());
}

// Reads the host list into `cycle`. Hosts that did not reply in the last cycle are contacted last, so that they do not
// delay the others.
void COOBHbaDiscover::ProcessHostsFile(Cycle& cycle) const
{
    disco_printf(DISC_LOG_OOB, nullptr, "OOB: Processing host list");
    for (const std::string& line : readHostLines(OOB_HOSTS_FILE, "OOB discovery - host file not found")) {
        if (IsStopRequested())
            return;
        const auto entry = ParseHostEntry(line, m_agentPort);
        RM_IP_INFO address;
        if (entry && RM_RemoteOOBHostAddrV2(entry->address.c_str(), entry->port, &address) == RM_STATUS_OK)
            addHost(m_unreachable.HasEntry(address) ? cycle.unreachableHosts : cycle.hosts, address);
    }
}

// Reads the list of hosts with a CIM server. Adds these hosts to `hosts`, and to the table of the management library.
void COOBHbaDiscover::ProcessCimHostsFile(COobIpAddressList& hosts) const
{
    disco_printf(DISC_LOG_OOB, nullptr, "OOB: Processing Cim host list");
    for (const std::string& line : readHostLines(CIM_HOSTS_FILE, "OOB discovery - cimhost file not found")) {
        if (IsStopRequested())
            return;
        const auto host = ParseCimHostEntry(line);
        RM_IP_INFO address;
        if (!host || RM_RemoteCimHostAddrV2(host->address, uint16_t(host->port), &address) != RM_STATUS_OK)
            continue;
        addHost(hosts, address);
        static constexpr const char* CHANGE_NAMES[] = {"Adding", "Updating", "Duplicate"};  // by CimHostChange
        if (const CimHostChange change = AddOrReplaceCimHost(*host); change != CimHostChange::Refused)
            disco_printf(DISC_LOG_OOB, nullptr, "OOB: %s Cim host %s in RMAPI/CIMAPI List", CHANGE_NAMES[int(change)],
                         host->address);
    }
}

// Reads the ports of all remote hosts, and merges them into the main list of discovered ports. Returns the number of
// ports that were found.
uint32_t COOBHbaDiscover::ReadPortsOfAllHosts(Cycle& cycle)
{
    constexpr uint32_t LOG_SUMMARY = DISC_LOG_OOB_SUMMARY | DISC_LOG_OOB;
    const auto run = [](CRizTpThread* worker, void* self) {
        static_cast<COOBHbaDiscover*>(self)->HbaDiscoveryProc(worker);
    };
    m_pool.AdjustThreadCount(std::min(cycle.CountHosts(), MAX_WORKERS), run, this);
    disco_printf(DISC_LOG_OOB, nullptr, "OOB Discovery: Enabling discovery threads");
    m_pool.EnableThreads();
    WaitForWorkers(cycle);
    // If there is still a host to read, no worker could be started. Stop the cycle, because it would remove the ports
    // of all remote hosts from the main list.
    if (cycle.TakeNextHost()) {
        std::lock_guard lock(m_lock);
        m_state |= OOB_STOP_REQUESTED;
    }
    if (IsStopRequested()) {
        disco_printf(DISC_LOG_OOB, nullptr, "Forced stop of OOB discovery cycle");
        m_pool.TerminateThreadsImmediate();
        return 0;
    }
    const std::shared_ptr<CHbaList> mainList = m_owner->GetMainList();
    const uint32_t discovered = cycle.foundPorts.InterlockedGetCount();
    if (!mainList)
        return discovered;
    disco_printf(LOG_SUMMARY, nullptr,
                 "All OOB port discovery threads idle, discovered %d HBAs, merging with list of %d HBAs", discovered,
                 mainList->InterlockedGetCount());
    MergeFoundPortsIntoMainList(cycle, CYCLE_ENDED);
    disco_printf(LOG_SUMMARY, nullptr, "After merging with lists - list now has %d HBAs",
                 mainList->InterlockedGetCount());
    return discovered;
}

// Waits until all workers are idle. Regularly merges the found ports into the main list, so that a silent host does not
// delay the ports of other hosts.
void COOBHbaDiscover::WaitForWorkers(Cycle& cycle)
{
    // DiscoveryRun reports the changes of a running cycle at regular intervals. Merge the found ports 2 s before that
    // time, so that the next report includes them.
    constexpr auto TIME_BEFORE_REPORT = 2s;
    const auto reportInterval = std::chrono::seconds(m_owner->GetIntermediateCBInterval());
    const auto mergeInterval = reportInterval - TIME_BEFORE_REPORT;
    // An interval up to this limit means that ports are merged only at the end of the cycle.
    constexpr auto MERGE_ONLY_AT_END = 4s;
    const bool mergesOnlyAtEnd = reportInterval <= MERGE_ONLY_AT_END;
    const auto isFinished = [this] {
        return m_isTerminating || m_state & OOB_STOP_REQUESTED || m_pool.AllThreadsIdle();
    };
    std::unique_lock lock(m_lock);
    if (mergesOnlyAtEnd)
        return m_change.wait(lock, isFinished);
    while (!m_change.wait_for(lock, mergeInterval, isFinished)) {
        lock.unlock();
        disco_printf(DISC_LOG_IN_BAND | DISC_LOG_OOB, nullptr, "OOB discovery: doing intermediate list update\n");
        MergeFoundPortsIntoMainList(cycle, CYCLE_RUNNING);
        ReportMainListChangeIfAny();
        lock.lock();
    }
}

// Adds the ports that the cycle has found to the main list. If `final` is CYCLE_ENDED, also removes the ports that the
// cycle has not found.
void COOBHbaDiscover::MergeFoundPortsIntoMainList(Cycle& cycle, bool final)
{
    const std::shared_ptr<CHbaList> mainList = m_owner->GetMainList();
    if (mainList && mainList->MergeLists(cycle.foundPorts, OUT_OF_BAND, final))
        m_listChanged = true;
}

// Updates the ports of the main list that no remote host has reported in this cycle. Removes ports that can be managed
// only through a remote host. Other ports lose their proxy address.
void COOBHbaDiscover::RemoveUnDiscOOBEntries(Cycle& cycle)
{
    const std::shared_ptr<CHbaList> mainList = m_owner->GetMainList();
    if (!mainList)
        return;
    std::lock_guard lock(*mainList);
    std::lock_guard foundLock(cycle.foundPorts);
    for (CHbaEntry* port = mainList->GetFirstEntry(); port; port = mainList->GetNextEntry()) {
        if (cycle.foundPorts.FindEntry(port->GetKey()))
            continue;
        if (port->ProxyOnly()) {
            disco_printf(DISC_LOG_OOB, &port->GetKey(), "OOB: Removing board for host %s", port->GetHostName().c_str());
            mainList->RemoveCurrentEntry();
        } else if (port->GetProxyAddress() != HBA_NAME{}) {
            port->SetProxyAddress({});
        } else {
            continue;
        }
        m_listChanged = true;
    }
}
