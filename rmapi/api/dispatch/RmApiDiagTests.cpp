// Diagnostic tests: where the calls run.
#include "RmDiag.h"
#include "rmapi/api/dispatch/Dispatch.h"
#include "rmapi/remote/cim/CimApi.h"
#include "rmapi/remote/requests/RrmApiDiagTests.h"

constexpr RM_STATUS NOT_OFFERED = RM_STATUS_ERROR_NOT_SUPPORTED;

static uint32_t cyclesOf(uint32_t cycles, bool infinite)
{
    return infinite ? RM_DIAG_UNTIL_CANCELED : cycles;
}

// ---- Starts

RM_STATUS RM_DiagRunPOST(HBA_NAME host, HBA_NAME port, uint32_t* handle)
{
    if (!handle)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        host, port, [&] { return LRM_DiagRunPOST(port, handle); }, [&] { return RRM_DiagRunPOST(host, port, handle); },
        [&] { return CIM_DiagRunPOST(host, port, handle); });
}

RM_STATUS RM_DiagLoopBackTest(HBA_NAME host, HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                              uint32_t* handle)
{
    if (!handle || !cycles)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        port, [&] { return LRM_DiagLoopBackTest(port, internal, cycles, stopOnError, handle); },
        [&] { return RRM_DiagLoopBackTest(host, port, internal, cycles, stopOnError, handle); });
}

RM_STATUS RM_DiagLoopBackTestV2(HBA_NAME host, HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                                uint32_t* handle, int32_t infinite, const char* pattern)
{
    if (!handle || !cycles)
        return RM_STATUS_ERROR_INVALID_ARG;
    cycles = cyclesOf(cycles, infinite);
    return dispatch(
        port, [&] { return LRM_DiagLoopBackTestV2(port, internal, cycles, stopOnError, handle, infinite, pattern); },
        [&] { return RRM_DiagLoopBackTestV2(host, port, internal, cycles, stopOnError, handle, infinite, pattern); });
}

RM_STATUS RM_DiagLoopBackTestV3(HBA_NAME host, HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles,
                                uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern)
{
    if (!handle || !cycles)
        return RM_STATUS_ERROR_INVALID_ARG;
    const uint32_t count = cyclesOf(cycles, infinite);
    return dispatch(
        host, port, [&] { return LRM_DiagLoopBackTestV3(port, type, count, stopOnError, handle, infinite, pattern); },
        [&] { return RRM_DiagLoopBackTestV3(host, port, type, count, stopOnError, handle, infinite, pattern); },
        [&] { return CIM_DiagLoopBackTest(host, port, type, cycles, stopOnError, handle, infinite, pattern); });
}

RM_STATUS RM_DiagTrunkedLoopBackTest(HBA_NAME host, HBA_NAME port, uint8_t type, uint8_t lane, uint32_t cycles,
                                     uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern)
{
    if (!handle || !cycles)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        host, port,
        [&] { return LRM_DiagTrunkedLoopBackTest(port, type, lane, cycles, stopOnError, handle, infinite, pattern); },
        [&] {
            return RRM_DiagTrunkedLoopBackTest(host, port, type, lane, cycles, stopOnError, handle, infinite, pattern);
        },
        [&] {
            return CIM_DiagTrunkedLoopBackTest(host, port, type, lane, cycles, stopOnError, handle, infinite, pattern);
        });
}

RM_STATUS RM_DiagPciLoopBackTest(HBA_NAME host, HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle)
{
    if (!handle || !cycles)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        port, [&] { return LRM_DiagPciLoopBackTest(port, cycles, stopOnError, handle); },
        [&] { return RRM_DiagPciLoopBackTest(host, port, cycles, stopOnError, handle); });
}

