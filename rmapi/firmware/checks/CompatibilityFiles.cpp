// Checks whether an adapter accepts a file with absolute images. If the list of the adapter contains an image, the
// table in ImageFamilies.cpp is not used. But the image may still need a signature.
#include "common/Log.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/firmware/checks/Compatibility.h"
#include "rmapi/firmware/checks/ImageFamilies.h"
#include "rmapi/firmware/checks/Signatures.h"

namespace {

// Checks one image. There is a function for each kind of image.
class ImageCheck {
public:
    // Before the check, `verdict` contains the OEM flag. The check replaces this flag with a ListVerdict.
    ImageCheck(int family, FILE* file, const Aif_header& header, const char* list, uint8_t& verdict)
        : m_family(family),
          m_file(file),
          m_image(imageFromHeader(file, header)),
          m_list(list),
          m_isOem(verdict != 0),
          m_verdict(verdict)
    {
    }

    uint32_t checkKernelImage();
    uint32_t checkDwcImage();
    uint32_t checkBwcImage() { return checkImageByVpdListOrFamilyTable("BWC", CheckBWCImageType); }
    uint32_t checkFwcImage();

private:
    // Looks for the program in the list of programs that the adapter accepts, and stores the verdict. m_verdict refers
    // to *fVerified, an argument of CheckAbsImageFile().
    ListResult checkListAndStoreVerdict(const ProgramId& id)
    {
        const ListResult listResult = checkProgramByVpdList(m_list, id, m_isOem);
        m_verdict = listResult.verdict;
        return listResult;
    }
    // Returns the id of the image. It has the form of a program id, and is in the field AVersion of the header.
    ProgramId getImageId() const { return {{m_image.header.AVersion}}; }
    bool needsSignatures() const { return m_family == FAMILY_QUENOR; }

    uint32_t checkImageByVpdListOrFamilyTable(const char* kind, uint32_t (*checkByFamilyTable)(int family, int id));
    uint32_t checkKernelImageByFamilyTable(uint8_t id);
    uint32_t checkProgramOfImage(const Image_header& header, uint64_t offset);
    uint32_t checkProgramByVpdListOrFamilyTable(const ProgramId& id);
    uint32_t checkQuenorProgram(const Image_header& header, uint64_t offset) const;
    uint32_t refuseUnsignedImage(const char* kind) const;

