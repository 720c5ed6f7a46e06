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
      isNewerConverged(isDirezovCnaUsingBoardNum(board)),
      isOlderFc(!isConverged && !isNewerFc && !isNewerConverged)
{
}

// ---- The older adapters

static bool hasExpansionRom(int board)
{
    return HasExpansionRom(AdapterFamily(board)) == 0;  // 0 means yes
}

static bool isFlashFull(uint32_t result)
{
    return result == FLASH_NO_SPACE || result == IMAGE_NO_FLASH_SPACE;
}

// Returns whether a download tries again after this failure. If the flash is full, the download first deletes programs.
// The reason for new attempts after a refused signature is unknown.
static bool canRetryAfter(uint32_t result)
{
    return isFlashFull(result) || result == FLASH_BAD_SIGNATURE;
}

// Repeats a download that has failed because the flash is full, or because the adapter has refused the signature.
// retry(result) deletes programs and downloads again. deleterName only appears in the trace.
template <typename Retry>
static uint32_t retryFailedDownload(uint32_t result, const char* deleterName, Retry retry)
{
    // If the flash is full, the first retry deletes all programs that can be deleted, so a second retry would find no
    // more space. The first failure decides on the number of retries.
    constexpr int RETRIES_FOR_SPACE = 1, RETRIES_FOR_SIGNATURE = 3;
    if (result == FLASH_NOT_AUTHENTIC)
        trace(TRACE_ADAPTER, "\n[UpdateDraxilFirmware] !!!!SEC_AUTHENTICATION_ERROR!!!\n\n");
    const int retries = isFlashFull(result) ? RETRIES_FOR_SPACE : RETRIES_FOR_SIGNATURE;
    for (int i = 0; i < retries && canRetryAfter(result); ++i) {
        trace(TRACE_ADAPTER, "\n[UpdateDraxilFirmware] !!!!%s!!! Calling %s()...\n\n",
              isFlashFull(result) ? "NO_FLASH_AVAIL_ERROR" : "SEC_DIGITAL_SIGNATURE_CHECK_FAILED", deleterName);
        result = retry(result);
    }
    return result;
}

// Deletes all programs of the same type to make space. If the wake-up record names a deleted program, the adapter
// counts as half-written until the new program is in flash.
static void deleteProgramsOfSameType(int board, const ProgramId& newProgram)
{
    const uint8_t part = getFirmwarePartBit(newProgram);
    beginReplacingFirmwarePart(board, part);
    DeleteImageType(board, newProgram.type());
    WakeupRecord record;
    ProgramList inFlash;
    const bool isFlashRead = !ReadWakeupParms(board, &record) && !readFlashProgramIds(board, inFlash);
    const auto wasDeleted = [&](const ProgramId& id) {
        return id.type() == newProgram.type() && !std::ranges::count(inFlash, id);
    };
    // This part of the firmware is marked as half-written. If the record names no deleted program, the adapter can
    // still start, so endPart() removes the mark.
    if (isFlashRead && std::ranges::none_of(listProgramsInWakeupRecord(record), wasDeleted))
        endPart(board, part);
}

// Writes a file with a single program.
static uint32_t downloadProgram(const FirmwareRules& rules, FILE* file, uint8_t& signedFlag)
{
    // The program is entered in the wake-up record of the adapter, and not in a copy of the record or in a list.
    constexpr bool NOT_TEMPORARY = false;
    constexpr WakeupRecord* NO_COPY = nullptr;
    constexpr ProgramList* NO_LIST = nullptr;
    const auto download = [&] {
        rewind(file);
        return StartRelativeDownload(rules, ERASE_FREE_SPACE, DATA_AS_WORDS, file, NO_COPY, NOT_TEMPORARY, NO_LIST,
                                     WRITE_PROGRAM, &signedFlag);
    };
    // Before a retry, the old programs of the same type are deleted to make space. But if the adapter has refused the
    // signature of the new program, it still needs the old program.
    bool isSignatureRefused = false;
    const auto makeSpaceIfPossible = [&](uint32_t lastResult) -> uint32_t {
        isSignatureRefused = isSignatureRefused || lastResult == FLASH_BAD_SIGNATURE;
        Image_header header;
        if (!seekTo(file, 0) || readHeader(file, header) != 0)
            return IMAGE_FILE_ERROR;
        if (!isSignatureRefused)
            deleteProgramsOfSameType(rules.board, header.id);
        return 0;
    };
    const char* const DELETER_FOR_TRACE = "DeleteImageType";
    const uint32_t firstResult = download();
    return retryFailedDownload(firstResult, DELETER_FOR_TRACE, [&](uint32_t lastResult) {
        const uint32_t failed = makeSpaceIfPossible(lastResult);
        return failed ? failed : download();
    });
}

