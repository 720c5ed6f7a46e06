// How the records are filled: that of the first port asked for by its caller, all others by a thread.
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/DriverRecord.h"
#include "rmapi/config/names/WwnManager.h"

// The lines of the log tell who initialises a record.
struct CRizWWNMgmt::InitLogTexts {
    const char* beforeFailure;
    const char* beforeFeature;
    const char* newRecord;

    static const InitLogTexts CALLER, THREAD;
};
const CRizWWNMgmt::InitLogTexts CRizWWNMgmt::InitLogTexts::CALLER{"[WWNMgmtInit]", "[WWNMgmtInit] ",
                                                            "New object (before resync.)"};
const CRizWWNMgmt::InitLogTexts CRizWWNMgmt::InitLogTexts::THREAD{"[InitializeProc] ", "[InitializeProc] ",
                                                            "[InitializeProc] New object (before resync)"};

// ---- The start

bool CRizWWNMgmt::createRecordsAndThreads()
{
    std::lock_guard lock(m_Lock);
    if (m_Records.empty()) {
        m_Records.resize(RizGetDovoveBoardCount());
        m_InitLocks = std::make_unique<std::mutex[]>(m_Records.size());
    }
    if (m_Records.empty())
        return false;
    // A thread that cannot be made now is tried again by the next call, as long as the manager is not initialised.
    if (!m_Terminating && !m_ThreadsStarted)
        m_ThreadsStarted = m_ChangeThread.Create(DiscoveryThreadProc, this) != 0;
    if (!m_Terminating && m_ThreadsStarted)
        m_InitializeThread.Create(InitializeThreadProc, this);
    return true;
}

RM_STATUS CRizWWNMgmt::WWNMgmtInit(int, HBA_NAME port)
{
    if (m_Initialized)
        return RM_STATUS_OK;
    if (!createRecordsAndThreads())
        return RM_STATUS_ERROR;
    const auto board = size_t(RizGetBoardNumber(&port));
    if (board >= m_Records.size() || ThreadsTerminated())
        return RM_STATUS_OK;
    if (!GetWWNObject(uint32_t(board)))
        initializeRecord(m_Records[board], InitLogTexts::CALLER);
    m_InitializeThread.Signal();
    return RM_STATUS_OK;
}

void* CRizWWNMgmt::InitializeThreadProc(void* manager)
{
    static_cast<CRizWWNMgmt*>(manager)->InitializeProc();
    return nullptr;
}

void CRizWWNMgmt::InitializeProc()
{
    m_InitializeThread.WaitForSignal(-1);
    for (CRizWWN& record : m_Records) {
        if (ThreadsTerminated())
            return;
        initializeRecord(record, InitLogTexts::THREAD);
    }
    {
        std::lock_guard lock(m_Lock);
        logComment(m_pLog.get(), "[InitializeProc] All objects (after resync.)");
        logRecords();
        m_Initialized = true;
    }
    while (!ThreadsTerminated())
        m_InitializeThread.WaitForSignal(-1);
}

void CRizWWNMgmt::logRecords() const
{
    for (const CRizWWN& record : m_Records)
        log(record);
}

// ---- One record

bool CRizWWNMgmt::readDriverInfo(CRizWWN& record, const InitLogTexts& texts) const
{
    const int board = int(record.m_Board);
    KdlDrvInfo info{};
    const bool isRead = readDriverRecord(board, info) == KDL_OK;
    if (!isRead || info.version < KDL_DRV_INFO_FEATURES)
        log(texts.beforeFailure, "KDL_GetDrvInfo (v4) failed. Lower the version to v2 and call again.");
    if (!isRead) {
        log(texts.beforeFailure, "KDL_GetDrvInfo (v2) failed.");
        return false;
    }
    record.SetWWNN(info.wwnn);
    if (info.version < KDL_DRV_INFO_FEATURES)
        return true;
    if (info.features & KDL_FEATURE_VOLATILE_NAMES) {
        log(texts.beforeFeature, "drvInfo.featureList has bit VOLATILE_SUPPORTED turned ON.");
        record.SetSliMode(info.sliMode);
        record.SetVolatileSupportFlag(info.sliMode >= KDL_SLI_4 || IsPCIExpressUsingBoardNum(board) > BUS_KETTIR);
    }
    if (info.features & KDL_FEATURE_RESET)
        log(texts.beforeFeature, "drvInfo.featureList has bit RESET_SUPPORTED turned ON. Set back to REBOOT_REQUIRED");
    return true;
}

