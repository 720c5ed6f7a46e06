#include "rmapi/firmware/checks/BootCode.h"

#include "common/Log.h"
#include "rmapi/firmware/checks/Compatibility.h"

static void traceText(const char* function, const char* text)
{
    trace(TRACE_ADAPTER, "[%s] %s\n", function, text);
}

static uint32_t traceAndReturnSuccess(const char* function, const char* text)
{
    traceText(function, text);
    return 0;
}

static uint32_t traceAndReturnFailure(const char* function, const char* text, uint32_t failure)
{
    traceText(function, text);
    return failure;
}

uint32_t FindBootBiosInDWC(uint64_t imageOffset, const Aif_header* header, FILE* file, char* hasBootCode)
{
    if (!seekTo(file, imageOffset))
        return IMAGE_FILE_ERROR;
    Image_header program;
    for (ProgramWalker programs = findProgramsInImage(file, {imageOffset, *header}); programs.next(program);) {
        if (program.id.type() == PROGRAM_BOOT_BIOS) {
            *hasBootCode = 1;
            return traceAndReturnSuccess(__func__, "Found Image Header ID Type BOOT_BIOS");
        }
    }
    return 0;
}

// Sets *hasBootCode to 1 if an absolute image contains a boot BIOS program. Only an image with programs (DWC image) can
// contain one. Does not load anything. Afterwards, the read position of the file is the start of the image.
uint32_t ProcessLoadAreaAbs2MbForDWCBootBios(int /* unused */, int /* unused */, FILE* file, uint64_t imageOffset,
                                             int checksumType, char* hasBootCode)
{
    AbsoluteImage image{imageOffset};
    if (!seekTo(file, imageOffset) || readHeader(file, image.header) != 0)
        return traceAndReturnFailure(__func__, "Invalid Image - Error Reading File", IMAGE_FILE_ERROR);
    if (checkMinFileLength(file, imageOffset + image.size(checksumType)))
        return traceAndReturnFailure(__func__, "Invalid Image - Short Image", IMAGE_END_OF_FILE);

    const uint32_t kind = image.kind();
    if (!getImageKindName(kind))
        return traceAndReturnFailure(__func__, "Invalid file type", IMAGE_UNKNOWN_KIND);
    if (kind != FILE_TYPE_DWC) {
        trace(TRACE_ADAPTER, "[%s] File type is %s. Continue check...\n", __func__, getImageKindName(kind));
    } else {
        traceText(__func__, "Found DWC. Begin Boot Code Option ROM check...");
        if (const uint32_t failed = FindBootBiosInDWC(imageOffset, &image.header, file, hasBootCode))
            return failed;
    }
    return seekTo(file, imageOffset)
               ? 0
               : traceAndReturnFailure(__func__, "Incompatible Image - Error Reading File", IMAGE_FILE_ERROR);
}

// Checks that a .all file consists of images, and that its checksum is correct. If the file ends in the header of an
// image, this header is ignored.
static uint32_t checkDotAllFile(FILE* file, int checksumType)
{
    constexpr char CALLER[] = "ALLImageBootCodeCheck";
    ImageWalker images(file, checksumType);
    AbsoluteImage image;
    while (images.next(image))
        continue;  // only the reason why the images end is needed
    if (images.endReason() == ImageWalker::NO_IMAGE || images.endReason() == ImageWalker::UNREADABLE)
        return traceAndReturnFailure(CALLER, "Incompatible Image - Error Reading File", IMAGE_FILE_ERROR);
    traceText(CALLER, "End Of File");
    if (checksumType == WITH_CHECKSUMS) {
        traceText(CALLER, "Validate Checksum");
        if (const uint32_t checksum = images.checkChecksumOfAllImages()) {
            trace(TRACE_ADAPTER, "[%s] .ALL file: BAD checksum %08X\n", CALLER, checksum);
            return IMAGE_BAD_CHECKSUM;
        }
    }
    return traceAndReturnSuccess(CALLER, "Checksum OK");
}

