// Functions that start and cancel diagnostic tests of local ports, and that read the results. They check their
// pointers, like the RM_ functions, because programs can also call them directly.
#include "RmDiag.h"
#include "common/AttributeList.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/attributes/AttributeBlocks.h"
#include "rmapi/config/links/Trunks.h"
#include "rmapi/config/port/NicSettings.h"
#include "rmapi/diag/DPort.h"
#include "rmapi/diag/Diagnostics.h"

// ---- Start a test

RM_STATUS LRM_DiagRunPOST(HBA_NAME port, uint32_t* handle)
{
    return handle ? _IntDiagRunPOST(port, handle) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagLoopBackTest(HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError, uint32_t* handle)
{
    return handle ? _IntDiagLoopBackTest(port, internal, cycles, stopOnError, handle) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagLoopBackTestV2(HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                                 uint32_t* handle, int32_t infinite, const char* pattern)
{
    return handle ? _IntDiagLoopBackTestV2(port, internal, cycles, stopOnError, handle, infinite != 0, pattern)
                  : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagLoopBackTestV3(HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles, uint8_t stopOnError,
                                 uint32_t* handle, int32_t infinite, const char* pattern)
{
    return handle ? _IntDiagLoopBackTestV3(port, type, cycles, stopOnError, handle, infinite != 0, pattern)
                  : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagLoopBackTestV4(HBA_NAME port, RM_LOOPBACK_PARAMS* params)
{
    return params && params->handle ? _IntDiagLoopBackTestV4(port, params) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagTrunkedLoopBackTest(HBA_NAME port, uint8_t type, uint8_t lane, uint32_t cycles, uint8_t stopOnError,
                                      uint32_t* handle, int32_t infinite, const char* pattern)
{
    if (!handle)
        return RM_STATUS_ERROR_INVALID_ARG;
    // `lane` is the number of a link within the trunk. The driver needs its number within the whole adapter.
    uint32_t firstLane = 0;
    // Only Fibre Channel ports can have trunks. Board numbers from MAX_BOARDS on are functions of converged adapters.
    const int board = RizGetBoardNumber(&port);
    const bool isFibreChannelPort = board >= 0 && board < MAX_BOARDS;
    if (isFibreChannelPort)
        if (const RM_STATUS failed = findFirstLinkOfTrunk(port, firstLane))
            return failed;
    return _IntDiagTrunkedLoopBackTest(port, type, uint8_t(firstLane + lane), cycles, stopOnError, handle,
                                       infinite != 0, pattern);
}

// Starts the test. It runs in the background.
RM_STATUS LRM_DiagPciLoopBackTest(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle)
{
    return handle ? _IntDiagPciLoopBackTest(port, cycles, stopOnError, handle) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagPciLoopBackTestV2(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                                    uint8_t infinite, const char* pattern)
{
    return handle ? _IntDiagPciLoopBackTestV2(port, cycles, stopOnError, handle, infinite, pattern)
                  : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagEchoTest(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError, uint32_t* handle)
{
    return handle ? _IntDiagEchoTest(port, destination, cycles, stopOnError, handle) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagEchoTestV2(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                             uint32_t* handle, int32_t infinite, const char* pattern)
{
    return handle ? _IntDiagEchoTestV2(port, destination, cycles, stopOnError, handle, infinite != 0, pattern)
                  : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagDPortTest(HBA_NAME port, uint32_t, uint32_t* handle)
{
    if (!handle)
        return RM_STATUS_ERROR_INVALID_ARG;
    const RM_STATUS status = _IntDiagRunDPort(port, handle);
    // The test starts in the background. Wait until it is running, because the caller may request its results at once.
    // If the start has failed, the pause is unnecessary, but harmless.
    riz_usleep(DPORT_START_PAUSE);
    return status;
}

// Starts the self test of the chip that drives the cable of a 10GBASE-T port.
RM_STATUS LRM_DiagMDIOSelfTest(HBA_NAME port, uint32_t* handle)
{
    return handle ? _IntDiagRunMDIOSelfTest(port, handle) : RM_STATUS_ERROR_INVALID_ARG;
}

// Starts a cable test (time-domain reflectometry) on a 10GBASE-T port.
RM_STATUS LRM_DiagRunTDR(HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS* unused)
{
    return handle ? _IntDiagRunTDRTest(port, handle, unused) : RM_STATUS_ERROR_INVALID_ARG;
}

// Starts a trace route: the fabric reports the switches between the port and the destination.
RM_STATUS LRM_DiagRunFTR(HBA_NAME port, HBA_NAME destination, uint32_t* handle)
{
    return handle ? _IntDiagRunFTRTest(port, destination, handle) : RM_STATUS_ERROR_INVALID_ARG;
}

// ---- Read the results of a test, or cancel it

RM_STATUS LRM_DiagGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results)
{
    return results ? _IntDiagGetResults(port, handle, results) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagGetResultsFTR(HBA_NAME port, uint32_t handle, rm_diag_results* results, _RM_DiagResultsFTR* route)
{
    return results && route ? _IntFTRGetResults(port, handle, results, route) : RM_STATUS_ERROR_INVALID_ARG;
}

RM_STATUS LRM_DiagGetResultsDPort(HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results)
{
    if (!results)
        return RM_STATUS_ERROR_INVALID_ARG;
    // RmDiag.h promises that the caller's record changes only if the call succeeds. So first read into another record.
    _RM_DIAG_RESULTS_DPORT record;
    const RM_STATUS status = _IntDPortGetResults(port, handle, &record);
    if (status == RM_STATUS_OK)
        copyDPortResults(results, &record);
    return status;
}

// Writes the port statistics of a loopback test into a block of attributes.
RM_STATUS LRM_GetDiagLBPortStats(HBA_NAME port, uint32_t handle, uint32_t* block, uint32_t* size)
{
    if (!block || !size)
        return RM_STATUS_ERROR_INVALID_ARG;
    HBA_PORTSTATISTICS statistics{};
    AddlHbaStatistics additional{};
    if (const RM_STATUS failed = _IntDiagGetPortStatResults(port, handle, &statistics, &additional))
        return failed;

    // The first word of the block is the number of entries. The entries follow. AttributeWriter expects the size of the
    // whole block, including the first word.
    if (*size >= sizeof *block)
        *block = 0;
    uint32_t count;
    AttributeWriter entries(&count, block + 1, *size);
    appendStatistics(entries, statistics, additional);
    if (!entries.ok())
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    *block = count;
    *size = entries.listLength();
    return RM_STATUS_OK;
}

RM_STATUS LRM_DiagCancelDiagnostic(HBA_NAME port, uint32_t handle)
{
    return _IntDiagCancelDiagnostic(port, handle);
}

// ---- Settings of 10GBASE-T ports

// Sets how fast signals travel in the cable (nominal velocity of propagation), for the cable test.
RM_STATUS LRM_DiagSetNVP(HBA_NAME port, uint32_t nvp)
{
    return CRM_DiagSetNVP(port, int(nvp));
}

// Not supported: ignores the rate, and only checks whether the port belongs to a converged adapter.
RM_STATUS LRM_SetAdvertisedLineRate(HBA_NAME port, uint64_t rate)
{
    return CRM_SetAdvertisedLineRate(port, rate);
}
