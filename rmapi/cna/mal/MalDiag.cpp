#include "rmapi/cna/mal/MalDiag.h"

#include <algorithm>
#include <atomic>

#include "common/Settings.h"
#include "rmapi/cna/mal/MalActions.h"
#include "rmapi/cna/mal/MalRows.h"

static MalNode findDiagnosticsNode(int32_t controller)
{
    return MalNode(controller) / "Diagnostics";
}

// Reads whether the controller supports loopback tests. If the property cannot be read, the call succeeds, and
// `loopbackSupported` is MAL_STATE_UNKNOWN.
RM_STATUS MAL_GetDiagnosticsProperties(int32_t controller, int32_t* loopbackSupported)
{
    return readProperties(findDiagnosticsNode(controller),
                          {{MAL_FLAGS, {{"IsLoopbackSupported", *loopbackSupported}}, MAL_IGNORE_FAILURE}});
}

// ---- Loopback mode

// Returns the name that the service uses for a kind of loopback (MalLoopback), or an empty text for an unknown kind.
static const char* getLoopbackName(int kind)
{
    constexpr const char* NAMES[] = {"MacLoopBack", "PhyLoopBack", "OnePortLoopBack"};
    return kind >= MAL_MAC_LOOPBACK && kind <= MAL_EXTERNAL_LOOPBACK ? NAMES[kind - MAL_MAC_LOOPBACK] : "";
}

RM_STATUS MAL_EnterLoopbackMode(int32_t controller, int32_t firstPort, int32_t secondPort, int kind)
{
    const char* loopbackName = getLoopbackName(kind);
    const bool isKnownKind = *loopbackName != '\0';
    return MalAction(findDiagnosticsNode(controller), "EnterLoopBackMode")
        .require(isKnownKind, RM_STATUS_ERROR_PARAM_VALUE)
        .run({firstPort, secondPort, loopbackName});
}

RM_STATUS MAL_ExitLoopbackMode(int32_t controller, int32_t firstPort, int32_t secondPort)
{
    return MalAction(findDiagnosticsNode(controller), "ExitLoopBackMode").run({firstPort, secondPort});
}

// ---- One chunk

static std::string getTestPattern(const DIZA_DiagCtl& control)
{
    // The last byte of the field is reserved for a final zero. Do not send it, even if the caller has filled it.
    return copyFieldText(control.TestPattern).substr(0, sizeof control.TestPattern - 1);
}

static RM_STATUS readCompletedCyclesAndAddToTotal(const MalNode& diagnostics, DIZA_DiagCtl& control)
{
    uint32_t completed = 0;
    const RM_STATUS status = readProperties(diagnostics, {{MAL_INTEGERS, {{"TotalCompleteCycles", completed}}}});
    control.ComplCycles += completed;
    return status;
}

RM_STATUS RunOneDmaTest(int32_t controller, uint32_t cycles, DIZA_DiagCtl* control)
{
    const MalNode diagnostics = findDiagnosticsNode(controller);
    const MalAction test(diagnostics, "HostToDDRDMATest");
    if (const RM_STATUS failed = test.run({getTestPattern(*control), int32_t(control->ByteCount), int32_t(cycles)}))
        return failed;
    return readCompletedCyclesAndAddToTotal(diagnostics, *control);
}

// Runs some cycles of a network loopback test ("NW"). RunNUVINWLoopbackTest() runs the complete test: it calls this
// function until all cycles have run.
RM_STATUS RunOneNWLoopbackTest(int32_t controller, int32_t port, uint32_t cycles, DIZA_DiagCtl* control)
{
    constexpr uint32_t LINK_DELAY_US = 1000000;  // gives the port time to get a link in loopback mode
    const MalNode diagnostics = findDiagnosticsNode(controller);
    const MalAction test(diagnostics, "NetworkLoopBackTest");
    if (test.status())
        return test.status();

    // The service can connect two ports in a loop. For the loopback of one port, both ports are the same.
    RM_STATUS status = MAL_EnterLoopbackMode(controller, port, port, control->LBTest);
    if (status == RM_STATUS_OK) {
        riz_usleep(LINK_DELAY_US);
        status = test.run({getTestPattern(*control), int32_t(control->ByteCount), int32_t(cycles), port, port,
                           getLoopbackName(control->LBTest)});
    }
    // Leave the loopback mode even if MAL_EnterLoopbackMode() has failed, because the port may be in this mode anyway.
    const RM_STATUS exitStatus = MAL_ExitLoopbackMode(controller, port, port);
    if (status || exitStatus)
        return status ? status : exitStatus;
    return readCompletedCyclesAndAddToTotal(diagnostics, *control);
}

