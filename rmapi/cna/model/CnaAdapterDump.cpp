// Writes a converged adapter with its ports and functions to the log. All numbers are hexadecimal, even those without
// "0x".
#include "rmapi/cna/model/CnaAdapter.h"

// Converts all parts into text, and joins them. Numbers become hexadecimal.
template <typename... Parts>
static std::string joinWithHexNumbers(const Parts&... parts)
{
    return joinAsText(std::hex, parts...);
}

// clang-format off
static std::string formatAdapterProperties(const CnaAdapter& adapter)
{
    return joinWithHexNumbers(
        "Manufacturer    : ", adapter.m_Manufacturer,
        "\nModelNumber     : ", adapter.m_ModelNumber,
        "\nDescription     : ", adapter.m_Description,
        "\nSerialNumber    : ", adapter.m_SerialNumber,
        "\nBaseMACAddr     : ", adapter.m_BaseMACAddr,
        "\nActiveFWVersion : ", adapter.m_ActiveFWVersion,
        "\nFWVersionOnFlash: ", adapter.m_FWVersionOnFlash,
        "\nBIOSVersion     : ", adapter.m_BIOSVersion,
        "\nBootCodeVersion : ", adapter.m_BootCodeVersion,
        "\nFirmwareStatus  : ", adapter.m_FirmwareStatus,
        "\nCapabilities    : ", adapter.m_Capabilities,
        "\nRizSerialNumber : ", adapter.m_VendorSerialNumber,
        "\nOEMSerialNumber : ", adapter.m_OEMSerialNumber,
        "\nPersonalityManagementWord : ", adapter.m_PersonalityWord, "\n");
}

static std::string formatNameMacAddressAndPort(const CnaFunction& function, const char* nameLabel)
{
    return joinWithHexNumbers(
        "  Phys. HBA Tag  : 0x", function.GetHandle(),
        "\n  MAC Address    : ", function.m_MACAddress,
        "\n", nameLabel, Convert::toString(&function.m_HbaName),
        "\n  InstanceNumber : ", function.m_InstanceNumber,
        "\n  Port Number    : ", function.m_PortNumber,
        "\n  Port Name (*)  : ", function.m_PortName);  // the asterisk has no meaning
}

static std::string formatDriverNameAndVersion(const CnaFunction& function)
{
    return joinAsText(
        "\n  Driver Name    : ", function.m_DriverName,
        "\n  Driver Version : ", function.m_DriverVersion);
}

static std::string formatPciIds(const CnaFunction& function)
{
    return joinWithHexNumbers(
        "\n  Device ID      : 0x", function.m_DevId,
        "\n  Sub Device ID  : 0x", function.m_SubDeviceId,
        "\n  Vendor ID      : 0x", function.m_VendorId,
        "\n  Sub Vendor ID  : 0x", function.m_SubVendorId);
}

static std::string formatIscsiFunction(const iSCSI& function)
{
    return joinWithHexNumbers(
        formatNameMacAddressAndPort(function, "  HBA Name(Base) : "),
        "\n  PortSpeed      : ", function.m_PortSpeed,
        "\n  PortMaxSpeed   : ", function.m_PortMaxSpeed,
        "\n  MaxMTUSize     : ", function.m_MaxMTUSize,
        "\n  LogicalLinkStatus : ", function.m_LogicalLinkStatus,
        "\n  LDTO           : ", function.m_LDTO,
        "\n  DefaultETO     : ", function.m_DefaultETO,
        "\n  MaxCDBLength   : ", function.m_MaxCDBLength,
        formatDriverNameAndVersion(function), formatPciIds(function),
        "\n  Bus            : ", function.m_PciBus,
        " ,Device: ", function.m_PciDevice,
        " ,Function: ", function.m_PciFunc,
        "\n  SerialNumber   : ", function.m_SerialNumber,
        "\n  ActivePort      : ", function.m_ActivePort,
        "\n  iSCSIBIOSEnable : ", function.m_iSCSIBIOSEnable,
        "\n  PortSpeed(string)   : ", function.m_PortSpeedText,
        "\n  PortMaxSpeed(string): ", function.m_PortMaxSpeedText,
        "\n  PermanentMACAddress : ", function.m_PermanentMACAddress, "\n");
}

