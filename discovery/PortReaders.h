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

private:
    static void ReadPorts(CRizTpThread* worker, void* readers);
    std::shared_ptr<PortJobHolder> GetJob();

    std::mutex m_lock;
    std::shared_ptr<PortJobHolder> m_job = std::make_shared<PortJobHolder>();  // its workers keep it
    CRizThreadPool m_pool;
};
