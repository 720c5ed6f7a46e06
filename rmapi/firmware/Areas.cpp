#include "rmapi/firmware/Areas.h"

#include <algorithm>
#include <chrono>
#include <optional>

#include "common/Log.h"
#include "common/locks/SemaphoresMarks.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/adapters/flash/LoadList.h"
#include "rmapi/firmware/FlashCommands.h"
#include "rmapi/firmware/Keys.h"
#include "rmapi/firmware/checks/Compatibility.h"
#include "rmapi/firmware/checks/ImageFamilies.h"

// Returns whether the result of a check means that the program is for other adapters. A DWC image may contain such
// programs, and a download skips them.
static bool isProgramForOtherAdapters(uint32_t result)
{
    return result == IMAGE_INCOMPATIBLE || result == IMAGE_UNKNOWN_PROGRAM;
}

// ---- Checks before the adapter is changed

// Checks the programs of a DWC image. Returns IMAGE_INCOMPATIBLE if none of them is for this adapter.
static uint32_t checkProgramsInImage(const FirmwareRules& rules, FILE* file, const AbsoluteImage& image,
                                     bool writesBesideOldPrograms)
{
    bool hasNeededProgram = false;
    ProgramWalker programs = findProgramsInImage(file, image);
    for (Image_header header; programs.next(header);) {
        if (const uint32_t damaged = checkProgramIsComplete(file, programs.offset(), header))
            return damaged;
        const uint32_t refused = checkAdapterAcceptsProgram(rules, file, programs.offset(), header);
        if (refused && !isProgramForOtherAdapters(refused))
            return refused;
        // If the download does not write beside the old programs, it erases them. Then the image must contain the
        // firmware itself, and not only an overlay.
        const bool isSufficient = writesBesideOldPrograms || header.id.type() == PROGRAM_FIRMWARE;
        hasNeededProgram = hasNeededProgram || (!refused && isSufficient);
    }
    if (programs.failure())
        return programs.failure();
    return hasNeededProgram ? 0 : IMAGE_INCOMPATIBLE;
}

static uint32_t checkImageIsComplete(FILE* file, const AbsoluteImage& image, int checksumKind)
{
    if (const uint32_t failed = checkMinFileLength(file, image.offset + image.size(checksumKind)))
        return failed;
    return checksumKind == WITH_CHECKSUMS && checkFileChecksum(file, image.offset, image.size(checksumKind))
               ? IMAGE_BAD_CHECKSUM
               : 0;
}

// Checks that an image with boot code (BWC image) is for the family. Only FAMILY_QUENOR needs this check, so the
// function does nothing for other families.
static uint32_t checkBootCodeIsForFamily(uint32_t family, FILE* file, const AbsoluteImage& image)
{
    if (family != FAMILY_QUENOR)
        return 0;
    return seekTo(file, image.bodyOffset()) ? ValidatePellixOrQuenorBootProgId(file, family) : IMAGE_FILE_ERROR;
}

static uint32_t checkImageContents(const FirmwareRules& rules, FILE* file, const AbsoluteImage& image,
                                   bool writesBesideOldPrograms)
{
    // An image that is written as a whole must fit into its area, because the flash after the area belongs to another
    // area.
    const bool isWrittenAsWhole = !(image.hasPrograms() && writesBesideOldPrograms);
    if (isWrittenAsWhole && image.bodySize() > image.header.Area_Size)
        return IMAGE_INCOMPATIBLE;
    if (image.hasPrograms())
        return checkProgramsInImage(rules, file, image, writesBesideOldPrograms);
    // The adapter expects at least two pieces of data: a first piece and a last piece. A smaller image must be refused
    // before the area is erased.
    if (image.bodySize() <= FlashCommand::PIECE_SIZE)
        return IMAGE_END_OF_FILE;
    return image.hasBootCode() ? checkBootCodeIsForFamily(rules.family, file, image) : 0;
}

static uint32_t checkAdapterAcceptsImage(const FirmwareRules& rules, FILE* file, const AbsoluteImage& image)
{
    uint8_t oemFlagThenVerdict = rules.oemFlag;  // CheckAbsImageFile() replaces the OEM flag with its verdict
    return CheckAbsImageFile(static_cast<int>(rules.family), file, &image.header, rules.vpdList.c_str(),
                             &oemFlagThenVerdict);
}

