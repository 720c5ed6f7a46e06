#include "discovery/PortInfo.h"

#include <algorithm>

#include "RmAdapterInfo.h"
#include "RmCna.h"
#include "RmIscsi.h"
#include "RmStorage.h"
#include "RmVirtualPorts.h"
#include "common/ProcessWide.h"
#include "discovery/DiscLog.h"
#include "discovery/PortWorker.h"
#include "discovery/PortWorkerCalls.h"

static constexpr HBA_NAME THIS_HOST{};

struct CPortInfo::LocalPort {
    HBA_info_v4 info{};
    uint32_t linkStatus = 0;
    CDiscISCSINames names;  // set only for iSCSI functions

    bool ReadFromBoard(uint32_t board, uint32_t boardCount);  // returns false if the port cannot be read now
    bool HasFlag(RM_FunctionFlag function) const { return info.functionFlags & function; }
};

// ---- Storage ports that the local ports find

// Returns true if the port can find storage ports through Fibre Channel.
static bool canDiscoverStoragePorts(const HBA_info_v4& port)
{
    return !(port.functionFlags & (FUNCTION_ISCSI | FUNCTION_NIC)) && !(port.adapterType & ADAPTER_TYPE_TARGET_MODE);
}

namespace {
// Remembers the storage ports that each local port has found. If a lite cycle finds other storage ports than the last
// cycle, a full cycle must follow. IsDiscovered() refers to the last cycle, and IsDiscoveredDuringCycle() to the
// running one.
//
// Ports for which RM_IsDovovePort() succeeds belong to adapters, and do not count as storage.
class StoragePortHistory {
public:
    void BeginCycle(bool lite)
    {
        std::lock_guard lock(m_lock);
        // An unready target has no SCSI address yet. A full cycle keeps the unready targets that the last lite cycle
        // has found, because AddFullCycleTargets() needs them.
        if (lite)
            m_unready.clear();
        for (auto& [port, storage] : m_storage) {
            storage.ResetCycleDiscoveredPorts();
            storage.SetListChanged(false);
        }
    }

    void AddLiteCycleTargets(const HBA_NAME& port, std::span<const RM_NodeInfoEntry> targets)
    {
        std::lock_guard lock(m_lock);
        Add(port, targets);
        std::vector<RM_NodeInfoEntry>& unready = m_unready[port];
        unready.assign(targets.begin(), targets.end());
        std::erase_if(unready, [](const RM_NodeInfoEntry& target) { return target.nodeState & NODE_STATE_READY; });
    }

    // Adds the targets that a full cycle has found for a port. Also adds those that had no SCSI address in the last
    // lite cycle, because a full cycle may leave them out. Otherwise the next lite cycle would find them as a change.
    void AddFullCycleTargets(const HBA_NAME& port, std::span<const RM_NodeInfoEntry> targets)
    {
        std::lock_guard lock(m_lock);
        Add(port, targets);
        Add(port, m_unready[port]);
    }

    // Treats the storage ports of a local port as found again. If the local port cannot be read, this must not look
    // like a loss of storage.
    void KeepStoragePortsOf(const HBA_NAME& port)
    {
        std::lock_guard lock(m_lock);
        for (auto& [name, seen] : m_storage[port])
            seen.SetDiscoveredDuringCycle(seen.IsDiscovered());
    }

    // Stores the storage ports of this cycle for the comparison in the next cycle. Returns true if they differ from
    // those of the last cycle.
    bool StoreCycleAndDetectChanges()
    {
        std::lock_guard lock(m_lock);
        bool changed = false;
        for (auto& [port, storage] : m_storage)
            changed |= StoreCycleAndDetectChanges(storage);
        return changed;
    }

private:
    void Add(const HBA_NAME& port, std::span<const RM_NodeInfoEntry> targets)
    {
        CDiscoWWPNList& storage = m_storage[port];
        for (const RM_NodeInfoEntry& target : targets) {
            if (!(target.nodeState & NODE_STATE_FCP))
                continue;
            if (CDiscoWWPNEntry* known = storage.FindEntry(target.wwpn)) {
                known->SetDiscoveredDuringCycle(true);
            } else if (RM_IsDovovePort(target.wwpn.wwn) != RM_STATUS_OK) {  // not a port of our own adapters
                disco_printf(DISC_LOG_IN_BAND, &target.wwpn, "Adding non-Dovove port discovered ports list");
                storage.AddEntry(CDiscoWWPNEntry(target.wwpn));
            }
        }
    }

