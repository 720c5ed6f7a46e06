// Creates the CSV document. CsvConverged.cpp defines the sections for converged adapters.
#include "rmapi/reports/HostList.h"
#include "rmapi/reports/documents/Counts.h"
#include "rmapi/reports/documents/CsvSections.h"
#include "rmapi/reports/documents/Documents.h"
#include "rmapi/reports/subjects/Chip.h"
#include "rmapi/reports/subjects/Dhchap.h"
#include "rmapi/reports/subjects/Maintenance.h"
#include "rmapi/reports/subjects/Statistics.h"
#include "rmapi/reports/subjects/Targets.h"
#include "rmapi/reports/subjects/VirtualPorts.h"

namespace report {

using enum List;

// Adds the rows that follow the row of a port with an FCoE chip. They contain the settings of the priority groups, with
// a column for each group, and the FIP settings.
static void addPriorityGroupAndFipRows(CParentRow& section, const Record& chip)
{
    static constexpr std::pair<const char*, Fields> GROUP_SETTINGS[] = {
        {"permanent-membership-current", MEMBERSHIP_CURRENT},
        {"permanent-membership-config", MEMBERSHIP_CONFIG},
        {"Bandwidth-percent-current", BANDWIDTH_CURRENT},
        {"Bandwidth-percent-config", BANDWIDTH_CONFIG},
    };
    // The first row contains the label of each record in the list `groups` of the chip: "group-0", "group-1" and so on.
    // If the chip has no groups, the row contains only "group-0".
    addRowOfFields(section, {Fields(LABELLED).repeatedForEach(groups)}, chip, Show::names, "group-0");
    for (const auto& [title, field] : GROUP_SETTINGS) {
        CCSVWriter::CreateChildRow(section, title);
        addRowOfFields(section, {field.repeatedForEach(groups)}, chip, Show::texts);
    }
    // FIP has a title, a row with the names of its settings, and a row with their texts.
    CCSVWriter::CreateParentRow(section, "FIP");
    addRowOfFields(section, {CHIP_FIP}, chip, Show::names);
    addRowOfFields(section, {CHIP_FIP}, chip, Show::texts);
}

constexpr CsvHeader FillDiscoveryInfoHeader = {"NumberOfHosts", {DiscoveryHeader}};
constexpr CsvHeader FillHostInfoHeader = {"HostName", {HostInfoHeader}};
constexpr CsvHeader FillAdapterInfoHeader = {"HostName", {AdapterInfoHeader}};
constexpr CsvHeader FillPortInfoHeader = {"HostName", {PortInfoHeader}};
constexpr CsvHeader FillPortStatisticsHeader = {"HostName", {PortStatHeader}};
constexpr CsvHeader FillPortFirmwareHeader = {"HostName", {FirmwareHeader}};
constexpr CsvHeader FillPortQuostinFirmwareHeader = {"HostName", {QuostinFirmwareHeader}};
constexpr CsvHeader FillPortWWNNHeader = {"HostName", {WWNHeader}};
constexpr CsvHeader FillFlashContentsHeader = {"HostName", {FlashContentsHeader}};
constexpr CsvHeader FillTargetInfoHeader = {"HostName", {TargtInfoHeader}};
constexpr CsvHeader FillLUNInfoHeader = {"HostName", {LunInfoHeader}};
constexpr CsvHeader FillVPortsHeader = {"HostName", {VPortHeader}};
constexpr CsvHeader FillVMsHeader = {"HostName", {VMHeader}};
constexpr CsvHeader FillDHCHAPHeader = {"HostName", {DCHAPHeader}};
constexpr CsvHeader FillVPDHeader = {"Host", {VPDHeader}};
constexpr CsvHeader FillCEEHeader = {"HostName", {CEEHeader}};
constexpr CsvHeader FillFIPDataCSVHeader = {"Host", {FIPCSVHeader}};

constexpr CsvRows FillPortInfoCSVData = {{fcPorts}, {PortInfoHeader}};
constexpr CsvRows FillPortStatisticsCSVData = {{fcPorts}, {PortStatHeader}};
constexpr CsvRows FillPortFirmwareCSVData = {{fcPorts}, {FirmwareHeader}, isNot<isFcoe>};
constexpr CsvRows FillPortQuostinFirmwareCSVData = {{fcPorts}, {QuostinFirmwareHeader}, isQuostin};
constexpr CsvRows FillPortWWNNCSVData = {{fcPorts}, {WWNHeader}, supportsWwnManagement};
constexpr CsvRows FillPortDriverParametersCSVHeaderAndData = {
    .path = {fcPorts}, .views = {DriverParametersHeader}, .hasHeaderPerRow = true};
constexpr CsvRows FillFlashContentsCSV = {{fcPorts, flashContents}, {FlashContentsHeader}};
constexpr CsvRows FillLUNTargetInfoCSV = {{fcPorts, targets}, {TargtInfoHeader}};
constexpr CsvRows FillVmVPortDataCSV = {{fcPorts, vports}, {VPortHeader}};
constexpr CsvRows FillDHCHAPDataCSV = {{fcPorts, dhchapConfigs}, {DCHAPHeader}};
constexpr CsvRows FillVPDDataCSV = {{fcPorts}, {{adapterName, portWwn, vpdValues}}, hasRecords<vpdEntries>};
constexpr CsvRows FillFCOEDataCSV = {
    .path = {fcPorts, zozoviParams}, .views = {CEEHeader}, .addMoreRows = addPriorityGroupAndFipRows};
constexpr CsvRows FillFIPCSVData = {{fcPorts}, {FIPCSVHeader}, isFcoe};

constexpr CsvSection SUMMARY = {"DiscoveryInformation", FillDiscoveryInfoHeader, {}};

constexpr CsvSection SECTIONS[] = {
    {"HostInformation", FillHostInfoHeader, {{{}, {HostInfoHeader}}}, {hosts}},
    {"AdapterInformation",
     FillAdapterInfoHeader,
     {{{}, {AdapterInfoHeader}, isJX}, {{}, {FcAdapterInfo}, isNot<isJX>}}},
    {"PortInformation", FillPortInfoHeader, {FillPortInfoCSVData}},
    {"PortStatistics", FillPortStatisticsHeader, {FillPortStatisticsCSVData}},
    {"Firmware", FillPortFirmwareHeader, {FillPortFirmwareCSVData, {{fcPorts}, {FcoeFirmwareRow}, isFcoe}}},
    {"QuostinFirmware", FillPortQuostinFirmwareHeader, {FillPortQuostinFirmwareCSVData}},
    {"WWNManagement", FillPortWWNNHeader, {FillPortWWNNCSVData}},
    {"DriverParameters", {}, {FillPortDriverParametersCSVHeaderAndData}},
    {"Diagnostics", {}, {FillPortDiagnosticsCSVHeaderAndData}},
    {"FlashContents", FillFlashContentsHeader, {FillFlashContentsCSV}},
    {"TargetInformation", FillTargetInfoHeader, {FillLUNTargetInfoCSV}},
    {"LUNInformation", FillLUNInfoHeader, {{{fcPorts, targets, luns}, {LunInfoHeader}}}},
    {"TransceiverData", FillTranceiverDataHeader, {FillTranceiverDataCSV}},
    {"VPorts", FillVPortsHeader, {FillVmVPortDataCSV}},
    {"VMs", FillVMsHeader, {{{fcPorts, vms}, {VMHeader}}}},
    {"DHCHAP", FillDHCHAPHeader, {FillDHCHAPDataCSV}},
    {"VPD", FillVPDHeader, {FillVPDDataCSV}},
    {"CEE-KZ57444 Series", FillCEEHeader, {FillFCOEDataCSV}},
    {"DCB-Cobalink Series", FillCEECSVHeader, {FillCEECSVData}},
    {"DCBFeature-Cobalink Series", FillCEEFeatureHeader, {FillCEEFeature}},
    {"FIP", FillFIPDataCSVHeader, {FillFIPCSVData}},
    {"QEV", FillQEVDataCSVHeader, {FillQEVCSVData}},
};

static bool hasConvergedAdapter(const Record& site)
{
    bool found = false;
    constexpr Condition isConverged = isJX;  // "JX" stands for converged adapters
    forEachRecord(site, EACH_ADAPTER, isConverged, [&](const Record&) { found = true; });
    return found;
}

// Despite its name, this function writes a single CSV document.
RM_STATUS CreateAllCSVs(const char* fileName)
{
    Record site;
    GetHostList(site);  // also reads all data of the hosts
    fillInCountsOfHostsAndPorts(site, Document::csv);

    const auto root = CCSVWriter::CreateParentRow("Hosts");
    CParentRow& summary = addSection(*root, SUMMARY, site);
    addRowOfFields(summary, {SITE}, site, Show::texts);
    for (const CsvSection& section : SECTIONS)
        addSection(*root, section, site);
    if (hasConvergedAdapter(site))
        AppendJXAdapterInfoToCSV(site, *root);  // adds the sections for converged adapters
    CleanupData(site);

    // Without a file name, the document goes to standard output.
    CCSVWriter writer = fileName ? CCSVWriter(fileName) : CCSVWriter();
    writer.OpenFile();
    writer.WriteRows(*root);
    writer.CloseFile();
    return writer.status();
}

}  // namespace report
