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

static bool canSkipProgram(uint32_t result)
{
    return result == IMAGE_INCOMPATIBLE || result == IMAGE_UNKNOWN_PROGRAM;
}

// ---- Checks before the adapter is changed

static uint32_t checkPrograms(const FitRules& rules, FILE* file, const AbsoluteImage& image, bool robust)
{
    bool hasNeededProgram = false;
    ProgramWalker programs = programsOf(file, image);
    for (Image_header header; programs.next(header);) {
        if (const uint32_t damaged = checkProgramIsWhole(file, programs.offset(), header))
            return damaged;
        const uint32_t refused = checkProgramFits(rules, file, programs.offset(), header);
        if (refused && !canSkipProgram(refused))
            return refused;
        // If the image replaces all old programs, the image must contain firmware. Otherwise the adapter would have
        // none.
        hasNeededProgram = hasNeededProgram || (!refused && (robust || header.id.type() == PROGRAM_FIRMWARE));
    }
    return programs.failure() ? programs.failure() : hasNeededProgram ? 0 : IMAGE_INCOMPATIBLE;
}

static uint32_t checkImageIsComplete(FILE* file, const AbsoluteImage& image, int checksumKind)
{
    if (const uint32_t failed = checkMinLength(file, image.offset + image.size(checksumKind)))
        return failed;
    return checksumKind == WITH_CHECKSUMS && checkChecksum(file, image.offset, image.size(checksumKind))
               ? IMAGE_BAD_CHECKSUM
               : 0;
}

static uint32_t checkBootArea(uint32_t family, FILE* file, const AbsoluteImage& image)
{
    if (family != FAMILY_QUENOR)
        return 0;
    return seekTo(file, image.bodyOffset()) ? ValidatePellixOrQuenorBootProgId(file, family) : IMAGE_FILE_ERROR;
}

static uint32_t checkContents(const FitRules& rules, FILE* file, const AbsoluteImage& image, bool robust)
{
    const bool programs = image.header.zinit_br == FILE_TYPE_DWC;
    // A robust download writes single programs, so the size of the whole image does not matter. Otherwise the image
    // must fit into its area: the flash behind the area is not erased, and belongs to another area.
    if (!(programs && robust) && image.bodySize() > image.header.Area_Size)
        return IMAGE_INCOMPATIBLE;
    if (programs)
        return checkPrograms(rules, file, image, robust);
    // The adapter needs a first and a last piece for each area. With only one piece, the area could be erased but not
    // written.
    if (image.bodySize() <= FlashCommand::PIECE_SIZE)
        return IMAGE_END_OF_FILE;
    return image.header.zinit_br == FILE_TYPE_BWC ? checkBootArea(rules.family, file, image) : 0;
}

static uint32_t checkImageFits(const FitRules& rules, FILE* file, const AbsoluteImage& image)
{
    uint8_t verdict = rules.oemFlag;
    return CheckAbsImageFile(static_cast<int>(rules.family), file, &image.header, rules.vpdList.c_str(), &verdict);
}

// Checks all images of the file. CheckOskeltImageFile() has already checked whether they fit the adapter: all images of
// a .all file, and only the first image of other files.
static uint32_t checkChain(const FitRules& rules, int fileKind, FILE* file, int checksumKind, bool robust)
{
    ImageWalker images(file, checksumKind);
    for (AbsoluteImage image; images.next(image);) {
        if (const uint32_t refused = fileKind == KIND_ALL || image.offset == 0 ? 0 : checkImageFits(rules, file, image))
            return refused;
        if (const uint32_t damaged = checkImageIsComplete(file, image, checksumKind))
            return damaged;
        if (const uint32_t refused = checkContents(rules, file, image, robust))
            return refused;
    }
    if (images.end() == ImageWalker::UNREADABLE)
        return IMAGE_FILE_ERROR;
    return images.end() == ImageWalker::HEADER_CUT_SHORT ? IMAGE_END_OF_FILE : 0;
}

// ---- Programs one by one

