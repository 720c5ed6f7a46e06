// The classes of the diagnostic tests. An object contains the arguments, the state and the results of one test. The
// functions in Runs.h and DPort.h run the test on the adapter.
//
//   waiting ──SetRunningState()──► running ──Run()──► complete
//      │                              │
//      │                           Cancel()
//      │                              ▼
//      │                          canceling ──Run()──► canceled
//      │                                                  ▲
//      └───────────────CancelBeforeStart()────────────────┘
//
// The queue of the port holds its lock while it calls SetRunningState() or CancelBeforeStart(). Cancel() and the
// functions that return results need no lock.
#pragma once

#include <atomic>
#include <chrono>
#include <mutex>
#include <string>

#include "RmDiag.h"
#include "rmapi/adapters/readings/Readings.h"
#include "rmapi/diag/DPort.h"

// Measures the time since the object was created.
class CRizElapsedTime {
public:
    CRizElapsedTime();
    int64_t GetElapsedTime() const;  // in milliseconds; 0 if the clock cannot be read or was set back

private:
    int64_t m_start;
};

class CRizDiagBase {
public:
    virtual ~CRizDiagBase() = default;

    virtual void Run();
    // These functions return SUCCEEDED, or NOT_SUPPORTED if the test does not support the operation.
    enum : int { NOT_SUPPORTED = 0, SUCCEEDED = 1 };
    virtual int Pause() { return NOT_SUPPORTED; }
    virtual int Resume() { return NOT_SUPPORTED; }
    virtual int Cancel();

    void SetRunningState();
    // Called instead of SetRunningState() and Run() if a waiting test is canceled.
    virtual void CancelBeforeStart();
    // Called instead of Run() if the semaphore of the port cannot be acquired.
    virtual void FailWithoutRunning();
    // These functions end a test that continues on the adapter after Run() has returned. Most tests end before that,
    // and need no such functions. StopOnAdapter() always ends the test. EndOnAdapterIfFinished() only ends a test that
    // no longer runs on the adapter, and keeps its results. The caller must hold the semaphore of the port.
    virtual void StopOnAdapter() {}
    virtual void EndOnAdapterIfFinished() {}

    uint32_t State() const;
    bool HasEnded() const;
    // Like HasEnded(), but returns false if the test continues on the adapter after Run() has returned.
    virtual bool HasEndedOnAdapter() const { return HasEnded(); }

    rm_diag_results GetDiagResults() const;
    // These functions return results that only some tests have. If the test has no such results, or if it has not
    // finished, the functions do not change the records of the caller.
    void GetDiagStatResults(HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional) const;
    virtual void GetFTRResults(_RM_DiagResultsFTR*) const {}  // for a trace route
    virtual RM_STATUS GetDPortResults(_RM_DIAG_RESULTS_DPORT*) { return RM_STATUS_ERROR_NO_SUCH_TEST; }

    HBA_NAME GetAdapterAddress() const { return m_port; }
    int GetBoardNum() const { return m_board; }
    // Returns whether the worker must hold the semaphore of the port during Run().
    virtual bool UseBoardLock() const { return true; }

    // Call these functions before the test is added to a queue, or while holding the lock of the queue.
    void ConfigureStatForLoopBack(uint32_t mode);  // selects the statistics that a loopback saves (RM_DIAG_STATS_*)
    void SetBoardNumber(int board) { m_board = board; }
    void SetDiagHandle(uint32_t handle) { m_handle = handle; }
    void SetFTRToken(uint32_t token) { m_ftrToken = token; }
    void SetNextEntry(CRizDiagBase* next) { m_next = next; }
    CRizDiagBase* GetNextEntry() const { return m_next; }

protected:
    CRizDiagBase(RM_DIAG_TEST kind, HBA_NAME port, uint32_t cycles = 1, uint8_t stopOnError = 0, uint8_t infinite = 0,
                 const char* pattern = nullptr);

    virtual void PerformTest() = 0;
    void SetCanceledOrCompleteState();
    bool IsConverged() const;
    // Stores the first failure of the test. The management service may fail before it writes results, so a test of a
    // converged adapter must call this function.
    void SetResultsToErrorIfFailed(RM_STATUS status);

    const HBA_NAME m_port;
    const uint32_t m_cycles;
    const uint8_t m_stopOnError;
    const uint8_t m_infinite;
    char m_pattern[RM_DIAG_PATTERN_SIZE + 1] = {};
    int m_board = -1;
    uint32_t m_ftrToken = 0;
    mutable rm_diag_results m_results{};  // other threads may read the results during the test (see Results.h)

    uint32_t m_statisticsMode = RM_DIAG_STATS_NONE;
    HBA_PORTSTATISTICS m_statistics{};
    AddlHbaStatistics m_additionalStatistics{};

private:
    uint32_t m_handle = 0;
    CRizDiagBase* m_next = nullptr;
};

