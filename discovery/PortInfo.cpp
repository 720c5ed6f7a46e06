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
    CDiscISCSINames names;  // of an iSCSI function

    bool Read(uint32_t board, uint32_t boards);  // false: it cannot be read now
    bool Is(RM_FunctionFlag function) const { return info.functionFlags & function; }
};

// ---- Storage that the local ports see

static bool seesStorage(const HBA_info_v4& port)  // through Fibre Channel
{
    return !(port.functionFlags & (FUNCTION_ISCSI | FUNCTION_NIC)) && !(port.adapterType & ADAPTER_TYPE_TARGET_MODE);
}

namespace {
// The storage ports of other makers that each local port has reported, for the life of the process.
class SeenStorage {
public:
    void BeginCycle(bool lite)
    {
        std::lock_guard lock(m_lock);
        if (lite)
            m_unready.clear();
        for (auto& [port, storage] : m_storage) {
            storage.ResetCycleDiscoveredPorts();
            storage.SetListChanged(false);
        }
    }

    void AddReported(const HBA_NAME& port, std::span<const RM_NodeInfoEntry> targets)
    {
        std::lock_guard lock(m_lock);
        Add(port, targets);
        std::vector<RM_NodeInfoEntry>& unready = m_unready[port];
        unready.assign(targets.begin(), targets.end());
        std::erase_if(unready, [](const RM_NodeInfoEntry& target) { return target.nodeState & NODE_STATE_READY; });
    }

    // Lists may lack storage that is not ready. It counts all the same, or each cycle would become a full one.
    void AddListed(const HBA_NAME& port, std::span<const RM_NodeInfoEntry> targets)
    {
        std::lock_guard lock(m_lock);
        Add(port, targets);
        Add(port, m_unready[port]);
    }

    // For a port that cannot tell now what it sees.
    void Keep(const HBA_NAME& port)
    {
        std::lock_guard lock(m_lock);
        for (auto& [name, seen] : m_storage[port])
            seen.SetDiscoveredDuringCycle(seen.IsDiscovered());
    }

    // Whether storage came or went for any port. What this cycle saw is what the next one is compared with.
    bool Compare()
    {
        std::lock_guard lock(m_lock);
        bool changed = false;
        for (auto& [port, storage] : m_storage)
            changed |= Compare(storage);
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
            } else if (RM_IsDovovePort(target.wwpn.wwn) != RM_STATUS_OK) {
                disco_printf(DISC_LOG_IN_BAND, &target.wwpn, "Adding non-Dovove port discovered ports list");
                storage.AddEntry(CDiscoWWPNEntry(target.wwpn));
            }
        }
    }

    static bool Compare(CDiscoWWPNList& storage)
    {
        bool changed = storage.IsListChanged();
        for (auto& [name, port] : storage) {
            changed |= port.IsDiscovered() != port.IsDiscoveredDuringCycle();
            port.SetDiscovered(port.IsDiscoveredDuringCycle());
        }
        return changed;
    }

    std::mutex m_lock;
    std::map<HBA_NAME, CDiscoWWPNList> m_storage;
    std::map<HBA_NAME, std::vector<RM_NodeInfoEntry>> m_unready;  // as the last lite cycle saw it
};
}  // namespace

static SeenStorage& allDiscoPorts()
{
    static constinit ProcessWide<SeenStorage, AfterFork::Recreate> ports;
    return ports.get();
}

// False when the port cannot tell them now.
static bool readTargets(const HBA_NAME& port, NodeList& targets)
{
    const auto ask = [&] { return RM_GetAllNodeInfo(THIS_HOST, port, targets.PrepareList()); };
    RM_STATUS status = ask();
    if (status == RM_STATUS_ERROR_BUFFER_TOO_SMALL || targets.GetCount() > targets.GetCapacity())
        status = RM_STATUS_ERROR_MORE_DATA;
    if (targets.GrowIfTooSmall(status))
        status = ask();
    if (!targets)
        disco_printf(DISC_LOG_IN_BAND, &port,
                     "UpdateAllDiscoPortsListWithTargets: Unable to allocate memory to get targets (%u)!",
                     targets.GetCapacity());
    if (status != RM_STATUS_OK)
        disco_printf(DISC_LOG_IN_BAND, &port, "ERROR %u - unable to get targets", status);
    return status == RM_STATUS_OK;
}