// Checks all images of the file. CheckOskeltImageFile() must have accepted the file before. If writesBesideOldPrograms
// is true, the old programs stay in flash until the download has written all new programs (see Areas.h).
static uint32_t checkAllImages(const FirmwareRules& rules, int fileKind, FILE* file, int checksumKind,
                               bool writesBesideOldPrograms)
{
    ImageWalker images(file, checksumKind);
    for (AbsoluteImage image; images.next(image);) {
        // CheckOskeltImageFile() has called checkAdapterAcceptsImage() for all images of a .all file, and for the first
        // image of any other file.
        const bool isAlreadyChecked = fileKind == KIND_ALL || image.offset == 0;
        if (const uint32_t refused = isAlreadyChecked ? 0 : checkAdapterAcceptsImage(rules, file, image))
            return refused;
        if (const uint32_t damaged = checkImageIsComplete(file, image, checksumKind))
            return damaged;
        if (const uint32_t refused = checkImageContents(rules, file, image, writesBesideOldPrograms))
            return refused;
    }
    if (images.endReason() == ImageWalker::UNREADABLE)
        return IMAGE_FILE_ERROR;
    return images.endReason() == ImageWalker::HEADER_CUT_SHORT ? IMAGE_END_OF_FILE : 0;
}

// ---- Programs one by one

// Returns 0 if another attempt to write the program may succeed after the failure `result`. Otherwise, returns the
// failure with which the download must end.
static uint32_t getFailureIfRetryIsUseless(int board, uint32_t result)
{
    switch (result) {
        case FLASH_NO_SPACE:
            return IMAGE_NO_FLASH_SPACE;
        case KEY_FAILED:
            trace(
                TRACE_ADAPTER,
                "[ProcessDWCviaPRGs]RM_STATUS_AUTH_STATUS_GENERAL_ERROR (returnStat=0x%x, board=0x%x). Aborting...!\n",
                result, board);
            return RM_STATUS_ERROR;
        case FLASH_BAD_SIGNATURE:
        case IMAGE_NOT_SIGNED:
        case IMAGE_FILE_ERROR:
        case IMAGE_END_OF_FILE:
        case IMAGE_BAD_CHECKSUM:
        case IMAGE_INCOMPATIBLE:
        case IMAGE_UNKNOWN_PROGRAM:
            return result;
        default:
            return 0;
    }
}

template <typename Download>
static uint32_t downloadProgramWithOneRetry(int board, Download download)
{
    for (bool isSecondAttempt = false;; isSecondAttempt = true) {
        const uint32_t result = download();
        if (result == 0)
            return 0;
        if (const uint32_t failure = getFailureIfRetryIsUseless(board, result))
            return failure;
        if (isSecondAttempt) {
            trace(TRACE_ADAPTER, "[ProcessDWCviaPRGs]Download retry failed (board: 0x%x). Returning status 0x%x\n",
                  board, result);
            return result;
        }
        trace(TRACE_ADAPTER, "[ProcessDWCviaPRGs]One PRG failed the download (board: 0x%x). Retrying ...\n", board);
    }
}

// Writes the programs of a DWC image to flash one by one, or only checks them if writesPrograms is false.
uint32_t ProcessDWCviaPRGs(const FirmwareRules& rules, FILE* file, const Aif_header* header, WakeupRecord* wakeupRecord,
                           ProgramList* programList, bool writesPrograms, uint8_t* signedFlag)
{
    const AbsoluteImage image = imageFromHeader(file, *header);
    // This word is only read for the trace. But if the word cannot be read, the programs cannot be read either.
    uint32_t firstWord = 0;
    if (const uint32_t failed = readImageWords(file, &firstWord, sizeof firstWord))
        return failed;
    trace(TRACE_ADAPTER, "[ProcessDWCviaPRGs]Break into PRGs - BitMap %08x\n", firstWord);

    // The adapter must not start with the new programs yet. The caller writes the wake-up record after the last
    // program.
    constexpr bool TEMPORARY = true;
    bool hasWrittenProgram = false;
    ProgramWalker programs = findProgramsInImage(file, image);
    for (Image_header program; programs.next(program);) {
        const uint32_t result = downloadProgramWithOneRetry(rules.board, [&] {
            if (!seekTo(file, programs.offset()))
                return IMAGE_FILE_ERROR;
            return StartRelativeDownload(rules, ERASE_FREE_SPACE, DATA_AS_WORDS, file, wakeupRecord, TEMPORARY,
                                         programList, writesPrograms, signedFlag);
        });
        if (result && !isProgramForOtherAdapters(result))
            return result;
        hasWrittenProgram = hasWrittenProgram || !result;
    }
    if (programs.failure())
        return programs.failure();
    return hasWrittenProgram ? 0 : IMAGE_INCOMPATIBLE;
}

