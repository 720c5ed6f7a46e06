// The PCI functions of a converged adapter. The CnaAdapter creates them and owns them. The lock of the CnaAdapter also
// guards the members of its functions (see CnaFields.h).
#pragma once

#include <array>
#include <vector>

#include "rmapi/cna/mal/MalFunction.h"
#include "rmapi/cna/model/CnaFields.h"
#include "rmapi/cna/model/CnaMgmt.h"

struct MAL_NicConfigGroup;

constexpr uint16_t PCI_FUNCTIONS_PER_DEVICE = 8;

class CnaFunction {
public:
    CnaFunction() = default;
    virtual ~CnaFunction() = default;
    CnaFunction(const CnaFunction&) = delete;
    CnaFunction& operator=(const CnaFunction&) = delete;

    // Reads the properties from the management service into the members of this object. Properties that cannot be read
    // keep their values.
    virtual RM_STATUS GetProps(bool unused) = 0;
    virtual CnaFunctionKind GetCNAType() const = 0;
    virtual int32_t GetHandle() const = 0;  // returns the tag of the function in the management service
    // Reads the 256 bytes of the PCI configuration space. `size` is the buffer size. Returns
    // RM_STATUS_ERROR_INVALID_ARG if `size` is below 256, above 316 (the size of a PcieConfigRecord), or not a multiple
    // of 4.
    virtual RM_STATUS ReadPCIRegisters(uint8_t* registers, uint32_t size) = 0;
    virtual RM_STATUS EraseConfig() = 0;
    virtual RM_STATUS UpdateLogicalLinkStatus() = 0;

    HBA_NAME Name() const { return copyUnderLock(m_pAdapter, m_HbaName); }
    uint16_t DeviceId() const { return copyUnderLock(m_pAdapter, m_DevId); }

    uint32_t m_InstanceNumber = CNA_UNKNOWN;
    uint32_t m_PortNumber = CNA_UNKNOWN;
    uint32_t m_PortName = CNA_UNKNOWN;
    std::string m_DriverName;
    std::string m_DriverVersion;
    std::string m_PermanentMACAddress;
    uint32_t m_LogicalLinkStatus = 0;  // CnaLinkStatus
    std::string m_MACAddress;
    HBA_NAME m_HbaName{};  // the name of the function: its permanent MAC address, or the WWPN of an FCoE function
    uint32_t m_MaxMTUSize = 8342;
    uint16_t m_DevId = 0;
    uint16_t m_VendorId = 0;
    uint16_t m_SubVendorId = 0;
    uint16_t m_SubDeviceId = 0;
    uint8_t m_RevisionId = 0;
    uint32_t m_PciBus = 0;
    uint16_t m_PciDevice = 0;
    uint16_t m_PciFunc = 0;  // PCI device number * 8 + PCI function number
    std::string m_SerialNumber;
    CnaPort* m_pPort = nullptr;
    CnaAdapter* m_pAdapter = nullptr;
    HBAFeatureLogFile* m_pLog = nullptr;
    time_t m_LastRefreshTime = 0;  // guarded by CRizCNAMgmt::m_Lock
    bool m_bNoRefresh = false;
    uint32_t m_vNIC_Enabled = 0;
    std::string m_vNIC_Name;
    uint32_t m_OuterVLANID = 0;
    uint32_t m_MinBandwidth = 0;  // the minimum bandwidth of the vNIC, in units of 10 Mbit/s
    uint32_t m_MaxBandwidth = 0;  // the maximum bandwidth of the vNIC, in units of 10 Mbit/s
    HBA_NAME m_CurrentMAC{};

protected:
    // The next two methods store properties that both NIC and iSCSI functions have. The caller must hold the lock of
    // the adapter (see lockFields()).
    void CopyPciDriverAndVnicFrom(const MAL_PciGroup& pci, const uint8_t* pciConfig, const MAL_DriverGroup& driver,
                                  const MAL_VnicGroup& vnic);
    // If one of the two addresses is not valid, uses the other address for both.
    void CopyMacAddressesFrom(const uint8_t (&current)[6], const uint8_t (&permanent)[6]);

    RM_STATUS ReadPciConfigSpace(const char* kind, uint8_t* registers, uint32_t size);
    RM_STATUS ReadLinkStatus(RM_STATUS (*read)(int32_t function, char* link));
};

