// Requests that start, poll and cancel tests on remote hosts (see RmDiag.h). Tests on different hosts can have the same
// handle. If no reply arrives, requests that start or cancel a test return RM_STATUS_ERROR, without the reason.
#pragma once

#include "RmDiag.h"

RM_API RM_STATUS RRM_DiagRunPOST(HBA_NAME host, HBA_NAME port, uint32_t* handle);
RM_API RM_STATUS RRM_DiagLoopBackTest(HBA_NAME host, HBA_NAME port, uint8_t internal, uint32_t cycles,
                                      uint8_t stopOnError, uint32_t* handle);
RM_API RM_STATUS RRM_DiagLoopBackTestV2(HBA_NAME host, HBA_NAME port, uint8_t internal, uint32_t cycles,
                                        uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern);
RM_API RM_STATUS RRM_DiagLoopBackTestV3(HBA_NAME host, HBA_NAME port, RM_DIAG_LB_TYPE type, uint32_t cycles,
                                        uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern);
RM_API RM_STATUS RRM_DiagTrunkedLoopBackTest(HBA_NAME host, HBA_NAME port, uint8_t type, uint8_t lane, uint32_t cycles,
                                             uint8_t stopOnError, uint32_t* handle, int32_t infinite,
                                             const char* pattern);
RM_API RM_STATUS RRM_DiagPciLoopBackTest(HBA_NAME host, HBA_NAME port, uint32_t cycles, uint8_t stopOnError,
                                         uint32_t* handle);
RM_API RM_STATUS RRM_DiagPciLoopBackTestV2(HBA_NAME host, HBA_NAME port, uint32_t cycles, uint8_t stopOnError,
                                           uint32_t* handle, uint8_t infinite, const char* pattern);
RM_API RM_STATUS RRM_DiagEchoTest(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t cycles,
                                  uint8_t stopOnError, uint32_t* handle);
RM_API RM_STATUS RRM_DiagEchoTestV2(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t cycles,
                                    uint8_t stopOnError, uint32_t* handle, int32_t infinite, const char* pattern);
RM_API RM_STATUS RRM_DiagDPortTest(HBA_NAME host, HBA_NAME port, uint32_t unused, uint32_t* handle);
RM_API RM_STATUS RRM_DiagMDIOSelfTest(HBA_NAME host, HBA_NAME port, uint32_t* handle);
RM_API RM_STATUS RRM_DiagRunTDR(HBA_NAME host, HBA_NAME port, uint32_t* handle, _RM_TDR_RESULTS* unused);
RM_API RM_STATUS RRM_DiagRunFTR(HBA_NAME host, HBA_NAME port, HBA_NAME destination, uint32_t* handle);
RM_API RM_STATUS RRM_DiagGetResults(HBA_NAME host, HBA_NAME port, uint32_t handle, rm_diag_results* results);
RM_API RM_STATUS RRM_DiagGetResultsFTR(HBA_NAME host, HBA_NAME port, uint32_t handle, rm_diag_results* results,
                                       _RM_DiagResultsFTR* route);
RM_API RM_STATUS RRM_DiagGetResultsDPort(HBA_NAME host, HBA_NAME port, uint32_t handle,
                                         _RM_DIAG_RESULTS_DPORT* results);
RM_API RM_STATUS RRM_DiagCancelDiagnostic(HBA_NAME host, HBA_NAME port, uint32_t handle);
RM_API RM_STATUS RRM_DiagSetNVP(HBA_NAME host, HBA_NAME port, uint32_t nvp);
RM_API RM_STATUS RRM_SetAdvertisedLineRate(HBA_NAME host, HBA_NAME port, uint64_t rate);