// ---- An area as a whole

namespace {

// Erases and writes one area of flash by a sequence of commands. The reply to each command contains the progress of the
// adapter, and the address for the next command.
class AreaWriter {
public:
    AreaWriter(int board, const AbsoluteImage& image) : m_board(board), m_image(image) {}
    uint32_t erase();
    uint32_t write(FILE* file);

private:
    enum Step : uint8_t { START_ERASE = 1, CONTINUE_ERASE = 2, DATA = 3, LAST_DATA = 4 };
    enum Progress : uint8_t { ERASE_COMPLETE = 2, EXPECTS_MORE_DATA = 3, DOWNLOAD_COMPLETE = 4 };

    // Sends the command, and stores the progress and the next address. After a failure, writes stepName to the trace.
    uint32_t sendAndStoreProgress(FlashCommand& command, Step step, const char* stepName);

    const int m_board;
    const AbsoluteImage& m_image;
    uint8_t m_progress = 0;
    uint32_t m_address = 0;
};

uint32_t AreaWriter::sendAndStoreProgress(FlashCommand& command, Step step, const char* stepName)
{
    constexpr size_t PROGRESS_OFFSET = 5, STEP_OFFSET = 6, AREA_OFFSET = 7, ADDRESS_WORD = 2;
    command.bytes[STEP_OFFSET] = step;
    command.bytes[AREA_OFFSET] = static_cast<uint8_t>(m_image.header.exit_swi);  // contains the number of the area
    uint32_t failed;
    if (step == START_ERASE)
        failed = command.sendFirstEraseCommand(m_board, getFirmwarePartBit(m_image.header));
    else if (step == CONTINUE_ERASE)
        failed = command.send(m_board);
    else  // returns FLASH_BAD_SIGNATURE if the adapter refuses the signature, and a general code for any other failure
        failed = command.sendAndIdentifyFailure(m_board, FLASH_BAD_SIGNATURE);
    if (failed)
        trace(TRACE_ADAPTER, "\nProcessLoadAreaAbs2Mb - %s Error (%04x)", stepName, command.status());
    // The reply says which step the adapter has finished (a value of Progress), and at which address the next command
    // must continue. erase() and write() need both to continue.
    m_progress = command.bytes[PROGRESS_OFFSET];
    m_address = command.word(ADDRESS_WORD);
    return failed;
}

uint32_t AreaWriter::erase()
{
    constexpr std::chrono::minutes TIME_LIMIT{2};
    const auto deadline = std::chrono::steady_clock::now() + TIME_LIMIT;
    const auto sendEraseCommand = [&](Step step, uint32_t address, const char* stepName) {
        FlashCommand command(MBX_LOAD_AREA, FLASH_ERASE, address, m_image.header.Area_Size);
        return sendAndStoreProgress(command, step, stepName);
    };
    // Each reply sets m_progress, and m_address, the address for the next command.
    uint32_t failed = sendEraseCommand(START_ERASE, m_image.header.imagebase, "StartFlashErase");
    while (!failed && m_progress != ERASE_COMPLETE) {
        const bool isTooSlow = std::chrono::steady_clock::now() > deadline;
        failed = isTooSlow ? FLASH_STUCK : sendEraseCommand(CONTINUE_ERASE, m_address, "ContinueFlashErase,");
    }
    return failed;
}

uint32_t AreaWriter::write(FILE* file)
{
    const uint32_t base = m_image.header.imagebase;
    m_address = base;
    const uint32_t failed = forEachPiece(m_image.bodySize(), [&](uint32_t offset, uint32_t length, bool isLast) {
        const bool isFirst = offset == 0;
        // The adapter expects at least two pieces. After a single piece, it still expects more data, so this function
        // returns FLASH_STUCK at its end.
        const bool endsTransfer = isLast && !isFirst;
        if (!isFirst && m_progress != EXPECTS_MORE_DATA)
            return FLASH_STUCK;
        // The adapter decides where it writes the next piece: m_address comes from its last reply. If this is not the
        // expected address, the function prints a message, but follows the adapter.
        if (m_address != base + offset)
            rm_printf("Next Address Mismatched!!!\n");
        FlashCommand command(MBX_LOAD_AREA, FLASH_DATA_IN_MAILBOX | (endsTransfer ? FLASH_LAST_PIECE : 0), m_address,
                             length);
        if (!command.readPiece(file))
            return IMAGE_FILE_ERROR;
        if (isFirst)
            return sendAndStoreProgress(command, DATA, "1st CmdDownload,");
        return endsTransfer ? sendAndStoreProgress(command, LAST_DATA, "CmdEndDownload,")
                            : sendAndStoreProgress(command, DATA, "CmdDownload,");
    });
    if (failed)
        return failed;
    return m_progress == DOWNLOAD_COMPLETE ? 0 : FLASH_STUCK;
}

}  // namespace

