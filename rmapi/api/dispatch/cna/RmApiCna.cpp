// The public functions for event logs, ports and virtual functions of converged adapters. Each function calls its
// implementation for local ports, for remote ports or for CIM hosts (see Dispatch.h).
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiVirtualPorts.h"
#include "rmapi/remote/requests/cna/EventLogRequests.h"
#include "rmapi/remote/requests/cna/NicRequests.h"

// ---- Event log

RM_STATUS RM_CNA_GetEventLog(HBA_NAME host, HBA_NAME port, _RM_CNA_EVENT_LOG* log)
{
    return Call(host, port, log)
        .traceFunctionName()
        .requireNonNull(log)
        .runLocalOrRemote(LRM_CNA_GetEventLog, RRM_CNA_GetEventLog);
}

RM_STATUS RM_CNA_ClearEventLog(HBA_NAME host, HBA_NAME port)
{
    return Call(host, port).traceFunctionName().runLocalOrRemote(LRM_CNA_ClearEventLog, RRM_CNA_ClearEventLog);
}

// ---- Ports

RM_STATUS RM_SetPhyPortSpeedSettings(HBA_NAME host, HBA_NAME port, const char* speed, RM_PHY_SPEED_MODE mode,
                                     int32_t cableLength)
{
    return Call(host, port, speed, mode, cableLength)
        .require(mode != 0, RM_STATUS_ERROR_INVALID_ARG)
        .runLocalRemoteOrCim(LRM_SetPhyPortSpeedSettings, RRM_SetPhyPortSpeedSettings, CIM_SetPhyPortSpeedSettings);
}

RM_STATUS RM_ListAllDeadNicPorts(HBA_NAME host, RM_DEAD_NIC_PORT* ports, uint32_t* count)
{
    // There is no such request to a remote host. So list the ports of this host, unless `host` is a CIM host.
    return isCimHost(host) ? CIM_ListDeadNicPorts(host, ports, count) : RM_ListDeadNicPorts(ports, count);
}

RM_STATUS RM_GetComstarPortStatistics(HBA_NAME host, HBA_NAME port, RM_ComstarPortStats* statistics)
{
    return Call(host, port, statistics)
        .require(!isCimHost(host), RM_STATUS_ERROR_NOT_SUPPORTED)
        .require(statistics, RM_STATUS_ERROR_INVALID_ARG)
        .runLocalOrRemote(LRM_GetComstarPortStatistics, RRM_GetComstarPortStatistics);
}

// ---- Virtual functions

// Lists the virtual functions of a NIC port. If `host` is a remote host, sends the request to that host, even if the
// port is local.
RM_STATUS RM_GetVirtualFunctionList(HBA_NAME host, HBA_NAME port, RM_VF_LIST* list)
{
    return Call(host, port, list)
        .require(list, RM_STATUS_ERROR_INVALID_ARG)
        .runByHost(LRM_GetVirtualFunctionList, RRM_GetVirtualFunctionList, CIM_GetVirtualFunctionList);
}

// Reads the properties of a virtual function, which `address` identifies (see RM_GetVirtualFunctionList()). A remote
// host receives the request even if the port is local.
RM_STATUS RM_GetVirtualFunctionProperties(HBA_NAME host, HBA_NAME port, HBA_NAME address, RM_VF_PROPERTIES* properties)
{
    return Call(host, port, address, properties)
        .require(properties, RM_STATUS_ERROR_INVALID_ARG)
        .runByHost(LRM_GetVirtualFunctionProperties, RRM_GetVirtualFunctionProperties,
                   CIM_GetVirtualFunctionProperties);
}
