// Defines the sections of the CSV document for converged adapters: iSCSI ports, NIC functions, channels and profiles.
#include "rmapi/reports/documents/CsvSections.h"
#include "rmapi/reports/documents/Documents.h"
#include "rmapi/reports/subjects/IscsiPorts.h"
#include "rmapi/reports/subjects/IscsiTargets.h"
#include "rmapi/reports/subjects/Nics.h"

namespace report {

using enum List;

// The CSV document shows only the first NIC function of a storage port. Despite its name, the type CNA_NICONLY
// describes any NIC function.
static bool isRecordOfFirstNicFunction(const Record& record)
{
    return record.enclosing<CNA_NICONLY>().isFirstInList();
}

static bool isFirstNicFunctionOfPortWith10GBaseT(const Record& function)
{
    return function.isFirstInList() && has10GBaseT(function);
}

// This condition is for fields whose cells are always empty: Fields::when(never, "").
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
constexpr CsvRows FillPHYDataAttribCSVData = {{nicPorts}, {PHYDataAttribHeader}, has10GBaseT};

constexpr Views PROFILE_CELLS = {{profileLimits.when(never, "")}, ProfileAttributes};
constexpr std::initializer_list<CsvRows> FillMorvProfileManagementCSVData = {
    {{profileList}, {{profileLimits}}},
    {{profileList, activeProfile}, PROFILE_CELLS},
    {{profileList, configuredProfile}, PROFILE_CELLS},
};

constexpr RecordPath ISCSI_NICS = {iscsiPorts, nicFunctions}, FCOE_NICS = {fcPorts, nicFunctions};
constexpr RecordPath ISCSI_TRANSCEIVER = {iscsiPorts, transceiver}, NIC_TRANSCEIVER = {nicPorts, transceiver};
constexpr RecordPath ISCSI_DCB = {iscsiPorts, cnaCeeInfo}, NIC_DCB = {nicPorts, cnaCeeInfo};
constexpr RecordPath ISCSI_PCI = {iscsiPorts, pciData}, NIC_PCI = {nicPorts, pciData},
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
     {FillTranceiverDataCSV.withPath(ISCSI_TRANSCEIVER), FillTranceiverDataCSV.withPath(NIC_TRANSCEIVER)}},
    {"Luns", FillLUNCSVHeader, {FillLunCSVData}},
    {"DCB", FillCEECSVHeader, {FillCEECSVData.withPath(ISCSI_DCB), FillCEECSVData.withPath(NIC_DCB)}},
    {"DCBFeatures", FillCEEFeatureHeader, {FillCEEFeature.withPath(ISCSI_DCB)}},
    {"PCIRegisters",
     {},
     {FillPortDiagnosticsCSVHeaderAndData.withPath(ISCSI_PCI), FillPortDiagnosticsCSVHeaderAndData.withPath(NIC_PCI),
      FillPortDiagnosticsCSVHeaderAndData.withPath(FCOE_NIC_PCI, isRecordOfFirstNicFunction)}},
    {"NIC",
     FillNICAttribCSVHeader,
     {FillNICAttribCSVData.withPath(ISCSI_NICS, isFirstInList), FillNICAttribCSVData,
      FillNICAttribCSVData.withPath(FCOE_NICS, isFirstInList)}},
    {"VirtualFunctionList", FillVFListDataCSVHeader, {FillVFListCSVData}},
    {"PHYData",
     FillPHYDataAttribCSVHeader,
     {FillPHYDataAttribCSVData.withPath(ISCSI_NICS, isFirstNicFunctionOfPortWith10GBaseT), FillPHYDataAttribCSVData,
      FillPHYDataAttribCSVData.withPath(FCOE_NICS, isFirstNicFunctionOfPortWith10GBaseT)}},
    {"QEV", FillQEVDataCSVHeader, {FillQEVCSVData.withPath(FillQEVCSVData.path, isNot<isFcoe>)}},
    {"ProfileManagement", FillProfMngmtDataCSVHeader, FillMorvProfileManagementCSVData},
};

// Adds the sections for converged adapters ("JX") to the CSV document.
void AppendJXAdapterInfoToCSV(const Record& site, CParentRow& root)
{
    for (const CsvSection& section : SECTIONS)
        addSection(root, section, site);
}

}  // namespace report
