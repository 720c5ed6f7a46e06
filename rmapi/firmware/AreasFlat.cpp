// Writes absolute images to adapters without an expansion ROM. Their flash is not divided into areas: it begins with
// the kernel, and the programs begin at a fixed address (see getFlashBase()).
#include <algorithm>
#include <optional>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/firmware/Areas.h"
#include "rmapi/firmware/FlashCommands.h"
#include "rmapi/firmware/checks/ImageFamilies.h"
#include "rmapi/firmware/checks/ImageFile.h"

// Returns whether the family accepts firmware with this id in an absolute image. A family that is missing in
// FLAT_IMAGES accepts all ids.
static bool acceptsFirmware(const ImageFamily& family, uint8_t id)
{
    const auto images = std::ranges::find(FLAT_IMAGES, family.imageType, &FlatImages::family);
    return images == std::end(FLAT_IMAGES) || images->firmware.contains(id);
}

// Returns whether an image with a kernel is so large that it also replaces the programs. The kernel begins at the
// address 0 of the flash, and the programs begin at getFlashBase().
static bool doesImageOverwriteOldPrograms(uint32_t family, const AbsoluteImage& image)
{
    return image.bodySize() > getFlashBase(family);
}

// Checks that the adapter has a kernel and firmware after the download. The firmware is one of the programs, and the
// kernel is not. So an image that replaces the programs in flash must itself contain firmware for the adapter.
static uint32_t checkAdapterCanStartWithImage(uint32_t family, FILE* file, const AbsoluteImage& image)
{
    // There are rules only for families whose flash is not divided into areas. Other families are not checked.
    const ImageFamily* row = findImageFamily(family);
    if (!row || !row->isFlat())
        return 0;
    const bool hasKernel = image.header.imagebase == 0;  // the kernel begins at the address 0 of the flash
    if (hasKernel && GetAbsImageType(file, nullptr) != row->imageType)
        return IMAGE_INCOMPATIBLE;

    WakeupRecord newRecord{};
    const bool hasPrograms = setWakeupProgramsFromImage(file, image.header, getFlashBase(family), newRecord);
    const bool hasOnlyKernel = hasKernel && !hasPrograms;
    const bool hasOldPrograms = family != FAMILY_WITHOUT_PROGRAMS;
    const bool erasesOldPrograms = hasOldPrograms && doesImageOverwriteOldPrograms(family, image);
    if (hasOnlyKernel && !erasesOldPrograms)
        return 0;  // the adapter can start with the new kernel and its old programs

    const ProgramId& firmware = newRecord.initialProgram;  // the program that the adapter loads first
    const bool hasFirmware = firmware.words[0] != 0;
    if (!hasFirmware)
        return IMAGE_INCOMPATIBLE;
    if (isRevisionTooNew(family, firmware.words[0]))
        return IMAGE_TOO_NEW;
    // If the image contains a kernel, its image type has already shown that the firmware is for this family.
    return hasKernel || acceptsFirmware(*row, firmware.family()) ? 0 : IMAGE_INCOMPATIBLE;
}

// Returns how much flash must be erased. For an image without a kernel, this is all flash for programs, so that no old
// program remains.
static uint64_t getFlashSizeToErase(const AbsoluteImage& image)
{
    constexpr uint64_t PROGRAMS_SIZE = 0x50000, LARGE_PROGRAMS_SIZE = 0x140000;
    switch (image.header.imagebase) {
        case FLASH_BASE:
            return PROGRAMS_SIZE;
        case LARGE_FLASH_BASE:
            return LARGE_PROGRAMS_SIZE;
        default:
            return image.bodySize();
    }
}

// Replaces all overlays (additional programs) in the wake-up record with those of the new image. The adapter would not
// start if the record still named an erased overlay.
static void replaceOverlaysInWakeupRecord(uint32_t family, FILE* file, const AbsoluteImage& image, WakeupRecord& record)
{
    record.sli1 = record.sli2 = record.sli3 = record.sli4 = {};
    setWakeupProgramsFromImage(file, image.header, getFlashBase(family), record);
}

// Returns the parts of the firmware that the image replaces, as bits of HalfWritten.h.
static uint8_t getFirmwarePartsToReplace(uint32_t family, const AbsoluteImage& image)
{
    if (image.header.imagebase != 0)  // the image begins after the kernel, where the programs are
        return ALL_PROGRAMS;
    return doesImageOverwriteOldPrograms(family, image) ? PART_KERNEL | ALL_PROGRAMS : PART_KERNEL;
}