static bool hasChangeUnderWay(const CRizWWN& record)
{
    return record.IsCallBackPending() || record.IsCallBackDone();
}

// The adapter is read into a copy, without the manager's lock. The semaphore is kept until the record agrees with the
// file, so that no change of any process comes between the two.
void CRizWWNMgmt::initializeRecord(CRizWWN& record, const InitLogTexts& texts)
{
    const int board = int(&record - m_Records.data());
    std::lock_guard oneAtATime(m_InitLocks[size_t(board)]);
    CRizWWN read = copyRecord(record);
    HBA_NAME port;
    if (!read.needsReading() || hasChangeUnderWay(read) || RizGetWwpn(board, &port) != RM_STATUS_OK)
        return;
    read.SetAdapterAddress(uint32_t(board), port);
    const bool hasNodeName = readDriverInfo(read, texts);

    const AdapterLock semaphore(board);
    if (semaphore)
        read.FillObject(ALL_NAMES);
    else
        read.setReadFailure(ALL_NAMES, semaphore.status());
    if (WwnPair next; semaphore && (!hasNodeName || read.m_Current.wwnn == HBA_NAME{}) &&
                       ReadAdapterWWN(board, RIZ_READ_WWN_VOLATILE, &next.wwpn, &next.wwnn) == RM_STATUS_OK)
        read.SetWWNN(next.wwnn);
    read.m_Initialized = read.m_Initialized && hasNodeName;

    std::lock_guard lock(m_Lock);
    record.m_Board = read.m_Board;
    record.m_Current = read.m_Current;
    record.m_SliMode = read.m_SliMode;
    record.copyReadings(read);
    record.clearPending();  // the file tells it, and now it can be seen whether it was lost
    logComment(m_pLog.get(), texts.newRecord);
    log(record);
    Resync(record, bool(semaphore));
    record.m_RunningVolatile = record.hasBothPairs() && record.m_Current != record.m_NonVolatile.names;
}

void CRizWWNMgmt::initializeRecordIfNeeded(CRizWWN& record)
{
    if (const CRizWWN known = copyRecord(record); known.needsReading() && !hasChangeUnderWay(known))
        initializeRecord(record, InitLogTexts::CALLER);
}

// Which change is pending shows in the names that the adapter keeps. One that is under way tells by itself.
void CRizWWNMgmt::refreshPendingChange(CRizWWN& record, bool correctsFile)
{
    const int board = int(&record - m_Records.data());
    std::unique_lock oneAtATime(m_InitLocks[size_t(board)], std::defer_lock);
    std::optional<AdapterLock> semaphore;
    CRizWWN read = copyRecord(record);
    if (!hasChangeUnderWay(read)) {
        oneAtATime.lock();
        semaphore.emplace(board);
        read = copyRecord(record);
        if (*semaphore) {
            read.FillObject(WWN_READ_NON_VOLATILE);
            read.FillObject(WWN_READ_VOLATILE);
        } else {
            read.setReadFailure(WWN_READ_VOLATILE, semaphore->status());
        }
    }
    std::lock_guard lock(m_Lock);
    if (record.m_ChangePending)
        return;
    if (semaphore) {
        read.m_NonVolatile = record.m_NonVolatile;  // those from before a pending change
        record.copyReadings(read);
    }
    const bool isPortHeld = semaphore && *semaphore;
    Resync(record, isPortHeld);
    if (correctsFile && isPortHeld)
        updateStoredRecord(record.m_Board, record);
}
