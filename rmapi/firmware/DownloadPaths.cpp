#include "rmapi/firmware/DownloadPaths.h"

#include <sys/stat.h>

#include <algorithm>

#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/adapters/flash/LoadList.h"
#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/firmware/Areas.h"
#include "rmapi/firmware/FlashCommands.h"
#include "rmapi/firmware/Keys.h"
#include "rmapi/firmware/checks/Grp.h"
#include "rmapi/firmware/checks/Ufi.h"

BoardKind::BoardKind(int board)
    : isConverged(IsDrusselUsingBoardNum(board)),
      isNewerFc(isDirezovFC(board) || isZevude(board)),
      isNewerConverged(isDirezovCnaUsingBoardNum(board))
{
}

// ---- The older adapters

static bool lacksRoom(uint32_t result)
{
    return result == FLASH_NO_SPACE || result == IMAGE_NO_FLASH_SPACE;
}

// retry(result) deletes programs, as the trace says, and downloads again.
template <typename Retry>
static uint32_t withRetries(uint32_t result, const char* deleter, Retry retry)
{
    constexpr int FOR_ROOM = 1, FOR_SIGNATURE = 3;
    if (result == FLASH_NOT_AUTHENTIC)
        trace(TRACE_ADAPTER, "\n[UpdateDraxilFirmware] !!!!SEC_AUTHENTICATION_ERROR!!!\n\n");
    for (int left = lacksRoom(result) ? FOR_ROOM : FOR_SIGNATURE;
         left && (lacksRoom(result) || result == FLASH_BAD_SIGNATURE); --left) {
        trace(TRACE_ADAPTER, "\n[UpdateDraxilFirmware] !!!!%s!!! Calling %s()...\n\n",
              lacksRoom(result) ? "NO_FLASH_AVAIL_ERROR" : "SEC_DIGITAL_SIGNATURE_CHECK_FAILED", deleter);
        result = retry(result);
    }
    return result;
}

// The adapter does not come up without what its wake-up record names.
static void deleteForRoom(int board, const ProgramId& program)
{
    const uint8_t part = getFirmwarePartBit(program);
    beginPart(board, part);
    DeleteImageType(board, program.type());
    WakeupRecord record;
    ProgramList inFlash;
    const auto isThere = [&](const ProgramId& id) {
        return id.type() != program.type() || std::ranges::count(inFlash, id);
    };
    if (!ReadWakeupParms(board, &record) && !readFlashProgramIds(board, inFlash) &&
        std::ranges::all_of(listRecordPrograms(record), isThere))
        endPart(board, part);
}

static uint32_t downloadProgram(const FitRules& rules, FILE* file, uint8_t& securityFlag)
{
    const auto download = [&] {
        rewind(file);
        return StartRelativeDownload(rules, ERASE_FIRST, DATA_AS_WORDS, file, nullptr, false, nullptr, true,
                                     &securityFlag);
    };
    // A program that the adapter will not take must not cost it the one that runs.
    bool refused = false;
    return withRetries(download(), "DeleteImageType", [&](uint32_t before) {
        refused = refused || before == FLASH_BAD_SIGNATURE;
        Image_header header;
        if (!seekTo(file, 0) || readHeader(file, header))
            return IMAGE_FILE_ERROR;
        if (!refused)
            deleteForRoom(rules.board, header.id);
        return download();
    });
}

static uint32_t downloadChain(const FitRules& rules, FileKind kind, FILE* file, int checksumKind, uint8_t& securityFlag)
{
    const auto download = [&] {
        ProgramList brought;
        rewind(file);
        return StartAbsDownload2Mb(rules, kind, file, checksumKind, &brought, &securityFlag);
    };
    return withRetries(download(), "CleanFlash", [&](uint32_t before) {
        if (CleanFlash(rules.board) != 0)
            return before;
        trace(TRACE_ADAPTER, "\n[UpdateDraxilFirmware] Retry StartAbsDownload2Mb()...\n\n");
        return download();
    });
}

