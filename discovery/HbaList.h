// The lists in which discovery keeps adapter ports, with their targets, virtual ports and virtual functions. Lists are
// shared, because threads of a stopped cycle may still use them.
//
// Lock a list before you read or change its entries, but not while you read data from an adapter or a remote host. Read
// the data into a copy of the entry, and store the copy afterwards:
//
//     std::optional<CHbaEntry> port = list->CopyEntry(name);
//     AddTargetInfo(&*port, worker, REFRESH_TARGETS, IN_BAND);  // can take long
//     std::lock_guard lock(*list);
//     if (CHbaEntry* stored = list->FindEntry(name))  // the entry may have been removed in the meantime
//         stored->CopyTargetsAndVPortsFrom(*port);
//
// Lock several lists in this order:
// 1. the main list, which contains all ports that discovery has found
// 2. the slow list, which contains ports that could not be read (see SlowDiscover.h)
// 3. any other list
//
// The lists inside an entry have their own locks (see InnerList).
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "HbaApi.h"
#include "RmIscsi.h"
#include "hbadisc.h"

// The byte offsets in the address of a host. RmHost.h describes these addresses.
constexpr size_t HOST_ADDRESS_PORT_OFFSET = 2, HOST_ADDRESS_IP_OFFSET = 4;

// A list of entries, sorted by their keys. Each key is unique.
template <typename Entry>
class EntryList {
public:
    using Key = typename Entry::Key;

    // Adds a copy of the entry. Returns false, and changes nothing, if the list already contains this key.
    bool AddEntry(const Entry& entry) { return m_entries.try_emplace(entry.GetKey(), entry).second; }
    bool RemoveEntry(const Key& key) { return m_entries.erase(key) != 0; }
    Entry* FindEntry(const Key& key)
    {
        auto found = m_entries.find(key);
        return found == m_entries.end() ? nullptr : &found->second;
    }
    const Entry* FindEntry(const Key& key) const { return const_cast<EntryList*>(this)->FindEntry(key); }
    uint32_t GetCount() const { return m_entries.size(); }

    // These functions iterate over the list. GetNextEntry() returns null at the end. The list stores the position, so
    // there can be only one iteration. Entries may be added and removed meanwhile.
    void SelectFirstEntry() { m_lastKey.reset(); }
    Entry* GetFirstEntry()
    {
        SelectFirstEntry();
        return GetNextEntry();
    }
    Entry* GetNextEntry()
    {
        auto next = m_lastKey ? m_entries.upper_bound(*m_lastKey) : m_entries.begin();
        if (next == m_entries.end())
            return nullptr;
        m_lastKey = next->first;
        return &next->second;
    }
    // Removes the entry that GetNextEntry() returned last.
    bool RemoveCurrentEntry() { return m_lastKey && RemoveEntry(*m_lastKey); }

    // These functions allow range-based loops: for (auto& [key, entry] : list)
    auto begin() { return m_entries.begin(); }
    auto end() { return m_entries.end(); }
    auto begin() const { return m_entries.begin(); }
    auto end() const { return m_entries.end(); }

    bool operator==(const EntryList& other) const { return m_entries == other.m_entries; }

private:
    std::map<Key, Entry> m_entries;
    std::optional<Key> m_lastKey;  // the key of the entry that GetNextEntry() returned last
};

// These mutexes guard the lists inside all entries, one mutex for each kind of list. Lock g_VPortLock before
// g_VPTargetLock. Before a fork, Discover.cpp locks the main list, and then all of these mutexes.
extern std::mutex g_TargetLock;
extern std::mutex g_VPortLock;
extern std::mutex g_VFListLock;
extern std::mutex g_VPTargetLock;

// A list inside an entry. Access() and Change() call use(list) while they hold `lock`, and return its result. Only
// Change() may change the list. Copies of an entry share the list until then, because each cycle copies each port
// several times.
template <typename List, std::mutex& lock>
class InnerList {
public:
    InnerList() = default;
    InnerList(const InnerList& other) { *this = other; }
    InnerList& operator=(const InnerList& other)
    {
        std::lock_guard guard(lock);
        m_list = other.m_list;
        return *this;
    }
    bool operator==(const InnerList& other) const
    {
        std::lock_guard guard(lock);
        return m_list == other.m_list || Get() == other.Get();
    }
    template <typename Use>
    auto Change(const Use& use)
    {
        std::lock_guard guard(lock);
        // If other entries share the list, create a copy for this entry. No other thread can begin to share the list
        // now, because this needs the lock.
        if (m_list.use_count() != 1)
            m_list = std::make_shared<List>(Get());
        return use(*m_list);
    }
    template <typename Use>
    auto Access(const Use& use) const
    {
        std::lock_guard guard(lock);
        return use(Get());
    }

private:
    const List& Get() const
    {
        static const List& empty = *new List;  // never destroyed, because threads can outlive main()
        return m_list ? *m_list : empty;
    }

