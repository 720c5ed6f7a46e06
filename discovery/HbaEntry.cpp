// The entries of the lists in HbaList.h.
#include <algorithm>
#include <cstring>

#include "RmHost.h"
#include "common/Bytes.h"
#include "common/FieldText.h"
#include "discovery/HbaList.h"

// These mutexes need no constructor or destructor at run time. So other global objects can use them in their own
// constructors and destructors.
std::mutex g_TargetLock;
std::mutex g_VPortLock;
std::mutex g_VFListLock;
std::mutex g_VPTargetLock;

template <typename T>
static bool haveSameBytes(const T& a, const T& b)
{
    static_assert(std::has_unique_object_representations_v<T>);
    return memcmp(&a, &b, sizeof a) == 0;
}

// Converts the entries with makeRecord(entry), and copies as many as fit into the buffer of the caller. Returns the
// number of entries that did not fit. If `records` is null, no entry fits.
template <typename Entry, typename Record, typename Make>
static uint32_t copyFittingRecordsAndCountOthers(const EntryList<Entry>& list, Record* records, uint32_t* count,
                                                 const Make& makeRecord)
{
    const uint32_t copied = records ? std::min(*count, list.GetCount()) : 0;
    auto next = list.begin();
    for (uint32_t i = 0; i < copied; ++i, ++next)
        records[i] = makeRecord(next->second);
    *count = copied;
    return list.GetCount() - copied;
}

// Like copyFittingRecordsAndCountOthers(), for targets.
static uint32_t copyTargetsAndCountLeftOut(const CTargetList& list, RM_NodeInfoEntry* targets, uint32_t* count)
{
    return copyFittingRecordsAndCountOthers(list, targets, count,
                                            [](const CTargetEntry& target) { return target.GetTargetEntry(); });
}

// ---- Targets

// m_target.index() is the kind of the target: 0 for iSCSI, and 1 for Fibre Channel.
CTargetEntry::Key CTargetEntry::GetKey() const
{
    if (const auto* target = GetISCSITarget())
        return {m_target.index(), std::string(fieldText(target->name))};
    const HBA_NAME& port = std::get<RM_NodeInfoEntry>(m_target).wwpn;
    return {m_target.index(), std::string(reinterpret_cast<const char*>(port.wwn), sizeof port.wwn)};
}

// Returns the record that callers of HBADisc_GetTargetMappings() receive.
RM_NodeInfoEntry CTargetEntry::GetTargetEntry() const
{
    if (const auto* target = std::get_if<RM_NodeInfoEntry>(&m_target))
        return *target;
    // For an iSCSI target, hbadisc.h promises that the record begins with an _RM_ISCSI_TARGET.
    RM_NodeInfoEntry record{};
    memcpy(&record, GetISCSITarget(), sizeof(_RM_ISCSI_TARGET));
    return record;
}

// Returns false if discovery must report a change of this iSCSI target. Only some fields count. `a` and `b` have the
// same name, because the name is the key of a target.
static bool haveSameReportedFields(const _RM_ISCSI_TARGET& a, const _RM_ISCSI_TARGET& b)
{
    constexpr uint8_t STATE = ISCSI_TARGET_SESSIONS | ISCSI_TARGET_CONNECTED;
    return fieldText(a.alias) == fieldText(b.alias) && (a.flags & STATE) == (b.flags & STATE);
}

// Returns false if discovery must report a change of this Fibre Channel target. Changes of its FC id and of its LUID
// are not reported.
static bool haveSameReportedFields(const RM_NodeInfoEntry& a, const RM_NodeInfoEntry& b)
{
    return a.Type == b.Type && a.nodeState == b.nodeState && a.wwpn == b.wwpn && a.wwnn == b.wwnn &&
           a.FcpLun == b.FcpLun && fieldText(a.OSDeviceName) == fieldText(b.OSDeviceName) && a.pathID == b.pathID &&
           a.targetID == b.targetID && a.lun == b.lun;
}

bool CTargetEntry::operator==(const CTargetEntry& other) const
{
    if (m_target.index() != other.m_target.index())
        return false;
    if (const auto* target = GetISCSITarget())
        return haveSameReportedFields(*target, *other.GetISCSITarget());
    return haveSameReportedFields(std::get<RM_NodeInfoEntry>(m_target), std::get<RM_NodeInfoEntry>(other.m_target));
}

// ---- Virtual ports

bool CVPortEntry::AddTarget(const RM_NodeInfoEntry& target)
{
    return m_targets.Change([&](CTargetList& list) { return list.AddEntry(CTargetEntry(target)); });
}

uint32_t CVPortEntry::GetTargets(RM_NodeInfoEntry* targets, uint32_t* count) const
{
    return m_targets.Access([&](const CTargetList& list) { return copyTargetsAndCountLeftOut(list, targets, count); });
}

uint32_t CVPortEntry::GetTargetCount() const
{
    return m_targets.Access([](const CTargetList& list) { return list.GetCount(); });
}

