#include "rmapi/firmware/checks/Compatibility.h"

#include <algorithm>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/firmware/checks/ImageFamilies.h"

ListResult checkProgramByVpdList(const char* vpdProgType, const ProgramId& id, bool isOem)
{
    if (!vpdProgType || !*vpdProgType)
        return {.verdict = NO_LIST, .isRefused = false};
    if (checkVPDProgType(vpdProgType, id.type(), id.family()) == 0)
        return {.verdict = LISTED, .isRefused = false};
    // The program is not refused yet if the adapter was made for a server manufacturer (OEM), or if this is a test
    // program. Then the table in ImageFamilies.cpp decides.
    return {.verdict = NOT_LISTED, .isRefused = !isOem && id.type() != PROGRAM_TEST};
}

// ---- Trace lines with the name of the model

namespace {

enum Check { FIRMWARE, BOOT_BIOS, SLI1, SLI2, SLI3, DWC, BWC, CHECKS };

// The formats of the lines in the trace. "%s" stands for one of the texts in MODELS.
constexpr const char* MODEL_LINES[CHECKS] = {
    "[CheckFuncFwPrg]%s\n",
    "[CheckBootBiosPrg]%s\n",
    "[CheckSli1Prg]%s\n",
    "[CheckSli2Prg]%s\n",
    "[CheckSli3Prg]%s\n",
    "[CheckDWCImageType] DWC: %s: T7 incompat\n",
    "[CheckBWCImageType] BWC: %s: incompat\n",
};

constexpr struct {
    int firstFamily, lastFamily;
    const char* texts[CHECKS];  // one for each Check
} MODELS[] = {
    // clang-format off
    {0xFC10, 0xFC10, {" OMBREL_JUV single T2", " OMBREL_JUV single T3", " H_JUV single T6", " H_JUV single T7",
                      "OMBREL_JUV single TB", "OMBREL_JUV", "OMBREL_JUV"}},
    {0xFC1D, 0xFC1D, {" OMBREL_JUV dual T2", " OMBREL_JUV dual T3", " H_JUV dual T6", " H_JUV dual T7",
                      " OMBREL_JUV dual TB", "OMBRELDC_JUV", "OMBRELDC_JUV"}},
    {0xFC20, 0xFC20, {" CASKEL_JUV single T2", " Z_JUV  single T3", " Z_JUV single T6", " Z_JUV single T7",
                      " CASKEL_JUV single TB", "CASKEL_JUV", "CASKEL_JUV"}},
    {0xFC2D, 0xFC2D, {" CASKEL_JUV dual T2", " Z_JUV dual T3", " Z_JUV dual T6", " Z_JUV dual T7",
                      " CASKEL_JUV dual TB", "CASKELDC_JUV", "CASKELDC_JUV"}},
    {0xF0F5, 0xF0F7, {" JORVANE T2", " JORVANE T3", "  JORVANE T6", " JORVANE T3", " JORVANE TB", nullptr, "JORVANE"}},
    // clang-format on
};

// Writes a line with the model of the adapter to the trace. `check` selects the text of the line. Most families are
// missing in MODELS, and get no line.
void traceAdapterModel(int family, Check check)
{
    for (const auto& model : MODELS) {
        if (family >= model.firstFamily && family <= model.lastFamily && model.texts[check])
            trace(TRACE_ADAPTER, MODEL_LINES[check], model.texts[check]);
    }
}

}  // namespace

// ---- Images

static uint32_t convertToCompatibilityResult(bool isAccepted)
{
    return isAccepted ? 0 : IMAGE_INCOMPATIBLE;
}

// Checks an AWC image (kernel). The rule of the family (kernelRule) says what must be right:
//
// - TYPE: only the type of the image.
// - VARIANT: only its variant.
// - OEM_VARIANT: the type. For an adapter that was made for a server manufacturer (OEM), also the variant.
uint32_t CheckAWCImageType(int family, int imageType, char variant, char oemFlag)
{
    constexpr uint16_t OMBREL_IMAGE = 0xFD00;
    const ImageFamily* row = findImageFamily(static_cast<uint32_t>(family));
    // This function is only for adapters whose flash is divided into areas. AreasFlat.cpp checks images for the others.
    if (!row || row->isFlat())
        return IMAGE_INCOMPATIBLE;
    const bool needsType = row->kernelRule != ImageFamily::VARIANT;
    const bool needsVariant =
        row->kernelRule == ImageFamily::VARIANT || (row->kernelRule == ImageFamily::OEM_VARIANT && oemFlag);
    if (needsType && imageType != row->imageType)
        return IMAGE_INCOMPATIBLE;
    if (!needsVariant)
        return 0;

    // Only Ombrel and Caskel adapters have images in several variants.
    constexpr uint8_t OMBREL_VARIANT = 0xC0, CASKEL_VARIANT = 0xE0;
    const bool isOmbrel = row->imageType == OMBREL_IMAGE;
    const uint8_t neededVariant = isOmbrel ? OMBREL_VARIANT : CASKEL_VARIANT;
    if (static_cast<uint8_t>(variant) == neededVariant)
        return 0;
    const char* model;  // only for the trace
    if (row->kernelRule == ImageFamily::VARIANT)
        model = isOmbrel ? "OMBREL_JUV/ENT" : "CASKEL_JUV/ENT/LONGWAVE";
    else
        model = isOmbrel ? "ZOV_Vorsta OMBREL" : "ZOV_Vorsta CASKEL";
    trace(TRACE_ADAPTER, "[CheckAWC] AWC: %s: type not %X\n", model, neededVariant);
    return IMAGE_INCOMPATIBLE;
}

