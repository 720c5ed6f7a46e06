// Runs the tests of a converged adapter. The parameter `controller` is a tag that MAL_EnumerateBandcores() has
// returned.
#pragma once

#include "rmapi/cna/mal/MalPhy.h"

enum MalLoopback : uint8_t { MAL_MAC_LOOPBACK = 1, MAL_PHY_LOOPBACK = 2, MAL_EXTERNAL_LOOPBACK = 3 };

// The settings and the result of a test. A test transfers a block of data in each cycle.
struct DIZA_DiagCtl {
    uint8_t RunTest;  // the caller sets this to 1 before the test; another thread can store 0 atomically to cancel it
    uint8_t StopOnError;
    uint8_t LBTest;  // MalLoopback
    char TestPattern[9];
    uint32_t ByteCount;    // the size of a block of data
    uint32_t NumCycles;    // 0 runs the test until it is cancelled
    uint32_t ComplCycles;  // the test adds the number of completed cycles
    uint32_t ErrorCycles;  // the tests do not count errors, so this counter and the next ones never change
    uint32_t XmitErrors;
    uint32_t RecvErrors;
    uint32_t OtherErrors;
    uint32_t DataMiscompares;
};

constexpr RM_STATUS MAL_TEST_CANCELLED = 22;

// `loopbackSupported` receives a MalState.
RM_API RM_STATUS MAL_GetDiagnosticsProperties(int32_t controller, int32_t* loopbackSupported);
// Puts two ports into loopback mode. For the loopback of one port, both parameters are this port. `kind` is a
// MalLoopback. Returns RM_STATUS_ERROR_PARAM_VALUE if `kind` is unknown.
RM_API RM_STATUS MAL_EnterLoopbackMode(int32_t controller, int32_t firstPort, int32_t secondPort, int kind);
RM_API RM_STATUS MAL_ExitLoopbackMode(int32_t controller, int32_t firstPort, int32_t secondPort);

// These functions run all cycles of a test in chunks. Between two chunks, another thread can cancel the test. They
// return the first failure, MAL_TEST_CANCELLED, or RM_STATUS_ERROR_CNA_MAXIMUM if `ByteCount` is too small or too
// large.
RM_STATUS RunDIZADmaTest(int32_t controller, DIZA_DiagCtl* control);
RM_STATUS RunNUVINWLoopbackTest(int32_t controller, int32_t portNumber, DIZA_DiagCtl* control);
// These functions run one chunk of a test. RunOneNWLoopbackTest() takes the port out of loopback mode even if the test
// fails.
RM_STATUS RunOneDmaTest(int32_t controller, uint32_t cycles, DIZA_DiagCtl* control);
RM_STATUS RunOneNWLoopbackTest(int32_t controller, int32_t portNumber, uint32_t cycles, DIZA_DiagCtl* control);

// ---- Tests of a 10GBASE-T port. `port` is the tag of the port.

// Runs the self-test of the port. `result` is 0 if the port has passed the test, and 1 if the test did not run or its
// result cannot be read.
RM_STATUS RunMDIOSelfTest(int32_t port, uint32_t* result);
// Tests the cable of the port (see Mal10GBaseTTdrResult).
RM_STATUS RunTDRTest(int32_t port, Mal10GBaseTTdrResult* result);
