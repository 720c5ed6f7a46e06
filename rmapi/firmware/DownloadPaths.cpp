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

static bool isFlashFull(uint32_t result)
{
    return result == FLASH_NO_SPACE || result == IMAGE_NO_FLASH_SPACE;
}

// Repeats a download that has failed for lack of space or because of its signature. retry(result) deletes programs and
// downloads again. deleter is the name of the function that deletes them, for the trace.
template <typename Retry>
static uint32_t retryDownload(uint32_t result, const char* deleter, Retry retry)
{
    constexpr int RETRIES_FOR_SPACE = 1, RETRIES_FOR_SIGNATURE = 3;
    if (result == FLASH_NOT_AUTHENTIC)
        trace(TRACE_ADAPTER, "\n[UpdateDraxilFirmware] !!!!SEC_AUTHENTICATION_ERROR!!!\n\n");
    for (int attemptsLeft = isFlashFull(result) ? RETRIES_FOR_SPACE : RETRIES_FOR_SIGNATURE;
         attemptsLeft && (isFlashFull(result) || result == FLASH_BAD_SIGNATURE); --attemptsLeft) {
        trace(TRACE_ADAPTER, "\n[UpdateDraxilFirmware] !!!!%s!!! Calling %s()...\n\n",
              isFlashFull(result) ? "NO_FLASH_AVAIL_ERROR" : "SEC_DIGITAL_SIGNATURE_CHECK_FAILED", deleter);
        result = retry(result);
    }
    return result;
}

// Deletes the programs of one type, to make space for a new one. Until the new program is written, the wake-up record
// can name a deleted program, and then the adapter would not start. So the part is noted as half written, unless all
// programs of the record are still in flash.
static void deleteProgramsOfType(int board, const ProgramId& program)
{
    const uint8_t part = getFirmwarePartBit(program);
    beginPart(board, part);
    DeleteImageType(board, program.type());
    WakeupRecord record;
    ProgramList inFlash;
    const auto isStillInFlash = [&](const ProgramId& id) {
        return id.type() != program.type() || std::ranges::count(inFlash, id);
    };
    if (!ReadWakeupParms(board, &record) && !readFlashProgramIds(board, inFlash) &&
        std::ranges::all_of(listRecordPrograms(record), isStillInFlash))
        endPart(board, part);
}

static uint32_t downloadProgram(const FitRules& rules, FILE* file, uint8_t& securityFlag)
{
    const auto download = [&] {
        rewind(file);
        return StartRelativeDownload(rules, ERASE_FIRST, DATA_AS_WORDS, file, nullptr, false, nullptr, true,
                                     &securityFlag);
    };
    // If the adapter has refused the signature of the new program, the old program is not deleted.
    bool isSignatureRefused = false;
    return retryDownload(download(), "DeleteImageType", [&](uint32_t before) {
        isSignatureRefused = isSignatureRefused || before == FLASH_BAD_SIGNATURE;
        Image_header header;
        if (!seekTo(file, 0) || readHeader(file, header))
            return IMAGE_FILE_ERROR;
        if (!isSignatureRefused)
            deleteProgramsOfType(rules.board, header.id);
        return download();
    });
}

static uint32_t downloadChain(const FitRules& rules, FileKind kind, FILE* file, int checksumKind, uint8_t& securityFlag)
{
    const auto download = [&] {
        ProgramList newPrograms;
        rewind(file);
        return StartAbsDownload2Mb(rules, kind, file, checksumKind, &newPrograms, &securityFlag);
    };
    return retryDownload(download(), "CleanFlash", [&](uint32_t before) {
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
    const uint32_t imageShape = GetImageType(file.get());
    if (imageShape != IMAGE_ABSOLUTE && imageShape != IMAGE_RELATIVE)
        return imageShape;
    const int checksumKind = GetFileChecksumType(path);
    if (imageShape == IMAGE_ABSOLUTE && HasExpansionRom(AdapterFamily(board)) != 0)
        return StartAbsDownload(board, file.get(), checksumKind);

    const FitRules rules(board);
    if (!rules.areComplete)
        return static_cast<uint32_t>(MBX_READ_FAILED);
    return imageShape == IMAGE_RELATIVE
               ? downloadProgram(rules, file.get(), securityFlag)
               : downloadChain(rules, fileKindByExtension(path), file.get(), checksumKind, securityFlag);
}

static uint32_t downloadToLegacy(int board, const char* path)
{
    // The tables do not refuse any firmware for an unknown family. So nothing is written to such an adapter.
    const ReadResult<uint32_t> family = getOrReadFamily(board);
    if (!family || *family == 0)
        return family ? IMAGE_INCOMPATIBLE : static_cast<uint32_t>(MBX_READ_FAILED);
    uint8_t securityFlag = 0;
    const uint32_t result = downloadByContent(board, path, securityFlag);
    if (isFlashFull(result))
        return IMAGE_NO_FLASH_SPACE;
    if (result == FLASH_BAD_SIGNATURE || result == FLASH_NOT_AUTHENTIC)
        return IMAGE_BAD_SIGNATURE;
    if (isSignatureFailure(result))
        return IMAGE_NOT_SIGNED;
    const bool isCompletelyWritten = !refreshHalfWrittenParts(board);
    return result == 0 && securityFlag && isCompletelyWritten ? ZeroizeSecurityData(static_cast<uint32_t>(board))
                                                              : result;
}

// ---- Newer and converged adapters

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
