#include "rmapi/diag/dumps/DumpObject.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "common/Log.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/diag/dumps/DumpWriters.h"

constexpr char OBJECT_NAME[] = "/dbg/dump.bin";

static size_t roundUpToWords(size_t size)
{
    return (size + 3) / 4 * 4;
}

// Reads the size of the stored dump. The size is 0 if the adapter stores no dump.
static RM_STATUS readDumpSize(int board, uint32_t& size, const char* caller = __builtin_FUNCTION())
{
    const RM_STATUS status = SLI_CFG_GetObjectSize(board, OBJECT_NAME, &size);
    if (status != RM_STATUS_OK)
        trace(TRACE_DUMP, "[%s] Error: SLI_CFG_GetObjectSize( %s ) failed with status code: %d.\n", caller, OBJECT_NAME,
              status);
    return status;
}

RM_STATUS Dump_IsFFSDumpAvailable(int board, uint32_t* available)
{
    uint32_t size = 0;
    *available = 0;
    if (const RM_STATUS failed = readDumpSize(board, size))
        return failed;
    *available = size != 0;
    trace(TRACE_DUMP, "[Dump_IsFFSDumpAvailable]: Size of %s is %d bytes.  bDumpAvailble = %d\n", OBJECT_NAME, size,
          *available);
    return RM_STATUS_OK;
}

// Makes the firmware create a dump in the flash of the adapter ("FFS").
RM_STATUS Dump_ForceFFSDump(int board)
{
    // KDL_SetDumpEnv() returns the mode that the adapter has reached.
    const int reachedMode = KDL_SetDumpEnv(board, KDL_ENV_FIRMWARE_DUMP);
    if (reachedMode == KDL_ENV_FIRMWARE_DUMP)
        return RM_STATUS_OK;
    trace(TRACE_DUMP, "[Dump_ForceFFSDump] Error: KDL_SetDumpEnv(%d) failed with status code: %d.\n",
          KDL_ENV_FIRMWARE_DUMP, reachedMode);
    return RM_STATUS_ERROR_DUMP_FAILED;
}

// Reads the dump in the flash of the adapter ("FFS"), and writes it to a file.
RM_STATUS Dump_GetFFSDump(int board, FILE* file, uint32_t initiator)
{
    if (!file)
        return RM_STATUS_ERROR_INVALID_ARG;
    uint32_t size = 0;
    if (const RM_STATUS failed = readDumpSize(board, size))
        return failed;
    // Size 0 means that the adapter stores no dump. This is not a failure, although the trace calls it an error.
    if (size == 0) {
        trace(TRACE_DUMP,
              "[Dump_GetFFSDump] Error: SLI_CFG_GetObjectSize( %s ) completed successfully, but returned object size: "
              "%d.\n",
              OBJECT_NAME, size);
        return RM_STATUS_OK;
    }
    const size_t bufferSize = roundUpToWords(size);
    const DumpBuffer image = bufferSize <= INT_MAX ? allocateDumpBuffer(bufferSize) : nullptr;
    if (!image) {
        rm_fprintf(LogFp, "[Dump_GetFFSDump] Error: Memory allocation error.\n");
        return RM_STATUS_ERROR_MEMORY;
    }
    if (const RM_STATUS failed = SLI_CFG_ReadObject(board, OBJECT_NAME, image.get(), int(bufferSize), &size)) {
        trace(TRACE_DUMP, "[Dump_GetFFSDump] Error: SLI_CFG_ReadObject( %s ) failed with status code: %d.\n",
              OBJECT_NAME, failed);
        return failed;
    }
    const RM_STATUS status = Dump_BuildFFSBinFile(image.get(), std::min(size, uint32_t(bufferSize)), file, initiator);
    if (status != RM_STATUS_OK)
        trace(TRACE_DUMP, "[Dump_GetFFSDump] Error: Dump_BuildFFSBinFile failed with status code: %d.\n", status);
    return status;
}

RM_STATUS Dump_DeleteFFSDump(int board)
{
    const RM_STATUS status = SLI_CFG_DeleteObject(board, OBJECT_NAME);
    if (status != RM_STATUS_OK)
        trace(TRACE_DUMP, "[SLI_CFG_DeleteFFSDump] Error: SLI_CFG_DeleteObject( %s ) failed with status code: %d\n",
              OBJECT_NAME, status);
    return status;
}

// Writes the file for a dump that the firmware has created. DumpObject.h describes the format of the file.
RM_STATUS Dump_BuildFFSBinFile(const void* image, uint32_t size, FILE* file, uint32_t initiator)
{
    std::string text =
        char(SID_TEXT) + std::string(initiator == INITIATED_BY_USER
                                         ? "Dump initiated and retrieved by Dovove Quellon."
                                         : "Dump initiated by firmware and retrieved by Dovove Quellon.");
    constexpr size_t MIN_ZEROS_AFTER_TEXT = 2;
    text.resize(roundUpToWords(text.size() + MIN_ZEROS_AFTER_TEXT));

    const uint32_t begin = SID_IMAGE, end = SID_END, paddedSize = uint32_t(roundUpToWords(size)),
                   remainingBytes = size % 4;
    // Dump_WriteBufferToDmpFile() writes only whole words. So if the last word of the image is not complete, it is
    // filled up with zeros, and written separately.
    uint32_t lastWord = 0;
    if (remainingBytes)
        memcpy(&lastWord, static_cast<const uint8_t*>(image) + size - remainingBytes, remainingBytes);
    const struct {
        const void* words;
        size_t size;
        const char* name;
    } parts[] = {
        {text.data(), text.size(), "SID F0"},
        {&begin, sizeof begin, "SID 8A"},
        {&paddedSize, sizeof paddedSize, "dump image size"},
        {image, size, "dump image"},
        {&lastWord, remainingBytes ? 4u : 0, "dump image"},
        {&end, sizeof end, "SID 82"},
    };
    for (const auto& part : parts) {
        if (Dump_WriteBufferToDmpFile(file, part.words, uint32_t(part.size), NO_SWAP) != RM_STATUS_OK) {
            trace(TRACE_DUMP, "[Dump_BuildFFSBinFile] Error: Failed to write %s to .bin file.\n", part.name);
            return RM_STATUS_ERROR_WRITING_FILE;
        }
    }
    return RM_STATUS_OK;
}
