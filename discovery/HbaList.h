// The lists in which discovery keeps adapter ports, with their targets, virtual ports and virtual functions.
//
// Lists are shared (std::shared_ptr). So a stopped cycle does not free a list that a worker still uses.
//
// Lock a list before you read or change its entries. Do not hold this lock while you read data from an adapter or a
// remote host, because that can take long. Read the data into a copy of the entry, and store the copy afterwards:
//
//     std::optional<CHbaEntry> port = list->CopyEntry(name);
//     AddTargetInfo(&*port, worker, true, true);  // can take long
//     std::lock_guard lock(*list);
//     if (CHbaEntry* stored = list->FindEntry(name))  // the entry may have been removed in the meantime
//         stored->CopyReadingsFrom(*port);
//
// Lock order: main list, slow list, any other list. The lists inside an entry have their own locks (see InnerList).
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

#include "RmIscsi.h"
#include "hbadisc.h"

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

    // Each list supports one iteration at a time. GetNextEntry() returns null at the end. The list remembers only the
    // key of the last entry, so entries may be added and removed during the iteration.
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
    // The entry that GetNextEntry() returned last.
    bool RemoveCurrentEntry() { return m_lastKey && RemoveEntry(*m_lastKey); }

    // for (auto& [key, entry] : list)
    auto begin() { return m_entries.begin(); }
    auto end() { return m_entries.end(); }
    auto begin() const { return m_entries.begin(); }
    auto end() const { return m_entries.end(); }

    bool operator==(const EntryList& other) const { return m_entries == other.m_entries; }

private:
    std::map<Key, Entry> m_entries;
    std::optional<Key> m_lastKey;
};

// These mutexes guard the lists inside all entries, one mutex for each kind of list. Lock g_VPortLock before
// g_VPTargetLock. A fork locks all of them, after the lock of the main list (see Discover.cpp).
extern std::mutex g_TargetLock;
extern std::mutex g_VPortLock;
extern std::mutex g_VFListLock;
extern std::mutex g_VPTargetLock;

// A list inside an entry. The mutex `lock` is held while the list is used, copied or compared. Copies of an entry share
// the list until one of them changes it, because each cycle copies each port several times.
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
        if (m_list.use_count() != 1)  // no other thread can increase the count now, because that needs the lock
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
    using Key = std::pair<size_t, std::string>;  // 0 with the name of an iSCSI target, or 1 with the 8 bytes of a WWPN

    explicit CTargetEntry(const RM_NodeInfoEntry& target) : m_target(target) {}
    explicit CTargetEntry(const _RM_ISCSI_TARGET& target) : m_target(target) {}

    Key GetKey() const;
    // For an iSCSI target, the first 516 bytes contain its _RM_ISCSI_TARGET record.
    RM_NodeInfoEntry GetTargetEntry() const;
    // Null for a Fibre Channel target.
    const _RM_ISCSI_TARGET* GetISCSITarget() const { return std::get_if<_RM_ISCSI_TARGET>(&m_target); }
    // Compares two states of the same target. It ignores the FC id, the LUID, and the name of an iSCSI target.
    bool operator==(const CTargetEntry& other) const;

private:
    std::variant<_RM_ISCSI_TARGET, RM_NodeInfoEntry> m_target;
};
using CTargetList = EntryList<CTargetEntry>;

