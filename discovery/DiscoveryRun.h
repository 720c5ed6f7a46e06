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
struct DiscoverySharedState {
    bool fullDiscovery = false;                         // each cycle reads all ports
    unsigned maxWorkers = CRizThreadPool::MAX_THREADS;  // for the ports of this host
    std::atomic<bool> firstCyclePending = true;
    DiscoveryListener listener;
    RunCounter activeRuns;          // that have not ended yet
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
    DiscoveryRun(std::shared_ptr<DiscoverySharedState> common, const DiscoveryOptions& options);
    ~DiscoveryRun();  // waits for all threads, which may sit in calls for long

    bool Start();
    void Stop();  // no news come from here any more

    void PauseDiscovery();
    bool StartDiscoveryCycle();
    void KillDiscoveryCycle(bool giveUp);
    bool InDiscoveryCycle() const { return m_cycles.IsInCycle(); }
    void ChangeDiscoveryInterval(uint32_t seconds);
    void ChangeOOBDiscoveryInterval(uint32_t seconds);
    bool DirectedDiscoveryUpdate(const HBA_NAME& port, uint32_t items);
    COOBHbaDiscover* GetOOBDiscover() const { return m_oobDiscover.get(); }  // null when only this host is looked at

    std::shared_ptr<CHbaList> GetMainList() const override { return m_mainList; }
    void DoCallBack(bool changed, bool forced, bool intermediate) override;
    uint32_t GetIntermediateCBInterval() const override { return 8; }
    bool IsFullDiscovery() const override { return m_sharedState->fullDiscovery; }
    bool IsFirstCyclePending() const override { return m_sharedState->firstCyclePending; }

private:
    bool DetectRequestedCycle() const;
    void StopCyclesForRequest();

    // The thread of the cycles (DiscoveryCycle.cpp)
    class ProgressTimer;
    void DiscoveryProc();
    bool BeginCycle();
    void DoDiscoveryCycle(bool first);
    void EndCycle(bool forced);
    std::shared_ptr<CHbaList> CollectPorts(CPortInfo& ports, bool lite);
    void ReadPorts(const PortJob& job, bool showProgress);
    void ReportProgress(CHbaList& newList);
    bool UpdateDiscoveryLists(CHbaList& newList);
    bool RemoveUndiscoveredPorts();
    void WaitForOutOfBandCycle();
    bool HasOutOfBandChanges() const;

    // The thread that reads one port on request (DirectedDiscovery.cpp)
    using PortUpdate = std::pair<HBA_NAME, uint32_t>;  // the port, and what of it is to be read again
    std::optional<PortUpdate> TakeNextUpdate(const HBA_NAME& last);
    std::unique_lock<std::mutex> LockBetweenCycles();
    void DirectedDiscoveryThreadProc();
    bool UpdatePort(const HBA_NAME& name, uint32_t items, std::unique_lock<std::mutex>& discoveryLock);
    void ReadPortItems(CHbaEntry& port, uint32_t items);

    const std::shared_ptr<DiscoverySharedState> m_sharedState;
    const DiscoveryOptions m_options;
    const std::shared_ptr<CHbaList> m_mainList = std::make_shared<CHbaList>();

    // Held while a cycle begins or is requested, and while a port of this host is read on request. Comes before the
    // locks of lists.
    std::mutex m_discoveryLock;
    CycleControl m_cycles;
    uint32_t m_discoveryMark = 0;     // what the present lite cycle stamps on the ports that it sees
    bool m_hasUnreportedChanges = false;  // the main list, and nobody has been told

    std::mutex m_updatesLock;
    std::map<HBA_NAME, uint32_t> m_pendingUpdates;  // that are asked for and have not begun

    CSlowHbaDiscover m_slowDiscover;
    const std::unique_ptr<COOBHbaDiscover> m_oobDiscover;
    PortReaders m_readers;
    CRizThread m_cycleThread;
    CRizTpThread m_directedThread;
};
