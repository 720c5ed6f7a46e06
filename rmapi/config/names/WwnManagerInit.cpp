// This part of CRizWWNMgmt reads the names of the ports into the records. A program that needs the names of one port
// only waits until this port has been read. The initialisation thread reads the other ports.
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/DriverRecord.h"
#include "rmapi/config/names/WwnManager.h"

// The log texts for the initialisation of a record. They show whether a caller or the initialisation thread has
// initialised the record.
struct CRizWWNMgmt::InitLogTexts {
    const char* failurePrefix;
    const char* featurePrefix;
    const char* newRecord;

    static const InitLogTexts INITIALIZED_BY_CALLER, INITIALIZED_BY_THREAD;
};
const CRizWWNMgmt::InitLogTexts CRizWWNMgmt::InitLogTexts::INITIALIZED_BY_CALLER{"[WWNMgmtInit]", "[WWNMgmtInit] ",
                                                                                 "New object (before resync.)"};
const CRizWWNMgmt::InitLogTexts CRizWWNMgmt::InitLogTexts::INITIALIZED_BY_THREAD{
    "[InitializeProc] ", "[InitializeProc] ", "[InitializeProc] New object (before resync)"};

// ---- Starting the threads

// Creates an empty record for each port, and the two threads (see WwnManager.h). Returns false if this host has no
// ports.
bool CRizWWNMgmt::createPortRecordsAndThreads()
{
    std::lock_guard lock(m_Lock);
    if (m_Records.empty()) {
        m_Records.resize(RizGetDovoveBoardCount());
        m_InitLocks = std::make_unique<std::mutex[]>(m_Records.size());
    }
    if (m_Records.empty())
        return false;
    // If a thread cannot be created now, the next call tries again.
    if (!m_Terminating && !m_ThreadsStarted)
        m_ThreadsStarted = m_ChangeThread.Create(DiscoveryThreadProc, this) != 0;
    if (!m_Terminating && m_ThreadsStarted)
        m_InitializeThread.Create(InitializeThreadProc, this);  // does nothing if the thread already exists
    return true;
}

// Reads the names of this port. The initialisation thread then reads the names of all other ports.
RM_STATUS CRizWWNMgmt::WWNMgmtInit(int, HBA_NAME port)
{
    if (m_Initialized)
        return RM_STATUS_OK;
    if (!createPortRecordsAndThreads())
        return RM_STATUS_ERROR;
    // If the port is unknown or the threads have ended, there is nothing to initialise. The caller notices this because
    // GetWWNObject() finds no record.
    const auto board = size_t(RizGetBoardNumber(&port));
    if (board >= m_Records.size() || ThreadsTerminated())
        return RM_STATUS_OK;
    const bool isRecordInitialized = GetWWNObject(uint32_t(board)) != nullptr;
    if (!isRecordInitialized)
        initializeWwnRecord(m_Records[board], InitLogTexts::INITIALIZED_BY_CALLER);
    m_InitializeThread.Signal();
    return RM_STATUS_OK;
}

void* CRizWWNMgmt::InitializeThreadProc(void* manager)
{
    static_cast<CRizWWNMgmt*>(manager)->InitializeProc();
    return nullptr;
}

// The main function of the initialisation thread. Reads the names of all ports into their records, and then waits until
// Stop() ends the thread.
void CRizWWNMgmt::InitializeProc()
{
    m_InitializeThread.WaitForSignal(CRizThread::NO_TIME_LIMIT);  // WWNMgmtInit() sends this signal
    for (CRizWWN& record : m_Records) {
        if (ThreadsTerminated())
            return;
        initializeWwnRecord(record, InitLogTexts::INITIALIZED_BY_THREAD);
    }
    {
        std::lock_guard lock(m_Lock);
        logComment(m_pLog.get(), "[InitializeProc] All objects (after resync.)");
        logAllWwnRecords();
        m_Initialized = true;
    }
    // All records are initialised. Now only wait until Stop() ends this thread.
    while (!ThreadsTerminated())
        m_InitializeThread.WaitForSignal(CRizThread::NO_TIME_LIMIT);
}

