#include "rmapi/firmware/checks/Compatibility.h"

#include <algorithm>

#include "common/Bytes.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/ProductData.h"
#include "rmapi/firmware/checks/ImageFamilies.h"

ListResult checkVpdProgramList(const char* vpdProgType, const ProgramId& id, bool oem)
{
    if (!vpdProgType || !*vpdProgType)
        return {NO_LIST, false};
    if (checkVPDProgType(vpdProgType, id.type(), id.family()) == 0)
        return {LISTED, false};
    return {NOT_LISTED, !oem && id.type() != PROGRAM_TEST};
}

// ---- Trace lines with the name of the model

namespace {

enum Check { FIRMWARE, BOOT_BIOS, SLI1, SLI2, SLI3, DWC, BWC, CHECKS };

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
    int first, last;  // families
    const char* words[CHECKS];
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

void traceModel(int family, Check check)
{
    for (const auto& model : MODELS) {
        if (family >= model.first && family <= model.last && model.words[check])
            trace(TRACE_ADAPTER, MODEL_LINES[check], model.words[check]);
    }
}

}  // namespace

// ---- Images

static uint32_t getResult(bool fits)
{
    return fits ? 0 : IMAGE_INCOMPATIBLE;
}

uint32_t CheckAWCImageType(int family, int imageType, char variant, char oemFlag)
{
    constexpr uint16_t OMBREL_IMAGE = 0xFD00;
    const ImageFamily* row = findImageFamily(static_cast<uint32_t>(family));
    if (!row || row->isFlat() || (row->kernelRule != ImageFamily::VARIANT && imageType != row->imageType))
        return IMAGE_INCOMPATIBLE;
    if (row->kernelRule == ImageFamily::TYPE || (row->kernelRule == ImageFamily::OEM_VARIANT && !oemFlag))
        return 0;

    const bool ombrel = row->imageType == OMBREL_IMAGE;
    const uint8_t needed = ombrel ? 0xC0 : 0xE0;
    if (static_cast<uint8_t>(variant) == needed)
        return 0;
    const char* model = row->kernelRule == ImageFamily::VARIANT ? ombrel ? "OMBREL_JUV/ENT" : "CASKEL_JUV/ENT/LONGWAVE"
                        : ombrel                                ? "ZOV_Vorsta OMBREL"
                                                                : "ZOV_Vorsta CASKEL";
    trace(TRACE_ADAPTER, "[CheckAWC] AWC: %s: type not %X\n", model, needed);
    return IMAGE_INCOMPATIBLE;
}

static uint32_t checkArea(int family, int id, IdList ImageFamily::*ids, Check check, const char* unknownFamilyText)
{
    const ImageFamily* row = findImageFamily(static_cast<uint32_t>(family));
    if (!row || row->flashLayout != ImageFamily::AREAS) {
        trace(TRACE_ADAPTER, "%s", unknownFamilyText);
        return IMAGE_INCOMPATIBLE;
    }
    if ((row->*ids).accepts(static_cast<uint8_t>(id)))
        return 0;
    traceModel(family, check);
    return IMAGE_INCOMPATIBLE;
}

uint32_t CheckDWCImageType(int family, int id, char)
{
    return checkArea(family, id, &ImageFamily::sli2, DWC,
                     "[CheckDWCImageType] fileType=FILE_TYPE_DWC (Initial SLI2. default case)");
}

uint32_t CheckBWCImageType(int family, int id)
{
    return checkArea(family, id, &ImageFamily::bootBios, BWC,
                     "[CheckBWCImageType] fileType=FILE_TYPE_BWC (default case)");
}

uint32_t CheckFWCImageType(int family, int id)
{
    constexpr IdList IDS = "30";
    if (family == FAMILY_QUENOR)
        return getResult(IDS.contains(static_cast<uint8_t>(id)));
    trace(TRACE_ADAPTER, "[CheckFWCImageType] fileType=FILE_TYPE_FWC (default case)");
    return IMAGE_INCOMPATIBLE;
}

// ---- Programs

static constexpr ProgramType TYPES[] = {PROGRAM_FIRMWARE, PROGRAM_BOOT_BIOS, PROGRAM_SLI1, PROGRAM_SLI2, PROGRAM_SLI3};

static uint32_t checkProgram(Check check, int family, const uint8_t* id, char oemFlag)
{
    if (!id)
        return RM_STATUS_ERROR_INVALID_ARG;
    const ProgramId program{{loadLe<uint32_t>(id)}};
    if (check != BOOT_BIOS && check != SLI3 && isRevisionTooNew(static_cast<uint32_t>(family), program.words[0]))
        return IMAGE_TOO_NEW;
    traceModel(family, check);
    const ImageFamily* row = findImageFamily(static_cast<uint32_t>(family));
    return getResult(!row || row->flashLayout == ImageFamily::FLAT_OPEN ||
                     row->findAcceptedIds(TYPES[check], oemFlag)->accepts(program.family()));
}

// clang-format off
uint32_t CheckFuncFwPrg(int family, const uint8_t* id, char oem)   { return checkProgram(FIRMWARE, family, id, oem); }
uint32_t CheckBootBiosPrg(int family, const uint8_t* id, char oem) { return checkProgram(BOOT_BIOS, family, id, oem); }
uint32_t CheckSli1Prg(int family, const uint8_t* id, char oem)     { return checkProgram(SLI1, family, id, oem); }
uint32_t CheckSli2Prg(int family, const uint8_t* id, char oem)     { return checkProgram(SLI2, family, id, oem); }
uint32_t CheckSli3Prg(int family, const uint8_t* id, char oem)     { return checkProgram(SLI3, family, id, oem); }
// clang-format on

uint32_t checkProgramByTable(int family, const ProgramId& id, char oemFlag)
{
    const auto type = std::ranges::find(TYPES, id.type());
    if (type == std::end(TYPES))
        return IMAGE_UNKNOWN_PROGRAM;
    return checkProgram(static_cast<Check>(type - TYPES), family, reinterpret_cast<const uint8_t*>(id.words), oemFlag);
}
