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

// ---- What a forked child reads

// The run whose ports are told. To a child it is no more than its main list; the parent's engine, which nobody
// destroys, keeps the rest.
static std::mutex gRunLock;
static std::shared_ptr<DiscoveryRun>& gToldRun = *new std::shared_ptr<DiscoveryRun>;  // for threads after main

static std::shared_ptr<DiscoveryRun> getToldRun()
{
    std::lock_guard lock(gRunLock);
    return gToldRun;
}

// A fork finds the list whole. All these locks are held for a moment only, and taken in the order of HbaList.h.
static void lockPorts()
{
    gRunLock.lock();
    if (gToldRun)
        gToldRun->GetMainList()->lock();
    for (std::mutex* lock : {&g_TargetLock, &g_VFListLock, &g_VPortLock, &g_VPTargetLock})
        lock->lock();
}

static void unlockPorts()
{
    for (std::mutex* lock : {&g_VPTargetLock, &g_VPortLock, &g_VFListLock, &g_TargetLock})
        lock->unlock();
    if (gToldRun)
        gToldRun->GetMainList()->unlock();
    gRunLock.unlock();
}

static const int gForkGuard = pthread_atfork(lockPorts, unlockPorts, unlockPorts);

// ---- Start and end

// Whether RM_ExitLib has to follow. A start that fails beside another user of the library does not count: an end would
// take the library from that one.
static bool startLibrary()
{
    const auto isUp = [] {
        uint32_t count;
        return RM_GetCimCount(&count) == RM_STATUS_OK;
    };
    const bool wasUp = isUp();
    return RM_InitLib() == RM_STATUS_OK || (!wasUp && isUp());
}

// Nobody should wait with it for threads that sit in a call to another host.
static void endInBackground(DiscoveryRun* run, const std::shared_ptr<DiscoverySharedState>& common, bool usesLibrary)
{
    const auto end = [run, common, usesLibrary] {
        delete run;
        if (usesLibrary)
            RM_ExitLib();
        common->activeRuns.Add(-1);
    };
    try {
        std::thread(end).detach();
    } catch (const std::system_error&) {  // no thread is left
        end();
    }
}

CHbaDiscover::CHbaDiscover() : m_sharedState(std::make_shared<DiscoverySharedState>())
{
    OpenDiscoLog();
    int32_t full = 0, workers = 0;
    getDiscConfigIntValue(&full, "DISCO_FULL_DISCOVERY");
    getDiscConfigIntValue(&workers, "DISCO_MAX_THREADS");
    m_sharedState->fullDiscovery = full != 0;
    if (workers >= 1 && workers <= int32_t(CRizThreadPool::MAX_THREADS))
        m_sharedState->maxWorkers = unsigned(workers);
}

CHbaDiscover::~CHbaDiscover()
{
    if (GetRun())
        Terminate();
}

std::shared_ptr<DiscoveryRun> CHbaDiscover::GetRun() const
{
    std::lock_guard lock(gRunLock);
    return m_run;
}

std::shared_ptr<DiscoveryRun> CHbaDiscover::ReplaceRun(std::shared_ptr<DiscoveryRun> run)
{
    std::lock_guard lock(gRunLock);
    gToldRun = run;
    return std::exchange(m_run, std::move(run));
}

void CHbaDiscover::RegisterCallBack(HbaDiscCallBack callback, uint32_t mask, void* userArgument)
{
    m_sharedState->listener.Register(callback, mask, userArgument);
}

bool CHbaDiscover::Startup(uint32_t interval, uint32_t oobInterval, bool localOnly)
{
    std::lock_guard lock(m_startLock);
    if (GetRun())
        return false;
    const bool usesLibrary = startLibrary();  // what it cannot provide is told by each call
    interval = isAllowedInterval(interval) ? interval : DEFAULT_INTERVAL;
    disco_printf(DISC_LOG_ALWAYS, nullptr, "Discovery startup");
    disco_printf(DISC_LOG_IN_BAND, nullptr, "In-band interval = %u seconds", interval);
    m_sharedState->activeRuns.Add(1);
    const std::shared_ptr<DiscoveryRun> run(
        new DiscoveryRun(m_sharedState, {interval, oobInterval, localOnly}),
        [common = m_sharedState, usesLibrary](DiscoveryRun* ended) { endInBackground(ended, common, usesLibrary); });
    ReplaceRun(run);  // before its callbacks ask for the list
    if (run->Start())
        return true;
    ReplaceRun(nullptr);
    return false;
}

void CHbaDiscover::Terminate()
{
    constexpr std::chrono::seconds PATIENCE(1), PATIENCE_WITH_ADAPTERS(4);
    std::lock_guard lock(m_startLock);
    std::shared_ptr<DiscoveryRun> run = ReplaceRun(nullptr);
    if (!run)
        return;
    disco_printf(DISC_LOG_ALWAYS, nullptr, "Terminating discovery");
    run->Stop();
    run.reset();
    m_sharedState->adapterUsers.WaitUntilNone(PATIENCE_WITH_ADAPTERS);  // the process may end next
    m_sharedState->activeRuns.WaitUntilNone(PATIENCE);
    disco_printf(DISC_LOG_ALWAYS, nullptr, "Discovery terminated");
}

