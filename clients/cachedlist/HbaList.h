// The cached list of ports. Three threads change the list, each of them with the list locked:
//   - the fill thread adds all ports after BuildNewList()
//   - a thread of the discovery client updates the list after each push of the daemon
//   - the expiry thread removes ports that discovery has not found for a certain time
//
// The namespace is necessary because the folder discovery also defines a class CHbaList.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <variant>

#include "clients/cachedlist/HbaListEntry.h"
#include "common/DiscSettings.h"
#include "common/Threads.h"

namespace cachedlist {

// A callback function of one of the five versions, with its user data. Calling a ListCallback without a function does
// nothing.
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
    void operator()(HbaListEvent type, CHbaListEntry* entry) const;  // entry is null for events without a port

private:
    size_t version() const { return m_function.index(); }  // from 1 to 5, or 0 if there is no function

    std::variant<std::monostate, HbaListCallBack, HbaListCallBackV2, HbaListCallBackV3, HbaListCallBackV4,
                 HbaListCallBackV5>
        m_function;
    void* m_userData = nullptr;
};

// The time between two in-band cycles, or between two out-of-band cycles. The object stores the value that this process
// has last read or set. Other processes can change the setting.
class DiscoveryInterval {
public:
    explicit DiscoveryInterval(const IntervalSetting& setting);

    uint32_t cachedSeconds() const { return m_seconds; }
    uint32_t defaultSeconds() const { return m_defaultSeconds; }
    // Returns the stored value, or the default if this value is less than MIN_INTERVAL. So 0 also returns the default.
    uint32_t effectiveSeconds() const;
    // Reads the setting, and stores its value. Returns the value, or the default if the value is not allowed.
    uint32_t read();
    // Stores the value in this object, but not in the settings. Ignores a value that is not allowed.
    void setIfAllowed(uint32_t seconds);

private:
    const char* const m_key;
    const uint32_t m_defaultSeconds;
    // Keeps this value if the setting is missing. Discovery uses its default instead, because 1 is not allowed.
    std::atomic<uint32_t> m_seconds = 1;
};

class CHbaList {
public:
    CHbaList();

    // Clears the list, and starts to add all ports again, which are reported to this callback. Also starts discovery,
    // unless an earlier call has already started it.
    void BuildNewList(const ListCallback& callback);
    // Clears the list without reporting this, and stops discovery in this process.
    void TerminateDiscovery();

    void DoDiscoveryNow();
    void KillDiscoveryCycle();
    // Calls remove for each index from 0 to count - 1. remove returns whether it has removed the host with this index.
    // Then starts a discovery cycle, after which the ports of these hosts leave the list at once. Returns true if any
    // host was removed.
    bool RemoveHosts(uint32_t count, const std::function<bool(uint32_t)>& remove);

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
    std::optional<Clock::duration> removeExpiredPorts();
    void handlePush(uint32_t reason);
    void startCycleAfterRemoval();

    // The functions below must be called with m_listLock locked.
    void startDiscovery();
    void UpdateList();
    CHbaListEntry* FindEntry(const hba_discovery_info_V3& record);
    bool isSupportedByCallback(const hba_discovery_info_V3& record) const;
    void add(const hba_discovery_info_V3& record, Clock::time_point now);
    void update(CHbaListEntry& entry, const hba_discovery_info_V3& record);
    void handleMissingPorts(Clock::time_point now);
    void DoClientCallBack(HbaListEvent type, CHbaListEntry& entry) const { m_callback(type, &entry); }

    // BuildNewList() and TerminateDiscovery() hold this lock. They cannot use m_listLock for this, because they wait
    // for threads that need m_listLock.
    std::mutex m_controlLock;
    CRizThread m_fillThread;
    CRizThread m_expiryThread;

    CRizThreadLock m_listLock;  // guards the members up to m_started; also held while a port is reported
    std::map<HBA_NAME, CHbaListEntry> m_entries;
    ListCallback m_callback;
    uint64_t m_currentPass = 0;  // the number of calls of UpdateList()
    bool m_registered = false;   // DiscoveryCallback() is registered
    bool m_started = false;      // discovery has been started

    std::atomic<int32_t> m_expirationTime;        // in seconds, or HBALIST_EXPIRE_NEVER or HBALIST_EXPIRE_AT_ONCE
    std::atomic<bool> m_onDemandPending = false;  // a cycle of DoDiscoveryNow() has not ended yet
    std::atomic<int> m_runningRemovals = 0;       // the number of threads in RemoveHosts()

    // After the removal of hosts, one more discovery cycle must run, in which their ports are missing.
    std::atomic<bool> m_isExpirySkipped = false;        // missing ports leave the list at once until this cycle ends
    std::atomic<bool> m_isRemovalCycleRefused = false;  // this cycle could not start, because another one was running
    std::atomic<bool> m_isRemovalCycleDue = false;      // the other cycle has ended: the expiry thread starts this one
};

// Returns the list of this process. The list is created at the first call, and never destroyed, because its threads may
// still be running when the process ends. A forked child gets a new list.
CHbaList& g_HbaList();

}  // namespace cachedlist
