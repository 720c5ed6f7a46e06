#include "discovery/DiscoveryRun.h"

#include "common/DiscSettings.h"
#include "discovery/DiscLog.h"

using std::chrono::seconds;

static constexpr uint32_t LOG_REQUESTS = DISC_LOG_CYCLES | DISC_LOG_IN_BAND | DISC_LOG_OOB;

// ---- Start and end

static std::unique_ptr<COOBHbaDiscover> makeOOBDiscover(DiscoveryOwner* owner, const DiscoveryOptions& options)
{
    if (options.localOnly || options.oobInterval == DISC_NO_OUT_OF_BAND)
        return nullptr;
    return std::make_unique<COOBHbaDiscover>(owner);
}

DiscoveryRun::DiscoveryRun(std::shared_ptr<DiscoveryCommon> common, const DiscoveryOptions& options)
    : m_common(std::move(common)),
      m_options(options),
      m_cycles(seconds(options.interval)),
      m_oob(makeOOBDiscover(this, options))
{
    m_common->adapterUsers.Add(1);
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
    if (!m_options.localOnly)
        m_slow.Startup(this);
    if (m_oob)
        m_oob->Startup(m_options.oobInterval);
    return m_thread.Create(runCycles, this) && m_directedThread.Create(readRequestedPorts, this);
}

void DiscoveryRun::Stop()
{
    m_cycles.Finish();
    m_directedThread.Disable();
    m_directedThread.TerminateImmediate();
    KillDiscoveryCycle(true);
    m_common->listener.WaitUntilTold();
}

DiscoveryRun::~DiscoveryRun()
{
    m_cycles.Finish();
    m_slow.Terminate();
    if (m_oob)
        m_oob->Terminate();
    m_thread.Terminate();
    m_readers.StopAndWait();
    m_slow.TerminateAndWait();
    m_common->adapterUsers.Add(-1);
    m_directedThread.Terminate();  // counts for itself: it may be waiting for another host
}

// ---- Control of the cycles

void DiscoveryRun::DoCallBack(bool changed, bool forced, bool intermediate)
{
    const DiscoveryNews& news = intermediate ? NEWS_IN_BETWEEN
                                : forced     ? NEWS_OF_REQUESTED_CYCLE
                                : changed    ? NEWS_OF_CHANGE
                                             : NEWS_OF_CYCLE;
    m_common->listener.Tell(news, changed, m_cycles.Finished());
}

void DiscoveryRun::PauseDiscovery()
{
    disco_printf(DISC_LOG_IN_BAND | DISC_LOG_OOB, nullptr, "Discovery paused");
    m_cycles.Pause();
    KillDiscoveryCycle(false);
    if (m_oob)
        m_oob->PauseDiscovery();
    m_slow.Pause(true);
}

void DiscoveryRun::KillDiscoveryCycle(bool giveUp)
{
    constexpr seconds PATIENCE(10);
    m_cycles.Stop(seconds(0));  // a cycle that waits for the one of the other hosts does not end well with it
    if (m_oob)
        m_oob->KillDiscoveryCycle(giveUp);
    if (!m_cycles.Stop(giveUp ? std::optional(PATIENCE) : std::nullopt))
        disco_printf(DISC_LOG_CYCLES | DISC_LOG_OOB, nullptr,
                     "Discovery terminating - giving up wait for current discovery cycle to end");
}

bool DiscoveryRun::IsAnsweringRequest() const
{
    constexpr uint32_t REQUESTED = OOB_IN_CYCLE | OOB_FORCED;
    if (m_cycles.InRequestedCycle()) {
        disco_printf(DISC_LOG_CYCLES | DISC_LOG_IN_BAND, nullptr, "In-band already doing forced discovery cycle");
        return true;
    }
    if (!m_oob || (m_oob->GetDiscoveryState() & REQUESTED) != REQUESTED)
        return false;
    disco_printf(DISC_LOG_CYCLES | DISC_LOG_OOB, nullptr, "OOB Already doing forced discovery cycle");
    return true;
}

// The ports that could not be read are found anew by the cycle that follows.
void DiscoveryRun::MakeWayForRequest()
{
    if (!m_cycles.InCycle() && !(m_oob && m_oob->GetDiscoveryState() & OOB_IN_CYCLE))
        return;
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Killing current in-band cycle");
    if (m_oob)
        disco_printf(DISC_LOG_CYCLES | DISC_LOG_OOB, nullptr, "Killing current OOB cycle");
    KillDiscoveryCycle(false);
    disco_printf(LOG_REQUESTS, nullptr, "Resetting slow discovery");
    m_slow.Reset();
}

bool DiscoveryRun::StartDiscoveryCycle()
{
    std::lock_guard lock(m_discoveryLock);
    disco_printf(LOG_REQUESTS, nullptr, "*** FORCED DISCOVERY CYCLE REQUESTED ***");
    if (IsAnsweringRequest()) {
        disco_printf(LOG_REQUESTS, nullptr, "Already doing forced discovery cycle - not restarting");
        return false;
    }
    MakeWayForRequest();
    m_slow.Pause(false);
    if (m_oob) {
        disco_printf(DISC_LOG_CYCLES | DISC_LOG_OOB, nullptr, "Starting OOB cycle");
        m_oob->StartDiscoveryCycle();
    }
    disco_printf(DISC_LOG_CYCLES | DISC_LOG_IN_BAND, nullptr, "Starting in-band cycle");
    m_cycles.Request();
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
    if (!m_oob)
        return;
    m_oob->ChangeDiscoveryInterval(interval);
    disco_printf(DISC_LOG_OOB, nullptr, "OOB - Change discovery interval to %u seconds", interval);
}
