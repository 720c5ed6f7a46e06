// Discovery from its start to its end. A DiscoveryRun owns the main list, which contains all ports that discovery has
// found, and the threads that keep this list up to date.
#pragma once

#include <map>

#include "discovery/CycleControl.h"
#include "discovery/DiscoveryListener.h"
#include "discovery/DiscoveryOwner.h"
#include "discovery/OobDiscover.h"
#include "discovery/PortInfo.h"
#include "discovery/PortReaders.h"
#include "discovery/SlowDiscover.h"

// The data that CHbaDiscover shares with its runs. A run can outlive CHbaDiscover, because its threads may still wait
// for remote hosts.
struct DiscoverySharedState {
    bool fullDiscovery = false;                         // every cycle is a full cycle, which reads all ports
    unsigned maxWorkers = CRizThreadPool::MAX_THREADS;  // the maximum number of threads that read local ports
    std::atomic<bool> firstCyclePending = true;
    DiscoveryListener listener;
    RunCounter activeRuns;  // the number of DiscoveryRun objects that exist
    // Greater than 0 while threads may still call local adapters. All cycles of a run count as one user. Each thread
    // that reads a local port on request counts separately.
    RunCounter adapterUsers;
};

// The parameters of CHbaDiscover::Startup().
struct DiscoveryOptions {
    uint32_t interval;
    uint32_t oobInterval;
    bool localOnly;
};

// Discovery from its start to its end. CHbaDiscover passes the calls of its users to the current run. Discover.h
// explains the functions that both classes have.
class DiscoveryRun final : public DiscoveryOwner {
public:
    DiscoveryRun(std::shared_ptr<DiscoverySharedState> sharedState, const DiscoveryOptions& options);
    ~DiscoveryRun();  // waits for all threads; this can take long if a remote host does not reply

    bool Start();
    void Stop();  // stops the cycles; after this function has returned, no callback is called any more

    void PauseDiscovery();
    bool StartDiscoveryCycle();
    void KillDiscoveryCycle(bool hasWaitLimit);
    bool InDiscoveryCycle() const { return m_cycles.IsCycleRunning(); }
    void ChangeDiscoveryInterval(uint32_t seconds);
    void ChangeOOBDiscoveryInterval(uint32_t seconds);
    bool DirectedDiscoveryUpdate(const HBA_NAME& port, uint32_t items);
    COOBHbaDiscover* GetOOBDiscover() const { return m_oobDiscover.get(); }  // null if out-of-band discovery is off

    std::shared_ptr<CHbaList> GetMainList() const override { return m_mainList; }
    void DoCallBack(bool changed, bool forced, bool intermediate) override;
    uint32_t GetIntermediateCBInterval() const override { return 8; }
    bool IsFullDiscovery() const override { return m_sharedState->fullDiscovery; }
    bool IsFirstCyclePending() const override { return m_sharedState->firstCyclePending; }

private:
    bool DetectAndLogRunningRequestedCycle() const;
    void StopRunningDiscoveryCycles();

    // Functions of the thread that runs the in-band cycles (DiscoveryCycle.cpp)
    class ProgressTimer;
    void DiscoveryProc();
    bool BeginCycleIfDue();
    void DoDiscoveryCycle(bool first);
    void EndCycle(bool forced);
    bool CollectPortsOfLiteCycle(CPortInfo& ports, const std::shared_ptr<CHbaList>& slowList);
    std::shared_ptr<CHbaList> CollectPortsAndGetResultList(CPortInfo& ports, bool lite);
    void ReadPorts(const PortJob& job, bool showProgress);
    void MergeIntoMainListAndReportChange(CHbaList& newList);
    bool UpdateDiscoveryLists(CHbaList& newList);
    bool RemoveMissingPortsAndDetectChange();
    void WaitForEndOfOutOfBandCycle();
    bool HasOutOfBandChanges() const;

    // Functions of the thread that reads single ports on request (DirectedDiscovery.cpp)
    using PortUpdate = std::pair<HBA_NAME, uint32_t>;  // the port, and the HbaDiscUpdate flags of the items to read
    std::optional<PortUpdate> TakeNextUpdate(const HBA_NAME& lastPort);
    std::unique_lock<std::mutex> WaitForEndOfCycleAndLock();
    void DirectedDiscoveryThreadProc();
    bool ReadAndUpdatePort(const HBA_NAME& name, uint32_t items, std::unique_lock<std::mutex>& discoveryLock);
    void ReadAttributesTargetsOrVPorts(CHbaEntry& port, uint32_t items);

    const std::shared_ptr<DiscoverySharedState> m_sharedState;
    const DiscoveryOptions m_options;
    const std::shared_ptr<CHbaList> m_mainList = std::make_shared<CHbaList>();

    // Held while a cycle begins or is requested, and while a local port is read on request. Lock this mutex before the
    // locks of any list.
    std::mutex m_discoveryLock;
    CycleControl m_cycles;
    // The number of the last lite cycle, which is a cycle that only looks for changes. Each lite cycle stores its
    // number in the ports that it finds.
    uint32_t m_discoveryMark = 0;
    // Whether the callback at the end of the next cycle must report a change. This includes changes that an
    // intermediate report has already mentioned.
    bool m_hasChangesToReport = false;

    std::mutex m_updatesLock;
    std::map<HBA_NAME, uint32_t> m_pendingUpdates;  // requested updates that have not begun (see PortUpdate)

    CSlowHbaDiscover m_slowDiscover;
    const std::unique_ptr<COOBHbaDiscover> m_oobDiscover;
    PortReaders m_readers;
    CRizThread m_cycleThread;
    CRizTpThread m_directedThread;
};
