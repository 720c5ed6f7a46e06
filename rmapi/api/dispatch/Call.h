// Chooses the implementation of a public function (see Dispatch.h). All implementations must take the same arguments:
//
//     return Call(host, port, lldp)
//         .requireNonNull(lldp)
//         .runLocalRemoteOrCim(LRM_CNA_GetLldp, RRM_CNA_GetLldp, CIM_CNA_GetLldp);
//
// require() and requireNonNull() define conditions. If a condition is false, the call returns its status code, and runs
// no implementation.
#pragma once

#include <tuple>

#include "common/Log.h"
#include "rmapi/api/dispatch/Dispatch.h"

// Pass one of these codes in place of an implementation that does not exist.
constexpr RM_STATUS NOT_SUPPORTED_FOR_LOCAL_PORTS = RM_STATUS_ERROR_NOT_SUPPORTED;
constexpr RM_STATUS NOT_SUPPORTED_FOR_REMOTE_PORTS = RM_STATUS_ERROR_NOT_SUPPORTED;
constexpr RM_STATUS NOT_SUPPORTED_FOR_CIM_HOSTS = RM_STATUS_ERROR_NOT_SUPPORTED;
constexpr RM_STATUS REFUSED_FOR_REMOTE_PORTS = RM_STATUS_ERROR_LOCAL_ONLY;

template <typename... Arguments>
class Call {
public:
    Call(HBA_NAME host, HBA_NAME port, Arguments... arguments) : m_host(host), m_port(port), m_arguments(arguments...)
    {
    }

    Call& traceFunctionName(const char* functionName = __builtin_FUNCTION())
    {
        trace(TRACE_ENTRY, "%s:", functionName);
        return *this;
    }
    Call& require(bool condition, RM_STATUS failureStatus)
    {
        if (m_checkStatus == RM_STATUS_OK && !condition)
            m_checkStatus = failureStatus;
        return *this;
    }
    Call& requireNonNull(const auto*... pointers) { return require((pointers && ...), RM_STATUS_ERROR_NULL_BUFFER); }

    // Calls `local` if the port belongs to this host, and otherwise `remote`. The host address does not matter. An
    // argument can also be a status code, which is then returned.
    RM_STATUS runLocalOrRemote(auto local, auto remote) const
    {
        if (m_checkStatus != RM_STATUS_OK)
            return m_checkStatus;
        return dispatchByPort(m_port, bindArguments(local, m_port), bindArguments(remote, m_host, m_port));
    }
    // Like runLocalOrRemote(), but calls `cim` if the host is a CIM host.
    RM_STATUS runLocalRemoteOrCim(auto local, auto remote, auto cim) const
    {
        const bool runsOnCimHost = m_checkStatus == RM_STATUS_OK && isCimHost(m_host);
        return runsOnCimHost ? callFunctionOrReturnStatus(bindArguments(cim, m_host, m_port))
                             : runLocalOrRemote(local, remote);
    }
    // Like runLocalRemoteOrCim(), but always calls `remote` for the address of a remote host, even if the port is
    // local.
    RM_STATUS runByHost(auto local, auto remote, auto cim) const
    {
        if (m_checkStatus != RM_STATUS_OK)
            return m_checkStatus;
        return dispatchByHost(
            m_host, [&] { return runLocalOrRemote(local, remote); }, bindArguments(remote, m_host, m_port),
            bindArguments(cim, m_host, m_port));
    }

private:
    // Returns a function without parameters, which calls the implementation with all arguments. If `implementation` is
    // a status code and not an implementation, returns this code.
    template <typename Implementation>
    auto bindArguments(Implementation implementation, auto... hostAndPort) const
    {
        if constexpr (std::is_convertible_v<Implementation, RM_STATUS> && !std::is_class_v<Implementation>)
            return RM_STATUS(implementation);
        else
            return [=, this] {
                return std::apply([&](auto... arguments) { return implementation(hostAndPort..., arguments...); },
                                  m_arguments);
            };
    }

    const HBA_NAME m_host;
    const HBA_NAME m_port;
    const std::tuple<Arguments...> m_arguments;
    // The failure status of the first require() or requireNonNull() whose condition was false.
    RM_STATUS m_checkStatus = RM_STATUS_OK;
};