    static bool StoreCycleAndDetectChanges(CDiscoWWPNList& storage)
    {
        bool changed = storage.IsListChanged();
        for (auto& [name, port] : storage) {
            changed |= port.IsDiscovered() != port.IsDiscoveredDuringCycle();  // the port was lost, or has come back
            port.SetDiscovered(port.IsDiscoveredDuringCycle());
        }
        return changed;
    }

    std::mutex m_lock;
    // The keys of both maps are the names of local ports.
    std::map<HBA_NAME, CDiscoWWPNList> m_storage;
    std::map<HBA_NAME, std::vector<RM_NodeInfoEntry>> m_unready;  // targets that had no SCSI address yet
};
}  // namespace

static StoragePortHistory& getStoragePortHistory()
{
    static constinit ProcessWide<StoragePortHistory, AfterFork::Recreate> ports;
    return ports.get();
}

// Reads the targets of a local port. Returns false if this fails.
static bool readTargets(const HBA_NAME& port, NodeList& targets)
{
    const auto requestTargets = [&] { return RM_GetAllNodeInfo(THIS_HOST, port, targets.PrepareList()); };
    RM_STATUS status = requestTargets();
    // A list that is too small is reported in three ways, for example by success with a count above the capacity. Use
    // one status for all of them, so that GrowIfTooSmall() allocates a larger list.
    if (status == RM_STATUS_ERROR_BUFFER_TOO_SMALL || targets.GetCount() > targets.GetCapacity())
        status = RM_STATUS_ERROR_MORE_DATA;
    if (targets.GrowIfTooSmall(status))
        status = requestTargets();
    if (!targets)  // the message contains an older name of readStoragePortsIntoHistory(), which calls this function
        disco_printf(DISC_LOG_IN_BAND, &port,
                     "UpdateAllDiscoPortsListWithTargets: Unable to allocate memory to get targets (%u)!",
                     targets.GetCapacity());
    if (status != RM_STATUS_OK)
        disco_printf(DISC_LOG_IN_BAND, &port, "ERROR %u - unable to get targets", status);
    return status == RM_STATUS_OK;
}

// Lite cycles call this function to store which storage ports a local port finds now. If the targets cannot be read,
// the storage ports of the last cycle are kept.
static void readStoragePortsIntoHistory(const HBA_NAME& port)
{
    disco_printf(DISC_LOG_IN_BAND, &port, "Updating discovered ports list with targets for hba");
    constexpr uint32_t INITIAL_CAPACITY = 256;
    NodeList targets(INITIAL_CAPACITY);
    if (!targets)
        disco_printf(DISC_LOG_IN_BAND, &port, "ERROR - unable to allocate node info for get targets");
    if (targets && readTargets(port, targets))
        getStoragePortHistory().AddLiteCycleTargets(port, targets.GetEntries());
    else
        getStoragePortHistory().KeepStoragePortsOf(port);
}

void RecordStoragePorts(const CHbaList& ports)
{
    for (const auto& [name, port] : ports) {
        if (!canDiscoverStoragePorts(port.GetHbaInfo()))
            continue;
        std::vector<RM_NodeInfoEntry> targets(port.GetTargetCount());
        uint32_t count = targets.size();
        port.GetTargets(targets.data(), &count);
        getStoragePortHistory().AddFullCycleTargets(name, targets);
    }
    getStoragePortHistory().StoreCycleAndDetectChanges();  // a full cycle does not need the result
}

// ---- One local port

