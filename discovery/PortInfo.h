// Reads the local adapter ports. Each in-band cycle begins with this step.
#pragma once

#include "discovery/HbaList.h"

enum DiscoPortsResult {
    DISCO_PORTS_READY = 0,
    // The following results come only from lite cycles, which look for changes. They are the reasons why a full cycle
    // must follow, which reads all data. In this case, GetDiscoPortsList() returns null.
    DISCO_PORTS_TARGETS_CHANGED = 1,
    DISCO_PORTS_LINK_CHANGED = 2,
    DISCO_PORTS_FUNCTIONS_CHANGED = 3,
};

// Reads the local ports at the beginning of an in-band cycle, and collects the ports whose details workers must read.
// Create a new object for each cycle (see Discover.h).
class CPortInfo {
public:
    CPortInfo() = default;
    CPortInfo(const CPortInfo&) = delete;
    CPortInfo& operator=(const CPortInfo&) = delete;

    // Reads the local ports, and collects those that workers must read. A full cycle stores the ports in `newList`. A
    // lite cycle passes null, and updates the main list. `mark` is its number (see CHbaEntry::GetDiscoveryMark()).
    // `slowList` contains the ports that slow discovery reads instead of workers, and can be null.
    DiscoPortsResult BuildDiscoPortsList(const std::shared_ptr<CHbaList>& mainList,
                                         const std::shared_ptr<CHbaList>& newList,
                                         const std::shared_ptr<CHbaList>& slowList, bool lite, uint32_t mark);
    uint32_t GetNumberOfDiscoPorts() const { return m_portsToRead ? m_portsToRead->GetCount() : 0; }
    std::shared_ptr<CHbaList> GetDiscoPortsList() const { return m_portsToRead; }  // the ports that workers must read

private:
    struct LocalPort;

    DiscoPortsResult GetLocalPorts(const std::vector<uint32_t>& boards);
    DiscoPortsResult UpdatePortOrRequireFullCycle(CHbaEntry& known, const LocalPort& port);
    void UpdateIscsiTargetsAndNames(CHbaEntry& copy, const LocalPort& port);
    void AddPortForWorkers(const LocalPort& port);
    void KeepUnreadablePort(const HBA_NAME& name);
    std::optional<CHbaEntry> MarkAsFoundAndCopyKnownPort(const HBA_NAME& name);
    void LetWorkersReadTargetsAgain(const HBA_NAME& name);
    void ProcessLiteDiscovery(CHbaList* slowList);
    bool MarkAsFoundAndDecideWhetherToRead(CHbaEntry& port, CHbaList* slowList);

    std::shared_ptr<CHbaList> m_portsToRead;
    std::shared_ptr<CHbaList> m_mainList;
    std::shared_ptr<CHbaList> m_newList;
    bool m_isLiteCycle = false;
    uint32_t m_discoveryMark = 0;
};

// Remembers which storage ports the local ports have found in a full cycle. The next lite cycle, which only looks for
// changes, compares these storage ports with those that it finds itself.
void RecordStoragePorts(const CHbaList& ports);
