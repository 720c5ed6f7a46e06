// Writes the sections of a dump about the software versions and the adapter.
#include <span>

#include "common/Bytes.h"
#include "common/FieldText.h"
#include "common/HexText.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/readings/LinuxDistribution.h"
#include "rmapi/cna/model/CnaMgmt.h"
#include "rmapi/config/driver/Driver.h"
#include "rmapi/config/links/Transceivers.h"
#include "rmapi/diag/dumps/DumpSections.h"
#include "rmapi/diag/dumps/DumpWriters.h"

namespace {

constexpr char REVISION[] = "Revision Information", HBA[] = "HBA Information", CNA[] = "CNA Information";

// clang-format off
constexpr DumpSection
    OS           = {REVISION, "OS Version",             SID_REVISION},
    DRIVER       = {REVISION, "Driver Version",         SID_REVISION},
    PRODUCT      = {REVISION, "Dovove Quellon Version", SID_REVISION},
    MODEL        = {HBA,      "Adapter Model",          SID_ADAPTER},
    NAMES        = {HBA,      "Adapter WWN",            SID_ADAPTER},
    SERIAL       = {HBA,      "Adapter Serial Number",  SID_ADAPTER},
    FIRMWARE     = {HBA,      "Firmware Version",       SID_ADAPTER},
    BOOT         = {HBA,      "Boot Bios Version",      SID_ADAPTER},
    CNA_MODEL    = {CNA,      MODEL.label,              SID_ADAPTER},
    CNA_NAME     = {CNA,      "Port WWPN/MAC",          SID_ADAPTER},
    CNA_SERIAL   = {CNA,      SERIAL.label,             SID_ADAPTER},
    CNA_FIRMWARE = {CNA,      FIRMWARE.label,           SID_ADAPTER},
    CNA_BOOT     = {CNA,      BOOT.label,               SID_ADAPTER};
// clang-format on

constexpr int32_t BOOT_STATE_UNKNOWN = 2;
constexpr char UNKNOWN[] = "unknown";

// A line "LABEL: TEXT" of a section
struct Line {
    const char* label;
    std::string text;

    Line(const char* label, std::string text) : label(label), text(std::move(text)) {}
    // Copies the text from a field of a record. The text may have no terminating zero.
    template <size_t N>
    Line(const char* label, const char (&field)[N]) : label(label), text(fieldText(field))
    {
    }
};
using Lines = std::vector<Line>;

// Writes a section that consists of these lines. `name` is the name of the calling function for the trace.
RM_STATUS writeLinesAsSection(const DumpSection& section, const Lines& lines, FILE* text, FILE* records = nullptr,
                              const char* name = __builtin_FUNCTION())
{
    std::string value;
    for (const Line& line : lines)
        value += (value.empty() ? "" : "\n ") + std::string(line.label) + ": " + line.text;
    return writeDumpSection(section, value, text, records, name);
}

// Returns the lines about the boot BIOS. If the state is unknown, the version is replaced with "unknown".
Lines createBootBiosLines(int32_t state, const Line& version)
{
    return {{"Boot Bios State", std::to_string(state)},
            {version.label, state == BOOT_STATE_UNKNOWN ? UNKNOWN : version.text}};
}

// A line with an attribute of a function of a converged adapter
struct AttributeRow {
    const char* label;
    uint32_t tag;  // the number of the attribute in RmAttributes.h, for example DriverName
    // Says what happens if the attribute cannot be read: if true, the line is omitted; if false, its text is empty.
    bool isOptional = false;
};
constexpr bool OPTIONAL = true;

Lines readAttributesAsLines(HBA_NAME function, std::initializer_list<AttributeRow> rows)
{
    Lines lines;
    for (const AttributeRow& row : rows) {
        char value[256] = "";
        if (RizGetCNAAttrString(function, row.tag, value, sizeof value) == RM_STATUS_OK)
            lines.emplace_back(row.label, value);
        else if (!row.isOptional)  // the section must have this line, even without a value
            lines.emplace_back(row.label, "");
    }
    return lines;
}

}  // namespace

// ---- Software

// Writes the section with the version of the operating system.
RM_STATUS Dump_OSVersion(FILE* text, FILE* records)
{
    char version[1024] = "";
    CRM_GetOsVersionStr(version, sizeof version);
    return writeDumpSection(OS, version, text, records);
}

