// Reads the local adapter ports. Each in-band cycle begins with this step.
#pragma once

#include "discovery/HbaList.h"

enum DiscoPortsResult {
    DISCO_PORTS_READY = 0,
    // The following results occur only in lite cycles. They mean that a full cycle must follow, and that there is no
    // list of ports for the workers.
    DISCO_PORTS_TARGETS_CHANGED = 1,
    DISCO_PORTS_LINK_CHANGED = 2,
    DISCO_PORTS_FUNCTIONS_CHANGED = 3,
};

// Create a new object for each cycle.
class CPortInfo {
public:
    CPortInfo() = default;
    CPortInfo(const CPortInfo&) = delete;
    CPortInfo& operator=(const CPortInfo&) = delete;

    // Reads the local ports. A lite cycle updates the main list, and passes null as `newList`. A full cycle fills
    // `newList`. The function also collects the ports that workers must read. `slowList` can be null.
    DiscoPortsResult BuildDiscoPortsList(const std::shared_ptr<CHbaList>& mainList,
                                         const std::shared_ptr<CHbaList>& newList,
                                         const std::shared_ptr<CHbaList>& slowList, bool lite, uint32_t mark);
    uint32_t GetNumberOfDiscoPorts() const { return m_portsToRead ? m_portsToRead->GetCount() : 0; }
    std::shared_ptr<CHbaList> GetDiscoPortsList() const { return m_portsToRead; }  // null if there is none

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

    std::shared_ptr<CHbaList> m_portsToRead;  // the ports that workers must read
    std::shared_ptr<CHbaList> m_mainList;
    std::shared_ptr<CHbaList> m_newList;
    bool m_isLiteCycle = false;
    uint32_t m_discoveryMark = 0;
};

// Records the storage ports that the local ports found in a full cycle. The next lite cycle compares its own findings
// with these.
void RecordStoragePorts(const CHbaList& ports);