// Replaces an area of flash with the image. The adapter counts as half-written until its flash is complete again.
static uint32_t replaceFlashArea(int board, FILE* file, const AbsoluteImage& image, int checksumKind)
{
    if (const uint32_t damaged = checkImageIsComplete(file, image, checksumKind))
        return damaged;
    if (!seekTo(file, image.bodyOffset()))
        return IMAGE_FILE_ERROR;
    // GetAdapterState() waits until the adapter is ready. If the wait was too short, a second call waits again.
    if (GetAdapterState(board) != ADAPTER_READY)
        GetAdapterState(board);
    // From now on, the adapter may run a different kernel from the one in its flash.
    if (image.hasKernel())
        addCrashRecoveryMarks(board, KERNEL_WRITTEN);
    AreaWriter area(board, image);
    if (const uint32_t failed = area.erase())
        return failed;
    if (const uint32_t failed = area.write(file))
        return failed;
    // If the adapter started now, it would try to load the old programs, which are erased. So new programs still count
    // as half-written.
    if (!image.hasPrograms())
        endPart(board, getFirmwarePartBit(image.header));
    return 0;
}

// ---- One image of the file

constexpr int SKIP_IMAGE = 0, DO_NOT_SKIP_IMAGE = 1;  // the results of SkipAWC()

// Returns SKIP_IMAGE if a kernel (AWC image) is for the family of the adapter. The caller has already compared the
// versions.
int SkipAWC(int board, uint32_t imageType)
{
    const ImageFamily* row = findImageFamily(AdapterFamily(board));
    if (!row || row->flashLayout != ImageFamily::AREAS || row->imageType != imageType)
        return DO_NOT_SKIP_IMAGE;
    rm_printf("AWC in ALL with same Version, same ID: Skip!!!");
    return SKIP_IMAGE;
}

// Finds out whether the flash already contains the kernel (AWC image) of the file.
static uint32_t readWhetherKernelIsInFlash(int board, FILE* file, const AbsoluteImage& image, bool& isInFlash)
{
    isInFlash = false;
    // The adapter reports only the version of the kernel that it runs. With the mark KERNEL_WRITTEN, the flash may
    // contain another version.
    const std::optional<uint8_t> marks = readCrashRecoveryMarks(board);
    if (!marks || *marks & KERNEL_WRITTEN || findHalfWrittenFirmwareParts(board) & PART_KERNEL)
        return 0;

    constexpr uint32_t KERNEL_VERSION_ADDRESS = 496, ONE_WORD = 1;
    uint32_t version = 0;
    if (DumpMemory(board, &version, KERNEL_VERSION_ADDRESS, ONE_WORD))
        return KERNEL_VERSION_UNREADABLE;
    // SkipAWC() checks that the image is for the family of the adapter.
    isInFlash = version == image.header.AVersion && SkipAWC(board, GetAbsImageType(file, nullptr)) == SKIP_IMAGE;
    return 0;
}