// ---- All cycles

// Runs a test in chunks, so that another thread can cancel the test between two chunks. runTestChunk(cycles) runs one
// chunk, and adds the completed cycles to control.ComplCycles.
template <typename RunChunk>
static RM_STATUS runTestInChunks(DIZA_DiagCtl& control, uint32_t minByteCount, uint32_t maxByteCount,
                                 RunChunk runTestChunk)
{
    constexpr uint32_t CYCLES_PER_CHUNK = 4096;
    if (control.ByteCount < minByteCount || control.ByteCount > maxByteCount)
        return RM_STATUS_ERROR_CNA_MAXIMUM;
    const bool isEndless = control.NumCycles == 0;
    RM_STATUS firstFailure = RM_STATUS_OK;
    for (uint32_t remainingCycles = control.NumCycles; isEndless || remainingCycles;) {
        if (!std::atomic_ref(control.RunTest).load())
            return MAL_TEST_CANCELLED;
        const uint32_t cycles = isEndless ? CYCLES_PER_CHUNK : std::min(remainingCycles, CYCLES_PER_CHUNK);
        remainingCycles -= std::min(remainingCycles, cycles);  // remains 0 in an endless test
        const RM_STATUS status = runTestChunk(cycles);
        if (status && control.StopOnError)
            return status;
        if (!firstFailure)
            firstFailure = status;
    }
    return firstFailure;
}

RM_STATUS RunDIZADmaTest(int32_t controller, DIZA_DiagCtl* control)
{
    constexpr uint32_t MIN_BYTE_COUNT = 4, MAX_BYTE_COUNT = 4096;
    return runTestInChunks(*control, MIN_BYTE_COUNT, MAX_BYTE_COUNT,
                           [&](uint32_t cycles) { return RunOneDmaTest(controller, cycles, control); });
}

// Runs the action "NetworkLoopBackTest" of the service: the port receives the data that it sends.
RM_STATUS RunNUVINWLoopbackTest(int32_t controller, int32_t port, DIZA_DiagCtl* control)
{
    constexpr uint32_t MIN_BYTE_COUNT = 64, MAX_BYTE_COUNT = 8192;
    return runTestInChunks(*control, MIN_BYTE_COUNT, MAX_BYTE_COUNT,
                           [&](uint32_t cycles) { return RunOneNWLoopbackTest(controller, port, cycles, control); });
}

// ---- 10GBASE-T

RM_STATUS RunMDIOSelfTest(int32_t port, uint32_t* result)
{
    constexpr uint32_t TEST_FAILED = 1;
    *result = TEST_FAILED;
    uint32_t readResult = 0;  // do not read into *result: a failed read stores 0, which means that the port has passed
    if (const RM_STATUS failed = MAL_10GBaseT_SelfTest(port))
        return failed;
    if (const RM_STATUS failed = MAL_10GBaseT_GetSelfTestResult(port, &readResult))
        return failed;
    *result = readResult;
    return RM_STATUS_OK;
}

// Tests the cable of a port. TDR (time-domain reflectometry) finds faults by the reflections of a signal.
RM_STATUS RunTDRTest(int32_t port, Mal10GBaseTTdrResult* result)
{
    if (const RM_STATUS failed = MAL_10GBaseT_RunTDR(port))
        return failed;
    return MAL_10GBaseT_GetTDRResult(port, result);
}