RM_STATUS RM_DiagPciLoopBackTestV2(HBA_NAME host, HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                                   uint8_t infinite, const char* pattern)
{
    constexpr uint32_t CIM_PCI_LOOPBACK = 10;
    if (!handle || !cycles)
        return RM_STATUS_ERROR_INVALID_ARG;
    cycles = cyclesOf(cycles, infinite);
    return dispatch(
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
    return dispatch(
        host, port, [&] { return LRM_DiagEchoTest(port, destination, cycles, stopOnError, handle); },
        [&] { return RRM_DiagEchoTest(host, port, destination, cycles, stopOnError, handle); }, NOT_OFFERED);
}

RM_STATUS RM_DiagEchoTestV2(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                            uint32_t* handle, int32_t infinite, const char* pattern)
{
    if (!handle || !cycles || destination == HBA_NAME{})
        return RM_STATUS_ERROR_INVALID_ARG;
    cycles = cyclesOf(cycles, infinite);
    return dispatch(
        host, port,
        [&] { return LRM_DiagEchoTestV2(port, destination, cycles, stopOnError, handle, infinite, pattern); },
        [&] { return RRM_DiagEchoTestV2(host, port, destination, cycles, stopOnError, handle, infinite, pattern); },
        [&] { return CIM_DiagEchoTestV2(host, port, destination, cycles, stopOnError, handle, infinite, pattern); });
}

RM_STATUS RM_DiagDPortTest(HBA_NAME host, HBA_NAME port, uint32_t unused, uint32_t* handle)
{
    if (!handle)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        host, port, [&] { return LRM_DiagDPortTest(port, unused, handle); },
        [&] { return RRM_DiagDPortTest(host, port, unused, handle); },
        [&] { return CIM_DiagDPortTest(host, port, handle); });
}

RM_STATUS RM_DiagMDIOSelfTest(HBA_NAME host, HBA_NAME port, uint32_t* handle)
{
    if (!handle)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        port, [&] { return LRM_DiagMDIOSelfTest(port, handle); },
        [&] { return RRM_DiagMDIOSelfTest(host, port, handle); });
}

RM_STATUS RM_DiagRunTDR(HBA_NAME host, HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS* unused)
{
    if (!handle)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        port, [&] { return LRM_DiagRunTDR(port, handle, unused); },
        [&] { return RRM_DiagRunTDR(host, port, handle, unused); });
}

RM_STATUS RM_DiagRunFTR(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t* handle)
{
    if (!handle)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        port, [&] { return LRM_DiagRunFTR(port, destination, handle); },
        [&] { return RRM_DiagRunFTR(host, port, destination, handle); });
}

// ---- By handle

RM_STATUS RM_DiagGetResults(HBA_NAME host, HBA_NAME port, uint32_t handle, rm_diag_results* results)
{
    if (!results)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        host, port, [&] { return LRM_DiagGetResults(port, handle, results); },
        [&] { return RRM_DiagGetResults(host, port, handle, results); },
        [&] { return CIM_DiagGetResults(host, port, handle, results); });
}

RM_STATUS RM_DiagGetResultsFTR(HBA_NAME host, HBA_NAME port, uint32_t handle, rm_diag_results* results,
                               _RM_DiagResultsFTR* route)
{
    if (!results || !route)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        port, [&] { return LRM_DiagGetResultsFTR(port, handle, results, route); },
        [&] { return RRM_DiagGetResultsFTR(host, port, handle, results, route); });
}

RM_STATUS RM_DiagGetResultsDPort(HBA_NAME host, HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results)
{
    if (!results)
        return RM_STATUS_ERROR_INVALID_ARG;
    return dispatch(
        host, port, [&] { return LRM_DiagGetResultsDPort(port, handle, results); },
        [&] { return RRM_DiagGetResultsDPort(host, port, handle, results); },
        [&] { return CIM_DiagGetResultsDPort(host, port, handle, results); });
}

RM_STATUS RM_DiagCancelDiagnostic(HBA_NAME host, HBA_NAME port, uint32_t handle)
{
    return dispatch(
        host, port, [&] { return LRM_DiagCancelDiagnostic(port, handle); },
        [&] { return RRM_DiagCancelDiagnostic(host, port, handle); }, [&] { return CIM_CancelDiagTest(host); });
}

// ---- Settings of 10GBASE-T ports

RM_STATUS RM_DiagSetNVP(HBA_NAME host, HBA_NAME port, uint32_t nvp)
{
    return dispatch(
        port, [&] { return LRM_DiagSetNVP(port, nvp); }, [&] { return RRM_DiagSetNVP(host, port, nvp); });
}

RM_STATUS RM_SetAdvertisedLineRate(HBA_NAME host, HBA_NAME port, uint64_t rate)
{
    return dispatch(
        port, [&] { return LRM_SetAdvertisedLineRate(port, rate); },
        [&] { return RRM_SetAdvertisedLineRate(host, port, rate); });
}