static void updateAllDiscoPortsWithTargets(const HBA_NAME& port)
{
    disco_printf(DISC_LOG_IN_BAND, &port, "Updating discovered ports list with targets for hba");
    NodeList targets(256);
    if (!targets)
        disco_printf(DISC_LOG_IN_BAND, &port, "ERROR - unable to allocate node info for get targets");
    if (targets && readTargets(port, targets))
        allDiscoPorts().AddReported(port, targets.GetEntries());
    else
        allDiscoPorts().Keep(port);
}

void RecordStoragePorts(const CHbaList& ports)
{
    for (const auto& [name, port] : ports) {
        if (!seesStorage(port.GetHbaInfo()))
            continue;
        std::vector<RM_NodeInfoEntry> targets(port.GetTargetCount());
        uint32_t count = targets.size();
        port.GetTargets(targets.data(), &count);
        allDiscoPorts().AddListed(name, targets);
    }
    allDiscoPorts().Compare();
}

// ---- One port of this host

static void logFailure(uint32_t board, RM_STATUS status)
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

static bool readNames(const HBA_NAME& port, CDiscISCSINames& names)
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

bool CPortInfo::LocalPort::Read(uint32_t board, uint32_t boards)
{
    constexpr int TRIES = 3;
    RM_LocalPort request{.adapterIndex = board, .word2 = boards};
    RM_STATUS status = RM_STATUS_ERROR_HBA_BUSY;
    for (int i = 0; i < TRIES && status == RM_STATUS_ERROR_HBA_BUSY; ++i)
        status = RM_GetLocalHBAInfoV4(&request, &info);
    if (status != RM_STATUS_OK) {
        logFailure(board, status);
        return false;
    }
    // An overheated port reports its states, too; discovery knows but one word for it.
    linkStatus = request.overheated ? LINK_STATUS_OVERHEATED : request.portState | request.physicalState << 8;
    return !Is(FUNCTION_ISCSI) || readNames(info.wwpn, names);
}

// ---- All ports of this host

static std::vector<uint32_t> readBoards()
{
    constexpr uint32_t NO_BOARD = ~0u, MOST_BOARDS = 10000;
    uint32_t count = 256;
    std::vector<uint32_t> boards(count, NO_BOARD);  // fewer may be written than are counted
    RM_STATUS status = RM_GetAllLocalHBAInstances(&count, boards.data());
    if (status == RM_STATUS_ERROR_MORE_DATA) {
        if (count > MOST_BOARDS) {
            disco_printf(DISC_LOG_PORT_ERRORS, nullptr, "Failed to allocate memory for %u board instances", count);
            return {};
        }
        boards.resize(count, NO_BOARD);
        status = RM_GetAllLocalHBAInstances(&count, boards.data());
    }
    if (status != RM_STATUS_OK) {
        disco_printf(DISC_LOG_PORT_ERRORS, nullptr, "Error %u getting local board instances", status);
        return {};
    }
    std::erase(boards, NO_BOARD);
    return boards;
}

DiscoPortsResult CPortInfo::BuildDiscoPortsList(const std::shared_ptr<CHbaList>& mainList,
                                                const std::shared_ptr<CHbaList>& newList,
                                                const std::shared_ptr<CHbaList>& slowList, bool lite, uint32_t mark)
{
    m_portsToRead = std::make_shared<CHbaList>();
    m_mainList = mainList;
    m_newList = newList;
    m_isLiteCycle = lite;
    m_discoveryMark = mark;
    allDiscoPorts().BeginCycle(lite);
    mainList->SetModified(false);

    DiscoPortsResult result = GetLocalPorts(readBoards());
    if (lite && result == DISCO_PORTS_READY) {
        if (allDiscoPorts().Compare())
            result = DISCO_PORTS_TARGETS_CHANGED;
        else
            ProcessLiteDiscovery(slowList.get());
    }
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Building disco port list done");
    if (result != DISCO_PORTS_READY)
        m_portsToRead = nullptr;
    return result;
}

