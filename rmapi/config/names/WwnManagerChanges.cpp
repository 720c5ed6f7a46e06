// Functions that run in the thread of a caller who changes names. The first call checks the change and queues it for
// the change thread. A later call with the same arguments returns the result.
#include <utility>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/config/names/WwnManager.h"

constexpr uint32_t KIND_BITS = 0xFFFF;  // the other bits of a caller's `kind` are flags, such as WWN_UNCHECKED
constexpr RM_STATUS IN_PROGRESS = RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS;

// ---- Public functions

RM_STATUS CRizWWNMgmt::WWNMgmtChange(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status)
{
    CRizWWN* record = GetWWNObject(port);
    if (!record)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    if (!status)
        return RM_STATUS_ERROR_NULL_BUFFER;
    return changeNames(*record, {{wwpn, wwnn}, kind & KIND_BITS}, !(kind & WWN_UNCHECKED), status);
}

RM_STATUS CRizWWNMgmt::WWNMgmtRestore(HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status)
{
    CRizWWN* record = GetWWNObject(port);
    if (!record)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    if (!status)
        return RM_STATUS_ERROR_NULL_BUFFER;
    *status = RM_WWN_STATUS_NONE;
    logComment(m_pLog.get(), "Restore WWN. Time: ", LogFile::todayDate());
    if (!copyRecord(*record).IsWWNMgmtAvail()) {
        log("[WWNMgmtRestore] Returning RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL");
        return RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL;
    }
    if ((kind & KIND_BITS) > WWN_RESTORE_NON_VOLATILE)
        return RM_STATUS_OK;

    initializeRecordIfNeeded(*record);
    const CRizWWN local = copyRecord(*record);
    const CRizWWN::Reading& restored =
        (kind & KIND_BITS) == WWN_RESTORE_FACTORY ? local.m_Factory : local.m_NonVolatile;
    if (restored.failure)
        return restored.failure;
    // The names in flash cannot be read, and the port is not using its factory names. So its current names may be the
    // non-volatile names, and the factory names must not replace them.
    if (restored.usesFactoryNames && restored.names != local.m_Current)
        return RM_STATUS_ERROR_REGION_UNREADABLE;
    return changeNames(*record, {restored.names, WWN_CHANGE_NON_VOLATILE}, !(kind & WWN_UNCHECKED), status);
}

RM_STATUS CRizWWNMgmt::ValidateWWN(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, RM_WWN_STATUS* status)
{
    const CRizWWN* record = GetWWNObject(port);
    if (!record || !status)
        return RM_STATUS_ERROR;
    std::lock_guard lock(m_Lock);
    const ChangeResult result = checkNamesLocally(*record, {wwpn, wwnn});
    if (result.wwnStatus)
        *status = result.wwnStatus;
    return result.status;
}

// ---- Queuing a change, and returning its result

RM_STATUS CRizWWNMgmt::changeNames(CRizWWN& record, const WwnChange& change, bool needsCheck, RM_WWN_STATUS* status)
{
    std::unique_lock lock(m_Lock);
    std::optional<ChangeResult> result = findEarlierChangeResult(record, change);
    if (!result) {
        lock.unlock();
        initializeRecordIfNeeded(record);
        syncWithOtherProcesses(record, change.names.wwpn);
        lock.lock();
        result = findEarlierChangeResult(record, change);  // another caller may have queued a change in the meantime
    }
    if (!result)
        result = queueChange(record, change, needsCheck);
    *status = result->wwnStatus;
    return result->status;
}

CRizWWNMgmt::ChangeResult CRizWWNMgmt::queueChange(CRizWWN& record, const WwnChange& change, bool needsCheck)
{
    if (const ChangeResult refusal = checkChange(record, change, needsCheck); refusal.status)
        return refusal;
    record.m_Change = change;
    record.m_ChangeNeedsCheck = needsCheck && !record.isRestore(change.names);
    record.m_ChangePending = true;
    IncrementPendingChangeCount();
    m_ChangeThread.Signal();
    return {IN_PROGRESS};
}

