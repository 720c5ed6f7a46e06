// What discovery knows: adapter ports with their targets, virtual ports and virtual functions, in lists.
//
// Lists are shared (std::shared_ptr), so that a cycle that is stopped frees nothing that a worker still uses. An entry
// that stands in a list is read and changed under the list's lock, and never while a port is asked: whoever reads a
// port works on a copy and hands over what it found.
//
//     std::optional<CHbaEntry> port = list->CopyEntry(name);
//     AddTargetInfo(&*port, worker, true, true);  // takes its time
//     std::lock_guard lock(*list);
//     if (CHbaEntry* stored = list->FindEntry(name))  // it may be gone by now
//         stored->TakeReadings(*port);
//
// Lock order: main list, slow list, any other list. The lists inside entries look after themselves.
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

// Copies of entries, each with a key of its own, in the order of the keys.
template <typename Entry>
class EntryList {
public:
    using Key = typename Entry::Key;

    // False when an entry with this key is there already; that one stays.
    bool AddEntry(const Entry& entry) { return m_entries.try_emplace(entry.GetKey(), entry).second; }
    bool RemoveEntry(const Key& key) { return m_entries.erase(key) != 0; }
    Entry* FindEntry(const Key& key)
    {
        auto found = m_entries.find(key);
        return found == m_entries.end() ? nullptr : &found->second;
    }
    const Entry* FindEntry(const Key& key) const { return const_cast<EntryList*>(this)->FindEntry(key); }
    uint32_t GetCount() const { return m_entries.size(); }

    // One iteration; null at the end. It remembers the last key, so entries may come and go meanwhile.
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
    bool RemoveCurrentEntry() { return m_lastKey && RemoveEntry(*m_lastKey); }  // the one returned last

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

// Guard the lists inside all entries, one lock for each kind. g_VPortLock comes before g_VPTargetLock. A fork takes
// them all, after the main list's (Discover.cpp).
extern std::mutex g_TargetLock;
extern std::mutex g_VPortLock;
extern std::mutex g_VFListLock;
extern std::mutex g_VPTargetLock;

// A list inside an entry. The lock is held while it is used, copied or compared. A cycle copies each port several
// times, so copies share the list until one of them changes it.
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
        if (m_list.use_count() != 1)  // it rises only under the lock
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
        static const List& empty = *new List;  // stays for threads that outlive main
        return m_list ? *m_list : empty;
    }

    std::shared_ptr<List> m_list;  // null while it is empty
};

// A target of an FC port, or one of an iSCSI function. These come first.
class CTargetEntry {
public:
    using Key = std::pair<size_t, std::string>;  // the kind, with the name of the target or the bytes of its port name

    explicit CTargetEntry(const RM_NodeInfoEntry& target) : m_target(target) {}
    explicit CTargetEntry(const _RM_ISCSI_TARGET& target) : m_target(target) {}

    Key GetKey() const;
    RM_NodeInfoEntry GetTargetEntry() const;  // the record of an iSCSI target fills its first 516 bytes
    const _RM_ISCSI_TARGET* GetISCSITarget() const { return std::get_if<_RM_ISCSI_TARGET>(&m_target); }  // or null
    // Of two states of one target. Not compared: FC id, LUID, and the name of an iSCSI target.
    bool operator==(const CTargetEntry& other) const;

private:
    std::variant<_RM_ISCSI_TARGET, RM_NodeInfoEntry> m_target;
};
using CTargetList = EntryList<CTargetEntry>;

// The functions named Get... below that take a buffer and a count copy what fits, set the count to what they copied and
// return how many did not fit.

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

// The names of an iSCSI function; null when never set.
class CDiscISCSINames {
public:
    void SetNames(const char* initiatorName, const char* defaultName, const char* alias);  // cut to 255 characters
    const char* GetInitiatorName() const { return Text(m_initiatorName); }
    const char* GetDefaultName() const { return Text(m_defaultName); }
    const char* GetAlias() const { return Text(m_alias); }
    // Takes over initiator name and alias if the newer names have both. True when one changed.
    bool Merge(const CDiscISCSINames& newer);
    bool operator==(const CDiscISCSINames& other) const = default;

private:
    using Name = std::optional<std::string>;
    static const char* Text(const Name& name) { return name ? name->c_str() : nullptr; }

    Name m_initiatorName;
    Name m_defaultName;
    Name m_alias;
};

// One adapter port, of this host or of another one.
class CHbaEntry {
public:
    using Key = HBA_NAME;

    CHbaEntry() = default;
    explicit CHbaEntry(const HBA_NAME& port) { m_info.wwpn = port; }
    CHbaEntry(const HBA_info_v4& info, bool localPort) : m_localPort(localPort), m_info(info) {}
    // A port that is managed through another host. For an IPv4 host the address is made from the IP record.
    CHbaEntry(const HBA_info_v4& info, const HBA_NAME& proxyAddress, const RM_IP_INFO& proxyIp);

    const HBA_NAME& GetKey() const { return m_info.wwpn; }
    HBA_info_v4& GetHbaInfo() { return m_info; }  // the port's name in it never changes
    const HBA_info_v4& GetHbaInfo() const { return m_info; }
    std::string GetHostName() const;  // of the adapter information
    bool IsLocalPort() const { return m_localPort; }
    bool IsHbaInfoValid() const { return m_infoValid; }  // it has been read
    void SetHbaInfoValid(bool valid) { m_infoValid = valid; }

