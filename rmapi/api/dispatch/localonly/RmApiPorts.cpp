// Various public functions that work only for local ports.
#include "RmAdapterInfo.h"
#include "RmChip.h"
#include "RmCna.h"
#include "RmDiag.h"
#include "RmMultipath.h"
#include "RmParams.h"
#include "RmServices.h"
#include "rmapi/api/dispatch/Call.h"

// ---- Information about a port

RM_STATUS RM_GetBoardNumber(HBA_NAME host, HBA_NAME port, uint32_t* board)
{
    return Call(host, port, board).runLocalOrRemote(LRM_GetBoardNumber, NOT_SUPPORTED_FOR_REMOTE_PORTS);
}

// Reads which type of flash chip an adapter has.
RM_STATUS RM_GetFlashPart(HBA_NAME host, HBA_NAME port, int32_t* id)
{
    return Call(host, port, id).runLocalOrRemote(LRM_GetFlashPart, NOT_SUPPORTED_FOR_REMOTE_PORTS);
}

// Reads the state of a local port. `block` receives it as the attribute PortState. `host` must be the address of the
// local host.
RM_STATUS RM_GetPortState(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, int32_t size)
{
    return Call(host, port, block, size)
        .require(block, RM_STATUS_ERROR_INVALID_ARG)
        .runByHost(LRM_GetPortState, NOT_SUPPORTED_FOR_REMOTE_PORTS, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

// ---- Services

// Not supported: erases nothing. LRM_EraseAdapterConfig() always returns a failure.
RM_STATUS RM_EraseAdapterConfig(HBA_NAME host, HBA_NAME port, int32_t kind, uint32_t unused)
{
    return Call(host, port, kind, unused)
        .runLocalRemoteOrCim(LRM_EraseAdapterConfig, REFUSED_FOR_REMOTE_PORTS, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

// Prints internal data of an adapter for technical support.
RM_STATUS RM_SecretCommand(HBA_NAME host, HBA_NAME port, uint32_t command, uint32_t kind, uint32_t id, uint32_t count)
{
    return Call(host, port, command, kind, id, count)
        .runLocalOrRemote(LRM_SecretCommand, NOT_SUPPORTED_FOR_REMOTE_PORTS);
}

RM_STATUS RM_GetPCIConfigInfo(HBA_NAME host, HBA_NAME port, void* buffer, int32_t size, int32_t offset, int32_t count)
{
    return Call(host, port, buffer, size, offset, count)
        .runLocalRemoteOrCim(LRM_GetPCIConfigInfo, NOT_SUPPORTED_FOR_REMOTE_PORTS, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

// Not supported: LRM_GetQFPAPriorityList() always returns RM_STATUS_ERROR_NOT_SUPPORTED.
RM_STATUS RM_GetQFPAPriorityList(HBA_NAME host, HBA_NAME port, void* list)
{
    return Call(host, port, list)
        .runLocalRemoteOrCim(LRM_GetQFPAPriorityList, NOT_SUPPORTED_FOR_REMOTE_PORTS, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_GetVMIDMapping(HBA_NAME host, HBA_NAME port, void* mapping)
{
    return Call(host, port, mapping)
        .runLocalRemoteOrCim(LRM_GetVMIDMapping, NOT_SUPPORTED_FOR_REMOTE_PORTS, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_UpdateVMIDMapping(HBA_NAME host, HBA_NAME port, void* mapping)
{
    return Call(host, port, mapping)
        .runLocalRemoteOrCim(LRM_UpdateVMIDMapping, NOT_SUPPORTED_FOR_REMOTE_PORTS, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

// Runs a command of a converged adapter's firmware, which writes its output to a file.
RM_STATUS RM_RunFwCli(HBA_NAME host, HBA_NAME port, const char* command, const char* outputFile)
{
    return Call(host, port, command, outputFile)
        .runLocalRemoteOrCim(LRM_RunFwCli, NOT_SUPPORTED_FOR_REMOTE_PORTS, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

// ---- Tests

RM_STATUS RM_DiagLoopBackTestV4(HBA_NAME host, HBA_NAME port, RM_LOOPBACK_PARAMS* params)
{
    if (!params || !params->handle || !params->NumCycles)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (params->Infinite)
        params->NumCycles = RM_DIAG_UNTIL_CANCELED;
    return Call(host, port, params).runLocalOrRemote(LRM_DiagLoopBackTestV4, NOT_SUPPORTED_FOR_REMOTE_PORTS);
}

// Reads the port counters that a loopback test has saved.
RM_STATUS RM_GetDiagLBPortStats(HBA_NAME host, HBA_NAME port, uint32_t handle, uint32_t* block, uint32_t* size)
{
    if (!block || !size)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, handle, block, size)
        .runLocalOrRemote(LRM_GetDiagLBPortStats, NOT_SUPPORTED_FOR_REMOTE_PORTS);
}

// In spite of its name, this function is not a test: it runs a command of the maintenance console for converged
// adapters. `t1` to `t6` are the arguments of the command.
RM_STATUS RM_MalTest(HBA_NAME, HBA_NAME port, uint32_t command, const char* t1, const char* t2, const char* t3,
                     const char* t4, const char* t5, const char* t6)
{
    return LRM_MalTest(port, command, t1, t2, t3, t4, t5, t6);
}

// Runs a command of the maintenance console for Direzov adapters. `t1` to `t5` are the arguments of the command.
RM_STATUS RM_DirezovTest(HBA_NAME, HBA_NAME port, uint32_t command, const char* t1, const char* t2, const char* t3,
                         const char* t4, const char* t5, void* unused)
{
    if (!IsDovoveHBA(&port))
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    return LRM_DirezovTest(port, command, t1, t2, t3, t4, t5, unused);
}

// ---- Not supported on any host

RM_STATUS RM_mplCommitRouteToNonvolatileStorage(HBA_NAME, HBA_NAME port, const _RM_MPL_DEVICE_ID*)
{
    // dispatchByPort() also checks the name of the port, and can return RM_STATUS_ERROR_NOT_DOVOVE_PORT.
    return dispatchByPort(port, NOT_SUPPORTED_FOR_LOCAL_PORTS, NOT_SUPPORTED_FOR_REMOTE_PORTS);
}

RM_STATUS RM_mplRemoveRouteFromNonvolatileStorage(HBA_NAME, HBA_NAME port, const _RM_MPL_DEVICE_ID*)
{
    // dispatchByPort() also checks the name of the port, and can return RM_STATUS_ERROR_NOT_DOVOVE_PORT.
    return dispatchByPort(port, NOT_SUPPORTED_FOR_LOCAL_PORTS, NOT_SUPPORTED_FOR_REMOTE_PORTS);
}
