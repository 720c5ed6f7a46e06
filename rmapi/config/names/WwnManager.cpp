// This part of CRizWWNMgmt starts and stops the object, and reads the names of ports.
#include "rmapi/config/names/WwnManager.h"

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/config/port/FwParams.h"

// ---- Start and end

CRizWWNMgmt::CRizWWNMgmt() : m_DataPath(getLogDirectory() + "/wwnmgmt.dat")
{
    if (!isFileLogEnabledInSettings())
        return;
    m_pLog = std::make_unique<LogFile>(getLogDirectory() + "/wwnmgmt.log");
    if (m_pLog->isLogValid())
        m_pLog->writeHeader();
    else
        m_pLog.reset();
}

CRizWWNMgmt::~CRizWWNMgmt()
{
    Stop();
}

void CRizWWNMgmt::Stop()
{
    {
        // createPortRecordsAndThreads() reads m_Terminating under the same lock. So it starts no thread after this
        // step.
        std::lock_guard lock(m_Lock);
        m_Terminating = true;
    }
    m_InitializeThread.Terminate();
    m_ChangeThread.Terminate();
}

// Returns true if the threads must end. Stop() requests this.
bool CRizWWNMgmt::ThreadsTerminated() const
{
    return m_Terminating || m_InitializeThread.Terminated() || m_ChangeThread.Terminated();
}

// ---- Records

// Returns the record with the names of a port. The first call also reads the names from the adapter.
CRizWWN* CRizWWNMgmt::GetWWNObject(HBA_NAME port)
{
    constexpr int UNUSED_MODE = 1;
    WWNMgmtInit(UNUSED_MODE, port);
    const auto board = uint32_t(RizGetBoardNumber(&port));
    return GetWWNObject(board);  // null if WWNMgmtInit() has not initialised the record
}

// Returns the record with the names of the port that has this board number, or null if it has not been initialised.
CRizWWN* CRizWWNMgmt::GetWWNObject(uint32_t board)
{
    std::lock_guard lock(m_Lock);
    return board < m_Records.size() && m_Records[board].m_Board == board ? &m_Records[board] : nullptr;
}

// Returns the board number in the record of the port, or -1 if the port has no record.
int CRizWWNMgmt::GetBoardNumber(HBA_NAME port)
{
    const CRizWWN* record = GetWWNObject(port);
    return record ? int(copyRecordUnderLock(*record).m_Board) : -1;
}

// Copies a record under the lock, because other threads can change the record at any time.
CRizWWN CRizWWNMgmt::copyRecordUnderLock(const CRizWWN& record)
{
    std::lock_guard lock(m_Lock);
    return record;
}

// ---- Capabilities

// Returns RM_STATUS_OK if the names of the port can be managed, and otherwise the reason why not. `version` receives
// the version of the name management, and can be null.
RM_STATUS CRizWWNMgmt::WWNMgmtAvailable(HBA_NAME port, uint32_t* version)
{
    const CRizWWN* record = GetWWNObject(port);
    if (!record)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    if (!copyRecordUnderLock(*record).IsWWNMgmtAvail())
        return RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL;
    if (version)
        *version = GetMgmtVersion();
    return RM_STATUS_OK;
}

RM_STATUS CRizWWNMgmt::WWNMgmtGetCapability(HBA_NAME port, uint32_t* capability)
{
    CRizWWN* record = GetWWNObject(port);
    if (!record)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    if (!capability)
        return RM_STATUS_ERROR_NULL_BUFFER;
    initializeWwnRecordIfNeeded(*record);
    const CRizWWN recordCopy = copyRecordUnderLock(*record);
    if (!recordCopy.IsWWNMgmtAvail())
        return RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL;
    *capability = WWN_CAN_CHANGE | (recordCopy.IsRebootNeeded() ? WWN_NEEDS_REBOOT : 0) |
                  (recordCopy.IsRestartNeeded() ? WWN_NEEDS_DRIVER_RESTART : 0) |
                  (recordCopy.IsVolatileSupported() ? WWN_CAN_BE_VOLATILE : 0);
    return RM_STATUS_OK;
}

// ---- Reading names

