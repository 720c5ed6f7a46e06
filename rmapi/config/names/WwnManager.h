// CRizWWNMgmt manages the names (WWPN and WWNN) of all local ports. It has one record (CRizWWN) for each board, and two
// threads:
// - The initialisation thread reads the names of all ports into the records.
// - The change thread writes new names to the adapters. It also lists all names in the storage network, because a new
//   name must not belong to another port.
//
// A change is *pending* until the host restarts. All processes share a data file with the pending changes.
//
// The first call of WWNMgmtChange() queues a change for the change thread. A later call with the same arguments returns
// the result.
//
// Acquire locks in this order: m_InitLocks, the semaphore of the port, m_Lock, the lock of the data file, the lock of
// the log. m_Lock guards all records. Never hold it while a command runs on an adapter.
#pragma once

#include <algorithm>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "common/Threads.h"
#include "rmapi/adapters/boards/HbaApiHelpers.h"
#include "rmapi/config/names/WwnLog.h"
#include "rmapi/config/names/WwnRecord.h"

class AdapterLock;

class CRizWWNMgmt {
public:
    CRizWWNMgmt();  // sends no command to an adapter, and starts no thread
    virtual ~CRizWWNMgmt();
    // Waits until a running change has finished, and stops the initialisation thread and the change thread.
    void Stop();

    // These functions implement the functions of RmNames.h for local ports. They return
    // RM_STATUS_ERROR_NOT_DOVOVE_PORT if no local port has this WWPN, and RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL if the
    // names of the port cannot be managed.
    RM_STATUS WWNMgmtAvailable(HBA_NAME port, uint32_t* version);
    RM_STATUS WWNMgmtGetCapability(HBA_NAME port, uint32_t* capability);
    RM_STATUS WWNMgmtRead(HBA_NAME port, uint32_t kind, HBA_NAME* wwpn, HBA_NAME* wwnn, RM_WWN_STATUS* status);
    RM_STATUS WWNMgmtChange(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, uint32_t kind, RM_WWN_STATUS* status);
    RM_STATUS WWNMgmtRestore(HBA_NAME port, uint32_t kind, RM_WWN_STATUS* status);
    // Checks whether the names of the port can be changed to `wwpn` and `wwnn`. Returns RM_STATUS_ERROR_WWN_NOT_VALID
    // if both names are the same, or RM_STATUS_ERROR_WWN_DUPLICATE if another local port has the WWPN.
    RM_STATUS ValidateWWN(HBA_NAME port, HBA_NAME wwpn, HBA_NAME wwnn, RM_WWN_STATUS* status);

    // Starts the threads and initialises the record of this port. The initialisation thread then initialises the
    // records of the other ports. Returns RM_STATUS_ERROR if the host has no ports.
    RM_STATUS WWNMgmtInit(int unusedMode, HBA_NAME port);
    // These two functions return null if there is no such port, or if its record has not been initialised.
    CRizWWN* GetWWNObject(HBA_NAME port);  // calls WWNMgmtInit() first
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
    CRizWWN copyRecordUnderLock(const CRizWWN& record);  // locks m_Lock during the copy

    // ---- Requests for changes (WwnManagerChanges.cpp). If `mustBeUnique` is true, a change fails if another port has
    // the new WWPN.
    RM_STATUS startWwnChangeOrGetResult(CRizWWN& record, const WwnChange& change, bool mustBeUnique,
                                        RM_WWN_STATUS* status);
    void readWwnChangesOfOtherProcesses(const CRizWWN& record, HBA_NAME wwpn);
    static bool mustRefreshRecordBeforeWwnChange(const CRizWWN& local, const CRizWWN& stored, const CRizWWN& changed,
                                                 HBA_NAME wwpn);

    // The caller of these functions must hold m_Lock.
    std::optional<ChangeResult> takeResultOfEarlierWwnChange(CRizWWN& record, const WwnChange& change);
    bool mustRepeatWwnChange(const CRizWWN& record, bool isRecent);
    ChangeResult checkAndQueueWwnChange(CRizWWN& record, const WwnChange& change, bool mustBeUnique);
    ChangeResult checkWwnChangeIsAllowed(const CRizWWN& record, const WwnChange& change, bool mustBeUnique);
    ChangeResult checkVolatileWwnsAreAllowed(const CRizWWN& record, const WwnPair& names) const;
    ChangeResult checkWwpnIsUnusedInSan(const CRizWWN& record, const WwnPair& names);
    RM_STATUS requestDiscoveryUnlessDone();
    ChangeResult checkWwnFormatAndLocalDuplicates(const CRizWWN& record, const WwnPair& names) const;
    ChangeResult checkOriginalWwpnIsUnused(const CRizWWN& record, HBA_NAME wwpn) const;
    bool isWwpnOfPortWithoutRecord(const CRizWWN& record, HBA_NAME wwpn) const;