// Returns the result of the download if a second attempt cannot help, and 0 if the program should be sent again.
static uint32_t getFinalFailure(int board, uint32_t result)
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
static uint32_t downloadWithOneRetry(int board, Download download)
{
    for (bool isSecondAttempt = false;; isSecondAttempt = true) {
        const uint32_t result = download();
        if (const uint32_t finalStatus = getFinalFailure(board, result); finalStatus || !result)
            return finalStatus;
        if (isSecondAttempt) {
            trace(TRACE_ADAPTER, "[ProcessDWCviaPRGs]Download retry failed (board: 0x%x). Returning status 0x%x\n",
                  board, result);
            return result;
        }
        trace(TRACE_ADAPTER, "[ProcessDWCviaPRGs]One PRG failed the download (board: 0x%x). Retrying ...\n", board);
    }
}

uint32_t ProcessDWCviaPRGs(const FitRules& rules, FILE* file, const Aif_header* header, WakeupRecord* wakeupRecord,
                           ProgramList* programList, bool doProgram, uint8_t* securityFlag)
{
    const AbsoluteImage image = imageFromHeader(file, *header);
    uint32_t first = 0;
    if (const uint32_t failed = readImageWords(file, &first, sizeof first))
        return failed;
    trace(TRACE_ADAPTER, "[ProcessDWCviaPRGs]Break into PRGs - BitMap %08x\n", first);

    bool hasWrittenProgram = false;
    ProgramWalker programs = programsOf(file, image);
    for (Image_header program; programs.next(program);) {
        const uint32_t result = downloadWithOneRetry(rules.board, [&] {
            if (!seekTo(file, programs.offset()))
                return IMAGE_FILE_ERROR;
            return StartRelativeDownload(rules, ERASE_FIRST, DATA_AS_WORDS, file, wakeupRecord, true, programList,
                                         doProgram, securityFlag);
        });
        if (result && !canSkipProgram(result))
            return result;
        hasWrittenProgram = hasWrittenProgram || !result;
    }
    return programs.failure() ? programs.failure() : hasWrittenProgram ? 0 : IMAGE_INCOMPATIBLE;
}

// ---- An area as a whole. The reply to each command contains the progress of the adapter, and the address for the next
// command.

namespace {

class AreaWriter {
public:
    AreaWriter(int board, const AbsoluteImage& image) : m_board(board), m_image(image) {}
    uint32_t erase();
    uint32_t write(FILE* file);

private:
    enum Step : uint8_t { START_ERASE = 1, CONTINUE_ERASE = 2, DATA = 3, LAST_DATA = 4 };
    enum Progress : uint8_t { ERASE_COMPLETE = 2, WANTS_MORE = 3, DOWNLOAD_COMPLETE = 4 };

    uint32_t issue(FlashCommand& command, Step step, const char* name);