namespace {

// What WWNMgmtRead() returns to its caller.
struct NamesRead {
    const HBA_NAME* wwpn = nullptr;  // null if the port has no names of the requested kind
    const HBA_NAME* wwnn = nullptr;
    RM_WWN_STATUS status = RM_WWN_STATUS_NONE;
};

// Returns true if the fabric assigns the WWPN of the port.
bool isNamedByFabric(const CRizWWN& record)
{
    uint8_t enabled = 0;
    return FwEpts_IsFwParamEnabled(*record.GetWWPN(), "FA-PWWN", &enabled) == RM_STATUS_OK && enabled == 1;
}

NamesRead getVolatileWwns(const CRizWWN& record)
{
    if (!record.IsRunningVolatileWWNs())
        return {.status = RM_WWN_STATUS_NO_SUCH_NAMES};
    // For an unknown reason, the volatile names are not reported if a pending change will restore the factory WWPN.
    // GetConfiguredWWPN() returns zeros if no change is pending.
    const bool isFactoryWwpnPending = *record.GetConfiguredWWPN() == *record.GetOriginalWWPN();
    if (isFactoryWwpnPending || isNamedByFabric(record))
        return {.status = RM_WWN_STATUS_NO_SUCH_NAMES};
    // GetVWWPN() can already return other names, which the port will only use after the next restart.
    return {record.GetWWPN(), record.GetWWNN(), RM_WWN_STATUS_IN_USE};
}

RM_WWN_STATUS getOriginOfCurrentWwns(const CRizWWN& record)
{
    // IsRunningVolatileWWNs() returns true if the current names differ from the non-volatile names. So it also returns
    // true if the fabric has assigned the current names.
    if (!record.IsRunningVolatileWWNs())
        return RM_WWN_STATUS_CURRENT_NON_VOLATILE;
    return isNamedByFabric(record) ? RM_WWN_STATUS_CURRENT_FROM_FABRIC : RM_WWN_STATUS_CURRENT_VOLATILE;
}

NamesRead getWwnsPendingUntilRestart(const CRizWWN& record)
{
    const uint32_t pending = record.GetPendingConfigFlag();
    if (pending == PENDING_NONE)
        return {.status = RM_WWN_STATUS_NO_SUCH_NAMES};
    const bool isUnknownKind = pending != PENDING_VOLATILE && pending != PENDING_NON_VOLATILE;
    if (isUnknownKind)
        return {};  // no names, and RM_WWN_STATUS_NONE
    const bool isVolatile = pending == PENDING_VOLATILE;
    NamesRead result{record.GetConfiguredWWPN(), record.GetConfiguredWWNN()};
    const bool needsHostRestart = record.IsRebootNeeded();  // at present, this is true for all changes
    const bool needsDriverRestart = record.IsRestartNeeded();
    if (needsHostRestart && isNamedByFabric(record))
        result.status = RM_WWN_STATUS_NO_SUCH_NAMES;  // the port will use a WWPN from the fabric instead
    else if (needsHostRestart)
        result.status = isVolatile ? RM_WWN_STATUS_VOLATILE_AFTER_REBOOT : RM_WWN_STATUS_NON_VOLATILE_AFTER_REBOOT;
    else if (needsDriverRestart)
        result.status = isVolatile ? RM_WWN_STATUS_VOLATILE_AFTER_RESTART : RM_WWN_STATUS_NON_VOLATILE_AFTER_RESTART;
    return result;
}

NamesRead getWwnsOfKind(const CRizWWN& record, uint32_t kind)
{
    switch (kind) {
        case WWN_READ_VOLATILE:
            return getVolatileWwns(record);
        case WWN_READ_NON_VOLATILE:
            return {record.GetNVWWPN(), record.GetNVWWNN(),
                    record.IsRunningVolatileWWNs() ? RM_WWN_STATUS_NOT_IN_USE : RM_WWN_STATUS_IN_USE};
        case WWN_READ_FACTORY:
            return {record.GetOriginalWWPN(), record.GetOriginalWWNN()};
        case WWN_READ_CURRENT:
            return {record.GetWWPN(), record.GetWWNN(), getOriginOfCurrentWwns(record)};
        default:
            return getWwnsPendingUntilRestart(record);
    }
}

}  // namespace

// Returns the port names of the requested kind, for example WWN_READ_FACTORY. Other threads can change the record at
// any time, so this function works with copies.
RM_STATUS CRizWWNMgmt::WWNMgmtRead(HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status)
{
    CRizWWN* record = GetWWNObject(port);
    if (!record)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    if (!status)
        return RM_STATUS_ERROR_NULL_BUFFER;
    *status = RM_WWN_STATUS_NONE;
    if (!copyRecordUnderLock(*record).IsWWNMgmtAvail())
        return RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL;
    // An unknown kind is not an error: the call succeeds, but returns no names.
    if (kind > WWN_READ_PENDING)
        return RM_STATUS_OK;
    if (!wwpn || !wwnn)
        return RM_STATUS_ERROR_NULL_BUFFER;

    initializeWwnRecordIfNeeded(*record);
    CRizWWN recordCopy = copyRecordUnderLock(*record);
    if (kind == WWN_READ_VOLATILE && !recordCopy.IsVolatileSupported())
        return RM_STATUS_ERROR_WWN_NOT_SUPPORTED;
    // If the port has volatile names, they decide what its current and its pending names are. So for these two kinds,
    // the volatile names must have been read.
    const bool dependsOnVolatileNames = kind == WWN_READ_CURRENT || kind == WWN_READ_PENDING;
    const uint32_t neededNames = dependsOnVolatileNames ? uint32_t{WWN_READ_VOLATILE} : kind;
    if (const RM_STATUS readFailure = recordCopy.getStatusOfLastRead(neededNames))
        return readFailure;
    if (kind == WWN_READ_PENDING) {
        refreshPendingWwnChange(*record);
        recordCopy = copyRecordUnderLock(*record);
    }
    const NamesRead result = getWwnsOfKind(recordCopy, kind);
    if (result.wwpn) {
        *wwpn = *result.wwpn;
        *wwnn = *result.wwnn;
    }
    *status = result.status;
    return RM_STATUS_OK;
}
