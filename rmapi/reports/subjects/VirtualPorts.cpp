#include "rmapi/reports/subjects/VirtualPorts.h"

#include "RmVirtualPorts.h"
#include "rmapi/reports/records/Asking.h"

namespace report {

// Agents send a character in each unit, or plain bytes. Without its zeros either is a text of bytes.
Text asWideText(Value value)
{
    std::string text;
    for (ByteReader units(value.bytes().data(), value.bytes().size()); uint32_t unit = units.u32le();)
        for (; unit & 0xFF; unit >>= 8)
            text += char(unit);
    return text;
}

void HBAINFO_ListVports(_FCPORT& port, _HOSTINFO& host)
{
    constexpr uint32_t USUAL = 64;
    reportTrace("HBAINFO_ListVports(): for host %s ", host.hostName.c_str());
    for (const RM_VPORT_ENTRY& entry : ListReply<RM_VPORT_LIST>(1, host, RM_VPList, port.name)) {
        Record& vport = port.add(List::vports);
        vport.fillFrom(sVPortEntry, entry);
        CallList<RM_VPORT_TARGET_LIST, RM_FcpScsiEntry> targets(USUAL);
        const auto read = [&](auto* list) { return callHost(host, RM_VPListTargets, port.name, entry.wwpn, list); };
        if (!targets || targets.FillCompletely(nullptr, read) != RM_STATUS_OK || !targets)
            continue;
        std::set<HBA_NAME> names;  // a target has an entry for each of its LUNs
        for (const RM_FcpScsiEntry& target : targets.GetEntries())
            names.insert(target.PortWWN);
        vport.set({sVPortEntry, "NumberOfTargets"}, std::to_string(names.size()));
    }
}

void HBAINFO_ListVMS(_FCPORT& port, _HOSTINFO& host)
{
    constexpr uint32_t USUAL = 256;
    reportTrace("HBAINFO_ListVMS(): for host %s ", host.hostName.c_str());
    for (const RM_VM_ID& id : ListReply<RM_VM_LIST>(USUAL, host, RM_ListVM, port.name))
        if (const auto info = read<RM_VM_INFO>(host, RM_GetVMInfo, port.name, id.text))
            port.add(List::vms).fillFrom(sVMEntry, *info);
}

}  // namespace report