void CRizWWNMgmt::logAllWwnRecords() const
{
    for (const CRizWWN& record : m_Records)
        log(record);
}

// ---- One record

// Reads the node name of the port from the driver, and whether the port supports volatile names. Returns false if the
// driver does not reply.
bool CRizWWNMgmt::readWwnnAndVolatileWwnSupport(CRizWWN& record, const InitLogTexts& texts) const
{
    const int board = int(record.m_Board);
    KdlDrvInfo info{};
    // readDriverAndPortInfo() first requests the newer version of the record, and then the older version, which does
    // not contain the features of the driver. The log says which of these attempts have failed.
    const bool isRead = readDriverAndPortInfo(board, info) == KDL_OK;
    const bool isOlderVersion = info.version < KDL_DRV_INFO_FEATURES;
    if (!isRead || isOlderVersion)
        log(texts.failurePrefix, "KDL_GetDrvInfo (v4) failed. Lower the version to v2 and call again.");
    if (!isRead) {
        log(texts.failurePrefix, "KDL_GetDrvInfo (v2) failed.");
        return false;
    }
    record.SetWWNN(info.wwnn);
    if (isOlderVersion)
        return true;
    if (info.features & KDL_FEATURE_VOLATILE_NAMES) {
        log(texts.featurePrefix, "drvInfo.featureList has bit VOLATILE_SUPPORTED turned ON.");
        record.SetSliMode(info.sliMode);  // at present, no code reads this value
        // IsPCIExpressUsingBoardNum() returns a BusKind. The values above BUS_KETTIR belong to newer adapters.
        const bool isNewerAdapter = info.sliMode >= KDL_SLI_4 || IsPCIExpressUsingBoardNum(board) > BUS_KETTIR;
        record.SetVolatileSupportFlag(isNewerAdapter);
    }
    if (info.features & KDL_FEATURE_RESET)  // has no effect: a change of names always needs a restart of the host
        log(texts.featurePrefix, "drvInfo.featureList has bit RESET_SUPPORTED turned ON. Set back to REBOOT_REQUIRED");
    return true;
}

// Returns true if the change thread has not finished a change of this port, or if nobody has read the result yet. The
// functions of the record call such a change a "callback".
static bool hasUnfinishedWwnChange(const CRizWWN& record)
{
    return record.IsCallBackPending() || record.IsCallBackDone();
}

// Reads all names of a port into `record`. If the semaphore could not be acquired, only stores the reason.
// `hasDriverReplied` is the result of readWwnnAndVolatileWwnSupport().
void CRizWWNMgmt::readAllWwnsFromAdapter(CRizWWN& record, const AdapterLock& semaphore, bool hasDriverReplied)
{
    if (!semaphore)
        return record.setReadFailure(ALL_NAMES, semaphore.status());
    record.FillObject(ALL_NAMES);  // also sets m_Initialized if all names could be read
    // If the driver has not replied, the record remains uninitialised. So a later request reads everything again.
    if (!hasDriverReplied)
        record.m_Initialized = false;
    // If the driver does not report the node name (WWNN), read it from the adapter. RIZ_READ_WWN_VOLATILE returns the
    // names that the port is using, whether they are volatile or not.
    const bool needsNodeName = !hasDriverReplied || record.m_Current.wwnn == HBA_NAME{};
    WwnPair names;
    if (needsNodeName &&
        ReadAdapterWWN(int(record.m_Board), RIZ_READ_WWN_VOLATILE, &names.wwpn, &names.wwnn) == RM_STATUS_OK)
        record.SetWWNN(names.wwnn);
}