static void logLocalPortFailure(uint32_t board, RM_STATUS status)
{
    constexpr uint32_t BITS = DISC_LOG_PORT_ERRORS;
    if (status == RM_STATUS_ERROR_HBA_BUSY)
        disco_printf(BITS, nullptr, "RM_GetLocalHBAInfo for local HBA board number %u locked, skipping HBA", board);
    else if (status == RM_STATUS_ERROR_NO_LOCAL_HBA)
        disco_printf(BITS, nullptr, "RM_GetLocalHBAInfo for local HBA board number %u not found, skipping HBA", board);
    else
        disco_printf(BITS, nullptr, "RM_GetLocalHBAInfo for local HBA board number %u returned error %u", board,
                     status);
}

// Returns false if the names of a local iSCSI function cannot be read.
static bool readAndLogISCSINames(const HBA_NAME& port, CDiscISCSINames& names)
{
    if (const RM_STATUS failed = readISCSINames(THIS_HOST, port, names)) {
        disco_printf(DISC_LOG_PORT_ERRORS | DISC_LOG_OOB_ERRORS, &port,
                     "Local port Could not get iSCSI names (error %u)", failed);
        return false;
    }
    disco_printf(DISC_LOG_IN_BAND | DISC_LOG_OOB, &port, "Local port iSCSI initiator name='%s'\n",
                 names.GetInitiatorName());
    return true;
}

bool CPortInfo::LocalPort::ReadFromBoard(uint32_t board, uint32_t boardCount)
{
    constexpr int TRIES = 3;
    // Callers must set word2 (see RM_LocalPort), but RM_GetLocalHBAInfoV4() ignores it. Any number would be as good.
    RM_LocalPort port{.adapterIndex = board, .word2 = boardCount};
    RM_STATUS status = RM_STATUS_ERROR_HBA_BUSY;
    for (int i = 0; i < TRIES && status == RM_STATUS_ERROR_HBA_BUSY; ++i)
        status = RM_GetLocalHBAInfoV4(&port, &info);  // also stores the state of the port in `port`
    if (status != RM_STATUS_OK) {
        logLocalPortFailure(board, status);
        return false;
    }
    // An overheated port also reports its link state. But CHbaEntry has only one field for the link state and the
    // overheating, and the overheating is more important.
    constexpr int PHYSICAL_STATE_SHIFT = 8;  // see CHbaEntry::GetLinkStatus()
    linkStatus = port.overheated ? LINK_STATUS_OVERHEATED : port.portState | port.physicalState << PHYSICAL_STATE_SHIFT;
    return !HasFlag(FUNCTION_ISCSI) || readAndLogISCSINames(info.wwpn, names);
}

// ---- All local ports

static std::vector<uint32_t> readBoardNumbers()
{
    constexpr uint32_t UNUSED_ENTRY = ~0u, MAX_BOARDS = 10000;
    uint32_t count = 256;
    // RM_GetAllLocalHBAInstances() can return fewer board numbers than `count` says. The remaining entries keep the
    // value UNUSED_ENTRY, and are erased at the end.
    std::vector<uint32_t> boards(count, UNUSED_ENTRY);
    RM_STATUS status = RM_GetAllLocalHBAInstances(&count, boards.data());
    if (status == RM_STATUS_ERROR_MORE_DATA) {
        if (count > MAX_BOARDS) {
            disco_printf(DISC_LOG_PORT_ERRORS, nullptr, "Failed to allocate memory for %u board instances", count);
            return {};
        }
        boards.resize(count, UNUSED_ENTRY);
        status = RM_GetAllLocalHBAInstances(&count, boards.data());
    }
    if (status != RM_STATUS_OK) {
        disco_printf(DISC_LOG_PORT_ERRORS, nullptr, "Error %u getting local board instances", status);
        return {};
    }
    std::erase(boards, UNUSED_ENTRY);
    return boards;
}

