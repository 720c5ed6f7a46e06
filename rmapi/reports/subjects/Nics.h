// Reads the data of NIC functions of converged adapters, of their 10GBASE-T interface and of their virtual functions.
#pragma once

#include "RmCna.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

inline constexpr Field NIC_ADAPTER[] = {
    {"DriverName", DriverName},
    {"DriverVersion", DriverVersion},
    {"DeviceId", DeviceId, {"%04X"}},
    {"VendorId", VendorId, ID_IF_KNOWN},
    {"SubsystemId", SubsystemDeviceId, ID_WITH_NEWLINE},
    {"SubsystemVendorId", SubsystemVendorId, ID_WITH_NEWLINE},
    {"PXEBoot", BootBiosState, {"%01X\n"}},
};

inline constexpr Field NIC_PORT[] = {
    {"MaximumMTU", CnaPortAttr784, DECIMAL_IF_KNOWN},
    {"CurrentMTU", NicPortAttr805, DECIMAL_IF_KNOWN},
    {"CNAType", {CNAType, PhysicalPortState}, {"HBA", FUNCTION_TYPES}},
    {"LinkStatus"},
    {"QOS"},
    {"InterfaceName", NicPortText803},
    {"PermMAC", CnaPortText804, TEXT, "PermMac"},
    {"SR-IOVState", SriovState, {"N/A", {{1, "Enabled"}, {0, "Disabled"}}}},
};

inline constexpr Field VNIC[] = {
    {"VNICEnabled", CnaPortAttr818, DECIMAL},     {"VNICName", CnaPortText819},
    {"VNICMinBandwidth", CnaPortText821},         {"VNICMaxBandwidth", CnaPortText822},
    {"VNICOuterVlanId", CnaPortAttr820, DECIMAL},
};

inline constexpr View NicSettings = {
    pciFunction, {NIC_PORT, "MaximumMTU", "CNAType"}, {NIC_ADAPTER, "PXEBoot"}, {NIC_PORT, "LinkStatus", "PermMAC"},
    VNIC,        {NIC_PORT, "SR-IOVState"},
};

// The CSV document shows the fields of NicSettings after these fields.
inline constexpr View NICAttribHeader = {
    adapterName,
    macAddress,
    {NIC_ADAPTER, "DriverName", "VendorId"},
    {NIC_ADAPTER, "SubsystemVendorId"},
};
// The header row of the CSV document ends with these titles, but the rows below have no cells for them. This must stay
// so, because the texts of a report must not change.
inline constexpr Field NIC_TITLES_WITHOUT_CELLS[] = {{"LPVID"}, {"MinimumBandWidth"}, {"MaximumBandWidth"}};

// ---- The 10GBASE-T interface

Text formatLineRates(Value value);
Text formatSeconds(Value value);
Text formatSigned64(Value value);

inline constexpr Format NEGOTIATION = {"Unknown", {{1, "Enabled"}, {0, "Disabled"}}, 0xFF};

inline constexpr Field PHY[] = {
    {"LinkSpeedAutoNegotiationState", CnaPortStat840, NEGOTIATION},
    {"LinkPartnerAutoNegotiationState", CnaPortStat841, NEGOTIATION},
    {"LineRateAdvertised", CnaPortStat825, formattedBy(formatLineRates)},
    {"TimeLink", CnaPortStat832, formattedBy(formatSeconds)},
    {"LengthEstimate", CnaPortStat826, {"%d m"}},
    {"PhysicalTemperature", CnaPortStat827, {"%d C"}},
    {"PairASnr", CnaPortStat828, {"%d dB"}},
    {"PairBSnr", CnaPortStat829, {"%d dB"}},
    {"PairCSnr", CnaPortStat830, {"%d dB"}},
    {"PairDSnr", CnaPortStat831, {"%d dB"}},
    {"PairAMSE", CnaPortStat833, DECIMAL},
    {"PairBMSE", CnaPortStat834, DECIMAL},
    {"PairCMSE", CnaPortStat835, DECIMAL},
    {"PairDMSE", CnaPortStat836, DECIMAL},
    {"FrameErrors", CnaPortStat837, formattedBy(formatSigned64)},
    {"CRCErrors", CnaPortStat838, formattedBy(formatSigned64)},
    {"CableNVP", CnaPortStat839, {"%d %%"}},
    {"LinkDownReason", CnaPortStat855, {"%d %%"}},
};

inline constexpr Format SHORT_COUNTER = {"%d", {{-1, NA}, {-2, NOT_AVAILABLE}}};

inline constexpr Field PHY_STATISTICS[] = {
    {"MDIPLLEvents", CnaStat1060, SHORT_COUNTER}, {"MDILinkUptime", CnaStat1061, SHORT_COUNTER},
    {"EMIEvents", CnaStat1062, SHORT_COUNTER},    {"PHYFrames", CnaStat1063, formattedBy(formatCounter)},
    {"MDICRC8Err", CnaStat1064, SHORT_COUNTER},
};
inline constexpr View PHYDataAttribHeader = {adapterName, macAddress, PHY, PHY_STATISTICS};

// Returns whether the function belongs to a port with a 10GBASE-T interface.
bool has10GBaseT(const Record& function);

// ---- Virtual functions

inline constexpr Field VF_LIST[] = {
    {"MAC"},
    {"VLANID", MEMBER(RM_VF_PROPERTIES, vlanId), DECIMAL},
    {"LinkStatus", MEMBER(RM_VF_PROPERTIES, linkStatus), {"Unknown", {{1, "Up"}, {0, "Down"}}}},
    {"TransmitRate", MEMBER(RM_VF_PROPERTIES, transmitRate)},
};
inline constexpr View VFListCSVHeader = {VF_LIST};

// Reads the attributes of a NIC function. Does nothing if they have already been read.
void HBA_INFOGetNICPortAttrib(CNA_NICONLY& function, _HOSTINFO& host);
void HBA_INFOGetVFList(_NICPORT& port, _HOSTINFO& host);

}  // namespace report
