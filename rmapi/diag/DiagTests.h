// The tests as objects: what was asked for, how far it has come, and which body (Runs.h, DPort.h) does the work.
//
//   waiting ──Begin──► running ──Run──► complete
//      │                  │ Cancel
//      │ Withdraw      canceling ──Run──► canceled
//      └────────────────────────────────►
//
// The queue (DiagQueue.h) calls Begin and Withdraw under its lock. All that reads or cancels needs no lock of the
// caller's, and waits for no worker.
#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "RmDiag.h"
#include "rmapi/adapters/readings/Readings.h"

class CRizElapsedTime {
public:
    CRizElapsedTime();
    int64_t GetElapsedTime() const;  // ms; 0 when the clock cannot be read or was set back

private:
    int64_t m_start;
};

class CRizDiagBase {
public:
    virtual ~CRizDiagBase() = default;

    virtual void Run();
    // These give 1 when it is done, or needs no doing; 0 when the test cannot do it.
    virtual int Pause() { return 0; }
    virtual int Resume() { return 0; }
    virtual int Cancel();

    void Begin();
    virtual void CancelBeforeStart();   // it ends as cancelled without having begun
    virtual void FailWithoutRunning();  // it has begun, and ends as failed without running
    virtual void FinishOnAdapter() {}   // what it left running on the adapter ends now

    uint32_t State() const;
    bool HasEnded() const;
    virtual bool HasEndedOnAdapter() const { return HasEnded(); }  // on the adapter too

    rm_diag_results GetDiagResults() const;
    // What only some tests have; it is there once they have ended. The others leave the records alone.
    void GetDiagStatResults(HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional) const;
    virtual void GetFTRResults(_RM_DiagResultsFTR*) const {}
    virtual RM_STATUS GetDPortResults(_RM_DIAG_RESULTS_DPORT*) { return RM_STATUS_ERROR_NO_SUCH_TEST; }

    HBA_NAME GetAdapterAddress() const { return m_port; }
    int GetBoardNum() const { return m_board; }
    virtual bool UseBoardLock() const { return true; }

    // Before it is queued, or under the queue's lock.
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
    // For the status of a converged function's test, which may not have got as far as its record.
    void RecordTestFailure(RM_STATUS status);

    const HBA_NAME m_port;
    const uint32_t m_cycles;
    const uint8_t m_stopOnError;
    const uint8_t m_infinite;
    char m_pattern[RM_DIAG_PATTERN_SIZE + 1] = {};
    int m_board = -1;
    uint32_t m_ftrToken = 0;
    mutable rm_diag_results m_results{};  // shared word by word (Results.h)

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

// The download takes the semaphores that it needs itself. Once it has begun it cannot be cancelled.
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

// The question to the fabric takes the port's semaphore itself.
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

// Its run only starts the adapter, and it has a record of its own for what follows. Whoever asks for that record ends
// the test, as soon as the adapter is done.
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

    std::mutex m_lock;  // over the record once the run has ended, and over a cancel; taken after the port's semaphore
    _RM_DIAG_RESULTS_DPORT m_record{};
    RM_STATUS m_finalStatus = RM_STATUS_OK;
    std::atomic<bool> m_isFinal{false};
};
