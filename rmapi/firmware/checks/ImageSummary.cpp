#include "rmapi/firmware/checks/ImageSummary.h"

#include <algorithm>

#include "common/Log.h"
#include "rmapi/firmware/checks/Compatibility.h"
#include "rmapi/firmware/checks/ImageFamilies.h"
#include "rmapi/firmware/checks/Signatures.h"

namespace {

// An Sra (see RmFirmware.h) has its own numbers for the types of programs, and for the kinds of images. The next two
// tables convert these numbers.

struct ProgramTypeEntry {
    uint8_t type;     // a ProgramType: the number in the header of a program
    uint8_t sraType;  // an RM_SraProgram: the number in an Sra
    const char* name;
};
constexpr ProgramTypeEntry PROGRAM_TYPES[] = {
    {PROGRAM_FIRMWARE, SRA_FIRMWARE, "FUNC_FW"}, {PROGRAM_BOOT_BIOS, SRA_BOOT_BIOS, "BOOT BIOS"},
    {PROGRAM_SLI1, SRA_SLI1, "SLI1_OVERLAY"},    {PROGRAM_SLI2, SRA_SLI2, "SLI2_OVERLAY"},
    {PROGRAM_SLI3, SRA_SLI3, "SLI3_OVERLAY"},
};

struct ImageKind {
    uint32_t aifKind;  // an AifKind: the number in the header of an image
    uint16_t sraKind;  // an RM_SraKind: the number in an Sra
};
constexpr ImageKind IMAGE_KINDS[] = {
    {FILE_TYPE_AWC, SRA_AWC}, {FILE_TYPE_DWC, SRA_DWC}, {FILE_TYPE_BWC, SRA_BWC}, {FILE_TYPE_FWC, SRA_FWC}};

// Returns the type of the adapters in the first row of FLAT_IMAGES for which test(row) is true. The type is a value of
// Sra::Hba_type. Returns 0 if there is no such row.
template <typename Test>
uint8_t findHbaTypeInFlatImageTable(Test test)
{
    const auto found = std::ranges::find_if(FLAT_IMAGES, test);
    return found == std::end(FLAT_IMAGES) ? 0 : findImageFamily(found->family)->hbaType;
}

}  // namespace

// ---- Absolute images

// Reads the header of the last image in the file. The function also accepts an incomplete header at the end of the
// file.
static RM_STATUS readLastImageHeader(FILE* file, int checksumKind, Aif_header& last)
{
    ImageWalker images(file, checksumKind);
    AbsoluteImage image;
    while (images.next(image))
        last = image.header;
    if (images.endReason() == ImageWalker::UNREADABLE)
        return RM_STATUS_ERROR_INCOMP_IMAGE;
    if (images.endReason() == ImageWalker::HEADER_CUT_SHORT) {
        last = image.header;  // the incomplete header
        return RM_STATUS_OK;
    }
    // This is the normal end of a file: no other image follows.
    trace(TRACE_ADAPTER, "[VerifyOskeltFile] Aif_header.compress_br != NOP_IMAGE_TYPE (compress_br=0x%08x)\n",
          image.header.compress_br);
    trace(TRACE_ADAPTER, "[VerifyOskeltFile] Restoring Aif_header to the Last-Known-Good one\n");
    return RM_STATUS_OK;
}

// Checks whether adapters of this family accept the images of the file.
static RM_STATUS checkImages(FILE* file, int fileKind, int checksumKind, uint32_t family, const char* vpdProgType,
                             uint8_t* fVerified)
{
    int ignoredBootState = 0;
    if (const uint32_t refused = CheckOskeltImageFile(static_cast<int>(family), fileKind, file, checksumKind,
                                                      &ignoredBootState, vpdProgType, fVerified)) {
        const bool isSignatureWrong = isSignatureFailure(refused);
        trace(TRACE_ADAPTER, "[VerifyOskeltFile] CheckOskeltImageFile %s (status=0x%x, extType=%d)\n",
              isSignatureWrong ? "Signature INCORRECT" : "INCOMPATIBLE", refused, fileKind);
        return isSignatureWrong ? RM_STATUS_ERROR_FW_SIGNATURE : RM_STATUS_ERROR_INCOMP_IMAGE;
    }
    trace(TRACE_ADAPTER, "[VerifyOskeltFile] CheckOskeltImageFile ok\n");
    return RM_STATUS_OK;
}

