// Workers that read the ports of a list, side by side.
#pragma once

#include "discovery/PortWorker.h"

class PortReaders {
public:
    // At most 15 workers.
    void Start(const PortJob& job, unsigned workers);
    // False: they are still busy.
    bool WaitUntilDone(int milliseconds);
    // Does not wait for calls that workers sit in: these end by themselves, with the lists that they use. Whoever
    // destroys the object does wait.
    void Stop();
    void StopAndWait();

private:
    PortJobHolder m_job;
    CRizThreadPool m_pool;  // goes first: its workers use the job until they have ended
};