    // ---- Records (WwnManagerInit.cpp)
    bool createPortRecordsAndThreads();
    void initializeWwnRecord(CRizWWN& record, const InitLogTexts& texts);
    void initializeWwnRecordIfNeeded(CRizWWN& record);
    bool readWwnnAndVolatileWwnSupport(CRizWWN& record, const InitLogTexts& texts) const;
    static void readAllWwnsFromAdapter(CRizWWN& record, const AdapterLock& semaphore, bool hasDriverReplied);
    static void readChangeableWwnsFromAdapter(CRizWWN& record, const AdapterLock& semaphore);
    void refreshPendingWwnChange(CRizWWN& record, bool correctsFile = false);
    void logAllWwnRecords() const;  // the caller must hold m_Lock
    static void* InitializeThreadProc(void* manager);
    void InitializeProc();

    // ---- The change thread (WwnManagerThread.cpp). DiscoveryProc() is its main function, which also makes the
    // changes.
    static void* DiscoveryThreadProc(void* manager);
    void DiscoveryProc();
    ChangeResult executeWwnChange(CRizWWN& record, const CRizWWN& before);
    ChangeResult writeWwnsToFileAndAdapter(const CRizWWN& planned);
    static RM_STATUS detectVolatileWwnsBeforeChange(CRizWWN record, bool& found);
    static RM_STATUS detectOverridingVolatileWwns(CRizWWN record, bool& found);
    void storeWwnChangeInRecord(CRizWWN& record, const CRizWWN& planned);
    RM_STATUS clearVolatileWwnsAfterChange(const CRizWWN& before, bool wereDetectedBefore) const;
    void discoverWwnsInSanIfRequested();
    void addWwnsFoundByBoard(int board, std::vector<CRizWWNDisco>& names) const;
    void addWwnsOfDiscoveredPort(HBA_HANDLE handle, uint32_t index, std::vector<CRizWWNDisco>& names) const;

    // ---- The data file (WwnManagerFile.cpp). The caller of these functions must hold m_Lock.
    void Resync(CRizWWN& record, bool isPortHeld);
    std::vector<CRizWWN> readWwnRecordsFromFile();
    void writeWwnRecordsToFile(const std::vector<CRizWWN>& records);
    void updateWwnRecordInFile(uint32_t board, const CRizWWN& record);
    void copyPendingWwnChangeFromFile(CRizWWN& record, const CRizWWN& stored) const;
    static void updateWwnsAfterPendingChange(CRizWWN& record, const CRizWWN& stored, bool isPortHeld);
    ChangeResult checkAndWriteWwnChangeToFile(const CRizWWN& planned, CRizWWN& former);
    const CRizWWN* findPortWithSamePendingWwpn(const CRizWWN& planned, const std::vector<CRizWWN>& stored) const;
    std::optional<WwnPair> readWwnsForNextRestartFromFile(const CRizWWN& record);
    // Reads the first `count` records from the data file. `buffer` defines their format. Returns false if the file
    // cannot be read. A missing file is no failure.
    bool ReadExecute(CRizWWN* records, IOBuffer* buffer, size_t count);
    // Replaces the data file by a file with these records. `buffer` defines the format of a record.
    void WriteExecute(const CRizWWN* records, IOBuffer* buffer, size_t count);

    CRizThreadLock m_Lock;
    std::vector<CRizWWN> m_Records;  // The index is the board number. The size is fixed before the threads start.
    std::unique_ptr<std::mutex[]> m_InitLocks;  // one for each port, held while the names of this port are read
    std::vector<CRizWWNDisco> m_SanNames;       // all names that were found in the storage network
    bool m_DiscoveryRequested = false;
    bool m_DiscoveryDone = false;  // true if m_SanNames is complete, and no change of names was checked with it yet
    bool m_ThreadsStarted = false;
    bool m_IsFileTrusted = false;            // true if only root and the user of this process can write the data file
    bool m_IsFileRead = false;               // true if the data file was read at the last attempt, or did not exist
    std::atomic<bool> m_Initialized{false};  // true after the initialisation thread has tried to read all ports
    std::atomic<bool> m_Terminating{false};
    std::atomic<int> m_PendingChangeCount{0};
    const std::string m_DataPath;
    std::unique_ptr<LogFile> m_pLog;
    CRizThread m_InitializeThread;
    CRizThread m_ChangeThread;
};
