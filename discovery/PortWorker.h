// Reads the attributes, the targets and the virtual ports of an adapter port through the management API.
//
// If the thread `worker` has been disabled, these functions return early, and have read only a part of the data. They
// change the entry without a lock, and can take long. So pass a copy of an entry (see HbaList.h).
//
// The parameter `inBand` only selects the log flags of the messages. Pass OUT_OF_BAND for ports that remote hosts have
// reported.
#pragma once

#include <memory>
#include <mutex>
#include <utility>

#include "common/Threads.h"
#include "discovery/HbaList.h"

constexpr int NO_TIME_LIMIT = -1;  // for CRizThread::WaitForSignal()

// The lists for the workers of a cycle. The workers share the ownership of the lists. So the cycle can be stopped, and
// its lists remain valid until the last worker has ended.
struct PortJob {
    std::shared_ptr<CHbaList> ports;  // the ports to read; each port is read by only one worker
    // Receives the ports that have been read. In a lite cycle (see Discover.h), this is the main list.
    std::shared_ptr<CHbaList> results;
    std::shared_ptr<CHbaList> slowPorts;  // receives the ports that cannot be read; may be null
};

// The current job of a thread pool. Set the job before you enable the threads. This object must exist until the threads
// have ended.
class PortJobHolder {
public:
    void Set(PortJob job)
    {
        std::lock_guard lock(m_lock);
        std::swap(m_job, job);  // the old lists are destroyed together with `job`, after the lock has been released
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

// The function that each worker of a thread pool runs (see CRizThreadPool::AdjustThreadCount()). `jobHolder` is the
// PortJobHolder of the pool.
void PortDiscoveryThreadProc(CRizTpThread* worker, void* jobHolder);

// GetRemotePortAttr() returns a larger number than this one if an attribute is missing that every port must have. The
// difference is a MissingAttribute (see PortWorkerAttributes.cpp). Status codes are smaller.
constexpr RM_STATUS PORT_ATTRIBUTES_INCOMPLETE = 500;

// Reads the attributes of a port into its entry, which must already contain the WWPN and the proxy address. Returns
// RM_STATUS_ERROR_HBA_OVERHEAT if the adapter is too hot, but also reads the attributes then.
RM_STATUS GetRemotePortAttr(CHbaEntry* port, CRizTpThread* worker);

// Values for the parameter `refresh`. With REFRESH_TARGETS, an iSCSI function first searches for new targets. With
// KNOWN_TARGETS, it only lists the targets that it already has. For Fibre Channel, there is no difference.
constexpr bool REFRESH_TARGETS = true, KNOWN_TARGETS = false;
// Reads the targets of a port into its entry. Returns the number of targets in the entry.
uint32_t AddTargetInfo(CHbaEntry* port, CRizTpThread* worker, bool refresh, bool inBand);
// Like AddTargetInfo(), but only for iSCSI functions. `worker` can be null.
uint32_t iSCSI_AddTargetInfo(CHbaEntry* port, CRizTpThread* worker, bool refresh);
// Reads the virtual ports of a port, and their targets, into its entry. For a NIC function, it reads the virtual
// functions instead.
RM_STATUS AddVPortInfo(CHbaEntry* port, CRizTpThread* worker, bool inBand);
