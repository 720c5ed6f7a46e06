// The inventory of local adapters and their ports, with the capabilities of each port.
//
// It is built at its first use, not while the library loads: by the first question for a capability or by
// InitCNAMgmt, from the board map. Until then, and while it is built, every lookup answers that the port is unknown,
// without waiting; afterwards ports and adapters stay as they are until ClearFeatureList, which only runs when no other
// thread uses them. What a port did not tell meanwhile is asked again when somebody needs it.
//
// m_Lock is held to build and to clear, never while a capability is asked. A port's m_CommandLock is held around the
// adapter commands that tell its capabilities. Neither the build nor a capability takes an adapter semaphore.
#pragma once

#include <array>
#include <atomic>
#include <iosfwd>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "RmAttributes.h"
#include "common/Threads.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/Learned.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/inventory/FeatureLog.h"

class CRizCNAMgmt;
class HbaAdapter;
struct AsicContainerBase;
struct InventoryContents;

enum HbaPortType : uint8_t {
    PORT_TYPE_OTHER = 0,
    PORT_TYPE_BANDCORE_FCOE = 1,
    PORT_TYPE_DIREZOV_FC = 2,
    PORT_TYPE_DIREZOV_FCOE = 3,
    PORT_TYPE_ZEVUDE = 4,
};

constexpr uint8_t DRIVER_TYPE_COMSTAR = 22;

// Vital product data, as far as somebody asks for them here.
struct PortVpd {
    bool isPresent = false;  // some ports have none
    bool isZov = false;
    std::string model;
    std::string v3Text;
    std::string serialNumber;
    int32_t portNumber = -1;  // keyword V4
};

struct HbaPort {
    // Known from the start, and the same until the end.
    int32_t m_BoardNum = -1;
    HBA_NAME m_HbaName{};
    HBA_NAME m_DefaultWWPN{};
    std::string m_SerialNumber;
    uint16_t m_DevId = 0;
    uint16_t m_VendorId = 0;
    uint32_t m_PciBus = 0;
    uint16_t m_PciFunc = 0;
    std::string m_PcieLinkSpeed = "N/A";
    std::string m_PcieLinkWidth = "N/A";
    bool m_PcieInfoValid = false;
    HbaAdapter* m_pAdapter = nullptr;
    uint8_t m_PortType = PORT_TYPE_OTHER;
    uint32_t m_OrderKey = 0;

    // By the model of converged adapters, for the FCoE ports that it claims.
    bool m_FcoeMapped = false;
    int32_t m_PortName = -1;

    // What the port tells: the first question that it answers counts for all later ones.
    ReadResult<PciIds> Ids() const;
    ReadResult<PortVpd> Vpd() const;
    ReadResult<KdlDrvInfo> DriverInfo() const;
    ReadResult<int32_t> PhysicalPortNumber() const;                  // of the physical port; -1: it has none
    RM_STATUS ReadPortNameCode(int32_t& name) const;         // a letter's code or a number; -1: it has none
    RM_STATUS ReadVpdPortNumber(int32_t& number) const;  // as users know the port; -1: it has none
    uint32_t SliMode() const;

    // What the driver offers can change while the inventory lives. When it does not answer, what it last told holds.
    void UpdateDriverFeatures();
    mutable std::atomic<uint64_t> m_drvFeatureList{0};

    std::atomic<bool> m_bFeaturesInit{false};                    // the list of capabilities has been asked
    std::array<std::atomic<uint8_t>, FEATURE_COUNT> m_Features;  // FEATURE_VALUE_UNNAMED until one is known
    std::mutex m_CommandLock;

    mutable CachedValue<PciIds> m_Ids;
    mutable CachedValue<PortVpd> m_Vpd;
    mutable CachedValue<KdlDrvInfo> m_DriverInfo;
    mutable CachedValue<int32_t> m_PhysicalPortNumber;

    HbaPort();
    bool IsFcoe() const { return m_PortType == PORT_TYPE_BANDCORE_FCOE || m_PortType == PORT_TYPE_DIREZOV_FCOE; }
    bool IsSli4Fc() const { return m_PortType == PORT_TYPE_DIREZOV_FC || m_PortType == PORT_TYPE_ZEVUDE; }
    // Takes speed and width from the link control and status registers; 1 when the speed is unknown.
    int SetPCIELinkStatusCtlRegs(uint32_t linkStatusControl);
};

