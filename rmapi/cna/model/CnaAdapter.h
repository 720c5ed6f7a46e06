// A controller of a converged adapter. It owns its ports and functions.
#pragma once

#include "rmapi/cna/model/CnaFunction.h"
#include "rmapi/cna/model/CnaPort.h"
#include "rmapi/cna/model/EventLog.h"

struct MAL_ControllerProperties;

struct ByPortName {
    bool operator()(const std::unique_ptr<CnaPort>& a, const std::unique_ptr<CnaPort>& b) const
    {
        return a->m_PortName < b->m_PortName;
    }
};
using CnaPortList = std::multiset<std::unique_ptr<CnaPort>, ByPortName>;

// Indexes in CnaAdapter::m_VersionTexts.
enum CnaVersionText : size_t {
    VERSION_TEXT_IPL_FILE_NAME,
    VERSION_TEXT_NCSI,
    VERSION_TEXT_FCOE_UNIVERSAL,
    VERSION_TEXT_FCOE_X86_BIOS,
    VERSION_TEXT_FCOE_EFI,
    VERSION_TEXT_FCOE_FCODE,
    VERSION_TEXT_UEFI_BIOS,
    VERSION_TEXT_UEFI_NIC,
    VERSION_TEXT_UEFI_FCODE,
    VERSION_TEXT_UEFI_ISCSI,
    VERSION_TEXT_PHY_CONFIGURATION,
    VERSION_TEXT_PHY_FIRMWARE,
    VERSION_TEXT_PXE_BIOS,
    VERSION_TEXT_COUNT,
};

class CnaAdapter : public AdapterBase {
public:
    CnaAdapter(int tag, HBAFeatureLogFile* log, CRizCNAMgmt* manager);
    int GetAdapterType() const override { return 1; }

    // Creates the ports and PCI functions of this adapter, and adds the PCI functions to the maps of the CRizCNAMgmt.
    // Call Init() once, before other threads use the adapter. `nextBoard` is the next free board number. Each NIC
    // function and each iSCSI initiator increases it by 1.
    //
    // Init() calls all other Init… functions, even if one of them fails.
    virtual void Init(int* nextBoard);
    virtual void InitNICMgmt(int* nextBoard);    // creates the NIC functions
    virtual void InitiSCSIMgmt(int* nextBoard);  // creates the iSCSI functions and their initiators
    virtual void InitFCoEMgmt();                 // creates the FCoE functions
    virtual void InitPhysicalPortMgmt();         // creates the ports

    virtual int32_t GetHandle() const { return m_AdapterTag; }
    // Reads the properties from the management service. Does nothing if they were last read less than 3 seconds ago.
    // Returns RM_STATUS_ERROR if the controller is dead.
    virtual RM_STATUS GetProps();
    virtual CnaPortList* GetPortList() { return &m_Ports; }
    virtual EventLog* GetEventLogObject() { return &m_EventLog; }
    virtual void WriteDebug(HBAFeatureLogFile* unused);
    virtual RM_STATUS GetAdapterPersonalityInfo(RM_PersonalityInfo* info);
    virtual RM_STATUS ChangeAdapterPersonality(const char* name);
    virtual RM_STATUS GetVNTagState(uint32_t* state);
    virtual RM_STATUS SetVNTagState(uint32_t) { return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED; }
    virtual RM_STATUS EraseConfig();
    virtual bool isLoopbackSupported() const { return m_bLoopbackSupported; }

    bool IsSecondGeneration() const { return copyUnderLock(this, m_Generation).starts_with('2'); }
    bool IsAfterSecondGeneration() const
    {
        return uint32_t(Convert::StringToInt32(copyUnderLock(this, m_Generation))) > 2;
    }