// Returns what the caller gets because of an earlier change: its result if it was the same change, or
// RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS. Returns an empty value if a new change can be queued.
std::optional<CRizWWNMgmt::ChangeResult> CRizWWNMgmt::findEarlierChangeResult(CRizWWN& record, const WwnChange& change)
{
    // After this time, other callers no longer wait until the caller of the earlier change has read its result.
    constexpr std::chrono::seconds RESULT_LIFETIME(10);
    const bool isRecent = std::chrono::steady_clock::now() - record.m_ChangeDoneTime < RESULT_LIFETIME;
    if (record.m_ChangeDone && record.m_Change == change) {
        record.m_ChangeDone = false;
        // If another process has changed the names since then, this call makes the change again. It does so only once:
        // otherwise, two processes that want different names would replace each other's names forever.
        const std::optional<WwnPair> next = readNextNamesFromFile(record);
        const bool isStored = !next || next == change.names || next == record.m_FileNamesAfterChange;
        record.m_IsRepeated = !record.m_ChangeStatus && !isStored && !(record.m_IsRepeated && isRecent);
        if (!record.m_IsRepeated) {
            log("[WWNMgmtChange] Callback (change) DONE. rmStatus=", int32_t(record.m_ChangeStatus),
                " .wwnStatus=", int32_t(record.m_ChangeWwnStatus));
            return ChangeResult{record.m_ChangeStatus, record.m_ChangeWwnStatus};
        }
    }
    if (!isRecent)
        record.m_ChangeDone = false;
    if (record.m_ChangePending || record.m_ChangeDone) {
        log("[WWNMgmtChange] Callback (change) in progress. Returning RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS");
        return ChangeResult{IN_PROGRESS};
    }
    if (GetPendingChangeCount() > 0) {
        log("[WWNMgmtChange] WWNMgmt is performing changes on other port(s). Returning  "
            "RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS.");
        return ChangeResult{IN_PROGRESS};
    }
    return std::nullopt;
}

// Updates the records whose pending change in the data file differs, because another process has made or undone a
// change. Only changes of this port or to this WWPN matter. The data file is corrected as well: a process that was
// killed can have written names to the file that no adapter has received.
void CRizWWNMgmt::syncWithOtherProcesses(const CRizWWN& record, HBA_NAME wwpn)
{
    std::vector<CRizWWN*> outdatedRecords;
    {
        std::lock_guard lock(m_Lock);
        const std::vector<CRizWWN> file = readStoredRecords();
        for (CRizWWN& local : m_Records) {
            if (local.m_Board == NO_BOARD)
                continue;
            const CRizWWN& stored = file[local.m_Board];
            if (!(stored == local))
                continue;
            const bool differs = stored.m_Pending != local.m_Pending || stored.m_Configured != local.m_Configured;
            const bool isRelevant =
                &local == &record || stored.m_Configured.wwpn == wwpn || local.m_Configured.wwpn == wwpn;
            // While a volatile change is pending, flash can contain other new names, which the file does not contain.
            const bool mayHideNames = stored.m_Pending == PENDING_VOLATILE && (differs || !local.m_FlashNames);
            if ((differs && isRelevant) || mayHideNames)
                outdatedRecords.push_back(&local);
        }
    }
    constexpr bool CORRECTS_FILE = true;
    for (CRizWWN* local : outdatedRecords)
        refreshPendingChange(*local, CORRECTS_FILE);
}

// ---- Checks. They return RM_STATUS_OK if the change can be queued.

CRizWWNMgmt::ChangeResult CRizWWNMgmt::checkChange(const CRizWWN& record, const WwnChange& change, bool needsCheck)
{
    const auto refuse = [this](const char* why, RM_WWN_STATUS status = RM_WWN_STATUS_NONE) {
        log("[WWNMgmtChange] ", why, "Returning RM_STATUS_ERROR_WWN_NOT_SUPPORTED");
        return ChangeResult{RM_STATUS_ERROR_WWN_NOT_SUPPORTED, status};
    };
    if (!record.m_Available) {
        log("[WWNMgmtChange] Returning RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL");
        return {RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL};
    }
    // Without this check, the data file would receive names that have not been read, and a later restore would write
    // them to the adapter.
    if (const RM_STATUS readFailure = record.getNextNamesFailure())
        return {readFailure};

    const bool isFactoryPair = record.m_Factory.matches(change.names),
               isNonVolatilePair = record.m_NonVolatile.matches(change.names);
    if (change.kind == WWN_CHANGE_VOLATILE) {
        if (record.m_Pending == PENDING_VOLATILE)
            return refuse("No volatile change allowed when volatile is pending. ");
        if (isFactoryPair)
            return refuse("Restore Defaults with Volatile flag. ", RM_WWN_STATUS_SAME_AS_FACTORY);
        if (isNonVolatilePair || record.cannotBeVolatile(change.names))
            return refuse("Restore NV with Volatile flag. ", RM_WWN_STATUS_SAME_AS_NON_VOLATILE);
        if (!record.m_VolatileSupported)
            return refuse("");
    }
    const bool isRestore = record.isRestore(change.names);
    if (isRestore && !m_Initialized) {
        log("[WWNMgmtChange(Restore)] m_bInitialzied == RIZ_FALSE. RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS");
        return {IN_PROGRESS};
    }
    if (isRestore || !needsCheck)
        return {};
    if (const RM_STATUS discoveryStatus = checkOrRequestDiscovery())
        return {discoveryStatus};
    const ChangeResult sanResult = checkNamesInSan(record, change.names);
    return sanResult.status ? sanResult : checkNamesLocally(record, change.names);
}

