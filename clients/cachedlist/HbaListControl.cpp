// The functions of the cached list that change settings, start discovery cycles and remove hosts.
#include <algorithm>

#include "clients/cachedlist/HbaList.h"
#include "common/DiscSettings.h"
#include "common/Settings.h"

namespace cachedlist {

// ---- Intervals. The daemon writes them to the settings, so this library only reads them.

static int32_t readSetting(const char* key, int32_t defaultValue)
{
    getDiscConfigIntValue(&defaultValue, key);
    return defaultValue;
}

DiscoveryInterval::DiscoveryInterval(const IntervalSetting& setting)
    : m_key(setting.key), m_defaultSeconds(setting.defaultSeconds)
{
    read();  // stores the setting in m_seconds
}

// Returns the interval that HBAList_GetDiscoveryIntervalInfo() reports. If cycles run only on request, this is the
// default, and not 0.
uint32_t DiscoveryInterval::cachedSecondsOrDefault() const
{
    const uint32_t seconds = m_seconds;
    return seconds < MIN_INTERVAL ? m_defaultSeconds : seconds;
}

// Reads the interval from the settings again, because other processes can change it.
uint32_t DiscoveryInterval::read()
{
    const auto seconds = uint32_t(readSetting(m_key, int32_t(m_seconds)));
    m_seconds = seconds;  // even if the value is not allowed: cachedSecondsOrDefault() replaces it
    return isAllowedInterval(seconds) ? seconds : m_defaultSeconds;
}

void DiscoveryInterval::cacheIfAllowed(uint32_t seconds)
{
    if (isAllowedInterval(seconds))
        m_seconds = seconds;
}

// ---- The expiration time

constexpr char EXPIRATION_KEY[] = "EXP_TIME";
constexpr int32_t DEFAULT_EXPIRATION = 1800;  // in seconds
constexpr int32_t MIN_EXPIRATION = 10;        // in seconds

// Returns the default for an invalid expiration time, which can come from the settings or from the calling program.
// HBALIST_EXPIRE_NEVER is the smallest valid value.
static int32_t replaceInvalidExpiration(int32_t seconds)
{
    return seconds < HBALIST_EXPIRE_NEVER ? DEFAULT_EXPIRATION : seconds;
}

CHbaList::CHbaList() : m_expirationTime(replaceInvalidExpiration(readSetting(EXPIRATION_KEY, DEFAULT_EXPIRATION))) {}

void CHbaList::SetUndiscoveredHbaExpirationTime(int32_t seconds)
{
    // 0 and -1 are the special values HBALIST_EXPIRE_AT_ONCE and HBALIST_EXPIRE_NEVER. Smaller values are invalid.
    seconds = seconds > 0 ? std::max(seconds, MIN_EXPIRATION) : replaceInvalidExpiration(seconds);
    m_expirationTime = seconds;
    m_expiryThread.Signal();
    setDiscConfigIntValue(seconds, EXPIRATION_KEY);
}

// Reads the expiration time from the settings again. If it has changed, the function wakes the expiry thread, so that
// this thread uses the new time.
int32_t CHbaList::GetUndiscoveredHbaExpirationTime()
{
    const int32_t seconds = replaceInvalidExpiration(readSetting(EXPIRATION_KEY, m_expirationTime));
    if (m_expirationTime.exchange(seconds) != seconds)  // another process has changed the setting
        m_expiryThread.Signal();
    return seconds;
}

// ---- Cycles

void CHbaList::DoDiscoveryNow()
{
    m_onDemandPending = true;
    // If a requested cycle is already running, no new cycle starts. The end of the running cycle then clears the flag.
    HBADisc_StartDiscoveryCycle();
}

// Cancels the notification that DoDiscoveryNow() has requested: the callback will not receive the end of the cycle. The
// cycle itself continues, because HBADisc_KillDiscoveryCycle() does nothing in libdaruzirurazed.
void CHbaList::KillDiscoveryCycle()
{
    if (m_onDemandPending.exchange(false))
        HBADisc_KillDiscoveryCycle();
}

// ---- Hosts

// Waits up to 5 seconds until HBADisc_InDiscoveryCycle() reports that no cycle is running. At present, this function
// returns immediately, because HBADisc_InDiscoveryCycle() always returns 0 in libdaruzirurazed.
static void waitForEndOfDiscoveryCycle()
{
    constexpr int ATTEMPTS = 10;
    constexpr uint32_t PAUSE_US = 500'000;
    for (int attempt = 0; attempt < ATTEMPTS && HBADisc_InDiscoveryCycle(); ++attempt)
        riz_usleep(PAUSE_US);
}

// Removes hosts by calling remove(index) for each of them. Then starts a discovery cycle, at the end of which the ports
// of these hosts are removed from the list.
bool CHbaList::RemoveHosts(uint32_t count, const std::function<bool(uint32_t)>& remove)
{
    // While m_runningRemovals is not 0, handlePushFromDaemon() does not update the list. Otherwise the callback would
    // receive HBALIST_UNDISCOVERED for the ports of the removed hosts, and not HBALIST_REMOVED.
    ++m_runningRemovals;
    bool hasRemovedHost = false;
    {
        const std::lock_guard lock(m_listLock);
        for (uint32_t i = 0; i < count; ++i)
            hasRemovedHost |= remove(i);
    }
    // A running cycle may still find the ports of the removed hosts. Give it time to end.
    constexpr uint32_t REMOVAL_DELAY_US = 2'000'000;
    riz_usleep(REMOVAL_DELAY_US);
    waitForEndOfDiscoveryCycle();
    // From now on, missing ports are removed at once, and not after their expiration time.
    m_removesMissingPortsAtOnce = true;
    // Decrement this number before the next cycle starts, because the result of this cycle must update the list.
    --m_runningRemovals;
    m_cycleAfterRemoval.start();
    return hasRemovedHost;
}

void CycleAfterHostChange::start()
{
    // Set this flag before the request, because the running cycle can end at any time, and markDueIfRefused() then
    // checks the flag.
    m_isRefused = true;
    if (HBADisc_StartDiscoveryCycle())
        m_isRefused = false;
}

bool CycleAfterHostChange::markDueIfRefused()
{
    const bool wasRefused = m_isRefused.exchange(false);
    if (wasRefused)
        m_isDue = true;
    return wasRefused;
}

void CycleAfterHostChange::startIfDue()
{
    if (m_isDue.exchange(false))
        start();
}

}  // namespace cachedlist
