// The diagnostics service of a process. It has a queue of tests for each local port, and up to eight worker threads.
// RmDiag.h describes the status codes.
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

    // Creates a queue for each local port, if the queues do not exist yet. If a port is added later, it has no queue
    // until Stop() and DiagInit() are called again.
    RM_STATUS DiagInit();
    // Cancels all tests, waits until their ports are back in service, and ends the worker threads that run the tests.
    void Stop();
    // Cancels all tests, but does not wait for them.
    void CancelAllTests();
    // Returns the queue of a port, or null if the port is unknown.
    Queue AdapterDiagnosticLookup(HBA_NAME port);
    RM_STATUS DiagAvailable(HBA_NAME port, uint32_t* version);

    // ---- Starting a test
    //
    // DiagRunMDIOSelfTest() tests a PHY, DiagRunTDRTest() a cable, and DiagRunFTRTest() the route through the fabric
    // (FTR stands for "frame trace route").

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
    // Not supported: no test can be paused. PauseDiagnostic() returns RM_STATUS_ERROR if the test is waiting or
    // running.
    RM_STATUS PauseDiagnostic(HBA_NAME port, uint32_t handle);
    RM_STATUS ResumeDiagnostic(HBA_NAME port, uint32_t handle);
    RM_STATUS CancelDiagnostic(HBA_NAME port, uint32_t handle);

    // ---- Reading data, and the beacon (see DiagServiceReads.cpp)
    //
    // While a test is running on the port, these functions return RM_STATUS_ERROR_TEST_RUNNING.

    RM_STATUS DiagReadPCIRegisters(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count);
    RM_STATUS DiagReadPCIRegistersV2(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count);
    // Copies a PcieConfigRecord to the buffer `record`, but at most `length` bytes of it.
    RM_STATUS DiagReadPCIExpressRegisters(HBA_NAME port, uint32_t offset, void* record, uint32_t length);
    RM_STATUS DiagGetLoadListParams(HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list);
    RM_STATUS DiagGetWakeupParams(HBA_NAME port, RM_WAKEUP_PARAMS* params);
    RM_STATUS DiagGetLoopMap(HBA_NAME port, _RM_LOOPMAP* map);
    RM_STATUS DiagBeacon(HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds);  // switches the beacon on or off
    RM_STATUS DiagBeaconState(HBA_NAME port, RM_BEACON_STATE* state);              // reads whether the beacon is on

private:
    using Queues = std::shared_ptr<std::vector<CRizAdapterDiagnostic>>;

    static void DiagThreadProc(CRizTpThread* thread, void* service);
    template <typename Test, RM_STATUS NO_MEMORY_STATUS = RM_STATUS_ERROR, typename... Arguments>
    RM_STATUS CreateAndQueueTest(uint32_t* handle, Arguments... arguments);
    Queues GetTestQueues();
    Queue FindQueueOfTest(HBA_NAME port, uint32_t handle);

    // Guards the pointer m_queues. The workers need this lock, too. So a thread must release this lock before it waits
    // for the end of a worker.
    std::mutex m_queuesLock;
    Queues m_queues;  // null until DiagInit() has been called

    // Guards the members below. A thread also holds this lock while it queues a test or stops the service. Lock
    // m_poolLock before m_queuesLock.
    std::mutex m_poolLock;
    std::optional<CRizThreadPool> m_pool;  // the workers; exists from the first test until Stop()
    unsigned m_workerCount = 0;
};

// Returns the service of this process. The service is never destroyed, because other threads may still use it while the
// process exits.
CRizDiagnostics& gMainDiagnostic();
