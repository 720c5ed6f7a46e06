// The entry points of the diagnostics for local ports. A function first checks that the port supports the operation,
// and then passes it to the diagnostics service (DiagService.h).
//
// The arguments and status codes are those of the public functions in RmDiag.h. The public functions have already
// checked the arguments. All functions return RM_STATUS_ERROR_NOT_DOVOVE_PORT for an unknown port.
#pragma once

#include "RmDiag.h"
#include "rmapi/adapters/readings/Readings.h"

RM_STATUS _IntDiagInit();  // does nothing and returns RM_STATUS_OK: the service starts when it is first used
// Cancels all tests, and waits until their ports are back in service. This also happens when the process exits. The
// service starts again when it is next used.
void stopDiagnostics();
RM_API void CRM_CancelDiagnostics();  // cancels all tests, but neither waits for them nor stops the service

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
// Tests one link of a trunk. The links of the adapter are counted from 1.
RM_STATUS _IntDiagTrunkedLoopBackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint8_t link, uint32_t cycles,
                                      uint8_t stopOnError, uint32_t* handle, uint8_t infinite, const char* pattern);
RM_STATUS _IntDiagPciLoopBackTest(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle);
RM_STATUS _IntDiagPciLoopBackTestV2(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                                    uint8_t infinite, const char* pattern);
RM_STATUS _IntDiagEchoTest(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError, uint32_t* handle);
RM_STATUS _IntDiagEchoTestV2(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError,
                             uint32_t* handle, uint8_t infinite, const char* pattern);
// Starts a firmware download as a test. The status of the download is stored in the field AddlErrInfo of the results.
// Returns RM_STATUS_ERROR_INVALID_ARG if the file name is null, and RM_STATUS_ERROR_NO_RESOURCE if memory is short.
RM_STATUS _IntDiagDownloadFW(HBA_NAME port, const char* file, uint32_t option, uint32_t* handle);
RM_STATUS _IntDiagRunMDIOSelfTest(HBA_NAME port, uint32_t* handle);
RM_STATUS _IntDiagRunTDRTest(HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS* unused);
RM_STATUS _IntDiagRunFTRTest(HBA_NAME port, HBA_NAME destination, uint32_t* handle);
RM_STATUS _IntDiagRunDPort(HBA_NAME port, uint32_t* handle);

// ---- Results of a test, and canceling it. The result records are cleared before they are filled.

RM_STATUS _IntDiagGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results);
RM_STATUS _IntFTRGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results, _RM_DiagResultsFTR* route);
// Returns RM_STATUS_ERROR_TEST_RUNNING while the D_Port test is running, and RM_STATUS_ERROR_HBA_BUSY if the semaphore
// of the port cannot be acquired. After the test has finished, each call returns its final status.
RM_STATUS _IntDPortGetResults(HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results);
RM_STATUS _IntDiagGetPortStatResults(HBA_NAME port, uint32_t handle, HBA_PORTSTATISTICS* statistics,
                                     AddlHbaStatistics* additional);
RM_STATUS _IntDiagCancelDiagnostic(HBA_NAME port, uint32_t handle);

// ---- Reading data, and the beacon. These functions run on the thread of the caller.

// The buffer must have 256 bytes, or 316 bytes if count is more than 256.
RM_STATUS _IntDiagReadPCIRegisters(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count);
RM_STATUS _IntDiagReadPCIRegistersV2(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count);
RM_STATUS _IntDiagGetLoadListParams(HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list);
RM_STATUS _IntDiagGetWakeupParams(HBA_NAME port, RM_WAKEUP_PARAMS* params);
RM_STATUS _IntDiagGetLoopMap(HBA_NAME port, _RM_LOOPMAP* map);
RM_STATUS _IntDiagBeacon(HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds);
RM_STATUS _IntDiagBeaconState(HBA_NAME port, RM_BEACON_STATE* state);

RM_API int IsTrunkingEnabled(int board);  // returns 1 if the port is a trunk, and 0 if not or if this cannot be read
