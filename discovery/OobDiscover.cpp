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

// The last line with the key counts. 0, with which nothing starts, for a value that is no port.
static uint16_t GetOobSocketNumber()
{
    std::string file;
    readWholeFile(DISC_SETTINGS_FILE, file);
    uint16_t port = DEFAULT_OOB_PORT;
    for (size_t key = 0; (key = file.find(AGENT_PORT_KEY, key)) != std::string::npos; ++key) {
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
    constexpr uint32_t REQUEST_TIMEOUT = 10;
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
    m_pool.TerminateThreadsImmediate();
    m_thread.Terminate();
}

bool COOBHbaDiscover::StartDiscoveryCycle()
{
    int32_t keepOpen = OOB_CACHE_KEEP_OPEN;
    RM_OOBHandleCacheControl(&keepOpen);
    std::lock_guard lock(m_lock);
    if (!(m_state & OOB_THREAD_RUNNING))
        return false;
    const bool starts = !(m_state & OOB_IN_CYCLE);
    m_state |= starts ? OOB_PERIODIC | OOB_FORCED | OOB_IN_CYCLE : OOB_FORCED;
    m_change.notify_all();
    return starts;
}

void COOBHbaDiscover::KillDiscoveryCycle(bool giveUp)
{
    std::unique_lock lock(m_lock);
    if (!(m_state & OOB_IN_CYCLE))
        return;
    m_state |= OOB_STOP_REQUESTED;
    m_change.notify_all();
    const auto hasEnded = [this, before = m_cyclesDone] { return m_cyclesDone != before; };
    if (!giveUp)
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
    KillDiscoveryCycle(false);
}

void COOBHbaDiscover::ChangeDiscoveryInterval(uint32_t seconds)
{
    std::lock_guard lock(m_lock);
    if (!(m_state & OOB_THREAD_RUNNING))
        return;
    if (isAllowedInterval(seconds))
        m_interval = seconds;
    if (seconds == 0) {
        disco_printf(DISC_LOG_OOB, nullptr, "Discovery interval = 0 - pausing OOB discovery");
        m_state &= ~OOB_PERIODIC;
        if (m_state & OOB_IN_CYCLE)
            m_state |= OOB_STOP_REQUESTED;  // a callback from within the cycle may ask for it: nobody waits
    } else {
        disco_printf(DISC_LOG_OOB, nullptr, "New OOB discovery interval = %d seconds", m_interval);
        if (m_interval != 0 && m_state & OOB_PERIODIC)
            m_state |= OOB_IN_CYCLE;  // the new wait begins after a cycle
    }
    m_change.notify_all();
}

uint32_t COOBHbaDiscover::GetDiscoveryState() const
{
    std::lock_guard lock(m_lock);
    return m_state;
}

bool COOBHbaDiscover::DiscoveryListChanged() const
{
    return m_listChanged;
}

bool COOBHbaDiscover::ClearListChanged()
{
    return m_listChanged.exchange(false);
}

uint16_t COOBHbaDiscover::GetIpPortNumber() const
{
    return m_agentPort;
}

// ---- The thread

static void closeIdleConnections()
{
    int32_t control = -1;
    RM_OOBHandleCacheControl(&control);
    control |= OOB_CACHE_FLUSH;
    RM_OOBHandleCacheControl(&control);
}

void COOBHbaDiscover::DiscoveryProc()
{
    disco_printf(DISC_LOG_OOB, nullptr, "Main OOB discovery thread running");
    while (BeginCycle()) {
        DoOOBDiscovery(*m_cycle);
        closeIdleConnections();
        EndCycle();
    }
    disco_printf(DISC_LOG_OOB, nullptr, "OOB main discovery thread terminated");
    std::lock_guard lock(m_lock);
    m_state = 0;
    ++m_cyclesDone;  // a cycle that was requested does not come any more
    m_change.notify_all();
}

// Waits until a cycle is requested or due. False when the thread is to end.
bool COOBHbaDiscover::BeginCycle()
{
    std::unique_lock lock(m_lock);
    const auto waitBegin = std::chrono::steady_clock::now();
    while (!m_isTerminating && !(m_state & OOB_IN_CYCLE)) {
        const auto waitEnd = waitBegin + std::chrono::seconds(m_interval);
        if (!(m_state & OOB_PERIODIC) || m_interval == 0)
            m_change.wait(lock);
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
    constexpr uint32_t MILESTONE = DISC_LOG_CYCLES | DISC_LOG_OOB;
    disco_printf(MILESTONE, nullptr, "OOB DISCOVERY CYCLE - Starting discovery cycle");
    ProcessHostsFile(cycle);
    if (IsStopRequested()) {
        disco_printf(MILESTONE | DISC_LOG_OOB_SUMMARY, nullptr, "Forced stop of OOB discovery cycle");
        return;
    }
    const uint32_t discovered = cycle.CountHosts() ? ProbeHosts(cycle) : 0;
    if (!IsStopRequested()) {
        RemoveUnDiscOOBEntries(cycle);
        NotifyOfChange();
    }
    disco_printf(MILESTONE | DISC_LOG_OOB_SUMMARY, nullptr, "OOB DISCOVERY CYCLE DONE (%d)\n", discovered);
}

// Forced cycles are the engine's to report.
void COOBHbaDiscover::NotifyOfChange()
{
    if (GetDiscoveryState() & OOB_FORCED || !ClearListChanged())
        return;
    disco_printf(DISC_LOG_OOB, nullptr, "OOB DISCOVERY callback\n");
    m_owner->DoCallBack(true, false, false);
}

static Lines linesOf(const HostsFileKind& file, const char* whenMissing)
{
    std::optional<Lines> lines = ReadHostsFileUnderLock(file);
    if (!lines)
        disco_printf(DISC_LOG_OOB, nullptr, "%s", whenMissing);
    return std::move(lines).value_or(Lines());
}

static void addHost(COobIpAddressList& hosts, const RM_IP_INFO& address)
{
    const bool isNew = hosts.AddEntry(address);
    disco_printf(DISC_LOG_OOB, nullptr,
                 isNew ? "OOB: Adding host %s to host list" : "OOB: Duplicate host %s in host file",
                 FmtIpAddress(address).c_str());
}

// Hosts that left the last cycle unanswered come last, so that they keep no worker from the others.
void COOBHbaDiscover::ProcessHostsFile(Cycle& cycle) const
{
    disco_printf(DISC_LOG_OOB, nullptr, "OOB: Processing host list");
    for (const std::string& line : linesOf(OOB_HOSTS_FILE, "OOB discovery - host file not found")) {
        if (IsStopRequested())
            return;
        const auto entry = ParseHostEntry(line, m_agentPort);
        RM_IP_INFO address;
        if (entry && RM_RemoteOOBHostAddrV2(entry->address.c_str(), entry->port, &address) == RM_STATUS_OK)
            addHost(m_unreachable.HasEntry(address) ? cycle.unreachableHosts : cycle.hosts, address);
    }
}

void COOBHbaDiscover::ProcessCimHostsFile(COobIpAddressList& hosts) const
{
    disco_printf(DISC_LOG_OOB, nullptr, "OOB: Processing Cim host list");
    for (const std::string& line : linesOf(CIM_HOSTS_FILE, "OOB discovery - cimhost file not found")) {
        if (IsStopRequested())
            return;
        const auto host = ParseCimHostEntry(line);
        RM_IP_INFO address;
        if (!host || RM_RemoteCimHostAddrV2(host->address, uint16_t(host->port), &address) != RM_STATUS_OK)
            continue;
        addHost(hosts, address);
        static constexpr const char* VERBS[] = {"Adding", "Updating", "Duplicate"};
        if (const CimHostChange entry = AddOrReplaceCimHost(*host); entry != CimHostChange::Refused)
            disco_printf(DISC_LOG_OOB, nullptr, "OOB: %s Cim host %s in RMAPI/CIMAPI List", VERBS[int(entry)],
                         host->address);
    }
}

// Returns the number of ports that were found.
uint32_t COOBHbaDiscover::ProbeHosts(Cycle& cycle)
{
    constexpr uint32_t SUMMARY = DISC_LOG_OOB_SUMMARY | DISC_LOG_OOB;
    const auto run = [](CRizTpThread* worker, void* self) {
        static_cast<COOBHbaDiscover*>(self)->HbaDiscoveryProc(worker);
    };
    m_pool.AdjustThreadCount(std::min(cycle.CountHosts(), MAX_WORKERS), run, this);
    disco_printf(DISC_LOG_OOB, nullptr, "OOB Discovery: Enabling discovery threads");
    m_pool.EnableThreads();
    WaitForWorkers(cycle);
    if (cycle.TakeNextHost()) {  // no worker could be started, so what is known stays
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
    disco_printf(SUMMARY, nullptr,
                 "All OOB port discovery threads idle, discovered %d HBAs, merging with list of %d HBAs", discovered,
                 mainList->InterlockedGetCount());
    MergeFoundPorts(cycle, true);
    disco_printf(SUMMARY, nullptr, "After merging with lists - list now has %d HBAs", mainList->InterlockedGetCount());
    return discovered;
}

// What is found gets into the main list from time to time: a host that is silent should not hold back the others.
void COOBHbaDiscover::WaitForWorkers(Cycle& cycle)
{
    constexpr auto LEAD = 2s;  // before the engine reports it
    const auto interval = std::chrono::seconds(m_owner->GetIntermediateCBInterval()) - LEAD;
    const auto isOver = [this] { return m_isTerminating || m_state & OOB_STOP_REQUESTED || m_pool.AllThreadsIdle(); };
    std::unique_lock lock(m_lock);
    if (interval <= LEAD)
        return m_change.wait(lock, isOver);
    while (!m_change.wait_for(lock, interval, isOver)) {
        lock.unlock();
        disco_printf(DISC_LOG_IN_BAND | DISC_LOG_OOB, nullptr, "OOB discovery: doing intermediate list update\n");
        MergeFoundPorts(cycle, false);
        NotifyOfChange();
        lock.lock();
    }
}

void COOBHbaDiscover::MergeFoundPorts(Cycle& cycle, bool final)
{
    const std::shared_ptr<CHbaList> mainList = m_owner->GetMainList();
    if (mainList && mainList->MergeLists(cycle.foundPorts, false, final))
        m_listChanged = true;
}

// Ports that no host reported can no longer be managed through one.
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