// Begins an in-band cycle: collects the ports whose details workers must read (m_portsToRead).
//
// A full cycle reads all ports into `newList`. A lite cycle (`lite`) updates `mainList`, and marks the ports that it
// finds with its number, `mark`. It leaves out the ports in `slowList`, because slow discovery reads them.
DiscoPortsResult CPortInfo::BuildDiscoPortsList(const std::shared_ptr<CHbaList>& mainList,
                                                const std::shared_ptr<CHbaList>& newList,
                                                const std::shared_ptr<CHbaList>& slowList, bool lite, uint32_t mark)
{
    m_portsToRead = std::make_shared<CHbaList>();
    m_mainList = mainList;
    m_newList = newList;
    m_isLiteCycle = lite;
    m_discoveryMark = mark;
    getStoragePortHistory().BeginCycle(lite);
    mainList->SetModified(false);

    DiscoPortsResult result = GetLocalPorts(readBoardNumbers());
    // A lite cycle also compares the storage ports that the local ports have found with those of the last cycle.
    if (lite && result == DISCO_PORTS_READY && getStoragePortHistory().StoreCycleAndDetectChanges())
        result = DISCO_PORTS_TARGETS_CHANGED;
    if (lite && result == DISCO_PORTS_READY)
        ProcessLiteDiscovery(slowList.get());  // removes the ports that workers need not read
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Building disco port list done");
    if (result != DISCO_PORTS_READY)  // a full cycle must follow
        m_portsToRead = nullptr;
    return result;
}

// Reads all local ports, and collects those whose details workers must read. A lite cycle only looks for changes, and
// returns the kind of the first change. Otherwise the result is DISCO_PORTS_READY.
DiscoPortsResult CPortInfo::GetLocalPorts(const std::vector<uint32_t>& boards)
{
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Getting local HBA info (%zu local HBAs)", boards.size());
    for (const uint32_t board : boards) {
        LocalPort port;
        if (!port.ReadFromBoard(board, boards.size())) {
            KeepUnreadablePort(port.info.wwpn);  // the name is read first, so it is usually known after a failure
            continue;
        }
        // Store the storage ports of this port for BuildDiscoPortsList(). A full cycle does this later.
        if (m_isLiteCycle && canDiscoverStoragePorts(port.info))
            readStoragePortsIntoHistory(port.info.wwpn);
        std::optional<CHbaEntry> known = m_isLiteCycle ? MarkAsFoundAndCopyKnownPort(port.info.wwpn) : std::nullopt;
        if (!known) {
            AddPortForWorkers(port);
            continue;
        }
        const DiscoPortsResult result = UpdatePortOrRequireFullCycle(*known, port);
        if (result != DISCO_PORTS_READY)
            return result;  // a full cycle follows, which reads all boards again
    }
    return DISCO_PORTS_READY;
}

// Keeps a local port that cannot be read now: a full cycle copies it from the main list into the new list. Lite cycles
// never remove local ports.
void CPortInfo::KeepUnreadablePort(const HBA_NAME& name)
{
    getStoragePortHistory().KeepStoragePortsOf(name);
    if (m_isLiteCycle)
        return;
    const std::optional<CHbaEntry> known = m_mainList->CopyEntry(name);
    std::lock_guard lock(*m_newList);
    if (known)
        m_newList->AddEntry(*known);
}

// Adds the port to the list of the cycle, and to the ports that workers must read.
void CPortInfo::AddPortForWorkers(const LocalPort& port)
{
    disco_printf(DISC_LOG_IN_BAND, &port.info.wwpn, "Adding local adapter to discovery list: %s",
                 DescribePort(port.info).c_str());
    CHbaEntry entry(port.info, /* localPort */ true);
    entry.SetHbaInfoValid(true);
    entry.SetLinkStatus(port.linkStatus);
    entry.SetSpecialFeatures(port.info.functionFlags);
    entry.GetISCSINames() = port.names;
    if (const std::optional<CHbaEntry> known = m_mainList->CopyEntry(port.info.wwpn)) {
        // Keep the old targets and virtual ports until workers have read new ones.
        entry.CopyTargetsAndVPortsFrom(*known);
        entry.ClearVFs();  // workers only add virtual functions, so first remove the old functions
        entry.SetOldTargetCount(known->GetTargetCount());
    }
    CHbaList& list = m_isLiteCycle ? *m_mainList : *m_newList;
    std::lock_guard lock(list);
    list.AddEntry(entry);
    m_portsToRead->AddEntry(entry);
}

