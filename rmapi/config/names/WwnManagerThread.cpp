// The change thread: it writes queued names into their adapter, and collects the names that the SAN has.
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/outofservice/Restarts.h"
#include "rmapi/config/names/WwnManager.h"

constexpr char THREAD[] = "[WWNMgmtChange(DiscoveryProc)] ";

void* CRizWWNMgmt::DiscoveryThreadProc(void* manager)
{
    static_cast<CRizWWNMgmt*>(manager)->DiscoveryProc();
    return nullptr;
}

void CRizWWNMgmt::DiscoveryProc()
{
    while (!ThreadsTerminated()) {
        m_ChangeThread.WaitForSignal(-1);
        for (CRizWWN& record : m_Records) {
            if (ThreadsTerminated() || GetPendingChangeCount() == 0)
                break;
            const CRizWWN before = copyRecord(record);
            if (!before.m_ChangePending)
                continue;
            const ChangeResult result = executeChange(record, before);
            std::lock_guard lock(m_Lock);
            record.m_ChangeStatus = result.status;
            record.m_ChangeWwnStatus = result.wwnStatus;
            record.m_ChangeDoneTime = std::chrono::steady_clock::now();
            record.m_FlashNames.reset();
            record.m_ChangePending = false;
            record.m_ChangeDone = true;
            DecrementPendingChangeCount();
        }
        discoverNames();
    }
}

// ---- A change

// Whether volatile names would hide new non-volatile ones after a reboot. Where the record knows of none, the adapter
// is asked: an earlier clearing may have failed, or another process have set some.
RM_STATUS CRizWWNMgmt::findVolatileNames(CRizWWN record, bool& found)
{
    found = record.m_VolatileSupported && (record.m_RunningVolatile || record.m_Pending == PENDING_VOLATILE);
    if (found || !record.m_VolatileSupported)
        return RM_STATUS_OK;
    record.FillObject(WWN_READ_NON_VOLATILE);
    record.FillObject(WWN_READ_VOLATILE);
    found = record.m_Volatile.names != record.m_NonVolatile.names;
    return record.getNextNamesFailure();
}

// Whether the port would start with others than those that were just written to flash. Adapters below SLI-4 may tell
// the names in use until they restart, and to clear volatile names restarts them: they are not asked.
RM_STATUS CRizWWNMgmt::findOverridingNames(CRizWWN record, bool& found)
{
    found = false;
    if (!record.m_VolatileSupported || !RizIsSli4(int(record.m_Board)))
        return RM_STATUS_OK;
    const RM_STATUS failed = record.FillObject(WWN_READ_VOLATILE);
    found = !failed && record.m_Volatile.names != record.m_Change.names;
    return failed;
}

// The file first, or a process that is killed in between would leave a change that nobody knows of, and take the former
// names with it.
CRizWWNMgmt::ChangeResult CRizWWNMgmt::writeNames(const CRizWWN& planned)
{
    const int board = int(planned.m_Board);
    const auto& [names, kind] = planned.m_Change;
    CRizWWN former;
    {
        std::lock_guard lock(m_Lock);
        if (const ChangeResult refusal = reserveNames(planned, former); refusal.status)
            return refusal;
    }
    const RM_STATUS failed = ChangeAdapterWWN(board, names.wwpn, names.wwnn, int(kind));
    if (!failed)
        return {};
    log(THREAD, "Low-level error encountered on Board ", board, ". ReturnStat: ", failed);
    // A write that only answered too late has its effect. So the file goes on telling of it, unless the adapter is
    // known not to have the names.
    CRizWWN now = planned;
    now.FillObject(kind == WWN_CHANGE_VOLATILE ? WWN_READ_VOLATILE : WWN_READ_NON_VOLATILE);
    const CRizWWN::Reading& reading = kind == WWN_CHANGE_VOLATILE ? now.m_Volatile : now.m_NonVolatile;
    if (!reading.failure && reading.names != names) {
        std::lock_guard lock(m_Lock);
        updateStoredRecord(planned.m_Board, former);
    }
    return {convertWwnStatus(failed)};
}