// Searches all images of a .all file for boot code. An image without boot code does not change hasBootCode, so the flag
// stays 1 after any image with boot code.
uint32_t ALLImageBootCodeCheck(int fileKind, FILE* file, int checksumType, char* hasBootCode)
{
    if (fileKind != KIND_ALL)
        return RM_STATUS_ERROR;
    if (const uint32_t failed = checkDotAllFile(file, checksumType))
        return failed;

    constexpr int UNUSED = 0;
    ImageWalker images(file, checksumType);
    for (AbsoluteImage image; images.next(image);) {
        trace(TRACE_ADAPTER, "[ALLImageBootCodeCheck] fileSize %08x accumulated size %08x\n",
              static_cast<uint32_t>(images.lengthOfAllImages() - image.offset),
              static_cast<uint32_t>(images.lengthOfAllImages()));
        // Searches this image for a boot BIOS program.
        if (const uint32_t failed =
                ProcessLoadAreaAbs2MbForDWCBootBios(UNUSED, UNUSED, file, image.offset, checksumType, hasBootCode)) {
            trace(TRACE_ADAPTER, "[ALLImageBootCodeCheck] ProcessLoadAreaAbs2MbForDWCBootBios Error %08x\n", failed);
            return failed;
        }
    }
    return 0;
}

// Returns 0 if a file with a single program contains boot code, and RM_STATUS_ERROR if not. A program with an
// unreadable header counts as boot code, so that the system log mentions the file.
static uint32_t findBootCodeInProgramFile(FILE* file, char& hasBootCode)
{
    constexpr char CALLER[] = "LegacyDownloadLog";
    Image_header header;
    if (readHeader(file, header)) {
        hasBootCode = 1;
        return traceAndReturnSuccess(CALLER, "Failed to get Program ID Type. Default as Boot Code option ROM");
    }
    trace(TRACE_ADAPTER, "[%s] Program ID Type = %d\n", CALLER, header.id.type());
    hasBootCode = header.id.type() == PROGRAM_BOOT_BIOS;
    return hasBootCode ? traceAndReturnSuccess(CALLER, "Program ID Type confirms Boot Code option ROM")
                       : traceAndReturnFailure(CALLER, "Program ID Type does not confirm Boot Code option ROM",
                                               RM_STATUS_ERROR);
}

// Finds out whether a firmware file contains boot code. The caller then decides which lines it writes to the system
// log.
uint32_t LegacyDownloadLog(const char* path, int* fileKind, char* isAbsolute, char* hasBootCode)
{
    *isAbsolute = *hasBootCode = 0;
    *fileKind = findFileKindByAnyExtensionInPath(path);
    if (*fileKind != KIND_ALL && *fileKind != KIND_PRG)
        return traceAndReturnFailure(__func__, "Not a .ALL or .PRG file.", RM_STATUS_ERROR);
    const ImageFile file = openImageFile(path);
    if (!file)
        return traceAndReturnFailure(__func__, "Open File Error", IMAGE_CANNOT_OPEN);
    const uint32_t imageShape = GetImageType(file.get());
    if (imageShape == IMAGE_RELATIVE)  // a single program
        return findBootCodeInProgramFile(file.get(), *hasBootCode);
    if (imageShape != IMAGE_ABSOLUTE)
        return traceAndReturnFailure(__func__, "Invalid Image - Error Reading File", IMAGE_FILE_ERROR);

    *isAbsolute = 1;
    traceText(__func__, "Examining .ALL image for Boot Code Option ROM");
    if (ALLImageBootCodeCheck(*fileKind, file.get(), GetFileChecksumType(path), hasBootCode))
        return traceAndReturnFailure(
            __func__, "An error occurred attempting to locate Boot Code Option ROM in the .ALL image", RM_STATUS_ERROR);
    return traceAndReturnSuccess(__func__, *hasBootCode ? ".ALL image contains Boot Code Option ROM"
                                                        : ".ALL image does not contain Boot Code Option ROM");
}
