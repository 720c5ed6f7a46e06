// This part of CRizWWNMgmt runs in the change thread. It writes new names to the adapters, and lists the names of all
// ports in the storage network.
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/outofservice/Restarts.h"
#include "rmapi/config/names/WwnManager.h"
#include "rmapi/config/vports/VirtualPorts.h"

constexpr char THREAD[] = "[WWNMgmtChange(DiscoveryProc)] ";

void* CRizWWNMgmt::DiscoveryThreadProc(void* manager)
{
    static_cast<CRizWWNMgmt*>(manager)->DiscoveryProc();
    return nullptr;
}

// Runs in the change thread. Makes the changes that callers have queued, and then lists the names in the storage
// network if a caller has requested this.
void CRizWWNMgmt::DiscoveryProc()
{
    while (!ThreadsTerminated()) {
        m_ChangeThread.WaitForSignal(CRizThread::NO_TIME_LIMIT);
        for (CRizWWN& record : m_Records) {
            if (ThreadsTerminated() || GetPendingChangeCount() == 0)
                break;
            const CRizWWN before = copyRecordUnderLock(record);
            if (!before.m_IsChangeInProgress)
                continue;
            const ChangeResult result = executeWwnChange(record, before);
            std::lock_guard lock(m_Lock);
            record.m_ChangeStatus = result.status;
            record.m_ChangeWwnStatus = result.wwnStatus;
            record.m_ChangeDoneTime = std::chrono::steady_clock::now();
            record.m_FlashNames.reset();  // the change can have replaced the names in flash
            record.m_IsChangeInProgress = false;
            record.m_ChangeDone = true;
            DecrementPendingChangeCount();
        }
        discoverWwnsInSanIfRequested();
    }
}

// ---- Changing names

// Sets `found` to true if the port has volatile names, which it would use instead of new non-volatile names. If the
// record contains none, reads the adapter, because another process may have set volatile names.
RM_STATUS CRizWWNMgmt::detectVolatileWwnsBeforeChange(CRizWWN record, bool& found)
{
    found = record.m_VolatileSupported && (record.m_RunningVolatile || record.m_Pending == PENDING_VOLATILE);
    if (found || !record.m_VolatileSupported)
        return RM_STATUS_OK;
    record.FillObject(WWN_READ_NON_VOLATILE);
    record.FillObject(WWN_READ_VOLATILE);
    // An adapter without volatile names reports its non-volatile names instead.
    found = record.m_Volatile.names != record.m_NonVolatile.names;
    return record.checkWwnsForNextRestartAreKnown();
}

// Sets `found` to true if the port would start with volatile names instead of the new non-volatile names.
//
// SLI-3 adapters are not checked. Until they restart, they can report their current names instead of the next names.
// The caller would then clear the volatile names, which restarts the adapter.
RM_STATUS CRizWWNMgmt::detectOverridingVolatileWwns(CRizWWN record, bool& found)
{
    found = false;
    if (!record.m_VolatileSupported || !RizIsSli4(int(record.m_Board)))
        return RM_STATUS_OK;
    const RM_STATUS failed = record.FillObject(WWN_READ_VOLATILE);
    found = !failed && record.m_Volatile.names != record.m_Change.names;
    return failed;
}

// Writes the data file before the adapter. In the reverse order, the old names would be lost if the process was killed
// in between.
CRizWWNMgmt::ChangeResult CRizWWNMgmt::writeWwnsToFileAndAdapter(const CRizWWN& planned)
{
    const int board = int(planned.m_Board);
    const auto& [names, kind] = planned.m_Change;
    CRizWWN former;  // the record that the file contained before
    {
        std::lock_guard lock(m_Lock);
        if (const ChangeResult refusal = checkAndWriteWwnChangeToFile(planned, former); refusal.status)
            return refusal;
    }
    const RM_STATUS failed = ChangeAdapterWWN(board, names.wwpn, names.wwnn, int(kind));
    if (!failed)
        return {};
    log(THREAD, "Low-level error encountered on Board ", board, ". ReturnStat: ", failed);
    // The adapter may have stored the new names although the command has failed. So restore the old record in the file
    // only if the adapter does not report the new names.
    CRizWWN current = planned;  // receives what the adapter contains now
    current.FillObject(kind == WWN_CHANGE_VOLATILE ? WWN_READ_VOLATILE : WWN_READ_NON_VOLATILE);
    const CRizWWN::Reading& reading = kind == WWN_CHANGE_VOLATILE ? current.m_Volatile : current.m_NonVolatile;
    if (!reading.failure && reading.names != names) {
        std::lock_guard lock(m_Lock);
        updateWwnRecordInFile(planned.m_Board, former);
    }
    return {convertWwnStatusToRmStatus(failed)};
}

