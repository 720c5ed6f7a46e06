// A pool of workers that read the ports of a list in parallel.
#pragma once

#include "discovery/PortWorker.h"

class PortReaders {
public:
    void Start(const PortJob& job, unsigned workers);  // starts at most 15 workers (CRizThreadPool::MAX_THREADS)
    bool WaitUntilDone(int milliseconds);              // returns false if workers are still busy after this time
    // Stops the workers, and does not wait for their end. A worker that waits for a reply can use the lists of its job
    // until then. The destructor waits for all workers.
    void Stop();
    void StopAndWait();  // stops the workers, and waits until all of them have ended

private:
    PortJobHolder m_job;
    // Declared last, so that its destructor runs first: the workers use m_job until they have ended.
    CRizThreadPool m_pool;
};
