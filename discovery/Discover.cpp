#include "discovery/Discover.h"

#include <pthread.h>

#include <system_error>
#include <thread>

#include "RmAdapterInfo.h"
#include "RmCim.h"
#include "RmHost.h"
#include "RmLibrary.h"
#include "common/Bytes.h"
#include "common/DiscSettings.h"
#include "common/ProcessWide.h"
#include "discovery/DiscLog.h"
#include "discovery/DiscoveryRun.h"

CHbaDiscover& gHbaDiscover()
{
    static constinit ProcessWide<CHbaDiscover, AfterFork::Recreate> engine;
    return engine.get();
}

// ---- Access to the ports, also for forked children

static std::mutex gRunLock;  // guards gDiscoveryOfThisOrParentProcess and CHbaDiscover::m_run
// The discovery run whose list of ports this process can read. A forked child can read the list of its parent, until it
// starts or ends discovery itself.
//
// This pointer is never destroyed, because threads can outlive main().
static std::shared_ptr<DiscoveryRun>& gDiscoveryOfThisOrParentProcess = *new std::shared_ptr<DiscoveryRun>;

// Returns null if discovery is not running, neither in this process nor in the parent from which it was forked.
static std::shared_ptr<DiscoveryRun> getDiscoveryOfThisOrParentProcess()
{
    std::lock_guard lock(gRunLock);
    return gDiscoveryOfThisOrParentProcess;
}

// Locks all lists of ports before a fork, so that the child does not inherit a list that another thread is changing.
// HbaList.h defines the order of these locks.
static void lockPortListsForFork()
{
    gRunLock.lock();
    if (gDiscoveryOfThisOrParentProcess)
        gDiscoveryOfThisOrParentProcess->GetMainList()->lock();
    for (std::mutex* lock : {&g_TargetLock, &g_VFListLock, &g_VPortLock, &g_VPTargetLock})
        lock->lock();
}

static void unlockPortListsAfterFork()
{
    for (std::mutex* lock : {&g_VPTargetLock, &g_VPortLock, &g_VFListLock, &g_TargetLock})
        lock->unlock();
    if (gDiscoveryOfThisOrParentProcess)
        gDiscoveryOfThisOrParentProcess->GetMainList()->unlock();
    gRunLock.unlock();
}

static const int gForkHandlers =
    pthread_atfork(lockPortListsForFork, unlockPortListsAfterFork, unlockPortListsAfterFork);

// ---- Start and end

// Starts the management library. Returns true if RM_ExitLib() must be called later. This can be necessary even if
// RM_InitLib() reports a failure. But if another part of this process was already using the library, RM_ExitLib() would
// end it too early.
static bool startManagementLibrary()
{
    const auto isRunning = [] {
        uint32_t count;  // not used; RM_GetCimCount() succeeds only if the library is running
        return RM_GetCimCount(&count) == RM_STATUS_OK;
    };
    const bool wasRunning = isRunning();
    return RM_InitLib() == RM_STATUS_OK || (!wasRunning && isRunning());
}

// Destroys the run on a new thread, and does not wait. The destructor can take minutes, because threads of the run may
// still wait for a remote host.
static void destroyDiscoveryRunInBackground(DiscoveryRun* run, const std::shared_ptr<DiscoverySharedState>& sharedState,
                                            bool usesLibrary)
{
    const auto destroyRun = [run, sharedState, usesLibrary] {
        delete run;
        if (usesLibrary)
            RM_ExitLib();
        sharedState->activeRuns.Add(-1);  // Terminate() may be waiting for this
    };
    try {
        std::thread(destroyRun).detach();
    } catch (const std::system_error&) {  // the system cannot create a new thread
        destroyRun();
    }
}

CHbaDiscover::CHbaDiscover() : m_sharedState(std::make_shared<DiscoverySharedState>())
{
    OpenDiscoLog();
    int32_t fullDiscovery = 0, workers = 0;
    getDiscConfigIntValue(&fullDiscovery, "DISCO_FULL_DISCOVERY");
    getDiscConfigIntValue(&workers, "DISCO_MAX_THREADS");
    m_sharedState->fullDiscovery = fullDiscovery != 0;
    if (workers >= 1 && workers <= int32_t(CRizThreadPool::MAX_THREADS))
        m_sharedState->maxWorkers = unsigned(workers);
}

CHbaDiscover::~CHbaDiscover()
{
    if (GetCurrentDiscoveryRun())
        Terminate();
}

