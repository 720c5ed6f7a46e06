// What a caller steers through the list: times, cycles, and the removal of hosts.
#include <algorithm>

#include "clients/cachedlist/HbaList.h"
#include "common/DiscSettings.h"
#include "common/Settings.h"

namespace cachedlist {

// ---- Intervals. The daemon writes them into the settings.

static int32_t readSetting(const char* key, int32_t otherwise)
{
    getDiscConfigIntValue(&otherwise, key);
    return otherwise;
}

DiscoveryInterval::DiscoveryInterval(const IntervalSetting& setting)
    : m_key(setting.key), m_defaultSeconds(setting.defaultSeconds)
{
    read();
}

uint32_t DiscoveryInterval::effectiveSeconds() const
{
    const uint32_t seconds = m_seconds;
    return seconds < MIN_INTERVAL ? m_defaultSeconds : seconds;
}

uint32_t DiscoveryInterval::read()
{
    const auto seconds = uint32_t(readSetting(m_key, int32_t(m_seconds)));
    m_seconds = seconds;
    return isAllowedInterval(seconds) ? seconds : m_defaultSeconds;
}

void DiscoveryInterval::setIfAllowed(uint32_t seconds)
{
    if (isAllowedInterval(seconds))
        m_seconds = seconds;
}

// ---- The expiration time

constexpr char EXPIRATION_KEY[] = "EXP_TIME";
constexpr int32_t DEFAULT_EXPIRATION = 1800, LEAST_EXPIRATION = 10;

static int32_t validExpiration(int32_t seconds)
{
    return seconds < HBALIST_EXPIRE_NEVER ? DEFAULT_EXPIRATION : seconds;
}

CHbaList::CHbaList() : m_expirationTime(validExpiration(readSetting(EXPIRATION_KEY, DEFAULT_EXPIRATION))) {}

void CHbaList::SetUndiscoveredHbaExpirationTime(int32_t seconds)
{
    seconds = seconds > 0 ? std::max(seconds, LEAST_EXPIRATION) : validExpiration(seconds);
    m_expirationTime = seconds;
    m_expiryThread.Signal();
    setDiscConfigIntValue(seconds, EXPIRATION_KEY);
}

int32_t CHbaList::GetUndiscoveredHbaExpirationTime()
{
    const int32_t seconds = validExpiration(readSetting(EXPIRATION_KEY, m_expirationTime));
    if (m_expirationTime.exchange(seconds) != seconds)  // another process has set it
        m_expiryThread.Signal();
    return seconds;
}

// ---- Cycles

void CHbaList::DoDiscoveryNow()
{
    m_onDemandPending = true;
    HBADisc_StartDiscoveryCycle();
}

void CHbaList::KillDiscoveryCycle()
{
    if (m_onDemandPending.exchange(false))
        HBADisc_KillDiscoveryCycle();
}

// ---- Hosts

static void waitForEndOfCycle()
{
    constexpr int ATTEMPTS = 10;
    constexpr uint32_t PAUSE = 500'000;  // microseconds
    for (int attempt = 0; attempt < ATTEMPTS && HBADisc_InDiscoveryCycle(); ++attempt)
        riz_usleep(PAUSE);
}

// Until the cycle that this ends with, the list stays as it is: a push would tell the hosts' ports as undiscovered.
bool CHbaList::RemoveHosts(uint32_t count, const std::function<bool(uint32_t)>& remove)
{
    constexpr uint32_t SETTLING = 2'000'000;  // microseconds
    ++m_runningRemovals;
    bool isAnyRemoved = false;
    {
        const std::lock_guard lock(m_listLock);
        for (uint32_t i = 0; i < count; ++i)
            isAnyRemoved |= remove(i);
    }
    riz_usleep(SETTLING);
    waitForEndOfCycle();
    m_isExpirySkipped = true;
    --m_runningRemovals;  // before the cycle, which may end at once
    startCycleAfterRemoval();
    return isAnyRemoved;
}

// Starts the cycle that misses the ports of removed hosts. One that runs already may have read them before: then it has
// to come after that.
void CHbaList::startCycleAfterRemoval()
{
    m_isRemovalCycleRefused = true;  // before the answer: the end of the cycle that runs may come first
    if (HBADisc_StartDiscoveryCycle())
        m_isRemovalCycleRefused = false;
}

}  // namespace cachedlist