static std::string readDriverTypeName(HBA_NAME port)
{
    static constexpr char LINUX[] = "Linux frfc", LEADVILLE[] = "Solaris Leadville";
    // The index is the type of the driver.
    static constexpr const char* TYPES[] = {"Windows FC Port",
                                            "Windows SCSIport Miniport",
                                            "Windows Storport Miniport",
                                            "Solaris frfc",
                                            LINUX,
                                            LINUX,
                                            LEADVILLE,
                                            LINUX,
                                            LINUX,
                                            LEADVILLE,
                                            "Windows CNA",
                                            "Windows FCoE Storport Miniport",
                                            "Windows FC Storport Miniport",
                                            LINUX,
                                            "Windows FRFCoE"};
    constexpr HBA_HANDLE UNUSED_HANDLE = 0;
    uint32_t type = 0;
    const bool isRead = GetDriverType(port, UNUSED_HANDLE, &type) == RM_STATUS_OK;
    return isRead && type < std::size(TYPES) ? TYPES[type] : "Unknown";
}

// Writes the section with the type, the name and the version of the driver.
RM_STATUS Dump_DriverVersion(HBA_NAME port, const HBA_ADAPTERATTRIBUTES* adapter, FILE* text, FILE* records)
{
    const Lines lines = {{"Driver Type", readDriverTypeName(port)},
                         {"Driver Name", adapter->DriverName},
                         {"Driver Version", adapter->DriverVersion}};
    return writeLinesAsSection(DRIVER, lines, text, records);
}

// Writes the section with the driver of a converged adapter's function.
RM_STATUS Dump_CnaDriverVersion(HBA_NAME function, FILE* text)
{
    RizRefreshCNAAttrs(function, CNA_GROUP_ALL);
    return writeLinesAsSection(
        DRIVER, readAttributesAsLines(function, {{"Driver Name", DriverName}, {"Driver Version", DriverVersion}}),
        text);
}

// Writes the section with the versions of this product and of the driver library.
RM_STATUS Dump_DirezeVersion(FILE* text, FILE* records)
{
    char library[256] = "";
    KDL_GetLibVer(library);
    return writeLinesAsSection(PRODUCT, {{PRODUCT.label, PRODUCT_VERSION}, {"KDL Lib Version", library}}, text,
                               records);
}

// Writes all sections about the software versions.
RM_STATUS Dump_RevisionInfo(HBA_NAME port, const HBA_ADAPTERATTRIBUTES* adapter, FILE* text, FILE* records, int kind)
{
    Dump_OSVersion(text, records);
    if (hasFcDriver(kind))
        Dump_DriverVersion(port, adapter, text, records);
    else
        Dump_CnaDriverVersion(port, text);
    Dump_DirezeVersion(text, records);
    return RM_STATUS_OK;
}

// ---- Fibre Channel adapters

RM_STATUS Dump_Model(const HBA_ADAPTERATTRIBUTES* adapter, FILE* text, FILE* records)
{
    return writeLinesAsSection(MODEL, {{"Model", adapter->Model}, {"Description", adapter->ModelDescription}}, text,
                               records);
}

// Writes the section with the names (WWPN and WWNN) of the port.
RM_STATUS Dump_WWN(const HBA_PORTATTRIBUTES* names, FILE* text, FILE* records)
{
    return writeLinesAsSection(
        NAMES, {{"Port WWN", formatWwn(names->PortWWN)}, {"Node WWN", formatWwn(names->NodeWWN)}}, text, records);
}

RM_STATUS Dump_SerialNumber(const HBA_ADAPTERATTRIBUTES* adapter, FILE* text, FILE* records)
{
    return writeLinesAsSection(SERIAL, {Line(SERIAL.label, adapter->SerialNumber)}, text, records);
}

// Writes the section with the firmware versions of an older adapter.
RM_STATUS Dump_FirmwareVersion(const HBA_ADAPTERATTRIBUTES* adapter, const AddlHbaAttributes* firmware, FILE* text,
                               FILE* records)
{
    const Lines lines = {
        {FIRMWARE.label, adapter->FirmwareVersion},   {"Operational FW Version", firmware->opFirmwareRevision},
        {"SLI-1 FW Version", firmware->sli1Revision}, {"SLI-2 FW Version", firmware->sli2Revision},
        {"SLI-3 FW Version", firmware->sli3Revision}, {"Kernel FW Version", firmware->kernelRevision},
    };
    return writeLinesAsSection(FIRMWARE, lines, text, records);
}

// Writes the section with the firmware versions of a newer adapter.
RM_STATUS Dump_FFSFirmwareVersion(HBA_NAME port, const HBA_ADAPTERATTRIBUTES* adapter, FILE* text)
{
    Lines lines = {Line(FIRMWARE.label, adapter->FirmwareVersion)};
    AddlHbaAttributesSLI4 firmware{};
    if (getAddlHbaAttributesSLI4(&port, LocalAdapterHandle(port).handle(), &firmware, nullptr, FUNCTION_TYPE_FC) ==
        RM_STATUS_OK) {
        lines.emplace_back("Service Processor Firmware Name", firmware.spName);
        lines.emplace_back("ULP Firmware Name", firmware.ulpName);
    }
    return writeLinesAsSection(FIRMWARE, lines, text);
}

