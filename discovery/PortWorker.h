// Reads the attributes, the targets and the virtual ports of an adapter port through the management API.
//
// Before and after each call of the API, these functions check whether the worker is still enabled. If not, they return
// early, and the entry is incomplete. They change the entry without a lock, and can take long, so pass a copy of an
// entry (see HbaList.h).
//
// The parameter `inBand` chooses the bits of the log lines. Pass false for ports that the agents of remote hosts have
// reported.
#pragma once

#include <memory>
#include <mutex>
#include <utility>

#include "common/Threads.h"
#include "discovery/HbaList.h"

// The lists that workers use. They share ownership of the lists, so a cycle can be stopped without waiting for its
// workers.
struct PortJob {
    std::shared_ptr<CHbaList> ports;      // the ports to read; each port is read by one worker
    std::shared_ptr<CHbaList> results;    // receives the ports; in a lite cycle, this is the main list
    std::shared_ptr<CHbaList> slowPorts;  // receives the ports that cannot be read; may be null
};

// The current job of a pool. Set the job before you enable the threads. This object must live longer than the threads.
class PortJobHolder {
public:
    void Set(PortJob job)
    {
        std::lock_guard lock(m_lock);
        std::swap(m_job, job);  // destroys the former lists only after the lock is released
    }
    PortJob Get() const
    {
        std::lock_guard lock(m_lock);
        return m_job;
    }

private:
    mutable std::mutex m_lock;
    PortJob m_job;
};

// The function of each worker, for CRizThreadPool::AdjustThreadCount().
void PortDiscoveryThreadProc(CRizTpThread* worker, void* jobHolder);

// Results of GetRemotePortAttr() above this value mean that an attribute is missing which every port has. They are not
// status codes of the management API.
constexpr RM_STATUS PORT_ATTRIBUTES_INCOMPLETE = 500;

// Reads the attributes of the port that has the name and the proxy address of the entry. Returns
// RM_STATUS_ERROR_HBA_OVERHEAT if the adapter has stopped because it is too hot. In this case, too, all attributes have
// been read.
RM_STATUS GetRemotePortAttr(CHbaEntry* port, CRizTpThread* worker);
// Both functions read the targets of the port, and return the number of targets that the entry has then.
uint32_t AddTargetInfo(CHbaEntry* port, CRizTpThread* worker, bool refresh, bool inBand);
uint32_t iSCSI_AddTargetInfo(CHbaEntry* port, CRizTpThread* worker, bool refresh);  // `worker` can be null
// Reads the virtual ports and their targets. For a NIC function, it reads the virtual functions instead.
RM_STATUS AddVPortInfo(CHbaEntry* port, CRizTpThread* worker, bool inBand);
