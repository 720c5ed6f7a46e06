// Reads and describes the main attributes of hosts, adapters and Fibre Channel ports, and the firmware of adapters.
#pragma once

#include "rmapi/reports/records/Model.h"

namespace report {

// ---- The site and its hosts. documents/Counts.h sets the fields that contain numbers.

inline constexpr Field SITE[] = {
    {"NumberOfHosts"}, {"NumberOfFabrics"}, {"NumberOfAdapters"}, {"NumberOfAdapterPorts"}, {"NumberOfTargetPorts"},
};
inline constexpr View DiscoveryHeader = {{SITE, "NumberOfFabrics", "NumberOfTargetPorts"}};

inline constexpr Field HOST[] = {
    {"HostName", {}, TEXT, "Name"},
    {"HostId"},
    {"NumberOfAdapters"},
    {"NumberOfAdapterPorts"},
    {"NumberOfFabrics"},
    {"NumberOfTargetPorts"},
    {"NumberOfVPorts"},
    {"NumberOfVirtualMachines"},
    {"ServerVersion", RemoteManagerVersion, TEXT, "RemoteManagerVersion", NA},
    {"OperatingSystem", OperatingSystem, TEXT, nullptr, NA},
    {"HostIPAddress"},
    {"IPAddress"},  // the same as HostIPAddress, but "localhost" if this is empty
};
inline constexpr Fields hostName{HOST, "HostName"}, serverVersion{HOST, "ServerVersion"};

// The version and the operating system of a host are read through one of its ports. The CSV document shows them only if
// this function returns true, and NA otherwise.
bool firstAdapterHasPorts(const Record& host);

inline constexpr View HostInfoHeader = {
    {HOST, "HostId", "NumberOfVirtualMachines"},
    Fields(HOST, "ServerVersion", "OperatingSystem").when(firstAdapterHasPorts, NA),
    {HOST, "HostIPAddress"},
};

// ---- Adapters

Text formatTemperatureState(Value value);
Text formatTextOrNa(Value value);

inline constexpr Field ADAPTER[] = {
    {"AdapterName"},
    {"Manufacturer"},
    {"Model", {VpdModelName, Model}},
    {"Model Desc", ModelDescription, TEXT, "ModelDescription"},
    {"SerialNumber"},
    {"HardwareVersion", HardwareVersion},
    {"DeviceId", DeviceId, {"%04X"}},
    {"HBA Temperature", HBATemperature, formattedBy(formatTemperatureState), "HBATemperature"},
    {"FirmwareStatus",
     FirmwareStatus,
     {"Unknown", {{1, "Ready"}, {3, "Working"}, {4, "Degraded"}, {5, "Critical"}, {6, "Failed"}}}},
    {"QEVEnabled"},
    {"NumberofPersonalities"},
    {"CurrentPersonality"},
    {"ConfiguredPersonality"},
    {"SupportedPersonalities"},
    {"IPLFilename", IPLFilename},
    {"NCSIVersion", NCSIVersion},
    // Each of these versions has two attributes: the first is for Fibre Channel adapters, the second for FCoE adapters.
    {"FCoEUniversalVersion", {FCUniversalBIOSVersion, FCoEUniversalVersion}},
    {"FCoEx86BIOSVersion", {FCx86BIOSVersion, FCoEx86BIOSVersion}},
    {"FCoEEFIVersion", {FCEFIBIOSVersion, FCoEEFIVersion}},
    {"FCoEFCODEVersion", {FCFCODEVersion, FCoEFCODEVersion}},
    {"UEFIBIOSVersion", UEFIBIOSVersion},
    {"UEFINICVersion", UEFINICVersion},
    {"UEFIFCODEVersion", UEFIFCODEVersion},
    {"UEFIiSCSIVersion", UEFIiSCSIVersion},
    {"PCIExpressLinkSpeed", PCIExpressLinkSpeed, TEXT, nullptr, NA},
    {"PCIExpressBusWidth", PCIExpressBusWidth, TEXT, nullptr, NA},
    {"VNTagState", VNTagState, ENABLED, nullptr, NA},
    {"BootVersion"},
    {"PowerupBootCodeVersion", BootCodeVersion, TEXT, "PowerUpBootCodeVersion"},
    {"DriverName", DriverName},
    {"DriverVersion", DriverVersion},
    {"VendorId", VendorId, ID_IF_KNOWN},
    {"SubsystemId", SubsystemDeviceId, ID_WITH_NEWLINE},
    {"SubsystemVendorId", SubsystemVendorId, ID_WITH_NEWLINE},
    {"PCIFunction", PciFunctionNumber, ID_WITH_NEWLINE},
    {"NodeSymbolicName", NodeSymbolicName},
};
inline constexpr Fields adapterName{ADAPTER, "AdapterName"}, deviceId{ADAPTER, "DeviceId"},
    bootVersion{ADAPTER, "BootVersion"}, optionRomVersion{ADAPTER, "PowerupBootCodeVersion"},
    installedDriverType{ADAPTER, "DriverName"}, driverVersion{ADAPTER, "DriverVersion"};

inline constexpr Fields adapterModel = adapterName.as("Adapter");

inline constexpr View AdapterInfoHeader = {
    {ADAPTER, "AdapterName", "PCIExpressBusWidth"},
    Fields(ADAPTER, "VNTagState").when(isBrondel, NA),
};
inline constexpr View FcAdapterInfo = {{ADAPTER, "AdapterName", "SupportedPersonalities"}};

// ---- Firmware

inline constexpr Field FIRMWARE[] = {
    {"CurrentVersion", FirmwareVersion},
    {"OperationalName", OperationalName},
    {"SLI-1Name", Sli1FwName},
    {"SLI-2Name", Sli2FwName},
    {"SLI-3Name", Sli3FwName, formattedBy(formatTextOrNa)},
    {"KernelVersion", KernelVersion},
    {"ServiceProcessorFWName", SpFwName},
    {"ServerProcessorFwVersion", SpFwVersion},
    {"ULPFWName", UlpFwName},
    {"ULPFwVersion", UlpFwVersion},
};
inline constexpr Fields firmwareVersion{FIRMWARE, "CurrentVersion"},
    operationalFirmwareName{FIRMWARE, "OperationalName"};

// The firmware of the NIC functions of a Quostin adapter.
inline constexpr Field NIC_FIRMWARE[] = {
    {"CurrentVersion", FirmwareVersion, TEXT, "FlashFirmwareVersion"},
    {"OperationalName", OperationalName, TEXT, "ActiveFirmwareVersion"},
    {"BootBiosVersion"},
};

// ---- Ports

// These fields identify a port. For an iSCSI or NIC function, PortWWN contains the MAC address.
inline constexpr Field PORT_IDENTITY[] = {{"PortWWN", PortWWN, WWN}, {"PCIFunction"}};
inline constexpr Fields portWwn{PORT_IDENTITY, "PortWWN"}, macAddress = portWwn.as("MACAddress"),
                                                           pciFunction{PORT_IDENTITY, "PCIFunction"};

Text formatFabricName(Value value);
Text formatFc4Types(Value value);

inline constexpr Format PORT_STATE = {"Unknown",
                                      {{2, "Operational"},
                                       {3, "User Offline"},
                                       {4, "Bypassed"},
                                       {5, "In Diagnostic Mode"},
                                       {6, "Link Down"},
                                       {7, "Port Error"},
                                       {8, "Loopback"},
                                       {FC_PORT_ONLINE_PERSIST_DOWN, "Operational"},
                                       {FC_PORT_DOWN_PERSIST_DOWN, "Link Down"},
                                       {FC_PORT_HELD_DOWN, "User Offline"}}};
inline constexpr Format PORT_TYPE = {"Unknown",
                                     {{2, "Other"},
                                      {3, "Not Present"},
                                      {5, "Fabric"},
                                      {6, "Public Loop"},
                                      {7, "Public Loop"},
                                      {8, "Fabric Port"},
                                      {9, "Fabric Expansion Port"},
                                      {10, "Generic Fabric Port"},
                                      {20, "Private Loop"},
                                      {21, "Point to Point"}}};
inline constexpr std::initializer_list<NamedNumber> FUNCTION_TYPES = {
    {FUNCTION_TYPE_ISCSI, "iSCSI"}, {FUNCTION_TYPE_FCOE, "FCoE"}, {FUNCTION_TYPE_NIC, "NIC"}};

inline constexpr Field FC_PORT[] = {
    {"NodeWWN", PortNodeWWN, WWN},
    {"FabricName", PortFabricName, formattedBy(formatFabricName)},
    {"VPortFCID", PortFcId, ID_IF_KNOWN, "PortFCID"},
    {"DiscoveredPorts", NumberofDiscoveredPorts, DECIMAL_IF_KNOWN},
    {"PortType", PortType, PORT_TYPE},
    {"CNAType", CNAType, {"FC", FUNCTION_TYPES}},
    {"PFCThrottle", PfcThrottleState, {"Unknown", {{1, "Disabled"}, {2, "Enabled"}}}, nullptr, NA},
    {"OSDeviceName", OSDeviceName},
    {"SymbolicNodeName", PortSymbolicName},
    {"SupportedFC4Types", PortSupportedFc4Types, formattedBy(formatFc4Types)},
    {"LinkStatus", PortState, PORT_STATE},
    {"LinkSpeed", PortSpeed, formattedBy(formatPortSpeeds)},
    {"ActiveFC4Types", PortActiveFc4Types, formattedBy(formatFc4Types)},
    {"SupportedSpeeds", PortSupportedSpeed, formattedBy(formatPortSpeeds)},
    {"MaxFrameSize", PortMaxFrameSize, DECIMAL},
    {"SupportedClassOfService", PortSupportedClassofService, DECIMAL},
};

bool isPfcThrottleShownInReport(const Record& port);

inline constexpr View PortInfoHeader = {
    adapterName,
    portWwn,
    {FC_PORT, "NodeWWN", "FabricName"},
    bootVersion,
    {FC_PORT, "VPortFCID"},
    driverVersion,
    installedDriverType,
    firmwareVersion.as("FirmwareVersion"),
    {FC_PORT, "DiscoveredPorts", "CNAType"},
    Fields(FC_PORT, "PFCThrottle").when(isPfcThrottleShownInReport, NA),
    {FC_PORT, "OSDeviceName", "LinkSpeed"},
};

inline constexpr View PortAttributes = {
    portWwn,
    {FC_PORT, "NodeWWN", "FabricName"},
    bootVersion,
    {FC_PORT, "VPortFCID"},
    driverVersion,
    firmwareVersion.as("FirmwareVersion"),
    {FC_PORT, "DiscoveredPorts"},
    installedDriverType,
    {FC_PORT, "PortType", "CNAType"},
    Fields(FC_PORT, "PFCThrottle").when(isPfcThrottleShownInReport),
    {FC_PORT, "OSDeviceName", "SupportedFC4Types"},
};

// ---- Views of the firmware, which depend on the kind of adapter

bool isOfFamilyE200(const Record& record);

inline constexpr Fields fcUniversalBios = Fields(ADAPTER, "FCoEUniversalVersion").as("FCUniversalBIOSVersion"),
                        fcX86Bios = Fields(ADAPTER, "FCoEx86BIOSVersion").as("FCx86BIOSVersion"),
                        fcEfiBios = Fields(ADAPTER, "FCoEEFIVersion").as("FCEFIBIOSVersion"),
                        fcFcode = Fields(ADAPTER, "FCoEFCODEVersion").as("FCFCODEVersion");

inline constexpr View FirmwareHeader = {
    adapterName,
    portWwn,
    {FIRMWARE, "CurrentVersion", "KernelVersion"},
    Fields(FIRMWARE, "ServiceProcessorFWName").when(isOfFamilyE200),
    Fields(FIRMWARE, "ULPFWName").when(isOfFamilyE200),
    fcUniversalBios.when(isOfFamilyE200),
    fcX86Bios.when(isOfFamilyE200),
    fcEfiBios.when(isOfFamilyE200),
    fcFcode.when(isOfFamilyE200),
};
// The CSV document shows these fields below the titles of FirmwareHeader, although some titles do not match. This must
// stay so, because the texts of a report must not change.
inline constexpr View FcoeFirmwareRow = {
    adapterName,
    portWwn,
    firmwareVersion,
    operationalFirmwareName,
    {FIRMWARE, "ServiceProcessorFWName", "ULPFwVersion"},
};
inline constexpr View QuostinFirmwareHeader = {adapterName, portWwn, NIC_FIRMWARE, optionRomVersion};

inline constexpr View FcFirmware = {{FIRMWARE, "CurrentVersion", "KernelVersion"}};
inline constexpr View E200Firmware = {
    firmwareVersion,
    operationalFirmwareName,
    fcUniversalBios,
    fcX86Bios,
    fcEfiBios,
    fcFcode,
    {FIRMWARE, "ServiceProcessorFWName"},
    {FIRMWARE, "ULPFWName"},
    {FIRMWARE, "KernelVersion"},
};
inline constexpr View FcoeFirmware = {
    firmwareVersion.as("ActiveFirmwareVersionOnFlash"),
    operationalFirmwareName.as("ActiveFirmwareVersion"),
    Fields(FIRMWARE, "ServiceProcessorFWName").as("ServerProcessorFwName"),
    {FIRMWARE, "ServerProcessorFwVersion"},
    Fields(FIRMWARE, "ULPFWName").as("ULPFwName"),
    {FIRMWARE, "ULPFwVersion"},
};
inline constexpr View NicFirmware = {
    firmwareVersion.as("FlashFirmwareVersion"),
    operationalFirmwareName.as("ActiveFirmwareVersion"),
    bootVersion.as("BootBiosVersion"),
    optionRomVersion,
};
inline constexpr View IscsiFirmware = {
    operationalFirmwareName.as("ActiveFirmwareVersion"),
    firmwareVersion.as("FlashFirmwareVersion"),
    optionRomVersion.as("BootCodeVersion"),
    bootVersion.as("BootBiosVersion"),
};

// ---- Functions that read attributes. If a call fails, the fields keep their texts.

// Returns the model name for the type of an adapter, or nothing if the type is unknown.
std::optional<std::string> findAdapterTypeName(uint32_t adapterType);

// Reads the attributes of an adapter through its first port, or for a Quostin adapter, with both functions below.
// Returns RM_STATUS_ERROR_INVALID_ARG if the adapter has no ports.
RM_STATUS GetAdditionalHBAAttributes(sAdapter& adapter, _HOSTINFO& host);
RM_STATUS HBAINFO_GetHBAAttributes(const HBA_NAME& port, sAdapter& adapter, _HOSTINFO& host);
RM_STATUS HBAINFO_GetFCHBAAttributes(const HBA_NAME& port, sAdapter& adapter, _HOSTINFO& host);
// Reads the versions of the firmware and boot code of a port. If the firmware cannot be read, the report shows all
// versions of the adapter, which come from its first port.
void readFirmwareOfPort(_FCPORT& port, _HOSTINFO& host);
// Reads the attributes of the host, unless another port has already read them.
void HBAINFO_GetServerAttributes(const HBA_NAME& port, _HOSTINFO& host);
void HBAINFO_GetPortAttributes(_FCPORT& port, _HOSTINFO& host);

// Sets the MAC address of an iSCSI or NIC function from its attributes. It can differ from the address in the name of
// the function, because an administrator can change it.
void setMacAddressFromAttributes(Port& function, const AttributeValues& portAttributes);

}  // namespace report