// ---- Ports that a lite cycle finds in the main list

std::optional<CHbaEntry> CPortInfo::MarkAsFoundAndCopyKnownPort(const HBA_NAME& name)
{
    std::lock_guard lock(*m_mainList);
    CHbaEntry* known = m_mainList->FindEntry(name);
    if (!known)
        return std::nullopt;
    disco_printf(DISC_LOG_IN_BAND, &name, "Found local HBA in main discovery list");
    known->SetDiscoveryMark(m_discoveryMark);
    return *known;
}

static bool hasVirtualFunctionCountChanged(const CHbaEntry& known)
{
    constexpr uint32_t INITIAL_CAPACITY = 64;
    CallList<RM_VF_LIST, HBA_NAME> functions(INITIAL_CAPACITY);
    const RM_STATUS status = functions.Fill(
        NO_WORKER, [&](RM_VF_LIST* list) { return RM_GetVirtualFunctionList(THIS_HOST, known.GetKey(), list); });
    // If the functions cannot be read, this does not count as a change.
    return status == RM_STATUS_OK && functions.GetEntries().size() != known.GetVFCount();
}

// Compares the entry of the main list with the new state of the port. Returns the kind of the change if a full cycle
// must follow. Otherwise updates the targets of the port.
DiscoPortsResult CPortInfo::UpdatePortOrRequireFullCycle(CHbaEntry& known, const LocalPort& port)
{
    if (known.GetLinkStatus() != port.linkStatus) {
        disco_printf(DISC_LOG_IN_BAND, &known.GetKey(), "Local HBA port state changed");
        return DISCO_PORTS_LINK_CHANGED;
    }
    if (port.HasFlag(FUNCTION_NIC) && hasVirtualFunctionCountChanged(known)) {
        disco_printf(DISC_LOG_IN_BAND, &known.GetKey(), "Port VFCount changed. Doing full rediscovery");
        return DISCO_PORTS_FUNCTIONS_CHANGED;
    }
    // Update the targets of the port. A NIC has none.
    if (port.HasFlag(FUNCTION_ISCSI))
        UpdateIscsiTargetsAndNames(known, port);
    else if (!port.HasFlag(FUNCTION_NIC))
        LetWorkersReadTargetsAgain(known.GetKey());
    return DISCO_PORTS_READY;
}

// Some targets of a Fibre Channel port appear late, although nothing else has changed. So workers read the targets
// again in a few lite cycles.
void CPortInfo::LetWorkersReadTargetsAgain(const HBA_NAME& name)
{
    std::lock_guard lock(*m_mainList);
    CHbaEntry* known = m_mainList->FindEntry(name);
    const bool mustRetry = known && known->GetTargetMapRetries();  // this call also counts the retry
    if (!mustRetry)
        return;
    known->SetOldTargetCount(known->GetTargetCount());  // the worker compares the new number of targets with this one
    m_portsToRead->AddEntry(*known);
}

// Returns true if the state of an iSCSI target has changed.
static bool detectAndLogTargetStateChange(const HBA_NAME& port, const char* name, uint8_t oldFlags, uint8_t newFlags)
{
    if ((oldFlags ^ newFlags) & ISCSI_TARGET_SESSIONS) {
        disco_printf(DISC_LOG_IN_BAND, &port, "Target %s sessions value changed - new sessions=%s", name,
                     newFlags & ISCSI_TARGET_SESSIONS ? "has sessions" : "no sessions");
        return true;
    }
    if ((oldFlags ^ newFlags) & ISCSI_TARGET_CONNECTED) {
        disco_printf(DISC_LOG_IN_BAND, &port, "Target %s state changed - new state=%s", name,
                     newFlags & ISCSI_TARGET_CONNECTED ? "connected" : "disconnected");
        return true;
    }
    return false;
}

