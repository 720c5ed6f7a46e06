#include "clients/cachedlist/HbaListEntry.h"

#include <algorithm>
#include <cstring>

#include "RmIscsi.h"
#include "common/Bytes.h"
#include "common/HostAddress.h"

namespace cachedlist {

CHbaListEntry::CHbaListEntry(const hba_discovery_info_V3& record, Clock::time_point time)
    : lastSeenTime(time), m_discInfo(record)
{
    m_discInfo.targetCount = m_discInfo.vportCount = m_discInfo.virtualFunctionCount = 0;
}

// ---- The port itself

template <size_t SIZE>
static bool sameText(const char (&a)[SIZE], const char (&b)[SIZE])
{
    return strncmp(a, b, SIZE) == 0;
}

// These give the field the newer value; true when that is another.
template <typename Value>
static bool take(Value& field, const Value& newer)
{
    if (memcmp(&field, &newer, sizeof field) == 0)
        return false;
    field = newer;
    return true;
}

template <size_t SIZE>
static bool take(char (&field)[SIZE], const char (&newer)[SIZE])
{
    if (sameText(field, newer))
        return false;
    memcpy(field, newer, SIZE);
    return true;
}

static bool takeFoundOn(hba_discovery_info_V3& cached, const hba_discovery_info_V3& record)
{
    if (!take(cached.foundOnCount, record.foundOnCount))
        return false;
    std::ranges::copy(record.foundOn, cached.foundOn);
    return true;
}

static bool takeProxyIp(RM_IP_INFO& cached, const RM_IP_INFO& newer)
{
    const size_t length = addressLength(newer.flags & RM_IP_V6);
    const bool isSame = cached.port == newer.port && !((cached.flags ^ newer.flags) & RM_IP_V6) &&
                        memcmp(cached.address, newer.address, length) == 0;
    return !isSame && take(cached, newer);
}

// Maker, model and kind of function stay those that the port was added with.
bool CHbaListEntry::HbaInfoUpdate(const hba_discovery_info_V3& record, bool withProxyIp)
{
    hba_discovery_info_V3& cached = m_discInfo;
    const bool hasFabric = !(record.specialFeatures & (FUNCTION_ISCSI | FUNCTION_NIC));
    const bool changes[] = {
        take(cached.localPort, record.localPort),
        take(cached.info.adapterType, record.info.adapterType),
        take(cached.info.hostName, record.info.hostName),
        take(cached.info.wwnn, record.info.wwnn),
        hasFabric && take(cached.info.fabricName, record.info.fabricName),
        hasFabric && takeFoundOn(cached, record),
        hasFabric && take(cached.targetBindType, record.targetBindType),
        withProxyIp && take(cached.hasProxyIp, record.hasProxyIp),
        withProxyIp && record.hasProxyIp && takeProxyIp(cached.proxyIp, record.proxyIp),
        take(cached.proxyHost, record.proxyHost),
        take(cached.proxyOnly, record.proxyOnly),
        take(cached.linkStatus, record.linkStatus),
        take(cached.serialNumber, record.serialNumber),
        take(cached.portId, record.portId),
    };
    return std::ranges::count(changes, true) != 0;
}

// ---- Its targets

// As many as discovery delivers, of the number that it announced.
template <typename Entry, typename Fetch>
static std::vector<Entry> fetch(uint32_t count, Fetch fetchInto)
{
    std::vector<Entry> entries(count);
    if (count != 0)
        fetchInto(entries.data(), &count);
    entries.resize(count);
    return entries;
}

static bool sameTarget(const RM_NodeInfoEntry& a, const RM_NodeInfoEntry& b)
{
    return a.wwpn == b.wwpn && a.Type == b.Type && a.d_id == b.d_id && sameText(a.OSDeviceName, b.OSDeviceName) &&
           a.pathID == b.pathID && a.targetID == b.targetID && a.lun == b.lun && a.nodeState == b.nodeState;
}

// The entries of an iSCSI function hold another record.
static bool sameIscsiTarget(const RM_NodeInfoEntry& first, const RM_NodeInfoEntry& second)
{
    constexpr uint8_t STATE = ISCSI_TARGET_SESSIONS | ISCSI_TARGET_CONNECTED;
    const auto a = loadLe<_RM_ISCSI_TARGET>(&first), b = loadLe<_RM_ISCSI_TARGET>(&second);
    return sameText(a.name, b.name) && sameText(a.alias, b.alias) && !((a.flags ^ b.flags) & STATE);
}

// In whatever order; in the same one, which is the rule, each is compared once.
static bool sameTargets(const Targets& cached, const Targets& newer, decltype(sameTarget)* same = sameTarget)
{
    return std::ranges::is_permutation(cached, newer, same);
}

bool CHbaListEntry::TargetUpdate(const hba_discovery_info_V3& record)
{
    Targets targets =
        fetch<RM_NodeInfoEntry>(record.targetCount, [&](auto... into) { HBADisc_GetTargetMappings(name(), into...); });
    if (sameTargets(m_targets, targets, record.specialFeatures & FUNCTION_ISCSI ? sameIscsiTarget : sameTarget))
        return false;
    m_targets = std::move(targets);
    m_discInfo.targetCount = uint32_t(m_targets.size());
    return true;
}

// ---- Its virtual ports

CHbaListEntry::VPortChange CHbaListEntry::VPortUpdate(const hba_discovery_info_V3& record)
{
    auto vports =
        fetch<discovery_vport_info>(record.vportCount, [&](auto... into) { HBADisc_GetVPorts(name(), into...); });
    std::vector<Targets> targets;
    for (discovery_vport_info& vport : vports) {
        targets.push_back(fetch<RM_NodeInfoEntry>(
            vport.targetCount, [&](auto... into) { HBADisc_GetVPortTargets(name(), vport.wwpn, into...); }));
        vport.targetCount = uint32_t(targets.back().size());
    }

    VPortChange change = vports.size() == m_vports.size() ? VPortChange::None : VPortChange::Ports;
    for (size_t i = 0; i < m_vports.size() && change == VPortChange::None; ++i) {
        const auto found = std::ranges::find(vports, m_vports[i].wwpn, &discovery_vport_info::wwpn);
        if (found == vports.end() || !sameTargets(m_vportTargets[i], targets[size_t(found - vports.begin())]))
            change = VPortChange::Targets;
    }
    if (change != VPortChange::None) {
        m_vports = std::move(vports);
        m_vportTargets = std::move(targets);
        m_discInfo.vportCount = uint32_t(m_vports.size());
    }
    return change;
}

// ---- What converged functions have

// The default name stays the first that was told.
bool CHbaListEntry::iSCSINamesUpdate()
{
    discovery_iscsi_names names{};
    if (!(m_discInfo.specialFeatures & FUNCTION_ISCSI) || HBADisc_GetiSCSINames(name(), &names) != 1)
        return false;
    if (!m_iscsiNames) {
        m_iscsiNames = names;
        return true;
    }
    const bool isRenamed = take(m_iscsiNames->initiatorName, names.initiatorName);
    return take(m_iscsiNames->alias, names.alias) || isRenamed;
}

// Only their number counts.
bool CHbaListEntry::VFuncUpdate(const hba_discovery_info_V3& record)
{
    uint32_t count = record.virtualFunctionCount;
    std::vector<uint32_t> words;
    if (count != 0) {
        words.resize((sizeof(discovery_vf_addrs) + size_t(count) * sizeof(HBA_NAME)) / sizeof(uint32_t));
        auto* const block = reinterpret_cast<discovery_vf_addrs*>(words.data());
        block->count = count;
        if (HBADisc_GetVirtualFunctionAddrs(name(), block) != 0)
            return false;
        count = block->count;
    }
    if (!take(m_discInfo.virtualFunctionCount, count))
        return false;
    m_vfAddrs = count != 0 ? std::move(words) : std::vector<uint32_t>();
    return true;
}

// ---- The records of callbacks

template <typename Entry>
static Entry* orNull(std::vector<Entry>& entries)
{
    return entries.empty() ? nullptr : entries.data();
}

template <typename Record>
Record CHbaListEntry::createCallbackRecord(std::vector<RM_NodeInfoEntry*>& vportTargets)
{
    Record record{};
    memcpy(&record.discInfo, &m_discInfo, sizeof record.discInfo);  // the older versions are its beginning
    record.targets = orNull(m_targets);
    if constexpr (requires { record.vports; }) {
        for (Targets& targets : m_vportTargets)
            vportTargets.push_back(orNull(targets));
        record.vports = orNull(m_vports);
        record.vportTargets = orNull(vportTargets);
    }
    if constexpr (requires { record.iscsiNames; })
        record.iscsiNames = m_iscsiNames ? &*m_iscsiNames : nullptr;
    if constexpr (requires { record.vfAddrs; })
        record.vfAddrs = reinterpret_cast<discovery_vf_addrs*>(orNull(m_vfAddrs));
    return record;
}

template hbalist_entry_info CHbaListEntry::createCallbackRecord(std::vector<RM_NodeInfoEntry*>&);
template hbalist_entry_info_v2 CHbaListEntry::createCallbackRecord(std::vector<RM_NodeInfoEntry*>&);
template hbalist_entry_info_v3 CHbaListEntry::createCallbackRecord(std::vector<RM_NodeInfoEntry*>&);
template hbalist_entry_info_v4 CHbaListEntry::createCallbackRecord(std::vector<RM_NodeInfoEntry*>&);
template hbalist_entry_info_v5 CHbaListEntry::createCallbackRecord(std::vector<RM_NodeInfoEntry*>&);

}  // namespace cachedlist
