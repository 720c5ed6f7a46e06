// The public functions for diagnostic tests. Each function calls its implementation for local ports, for remote ports
// or for CIM hosts (see Dispatch.h).
#include "RmDiag.h"
#include "rmapi/api/dispatch/Call.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiDiagTests.h"

// Returns the number of cycles with which a test is started. For an infinite test, this is the special value
// RM_DIAG_UNTIL_CANCELED, and the caller's number has no effect.
static uint32_t getCyclesOrUntilCanceled(uint32_t cycles, bool infinite)
{
    return infinite ? RM_DIAG_UNTIL_CANCELED : cycles;
}

// ---- Start a test

RM_STATUS RM_DiagRunPOST(HBA_NAME host, HBA_NAME port, uint32_t* handle)
{
    if (!handle)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, handle).runLocalRemoteOrCim(LRM_DiagRunPOST, RRM_DiagRunPOST, CIM_DiagRunPOST);
}

RM_STATUS RM_DiagLoopBackTest(HBA_NAME host, HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                              uint32_t* handle)
{
    if (!handle || !cycles)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, internal, cycles, stopOnError, handle)
        .runLocalOrRemote(LRM_DiagLoopBackTest, RRM_DiagLoopBackTest);
}

RM_STATUS RM_DiagLoopBackTestV2(HBA_NAME host, HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                                uint32_t* handle, int32_t infinite, const char* pattern)
{
    if (!handle || !cycles)
        return RM_STATUS_ERROR_INVALID_ARG;
    cycles = getCyclesOrUntilCanceled(cycles, infinite);
    return Call(host, port, internal, cycles, stopOnError, handle, infinite, pattern)
        .runLocalOrRemote(LRM_DiagLoopBackTestV2, RRM_DiagLoopBackTestV2);
}

// Starts a loopback test, and does not wait for its end. Like RM_DiagLoopBackTestV2(), but supports more types of
// loopback.
RM_STATUS RM_DiagLoopBackTestV3(HBA_NAME host, HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles,
                                uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern)
{
    if (!handle || !cycles)
        return RM_STATUS_ERROR_INVALID_ARG;
    const uint32_t cyclesToRun = getCyclesOrUntilCanceled(cycles, infinite);
    return dispatchByPort(
        host, port,
        [&] { return LRM_DiagLoopBackTestV3(port, type, cyclesToRun, stopOnError, handle, infinite, pattern); },
        [&] { return RRM_DiagLoopBackTestV3(host, port, type, cyclesToRun, stopOnError, handle, infinite, pattern); },
        // CIM_DiagLoopBackTest() ignores its arguments, because CIM hosts are not supported.
        [&] { return CIM_DiagLoopBackTest(host, port, type, cycles, stopOnError, handle, infinite, pattern); });
}

RM_STATUS RM_DiagTrunkedLoopBackTest(HBA_NAME host, HBA_NAME port, uint8_t type, uint8_t lane, uint32_t cycles,
                                     uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern)
{
    if (!handle || !cycles)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, type, lane, cycles, stopOnError, handle, infinite, pattern)
        .runLocalRemoteOrCim(LRM_DiagTrunkedLoopBackTest, RRM_DiagTrunkedLoopBackTest, CIM_DiagTrunkedLoopBackTest);
}

RM_STATUS RM_DiagPciLoopBackTest(HBA_NAME host, HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle)
{
    if (!handle || !cycles)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, cycles, stopOnError, handle)
        .runLocalOrRemote(LRM_DiagPciLoopBackTest, RRM_DiagPciLoopBackTest);
}

RM_STATUS RM_DiagPciLoopBackTestV2(HBA_NAME host, HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                                   uint8_t infinite, const char* pattern)
{
    constexpr uint32_t CIM_PCI_LOOPBACK = 10;  // a test type of CIM_DiagLoopBackTest()
    if (!handle || !cycles)
        return RM_STATUS_ERROR_INVALID_ARG;
    cycles = getCyclesOrUntilCanceled(cycles, infinite);
    return dispatchByPort(
        host, port, [&] { return LRM_DiagPciLoopBackTestV2(port, cycles, stopOnError, handle, infinite, pattern); },
        [&] { return RRM_DiagPciLoopBackTestV2(host, port, cycles, stopOnError, handle, infinite, pattern); },
        [&] {
            return CIM_DiagLoopBackTest(host, port, CIM_PCI_LOOPBACK, cycles, stopOnError, handle, infinite, pattern);
        });
}