// Sends the key of a signed image to the adapter, which otherwise refuses the image. Only FAMILY_QUENOR needs keys.
static uint32_t installKeyForSignedImage(int board, FILE* file, const AbsoluteImage& image, uint8_t* signedFlag)
{
    if (AdapterFamily(board) != FAMILY_QUENOR)
        return 0;
    if (!seekTo(file, image.bodyOffset()))
        return IMAGE_FILE_ERROR;
    const auto boardNumber = static_cast<uint32_t>(board);
    const uint32_t failed = image.hasKernel() ? AuthenticateAWC(boardNumber, file, &image.header, signedFlag)
                                              : AuthenticateFWC(boardNumber, file, signedFlag);
    if (failed)
        trace(TRACE_ADAPTER,
              "[ProcessLoadAreaAbs2Mb] %s: ERROR_IMAGE_NOT_DIGITALLY_SIGNED.(AVersion: 0x%x). Returning Incorrect FW "
              "Sig...\n",
              getImageKindName(image.kind()), image.header.AVersion);
    return failed;
}

// Replaces all programs in flash with those of the image. The expansion ROM keeps its contents, unless the image
// contains a boot BIOS.
static uint32_t replaceAllPrograms(const FirmwareRules& rules, FILE* file, const AbsoluteImage& image, int checksumKind,
                                   WakeupRecord& record, ProgramList* programList, uint8_t* signedFlag)
{
    constexpr bool NO_RECORD_UPDATE = true;
    trace(TRACE_ADAPTER, "[StartAbsDownload2Mb] non-robust download. Reseting WakeUps (before downloading)\n");
    // The download erases all old programs, so the record must not name them any more. The entries for boot code stay,
    // because the expansion ROM is not erased.
    record = {.bootBios = record.bootBios, .expansionRom = record.expansionRom};
    // ProcessDWCviaPRGs() checks the new programs, and enters them in the record. replaceFlashArea() then writes all of
    // them at once.
    ProgramList newPrograms;
    if (const uint32_t refused =
            ProcessDWCviaPRGs(rules, file, &image.header, &record, &newPrograms, ONLY_CHECK_PROGRAM, signedFlag))
        return refused;
    if (const uint32_t failed = replaceFlashArea(rules.board, file, image, checksumKind))
        return failed;
    if (programList)
        programList->insert(programList->end(), newPrograms.begin(), newPrograms.end());
    return std::ranges::count(newPrograms, PROGRAM_BOOT_BIOS, &ProgramId::type)
               ? processLoadExpRom(rules.board, &record, NO_RECORD_UPDATE)
               : 0;
}

// Writes a BWC image to the boot area of the flash. Then enters the new boot code in the wake-up record, which says
// what the adapter loads when it starts.
static uint32_t writeBootAreaAndUpdateRecord(int board, int fileKind, FILE* file, const AbsoluteImage& image,
                                             int checksumKind, WakeupRecord& record)
{
    if (const uint32_t refused = checkBootCodeIsForFamily(AdapterFamily(board), file, image))
        return refused;
    if (const uint32_t failed = replaceFlashArea(board, file, image, checksumKind))
        return failed;
    constexpr uint32_t SUCCEEDED = 1;
    const uint32_t result = BuildWakeupParms2Mb_BWC(board, fileKind, file, image.offset, &image.header, &record);
    return result == SUCCEEDED ? 0 : result;
}

// Replaces the area of an AWC or FWC image. These images can be signed.
static uint32_t replaceSignedArea(int board, FILE* file, const AbsoluteImage& image, int checksumKind,
                                  uint8_t* signedFlag)
{
    if (const uint32_t refused = installKeyForSignedImage(board, file, image, signedFlag))
        return refused;
    return replaceFlashArea(board, file, image, checksumKind);
}