    std::shared_ptr<List> m_list;  // null means empty
};

// A target of a Fibre Channel port or of an iSCSI function. In a list, iSCSI targets come first.
class CTargetEntry {
public:
    // The key of an iSCSI target consists of 0 and the name of the target. The key of a Fibre Channel target consists
    // of 1 and the 8 bytes of the WWPN.
    using Key = std::pair<size_t, std::string>;

    explicit CTargetEntry(const RM_NodeInfoEntry& target) : m_target(target) {}
    explicit CTargetEntry(const _RM_ISCSI_TARGET& target) : m_target(target) {}

    Key GetKey() const;
    // Returns the record for callers of HBADisc_GetTargetMappings(). For an iSCSI target, this record begins with an
    // _RM_ISCSI_TARGET.
    RM_NodeInfoEntry GetTargetEntry() const;
    // Returns null for a Fibre Channel target.
    const _RM_ISCSI_TARGET* GetISCSITarget() const { return std::get_if<_RM_ISCSI_TARGET>(&m_target); }
    // Compares two states of the same target. If they differ, discovery reports a change of the port. A new FC id or
    // LUID alone is not reported, so the function ignores them.
    bool operator==(const CTargetEntry& other) const;

private:
    std::variant<_RM_ISCSI_TARGET, RM_NodeInfoEntry> m_target;
};
using CTargetList = EntryList<CTargetEntry>;

// A virtual port with its targets.
//
// GetTargets() copies as many entries as fit into the buffer, and returns how many did not fit. `count` is the capacity
// before the call, and the number of copied entries after it. Similar functions of CHbaEntry do the same.
class CVPortEntry {
public:
    using Key = HBA_NAME;

    explicit CVPortEntry(const HBA_NAME& wwpn, const HBA_NAME& wwnn = {}) : m_wwpn(wwpn), m_wwnn(wwnn) {}

    const HBA_NAME& GetKey() const { return m_wwpn; }
    const HBA_NAME& GetNodeName() const { return m_wwnn; }
    bool AddTarget(const RM_NodeInfoEntry& target);
    uint32_t GetTargets(RM_NodeInfoEntry* targets, uint32_t* count) const;
    uint32_t GetTargetCount() const;
    bool operator==(const CVPortEntry& other) const = default;

private:
    HBA_NAME m_wwpn;
    HBA_NAME m_wwnn;
    InnerList<CTargetList, g_VPTargetLock> m_targets;
};
using CVPortList = EntryList<CVPortEntry>;

using CVFList = std::set<HBA_NAME>;

// The names of an iSCSI function. A name is null until SetNames() has set it.
class CDiscISCSINames {
public:
    // Names are cut at 255 characters.
    void SetNames(const char* initiatorName, const char* defaultName, const char* alias);
    const char* GetInitiatorName() const { return Text(m_initiatorName); }
    const char* GetDefaultName() const { return Text(m_defaultName); }
    const char* GetAlias() const { return Text(m_alias); }
    // Copies the initiator name and the alias from `newer`, but only if `newer` has both. Returns true if one of them
    // has changed.
    bool Merge(const CDiscISCSINames& newer);
    bool operator==(const CDiscISCSINames& other) const = default;

private:
    using Name = std::optional<std::string>;
    static const char* Text(const Name& name) { return name ? name->c_str() : nullptr; }

    Name m_initiatorName;
    Name m_defaultName;
    Name m_alias;
};

// An adapter port of this host or of a remote host.
class CHbaEntry {
public:
    using Key = HBA_NAME;

    CHbaEntry() = default;
    explicit CHbaEntry(const HBA_NAME& port) { m_info.wwpn = port; }
    CHbaEntry(const HBA_info_v4& info, bool localPort) : m_localPort(localPort), m_info(info) {}
    // Creates a port that is managed through a remote host, the proxy. For an IPv4 host, the constructor computes the
    // proxy address from `proxyIp`, and ignores `proxyAddress`.
    CHbaEntry(const HBA_info_v4& info, const HBA_NAME& proxyAddress, const RM_IP_INFO& proxyIp);

    const HBA_NAME& GetKey() const { return m_info.wwpn; }
    HBA_info_v4& GetHbaInfo() { return m_info; }  // do not change the WWPN in this record, because it is the key
    const HBA_info_v4& GetHbaInfo() const { return m_info; }
    std::string GetHostName() const;  // the name of the host to which the port belongs
    bool IsLocalPort() const { return m_localPort; }
    bool IsHbaInfoValid() const { return m_infoValid; }  // true if the adapter information has been read
    void SetHbaInfoValid(bool valid) { m_infoValid = valid; }

