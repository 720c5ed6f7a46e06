#include "clients/batchops/Job.h"

#include <algorithm>

#include "common/Bytes.h"

// True while this thread runs a callback of any job. If two callbacks cancelled each other's jobs, and waited for their
// ends, they would wait forever.
static thread_local bool isThreadInCallback = false;

// ---- Functions of boe.h

// Prepares the file of the job, and starts the job thread. Returns false if the system cannot create a thread.
bool CBOE_Job::CreateBatchJob(const char* fileName)
{
    using Share = std::shared_ptr<CBOE_Job>;
    ReadOrImportFile(fileName);
    // The job thread runs this function. Its shared pointer keeps the job in memory until the thread has ended.
    const auto run = [](void* share) -> void* {
        const std::unique_ptr<Share> job(static_cast<Share*>(share));
        (*job)->RunRequestedOperations();
        (*job)->ReleaseFileName();
        return nullptr;
    };
    auto share = std::make_unique<Share>(shared_from_this());
    if (!m_JobThread.Create(run, share.get()))
        return false;
    share.release();  // now the job thread owns this object, and deletes it
    return true;
}

BOE_RESULT CBOE_Job::RegisterCallBack(BOE_CALLBACK callback, void* userData)
{
    const std::lock_guard lock(m_StateLock);
    m_CallBack = callback;
    m_UserData = userData;
    return BOE_RSLT_SUCCESS;
}

// Adds a port to the job. This is not possible while the job is running.
BOE_RESULT CBOE_Job::AddBatchArg(const BOE_BATCH_ARG& port)
{
    const std::lock_guard lock(m_StateLock);
    if (m_CurrOp != CURR_OP::None)
        return BOE_RSLT_BUSY;
    m_HostList.AddHostEntry(port);
    return BOE_RSLT_SUCCESS;
}

// Requests an operation from the job thread, and does not wait for its end. Returns BOE_RSLT_BUSY if the job is
// running, or if another job has reserved its file name for a different file. The caller must hold m_StateLock.
BOE_RESULT CBOE_Job::BatchJobOp(CURR_OP operation)
{
    if (m_Cancelled)
        return BOE_RSLT_NO_SUCH_JOB;
    if (m_CurrOp != CURR_OP::None)
        return BOE_RSLT_BUSY;
    if (m_HostList.GetCount() == 0)
        return BOE_RSLT_NO_HOSTS;
    if (!ReserveFileName())
        return BOE_RSLT_BUSY;
    // The job thread waits for this change in WaitForOperationRequest().
    m_CurrOp = operation;
    m_StateChange.notify_all();
    return BOE_RSLT_SUCCESS;
}

// Starts the copy phase, which copies the file to the remote hosts, but does not write to any port. If wait is set, the
// function returns at the end of this phase.
BOE_RESULT CBOE_Job::PreExecuteBatchJob(bool wait)
{
    std::unique_lock lock(m_StateLock);
    if (!HasCopyPhase())
        return m_Cancelled ? BOE_RSLT_NO_SUCH_JOB : BOE_RSLT_SUCCESS;
    // If the caller waits for the end of the copies, the callback receives no events (see BOE_PreExecuteBatchJob()).
    const BOE_RESULT result = BatchJobOp(wait ? CURR_OP::SilentPreExecute : CURR_OP::PreExecute);
    if (result != BOE_RSLT_SUCCESS || !wait)
        return result;
    const uint64_t formerCount = m_CopyPhasesDone;  // the job thread increments m_CopyPhasesDone after the phase
    m_StateChange.wait(lock, [&] { return m_CopyPhasesDone != formerCount || m_Cancelled; });
    return m_CopyPhasesDone != formerCount ? BOE_RSLT_SUCCESS : BOE_RSLT_NO_SUCH_JOB;
}

// Requests the execution of the job, and returns without waiting for its end.
BOE_RESULT CBOE_Job::ExecuteBatchJob()
{
    const std::lock_guard lock(m_StateLock);
    return BatchJobOp(CURR_OP::Execute);
}

BOE_RESULT CBOE_Job::PauseBatchJob()
{
    const std::lock_guard lock(m_StateLock);
    m_Paused = true;  // the threads of the job check this before their next step
    return BOE_RSLT_SUCCESS;
}

BOE_RESULT CBOE_Job::ResumeBatchJob()
{
    const std::lock_guard lock(m_StateLock);
    m_Paused = false;
    m_StateChange.notify_all();
    return BOE_RSLT_SUCCESS;
}

BOE_RESULT CBOE_Job::CancelBatchJob()
{
    {
        const std::lock_guard lock(m_StateLock);
        m_Cancelled = true;
        m_StateChange.notify_all();
    }
    // A callback runs on a thread of the job, so it cannot wait for the end of the job.
    if (!isThreadInCallback)
        m_JobThread.WaitForTermination();
    return BOE_RSLT_SUCCESS;
}

// ---- The job thread