// Checks the id of an image with programs (DWC image) or boot code (BWC image). `ids` is the member of ImageFamily with
// the accepted ids. `check` only selects the line for the trace.
static uint32_t checkImageIdForFamily(int family, int id, IdList ImageFamily::*ids, Check check,
                                      const char* unknownFamilyText)
{
    // The table contains ids of images only for families whose flash is divided into areas.
    const ImageFamily* row = findImageFamily(static_cast<uint32_t>(family));
    if (!row || row->flashLayout != ImageFamily::AREAS) {
        trace(TRACE_ADAPTER, "%s", unknownFamilyText);
        return IMAGE_INCOMPATIBLE;
    }
    const IdList& acceptedIds = row->*ids;
    if (acceptedIds.accepts(static_cast<uint8_t>(id)))
        return 0;
    traceAdapterModel(family, check);
    return IMAGE_INCOMPATIBLE;
}

// Checks the id of an image with programs (DWC image), which must be an id for SLI-2 overlays. The OEM flag has no
// effect.
uint32_t CheckDWCImageType(int family, int id, char)
{
    return checkImageIdForFamily(family, id, &ImageFamily::sli2, DWC,
                                 "[CheckDWCImageType] fileType=FILE_TYPE_DWC (Initial SLI2. default case)");
}

// Checks the id of a BWC image (boot code). It must be one of the ids that the table in ImageFamilies.cpp contains for
// boot BIOS programs.
uint32_t CheckBWCImageType(int family, int id)
{
    return checkImageIdForFamily(family, id, &ImageFamily::bootBios, BWC,
                                 "[CheckBWCImageType] fileType=FILE_TYPE_BWC (default case)");
}

// Checks the id of an FWC image. Only FAMILY_QUENOR accepts such images, which contain additional firmware.
uint32_t CheckFWCImageType(int family, int id)
{
    constexpr uint8_t ACCEPTED_ID = 0x30;
    if (family == FAMILY_QUENOR)
        return convertToCompatibilityResult(static_cast<uint8_t>(id) == ACCEPTED_ID);
    trace(TRACE_ADAPTER, "[CheckFWCImageType] fileType=FILE_TYPE_FWC (default case)");
    return IMAGE_INCOMPATIBLE;
}

// ---- Programs

// The program type for each value of Check, in the order of these values
static constexpr ProgramType CHECKED_TYPES[] = {PROGRAM_FIRMWARE, PROGRAM_BOOT_BIOS, PROGRAM_SLI1, PROGRAM_SLI2,
                                                PROGRAM_SLI3};

// Checks the id of a program: whether the family accepts it, and whether the revision in the id is not too new.
static uint32_t checkProgramIdForFamily(Check check, int family, const uint8_t* id, char oemFlag)
{
    if (!id)
        return RM_STATUS_ERROR_INVALID_ARG;
    const ProgramId program{{loadLe<uint32_t>(id)}};
    // The revision is only checked for firmware, and for SLI-1 and SLI-2 overlays.
    if (check != BOOT_BIOS && check != SLI3 && isRevisionTooNew(static_cast<uint32_t>(family), program.words[0]))
        return IMAGE_TOO_NEW;
    traceAdapterModel(family, check);
    const ImageFamily* row = findImageFamily(static_cast<uint32_t>(family));
    const bool acceptsAllIds = !row || row->acceptsAllPrograms();  // an unknown family also accepts all ids
    return convertToCompatibilityResult(acceptsAllIds ||
                                        row->findAcceptedIds(CHECKED_TYPES[check], oemFlag)->accepts(program.family()));
}

// clang-format off
uint32_t CheckFuncFwPrg(int family, const uint8_t* id, char oem)   { return checkProgramIdForFamily(FIRMWARE, family, id, oem); }
uint32_t CheckBootBiosPrg(int family, const uint8_t* id, char oem) { return checkProgramIdForFamily(BOOT_BIOS, family, id, oem); }
uint32_t CheckSli1Prg(int family, const uint8_t* id, char oem)     { return checkProgramIdForFamily(SLI1, family, id, oem); }
uint32_t CheckSli2Prg(int family, const uint8_t* id, char oem)     { return checkProgramIdForFamily(SLI2, family, id, oem); }
uint32_t CheckSli3Prg(int family, const uint8_t* id, char oem)     { return checkProgramIdForFamily(SLI3, family, id, oem); }
// clang-format on

uint32_t checkProgramByFamilyTable(int family, const ProgramId& id, char oemFlag)
{
    const auto type = std::ranges::find(CHECKED_TYPES, id.type());
    if (type == std::end(CHECKED_TYPES))
        return IMAGE_UNKNOWN_PROGRAM;
    const auto check = static_cast<Check>(type - CHECKED_TYPES);  // the index in CHECKED_TYPES is the value of Check
    return checkProgramIdForFamily(check, family, reinterpret_cast<const uint8_t*>(id.words), oemFlag);
}
