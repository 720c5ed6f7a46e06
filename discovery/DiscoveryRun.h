// Discovery from its start to its end: the main list, and the threads that keep it current.
#pragma once

#include <map>

#include "discovery/CycleControl.h"
#include "discovery/DiscoveryListener.h"
#include "discovery/DiscoveryOwner.h"
#include "discovery/OobDiscover.h"
#include "discovery/PortInfo.h"
#include "discovery/PortReaders.h"
#include "discovery/SlowDiscover.h"

// What the engine shares with its runs. The last one may outlast it.
struct DiscoveryCommon {
    bool fullDiscovery = false;                         // each cycle reads all ports
    unsigned maxWorkers = CRizThreadPool::MAX_THREADS;  // for the ports of this host
    std::atomic<bool> firstCyclePending = true;
    DiscoveryListener listener;
    RunCounter runs;          // that have not ended yet
    RunCounter adapterUsers;  // what of them may still call the adapters of this host
};

// The arguments of CHbaDiscover::Startup.
struct DiscoveryOptions {
    uint32_t interval;
    uint32_t oobInterval;
    bool localOnly;
};

// Functions that CHbaDiscover has, too, are described there.
class DiscoveryRun final : public DiscoveryOwner {
public:
    DiscoveryRun(std::shared_ptr<DiscoveryCommon> common, const DiscoveryOptions& options);
    ~DiscoveryRun();  // waits for all threads, which may sit in calls for long

    bool Start();
    void Stop();  // no news come from here any more

    void PauseDiscovery();
    bool StartDiscoveryCycle();
    void KillDiscoveryCycle(bool giveUp);
    bool InDiscoveryCycle() const { return m_cycles.InCycle(); }
    void ChangeDiscoveryInterval(uint32_t seconds);
    void ChangeOOBDiscoveryInterval(uint32_t seconds);
    bool DirectedDiscoveryUpdate(const HBA_NAME& port, uint32_t items);
    COOBHbaDiscover* GetOOBDiscover() const { return m_oob.get(); }  // null when only this host is looked at

    std::shared_ptr<CHbaList> GetMainList() const override { return m_mainList; }
    void DoCallBack(bool changed, bool forced, bool intermediate) override;
    uint32_t GetIntermediateCBInterval() const override { return 8; }
    bool IsFullDiscovery() const override { return m_common->fullDiscovery; }
    bool IsFirstCyclePending() const override { return m_common->firstCyclePending; }

private:
    bool IsAnsweringRequest() const;
    void MakeWayForRequest();

    // The thread of the cycles (DiscoveryCycle.cpp)
    class ProgressTimer;
    void DiscoveryProc();
    bool BeginCycle();
    void DoDiscoveryCycle(bool first);
    void EndCycle(bool forced);
    std::shared_ptr<CHbaList> CollectPorts(CPortInfo& ports, bool lite);
    void ReadPorts(const PortJob& job, bool showProgress);
    void ShowProgress(CHbaList& newList);
    bool UpdateDiscoveryLists(CHbaList& newList);
    bool RemoveUndiscoveredPorts();
    void WaitForOutOfBand();
    bool HasOutOfBandNews() const;

    // The thread that reads one port on request (DirectedDiscovery.cpp)
    using PortUpdate = std::pair<HBA_NAME, uint32_t>;  // the port, and what of it is to be read again
    std::optional<PortUpdate> TakeUpdate(const HBA_NAME& last);
    std::unique_lock<std::mutex> LockBetweenCycles();
    void DirectedDiscoveryThreadProc();
    bool UpdatePort(const HBA_NAME& name, uint32_t items, std::unique_lock<std::mutex>& discoveryLock);
    void ReadAgain(CHbaEntry& port, uint32_t items);

    const std::shared_ptr<DiscoveryCommon> m_common;
    const DiscoveryOptions m_options;
    const std::shared_ptr<CHbaList> m_mainList = std::make_shared<CHbaList>();

    // Held while a cycle begins or is requested, and while a port of this host is read on request. Comes before the
    // locks of lists.
    std::mutex m_discoveryLock;
    CycleControl m_cycles;
    uint32_t m_mark = 0;     // what the present lite cycle stamps on the ports that it sees
    bool m_changed = false;  // the main list, and nobody has been told

    std::mutex m_updatesLock;
    std::map<HBA_NAME, uint32_t> m_updates;  // that are asked for and have not begun

    CSlowHbaDiscover m_slow;
    const std::unique_ptr<COOBHbaDiscover> m_oob;
    PortReaders m_readers;
    CRizThread m_thread;
    CRizTpThread m_directedThread;
};
