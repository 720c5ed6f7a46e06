#include "rmapi/diag/dumps/DumpObject.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "common/Log.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/diag/dumps/DumpWriters.h"

constexpr char NAME[] = "/dbg/dump.bin";

static size_t inWholeWords(size_t size)
{
    return (size + 3) / 4 * 4;
}

static RM_STATUS readSize(int board, uint32_t& size, const char* caller = __builtin_FUNCTION())
{
    const RM_STATUS status = SLI_CFG_GetObjectSize(board, NAME, &size);
    if (status != RM_STATUS_OK)
        trace(TRACE_DUMP, "[%s] Error: SLI_CFG_GetObjectSize( %s ) failed with status code: %d.\n", caller, NAME,
              status);
    return status;
}

RM_STATUS Dump_IsFFSDumpAvailable(int board, uint32_t* available)
{
    uint32_t size = *available = 0;
    if (const RM_STATUS failed = readSize(board, size))
        return failed;
    *available = size != 0;
    trace(TRACE_DUMP, "[Dump_IsFFSDumpAvailable]: Size of %s is %d bytes.  bDumpAvailble = %d\n", NAME, size,
          *available);
    return RM_STATUS_OK;
}

RM_STATUS Dump_ForceFFSDump(int board)
{
    const int result = KDL_SetDumpEnv(board, KDL_ENV_FIRMWARE_DUMP);
    if (result == KDL_ENV_FIRMWARE_DUMP)
        return RM_STATUS_OK;
    trace(TRACE_DUMP, "[Dump_ForceFFSDump] Error: KDL_SetDumpEnv(%d) failed with status code: %d.\n",
          KDL_ENV_FIRMWARE_DUMP, result);
    return RM_STATUS_ERROR_DUMP_FAILED;
}

RM_STATUS Dump_GetFFSDump(int board, FILE* file, uint32_t initiator)
{
    if (!file)
        return RM_STATUS_ERROR_INVALID_ARG;
    uint32_t size = 0;
    if (const RM_STATUS failed = readSize(board, size))
        return failed;
    if (size == 0) {
        trace(TRACE_DUMP,
              "[Dump_GetFFSDump] Error: SLI_CFG_GetObjectSize( %s ) completed successfully, but returned object size: "
              "%d.\n",
              NAME, size);
        return RM_STATUS_OK;
    }
    const size_t room = inWholeWords(size);
    const DumpBuffer image = room <= INT_MAX ? allocateDumpBuffer(room) : nullptr;
    if (!image) {
        rm_fprintf(LogFp, "[Dump_GetFFSDump] Error: Memory allocation error.\n");
        return RM_STATUS_ERROR_MEMORY;
    }
    if (const RM_STATUS failed = SLI_CFG_ReadObject(board, NAME, image.get(), int(room), &size)) {
        trace(TRACE_DUMP, "[Dump_GetFFSDump] Error: SLI_CFG_ReadObject( %s ) failed with status code: %d.\n", NAME,
              failed);
        return failed;
    }
    const RM_STATUS status = Dump_BuildFFSBinFile(image.get(), std::min(size, uint32_t(room)), file, initiator);
    if (status != RM_STATUS_OK)
        trace(TRACE_DUMP, "[Dump_GetFFSDump] Error: Dump_BuildFFSBinFile failed with status code: %d.\n", status);
    return status;
}

RM_STATUS Dump_DeleteFFSDump(int board)
{
    const RM_STATUS status = SLI_CFG_DeleteObject(board, NAME);
    if (status != RM_STATUS_OK)
        trace(TRACE_DUMP, "[SLI_CFG_DeleteFFSDump] Error: SLI_CFG_DeleteObject( %s ) failed with status code: %d\n",
              NAME, status);
    return status;
}

RM_STATUS Dump_BuildFFSBinFile(const void* image, uint32_t size, FILE* file, uint32_t initiator)
{
    std::string text =
        char(SID_TEXT) + std::string(initiator == INITIATED_BY_USER
                                         ? "Dump initiated and retrieved by Dovove Quellon."
                                         : "Dump initiated by firmware and retrieved by Dovove Quellon.");
    text.resize(inWholeWords(text.size() + 2));  // a zero at least behind its end

    const uint32_t begin = SID_IMAGE, end = SID_END, told = uint32_t(inWholeWords(size)), rest = size % 4;
    uint32_t lastWord = 0;
    if (rest)
        memcpy(&lastWord, static_cast<const uint8_t*>(image) + size - rest, rest);
    const struct {
        const void* words;
        size_t size;
        const char* what;
    } pieces[] = {
        {text.data(), text.size(), "SID F0"},     {&begin, sizeof begin, "SID 8A"},
        {&told, sizeof told, "dump image size"},  {image, size, "dump image"},
        {&lastWord, rest ? 4u : 0, "dump image"}, {&end, sizeof end, "SID 82"},
    };
    for (const auto& piece : pieces) {
        if (Dump_WriteBufferToDmpFile(file, piece.words, uint32_t(piece.size), 0) != RM_STATUS_OK) {
            trace(TRACE_DUMP, "[Dump_BuildFFSBinFile] Error: Failed to write %s to .bin file.\n", piece.what);
            return RM_STATUS_ERROR_WRITING_FILE;
        }
    }
    return RM_STATUS_OK;
}