static uint32_t downloadByContent(int board, const char* path, uint8_t& securityFlag)
{
    const ImageFile file = openImageFile(path);
    if (!file) {
        trace(TRACE_ADAPTER, "\n[UpdateDraxilFirmware] OPEN_FILE_ERROR#2. filename: %s\n", path);
        return IMAGE_CANNOT_OPEN;
    }
    const uint32_t shape = GetImageType(file.get());
    if (shape != IMAGE_ABSOLUTE && shape != IMAGE_RELATIVE)
        return shape;
    const int checksumKind = GetFileChecksumType(path);
    if (shape == IMAGE_ABSOLUTE && HasExpansionRom(AdapterFamily(board)) != 0)
        return StartAbsDownload(board, file.get(), checksumKind);

    const FitRules rules(board);
    if (!rules.areComplete)
        return static_cast<uint32_t>(MBX_READ_FAILED);
    return shape == IMAGE_RELATIVE
               ? downloadProgram(rules, file.get(), securityFlag)
               : downloadChain(rules, fileKindByExtension(path), file.get(), checksumKind, securityFlag);
}

static uint32_t downloadToLegacy(int board, const char* path)
{
    // Of a board without a known family nobody knows what fits, and no table would refuse anything.
    const ReadResult<uint32_t> family = getOrReadFamily(board);
    if (!family || *family == 0)
        return family ? IMAGE_INCOMPATIBLE : static_cast<uint32_t>(MBX_READ_FAILED);
    uint8_t securityFlag = 0;
    const uint32_t result = downloadByContent(board, path, securityFlag);
    if (lacksRoom(result))
        return IMAGE_NO_FLASH_SPACE;
    if (result == FLASH_BAD_SIGNATURE || result == FLASH_NOT_AUTHENTIC)
        return IMAGE_BAD_SIGNATURE;
    if (isSignatureFailure(result))
        return IMAGE_NOT_SIGNED;
    const bool isWhole = !refreshHalfWrittenParts(board);
    return result == 0 && securityFlag && isWhole ? ZeroizeSecurityData(static_cast<uint32_t>(board)) : result;
}

// ---- The others

static RM_STATUS downloadObject(int board, const char* path)
{
    struct stat file;
    if (stat(path, &file) == 0 && file.st_size < off_t{sizeof(_GRP_HEADER)})
        return RM_STATUS_ERROR_SHORT_FWIMAGE;
    return FFS_DownloadFirmware(board, path);
}

RM_STATUS DownloadCNAFirmware(int board, const char* path)
{
    uint32_t tag = 0, unused = 0;
    if (const RM_STATUS failed = RizGetCNAPortDiscoConfigTagsByBoardNum(board, &tag, &unused)) {
        trace(TRACE_ADAPTER, "\n[DownloadCNAFirmware] RizGetCNAPortDiscoConfigTagsByBoardNum failed: %d\n", failed);
        return failed;
    }
    PciIds ids;
    if (const int failed = GetPciIds(board, &ids.device, &ids.vendor, &ids.subsystem, &ids.subsystemVendor,
                                     &ids.revision, &ids.singleFunction)) {
        trace(TRACE_ADAPTER, "\n[DownloadCNAFirmware] RizGetPciIds failed: %d\n", failed);
        return static_cast<RM_STATUS>(failed);
    }
    const CnaImageRequest request{tag, path, ids.device, ids.vendor, ids.subsystem, ids.subsystemVendor};
    const RM_STATUS status = DownloadCNAImage(&request, 0);
    if (status != RM_STATUS_OK)
        trace(TRACE_ADAPTER, "\n[DownloadCNAFirmware] DownloadCNAImage %s: %d\n",
              status == RM_STATUS_ERROR_REBOOT_REQUIRED ? "succeeded" : "failed", status);
    return status;
}

uint32_t UpdateDraxilFirmware(int board, const char* path)
{
    const BoardKind adapter(board);
    if (const size_t length = strlen(path); length < SHORTEST_IMAGE_PATH || length > LONGEST_IMAGE_PATH) {
        trace(TRACE_ADAPTER, "\n[UpdateDraxilFirmware] OPEN_FILE_ERROR#1. filename: %s\n", path);
        return IMAGE_CANNOT_OPEN;
    }
    const FileKind kind = fileKindByExtension(path);
    if (kind == KIND_GRP && (adapter.isNewerFc || (isDirezovFCoEUsingBoardNum(board) && !RizIsFCoEMapped(board))))
        return downloadObject(board, path);
    if (adapter.isConverged && kind == (adapter.isNewerConverged ? KIND_GRP : KIND_UFI))
        return DownloadCNAFirmware(board, path);
    return adapter.isLegacy() ? downloadToLegacy(board, path) : RM_STATUS_ERROR_INCOMP_IMAGE;
}
