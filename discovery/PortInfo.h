// The adapter ports of this host: each cycle begins with them.
#pragma once

#include "discovery/HbaList.h"

enum DiscoPortsResult {
    DISCO_PORTS_READY = 0,
    // Only a lite cycle ends so. It has no port list then, and must be done again as a full one.
    DISCO_PORTS_TARGETS_CHANGED = 1,
    DISCO_PORTS_LINK_CHANGED = 2,
    DISCO_PORTS_FUNCTIONS_CHANGED = 3,
};

// Belongs to one cycle.
class CPortInfo {
public:
    CPortInfo() = default;
    CPortInfo(const CPortInfo&) = delete;
    CPortInfo& operator=(const CPortInfo&) = delete;

    // Brings the local ports into the main list (a lite cycle) or the new list (a full one), and collects the ports
    // that workers have to read. A lite cycle has no new list; the slow list may be null.
    DiscoPortsResult BuildDiscoPortsList(const std::shared_ptr<CHbaList>& mainList,
                                         const std::shared_ptr<CHbaList>& newList,
                                         const std::shared_ptr<CHbaList>& slowList, bool lite, uint32_t mark);
    uint32_t GetNumberOfDiscoPorts() const { return m_portsToRead ? m_portsToRead->GetCount() : 0; }
    std::shared_ptr<CHbaList> GetDiscoPortsList() const { return m_portsToRead; }  // null when there is none

private:
    struct LocalPort;

    DiscoPortsResult GetLocalPorts(const std::vector<uint32_t>& boards);
    DiscoPortsResult UpdateKnownPort(CHbaEntry& known, const LocalPort& port);
    void UpdateISCSIPort(CHbaEntry& known, const LocalPort& port);
    void AddPort(const LocalPort& port);
    void CopyKnownPort(const HBA_NAME& name);
    std::optional<CHbaEntry> MarkAndCopyKnownPort(const HBA_NAME& name);
    void QueueTargetRetry(const HBA_NAME& name);
    void ProcessLiteDiscovery(CHbaList* slowList);
    bool PrepareForReading(CHbaEntry& port, CHbaList* slowList);

    std::shared_ptr<CHbaList> m_portsToRead;  // for the workers
    std::shared_ptr<CHbaList> m_mainList;
    std::shared_ptr<CHbaList> m_newList;
    bool m_isLiteCycle = false;
    uint32_t m_discoveryMark = 0;
};

// After a full cycle: the next lite one compares what the local ports see with what stands in this list.
void RecordStoragePorts(const CHbaList& ports);
