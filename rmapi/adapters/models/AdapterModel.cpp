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

// By all PCI ids, as the predicates of Families.h, which know the subsystem ids of blades and the like.
using BoardPredicate = int (*)(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);

// Boards that share their texts. The first row of a table that fits decides, and its last row fits all.
struct ModelRow {
    uint32_t device;         // or ANY
    BoardPredicate isBoard;  // or ANY_BOARD: whatever the vendors and the subsystem
    ModelTexts texts;
    bool twoPorts = false;  // only for a caller who says that the adapter has two ports
};

constexpr uint32_t ANY = 0;
constexpr BoardPredicate ANY_BOARD = nullptr;
constexpr uint32_t MAKER = RIZ_PCI_VENDOR_ID;

template <uint16_t SUBSYSTEM, uint16_t VENDOR = MAKER>
int hasSubsystem(uint16_t, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return subsystem == SUBSYSTEM && subsystemVendor == VENDOR;
}

// The texts where no board of its own is known.
constexpr ModelTexts general(const char* baseModel, const char* description)
{
    return {baseModel, description, description, baseModel};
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

static bool isComplete(const AdapterModelDesc& desc)
{
    constexpr uint32_t SMALLEST = sizeof desc.model;
    return desc.modelSize >= SMALLEST && desc.familyDescSize >= SMALLEST && desc.modelDescSize >= SMALLEST &&
           desc.baseModelSize >= SMALLEST && desc.deviceId && desc.vendorId && desc.subDeviceId && desc.subVendorId;
}

static bool fits(const ModelRow& row, uint32_t vendor, const AdapterModelDesc& desc)
{
    if ((row.device != ANY && row.device != desc.deviceId) || (row.twoPorts && !desc.dualPort))
        return false;
    if (row.isBoard == ANY_BOARD)
        return true;
    const bool pciIds = desc.subDeviceId <= UINT16_MAX && desc.subVendorId <= UINT16_MAX;
    return pciIds && desc.vendorId == vendor &&
           row.isBoard(static_cast<uint16_t>(desc.deviceId), static_cast<uint16_t>(vendor),
                       static_cast<uint16_t>(desc.subDeviceId), static_cast<uint16_t>(desc.subVendorId));
}

template <size_t SIZE>
static void write(char (&field)[SIZE], const char* text)
{
    snprintf(field, SIZE, "%s", text);
}

template <int (*IS_OF_FAMILY)(uint32_t device), uint32_t VENDOR, const auto& ROWS>
static uint8_t lookUp(AdapterModelDesc* desc)
{
    if (!isComplete(*desc) || !IS_OF_FAMILY(desc->deviceId))
        return NOT_FOUND;
    const ModelTexts& texts =
        std::ranges::find_if(ROWS, [&](const ModelRow& row) { return fits(row, VENDOR, *desc); })->texts;
    write(desc->model, texts.model);
    write(desc->familyDesc, texts.familyDesc);
    write(desc->modelDesc, texts.modelDesc);
    write(desc->baseModel, texts.baseModel);
    return FOUND;
}

static constexpr auto GetMorvaneAdapterModelAndDesc = lookUp<isMorvaneBoard, MAKER, MORVANE>;
static constexpr auto GetBrondelAdapterModelAndDesc = lookUp<isBrondelBoard, CNA_PCI_VENDOR_ID, BRONDEL>;
static constexpr auto GetDrusselAdapterModelAndDesc = lookUp<isDrusselBoard, CNA_PCI_VENDOR_ID, DRUSSEL>;
static constexpr auto GetDirezovG6AdapterModelAndDesc = lookUp<isDirezovG6Board, MAKER, DIREZOV_G6>;
static constexpr auto GetDirezovAdapterModelAndDesc = lookUp<isDirezovBoard, MAKER, DIREZOV>;
static constexpr auto GetPellixAdapterModelAndDesc = lookUp<isPellixBoard, MAKER, PELLIX>;
static constexpr auto GetZevudePlusAdapterModelAndDesc = lookUp<isZevudePlusBoard, MAKER, ZEVUDE_PLUS>;
static constexpr auto GetZevudeAdapterModelAndDesc = lookUp<isZevudeBoard, MAKER, ZEVUDE>;

uint8_t GetAdapterModelAndDesc(AdapterModelDesc* desc)
{
    // In this order: a Direzov G6 is a Direzov too, and a Zevude Plus a Zevude.
    for (auto lookUpFamily :
         {GetMorvaneAdapterModelAndDesc, GetBrondelAdapterModelAndDesc, GetDrusselAdapterModelAndDesc,
          GetDirezovG6AdapterModelAndDesc, GetDirezovAdapterModelAndDesc, GetPellixAdapterModelAndDesc,
          GetZevudePlusAdapterModelAndDesc, GetZevudeAdapterModelAndDesc})
        if (lookUpFamily(desc) == FOUND)
            return FOUND;
    return NOT_FOUND;
}
