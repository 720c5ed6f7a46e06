// The diagnostics service of a process. It has a queue of tests for each local port, and up to eight worker threads
// that run the tests. So tests run on up to eight ports at the same time, but only one on each port.
//
// The functions return the status codes of the public functions in RmDiag.h.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "common/Threads.h"
#include "rmapi/diag/DiagQueue.h"

class CRizDiagnostics {
public:
    using Queue = std::shared_ptr<CRizAdapterDiagnostic>;

    // Creates the queues of all local ports, unless they exist. A port that is added later gets no queue until Stop()
    // has been called. This function does not acquire a semaphore.
    RM_STATUS DiagInit();
    void Stop();       // see stopDiagnostics() in Diagnostics.h
    void CancelAll();  // see CRM_CancelDiagnostics() in Diagnostics.h
    Queue AdapterDiagnosticLookup(HBA_NAME port);
    RM_STATUS DiagAvailable(HBA_NAME port, uint32_t* version);

    // ---- Starting a test

    RM_STATUS QueueDiagnostic(std::shared_ptr<CRizDiagBase> test, uint32_t* handle);
    RM_STATUS DiagRunPOST(HBA_NAME port, uint32_t* handle);
    RM_STATUS DiagLoopBackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles, uint8_t stopOnError,
                               uint32_t* handle, uint8_t infinite, const char* pattern,
                               uint32_t statisticsMode = RM_DIAG_STATS_NONE);
    RM_STATUS DiagTrunkedLoopBackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint8_t link, uint32_t cycles,
                                      uint8_t stopOnError, uint32_t* handle, uint8_t infinite, const char* pattern);
    RM_STATUS DiagPciLoopBackTest(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                                  uint8_t infinite, const char* pattern);
    RM_STATUS DiagEchoTest(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                           uint8_t infinite, const char* pattern);
    RM_STATUS DiagDownloadFW(HBA_NAME port, const char* file, uint32_t option, uint32_t* handle);
    RM_STATUS DiagRunMDIOSelfTest(HBA_NAME port, uint32_t* handle);
    RM_STATUS DiagRunTDRTest(HBA_NAME port, uint32_t* handle);
    RM_STATUS DiagRunFTRTest(HBA_NAME port, HBA_NAME destination, uint32_t* handle);
    RM_STATUS DiagRunDPort(HBA_NAME port, uint32_t* handle);

    // ---- Results of a test, and canceling it

    RM_STATUS DiagGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results);
    RM_STATUS FTRGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results, _RM_DiagResultsFTR* route);
    RM_STATUS DPortGetResults(HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results);
    RM_STATUS DiagGetPortStatResults(HBA_NAME port, uint32_t handle, HBA_PORTSTATISTICS* statistics,
                                     AddlHbaStatistics* additional);
    // No test can be paused. PauseDiagnostic() returns RM_STATUS_ERROR if the test waits or runs, and RM_STATUS_OK if
    // it has finished. Both functions return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED for a function of a converged adapter.
    RM_STATUS PauseDiagnostic(HBA_NAME port, uint32_t handle);
    RM_STATUS ResumeDiagnostic(HBA_NAME port, uint32_t handle);
    RM_STATUS CancelDiagnostic(HBA_NAME port, uint32_t handle);

    // ---- Reading data, and the beacon (see DiagServiceReads.cpp). These functions return RM_STATUS_ERROR_TEST_RUNNING
    // if a test is running on the port.

    RM_STATUS DiagReadPCIRegisters(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count);
    RM_STATUS DiagReadPCIRegistersV2(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count);
    // Fills a PcieConfigRecord. If the length is smaller than the record, only copies the first bytes.
    RM_STATUS DiagReadPCIExpressRegisters(HBA_NAME port, uint32_t offset, void* record, uint32_t length);
    RM_STATUS DiagGetLoadListParams(HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list);
    RM_STATUS DiagGetWakeupParams(HBA_NAME port, RM_WAKEUP_PARAMS* params);
    RM_STATUS DiagGetLoopMap(HBA_NAME port, _RM_LOOPMAP* map);
    RM_STATUS DiagBeacon(HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds);
    RM_STATUS DiagBeaconState(HBA_NAME port, RM_BEACON_STATE* state);

private:
    using Queues = std::shared_ptr<std::vector<CRizAdapterDiagnostic>>;

    static void DiagThreadProc(CRizTpThread* thread, void* service);
    template <typename Test, typename... Arguments>
    RM_STATUS CreateAndQueueTest(uint32_t* handle, RM_STATUS noMemoryStatus, Arguments... arguments);
    Queues GetQueues();
    Queue FindQueue(HBA_NAME port, uint32_t handle);

    std::mutex m_queuesLock;  // guards m_queues; workers lock it, so no thread may hold it while it waits for workers
    Queues m_queues;          // null until DiagInit() has been called

    std::mutex m_poolLock;  // held while a test is queued or the service stops; locked before m_queuesLock
    std::optional<CRizThreadPool> m_pool;  // exists from the first test until Stop()
    unsigned m_workerCount = 0;
};

// Returns the service of this process. The service is never destroyed, because threads of the program may still use it
// while the process exits.
CRizDiagnostics& gMainDiagnostic();
