// Where a call of the management API runs. A dispatcher names the functions of the layers and nothing else: through
// Call.h where all take the call's own arguments, and otherwise like this:
//
//     RM_STATUS RM_GetBootParamsOB(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_OB* params)
//     {
//         return dispatch(host, port, [&] { return LRM_GetBootParamsOB(port, params); },
//                         [&] { return RRM_GetBootParams(host, port, params, BOOT_TYPE_OPEN_BOOT); },
//                         [&] { return CIM_GetBootParamsOB(host, port, params); });
//     }
//
// The port's name alone decides between this host and another one: a port of this host's board map is served here
// whatever host was named. A layer that gives a fixed status is named by it (RM_STATUS in place of a function).
#pragma once

#include <chrono>
#include <type_traits>

#include "RmHost.h"
#include "rmapi/adapters/boards/BoardMap.h"

inline bool isCimHost(const HBA_NAME& host)
{
    return host.wwn[0] == HOST_CIM;
}
inline bool isLocalPort(const HBA_NAME& port)
{
    return RizGetBoardNumber(&port) != -1;
}

// Whether a caller gave a buffer and its room. A room of 0 needs no buffer; whether the answer to it tells how much is
// needed is up to the call.
inline bool isValidBuffer(const void* buffer, const uint32_t* capacity)
{
    return capacity && (buffer || !*capacity);
}

template <typename Layer>
RM_STATUS runLayer(const Layer& layer)
{
    if constexpr (std::is_invocable_v<const Layer&>)
        return layer();
    else
        return layer;
}

// Calls without a CIM branch.
template <typename Local, typename Remote>
RM_STATUS dispatch(const HBA_NAME& port, const Local& local, const Remote& remote)
{
    if (!IsDovoveHBA(&port))
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    return isLocalPort(port) ? runLayer(local) : runLayer(remote);
}

// The standard rule.
template <typename Local, typename Remote, typename Cim>
RM_STATUS dispatch(const HBA_NAME& host, const HBA_NAME& port, const Local& local, const Remote& remote, const Cim& cim)
{
    return isCimHost(host) ? runLayer(cim) : dispatch(port, local, remote);
}

// Calls that name a host and no port; byte 0 of the address tells this host.
template <typename Local, typename Remote, typename Cim>
RM_STATUS dispatchByHost(const HBA_NAME& host, const Local& local, const Remote& remote, const Cim& cim)
{
    if (isCimHost(host))
        return runLayer(cim);
    return host.wwn[0] == HOST_LOCAL ? runLayer(local) : runLayer(remote);
}

// An adapter that restarts loses its reply: these statuses say so.
bool canMeanRestart(RM_STATUS status);
constexpr int MAX_RESTART_SECONDS = 90;  // seconds
struct AdapterPolling {
    std::chrono::milliseconds first{500};  // the pause before it
    std::chrono::milliseconds interval{1000};
    const char* traceFormat = nullptr;  // TRACE_ADAPTER: the status of each
};
// Asks whether the adapter answers again; begins no question after so many seconds. The last answer; 0 when it does, and
// when its agent refuses the question.
RM_STATUS waitForAdapter(HBA_NAME host, HBA_NAME port, int maxSeconds, const AdapterPolling& polling = {});
