// The common local layer: what several areas ask of one local port.
#pragma once

#include "RmHost.h"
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

RM_STATUS CRM_StatusString(RM_STATUS status, char* text, uint32_t size);
void* CRM_GetAttributeValue(const void* block, uint32_t tag, uint16_t* length, uint32_t* status);
char* CRM_IPtoStrA(const RM_IP_INFO* info, char* text);  // at least 40 bytes
wchar_t* CRM_IPtoStrW(const RM_IP_INFO* info, wchar_t* text);

RM_STATUS CRM_SetPortEnabled(HBA_NAME port, int enable, uint8_t* activation);
RM_STATUS CRM_GetPhysPortState(HBA_NAME port, uint8_t* state);
RM_STATUS CRM_isBootEnabled(HBA_NAME port, uint8_t* boot);
