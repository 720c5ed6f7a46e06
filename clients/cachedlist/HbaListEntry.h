// One port of the cached list, and how it follows what discovery tells of it.
#pragma once

#include <chrono>
#include <optional>
#include <vector>

#include "hbalist.h"

namespace cachedlist {

using Clock = std::chrono::steady_clock;
using Targets = std::vector<RM_NodeInfoEntry>;

class CHbaListEntry {
public:
    CHbaListEntry() = default;
    // Without anything behind the port, whatever the record counts: the updates fetch that.
    CHbaListEntry(const hba_discovery_info_V3& record, Clock::time_point time);

    const HBA_NAME& name() const { return m_discInfo.info.wwpn; }
    bool operator<(const CHbaListEntry& other) const { return name() < other.name(); }

    // Each takes over its share of the port's newer record, and tells whether that was a change. What stands behind
    // the port is fetched from discovery, whose iteration should stand at this port: there it needs no search.
    bool HbaInfoUpdate(const hba_discovery_info_V3& record, bool withProxyIp);
    bool TargetUpdate(const hba_discovery_info_V3& record);
    enum class VPortChange { None, Ports, Targets };
    VPortChange VPortUpdate(const hba_discovery_info_V3& record);
    bool iSCSINamesUpdate();
    bool VFuncUpdate(const hba_discovery_info_V3& record);

    // The entry as a callback gets it. It points into the entry, and into vportTargets.
    template <typename Record>
    Record createCallbackRecord(std::vector<RM_NodeInfoEntry*>& vportTargets);

    Clock::time_point lastSeenTime;  // of an undiscovered port: when it was missed
    uint64_t lastSeenPass = 0;
    bool undiscovered = false;

private:
    hba_discovery_info_V3 m_discInfo{};  // its counts are the lengths of what follows
    Targets m_targets;
    std::vector<discovery_vport_info> m_vports;
    std::vector<Targets> m_vportTargets;  // one for each virtual port
    std::optional<discovery_iscsi_names> m_iscsiNames;
    std::vector<uint32_t> m_vfAddrs;  // the words of a discovery_vf_addrs; empty without virtual functions
};

}  // namespace cachedlist
