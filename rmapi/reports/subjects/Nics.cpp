#include "rmapi/reports/subjects/Nics.h"

#include <utility>

#include "rmapi/reports/records/HostCalls.h"

namespace report {

Text formatLineRates(Value value)
{
    // One text has no blank before the unit. This must stay so, because the texts of a report must not change.
    constexpr std::pair<uint8_t, const char*> RATES[] = {
        {0x4, "10 Gbit/sec"}, {0x2, "1Gbit/sec"}, {0x1, "100 Mbit/sec"}};
    const uint8_t bits = value.as<uint8_t>();
    if (bits == 0)
        return "None";
    Text text;
    for (const auto& [bit, rate] : RATES)
        if (bits & bit)
            text = text ? *text + ", " + rate : rate;
    return text;
}

Text formatSeconds(Value value)
{
    return formatText("%lld s", value.signedNumber());
}

Text formatSigned64(Value value)
{
    return std::to_string(value.signedNumber());
}

// `function` is the record of a NIC function (CNA_NICONLY), or a record below it.
bool has10GBaseT(const Record& function)
{
    return function.enclosing<CNA_NICONLY>().has10GBaseT;
}

static void readPortAttributes(CNA_NICONLY& function, _HOSTINFO& host)
{
    // The report always shows this text for QOS. The line break belongs to it, and the texts of a report must not
    // change.
    function.set({NIC_PORT, "QOS"}, "0 Bits/sec\n");
    // These texts remain if the function is not a virtual NIC.
    function.set({VNIC, "VNICEnabled"}, "0");
    function.set({VNIC, "VNICOuterVlanId"}, "0");
    const AttributeReply block(host, RM_GetPortAttributes, function.name);
    if (!block) {
        function.set({NIC_PORT, "MaximumMTU", "CurrentMTU"}, NA);
        function.set({PHY_STATISTICS, "EMIEvents", "PHYFrames"}, NA);
        function.set({VNIC, "VNICMinBandwidth", "VNICMaxBandwidth"}, NA);
        return;
    }
    setMacAddressFromAttributes(function, block.values());
    function.fillFromAttributes(NIC_PORT, block);
    function.fillFromAttributes(PHY, block);
    const bool isVnic = block.values().number(CnaPortAttr818);  // not 0 for a virtual NIC
    if (isVnic)
        function.fillFromAttributes(VNIC, block);
}

// Reads the attributes and the counters of a NIC function. For a port in List::nicPorts, GetNICPortDetails() and
// GetNicDetails() both make this call, and the second call does nothing.
void HBA_INFOGetNICPortAttrib(CNA_NICONLY& function, _HOSTINFO& host)
{
    if (std::exchange(function.attributesRead, true))
        return;
    // This log line contains another name for the function, because the texts in the log must not change.
    reportTrace("HBAINFO_GetPortAttributes(): for host " SHORT_HOST_NAME " ", host.hostName.c_str());
    // Only ports with a 10GBASE-T interface (PHY) have this feature. It adds the counters of the interface.
    function.has10GBaseT = hasFeature(host, function.name, FEATURE_EXTENDED_CNA_COUNTERS);
    if (!function.has10GBaseT) {
        function.set(PHY, NA);
        function.set(PHY_STATISTICS, NA);
    }
    if (const AttributeReply block{host, RM_GetHBAAttributes, function.name}; block.hasAdapterAttributes())
        function.fillFromAttributes(NIC_ADAPTER, block);
    else
        function.set({NIC_ADAPTER, "DriverName", "SubsystemVendorId"}, NA);
    readPortAttributes(function, host);
    if (const AttributeReply block{host, RM_GetPortStatistics, function.name})
        function.fillFromAttributes(PHY_STATISTICS, block);
}

// Adds the virtual functions of a port to its record. If a virtual function cannot be read, its record remains empty.
void HBA_INFOGetVFList(_NICPORT& port, _HOSTINFO& host)
{
    constexpr uint32_t INITIAL_CAPACITY = 64;
    for (const HBA_NAME& address :
         ListReply<RM_VF_LIST>(INITIAL_CAPACITY, host, RM_GetVirtualFunctionList, port.name)) {
        Record& function = port.add(List::virtualFunctions);
        RM_VF_PROPERTIES properties{.version = 1};
        if (callHost(host, RM_GetVirtualFunctionProperties, port.name, address, &properties) != RM_STATUS_OK)
            continue;
        function.set({VF_LIST, "MAC"}, formatNameAsMac(address));
        function.fillFrom(VF_LIST, properties);
    }
}

}  // namespace report
