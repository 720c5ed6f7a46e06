// Runs the diagnostic tests on a Fibre Channel adapter. Unless the comment of a function says otherwise:
// - The caller must hold the semaphore of the port.
// - The results show the outcome (see Results.h). The diagnostics service ignores the return value.
// - The port runs only one test of each kind at a time.
// - The port is back in service when the function returns.
#pragma once

#include <cstring>
#include <string_view>

#include "RmDiag.h"
#include "rmapi/adapters/readings/Readings.h"

class LoopbackMode;

// Converts the test pattern of a caller. The text may be null. A pattern of RM_DIAG_PATTERN_SIZE bytes has no
// terminating zero.
inline std::string_view patternView(const char* text)
{
    return text ? std::string_view(text, strnlen(text, RM_DIAG_PATTERN_SIZE)) : std::string_view();
}

// ---- Marks that show which kinds of test are running on a board
//
// The marks are valid only in this process, but a marked D_Port test also excludes D_Port tests of other processes.
// Functions of converged adapters have no marks. For them, SetInUse() always returns true.

void Diag_Init();  // the first call clears all marks, later calls do nothing
// Marks that a test of this kind is running. Returns false if there already is such a mark.
bool SetInUse(int board, RM_DIAG_TEST kind);
void ClearInUse(int board, RM_DIAG_TEST kind);
// Removes all marks. A forked child process must call this function, because the tests of its parent do not run in the
// child.
void forgetRunningTests();
bool IsSameTestRunning(int board, RM_DIAG_TEST kind);

// ---- The tests

// Runs the power-on self test. An overheated adapter stays out of service afterwards.
RM_STATUS Diag_RunPostTest(int board, rm_diag_results* results);
// `internal` is 1 for a loopback inside the adapter, and 0 for a loopback plug. If results->TrunkLink is not 0, tests
// only the link with this number. If statisticsMode is RM_DIAG_STATS_NONE, `statistics` and `additional` may be null.
RM_STATUS Diag_RunLoopbackTest(int board, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                               rm_diag_results* results, uint8_t infinite, const char* pattern, uint32_t statisticsMode,
                               HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional);
// Switches loopback mode off and on again. If this fails, resets the port and tries again. Returns 0 if the port is in
// loopback mode, and otherwise 1.
int RetryConfigLoopback(int board, uint8_t internal, rm_diag_results* results, LoopbackMode& loopback);
RM_STATUS Diag_RunPCILoopbackTest(int board, uint32_t cycles, uint8_t stopOnError, rm_diag_results* results,
                                  uint8_t infinite, const char* pattern);
RM_STATUS Diag_RunEchoTest(int board, const HBA_NAME* destination, uint32_t cycles, uint8_t stopOnError,
                           rm_diag_results* results, uint8_t infinite, const char* pattern);
// Traces the route to a port of the fabric. The caller must not hold the semaphore of the port. DiagStatus receives the
// result of FCTraceRoute(), or RM_DIAG_STATUS_ERROR if the test was canceled.
RM_STATUS Diag_RunFTRTest(int board, HBA_NAME destination, uint32_t token, void* unused, void* unused2,
                          rm_diag_results* results, _RM_DiagResultsFTR* route);

// The argument `context` of FTR_CTCallback() points to this record.
struct FTR_Context {
    uint32_t token;  // identifies the trace
    uint32_t* flag;  // becomes 1 when the fabric reports the route
};
// Accepts each CT command that the fabric sends to a port. Sets the flag in the context if the command reports the
// route of its trace.
RM_API void FTR_CTCallback(uint32_t board, uint32_t gsType, const void* command, uint32_t size, uint32_t tag,
                           void* context);

// ---- Functions whose caller must hold the semaphore of the port

// Reads the counters of a port. Returns RM_STATUS_ERROR_INVALID_ARG if a pointer is null, RM_STATUS_ERROR_NOT_FOUND if
// the HBA API does not list the port, or the status of HBA_GetPortStatistics().
RM_STATUS Diag_GetPortStatistics(int board, HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional);
// Subtracts the counters "before" a test from those "after" the test. A counter that the driver does not support keeps
// the value -1.
RM_STATUS Diag_GetDifferenceStatistics(HBA_PORTSTATISTICS* after, const HBA_PORTSTATISTICS* before,
                                       AddlHbaStatistics* additionalAfter, const AddlHbaStatistics* additionalBefore);

// Reads whether the beacon is on. After a failure, the state is RM_BEACON_UNKNOWN.
RM_STATUS Diag_GetBeaconState(int board, uint8_t* state);
// Switches the beacon on or off. The adapter switches the beacon off again after the given number of seconds. If
// `seconds` is 0, the beacon stays on. SLI-3 adapters ignore `seconds`.
RM_STATUS Diag_SetBeaconState(int board, uint8_t state, uint16_t seconds);
