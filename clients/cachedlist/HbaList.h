// The cached list. Three threads work on it, one at a time: the fill thread after each build, the client library's
// with each push of the daemon, and the expiry thread. Discovery has a CHbaList too, hence the namespace.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <variant>

#include "clients/cachedlist/HbaListEntry.h"
#include "common/DiscSettings.h"
#include "common/Threads.h"

namespace cachedlist {

// The caller's function, in one of the five versions.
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
    void operator()(HbaListEvent type, CHbaListEntry* entry) const;

private:
    size_t version() const { return m_function.index(); }  // 0: there is none

    std::variant<std::monostate, HbaListCallBack, HbaListCallBackV2, HbaListCallBackV3, HbaListCallBackV4,
                 HbaListCallBackV5>
        m_function;
    void* m_userData = nullptr;
};

// One of discovery's two intervals, as it was last read or set.
class DiscoveryInterval {
public:
    explicit DiscoveryInterval(const IntervalSetting& setting);

    uint32_t cachedSeconds() const { return m_seconds; }
    uint32_t defaultSeconds() const { return m_defaultSeconds; }
    uint32_t effectiveSeconds() const;  // the default for 0 too
    uint32_t read();
    void setIfAllowed(uint32_t seconds);

private:
    const char* const m_key;
    const uint32_t m_defaultSeconds;
    std::atomic<uint32_t> m_seconds = 1;  // too short: discovery takes its default
};

class CHbaList {
public:
    CHbaList();

    // Has every port told anew, to this callback. Starts discovery when that has not succeeded yet.
    void BuildNewList(const ListCallback& callback);
    void TerminateDiscovery();

    void DoDiscoveryNow();
    void KillDiscoveryCycle();
    // remove(index) is true when it removed that host; so is the result when any was.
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

    // With the list locked.
    void startDiscovery();
    void UpdateList();
    CHbaListEntry* FindEntry(const hba_discovery_info_V3& record);
    bool isSupportedByCallback(const hba_discovery_info_V3& record) const;
    void add(const hba_discovery_info_V3& record, Clock::time_point now);
    void update(CHbaListEntry& entry, const hba_discovery_info_V3& record);
    void handleMissingPorts(Clock::time_point now);
    void DoClientCallBack(HbaListEvent type, CHbaListEntry& entry) const { m_callback(type, &entry); }

    std::mutex m_controlLock;  // builds and terminations take turns; they join threads, which need the list's lock
    CRizThread m_fillThread;
    CRizThread m_expiryThread;

    CRizThreadLock m_listLock;  // over what follows, and held while a port is told
    std::map<HBA_NAME, CHbaListEntry> m_entries;
    ListCallback m_callback;
    uint64_t m_currentPass = 0;
    bool m_registered = false;
    bool m_started = false;

    std::atomic<int32_t> m_expirationTime;
    std::atomic<bool> m_onDemandPending = false;
    std::atomic<int> m_runningRemovals = 0;             // of hosts, that are under way
    std::atomic<bool> m_isExpirySkipped = false;        // the ports of removed hosts are not to wait for their expiry
    std::atomic<bool> m_isRemovalCycleRefused = false;  // the one that finds them gone: another one was running
    std::atomic<bool> m_isRemovalCycleDue = false;      // that one has ended, and the expiry thread asks again
};

// Built at first use, and never destroyed: its threads may still run while the process ends. A forked child has its
// own.
CHbaList& g_HbaList();

}  // namespace cachedlist
