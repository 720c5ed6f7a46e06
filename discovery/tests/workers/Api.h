// Stands in for the management API: one port, and the host that it is in, which answer as their test wants.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <variant>
#include <vector>

#include "RmAdapterInfo.h"
#include "RmIscsi.h"
#include "RmStorage.h"

struct Api {
    using Value = std::variant<uint32_t, std::string, HBA_NAME>;

    // Statuses of a call ("GetDriverType") in their order; the last one stays. Without any the call succeeds, or
    // answers that its list has too little room.
    std::map<std::string, std::vector<RM_STATUS>> callStatuses;
    std::function<void()> duringCall;    // runs within each call
    std::vector<std::string> calls;  // their names
    std::vector<uint32_t> capacities;     // of the lists that were given

    std::map<uint16_t, Value> attributes;  // for discovery
    std::map<uint16_t, Value> adapterAttributes;
    uint32_t driverType = 4;
    std::vector<RM_NodeInfoEntry> nodes;
    std::vector<_RM_ISCSI_TARGET> iscsiTargets;
    std::vector<RM_VPORT_ENTRY> vports;
    std::vector<RM_FcpScsiEntry> vportTargets;
    std::vector<HBA_NAME> virtualFunctions;
    uint32_t missingEntries = 0;        // entries that lists announce and do not hold
    bool isTooSmallReported = true;  // else a list with too little room is filled without a word

    std::vector<HBA_NAME> ports;  // of the host; all answer like the one
    bool arePortsLocal = false;
    // Has the first say for each of several hosts, by the last byte of their addresses. They are asked side by side.
    std::function<RM_STATUS(uint8_t host)> host;
    std::map<uint16_t, Value> portAttributes;
    std::map<uint16_t, Value> serverAttributes;

    // Ports of this host, by their board numbers.
    struct LocalPort {
        HBA_info_v4 info;
        uint16_t link = 2;
        uint8_t overheated = 0;
    };
    std::map<uint32_t, LocalPort> localPorts;
    uint32_t emptyBoards = 0;  // are counted, too

    int countCalls(const std::string& call) const { return int(std::count(calls.begin(), calls.end(), call)); }
};
extern Api api;