// Writes the section about the boot BIOS of an older adapter.
RM_STATUS Dump_BootBiosVersion(const AddlHbaAttributes* firmware, FILE* text, FILE* records)
{
    return writeLinesAsSection(
        BOOT, createBootBiosLines(firmware->bootBiosState, {BOOT.label, firmware->bootBiosVersion}), text, records);
}

// Writes the section about the boot BIOS of a newer adapter.
RM_STATUS Dump_FFSBootBiosVersion(int board, FILE* text)
{
    uint8_t state = 0;
    const bool isRead = SC_PerformCommonGetBootConfig(board, &state) == RM_STATUS_OK;
    const bool isKnown = isRead && state != BOOT_STATE_UNKNOWN;
    ControllerBootAttributes versions{};
    if (isKnown)
        SC_PerformCommonGetCntlAddlAttributes(board, &versions);
    Lines lines = {{"Boot Bios State", isRead ? std::to_string(state) : UNKNOWN},
                   {"FC Universal BIOS Version", versions.universalVersion},
                   {"FC x86 BIOS Version", versions.x86BiosVersion},
                   {"FC EFI BIOS Version", versions.efiVersion},
                   {"FC FCODE Version", versions.fcodeVersion}};
    // If the state is unknown, the versions in the other lines are unknown, too.
    for (size_t i = 1; !isKnown && i < lines.size(); ++i)
        lines[i].text = UNKNOWN;
    return writeLinesAsSection(BOOT, lines, text);
}

static std::string formatTransceiver(const RM_SFF_SUMMARY& module)
{
    std::string text;
    if (module.VendorValid)
        text += formatText(
            " VendorName:    %s\n VendorOui:     %s\n VendorPN:      %s\n VendorRev:     %s\n VendorSN:      %s\n"
            " DateCode:      %s\n\n",
            module.VendorName, hexText(module.VendorOui, sizeof module.VendorOui, "-").c_str(), module.VendorPN,
            module.VendorRev, module.VendorSN, module.DateCode);
    if (module.SerialIdValid)
        text += formatText(" Identifier:    %xh\n ExtIdentifier: %xh\n Connector:     %xh\n Wavelength:    %d nm\n\n",
                           module.Identifier, module.ExtIdentifier, module.Connector, module.Wavelength);
    if (module.DiagnosticsValid)
        text += formatText(
            " Temperature:   %6.2f C\n Vcc:           %6.2f V\n TxBiasCurrent: %6.2f mA\n TxPower:       %6.2f mW\n"
            " RxPower:       %6.2f mW\n\n",
            module.Temperature, module.Vcc, module.TxBiasCurrent, module.TxPower, module.RxPower);
    return text;
}

// Writes the data of the transceiver, which are also called "link module serial data" (LMSD).
RM_STATUS Dump_Lmsd(int board, FILE* text)
{
    trace(TRACE_DUMP, "\nEPT: Dump_Lmsd:");
    RM_SFF_DATA data{};
    RM_STATUS status = BFS_ReadLmsd(board, data.pageA0, data.pageA2, &data.summary);
    if (status != RM_STATUS_OK)
        return status;
    // If the first page cannot be written, the status of the second page is a failure, too, because each write
    // operation also reports earlier failures of the stream.
    if (data.summary.SerialIdValid)
        status = Dump_DumpBufferToTxtFile_Byte_Ascii(text, data.pageA0, sizeof data.pageA0, HBA,
                                                     "Link Module Serial Data: Page A0");
    if (data.summary.DiagnosticsValid)
        status = Dump_DumpBufferToTxtFile_Byte_Ascii(text, data.pageA2, sizeof data.pageA2, HBA,
                                                     "Link Module Serial Data: Page A2");
    Dump_WritePureStringToTxtFileNoLegend(text, formatTransceiver(data.summary).c_str());
    return status;
}

// ---- Functions of converged adapters

RM_STATUS Dump_CnaModel(HBA_NAME function, FILE* text)
{
    const Lines lines = readAttributesAsLines(
        function, {{"Model", Model}, {"Description", ModelDescription}, {"HW Version", HardwareVersion, OPTIONAL}});
    return writeLinesAsSection(CNA_MODEL, lines, text);
}

