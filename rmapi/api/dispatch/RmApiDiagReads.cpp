// The public functions for registers, flash parameters and the beacon of a port. Each function calls its implementation
// for local ports, for remote ports or for CIM hosts (see Dispatch.h).
#include "RmAttributes.h"
#include "RmDiag.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiDiagReads.h"

RM_STATUS RM_DiagReadPCIRegisters(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS* registers)
{
    if (!registers)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, registers)
        .runLocalRemoteOrCim(LRM_DiagReadPCIRegisters, RRM_DiagReadPCIRegisters, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_DiagReadPCIRegistersV2(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS_V2* registers)
{
    if (!registers)
        return RM_STATUS_ERROR_NULL_BUFFER;
    *registers = {};
    return Call(host, port, registers)
        .runLocalRemoteOrCim(LRM_DiagReadPCIRegistersV2, RRM_DiagReadPCIRegistersV2, CIM_DiagReadPCIRegistersV2);
}

// Lists the programs in the flash of an SLI-3 adapter.
RM_STATUS RM_DiagGetLoadListParams(HBA_NAME host, HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list)
{
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, list)
        .runLocalRemoteOrCim(LRM_DiagGetLoadListParams, RRM_DiagGetLoadListParams, CIM_DiagGetLoadListParams);
}

// Reads which programs an SLI-3 adapter loads when it starts.
RM_STATUS RM_DiagGetWakeupParams(HBA_NAME host, HBA_NAME port, RM_WAKEUP_PARAMS* params)
{
    if (!params)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, params).runLocalOrRemote(LRM_DiagGetWakeupParams, RRM_DiagGetWakeupParams);
}

RM_STATUS RM_DiagGetLoopMap(HBA_NAME host, HBA_NAME port, _RM_LOOPMAP* map)
{
    if (!map)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, map)
        .runLocalRemoteOrCim(LRM_DiagGetLoopMap, RRM_DiagGetLoopMap, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_DiagBeacon(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state)
{
    return Call(host, port, state).runLocalRemoteOrCim(LRM_DiagBeacon, RRM_DiagBeacon, CIM_DiagSetBeaconState);
}

// Like RM_DiagBeacon(), but a beacon that is switched on can also go out by itself after some seconds.
RM_STATUS RM_DiagBeaconV2(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds)
{
    uint32_t isSli4Adapter = 0;
    const RM_STATUS status = RM_GetHBAFeature(host, port, FEATURE_IS_SLI4_FC_ADAPTER, &isSli4Adapter);
    // Only SLI-4 adapters can switch the beacon off after a given time. If the feature could not be read, try the call
    // nevertheless, because older agents cannot report features.
    if (status == RM_STATUS_OK && isSli4Adapter != 1)
        return RM_STATUS_ERROR_HW_NOT_SUPPORTED;
    return Call(host, port, state, seconds)
        .runLocalRemoteOrCim(LRM_DiagBeaconV2, RRM_DiagBeaconV2, CIM_DiagSetBeaconStateV2);
}

RM_STATUS RM_DiagBeaconState(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE* state)
{
    if (!state)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, state)
        .runLocalRemoteOrCim(LRM_DiagBeaconState, RRM_DiagBeaconState, CIM_DiagGetBeaconState);
}
