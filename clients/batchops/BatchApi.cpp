// The exported calls, and the list in which they find a job by its id.
#include "clients/batchops/FirmwareJob.h"
#include "clients/batchops/ParamsJob.h"
#include "common/ProcessWide.h"

namespace {

using JobPtr = std::shared_ptr<CBOE_Job>;

// Whoever has got a job from here can use it, also while another thread closes it.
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
    static inline uint32_t m_NextJobId = 1;  // goes on in a child, where its parent's jobs are unknown
};

// Jobs may still run while the process ends. A child does not have their threads.
CBOEJobList& gJobList()
{
    static constinit ProcessWide<CBOEJobList, AfterFork::Recreate> list;
    return list.get();
}

JobPtr makeJob(int type)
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

template <typename Operation, typename... Arguments>
BOE_RESULT onJob(uint32_t id, Operation operation, Arguments... arguments)
{
    const JobPtr job = gJobList().GetJobEntry(id);
    return job ? std::invoke(operation, *job, arguments...) : BOE_RESULT{BOE_RSLT_NO_SUCH_JOB};
}

}  // namespace

BOE_RESULT BOE_CreateBatchJob(int type, const char* fileName, uint32_t* jobId)
{
    const JobPtr job = makeJob(type);
    if (!job)
        return BOE_RSLT_BAD_JOB_TYPE;
    if (!fileName || !jobId || !job->CreateBatchJob(fileName))
        return BOE_RSLT_ADD_JOB_FAILED;
    *jobId = gJobList().AddJob(job);
    return BOE_RSLT_SUCCESS;
}

BOE_RESULT BOE_RegisterCallBack(uint32_t jobId, BOE_CALLBACK callback, void* userData)
{
    return onJob(jobId, &CBOE_Job::RegisterCallBack, callback, userData);
}

BOE_RESULT BOE_AddBatchArg(uint32_t jobId, const BOE_BATCH_ARG* port)
{
    return onJob(jobId,
                 [=](CBOE_Job& job) { return port ? job.AddBatchArg(*port) : BOE_RESULT{BOE_RSLT_ADD_JOB_FAILED}; });
}

BOE_RESULT BOE_PreExecuteBatchJob(uint32_t jobId, int wait)
{
    return onJob(jobId, &CBOE_Job::PreExecuteBatchJob, wait != 0);
}

BOE_RESULT BOE_ExecuteBatchJob(uint32_t jobId)
{
    return onJob(jobId, &CBOE_Job::ExecuteBatchJob);
}

BOE_RESULT BOE_PauseBatchJob(uint32_t jobId)
{
    return onJob(jobId, &CBOE_Job::PauseBatchJob);
}

BOE_RESULT BOE_ResumeBatchJob(uint32_t jobId)
{
    return onJob(jobId, &CBOE_Job::ResumeBatchJob);
}

BOE_RESULT BOE_CancelBatchJob(uint32_t jobId)
{
    return onJob(jobId, &CBOE_Job::CancelBatchJob);
}

BOE_RESULT BOE_CloseBatchJob(uint32_t jobId)
{
    return onJob(jobId, [=](CBOE_Job& job) {
        const BOE_RESULT result = job.CancelBatchJob();
        gJobList().RemoveJobEntry(jobId);
        return result;
    });
}
