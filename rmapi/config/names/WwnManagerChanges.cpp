// This part of CRizWWNMgmt handles requests to change names. Callers repeat a request until it returns the result of
// the change.

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/NumberOwners.h"
#include "rmapi/config/names/WwnManager.h"

constexpr uint32_t KIND_BITS = 0xFFFF;  // the other bits of a caller's `kind` are flags, such as WWN_UNCHECKED

// ---- Public functions

// Starts a change of names. If the same change was requested before, returns its result.
RM_STATUS CRizWWNMgmt::WWNMgmtChange(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status)
{
    CRizWWN* record = GetWWNObject(port);
    if (!record)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    if (!status)
        return RM_STATUS_ERROR_NULL_BUFFER;
    const bool mustBeUnique = !(kind & WWN_UNCHECKED);
    return startWwnChangeOrGetResult(*record, {{wwpn, wwnn}, kind & KIND_BITS}, mustBeUnique, status);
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
    if (!copyRecordUnderLock(*record).IsWWNMgmtAvail()) {
        log("[WWNMgmtRestore] Returning RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL");
        return RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL;
    }
    const uint32_t namesToRestore = kind & KIND_BITS;
    const bool mustBeUnique = !(kind & WWN_UNCHECKED);
    // An unknown kind is not an error: the call succeeds, but changes nothing.
    if (namesToRestore > WWN_RESTORE_NON_VOLATILE)
        return RM_STATUS_OK;

    initializeWwnRecordIfNeeded(*record);
    const CRizWWN recordCopy = copyRecordUnderLock(*record);
    const CRizWWN::Reading& restored =
        namesToRestore == WWN_RESTORE_FACTORY ? recordCopy.m_Factory : recordCopy.m_NonVolatile;
    if (restored.failure)
        return restored.failure;
    // If the non-volatile names could not be read, the record contains the factory names in their place. Do not write
    // the factory names then, unless the port already uses them.
    if (restored.usesFactoryNames && restored.names != recordCopy.m_Current)
        return RM_STATUS_ERROR_REGION_UNREADABLE;
    // The names are written also if they are already the non-volatile names. This cancels a pending change, and clears
    // the volatile names of the port.
    return startWwnChangeOrGetResult(*record, {restored.names, WWN_CHANGE_NON_VOLATILE}, mustBeUnique, status);
}

RM_STATUS CRizWWNMgmt::ValidateWWN(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, RM_WWN_STATUS* status)
{
    const CRizWWN* record = GetWWNObject(port);
    if (!record || !status)
        return RM_STATUS_ERROR;
    std::lock_guard lock(m_Lock);
    const ChangeResult result = checkWwnFormatAndLocalDuplicates(*record, {wwpn, wwnn});
    if (result.wwnStatus)
        *status = result.wwnStatus;
    return result.status;
}

// ---- Queuing a change, and returning its result

// Queues a change, and returns RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS. When the change thread has made the change, a call
// with the same arguments returns the result.
RM_STATUS CRizWWNMgmt::startWwnChangeOrGetResult(CRizWWN& record, const WwnChange& change, bool mustBeUnique,
                                                 RM_WWN_STATUS* status)
{
    // Callers repeat this call until the change has finished. Then the result is found here, without a command to an
    // adapter.
    std::unique_lock lock(m_Lock);
    std::optional<ChangeResult> result = takeResultOfEarlierWwnChange(record, change);
    if (!result) {
        // This is a new change. Before it is checked, update the records of this port, and of all ports that may have
        // the new WWPN: other processes may have changed their names.
        lock.unlock();
        initializeWwnRecordIfNeeded(record);
        readWwnChangesOfOtherProcesses(record, change.names.wwpn);
        lock.lock();
        // Search again, because another caller may have queued a change while m_Lock was released.
        result = takeResultOfEarlierWwnChange(record, change);
    }
    if (!result)
        result = checkAndQueueWwnChange(record, change, mustBeUnique);
    *status = result->wwnStatus;
    return result->status;
}

// Stores a change in the record of the port, and wakes the change thread. The caller must hold m_Lock.
CRizWWNMgmt::ChangeResult CRizWWNMgmt::checkAndQueueWwnChange(CRizWWN& record, const WwnChange& change,
                                                              bool mustBeUnique)
{
    if (const ChangeResult refusal = checkWwnChangeIsAllowed(record, change, mustBeUnique); refusal.status)
        return refusal;
    record.m_Change = change;
    record.m_WwpnMustBeUnique = mustBeUnique;
    record.m_IsChangeInProgress = true;
    IncrementPendingChangeCount();
    m_ChangeThread.Signal();
    return {RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS};
}