// Stores a change in the record of this process, after the adapter has received the new names.
void CRizWWNMgmt::storeWwnChangeInRecord(CRizWWN& record, const CRizWWN& planned)
{
    std::lock_guard lock(m_Lock);
    record.m_Configured = planned.m_Configured;
    record.m_Pending = planned.m_Pending;
    record.m_RebootNeeded = true;
    record.m_FileNamesAfterChange = readWwnsForNextRestartFromFile(record);
    record.m_IsPendingInFile = record.m_FileNamesAfterChange == planned.m_Configured;
    logComment(m_pLog.get(), "Write objects to file. (after a name change or restore). Time: ", LogFile::todayDate());
    logAllWwnRecords();
}

// Clears the volatile names of a port, which would replace its new non-volatile names. If none were detected before,
// checks again: volatile names that were the same as the old non-volatile names can only be detected now.
RM_STATUS CRizWWNMgmt::clearVolatileWwnsAfterChange(const CRizWWN& before, bool wereDetectedBefore) const
{
    if (!wereDetectedBefore) {
        bool areDetectedNow = false;
        const RM_STATUS failed = detectOverridingVolatileWwns(before, areDetectedNow);
        if (failed || !areDetectedNow)
            return failed;
    }
    const int board = int(before.m_Board);
    const RM_STATUS result = ChangeAdapterWWN(board, {}, {}, RIZ_WRITE_WWN_VOLATILE);
    log(THREAD, "Write zeros to Volatile memory on Board ", board, ". ReturnStat: ", result);
    return convertWwnStatusToRmStatus(result);
}

// Makes the change that is queued in `record`. `before` is a copy of `record` from before the change, which can be read
// without m_Lock.
CRizWWNMgmt::ChangeResult CRizWWNMgmt::executeWwnChange(CRizWWN& record, const CRizWWN& before)
{
    const int board = int(before.m_Board);
    const auto& [names, kind] = before.m_Change;
    const bool isVolatile = kind == WWN_CHANGE_VOLATILE;
    log(THREAD, "Ready to acquire semaphor. Board = ", board, ". ChangeType = ", kind);
    const bool isWwpnOfVirtualPort =
        before.m_WwpnMustBeUnique && std::ranges::count(listWwpnsOfLocalVirtualPorts(), names.wwpn) > 0;
    const AdapterLock semaphore(board);
    if (!semaphore) {
        log(THREAD, "Failed to acquired semaphor on Board ", board);
        return {RM_STATUS_ERROR_HBA_BUSY};
    }
    // A non-volatile change must also clear the volatile names, because the port would use them instead of its new
    // names.
    bool hasVolatileNames = false;
    if (!isVolatile)
        if (const RM_STATUS failed = detectVolatileWwnsBeforeChange(before, hasVolatileNames))
            return {failed};
    const bool isUnknownKind = kind > WWN_CHANGE_NON_VOLATILE;
    if (isUnknownKind)
        return {RM_STATUS_ERROR};  // the failure of a read has priority
    if (isWwpnOfVirtualPort) {
        log(THREAD, "RM_STATUS_ERROR_WWN_DUPLICATE on Board ", board, " with a virtual port");
        return {RM_STATUS_ERROR_WWN_DUPLICATE, RM_WWN_STATUS_DUPLICATE};
    }
    // An SLI-3 adapter restarts when its volatile names are set or cleared. So check first whether it may restart.
    // ChangeAdapterWWN() makes the same check for all adapters.
    if ((isVolatile || hasVolatileNames) && !canRestartOrLogReason(board))
        return {RM_STATUS_ERROR_LIBKDL};
    CRizWWN planned = before;
    planned.m_Configured = names;
    planned.m_Pending = isVolatile ? PENDING_VOLATILE : PENDING_NON_VOLATILE;
    if (const ChangeResult failure = writeWwnsToFileAndAdapter(planned); failure.status)
        return failure;
    storeWwnChangeInRecord(record, planned);
    if (isVolatile)
        return {RM_STATUS_OK, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT};
    return {clearVolatileWwnsAfterChange(before, hasVolatileNames), RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT};
}

