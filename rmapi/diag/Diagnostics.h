// The entries of the diagnostics: they test what a port is capable of and hand over to the service (DiagService.h).
// Arguments and statuses are those of the public calls in RmDiag.h, whose checks they do not repeat; 190 for a port
// that the service does not know.
#pragma once

#include "RmDiag.h"
#include "rmapi/adapters/readings/Readings.h"

RM_STATUS _IntDiagInit();  // 0: the service starts by itself, at its first use
// Cancels all tests and waits until their ports are back in service. The end of the process does the same. The next use
// starts the service anew.
void stopDiagnostics();
RM_API void CRM_CancelDiagnostics();  // the same without waiting, and the service goes on

// 0 with the version of the tests that the port can run; 63: none, 190: unknown port.
RM_STATUS _IntDiagAvailable(HBA_NAME port, uint32_t* version);

// ---- Starts

RM_STATUS _IntDiagRunPOST(HBA_NAME port, uint32_t* handle);
RM_STATUS _IntDiagLoopBackTest(HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError, uint32_t* handle);
RM_STATUS _IntDiagLoopBackTestV2(HBA_NAME port, uint8_t internal, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                                 uint8_t infinite, const char* pattern);
RM_STATUS _IntDiagLoopBackTestV3(HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                                 uint8_t infinite, const char* pattern);
RM_STATUS _IntDiagLoopBackTestV4(HBA_NAME port, const LoopbackTestParams* params);
// link: of the adapter, counted from 1.
RM_STATUS _IntDiagTrunkedLoopBackTest(HBA_NAME port, RM_DIAG_LB_TYPE type, uint8_t link, uint32_t cycles, uint8_t stopOnError,
                                      uint32_t* handle, uint8_t infinite, const char* pattern);
RM_STATUS _IntDiagPciLoopBackTest(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle);
RM_STATUS _IntDiagPciLoopBackTestV2(HBA_NAME port, uint32_t cycles, uint8_t stopOnError, uint32_t* handle, uint8_t infinite,
                                    const char* pattern);
RM_STATUS _IntDiagEchoTest(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError, uint32_t* handle);
RM_STATUS _IntDiagEchoTestV2(HBA_NAME port, HBA_NAME destination, uint32_t cycles, uint8_t stopOnError, uint32_t* handle,
                             uint8_t infinite, const char* pattern);
// RMDL_DownloadFirmware as a test, which has its status in AddlErrInfo. 4 without a file's name, 8 without memory.
RM_STATUS _IntDiagDownloadFW(HBA_NAME port, const char* file, uint32_t option, uint32_t* handle);
RM_STATUS _IntDiagRunMDIOSelfTest(HBA_NAME port, uint32_t* handle);
RM_STATUS _IntDiagRunTDRTest(HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS* unused);
RM_STATUS _IntDiagRunFTRTest(HBA_NAME port, HBA_NAME destination, uint32_t* handle);
RM_STATUS _IntDiagRunDPort(HBA_NAME port, uint32_t* handle);

// ---- By handle. The records are cleared first.

RM_STATUS _IntDiagGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results);
RM_STATUS _IntFTRGetResults(HBA_NAME port, uint32_t handle, rm_diag_results* results, _RM_DiagResultsFTR* route);
// The first answer other than 60 and 64 ends the test; it is kept, and repeated.
RM_STATUS _IntDPortGetResults(HBA_NAME port, uint32_t handle, _RM_DIAG_RESULTS_DPORT* results);
RM_STATUS _IntDiagGetPortStatResults(HBA_NAME port, uint32_t handle, HBA_PORTSTATISTICS* statistics,
                                     AddlHbaStatistics* additional);
RM_STATUS _IntDiagCancelDiagnostic(HBA_NAME port, uint32_t handle);

// ---- Reads and the beacon, on the caller's thread

// The buffer takes 256 bytes, or 316 when more than 256 are asked for.
RM_STATUS _IntDiagReadPCIRegisters(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count);
RM_STATUS _IntDiagReadPCIRegistersV2(HBA_NAME port, uint32_t offset, void* buffer, uint32_t count);
RM_STATUS _IntDiagGetLoadListParams(HBA_NAME port, RM_FLASHLOADLIST_PARAMS* list);
RM_STATUS _IntDiagGetWakeupParams(HBA_NAME port, RM_WAKEUP_PARAMS* params);
RM_STATUS _IntDiagGetLoopMap(HBA_NAME port, _RM_LOOPMAP* map);
RM_STATUS _IntDiagBeacon(HBA_NAME port, RM_BEACON_STATE state, uint16_t seconds);
RM_STATUS _IntDiagBeaconState(HBA_NAME port, RM_BEACON_STATE* state);

RM_API int IsTrunkingEnabled(int board);  // 1 when the port has a trunk of links, else 0