    const int m_family;
    FILE* const m_file;
    const AbsoluteImage m_image;
    const char* const m_list;
    const bool m_isOem;
    uint8_t& m_verdict;
};

// Writes to the trace that the program is not in the list of the adapter, and returns the result of the check.
uint32_t refuseUnlistedProgram(const char* kind, const ProgramId& id)
{
    trace(TRACE_ADAPTER,
          "[CheckAbsImageFile] %s: eVPD_EXIST_NO_MATCH.(Type: 0x%x, ID: 0x%x). Returning as Incompatible...\n", kind,
          id.type(), id.family());
    return IMAGE_INCOMPATIBLE;
}

// Writes to the trace that the image has no signature with a known key, and returns the result of the check.
uint32_t ImageCheck::refuseUnsignedImage(const char* kind) const
{
    trace(TRACE_ADAPTER,
          "[CheckAbsImageFile] %s: ERROR_IMAGE_NOT_DIGITALLY_SIGNED.(AVersion: 0x%x). Returning Incorrect FW Sig...\n",
          kind, m_image.header.AVersion);
    return IMAGE_NOT_SIGNED;
}

// Checks a BWC or FWC image by the list of the adapter or, if there is none, by checkByFamilyTable(). Unlike
// checkDwcImage(), makes no exceptions for test programs, or for adapters that were made for a server manufacturer.
uint32_t ImageCheck::checkImageByVpdListOrFamilyTable(const char* kind,
                                                      uint32_t (*checkByFamilyTable)(int family, int id))
{
    const ListVerdict verdict = checkListAndStoreVerdict(getImageId()).verdict;
    if (verdict == NOT_LISTED)
        return refuseUnlistedProgram(kind, getImageId());
    trace(TRACE_ADAPTER, "[CheckAbsImageFile] %s: *fVerified = %d. Use %s way\n", kind, verdict,
          verdict == LISTED ? "eVPD" : "old");
    return verdict == LISTED ? 0 : checkByFamilyTable(m_family, getImageId().family());
}

// Checks an FWC image: additional firmware that only FAMILY_QUENOR needs (see ImageFile.h).
uint32_t ImageCheck::checkFwcImage()
{
    if (const uint32_t refused = checkImageByVpdListOrFamilyTable("FWC", CheckFWCImageType))
        return refused;
    if (!needsSignatures())
        return 0;
    // The program contains its signature. So the whole program must be inside the image before IsAuthenticated_FWC()
    // reads the signature.
    Image_header program;
    uint8_t ignoredFlag = 0;
    const bool isInsideImage = readKeepingPosition(m_file, [&] { return readHeader(m_file, program); }) == 0 &&
                               program.length <= m_image.bodySize();
    const bool isSigned = isInsideImage && IsAuthenticated_FWC(m_file, &ignoredFlag) == 0;
    return isSigned ? 0 : refuseUnsignedImage("FWC");
}

// Checks a kernel (AWC image) by the table in ImageFamilies.cpp. Afterwards, the read position of the file is after the
// header of the image.
uint32_t ImageCheck::checkKernelImageByFamilyTable(uint8_t id)
{
    if (!seekTo(m_file, m_image.bodyOffset())) {
        trace(TRACE_ADAPTER, "[CheckAbsImageFile] fseek(fptr, saved_file_pos, SEEK_SET) failed\n");
        return IMAGE_FILE_ERROR;
    }
    uint8_t variant = 0;
    const uint32_t imageType = GetAbsImageType(m_file, &variant);  // changes the read position
    if (!seekTo(m_file, m_image.bodyOffset())) {
        trace(TRACE_ADAPTER, "[CheckAbsImageFile] fseek(fptr, saved_file_pos, SEEK_SET) failed (2)\n");
        return IMAGE_FILE_ERROR;
    }
    trace(TRACE_ADAPTER,
          "[CheckAbsImageFile] AWC. No eVPD. Use old way. (familyId=0x%x, ImageType=0x%x, ImageId=0x%x)\n", m_family,
          imageType, id);
    return CheckAWCImageType(m_family, static_cast<int>(imageType), static_cast<char>(variant), m_isOem);
}

// Checks an AWC image, which contains a kernel.
uint32_t ImageCheck::checkKernelImage()
{
    constexpr uint32_t KERNEL_TYPE = 0xFF000000;  // the type of kernels in the adapter's list of accepted programs
    ProgramId id{};
    const bool isIdRead = seekTo(m_file, KERNEL_ID_OFFSET) && readImageWords(m_file, id.words, sizeof id.words[0]) == 0;
    id.words[0] |= KERNEL_TYPE;
    if (isIdRead && checkListAndStoreVerdict(id).verdict == LISTED) {
        trace(TRACE_ADAPTER, "[CheckAbsImageFile] AWC. eVPD. TFF match\n");
    } else {
        // Unlike a program, a kernel that is not in the list is checked as if the adapter had no list.
        m_verdict = NO_LIST;
        if (const uint32_t refused = checkKernelImageByFamilyTable(id.family()))
            return refused;
    }
    if (!needsSignatures())
        return 0;
    uint8_t ignoredFlag = 0;
    const bool isSigned =
        seekTo(m_file, m_image.bodyOffset()) && IsAuthenticated_AWC(m_file, &m_image.header, &ignoredFlag) == 0;
    return isSigned ? 0 : refuseUnsignedImage("AWC");
}

// The trace calls the table in ImageFamilies.cpp the old way, and the list in the product data of the adapter (eVPD)
// the new way.
void traceProgramCheckByFamilyTable(const ProgramId& id)
{
    constexpr struct {
        uint8_t type;
        const char* text;
    } TYPES[] = {{PROGRAM_FIRMWARE, "Func FW. No eVPD"},
                 {PROGRAM_SLI1, "SLI-1. No eVPD"},
                 {PROGRAM_SLI2, "SLI-2. No eVPD"},
                 {PROGRAM_BOOT_BIOS, "Boot Bios. No eVPD."},
                 {PROGRAM_SLI3, "SLI-3. No eVPD."}};
    for (const auto& row : TYPES) {
        if (row.type == id.type())
            trace(TRACE_ADAPTER, "[CheckAbsImageFile] DWC: Verifying PRG...%s (Type: 0x%x, ID: 0x%x) . Use old way\n",
                  row.text, id.type(), id.family());
    }
}

// Checks one program of a DWC image by the list of the adapter. If this list does not decide (see ListResult), checks
// the program by the table in ImageFamilies.cpp.
uint32_t ImageCheck::checkProgramByVpdListOrFamilyTable(const ProgramId& id)
{
    const ListResult listResult = checkListAndStoreVerdict(id);
    if (listResult.isRefused)
        return refuseUnlistedProgram("DWC", id);
    // An SLI-1 overlay that is missing in the list of the adapter is accepted without another check. The reason is
    // unknown.
    const bool isExemptOverlay = listResult.verdict == NOT_LISTED && id.type() == PROGRAM_SLI1;
    if (listResult.verdict == LISTED) {
        trace(TRACE_ADAPTER, "[CheckAbsImageFile] DWC: Verifying PRG...Type: 0x%x, ID: 0x%x. Use eVPD\n", id.type(),
              id.family());
    } else if (!isExemptOverlay) {
        traceProgramCheckByFamilyTable(id);
        // A program of an unknown type does not make the image unusable, because the download skips this program.
        const uint32_t refused = checkProgramByFamilyTable(m_family, id, m_isOem);
        if (refused && refused != IMAGE_UNKNOWN_PROGRAM)
            return refused;
    }
    return 0;
}

// Checks that a program for FAMILY_QUENOR is signed, and not too large.
uint32_t ImageCheck::checkQuenorProgram(const Image_header& header, uint64_t offset) const
{
    const ProgramId& id = header.id;
    uint8_t ignoredFlag = 0;
    const bool isSigned =
        seekTo(m_file, offset + sizeof header) && IsAuthenticated_PRG(m_file, &header, &ignoredFlag, AFTER_HEADER) == 0;
    if (!isSigned) {
        trace(TRACE_ADAPTER,
              "[CheckAbsImageFile] DWC: ERROR_IMAGE_NOT_DIGITALLY_SIGNED.(Type: 0x%x, ID: 0x%x). Returning Incorrect "
              "FW Sig...\n",
              id.type(), id.family());
        return IMAGE_NOT_SIGNED;
    }
    // The programs of the first firmware versions are so large that the flash has no space for two sets of them.
    return IsLargeSizeQuenorDwcPrg(id) ? IMAGE_INCOMPATIBLE : 0;
}

// Checks one program of a DWC image.
uint32_t ImageCheck::checkProgramOfImage(const Image_header& header, uint64_t offset)
{
    if (const uint32_t refused = checkProgramByVpdListOrFamilyTable(header.id))
        return refused;
    return m_family == FAMILY_QUENOR ? checkQuenorProgram(header, offset) : 0;
}

// Checks an image that contains programs (DWC image). First checks the id of the image, and then each program.
uint32_t ImageCheck::checkDwcImage()
{
    const ProgramId id = getImageId();
    const ListResult listResult = checkListAndStoreVerdict(id);
    if (listResult.isRefused)
        return refuseUnlistedProgram("DWC", id);
    trace(TRACE_ADAPTER, "[CheckAbsImageFile] DWC: *fVerified = %d. Use %s way (Type: 0x%x, ID: 0x%x)\n",
          listResult.verdict, listResult.needsCheckByFamilyTable() ? "old" : "eVPD", id.type(), id.family());
    // CheckDWCImageType() supports only ids of SLI-2 programs, which DWC images normally have. The programs of the
    // image are checked in any case.
    if (listResult.needsCheckByFamilyTable() && id.type() == PROGRAM_SLI2) {
        if (const uint32_t refused = CheckDWCImageType(m_family, id.family(), m_isOem))
            return refused;
    }
    Image_header header;
    for (ProgramWalker programs = findProgramsInImage(m_file, m_image); programs.next(header);) {
        if (const uint32_t refused = checkProgramOfImage(header, programs.offset()))
            return refused;
    }
    return 0;
}

void printImageHeader(const Aif_header& header)
{
    constexpr struct {
        const char* name;
        uint32_t Aif_header::*word;
    } FIELDS[] = {
        {"compress_br", &Aif_header::compress_br},
        {"reloc_br", &Aif_header::reloc_br},
        {"zinit_br", &Aif_header::zinit_br},
        {"entry_br", &Aif_header::entry_br},
        {"Area_ID (exit_swi)", &Aif_header::exit_swi},
        {"rosize", &Aif_header::rosize},
        {"rwsize", &Aif_header::rwsize},
        {"dbgsize", &Aif_header::dbgsize},
        {"zinitsize", &Aif_header::zinitsize},
        {"dbgtype", &Aif_header::dbgtype},
        {"imagebase", &Aif_header::imagebase},
    };
    rm_printf("gHostEndian: %s_ENDIAN_HOST\n", gHostEndian ? "BIG" : "LITTLE");
    rm_printf("Aif_header: \n");
    for (const auto& field : FIELDS)
        rm_printf("%s: 0x%x\n", field.name, header.*field.word);
    rm_printf("Area_Size: 0x%x (%dKB)\n", header.Area_Size, header.Area_Size / 1024);
    rm_printf("address_mode: 0x%x\ndata_base: 0x%x\n", header.address_mode, header.data_base);
    rm_printf("AVersion: 0x%x\n\n", header.AVersion);
}

// Called when ImageWalker finds no more images in a file. Writes the reason to the trace, and returns a failure if the
// file cannot be read.
uint32_t checkImageSearchHasNotFailed(FILE* file, const ImageWalker& images, const AbsoluteImage& dataAfterImages)
{
    if (images.endReason() == ImageWalker::UNREADABLE) {
        if (ferror(file))
            trace(TRACE_ADAPTER, "[CheckOskeltImageFile] fread return 0 AND feof return 0 (NOT End-of-file)\n");
        else
            trace(TRACE_ADAPTER, "[CheckOskeltImageFile] fseek(fptr, accuFileSize, SEEK_SET) failed\n");
        return IMAGE_FILE_ERROR;
    }
    if (images.endReason() == ImageWalker::HEADER_CUT_SHORT)
        trace(TRACE_ADAPTER, "[CheckOskeltImageFile] feof(fptr) detected at the end of while loop!!!\n");
    else
        trace(TRACE_ADAPTER, "[CheckOskeltImageFile] Aif_header.compress_br != NOP_IMAGE_TYPE (compress_br=0x%08x)\n",
              dataAfterImages.header.compress_br);
    return 0;
}

}  // namespace

