// Reads the PCI registers of a port. After the standard header of 64 bytes, there are five layouts: 1 to 3 for PCI-X, 4
// and 5 for PCI Express.
#pragma once

#include "RmDiag.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

struct PCI_DATA : Record {
    int32_t layoutType = 0;  // 0 if the registers have no known layout, or could not be read
};

template <int32_t first, int32_t last = first>
bool hasLayout(const Record& registers)
{
    const int32_t layout = registers.enclosing<PCI_DATA>().layoutType;
    return layout >= first && layout <= last;
}

// Describes a register by its offset and its size in bytes.
constexpr Field pciRegister(size_t offset, size_t size, const char* title, const char* xmlName = nullptr)
{
    constexpr const char* PATTERNS_BY_SIZE[] = {"", "%02X", "%04X", "", "%08X"};
    return {title, {offset, size}, {PATTERNS_BY_SIZE[size]}, xmlName};
}

// Describes a register of 4 bytes after the standard header. The first register after the header has index 0.
constexpr Field extension(size_t index, const char* title, const char* xmlName = nullptr)
{
    constexpr size_t HEADER_SIZE = 0x40;
    return pciRegister(HEADER_SIZE + index * sizeof(uint32_t), sizeof(uint32_t), title, xmlName);
}

inline constexpr Field PCI_HEADER[] = {
    pciRegister(0x00, 2, "Vendor ID", "VendorID"),
    pciRegister(0x02, 2, "Device ID", "DeviceID"),
    pciRegister(0x04, 2, "Command"),
    pciRegister(0x06, 2, "Status"),
    pciRegister(0x08, 1, "Revision"),
    pciRegister(0x09, 1, "Progif"),
    pciRegister(0x0A, 1, "Sub class", "SubClass"),
    pciRegister(0x0B, 1, "Base Class", "BaseClass"),
    pciRegister(0x0C, 1, "Cache line Size", "CacheSize"),
    pciRegister(0x0D, 1, "Latency Timer", "LatencyTimer"),
    pciRegister(0x0E, 1, "Header Type", "HeaderType"),
    pciRegister(0x0F, 1, "BIST"),
    pciRegister(0x10, 4, "Base Address 0", "BaseAddress0"),
    pciRegister(0x14, 4, "Base Address 1", "BaseAddress1"),
    pciRegister(0x18, 4, "Base Address 2", "BaseAddress2"),
    pciRegister(0x1C, 4, "Base Address 3", "BaseAddress3"),
    pciRegister(0x20, 4, "Base Address 4", "BaseAddress4"),
    pciRegister(0x24, 4, "Base Address 5", "BaseAddress5"),
    pciRegister(0x28, 4, "CIS"),
    pciRegister(0x2C, 2, "Sub Vendor ID", "SubVendID"),
    pciRegister(0x2E, 2, "Sub System ID", "SubSystID"),
    pciRegister(0x30, 4, "ROM Base Address", "BaseAddress"),
    pciRegister(0x34, 1, "Capabilities Ptr", "CapabilitiesPtr"),
    pciRegister(0x3C, 1, "Interrupt Line", "InterruptLine"),
    pciRegister(0x3D, 1, "Interrupt Pin", "InterruptPin"),
    pciRegister(0x3E, 1, "Minimum Grant", "MinGrant"),
    pciRegister(0x3F, 1, "Maximum Latency", "MaxLatency"),
};

inline constexpr Field PCI_X[] = {
    extension(0, "Feature Enable", "FeatureEnable"),
    extension(1, "PCI-X Command/Nxt/ID", "CommandX"),
    extension(2, "PCI-X Status", "StatusX"),
    extension(3, "ECC Control and Status", "ECCControlStatus"),
    extension(4, "ECC First Address", "ECCFirstAddress"),
    extension(5, "ECC Second Address", "ECCSecondAddress"),
    extension(6, "ECC Attributes", "ECCAttributes"),
};

inline constexpr Field PCI_X_OLDER[] = {
    extension(7, "Power Mgmt Caps/Nxt/ID", "PowerManagementCaps"),
    extension(8, "Power Mgmt Ctl/Status", "PowerManagementCtlStatus"),
    extension(9, "MSI Ctrl/Nxt/ID", "MSIControl"),
    extension(10, "MSI Lo Address", "MSILoAddress"),
    extension(11, "MSI Hi Address", "MSIHiAddress"),
};

inline constexpr Field PCI_X_NEWER[] = {
    extension(7, "Power Mgmt Caps/Nxt/Id", "PowerManagementCaps"),
    extension(8, "Power Mgmt Ctl/Status", "PowerManagementCtlStatus"),
    extension(9, "MSI Ctrl/Nxt/ID", "MSICtrl"),
    extension(10, "MSI Lo Address", "MSILoAddress"),
    extension(11, "MSI Hi Address", "MSIHiAddress"),
    extension(12, "MSI Data", "MSIData"),
    extension(13, "VPD Address/Nxt/ID", "VPDAddress"),
    extension(14, "VPD Data", "VPDData"),
    extension(15, "CompactPCI HotSwap Ctl/Status", "CompactPCIHotswapCtlStatus"),
};