// ---- Control

void CHbaDiscover::PauseDiscovery()
{
    if (const auto run = GetRun())
        run->PauseDiscovery();
}

bool CHbaDiscover::StartDiscoveryCycle()
{
    const auto run = GetRun();
    return run && run->StartDiscoveryCycle();
}

void CHbaDiscover::KillDiscoveryCycle(bool giveUp)
{
    if (const auto run = GetRun())
        run->KillDiscoveryCycle(giveUp);
}

bool CHbaDiscover::InDiscoveryCycle() const
{
    const auto run = GetRun();
    return run && run->InDiscoveryCycle();
}

void CHbaDiscover::ChangeDiscoveryInterval(uint32_t seconds)
{
    if (const auto run = GetRun())
        run->ChangeDiscoveryInterval(seconds);
}

void CHbaDiscover::ChangeOOBDiscoveryInterval(uint32_t seconds)
{
    if (const auto run = GetRun())
        run->ChangeOOBDiscoveryInterval(seconds);
}

bool CHbaDiscover::DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items)
{
    const auto run = GetRun();
    return run && run->DirectedDiscoveryUpdate(port, items);
}

// ---- What is known

// Under secure management clients reach the Fibre Channel ports of this host through its agent, which checks them.
static bool isReachedThroughAgent(const CHbaEntry& port)
{
    return port.IsLocalPort() && !(port.GetSpecialFeatures() & (FUNCTION_NIC | FUNCTION_ISCSI));
}

static void showThroughAgent(CHbaList& ports, uint16_t agentPort)
{
    const RM_IP_INFO thisHost{.address = {127, 0, 0, 1}, .port = agentPort};
    for (auto& [name, port] : ports) {
        if (!isReachedThroughAgent(port))
            continue;
        port.SetProxyIpInfo(thisHost);
        port.SetProxyOnlyAccess(true);
    }
}

std::shared_ptr<CHbaList> CHbaDiscover::GetCurrentHbaList()
{
    const auto run = getToldRun();
    if (!run)
        return nullptr;
    const std::shared_ptr<CHbaList> copies = run->GetMainList()->CopyList();
    uint32_t secure = 0;
    RM_GetSecureMgmtConfig(&secure);
    const COOBHbaDiscover* oobDiscover = run->GetOOBDiscover();
    if (secure)
        showThroughAgent(*copies, oobDiscover ? oobDiscover->GetIpPortNumber() : DEFAULT_OOB_PORT);
    return copies;
}

CSystemList CHbaDiscover::GetCurrentSystemList()
{
    const auto run = getToldRun();
    if (!run)
        return {};
    const auto mainList = run->GetMainList();
    std::lock_guard lock(*mainList);
    return CreateSystemListFromHbaList(*mainList);
}

bool CHbaDiscover::GetiSCSINames(HBA_NAME name, discovery_iscsi_names* names)
{
    if (!names)
        return false;
    *names = {};
    const auto run = getToldRun();
    const auto port = run ? run->GetMainList()->CopyEntry(name) : std::nullopt;
    if (!port || !(port->GetSpecialFeatures() & FUNCTION_ISCSI))
        return false;
    const auto copyName = [](auto& field, const char* text) { copyText(field, text ? text : ""); };
    copyName(names->initiatorName, port->GetISCSINames().GetInitiatorName());
    copyName(names->defaultName, port->GetISCSINames().GetDefaultName());
    copyName(names->alias, port->GetISCSINames().GetAlias());
    return true;
}

// ---- Other hosts

int CHbaDiscover::AddOOBHost(const char* host)
{
    const auto run = GetRun();
    return run && run->GetOOBDiscover() ? run->GetOOBDiscover()->AddOOBHost(host) : 1;
}

int CHbaDiscover::AddCimHost(const CIMCredentials* credentials)
{
    const auto run = GetRun();
    return run && run->GetOOBDiscover() ? run->GetOOBDiscover()->AddCimHost(credentials) : 1;
}

// Hosts can be removed from their files while other hosts are not looked at.
template <typename Change>
static int changeHostFiles(const std::shared_ptr<DiscoveryRun>& run, const Change& change)
{
    if (run && run->GetOOBDiscover())
        return change(*run->GetOOBDiscover());
    COOBHbaDiscover temporary(nullptr);
    return change(temporary);
}

int CHbaDiscover::RemoveOOBHost(const char* host)
{
    return changeHostFiles(GetRun(), [&](COOBHbaDiscover& hosts) { return hosts.RemoveOOBHost(host); });
}

int CHbaDiscover::RemoveCimHost(const CIMCredentials* credentials)
{
    return changeHostFiles(GetRun(), [&](COOBHbaDiscover& hosts) { return hosts.RemoveCimHost(credentials); });
}