uint32_t CheckAbsImageFile(int family, FILE* file, const Aif_header* header, const char* vpdProgType,
                           uint8_t* fVerified)
{
    if (!file || !header || !fVerified)
        return RM_STATUS_ERROR_INVALID_ARG;
    ImageCheck check(family, file, *header, vpdProgType, *fVerified);
    return readKeepingPosition(file, [&] {
        switch (header->zinit_br) {  // this field contains the kind of the image
            case FILE_TYPE_AWC:
                return check.checkKernelImage();
            case FILE_TYPE_DWC:  // programs
                return check.checkDwcImage();
            case FILE_TYPE_BWC:  // boot code
                return check.checkBwcImage();
            case FILE_TYPE_FWC:  // other firmware
                return check.checkFwcImage();
            default:
                trace(TRACE_ADAPTER, "[CheckAbsImageFile] fileType=0x%x\n", header->zinit_br);
                return IMAGE_INCOMPATIBLE;
        }
    });
}

// Checks the image at the read position of the file.
static uint32_t checkImageAtReadPosition(int family, FILE* file, const char* vpdProgType, uint8_t* fVerified)
{
    const uint64_t offset = getReadPosition(file);
    Aif_header header;
    // If the file is shorter than a header, the missing words are 0. CheckAbsImageFile() also checks such a header.
    if (readHeader(file, header) == IMAGE_FILE_ERROR || !seekTo(file, offset + sizeof header))
        return IMAGE_FILE_ERROR;
    return CheckAbsImageFile(family, file, &header, vpdProgType, fVerified);
}

