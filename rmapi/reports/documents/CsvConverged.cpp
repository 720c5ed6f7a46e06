// The sections of the CSV document for iSCSI ports and NIC functions.
#include "rmapi/reports/documents/CsvSections.h"
#include "rmapi/reports/documents/Documents.h"
#include "rmapi/reports/sections/IscsiPorts.h"
#include "rmapi/reports/sections/IscsiTargets.h"
#include "rmapi/reports/sections/Nics.h"

namespace report {

using enum List;

// Of the NIC functions on a storage port the first stands for all.
static bool isOfFirstFunction(const Record& record)
{
    return record.enclosing<CNA_NICONLY>().isFirst();
}

static bool isFirstWithPhy(const Record& function)
{
    return function.isFirst() && hasPhy(function);
}

static bool never(const Record&)
{
    return false;
}

constexpr Views ISCSI_PORT_CELLS = {{adapterModel}, IscsiPortAttributes, PortAttribCSVHeader};

constexpr CsvHeader FilliScsiPortAttribCSVHeader = {"Host", ISCSI_PORT_CELLS};
constexpr CsvHeader FilliScsiRouteTableHdr = {"Host", {RouteTableCSVHeader}};
constexpr CsvHeader FilliScsiArpTblCSVHdr = {"Host", {ArpTableCSVHeader}};
constexpr CsvHeader FilliScsiPortStatsCSVHeader = {"Host", {CnaPortStatHeader}};
constexpr CsvHeader FilliScsiiSnsCSVHeader = {"Host", {iScsiSnsCSVHeader}};
constexpr CsvHeader FilliScsiInitiatorCSVHeader = {"Host", {InitiatorInfoHeader}};
constexpr CsvHeader FilliScsiTargCSVHeader = {"Host", {TargetHeader}};
constexpr CsvHeader FilliScsiTargPortalCSVHeader = {"Host", {TargtPotalHeader}};
constexpr CsvHeader FilliScsiTargSessionCSVHeader = {"Host", {TargtSessionHeader}};
constexpr CsvHeader FillLUNCSVHeader = {"Host", {lunHeader}};
constexpr CsvHeader FillNICAttribCSVHeader = {"Host", {NICAttribHeader, NicSettings, {NIC_TITLES_WITHOUT_CELLS}}};
constexpr CsvHeader FillVFListDataCSVHeader = {"Host", {VFListCSVHeader}};
constexpr CsvHeader FillPHYDataAttribCSVHeader = {"Host", {PHYDataAttribHeader}};
constexpr CsvHeader FillProfMngmtDataCSVHeader = {"Host", {ProfMngmtListCSVHeader}};

constexpr CsvRows FilliScsiPortAttribCSVData = {{iscsiPorts}, ISCSI_PORT_CELLS};
constexpr CsvRows FilliScsiRouteTblCSVData = {{iscsiPorts, routes}, {RouteTableCSVHeader}};
constexpr CsvRows FilliScsiArpTblCSVData = {{iscsiPorts, arpEntries}, {ArpTableCSVHeader}};
constexpr CsvRows FilliScsiPortStatsCSVData = {{iscsiPorts, logicalHbas}, {CnaPortStatHeader}};
constexpr CsvRows FilliScsiiSnsCSVData = {{iscsiPorts, isnsList, isnsServers}, {iScsiSnsCSVHeader}};
constexpr CsvRows FilliScsiInitiatorCSVData = {{iscsiPorts, logicalHbas}, {InitiatorInfoHeader}};
constexpr CsvRows FilliSCsiTargCSVData = {{iscsiPorts, logicalHbas, targets}, {TargetHeader}};
constexpr CsvRows FilliSCsiTargPortalCSVData = {{iscsiPorts, logicalHbas, targets, portals}, {TargtPotalHeader}};
constexpr CsvRows FilliSCsiTargSnCSVData = {{iscsiPorts, logicalHbas, targets, sessions}, {TargtSessionHeader}};
constexpr CsvRows FillLunCSVData = {{iscsiPorts, logicalHbas, targets, luns}, {lunHeader}};
constexpr CsvRows FillNICAttribCSVData = {{nicPorts}, {NICAttribHeader, NicSettings}};
constexpr CsvRows FillVFListCSVData = {{nicPorts, virtualFunctions}, {VFListCSVHeader}};
constexpr CsvRows FillPHYDataAttribCSVData = {{nicPorts}, {PHYDataAttribHeader}, hasPhy};

constexpr Views PROFILE_CELLS = {{profileLimits.when(never, "")}, Profile};
constexpr std::initializer_list<CsvRows> FillMorvProfileManagementCSVData = {
    {{profileList}, {{profileLimits}}},
    {{profileList, activeProfile}, PROFILE_CELLS},
    {{profileList, configuredProfile}, PROFILE_CELLS},
};

constexpr Path ISCSI_NICS = {iscsiPorts, nicFunctions}, FCOE_NICS = {fcPorts, nicFunctions};
constexpr Path ISCSI_TRANSCEIVER = {iscsiPorts, transceiver}, NIC_TRANSCEIVER = {nicPorts, transceiver};
constexpr Path ISCSI_DCB = {iscsiPorts, cnaCeeInfo}, NIC_DCB = {nicPorts, cnaCeeInfo};
constexpr Path ISCSI_PCI = {iscsiPorts, pciData}, NIC_PCI = {nicPorts, pciData},
               FCOE_NIC_PCI = {fcPorts, nicFunctions, pciData};

constexpr CsvSection SECTIONS[] = {
    {"iScsiPortAttributes", FilliScsiPortAttribCSVHeader, {FilliScsiPortAttribCSVData}},
    {"RouteTable", FilliScsiRouteTableHdr, {FilliScsiRouteTblCSVData}},
    {"ARPTable", FilliScsiArpTblCSVHdr, {FilliScsiArpTblCSVData}},
    {"iScsiPortStatistics", FilliScsiPortStatsCSVHeader, {FilliScsiPortStatsCSVData}},
    {"iScsiiSns", FilliScsiiSnsCSVHeader, {FilliScsiiSnsCSVData}},
    {"InitiatorLoginDetails", FilliScsiInitiatorCSVHeader, {FilliScsiInitiatorCSVData}},
    {"Targets", FilliScsiTargCSVHeader, {FilliSCsiTargCSVData}},
    {"TargetPortals", FilliScsiTargPortalCSVHeader, {FilliSCsiTargPortalCSVData}},
    {"TargetSessions", FilliScsiTargSessionCSVHeader, {FilliSCsiTargSnCSVData}},
    {"TransceiverData",
     FillTranceiverDataHeader,
     {FillTranceiverDataCSV.of(ISCSI_TRANSCEIVER), FillTranceiverDataCSV.of(NIC_TRANSCEIVER)}},
    {"Luns", FillLUNCSVHeader, {FillLunCSVData}},
    {"DCB", FillCEECSVHeader, {FillCEECSVData.of(ISCSI_DCB), FillCEECSVData.of(NIC_DCB)}},
    {"DCBFeatures", FillCEEFeatureHeader, {FillCEEFeature.of(ISCSI_DCB)}},
    {"PCIRegisters",
     {},
     {FillPortDiagnosticsCSVHeaderAndData.of(ISCSI_PCI), FillPortDiagnosticsCSVHeaderAndData.of(NIC_PCI),
      FillPortDiagnosticsCSVHeaderAndData.of(FCOE_NIC_PCI, isOfFirstFunction)}},
    {"NIC",
     FillNICAttribCSVHeader,
     {FillNICAttribCSVData.of(ISCSI_NICS, isFirst), FillNICAttribCSVData, FillNICAttribCSVData.of(FCOE_NICS, isFirst)}},
    {"VirtualFunctionList", FillVFListDataCSVHeader, {FillVFListCSVData}},
    {"PHYData",
     FillPHYDataAttribCSVHeader,
     {FillPHYDataAttribCSVData.of(ISCSI_NICS, isFirstWithPhy), FillPHYDataAttribCSVData,
      FillPHYDataAttribCSVData.of(FCOE_NICS, isFirstWithPhy)}},
    {"QEV", FillQEVDataCSVHeader, {FillQEVCSVData.of(FillQEVCSVData.path, unless<isFcoe>)}},
    {"ProfileManagement", FillProfMngmtDataCSVHeader, FillMorvProfileManagementCSVData},
};

void AppendJXAdapterInfoToCSV(const Record& site, CParentRow& root)
{
    for (const CsvSection& section : SECTIONS)
        addSection(root, section, site);
}

}  // namespace report