    const int m_board;
    const AbsoluteImage& m_image;
    uint8_t m_progress = 0;
    uint32_t m_address = 0;
};

uint32_t AreaWriter::issue(FlashCommand& command, Step step, const char* name)
{
    constexpr size_t PROGRESS = 5, STEP = 6, AREA = 7, ADDRESS_WORD = 2;
    command.bytes[STEP] = step;
    command.bytes[AREA] = static_cast<uint8_t>(m_image.header.exit_swi);
    const uint32_t failed = step == START_ERASE ? command.issueFirstErase(m_board, getFirmwarePartBit(m_image.header))
                                                : command.issue(m_board, step >= DATA ? FLASH_BAD_SIGNATURE : 0);
    if (failed)
        trace(TRACE_ADAPTER, "\nProcessLoadAreaAbs2Mb - %s Error (%04x)", name, command.status());
    m_progress = command.bytes[PROGRESS];
    m_address = command.word(ADDRESS_WORD);
    return failed;
}

uint32_t AreaWriter::erase()
{
    constexpr std::chrono::minutes LIMIT{2};
    const auto end = std::chrono::steady_clock::now() + LIMIT;
    const auto step = [&](Step step, uint32_t address, const char* name) {
        FlashCommand command(MBX_LOAD_AREA, FLASH_ERASE, address, m_image.header.Area_Size);
        return issue(command, step, name);
    };
    uint32_t failed = step(START_ERASE, m_image.header.imagebase, "StartFlashErase");
    while (!failed && m_progress != ERASE_COMPLETE)
        failed = std::chrono::steady_clock::now() > end ? FLASH_STUCK
                                                        : step(CONTINUE_ERASE, m_address, "ContinueFlashErase,");
    return failed;
}

uint32_t AreaWriter::write(FILE* file)
{
    const uint32_t base = m_address = m_image.header.imagebase;
    const uint32_t failed = forEachPiece(m_image.bodySize(), [&](uint32_t offset, uint32_t length, bool last) {
        const bool first = offset == 0, isLastOfSeveral = last && !first;
        if (!first && m_progress != WANTS_MORE)
            return FLASH_STUCK;
        if (m_address != base + offset)
            rm_printf("Next Address Mismatched!!!\n");
        FlashCommand command(MBX_LOAD_AREA, FLASH_METHOD | (isLastOfSeveral ? FLASH_LAST_PIECE : 0), m_address, length);
        if (!command.readPiece(file))
            return IMAGE_FILE_ERROR;
        return issue(command, isLastOfSeveral ? LAST_DATA : DATA,
                     first             ? "1st CmdDownload,"
                     : isLastOfSeveral ? "CmdEndDownload,"
                                       : "CmdDownload,");
    });
    return failed ? failed : m_progress == DOWNLOAD_COMPLETE ? 0 : FLASH_STUCK;
}

}  // namespace

static uint32_t writeArea(int board, FILE* file, const AbsoluteImage& image, int checksumKind)
{
    if (const uint32_t damaged = checkImageIsComplete(file, image, checksumKind))
        return damaged;
    if (!seekTo(file, image.bodyOffset()))
        return IMAGE_FILE_ERROR;
    if (GetAdapterState(board) != ADAPTER_READY)
        GetAdapterState(board);
    if (image.header.zinit_br == FILE_TYPE_AWC)
        addPortMarks(board, KERNEL_WRITTEN);
    AreaWriter area(board, image);
    if (const uint32_t failed = area.erase())
        return failed;
    if (const uint32_t failed = area.write(file))
        return failed;
    if (image.header.zinit_br != FILE_TYPE_DWC)  // after a DWC image, the wake-up record still names the old programs
        endPart(board, getFirmwarePartBit(image.header));
    return 0;
}

// ---- One image of a chain

int SkipAWC(int board, uint32_t imageFamily)
{
    const ImageFamily* row = findImageFamily(AdapterFamily(board));
    if (!row || row->flashLayout != ImageFamily::AREAS || row->imageType != imageFamily)
        return 1;
    rm_printf("AWC in ALL with same Version, same ID: Skip!!!");
    return 0;
}

// Checks whether the flash already contains the kernel (AWC image) of the file. The adapter only reports the version
// that it runs. This is also the version in flash, unless a kernel was written since the adapter started.
static uint32_t findKernelInFlash(int board, FILE* file, const AbsoluteImage& image, bool& isInFlash)
{
    const std::optional<uint8_t> marks = readPortMarks(board);
    if (!marks || *marks & KERNEL_WRITTEN || refreshHalfWrittenParts(board) & PART_KERNEL)
        return 0;

    constexpr uint32_t KERNEL_VERSION = 496;  // in the adapter's memory
    uint32_t version = 0;
    if (DumpMemory(board, &version, KERNEL_VERSION, 1))
        return KERNEL_VERSION_UNREADABLE;
    isInFlash = version == image.header.AVersion && SkipAWC(board, GetAbsImageType(file, nullptr)) == 0;
    return 0;
}

