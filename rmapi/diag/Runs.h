// What the tests do with an adapter. A body runs on a worker, under the port's semaphore, and tells in its record
// (Results.h) how the test went; the status that it returns is for traces. 60: such a test runs on the board already.
// It leaves the port in service, however it ends.
#pragma once

#include <cstring>
#include <string_view>

#include "RmDiag.h"
#include "rmapi/adapters/readings/Readings.h"

class LoopbackMode;

// A caller's pattern, which has no end when it fills its bytes.
inline std::string_view patternView(const char* text)
{
    return text ? std::string_view(text, strnlen(text, RM_DIAG_PATTERN_SIZE)) : std::string_view();
}

// ---- Which kinds of test run on a board: in this process, and for the link test in all. Functions that only the
// converged model knows are never marked.

void Diag_Init();
bool SetInUse(int board, RM_DIAG_TEST kind);  // false: it was marked already
void ClearInUse(int board, RM_DIAG_TEST kind);
void clearAllInUse();  // in a forked child
bool IsSameTestRunning(int board, RM_DIAG_TEST kind);

// ---- The tests

// An overheated adapter stays stopped.
RM_STATUS Diag_RunPostTest(int board, rm_diag_results* results);
// On one link of a trunk when the record names one. The statistics are needed for a mode other than RM_DIAG_STATS_NONE.
RM_STATUS Diag_RunLoopbackTest(int board, uint8_t internal, uint32_t cycles, uint8_t stopOnError, rm_diag_results* results,
                               uint8_t infinite, const char* pattern, uint32_t statisticsMode,
                               HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional);
// Enters loopback anew, with resets where that takes them. 0, or 1 with the reason in the record.
int RetryConfigLoopback(int board, uint8_t internal, rm_diag_results* results, LoopbackMode& loopback);
RM_STATUS Diag_RunPCILoopbackTest(int board, uint32_t cycles, uint8_t stopOnError, rm_diag_results* results, uint8_t infinite,
                                  const char* pattern);
RM_STATUS Diag_RunEchoTest(int board, const HBA_NAME* destination, uint32_t cycles, uint8_t stopOnError,
                           rm_diag_results* results, uint8_t infinite, const char* pattern);
// Runs without the semaphore. The record gets the result of FCTraceRoute, or 1 when it was cancelled.
RM_STATUS Diag_RunFTRTest(int board, HBA_NAME destination, uint32_t token, void* unused, void* unused2,
                          rm_diag_results* results, _RM_DiagResultsFTR* route);

// For CT commands that come from the fabric: accepts each, and sets the flag when a traced route brings the token.
struct FTR_Context {
    uint32_t token;
    uint32_t* flag;
};
RM_API void FTR_CTCallback(uint32_t board, uint32_t gsType, const void* command, uint32_t size, uint32_t tag,
                           void* context);

// ---- For whoever holds the port's semaphore

// 4 without a record, 72 for a port that the HBA API does not know, or its status.
RM_STATUS Diag_GetPortStatistics(int board, HBA_PORTSTATISTICS* statistics, AddlHbaStatistics* additional);
// Subtracts in place; a counter that the driver does not keep stays -1. 0, or 4 without a record.
RM_STATUS Diag_GetDifferenceStatistics(HBA_PORTSTATISTICS* after, const HBA_PORTSTATISTICS* before,
                                       AddlHbaStatistics* additionalAfter, const AddlHbaStatistics* additionalBefore);

// The state is RM_BEACON_UNKNOWN after a failure. Older adapters know no duration.
RM_STATUS Diag_GetBeaconState(int board, uint8_t* state);
RM_STATUS Diag_SetBeaconState(int board, uint8_t state, uint16_t seconds);
