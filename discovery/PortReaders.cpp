#include "discovery/PortReaders.h"

void PortReaders::Start(const PortJob& job, unsigned workers)
{
    job.ports->SelectFirstEntry();
    m_job.Set(job);
    m_pool.AdjustThreadCount(workers, PortDiscoveryThreadProc, &m_job);
    m_pool.EnableThreads();
}

bool PortReaders::WaitUntilDone(int milliseconds)
{
    if (!m_pool.WaitUntilIdle(milliseconds))
        return false;
    m_job.Set({});  // releases the lists of ports that the workers have used
    return true;
}

void PortReaders::Stop()
{
    m_pool.TerminateThreadsImmediate();  // also disables the workers, so that none of them takes ports of the next job
    m_job.Set({});
}

void PortReaders::StopAndWait()
{
    Stop();
    m_pool.WaitUntilRemovedThreadsHaveEnded();
}