    const int32_t m_AdapterTag;
    CnaPortList m_Ports;
    std::vector<std::unique_ptr<FCoE>> m_FCoEs;
    std::vector<std::unique_ptr<NIC>> m_NICs;
    std::vector<std::unique_ptr<iSCSI>> m_iSCSIs;
    std::string m_ActiveFWVersion;
    std::string m_FWVersionOnFlash;
    std::string m_BIOSVersion;
    std::string m_BootCodeVersion;
    uint32_t m_FirmwareStatus = 0;
    std::string m_Manufacturer;
    std::string m_ModelNumber;
    std::string m_Description;
    std::string m_BaseMACAddr;
    std::array<uint8_t, 6> m_BaseMAC{};  // the lowest MAC address of the NIC functions
    std::string m_Capabilities;
    std::array<std::string, VERSION_TEXT_COUNT> m_VersionTexts;  // index: CnaVersionText
    bool m_bDirezov = false;
    bool m_bMorvane = false;
    bool m_bLoopbackSupported = false;
    std::string m_VendorSerialNumber;
    std::string m_OEMSerialNumber;
    uint32_t m_PersonalityWord = 0;
    uint32_t m_FCoEFunctionCount = 0;
    uint32_t m_LogicalHBACount = 0;
    uint32_t m_NICFunctionCount = 0;
    CRizCNAMgmt* const m_pMgmt;
    CnaFunction* m_pPrimaryFunction = nullptr;  // the function with the PCI function number 0
    std::string m_Generation = "2";             // generation of the chip; "0" for a Direzov adapter
    bool m_bGenerationKnown = false;
    bool m_bPcieFromPort = false;
    std::string m_PcieLinkSpeed = "N/A";
    std::string m_PcieBusWidth = "N/A";
    // Three temperatures in degrees Celsius. The lowest byte is the current temperature. The second byte is the
    // critical temperature. The third byte is the temperature from which a warning is reported.
    uint32_t m_Temperature = 0;
    std::string m_PortControllerName;
    std::string m_ControllerType;
    std::string m_ProtocolSupported;
    uint32_t m_MaxSupportedController = 0;
    EventLog m_EventLog;
    time_t m_LastPropsTime = 0;
    RM_STATUS m_PropsStatus = RM_STATUS_OK;
    mutable std::mutex m_FieldsLock;  // see CnaFields.h

private:
    using FamilyCheck = int (*)(uint32_t device);  // returns 1 if a device ID belongs to a family

    void ReadLoopbackSupport();
    void SetInstanceNumberAndAdapter(CnaFunction& function, size_t instance);
    void CreateInitiators(iSCSI& function, int* nextBoard);
    void CopyPortValuesInBothDirections(HbaPort& hbaPort, CnaPort& port);
    void AddFcoeFunction(const HbaPort& hbaPort, CnaPort& port);
    // Finds the port that has the port number of the function, and adds the function to this port. Also increases a
    // counter of the port, for example CnaPort::m_NICCount.
    void AddFunctionToPortAndCount(CnaFunction& function, uint32_t CnaPort::*counter);
    void CopyModelAndSerialNumberFromVpd(CnaFunction& function, const char* kind);
    void SetDefaultTemperatureThresholds(bool isDirezov);
    // Sets the generation of the adapter by the device ID of the function, unless the generation is already known.
    void SetAdapterGenerationByDeviceId(const CnaFunction& function, FamilyCheck isDrussel, FamilyCheck isBrondel,
                                        FamilyCheck isMorvane);
    void StoreIfPrimaryFunction(CnaFunction& function);
    void UpdateBaseMAC(const NIC& function);
    void SetDefaultAdapterModelIfMissing();
    void SetGenerationIfDirezovOrMorvane(const NIC& function);

    void CopyFirmwareVersionsAndStatusFrom(const MAL_ControllerProperties& properties);
    void CopyNamesAndAdapterGenerationFrom(const MAL_ControllerProperties& properties);
    void CopySerialNumbersFrom(const MAL_ControllerProperties& properties);
    void CopyHardwarePropertiesFrom(const MAL_ControllerProperties& properties);
};