class CRizDiagPOST : public CRizDiagBase {
public:
    explicit CRizDiagPOST(HBA_NAME port) : CRizDiagBase(RM_DIAG_TEST_POST, port) {}

private:
    void PerformTest() override;
};

class CRizDiagLoopbackTest : public CRizDiagBase {
public:
    CRizDiagLoopbackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles, uint8_t stopOnError, uint8_t infinite,
                         const char* pattern, uint32_t statisticsMode);

protected:
    void PerformTest() override;
    void RunFibreChannelLoopback();

private:
    const RM_DIAG_LB_TYPE m_type;
};

class CRizDiagTrunkedLoopbackTest : public CRizDiagLoopbackTest {
public:
    CRizDiagTrunkedLoopbackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint8_t link, uint32_t cycles, uint8_t stopOnError,
                                uint8_t infinite, const char* pattern);

private:
    void PerformTest() override { RunFibreChannelLoopback(); }
};

class CRizDiagPciLoopBackTest : public CRizDiagBase {
public:
    CRizDiagPciLoopBackTest(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint8_t infinite, const char* pattern)
        : CRizDiagBase(RM_DIAG_TEST_PCI_LOOPBACK, port, cycles, stopOnError, infinite, pattern)
    {
    }

private:
    void PerformTest() override;
};

class CRizDiagEchoTest : public CRizDiagBase {
public:
    CRizDiagEchoTest(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError, uint8_t infinite,
                     const char* pattern)
        : CRizDiagBase(RM_DIAG_TEST_ECHO, port, cycles, stopOnError, infinite, pattern), m_destination(destination)
    {
    }

private:
    void PerformTest() override;

    const HBA_NAME m_destination;
};

// A firmware download. RMDL_DownloadFirmware() acquires the necessary semaphores. A running download cannot be
// canceled.
class CRizDiagDownloadFW : public CRizDiagBase {
public:
    CRizDiagDownloadFW(HBA_NAME port, const char* file, uint32_t /*option*/)
        : CRizDiagBase(RM_DIAG_TEST_DOWNLOAD, port, 0), m_file(file ? file : ""), m_hasFile(file)
    {
    }

    void Run() override;
    int Cancel() override { return HasEnded() ? SUCCEEDED : NOT_SUPPORTED; }
    bool UseBoardLock() const override { return false; }

private:
    void PerformTest() override;

    const std::string m_file;
    const bool m_hasFile;
};

class CRizDiagMDIOSelfTest : public CRizDiagBase {
public:
    explicit CRizDiagMDIOSelfTest(HBA_NAME port) : CRizDiagBase(RM_DIAG_TEST_MDIO, port) {}

private:
    void PerformTest() override;
};

class CRizDiagTDRTest : public CRizDiagBase {
public:
    explicit CRizDiagTDRTest(HBA_NAME port) : CRizDiagBase(RM_DIAG_TEST_TDR, port) {}

private:
    void PerformTest() override;
};

// A trace route (FTR stands for "frame trace route"). The functions that send the request acquire the semaphore of the
// port themselves.
class CRizDiagFTRTest : public CRizDiagBase {
public:
    CRizDiagFTRTest(HBA_NAME port, HBA_NAME destination)
        : CRizDiagBase(RM_DIAG_TEST_FTR, port), m_destination(destination)
    {
    }

    int Cancel() override;
    void GetFTRResults(_RM_DiagResultsFTR* route) const override;
    bool UseBoardLock() const override { return false; }

private:
    void PerformTest() override;

    const HBA_NAME m_destination;
    _RM_DiagResultsFTR m_route{};
};

// A D_Port test. Run() only starts the test on the adapter. GetDPortResults() reads the results from the adapter, and
// brings the port back into service if the adapter has finished the test.
class CRizDiagDPort : public CRizDiagBase {
public:
    explicit CRizDiagDPort(HBA_NAME port);

    int Cancel() override;
    void CancelBeforeStart() override;
    void FailWithoutRunning() override;
    void StopOnAdapter() override;
    void EndOnAdapterIfFinished() override;
    bool HasEndedOnAdapter() const override { return HasEnded() && m_isFinal; }
    RM_STATUS GetDPortResults(_RM_DIAG_RESULTS_DPORT* results) override;

private:
    void PerformTest() override;
    void SetFinalStatus(RM_STATUS status);
    RM_STATUS ReadResultsAndEndTest(UnfinishedTest unfinishedTest);

    using Clock = std::chrono::steady_clock;
    Clock::time_point m_startTime;  // valid after Run() has returned
    // Guards m_record after Run() has returned, and keeps other threads from canceling a test that is being ended.
    // Acquire the semaphore of the port before this lock.
    std::mutex m_lock;
    _RM_DIAG_RESULTS_DPORT m_record{};
    RM_STATUS m_finalStatus = RM_STATUS_OK;
    std::atomic<bool> m_isFinal{false};  // true when m_finalStatus is valid
};
