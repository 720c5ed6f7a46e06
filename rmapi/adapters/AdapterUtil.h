// Small things that several areas ask of adapters: maker's ports, driver type, driver parameters, boot BIOS.
#pragma once

#include "RmStorage.h"
#include "rmapi/adapters/HbaApi.h"

void mapDhchapStatus(uint32_t* status);
bool IsDovovePort(const HBA_NAME* port);
bool IsDovoveHBA(const HBA_NAME* port);
bool IsProxyLocalhost(HBA_NAME host);
bool IsPrivilegedUser();
int TVXKDLGetVPD(int board, void* record, uint32_t size);
int HexToInt(char digit);
int checkVPDProgType(const char* programTypes, uint8_t type, uint8_t value);
int SwapDataBlock(void* destination, const void* source, uint32_t size);
void SwapScsiSenseBlock(void* destination, const void* source, uint32_t size);
int GetWinDriverNameByBoard(int board, char* name);

RM_STATUS GetDriverType(HBA_NAME port, HBA_HANDLE handle, uint32_t* type);  // 4 or 5
RM_STATUS GetLinuxDriverType(HBA_NAME port, HBA_HANDLE handle, uint32_t* type);
RM_STATUS GetDriverTypeByBoard(int board, uint32_t* type);
RM_STATUS GetDriverParamValue(HBA_NAME port, const char* name, uint32_t* value);
RM_STATUS SetBootBiosState(HBA_NAME port, uint32_t state);
RM_STATUS SetNetbootParams(HBA_NAME port, uint32_t enable, const char* method);
RM_STATUS GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list);
RM_STATUS getForcedLinkSpeedSupport(HBA_NAME port, uint8_t* supported);