// Reads the names of a port from the adapter, and its pending change from the data file. Holds the port's semaphore, so
// that no process can change the names in between. m_Lock must not be held during commands, so the names are first read
// into a copy.
void CRizWWNMgmt::initializeWwnRecord(CRizWWN& record, const InitLogTexts& texts)
{
    const int board = int(&record - m_Records.data());     // the index of the record is the board number
    std::lock_guard initLock(m_InitLocks[size_t(board)]);  // only one thread reads the names of this port
    CRizWWN newRecord = copyRecordUnderLock(record);
    if (!newRecord.mustReadWwns() || hasUnfinishedWwnChange(newRecord))
        return;
    HBA_NAME port;
    if (RizGetWwpn(board, &port) != RM_STATUS_OK)
        return;
    newRecord.SetAdapterAddress(uint32_t(board), port);
    const bool hasDriverReplied = readWwnnAndVolatileWwnSupport(newRecord, texts);
    const AdapterLock semaphore(board);
    readAllWwnsFromAdapter(newRecord, semaphore, hasDriverReplied);

    // Copy only what was read. A caller may have requested a change in the meantime, and `record` must keep this
    // request (m_Change). The pending change is a former change that waits for a restart. Resync() reads it again.
    std::lock_guard lock(m_Lock);
    record.m_Board = newRecord.m_Board;
    record.m_Current = newRecord.m_Current;
    record.m_SliMode = newRecord.m_SliMode;
    record.copyWwnsReadFromAdapter(newRecord);
    record.clearPendingWwnChange();
    logComment(m_pLog.get(), texts.newRecord);
    log(record);
    Resync(record, bool(semaphore));
    record.m_RunningVolatile = record.hasVolatileAndNonVolatileWwns() && record.m_Current != record.m_NonVolatile.names;
}

// Reads the names of a port that a change can replace. If the semaphore could not be acquired, only stores the reason.
void CRizWWNMgmt::readChangeableWwnsFromAdapter(CRizWWN& record, const AdapterLock& semaphore)
{
    if (!semaphore)
        return record.setReadFailure(WWN_READ_VOLATILE, semaphore.status());
    record.FillObject(WWN_READ_NON_VOLATILE);  // also stores the names in m_FlashNames
    record.FillObject(WWN_READ_VOLATILE);
}

void CRizWWNMgmt::initializeWwnRecordIfNeeded(CRizWWN& record)
{
    const CRizWWN recordCopy = copyRecordUnderLock(record);
    if (recordCopy.mustReadWwns() && !hasUnfinishedWwnChange(recordCopy))
        initializeWwnRecord(record, InitLogTexts::INITIALIZED_BY_CALLER);
}

// Updates the pending change of a port from the data file and the names on the adapter. If `correctsFile` is true, also
// writes the record to the file.
void CRizWWNMgmt::refreshPendingWwnChange(CRizWWN& record, bool correctsFile)
{
    // Resync() reads the pending change from the data file, and compares it with the names that were read.
    if (hasUnfinishedWwnChange(copyRecordUnderLock(record))) {
        // While the change thread makes the change, it updates the record itself. After that, until a caller has read
        // the result, the record is only updated from the data file.
        std::lock_guard lock(m_Lock);
        constexpr bool IS_PORT_HELD = false;  // this process does not hold the semaphore of the port
        if (!record.m_IsChangeInProgress)
            Resync(record, IS_PORT_HELD);
        return;
    }
    // Read the names into a copy of the record, because m_Lock must not be held while commands run on the adapter.
    const int board = int(&record - m_Records.data());  // the index of the record is the board number
    std::lock_guard initLock(m_InitLocks[size_t(board)]);
    const AdapterLock semaphore(board);
    CRizWWN newRecord = copyRecordUnderLock(record);
    readChangeableWwnsFromAdapter(newRecord, semaphore);
    std::lock_guard lock(m_Lock);
    if (record.m_IsChangeInProgress)  // a caller has just requested a change; the change thread will update the record
        return;
    // Until the port restarts, m_NonVolatile must contain the old names. The adapter can already contain the new names,
    // which only m_FlashNames receives.
    newRecord.m_NonVolatile = record.m_NonVolatile;
    record.copyWwnsReadFromAdapter(newRecord);
    Resync(record, bool(semaphore));
    if (correctsFile && semaphore)
        updateWwnRecordInFile(record.m_Board, record);
}
