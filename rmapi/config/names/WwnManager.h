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
    int GetPendingChangeCount() const { return std::max(m_PendingChanges.load(), 0); }
    void IncrementPendingChangeCount() { ++m_PendingChanges; }
    void DecrementPendingChangeCount() { --m_PendingChanges; }
    bool ThreadsTerminated() const;

private:
    struct Result {
        RM_STATUS status = RM_STATUS_OK;
        RM_WWN_STATUS wwnStatus = RM_WWN_STATUS_NONE;
    };
    struct InitTexts;

    template <typename... Parts>
    void log(const Parts&... parts) const
    {
        logEntry(m_pLog.get(), parts...);
    }
    CRizWWN copyOf(const CRizWWN& record);  // takes m_Lock

    // ---- Calls (WwnManager.cpp, WwnManagerChanges.cpp). Those of the second group need m_Lock.
    RM_STATUS changeNames(CRizWWN& record, const NameChange& change, bool checked, RM_WWN_STATUS* status);
    void catchUpWithOthers(const CRizWWN& record, HBA_NAME wwpn);

    std::optional<Result> handOff(CRizWWN& record, const NameChange& change);
    Result queue(CRizWWN& record, const NameChange& change, bool checked);
    Result checkChange(const CRizWWN& record, const NameChange& change, bool checked);
    Result checkInSan(const CRizWWN& record, const NamePair& names);
    RM_STATUS awaitDiscovery();
    Result checkLocally(const CRizWWN& record, const NamePair& names) const;

    // ---- Records (WwnManagerInit.cpp)
    bool setUp();
    void initialize(CRizWWN& record, const InitTexts& texts);
    void initializeAgain(CRizWWN& record);
    bool readDriverInfo(CRizWWN& record, const InitTexts& texts) const;
    void refreshPending(CRizWWN& record, bool correctsFile = false);
    void logRecords() const;  // needs m_Lock
    static void* InitializeThreadProc(void* manager);
    void InitializeProc();

    // ---- The change thread (WwnManagerThread.cpp)
    static void* DiscoveryThreadProc(void* manager);
    void DiscoveryProc();
    Result carryOut(CRizWWN& record, const CRizWWN& before);
    Result writeNames(const CRizWWN& planned);
    static RM_STATUS findVolatileNames(CRizWWN record, bool& found);
    static RM_STATUS findHidingNames(CRizWWN record, bool& found);
    void discoverNames();
    void discoverNamesAt(int board, std::vector<CRizWWNDisco>& names) const;

    // ---- The data file (WwnManagerFile.cpp). All of these need m_Lock.
    void Resync(CRizWWN& record, bool isPortHeld);
    std::vector<CRizWWN> storedRecords();
    void storeAll(const std::vector<CRizWWN>& records);
    void store(uint32_t board, const CRizWWN& record);
    Result reserve(const CRizWWN& planned, CRizWWN& former);
    std::optional<NamePair> nextNamesInFile(const CRizWWN& record);
    bool ReadExecute(CRizWWN* records, IOBuffer* buffer, size_t count);  // false: there is a file, but it is unread
    void WriteExecute(const CRizWWN* records, IOBuffer* buffer, size_t count);

    CRizThreadLock m_Lock;
    std::vector<CRizWWN> m_Records;  // by board number; sized once, before the threads start
    std::unique_ptr<std::mutex[]> m_InitLocks;
    std::vector<CRizWWNDisco> m_Discovered;
    bool m_DiscoveryRequested = false;
    bool m_DiscoveryDone = false;  // and its names have not been used yet
    bool m_ThreadsStarted = false;
    bool m_IsFileTrusted = false;            // the data file, as it was last read
    bool m_IsFileRead = false;               // or there was none
    std::atomic<bool> m_Initialized{false};  // all records have had their turn
    std::atomic<bool> m_Terminating{false};
    std::atomic<int> m_PendingChanges{0};
    const std::string m_DataPath;
    std::unique_ptr<LogFile> m_pLog;
    CRizThread m_InitializeThread;
    CRizThread m_ChangeThread;
};