void CBOE_Job::RunRequestedOperations()
{
    for (;;) {
        const CURR_OP operation = WaitForOperationRequest();
        if (operation == CURR_OP::None)
            return;
        const bool isExecute = operation == CURR_OP::Execute, isSilent = operation == CURR_OP::SilentPreExecute;
        // BOE_PreExecuteBatchJob() always runs the copy phase. BOE_ExecuteBatchJob() runs it only if it has not run
        // yet.
        const bool needsCopyPhase = !isExecute || (HasCopyPhase() && !HasRunCopyPhase());
        if (needsCopyPhase) {
            CopyFirmwareToRemoteHosts(isSilent);
            if (!FinishPhaseUnlessCancelled(/* wasCopyPhase */ true, /* wasLastPhase */ !isExecute))
                return;
            if (!isSilent)
                InvokeCallback(BOE_CB_PREEXEC_DONE, nullptr);
        }
        if (isExecute) {
            DoBatchDownload();
            if (!FinishPhaseUnlessCancelled(/* wasCopyPhase */ false, /* wasLastPhase */ true))
                return;
            InvokeCallback(BOE_CB_JOB_DONE, nullptr);
        }
    }
}

// Waits until the program requests an operation, and returns it. Returns None if the job was cancelled.
CBOE_Job::CURR_OP CBOE_Job::WaitForOperationRequest()
{
    std::unique_lock lock(m_StateLock);
    m_StateChange.wait(lock, [this] { return m_CurrOp != CURR_OP::None || m_Cancelled; });
    return m_Cancelled ? CURR_OP::None : m_CurrOp;
}

bool CBOE_Job::HasRunCopyPhase()
{
    const std::lock_guard lock(m_StateLock);
    return m_CopyPhasesDone != 0;
}

// Called at the end of a phase. After the last phase of an operation, the job accepts the next request. Returns false
// if the job has been cancelled: the callback must then not receive the end of the phase.
bool CBOE_Job::FinishPhaseUnlessCancelled(bool wasCopyPhase, bool wasLastPhase)
{
    const std::lock_guard lock(m_StateLock);
    if (m_Cancelled)
        return false;
    if (wasCopyPhase)
        ++m_CopyPhasesDone;
    if (wasLastPhase) {
        m_CurrOp = CURR_OP::None;
        ReleaseFileName();
    }
    m_StateChange.notify_all();
    return true;
}

// ---- Workers

// Calls work(host) for each host of the job. This happens on up to `workers` worker threads at the same time.
void CBOE_Job::ForEachHost(size_t workers, const std::function<void(CBoeHost&)>& work)
{
    constexpr int ONE_MINUTE = 60'000;
    if (workers == 0)
        return;
    m_FunctionForEachHost = &work;
    m_HostList.SelectFirstEntry();
    CreateJobThreads(workers);
    EnableThreads();
    // Wait until the workers have processed all hosts. WaitUntilIdle() returns false after a minute, so repeat it.
    while (!WaitUntilIdle(ONE_MINUTE)) {
    }
    TerminateThreads();
    // If the system could not create any worker, process the hosts on this thread. Otherwise no host is left, and this
    // call does nothing.
    JobThreadProc();
}

void CBOE_Job::CreateJobThreads(size_t count)
{
    // The new workers wait until EnableThreads() is called.
    AdjustThreadCount(unsigned(std::min<size_t>(count, MAX_THREADS)), JobThreadEntry, this);
}

// Each worker thread runs this function. `job` points to the CBOE_Job.
void CBOE_Job::JobThreadEntry(CRizTpThread* worker, void* job)
{
    worker->WaitForSignal(CRizThread::NO_TIME_LIMIT);  // EnableThreads() sends the signal when all workers exist
    static_cast<CBOE_Job*>(job)->JobThreadProc();
    worker->SetIdle();
}

// Takes hosts from the list until no host is left, and calls m_FunctionForEachHost for each of them. ForEachHost() has
// set this function. Several threads run JobThreadProc() at the same time.
void CBOE_Job::JobThreadProc()
{
    while (CBoeHost* host = m_HostList.GetNextEntry()) {
        if (!CheckThreadExec())  // waits while the job is paused; returns false if it was cancelled
            return;
        (*m_FunctionForEachHost)(*host);
    }
}

void CBOE_Job::WriteFirmwareOrParamsToPorts(const CBoeHost& host)
{
    for (const CBoeHbaInfo& port : host.GetHostData()) {
        if (!CheckThreadExec())  // waits while the job is paused; returns false if it was cancelled
            return;
        DoHbaDownload(port, host);
    }
}

// Waits while the job is paused. Returns false if the job has been cancelled.
bool CBOE_Job::CheckThreadExec()
{
    std::unique_lock lock(m_StateLock);
    m_StateChange.wait(lock, [this] { return !m_Paused || m_Cancelled; });
    return !m_Cancelled;
}

// ---- Callbacks

BOE_CALLBACK_RECORD CBOE_Job::CreateCallbackRecord(const CBoeHost& host, const HBA_NAME& port)
{
    BOE_CALLBACK_RECORD record{.hbaAddress = port, .param = {}};
    copyText(record.hostName, host.GetHostName());
    return record;
}

// Calls the callback with a copy of the record. So a callback that changes its record does not affect the caller.
bool CBOE_Job::ReportEventToCallback(BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD record)
{
    return InvokeCallback(reason, &record);
}

bool CBOE_Job::InvokeCallback(BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD* record)
{
    std::unique_lock lock(m_StateLock);
    const BOE_CALLBACK callback = m_Cancelled ? nullptr : m_CallBack;
    void* const userData = m_UserData;
    lock.unlock();
    if (!callback)
        return false;
    isThreadInCallback = true;  // so that CancelBatchJob() does not wait if the callback calls it
    callback(m_JobId, reason, record, userData);
    isThreadInCallback = false;
    return true;
}
