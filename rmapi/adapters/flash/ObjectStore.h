// The flash objects of SLI-4 adapters ("/prg", "/vpd/fc_pf.vpd", "/cfg/port.cfg"). The calls take no semaphore.
//
// 4 invalid argument, 2 the driver lacks the extended mailbox call, 3 no such object, 7 the buffer is too small (the
// needed size is returned), 1 anything else.
#pragma once

#include "RmTypes.h"

constexpr uint32_t OBJECT_ENTRY_SIZE = 160;  // of a directory, as the adapter returns it
constexpr uint32_t OBJECT_NAME_SIZE = 104;   // with its end

constexpr RM_STATUS OBJECT_NOT_FOUND = RM_STATUS_ERROR_INVALID_HANDLE;

constexpr char FIRMWARE_OBJECT[] = "/prg";

// Results of a write that succeeded: what it takes until new firmware runs.
enum ObjectActivation : uint32_t {
    ACTIVATION_PENDING_RESET = 0xFFE60000,  // a reset that also puts other changes into force
    ACTIVATION_PCI_RESET = 0xFFE70000,
    ACTIVATION_REBOOT = 0xFFE80000,
    ACTIVATION_RESET = 0xFFE90000,
};
constexpr bool isActivation(RM_STATUS status)
{
    return status == ACTIVATION_PENDING_RESET || status == ACTIVATION_PCI_RESET || status == ACTIVATION_REBOOT ||
           status == ACTIVATION_RESET;
}

RM_API bool isBigEndian();                     // the host
RM_API void SwapSizeN(uint8_t* field, int n);  // reverses n bytes in place
// Puts an object's name into a request, where it has OBJECT_NAME_SIZE bytes; the number of 4-byte groups that it fills.
RM_API uint32_t SwapString(uint8_t* destination, const char* name);
// Whether the port's driver takes SLI-4 configuration commands at all (whyUnanswered tells when it did not say), and
// can reset the PCI bus.
RM_API bool IsIssueMboxV2ExtSupported(int board);
RM_API bool IsPciBusResetSupported(uint8_t board);

RM_API RM_STATUS SLI_CFG_GetObjectListCount(int board, const char* directory, uint32_t* count);
// Room for capacity entries of OBJECT_ENTRY_SIZE bytes; without any it only tells their number (7).
RM_API RM_STATUS SLI_CFG_ListObjects(int board, uint8_t* entries, int capacity, const char* directory,
                                     uint32_t* returned);
RM_API RM_STATUS SLI_CFG_GetObjectSize(int board, const char* name, uint32_t* size);
// The whole object; the buffer's size must be a multiple of 4.
RM_API RM_STATUS SLI_CFG_ReadObject(int board, const char* name, void* buffer, int bufferSize, uint32_t* bytesRead);
// Replaces the object's contents; 194 for a length that is not a multiple of 4. 0 or an ObjectActivation: it is
// written. Without commit the adapter takes the data and changes nothing.
RM_API RM_STATUS SLI_CFG_WriteObject(int board, const char* name, const void* data, int length, int* written,
                                     int commit);
RM_API RM_STATUS SLI_CFG_DeleteObject(int board, const char* name);

// Two texts of 32 bytes: the firmware that runs and the one in flash.
RM_API RM_STATUS SLI_CFG_GetFwVersion(int board, char versions[64]);
RM_API RM_STATUS CLU_SLI_CFG_GetFwVersion(int board, char* first, char* second);
// What new firmware waits for: byte 0 the change status, bit 0 of byte 1 whether other changes wait with it (V1), bit 7
// of byte 3 that the adapter knows V1. 14 when it does not know the question.
RM_API RM_STATUS SLI_CFG_GetResetNeededStatus_V0(int board, uint8_t record[4]);
RM_API RM_STATUS SLI_CFG_GetResetNeededStatus_V1(int board, uint8_t record[4]);

// The data in a VPD object, without its frame.
RM_API RM_STATUS FFS_ReadVPD(int board, const char* name, void* buffer, int bufferSize, uint32_t* length);
// Write a file into an object, and firmware into the adapter. 200 when the file cannot be read, else as
// SLI_CFG_WriteObject.
RM_API RM_STATUS FFS_DownloadFile(int board, const char* objectName, const char* path);
RM_API RM_STATUS FFS_DownloadFirmware(int board, const char* path);
