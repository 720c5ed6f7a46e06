// Functions that read registers and other diagnostic data of local ports, and that switch their beacons.
#include "RmDiag.h"
#include "RmPortControl.h"
#include "common/Log.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/diag/Diagnostics.h"
#include "rmapi/diag/PciRegisterVersions.h"

constexpr uint32_t FIRST_REGISTER = 0;  // the offset of the first register that is read

RM_STATUS LRM_DiagReadPCIRegisters(HBA_NAME port, RM_PCI_REGISTERS* registers)
{
    return registers ? _IntDiagReadPCIRegisters(port, FIRST_REGISTER, registers, sizeof *registers)
                     : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagReadPCIRegistersV2(HBA_NAME port, RM_PCI_REGISTERS_V2* registers)
{
    constexpr uint32_t CONVENTIONAL_ONLY = 2;  // a value of FEATURE_PCIREGS
    if (!registers)
        return RM_STATUS_ERROR_NULL_BUFFER;
    // In spite of its name, this function returns a BusKind. This number also says which registers the adapter has.
    const int busKind = IsPCIExpressUsingHbaName(port);
    if (busKind == BUS_UNKNOWN)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    uint32_t registerSupport = 0;
    const bool isConventional = _IntGetHBAFeature(port, FEATURE_PCIREGS, &registerSupport) == RM_STATUS_OK &&
                                registerSupport == CONVENTIONAL_ONLY;
    constexpr int NO_EXPRESS_REGISTERS = 0;
    registers->expressKind = isConventional ? NO_EXPRESS_REGISTERS : busKind;
    const RM_STATUS status =
        _IntDiagReadPCIRegistersV2(port, FIRST_REGISTER, registers->words, getRegistersSize(registers->expressKind));

    // After a failure, read the first version of the record instead, and copy its registers. For NIC and iSCSI ports,
    // this would fail, too.
    const auto isNicOrIscsi = [&] { return hasFeature(port, FEATURE_CNA_NIC_OR_ISCSI); };
    const auto readFirstVersion = [&](RM_PCI_REGISTERS* older) { return LRM_DiagReadPCIRegisters(port, older); };
    return readOlderRegistersOnFailure(status, registers, isNicOrIscsi, readFirstVersion);
}

// Lists the programs in the flash of an SLI-3 adapter.
RM_STATUS LRM_DiagGetLoadListParams(HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list)
{
    return list ? _IntDiagGetLoadListParams(port, list) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagGetWakeupParams(HBA_NAME port, RM_WAKEUP_PARAMS* params)
{
    return params ? _IntDiagGetWakeupParams(port, params) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagGetLoopMap(HBA_NAME port, _RM_LOOPMAP* map)
{
    return map ? _IntDiagGetLoopMap(port, map) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagBeacon(HBA_NAME port, RM_BEACON_STATE state)
{
    constexpr uint16_t NO_TIME_LIMIT = 0;
    return _IntDiagBeacon(port, state, NO_TIME_LIMIT);
}

// Switches the beacon of a port on or off. It can be switched on for a limited time.
RM_STATUS LRM_DiagBeaconV2(HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds)
{
    LogMessage2(LogFp, "LRM_DiagBeaconV2 : Duration %us", seconds);
    return _IntDiagBeacon(port, state, seconds);
}

// Reads whether the beacon of a port is on.
RM_STATUS LRM_DiagBeaconState(HBA_NAME port, RM_BEACON_STATE* state)
{
    return state ? _IntDiagBeaconState(port, state) : RM_STATUS_ERROR_INVALID_ARG;
}

// ---- Search for an enclosure that is directly connected to a port

// Returns true if a read of the HBA API has returned data. They may be out of date.
static bool hasReturnedData(HBA_STATUS status)
{
    return status == HBA_STATUS_OK || status == HBA_STATUS_ERROR_STALE_DATA;
}

// Reads the attributes of the local port for RM_GetAdapterFiSpySwitch(). The trace contains the name of that function,
// and ".1" for its first step.
static bool readLocalPort(const HBA_NAME& port, HBA_HANDLE handle, HBA_PORTATTRIBUTES& attributes)
{
    trace(TRACE_SEMAPHORE, "RM_GetAdapterFiSpySwitch.1: calling acquireHbaSemaphoreByBoardNumber: ");
    const AdapterLock lock(RizGetBoardNumber(&port));
    if (!lock)
        return false;
    const HBA_STATUS status =
        readAndRefreshIfStale(handle, [&] { return HBA_GetAdapterPortAttributes(handle, 0, &attributes); });
    trace(TRACE_SEMAPHORE, "RM_GetAdapterFiSpySwitch.1: calling releaseHbaSemaphore: ");
    return hasReturnedData(status);
}

// Not supported: always fails. This function searches for an enclosure that is directly connected to the port. But the
// last step is missing: RM_IsSesProcess() should recognise an enclosure, and always returns
// RM_STATUS_ERROR_NOT_SUPPORTED, which ends the search.
RM_STATUS RM_GetAdapterFiSpySwitch(HBA_NAME port, HBA_NAME* found)
{
    constexpr RM_STATUS IS_NO_ENCLOSURE = 0, IS_ENCLOSURE = 1;  // what RM_IsSesProcess() should return
    if (!found)
        return RM_STATUS_ERROR_INVALID_ARG;
    // Only a port that is online, but has no fabric, can be directly connected to an enclosure.
    const LocalAdapterHandle adapter(port);
    HBA_PORTATTRIBUTES localPort{};
    if (!adapter || !readLocalPort(port, adapter.handle(), localPort) ||
        toHbaName(localPort.FabricName) != HBA_NAME{} || localPort.PortState != HBA_PORTSTATE_ONLINE)
        return RM_STATUS_ERROR;

    for (uint32_t i = 0; i < localPort.NumberofDiscoveredPorts; ++i) {
        HBA_PORTATTRIBUTES remote{};
        const HBA_STATUS status = readAndRefreshIfStale(
            adapter.handle(), [&] { return HBA_GetDiscoveredPortAttributes(adapter.handle(), 0, i, &remote); });
        if (!hasReturnedData(status))
            break;
        const RM_STATUS result = RM_IsSesProcess();
        if (result == IS_ENCLOSURE) {
            *found = toHbaName(remote.PortWWN);
            return RM_STATUS_OK;
        }
        if (result != IS_NO_ENCLOSURE)
            break;
    }
    return RM_STATUS_ERROR;
}
