#include "rmapi/adapters/inventory/Inventory.h"

#include <pthread.h>

#include <new>

#include "common/Bytes.h"
#include "common/ProcessWide.h"
#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/InventoryContents.h"
#include "rmapi/cna/mal/MalNodes.h"
#include "rmapi/cna/model/CnaAdapter.h"
#include "rmapi/cna/model/CnaMgmt.h"

// ---- Creating and deleting the inventory

CRizFeatureList::CRizFeatureList()
{
    constexpr size_t SEARCHED_LENGTH = 126;  // of each line in rm.conf; the reason for this limit is not known
    const std::string logs = getLogDirectory();
    m_CnaLogPath = logs + "/cnaboardmgmt.log";
    if (!isFileLogEnabledInSettings(SEARCHED_LENGTH))
        return;
    m_pLog = std::make_unique<HBAFeatureLogFile>(logs + "/featuremgmt.log");
    if (m_pLog->isLogValid())
        m_pLog->writeHeader("HBA Feature Management");
    else
        m_pLog.reset();
}

CRizFeatureList::~CRizFeatureList()
{
    ClearFeatureList();
}

static ProcessWide<CRizFeatureList, AfterFork::Keep> gMainFeatureList;

CRizFeatureList& getInventory()
{
    return gMainFeatureList.get();
}

void discardInventoryAfterFork()
{
    gMainFeatureList.discardAfterFork();
}

static const int gForkGuard = pthread_atfork(nullptr, nullptr, [] {
    if (CRizFeatureList* inventory = gMainFeatureList.find())
        inventory->RecreateLocksAfterFork();
});

void CRizFeatureList::RecreateLocksAfterFork()
{
    // Threads of the parent process may have held these locks, so they cannot be destroyed. New locks are created at
    // the same addresses.
    new (&m_Lock) CRizThreadLock;
    m_BuildingThread = std::thread::id();
    if (const InventoryContents* contents = m_Contents.get())
        for (const auto& port : contents->ports)
            new (&port->m_CommandLock) std::mutex;
}

int CRizFeatureList::InitFeatureList()
{
    if (IsInit())
        return 0;
    if (const std::thread::id builder = m_BuildingThread; builder != std::thread::id()) {
        // Despite this message, only the thread that builds the inventory returns. All others wait for m_Lock.
        logComment(m_pLog.get(),
                   "[InitFeatureList]***Someone else is calling this routine !!! Return now & let the "
                   "other thread finish. ");
        // The thread that builds the inventory calls functions that need the inventory. It must not wait for itself.
        if (builder == std::this_thread::get_id())
            return 0;
    }
    std::lock_guard lock(m_Lock);
    if (IsInit())
        return 0;
    m_BuildingThread = std::this_thread::get_id();
    m_Contents.reset(BuildInventoryContents());
    m_BuildingThread = std::thread::id();
    return 0;
}

std::unique_ptr<InventoryContents> CRizFeatureList::BuildInventoryContents()
{
    HBAFeatureLogFile* log = m_pLog.get();
    const uint32_t count = RizGetDovoveBoardCount();
    logComment(log, "[InitFeatureList]m_bInit: false. m_AdapterCount = ", count);

    auto contents = std::make_unique<InventoryContents>();
    contents->boardCount = count;
    for (int board = 0; board < int(count); ++board) {
        auto port = createHbaPort(board, log);
        if (!port)
            continue;
        logEntry(log, *port);
        contents->portList.insert(port.get());
        contents->portsByWwn.emplace(loadLe<uint64_t>(port->m_HbaName.wwn), port.get());
        contents->portsByBoard[board] = port.get();
        contents->ports.push_back(std::move(port));
    }
    logComment(log, "[InitFeatureList]Done Port initialization.");

    contents->isSriovSupportedByOs = is_Sriov_SupportedByOs();
    contents->isSecureMgmtEnabled = is_SecureMgmt_Enabled();
    contents->isFileSystemReadOnly = IsReadOnlyFS();
    groupPortsIntoAdapters(*contents);
    return contents;
}

// Removes an inventory that was built before the board map contained ports. Other threads may still use the old
// inventory and the old list of converged adapters, so these objects are not deleted yet.
void CRizFeatureList::RemoveEmptyInventory()
{
    std::lock_guard lock(m_Lock);
    if (!IsInit() || m_Contents.get()->boardCount > 0 || RizGetDovoveBoardCount() == 0)
        return;
    m_RemovedObjects.push_back(m_CNAMgmt.take());
    m_RemovedObjects.push_back(m_Contents.take());
}

