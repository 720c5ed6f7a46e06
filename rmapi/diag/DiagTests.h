// The diagnostic tests as objects. An object contains the arguments, the state and the results of a test. The functions
// in Runs.h and DPort.h do the work on the adapter.
//
//   waiting ──Begin()──► running ──Run()──► complete
//      │                    │
//      │                 Cancel()
//      │                    ▼
//      │                canceling ──Run()──► canceled
//      │                                        ▲
//      └──────────CancelBeforeStart()───────────┘
//
// DiagQueue.h calls Begin() and CancelBeforeStart() while it holds its lock. The functions that return results or
// cancel a test need no lock, and never wait for the worker that runs the test.
#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "RmDiag.h"
#include "rmapi/adapters/readings/Readings.h"

class CRizElapsedTime {
public:
    CRizElapsedTime();
    int64_t GetElapsedTime() const;  // in ms; 0 if the clock cannot be read or was set back

private:
    int64_t m_start;
};

class CRizDiagBase {
public:
    virtual ~CRizDiagBase() = default;

    virtual void Run();
    // These functions return 1 if they have succeeded or if nothing had to be done, and 0 if the test does not support
    // the operation.
    virtual int Pause() { return 0; }
    virtual int Resume() { return 0; }
    virtual int Cancel();

    void Begin();
    virtual void CancelBeforeStart();   // replaces Begin() and Run() if the test is canceled while it waits
    virtual void FailWithoutRunning();  // replaces Run() if the semaphore of the port cannot be acquired
    virtual void FinishOnAdapter() {}   // ends a test that still runs on the adapter after Run()

    uint32_t State() const;
    bool HasEnded() const;
    // Like HasEnded(), but returns false if the adapter still runs the test after Run().
    virtual bool HasEndedOnAdapter() const { return HasEnded(); }

    rm_diag_results GetDiagResults() const;
    // Results that only some tests have. The functions do not change the records if the test has no such results, or if
    // it has not finished.
    void GetDiagStatResults(HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional) const;
    virtual void GetFTRResults(_RM_DiagResultsFTR*) const {}
    virtual RM_STATUS GetDPortResults(_RM_DIAG_RESULTS_DPORT*) { return RM_STATUS_ERROR_NO_SUCH_TEST; }

    HBA_NAME GetAdapterAddress() const { return m_port; }
    int GetBoardNum() const { return m_board; }
    virtual bool UseBoardLock() const
    {
        return true;
    }  // whether the worker must hold the port's semaphore during Run()

    // These functions must be called before the test is queued, or while the lock of the queue is held.
    void ConfigureStatForLoopBack(uint32_t mode);
    void SetBoardNumber(int board) { m_board = board; }
    void SetDiagHandle(uint32_t handle) { m_handle = handle; }
    void SetFTRToken(uint32_t token) { m_ftrToken = token; }
    void SetNextEntry(CRizDiagBase* next) { m_next = next; }
    CRizDiagBase* GetNextEntry() const { return m_next; }

protected:
    CRizDiagBase(RM_DIAG_TEST kind, HBA_NAME port, uint32_t cycles = 1, uint8_t stopOnError = 0, uint8_t infinite = 0,
                 const char* pattern = nullptr);

    virtual void PerformTest() = 0;
    void SetEndState();
    bool IsConverged() const;
    // Stores a failure in the results, unless they already contain one. Tests of converged adapters need this, because
    // they can fail before they write any results.
    void RecordTestFailure(RM_STATUS status);

    const HBA_NAME m_port;
    const uint32_t m_cycles;
    const uint8_t m_stopOnError;
    const uint8_t m_infinite;
    char m_pattern[RM_DIAG_PATTERN_SIZE + 1] = {};
    int m_board = -1;
    uint32_t m_ftrToken = 0;
    mutable rm_diag_results m_results{};  // other threads read it during the test (see Results.h)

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
    void RunOnFibreChannel();

private:
    const RM_DIAG_LB_TYPE m_type;
};

class CRizDiagTrunkedLoopbackTest : public CRizDiagLoopbackTest {
public:
    CRizDiagTrunkedLoopbackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint8_t link, uint32_t cycles, uint8_t stopOnError,
                                uint8_t infinite, const char* pattern);

private:
    void PerformTest() override { RunOnFibreChannel(); }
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

// A firmware download. It acquires the necessary semaphores itself. After it has started, it cannot be canceled.
class CRizDiagDownloadFW : public CRizDiagBase {
public:
    CRizDiagDownloadFW(HBA_NAME port, const char* file, uint32_t /*option*/)
        : CRizDiagBase(RM_DIAG_TEST_DOWNLOAD, port, 0), m_file(file ? file : ""), m_hasFile(file)
    {
    }

    void Run() override;
    int Cancel() override { return HasEnded(); }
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

// A trace route through the fabric. It acquires the semaphore of the port itself.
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

// A D_Port test. Run() only starts the test on the adapter. Its further state is stored in m_record. GetDPortResults()
// reads the results from the adapter, and ends the test when the adapter has finished it.
class CRizDiagDPort : public CRizDiagBase {
public:
    explicit CRizDiagDPort(HBA_NAME port);

    int Cancel() override;
    void CancelBeforeStart() override;
    void FailWithoutRunning() override;
    void FinishOnAdapter() override;
    bool HasEndedOnAdapter() const override { return HasEnded() && m_isFinal; }
    RM_STATUS GetDPortResults(_RM_DIAG_RESULTS_DPORT* results) override;

private:
    void PerformTest() override;
    void SetFinalStatus(RM_STATUS status);
    RM_STATUS ReadAdapterResults(bool mayContinue);

    // Guards m_record after Run(), and prevents one thread from canceling the test while another thread ends it. A
    // thread that needs the semaphore of the port, too, must acquire it before this lock.
    std::mutex m_lock;
    _RM_DIAG_RESULTS_DPORT m_record{};
    RM_STATUS m_finalStatus = RM_STATUS_OK;
    std::atomic<bool> m_isFinal{false};  // whether m_finalStatus is valid
};