static uint32_t eraseFlashForImage(int board, const AbsoluteImage& image)
{
    constexpr uint32_t BLOCK_SIZE = 0x10000;
    const uint32_t base = image.header.imagebase;
    for (uint64_t offset = 0; offset < getFlashSizeToErase(image); offset += BLOCK_SIZE) {
        FlashCommand command(MBX_LOAD_FLASH, FLASH_DATA_IN_MAILBOX | FLASH_ERASE, static_cast<uint32_t>(base + offset),
                             BLOCK_SIZE);
        // From the first erased block on, the adapter is half-written. sendFirstEraseCommand() marks the adapter as
        // half-written before it sends the command.
        const bool isFirstBlock = offset == 0;
        const uint32_t failed =
            isFirstBlock ? command.sendFirstEraseCommand(board, getFirmwarePartsToReplace(AdapterFamily(board), image))
                         : command.send(board);
        if (failed)
            return failed;
    }
    return 0;
}

// Replaces the flash with the image. First marks the replaced parts of the firmware as half-written.
static uint32_t writeImage(int board, FILE* file, const AbsoluteImage& image)
{
    if (!seekTo(file, image.bodyOffset()))
        return IMAGE_FILE_ERROR;
    GetAdapterState(board);  // waits until the adapter is ready
    if (const uint32_t failed = eraseFlashForImage(board, image))
        return failed;
    return forEachPiece(image.bodySize(), [&](uint32_t offset, uint32_t length, bool isLast) {
        FlashCommand command(MBX_LOAD_FLASH, FLASH_DATA_IN_MAILBOX | (isLast ? FLASH_LAST_PIECE : 0),
                             image.header.imagebase + offset, length);
        return command.readPiece(file) ? command.send(board) : IMAGE_FILE_ERROR;
    });
}

// Creates the wake-up record that the adapter needs after the download. This record lists the programs that the adapter
// loads when it starts. If the image contains no programs, `newRecord` stays empty.
static uint32_t createWakeupRecord(int board, uint32_t family, FILE* file, AbsoluteImage& image,
                                   std::optional<WakeupRecord>& newRecord)
{
    enum : uint32_t { NO_PROGRAMS = 0, HAS_PROGRAMS = 1 };  // the results of BuildWakeupParms(), except failures
    rewind(file);
    WakeupRecord record;
    const uint32_t result = BuildWakeupParms(board, file, &image.header, &record);
    if (result == NO_PROGRAMS)
        return 0;
    if (result != HAS_PROGRAMS)
        return result;
    replaceOverlaysInWakeupRecord(family, file, image, record);
    newRecord = record;
    return 0;
}

// Checks the absolute image in the file (see ImageFile.h), and writes the image to flash. This function is for
// adapters without an expansion ROM.
uint32_t StartAbsDownload(int board, FILE* file, int checksumKind)
{
    const uint32_t family = AdapterFamily(board);
    AbsoluteImage image{};
    if (readHeader(file, image.header))
        return IMAGE_FILE_ERROR;
    if (image.header.imagebase != 0 && image.header.imagebase != getFlashBase(family))
        return IMAGE_WRONG_BASE;
    if (const uint32_t failed = checkMinFileLength(file, image.size(checksumKind)))
        return failed;
    if (const uint32_t refused = checkAdapterCanStartWithImage(family, file, image))
        return refused;
    // For an image without a kernel, getFlashSizeToErase() returns the size of all flash for programs.
    if (image.bodySize() > getFlashSizeToErase(image))
        return IMAGE_INCOMPATIBLE;

    std::optional<WakeupRecord> newRecord;
    if (const uint32_t failed = createWakeupRecord(board, family, file, image, newRecord))
        return failed;
    if (checksumKind == WITH_CHECKSUMS && checkFileChecksum(file, 0, image.size(checksumKind)) != 0)
        return IMAGE_BAD_CHECKSUM;

    if (const uint32_t failed = writeImage(board, file, image))
        return failed;
    if (newRecord) {
        if (const uint32_t failed = UpdateAbsWakeupParms(board, &*newRecord))
            return failed;
    }
    // The image is complete, so its parts of the firmware are no longer half-written.
    endPart(board, getFirmwarePartsToReplace(family, image));
    return 0;
}
