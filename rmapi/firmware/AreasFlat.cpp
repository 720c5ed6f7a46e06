// Absolute images for adapters that keep their kernel at the begin of flash, and all programs from a fixed base on.
#include <algorithm>

#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/firmware/Areas.h"
#include "rmapi/firmware/FlashCommands.h"
#include "rmapi/firmware/checks/ImageFamilies.h"
#include "rmapi/firmware/checks/ImageFile.h"

static bool takesFirmware(const ImageFamily& family, uint8_t id)
{
    const auto images = std::ranges::find(FLAT_IMAGES, family.imageType, &FlatImages::family);
    return images == std::end(FLAT_IMAGES) || images->firmware.contains(id);
}

// The image takes the place of all programs: what counts is the firmware that it brings itself.
static uint32_t checkFit(uint32_t family, FILE* file, const AbsoluteImage& image)
{
    const ImageFamily* row = findImageFamily(family);
    if (!row || !row->isFlat())
        return 0;
    const bool withKernel = image.header.imagebase == 0;
    if (withKernel && GetAbsImageType(file, nullptr) != row->imageType)
        return IMAGE_INCOMPATIBLE;

    WakeupRecord brought{};
    const bool bringsPrograms = setWakeupProgramsFromImage(file, image.header, flashBaseOf(family), brought);
    const bool erasesPrograms = image.bodySize() > flashBaseOf(family) && family != FAMILY_WITHOUT_PROGRAMS;
    if (withKernel && !bringsPrograms && !erasesPrograms)
        return 0;
    if (isRevisionTooNew(family, brought.initialProgram.words[0]))
        return IMAGE_TOO_NEW;
    return brought.initialProgram.words[0] && (withKernel || takesFirmware(*row, brought.initialProgram.family()))
               ? 0
               : IMAGE_INCOMPATIBLE;
}

static uint64_t roomOf(const AbsoluteImage& image)
{
    const uint32_t base = image.header.imagebase;
    return base == FLASH_BASE ? 0x50000 : base == LARGE_FLASH_BASE ? 0x140000 : image.bodySize();
}

// An adapter does not start when its record names an overlay that was erased with the old programs.
static void forgetErasedOverlays(uint32_t family, FILE* file, const AbsoluteImage& image, WakeupRecord& record)
{
    record.sli1 = record.sli2 = record.sli3 = record.sli4 = {};
    setWakeupProgramsFromImage(file, image.header, flashBaseOf(family), record);
}

static uint8_t partsOf(uint32_t family, const AbsoluteImage& image)
{
    if (image.header.imagebase != 0)
        return ALL_PROGRAMS;
    return image.bodySize() > flashBaseOf(family) ? PART_KERNEL | ALL_PROGRAMS : PART_KERNEL;
}

static uint32_t erase(int board, const AbsoluteImage& image)
{
    constexpr uint32_t BLOCK = 0x10000;
    const uint32_t base = image.header.imagebase;
    for (uint64_t offset = 0; offset < roomOf(image); offset += BLOCK) {
        FlashCommand command(MBX_LOAD_FLASH, FLASH_METHOD | FLASH_ERASE, static_cast<uint32_t>(base + offset), BLOCK);
        if (const uint32_t failed =
                offset ? command.issue(board) : command.issueFirstErase(board, partsOf(AdapterFamily(board), image)))
            return failed;
    }
    return 0;
}

static uint32_t write(int board, FILE* file, const AbsoluteImage& image)
{
    if (!seekTo(file, image.bodyOffset()))
        return IMAGE_FILE_ERROR;
    GetAdapterState(board);
    if (const uint32_t failed = erase(board, image))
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
    if (const uint32_t refused = checkFit(family, file, image))
        return refused;
    if (image.bodySize() > roomOf(image))
        return IMAGE_INCOMPATIBLE;

    rewind(file);
    WakeupRecord record;
    const uint32_t bringsPrograms = BuildWakeupParms(board, file, &image.header, &record);
    if (bringsPrograms > 1)
        return bringsPrograms;
    if (bringsPrograms)
        forgetErasedOverlays(family, file, image, record);
    if (checksumKind == WITH_CHECKSUMS && checkChecksum(file, 0, image.size(checksumKind)) != 0)
        return IMAGE_BAD_CHECKSUM;
    if (const uint32_t failed = write(board, file, image))
        return failed;
    if (const uint32_t failed = bringsPrograms ? UpdateAbsWakeupParms(board, &record) : 0)
        return failed;
    endPart(board, partsOf(family, image));
    return 0;
}