    uint32_t GetLinkStatus() const { return m_linkStatus; }  // LINK_STATUS_OVERHEATED, or the states in bytes 0 and 1
    void SetLinkStatus(uint32_t status) { m_linkStatus = status; }
    uint32_t GetSpecialFeatures() const { return m_specialFeatures; }  // RM_FunctionFlag
    void SetSpecialFeatures(uint32_t features) { m_specialFeatures = features; }
    uint32_t GetTargetBindType() const { return m_targetBindType; }  // RM_BindingSupport
    void SetTargetBindType(uint32_t type) { m_targetBindType = type; }
    CDiscISCSINames& GetISCSINames() { return m_iscsiNames; }
    const CDiscISCSINames& GetISCSINames() const { return m_iscsiNames; }

    const HBA_NAME& GetProxyAddress() const { return m_proxyAddress; }  // all zero: none
    void SetProxyAddress(const HBA_NAME& address) { m_proxyAddress = address; }
    bool ProxyOnly() const { return m_proxyOnly; }  // managed only through the proxy host
    void SetProxyOnlyAccess(bool only) { m_proxyOnly = only; }
    const RM_IP_INFO* GetProxyIpInfo() const { return m_proxyIp ? &*m_proxyIp : nullptr; }
    void SetProxyIpInfo(const RM_IP_INFO& info) { m_proxyIp = info; }

    uint32_t GetDiscoveryMark() const { return m_discoveryMark; }  // of the last lite cycle that saw the port
    void SetDiscoveryMark(uint32_t mark) { m_discoveryMark = mark; }
    uint32_t GetOldTargetCount() const { return m_oldTargetCount; }  // before the latest reading
    void SetOldTargetCount(uint32_t count) { m_oldTargetCount = count; }
    uint32_t GetTargetMapRetries() { return m_targetMapRetries ? m_targetMapRetries-- : 0; }  // uses one up
    void ResetTargetMapRetries()
    {
        if (!m_unreadItems)
            m_targetMapRetries = 0;
    }
    // What the latest reading of it left out, as the port was silent. It keeps its retries then; a gap that is new, and
    // a merge, renew them.
    enum UnreadItem : uint8_t { UNREAD_TARGETS = 1, UNREAD_VPORTS = 2 };
    void SetUnread(UnreadItem gap, bool isThere) { m_unreadItems = uint8_t(isThere ? m_unreadItems | gap : m_unreadItems & ~gap); }

    // False when it is there already.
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
    // 0, or 1 when there is too little room: then the count says what it needs.
    int GetVirtualFunctionAddrs(discovery_vf_addrs* addresses) const;

    // Takes over what was read into a copy: targets with their bind type, virtual ports and virtual functions, and
    // gaps. True when the virtual ports, or what they see, changed.
    bool CopyReadingsFrom(const CHbaEntry& copy);
    // Takes over what a newer copy of the port knows better. True when this entry changed.
    bool MergeHbaEntry(const CHbaEntry& newer);
    // Not compared: special features, bind type, iSCSI names, the kind of proxy host, marks and counters.
    bool operator==(const CHbaEntry& other) const;

private:
    bool m_localPort = false;
    bool m_infoValid = false;
    HBA_info_v4 m_info{};
    uint32_t m_linkStatus = 2;  // operational, until it has been read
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

// Ports by name. Callers hold the list's lock, but for the functions that say they take it. It is not recursive.
class CHbaList : public EntryList<CHbaEntry> {
public:
    void LockList() { m_lock.lock(); }
    void UnlockList() { m_lock.unlock(); }
    void lock() { LockList(); }  // for std::lock_guard and its kin
    void unlock() { UnlockList(); }

    bool AddEntry(const CHbaEntry& entry);  // marks the list modified, whether or not the port was there
    void SetModified(bool modified) { m_modified = modified; }
    bool IsModified() const { return m_modified; }

    // Take the lock:
    CHbaEntry* InterlockedGetNextEntry();  // for workers that share a list from which nothing is removed
    std::optional<CHbaEntry> CopyEntry(const HBA_NAME& port);
    std::shared_ptr<CHbaList> CopyList();
    uint32_t InterlockedGetCount();
    // Folds the ports that a pass found into this list; both are locked. True when this list changed. The final merge
    // of a cycle also settles the ports that were not found: it removes those that no other way leads to.
    bool MergeLists(CHbaList& results, bool inBand, bool final);

private:
    std::mutex m_lock;
    std::atomic<bool> m_modified = false;
};

// A host with its ports, at most DISC_MAX_SYSTEM_HBAS.
class CSystemEntry {
public:
    using Key = std::string;

    explicit CSystemEntry(const std::string& name) : m_name(name) {}

    const std::string& GetKey() const { return m_name; }
    const std::string& GetSystemName() const { return m_name; }
    bool IsLocalSystem() const { return m_local; }  // it has a port of this host
    uint32_t GetHbaCount() const { return m_ports.size(); }
    const CHbaEntry* GetHbaEntry(uint32_t index) const { return index < m_ports.size() ? &m_ports[index] : nullptr; }
    void AddHbaEntry(const CHbaEntry& port);

private:
    std::string m_name;
    bool m_local = false;
    std::vector<CHbaEntry> m_ports;
};
using CSystemList = EntryList<CSystemEntry>;

// The hosts of these ports, by name. The caller holds the list's lock.
CSystemList CreateSystemListFromHbaList(const CHbaList& ports);

// A storage port that a local port reported.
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
    bool AddEntry(const CDiscoWWPNEntry& entry);  // sets the list-changed flag when the port is new
    bool RemoveEntry(const HBA_NAME& port);       // sets it when the port was there
    void ResetCycleDiscoveredPorts();             // no port has been seen in this cycle
    void SetListChanged(bool changed) { m_changed = changed; }
    bool IsListChanged() const { return m_changed; }

private:
    bool m_changed = false;
};
