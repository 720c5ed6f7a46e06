#include "clients/cachedlist/HbaListEntry.h"

#include <algorithm>
#include <cstring>

#include "RmIscsi.h"
#include "common/Bytes.h"
#include "common/HostAddress.h"

namespace cachedlist {

CHbaListEntry::CHbaListEntry(const hba_discovery_info_V3& record, Clock::time_point time)
    : expirationStart(time), m_discInfo(record)
{
    // The entry does not contain any targets, virtual ports and virtual functions yet. The update functions read them,
    // and then set these counts.
    m_discInfo.targetCount = m_discInfo.vportCount = m_discInfo.virtualFunctionCount = 0;
}

// ---- The record of the port

template <size_t SIZE>
static bool isSameText(const char (&a)[SIZE], const char (&b)[SIZE])
{
    return strncmp(a, b, SIZE) == 0;
}

// Sets the field to the newer value, and returns whether it has changed.
template <typename Value>
static bool replaceIfDifferent(Value& field, const Value& newer)
{
    if (memcmp(&field, &newer, sizeof field) == 0)
        return false;
    field = newer;
    return true;
}

// Sets a text to the newer text, and returns whether it has changed. The bytes after the NUL are not compared.
template <size_t SIZE>
static bool replaceIfDifferent(char (&field)[SIZE], const char (&newer)[SIZE])
{
    if (isSameText(field, newer))
        return false;
    memcpy(field, newer, SIZE);
    return true;
}

// Updates foundOn, the list of the ports that have found this port, and foundOnCount. At present, this count is always
// 0 (see hbadisc.h), so the function normally changes nothing.
static bool updatePortsThatFoundThisPort(hba_discovery_info_V3& cached, const hba_discovery_info_V3& record)
{
    if (!replaceIfDifferent(cached.foundOnCount, record.foundOnCount))
        return false;
    std::ranges::copy(record.foundOn, cached.foundOn);
    return true;
}

// Updates the IP address of the port's host, and returns whether it has changed. Unused bytes are not compared, for
// example the bytes after an IPv4 address.
static bool updateProxyIp(RM_IP_INFO& cached, const RM_IP_INFO& newer)
{
    const bool wasIpv6 = cached.flags & RM_IP_V6, isIpv6 = newer.flags & RM_IP_V6;
    if (cached.port == newer.port && wasIpv6 == isIpv6 &&
        memcmp(cached.address, newer.address, addressLength(isIpv6)) == 0)
        return false;
    cached = newer;
    return true;
}

// Updates the fields that are listed below, and returns whether they have changed. Other fields, such as the
// manufacturer, keep their first value.
bool CHbaListEntry::HbaInfoUpdate(const hba_discovery_info_V3& record, bool includesProxyIp)
{
    hba_discovery_info_V3& cached = m_discInfo;
    const bool hasFabric = !(record.specialFeatures & (FUNCTION_ISCSI | FUNCTION_NIC));
    // These results are stored in an array, and not combined with ||. So all fields are updated, also after the first
    // change.
    const bool changes[] = {
        replaceIfDifferent(cached.localPort, record.localPort),
        replaceIfDifferent(cached.info.adapterType, record.info.adapterType),
        replaceIfDifferent(cached.info.hostName, record.info.hostName),
        replaceIfDifferent(cached.info.wwnn, record.info.wwnn),
        hasFabric && replaceIfDifferent(cached.info.fabricName, record.info.fabricName),
        hasFabric && updatePortsThatFoundThisPort(cached, record),
        hasFabric && replaceIfDifferent(cached.targetBindType, record.targetBindType),
        includesProxyIp && replaceIfDifferent(cached.hasProxyIp, record.hasProxyIp),
        includesProxyIp && record.hasProxyIp && updateProxyIp(cached.proxyIp, record.proxyIp),
        replaceIfDifferent(cached.proxyHost, record.proxyHost),
        replaceIfDifferent(cached.proxyOnly, record.proxyOnly),
        replaceIfDifferent(cached.linkStatus, record.linkStatus),
        replaceIfDifferent(cached.serialNumber, record.serialNumber),
        replaceIfDifferent(cached.portId, record.portId),
    };
    return std::ranges::count(changes, true) != 0;
}

// ---- Targets

// Reads a list from discovery by calling readInto(entries, &count). count is the expected number of entries. The
// returned list is shorter if discovery returns fewer entries.
template <typename Entry, typename Fetch>
static std::vector<Entry> readListFromDiscovery(uint32_t count, Fetch readInto)
{
    std::vector<Entry> entries(count);
    if (count != 0)
        readInto(entries.data(), &count);
    entries.resize(count);
    return entries;
}

static bool isSameTargetInSameState(const RM_NodeInfoEntry& a, const RM_NodeInfoEntry& b)
{
    return a.wwpn == b.wwpn && a.Type == b.Type && a.d_id == b.d_id && isSameText(a.OSDeviceName, b.OSDeviceName) &&
           a.pathID == b.pathID && a.targetID == b.targetID && a.lun == b.lun && a.nodeState == b.nodeState;
}

// Like isSameTargetInSameState(), for targets of iSCSI functions. The memory of such an entry contains an
// _RM_ISCSI_TARGET.
static bool isSameIscsiTargetInSameState(const RM_NodeInfoEntry& first, const RM_NodeInfoEntry& second)
{
    constexpr uint8_t STATE = ISCSI_TARGET_SESSIONS | ISCSI_TARGET_CONNECTED;
    const auto a = loadLe<_RM_ISCSI_TARGET>(&first), b = loadLe<_RM_ISCSI_TARGET>(&second);
    return isSameText(a.name, b.name) && isSameText(a.alias, b.alias) && (a.flags & STATE) == (b.flags & STATE);
}

// Returns whether both lists contain the same targets, in any order. The comparison is fast if the order is the same,
// which is the usual case.
static bool haveSameTargets(const Targets& cached, const Targets& newer,
                            decltype(isSameTargetInSameState)* isUnchanged = isSameTargetInSameState)
{
    return std::ranges::is_permutation(cached, newer, isUnchanged);
}

// Reads the targets of the port again, and returns whether they have changed.
bool CHbaListEntry::TargetUpdate(const hba_discovery_info_V3& record)
{
    const auto readTargets = [&](RM_NodeInfoEntry* entries, uint32_t* count) {
        HBADisc_GetTargetMappings(name(), entries, count);
    };
    Targets targets = readListFromDiscovery<RM_NodeInfoEntry>(record.targetCount, readTargets);
    const auto isUnchanged =
        record.specialFeatures & FUNCTION_ISCSI ? isSameIscsiTargetInSameState : isSameTargetInSameState;
    if (haveSameTargets(m_targets, targets, isUnchanged))
        return false;
    m_targets = std::move(targets);
    m_discInfo.targetCount = uint32_t(m_targets.size());
    return true;
}

// ---- Virtual ports

// Reads the virtual ports and their targets again, and returns what has changed.
CHbaListEntry::VPortChange CHbaListEntry::VPortUpdate(const hba_discovery_info_V3& record)
{
    const auto readVports = [&](discovery_vport_info* entries, uint32_t* count) {
        HBADisc_GetVPorts(name(), entries, count);
    };
    auto vports = readListFromDiscovery<discovery_vport_info>(record.vportCount, readVports);
    std::vector<Targets> targets;
    for (discovery_vport_info& vport : vports) {
        const auto readTargets = [&](RM_NodeInfoEntry* entries, uint32_t* count) {
            HBADisc_GetVPortTargets(name(), vport.wwpn, entries, count);
        };
        targets.push_back(readListFromDiscovery<RM_NodeInfoEntry>(vport.targetCount, readTargets));
        vport.targetCount = uint32_t(targets.back().size());
    }

    // Compare the virtual ports by their names, because their order can differ. A replaced virtual port counts as a
    // change of the targets (see HBALIST_VPORT_TARGETS_CHANGED).
    VPortChange change = vports.size() == m_vports.size() ? VPortChange::None : VPortChange::Ports;
    for (size_t i = 0; i < m_vports.size() && change == VPortChange::None; ++i) {
        const auto found = std::ranges::find(vports, m_vports[i].wwpn, &discovery_vport_info::wwpn);
        if (found == vports.end() || !haveSameTargets(m_vportTargets[i], targets[size_t(found - vports.begin())]))
            change = VPortChange::Targets;
    }
    if (change != VPortChange::None) {
        m_vports = std::move(vports);
        m_vportTargets = std::move(targets);
        m_discInfo.vportCount = uint32_t(m_vports.size());
    }
    return change;
}

// ---- Data of converged ports

// Returns true if the names were read for the first time, or if an administrator has changed initiatorName or alias.
// The third name, defaultName, comes from the adapter, and is read only once.
bool CHbaListEntry::iSCSINamesUpdate()
{
    discovery_iscsi_names names{};
    if (!(m_discInfo.specialFeatures & FUNCTION_ISCSI) || HBADisc_GetiSCSINames(name(), &names) != 1)
        return false;
    if (!m_iscsiNames) {
        m_iscsiNames = names;
        return true;
    }
    const bool isRenamed = replaceIfDifferent(m_iscsiNames->initiatorName, names.initiatorName);
    return replaceIfDifferent(m_iscsiNames->alias, names.alias) || isRenamed;
}

// Updates the addresses of the virtual functions if their number has changed, and returns whether it has changed.
bool CHbaListEntry::VFuncUpdate(const hba_discovery_info_V3& record)
{
    uint32_t count = record.virtualFunctionCount;
    std::vector<uint32_t> words;  // contains a discovery_vf_addrs, whose size depends on the number of addresses
    if (count != 0) {
        // Discovery may return fewer addresses than the record says. So read them before the number is compared.
        words.resize((sizeof(discovery_vf_addrs) + size_t(count) * sizeof(HBA_NAME)) / sizeof(uint32_t));
        auto* const block = reinterpret_cast<discovery_vf_addrs*>(words.data());
        block->count = count;
        if (HBADisc_GetVirtualFunctionAddrs(name(), block) != 0)
            return false;
        count = block->count;
    }
    if (!replaceIfDifferent(m_discInfo.virtualFunctionCount, count))
        return false;
    m_vfAddrs = count != 0 ? std::move(words) : std::vector<uint32_t>();
    return true;
}

// ---- The records of callbacks

// Returns null for an empty list, as hbalist.h promises. std::vector::data() may return another pointer.
template <typename Entry>
static Entry* dataOrNullIfEmpty(std::vector<Entry>& entries)
{
    return entries.empty() ? nullptr : entries.data();
}

// The record contains a pointer to the contents of vportTargets. So this vector belongs to the caller, and must exist
// as long as the record.
template <typename Record>
Record CHbaListEntry::createCallbackRecord(std::vector<RM_NodeInfoEntry*>& vportTargets)
{
    Record record{};
    // discInfo has a different type in each version of the record. The older, shorter types are the beginning of the
    // newest type.
    memcpy(&record.discInfo, &m_discInfo, sizeof record.discInfo);
    record.targets = dataOrNullIfEmpty(m_targets);
    if constexpr (requires { record.vports; }) {
        for (Targets& targets : m_vportTargets)
            vportTargets.push_back(dataOrNullIfEmpty(targets));
        record.vports = dataOrNullIfEmpty(m_vports);
        record.vportTargets = dataOrNullIfEmpty(vportTargets);
    }
    if constexpr (requires { record.iscsiNames; })
        record.iscsiNames = m_iscsiNames ? &*m_iscsiNames : nullptr;
    if constexpr (requires { record.vfAddrs; })
        record.vfAddrs = reinterpret_cast<discovery_vf_addrs*>(dataOrNullIfEmpty(m_vfAddrs));
    return record;
}

template hbalist_entry_info CHbaListEntry::createCallbackRecord(std::vector<RM_NodeInfoEntry*>&);
template hbalist_entry_info_v2 CHbaListEntry::createCallbackRecord(std::vector<RM_NodeInfoEntry*>&);
template hbalist_entry_info_v3 CHbaListEntry::createCallbackRecord(std::vector<RM_NodeInfoEntry*>&);
template hbalist_entry_info_v4 CHbaListEntry::createCallbackRecord(std::vector<RM_NodeInfoEntry*>&);
template hbalist_entry_info_v5 CHbaListEntry::createCallbackRecord(std::vector<RM_NodeInfoEntry*>&);

}  // namespace cachedlist
