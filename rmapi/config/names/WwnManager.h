// The manager of the names of this host's ports: one record for each board, a thread that fills them, and one that
// looks through the SAN and carries changes out. Changes that wait for a reboot are kept in a file that all processes
// share.
//
// A change is handed over on its port's record: idle, queued (ChangePending), done (ChangeDone), and idle again when
// its caller has collected the result.
//
// Locks are taken in this order: that of a board's initialisation, the port's semaphore, m_Lock, the file, the log.
// m_Lock guards all records and is never held while an adapter is asked.
#pragma once

#include <algorithm>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "common/Threads.h"
#include "rmapi/config/names/WwnLog.h"
#include "rmapi/config/names/WwnRecord.h"

class CRizWWNMgmt {
public:
    CRizWWNMgmt();  // touches no adapter and starts no thread
    virtual ~CRizWWNMgmt();
    void Stop();  // ends both threads, after a change that is under way

    // As the calls of RmNames.h. 190: no local port runs with that name, 92: its names are not managed.
    RM_STATUS WWNMgmtAvailable(HBA_NAME port, uint32_t* version);
    RM_STATUS WWNMgmtGetCapability(HBA_NAME port, uint32_t* capability);
    RM_STATUS WWNMgmtRead(HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status);
    RM_STATUS WWNMgmtChange(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status);
    RM_STATUS WWNMgmtRestore(HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);
    // Whether the names are well-formed and those of no other local port: 0, 5, 90 or 91.
    RM_STATUS ValidateWWN(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, RM_WWN_STATUS* status);

    // Starts the threads and initialises the record of this port; the others follow in the background. 1: no boards.
    RM_STATUS WWNMgmtInit(int mode, HBA_NAME port);
    CRizWWN* GetWWNObject(HBA_NAME port);  // initialises what it needs
    CRizWWN* GetWWNObject(uint32_t board);
    int GetBoardNumber(HBA_NAME port);

    uint32_t GetMgmtVersion() const { return 1; }
    int isReadOnly() const { return 0; }
    int GetPendingChangeCount() const { return std::max(m_PendingChangeCount.load(), 0); }
    void IncrementPendingChangeCount() { ++m_PendingChangeCount; }
    void DecrementPendingChangeCount() { --m_PendingChangeCount; }
    bool ThreadsTerminated() const;

private:
    struct ChangeResult {
        RM_STATUS status = RM_STATUS_OK;
        RM_WWN_STATUS wwnStatus = RM_WWN_STATUS_NONE;
    };
    struct InitLogTexts;

    template <typename... Parts>
    void log(const Parts&... parts) const
    {
        logEntry(m_pLog.get(), parts...);
    }
    CRizWWN copyRecord(const CRizWWN& record);  // takes m_Lock

    // ---- Calls (WwnManager.cpp, WwnManagerChanges.cpp). Those of the second group need m_Lock.
    RM_STATUS changeNames(CRizWWN& record, const WwnChange& change, bool needsCheck, RM_WWN_STATUS* status);
    void syncWithOtherProcesses(const CRizWWN& record, HBA_NAME wwpn);

    std::optional<ChangeResult> findEarlierChangeResult(CRizWWN& record, const WwnChange& change);
    ChangeResult queueChange(CRizWWN& record, const WwnChange& change, bool needsCheck);
    ChangeResult checkChange(const CRizWWN& record, const WwnChange& change, bool needsCheck);
    ChangeResult checkNamesInSan(const CRizWWN& record, const WwnPair& names);
    RM_STATUS checkOrRequestDiscovery();
    ChangeResult checkNamesLocally(const CRizWWN& record, const WwnPair& names) const;

    // ---- Records (WwnManagerInit.cpp)
    bool createRecordsAndThreads();
    void initializeRecord(CRizWWN& record, const InitLogTexts& texts);
    void initializeRecordIfNeeded(CRizWWN& record);
    bool readDriverInfo(CRizWWN& record, const InitLogTexts& texts) const;
    void refreshPendingChange(CRizWWN& record, bool correctsFile = false);
    void logRecords() const;  // needs m_Lock
    static void* InitializeThreadProc(void* manager);
    void InitializeProc();

    // ---- The change thread (WwnManagerThread.cpp)
    static void* DiscoveryThreadProc(void* manager);
    void DiscoveryProc();
    ChangeResult executeChange(CRizWWN& record, const CRizWWN& before);
    ChangeResult writeNames(const CRizWWN& planned);
    static RM_STATUS findVolatileNames(CRizWWN record, bool& found);
    static RM_STATUS findOverridingNames(CRizWWN record, bool& found);
    void discoverNames();
    void discoverBoardNames(int board, std::vector<CRizWWNDisco>& names) const;

    // ---- The data file (WwnManagerFile.cpp). All of these need m_Lock.
    void Resync(CRizWWN& record, bool isPortHeld);
    std::vector<CRizWWN> readStoredRecords();
    void writeStoredRecords(const std::vector<CRizWWN>& records);
    void updateStoredRecord(uint32_t board, const CRizWWN& record);
    ChangeResult reserveNames(const CRizWWN& planned, CRizWWN& former);
    std::optional<WwnPair> readNextNamesFromFile(const CRizWWN& record);
    bool ReadExecute(CRizWWN* records, IOBuffer* buffer, size_t count);  // false: there is a file, but it is unread
    void WriteExecute(const CRizWWN* records, IOBuffer* buffer, size_t count);

    CRizThreadLock m_Lock;
    std::vector<CRizWWN> m_Records;  // by board number; sized once, before the threads start
    std::unique_ptr<std::mutex[]> m_InitLocks;
    std::vector<CRizWWNDisco> m_SanNames;
    bool m_DiscoveryRequested = false;
    bool m_DiscoveryDone = false;  // and its names have not been used yet
    bool m_ThreadsStarted = false;
    bool m_IsFileTrusted = false;            // the data file, as it was last read
    bool m_IsFileRead = false;               // or there was none
    std::atomic<bool> m_Initialized{false};  // all records have had their turn
    std::atomic<bool> m_Terminating{false};
    std::atomic<int> m_PendingChangeCount{0};
    const std::string m_DataPath;
    std::unique_ptr<LogFile> m_pLog;
    CRizThread m_InitializeThread;
    CRizThread m_ChangeThread;
};
