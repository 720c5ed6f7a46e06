// The inventory: the local adapters and their ports as objects, with the capabilities of each port.
//
// The inventory is built from the board map when a program first reads a capability, or when InitCNAMgmt() is called.
// Until it is complete, lookups do not wait, but report that the port is unknown. Then the list of ports and adapters
// does not change until ClearFeatureList() deletes it. Data that a port did not return are read later.
//
// Locks: CRizFeatureList::m_Lock is held while the inventory is built or deleted, and HbaPort::m_CommandLock while
// commands are sent to find out the capabilities of a port. No function acquires the semaphore of a port.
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
    PORT_TYPE_SLI3 = 0,  // a Fibre Channel port of an older adapter
    PORT_TYPE_BANDCORE_FCOE = 1,
    PORT_TYPE_DIREZOV_FC = 2,
    PORT_TYPE_DIREZOV_FCOE = 3,
    PORT_TYPE_ZEVUDE = 4,
};

constexpr uint8_t DRIVER_TYPE_COMSTAR = 22;

// The parts of the vital product data (VPD) that the inventory uses.
struct PortVpd {
    bool isPresent = false;
    // True if the adapter is made for the server manufacturer "Zov". The VPD then contain the vendor id OEM_VENDOR_VG.
    bool isZov = false;
    std::string model;
    std::string v3Text;
    std::string serialNumber;
    int32_t portNumber = -1;  // from the keyword V4; -1 if the VPD do not contain a number
};

struct HbaPort {
    // These members are set when the inventory is built, and do not change afterwards.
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
    uint8_t m_PortType = PORT_TYPE_SLI3;
    uint32_t m_OrderKey = 0;  // sorts the ports: the number of the physical port, or m_PciFunc if there is no number

    // CRizCNAMgmt, the list of converged adapters, sets these members for the FCoE ports that it contains.
    bool m_FcoeMapped = false;
    int32_t m_PortName = -1;  // see ReadPortLetterOrNumber()

    // These functions read data from the adapter or the driver, and store them after the first success.
    ReadResult<PciIds> GetOrReadPciIds() const;
    ReadResult<PortVpd> GetOrReadVpd() const;
    ReadResult<KdlDrvInfo> GetOrReadDriverInfo() const;
    // Returns the number of the physical port, or -1 if the port has no number.
    ReadResult<int32_t> GetOrReadPhysicalPortNumber() const;
    // Reads the name of the port on its adapter: the ASCII code of a letter from 65 ('A'), a smaller number, or -1 if
    // the port has no name.
    RM_STATUS ReadPortLetterOrNumber(int32_t& name) const;
    // Reads the port number that programs show to users. The number is -1 if the port has no such number.
    RM_STATUS ReadDisplayedPortNumber(int32_t& number) const;
    // Returns the SLI mode of the port: 3 or 4.
    uint32_t SliMode() const;

    // Reads the features of the driver again, because they can change at any time. Keeps the last value if the driver
    // does not reply.
    void RefreshDriverFeatures();
    mutable std::atomic<uint64_t> m_drvFeatureList{0};  // KDL_FEATURE_*

    std::atomic<bool> m_bFeaturesInit{false};  // the list of all capabilities has been read at least once
    // The value of each capability (index: its tag). NOT_STORED means that the value is not known yet, or can change,
    // or that the tag is not a capability of Fibre Channel ports. For such a tag, callers receive this number as
    // FEATURE_VALUE_UNNAMED.
    static constexpr uint8_t NOT_STORED = FEATURE_VALUE_UNNAMED;
    std::array<std::atomic<uint8_t>, FEATURE_COUNT> m_Features;
    std::mutex m_CommandLock;

    mutable CachedValue<PciIds> m_Ids;
    mutable CachedValue<PortVpd> m_Vpd;
    mutable CachedValue<KdlDrvInfo> m_DriverInfo;
    mutable CachedValue<int32_t> m_PhysicalPortNumber;

    HbaPort();
    bool IsFcoe() const { return m_PortType == PORT_TYPE_BANDCORE_FCOE || m_PortType == PORT_TYPE_DIREZOV_FCOE; }
    bool IsSli4Fc() const { return m_PortType == PORT_TYPE_DIREZOV_FC || m_PortType == PORT_TYPE_ZEVUDE; }
    // Sets m_PcieLinkSpeed and m_PcieLinkWidth from the result of ReadPCIELinkStatusCtl(). Returns 1 if the speed is
    // unknown, otherwise 0.
    int SetPCIELinkStatusCtlRegs(uint32_t linkStatusControl);
};

// Writes the data of a port for the log, with a line for each value.
std::ostream& operator<<(std::ostream& out, const HbaPort& port);

struct ByOrderKey {
    bool operator()(const HbaPort* a, const HbaPort* b) const { return a->m_OrderKey < b->m_OrderKey; }
};
using HbaPortList = std::multiset<HbaPort*, ByOrderKey>;

// The common base of the adapters in the inventory and of the converged adapters in rmapi/cna/model.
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

    // Returns the names of the first four ports, each one an ASCII character.
    // They are zero if the adapter has no such names.
    ReadResult<std::array<uint8_t, 4>> GetOrReadShortPortNames() const;
    // Returns 1 if the OEM indicator of the adapter is set, otherwise 0.
    ReadResult<int32_t> GetOrReadOemIndicator() const;

    HbaPortList m_Ports;
    HbaPort* m_pFunction0Port = nullptr;
    bool m_bHasDirezovFC = false;
    bool m_bHasZevude = false;

