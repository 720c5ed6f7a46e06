// The base class of all batch jobs.
//
// The job thread runs the phases of a job (see boe.h), and starts worker threads, which process several hosts at the
// same time. Functions such as CancelBatchJob() only change the state of the job, which the workers check before each
// step.
//
// The job thread owns a shared_ptr to the job, so that a callback can close its own job.
#pragma once

#include <functional>

#include "clients/batchops/HostList.h"

class CBOE_Job : protected CRizThreadPool, public std::enable_shared_from_this<CBOE_Job> {
public:
    // Reads the file, and starts the job thread. Returns false if the system cannot create a thread, but not if the
    // file cannot be read.
    bool CreateBatchJob(const char* fileName);
    void SetJobId(uint32_t id) { m_JobId = id; }  // must be called before other threads can use the job
    uint32_t GetJobId() const { return m_JobId; }

    // The functions below do what boe.h describes for BOE_RegisterCallBack(), BOE_AddBatchArg() and so on.
    BOE_RESULT RegisterCallBack(BOE_CALLBACK callback, void* userData);
    BOE_RESULT AddBatchArg(const BOE_BATCH_ARG& port);
    BOE_RESULT PreExecuteBatchJob(bool wait);
    BOE_RESULT ExecuteBatchJob();
    BOE_RESULT PauseBatchJob();
    BOE_RESULT ResumeBatchJob();
    BOE_RESULT CancelBatchJob();

protected:
    // ---- Functions that derived classes override

    // Prepares the file of the job: a parameter job reads the file, and a firmware job imports it into the repository.
    // Failures are reported later, for each port.
    virtual void ReadOrImportFile(const char* fileName) = 0;
    // Reserves the name of the job's file before a phase starts. Returns false if another job is using a file of the
    // same name from another folder. The phase cannot start then.
    virtual bool ReserveFileName() { return true; }
    // Releases the name of the job's file. Called when the requested operation has ended, and when the job is
    // cancelled.
    virtual void ReleaseFileName() {}
    // Returns whether the job copies its file to the remote hosts before the main phase.
    virtual bool HasCopyPhase() const { return false; }
    // Runs the copy phase. If silently is set, the callback does not receive the results.
    virtual void CopyFirmwareToRemoteHosts(bool /* silently */) {}
    // Runs the main phase, which calls WriteFirmwareOrParamsToPorts() for all hosts on the worker threads.
    virtual void DoBatchDownload() = 0;
    // Writes the firmware or the parameters to one port, and reports the result. Runs on a worker thread.
    virtual void DoHbaDownload(const CBoeHbaInfo& port, const CBoeHost& host) = 0;

    // ---- Functions for derived classes

    // Calls work(host) for each host of the job, on up to `workers` threads, and waits for the end of these threads.
    void ForEachHost(size_t workers, const std::function<void(CBoeHost&)>& work);
    // Calls DoHbaDownload() for each port of the host, one after the other.
    void WriteFirmwareOrParamsToPorts(const CBoeHost& host);

    // Waits while the job is paused. Returns false if the job has been cancelled. The caller must then stop its work.
    bool CheckThreadExec();

    static BOE_CALLBACK_RECORD CreateCallbackRecord(const CBoeHost& host, const HBA_NAME& port = {});
    // Passes the record to the callback. Returns false if there is no callback, or if the job has been cancelled.
    bool ReportEventToCallback(BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD record);

    CBOEHostList m_HostList;

private:
    enum class CURR_OP { None, PreExecute, SilentPreExecute, Execute };

    BOE_RESULT BatchJobOp(CURR_OP operation);
    void RunRequestedOperations();
    CURR_OP WaitForOperationRequest();
    bool HasRunCopyPhase();
    bool FinishPhaseUnlessCancelled(bool wasCopyPhase, bool wasLastPhase);
    bool InvokeCallback(BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD* record);

    void CreateJobThreads(size_t count);
    static void JobThreadEntry(CRizTpThread* worker, void* job);
    void JobThreadProc();

    uint32_t m_JobId = 0;
    const std::function<void(CBoeHost&)>* m_FunctionForEachHost = nullptr;  // the parameter `work` of ForEachHost()

    // Guards the members up to m_UserData. Not held during callbacks and calls of the management library.
    std::mutex m_StateLock;
    std::condition_variable m_StateChange;
    CURR_OP m_CurrOp = CURR_OP::None;
    uint64_t m_CopyPhasesDone = 0;  // counts how often the job has finished copying its file to the remote hosts
    bool m_Paused = false;
    bool m_Cancelled = false;
    BOE_CALLBACK m_CallBack = nullptr;
    void* m_UserData = nullptr;

    CRizThread m_JobThread;
};