    // Returns LINK_STATUS_OVERHEATED, or two states: byte 0 is the state of the port, and byte 1 is the state of its
    // physical port.
    uint32_t GetLinkStatus() const { return m_linkStatus; }
    void SetLinkStatus(uint32_t status) { m_linkStatus = status; }
    uint32_t GetSpecialFeatures() const { return m_specialFeatures; }  // RM_FunctionFlag flags
    void SetSpecialFeatures(uint32_t features) { m_specialFeatures = features; }
    uint32_t GetTargetBindType() const { return m_targetBindType; }  // RM_BindingSupport flags
    void SetTargetBindType(uint32_t type) { m_targetBindType = type; }
    CDiscISCSINames& GetISCSINames() { return m_iscsiNames; }
    const CDiscISCSINames& GetISCSINames() const { return m_iscsiNames; }

    // The proxy is the remote host whose agent manages the port. Its address is all zeros if the port has no proxy.
    const HBA_NAME& GetProxyAddress() const { return m_proxyAddress; }
    bool HasProxy() const { return m_proxyAddress.wwn[0] != HOST_LOCAL; }
    void SetProxyAddress(const HBA_NAME& address) { m_proxyAddress = address; }
    bool ProxyOnly() const { return m_proxyOnly; }  // true if the port can be managed only through its proxy
    void SetProxyOnlyAccess(bool only) { m_proxyOnly = only; }
    const RM_IP_INFO* GetProxyIpInfo() const { return m_proxyIp ? &*m_proxyIp : nullptr; }
    void SetProxyIpInfo(const RM_IP_INFO& info) { m_proxyIp = info; }

    // The number of the last lite cycle that found the port. Lite cycles only look for changes.
    uint32_t GetDiscoveryMark() const { return m_discoveryMark; }
    void SetDiscoveryMark(uint32_t mark) { m_discoveryMark = mark; }
    uint32_t GetOldTargetCount() const { return m_oldTargetCount; }  // the number of targets before they were last read
    void SetOldTargetCount(uint32_t count) { m_oldTargetCount = count; }
    // Returns the number of lite cycles that must still read the targets again, and reduces this number by one. These
    // cycles are necessary because some targets appear late, although nothing else has changed.
    uint32_t GetTargetMapRetries() { return m_targetMapRetries ? m_targetMapRetries-- : 0; }
    // Ends these retries: lite cycles then read the targets only if something has changed. Has no effect as long as
    // some data are unread (see UnreadItem).
    void ResetTargetMapRetries()
    {
        if (!m_unreadItems)
            m_targetMapRetries = 0;
    }
    // The data that could not be read last time, because the port did not reply. The next lite cycles read these data
    // again, even after ResetTargetMapRetries().
    enum UnreadItem : uint8_t { UNREAD_TARGETS = 1, UNREAD_VPORTS = 2 };
    void SetUnread(UnreadItem item, bool isUnread)
    {
        m_unreadItems = uint8_t(isUnread ? m_unreadItems | item : m_unreadItems & ~item);
    }

    // The functions AddTarget() to AddVF() return false if the port already has this target, virtual port or virtual
    // function.
    bool AddTarget(const RM_NodeInfoEntry& target);
    bool AddTarget(const _RM_ISCSI_TARGET& target);
    bool AddVPort(const CVPortEntry& vport);
    bool AddVF(const HBA_NAME& address);
    void ClearTargets();
    void ClearVPorts();
    void ClearVFs();
    uint32_t GetTargetCount() const;
    uint32_t GetVPortCount() const;
    uint32_t GetVFCount() const;

    CTargetList CopyTargets() const;
    uint32_t GetTargets(RM_NodeInfoEntry* targets, uint32_t* count) const;
    uint32_t GetVPorts(discovery_vport_info* vports, uint32_t* count) const;
    uint32_t GetVPortTargets(const HBA_NAME& vport, RM_NodeInfoEntry* targets, uint32_t* count) const;
    // Returns 0, or 1 if the buffer is too small. In both cases, `addresses->count` receives the number of functions.
    int GetVirtualFunctionAddrs(discovery_vf_addrs* addresses) const;

