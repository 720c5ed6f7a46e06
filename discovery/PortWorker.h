// Reads all that discovery knows about one adapter port, through the management API.
//
// The functions ask the worker before and after each call whether it is still enabled; one that is not leaves the entry
// as far as it got. They change the entry without a lock and take their time: give them a copy (see HbaList.h).
// inBand chooses the bits of the log lines: false for ports that other hosts' agents reported.
#pragma once

#include <memory>
#include <mutex>
#include <utility>

#include "common/Threads.h"
#include "discovery/HbaList.h"

// Shared with the workers, so that whoever stops a cycle need not wait for them.
struct PortJob {
    std::shared_ptr<CHbaList> ports;    // to read; each goes to one worker
    std::shared_ptr<CHbaList> results;  // the main list in a lite cycle
    std::shared_ptr<CHbaList> slowPorts;     // takes the ports that cannot be read; may be null
};

// The present job of a pool. Set before its threads are enabled; lives longer than they do.
class PortJobHolder {
public:
    void Set(PortJob job)
    {
        std::lock_guard lock(m_lock);
        std::swap(m_job, job);  // the former lists go after the lock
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

void PortDiscoveryThreadProc(CRizTpThread* worker, void* jobHolder);  // for CRizThreadPool::AdjustThreadCount

// Results of GetRemotePortAttr from here on are its own: the port's attributes lack something that every port has.
constexpr RM_STATUS PORT_ATTRIBUTES_INCOMPLETE = 500;

// The entry's name and proxy address tell the port. 231: all was read, the adapter is too hot.
RM_STATUS GetRemotePortAttr(CHbaEntry* port, CRizTpThread* worker);
// Both return the number of targets that the entry holds afterwards.
uint32_t AddTargetInfo(CHbaEntry* port, CRizTpThread* worker, bool refresh, bool inBand);
uint32_t iSCSI_AddTargetInfo(CHbaEntry* port, CRizTpThread* worker, bool refresh);  // the worker may be null
// Virtual ports with their targets; of a NIC function its virtual functions.
RM_STATUS AddVPortInfo(CHbaEntry* port, CRizTpThread* worker, bool inBand);