// Writes one image of the file to its area of flash. It is an absolute image: it has a fixed address. In the name of
// the function, "2Mb" stands for adapters with an expansion ROM.
uint32_t ProcessLoadAreaAbs2Mb(const FirmwareRules& rules, int fileKind, int /* unused */, FILE* file,
                               uint64_t headerOffset, int checksumKind, WakeupRecord* wakeupRecord,
                               ProgramList* programList, bool writesBesideOldPrograms, uint8_t* signedFlag)
{
    const int board = rules.board;
    AbsoluteImage image{headerOffset};
    if (!seekTo(file, headerOffset) || readHeader(file, image.header) != 0)
        return IMAGE_FILE_ERROR;
    if (const uint32_t failed = readKeepingPosition(
            file, [&] { return checkMinFileLength(file, headerOffset + image.size(checksumKind)); }))
        return failed;

    switch (image.kind()) {
        case FILE_TYPE_DWC:  // programs
            if (writesBesideOldPrograms)
                return ProcessDWCviaPRGs(rules, file, &image.header, wakeupRecord, programList, WRITE_PROGRAM,
                                         signedFlag);
            return replaceAllPrograms(rules, file, image, checksumKind, *wakeupRecord, programList, signedFlag);
        case FILE_TYPE_BWC:  // boot code
            return writeBootAreaAndUpdateRecord(board, fileKind, file, image, checksumKind, *wakeupRecord);
        case FILE_TYPE_AWC:  // kernel
            // The kernel of a .all file is skipped if it is already in flash. A kernel in a file of its own is always
            // written.
            if (fileKind == KIND_ALL) {
                bool isInFlash = false;
                if (const uint32_t failed = readWhetherKernelIsInFlash(board, file, image, isInFlash))
                    return failed;
                if (isInFlash)
                    return 0;
            }
            return replaceSignedArea(board, file, image, checksumKind, signedFlag);
        case FILE_TYPE_FWC:  // other firmware
            return replaceSignedArea(board, file, image, checksumKind, signedFlag);
        default:
            return IMAGE_UNKNOWN_KIND;
    }
}

// ---- All images of the file

// Returns whether the flash has space for the new programs beside the old ones. Only early firmware for FAMILY_QUENOR
// is too large for this.
static bool hasSpaceBesideOldPrograms(uint32_t family, int fileKind, const WakeupRecord& record)
{
    const bool hasPrograms = fileKind == KIND_ALL || fileKind == KIND_DWC;
    if (family != FAMILY_QUENOR || !hasPrograms)
        return true;
    const ProgramId oldPrograms[] = {record.initialProgram, record.sli2, record.sli3};
    return std::ranges::none_of(oldPrograms, IsLargeSizeQuenorDwcPrg);
}

// Writes the record to the adapter. If the new programs were written beside the old ones, also deletes the programs
// that are no longer needed.
static uint32_t writeWakeupRecordAndDeleteOldPrograms(int board, const WakeupRecord& record,
                                                      const ProgramList& newPrograms, bool writesBesideOldPrograms)
{
    if (const uint32_t failed = UpdateAbsWakeupParms(board, &record)) {
        trace(TRACE_ADAPTER, "Update Wakeup Parameters Error %08x\n", failed);
        return failed;
    }
    if (newPrograms.empty() || !writesBesideOldPrograms)
        return 0;
    trace(TRACE_ADAPTER, "[StartAbsDownload2Mb] WAKEUPs has changed (after downloading). Calling DeleteOldPRGs()...\n");
    ProgramList keep = listProgramsInWakeupRecord(record);
    keep.insert(keep.end(), newPrograms.begin(), newPrograms.end());
    DeleteOldPRGs(board, keep);
    return 0;
}

// Writes all images of the file, and enters their programs in `record`. Does not write the record to the adapter.
static uint32_t writeAllImages(const FirmwareRules& rules, int fileKind, FILE* file, int checksumKind,
                               WakeupRecord& record, ProgramList* programList, bool writesBesideOldPrograms,
                               uint8_t* signedFlag)
{
    constexpr int UNUSED = 0;
    ImageWalker images(file, checksumKind);
    for (AbsoluteImage image; images.next(image);) {
        if (const uint32_t failed = ProcessLoadAreaAbs2Mb(rules, fileKind, UNUSED, file, image.offset, checksumKind,
                                                          &record, programList, writesBesideOldPrograms, signedFlag)) {
            rm_printf("Error %08x\n", failed);
            return failed;
        }
    }
    return images.endReason() == ImageWalker::UNREADABLE ? IMAGE_FILE_ERROR : 0;
}