static std::string formatInitiator(const iSCSILogicalHBA& logical)
{
    return joinWithHexNumbers(
        "    Log.  HBA Tag  : 0x", logical.m_LogicalTag,
        "\n    InstanceNumber : ", logical.m_InstanceNumber,
        "\n    Virtual Board #: 0x", logical.m_VirtualBoardNum,
        "\n    HBA Name(Log)  : ", Convert::toString(&logical.m_HbaName), "\n");
}

static std::string formatNic(const NIC& function)
{
    return joinWithHexNumbers(
        formatNameMacAddressAndPort(function, "  HBA Name       : "),
        "\n  MaxMTUSize     : ", function.m_MaxMTUSize,
        "\n  Current MTUSize: ", function.m_CurrentMTUSize,
        formatDriverNameAndVersion(function),
        "\n  IfName         : ", function.m_IfName,
        "\n  MinBitsPerSec. : ", function.m_MinBitsPerSec,
        "\n  MaxBitsPerSec. : ", function.m_MaxBitsPerSec,
        "\n  Virtual Board #: 0x", function.m_VirtualBoardNum,
        formatPciIds(function),
        "\n  Bus            : ", function.m_PciBus,
        "  Device         : ", function.m_PciDevice,
        "  Function       : ", function.m_PciFunc,
        "\n  SerialNumber   : ", function.m_SerialNumber,
        "\n  AvailNetBootTypes : ", function.m_AvailNetBootTypes,
        "\n  NetworkBootType : ", function.m_NetworkBootType,
        "\n  NetworkBootState : ", function.m_NetworkBootState,
        "\n  SRIOVEnable    : ", function.m_SRIOVEnable,
        "\n  VEPAState      : ", function.m_VEPAState,
        "\n  PermanentMACAddress: ", function.m_PermanentMACAddress,
        "\n  LogicalLinkStatus  : ", function.m_LogicalLinkStatus,
        "\n  vNIC_Enabled   : ", function.m_vNIC_Enabled,
        "\n  m_vNIC_Name    : ", function.m_vNIC_Name, "\n");
}

static std::string formatPort(const CnaPort& port)
{
    return joinWithHexNumbers(
        "  Port Tag       : 0x", port.m_PortTag,
        "\n  FCoEWWPN  : ", Convert::toString(&port.m_FCoEWWPN),
        "\n  InstanceNumber : ", port.m_InstanceNumber,
        "\n  (Riz) Board #  : ", port.m_BoardNum,
        "\n  SerialNumber   : ", port.m_SerialNumber,
        "\n  PortNumber     : ", port.m_PortNumber,
        "\n  PortName       : ", port.m_PortNameText,
        "\n  InterfaceType  : ", port.m_InterfaceType,
        "\n  PortState      : ", port.m_PortState,
        "\n  BeaconState    : ", port.m_BeaconState,
        "\n  PhysicalLinkStatus : ", port.m_PhysicalLinkStatus, "\n");
}
// clang-format on

// Does not format the FCoE functions, because CRizCNAMgmt::WriteDebug() writes them to another part of the log.
static std::vector<std::string> formatAdapterForLog(const CnaAdapter& adapter)
{
    const auto lock = lockFields(&adapter);
    std::vector<std::string> entries = {"Bandcore tag    : 0x" + formatHexNumber(adapter.m_AdapterTag),
                                        formatAdapterProperties(adapter)};
    for (const auto& function : adapter.m_iSCSIs) {
        entries.insert(entries.end(), {"Port type: iSCSI ", formatIscsiFunction(*function)});
        for (const iSCSILogicalHBA& logical : function->m_LogicalHBAs)
            entries.push_back(formatInitiator(logical));
    }
    for (const auto& function : adapter.m_NICs)
        entries.insert(entries.end(), {"Port type: NIC", formatNic(*function)});
    for (const auto& port : adapter.m_Ports)
        entries.insert(entries.end(), {"Port type: PortDiscoveryAndConfiguration", formatPort(*port)});
    return entries;
}

// Writes the properties of the adapter, its ports and its functions to the log m_pLog. The parameter is not used.
void CnaAdapter::WriteDebug(HBAFeatureLogFile*)
{
    if (!m_pLog)
        return;
    for (const std::string& entry : formatAdapterForLog(*this))
        m_pLog->entry(entry);
}