// ---- Names of an iSCSI function

static std::optional<std::string> copyIscsiNameOrAlias(const char* text)
{
    constexpr size_t MAX_LENGTH = sizeof(discovery_iscsi_names::alias) - 1;
    return text ? std::optional(std::string(text, strnlen(text, MAX_LENGTH))) : std::nullopt;
}

void CDiscISCSINames::SetNames(const char* initiatorName, const char* defaultName, const char* alias)
{
    m_initiatorName = copyIscsiNameOrAlias(initiatorName);
    m_defaultName = copyIscsiNameOrAlias(defaultName);
    m_alias = copyIscsiNameOrAlias(alias);
}

// ---- Ports

CHbaEntry::CHbaEntry(const HBA_info_v4& info, const HBA_NAME& proxyAddress, const RM_IP_INFO& proxyIp)
    : m_info(info), m_proxyAddress(proxyAddress), m_proxyOnly(true), m_proxyIp(proxyIp)
{
    // The proxy address has no space for an IPv6 address. So the caller has passed a proxy address that refers to the
    // lookup table of the management library, which contains the IPv6 address.
    if (proxyIp.flags & RM_IP_V6)
        return;
    constexpr size_t IPV4_LENGTH = 4;
    const uint8_t hostKind = proxyIp.flags & RM_IP_CIM ? HOST_CIM : HOST_OUT_OF_BAND;
    m_proxyAddress = {hostKind};  // byte 0; all other bytes are zero
    storeLe(&m_proxyAddress.wwn[HOST_ADDRESS_PORT_OFFSET], proxyIp.port);
    memcpy(&m_proxyAddress.wwn[HOST_ADDRESS_IP_OFFSET], proxyIp.address, IPV4_LENGTH);
}

std::string CHbaEntry::GetHostName() const
{
    return {m_info.hostName, strnlen(m_info.hostName, sizeof m_info.hostName - 1)};
}

bool CHbaEntry::AddTarget(const RM_NodeInfoEntry& target)
{
    return m_targets.Change([&](CTargetList& list) { return list.AddEntry(CTargetEntry(target)); });
}

bool CHbaEntry::AddTarget(const _RM_ISCSI_TARGET& target)
{
    return m_targets.Change([&](CTargetList& list) { return list.AddEntry(CTargetEntry(target)); });
}

bool CHbaEntry::AddVPort(const CVPortEntry& vport)
{
    return m_vports.Change([&](CVPortList& list) { return list.AddEntry(vport); });
}

// Adds a virtual function (VF), which is identified by its MAC address.
bool CHbaEntry::AddVF(const HBA_NAME& address)
{
    return m_virtualFunctions.Change([&](CVFList& list) { return list.insert(address).second; });
}

void CHbaEntry::ClearTargets()
{
    m_targets = {};
}

void CHbaEntry::ClearVPorts()
{
    m_vports = {};
}

void CHbaEntry::ClearVFs()
{
    m_virtualFunctions = {};
}

uint32_t CHbaEntry::GetTargetCount() const
{
    return m_targets.Access([](const CTargetList& list) { return list.GetCount(); });
}

uint32_t CHbaEntry::GetVPortCount() const
{
    return m_vports.Access([](const CVPortList& list) { return list.GetCount(); });
}

uint32_t CHbaEntry::GetVFCount() const
{
    return m_virtualFunctions.Access([](const CVFList& list) { return uint32_t(list.size()); });
}

CTargetList CHbaEntry::CopyTargets() const
{
    return m_targets.Access([](const CTargetList& list) { return list; });
}

// Returns the number of targets that did not fit into the buffer.
uint32_t CHbaEntry::GetTargets(RM_NodeInfoEntry* targets, uint32_t* count) const
{
    return m_targets.Access([&](const CTargetList& list) { return copyTargetsAndCountLeftOut(list, targets, count); });
}

uint32_t CHbaEntry::GetVPorts(discovery_vport_info* vports, uint32_t* count) const
{
    return m_vports.Access([&](const CVPortList& list) {
        return copyFittingRecordsAndCountOthers(list, vports, count, [](const CVPortEntry& vport) {
            return discovery_vport_info{vport.GetKey(), vport.GetNodeName(), vport.GetTargetCount()};
        });
    });
}

uint32_t CHbaEntry::GetVPortTargets(const HBA_NAME& vport, RM_NodeInfoEntry* targets, uint32_t* count) const
{
    return m_vports.Access([&](const CVPortList& list) {
        if (const CVPortEntry* found = list.FindEntry(vport))
            return found->GetTargets(targets, count);
        *count = 0;  // an unknown virtual port has no targets
        return 0u;
    });
}

int CHbaEntry::GetVirtualFunctionAddrs(discovery_vf_addrs* addresses) const
{
    return m_virtualFunctions.Access([&](const CVFList& list) {
        const bool fits = list.size() <= addresses->count;
        addresses->count = list.size();
        if (fits)
            std::copy(list.begin(), list.end(), addresses->addresses);
        return fits ? 0 : 1;
    });
}