// Writes a file with one or more absolute images. An absolute image has a fixed address in flash.
static uint32_t downloadFixedAddressImages(const FirmwareRules& rules, FileKind kind, FILE* file, int checksumKind,
                                           uint8_t& signedFlag)
{
    const auto download = [&] {
        ProgramList newPrograms;  // StartAbsDownload2Mb() needs this list only while it runs
        rewind(file);
        return StartAbsDownload2Mb(rules, kind, file, checksumKind, &newPrograms, &signedFlag);
    };
    const char* const DELETER_FOR_TRACE = "CleanFlash";
    const uint32_t firstResult = download();
    return retryFailedDownload(firstResult, DELETER_FOR_TRACE, [&](uint32_t lastResult) {
        if (CleanFlash(rules.board) != 0)
            return lastResult;
        trace(TRACE_ADAPTER, "\n[UpdateDraxilFirmware] Retry StartAbsDownload2Mb()...\n\n");
        return download();
    });
}

// Writes the absolute images or the relative image of a file to flash (see ImageFile.h).
static uint32_t downloadImageFile(int board, const char* path, uint8_t& signedFlag)
{
    const ImageFile file = openImageFile(path);
    if (!file) {
        trace(TRACE_ADAPTER, "\n[UpdateDraxilFirmware] OPEN_FILE_ERROR#2. filename: %s\n", path);
        return IMAGE_CANNOT_OPEN;
    }
    const uint32_t imageShape = GetImageType(file.get());
    if (imageShape != IMAGE_ABSOLUTE && imageShape != IMAGE_RELATIVE)
        return imageShape;  // the failure IMAGE_FILE_ERROR
    const int checksumKind = GetFileChecksumType(path);
    // For adapters without an expansion ROM, a separate function writes absolute images.
    if (imageShape == IMAGE_ABSOLUTE && !hasExpansionRom(board))
        return StartAbsDownload(board, file.get(), checksumKind);

    const FirmwareRules rules(board);
    if (!rules.areUsable)
        return static_cast<uint32_t>(MBX_READ_FAILED);
    return imageShape == IMAGE_RELATIVE
               ? downloadProgram(rules, file.get(), signedFlag)
               : downloadFixedAddressImages(rules, fileKindByExtension(path), file.get(), checksumKind, signedFlag);
}

static uint32_t downloadFirmwareToOlderAdapter(int board, const char* path)
{
    // If the family of the adapter is unknown, the checks in Compatibility.h would accept every program. So the
    // download must fail before these checks.
    const ReadResult<uint32_t> family = getOrReadAdapterFamily(board);
    if (!family || *family == 0)
        return family ? IMAGE_INCOMPATIBLE : static_cast<uint32_t>(MBX_READ_FAILED);
    uint8_t signedFlag = 0;
    const uint32_t result = downloadImageFile(board, path, signedFlag);
    if (isFlashFull(result))
        return IMAGE_NO_FLASH_SPACE;
    if (result == FLASH_BAD_SIGNATURE || result == FLASH_NOT_AUTHENTIC)
        return IMAGE_BAD_SIGNATURE;
    if (isSignatureFailure(result))
        return IMAGE_NOT_SIGNED;
    // After a download of signed firmware, the key is deleted with all other security data. This restarts the adapter,
    // and a half-written adapter would not start again.
    const bool isHalfWritten = findHalfWrittenFirmwareParts(board) != 0;
    return result == 0 && signedFlag && !isHalfWritten ? ZeroizeSecurityData(static_cast<uint32_t>(board)) : result;
}

// ---- Newer and converged adapters

// Returns whether the board is an FCoE port that is managed by the driver, and not by the management service.
static bool isFcoePortManagedByDriver(int board)
{
    return isDirezovFCoEUsingBoardNum(board) && !RizIsFCoEMapped(board);
}

// Writes a .grp file to an adapter that stores its firmware as an object in flash.
static RM_STATUS downloadGrpFile(int board, const char* path)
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
    constexpr uint32_t NO_FLAGS = 0;
    const RM_STATUS status = DownloadCNAImage(&request, NO_FLAGS);
    // RM_STATUS_ERROR_REBOOT_REQUIRED is a success: the adapter needs a reboot of the host to run the new firmware.
    if (status != RM_STATUS_OK)
        trace(TRACE_ADAPTER, "\n[DownloadCNAFirmware] DownloadCNAImage %s: %d\n",
              status == RM_STATUS_ERROR_REBOOT_REQUIRED ? "succeeded" : "failed", status);
    return status;
}

// Writes firmware to an adapter of any family, and not only of the family Draxil.
uint32_t UpdateDraxilFirmware(int board, const char* path)
{
    const BoardKind adapter(board);
    if (const size_t length = strlen(path); length < SHORTEST_IMAGE_PATH || length > LONGEST_IMAGE_PATH) {
        trace(TRACE_ADAPTER, "\n[UpdateDraxilFirmware] OPEN_FILE_ERROR#1. filename: %s\n", path);
        return IMAGE_CANNOT_OPEN;
    }
    const FileKind kind = fileKindByExtension(path);
    if (kind == KIND_GRP && (adapter.isNewerFc || isFcoePortManagedByDriver(board)))
        return downloadGrpFile(board, path);
    if (adapter.isConverged && kind == (adapter.isNewerConverged ? KIND_GRP : KIND_UFI))
        return DownloadCNAFirmware(board, path);
    return adapter.isOlderFc ? downloadFirmwareToOlderAdapter(board, path) : RM_STATUS_ERROR_INCOMP_IMAGE;
}
