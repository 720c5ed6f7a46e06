// A port of the cached list, with its targets, virtual ports and other data.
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
    // Creates the entry without targets, virtual ports and virtual functions, and sets their counts to 0. The update
    // functions below read them.
    CHbaListEntry(const hba_discovery_info_V3& record, Clock::time_point time);

    const HBA_NAME& name() const { return m_discInfo.info.wwpn; }
    bool operator<(const CHbaListEntry& other) const { return name() < other.name(); }

    // Each of these functions updates a part of the entry, and returns whether this part has changed. record is the new
    // record of the port. Targets, virtual ports and other lists are read from discovery. Call the functions while the
    // iteration over the ports of discovery is at this port, because discovery then finds the port without a search.
    bool HbaInfoUpdate(const hba_discovery_info_V3& record, bool includesProxyIp);
    bool TargetUpdate(const hba_discovery_info_V3& record);
    enum class VPortChange { None, Ports, Targets };
    VPortChange VPortUpdate(const hba_discovery_info_V3& record);
    bool iSCSINamesUpdate();
    bool VFuncUpdate(const hba_discovery_info_V3& record);

    // Returns the record that a callback receives. Its pointers are valid as long as the entry is unchanged and
    // vportTargets exists, which this function fills.
    template <typename Record>
    Record createCallbackRecord(std::vector<RM_NodeInfoEntry*>& vportTargets);

    Clock::time_point lastSeenTime;  // for an undiscovered port: the time when it was first missing
    uint64_t lastSeenPass = 0;       // the number of the latest list update that found this port
    bool undiscovered = false;

private:
    hba_discovery_info_V3 m_discInfo{};  // contains the number of targets, virtual ports and virtual functions
    Targets m_targets;
    std::vector<discovery_vport_info> m_vports;
    std::vector<Targets> m_vportTargets;  // one for each virtual port
    std::optional<discovery_iscsi_names> m_iscsiNames;
    std::vector<uint32_t> m_vfAddrs;  // the memory of a discovery_vf_addrs; empty without virtual functions
};

}  // namespace cachedlist