// As the logs show a port: a line for each value.
std::ostream& operator<<(std::ostream& out, const HbaPort& port);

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

    // Characters by which its first ports are known; zeros: it names none.
    ReadResult<std::array<uint8_t, 4>> PortNameCodes() const;
    ReadResult<int32_t> OemFlag() const;

    HbaPortList m_Ports;
    HbaPort* m_pFunction0Port = nullptr;
    bool m_bHasDirezovFC = false;
    bool m_bHasZevude = false;

private:
    mutable CachedValue<std::array<uint8_t, 4>> m_PortNameCodes;
    mutable CachedValue<int32_t> m_OemFlag;
};

struct BySortKey {
    bool operator()(const AdapterBase* a, const AdapterBase* b) const { return a->m_SortKey < b->m_SortKey; }
};

// Adapters that share one serial number.
struct AsicContainerBase {
    std::string m_Name;
    std::multiset<AdapterBase*, BySortKey> m_Adapters;
};

// Owns an object that other threads look at without a lock.
template <typename T>
class Published {
public:
    Published() = default;
    ~Published() { reset(); }
    Published(const Published&) = delete;
    Published& operator=(const Published&) = delete;

    T* get() const { return m_object.load(std::memory_order_acquire); }
    void reset(std::unique_ptr<T> next = nullptr) { delete m_object.exchange(next.release()); }
    std::shared_ptr<void> take() { return std::shared_ptr<T>(m_object.exchange(nullptr)); }

private:
    std::atomic<T*> m_object{nullptr};
};

class CRizFeatureList {
public:
    CRizFeatureList();
    virtual ~CRizFeatureList();
    CRizFeatureList(const CRizFeatureList&) = delete;
    CRizFeatureList& operator=(const CRizFeatureList&) = delete;

    // Builds the inventory unless it is built; waits for another thread that does. 0.
    int InitFeatureList();
    // Makes the model of converged adapters, anew when recreate is set; 1 when it does not come up. A new one is made
    // only when no other thread uses the old one.
    int InitCNAMgmt(uint8_t recreate);
    int ClearFeatureList();
    void RenewLocks();  // in a forked child: an adapter may be silent for long, so no fork waits for them

    // Null: no such port.
    HbaPort* GetHbaPortObject(HBA_NAME port) const;
    HbaPort* GetHbaPortObject(unsigned int board) const;
    int32_t GetPortNumber(unsigned int board) const;  // -1: unknown
    bool IsComStarPort(HBA_NAME port) const;
    bool IsSLI4(HBA_NAME port) const;
    bool IsSLI4(unsigned int board) const;
    int UpdateDriverType(int, uint8_t) { return 0; }
    CRizCNAMgmt* GetCNAMgmt() const { return m_CNAMgmt.get(); }  // null until InitCNAMgmt
    const HbaPortList* GetHbaPortList() const;                   // null until the inventory is built
    bool IsInit() const { return m_Contents.get() != nullptr; }
    bool IsRunningInVM() const { return false; }
    bool IsSriovSupportedByOs() const;

    // What a port can do: 0 with the value, 4 for a tag or a count beyond 512, 186 without output, 190 or 1 for an
    // unknown port, or why it could not be told just now. A list gets a byte for each tag from 0 on, and 0 for what
    // could not be told.
    RM_STATUS GetHbaFeature(HBA_NAME port, uint32_t tag, uint32_t* value);
    RM_STATUS GetHbaFeatureList(HBA_NAME port, uint32_t count, uint8_t* values);
    static const char* ConvertTagToString(uint32_t tag);  // "notfound" for a number without a name

private:
    std::unique_ptr<InventoryContents> Build();
    bool IsForCNAMgmt(const HbaPort* port) const;
    void DropContentsWithoutBoards();

    CRizThreadLock m_Lock;
    std::atomic<std::thread::id> m_BuildingThread{};  // the thread that builds the inventory at this moment
    Published<InventoryContents> m_Contents;   // null until it is built
    Published<CRizCNAMgmt> m_CNAMgmt;
    std::vector<std::shared_ptr<void>> m_RetiredObjects;
    std::unique_ptr<HBAFeatureLogFile> m_pLog;
    std::string m_CnaLogPath;
};

// The one inventory of the process, made at the first call.
CRizFeatureList& mainFeatureList();
void abandonMainFeatureList();  // in a forked child: the next call makes another one

const char* Feature_GetDizaVersion(void* unused);
int is_Sriov_SupportedByOs();
bool is_SecureMgmt_Enabled();
bool is_Direzov_CNA(HBA_NAME port);
bool is_Morvane(HBA_NAME port);
bool RizIsSriovSettable(HBA_NAME port);
