// The inventory of local adapters and their ports, with the capabilities of each port.
//
// It is built at its first use, not while the library loads; the build reads the board map and takes no adapter
// semaphore. m_Lock is held to build, to clear and to store values, never while an adapter answers; adapter commands
// for a port's capabilities run under a lock of that port.
#pragma once

#include <array>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "RmAttributes.h"
#include "common/Threads.h"
#include "rmapi/config/FeatureLog.h"

class CRizCNAMgmt;
class HbaAdapter;
struct AsicContainerBase;

enum HbaPortType : uint8_t {
    PORT_TYPE_OTHER = 0,
    PORT_TYPE_BANDCORE_FCOE = 1,
    PORT_TYPE_DIREZOV_FC = 2,
    PORT_TYPE_DIREZOV_FCOE = 3,
    PORT_TYPE_ZEVUDE = 4,
};

struct HbaPort {
    int32_t m_BoardNum = -1;
    HBA_NAME m_HbaName{};
    HBA_NAME m_DefaultWWPN{};
    int32_t m_PortNumber = -1;
    int32_t m_PortName = -1;
    std::string m_SerialNumber;
    int32_t m_AdapterFamily = -1;
    uint16_t m_DevId = 0;
    uint16_t m_VendorId = 0;
    uint16_t m_SubVendorId = 0;
    uint16_t m_SubDeviceId = 0;
    uint8_t m_RevisionId = 0;
    uint32_t m_PciBus = 0;
    uint16_t m_PciFunc = 0;
    uint8_t m_SingleFunction = 255;
    std::string m_PcieLinkSpeed = "N/A";
    std::string m_PcieLinkWidth = "N/A";
    bool m_PcieInfoValid = false;
    uint8_t m_drvType = 0;
    uint8_t m_drvInfoVer = 0;
    std::atomic<uint64_t> m_drvFeatureList{0};
    uint32_t m_SliMode = 3;
    bool m_VpdValid = false;
    bool m_PortNumValid = false;
    bool m_IsZov = false;
    bool m_FcoeMapped = false;
    std::string m_VpdModel;
    std::string m_VpdV3;
    int32_t m_VpdPortNum = -1;
    std::string m_VpdSerialNumber;
    HbaAdapter* m_pAdapter = nullptr;
    uint8_t m_PortType = PORT_TYPE_OTHER;
    bool m_bFeaturesInit = false;
    std::array<uint8_t, FEATURE_COUNT> m_Features;
    uint32_t m_OrderKey = 0;
    std::mutex m_CommandLock;  // around adapter commands that fill m_Features

    HbaPort() { m_Features.fill(FEATURE_VALUE_UNNAMED); }
    int SetPCIELinkStatusCtlRegs(uint32_t linkStatusControl);
};

struct ByOrderKey {
    bool operator()(const HbaPort* a, const HbaPort* b) const { return a->m_OrderKey < b->m_OrderKey; }
};
using HbaPortList = std::multiset<HbaPort*, ByOrderKey>;

// Shared with the adapters of rmapi/cna.
class AdapterBase {
public:
    virtual ~AdapterBase() = default;
    virtual int GetAdapterType() const = 0;

    bool m_bAdapterInit = false;
    HBAFeatureLogFile* m_pLog = nullptr;
    std::string m_SerialNumber;
    uint16_t m_PciBus = 0;
    std::string m_PortNames;
    int32_t m_AsicNumber = 0;
    AsicContainerBase* m_pAsicContainer = nullptr;
    uint32_t m_SortKey = 0;
    int32_t m_OemIndicator = -1;
    bool m_bOemIndicatorRead = false;
};

class HbaAdapter : public AdapterBase {
public:
    HbaAdapter(const std::string& serialNumber, uint16_t pciBus);
    int GetAdapterType() const override { return 0; }

    HbaPortList m_Ports;
    HbaPort* m_pFunction0Port = nullptr;
    bool m_bHasDirezovFC = false;
    bool m_bHasZevude = false;
};

struct BySortKey {
    bool operator()(const AdapterBase* a, const AdapterBase* b) const { return a->m_SortKey < b->m_SortKey; }
};

// Adapters that share one serial number.
struct AsicContainerBase {
    std::string m_Name;
    std::multiset<AdapterBase*, BySortKey> m_Adapters;
};

class CRizFeatureList {
public:
    CRizFeatureList();
    virtual ~CRizFeatureList();
    CRizFeatureList(const CRizFeatureList&) = delete;
    CRizFeatureList& operator=(const CRizFeatureList&) = delete;

    int InitFeatureList();
    int InitHBAMgmt();
    int InitCNAMgmt(uint8_t recreate);
    int ClearFeatureList();

    HbaPort* GetHbaPortObject(HBA_NAME port);
    HbaPort* GetHbaPortObject(unsigned int board);
    int32_t GetPortNumber(unsigned int board);
    bool IsComStarPort(HBA_NAME port);
    bool IsSLI4(HBA_NAME port);
    bool IsSLI4(unsigned int board);
    int UpdateDriverType(int board, uint8_t type);
    CRizCNAMgmt* GetCNAMgmt() { return m_pCNAMgmt.get(); }
    const HbaPortList* GetHbaPortList() const { return &m_PortList; }
    bool IsInit() const { return m_bInit; }
    bool IsRunningInVM() const { return false; }
    bool IsSriovSupportedByOs() const { return m_bSriovSupportedByOs; }

    // Capabilities (Capabilities*.cpp).
    RM_STATUS GetHbaFeature(HBA_NAME port, uint32_t tag, uint32_t* value);
    RM_STATUS GetHbaFeatureList(HBA_NAME port, uint32_t count, uint8_t* values);
    RM_STATUS SearchCommonHbaFeatureList(HBA_NAME port, uint32_t tag, uint32_t* value);
    RM_STATUS SearchSpecialHbaFeatureList(HBA_NAME port, uint32_t tag, uint32_t* value, bool refresh);
    static bool IsOnDemandDrvListFeature(uint32_t tag);
    RM_STATUS refreshOnDemandDrvListFeatures(HbaPort* port);
    static const char* ConvertTagToString(uint32_t tag);

private:
    CRizThreadLock m_Lock;
    std::atomic<bool> m_bInit{false};
    std::atomic<bool> m_bBuilding{false};
    uint32_t m_AdapterCount = 0;
    HbaPortList m_PortList;
    std::vector<std::unique_ptr<HbaPort>> m_Ports;
    std::vector<std::unique_ptr<HbaAdapter>> m_AdapterList;
    std::map<std::string, std::unique_ptr<AsicContainerBase>> m_AsicContainers;
    std::map<uint64_t, HbaPort*> m_PortsByWwn;
    std::map<uint32_t, HbaPort*> m_PortsByBoard;
    std::unique_ptr<CRizCNAMgmt> m_pCNAMgmt;
    std::unique_ptr<HBAFeatureLogFile> m_pLog;
    std::string m_FeatureLogPath;
    std::string m_CnaLogPath;
    bool m_bSriovSupportedByOs = false;
    bool m_bSecureMgmt = false;
    bool m_bReadOnlyFS = false;
};

// The one inventory of the process, made at the first call.
CRizFeatureList& mainFeatureList();

const char* Feature_GetDizaVersion(void* unused);
int is_Sriov_SupportedByOs();
bool is_SecureMgmt_Enabled();
bool is_Direzov_CNA(HBA_NAME port);
bool is_Morvane(HBA_NAME port);
bool RizIsSriovSettable(HBA_NAME port);
