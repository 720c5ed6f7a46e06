// The exported functions of batch jobs (see boe.h), and the list of all jobs.
#include "clients/batchops/FirmwareJob.h"
#include "clients/batchops/ParamsJob.h"
#include "common/ProcessWide.h"

namespace {

using JobPtr = std::shared_ptr<CBOE_Job>;

// Finds jobs by their ids. The list returns shared pointers, so that a thread can use a job while another thread closes
// this job.
class CBOEJobList {
public:
    uint32_t AddJob(const JobPtr& job)
    {
        const std::lock_guard lock(m_Lock);
        job->SetJobId(m_NextJobId++);
        m_Jobs.emplace(job->GetJobId(), job);
        return job->GetJobId();
    }

    JobPtr GetJobEntry(uint32_t id)
    {
        const std::lock_guard lock(m_Lock);
        const auto found = m_Jobs.find(id);
        return found == m_Jobs.end() ? nullptr : found->second;
    }

    void RemoveJobEntry(uint32_t id)
    {
        const std::lock_guard lock(m_Lock);
        m_Jobs.erase(id);
    }

private:
    CRizThreadLock m_Lock;
    std::map<uint32_t, JobPtr> m_Jobs;
    // static, because a forked child gets a new list, but must never use an id of a job of its parent
    static inline uint32_t m_NextJobId = 1;
};

// The list is never destroyed, because jobs may still be running when the process ends. A forked child gets an empty
// list, because it does not have the threads of these jobs.
CBOEJobList& gJobList()
{
    static constinit ProcessWide<CBOEJobList, AfterFork::Recreate> list;
    return list.get();
}

JobPtr createJob(int type)
{
    switch (type) {
        case BOE_JOB_FIRMWARE:
            return std::make_shared<CBOE_FwDl_Job>();
        case BOE_JOB_DRIVER_PARAMS:
            return std::make_shared<CBOE_DpDl_Job>();
        case BOE_JOB_CHIP_FIRMWARE:
            return std::make_shared<CBOE_ZozoviFwDl_Job>();
        default:
            return nullptr;
    }
}

// Calls a function of the job with this id. Returns BOE_RSLT_NO_SUCH_JOB if the job does not exist.
template <typename Operation, typename... Arguments>
BOE_RESULT callJob(uint32_t id, Operation operation, Arguments... arguments)
{
    const JobPtr job = gJobList().GetJobEntry(id);
    return job ? std::invoke(operation, *job, arguments...) : BOE_RESULT{BOE_RSLT_NO_SUCH_JOB};
}

}  // namespace

BOE_RESULT BOE_CreateBatchJob(int type, const char* fileName, uint32_t* jobId)
{
    const JobPtr job = createJob(type);
    if (!job)
        return BOE_RSLT_BAD_JOB_TYPE;
    // CreateBatchJob() reads or imports the file, and starts the thread of the job.
    if (!fileName || !jobId || !job->CreateBatchJob(fileName))
        return BOE_RSLT_ADD_JOB_FAILED;
    *jobId = gJobList().AddJob(job);
    return BOE_RSLT_SUCCESS;
}

BOE_RESULT BOE_RegisterCallBack(uint32_t jobId, BOE_CALLBACK callback, void* userData)
{
    return callJob(jobId, &CBOE_Job::RegisterCallBack, callback, userData);
}

// Adds a port to the job. A BOE_BATCH_ARG describes one port and its host.
BOE_RESULT BOE_AddBatchArg(uint32_t jobId, const BOE_BATCH_ARG* port)
{
    return callJob(jobId,
                   [=](CBOE_Job& job) { return port ? job.AddBatchArg(*port) : BOE_RESULT{BOE_RSLT_ADD_JOB_FAILED}; });
}

BOE_RESULT BOE_PreExecuteBatchJob(uint32_t jobId, int wait)
{
    return callJob(jobId, &CBOE_Job::PreExecuteBatchJob, wait != 0);
}

BOE_RESULT BOE_ExecuteBatchJob(uint32_t jobId)
{
    return callJob(jobId, &CBOE_Job::ExecuteBatchJob);
}

BOE_RESULT BOE_PauseBatchJob(uint32_t jobId)
{
    return callJob(jobId, &CBOE_Job::PauseBatchJob);
}

BOE_RESULT BOE_ResumeBatchJob(uint32_t jobId)
{
    return callJob(jobId, &CBOE_Job::ResumeBatchJob);
}

BOE_RESULT BOE_CancelBatchJob(uint32_t jobId)
{
    return callJob(jobId, &CBOE_Job::CancelBatchJob);
}

BOE_RESULT BOE_CloseBatchJob(uint32_t jobId)
{
    return callJob(jobId, [=](CBOE_Job& job) {
        const BOE_RESULT result = job.CancelBatchJob();
        gJobList().RemoveJobEntry(jobId);
        return result;
    });
}
