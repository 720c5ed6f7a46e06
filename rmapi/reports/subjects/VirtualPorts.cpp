#include "rmapi/reports/subjects/VirtualPorts.h"

#include "RmVirtualPorts.h"
#include "rmapi/reports/records/HostCalls.h"

namespace report {

// Some agents send 4 bytes for each character, others 1 byte. So a group of 4 bytes contains one to four characters. A
// group of zeros ends the text.
Text formatTextWith1Or4ByteCharacters(Value value)
{
    std::string text;
    constexpr uint32_t FIRST_BYTE = 0xFF;
    ByteReader reader(value.bytes().data(), value.bytes().size());
    for (uint32_t group = reader.u32le(); group != 0; group = reader.u32le())
        for (uint32_t bytes = group; bytes & FIRST_BYTE; bytes >>= 8)
            text += char(bytes);
    return text;
}

// Adds the virtual ports of a port to its record, with the number of their targets.
void HBAINFO_ListVports(_FCPORT& port, _HOSTINFO& host)
{
    constexpr uint32_t INITIAL_CAPACITY = 64;
    constexpr CRizTpThread* NOT_CANCELLABLE = nullptr;
    reportTrace("HBAINFO_ListVports(): for host %s ", host.hostName.c_str());
    for (const RM_VPORT_ENTRY& entry : ListReply<RM_VPORT_LIST>(ONE_ENTRY_AT_FIRST, host, RM_VPList, port.name)) {
        Record& vport = port.add(List::vports);
        vport.fillFrom(sVPortEntry, entry);
        // Some remote hosts do not report that the list of targets is too small. ListReply would then miss targets, but
        // FillCompletely() repeats the call with a larger list.
        CallList<RM_VPORT_TARGET_LIST, RM_FcpScsiEntry> targets(INITIAL_CAPACITY);
        if (!targets)
            continue;  // not enough memory
        const auto readTargets = [&](auto* list) {
            return callHost(host, RM_VPListTargets, port.name, entry.wwpn, list);
        };
        const RM_STATUS status = targets.FillCompletely(NOT_CANCELLABLE, readTargets);
        // The status can be RM_STATUS_OK although there was not enough memory for a larger list. Then `targets`
        // contains no list any more.
        if (status != RM_STATUS_OK || !targets)
            continue;
        std::set<HBA_NAME> names;  // the list contains an entry for each LUN, so it can contain a target many times
        for (const RM_FcpScsiEntry& target : targets.GetEntries())
            names.insert(target.PortWWN);
        vport.set({sVPortEntry, "NumberOfTargets"}, std::to_string(names.size()));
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
