#include "rmapi/diag/Diagnostics.h"

#include <initializer_list>

#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/diag/DPort.h"
#include "rmapi/diag/DiagService.h"

// ---- Checking that the port supports an operation

// A list of requirements contains FEATURE_* values that a port must have, and these two values:
constexpr uint32_t NO_FEATURE = 0;  // no requirement, for example because the caller has not passed a test pattern
// The port must not be in target mode. A port has FEATURE_COMSTAR only while it is in this mode.
constexpr uint32_t NOT_IN_TARGET_MODE = FEATURE_COMSTAR;

// Returns RM_STATUS_ERROR_TARGET_MODE or RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if a requirement is not met. A feature
// that cannot be read does not count as missing.
static RM_STATUS checkRequirements(HBA_NAME port, std::initializer_list<uint32_t> requirements)
{
    // Reads only the required features, one by one. The function that reads the list of all features would send
    // commands to the adapter, which another process may be using.
    for (const uint32_t requirement : requirements) {
        if (requirement == NOT_IN_TARGET_MODE && hasFeature(port, FEATURE_COMSTAR))
            return RM_STATUS_ERROR_TARGET_MODE;
        if (requirement != NOT_IN_TARGET_MODE && requirement != NO_FEATURE && lacksFeature(port, requirement))
            return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    }
    return RM_STATUS_OK;
}

// Calls a function of the diagnostics service if the port meets all requirements.
template <typename... Parameters>
static RM_STATUS runIfSupported(std::initializer_list<uint32_t> requirements,
                                RM_STATUS (CRizDiagnostics::*operation)(HBA_NAME, Parameters...), HBA_NAME port,
                                std::type_identity_t<Parameters>... arguments)
{
    if (const RM_STATUS failed = checkRequirements(port, requirements))
        return failed;
    return (gMainDiagnostic().*operation)(port, arguments...);
}

static uint32_t getFeatureForLoopbackTest(RM_DIAG_LB_TYPE type)
{
    static constexpr uint32_t FEATURES[] = {FEATURE_EXTLOOP, FEATURE_INTLOOP, FEATURE_CNA_DDRDMA_TEST,
                                            FEATURE_CNA_MACLOOP_TEST, FEATURE_CNA_PHYLOOP_TEST};
    return type < std::size(FEATURES) ? FEATURES[type] : NO_FEATURE;
}

// These functions return the feature that a port needs for an infinite test, or for a test with a pattern.
static uint32_t getFeatureForInfiniteTest(uint8_t infinite)
{
    return infinite ? uint32_t(FEATURE_INFINITETEST) : NO_FEATURE;
}

static uint32_t getFeatureForTestPattern(const char* pattern)
{
    return pattern && *pattern ? uint32_t(FEATURE_PATTERNTEST) : NO_FEATURE;
}

// ---- The service

RM_STATUS _IntDiagInit()
{
    return RM_STATUS_OK;  // the service starts automatically at the first test
}

void stopDiagnostics()
{
    gMainDiagnostic().Stop();
}

void CRM_CancelDiagnostics()
{
    gMainDiagnostic().CancelAllTests();
}

// Reads the version of the diagnostics, and checks that the port supports them.
RM_STATUS _IntDiagAvailable(HBA_NAME port, uint32_t* version)
{
    return gMainDiagnostic().DiagAvailable(port, version);
}

// ---- Starting a test

// Arguments for the functions whose callers cannot request an infinite test or choose a pattern
constexpr uint8_t NOT_INFINITE = 0;
constexpr const char* NO_PATTERN = nullptr;

RM_STATUS _IntDiagRunPOST(HBA_NAME port, uint32_t* handle)
{
    return runIfSupported({NOT_IN_TARGET_MODE, FEATURE_POSTTEST}, &CRizDiagnostics::DiagRunPOST, port, handle);
}

RM_STATUS _IntDiagLoopBackTest(HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError, uint32_t* handle)
{
    return _IntDiagLoopBackTestV2(port, internal, cycles, stopOnError, handle, NOT_INFINITE, NO_PATTERN);
}

RM_STATUS _IntDiagLoopBackTestV2(HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                                 uint32_t* handle, uint8_t infinite, const char* pattern)
{
    const RM_DIAG_LB_TYPE type = internal ? RM_DIAG_LB_INTERNAL : RM_DIAG_LB_EXTERNAL;
    return _IntDiagLoopBackTestV3(port, type, cycles, stopOnError, handle, infinite, pattern);
}

// Like _IntDiagLoopBackTestV2(), but supports all types of loopbacks.
RM_STATUS _IntDiagLoopBackTestV3(HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles, uint8_t stopOnError,
                                 uint32_t* handle, uint8_t infinite, const char* pattern)
{
    return runIfSupported({NOT_IN_TARGET_MODE, getFeatureForLoopbackTest(type), getFeatureForInfiniteTest(infinite),
                           getFeatureForTestPattern(pattern)},
                          &CRizDiagnostics::DiagLoopBackTest, port, type, cycles, stopOnError, handle, infinite,
                          pattern, RM_DIAG_STATS_NONE);
}