// Returns true if the last change must be made a second time, because another process has replaced the new names. There
// is no third attempt: otherwise, two processes that want different names would never finish.
bool CRizWWNMgmt::mustRepeatWwnChange(const CRizWWN& record, bool isRecent)
{
    // Another process has replaced the names if the file contains neither the names of this change, nor the names that
    // were in the file directly after the change. These two differ if this process could not write the file.
    const std::optional<WwnPair> namesInFile = readWwnsForNextRestartFromFile(record);
    const bool areNamesReplaced =
        namesInFile && namesInFile != record.m_Change.names && namesInFile != record.m_FileNamesAfterChange;
    const bool wasSecondAttempt = record.m_IsSecondAttempt && isRecent;
    const bool hasSucceeded = record.m_ChangeStatus == RM_STATUS_OK;
    return hasSucceeded && areNamesReplaced && !wasSecondAttempt;
}

// Checks whether an earlier change prevents a new one. Returns
// - the result of the earlier change, if it is the same change and has finished;
// - RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS, if the caller must wait;
// - an empty value, if the new change can be queued.
// A result is returned only once: after that, the record no longer contains it.
std::optional<CRizWWNMgmt::ChangeResult> CRizWWNMgmt::takeResultOfEarlierWwnChange(CRizWWN& record,
                                                                                   const WwnChange& change)
{
    // The result of the earlier change is discarded after this time, because its caller may never repeat the call.
    constexpr std::chrono::seconds RESULT_LIFETIME(10);
    const bool isRecent = std::chrono::steady_clock::now() - record.m_ChangeDoneTime < RESULT_LIFETIME;
    if (record.m_ChangeDone && record.m_Change == change) {
        // The earlier change has finished, and this request asks for its result. But if another process has replaced
        // the new names, continue as for a new change, so that the change is queued again.
        record.m_ChangeDone = false;
        record.m_IsSecondAttempt = mustRepeatWwnChange(record, isRecent);
        if (!record.m_IsSecondAttempt) {
            log("[WWNMgmtChange] Callback (change) DONE. rmStatus=", int32_t(record.m_ChangeStatus),
                " .wwnStatus=", int32_t(record.m_ChangeWwnStatus));
            return ChangeResult{record.m_ChangeStatus, record.m_ChangeWwnStatus};
        }
    }
    if (!isRecent)
        record.m_ChangeDone = false;  // nobody has read the result in time
    // The caller of a different change may not have read its result yet.
    const bool isOtherResultUnread = record.m_ChangeDone;
    if (record.m_IsChangeInProgress || isOtherResultUnread) {
        log("[WWNMgmtChange] Callback (change) in progress. Returning RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS");
        return ChangeResult{RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS};
    }
    if (GetPendingChangeCount() > 0) {
        log("[WWNMgmtChange] WWNMgmt is performing changes on other port(s). Returning  "
            "RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS.");
        return ChangeResult{RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS};
    }
    return std::nullopt;
}

// Returns true if the record `local` must be read again before the port of `changed` gets the name `wwpn`. `stored` is
// the record in the data file for the port of `local`.
bool CRizWWNMgmt::mustRefreshRecordBeforeWwnChange(const CRizWWN& local, const CRizWWN& stored, const CRizWWN& changed,
                                                   HBA_NAME wwpn)
{
    const bool isOutdated = stored.m_Pending != local.m_Pending || stored.m_Configured != local.m_Configured;
    const bool concernsThisChange = &local == &changed || stored.m_Configured.wwpn == wwpn ||
                                    local.m_Configured.wwpn == wwpn || local.m_Current.wwpn == wwpn ||
                                    (local.m_FlashNames && local.m_FlashNames->wwpn == wwpn);
    if (isOutdated && concernsThisChange)
        return true;
    // The file contains only the last change of each port. Before a volatile change, the port can have received new
    // names in flash, and one of them can be `wwpn`. So read the flash, unless m_FlashNames is up to date.
    return stored.m_Pending == PENDING_VOLATILE && (isOutdated || !local.m_FlashNames);
}

