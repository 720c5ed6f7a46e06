// The maintenance console of the FCoE chip. Each function with the prefix CRM_ZozoviTest sends one command to the chip,
// and prints the name and the response of the command to standard output. The console calls such a function a "test".
// The functions do not acquire a semaphore, and do not put the chip into maintenance mode.
#pragma once

#include "RmTypes.h"

// Runs the test with this number. RM_ZozoviTest() in RmChip.h explains the numbers and parameters. Returns
// RM_STATUS_ERROR_INVALID_ARG for an unknown number.
RM_API RM_STATUS CRM_ZozoviTest(int board, uint32_t test, uint32_t p1, uint32_t p2, uint32_t p3, uint32_t p4,
                                uint32_t p5, uint32_t p6);

RM_API RM_STATUS CRM_ZozoviTest_ResetOp(int board);
RM_API RM_STATUS CRM_ZozoviTestResetGold(int board);
RM_API RM_STATUS CRM_ZozoviTest_SetMaintMode(int board);
RM_API RM_STATUS CRM_ZozoviTest_SetNormMode(int board);
// Returns RM_STATUS_ERROR_PARAM_VALUE if `count` is above 1024 words.
RM_API RM_STATUS CRM_ZozoviTest_ReadMem(int board, uint32_t address, uint32_t count);
// Returns RM_STATUS_ERROR_INVALID_ARG if `count` is above 4 words.
RM_API RM_STATUS CRM_ZozoviTest_WriteMem(int board, uint32_t address, uint32_t count, uint32_t word0, uint32_t word1,
                                         uint32_t word2, uint32_t word3);
RM_API RM_STATUS CRM_ZozoviTest_SetFruData(int board, uint32_t mac0High, uint32_t mac0Low, uint32_t mac1High,
                                           uint32_t mac1Low, uint32_t flags);
RM_API RM_STATUS CRM_ZozoviTest_Loopback(int board, uint32_t portId, uint32_t mode);
RM_API RM_STATUS CRM_ZozoviTest_Diag(int board, uint32_t loops);
RM_API RM_STATUS CRM_ZozoviTest_Panic(int board);

RM_API RM_STATUS CRM_ZozoviTest_GetConfig(int board);
RM_API RM_STATUS CRM_ZozoviTest_GetFruData(int board);
RM_API RM_STATUS CRM_ZozoviTest_GetInit(int board);
RM_API RM_STATUS CRM_ZozoviTest_GetLbMode(int board, uint32_t portId);  // `portId` is 0 or 1
RM_API RM_STATUS CRM_ZozoviTest_GetSfpData(int board);

// The next three functions print counters. `lifId` is an interface from 0 to 3. `portId` is an Ethernet port (0 to 3)
// or a Fibre Channel port (4 or 5). The functions return RM_STATUS_ERROR_PARAM_VALUE for other numbers.
RM_API RM_STATUS CRM_ZozoviTest_GetAsicStats(int board);
RM_API RM_STATUS CRM_ZozoviTest_GetLifStats(int board, uint32_t lifId);
RM_API RM_STATUS CRM_ZozoviTest_GetPortStats(int board, uint32_t portId);

// For the status codes of the next four functions, see ChipLogs.h.
RM_API RM_STATUS CRM_ZozoviTest_GetDiagLog(int board);
RM_API RM_STATUS CRM_ZozoviTest_GetLogConfig(int board);
// Prints one log, or all logs if `index` is 99. Returns RM_STATUS_ERROR_PARAM_VALUE if there is no log with this index.
RM_API RM_STATUS CRM_ZozoviTest_GetLogData(int board, uint32_t index);
RM_API RM_STATUS CRM_ZozoviTest_GetPanicLog(int board);