RM_STATUS _IntDiagLoopBackTestV4(HBA_NAME port, const LoopbackTestParams* params)
{
    // Unlike _IntDiagLoopBackTestV3(), this function only checks whether the port supports an external or internal
    // loopback. Any other type fails later if the port does not support it.
    const bool isTypeChecked = params->type == RM_DIAG_LB_EXTERNAL || params->type == RM_DIAG_LB_INTERNAL;
    const uint32_t typeFeature = isTypeChecked ? getFeatureForLoopbackTest(params->type) : NO_FEATURE;
    return runIfSupported({NOT_IN_TARGET_MODE, typeFeature, getFeatureForInfiniteTest(params->Infinite),
                           getFeatureForTestPattern(params->Pattern)},
                          &CRizDiagnostics::DiagLoopBackTest, port, params->type, params->NumCycles, params->StopFlag,
                          params->handle, params->Infinite, params->Pattern, params->statisticsMode);
}

RM_STATUS _IntDiagTrunkedLoopBackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint8_t link, uint32_t cycles,
                                      uint8_t stopOnError, uint32_t* handle, uint8_t infinite, const char* pattern)
{
    // This test always runs the given number of cycles: `infinite` does not make it endless. But if `infinite` is 1,
    // the call fails on a port that does not support infinite tests.
    return runIfSupported({NOT_IN_TARGET_MODE, getFeatureForLoopbackTest(type), getFeatureForInfiniteTest(infinite),
                           getFeatureForTestPattern(pattern)},
                          &CRizDiagnostics::DiagTrunkedLoopBackTest, port, type, link, cycles, stopOnError, handle,
                          NOT_INFINITE, pattern);
}

RM_STATUS _IntDiagPciLoopBackTest(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle)
{
    return runIfSupported({NOT_IN_TARGET_MODE, FEATURE_PCILOOP}, &CRizDiagnostics::DiagPciLoopBackTest, port, cycles,
                          stopOnError, handle, NOT_INFINITE, NO_PATTERN);
}

RM_STATUS _IntDiagPciLoopBackTestV2(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                                    uint8_t infinite, const char* pattern)
{
    return runIfSupported(
        {NOT_IN_TARGET_MODE, FEATURE_PCILOOP, FEATURE_INFINITETEST, getFeatureForTestPattern(pattern)},
        &CRizDiagnostics::DiagPciLoopBackTest, port, cycles, stopOnError, handle, infinite, pattern);
}

RM_STATUS _IntDiagEchoTest(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError, uint32_t* handle)
{
    return runIfSupported({NOT_IN_TARGET_MODE, FEATURE_ECHOTEST}, &CRizDiagnostics::DiagEchoTest, port, destination,
                          cycles, stopOnError, handle, NOT_INFINITE, NO_PATTERN);
}

// Like _IntDiagEchoTest(), but the caller can also request an infinite test, and choose a test pattern.
RM_STATUS _IntDiagEchoTestV2(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                             uint32_t* handle, uint8_t infinite, const char* pattern)
{
    return runIfSupported(
        {NOT_IN_TARGET_MODE, FEATURE_ECHOTEST, FEATURE_INFINITETEST, getFeatureForTestPattern(pattern)},
        &CRizDiagnostics::DiagEchoTest, port, destination, cycles, stopOnError, handle, infinite, pattern);
}

RM_STATUS _IntDiagDownloadFW(HBA_NAME port, const char* file, uint32_t option, uint32_t* handle)
{
    return gMainDiagnostic().DiagDownloadFW(port, file, option, handle);
}

RM_STATUS _IntDiagRunMDIOSelfTest(HBA_NAME port, uint32_t* handle)
{
    return runIfSupported({FEATURE_MDIO_TEST}, &CRizDiagnostics::DiagRunMDIOSelfTest, port, handle);
}

// Starts a test of the copper cable (TDR stands for "time domain reflectometry"). The last argument is ignored.
RM_STATUS _IntDiagRunTDRTest(HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS*)
{
    return runIfSupported({FEATURE_TDR_TEST}, &CRizDiagnostics::DiagRunTDRTest, port, handle);
}

// Starts a trace route (FTR stands for "frame trace route").
RM_STATUS _IntDiagRunFTRTest(HBA_NAME port, HBA_NAME destination, uint32_t* handle)
{
    return runIfSupported({FEATURE_IS_SLI4_FC_ADAPTER}, &CRizDiagnostics::DiagRunFTRTest, port, destination, handle);
}

