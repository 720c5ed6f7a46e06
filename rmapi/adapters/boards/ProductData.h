// An adapter's vital product data (VPD).
#pragma once

#include "RmTypes.h"

RM_STATUS GetVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length);
RM_API RM_STATUS CRM_ConvertVPD(uint8_t* data, int length);  // raw VPD to entries of key, length and data, in place
const uint8_t* GetNextVpdEntry(const uint8_t* position, char* key, uint32_t keySize, uint8_t* data, uint32_t dataSize);

// Fills a KdlVpdInfo whose version is set; the status of the driver library.
int TVXKDLGetVPD(int board, void* record, uint32_t size);
int HexToInt(char digit);  // of a hexadecimal digit
// 0 when a VPD text such as "T2:0X01,0X05 T3:0X07" lists the value for the program type, else 1.
int checkVPDProgType(const char* programTypes, uint8_t type, uint8_t value);
