#include "rmapi/cna/model/CnaFunction.h"

#include "rmapi/adapters/boards/Families.h"
#include "rmapi/cna/LocalCnaFcoeFuncs.h"
#include "rmapi/cna/iscsi/MalInitiator.h"
#include "rmapi/cna/iscsi/MalNetwork.h"
#include "rmapi/cna/mal/MalActions.h"
#include "rmapi/cna/mal/MalController.h"
#include "rmapi/cna/model/CnaPort.h"

// ---- NIC and iSCSI functions

void CnaFunction::CopyPciDriverAndVnicFrom(const MAL_PciGroup& pci, const uint8_t* pciConfig,
                                           const MAL_DriverGroup& driver, const MAL_VnicGroup& vnic)
{
    constexpr size_t REVISION_OFFSET = 8;  // in the PCI configuration space
    m_VendorId = uint16_t(pci.VendorID);
    m_DevId = uint16_t(pci.DeviceID);
    m_SubVendorId = uint16_t(pci.SubsysVendorID);
    m_SubDeviceId = uint16_t(pci.SubsysDeviceID);
    m_RevisionId = pciConfig[REVISION_OFFSET];
    m_PciBus = pci.BusNumber;
    m_PciDevice = uint16_t(pci.DeviceNumber);
    // m_PciFunc also contains the device number. So each function of a PCI bus has a different m_PciFunc.
    m_PciFunc = uint16_t(pci.DeviceNumber * PCI_FUNCTIONS_PER_DEVICE + pci.FunctionNumber);

    m_DriverName = copyFieldText(driver.DriverName);
    m_DriverVersion = copyFieldText(driver.DriverVersion);

    m_vNIC_Enabled = uint32_t(vnic.vNICEnabled);
    m_vNIC_Name = copyFieldText(vnic.vNICName);
    m_OuterVLANID = uint32_t(vnic.OuterVLANID);
    m_MinBandwidth = uint32_t(vnic.MinBandwidth);
    m_MaxBandwidth = uint32_t(vnic.MaxBandwidth);
}

// A function has a permanent address, which is also its name, and a current address. If one of them is missing, the
// other one takes its place.
void CnaFunction::CopyMacAddressesFrom(const uint8_t (&current)[6], const uint8_t (&permanent)[6])
{
    m_HbaName = convertMacToHbaName(Convert::isValidMACAddress(permanent) ? permanent : current);
    m_CurrentMAC = convertMacToHbaName(Convert::isValidMACAddress(current) ? current : permanent);
    m_PermanentMACAddress = Convert::MACtoString(m_HbaName.wwn);
    m_MACAddress = Convert::MACtoString(m_CurrentMAC.wwn);
}

RM_STATUS CnaFunction::ReadPciConfigSpace(const char* kind, uint8_t* registers, uint32_t size)
{
    if (!registers)
        return RM_STATUS_ERROR;
    if (size < MAL_PCI_CONFIG_BYTES || size > sizeof(PcieConfigRecord) || size % sizeof(uint32_t))
        return RM_STATUS_ERROR_INVALID_ARG;
    const std::string action = joinAsText("Dump", kind, "PCIConfigRegion");
    const RM_STATUS status = MAL_Dump_PciConfigRegion(GetHandle(), action.c_str(), registers);
    if (status != RM_STATUS_OK)
        logEntry(m_pLog, "[", kind, "::ReadPCIRegisters] ", action, " failed. rmStatus=", status);
    return status;
}

RM_STATUS CnaFunction::ReadLinkStatus(RM_STATUS (*read)(int32_t function, char* link))
{
    char link[MAL_TEXT_SIZE] = "";
    if (const RM_STATUS failed = read(GetHandle(), link))
        return failed;
    const auto lock = lockFields(m_pAdapter);
    m_LogicalLinkStatus = parseLinkStatus(link);
    return RM_STATUS_OK;
}

// ---- NIC

NIC::NIC(int tag, HBAFeatureLogFile* log) : m_PhysicalTag(tag)
{
    m_pLog = log;
}

NIC::~NIC() = default;

CnaFunctionKind NIC::GetCNAType() const
{
    return copyUnderLock(m_pAdapter, m_RoCEEnabled) == 1 ? CNA_ROCE : CNA_NIC;
}

RM_STATUS NIC::ReadPCIRegisters(uint8_t* registers, uint32_t size)
{
    return ReadPciConfigSpace("NIC", registers, size);
}

// Erases the settings of the NIC function at the next reboot.
RM_STATUS NIC::EraseConfig()
{
    return scheduleConfigEraseAtReboot(m_PhysicalTag, "EraseNICConfiguration");
}

// Reads again whether the NIC function has a link.
RM_STATUS NIC::UpdateLogicalLinkStatus()
{
    return ReadLinkStatus(MAL_GetLogicalLinkStatus);
}

// ---- iSCSI

iSCSI::iSCSI(int tag, HBAFeatureLogFile* log) : m_PhysicalTag(tag)
{
    m_pLog = log;
}