RM_STATUS _IntDiagRunDPort(HBA_NAME port, uint32_t* handle)
{
    if (hasFeature(port, FEATURE_DYNAMIC_DPORT_SUPPORTED)) {
        const int board = RizGetBoardNumber(&port);
        if (board < 0)
            return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
        if (isDynamicDPortEnabled(board))
            return RM_STATUS_ERROR_DYNAMIC_DPORT;
    }
    return gMainDiagnostic().DiagRunDPort(port, handle);
}

// ---- Results of a test, and canceling it

RM_STATUS _IntDiagGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results)
{
    return gMainDiagnostic().DiagGetResults(port, handle, results);
}

// Reads the results of a trace route.
RM_STATUS _IntFTRGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results, _RM_DiagResultsFTR* route)
{
    return gMainDiagnostic().FTRGetResults(port, handle, results, route);
}

RM_STATUS _IntDPortGetResults(HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results)
{
    return gMainDiagnostic().DPortGetResults(port, handle, results);
}

RM_STATUS _IntDiagGetPortStatResults(HBA_NAME port, uint32_t handle, HBA_PORTSTATISTICS* statistics,
                                     AddlHbaStatistics* additional)
{
    return gMainDiagnostic().DiagGetPortStatResults(port, handle, statistics, additional);
}

RM_STATUS _IntDiagCancelDiagnostic(HBA_NAME port, uint32_t handle)
{
    return gMainDiagnostic().CancelDiagnostic(port, handle);
}

// ---- Reading data, and the beacon

RM_STATUS _IntDiagReadPCIRegisters(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count)
{
    return runIfSupported({NOT_IN_TARGET_MODE, FEATURE_PCIREGS}, &CRizDiagnostics::DiagReadPCIRegisters, port, offset,
                          buffer, count);
}

RM_STATUS _IntDiagReadPCIRegistersV2(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count)
{
    if (const RM_STATUS failed = checkRequirements(port, {NOT_IN_TARGET_MODE, FEATURE_PCIREGS}))
        return failed;
    // A NIC or iSCSI function always has PCI Express registers.
    if (!hasFeature(port, FEATURE_CNA_NIC_OR_ISCSI)) {
        const int bus = IsPCIExpressUsingHbaName(port);  // in spite of its name, returns the kind of bus (BUS_*)
        if (bus == BUS_UNKNOWN)
            return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
        // The kinds of bus are sorted by the age of the adapters. DiagReadPCIExpressRegisters() supports only Direzov
        // adapters and newer ones.
        const bool supportsExpressRead = bus >= BUS_DIREZOV;
        if (!supportsExpressRead)
            return gMainDiagnostic().DiagReadPCIRegistersV2(port, offset, buffer, count);
    }
    return gMainDiagnostic().DiagReadPCIExpressRegisters(port, offset, buffer, count);
}

RM_STATUS _IntDiagGetLoadListParams(HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list)
{
    return runIfSupported({NOT_IN_TARGET_MODE, FEATURE_FLASHLOADLIST}, &CRizDiagnostics::DiagGetLoadListParams, port,
                          list);
}

RM_STATUS _IntDiagGetWakeupParams(HBA_NAME port, RM_WAKEUP_PARAMS* params)
{
    return runIfSupported({NOT_IN_TARGET_MODE, FEATURE_WAKEUPS}, &CRizDiagnostics::DiagGetWakeupParams, port, params);
}

RM_STATUS _IntDiagGetLoopMap(HBA_NAME port, _RM_LOOPMAP* map)
{
    return runIfSupported({NOT_IN_TARGET_MODE, FEATURE_LOOPMAP}, &CRizDiagnostics::DiagGetLoopMap, port, map);
}

// Switches the beacon on or off.
RM_STATUS _IntDiagBeacon(HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds)
{
    return runIfSupported({NOT_IN_TARGET_MODE, FEATURE_BEACON}, &CRizDiagnostics::DiagBeacon, port, state, seconds);
}

RM_STATUS _IntDiagBeaconState(HBA_NAME port, RM_BEACON_STATE* state)
{
    return runIfSupported({NOT_IN_TARGET_MODE, FEATURE_BEACON}, &CRizDiagnostics::DiagBeaconState, port, state);
}

int IsTrunkingEnabled(int board)
{
    HBA_NAME port;
    KdlTrunkInfo trunk{};
    if (RizGetWwpn(board, &port) != RM_STATUS_OK || !hasFeature(port, FEATURE_TRUNKING_SUPPORTED) ||
        KDL_GetTrunkInfo(board, &trunk) != KDL_OK)
        return 0;
    const int linksOfTrunk = trunk.linkMasks >> 4;  // the upper four bits; each bit stands for a link
    if (linksOfTrunk == 0)
        return 0;
    trace(TRACE_ADAPTER, "\nIsTrunkingEnabled: trunking is enabled");
    return 1;
}
