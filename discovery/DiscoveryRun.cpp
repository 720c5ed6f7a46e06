#include "discovery/DiscoveryRun.h"

#include "common/DiscSettings.h"
#include "discovery/DiscLog.h"

using std::chrono::seconds;

static constexpr uint32_t LOG_REQUESTS = DISC_LOG_CYCLES | DISC_LOG_IN_BAND | DISC_LOG_OOB;

// ---- Start and end

static std::unique_ptr<COOBHbaDiscover> createOOBDiscover(DiscoveryOwner* owner, const DiscoveryOptions& options)
{
    if (options.localOnly || options.oobInterval == DISC_NO_OUT_OF_BAND)
        return nullptr;
    return std::make_unique<COOBHbaDiscover>(owner);
}

DiscoveryRun::DiscoveryRun(std::shared_ptr<DiscoverySharedState> sharedState, const DiscoveryOptions& options)
    : m_sharedState(std::move(sharedState)),
      m_options(options),
      m_cycles(seconds(options.interval)),
      m_oobDiscover(createOOBDiscover(this, options))
{
    m_sharedState->adapterUsers.Add(1);  // until the destructor has ended all threads that run cycles
}

bool DiscoveryRun::Start()
{
    const auto runCycles = [](void* run) -> void* {
        static_cast<DiscoveryRun*>(run)->DiscoveryProc();
        return nullptr;
    };
    const auto readRequestedPorts = [](void* run) -> void* {
        static_cast<DiscoveryRun*>(run)->DirectedDiscoveryThreadProc();
        return nullptr;
    };
    // Slow discovery reads ports whose attributes a cycle could not read. Local ports are never among them.
    if (!m_options.localOnly)
        m_slowDiscover.Startup(this);
    if (m_oobDiscover)
        m_oobDiscover->Startup(m_options.oobInterval);
    return m_cycleThread.Create(runCycles, this) && m_directedThread.Create(readRequestedPorts, this);
}

void DiscoveryRun::Stop()
{
    m_cycles.StopAndPreventCycles();
    m_directedThread.Disable();             // cancels the update of a single port, if one is running
    m_directedThread.TerminateImmediate();  // requests the end of the thread, and does not wait
    KillDiscoveryCycle(WAIT_WITH_LIMIT);
    m_sharedState->listener.WaitForEndOfCallback();
}

DiscoveryRun::~DiscoveryRun()
{
    m_cycles.StopAndPreventCycles();
    m_slowDiscover.Terminate();
    if (m_oobDiscover)
        m_oobDiscover->Terminate();
    m_cycleThread.Terminate();
    m_readers.StopAndWait();
    m_slowDiscover.TerminateAndWait();
    // All threads that run cycles have ended now. The constructor has counted them as one user of the local adapters.
    m_sharedState->adapterUsers.Add(-1);
    // End m_directedThread last, because it may wait long for a remote host. adapterUsers need not include this thread
    // now: when it uses a local adapter, ReadAndUpdatePort() counts this use separately.
    m_directedThread.Terminate();
}

// ---- Control of the cycles

// Notifies the callback of the program (see DiscoveryOwner).
void DiscoveryRun::DoCallBack(bool changed, bool forced, bool intermediate)
{
    const DiscoveryNotification* notification = &CYCLE_NOTIFICATION;
    if (intermediate)
        notification = &INTERMEDIATE_NOTIFICATION;
    else if (forced)
        notification = &REQUESTED_CYCLE_NOTIFICATION;
    else if (changed)
        notification = &CHANGE_NOTIFICATION;
    // The listener checks the last argument under its own lock, so that no callback comes after the end of discovery.
    m_sharedState->listener.Notify(*notification, changed, m_cycles.GetDiscoveryEndedFlag());
}

void DiscoveryRun::PauseDiscovery()
{
    disco_printf(DISC_LOG_IN_BAND | DISC_LOG_OOB, nullptr, "Discovery paused");
    m_cycles.Pause();
    KillDiscoveryCycle(WAIT_UNTIL_STOPPED);
    if (m_oobDiscover)
        m_oobDiscover->PauseDiscovery();
    m_slowDiscover.Pause(BEGIN_PAUSE);
}