// Call this before the port of `record` gets the name `wwpn`. Updates the record of this port, and of all ports that
// may already have this name, because other processes can change names too.
//
// If a process was killed, the data file can contain a change that was never written to the adapter. Therefore the
// function reads the adapter, and corrects the file.
void CRizWWNMgmt::readWwnChangesOfOtherProcesses(const CRizWWN& record, HBA_NAME wwpn)
{
    std::vector<CRizWWN*> recordsToRefresh;
    {
        std::lock_guard lock(m_Lock);
        const std::vector<CRizWWN> file = readWwnRecordsFromFile();
        for (CRizWWN& local : m_Records) {
            if (local.m_Board == NO_BOARD)
                continue;
            const CRizWWN& stored = file[local.m_Board];
            if (stored.isSamePort(local) && mustRefreshRecordBeforeWwnChange(local, stored, record, wwpn))
                recordsToRefresh.push_back(&local);
        }
    }
    constexpr bool CORRECTS_FILE = true;
    for (CRizWWN* local : recordsToRefresh)
        refreshPendingWwnChange(*local, CORRECTS_FILE);
}

// ---- Checks before a change is queued. They return RM_STATUS_OK if the change is allowed.

// Checks whether the port can get these volatile names. They must differ from its factory names and from its
// non-volatile names. If they are the same, the log calls the change a "restore".
CRizWWNMgmt::ChangeResult CRizWWNMgmt::checkVolatileWwnsAreAllowed(const CRizWWN& record, const WwnPair& names) const
{
    const auto refuse = [this](const char* reason, RM_WWN_STATUS status = RM_WWN_STATUS_NONE) {
        log("[WWNMgmtChange] ", reason, "Returning RM_STATUS_ERROR_WWN_NOT_SUPPORTED");
        return ChangeResult{RM_STATUS_ERROR_WWN_NOT_SUPPORTED, status};
    };
    if (record.m_Pending == PENDING_VOLATILE)
        return refuse("No volatile change allowed when volatile is pending. ");
    if (record.m_Factory.matches(names))
        return refuse("Restore Defaults with Volatile flag. ", RM_WWN_STATUS_SAME_AS_FACTORY);
    if (record.m_NonVolatile.matches(names) || record.areForbiddenAsVolatileWwns(names))
        return refuse("Restore NV with Volatile flag. ", RM_WWN_STATUS_SAME_AS_NON_VOLATILE);
    constexpr char NO_REASON_IN_LOG[] = "";
    return record.m_VolatileSupported ? ChangeResult{} : refuse(NO_REASON_IN_LOG);
}

// Returns RM_STATUS_OK if the change can be made, and otherwise the reason why not. If `mustBeUnique` is true, no other
// port may have the new WWPN.
CRizWWNMgmt::ChangeResult CRizWWNMgmt::checkWwnChangeIsAllowed(const CRizWWN& record, const WwnChange& change,
                                                               bool mustBeUnique)
{
    if (!record.m_Available) {
        log("[WWNMgmtChange] Returning RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL");
        return {RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL};
    }
    // A change stores the old names of the port in the data file, so that they can be restored later. So these names
    // must be known.
    if (const RM_STATUS readFailure = record.checkWwnsForNextRestartAreKnown())
        return {readFailure};

    if (change.kind == WWN_CHANGE_VOLATILE)
        if (const ChangeResult refusal = checkVolatileWwnsAreAllowed(record, change.names); refusal.status)
            return refusal;
    if (record.areOriginalWwns(change.names)) {
        // These names belonged to this port before, so only a port of this host can have taken them over. Whether one
        // has is known when all ports have been read (m_Initialized).
        if (m_Initialized)
            return mustBeUnique ? checkOriginalWwpnIsUnused(record, change.names.wwpn) : ChangeResult{};
        log("[WWNMgmtChange(Restore)] m_bInitialzied == RIZ_FALSE. RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS");
        return {RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS};
    }
    if (!mustBeUnique)
        return {};  // WWN_UNCHECKED also skips the check of the format
    if (const RM_STATUS discoveryStatus = requestDiscoveryUnlessDone())
        return {discoveryStatus};
    const ChangeResult sanResult = checkWwpnIsUnusedInSan(record, change.names);
    return sanResult.status ? sanResult : checkWwnFormatAndLocalDuplicates(record, change.names);
}

// Returns RM_STATUS_OK if m_SanNames contains all names of the storage network. Otherwise makes the change thread
// search for the names, and the caller must repeat the call. The result is used for only one change.
RM_STATUS CRizWWNMgmt::requestDiscoveryUnlessDone()
{
    if (m_DiscoveryDone) {
        m_DiscoveryDone = false;
        return RM_STATUS_OK;
    }
    if (m_DiscoveryRequested) {
        log("[WWNMgmtChange] Discovery in progress. Returning RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS");
    } else if (m_Initialized) {
        m_DiscoveryRequested = true;
        m_ChangeThread.Signal();
        log("[WWNMgmtChange] Discovery not started. Starting Discovery. Returning "
            "RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS");
    } else {  // a later call requests the discovery
        log("[WWNMgmtChange] m_bInitialzied == RIZ_FALSE. RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS");
    }
    return RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS;
}