CRizWWNMgmt::ChangeResult CRizWWNMgmt::executeChange(CRizWWN& record, const CRizWWN& before)
{
    const int board = int(before.m_Board);
    const auto& [names, kind] = before.m_Change;
    const bool isVolatile = kind == WWN_CHANGE_VOLATILE;
    log(THREAD, "Ready to acquire semaphor. Board = ", board, ". ChangeType = ", kind);
    const AdapterLock semaphore(board);
    if (!semaphore) {
        log(THREAD, "Failed to acquired semaphor on Board ", board);
        return {RM_STATUS_ERROR_HBA_BUSY};
    }
    bool mustClear = false;
    if (const RM_STATUS failed = isVolatile ? RM_STATUS_OK : findVolatileNames(before, mustClear))
        return {failed};
    if (kind > WWN_CHANGE_NON_VOLATILE)
        return {RM_STATUS_ERROR};
    // Adapters below SLI-4 restart to take volatile names, and to lose them.
    if ((isVolatile || mustClear) && !approveRestart(board))
        return {RM_STATUS_ERROR_LIBKDL};
    CRizWWN planned = before;
    planned.m_Configured = names;
    planned.m_Pending = isVolatile ? PENDING_VOLATILE : PENDING_NON_VOLATILE;
    if (const ChangeResult failure = writeNames(planned); failure.status)
        return failure;
    {
        std::lock_guard lock(m_Lock);
        record.m_Configured = planned.m_Configured;
        record.m_Pending = planned.m_Pending;
        record.m_RebootNeeded = true;
        record.m_FileNamesAfterChange = readNextNamesFromFile(record);
        record.m_IsPendingInFile = record.m_FileNamesAfterChange == names;
        logComment(m_pLog.get(),
                   "Write objects to file. (after a name change or restore). Time: ", LogFile::todayDate());
        logRecords();
    }
    if (isVolatile)
        return {RM_STATUS_OK, RM_WWN_STATUS_VOLATILE_AFTER_REBOOT};
    // Those that were the same as the former ones in flash can only be told apart now.
    RM_STATUS cleared = mustClear ? RM_STATUS_OK : findOverridingNames(before, mustClear);
    if (mustClear) {
        const RM_STATUS result = ChangeAdapterWWN(board, {}, {}, RIZ_WRITE_WWN_VOLATILE);
        log(THREAD, "Write zeros to Volatile memory on Board ", board, ". ReturnStat: ", result);
        cleared = convertWwnStatus(result);
    }
    return {cleared, RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT};
}

// ---- The names of the SAN

void CRizWWNMgmt::discoverNames()
{
    if (std::lock_guard lock(m_Lock); !m_DiscoveryRequested)
        return;
    log(THREAD, "m_bDoingDiscovery == RIZ_TRUE ");
    std::vector<CRizWWNDisco> names;
    for (size_t board = 0; board < m_Records.size() && !ThreadsTerminated(); ++board)
        discoverBoardNames(int(board), names);
    std::lock_guard lock(m_Lock);
    m_SanNames = std::move(names);
    m_DiscoveryRequested = false;
    m_DiscoveryDone = true;
}

// A board that cannot be opened or is busy adds nothing.
void CRizWWNMgmt::discoverBoardNames(int board, std::vector<CRizWWNDisco>& names) const
{
    HBA_HANDLE handle = 0;
    const int index = RizBrdNumToHbaApiBrdNum(board);
    if (index < 0 || OpenLocalAdapter(index, &handle) != RM_STATUS_OK)
        return;
    const LocalAdapterHandle adapter(handle);
    const AdapterLock semaphore(board);
    if (!semaphore)
        return;

    HBA_PORTATTRIBUTES own{};
    if (HBA_GetAdapterPortAttributes(handle, 0, &own) == HBA_STATUS_ERROR_STALE_DATA) {
        log(THREAD, "HBA_GetAdapterPortAttributes STALE ");
        HBA_RefreshInformation(handle);
        HBA_GetAdapterPortAttributes(handle, 0, &own);
    }
    if (own.NumberofDiscoveredPorts)
        log(THREAD, "cPortAttributes.NumberofDiscoveredPorts = ", own.NumberofDiscoveredPorts);
    else
        log(THREAD, "NumberofDiscoveredPorts = 0 ");
    names.emplace_back(toHbaName(own.PortWWN), own.PortType, board);
    names.emplace_back(toHbaName(own.NodeWWN), own.PortType, board);

    for (uint32_t i = 0; i < own.NumberofDiscoveredPorts && !ThreadsTerminated(); ++i) {
        HBA_PORTATTRIBUTES seen{};
        const HBA_STATUS status = readWithRefresh(handle, [&] {
            const HBA_STATUS answer = HBA_GetDiscoveredPortAttributes(handle, 0, i, &seen);
            if (answer != HBA_STATUS_OK)
                log(THREAD, "HBA_GetDiscoveredPortAttributes != HBA_STATUS_OK");
            return answer;
        });
        const HBA_NAME port = toHbaName(seen.PortWWN), fabric = toHbaName(seen.FabricName);
        if (status != HBA_STATUS_OK || RizGetBoardNumber(&port) != -1)
            continue;
        names.emplace_back(port, seen.PortType, NO_BOARD);
        names.emplace_back(toHbaName(seen.NodeWWN), seen.PortType, NO_BOARD);
        if (fabric != HBA_NAME{})
            names.emplace_back(fabric, seen.PortType, NO_BOARD);
    }
}
