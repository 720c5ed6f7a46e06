// The maintenance console of the FCoE chip. Each test prints to standard output what it sends and, after success, what
// came back. None takes a semaphore or switches the chip's mode for its commands.
#pragma once

#include "RmTypes.h"

// The numbers are those of RM_ZozoviTest; a test takes the first of the parameters. 4 for another number.
RM_API RM_STATUS CRM_ZozoviTest(int board, uint32_t test, uint32_t p1, uint32_t p2, uint32_t p3, uint32_t p4,
                                uint32_t p5, uint32_t p6);

RM_API RM_STATUS CRM_ZozoviTest_ResetOp(int board);
RM_API RM_STATUS CRM_ZozoviTestResetGold(int board);
RM_API RM_STATUS CRM_ZozoviTest_SetMaintMode(int board);
RM_API RM_STATUS CRM_ZozoviTest_SetNormMode(int board);
RM_API RM_STATUS CRM_ZozoviTest_ReadMem(int board, uint32_t address, uint32_t count);  // 21 above 1024 words
RM_API RM_STATUS CRM_ZozoviTest_WriteMem(int board, uint32_t address, uint32_t count, uint32_t word0, uint32_t word1,
                                         uint32_t word2, uint32_t word3);  // 4 above 4 words
RM_API RM_STATUS CRM_ZozoviTest_SetFruData(int board, uint32_t mac0High, uint32_t mac0Low, uint32_t mac1High,
                                           uint32_t mac1Low, uint32_t flags);
RM_API RM_STATUS CRM_ZozoviTest_Loopback(int board, uint32_t portId, uint32_t mode);
RM_API RM_STATUS CRM_ZozoviTest_Diag(int board, uint32_t loops);
RM_API RM_STATUS CRM_ZozoviTest_Panic(int board);

RM_API RM_STATUS CRM_ZozoviTest_GetConfig(int board);
RM_API RM_STATUS CRM_ZozoviTest_GetFruData(int board);
RM_API RM_STATUS CRM_ZozoviTest_GetInit(int board);
RM_API RM_STATUS CRM_ZozoviTest_GetLbMode(int board, uint32_t portId);  // 4 above 1
RM_API RM_STATUS CRM_ZozoviTest_GetSfpData(int board);

// 21 for an interface above 3 and a port above 5. Ports 4 and 5 are those of Fibre Channel.
RM_API RM_STATUS CRM_ZozoviTest_GetAsicStats(int board);
RM_API RM_STATUS CRM_ZozoviTest_GetLifStats(int board, uint32_t lifId);
RM_API RM_STATUS CRM_ZozoviTest_GetPortStats(int board, uint32_t portId);

// Statuses as in ChipLogs.h.
RM_API RM_STATUS CRM_ZozoviTest_GetDiagLog(int board);
RM_API RM_STATUS CRM_ZozoviTest_GetLogConfig(int board);
RM_API RM_STATUS CRM_ZozoviTest_GetLogData(int board, uint32_t index);  // 99: all; 21 for a log that is not there
RM_API RM_STATUS CRM_ZozoviTest_GetPanicLog(int board);
