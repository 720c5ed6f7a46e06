// The exported functions of the cached list (see hbalist.h).
#include "clients/cachedlist/HbaList.h"
#include "common/Settings.h"

using cachedlist::DiscoveryInterval;
using cachedlist::g_HbaList;

// ---- Start and end

void HBAList_EnumHbas(HbaListCallBack callback, void* userData)
{
    g_HbaList().BuildNewList({callback, userData});
}

// Builds a new list, and waits for two seconds. In this time, another thread calls the callback for each port.
// HBAList_EnumHbas() does not wait, but hbalist.h promises that its later versions do.
static void buildPortListAndWaitForCallbacks(const cachedlist::ListCallback& callback)
{
    constexpr uint32_t DELAY_US = 2'000'000;
    g_HbaList().BuildNewList(callback);
    riz_usleep(DELAY_US);
    HBADisc_UpdateCimEntries();  // updates the management library's table of CIM hosts (see RmCim.h)
}

// HBAList_EnumHbasV2() and the later versions differ only in the record that their callback receives.

void HBAList_EnumHbasV2(HbaListCallBackV2 callback, void* userData)
{
    buildPortListAndWaitForCallbacks({callback, userData});
}

void HBAList_EnumHbasV3(HbaListCallBackV3 callback, void* userData)
{
    buildPortListAndWaitForCallbacks({callback, userData});
}

void HBAList_EnumHbasV4(HbaListCallBackV4 callback, void* userData)
{
    buildPortListAndWaitForCallbacks({callback, userData});
}

void HBAList_EnumHbasV5(HbaListCallBackV5 callback, void* userData)
{
    buildPortListAndWaitForCallbacks({callback, userData});
}

void HBAList_TerminateEnum()
{
    g_HbaList().TerminateDiscovery();
}

// ---- Discovery cycles

void HBAList_PauseDiscovery()
{
    g_HbaList().CancelCycleAfterHostAddition();  // this cycle would end the pause
    HBADisc_PauseDiscovery();
}

void HBAList_DoDiscoveryNow()
{
    g_HbaList().DoDiscoveryNow();
}

void HBAList_KillDiscoveryCycle()
{
    g_HbaList().KillDiscoveryCycle();
}

int HBAList_DirectedDiscoveryUpdate(HBA_NAME port, uint32_t items)
{
    return HBADisc_DirectedDiscoveryUpdate(port, items);
}

// ---- Times

void HBAList_SetUndiscoveredHbaExpirationTime(int32_t seconds)
{
    g_HbaList().SetUndiscoveredHbaExpirationTime(seconds);
}

int32_t HBAList_GetUndiscoveredHbaExpirationTime()
{
    return g_HbaList().GetUndiscoveredHbaExpirationTime();
}

// If the interval is not allowed (see isAllowedInterval()), discovery ignores it, and discInterval keeps its value.
void HBAList_ChangeDiscoveryInterval(uint32_t seconds)
{
    HBADisc_ChangeDiscoveryInterval(seconds);
    g_HbaList().discInterval.cacheIfAllowed(seconds);
}

uint32_t HBAList_GetDiscoveryInterval()
{
    return g_HbaList().discInterval.read();
}

// If the interval is not allowed (see isAllowedInterval()), discovery ignores it, and oobDiscInterval keeps its value.
void HBAList_ChangeOOBDiscoveryInterval(uint32_t seconds)
{
    HBADisc_ChangeOOBDiscoveryInterval(seconds);
    g_HbaList().oobDiscInterval.cacheIfAllowed(seconds);
}

uint32_t HBAList_GetOOBDiscoveryInterval()
{
    return g_HbaList().oobDiscInterval.read();
}

void HBAList_GetDiscoveryIntervalInfo(hbalist_disco_interval_info* info)
{
    const DiscoveryInterval &inBand = g_HbaList().discInterval, &outOfBand = g_HbaList().oobDiscInterval;
    if (info)
        *info = {.interval = inBand.cachedSecondsOrDefault(),
                 .defaultInterval = inBand.defaultSeconds(),
                 .minInterval = MIN_INTERVAL,
                 .oobInterval = outOfBand.cachedSecondsOrDefault(),
                 .defaultOobInterval = outOfBand.defaultSeconds(),
                 .minOobInterval = MIN_INTERVAL};
}

// ---- Hosts

// Receives the result of a call that adds a host, and returns it unchanged. Starts a discovery cycle if the host was
// added and startCycle is not 0.
static int startDiscoveryCycleIfHostAdded(int result, uint32_t startCycle)
{
    if (result == OOB_HOST_ADDED && startCycle)
        g_HbaList().StartCycleAfterHostAddition();
    return result;
}

int HBAList_AddOOBHostA(char* host, uint32_t startCycle)
{
    return host ? startDiscoveryCycleIfHostAdded(HBADisc_AddOOBHostA(host), startCycle) : OOB_HOST_INVALID;
}

int HBAList_AddCimHost(CIMCredentials* credentials, uint32_t startCycle)
{
    return startDiscoveryCycleIfHostAdded(HBADisc_AddCimHost(credentials), startCycle);
}

int HBAList_StartAddMultipleOOBHosts()
{
    // This text does not name a host, and discovery does not add it. It announces that the program will add many hosts
    // (see hbadisc.h).
    char announcement[] = OOB_HOST_BATCH;
    return HBADisc_AddOOBHostA(announcement);
}

// Removes hosts from the host list, and their ports from the cached list. Returns 0 after success. In contrast,
// remove() returns 1 after success.
template <typename Host>
static int removeHosts(Host** hosts, uint32_t count, int (*remove)(Host*))
{
    constexpr int HOST_REMOVED = 1;                   // a result of remove()
    constexpr int ANY_REMOVED = 0, NONE_REMOVED = 1;  // the results of this function
    const auto removeOne = [=](uint32_t i) { return hosts[i] && remove(hosts[i]) == HOST_REMOVED; };
    return g_HbaList().RemoveHosts(hosts ? count : 0, removeOne) ? ANY_REMOVED : NONE_REMOVED;
}

int HBAList_RemoveOOBHostsA(char** hosts, uint32_t count)
{
    return removeHosts(hosts, count, HBADisc_RemoveOOBHostA);
}

int HBAList_RemoveCimHosts(CIMCredentials** hosts, uint32_t count)
{
    return removeHosts(hosts, count, HBADisc_RemoveCimHost);
}

int HBAList_GetOOBHostList(hbadiscovery_oob_host_list* list)
{
    return HBADisc_GetOOBHostList(list);
}

// Host names with wide characters are not supported. The result 0 does not mean that a host has been added.
int HBAList_AddOOBHostW(wchar_t*, uint32_t)
{
    return 0;
}

// Host names with wide characters are not supported. The result 0 does not mean that a host has been removed.
int HBAList_RemoveOOBHostsW(wchar_t**, uint32_t)
{
    return 0;
}