static uint32_t installImageKey(int board, FILE* file, const AbsoluteImage& image, uint8_t* securityFlag)
{
    if (AdapterFamily(board) != FAMILY_QUENOR)
        return 0;
    if (!seekTo(file, image.bodyOffset()))
        return IMAGE_FILE_ERROR;
    const auto number = static_cast<uint32_t>(board);
    const uint32_t refused = image.header.zinit_br == FILE_TYPE_AWC
                                 ? AuthenticateAWC(number, file, &image.header, securityFlag)
                                 : AuthenticateFWC(number, file, securityFlag);
    if (refused)
        trace(TRACE_ADAPTER,
              "[ProcessLoadAreaAbs2Mb] %s: ERROR_IMAGE_NOT_DIGITALLY_SIGNED.(AVersion: 0x%x). Returning Incorrect FW "
              "Sig...\n",
              imageKindName(image.header.zinit_br), image.header.AVersion);
    return refused;
}

// Replaces all programs in flash by those of the image. The expansion ROM keeps its contents, unless the image contains
// a boot BIOS.
static uint32_t replaceAllPrograms(const FitRules& rules, FILE* file, const AbsoluteImage& image, int checksumKind,
                                   WakeupRecord& record, ProgramList* programList, uint8_t* securityFlag)
{
    trace(TRACE_ADAPTER, "[StartAbsDownload2Mb] non-robust download. Reseting WakeUps (before downloading)\n");
    record = {.bootBios = record.bootBios, .expansionRom = record.expansionRom};
    ProgramList newPrograms;
    if (const uint32_t refused =
            ProcessDWCviaPRGs(rules, file, &image.header, &record, &newPrograms, false, securityFlag))
        return refused;
    if (const uint32_t failed = writeArea(rules.board, file, image, checksumKind))
        return failed;
    if (programList)
        programList->insert(programList->end(), newPrograms.begin(), newPrograms.end());
    return std::ranges::count(newPrograms, PROGRAM_BOOT_BIOS, &ProgramId::type)
               ? processLoadExpRom(rules.board, &record, 1)
               : 0;
}

static uint32_t writeBootArea(int board, int fileKind, FILE* file, const AbsoluteImage& image, int checksumKind,
                              WakeupRecord& record)
{
    if (const uint32_t refused = checkBootArea(AdapterFamily(board), file, image))
        return refused;
    if (const uint32_t failed = writeArea(board, file, image, checksumKind))
        return failed;
    const uint32_t entered = BuildWakeupParms2Mb_BWC(board, fileKind, file, image.offset, &image.header, &record);
    return entered == 1 ? 0 : entered;
}

uint32_t ProcessLoadAreaAbs2Mb(const FitRules& rules, int fileKind, int, FILE* file, uint64_t headerOffset,
                               int checksumKind, WakeupRecord* wakeupRecord, ProgramList* programList, bool robust,
                               uint8_t* securityFlag)
{
    const int board = rules.board;
    AbsoluteImage image{headerOffset};
    if (!seekTo(file, headerOffset) || readHeader(file, image.header))
        return IMAGE_FILE_ERROR;
    if (const uint32_t failed =
            readKeepingPosition(file, [&] { return checkMinLength(file, headerOffset + image.size(checksumKind)); }))
        return failed;

    bool isInFlash = false;
    switch (image.header.zinit_br) {
        case FILE_TYPE_DWC:
            if (robust)
                return ProcessDWCviaPRGs(rules, file, &image.header, wakeupRecord, programList, true, securityFlag);
            return replaceAllPrograms(rules, file, image, checksumKind, *wakeupRecord, programList, securityFlag);
        case FILE_TYPE_BWC:
            return writeBootArea(board, fileKind, file, image, checksumKind, *wakeupRecord);
        case FILE_TYPE_AWC:
            if (const uint32_t failed = fileKind == KIND_ALL ? findKernelInFlash(board, file, image, isInFlash) : 0;
                failed || isInFlash)
                return failed;
            [[fallthrough]];
        case FILE_TYPE_FWC:
            if (const uint32_t refused = installImageKey(board, file, image, securityFlag))
                return refused;
            return writeArea(board, file, image, checksumKind);
        default:
            return IMAGE_UNKNOWN_KIND;
    }
}

