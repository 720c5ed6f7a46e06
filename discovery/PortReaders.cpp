#include "discovery/PortReaders.h"

std::shared_ptr<PortJobHolder> PortReaders::GetJob()
{
    std::lock_guard lock(m_lock);
    return m_job;
}

void PortReaders::ReadPorts(CRizTpThread* worker, void* readers)
{
    const std::shared_ptr<PortJobHolder> job = static_cast<PortReaders*>(readers)->GetJob();
    PortDiscoveryThreadProc(worker, job.get());
}

void PortReaders::Start(const PortJob& job, unsigned workers)
{
    GetJob()->Set(job);
    m_pool.AdjustThreadCount(workers, ReadPorts, this);
    m_pool.EnableThreads();
}

bool PortReaders::WaitUntilDone(int milliseconds)
{
    if (!m_pool.WaitUntilIdle(milliseconds))
        return false;
    GetJob()->Set({});
    return true;
}

void PortReaders::Stop()
{
    m_pool.TerminateThreadsImmediate();
    std::lock_guard lock(m_lock);
    m_job = std::make_shared<PortJobHolder>();  // a worker that comes back late finds no port of the next job
}
