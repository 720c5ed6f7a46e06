// The flash objects of SLI-4 adapters ("/prg", "/vpd/fc_pf.vpd", "/cfg/port.cfg"). The calls take no semaphore.
//
// 4 invalid argument, 2 the driver lacks the extended mailbox call, 3 no such object, 7 the buffer is too small (the
// needed size is returned), 1 anything else.
#pragma once

#include "RmTypes.h"

constexpr uint32_t OBJECT_ENTRY_SIZE = 160;

bool isBigEndian();
void SwapSizeN(uint8_t* field, int n);
uint32_t SwapString(uint8_t* destination, const char* name);
bool IsIssueMboxV2ExtSupported(int board);
bool IsPciBusResetSupported(uint8_t board);

RM_STATUS SLI_CFG_GetObjectListCount(int board, const char* directory, uint32_t* count);
RM_STATUS SLI_CFG_ListObjects(int board, uint8_t* entries, int capacity, const char* directory, uint32_t* returned);
RM_STATUS SLI_CFG_GetObjectSize(int board, const char* name, uint32_t* size);
RM_STATUS SLI_CFG_ReadObject(int board, const char* name, void* buffer, int bufferSize, uint32_t* bytesRead);
// 0, or one of 0xFFE60000 to 0xFFE90000: written, and how it becomes active.
RM_STATUS SLI_CFG_WriteObject(int board, const char* name, const void* data, int length, int* written, int commit);
RM_STATUS SLI_CFG_DeleteObject(int board, const char* name);
RM_STATUS SLI_CFG_GetFwVersion(int board, char versions[64]);
RM_STATUS CLU_SLI_CFG_GetFwVersion(int board, char* first, char* second);
RM_STATUS SLI_CFG_GetResetNeededStatus_V0(int board, uint8_t record[4]);
RM_STATUS SLI_CFG_GetResetNeededStatus_V1(int board, uint8_t record[4]);

RM_STATUS FFS_ReadVPD(int board, const char* name, void* buffer, int bufferSize, uint32_t* length);
RM_STATUS FFS_DownloadFile(int board, const char* objectName, const char* path);
RM_STATUS FFS_DownloadFirmware(int board, const char* path);

// Header of a .grp file.
struct _GRP_HEADER {
    uint32_t words[35];
};
static_assert(sizeof(_GRP_HEADER) == 140);
void SwapGRPHeaderForBigEndian(_GRP_HEADER* header);
RM_STATUS FFS_VerifyFirmware(void* unused, const char* path);
RM_STATUS FFS_VerifyFirmwareV2(const char* path);
RM_STATUS FFS_VerifyFirmwareG6(const char* path);
RM_STATUS FFS_VerifyFirmwareZevude(const char* path);
RM_STATUS FFS_VerifyFirmwareZevudePlus(const char* path);
