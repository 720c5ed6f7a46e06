// Diagnostics for local ports. Most functions check that the port supports the operation, and then call the diagnostics
// service (DiagService.h). The public functions in RmDiag.h have already checked the arguments.
#pragma once

#include "RmDiag.h"
#include "rmapi/adapters/readings/Readings.h"

// Does nothing and returns RM_STATUS_OK. The service starts automatically at the first test.
RM_STATUS _IntDiagInit();
// Stops the service: cancels all tests, and waits until their ports are back in service. The service starts again at
// the next test. If the process exits, the service also stops.
void stopDiagnostics();
// Cancels all tests, but does not wait for them.
RM_API void CRM_CancelDiagnostics();

// Reads the version of the diagnostics. Returns RM_STATUS_ERROR_NO_DIAGNOSTICS if the port does not support them.
RM_STATUS _IntDiagAvailable(HBA_NAME port, uint32_t* version);

// ---- Starting a test

RM_STATUS _IntDiagRunPOST(HBA_NAME port, uint32_t* handle);
RM_STATUS _IntDiagLoopBackTest(HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError, uint32_t* handle);
RM_STATUS _IntDiagLoopBackTestV2(HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError,
                                 uint32_t* handle, uint8_t infinite, const char* pattern);
RM_STATUS _IntDiagLoopBackTestV3(HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles, uint8_t stopOnError,
                                 uint32_t* handle, uint8_t infinite, const char* pattern);
RM_STATUS _IntDiagLoopBackTestV4(HBA_NAME port, const LoopbackTestParams* params);
// Tests one link of a trunk. The first link of the adapter has the number 1.
RM_STATUS _IntDiagTrunkedLoopBackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint8_t link, uint32_t cycles,
                                      uint8_t stopOnError, uint32_t* handle, uint8_t infinite, const char* pattern);
RM_STATUS _IntDiagPciLoopBackTest(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle);
RM_STATUS _IntDiagPciLoopBackTestV2(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                                    uint8_t infinite, const char* pattern);
RM_STATUS _IntDiagEchoTest(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError, uint32_t* handle);
RM_STATUS _IntDiagEchoTestV2(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                             uint32_t* handle, uint8_t infinite, const char* pattern);
// Starts a firmware download in the background. The field AddlErrInfo of the test results receives the status of the
// download. Returns RM_STATUS_ERROR_INVALID_ARG if `file` is null, and RM_STATUS_ERROR_NO_RESOURCE if there is not
// enough memory.
RM_STATUS _IntDiagDownloadFW(HBA_NAME port, const char* file, uint32_t option, uint32_t* handle);
RM_STATUS _IntDiagRunMDIOSelfTest(HBA_NAME port, uint32_t* handle);                      // tests a PHY
RM_STATUS _IntDiagRunTDRTest(HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS* unused);  // tests a cable
// Starts a trace route (FTR stands for "frame trace route").
RM_STATUS _IntDiagRunFTRTest(HBA_NAME port, HBA_NAME destination, uint32_t* handle);
RM_STATUS _IntDiagRunDPort(HBA_NAME port, uint32_t* handle);

// ---- Results of a test, and canceling it
//
// The functions clear the records of the caller before they fill them.

RM_STATUS _IntDiagGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results);
RM_STATUS _IntFTRGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results, _RM_DiagResultsFTR* route);
// Returns the final status of a D_Port test that has finished. Returns RM_STATUS_ERROR_TEST_RUNNING while the test is
// running, and RM_STATUS_ERROR_HBA_BUSY if the semaphore of the port cannot be acquired.
RM_STATUS _IntDPortGetResults(HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results);
RM_STATUS _IntDiagGetPortStatResults(HBA_NAME port, uint32_t handle, HBA_PORTSTATISTICS* statistics,
                                     AddlHbaStatistics* additional);
RM_STATUS _IntDiagCancelDiagnostic(HBA_NAME port, uint32_t handle);

// ---- Reading data, and the beacon

// These two functions may write more than `count` bytes. The buffer must have 256 bytes, or sizeof(PcieConfigRecord) =
// 316 bytes if `count` is more than 256.
RM_STATUS _IntDiagReadPCIRegisters(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count);
RM_STATUS _IntDiagReadPCIRegistersV2(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count);
RM_STATUS _IntDiagGetLoadListParams(HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list);
RM_STATUS _IntDiagGetWakeupParams(HBA_NAME port, RM_WAKEUP_PARAMS* params);
RM_STATUS _IntDiagGetLoopMap(HBA_NAME port, _RM_LOOPMAP* map);
RM_STATUS _IntDiagBeacon(HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds);  // switches the beacon on or off
RM_STATUS _IntDiagBeaconState(HBA_NAME port, RM_BEACON_STATE* state);

// Returns 1 if the port is a trunk. Returns 0 if it is not, or if this cannot be read.
RM_API int IsTrunkingEnabled(int board);