int CRizFeatureList::InitCNAMgmt(uint8_t recreate)
{
    // An inventory that was built before the board map is empty, and would remain so. The constructor of CRizCNAMgmt
    // builds a new one.
    RemoveEmptyInventory();
    if (recreate && GetCNAMgmt()) {
        m_CNAMgmt.reset();
        for (HbaPort* port : *GetHbaPortList())
            port->m_FcoeMapped = false;
    }
    if (!GetCNAMgmt())
        m_CNAMgmt.reset(std::make_unique<CRizCNAMgmt>(this, m_CnaLogPath.c_str()));
    return GetCNAMgmt()->IsInit() ? 0 : 1;
}

// In spite of its name, this function deletes the whole inventory, the list of converged adapters and the log.
int CRizFeatureList::ClearFeatureList()
{
    std::lock_guard lock(m_Lock);
    m_CNAMgmt.reset();
    m_Contents.reset();
    m_RemovedObjects.clear();
    m_pLog.reset();
    return 0;
}

// ---- Lookups

template <typename Key>
static HbaPort* findPort(const std::map<Key, HbaPort*>& ports, Key key)
{
    const auto found = ports.find(key);
    return found == ports.end() ? nullptr : found->second;
}

HbaPort* CRizFeatureList::GetHbaPortObject(HBA_NAME port) const
{
    const InventoryContents* contents = m_Contents.get();
    return contents ? findPort(contents->portsByWwn, loadLe<uint64_t>(port.wwn)) : nullptr;
}

HbaPort* CRizFeatureList::GetHbaPortObject(unsigned int board) const
{
    const InventoryContents* contents = m_Contents.get();
    return contents ? findPort(contents->portsByBoard, board) : nullptr;
}

int32_t CRizFeatureList::GetPortNumber(unsigned int board) const
{
    const HbaPort* port = GetHbaPortObject(board);
    const ReadResult<int32_t> number = port ? port->GetOrReadPhysicalPortNumber() : ReadResult<int32_t>{};
    return number ? *number : -1;
}

bool CRizFeatureList::IsComStarPort(HBA_NAME name) const
{
    const HbaPort* port = GetHbaPortObject(name);
    const ReadResult<KdlDrvInfo> driver = port ? port->GetOrReadDriverInfo() : ReadResult<KdlDrvInfo>{};
    return driver && driver->driverType == DRIVER_TYPE_COMSTAR;
}

bool CRizFeatureList::IsSLI4(HBA_NAME name) const
{
    const HbaPort* port = GetHbaPortObject(name);
    return port && port->SliMode() == KDL_SLI_4;
}

bool CRizFeatureList::IsSLI4(unsigned int board) const
{
    const HbaPort* port = GetHbaPortObject(board);
    return port && port->SliMode() == KDL_SLI_4;
}

const HbaPortList* CRizFeatureList::GetHbaPortList() const
{
    const InventoryContents* contents = m_Contents.get();
    return contents ? &contents->portList : nullptr;
}

bool CRizFeatureList::IsSriovSupportedByOs() const
{
    const InventoryContents* contents = m_Contents.get();
    return contents && contents->isSriovSupportedByOs;
}

// ---- Properties of the host and of converged adapters

const char* Feature_GetDizaVersion(void*)
{
    return "";  // Diza is the management service of converged adapters, which does not exist on Linux
}

int is_Sriov_SupportedByOs()
{
    return 1;  // Linux supports SR-IOV
}

bool is_SecureMgmt_Enabled()
{
    return getSecureEnabled() != 0;
}

bool is_Direzov_CNA(HBA_NAME name)
{
    if (const CnaAdapter* adapter = findConvergedAdapter(name))
        return adapter->m_bDirezov;
    const HbaPort* port = getInventory().GetHbaPortObject(name);
    return port && port->m_PortType == PORT_TYPE_DIREZOV_FCOE;
}

// Returns true for a function of an adapter of the Morvane family.
bool is_Morvane(HBA_NAME name)
{
    const CnaAdapter* adapter = findConvergedAdapter(name);
    return adapter && adapter->m_bMorvane;
}

// Returns false only if the adapter reports that SR-IOV does not apply to it ("N/A").
bool RizIsSriovSettable(HBA_NAME name)
{
    const CnaAdapter* adapter = findConvergedAdapter(name);
    if (!adapter)
        return true;
    const MalNode profile = MalNode(adapter->GetHandle()) / "ProfileManagement" / "ConfiguredProfile";
    std::string state;
    return (profile / "Port0" / "Function0").get("SRIOVState", state, PROFILE_TEXT_SIZE) != RM_STATUS_OK ||
           state != "N/A";
}
