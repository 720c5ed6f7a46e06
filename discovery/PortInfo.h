// The adapter ports of this host: each cycle begins with them.
#pragma once

#include <memory>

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
    CPortInfo();
    ~CPortInfo();
    CPortInfo(const CPortInfo&) = delete;
    CPortInfo& operator=(const CPortInfo&) = delete;

    // Brings the local ports into the main list (a lite cycle) or the new list (a full one), and collects the ports
    // that workers have to read. A lite cycle has no new list; the slow list may be null.
    DiscoPortsResult BuildDiscoPortsList(const std::shared_ptr<CHbaList>& mainList,
                                         const std::shared_ptr<CHbaList>& newList,
                                         const std::shared_ptr<CHbaList>& slowList, bool lite, uint32_t mark);
    uint32_t GetNumberOfDiscoPorts() const;
    std::shared_ptr<CHbaList> GetDiscoPortsList() const;  // null when there is none
};
