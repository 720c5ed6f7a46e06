// Tests that a converged adapter runs. A controller is the node that has "Diagnostics" below it.
#pragma once

#include "rmapi/cna/mal/MalPhy.h"

enum MalLoopback : uint8_t { MAL_MAC_LOOPBACK = 1, MAL_PHY_LOOPBACK = 2, MAL_EXTERNAL_LOOPBACK = 3 };

struct DIZA_DiagCtl {
    uint8_t RunTest;  // another thread cancels by storing 0, atomically
    uint8_t StopOnError;
    uint8_t LBTest;  // MalLoopback
    char TestPattern[9];
    uint32_t ByteCount;
    uint32_t NumCycles;    // 0: until it is cancelled
    uint32_t ComplCycles;  // is added to; the rest is left alone
    uint32_t ErrorCycles;
    uint32_t XmitErrors;
    uint32_t RecvErrors;
    uint32_t OtherErrors;
    uint32_t DataMiscompares;
};

constexpr RM_STATUS MAL_TEST_CANCELLED = 22;

RM_API RM_STATUS MAL_GetDiagnosticsProperties(int32_t controller, int32_t* loopbackSupported);  // a MalState
RM_API RM_STATUS MAL_EnterLoopbackMode(int32_t controller, int32_t firstPort, int32_t secondPort, int kind);
RM_API RM_STATUS MAL_ExitLoopbackMode(int32_t controller, int32_t firstPort, int32_t secondPort);

// All cycles, in chunks that the service takes: the first failure, MAL_TEST_CANCELLED, or 107 for a byte count out of
// range.
RM_STATUS RunDIZADmaTest(int32_t controller, DIZA_DiagCtl* control);
RM_STATUS RunNUVINWLoopbackTest(int32_t controller, int32_t portNumber, DIZA_DiagCtl* control);
// One chunk. However a loopback ends, the port is told to leave that mode.
RM_STATUS RunOneDmaTest(int32_t controller, uint32_t cycles, DIZA_DiagCtl* control);
RM_STATUS RunOneNWLoopbackTest(int32_t controller, int32_t portNumber, uint32_t cycles, DIZA_DiagCtl* control);

// By the tag of a 10GBASE-T port.
RM_STATUS RunMDIOSelfTest(int32_t port, uint32_t* result);  // result 1 when the test did not run
RM_STATUS RunTDRTest(int32_t port, Mal10GBaseTTdrResult* result);