void iSCSI::ReadIscsiFunctionProperties()
{
    MAL_IscsiPhysicalProperties properties{};
    if (const RM_STATUS failed = MAL_GetiSCSIPhysicalProperties(m_PhysicalTag, &properties)) {
        logEntry(m_pLog, "[GetiSCSIProps]MAL_GetiSCSIPhysicalProperties returned status= ", failed,
                 " .phys tag= ", m_PhysicalTag);
        return;
    }
    const auto lock = lockFields(m_pAdapter);
    CopyPciDriverAndVnicFrom(properties.pci, properties.pciConfig, properties.driver, properties.vnic);
    m_LDTO = uint32_t(properties.LDTO);
    m_DefaultETO = uint32_t(properties.DefaultETO);
    m_PortNumber = uint32_t(properties.PortNumber);
    m_MaxCDBLength = uint32_t(properties.MaxCDBLength);
    m_iSCSIBIOSEnable = uint32_t(properties.iSCSIBIOSEnable);
}

// Converts a speed to a value of the attribute PortSupportedSpeed, which has a bit for each speed (see RmAttributes.h).
static uint32_t getSpeedCode(std::string_view speed)
{
    constexpr std::pair<std::string_view, uint32_t> CODES[] = {{"1Gb", 1},  {"2Gb", 2},   {"10Gb", 4},  {"4Gb", 8},
                                                               {"8Gb", 16}, {"16Gb", 32}, {"20Gb", 128}};
    for (const auto& [text, code] : CODES)
        if (speed == text)
            return code;
    return 0;
}

void iSCSI::CopyNicConfigFrom(const MAL_NicConfigGroup& config)
{
    const auto lock = lockFields(m_pAdapter);
    CopyMacAddressesFrom(config.MACAddress, config.PermanentMACAddress);
    m_PortSpeedText = formatLinkSpeed(copyFieldText(config.PortSpeed)).value_or(MAL_NOT_AVAILABLE);
    m_PortMaxSpeed = getSpeedCode(copyFieldText(config.PortMaxSpeed));
    // The maximum speed of a port never changes. So if it cannot be read, its old text remains valid.
    m_PortMaxSpeedText = formatLinkSpeed(copyFieldText(config.PortMaxSpeed)).value_or(m_PortMaxSpeedText);
    m_MaxMTUSize = uint32_t(config.MaxMTUSize);
    m_ActivePort = uint32_t(config.ActivePort);
    m_LogicalLinkStatus = parseLinkStatus(copyFieldText(config.LogicalLinkStatus));
}

// Reads the properties of the function into the members of this object. The parameter is not used.
RM_STATUS iSCSI::GetProps(bool)
{
    ReadIscsiFunctionProperties();
    MAL_NicConfigGroup config{};
    if (const RM_STATUS failed = MAL_GetiSCSINicConfigProperties(m_PhysicalTag, &config)) {
        logEntry(m_pLog, "[GetiSCSIProps]MAL_GetiSCSINicConfigProperties returned status= ", failed,
                 " .phys tag= ", m_PhysicalTag);
        return failed;
    }
    CopyNicConfigFrom(config);
    return RM_STATUS_OK;
}

RM_STATUS iSCSI::ReadPCIRegisters(uint8_t* registers, uint32_t size)
{
    return ReadPciConfigSpace("iSCSI", registers, size);
}

RM_STATUS iSCSI::EraseConfig()
{
    constexpr uint8_t NO_PARAMETER = 0xFF;
    constexpr int32_t NOT_ERASED = 41;  // the service records this code if it has not erased the settings
    const RM_STATUS status = MAL_EraseConfig(m_PhysicalTag, "EraseConfiguration", NO_PARAMETER);
    // The service can return "will be erased at the next reboot", although it has recorded a failure.
    if (status != RM_STATUS_OK && readMalLastStatus().hasCode(NOT_ERASED))
        return RM_STATUS_ERROR_MAL;
    return status;
}

// Reads again whether the iSCSI function has a link.
RM_STATUS iSCSI::UpdateLogicalLinkStatus()
{
    return ReadLinkStatus(MAL_GetiSCSILogicalLinkStatus);
}

// ---- FCoE

FCoE::FCoE(HBA_NAME wwpn, HBAFeatureLogFile* log)
{
    m_HbaName = wwpn;
    m_pLog = log;
}

// Reads the state of the port into the member m_FCoEPortState of the CnaPort. The parameter is not used.
RM_STATUS FCoE::GetProps(bool)
{
    HBA_PORTATTRIBUTES attributes{};
    if (const RM_STATUS failed = RIZ_CNA_FCOE_GetPortAttributes(m_HbaName, &attributes)) {
        logEntry(m_pLog, "GetFCoEProps failed. Error= ", failed, "\n .WWPN= 0x", Convert::toString(&m_HbaName));
        return failed;
    }
    if (!m_pPort)
        return RM_STATUS_ERROR;
    const auto lock = lockFields(m_pAdapter);
    m_pPort->m_FCoEPortState = attributes.PortState;
    return RM_STATUS_OK;
}
