// An object is a named file in the flash of an adapter. These functions write files of the host to objects, and read
// the product data (VPD) that some objects contain.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "common/Bytes.h"
#include "common/Log.h"
#include "common/security/FirmwareFiles.h"
#include "rmapi/adapters/flash/ObjectStore.h"

RM_STATUS FFS_ReadVPD(int board, const char* name, void* buffer, int bufferSize, uint32_t* length)
{
    constexpr uint32_t LARGEST = 2048, HEADER = 140, TRAILER = 4;
    if (!buffer || bufferSize <= 0 || !name || !*name || !length)
        return RM_STATUS_ERROR_INVALID_ARG;
    uint8_t object[LARGEST];
    uint32_t size = 0;
    if (const RM_STATUS failed = SLI_CFG_ReadObject(board, name, object, sizeof object, &size)) {
        trace(TRACE_ADAPTER, "[FFS_ReadVPD] Error: SLI_CFG_ReadObject (%s) returned: %d\n", name, failed);
        return failed;
    }
    if (size < HEADER + TRAILER)
        return RM_STATUS_ERROR;
    *length = size - HEADER - TRAILER;
    if (static_cast<uint32_t>(bufferSize) < *length) {
        trace(TRACE_ADAPTER, "[FFS_ReadVPD] Error: The VPD buffer (%lu bytes) is too small (%lu bytes required).\n",
              static_cast<unsigned long>(bufferSize), static_cast<unsigned long>(*length));
        return RM_STATUS_ERROR_MORE_DATA;
    }
    memcpy(buffer, object + HEADER, *length);
    return RM_STATUS_OK;
}

// ---- Download

RM_STATUS FFS_DownloadFile(int board, const char* objectName, const char* path)
try {
    if (!path || !*path)
        return RM_STATUS_ERROR_INVALID_ARG;
    std::string content;
    constexpr bool FOLLOWS_FOREIGN_LINKS = true;  // because the function only reads the file
    const Descriptor file = openFirmwareFile(path, FOLLOWS_FOREIGN_LINKS);
    if (!file || !readWholeFile(file.get(), content, INT_MAX)) {
        trace(TRACE_ADAPTER, "[FFS_DownloadFile] Error opening file %s:\n", path);
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    }
    if (content.empty())  // SLI_CFG_WriteObject() would write nothing, and report success
        return RM_STATUS_ERROR_INCOMP_IMAGE;
    const int size = static_cast<int>(content.size());
    trace(TRACE_ADAPTER,
          "[FFS_DownloadFile] Calling SLI_CFG_WriteObject: board: %d, fileName: %s, objectName: %s, objectsize: %d "
          "bytes\n",
          board, path, objectName, size);
    constexpr int COMMIT = 1;
    int written = 0;
    // An activation status is also a success. It says what the adapter needs before it uses the new data.
    const RM_STATUS status = SLI_CFG_WriteObject(board, objectName, content.data(), size, &written, COMMIT);
    const bool isWritten = status == RM_STATUS_OK || isActivation(status);
    if (isWritten)
        trace(TRACE_ADAPTER, "[FFS_DownloadFile] %d bytes written\n", written);
    else
        trace(TRACE_ADAPTER, "[FFS_DownloadFile] Error SLI_CFG_WriteObject returned: %d\n", status);
    return status;
} catch (const std::bad_alloc&) {
    return RM_STATUS_ERROR_NO_RESOURCE;
}

RM_STATUS FFS_DownloadFirmware(int board, const char* path)
{
    // An activation status is also a success. It says how the new firmware becomes active.
    const RM_STATUS status = FFS_DownloadFile(board, FIRMWARE_OBJECT, path);
    const bool isWritten = status == RM_STATUS_OK || isActivation(status);
    if (!isWritten)
        trace(TRACE_ADAPTER, "[FFS_DownloadFirmware] Error FFS_DownloadFile returned: %d\n", status);
    return status;
}
