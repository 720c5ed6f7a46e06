// Reads all that discovery reports about the ports, as one string of bytes. So tests can compare two lists.
#pragma once

#include <string>
#include <vector>

#include "hbadisc.h"

// Appends the bytes of the records to `bytes`. The comparison of two lists then includes all fields of these records.
template <typename Record>
void appendRecords(std::string& bytes, const Record* records, size_t count)
{
    bytes.append(reinterpret_cast<const char*>(records), count * sizeof(Record));
}

inline std::string readWholeList()
{
    std::string bytes;
    hba_discovery_info_V3 port;
    for (bool more = HBADisc_GetFirstHbaV3(&port) != 0; more; more = HBADisc_GetNextHbaV3(&port)) {
        appendRecords(bytes, &port, 1);
        uint32_t count = port.targetCount;
        std::vector<RM_NodeInfoEntry> targets(count);
        HBADisc_GetTargetMappings(port.info.wwpn, targets.data(), &count);
        appendRecords(bytes, targets.data(), count);
        count = port.vportCount;
        std::vector<discovery_vport_info> vports(count);
        HBADisc_GetVPorts(port.info.wwpn, vports.data(), &count);
        appendRecords(bytes, vports.data(), count);
        for (const discovery_vport_info& vport : vports) {
            count = vport.targetCount;
            targets.resize(count);
            HBADisc_GetVPortTargets(port.info.wwpn, vport.wwpn, targets.data(), &count);
            appendRecords(bytes, targets.data(), count);
        }
    }
    return bytes;
}
