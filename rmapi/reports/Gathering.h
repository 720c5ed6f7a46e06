// Reads the data of all hosts, adapters and ports for a report. Several threads work in parallel, each on one host.
#pragma once

#include <atomic>

#include "common/Threads.h"
#include "rmapi/reports/records/Model.h"

namespace report {

// The hosts that no thread has started to read. The list does not own the hosts.
class CHbaList {
public:
    // Call these three functions only while no other thread uses the list.
    void AddEntry(_HOSTINFO* host) { m_hosts.push_back(host); }
    void ClearHostList() { m_hosts.clear(); }
    size_t GetHostCount() const { return m_hosts.size(); }

    void RemoveEntry(_HOSTINFO* host);
    // Removes the host that was added last, and returns it. Returns null if the list is empty.
    _HOSTINFO* InterlockedGetNextEntry();
    void GetLock() { m_lock.GetLock(); }
    void ReleaseLock() { m_lock.ReleaseLock(); }

private:
    std::vector<_HOSTINFO*> m_hosts;
    CRizThreadLock m_lock;
};

// Counts the ports that are still to be read for the running report, for the progress display of
// RM_GetReportHostCount(). Some found ports are never read, so GetAllHostInfo() resets the count after each report.
class PortCounter {
public:
    void Init() { m_count = 0; }
    int32_t GetPortCount() const { return m_count; }
    void AddPortCount(int32_t ports) { m_count += ports; }
    void DecrPortCount(int32_t ports) { m_count -= ports; }

private:
    std::atomic<int32_t> m_count = 0;
};

extern PortCounter gPortCount;

// Runs the task for all hosts, in up to ten threads, and waits for its end. Removes the hosts from the list. Throws
// std::bad_alloc if a task does.
void ProcessAllHosts(CHbaList& hosts, void (*task)(_HOSTINFO& host));

// These functions read a host, an adapter, a port or a NIC function, with all parts that it contains. Data that cannot
// be read is missing in the report.
void ReadAdaptersAndPortsOfHost(_HOSTINFO& host);
void GetAdapterDetails(sAdapter& adapter, _HOSTINFO& host);
void GetPortDetails(_FCPORT& port, const sAdapter& adapter, _HOSTINFO& host);
void GetiScsiPortDetails(iSCSI_PORT& port, const sAdapter& adapter, _HOSTINFO& host);
void GetNICPortDetails(_NICPORT& port, const sAdapter& adapter, _HOSTINFO& host);
void GetNicDetails(CNA_NICONLY& function, sAdapter& adapter, _HOSTINFO& host);

}  // namespace report
