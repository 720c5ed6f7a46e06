// Asking hosts, several side by side and each by one thread, and the details of their adapters.
#pragma once

#include <atomic>

#include "common/Threads.h"
#include "rmapi/reports/records/Model.h"

namespace report {

// The hosts that wait for a worker, last added first. It does not own them.
class CHbaList {
public:
    // These three only while no worker runs.
    void AddEntry(_HOSTINFO* host) { m_hosts.push_back(host); }
    void ClearHostList() { m_hosts.clear(); }
    size_t GetHostCount() const { return m_hosts.size(); }

    void RemoveEntry(_HOSTINFO* host);
    _HOSTINFO* InterlockedGetNextEntry();  // null when none is left
    void GetLock() { m_lock.GetLock(); }
    void ReleaseLock() { m_lock.ReleaseLock(); }

private:
    std::vector<_HOSTINFO*> m_hosts;
    CRizThreadLock m_lock;
};

// The ports that are still to be asked. It starts with all that were met, so it need not reach 0 by itself.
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

// Returns when the task is done for all. Throws std::bad_alloc when one of them could not be.
void ProcessAllHosts(CHbaList& hosts, void (*task)(_HOSTINFO& host));

void GetHostDetails(_HOSTINFO& host);
void GetAdapterDetails(sAdapter& adapter, _HOSTINFO& host);
void GetPortDetails(_FCPORT& port, const sAdapter& adapter, _HOSTINFO& host);
void GetiScsiPortDetails(iSCSI_PORT& port, const sAdapter& adapter, _HOSTINFO& host);
void GetNICPortDetails(_NICPORT& port, const sAdapter& adapter, _HOSTINFO& host);
void GetNicDetails(CNA_NICONLY& function, sAdapter& adapter, _HOSTINFO& host);

}  // namespace report