// Checks an image of a .all file, and writes the check to the trace. `size` is the size of all images up to this one.
static uint32_t checkAndTraceImage(int family, FILE* file, const AbsoluteImage& image, uint64_t size,
                                   const char* vpdProgType, uint8_t* fVerified)
{
    if (isTracing(TRACE_ADAPTER))
        printImageHeader(image.header);
    trace(TRACE_ADAPTER, "[CheckOskeltImageFile] accuFileSize: 0x%x\n\n", static_cast<uint32_t>(size));
    const uint32_t refused = CheckAbsImageFile(family, file, &image.header, vpdProgType, fVerified);
    if (refused)
        trace(TRACE_ADAPTER, "[CheckOskeltImageFile] CheckAbsImageFile returns %d\n", refused);
    else
        trace(TRACE_ADAPTER, "[CheckOskeltImageFile] CheckAbsImageFile returns OK!!!\n");
    return refused;
}

// For a .all file, checks all images. For any other kind of file, checks only the image at the read position, and does
// not set bootState. Each check replaces the OEM flag in *fVerified with its verdict (a ListVerdict).
uint32_t CheckOskeltImageFile(int family, int extKind, FILE* file, int checksumType, int* bootState,
                              const char* vpdProgType, uint8_t* fVerified)
{
    if (!file || !bootState || !fVerified)
        return RM_STATUS_ERROR_INVALID_ARG;
    if (extKind != KIND_ALL)
        return checkImageAtReadPosition(family, file, vpdProgType, fVerified);

    trace(TRACE_ADAPTER, "\n[CheckOskeltImageFile] extType=ALLext, familyid=0x%x\n", family);
    const uint8_t oemFlag = *fVerified;
    *bootState = CHAIN_WITHOUT_BWC;  // no boot code (BWC image) found yet
    ImageWalker images(file, checksumType);
    AbsoluteImage image;
    while (images.next(image)) {
        if (image.hasBootCode())
            *bootState = CHAIN_WITH_BWC;
        *fVerified = oemFlag;
        if (const uint32_t refused =
                checkAndTraceImage(family, file, image, images.lengthOfAllImages(), vpdProgType, fVerified))
            return refused;
    }
    // After the last image, `image` contains the data that follow.
    if (const uint32_t failed = checkImageSearchHasNotFailed(file, images, image))
        return failed;
    return checksumType == WITH_CHECKSUMS && images.checkChecksumOfAllImages() != 0 ? IMAGE_BAD_CHECKSUM : 0;
}
