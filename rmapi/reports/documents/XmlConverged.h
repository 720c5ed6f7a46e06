// Defines the elements of the XML document for iSCSI ports, NIC ports, channels and profiles.
#pragma once

#include "rmapi/reports/documents/XmlElements.h"
#include "rmapi/reports/subjects/IscsiPorts.h"
#include "rmapi/reports/subjects/IscsiTargets.h"
#include "rmapi/reports/subjects/Profiles.h"

namespace report {

// ---- Adapters

inline constexpr XmlElement FillMorvProfileManagementXML = {
    IN_PARENT,
    {profileLimits},
    {{"ActiveConfiguration", ProfileAttributes, {}, {List::activeProfile}},
     {"RebootCOnfiguration", ProfileAttributes, {}, {List::configuredProfile}}},
    {List::profileList}};

inline constexpr XmlElement FillQEVDetailsXML = {
    "QEV",
    {},
    {{IN_PARENT, {QEV_MODE}, {}, {List::qevList}, isFirstInList}, {"QEVParamsList", {QEV_LIST}, {}, {List::qevList}}},
    {},
    isJX};

// ---- NIC ports

inline constexpr XmlElement FillPHYDataXML = {"PHYData", {PHY, PHY_STATISTICS}, {}, {}, has10GBaseT};
inline constexpr XmlElement FillVFListXML = {
    "VirtualFunctionList", {}, {{"VirtualFunction", {VF_LIST}, {}, {List::virtualFunctions}}}};

inline constexpr XmlElement GenerateNICOnlyPortDetailsXML = {
    "Port",
    {},
    {FillCEEXML, FillNicAttribXML.named("NICAttrib"), FillVFListXML, FillPortDiagnosticsXML.named("PCI"),
     FillPHYDataXML, FillTranceiverDataXML.when(isNot<has10GBaseT>)},
    {List::nicPorts}};

// ---- Logical HBAs

inline constexpr XmlElement FilliScsiTargetPortalXML = {"TargetPortal", {iSCSI_PORTAL}, {}, {List::portals}};
inline constexpr XmlElement FilliScsiTargetSessionsXML = {"TargetSession", {iSCSI_SESSION}, {}, {List::sessions}};
inline constexpr XmlElement FilliScsiLUNXML = {"LUN", {iSCSI_LUN}, {}, {List::luns}};
inline constexpr XmlElement FilliScsiTargetsXML = {"Target",
                                                   {iSCSI_TARGS},
                                                   {{"TargetPortals", {}, {FilliScsiTargetPortalXML}},
                                                    {"Targetsessions", {}, {FilliScsiTargetSessionsXML}},
                                                    {"Luns", {}, {FilliScsiLUNXML}}},
                                                   {List::targets}};

inline constexpr XmlElement FilliScsiPortStatsXML = {"Statistics", {iSCSI_PORT_STATS}};
inline constexpr XmlElement FilliScsiIntiatorLoginOptionsXML = {
    "InitiatorLoginOptions", {iSCSI_INITIATOR_DETAILS}, {{"DefaultLoginOptions", {DEFAULT_LOGIN_OPTIONS}}}};

inline constexpr XmlElement FillLogHbaInfo = {
    "LogicalHBA",
    {Fields(iSCSI_INITIATOR_DETAILS, "InitiatoriScsiName").as("iScsiName")},
    {FilliScsiPortStatsXML, FilliScsiIntiatorLoginOptionsXML, {"Targets", {}, {FilliScsiTargetsXML}}},
    {List::logicalHbas}};

// ---- iSCSI ports

inline constexpr XmlElement FilliScsiRouteTblXML = {
    "RouteTable", {}, {{"Entry", {RouteEntry}, {}, {List::routes}}}, {}, hasRecords<List::routes>};
inline constexpr XmlElement FilliScsiArpTblXML = {
    "ARPTable", {}, {{"Entry", {ArpEntry}, {}, {List::arpEntries}}}, {}, hasRecords<List::arpEntries>};
inline constexpr XmlElement FilliScsiiSnsXML = {
    IN_PARENT, {iSNS_LIST}, {{"iSNS", {ISNS_SERVER}, {}, {List::isnsServers}}}, {List::isnsList}};

inline constexpr XmlElement FilliScsiPortAttribXML = {
    "Attributes",
    IscsiPortAttributes,
    {{"TCPIPConfiguration", {TCP_IP}, {FilliScsiRouteTblXML, FilliScsiArpTblXML}},
     {"PortStatus", {{ISCSI_PORT, "MAXPortSpeed", "LinkStatus"}}},
     {"iScsiQos", {ISCSI_QOS}}}};

// Returns whether a port has a transceiver. Ports with a 10GBASE-T interface have none. Only the records of NIC
// functions show whether their port has such an interface.
inline bool hasTransceiver(const Record& port)
{
    const Record* function = port.first(List::nicFunctions);
    return !function || !has10GBaseT(*function);
}

inline constexpr XmlElement ISCSI_PORT_ELEMENT = {
    "Port",
    {},
    {FilliScsiPortAttribXML,
     FillPortDiagnosticsXML.named("iScsiPCIRegisters"),
     {"iSNSServers", {}, {FilliScsiiSnsXML}},
     FillCEEXML,
     FillLogHbaInfo,
     {"NIC",
      {},
      {{IN_PARENT, {}, {FillNicAttribXML.named("Attributes"), FillPortDiagnosticsXML}, {List::nicFunctions}}}},
     {IN_PARENT, {}, {FillPHYDataXML}, {List::nicFunctions}, isFirstInList},
     {IN_PARENT, {}, {FillTranceiverDataXML}, {}, hasTransceiver}},
    {List::iscsiPorts}};

inline constexpr XmlElement GenerateiScsiPortDetailsXML = {
    IN_PARENT, {}, {{"Firmware", IscsiFirmware}, ISCSI_PORT_ELEMENT}, {}, isIscsi};

}  // namespace report
