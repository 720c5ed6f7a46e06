// Reads and writes the objects in the flash of SLI-4 adapters, such as "/prg" and "/cfg/port.cfg". These functions do
// not acquire the semaphore of the port.
//
// Unless their comment says otherwise, they return:
// - RM_STATUS_ERROR_NOT_SUPPORTED if the driver does not support longer mailboxes
// - OBJECT_NOT_FOUND if the object does not exist
// - RM_STATUS_ERROR_MORE_DATA and the required size if the buffer is too small
// - RM_STATUS_ERROR_INVALID_ARG or RM_STATUS_ERROR for all other failures
#pragma once

#include "RmTypes.h"

constexpr uint32_t OBJECT_ENTRY_SIZE = 160;  // size of an entry in a directory
constexpr uint32_t OBJECT_NAME_SIZE = 104;   // including the terminating zero

constexpr RM_STATUS OBJECT_NOT_FOUND = RM_STATUS_ERROR_INVALID_HANDLE;

constexpr char FIRMWARE_OBJECT[] = "/prg";

// Results of a successful write of new firmware: what the adapter needs before it runs the firmware.
enum ObjectActivation : uint32_t {
    ACTIVATION_PENDING_RESET = 0xFFE60000,  // a reset. It also activates other changes that are waiting.
    ACTIVATION_PCI_RESET = 0xFFE70000,
    ACTIVATION_REBOOT = 0xFFE80000,
    ACTIVATION_RESET = 0xFFE90000,
};
// Returns true if the object was written, but the adapter does not use it before a reset or a restart of the host.
constexpr bool isActivation(RM_STATUS status)
{
    return status == ACTIVATION_PENDING_RESET || status == ACTIVATION_PCI_RESET || status == ACTIVATION_REBOOT ||
           status == ACTIVATION_RESET;
}

RM_API bool isBigEndian();
RM_API void SwapSizeN(uint8_t* field, int n);  // reverses the order of n bytes in place
// Copies the name of an object into a request, where it has OBJECT_NAME_SIZE bytes. Does not swap any bytes. Returns
// the number of 4-byte groups that the name fills.
RM_API uint32_t SwapString(uint8_t* destination, const char* name);
// Returns whether the driver supports the longer mailboxes of configuration commands. If the driver did not reply, the
// result is false, and getReasonForNoReplyToLastCommand() (Mailbox.h) returns the reason.
RM_API bool IsIssueMboxV2ExtSupported(int board);
// Like IsIssueMboxV2ExtSupported(), but returns RM_STATUS_ERROR_NOT_SUPPORTED only if the driver did reply, and
// otherwise RM_STATUS_ERROR.
[[nodiscard]] RM_STATUS checkExtendedMailboxSupport(int board);
RM_API bool IsPciBusResetSupported(uint8_t board);

RM_API RM_STATUS SLI_CFG_GetObjectListCount(int board, const char* directory, uint32_t* count);
// Lists the objects of a directory. The buffer has space for "capacity" entries of OBJECT_ENTRY_SIZE bytes. With a
// capacity of 0 the function only returns the number of objects, with RM_STATUS_ERROR_MORE_DATA.
RM_API RM_STATUS SLI_CFG_ListObjects(int board, uint8_t* entries, int capacity, const char* directory,
                                     uint32_t* returned);
RM_API RM_STATUS SLI_CFG_GetObjectSize(int board, const char* name, uint32_t* size);
// Reads a whole object. The size of the buffer must be a multiple of 4. If the buffer is null or too small, returns
// RM_STATUS_ERROR_MORE_DATA, and bytesRead receives the size of the object.
RM_API RM_STATUS SLI_CFG_ReadObject(int board, const char* name, void* buffer, int bufferSize, uint32_t* bytesRead);
// Replaces the contents of an object. Returns RM_STATUS_OK or an ObjectActivation if the object was written, and
// RM_STATUS_ERROR_INCOMP_IMAGE if the length is not a multiple of 4. If "commit" is 0, the adapter accepts the data but
// does not change the object.
RM_API RM_STATUS SLI_CFG_WriteObject(int board, const char* name, const void* data, int length, int* written,
                                     int commit);
RM_API RM_STATUS SLI_CFG_DeleteObject(int board, const char* name);

// Reads two texts of 32 bytes: the version of the running firmware, and the version in flash.
RM_API RM_STATUS SLI_CFG_GetFwVersion(int board, char versions[64]);
RM_API RM_STATUS CLU_SLI_CFG_GetFwVersion(int board, char* first, char* second);
// These two functions read what the adapter needs before it runs new firmware. The record contains:
// - byte 0: what the adapter needs, for example a reset, or 0 for nothing
// - byte 1, bit 0: whether other changes are waiting too (only V1)
// - byte 3, bit 7: whether the adapter supports V1 (only V1)
//
// They return RM_STATUS_ERROR_FW_NOT_SUPPORTED if the firmware is too old.
RM_API RM_STATUS SLI_CFG_GetResetNeededStatus_V0(int board, uint8_t record[4]);
RM_API RM_STATUS SLI_CFG_GetResetNeededStatus_V1(int board, uint8_t record[4]);

// Reads the data of a VPD object without its header and trailer.
RM_API RM_STATUS FFS_ReadVPD(int board, const char* name, void* buffer, int bufferSize, uint32_t* length);
// FFS_DownloadFile() writes a file to an object. FFS_DownloadFirmware() writes a firmware file to the adapter. Both
// return RM_STATUS_ERROR_OPENING_RESOURCE if the file cannot be read, RM_STATUS_ERROR_INCOMP_IMAGE if it is empty, and
// otherwise the status of SLI_CFG_WriteObject().
RM_API RM_STATUS FFS_DownloadFile(int board, const char* objectName, const char* path);
RM_API RM_STATUS FFS_DownloadFirmware(int board, const char* path);
