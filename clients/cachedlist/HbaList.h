// The cached list: a list of the discovered ports in the process of the program that uses this library. The library
// reports the changes of this list to the program.
//
// Three threads lock and change the list:
//   - After BuildNewList(), the fill thread adds all ports.
//   - After each push of the daemon, a thread of the discovery client updates the list.
//   - The expiry thread removes ports that discovery has not found for a certain time.
//
// The namespace is necessary because discovery/HbaList.h also defines a class CHbaList.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <variant>

#include "clients/cachedlist/HbaListEntry.h"
#include "common/DiscSettings.h"
#include "common/Threads.h"

namespace cachedlist {

// The callback function and the user data of the calling program. hbalist.h defines five types of callback functions,
// which receive different records. The function can be missing.
class ListCallback {
public:
    ListCallback() = default;
    template <typename Record>
    ListCallback(void (*function)(uint32_t, Record*, void*), void* userData) : m_userData(userData)
    {
        if (function)
            m_function = function;
    }

    bool supportsConvergedPorts() const { return version() >= 3; }
    bool supportsProxyIp() const { return version() >= 4; }
    void operator()(HbaListEvent type, CHbaListEntry* entry) const;  // entry is null if the event concerns no port

private:
    size_t version() const { return m_function.index(); }  // from 1 to 5, or 0 if there is no function

    std::variant<std::monostate, HbaListCallBack, HbaListCallBackV2, HbaListCallBackV3, HbaListCallBackV4,
                 HbaListCallBackV5>
        m_function;
    void* m_userData = nullptr;
};

// The time between two in-band or two out-of-band cycles of discovery, as this process has last read or set it. Other
// processes can change it.
class DiscoveryInterval {
public:
    explicit DiscoveryInterval(const IntervalSetting& setting);

    uint32_t cachedSeconds() const { return m_seconds; }
    uint32_t defaultSeconds() const { return m_defaultSeconds; }
    // Returns the stored value, or the default if the value is less than MIN_INTERVAL. This includes the allowed value
    // 0 (cycles only on request).
    uint32_t cachedSecondsOrDefault() const;
    // Reads the setting, and stores its value in this object. Returns the value, or the default if the value is not
    // allowed.
    uint32_t read();
    // Stores the value in this object, but not in the settings. Ignores a value that discovery does not accept (see
    // isAllowedInterval()).
    void cacheIfAllowed(uint32_t seconds);

private:
    const char* const m_key;
    const uint32_t m_defaultSeconds;
    // If the setting is missing, the value remains 1. This is not an allowed value, so discovery uses its default.
    std::atomic<uint32_t> m_seconds = 1;
};

// A discovery cycle that must run after hosts have been added or removed. If the daemon refuses to start this cycle,
// because another requested cycle is running, this cycle starts when the other cycle has ended.
class CycleAfterHostChange {
public:
    void start();
    // Call this function at the end of each requested cycle. If it returns true, another thread must call startIfDue().
    bool markDueIfRefused();
    void startIfDue();
    void cancel() { m_isRefused = m_isDue = false; }

private:
    std::atomic<bool> m_isRefused = false, m_isDue = false;
};

class CHbaList {
public:
    CHbaList();

    // Clears the list, and starts a thread that adds all ports again and reports each of them to this callback. Also
    // starts discovery, unless an earlier call has already started it.
    void BuildNewList(const ListCallback& callback);
    // Clears the list without calling the callback, and stops discovery in this process.
    void TerminateDiscovery();

    void DoDiscoveryNow();
    void KillDiscoveryCycle();
    // Calls remove(index) for each index from 0 to count - 1, which returns whether it has removed this host. Then
    // starts a discovery cycle, at whose end the ports of these hosts are removed from the list. Returns true if any
    // host was removed.
    bool RemoveHosts(uint32_t count, const std::function<bool(uint32_t)>& remove);
    // Starts a discovery cycle that finds the ports of a host that has just been added.
    void StartCycleAfterHostAddition() { m_cycleAfterAddition.start(); }
    void CancelCycleAfterHostAddition() { m_cycleAfterAddition.cancel(); }  // has no effect on a running cycle

    void SetUndiscoveredHbaExpirationTime(int32_t seconds);
    int32_t GetUndiscoveredHbaExpirationTime();

    DiscoveryInterval discInterval{IN_BAND_INTERVAL};
    DiscoveryInterval oobDiscInterval{OOB_INTERVAL};

private:
    static void* HbaFillListThread(void* list);
    static void* HbaExpireHbasThread(void* list);
    static void DiscoveryCallback(uint32_t reason, void* list);

    void FillList();
    void HbaExpireHbasProc();
    std::optional<Clock::duration> removeExpiredPortsAndGetWaitTime();
    void handlePushFromDaemon(uint32_t reason);
    void handleEndOfRequestedCycle(bool hadRemovedHosts);

    // The functions below must be called with m_listLock locked.
    void startDiscovery();
    void UpdateList();
    CHbaListEntry* FindEntry(const hba_discovery_info_V3& record);
    bool canCallbackReceivePort(const hba_discovery_info_V3& record) const;
    void addPort(const hba_discovery_info_V3& record, Clock::time_point now);
    void updatePort(CHbaListEntry& entry, const hba_discovery_info_V3& record);
    void removeOrMarkMissingPorts(Clock::time_point now);
    void DoClientCallBack(HbaListEvent type, CHbaListEntry& entry) const { m_callback(type, &entry); }

    // Prevents BuildNewList() and TerminateDiscovery() from running at the same time. These functions cannot use
    // m_listLock for this purpose, because they wait for threads that need m_listLock.
    std::mutex m_controlLock;
    CRizThread m_fillThread;
    CRizThread m_expiryThread;

    CRizThreadLock m_listLock;  // guards the members up to m_started; also locked while the callback receives a port
    std::map<HBA_NAME, CHbaListEntry> m_entries;
    ListCallback m_callback;
    uint64_t m_currentPass = 0;  // the number of calls of UpdateList()
    bool m_registered = false;   // whether DiscoveryCallback() is registered
    bool m_started = false;      // whether discovery has been started

    std::atomic<int32_t> m_expirationTime;        // in seconds, or HBALIST_EXPIRE_NEVER or HBALIST_EXPIRE_AT_ONCE
    std::atomic<bool> m_onDemandPending = false;  // whether a cycle of DoDiscoveryNow() is still running
    std::atomic<int> m_runningRemovals = 0;       // the number of threads that are running RemoveHosts()

    // True from the removal of hosts until the cycle after the removal has ended. Meanwhile, missing ports are removed
    // from the cached list at once, without waiting for the expiration time.
    std::atomic<bool> m_removesMissingPortsAtOnce = false;
    CycleAfterHostChange m_cycleAfterRemoval, m_cycleAfterAddition;
};

// Returns the cached list of this process, which is never destroyed, because its threads may still be running at the
// end. A forked child gets a new list.
CHbaList& g_HbaList();

}  // namespace cachedlist
