#include "rmapi/reports/subjects/Dcb.h"

#include "rmapi/reports/records/HostCalls.h"

namespace report {

// The next three functions decide which settings a report shows for a port. These rules are a part of the format of
// reports, which must not change.

// Returns whether a report shows DCB settings for a port. It omits them for adapters that have only NIC functions,
// except for Brondel adapters. The reason for this exception is unknown.
bool isDcbShownInReport(const Record& record)
{
    return !isNicOnly(record) || isBrondel(record);
}

// Returns whether a report shows the feature PFC (flow control for single priorities) for a port. The reason for the
// rule is unknown.
bool isPfcFeatureShownInReport(const Record& record)
{
    return !isIscsi(record) || isBrondel(record);
}

// Returns whether a report shows the feature TLV for a port. It omits this feature for Brondel adapters that have NIC
// ports. The reason is unknown.
bool isTlvFeatureShownInReport(const Record& record)
{
    const bool hasNicPorts = isNicOnly(record) || isQuostin(record);
    const bool isBrondelWithNicPorts = hasNicPorts && isBrondel(record);
    return !isBrondelWithNicPorts;
}

static void addPriorityGroups(Record& cee, const RM_CEE_PG_SETTINGS& settings)
{
    for (int i = 0; i < CEE_PRIORITY_GROUP_COUNT; ++i) {
        std::string priorities;
        CreateBitmap(priorities, settings.PriorityMembership[i]);
        Record& group = cee.add(List::groups);
        group.set({sPriorityGroup, "PGID"}, std::to_string(i));
        group.set({sPriorityGroup, "Priorities"}, priorities);
        group.set({sPriorityGroup, "Bandwidth"}, std::to_string(int32_t(settings.Bandwidth[i])));
    }
}

// Reads the DCB settings of a port. CEE is an older name for DCB.
void HBA_INFOGetCNACEEDetails(Port& port, const sAdapter& adapter, _HOSTINFO& host)
{
    // This log line contains another name for the function, because the texts in the log must not change.
    reportTrace("HBA_INFOGetCEEDetails(): for host %s", host.hostName.c_str());
    Record& cee = port.add(List::cnaCeeInfo);
    const auto params = readRecord<RM_CEE_PARAMS>(host, RM_CNA_GetCEE_Params, port.name);
    if (!params) {
        cee.set({CNA_CEEINFO, "DCBXState", "PFCProritiesState"}, NA);
        cee.set(STORAGE_PRIORITY, NA);
        cee.add(List::groups).set(sPriorityGroup, NA);
        return;
    }
    cee.fillFrom(CNA_CEEINFO, *params);
    // Only ports that also carry FCoE or iSCSI have a priority for storage. The NIC ports of a Quostin adapter do not.
    if (!adapter.nicOnlyAdapter && !adapter.quostinAdapter)
        cee.fillFrom(STORAGE_PRIORITY, *params);
    addPriorityGroups(cee, params->pgOperational);
}

// ---- FIP

Text formatForwarderVlan(Value value)
{
    constexpr uint32_t VLAN_VALID = 0x20;
    const auto entry = value.as<RM_FCF_CONNECT_ENTRY>();
    return entry.flags & VLAN_VALID ? std::to_string(entry.vlan_id) : "'Any VLAN ID is valid'";
}

Text formatFcMap(Value value)
{
    const auto map = value.as<std::array<uint8_t, 3>>();
    return formatText("0x%02X%02X%02X", map[0], map[1], map[2]);
}

// Reads the settings with which an FCoE port finds its forwarder.
void HBA_INFOGetFIPDetails(_FCPORT& port, _HOSTINFO& host)
{
    // The report shows NA if the values cannot be read.
    port.set(FORWARDER, NA);
    port.set(FIP_PARAMS, NA);
    const auto params = readRecord<RM_FCOE_FIP_PARAMS>(host, RM_CNA_FCOE_GetFIPParams, port.name);
    // The memory of a list with one entry
    alignas(RM_FCF_CONNECT_LIST) uint8_t buffer[sizeof(RM_FCF_CONNECT_LIST) + sizeof(RM_FCF_CONNECT_ENTRY)] = {};
    auto* list = reinterpret_cast<RM_FCF_CONNECT_LIST*>(buffer);
    // If the list cannot be read, the report shows NA even for values in params. The texts of a report must not change.
    if (callHost(host, RM_CNA_FCOE_GetFCFConnectList, port.name, list) != RM_STATUS_OK)
        return;
    port.fillFrom(FORWARDER, list->entries[0]);
    if (params)
        port.fillFrom(FIP_PARAMS, *params);
}

}  // namespace report
