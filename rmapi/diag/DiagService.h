// The diagnostics of a process: a queue for each local port, and the workers that run their tests, one at a time on a
// port and on at most eight ports at once. Statuses are those of the public calls (RmDiag.h).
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

    // Learns the ports, unless it knows them; those that come later stay unknown until Stop(). It takes no semaphore.
    RM_STATUS DiagInit();
    void Stop();       // see stopDiagnostics (Diagnostics.h)
    void CancelAll();  // see CRM_CancelDiagnostics
    Queue AdapterDiagnosticLookup(HBA_NAME port);
    RM_STATUS DiagAvailable(HBA_NAME port, uint32_t* version);

    // ---- Starts

    RM_STATUS QueueDiagnostic(std::shared_ptr<CRizDiagBase> test, uint32_t* handle);
    RM_STATUS DiagRunPOST(HBA_NAME port, uint32_t* handle);
    RM_STATUS DiagLoopBackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                               uint8_t infinite, const char* pattern, uint32_t statisticsMode = RM_DIAG_STATS_NONE);
    RM_STATUS DiagTrunkedLoopBackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint8_t link, uint32_t cycles, uint8_t stopOnError,
                                      uint32_t* handle, uint8_t infinite, const char* pattern);
    RM_STATUS DiagPciLoopBackTest(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle, uint8_t infinite,
                                  const char* pattern);
    RM_STATUS DiagEchoTest(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                           uint8_t infinite, const char* pattern);
    RM_STATUS DiagDownloadFW(HBA_NAME port, const char* file, uint32_t option, uint32_t* handle);
    RM_STATUS DiagRunMDIOSelfTest(HBA_NAME port, uint32_t* handle);
    RM_STATUS DiagRunTDRTest(HBA_NAME port, uint32_t* handle);
    RM_STATUS DiagRunFTRTest(HBA_NAME port, HBA_NAME destination, uint32_t* handle);
    RM_STATUS DiagRunDPort(HBA_NAME port, uint32_t* handle);

    // ---- By handle

    RM_STATUS DiagGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results);
    RM_STATUS FTRGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results, _RM_DiagResultsFTR* route);
    RM_STATUS DPortGetResults(HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results);
    RM_STATUS DiagGetPortStatResults(HBA_NAME port, uint32_t handle, HBA_PORTSTATISTICS* statistics,
                                     AddlHbaStatistics* additional);
    // No test can pause: 1 while it waits or runs. 251 for a converged function.
    RM_STATUS PauseDiagnostic(HBA_NAME port, uint32_t handle);
    RM_STATUS ResumeDiagnostic(HBA_NAME port, uint32_t handle);
    RM_STATUS CancelDiagnostic(HBA_NAME port, uint32_t handle);

    // ---- Reads and the beacon (DiagServiceReads.cpp). They do not wait for a test that runs: 60.

    RM_STATUS DiagReadPCIRegisters(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count);
    RM_STATUS DiagReadPCIRegistersV2(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count);
    // A PcieConfigRecord, or its first bytes when the length is smaller.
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

    std::mutex m_queuesLock;  // workers take it, so nobody holds it while he waits for them
    Queues m_queues;          // null until it is initialised

    std::mutex m_poolLock;                 // over queuing and stopping; taken before the other
    std::optional<CRizThreadPool> m_pool;  // from the first test until Stop()
    unsigned m_poolSize = 0;
};

// Built at first use and never destroyed: threads of the caller may outlive the library's exit.
CRizDiagnostics& gMainDiagnostic();