// The functions Get... that have a buffer and `count` as parameters copy as many entries as fit into the buffer. Then
// they set `count` to the number of copied entries, and return the number of entries that did not fit.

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
    // Copies the initiator name and the alias from `newer` if both are set there. Returns true if one of them has
    // changed.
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
    HBA_info_v4& GetHbaInfo() { return m_info; }  // the WWPN in this record must not be changed
    const HBA_info_v4& GetHbaInfo() const { return m_info; }
    std::string GetHostName() const;  // the host name in the adapter information
    bool IsLocalPort() const { return m_localPort; }
    bool IsHbaInfoValid() const { return m_infoValid; }  // true if the adapter information has been read
    void SetHbaInfoValid(bool valid) { m_infoValid = valid; }

    // LINK_STATUS_OVERHEATED, or the state of the port in byte 0 and of the physical port in byte 1
    uint32_t GetLinkStatus() const { return m_linkStatus; }
    void SetLinkStatus(uint32_t status) { m_linkStatus = status; }
    uint32_t GetSpecialFeatures() const { return m_specialFeatures; }  // RM_FunctionFlag flags
    void SetSpecialFeatures(uint32_t features) { m_specialFeatures = features; }
    uint32_t GetTargetBindType() const { return m_targetBindType; }  // RM_BindingSupport flags
    void SetTargetBindType(uint32_t type) { m_targetBindType = type; }
    CDiscISCSINames& GetISCSINames() { return m_iscsiNames; }
    const CDiscISCSINames& GetISCSINames() const { return m_iscsiNames; }

    const HBA_NAME& GetProxyAddress() const { return m_proxyAddress; }  // all zeros if the port has no proxy
    void SetProxyAddress(const HBA_NAME& address) { m_proxyAddress = address; }
    bool ProxyOnly() const { return m_proxyOnly; }  // true if the port can be managed only through its proxy
    void SetProxyOnlyAccess(bool only) { m_proxyOnly = only; }
    const RM_IP_INFO* GetProxyIpInfo() const { return m_proxyIp ? &*m_proxyIp : nullptr; }
    void SetProxyIpInfo(const RM_IP_INFO& info) { m_proxyIp = info; }

    // The number of the last lite cycle that found the port.
    uint32_t GetDiscoveryMark() const { return m_discoveryMark; }
    void SetDiscoveryMark(uint32_t mark) { m_discoveryMark = mark; }
    uint32_t GetOldTargetCount() const { return m_oldTargetCount; }  // the number of targets before they were last read
    void SetOldTargetCount(uint32_t count) { m_oldTargetCount = count; }
    // Returns how many more lite cycles must read the targets, and reduces this number by one.
    uint32_t GetTargetMapRetries() { return m_targetMapRetries ? m_targetMapRetries-- : 0; }
    void ResetTargetMapRetries()
    {
        if (!m_unreadItems)
            m_targetMapRetries = 0;
    }
    // The items that could not be read last time, because the port did not reply. While an item is unread,
    // ResetTargetMapRetries() has no effect. MergeHbaEntry(), and CopyReadingsFrom() with a new unread item, start the
    // retries again.
    enum UnreadItem : uint8_t { UNREAD_TARGETS = 1, UNREAD_VPORTS = 2 };
    void SetUnread(UnreadItem item, bool isUnread)
    {
        m_unreadItems = uint8_t(isUnread ? m_unreadItems | item : m_unreadItems & ~item);
    }

    // The functions AddTarget() to AddVF() return false if the port already has an entry with this key.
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

    // Copies from `copy` what workers read: targets with their bind type, virtual ports, virtual functions and unread
    // items. Returns true if the virtual ports or their targets have changed.
    bool CopyReadingsFrom(const CHbaEntry& copy);
    // Updates this entry from a newer copy of the port. Returns true if this entry has changed.
    bool MergeHbaEntry(const CHbaEntry& newer);
    // Ignores special features, bind type, iSCSI names, the kind of proxy host, marks and counters.
    bool operator==(const CHbaEntry& other) const;

private:
    bool m_localPort = false;
    bool m_infoValid = false;
    HBA_info_v4 m_info{};
    uint32_t m_linkStatus = 2;  // HBA_PORTSTATE_ONLINE (see HbaApi.h) until the state has been read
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

// A list of ports, sorted by WWPN. The caller must hold the lock of the list, except for the functions below that lock
// it themselves. The lock is not recursive.
class CHbaList : public EntryList<CHbaEntry> {
public:
    void LockList() { m_lock.lock(); }
    void UnlockList() { m_lock.unlock(); }
    void lock() { LockList(); }  // for std::lock_guard
    void unlock() { UnlockList(); }

    bool AddEntry(const CHbaEntry& entry);  // marks the list as modified, even if it already contains the port
    void SetModified(bool modified) { m_modified = modified; }
    bool IsModified() const { return m_modified; }

    // These functions lock the list themselves.
    CHbaEntry* InterlockedGetNextEntry();  // for workers that share a list; no entry may be removed in the meantime
    std::optional<CHbaEntry> CopyEntry(const HBA_NAME& port);
    std::shared_ptr<CHbaList> CopyList();
    uint32_t InterlockedGetCount();
    // Merges the ports that a cycle has found into this list. Locks both lists. Returns true if this list has changed.
    // If `final` is true, the cycle has ended: ports that it has not found are removed, unless they can still be
    // managed in another way (in band or through a proxy).
    bool MergeLists(CHbaList& results, bool inBand, bool final);

private:
    std::mutex m_lock;
    std::atomic<bool> m_modified = false;
};

// A host with its ports. Ports beyond DISC_MAX_SYSTEM_HBAS are left out.
class CSystemEntry {
public:
    using Key = std::string;

    explicit CSystemEntry(const std::string& name) : m_name(name) {}

    const std::string& GetKey() const { return m_name; }
    const std::string& GetSystemName() const { return m_name; }
    bool IsLocalSystem() const { return m_local; }  // true if at least one port belongs to this host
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

// A port of a storage system that a local port has reported.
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
    bool AddEntry(const CDiscoWWPNEntry& entry);  // IsListChanged() returns true after a new port
    bool RemoveEntry(const HBA_NAME& port);       // IsListChanged() returns true if the port was in the list
    void ResetCycleDiscoveredPorts();             // marks all ports as not yet found in the current cycle
    void SetListChanged(bool changed) { m_changed = changed; }
    bool IsListChanged() const { return m_changed; }

private:
    bool m_changed = false;
};