// Returns whether the wake-up record may name overlays (additional programs) that an earlier, failed download has
// deleted to make space.
static bool canOverlaysBeMissing(int board, const ProgramList& newPrograms, bool writesBesideOldPrograms)
{
    // If the download has replaced all old programs at once, the record already names only the new ones.
    if (!writesBesideOldPrograms)
        return false;
    const bool areOverlaysHalfWritten = findHalfWrittenFirmwareParts(board) & ALL_OVERLAYS;
    // The record is only corrected if the downloaded file contains new firmware. In this case, the adapter can start
    // without the missing overlays.
    return areOverlaysHalfWritten && std::ranges::count(newPrograms, PROGRAM_FIRMWARE, &ProgramId::type);
}

// Removes overlays from the wake-up record that are no longer in flash. The adapter would not start if the record named
// missing programs.
static uint32_t removeMissingOverlaysFromRecord(int board, const ProgramList& newPrograms, WakeupRecord& record)
{
    ProgramList inFlash;
    if (const uint32_t failed = readFlashProgramIds(board, inFlash))
        return failed;
    for (ProgramId* overlay : {&record.sli1, &record.sli2, &record.sli3}) {
        if (!std::ranges::count(inFlash, *overlay) && !std::ranges::count(newPrograms, *overlay))
            *overlay = {};
    }
    return 0;
}

// Checks a file with absolute images, and writes all its images. In the name of the function, "2Mb" stands for adapters
// with an expansion ROM.
uint32_t StartAbsDownload2Mb(const FirmwareRules& rules, int fileKind, FILE* file, int checksumKind,
                             ProgramList* programList, uint8_t* signedFlag)
{
    int ignoredBootState = 0;
    uint8_t oemFlagThenVerdict = rules.oemFlag;  // CheckOskeltImageFile() replaces the OEM flag with its verdict
    trace(TRACE_ADAPTER, "\n[StartAbsDownload2Mb] Calling CheckOskeltImageFile...\n");
    if (const uint32_t refused = CheckOskeltImageFile(static_cast<int>(rules.family), fileKind, file, checksumKind,
                                                      &ignoredBootState, rules.vpdList.c_str(), &oemFlagThenVerdict))
        return refused;
    WakeupRecord oldRecord;
    if (ReadWakeupParms(rules.board, &oldRecord))
        return static_cast<uint32_t>(MBX_READ_FAILED);
    // Normally, the new programs are written beside the old ones. But if the flash has no space for both, or if an
    // interrupted download has left the area of the programs incomplete, the whole area is replaced.
    const bool writesBesideOldPrograms = hasSpaceBesideOldPrograms(rules.family, fileKind, oldRecord) &&
                                         !(findHalfWrittenFirmwareParts(rules.board) & PART_PROGRAMS);
    if (const uint32_t refused = checkAllImages(rules, fileKind, file, checksumKind, writesBesideOldPrograms))
        return refused;

    // The adapter receives the changed wake-up record only after the last image.
    WakeupRecord record = oldRecord;
    if (const uint32_t failed = writeAllImages(rules, fileKind, file, checksumKind, record, programList,
                                               writesBesideOldPrograms, signedFlag))
        return failed;

    // Overlays are additional programs. An earlier, failed download may have deleted some of them to make space.
    const bool checksOverlays = canOverlaysBeMissing(rules.board, *programList, writesBesideOldPrograms);
    if (checksOverlays) {
        if (const uint32_t failed = removeMissingOverlaysFromRecord(rules.board, *programList, record))
            return failed;
    }
    if (record != oldRecord) {
        if (const uint32_t failed =
                writeWakeupRecordAndDeleteOldPrograms(rules.board, record, *programList, writesBesideOldPrograms))
            return failed;
    }

    // All images are in flash. Until now, the written parts were marked as half-written. endPart() removes these marks.
    if (checksOverlays)
        endPart(rules.board, ALL_OVERLAYS);
    for (const ProgramId& program : *programList) {
        const uint8_t writtenParts = writesBesideOldPrograms ? getFirmwarePartBit(program) : ALL_PROGRAMS;
        endPart(rules.board, writtenParts);
    }
    return 0;
}