void DiscoveryRun::KillDiscoveryCycle(bool hasWaitLimit)
{
    constexpr seconds MAX_WAIT(10);
    constexpr seconds NO_WAIT(0);
    // First request the stop of the in-band cycle, which may be waiting for the out-of-band cycle. Otherwise it would
    // report that both cycles have ended normally.
    m_cycles.StopCycle(NO_WAIT);
    if (m_oobDiscover)
        m_oobDiscover->KillDiscoveryCycle(hasWaitLimit);
    if (!m_cycles.StopCycle(hasWaitLimit ? std::optional(MAX_WAIT) : std::nullopt))
        disco_printf(DISC_LOG_CYCLES | DISC_LOG_OOB, nullptr,
                     "Discovery terminating - giving up wait for current discovery cycle to end");
}

// Returns true if a requested cycle is running, in band or out of band.
bool DiscoveryRun::DetectAndLogRunningRequestedCycle() const
{
    constexpr uint32_t REQUESTED = OOB_IN_CYCLE | OOB_FORCED;
    if (m_cycles.IsRequestedCycleRunning()) {
        disco_printf(DISC_LOG_CYCLES | DISC_LOG_IN_BAND, nullptr, "In-band already doing forced discovery cycle");
        return true;
    }
    if (!m_oobDiscover || (m_oobDiscover->GetDiscoveryState() & REQUESTED) != REQUESTED)
        return false;
    disco_printf(DISC_LOG_CYCLES | DISC_LOG_OOB, nullptr, "OOB Already doing forced discovery cycle");
    return true;
}

// Stops the running cycles before a requested cycle begins. If a cycle was running, also clears the slow list, because
// the requested cycle reads all ports again.
void DiscoveryRun::StopRunningDiscoveryCycles()
{
    const bool isOutOfBandCycleRunning = m_oobDiscover && m_oobDiscover->GetDiscoveryState() & OOB_IN_CYCLE;
    if (!m_cycles.IsCycleRunning() && !isOutOfBandCycleRunning)
        return;
    // Both lines are written, even if only one of the two cycles is running.
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Killing current in-band cycle");
    if (m_oobDiscover)
        disco_printf(DISC_LOG_CYCLES | DISC_LOG_OOB, nullptr, "Killing current OOB cycle");
    KillDiscoveryCycle(WAIT_UNTIL_STOPPED);
    disco_printf(LOG_REQUESTS, nullptr, "Resetting slow discovery");
    m_slowDiscover.Reset();
}

bool DiscoveryRun::StartDiscoveryCycle()
{
    std::lock_guard lock(m_discoveryLock);
    disco_printf(LOG_REQUESTS, nullptr, "*** FORCED DISCOVERY CYCLE REQUESTED ***");
    if (DetectAndLogRunningRequestedCycle()) {
        disco_printf(LOG_REQUESTS, nullptr, "Already doing forced discovery cycle - not restarting");
        return false;
    }
    StopRunningDiscoveryCycles();
    m_slowDiscover.Pause(END_PAUSE);  // slow discovery continues if it was paused
    if (m_oobDiscover) {
        disco_printf(DISC_LOG_CYCLES | DISC_LOG_OOB, nullptr, "Starting OOB cycle");
        m_oobDiscover->StartDiscoveryCycle();
    }
    disco_printf(DISC_LOG_CYCLES | DISC_LOG_IN_BAND, nullptr, "Starting in-band cycle");
    m_cycles.RequestCycle();
    return true;
}

void DiscoveryRun::ChangeDiscoveryInterval(uint32_t interval)
{
    if (!isAllowedInterval(interval))
        return;
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Change discovery interval to %u seconds", interval);
    m_cycles.SetInterval(seconds(interval));
}

void DiscoveryRun::ChangeOOBDiscoveryInterval(uint32_t interval)
{
    if (!m_oobDiscover)
        return;
    m_oobDiscover->ChangeDiscoveryInterval(interval);
    disco_printf(DISC_LOG_OOB, nullptr, "OOB - Change discovery interval to %u seconds", interval);
}
