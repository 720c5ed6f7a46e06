#include "rmapi/reports/subjects/VirtualPorts.h"

#include "RmVirtualPorts.h"
#include "common/WideText.h"
#include "rmapi/reports/records/HostCalls.h"

namespace report {

Text formatWideText(Value value)
{
    const auto bytes = value.bytes();
    return readWideText({reinterpret_cast<const wchar_t*>(bytes.data()), bytes.size() / sizeof(wchar_t)});
}

// Returns the number of targets of a virtual port, or std::nullopt if the targets cannot be read.
static std::optional<size_t> countTargets(const HBA_NAME& port, const HBA_NAME& virtualPort, _HOSTINFO& host)
{
    constexpr uint32_t INITIAL_CAPACITY = 64;
    constexpr CRizTpThread* NOT_CANCELLABLE = nullptr;
    CallList<RM_VPORT_TARGET_LIST, RM_FcpScsiEntry> targets(INITIAL_CAPACITY);
    if (!targets)
        return std::nullopt;  // not enough memory
    // Some remote hosts do not report that the list is too small. So use FillCompletely(), which enlarges a full list.
    const auto readTargets = [&](auto* list) { return callHost(host, RM_VPListTargets, port, virtualPort, list); };
    const RM_STATUS status = targets.FillCompletely(NOT_CANCELLABLE, readTargets);
    if (status != RM_STATUS_OK || !targets)  // there is no list if the memory was not sufficient for a larger one
        return std::nullopt;
    std::set<HBA_NAME> names;  // the list contains an entry for each LUN, so it can contain a target many times
    for (const RM_FcpScsiEntry& target : targets.GetEntries())
        names.insert(target.PortWWN);
    return names.size();
}

// Adds the virtual ports of a port to its record, with the number of their targets.
void HBAINFO_ListVports(_FCPORT& port, _HOSTINFO& host)
{
    reportTrace("HBAINFO_ListVports(): for host %s ", host.hostName.c_str());
    for (const RM_VPORT_ENTRY& entry : ListReply<RM_VPORT_LIST>(ONE_ENTRY_AT_FIRST, host, RM_VPList, port.name)) {
        Record& vport = port.add(List::vports);
        vport.fillFrom(sVPortEntry, entry);
        if (const auto targetCount = countTargets(port.name, entry.wwpn, host))
            vport.set({sVPortEntry, "NumberOfTargets"}, std::to_string(*targetCount));
    }
}

// Adds the virtual machines that use the port to its record.
void HBAINFO_ListVMS(_FCPORT& port, _HOSTINFO& host)
{
    constexpr uint32_t INITIAL_CAPACITY = 256;
    reportTrace("HBAINFO_ListVMS(): for host %s ", host.hostName.c_str());
    for (const RM_VM_ID& id : ListReply<RM_VM_LIST>(INITIAL_CAPACITY, host, RM_ListVM, port.name))
        if (const auto info = readRecord<RM_VM_INFO>(host, RM_GetVMInfo, port.name, id.text)) {
            Record& machine = port.add(List::vms);
            // This is the identifier as the host has sent it, because readWideText() cannot read all texts.
            machine.label.assign(reinterpret_cast<const char*>(id.text), sizeof id.text);
            machine.fillFrom(sVMEntry, *info);
        }
}

}  // namespace report