// ---- The chain

static bool allowsRobustDownload(uint32_t family, int fileKind, const WakeupRecord& record)
{
    return family != FAMILY_QUENOR || (fileKind != KIND_ALL && fileKind != KIND_DWC) ||
           std::ranges::none_of(std::initializer_list<ProgramId>{record.initialProgram, record.sli2, record.sli3},
                                IsLargeSizeQuenorDwcPrg);
}

static uint32_t writeWakeupRecord(int board, const WakeupRecord& record, const ProgramList& newPrograms, bool robust)
{
    if (const uint32_t failed = UpdateAbsWakeupParms(board, &record)) {
        trace(TRACE_ADAPTER, "Update Wakeup Parameters Error %08x\n", failed);
        return failed;
    }
    if (newPrograms.empty() || !robust)
        return 0;
    trace(TRACE_ADAPTER, "[StartAbsDownload2Mb] WAKEUPs has changed (after downloading). Calling DeleteOldPRGs()...\n");
    ProgramList keep = listRecordPrograms(record);
    keep.insert(keep.end(), newPrograms.begin(), newPrograms.end());
    DeleteOldPRGs(board, keep);
    return 0;
}

// Removes overlays from the wake-up record that are no longer in flash. This happens if an old overlay was deleted, and
// then the flash was still too small for the new one. The adapter can start with the new firmware alone, but only if
// the record does not name missing programs.
static uint32_t removeMissingOverlays(int board, const ProgramList& newPrograms, WakeupRecord& record)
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

uint32_t StartAbsDownload2Mb(const FitRules& rules, int fileKind, FILE* file, int checksumKind,
                             ProgramList* programList, uint8_t* securityFlag)
{
    int bootState = 0;
    uint8_t verdict = rules.oemFlag;
    trace(TRACE_ADAPTER, "\n[StartAbsDownload2Mb] Calling CheckOskeltImageFile...\n");
    if (const uint32_t refused = CheckOskeltImageFile(static_cast<int>(rules.family), fileKind, file, checksumKind,
                                                      &bootState, rules.vpdList.c_str(), &verdict))
        return refused;
    WakeupRecord before;
    if (ReadWakeupParms(rules.board, &before))
        return static_cast<uint32_t>(MBX_READ_FAILED);
    const bool robust =
        allowsRobustDownload(rules.family, fileKind, before) && !(refreshHalfWrittenParts(rules.board) & PART_PROGRAMS);
    if (const uint32_t refused = checkChain(rules, fileKind, file, checksumKind, robust))
        return refused;

    WakeupRecord record = before;
    ImageWalker images(file, checksumKind);
    for (AbsoluteImage image; images.next(image);) {
        if (const uint32_t failed = ProcessLoadAreaAbs2Mb(rules, fileKind, bootState, file, image.offset, checksumKind,
                                                          &record, programList, robust, securityFlag)) {
            rm_printf("Error %08x\n", failed);
            return failed;
        }
    }
    if (images.end() == ImageWalker::UNREADABLE)
        return IMAGE_FILE_ERROR;
    const bool mayMissOverlays = robust && refreshHalfWrittenParts(rules.board) & ALL_OVERLAYS &&
                                 std::ranges::count(*programList, PROGRAM_FIRMWARE, &ProgramId::type);
    if (const uint32_t failed = mayMissOverlays ? removeMissingOverlays(rules.board, *programList, record) : 0)
        return failed;
    if (const uint32_t failed = record == before ? 0 : writeWakeupRecord(rules.board, record, *programList, robust))
        return failed;
    if (mayMissOverlays)
        endPart(rules.board, ALL_OVERLAYS);
    for (const ProgramId& program : *programList)
        endPart(rules.board, robust ? getFirmwarePartBit(program) : ALL_PROGRAMS);
    return 0;
}
