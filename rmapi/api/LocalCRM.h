// The common local layer: what several areas ask of one local port.
#pragma once

#include "RmParams.h"

uint32_t CRM_GetOsVersionStr(char* text, uint32_t size);
RM_STATUS CRM_GetPCIConfigInfo(HBA_NAME port, void* buffer, int unused, int offset, int count);  // takes the semaphore
RM_STATUS CRM_GetResetNeededStatus_V1(HBA_NAME port, uint8_t record[4]);                         // takes the semaphore
RM_STATUS CRM_SetForcedLinkSpeed(HBA_NAME port, int code);
RM_STATUS CRM_GetLinkInfo(int board, uint8_t* linkState);
RM_STATUS CRM_GetPersistLinkDownCfg(int board, uint8_t* held);
RM_STATUS CRM_QueryNVMeBootParamSupport(int board);
// value points into a buffer of the calling thread.
RM_STATUS getDriverParamVal(HBA_NAME port, const char* name, uint32_t** value);

// The product data of an adapter.
RM_STATUS GetVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length);
RM_STATUS CRM_ConvertVPD(uint8_t* data, int length);  // raw VPD to entries of key, length and data, in place
const uint8_t* GetNextVpdEntry(const uint8_t* position, char* key, uint32_t keySize, uint8_t* data, uint32_t dataSize);
