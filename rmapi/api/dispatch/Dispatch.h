// Most public functions have up to three implementations: LRM_… for local ports, RRM_… for remote ports, and CIM_… for
// CIM hosts. Linux does not support CIM hosts, so nearly all CIM_ functions only return RM_STATUS_ERROR_NOT_SUPPORTED.
// The functions in this file choose an implementation and call it:
//
//     RM_STATUS RM_GetBootParamsOB(HBA_NAME host, HBA_NAME port, RM_BOOT_PARAMS_OB* params)
//     {
//         return dispatchByPort(
//             host, port, [&] { return LRM_GetBootParamsOB(port, params); },
//             [&] { return RRM_GetBootParams(host, port, params, BOOT_TYPE_OPEN_BOOT); },
//             [&] { return CIM_GetBootParamsOB(host, port, params); });
//     }
//
// Pass a status code in place of an implementation that does not exist. If all implementations take the same arguments,
// use Call.h, which makes the code shorter.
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

// Checks the arguments of a function that fills a buffer of the caller. The buffer may be null if its capacity is 0.
inline bool isValidBuffer(const void* buffer, const uint32_t* capacity)
{
    return capacity && (buffer || !*capacity);
}

// Calls an implementation and returns its status. If `implementation` is a status code and not a
// function, returns this code.
template <typename Implementation>
RM_STATUS callFunctionOrReturnStatus(const Implementation& implementation)
{
    if constexpr (std::is_invocable_v<const Implementation&>)
        return implementation();
    else
        return implementation;
}

// Calls `local` if this host has the port, and otherwise `remote`. Only the port name decides, not the host address.
template <typename Local, typename Remote>
RM_STATUS dispatchByPort(const HBA_NAME& port, const Local& local, const Remote& remote)
{
    if (!IsDovoveHBA(&port))
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    return isLocalPort(port) ? callFunctionOrReturnStatus(local) : callFunctionOrReturnStatus(remote);
}

// Like the function above, but calls `cim` if `host` is the address of a CIM host.
template <typename Local, typename Remote, typename Cim>
RM_STATUS dispatchByPort(const HBA_NAME& host, const HBA_NAME& port, const Local& local, const Remote& remote,
                         const Cim& cim)
{
    return isCimHost(host) ? callFunctionOrReturnStatus(cim) : dispatchByPort(port, local, remote);
}

// Like dispatchByPort(), but chooses only by the address of the host. Use this function for requests that concern a
// whole host, and not one port.
template <typename Local, typename Remote, typename Cim>
RM_STATUS dispatchByHost(const HBA_NAME& host, const Local& local, const Remote& remote, const Cim& cim)
{
    if (isCimHost(host))
        return callFunctionOrReturnStatus(cim);
    return host.wwn[0] == HOST_LOCAL ? callFunctionOrReturnStatus(local) : callFunctionOrReturnStatus(remote);
}

// Returns true if a status can mean that the agent has received the request, but its reply was lost. Such a request may
// have been successful.
bool canMeanLostReply(RM_STATUS status);
// Waits some seconds until another thread starts the library again. Returns false if the library remains stopped. Call
// this function after a request has failed with OOB_NOT_RUNNING.
bool waitForLibraryStart();
constexpr int MAX_RESTART_SECONDS = 90;  // how long to wait for an adapter that is restarting
struct AdapterPolling {
    std::chrono::milliseconds first{500};      // the pause before the first query
    std::chrono::milliseconds interval{1000};  // the pause between two queries
    const char* traceFormat = nullptr;         // if set, the status of each query is traced with this format
};
// Sends queries to an adapter until it replies, or until its agent refuses a query. Then returns RM_STATUS_OK. Gives up
// after maxSeconds, or when the library has stopped, and returns the status of the last query, which can take 30 more
// seconds.
RM_STATUS waitForAdapter(HBA_NAME host, HBA_NAME port, int maxSeconds, const AdapterPolling& polling = {});