// Compares the old and the new targets of an iSCSI function. Returns true if they differ.
static bool detectAndLogTargetChanges(const HBA_NAME& port, const CTargetList& oldTargets,
                                      const CTargetList& newTargets)
{
    if (oldTargets.GetCount() != newTargets.GetCount())
        return true;  // the caller logs that the list has changed
    for (const auto& [key, target] : newTargets) {
        const char* name = key.second.c_str();  // the key consists of the kind and the name of the target
        const CTargetEntry* known = oldTargets.FindEntry(key);
        if (!known) {
            disco_printf(DISC_LOG_IN_BAND, &port, "New iSCSI target %s found on local port", name);
            return true;
        }
        if (detectAndLogTargetStateChange(port, name, known->GetISCSITarget()->flags, target.GetISCSITarget()->flags))
            return true;
    }
    return false;
}

// Updates an iSCSI function in the main list. First reads the targets into `copy`, because the main list must not be
// locked meanwhile.
void CPortInfo::UpdateIscsiTargetsAndNames(CHbaEntry& copy, const LocalPort& port)
{
    const CTargetList oldTargets = copy.CopyTargets();
    iSCSI_AddTargetInfo(&copy, NO_WORKER, KNOWN_TARGETS);  // replaces the targets in `copy`
    const bool targetsChanged = detectAndLogTargetChanges(copy.GetKey(), oldTargets, copy.CopyTargets());
    if (targetsChanged)
        disco_printf(DISC_LOG_IN_BAND, &copy.GetKey(), "Local port iSCSI target list changed");
    const bool namesChanged = copy.GetISCSINames() != port.names;

    std::lock_guard lock(*m_mainList);
    if (CHbaEntry* stored = m_mainList->FindEntry(copy.GetKey())) {
        stored->GetISCSINames() = port.names;
        stored->CopyTargetsAndVPortsFrom(copy);
    }
    if (targetsChanged || namesChanged)
        m_mainList->SetModified(true);
}

// ---- Selection of the ports that workers read in a lite cycle

// Removes the ports that workers need not read in a lite cycle from m_portsToRead. `slowList` contains the ports that
// slow discovery reads (see SlowDiscover.h), and can be null.
void CPortInfo::ProcessLiteDiscovery(CHbaList* slowList)
{
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Lite discovery - checking for previously discovered HBAs");
    for (CHbaEntry* port = m_portsToRead->GetFirstEntry(); port; port = m_portsToRead->GetNextEntry()) {
        // Mark this copy of the port, because a worker may add it to the main list. The next function marks the entry
        // that a list already contains.
        port->SetDiscoveryMark(m_discoveryMark);
        if (!MarkAsFoundAndDecideWhetherToRead(*port, slowList))
            m_portsToRead->RemoveCurrentEntry();
    }
}

// Marks the port in the main list or in the slow list, so that it is not removed from this list at the end of the
// cycle. Returns true if workers must read the port.
bool CPortInfo::MarkAsFoundAndDecideWhetherToRead(CHbaEntry& port, CHbaList* slowList)
{
    std::lock_guard lock(*m_mainList);
    if (CHbaEntry* known = m_mainList->FindEntry(port.GetKey())) {
        disco_printf(DISC_LOG_IN_BAND, &port.GetKey(), "Found in main discovery list for system %s",
                     known->GetHostName().c_str());
        known->SetDiscoveryMark(m_discoveryMark);
        port.SetHbaInfoValid(true);  // workers need not read the attributes again
        if (known->IsLocalPort())
            return true;  // m_portsToRead contains only the local ports that must be read
        const uint32_t retriesLeft = known->GetTargetMapRetries();  // how often the targets must still be read again
        return retriesLeft > 0;
    }
    // Slow discovery reads the ports of the slow list. So workers need not read them.
    if (!slowList)
        return true;
    std::lock_guard slowLock(*slowList);
    CHbaEntry* slow = slowList->FindEntry(port.GetKey());
    if (!slow)
        return true;
    disco_printf(DISC_LOG_IN_BAND, &port.GetKey(), "found on slow discovery list");
    slow->SetDiscoveryMark(m_discoveryMark);
    return false;
}