// Checks a file with absolute images (see ImageFile.h), and describes the file in `out`. An Sra is the description of a
// firmware file.
RM_STATUS VerifyOskeltFile(FILE* file, int fileKind, int checksumKind, uint32_t family, Sra* out,
                           const char* vpdProgType, uint8_t* fVerified)
{
    if (const RM_STATUS refused = checkImages(file, fileKind, checksumKind, family, vpdProgType, fVerified))
        return refused;

    // A file can contain several images, but its description has space for only one kind of image. This is the kind of
    // the last image.
    Aif_header last{};
    if (const RM_STATUS failed = readLastImageHeader(file, checksumKind, last))
        return failed;
    rewind(file);
    const uint32_t kind = last.zinit_br;  // this field contains the kind of the image
    const auto found = std::ranges::find(IMAGE_KINDS, kind, &ImageKind::aifKind);
    if (found == std::end(IMAGE_KINDS)) {
        trace(TRACE_ADAPTER,
              "[VerifyOskeltFile] ERROR: Aif_header.zinit_br=0x%08x. Returning RM_STATUS_ERROR_READING_RESOURCE\n",
              kind);
        return RM_STATUS_ERROR_READING_RESOURCE;
    }
    trace(TRACE_ADAPTER, "[VerifyOskeltFile] Aif_header.zinit_br == FILE_TYPE_%s\n", getImageKindName(found->aifKind));
    out->filled = 1;
    out->Rsc_subtype = found->sraKind;
    // Only adapters whose flash is divided into areas accept such a file.
    const ImageFamily* row = findImageFamily(family);
    if (!row || row->flashLayout != ImageFamily::AREAS)
        return RM_STATUS_ERROR_INCOMP_IMAGE;
    out->Hba_type = row->hbaType;
    return RM_STATUS_OK;
}

// Creates a wake-up record with the programs of an absolute image. Unlike most functions, returns 1 after a success.
int FwBuildWakeupParms(FILE* file, Aif_header* headerOut, WakeupRecord* recordOut)
{
    constexpr int FAILED = 0, SUCCEEDED = 1;
    WakeupRecord record{};
    if (readHeader(file, *headerOut) != 0)
        return FAILED;
    const bool hasPrograms = setWakeupProgramsFromImage(file, *headerOut, FLASH_BASE, record);
    if (!hasPrograms)
        return FAILED;
    *recordOut = record;
    return SUCCEEDED;
}

// Describes a file with one absolute image (see ImageFile.h) in `out`, and checks the address and the length of the
// image.
RM_STATUS VerifyAwcDwc(FILE* file, Sra* out, uint32_t)
{
    AbsoluteImage image{};
    if (readHeader(file, image.header))
        return RM_STATUS_ERROR_READING_RESOURCE;
    const uint32_t base = image.header.imagebase;
    if (base != 0 && base != FLASH_BASE && base != LARGE_FLASH_BASE)
        return RM_STATUS_ERROR_FW_IMAGE_BASE;
    if (const uint32_t failed = checkMinFileLength(file, image.size(WITH_CHECKSUMS)))
        return failed == IMAGE_END_OF_FILE ? RM_STATUS_ERROR_SHORT_FWIMAGE : RM_STATUS_ERROR_READING_RESOURCE;
    rewind(file);

    // If the adapter has no expansion ROM, the address of an image shows its kind: 0 for a kernel (SRA_AWC), and
    // FLASH_BASE for programs (SRA_DWC). An image for LARGE_FLASH_BASE is accepted without a description. The reason is
    // unknown.
    if (base == 0) {
        const uint32_t imageType = GetAbsImageType(file, nullptr);
        *out = {.filled = 1, .Rsc_subtype = SRA_AWC};
        out->Hba_type = findHbaTypeInFlatImageTable([&](const auto& row) { return row.family == imageType; });
    } else if (base == FLASH_BASE) {
        *out = {.filled = 1, .Rsc_subtype = SRA_DWC};
        WakeupRecord record;  // only needed to find the first program that the adapter loads
        if (!FwBuildWakeupParms(file, &image.header, &record))
            return RM_STATUS_ERROR_READING_RESOURCE;
        out->Hba_type = findHbaTypeInFlatImageTable(
            [&](const auto& row) { return row.firmware.contains(record.initialProgram.family()); });
    }
    return RM_STATUS_OK;
}

// ---- Programs

// Fills in a part of an Sra, the description of a firmware file: the type of the program, and the type of the adapters
// that accept it according to the table in ImageFamilies.cpp.
static void fillProgramAndHbaType(const ProgramId& id, uint32_t family, bool isOem, Sra& out)
{
    const auto type = std::ranges::find(PROGRAM_TYPES, id.type(), &ProgramTypeEntry::type);
    if (type == std::end(PROGRAM_TYPES))
        return;
    trace(TRACE_ADAPTER, "[VerifyPrg] %s. AdapterFamily=0x%x\n", type->name, family);
    out.Rsc_progtype = type->sraType;
    if (const ImageFamily* row = findImageFamily(family))
        out.Hba_type = row->getHbaTypeIfProgramIsAccepted(id, isOem);
}