// Returns RM_STATUS_ERROR_WWN_DUPLICATE if another port in the storage network already has the new WWPN, or
// RM_STATUS_ERROR_HBA_BUSY if the port of `record` could not search its part of the network.
CRizWWNMgmt::ChangeResult CRizWWNMgmt::checkWwpnIsUnusedInSan(const CRizWWN& record, const WwnPair& names)
{
    log("[WWNMgmtChange] Items discovered: ", m_SanNames.size());
    for (const CRizWWNDisco& found : m_SanNames)
        log("[WWNMgmtChange] Item: ", CRizWWN::toString(&found.m_Name), " .PortType: ", found.getPortTypeString(),
            " .Board: ", found.m_Board);
    const auto other = std::ranges::find_if(m_SanNames, [&](const CRizWWNDisco& found) {
        return found.m_Name == names.wwpn && found.m_Board != record.m_Board;
    });
    if (other == m_SanNames.end()) {
        // A completed search contains the port's own names. A port that the HBA API does not list can never search.
        const bool canSearch = RizBrdNumToHbaApiBrdNum(int(record.m_Board)) >= 0;
        const bool hasSearched = std::ranges::count(m_SanNames, record.m_Board, &CRizWWNDisco::m_Board) > 0;
        return {canSearch && !hasSearched ? RM_STATUS_ERROR_HBA_BUSY : RM_STATUS_OK};
    }
    log("[WWNMgmtChange] Duplicate found !!! RM_STATUS_ERROR_WWN_DUPLICATE. PortType: ", other->getPortTypeString());
    log("[WWNMgmtChange] PortWWN: ", CRizWWN::toString(&names.wwpn));
    log("[WWNMgmtChange] NodeWWN: ", CRizWWN::toString(&names.wwnn));
    log("[WWNMgmtChange] Local board: ", record.m_Board, " TempPtr->Board: ", other->m_Board);
    return {RM_STATUS_ERROR_WWN_DUPLICATE, RM_WWN_STATUS_DUPLICATE};
}

// Returns true if no record contains the WWPN, but sysfs shows that another port of this host is using it. The record
// of a port is empty if its adapter did not reply when this process started.
bool CRizWWNMgmt::isWwpnOfPortWithoutRecord(const CRizWWN& record, HBA_NAME wwpn) const
{
    if (std::ranges::any_of(m_Records, [&](const CRizWWN& known) { return known.m_Current.wwpn == wwpn; }))
        return false;
    const uint32_t user = findPciFunctionOfPort(wwpn), changedPort = findPciFunctionOfPort(record.m_Current.wwpn);
    return user && changedPort && user != changedPort;
}

// Returns RM_STATUS_ERROR_WWN_DUPLICATE if another local port will have the WWPN after the next restart. The other port
// may still be using it until then. So two ports can get back their original names at the same restart.
CRizWWNMgmt::ChangeResult CRizWWNMgmt::checkOriginalWwpnIsUnused(const CRizWWN& record, HBA_NAME wwpn) const
{
    const auto user = std::ranges::find_if(
        m_Records, [&](const CRizWWN& other) { return &other != &record && other.willUseWwpnAfterRestart(wwpn); });
    if (user == m_Records.end() && !isWwpnOfPortWithoutRecord(record, wwpn))
        return {};
    log("[WWNMgmtChange(Restore)] RM_STATUS_ERROR_WWN_DUPLICATE on Board ", record.m_Board);
    return {RM_STATUS_ERROR_WWN_DUPLICATE, RM_WWN_STATUS_DUPLICATE};
}

// Checks the format of the new names, and whether another local port has the same WWPN.
CRizWWNMgmt::ChangeResult CRizWWNMgmt::checkWwnFormatAndLocalDuplicates(const CRizWWN& record,
                                                                        const WwnPair& names) const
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
            return result;
        }
    }
    if (isWwpnOfPortWithoutRecord(record, names.wwpn)) {
        log("[ValidateWWN] RM_STATUS_ERROR_WWN_DUPLICATE on Board ", record.m_Board, " with a port that is not read");
        return {RM_STATUS_ERROR_WWN_DUPLICATE, RM_WWN_STATUS_DUPLICATE};
    }
    return result;
}