DiscoPortsResult CPortInfo::GetLocalPorts(const std::vector<uint32_t>& boards)
{
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Getting local HBA info (%zu local HBAs)", boards.size());
    for (const uint32_t board : boards) {
        LocalPort port;
        if (!port.Read(board, boards.size())) {
            CopyKnownPort(port.info.wwpn);
            continue;
        }
        if (m_isLiteCycle && seesStorage(port.info))  // workers read it in a full cycle
            updateAllDiscoPortsWithTargets(port.info.wwpn);
        std::optional<CHbaEntry> known = m_isLiteCycle ? MarkAndCopyKnownPort(port.info.wwpn) : std::nullopt;
        if (!known)
            AddPort(port);
        else if (const DiscoPortsResult changed = UpdateKnownPort(*known, port))
            return changed;
    }
    return DISCO_PORTS_READY;
}

// A port that cannot be read now stays as it is. A lite cycle removes no local port anyway.
void CPortInfo::CopyKnownPort(const HBA_NAME& name)
{
    allDiscoPorts().Keep(name);
    if (m_isLiteCycle)
        return;
    const std::optional<CHbaEntry> known = m_mainList->CopyEntry(name);
    std::lock_guard lock(*m_newList);
    if (known)
        m_newList->AddEntry(*known);
}

void CPortInfo::AddPort(const LocalPort& port)
{
    disco_printf(DISC_LOG_IN_BAND, &port.info.wwpn, "Adding local adapter to discovery list: %s",
                 DescribePort(port.info).c_str());
    CHbaEntry entry(port.info, true);
    entry.SetHbaInfoValid(true);
    entry.SetLinkStatus(port.linkStatus);
    entry.SetSpecialFeatures(port.info.functionFlags);
    entry.GetISCSINames() = port.names;
    if (const std::optional<CHbaEntry> known = m_mainList->CopyEntry(port.info.wwpn)) {
        entry.CopyReadingsFrom(*known);  // they hold until newer ones can be had
        entry.ClearVFs();            // new ones are added to those that are there
        entry.SetOldTargetCount(known->GetTargetCount());
    }
    CHbaList& list = m_isLiteCycle ? *m_mainList : *m_newList;
    std::lock_guard lock(list);
    list.AddEntry(entry);
    m_portsToRead->AddEntry(entry);
}

// ---- Known ports in a lite cycle. They are read first, then the main list is locked.

std::optional<CHbaEntry> CPortInfo::MarkAndCopyKnownPort(const HBA_NAME& name)
{
    std::lock_guard lock(*m_mainList);
    CHbaEntry* known = m_mainList->FindEntry(name);
    if (!known)
        return std::nullopt;
    disco_printf(DISC_LOG_IN_BAND, &name, "Found local HBA in main discovery list");
    known->SetDiscoveryMark(m_discoveryMark);
    return *known;
}

static bool functionCountChanged(const CHbaEntry& known)
{
    CallList<RM_VF_LIST, HBA_NAME> functions(64);
    const RM_STATUS status = functions.Fill(
        nullptr, [&](RM_VF_LIST* list) { return RM_GetVirtualFunctionList(THIS_HOST, known.GetKey(), list); });
    return status == RM_STATUS_OK && functions.GetEntries().size() != known.GetVFCount();
}

DiscoPortsResult CPortInfo::UpdateKnownPort(CHbaEntry& known, const LocalPort& port)
{
    if (known.GetLinkStatus() != port.linkStatus) {
        disco_printf(DISC_LOG_IN_BAND, &known.GetKey(), "Local HBA port state changed");
        return DISCO_PORTS_LINK_CHANGED;
    }
    if (port.Is(FUNCTION_NIC) && functionCountChanged(known)) {
        disco_printf(DISC_LOG_IN_BAND, &known.GetKey(), "Port VFCount changed. Doing full rediscovery");
        return DISCO_PORTS_FUNCTIONS_CHANGED;
    }
    if (port.Is(FUNCTION_ISCSI))
        UpdateISCSIPort(known, port);
    else if (!port.Is(FUNCTION_NIC))
        QueueTargetRetry(known.GetKey());
    return DISCO_PORTS_READY;
}