// Checks a program for FAMILY_QUENOR. Boot code has no signature, but must be built for this family.
static RM_STATUS checkQuenorProgram(FILE* file, const Image_header& header)
{
    if (header.id.type() == PROGRAM_BOOT_BIOS) {
        const bool isForQuenor = ValidatePellixOrQuenorBootProgId(file, FAMILY_QUENOR) == 0;
        return isForQuenor ? RM_STATUS_OK : RM_STATUS_ERROR_INCOMP_IMAGE;
    }
    uint8_t ignoredFlag = 0;
    const bool isSigned = IsAuthenticated_PRG(file, &header, &ignoredFlag, AFTER_HEADER) == 0;
    if (isSigned)
        return RM_STATUS_OK;
    trace(TRACE_ADAPTER,
          "[VerifyPrg] PRG: ERROR_IMAGE_NOT_DIGITALLY_SIGNED.(Type: 0x%x, ID: 0x%x). Returning Incorrect FW Sig...\n",
          header.id.type(), header.id.family());
    return RM_STATUS_ERROR_FW_SIGNATURE;
}

// Checks whether an adapter can accept a file with a single program, and describes the file in `out`. If the adapter's
// list (vpdProgType) does not decide, the caller must pass the description to isFileForFamily().
//
// Before the call, *fVerified is the OEM flag of the adapter, and afterwards the verdict of the list (ListVerdict).
RM_STATUS VerifyPrg(FILE* file, Sra* out, uint32_t family, const char* vpdProgType, uint8_t* fVerified)
{
    Image_header header;
    if (const uint32_t failed = readHeader(file, header))
        return failed == IMAGE_END_OF_FILE ? RM_STATUS_ERROR_SHORT_FWIMAGE : RM_STATUS_ERROR_READING_RESOURCE;
    if (!hasGoodChecksum(header))
        return RM_STATUS_ERROR_CHECKSUM;
    *out = {.filled = 1, .Rsc_subtype = SRA_PRG};

    const ProgramId& id = header.id;
    const uint8_t oemFlag = *fVerified;
    const ListResult listResult = checkProgramByVpdList(vpdProgType, id, oemFlag);
    *fVerified = listResult.verdict;
    if (listResult.isRefused) {
        LogMessage2(LogFp,
                    "[VerifyPrg] eVPD_EXIST_NO_MATCH. (Type=0x%x, Image_header.id.ID=0x%x). ZOV_Vorsta: FALSE. "
                    "Returning as Incompatible... \n",
                    id.type(), id.family());
        return RM_STATUS_ERROR_INCOMP_IMAGE;
    }
    // The table in ImageFamilies.cpp decides if the adapter has no list, or if its list does not decide about this
    // program (see checkProgramByVpdList).
    if (listResult.needsCheckByFamilyTable()) {
        trace(TRACE_ADAPTER,
              "[VerifyPrg] *fVerified = %d. ZOV_Vorsta = %d. Use old way (Type=0x%x, Image_header.id.ID=0x%x)\n",
              listResult.verdict, oemFlag, id.type(), id.family());
        // If the table does not accept the program, out->Hba_type stays 0. Then isFileForFamily() refuses the file.
        fillProgramAndHbaType(id, family, oemFlag, *out);
    } else {
        trace(TRACE_ADAPTER, "[VerifyPrg] *fVerified = %d. Use eVPD way (Type=0x%x, Image_header.id.ID=0x%x)\n",
              listResult.verdict, id.type(), id.family());
    }
    // Only this family needs signed programs.
    return family == FAMILY_QUENOR ? checkQuenorProgram(file, header) : RM_STATUS_OK;
}

// ---- Check of the description

// Returns whether adapters of this family accept the file that `sra` describes. The file contains a single program
// (SRA_PRG), or absolute images.
bool isFileForFamily(uint32_t family, const Sra& sra)
{
    const ImageFamily* row = findImageFamily(family);
    if (!row || !row->hbaType)
        return false;
    if (sra.Rsc_subtype == SRA_PRG) {
        const auto program = std::ranges::find(PROGRAM_TYPES, sra.Rsc_progtype, &ProgramTypeEntry::sraType);
        return program != std::end(PROGRAM_TYPES) && sra.Hba_type == row->getHbaTypeForProgramType(program->type);
    }
    // A flat flash has no boot area. Only FAMILY_QUENOR accepts FWC images.
    const uint32_t acceptedKinds =
        SRA_AWC | SRA_DWC | (row->isFlat() ? 0 : SRA_BWC) | (family == FAMILY_QUENOR ? SRA_FWC : 0);
    return sra.Rsc_subtype & acceptedKinds && sra.Hba_type == row->hbaType;
}