// Returns RM_STATUS_OK if m_SanNames is complete. The next change needs a new discovery. Otherwise, requests a
// discovery and returns RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS.
RM_STATUS CRizWWNMgmt::checkOrRequestDiscovery()
{
    if (std::exchange(m_DiscoveryDone, false))
        return RM_STATUS_OK;
    if (m_DiscoveryRequested) {
        log("[WWNMgmtChange] Discovery in progress. Returning RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS");
    } else if (m_Initialized) {
        m_DiscoveryRequested = true;
        m_ChangeThread.Signal();
        log("[WWNMgmtChange] Discovery not started. Starting Discovery. Returning "
            "RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS");
    } else {
        log("[WWNMgmtChange] m_bInitialzied == RIZ_FALSE. RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS");
    }
    return IN_PROGRESS;
}

CRizWWNMgmt::ChangeResult CRizWWNMgmt::checkNamesInSan(const CRizWWN& record, const WwnPair& names)
{
    log("[WWNMgmtChange] Items discovered: ", m_SanNames.size());
    for (const CRizWWNDisco& found : m_SanNames)
        log("[WWNMgmtChange] Item: ", CRizWWN::toString(&found.m_Name), " .PortType: ", found.getPortTypeString(),
            " .Board: ", found.m_Board);
    const auto other = std::ranges::find_if(m_SanNames, [&](const CRizWWNDisco& found) {
        return found.m_Name == names.wwpn && found.m_Board != record.m_Board;
    });
    if (other == m_SanNames.end())
        return {};
    log("[WWNMgmtChange] Duplicate found !!! RM_STATUS_ERROR_WWN_DUPLICATE. PortType: ", other->getPortTypeString());
    log("[WWNMgmtChange] PortWWN: ", CRizWWN::toString(&names.wwpn));
    log("[WWNMgmtChange] NodeWWN: ", CRizWWN::toString(&names.wwnn));
    log("[WWNMgmtChange] Local board: ", record.m_Board, " TempPtr->Board: ", other->m_Board);
    return {RM_STATUS_ERROR_WWN_DUPLICATE, RM_WWN_STATUS_DUPLICATE};
}

CRizWWNMgmt::ChangeResult CRizWWNMgmt::checkNamesLocally(const CRizWWN& record, const WwnPair& names) const
{
    if (ValidateWwn(&names.wwpn) != RM_STATUS_OK || ValidateWwn(&names.wwnn) != RM_STATUS_OK) {
        log("[ValidateWWN] ValidateWwn() FALSE on Board ", record.m_Board);
        log("[ValidateWWN] newPortName:  ", CRizWWN::toString(&names.wwpn),
            ". newNodeName: ", CRizWWN::toString(&names.wwnn));
        return {RM_STATUS_ERROR_WWN_FORMAT};
    }
    if (names.wwpn == names.wwnn) {
        log("[ValidateWWN] RM_WWN_STATUS_DUPLICATE_CURRENT on Board (newPortName == newNodeName)", record.m_Board);
        return {RM_STATUS_ERROR_WWN_NOT_VALID};
    }
    ChangeResult result;
    for (const CRizWWN& other : m_Records) {
        if (&other != &record)
            result.status = other.CheckExisting(names.wwpn, names.wwnn, &result.wwnStatus);
        if (result.status) {
            log("[ValidateWWN] RM_STATUS_ERROR_WWN_DUPLICATE on Board ", record.m_Board, " with Board ", other.m_Board);
            break;
        }
    }
    return result;
}
