// Replaces the management API in the tests of this folder. It simulates one port and its host. A test sets their data
// and the results of calls.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <variant>
#include <vector>

#include "HbaApi.h"
#include "RmAdapterInfo.h"
#include "RmIscsi.h"
#include "RmParams.h"
#include "RmStorage.h"

// Short names of status codes, for tables
constexpr RM_STATUS OK = RM_STATUS_OK;
constexpr RM_STATUS FAILED = RM_STATUS_ERROR;
constexpr RM_STATUS NOT_SUPPORTED = RM_STATUS_ERROR_NOT_SUPPORTED;
constexpr RM_STATUS INVALID = RM_STATUS_ERROR_INVALID_ARG;
constexpr RM_STATUS BUSY = RM_STATUS_ERROR_HBA_BUSY;
constexpr RM_STATUS TOO_SMALL = RM_STATUS_ERROR_BUFFER_TOO_SMALL;
constexpr RM_STATUS OVERHEATED = RM_STATUS_ERROR_HBA_OVERHEAT;
constexpr RM_STATUS NO_SUCH_FEATURE = RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
constexpr RM_STATUS UNAVAILABLE = RM_STATUS_ERROR_LINK_UNAVAILABLE;
constexpr RM_STATUS TIMEOUT = RM_STATUS_ERROR_OOB_TIMEOUT;
constexpr RM_STATUS NOT_RESPONDING = RM_STATUS_ERROR_HOST_NOT_RESPONDING;

// Returns the names of the status codes, for the messages of failed tests.
std::string formatStatuses(const std::vector<RM_STATUS>& statuses);

struct Api {
    using Value = std::variant<uint32_t, std::string, HBA_NAME>;

    // The results of successive calls of a function, by its name without "RM_", such as "GetDriverType". The last
    // result is repeated. Functions that are not in this map succeed, or return RM_STATUS_ERROR_MORE_DATA if their list
    // is too small.
    std::map<std::string, std::vector<RM_STATUS>> callStatuses;
    std::function<void()> duringCall;  // called during each call of the API
    std::vector<std::string> calls;    // the names of all calls, in their order
    std::vector<uint32_t> capacities;  // the capacities of the lists that the calls received

    std::map<uint16_t, Value> attributes;  // the result of RM_GetDiscoveryAttributes()
    std::map<uint16_t, Value> adapterAttributes;
    uint32_t driverType = LINUX_UP_TO_7;
    std::vector<RM_NodeInfoEntry> nodes;
    std::vector<_RM_ISCSI_TARGET> iscsiTargets;
    std::vector<RM_VPORT_ENTRY> vports;
    std::vector<RM_FcpScsiEntry> vportTargets;
    std::vector<HBA_NAME> virtualFunctions;
    uint32_t surplusCount = 0;  // lists announce this many entries more than they contain
    // If false, a call with a list that is too small succeeds, and returns only the entries that fit.
    bool isTooSmallReported = true;

    std::vector<HBA_NAME> ports;  // the ports of the host; all of them have the same data
    bool arePortsLocal = false;
    // For tests with several hosts: returns the status of listing the ports of a host. `host` is the last byte of its
    // address. Workers call this function in parallel.
    std::function<RM_STATUS(uint8_t host)> getHostStatus;
    std::map<uint16_t, Value> portAttributes;
    std::map<uint16_t, Value> serverAttributes;

    // Local ports, by their board numbers
    struct LocalPort {
        HBA_info_v4 info;
        uint16_t link = HBA_PORTSTATE_ONLINE;
        uint8_t overheated = 0;
    };
    std::map<uint32_t, LocalPort> localPorts;
    uint32_t emptyBoards = 0;  // boards without a port, which the API counts as well

    int countCalls(const std::string& call) const { return int(std::count(calls.begin(), calls.end(), call)); }
};
extern Api api;