// Writes the section with the WWPN or the MAC address of a converged adapter's function.
RM_STATUS Dump_CnaWWN(HBA_NAME function, FILE* text, int kind)
{
    // The name of an FCoE function is a WWPN. The name of a NIC or iSCSI function begins with its MAC address. For all
    // other kinds, only the first byte is written. The reason is unknown.
    constexpr size_t MAC_SIZE = 6, ONE_BYTE = 1;
    const std::string name = kind == DUMP_CNA_FCOE
                                 ? formatWwn(function)
                                 : hexText(function.wwn, isConvergedFunction(kind) ? MAC_SIZE : ONE_BYTE, "-");
    return writeLinesAsSection(CNA_NAME, {Line(CNA_NAME.label, name)},
                               text);  // the line has the same label as its section
}

RM_STATUS Dump_CnaSerialNumber(HBA_NAME function, FILE* text)
{
    return writeLinesAsSection(CNA_SERIAL, readAttributesAsLines(function, {{SERIAL.label, SerialNumber}}), text);
}

RM_STATUS Dump_CnaFirmwareVersion(HBA_NAME function, FILE* text)
{
    const Lines lines = readAttributesAsLines(function, {{FIRMWARE.label, FirmwareVersion},
                                                         {"Operational FW Version", OperationalName},
                                                         {"Start-up Boot Code Version", BootCodeVersion, OPTIONAL},
                                                         {"FCoE Universal Version", FCoEUniversalVersion, OPTIONAL},
                                                         {"FCoE x86 BIOS Version", FCoEx86BIOSVersion, OPTIONAL},
                                                         {"FCoE EFI Version", FCoEEFIVersion, OPTIONAL},
                                                         {"FCoE FCODE Version", FCoEFCODEVersion, OPTIONAL},
                                                         {"UEFI BIOS Version", UEFIBIOSVersion, OPTIONAL},
                                                         {"UEFI NIC Version", UEFINICVersion, OPTIONAL},
                                                         {"UEFI FCODE Version", UEFIFCODEVersion, OPTIONAL},
                                                         {"UEFI iSCSI Version", UEFIiSCSIVersion, OPTIONAL},
                                                         {"IPL Filename", IPLFilename, OPTIONAL},
                                                         {"NCSI Version", NCSIVersion, OPTIONAL}});
    return writeLinesAsSection(CNA_FIRMWARE, lines, text);
}

// Writes the section about the boot BIOS of a converged adapter.
RM_STATUS Dump_CnaBootBiosVersion(HBA_NAME function, FILE* text)
{
    uint32_t state = 0;
    RizGetCNAAttrInt32(function, BootBiosState, &state);
    const Lines version = readAttributesAsLines(function, {{BOOT.label, BootBiosVersion}});
    return writeLinesAsSection(CNA_BOOT, createBootBiosLines(int32_t(state), version[0]), text);
}

// ---- All sections about an adapter

// Writes all sections about the adapter. The kind of the adapter determines which sections these are.
RM_STATUS Dump_HbaInfo(HBA_NAME port, int board, const HBA_ADAPTERATTRIBUTES* adapter,
                       const AddlHbaAttributes* firmware, const HBA_PORTATTRIBUTES* names, FILE* text, FILE* records,
                       int kind)
{
    if (isConvergedFunction(kind)) {
        Dump_CnaModel(port, text);
        Dump_CnaWWN(port, text, kind);
        Dump_CnaSerialNumber(port, text);
        Dump_CnaFirmwareVersion(port, text);
        Dump_CnaBootBiosVersion(port, text);
    }
    if (!hasFcDriver(kind))
        return RM_STATUS_OK;
    // These sections contain what the Fibre Channel driver reports. An FCoE function of a converged adapter has them,
    // too, in addition to the sections above, which contain what the management service reports.
    Dump_Model(adapter, text, records);
    if (kind == DUMP_CNA_FCOE)
        Dump_WWN(names, text, records);
    Dump_SerialNumber(adapter, text, records);
    if (kind == DUMP_OLDER_FC) {
        Dump_FirmwareVersion(adapter, firmware, text, records);
        Dump_BootBiosVersion(firmware, text, records);
        Dump_WWN(names, text, records);
        // Dump_Lmsd() reads the data of the transceiver. This is not possible if the driver of one of these two
        // families requests the dump, because the adapter is out of service then.
        if (gDumpType != DUMP_BY_DRIVER || !(IsTamrel(board) || IsPellixEnterprise(board)))
            Dump_Lmsd(board, text);
    }
    // The dump of a newer adapter does not contain the names of the port.
    const bool isNewerAdapter = kind != DUMP_OLDER_FC && kind != DUMP_CNA_FCOE;
    if (isNewerAdapter) {
        Dump_FFSFirmwareVersion(port, adapter, text);
        Dump_FFSBootBiosVersion(board, text);
    }
    return RM_STATUS_OK;
}
