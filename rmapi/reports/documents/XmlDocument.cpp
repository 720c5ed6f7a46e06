// Creates the XML document, and defines its elements for hosts, adapters and Fibre Channel ports.
#include "rmapi/reports/HostList.h"
#include "rmapi/reports/documents/Counts.h"
#include "rmapi/reports/documents/Documents.h"
#include "rmapi/reports/documents/XmlConverged.h"
#include "rmapi/reports/records/HostCalls.h"
#include "rmapi/reports/subjects/Chip.h"
#include "rmapi/reports/subjects/Dhchap.h"
#include "rmapi/reports/subjects/Maintenance.h"
#include "rmapi/reports/subjects/Statistics.h"
#include "rmapi/reports/subjects/Targets.h"
#include "rmapi/reports/subjects/VirtualPorts.h"
#include "rmapi/reports/writers/XmlWriter.h"

namespace report {

using enum List;

// ---- Fibre Channel and FCoE ports

constexpr XmlElement FillPortAttributeXML = {
    IN_PARENT, {}, {{"Attributes", PortAttributes}, {"Status", {{FC_PORT, "LinkStatus", "LinkSpeed"}}}}};
constexpr XmlElement FillPortStatisticsXML = {"Statistics", {PORT_STATISTICS, comstarCounters}};

constexpr XmlElement FC_FIRMWARE = {
    IN_PARENT,
    {},
    {{IN_PARENT, E200Firmware, {}, {}, isOfFamilyE200}, {IN_PARENT, FcFirmware, {}, {}, isNot<isOfFamilyE200>}}};
constexpr XmlElement FillFirmwareXML = {"Firmware",
                                        {},
                                        {{IN_PARENT, FcoeFirmware, {}, {}, isFcoe},
                                         {IN_PARENT, NicFirmware, {}, {}, isNicOnly},
                                         FC_FIRMWARE.when(isNot<isJX>)}};

constexpr XmlElement FillWWNManagementXML = {"WWNManagement", {Fields(sWWNN).when(supportsWwnManagement)}};
constexpr XmlElement FillDriverParametersXML = {"AdapterParameter", {parameterValues}};
constexpr XmlElement FillFlashContentsXML = {
    "FlashContents", {}, {{"Entry", {FlashContentsEntry}, {}, {flashContents}}}};
constexpr XmlElement FillLUNTargetXML = {
    "TargetId", {targetPortWwn}, {{"MappingInfomation", {sTargetInfo}}, {"LUN", {sLunInfo}, {}, {luns}}}, {targets}};
constexpr XmlElement FillVPortXML = {"VPort", {}, {{"VPort", {sVPortEntry}, {}, {vports}}}};
constexpr XmlElement FillVMXML = {"VM", {sVMEntry}, {}, {vms}};
constexpr XmlElement FillVPDXML = {"VPD", {vpdValues}};
constexpr XmlElement FillDHCHAPXML = {
    "DHCHAP", {}, {{"ConfigurationData", {sAuth, AUTHENTICATION_STATE}, {}, {dhchapConfigs}}}};
constexpr XmlElement FillFIPDataXML = {"FIP", {FORWARDER, FIP_PARAMS}, {}, {}, isFcoe};

constexpr XmlElement CHIP = {
    IN_PARENT,
    {},
    {{"Firmware", {{sZozovi, "AutoSwitchConfig"}}},
     {"Configuration", {{sZozovi, "CurrentPauseType", "FirmwareRev"}, CHIP_DCBX_MODE, CHIP_DCBX_SYNC}},
     {"Priority-Membership-current", {Fields(MEMBERSHIP_CURRENT).repeatedForEach(groups)}},
     {"Priority-Membership-config", {Fields(MEMBERSHIP_CONFIG).repeatedForEach(groups)}},
     {"Bandwidth-Percent-current", {Fields(BANDWIDTH_CURRENT).repeatedForEach(groups)}},
     {"Bandwidth-Percent-config", {Fields(BANDWIDTH_CONFIG).repeatedForEach(groups)}},
     {"FIP", {Fields(CHIP_FIP).when(isNot<isOnCimHost>)}}},
    {zozoviParams}};

constexpr XmlElement FC_PORT_ELEMENT = {
    "Port",
    {portWwn},
    {FillPortAttributeXML,
     {"LoopMap", {}, {{"Entry", {sLoopMapEntry}, {}, {loopMap}}}},
     FillPortStatisticsXML,
     {"Maintenance", {}, {FillFirmwareXML, FillWWNManagementXML}},
     {"DriverParameters", {installedDriverType.as("InstalledDriverType")}, {FillDriverParametersXML}},
     {"Diagnostics", {}, {FillPortDiagnosticsXML, FillFlashContentsXML}},
     {"Targets", {}, {FillLUNTargetXML}},
     FillTranceiverDataXML,
     FillVPortXML,
     FillVMXML,
     FillVPDXML,
     FillDHCHAPXML,
     {"DCB", {}, {CHIP}, {}, isNot<isFcoe>},
     FillCEEXML,
     FillFIPDataXML,
     {IN_PARENT, {}, {FillNicAttribXML, FillPortDiagnosticsXML.named("NICPCIRegisters")}, {nicFunctions}}},
    {fcPorts}};

// ---- Adapters and hosts

// Only converged adapters (isJX) and Quostin adapters have NIC functions.
static bool hasNicFunctions(const Record& adapter)
{
    return isJX(adapter) || isQuostin(adapter);
}

constexpr XmlElement FillQuostinFirmwareXML = {"NICFirmware", {NIC_FIRMWARE, optionRomVersion}, {}, {}, isQuostin};

constexpr XmlElement ADAPTER_ELEMENT = {
    "Adapter",
    {adapterName.as("Name"), Fields(ADAPTER, "NumberofPersonalities", "NCSIVersion").when(hasNicFunctions)},
    {{"BootCodeVersion",
      {Fields(ADAPTER, "FCoEUniversalVersion", "PCIExpressBusWidth").when(hasNicFunctions),
       Fields(ADAPTER, "VNTagState").when(areBothConditionsTrue<hasNicFunctions, isBrondel>)}},
     {"AdapterInformation", {{ADAPTER, "Manufacturer", "QEVEnabled"}}},
     {"ProfileManagement", {}, {FillMorvProfileManagementXML}, {}, areBothConditionsTrue<hasNicFunctions, hasProfiles>},
     FillQEVDetailsXML,
     GenerateiScsiPortDetailsXML,
     FillFirmwareXML.when(isNicOnly),
     FC_PORT_ELEMENT,
     FillQuostinFirmwareXML,
     GenerateNICOnlyPortDetailsXML},
    {adapters}};

constexpr View HostInformation = {
    {HOST, "NumberOfAdapters"},
    {HOST, "HostId"},
    {HOST, "NumberOfAdapterPorts", "NumberOfVirtualMachines"},
    serverVersion.as("CIMProviderVersion").when(isOnCimHost),
    serverVersion.when(isNot<isOnCimHost>),
    {HOST, "OperatingSystem"},
    {HOST, "IPAddress"},
};

constexpr XmlElement SITE_ELEMENTS = {
    IN_PARENT,
    {},
    {{"DiscoveryInformation", {SITE}},
     {"Host", {hostName}, {{"HostInformation", HostInformation}, ADAPTER_ELEMENT}, {hosts}}}};

// ---- The document

// Adds an element and its children to the parent, once for each record to which the path of the element leads.
static void addXmlElements(CNode& parent, const XmlElement& element, const Record& start)
{
    forEachRecord(start, element.path, element.condition, [&](const Record& record) {
        CNode& node = element.name ? CXMLWriter::CreateNode(element.name, parent) : parent;
        forEachFieldInView(element.attributes, record, Document::xml,
                           [&](std::string_view name, std::string_view text) {
                               // The name can be the label of a record, which a host has sent. It can be empty, for
                               // example for a driver parameter without a name.
                               if (!name.empty())
                                   node.addAttribute(name, text);
                           });
        for (const XmlElement& child : element.children)
            addXmlElements(node, child, record);
    });
}

// Reads the data of all hosts, and writes the XML document. Its elements are called nodes in XmlWriter.h.
RM_STATUS CreateAllNodes(const char* fileName)
{
    reportTrace("CreateAllNodes:");
    CXMLWriter writer = fileName ? CXMLWriter(fileName) : CXMLWriter();
    CNode& root = writer.CreateRootNode("Hosts");
    Record site;
    const size_t count = GetHostList(site);  // also reads all data of the hosts
    reportTrace("GetHostList returned %zu no of hosts ", count);
    fillInCountsOfHostsAndPorts(site, Document::xml);
    addXmlElements(root, SITE_ELEMENTS, site);
    CleanupData(site);

    writer.Open();
    writer.WriteHeader();
    writer.WriteComment("XML File created by XMLWriter, the xml writer module for ZozIro");
    writer.WriteNode(root);
    writer.Close();
    return writer.status();
}

}  // namespace report