static bool areSameIpAddress(const std::optional<RM_IP_INFO>& a, const std::optional<RM_IP_INFO>& b)
{
    return a && b ? haveSameBytes(*a, *b) : a.has_value() == b.has_value();
}

// Byte 0 of a host address is only the kind of the host (see RmHost.h). Two addresses that differ only in this byte
// belong to the same host.
static bool areSameHost(const HBA_NAME& a, const HBA_NAME& b)
{
    return memcmp(&a.wwn[1], &b.wwn[1], sizeof a.wwn - 1) == 0;
}

bool CHbaEntry::operator==(const CHbaEntry& other) const
{
    return m_localPort == other.m_localPort && haveSameBytes(m_info, other.m_info) &&
           areSameHost(m_proxyAddress, other.m_proxyAddress) && m_proxyOnly == other.m_proxyOnly &&
           m_targets == other.m_targets && m_vports == other.m_vports && m_linkStatus == other.m_linkStatus &&
           areSameIpAddress(m_proxyIp, other.m_proxyIp) && m_virtualFunctions == other.m_virtualFunctions;
}

// ---- Updates from newer data

// Returns true if the virtual ports have changed. The result says nothing about the targets, because the callers
// compare the targets themselves.
bool CHbaEntry::CopyTargetsAndVPortsFrom(const CHbaEntry& copy)
{
    const bool vportsChanged = m_vports != copy.m_vports;
    m_targets = copy.m_targets;
    m_targetBindType = copy.m_targetBindType;
    m_vports = copy.m_vports;
    m_virtualFunctions = copy.m_virtualFunctions;
    // Some data may have been read before, but could not be read this time. Then the next cycles must read the port
    // again, even if they only look for changes.
    const bool hasNewUnreadItems = copy.m_unreadItems & ~m_unreadItems;
    if (hasNewUnreadItems)
        m_targetMapRetries = TARGET_MAP_RETRIES;
    m_unreadItems = copy.m_unreadItems;
    return vportsChanged;
}

// Replaces `value` by `newer`, unless the caller has found that both are the same. Returns true if the value has
// changed.
template <typename T>
static bool replaceIfDifferent(T& value, const T& newer, bool isSame)
{
    if (!isSame)
        value = newer;
    return !isSame;
}

// Replaces `value` by `newer` if they differ. Returns true if the value has changed.
template <typename T>
static bool replaceIfDifferent(T& value, const T& newer)
{
    return replaceIfDifferent(value, newer, value == newer);
}

bool CDiscISCSINames::Merge(const CDiscISCSINames& newer)
{
    if (!newer.m_initiatorName || !newer.m_alias)
        return false;  // incomplete names do not replace the old ones
    const bool renamed = replaceIfDifferent(m_initiatorName, newer.m_initiatorName);
    return replaceIfDifferent(m_alias, newer.m_alias) || renamed;
}

bool CHbaEntry::MergeHbaEntry(const CHbaEntry& newer)
{
    bool changed = replaceIfDifferent(m_linkStatus, newer.m_linkStatus);
    if (changed && m_linkStatus == LINK_STATUS_OVERHEATED)
        return true;  // an overheated adapter has stopped, so keep the data that it reported before

    changed |= replaceIfDifferent(m_info, newer.m_info, haveSameBytes(m_info, newer.m_info));
    // If a cycle has found the port in band, `newer` has no proxy address. Then keep the old one.
    if (newer.m_proxyAddress != HBA_NAME{})
        changed |=
            replaceIfDifferent(m_proxyAddress, newer.m_proxyAddress, areSameHost(m_proxyAddress, newer.m_proxyAddress));
    changed |= replaceIfDifferent(m_proxyIp, newer.m_proxyIp, areSameIpAddress(m_proxyIp, newer.m_proxyIp));
    // Never set m_proxyOnly here: `newer` may have been found through the proxy host, although the port can also be
    // managed in band. Cycles that no longer find the port in band set this flag.
    if (!newer.m_proxyOnly)
        changed |= replaceIfDifferent(m_proxyOnly, false);
    if (m_specialFeatures & FUNCTION_ISCSI)
        changed |= m_iscsiNames.Merge(newer.m_iscsiNames);
    changed |= replaceIfDifferent(m_targets, newer.m_targets);
    changed |= replaceIfDifferent(m_vports, newer.m_vports);
    changed |= replaceIfDifferent(m_targetBindType, newer.m_targetBindType);
    changed |= replaceIfDifferent(m_virtualFunctions, newer.m_virtualFunctions);
    m_unreadItems = newer.m_unreadItems;
    // If some data could not be read, this number of lite cycles tries to read them again.
    if (m_unreadItems)
        m_targetMapRetries = TARGET_MAP_RETRIES;
    return changed;
}
