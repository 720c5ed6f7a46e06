// Helpers for calls of the management API. For example, they repeat a call while a port is busy, or until the list for
// the results is large enough.
#pragma once

#include <algorithm>
#include <chrono>
#include <mutex>
#include <thread>

#include "RmAdapterInfo.h"
#include "RmAttributes.h"
#include "RmIscsi.h"
#include "RmStorage.h"
#include "common/AttributeList.h"
#include "common/Bytes.h"
#include "common/CallList.h"
#include "common/CallResults.h"
#include "common/ProcessWide.h"
#include "common/Threads.h"
#include "discovery/DiscLog.h"
#include "discovery/HbaList.h"

constexpr int CALL_TRIES = 5;
constexpr std::chrono::milliseconds CALL_PAUSE{100};
constexpr CRizTpThread* NO_WORKER = nullptr;  // pass this as the argument `worker` if the work cannot be cancelled

// Repeats `call` until mustRetry(status, triesLeft) returns false, at most `tries` times. Returns the status of the
// last call, or RM_STATUS_ERROR if the worker was already disabled.
template <typename Call, typename Repeat>
RM_STATUS callWithRetries(const CRizTpThread* worker, int tries, std::chrono::milliseconds pause, const Call& call,
                          const Repeat& mustRetry)
{
    RM_STATUS status = RM_STATUS_ERROR;
    for (; tries > 0 && isEnabled(worker); --tries) {
        status = call();
        if (!mustRetry(status, tries))
            break;
        if (tries > 1)
            std::this_thread::sleep_for(pause);
    }
    return status;
}

// If this number of successive calls to a host have timed out, the host is not called any more. A single port that does
// not reply can already cause two time-outs.
constexpr int TIMEOUTS_OF_SILENT_HOST = 3;

// Makes a call to a host, and counts in `timeouts` how many calls in succession have timed out. Any other result sets
// this number to 0.
template <typename Call>
RM_STATUS callAndCountTimeouts(int& timeouts, const Call& call)
{
    const auto start = std::chrono::steady_clock::now();
    const RM_STATUS status = call();
    const bool isTimeout = status == RM_STATUS_ERROR_OOB_TIMEOUT || mayBeTimeout(status, start);
    timeouts = isTimeout ? timeouts + 1 : 0;
    return status;
}

using NodeList = CallList<RM_NodeInfo, RM_NodeInfoEntry>;

// A mutex for lockIfLocal(). A forked child gets a new mutex, because another thread of the parent may have locked the
// old mutex during the fork.
using LocalPortsLock = ProcessWide<std::mutex, AfterFork::Recreate>;

// Locks the mutex if the port is local. So local ports are read one after the other, and remote ports in parallel.
inline std::unique_lock<std::mutex> lockIfLocal(const CHbaEntry& port, LocalPortsLock& mutex)
{
    return port.IsLocalPort() ? std::unique_lock(mutex.get()) : std::unique_lock<std::mutex>();
}

// The subjects of log lines about a port (see DiscLogBit). `errors` is for failures, and `notes` for all other lines.
struct PortLogBits {
    explicit PortLogBits(bool inBand)
        : notes(inBand ? DISC_LOG_IN_BAND : DISC_LOG_OOB), errors(inBand ? DISC_LOG_PORT_ERRORS : DISC_LOG_OOB_ERRORS)
    {
    }
    const uint32_t notes, errors;
};

// Returns the link status in the form that CHbaEntry::GetLinkStatus() describes. Byte 1 is set only for functions of
// converged adapters.
inline uint32_t parseLinkStatus(const AttributeValues& attributes, uint32_t functionFlags)
{
    const uint32_t state = uint8_t(attributes.number(PortState));
    return functionFlags & FUNCTION_CNA ? state | uint8_t(attributes.number(PhysicalPortState)) << 8 : state;
}

inline RM_STATUS readISCSINames(const HBA_NAME& host, const HBA_NAME& port, CDiscISCSINames& names)
{
    _RM_ISCSI_INITIATOR_PROPERTIES initiator{};
    _RM_ISCSI_DEFAULT_LOGIN_OPTIONS options{};
    const RM_STATUS status = RM_iSCSI_GetInitiatorProperties(host, port, &initiator, &options);
    if (status == RM_STATUS_OK)
        names.SetNames(initiator.InitiatoriScsiName, initiator.DefaultiScsiName, initiator.InitiatorAlias);
    return status;
}

// The WWPNs of all ports of a remote host
using PortWwnList = CallList<RM_NodeAddrList, HBA_NAME>;
constexpr uint32_t INITIAL_PORT_CAPACITY = 256;

inline RM_STATUS listPorts(const HBA_NAME& host, PortWwnList& ports)
{
    const auto requestList = [&](RM_NodeAddrList* list) { return RM_GetAllNodeAddr(host, list); };
    return ports.Fill(NO_WORKER, requestList);
}