RM_STATUS RM_DiagEchoTest(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                          uint32_t* handle)
{
    if (!handle || !cycles || destination == HBA_NAME{})
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, destination, cycles, stopOnError, handle)
        .runLocalRemoteOrCim(LRM_DiagEchoTest, RRM_DiagEchoTest, NOT_SUPPORTED_FOR_CIM_HOSTS);
}

RM_STATUS RM_DiagEchoTestV2(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                            uint32_t* handle, int32_t infinite, const char* pattern)
{
    if (!handle || !cycles || destination == HBA_NAME{})
        return RM_STATUS_ERROR_INVALID_ARG;
    cycles = getCyclesOrUntilCanceled(cycles, infinite);
    return Call(host, port, destination, cycles, stopOnError, handle, infinite, pattern)
        .runLocalRemoteOrCim(LRM_DiagEchoTestV2, RRM_DiagEchoTestV2, CIM_DiagEchoTestV2);
}

RM_STATUS RM_DiagDPortTest(HBA_NAME host, HBA_NAME port, uint32_t unused, uint32_t* handle)
{
    if (!handle)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatchByPort(
        host, port, [&] { return LRM_DiagDPortTest(port, unused, handle); },
        [&] { return RRM_DiagDPortTest(host, port, unused, handle); },
        [&] { return CIM_DiagDPortTest(host, port, handle); });
}

RM_STATUS RM_DiagMDIOSelfTest(HBA_NAME host, HBA_NAME port, uint32_t* handle)
{
    if (!handle)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, handle).runLocalOrRemote(LRM_DiagMDIOSelfTest, RRM_DiagMDIOSelfTest);
}

// Starts a test of the cable (TDR: time-domain reflectometry).
RM_STATUS RM_DiagRunTDR(HBA_NAME host, HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS* unused)
{
    if (!handle)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, handle, unused).runLocalOrRemote(LRM_DiagRunTDR, RRM_DiagRunTDR);
}

// Starts a trace route through the fabric to another port.
RM_STATUS RM_DiagRunFTR(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t* handle)
{
    if (!handle)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, destination, handle).runLocalOrRemote(LRM_DiagRunFTR, RRM_DiagRunFTR);
}

// ---- Read the results of a test, or cancel it

RM_STATUS RM_DiagGetResults(HBA_NAME host, HBA_NAME port, uint32_t handle, rm_diag_results* results)
{
    if (!results)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, handle, results)
        .runLocalRemoteOrCim(LRM_DiagGetResults, RRM_DiagGetResults, CIM_DiagGetResults);
}

RM_STATUS RM_DiagGetResultsFTR(HBA_NAME host, HBA_NAME port, uint32_t handle, rm_diag_results* results,
                               _RM_DiagResultsFTR* route)
{
    if (!results || !route)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, handle, results, route).runLocalOrRemote(LRM_DiagGetResultsFTR, RRM_DiagGetResultsFTR);
}

RM_STATUS RM_DiagGetResultsDPort(HBA_NAME host, HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results)
{
    if (!results)
        return RM_STATUS_ERROR_INVALID_ARG;
    return Call(host, port, handle, results)
        .runLocalRemoteOrCim(LRM_DiagGetResultsDPort, RRM_DiagGetResultsDPort, CIM_DiagGetResultsDPort);
}

RM_STATUS RM_DiagCancelDiagnostic(HBA_NAME host, HBA_NAME port, uint32_t handle)
{
    return dispatchByPort(
        host, port, [&] { return LRM_DiagCancelDiagnostic(port, handle); },
        [&] { return RRM_DiagCancelDiagnostic(host, port, handle); },
        // CIM_CancelDiagTest() needs no handle: it cancels nothing, because CIM hosts are not supported.
        [&] { return CIM_CancelDiagTest(host); });
}

// ---- Settings of 10GBASE-T ports

// Sets how fast signals travel in the cable (NVP: nominal velocity of propagation). The cable test needs this value.
RM_STATUS RM_DiagSetNVP(HBA_NAME host, HBA_NAME port, uint32_t nvp)
{
    return Call(host, port, nvp).runLocalOrRemote(LRM_DiagSetNVP, RRM_DiagSetNVP);
}

RM_STATUS RM_SetAdvertisedLineRate(HBA_NAME host, HBA_NAME port, uint64_t rate)
{
    return Call(host, port, rate).runLocalOrRemote(LRM_SetAdvertisedLineRate, RRM_SetAdvertisedLineRate);
}
