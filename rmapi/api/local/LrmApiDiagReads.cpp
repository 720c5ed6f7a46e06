// What is read of the ports of this host without a test, and their beacons.
#include "RmDiag.h"
#include "RmPortControl.h"
#include "common/Log.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/diag/Diagnostics.h"
#include "rmapi/diag/PciRegisterVersions.h"

constexpr RM_STATUS MISSING = RM_STATUS_ERROR_INVALID_ARG;

RM_STATUS LRM_DiagReadPCIRegisters(HBA_NAME port, RM_PCI_REGISTERS* registers)
{
    return registers ? _IntDiagReadPCIRegisters(port, 0, registers, sizeof *registers) : MISSING;
}

RM_STATUS LRM_DiagReadPCIRegistersV2(HBA_NAME port, RM_PCI_REGISTERS_V2* registers)
{
    constexpr uint32_t CONVENTIONAL_ONLY = 2;  // as a value of the capability
    if (!registers)
        return RM_STATUS_ERROR_NULL_BUFFER;
    const int bus = IsPCIExpressUsingHbaName(port);
    if (bus == BUS_UNKNOWN)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    uint32_t offered = 0;
    const bool isConventional =
        _IntGetHBAFeature(port, FEATURE_PCIREGS, &offered) == RM_STATUS_OK && offered == CONVENTIONAL_ONLY;
    registers->expressKind = isConventional ? 0 : bus;
    return readOlderRegistersOnFailure(
        _IntDiagReadPCIRegistersV2(port, 0, registers->words, getRegistersSize(registers->expressKind)), registers,
        [&] { return hasFeature(port, FEATURE_CNA_NIC_OR_ISCSI); },
        [&](RM_PCI_REGISTERS* older) { return LRM_DiagReadPCIRegisters(port, older); });
}

RM_STATUS LRM_DiagGetLoadListParams(HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list)
{
    return list ? _IntDiagGetLoadListParams(port, list) : MISSING;
}

RM_STATUS LRM_DiagGetWakeupParams(HBA_NAME port, RM_WAKEUP_PARAMS* params)
{
    return params ? _IntDiagGetWakeupParams(port, params) : MISSING;
}

RM_STATUS LRM_DiagGetLoopMap(HBA_NAME port, _RM_LOOPMAP* map)
{
    return map ? _IntDiagGetLoopMap(port, map) : MISSING;
}

RM_STATUS LRM_DiagBeacon(HBA_NAME port, RM_BEACON_STATE state)
{
    return _IntDiagBeacon(port, state, 0);
}

RM_STATUS LRM_DiagBeaconV2(HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds)
{
    LogMessage2(LogFp, "LRM_DiagBeaconV2 : Duration %us", seconds);
    return _IntDiagBeacon(port, state, seconds);
}

RM_STATUS LRM_DiagBeaconState(HBA_NAME port, RM_BEACON_STATE* state)
{
    return state ? _IntDiagBeaconState(port, state) : MISSING;
}

// ---- An enclosure at the other end of the cable

static bool isUsable(HBA_STATUS status)
{
    return status == HBA_STATUS_OK || status == HBA_STATUS_ERROR_STALE_DATA;
}

static bool readOwnPort(const HBA_NAME& port, HBA_HANDLE handle, HBA_PORTATTRIBUTES& attributes)
{
    trace(TRACE_SEMAPHORE, "RM_GetAdapterFiSpySwitch.1: calling acquireHbaSemaphoreByBoardNumber: ");
    const AdapterLock lock(RizGetBoardNumber(&port));
    if (!lock)
        return false;
    const HBA_STATUS status =
        readWithRefresh(handle, [&] { return HBA_GetAdapterPortAttributes(handle, 0, &attributes); });
    trace(TRACE_SEMAPHORE, "RM_GetAdapterFiSpySwitch.1: calling releaseHbaSemaphore: ");
    return isUsable(status);
}

RM_STATUS RM_GetAdapterFiSpySwitch(HBA_NAME port, HBA_NAME* found)
{
    constexpr RM_STATUS IS_NOT = 0, IS_ONE = 1;
    if (!found)
        return MISSING;
    const LocalAdapterHandle adapter(port);
    HBA_PORTATTRIBUTES own{};
    if (!adapter || !readOwnPort(port, adapter.handle(), own) || toHbaName(own.FabricName) != HBA_NAME{} ||
        own.PortState != HBA_PORTSTATE_ONLINE)
        return RM_STATUS_ERROR;

    for (uint32_t i = 0; i < own.NumberofDiscoveredPorts; ++i) {
        HBA_PORTATTRIBUTES remote{};
        if (!isUsable(readWithRefresh(
                adapter.handle(), [&] { return HBA_GetDiscoveredPortAttributes(adapter.handle(), 0, i, &remote); })))
            break;
        const RM_STATUS answer = RM_IsSesProcess();
        if (answer == IS_ONE) {
            *found = toHbaName(remote.PortWWN);
            return RM_STATUS_OK;
        }
        if (answer != IS_NOT)
            break;
    }
    return RM_STATUS_ERROR;
}
