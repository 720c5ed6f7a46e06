// A pool of workers that read the ports of a list in parallel.
#pragma once

#include "discovery/PortWorker.h"

class PortReaders {
public:
    // Starts up to 15 workers.
    void Start(const PortJob& job, unsigned workers);
    // Returns false if the workers are still busy after this time.
    bool WaitUntilDone(int milliseconds);
    // Stops the workers, but does not wait for workers that are still calling the management API. Such a worker ends
    // after its call, and keeps the lists of its job until then. The destructor waits for all workers.
    void Stop();
    void StopAndWait();

private:
    PortJobHolder m_job;
    // Declared last, so that its destructor runs first: the workers use m_job until they have ended.
    CRizThreadPool m_pool;
};
