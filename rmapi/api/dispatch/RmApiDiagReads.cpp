// What is read of a port without a test, and its beacon: where the calls run.
#include "RmAttributes.h"
#include "RmDiag.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiDiagReads.h"

constexpr RM_STATUS NOT_OFFERED = RM_STATUS_ERROR_NOT_SUPPORTED;

RM_STATUS RM_DiagReadPCIRegisters(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS* registers)
{
    if (!registers)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        host, port, [&] { return LRM_DiagReadPCIRegisters(port, registers); },
        [&] { return RRM_DiagReadPCIRegisters(host, port, registers); }, NOT_OFFERED);
}

RM_STATUS RM_DiagReadPCIRegistersV2(HBA_NAME host, HBA_NAME port, RM_PCI_REGISTERS_V2* registers)
{
    if (!registers)
        return RM_STATUS_ERROR_NULL_BUFFER;
    *registers = {};
    return dispatch(
        host, port, [&] { return LRM_DiagReadPCIRegistersV2(port, registers); },
        [&] { return RRM_DiagReadPCIRegistersV2(host, port, registers); },
        [&] { return CIM_DiagReadPCIRegistersV2(host, port, registers); });
}

RM_STATUS RM_DiagGetLoadListParams(HBA_NAME host, HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list)
{
    if (!list)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        host, port, [&] { return LRM_DiagGetLoadListParams(port, list); },
        [&] { return RRM_DiagGetLoadListParams(host, port, list); },
        [&] { return CIM_DiagGetLoadListParams(host, port, list); });
}

RM_STATUS RM_DiagGetWakeupParams(HBA_NAME host, HBA_NAME port, RM_WAKEUP_PARAMS* params)
{
    if (!params)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        port, [&] { return LRM_DiagGetWakeupParams(port, params); },
        [&] { return RRM_DiagGetWakeupParams(host, port, params); });
}

RM_STATUS RM_DiagGetLoopMap(HBA_NAME host, HBA_NAME port, _RM_LOOPMAP* map)
{
    if (!map)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        host, port, [&] { return LRM_DiagGetLoopMap(port, map); }, [&] { return RRM_DiagGetLoopMap(host, port, map); },
        NOT_OFFERED);
}

RM_STATUS RM_DiagBeacon(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state)
{
    return dispatch(
        host, port, [&] { return LRM_DiagBeacon(port, state); }, [&] { return RRM_DiagBeacon(host, port, state); },
        [&] { return CIM_DiagSetBeaconState(host, port, state); });
}

RM_STATUS RM_DiagBeaconV2(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds)
{
    uint32_t hasDuration = 0;
    if (RM_GetHBAFeature(host, port, FEATURE_IS_SLI4_FC_ADAPTER, &hasDuration) == RM_STATUS_OK && hasDuration != 1)
        return RM_STATUS_ERROR_HW_NOT_SUPPORTED;
    return dispatch(
        host, port, [&] { return LRM_DiagBeaconV2(port, state, seconds); },
        [&] { return RRM_DiagBeaconV2(host, port, state, seconds); },
        [&] { return CIM_DiagSetBeaconStateV2(host, port, state, seconds); });
}

RM_STATUS RM_DiagBeaconState(HBA_NAME host, HBA_NAME port, RM_BEACON_STATE* state)
{
    if (!state)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        host, port, [&] { return LRM_DiagBeaconState(port, state); },
        [&] { return RRM_DiagBeaconState(host, port, state); },
        [&] { return CIM_DiagGetBeaconState(host, port, state); });
}