    // Copies the data that workers read: targets with their bind type, virtual ports, virtual functions, and the flags
    // of unread data. Returns true if the virtual ports or their targets have changed.
    bool CopyTargetsAndVPortsFrom(const CHbaEntry& copy);
    // Updates this entry from a newer copy of the port. Returns true if this entry has changed.
    bool MergeHbaEntry(const CHbaEntry& newer);
    // Compares two states of a port. Ignores special features, bind type, iSCSI names, the kind of the proxy host,
    // marks and counters.
    bool operator==(const CHbaEntry& other) const;

private:
    bool m_localPort = false;
    bool m_infoValid = false;
    HBA_info_v4 m_info{};
    uint32_t m_linkStatus = HBA_PORTSTATE_ONLINE;  // a port counts as online until its state has been read
    uint32_t m_specialFeatures = 0;
    uint32_t m_targetBindType = BIND_AUTOMAP | BIND_TO_WWPN;
    CDiscISCSINames m_iscsiNames;
    HBA_NAME m_proxyAddress{};
    bool m_proxyOnly = false;
    std::optional<RM_IP_INFO> m_proxyIp;
    uint32_t m_discoveryMark = 0;
    uint32_t m_oldTargetCount = 0;
    static constexpr uint32_t TARGET_MAP_RETRIES = 3;
    uint32_t m_targetMapRetries = TARGET_MAP_RETRIES;
    uint8_t m_unreadItems = 0;
    InnerList<CTargetList, g_TargetLock> m_targets;
    InnerList<CVPortList, g_VPortLock> m_vports;
    InnerList<CVFList, g_VFListLock> m_virtualFunctions;
};

constexpr bool IN_BAND = true, OUT_OF_BAND = false;        // values for parameters with the name `inBand`
constexpr bool CYCLE_ENDED = true, CYCLE_RUNNING = false;  // values for the parameter `final` of MergeLists()

// A list of ports, sorted by WWPN. The caller must hold the lock of the list, except for the functions below that lock
// the list themselves. The lock is not recursive.
class CHbaList : public EntryList<CHbaEntry> {
public:
    void LockList() { m_lock.lock(); }
    void UnlockList() { m_lock.unlock(); }
    void lock() { LockList(); }  // for std::lock_guard
    void unlock() { UnlockList(); }

    bool AddEntry(const CHbaEntry& entry);  // marks the list as modified, even if it already contains the port
    void SetModified(bool modified) { m_modified = modified; }
    bool IsModified() const { return m_modified; }

    // The functions from here on lock the list themselves.

    // Returns the next port, or null at the end of the list. Each port is returned only once, even if several threads
    // call this function. Do not remove ports while threads use them.
    CHbaEntry* InterlockedGetNextEntry();
    std::optional<CHbaEntry> CopyEntry(const HBA_NAME& port);
    std::shared_ptr<CHbaList> CopyList();
    uint32_t InterlockedGetCount();
    // Merges the ports that a cycle has found into this list. Returns true if this list has changed. If `final` is
    // true, also removes missing ports, unless they can still be managed in band or through a remote host.
    bool MergeLists(CHbaList& results, bool inBand, bool final);

private:
    std::mutex m_lock;
    std::atomic<bool> m_modified = false;
};

// A host with its ports, at most DISC_MAX_SYSTEM_HBAS. Additional ports are left out.
class CSystemEntry {
public:
    using Key = std::string;

    explicit CSystemEntry(const std::string& name) : m_name(name) {}

    const std::string& GetKey() const { return m_name; }
    const std::string& GetSystemName() const { return m_name; }
    bool IsLocalSystem() const { return m_local; }  // true if the entry describes the host of this process
    uint32_t GetHbaCount() const { return m_ports.size(); }
    const CHbaEntry* GetHbaEntry(uint32_t index) const { return index < m_ports.size() ? &m_ports[index] : nullptr; }
    void AddHbaEntry(const CHbaEntry& port);

private:
    std::string m_name;
    bool m_local = false;
    std::vector<CHbaEntry> m_ports;
};
using CSystemList = EntryList<CSystemEntry>;

// Returns the hosts of these ports, sorted by name. The caller must hold the lock of `ports`.
CSystemList CreateSystemListFromHbaList(const CHbaList& ports);

// A port of a storage system that a local port has found. Its flags say whether it was found before, and whether it was
// found in the current cycle.
class CDiscoWWPNEntry {
public:
    using Key = HBA_NAME;

    explicit CDiscoWWPNEntry(const HBA_NAME& port) : m_port(port) {}

    const HBA_NAME& GetKey() const { return m_port; }
    bool IsDiscovered() const { return m_discovered; }
    void SetDiscovered(bool discovered) { m_discovered = discovered; }
    bool IsDiscoveredDuringCycle() const { return m_isDiscoveredDuringCycle; }
    void SetDiscoveredDuringCycle(bool discovered) { m_isDiscoveredDuringCycle = discovered; }

private:
    HBA_NAME m_port;
    bool m_discovered = true;
    bool m_isDiscoveredDuringCycle = true;
};

class CDiscoWWPNList : public EntryList<CDiscoWWPNEntry> {
public:
    // IsListChanged() returns true after one of these functions has added or removed a port.
    bool AddEntry(const CDiscoWWPNEntry& entry);
    bool RemoveEntry(const HBA_NAME& port);
    void ResetCycleDiscoveredPorts();  // marks all ports as not yet found in the current cycle
    void SetListChanged(bool changed) { m_changed = changed; }
    bool IsListChanged() const { return m_changed; }

private:
    bool m_changed = false;
};