std::shared_ptr<DiscoveryRun> CHbaDiscover::GetCurrentDiscoveryRun() const
{
    std::lock_guard lock(gRunLock);
    return m_run;
}

std::shared_ptr<DiscoveryRun> CHbaDiscover::ReplaceDiscoveryRun(std::shared_ptr<DiscoveryRun> run)
{
    std::lock_guard lock(gRunLock);
    gDiscoveryOfThisOrParentProcess = run;  // a forked child reads the ports of this run
    return std::exchange(m_run, std::move(run));
}

void CHbaDiscover::RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void* userArgument)
{
    m_sharedState->listener.Register(callback, mask, userArgument);
}

bool CHbaDiscover::Startup(uint32_t interval, uint32_t oobInterval, bool localOnly)
{
    std::lock_guard lock(m_startLock);
    if (GetCurrentDiscoveryRun())
        return false;
    // If the management library cannot be started, discovery starts nevertheless. Then each call of the library fails,
    // and the log contains the reason.
    const bool usesLibrary = startManagementLibrary();
    interval = isAllowedInterval(interval) ? interval : DEFAULT_INTERVAL;
    disco_printf(DISC_LOG_ALWAYS, nullptr, "Discovery startup");
    disco_printf(DISC_LOG_IN_BAND, nullptr, "In-band interval = %u seconds", interval);
    m_sharedState->activeRuns.Add(1);
    // When nobody uses this run any more, destroyDiscoveryRunInBackground() destroys it.
    const std::shared_ptr<DiscoveryRun> run(new DiscoveryRun(m_sharedState, {interval, oobInterval, localOnly}),
                                            [sharedState = m_sharedState, usesLibrary](DiscoveryRun* ended) {
                                                destroyDiscoveryRunInBackground(ended, sharedState, usesLibrary);
                                            });
    ReplaceDiscoveryRun(run);  // before Start(), because callbacks can read the list of ports at once
    if (run->Start())
        return true;
    ReplaceDiscoveryRun(nullptr);
    return false;
}

void CHbaDiscover::Terminate()
{
    constexpr std::chrono::seconds MAX_WAIT(1), MAX_WAIT_FOR_ADAPTERS(4);
    std::lock_guard lock(m_startLock);
    std::shared_ptr<DiscoveryRun> run = ReplaceDiscoveryRun(nullptr);
    if (!run)
        return;
    disco_printf(DISC_LOG_ALWAYS, nullptr, "Terminating discovery");
    run->Stop();
    run.reset();
    // Wait a few seconds for threads that still use adapters or the management library, because the caller may end the
    // process as soon as this function returns.
    m_sharedState->adapterUsers.WaitUntilNone(MAX_WAIT_FOR_ADAPTERS);
    m_sharedState->activeRuns.WaitUntilNone(MAX_WAIT);
    disco_printf(DISC_LOG_ALWAYS, nullptr, "Discovery terminated");
}

// ---- Control

void CHbaDiscover::PauseDiscovery()
{
    if (const auto run = GetCurrentDiscoveryRun())
        run->PauseDiscovery();
}

bool CHbaDiscover::StartDiscoveryCycle()
{
    const auto run = GetCurrentDiscoveryRun();
    return run && run->StartDiscoveryCycle();
}

void CHbaDiscover::KillDiscoveryCycle(bool hasWaitLimit)
{
    if (const auto run = GetCurrentDiscoveryRun())
        run->KillDiscoveryCycle(hasWaitLimit);
}

// Returns true if an in-band cycle is running.
bool CHbaDiscover::InDiscoveryCycle() const
{
    const auto run = GetCurrentDiscoveryRun();
    return run && run->InDiscoveryCycle();
}

void CHbaDiscover::ChangeDiscoveryInterval(uint32_t seconds)
{
    if (const auto run = GetCurrentDiscoveryRun())
        run->ChangeDiscoveryInterval(seconds);
}

void CHbaDiscover::ChangeOOBDiscoveryInterval(uint32_t seconds)
{
    if (const auto run = GetCurrentDiscoveryRun())
        run->ChangeOOBDiscoveryInterval(seconds);
}

// Requests that a single port is read again, on another thread.
bool CHbaDiscover::DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items)
{
    const auto run = GetCurrentDiscoveryRun();
    return run && run->DirectedDiscoveryUpdate(port, items);
}

// ---- Results

static bool isLocalFibreChannelPort(const CHbaEntry& port)
{
    return port.IsLocalPort() && !(port.GetSpecialFeatures() & (FUNCTION_NIC | FUNCTION_ISCSI));
}

