// An entry of the cached list (see HbaList.h): a discovered port with its targets, virtual ports and other data.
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
    // Creates an entry without targets, virtual ports and virtual functions, and sets their counts to 0. Call the
    // update functions below to read them.
    CHbaListEntry(const hba_discovery_info_V3& record, Clock::time_point time);

    const HBA_NAME& name() const { return m_discInfo.info.wwpn; }
    bool operator<(const CHbaListEntry& other) const { return name() < other.name(); }

    // Each of these functions updates a part of the entry, and returns whether this part has changed. Call them while
    // the iteration over the discovered ports is at this port. Discovery then finds its data without a search.
    bool HbaInfoUpdate(const hba_discovery_info_V3& record, bool includesProxyIp);
    bool TargetUpdate(const hba_discovery_info_V3& record);
    enum class VPortChange { None, Ports, Targets };
    VPortChange VPortUpdate(const hba_discovery_info_V3& record);
    bool iSCSINamesUpdate();
    bool VFuncUpdate(const hba_discovery_info_V3& record);

    // Creates the record that a callback receives. It contains pointers into this entry and into vportTargets, which
    // the function fills. So the caller must keep both unchanged while the record is in use.
    template <typename Record>
    Record createCallbackRecord(std::vector<RM_NodeInfoEntry*>& vportTargets);

    // The time of the latest list update that has found this port, or of the first update that has not found it.
    Clock::time_point expirationStart;
    uint64_t lastSeenPass = 0;  // the number of the latest list update that found this port
    bool undiscovered = false;  // whether discovery does not find this port any more

private:
    hba_discovery_info_V3 m_discInfo{};  // its counts, such as targetCount, are the sizes of the lists below
    Targets m_targets;
    std::vector<discovery_vport_info> m_vports;
    std::vector<Targets> m_vportTargets;  // one list of targets for each virtual port
    std::optional<discovery_iscsi_names> m_iscsiNames;
    std::vector<uint32_t> m_vfAddrs;  // contains a discovery_vf_addrs; empty if there are no virtual functions
};

}  // namespace cachedlist
