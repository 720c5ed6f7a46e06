#include "rmapi/reports/subjects/VirtualPorts.h"

#include "RmVirtualPorts.h"
#include "rmapi/reports/records/HostCalls.h"

namespace report {

// Some agents send 4 bytes for each character, others 1 byte. So a group of 4 bytes contains one to four characters. A
// group of zeros ends the text.
Text formatNarrowOrWideText(Value value)
{
    std::string text;
    constexpr uint32_t FIRST_BYTE = 0xFF;
    ByteReader reader(value.bytes().data(), value.bytes().size());
    for (uint32_t group = reader.u32le(); group != 0; group = reader.u32le())
        for (uint32_t bytes = group; bytes & FIRST_BYTE; bytes >>= 8)
            text += char(bytes);
    return text;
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
        if (const auto info = readRecord<RM_VM_INFO>(host, RM_GetVMInfo, port.name, id.text))
            port.add(List::vms).fillFrom(sVMEntry, *info);
}

}  // namespace report