// Makes the agent of this host the proxy of all local Fibre Channel ports. Under secure management, clients must manage
// these ports through the agent, because it checks their rights.
static void setLocalAgentAsProxyOfLocalPorts(CHbaList& ports, uint16_t agentPort)
{
    const RM_IP_INFO thisHost{.address = {127, 0, 0, 1}, .port = agentPort};
    for (auto& [name, port] : ports) {
        if (!isLocalFibreChannelPort(port))
            continue;
        port.SetProxyIpInfo(thisHost);
        port.SetProxyOnlyAccess(true);
    }
}

// Returns a copy of the main list. A forked child receives its parent's list until it starts discovery itself. Under
// secure management, local Fibre Channel ports can be managed only through the agent of this host.
std::shared_ptr<CHbaList> CHbaDiscover::GetCurrentHbaList()
{
    const auto discovery = getDiscoveryOfThisOrParentProcess();
    if (!discovery)
        return nullptr;
    const std::shared_ptr<CHbaList> copies = discovery->GetMainList()->CopyList();
    uint32_t secure = 0;
    RM_GetSecureMgmtConfig(&secure);
    const COOBHbaDiscover* oobDiscover = discovery->GetOOBDiscover();
    if (secure)
        setLocalAgentAsProxyOfLocalPorts(*copies, oobDiscover ? oobDiscover->GetIpPortNumber() : DEFAULT_OOB_PORT);
    return copies;
}

// Returns the hosts of the discovered ports. Until a forked child starts discovery itself, it receives the hosts that
// its parent process had found.
CSystemList CHbaDiscover::GetCurrentSystemList()
{
    const auto discovery = getDiscoveryOfThisOrParentProcess();
    if (!discovery)
        return {};
    const auto mainList = discovery->GetMainList();
    std::lock_guard lock(*mainList);
    return CreateSystemListFromHbaList(*mainList);
}

bool CHbaDiscover::GetiSCSINames(HBA_NAME name, discovery_iscsi_names* names)
{
    if (!names)
        return false;
    *names = {};
    const auto run = getDiscoveryOfThisOrParentProcess();
    const auto port = run ? run->GetMainList()->CopyEntry(name) : std::nullopt;
    if (!port || !(port->GetSpecialFeatures() & FUNCTION_ISCSI))
        return false;
    const auto copyName = [](auto& field, const char* text) { copyText(field, text ? text : ""); };
    copyName(names->initiatorName, port->GetISCSINames().GetInitiatorName());
    copyName(names->defaultName, port->GetISCSINames().GetDefaultName());
    copyName(names->alias, port->GetISCSINames().GetAlias());
    return true;
}

// ---- Remote hosts

static constexpr int OUT_OF_BAND_IS_OFF = 1;  // AddOOBHost() and AddCimHost() return this value

int CHbaDiscover::AddOOBHost(const char* host)
{
    const auto run = GetCurrentDiscoveryRun();
    return run && run->GetOOBDiscover() ? run->GetOOBDiscover()->AddOOBHost(host) : OUT_OF_BAND_IS_OFF;
}

int CHbaDiscover::AddCimHost(const CIMCredentials* credentials)
{
    const auto run = GetCurrentDiscoveryRun();
    return run && run->GetOOBDiscover() ? run->GetOOBDiscover()->AddCimHost(credentials) : OUT_OF_BAND_IS_OFF;
}

// Calls change() with the object of out-of-band discovery. If out-of-band discovery is off, the function creates a
// temporary object, so that hosts can still be removed from the host files.
template <typename Change>
static int callWithOutOfBandDiscovery(const std::shared_ptr<DiscoveryRun>& run, const Change& change)
{
    if (run && run->GetOOBDiscover())
        return change(*run->GetOOBDiscover());
    COOBHbaDiscover temporary(/* owner */ nullptr);  // never started, so it needs no owner
    return change(temporary);
}

int CHbaDiscover::RemoveOOBHost(const char* host)
{
    return callWithOutOfBandDiscovery(GetCurrentDiscoveryRun(),
                                      [&](COOBHbaDiscover& hosts) { return hosts.RemoveOOBHost(host); });
}

int CHbaDiscover::RemoveCimHost(const CIMCredentials* credentials)
{
    return callWithOutOfBandDiscovery(GetCurrentDiscoveryRun(),
                                      [&](COOBHbaDiscover& hosts) { return hosts.RemoveCimHost(credentials); });
}
