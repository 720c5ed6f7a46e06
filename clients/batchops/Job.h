// What all batch jobs share: their phases, the workers of a phase, and the gate at which these pause and stop.
//
// Callers only change the job's state. The job thread alone starts and joins workers, so a cancel never meets a pool
// that is half made. That thread owns a share of the job: a job that a callback closes lives until the thread has
// ended.
#pragma once

#include <functional>

#include "clients/batchops/HostList.h"

class CBOE_Job : protected CRizThreadPool, public std::enable_shared_from_this<CBOE_Job> {
public:
    // Takes the file and starts the job thread, which only a cancel ends. False when there is no thread to be had.
    bool CreateBatchJob(const char* fileName);
    void SetJobId(uint32_t id) { m_JobId = id; }  // before anybody else knows the job
    uint32_t GetJobId() const { return m_JobId; }

    // As the calls of boe.h.
    BOE_RESULT RegisterCallBack(BOE_CALLBACK callback, void* userData);
    BOE_RESULT AddBatchArg(const BOE_BATCH_ARG& port);
    BOE_RESULT PreExecuteBatchJob(bool wait);
    BOE_RESULT ExecuteBatchJob();
    BOE_RESULT PauseBatchJob();
    BOE_RESULT ResumeBatchJob();
    BOE_RESULT CancelBatchJob();

protected:
    // ---- What a kind of job does. The phases run on the job thread.

    virtual void PrepareFile(const char* fileName) = 0;
    // Before each phase, false when it cannot start now; and after it, however it ended.
    virtual bool ReserveForPhase() { return true; }
    virtual void ReleaseAfterPhase() {}
    virtual bool HasPreExecute() const { return false; }
    virtual void PreExecute(bool /* silently */) {}
    virtual void DoBatchDownload() = 0;
    virtual void DoHbaDownload(const CBoeHbaInfo& port, const CBoeHost& host) = 0;  // on a worker

    // ---- What it does that with

    // Hands each host to work, on at most so many workers at once, and returns when they have ended.
    void ForEachHost(size_t workers, const std::function<void(CBoeHost&)>& work);
    void DownloadHost(const CBoeHost& host);  // port after port

    // The gate: waits while the job is paused. False when it was cancelled.
    bool CheckThreadExec();

    static BOE_CALLBACK_RECORD CreateRecord(const CBoeHost& host, const HBA_NAME& port = {});
    bool Report(BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD record);  // false: there is no callback

    CBOEHostList m_HostList;

private:
    enum class CURR_OP { None, PreExecute, SilentPreExecute, Execute };

    BOE_RESULT BatchJobOp(CURR_OP operation);  // with the state locked
    void RunPhases();
    CURR_OP WaitForPhase();
    bool PreExecuteDone();
    bool EndPhase(bool isPreExecute, bool isLast);
    bool CallBack(BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD* record);

    void CreateJobThreads(size_t count);
    static void JobThreadEntry(CRizTpThread* worker, void* job);
    void JobThreadProc();

    uint32_t m_JobId = 0;
    const std::function<void(CBoeHost&)>* m_HostFunction = nullptr;  // of the workers that run

    std::mutex m_StateLock;  // over what follows; not held during a management call or a callback
    std::condition_variable m_StateChange;
    CURR_OP m_CurrOp = CURR_OP::None;
    uint64_t m_PreExecutesDone = 0;
    bool m_Paused = false;
    bool m_Cancelled = false;
    BOE_CALLBACK m_CallBack = nullptr;
    void* m_UserData = nullptr;

    CRizThread m_JobThread;
};