// ---- Collecting the names in the storage network

// Lists all names in the storage network, if a caller has requested this.
void CRizWWNMgmt::discoverWwnsInSanIfRequested()
{
    if (std::lock_guard lock(m_Lock); !m_DiscoveryRequested)
        return;
    log(THREAD, "m_bDoingDiscovery == RIZ_TRUE ");
    std::vector<CRizWWNDisco> names;
    for (size_t board = 0; board < m_Records.size() && !ThreadsTerminated(); ++board)
        addWwnsFoundByBoard(int(board), names);
    std::lock_guard lock(m_Lock);
    m_SanNames = std::move(names);
    m_DiscoveryRequested = false;
    m_DiscoveryDone = true;
}

// Adds the names of a port that the local port `handle` has found in the storage network. `index` is the position in
// the list of found ports.
void CRizWWNMgmt::addWwnsOfDiscoveredPort(HBA_HANDLE handle, uint32_t index, std::vector<CRizWWNDisco>& names) const
{
    HBA_PORTATTRIBUTES discovered{};
    const auto read = [&] {
        const HBA_STATUS result = HBA_GetDiscoveredPortAttributes(handle, 0, index, &discovered);
        if (result != HBA_STATUS_OK)
            log(THREAD, "HBA_GetDiscoveredPortAttributes != HBA_STATUS_OK");
        return result;
    };
    HBA_STATUS status = readAndRefreshIfStale(handle, read);
    if (status != HBA_STATUS_OK)
        status = read();  // after a single failure, the names of this port must not count as unused
    const HBA_NAME port = toHbaName(discovered.PortWWN), fabric = toHbaName(discovered.FabricName);
    // Skip other local ports (ports with a board number): addWwnsFoundByBoard() is called for each of them.
    if (status != HBA_STATUS_OK || RizGetBoardNumber(&port) != -1)
        return;
    names.emplace_back(port, discovered.PortType, NO_BOARD);
    names.emplace_back(toHbaName(discovered.NodeWWN), discovered.PortType, NO_BOARD);
    if (fabric != HBA_NAME{})
        names.emplace_back(fabric, discovered.PortType, NO_BOARD);
}

// Adds the names of a local port, and of all ports that it has found in the storage network. Adds nothing if the port
// cannot be read, or if another process holds its semaphore.
void CRizWWNMgmt::addWwnsFoundByBoard(int board, std::vector<CRizWWNDisco>& names) const
{
    HBA_HANDLE handle = 0;
    const int index = RizBrdNumToHbaApiBrdNum(board);
    if (index < 0 || OpenLocalAdapter(index, &handle) != RM_STATUS_OK)
        return;
    const LocalAdapterHandle adapter(handle);
    const AdapterLock semaphore(board);
    if (!semaphore)
        return;

    // Like readAndRefreshIfStale(), but with an entry in the log.
    HBA_PORTATTRIBUTES ownAttributes{};
    HBA_STATUS status = HBA_GetAdapterPortAttributes(handle, 0, &ownAttributes);
    if (status == HBA_STATUS_ERROR_STALE_DATA) {
        log(THREAD, "HBA_GetAdapterPortAttributes STALE ");
        HBA_RefreshInformation(handle);
        status = HBA_GetAdapterPortAttributes(handle, 0, &ownAttributes);
    }
    if (status != HBA_STATUS_OK && status != HBA_STATUS_ERROR_STALE_DATA)
        return;
    if (ownAttributes.NumberofDiscoveredPorts)
        log(THREAD, "cPortAttributes.NumberofDiscoveredPorts = ", ownAttributes.NumberofDiscoveredPorts);
    else
        log(THREAD, "NumberofDiscoveredPorts = 0 ");
    names.emplace_back(toHbaName(ownAttributes.PortWWN), ownAttributes.PortType, board);
    names.emplace_back(toHbaName(ownAttributes.NodeWWN), ownAttributes.PortType, board);

    for (uint32_t i = 0; i < ownAttributes.NumberofDiscoveredPorts && !ThreadsTerminated(); ++i)
        addWwnsOfDiscoveredPort(handle, i, names);
}
