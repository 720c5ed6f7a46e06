// Absolute images for adapters without an expansion ROM. Their flash begins with the kernel. All programs follow from a
// fixed address on.
#include <algorithm>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/firmware/Areas.h"
#include "rmapi/firmware/FlashCommands.h"
#include "rmapi/firmware/checks/ImageFamilies.h"
#include "rmapi/firmware/checks/ImageFile.h"

static bool acceptsFirmware(const ImageFamily& family, uint8_t id)
{
    const auto images = std::ranges::find(FLAT_IMAGES, family.imageType, &FlatImages::family);
    return images == std::end(FLAT_IMAGES) || images->firmware.contains(id);
}

// Checks whether an image fits the adapter. The image replaces all programs in flash, so its own firmware must fit.
static uint32_t checkImageFits(uint32_t family, FILE* file, const AbsoluteImage& image)
{
    const ImageFamily* row = findImageFamily(family);
    if (!row || !row->isFlat())
        return 0;
    const bool withKernel = image.header.imagebase == 0;
    if (withKernel && GetAbsImageType(file, nullptr) != row->imageType)
        return IMAGE_INCOMPATIBLE;

    WakeupRecord newRecord{};
    const bool hasPrograms = setWakeupProgramsFromImage(file, image.header, flashBaseOf(family), newRecord);
    const bool erasesPrograms = image.bodySize() > flashBaseOf(family) && family != FAMILY_WITHOUT_PROGRAMS;
    if (withKernel && !hasPrograms && !erasesPrograms)
        return 0;
    if (isRevisionTooNew(family, newRecord.initialProgram.words[0]))
        return IMAGE_TOO_NEW;
    return newRecord.initialProgram.words[0] && (withKernel || acceptsFirmware(*row, newRecord.initialProgram.family()))
               ? 0
               : IMAGE_INCOMPATIBLE;
}

static uint64_t getAreaSize(const AbsoluteImage& image)
{
    constexpr uint64_t PROGRAMS_SIZE = 0x50000, LARGE_PROGRAMS_SIZE = 0x140000;
    const uint32_t base = image.header.imagebase;
    return base == FLASH_BASE ? PROGRAMS_SIZE : base == LARGE_FLASH_BASE ? LARGE_PROGRAMS_SIZE : image.bodySize();
}

// Enters only the overlays of the new image in the wake-up record. The old overlays are erased, and the adapter would
// not start if the record still named them.
static void replaceOverlays(uint32_t family, FILE* file, const AbsoluteImage& image, WakeupRecord& record)
{
    record.sli1 = record.sli2 = record.sli3 = record.sli4 = {};
    setWakeupProgramsFromImage(file, image.header, flashBaseOf(family), record);
}

static uint8_t getWrittenParts(uint32_t family, const AbsoluteImage& image)
{
    if (image.header.imagebase != 0)
        return ALL_PROGRAMS;
    return image.bodySize() > flashBaseOf(family) ? PART_KERNEL | ALL_PROGRAMS : PART_KERNEL;
}

static uint32_t eraseArea(int board, const AbsoluteImage& image)
{
    constexpr uint32_t BLOCK_SIZE = 0x10000;
    const uint32_t base = image.header.imagebase;
    for (uint64_t offset = 0; offset < getAreaSize(image); offset += BLOCK_SIZE) {
        FlashCommand command(MBX_LOAD_FLASH, FLASH_METHOD | FLASH_ERASE, static_cast<uint32_t>(base + offset),
                             BLOCK_SIZE);
        if (const uint32_t failed = offset
                                        ? command.issue(board)
                                        : command.issueFirstErase(board, getWrittenParts(AdapterFamily(board), image)))
            return failed;
    }
    return 0;
}

static uint32_t writeImage(int board, FILE* file, const AbsoluteImage& image)
{
    if (!seekTo(file, image.bodyOffset()))
        return IMAGE_FILE_ERROR;
    GetAdapterState(board);
    if (const uint32_t failed = eraseArea(board, image))
        return failed;
    return forEachPiece(image.bodySize(), [&](uint32_t offset, uint32_t length, bool last) {
        FlashCommand command(MBX_LOAD_FLASH, FLASH_METHOD | (last ? FLASH_LAST_PIECE : 0),
                             image.header.imagebase + offset, length);
        return command.readPiece(file) ? command.issue(board) : IMAGE_FILE_ERROR;
    });
}

uint32_t StartAbsDownload(int board, FILE* file, int checksumKind)
{
    const uint32_t family = AdapterFamily(board);
    AbsoluteImage image{};
    if (readHeader(file, image.header))
        return IMAGE_FILE_ERROR;
    if (image.header.imagebase != 0 && image.header.imagebase != flashBaseOf(family))
        return IMAGE_WRONG_BASE;
    if (const uint32_t failed = checkMinLength(file, image.size(checksumKind)))
        return failed;
    if (const uint32_t refused = checkImageFits(family, file, image))
        return refused;
    if (image.bodySize() > getAreaSize(image))
        return IMAGE_INCOMPATIBLE;

    rewind(file);
    WakeupRecord record;
    // BuildWakeupParms() returns 1 if the image contains programs, 0 if it does not, and other values for failures.
    const uint32_t hasPrograms = BuildWakeupParms(board, file, &image.header, &record);
    if (hasPrograms > 1)
        return hasPrograms;
    if (hasPrograms)
        replaceOverlays(family, file, image, record);
    if (checksumKind == WITH_CHECKSUMS && checkChecksum(file, 0, image.size(checksumKind)) != 0)
        return IMAGE_BAD_CHECKSUM;
    if (const uint32_t failed = writeImage(board, file, image))
        return failed;
    if (const uint32_t failed = hasPrograms ? UpdateAbsWakeupParms(board, &record) : 0)
        return failed;
    endPart(board, getWrittenParts(family, image));
    return 0;
}