inline constexpr Field EXPRESS_OLDER[] = {
    extension(0, "Feature Enable", "FeatureEnable"),    extension(1, "PCIE Cap/Nxt/ID", "Unused44"),
    extension(2, "PCIE Device Cap Reg", "Unused48"),    extension(3, "PCIE Device Stat/Ctl", "Unused4C"),
    extension(4, "PCIE Link Capabilities", "Unused50"), extension(5, "PCIE Link Stat/Ctl", "Unused54"),
    extension(6, "Power Mgmt Caps/Nxt/Id", "PMCAP"),    extension(7, "Power Mgmt Ctl/Status", "PMCSR"),
    extension(8, "MSI Ctrl/Nxt/ID", "MSIControl"),      extension(9, "MSI Lo Address", "MSILO"),
    extension(10, "MSI Hi Address", "MSIHI"),           extension(11, "MSI Data", "MSIDATA"),
    extension(12, "VPD Address/Nxt/ID", "MSIMASK"),     extension(13, "VPD Data", "MSIPEND"),
};

inline constexpr Field EXPRESS_NEWER[] = {
    extension(12, "MSIMASK"),
    extension(13, "MSIPEND"),
    extension(14, "MSIXCTL"),
    extension(15, "MSIXTBLOFF"),
    extension(16, "MSIXPBAOFF"),
    extension(17, "VPD Address/Nxt/Id", "VPDADD"),
    extension(18, "VPD Data", "VPData"),
    extension(21, "PCIE Cap/Nxt/ID", "PCIECap"),
    extension(22, "PCIE Device Cap Reg", "PCIEDeviceCapReg"),
    extension(23, "PCIE Device Stat/Ctl", "PCIEDeviceStatusCtl"),
    extension(24, "PCIE Link Capabilities", "PCIELinkCap"),
    extension(25, "PCIE Link Status/Ctl", "PCIELinkStatusCtl"),
    extension(26, "SlotCapReg"),
    extension(27, "SlotStatusCtlReg"),
    extension(28, "RootCapCtlReg"),
    extension(29, "RootStatusReg"),
    extension(30, "DeviceCap2Reg"),
    extension(31, "DeviceStatusCtl2Reg"),
    extension(32, "LinkCap2Reg"),
    extension(33, "LinkStatus2Ctl2Reg"),
    extension(34, "SlotCap2Reg"),
    extension(35, "SlotStatusCtl2Reg"),
};

inline constexpr Field EXPRESS_ERRORS[] = {
    extension(48, "Enhanced Cap Hdr AER", "EnhancedCapHdrAER"),
    extension(49, "Uncorrectable Err Status", "UncorrectableErrStat"),
    extension(50, "Uncorrectable Err Mask", "UncorrectableErrMask"),
    extension(51, "Uncorrectable Err Severity", "UncorrectableErrSeverity"),
    extension(52, "Correctable Err Stat", "CorrectableErrStat"),
    extension(53, "Correctable Err Mask", "CorrectableErrMask"),
    extension(54, "Adv Err Cap Ctl", "AdvErrCapCtl"),
    extension(55, "Header Log 0x0", "HeaderLog0x0"),
    extension(56, "Header Log 0x4", "HeaderLog0x4"),
    extension(57, "Header Log 0x8", "HeaderLog0x8"),
    extension(58, "Header Log 0xC", "HeaderLog0xC"),
    extension(59, "Enhanced Cap Hdr PBUDG", "EnhancedCapHdrPBUDG"),
    extension(60, "Data Select Register", "DataSelectReg"),
    extension(61, "Data Register", "DataReg"),
    extension(62, "Power Budget", "PowerBudget"),
};

inline constexpr View PciRegisters = {
    PCI_HEADER,
    Fields(PCI_X).when(hasLayout<1, 3>),
    Fields(PCI_X_OLDER, "Power Mgmt Caps/Nxt/ID", "MSI Lo Address").when(hasLayout<1, 2>),
    Fields(PCI_X_OLDER, "MSI Hi Address").when(hasLayout<2>),
    Fields(PCI_X_NEWER).when(hasLayout<3>),
    Fields(EXPRESS_OLDER).when(hasLayout<4>),
    Fields(EXPRESS_OLDER, "Feature Enable").when(hasLayout<5>),
    Fields(EXPRESS_OLDER, "Power Mgmt Caps/Nxt/Id", "MSI Data").when(hasLayout<5>),
    Fields(EXPRESS_NEWER).when(hasLayout<5>),
    Fields(EXPRESS_ERRORS).when(hasLayout<4, 5>),
};

void HBAINFO_GetPciData(Port& port, _HOSTINFO& host);

}  // namespace report