class NIC : public CnaFunction {
public:
    NIC(int tag, HBAFeatureLogFile* log);
    ~NIC() override;

    RM_STATUS GetProps(bool) override;
    CnaFunctionKind GetCNAType() const override;
    int32_t GetHandle() const override { return m_PhysicalTag; }
    RM_STATUS ReadPCIRegisters(uint8_t* registers, uint32_t size) override;
    RM_STATUS EraseConfig() override;
    RM_STATUS UpdateLogicalLinkStatus() override;

    const int32_t m_PhysicalTag;
    std::string m_IfName;
    std::string m_PortSpeedText = MAL_NOT_AVAILABLE;
    uint32_t m_MinBitsPerSec = 0;  // in units of 100 Mbit/s
    uint32_t m_MaxBitsPerSec = 0;  // in units of 100 Mbit/s
    uint32_t m_CurrentMTUSize = 1500;
    uint32_t m_VirtualBoardNum = FIRST_CNA_BOARD;
    std::array<std::string, 12> m_NicTexts;  // CnaAttributes.cpp lists the attribute for each index
    uint32_t m_SRIOVEnable = 0;              // MalState
    std::string m_AvailNetBootTypes;
    std::string m_NetworkBootType;
    uint32_t m_NetworkBootState = 1;
    uint32_t m_VEPAState = 0;
    uint32_t m_RoCEEnabled = 0;
};

// An initiator of an iSCSI function.
struct iSCSILogicalHBA {
    uint32_t m_LogicalTag = 0;
    uint32_t m_InstanceNumber = CNA_UNKNOWN;
    HBA_NAME m_HbaName{};  // the name of the initiator: the MAC address of the function, and then the instance number
    uint32_t m_VirtualBoardNum = FIRST_CNA_BOARD;
};

class iSCSI : public CnaFunction {
public:
    iSCSI(int tag, HBAFeatureLogFile* log);

    RM_STATUS GetProps(bool) override;
    CnaFunctionKind GetCNAType() const override { return CNA_ISCSI; }
    int32_t GetHandle() const override { return m_PhysicalTag; }
    RM_STATUS ReadPCIRegisters(uint8_t* registers, uint32_t size) override;
    RM_STATUS EraseConfig() override;
    RM_STATUS UpdateLogicalLinkStatus() override;
    virtual std::string getMACAddress() const { return copyUnderLock(m_pAdapter, m_MACAddress); }

    uint32_t m_PortSpeed = 0;
    uint32_t m_PortMaxSpeed = 0;  // a code that getSpeedCode() returns (see CnaFunction.cpp)
    uint32_t m_LDTO = 0;
    uint32_t m_DefaultETO = 90;
    uint32_t m_MaxCDBLength = 16;
    uint32_t m_ActivePort = 0;
    uint32_t m_iSCSIBIOSEnable = 1;
    const int32_t m_PhysicalTag;
    std::string m_PortSpeedText = MAL_NOT_AVAILABLE;
    std::string m_PortMaxSpeedText = "10 Gbit/sec";
    std::vector<iSCSILogicalHBA> m_LogicalHBAs;

private:
    void ReadIscsiFunctionProperties();
    void CopyNicConfigFrom(const MAL_NicConfigGroup& config);
};

// A PCI function that carries FCoE. The inventory also contains an HbaPort object for this function.
class FCoE : public CnaFunction {
public:
    FCoE(HBA_NAME wwpn, HBAFeatureLogFile* log);

    // Acquires the semaphore of the HbaPort, so the caller must not hold this semaphore.
    RM_STATUS GetProps(bool) override;
    CnaFunctionKind GetCNAType() const override { return CNA_FCOE; }
    int32_t GetHandle() const override { return m_PortTag; }
    RM_STATUS ReadPCIRegisters(uint8_t*, uint32_t) override { return RM_STATUS_ERROR_NOT_SUPPORTED; }
    RM_STATUS EraseConfig() override { return RM_STATUS_ERROR_NOT_SUPPORTED; }
    RM_STATUS UpdateLogicalLinkStatus() override { return GetProps(/* unused */ true); }

    int32_t m_PortTag = 0;
    int32_t m_BoardNum = -1;
};