// Targets may come late after a change: for a few cycles workers look again.
void CPortInfo::QueueTargetRetry(const HBA_NAME& name)
{
    std::lock_guard lock(*m_mainList);
    CHbaEntry* known = m_mainList->FindEntry(name);
    if (!known || !known->GetTargetMapRetries())
        return;
    known->SetOldTargetCount(known->GetTargetCount());
    m_portsToRead->AddEntry(*known);
}

static bool stateChanged(const HBA_NAME& port, const char* name, uint8_t former, uint8_t state)
{
    if ((former ^ state) & ISCSI_TARGET_SESSIONS) {
        disco_printf(DISC_LOG_IN_BAND, &port, "Target %s sessions value changed - new sessions=%s", name,
                     state & ISCSI_TARGET_SESSIONS ? "has sessions" : "no sessions");
        return true;
    }
    if ((former ^ state) & ISCSI_TARGET_CONNECTED) {
        disco_printf(DISC_LOG_IN_BAND, &port, "Target %s state changed - new state=%s", name,
                     state & ISCSI_TARGET_CONNECTED ? "connected" : "disconnected");
        return true;
    }
    return false;
}

static bool haveChanged(const HBA_NAME& port, const CTargetList& former, const CTargetList& targets)
{
    if (former.GetCount() != targets.GetCount())
        return true;
    for (const auto& [key, target] : targets) {
        const char* name = key.second.c_str();
        const CTargetEntry* known = former.FindEntry(key);
        if (!known) {
            disco_printf(DISC_LOG_IN_BAND, &port, "New iSCSI target %s found on local port", name);
            return true;
        }
        if (stateChanged(port, name, known->GetISCSITarget()->flags, target.GetISCSITarget()->flags))
            return true;
    }
    return false;
}

void CPortInfo::UpdateISCSIPort(CHbaEntry& known, const LocalPort& port)
{
    const CTargetList former = known.CopyTargets();
    iSCSI_AddTargetInfo(&known, nullptr, false);
    const bool targetsChanged = haveChanged(known.GetKey(), former, known.CopyTargets());
    if (targetsChanged)
        disco_printf(DISC_LOG_IN_BAND, &known.GetKey(), "Local port iSCSI target list changed");
    const bool renamed = known.GetISCSINames() != port.names;

    std::lock_guard lock(*m_mainList);
    if (CHbaEntry* stored = m_mainList->FindEntry(known.GetKey())) {
        stored->GetISCSINames() = port.names;
        stored->CopyReadingsFrom(known);
    }
    if (targetsChanged || renamed)
        m_mainList->SetModified(true);
}

// ---- Which ports workers have to read in a lite cycle

void CPortInfo::ProcessLiteDiscovery(CHbaList* slowList)
{
    disco_printf(DISC_LOG_IN_BAND, nullptr, "Lite discovery - checking for previously discovered HBAs");
    for (CHbaEntry* port = m_portsToRead->GetFirstEntry(); port; port = m_portsToRead->GetNextEntry()) {
        port->SetDiscoveryMark(m_discoveryMark);
        if (!PrepareForReading(*port, slowList))
            m_portsToRead->RemoveCurrentEntry();
    }
}

bool CPortInfo::PrepareForReading(CHbaEntry& port, CHbaList* slowList)
{
    std::lock_guard lock(*m_mainList);
    if (CHbaEntry* known = m_mainList->FindEntry(port.GetKey())) {
        disco_printf(DISC_LOG_IN_BAND, &port.GetKey(), "Found in main discovery list for system %s",
                     known->GetHostName().c_str());
        known->SetDiscoveryMark(m_discoveryMark);
        port.SetHbaInfoValid(true);
        return known->IsLocalPort() || known->GetTargetMapRetries();
    }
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
