// A call whose layers all take its own arguments. Its dispatcher is one line:
//
//     return Call(host, port, lldp).traced().needs(lldp).run(LRM_CNA_GetLldp, RRM_CNA_GetLldp, CIM_CNA_GetLldp);
//
// The first check that fails gives the status, and no layer runs.
#pragma once

#include <tuple>

#include "common/Log.h"
#include "rmapi/api/dispatch/Dispatch.h"

template <typename... Arguments>
class Call {
public:
    Call(HBA_NAME host, HBA_NAME port, Arguments... arguments) : m_host(host), m_port(port), m_arguments(arguments...)
    {
    }

    Call& traceEntry(const char* name = __builtin_FUNCTION())
    {
        trace(TRACE_ENTRY, "%s:", name);
        return *this;
    }
    Call& require(bool condition, RM_STATUS failureStatus)
    {
        if (m_checkStatus == RM_STATUS_OK && !condition)
            m_checkStatus = failureStatus;
        return *this;
    }
    Call& requireNonNull(const auto*... records) { return require((records && ...), RM_STATUS_ERROR_NULL_BUFFER); }

    // As dispatch(): without a CIM branch, and with one. A layer is a function or a fixed status.
    RM_STATUS run(auto local, auto remote) const
    {
        return m_checkStatus ? m_checkStatus : dispatch(m_port, bindArguments(local, m_port), bindArguments(remote, m_host, m_port));
    }
    RM_STATUS run(auto local, auto remote, auto cim) const
    {
        return !m_checkStatus && isCimHost(m_host) ? runLayer(bindArguments(cim, m_host, m_port)) : run(local, remote);
    }
    // The port is looked for here only when no other host was named.
    RM_STATUS runByHost(auto local, auto remote, auto cim) const
    {
        if (m_checkStatus)
            return m_checkStatus;
        return dispatchByHost(
            m_host, [&] { return run(local, remote); }, bindArguments(remote, m_host, m_port), bindArguments(cim, m_host, m_port));
    }

private:
    template <typename Layer>
    auto bindArguments(Layer layer, auto... names) const
    {
        if constexpr (std::is_convertible_v<Layer, RM_STATUS> && !std::is_class_v<Layer>)
            return RM_STATUS(layer);
        else
            return
                [=, this] { return std::apply([&](auto... each) { return layer(names..., each...); }, m_arguments); };
    }

    const HBA_NAME m_host;
    const HBA_NAME m_port;
    const std::tuple<Arguments...> m_arguments;
    RM_STATUS m_checkStatus = RM_STATUS_OK;
};
