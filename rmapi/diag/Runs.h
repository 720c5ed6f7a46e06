// The functions that run the diagnostic tests on an adapter.
//
// A worker of the diagnostics service calls such a function while it holds the semaphore of the port. The function
// writes the outcome into the results (see Results.h). Its return value only appears in traces. It is
// RM_STATUS_ERROR_TEST_RUNNING if a test of the same kind is already running on the port. Unless a comment below says
// otherwise, the port is back in service when the function returns.
#pragma once

#include <cstring>
#include <string_view>

#include "RmDiag.h"
#include "rmapi/adapters/readings/Readings.h"

class LoopbackMode;

// Returns the test pattern of a caller. A pattern of RM_DIAG_PATTERN_SIZE bytes has no NUL at its end.
inline std::string_view patternView(const char* text)
{
    return text ? std::string_view(text, strnlen(text, RM_DIAG_PATTERN_SIZE)) : std::string_view();
}

// ---- Marks that show which kinds of test are running on a board
//
// The marks are valid within this process. Only the mark of a D_Port test also keeps other processes from starting such
// a test on the port. The functions of converged adapters (boards from 256) have no marks: SetInUse() always returns
// true for them.

void Diag_Init();                             // clears all marks when it is first called
bool SetInUse(int board, RM_DIAG_TEST kind);  // returns false if a test of this kind is already running
void ClearInUse(int board, RM_DIAG_TEST kind);
void clearAllInUse();  // must be called in a forked child process, which does not run the tests of its parent
bool IsSameTestRunning(int board, RM_DIAG_TEST kind);

// ---- The tests

// Runs the power-on self test. If the adapter reports that it is overheated, it stays out of service.
RM_STATUS Diag_RunPostTest(int board, rm_diag_results* results);
// Runs a loopback on the port. If results->TrunkLink is not 0, only this link of a trunk is tested. The pointers to the
// statistics may be null if statisticsMode is RM_DIAG_STATS_NONE.
RM_STATUS Diag_RunLoopbackTest(int board, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                               rm_diag_results* results, uint8_t infinite, const char* pattern, uint32_t statisticsMode,
                               HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional);
// Switches the loopback off and on again, and resets the port if one of these steps fails. Returns 0 if the port is in
// loopback again. Otherwise, returns 1 and stores the reason in the results.
int RetryConfigLoopback(int board, uint8_t internal, rm_diag_results* results, LoopbackMode& loopback);
RM_STATUS Diag_RunPCILoopbackTest(int board, uint32_t cycles, uint8_t stopOnError, rm_diag_results* results,
                                  uint8_t infinite, const char* pattern);
RM_STATUS Diag_RunEchoTest(int board, const HBA_NAME* destination, uint32_t cycles, uint8_t stopOnError,
                           rm_diag_results* results, uint8_t infinite, const char* pattern);
// Traces the route to a port of the fabric. The caller must not hold the semaphore of the port. The field DiagStatus
// receives the result of FCTraceRoute(), or RM_DIAG_STATUS_ERROR if the test was canceled.
RM_STATUS Diag_RunFTRTest(int board, HBA_NAME destination, uint32_t token, void* unused, void* unused2,
                          rm_diag_results* results, _RM_DiagResultsFTR* route);

// Handles a CT command that the fabric sends to a port. The function accepts each command. If the command reports a
// traced route and contains the token of the context, the function sets the flag of the context to 1.
struct FTR_Context {
    uint32_t token;
    uint32_t* flag;
};
RM_API void FTR_CTCallback(uint32_t board, uint32_t gsType, const void* command, uint32_t size, uint32_t tag,
                           void* context);

// ---- Functions whose caller must hold the semaphore of the port

// Reads the counters of a port. Returns RM_STATUS_ERROR_INVALID_ARG if a pointer is null, RM_STATUS_ERROR_NOT_FOUND if
// the HBA API does not list the port, or the status of HBA_GetPortStatistics().
RM_STATUS Diag_GetPortStatistics(int board, HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional);
// Replaces the counters in the two "after" records by their increase since the "before" records. A counter that the
// driver does not support is -1. Returns RM_STATUS_ERROR_INVALID_ARG if a pointer is null.
RM_STATUS Diag_GetDifferenceStatistics(HBA_PORTSTATISTICS* after, const HBA_PORTSTATISTICS* before,
                                       AddlHbaStatistics* additionalAfter, const AddlHbaStatistics* additionalBefore);

// Reads whether the beacon is on. After a failure, the state is RM_BEACON_UNKNOWN.
RM_STATUS Diag_GetBeaconState(int board, uint8_t* state);
// Switches the beacon on or off. After the number of seconds, the adapter switches the beacon off again. 0 means
// never. SLI-3 adapters ignore the number.
RM_STATUS Diag_SetBeaconState(int board, uint8_t state, uint16_t seconds);
