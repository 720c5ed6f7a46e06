// A change on the caller's side: it is checked, queued, and its result collected by a later call.
#include <utility>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/config/names/WwnManager.h"

constexpr uint32_t KIND_BITS = 0xFFFF;
constexpr RM_STATUS IN_PROGRESS = RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS;

// ---- The calls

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
    const CRizWWN known = copyRecord(*record);
    const CRizWWN::Reading& wanted = (kind & KIND_BITS) == WWN_RESTORE_FACTORY ? known.m_Factory : known.m_NonVolatile;
    if (wanted.failure)
        return wanted.failure;
    // Without names in flash nobody can tell whether those in use are the port's own, unless the factory gave them.
    if (wanted.usesFactoryNames && wanted.names != known.m_Current)
        return RM_STATUS_ERROR_REGION_UNREADABLE;
    return changeNames(*record, {wanted.names, WWN_CHANGE_NON_VOLATILE}, !(kind & WWN_UNCHECKED), status);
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

// ---- The hand-off

RM_STATUS CRizWWNMgmt::changeNames(CRizWWN& record, const WwnChange& change, bool needsCheck, RM_WWN_STATUS* status)
{
    std::unique_lock lock(m_Lock);
    std::optional<ChangeResult> result = findEarlierChangeResult(record, change);
    if (!result) {
        lock.unlock();
        initializeRecordIfNeeded(record);
        syncWithOtherProcesses(record, change.names.wwpn);
        lock.lock();
        result = findEarlierChangeResult(record, change);  // another caller may have been quicker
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

// The answer to a call that meets an earlier change; nothing when the way is free for a new one.
std::optional<CRizWWNMgmt::ChangeResult> CRizWWNMgmt::findEarlierChangeResult(CRizWWN& record, const WwnChange& change)
{
    constexpr std::chrono::seconds KEPT_FOR_ITS_CALLER(10);
    const bool isRecent = std::chrono::steady_clock::now() - record.m_ChangeDoneTime < KEPT_FOR_ITS_CALLER;
    if (record.m_ChangeDone && record.m_Change == change) {
        record.m_ChangeDone = false;
        // Another process may have changed the names since. Then this is a call for a new change. That happens only
        // once to who waits: two callers that want different names would overwrite each other's for ever.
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

// Another process may have left a change pending since the records were read, or ended it: on this port, or with this
// WWPN. One that was killed may have reserved names that no adapter ever got.
void CRizWWNMgmt::syncWithOtherProcesses(const CRizWWN& record, HBA_NAME wwpn)
{
    std::vector<CRizWWN*> behind;
    {
        std::lock_guard lock(m_Lock);
        const std::vector<CRizWWN> file = readStoredRecords();
        for (CRizWWN& known : m_Records) {
            if (known.m_Board == NO_BOARD)
                continue;
            const CRizWWN& stored = file[known.m_Board];
            if (!(stored == known))
                continue;
            const bool isNews = stored.m_Pending != known.m_Pending || stored.m_Configured != known.m_Configured;
            const bool isWanted =
                &known == &record || stored.m_Configured.wwpn == wwpn || known.m_Configured.wwpn == wwpn;
            // The file does not tell which names wait in flash behind volatile ones.
            const bool mayHideNames = stored.m_Pending == PENDING_VOLATILE && (isNews || !known.m_FlashNames);
            if ((isNews && isWanted) || mayHideNames)
                behind.push_back(&known);
        }
    }
    constexpr bool CORRECTS_FILE = true;
    for (CRizWWN* known : behind)
        refreshPendingChange(*known, CORRECTS_FILE);
}

// ---- Checks: 0 when the change may be queued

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
    // The data file would keep names that were never read, and a later restore would write them.
    if (const RM_STATUS unread = record.getNextNamesFailure())
        return {unread};

    const bool toFactory = record.m_Factory.matches(change.names), toOwn = record.m_NonVolatile.matches(change.names);
    if (change.kind == WWN_CHANGE_VOLATILE) {
        if (record.m_Pending == PENDING_VOLATILE)
            return refuse("No volatile change allowed when volatile is pending. ");
        if (toFactory)
            return refuse("Restore Defaults with Volatile flag. ", RM_WWN_STATUS_SAME_AS_FACTORY);
        if (toOwn || record.cannotBeVolatile(change.names))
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
    if (const RM_STATUS waiting = checkOrRequestDiscovery())
        return {waiting};
    const ChangeResult inSan = checkNamesInSan(record, change.names);
    return inSan.status ? inSan : checkNamesLocally(record, change.names);
}

// 0 when the names of the SAN are there. They serve one request.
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
    for (const CRizWWNDisco& seen : m_SanNames)
        log("[WWNMgmtChange] Item: ", CRizWWN::toString(&seen.m_Name), " .PortType: ", seen.getPortTypeString(),
            " .Board: ", seen.m_Board);
    const auto other = std::ranges::find_if(m_SanNames, [&](const CRizWWNDisco& seen) {
        return seen.m_Name == names.wwpn && seen.m_Board != record.m_Board;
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
