#include "rmapi/adapters/models/AdapterModel.h"

#include <algorithm>
#include <cstdio>

#include "MakerIds.h"
#include "rmapi/adapters/boards/Families.h"

namespace {

struct ModelTexts {
    const char* model;
    const char* familyDesc;
    const char* modelDesc;
    const char* baseModel;
};

// A function that recognizes an adapter by all its PCI ids, such as isPellixBladeBoard() (Families.h).
using BoardPredicate = int (*)(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);

// The texts of one or more models. Each family has a table of such rows. The first matching row determines the texts,
// and the last row matches all adapters of the family.
struct ModelRow {
    uint32_t device;            // a PCI device id, or ANY
    BoardPredicate matchesIds;  // an additional condition, or ANY_BOARD if there is none
    ModelTexts texts;
    bool hasTwoPorts = false;  // the row matches only if AdapterModelDesc::dualPort is set
};

constexpr uint32_t ANY = 0;
constexpr BoardPredicate ANY_BOARD = nullptr;
constexpr bool HAS_TWO_PORTS = true;
constexpr uint32_t MAKER = RIZ_PCI_VENDOR_ID;

template <uint16_t SUBSYSTEM, uint16_t VENDOR = MAKER>
int hasSubsystem(uint16_t, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return subsystem == SUBSYSTEM && subsystemVendor == VENDOR;
}

// Returns the texts for adapters whose exact model is not known.
constexpr ModelTexts makeGeneralTexts(const char* baseModel, const char* description)
{
    return {.model = baseModel, .familyDesc = description, .modelDesc = description, .baseModel = baseModel};
}

#include "rmapi/adapters/models/ModelsBrondel.inc"
#include "rmapi/adapters/models/ModelsDirezov.inc"
#include "rmapi/adapters/models/ModelsDirezovG6.inc"
#include "rmapi/adapters/models/ModelsDrussel.inc"
#include "rmapi/adapters/models/ModelsMorvane.inc"
#include "rmapi/adapters/models/ModelsPellix.inc"
#include "rmapi/adapters/models/ModelsZevude.inc"
#include "rmapi/adapters/models/ModelsZevudePlus.inc"

constexpr uint8_t FOUND = 0;
constexpr uint8_t NOT_FOUND = 1;

}  // namespace

// Returns true if the caller has set all ids, and if the size of each text buffer is large enough.
static bool hasIdsAndLargeEnoughBuffers(const AdapterModelDesc& desc)
{
    constexpr uint32_t MIN_SIZE = sizeof desc.model;  // all four buffers have the same size
    return desc.modelSize >= MIN_SIZE && desc.familyDescSize >= MIN_SIZE && desc.modelDescSize >= MIN_SIZE &&
           desc.baseModelSize >= MIN_SIZE && desc.deviceId && desc.vendorId && desc.subDeviceId && desc.subVendorId;
}

// Returns true if the texts of the row belong to this adapter. familyVendor is the PCI vendor id of this family;
// ANY_BOARD ignores it.
static bool describesAdapter(const ModelRow& row, uint32_t familyVendor, const AdapterModelDesc& desc)
{
    if ((row.device != ANY && row.device != desc.deviceId) || (row.hasTwoPorts && !desc.dualPort))
        return false;
    if (row.matchesIds == ANY_BOARD)
        return true;
    const bool hasValidIds = desc.subDeviceId <= UINT16_MAX && desc.subVendorId <= UINT16_MAX;
    return hasValidIds && desc.vendorId == familyVendor &&
           row.matchesIds(static_cast<uint16_t>(desc.deviceId), static_cast<uint16_t>(desc.vendorId),
                          static_cast<uint16_t>(desc.subDeviceId), static_cast<uint16_t>(desc.subVendorId));
}

template <size_t SIZE>
static void copyText(char (&field)[SIZE], const char* text)
{
    snprintf(field, SIZE, "%s", text);
}

template <int (*IS_OF_FAMILY)(uint32_t device), uint32_t VENDOR, const auto& ROWS>
static uint8_t fillModelTexts(AdapterModelDesc* desc)
{
    if (!hasIdsAndLargeEnoughBuffers(*desc) || !IS_OF_FAMILY(desc->deviceId))
        return NOT_FOUND;
    // There is always a matching row, because the last row matches all adapters of the family.
    const ModelTexts& texts =
        std::ranges::find_if(ROWS, [&](const ModelRow& row) { return describesAdapter(row, VENDOR, *desc); })->texts;
    copyText(desc->model, texts.model);
    copyText(desc->familyDesc, texts.familyDesc);
    copyText(desc->modelDesc, texts.modelDesc);
    copyText(desc->baseModel, texts.baseModel);
    return FOUND;
}

static constexpr auto GetMorvaneAdapterModelAndDesc = fillModelTexts<isMorvaneBoard, MAKER, MORVANE>;
static constexpr auto GetBrondelAdapterModelAndDesc = fillModelTexts<isBrondelBoard, CNA_PCI_VENDOR_ID, BRONDEL>;
static constexpr auto GetDrusselAdapterModelAndDesc = fillModelTexts<isDrusselBoard, CNA_PCI_VENDOR_ID, DRUSSEL>;
static constexpr auto GetDirezovG6AdapterModelAndDesc = fillModelTexts<isDirezovG6Board, MAKER, DIREZOV_G6>;
static constexpr auto GetDirezovAdapterModelAndDesc = fillModelTexts<isDirezovBoard, MAKER, DIREZOV>;
static constexpr auto GetPellixAdapterModelAndDesc = fillModelTexts<isPellixBoard, MAKER, PELLIX>;
static constexpr auto GetZevudePlusAdapterModelAndDesc = fillModelTexts<isZevudePlusBoard, MAKER, ZEVUDE_PLUS>;
static constexpr auto GetZevudeAdapterModelAndDesc = fillModelTexts<isZevudeBoard, MAKER, ZEVUDE>;

uint8_t GetAdapterModelAndDesc(AdapterModelDesc* desc)
{
    // The order matters: Direzov G6 adapters also belong to the family Direzov, and Zevude Plus adapters to Zevude. The
    // more specific texts must be found first.
    for (auto fillTextsOfFamily :
         {GetMorvaneAdapterModelAndDesc, GetBrondelAdapterModelAndDesc, GetDrusselAdapterModelAndDesc,
          GetDirezovG6AdapterModelAndDesc, GetDirezovAdapterModelAndDesc, GetPellixAdapterModelAndDesc,
          GetZevudePlusAdapterModelAndDesc, GetZevudeAdapterModelAndDesc})
        if (fillTextsOfFamily(desc) == FOUND)
            return FOUND;
    return NOT_FOUND;
}