private:
    mutable CachedValue<std::array<uint8_t, 4>> m_PortNameCodes;
    mutable CachedValue<int32_t> m_OemIndicatorFlag;
};

struct BySortKey {
    bool operator()(const AdapterBase* a, const AdapterBase* b) const { return a->m_SortKey < b->m_SortKey; }
};

// A card: several adapters (ASICs) with the same serial number; see Cards.h.
struct AsicContainerBase {
    std::string m_Name;
    std::multiset<AdapterBase*, BySortKey> m_Adapters;
};

// Owns an object that other threads read without a lock. Before you call reset(), make sure that no other
// thread still uses the old object.
template <typename T>
class Published {
public:
    Published() = default;
    ~Published() { reset(); }
    Published(const Published&) = delete;
    Published& operator=(const Published&) = delete;

    T* get() const { return m_object.load(std::memory_order_acquire); }
    void reset(std::unique_ptr<T> next = nullptr) { delete m_object.exchange(next.release()); }
    // Transfers the object to the caller, who must keep it until no other thread uses it.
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

    // Builds the inventory if it does not exist yet. Waits if another thread is already building it. Always returns 0.
    int InitFeatureList();
    // Creates the list of converged adapters (CRizCNAMgmt), or replaces it if recreate is set. Then no other thread may
    // use the old list. Returns 1 if the list could not be initialized, otherwise 0.
    int InitCNAMgmt(uint8_t recreate);
    // Deletes the whole inventory and the list of converged adapters. The caller must make sure that no other thread
    // uses them. Always returns 0.
    int ClearFeatureList();
    // Replaces the locks in a forked child. A lock that another thread held during fork() would remain locked forever.
    void RecreateLocksAfterFork();

    // These two functions return null if the inventory does not contain the port.
    HbaPort* GetHbaPortObject(HBA_NAME port) const;
    HbaPort* GetHbaPortObject(unsigned int board) const;
    int32_t GetPortNumber(unsigned int board) const;  // -1 if the number is unknown
    bool IsComStarPort(HBA_NAME port) const;
    bool IsSLI4(HBA_NAME port) const;
    bool IsSLI4(unsigned int board) const;
    int UpdateDriverType(int, uint8_t) { return 0; }
    CRizCNAMgmt* GetCNAMgmt() const { return m_CNAMgmt.get(); }  // null before InitCNAMgmt()
    const HbaPortList* GetHbaPortList() const;                   // null before the inventory has been built
    bool IsInit() const { return m_Contents.get() != nullptr; }
    bool IsRunningInVM() const { return false; }
    bool IsSriovSupportedByOs() const;

    // Reads the value of a capability (FEATURE_* in RmAttributes.h). Returns
    //
    //     RM_STATUS_ERROR_NULL_BUFFER       if value is null
    //     RM_STATUS_ERROR_INVALID_ARG       if the tag is not below FEATURE_COUNT
    //     RM_STATUS_ERROR or RM_STATUS_ERROR_NOT_DOVOVE_PORT
    //                                       if the port is unknown
    //
    // Any other status is the reason why the value is unknown.
    RM_STATUS GetHbaFeature(HBA_NAME port, uint32_t tag, uint32_t* value);
    // Reads the capabilities with the tags 0 to count - 1, one byte each. A value that cannot be read becomes 0.
    // Returns the same codes as GetHbaFeature().
    RM_STATUS GetHbaFeatureList(HBA_NAME port, uint32_t count, uint8_t* values);
    // Returns the name of a capability for the log, or "notfound".
    static const char* ConvertTagToString(uint32_t tag);

private:
    std::unique_ptr<InventoryContents> BuildInventoryContents();
    bool UsesCnaMgmtForCapabilities(const HbaPort* port) const;
    void RemoveEmptyInventory();

    CRizThreadLock m_Lock;
    std::atomic<std::thread::id> m_BuildingThread{};  // the thread that is building the inventory
    Published<InventoryContents> m_Contents;          // null before the inventory has been built
    Published<CRizCNAMgmt> m_CNAMgmt;
    std::vector<std::shared_ptr<void>> m_RemovedObjects;  // not deleted yet, because other threads may still use them
    std::unique_ptr<HBAFeatureLogFile> m_pLog;
    std::string m_CnaLogPath;
};

// Returns the inventory of this host's adapters. Each process has an inventory of its own, which the first call
// creates.
CRizFeatureList& getInventory();
// Makes the next call of getInventory() create a new inventory. A forked child cannot even delete the old one, because
// other threads may have been changing it during fork().
void discardInventoryAfterFork();

const char* Feature_GetDizaVersion(void* unused);
int is_Sriov_SupportedByOs();
bool is_SecureMgmt_Enabled();
bool is_Direzov_CNA(HBA_NAME port);
bool is_Morvane(HBA_NAME port);
// Returns false only if the adapter reports that SR-IOV does not apply to it ("N/A"). So the result is also true if the
// adapter is unknown, or if its state cannot be read.
bool RizIsSriovSettable(HBA_NAME port);
