#include "rmapi/adapters/boards/Families.h"

#include <algorithm>
#include <iterator>

#include "MakerIds.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"

namespace {
// The groups to which a family code or device id can belong.
enum Group : uint32_t {
    DRAXIL = 1 << 0,
    OSKELT = 1 << 1,
    KETTIR = 1 << 2,
    OMBREL = 1 << 3,
    CASKEL = 1 << 4,
    PELLIX = 1 << 5,
    SILVAR = 1 << 6,
    OTHER_CHIP = 1 << 7,  // a family without a name
    DRUSSEL_FCOE = 1 << 8,
    DRUSSEL_ISCSI = 1 << 9,
    DRUSSEL_NIC = 1 << 10,
    DRUSSEL_PHASE_1 = 1 << 11,  // the first series of Drussel adapters
    BRONDEL_FCOE = 1 << 12,
    BRONDEL_ISCSI = 1 << 13,
    BRONDEL_NIC = 1 << 14,
    MORVANE_FCOE = 1 << 15,
    MORVANE_ISCSI = 1 << 16,
    MORVANE_NIC = 1 << 17,
    DIREZOV_FCOE = 1 << 18,
    DIREZOV_ISCSI = 1 << 19,
    DIREZOV_NIC = 1 << 20,
    DIREZOV_G5 = 1 << 21,
    DIREZOV_G6 = 1 << 22,
    ZEVUDE = 1 << 23,
    ZEVUDE_PLUS = 1 << 24,

    DRUSSEL = DRUSSEL_FCOE | DRUSSEL_ISCSI | DRUSSEL_NIC,
    BRONDEL = BRONDEL_FCOE | BRONDEL_ISCSI | BRONDEL_NIC,
    MORVANE = MORVANE_FCOE | MORVANE_ISCSI | MORVANE_NIC,
    BANDCORE_FCOE = DRUSSEL_FCOE | BRONDEL_FCOE | MORVANE_FCOE,
    BANDCORE_ISCSI = DRUSSEL_ISCSI | BRONDEL_ISCSI | MORVANE_ISCSI,
    BANDCORE_NIC = DRUSSEL_NIC | BRONDEL_NIC | MORVANE_NIC,
    DIREZOV_CNA = DIREZOV_FCOE | DIREZOV_NIC,
    DIREZOV_FC = DIREZOV_G5 | DIREZOV_G6,
    WITH_EXPANSION_ROM = OSKELT | KETTIR | OMBREL | CASKEL | PELLIX | SILVAR | OTHER_CHIP,
};

struct Family {
    uint32_t code;
    uint32_t groups;
};
}  // namespace

// clang-format off
static constexpr Family FAMILIES[] = {
    {0x1AE5, DRAXIL}, {0xF085, DRAXIL}, {0xF095, DRAXIL}, {0xF185, DRAXIL}, {0xF295, DRAXIL},
    {0xF300, DRAXIL}, {0xF700, DRAXIL}, {0xF800, DRAXIL}, {0xF802, DRAXIL}, {0xF900, DRAXIL},
    {0xF902, DRAXIL}, {0xF912, DRAXIL},

    {0xF098, OSKELT}, {0xF980, OSKELT}, {0xF98D, OSKELT},

    {0xF0A1, KETTIR}, {0xF0A5, KETTIR}, {0xFA00, KETTIR}, {0xFA0D, KETTIR}, {0xFC00, KETTIR},
    {0xFDA5, KETTIR},

    {0xF0D1, OMBREL}, {0xF0D5, OMBREL}, {0xFC10, OMBREL}, {0xFC1D, OMBREL}, {0xFD00, OMBREL},
    {0xFD0D, OMBREL}, {0xFD11, OMBREL}, {0xFD12, OMBREL},

    {0xF0E1, CASKEL}, {0xF0E5, CASKEL}, {0xF0F5, CASKEL}, {0xF0F6, CASKEL}, {0xF0F7, CASKEL},
    {0xFC20, CASKEL}, {0xFC2D, CASKEL}, {0xFE00, CASKEL}, {0xFE04, CASKEL}, {0xFE05, CASKEL},
    {0xFE0D, CASKEL}, {0xFE11, CASKEL}, {0xFE12, CASKEL}, {0xFED5, CASKEL},

    {0x338F, PELLIX}, {0xF011, PELLIX}, {0xF015, PELLIX}, {0xF100, PELLIX}, {0xF104, PELLIX},
    {0xF10A, PELLIX}, {0xF10B, PELLIX}, {0xF111, PELLIX}, {0xF112, PELLIX}, {0xF180, PELLIX},
    {0xFC40, PELLIX},

    {0xE100, SILVAR}, {0xE10A, SILVAR}, {0xE10C, SILVAR}, {0xE131, SILVAR}, {0xFC50, SILVAR},

    {0xFB00, OTHER_CHIP},

    {0x0704, DRUSSEL_FCOE | DRUSSEL_PHASE_1},  {0x0214, DRUSSEL_FCOE},
    {0x0702, DRUSSEL_ISCSI | DRUSSEL_PHASE_1}, {0x0212, DRUSSEL_ISCSI},
    {0x0700, DRUSSEL_NIC | DRUSSEL_PHASE_1},   {0x0211, DRUSSEL_NIC},

    {0x0714, BRONDEL_FCOE},  {0x071C, BRONDEL_FCOE},
    {0x0712, BRONDEL_ISCSI}, {0x0713, BRONDEL_ISCSI}, {0x071A, BRONDEL_ISCSI}, {0x071B, BRONDEL_ISCSI},
    {0x0710, BRONDEL_NIC},   {0x0718, BRONDEL_NIC},

    {0x0724, MORVANE_FCOE},  {0x072C, MORVANE_FCOE},
    {0x0722, MORVANE_ISCSI}, {0x0723, MORVANE_ISCSI}, {0x072A, MORVANE_ISCSI}, {0x072B, MORVANE_ISCSI},
    {0x0720, MORVANE_NIC},   {0x0728, MORVANE_NIC},

    {0xE260, DIREZOV_FCOE},  {0xE268, DIREZOV_FCOE},
    {0xE240, DIREZOV_ISCSI}, {0xE248, DIREZOV_ISCSI},
    {0xE220, DIREZOV_NIC},   {0xE228, DIREZOV_NIC},
    {0xE200, DIREZOV_G5},    {0xE208, DIREZOV_G5},
    {0xE300, DIREZOV_G6},

    {0xF400, ZEVUDE},        {0xF500, ZEVUDE | ZEVUDE_PLUS},
};
// clang-format on

static const Family* findFamily(uint32_t code)
{
    for (const Family& family : FAMILIES)
        if (family.code == code)
            return &family;
    return nullptr;
}

static int isFamilyInGroup(uint32_t groups, uint32_t code)
{
    const Family* family = findFamily(code);
    return family && (family->groups & groups);
}

// clang-format off
int isDraxilBoard(uint32_t family)        { return isFamilyInGroup(DRAXIL, family); }
int isOskeltBoard(uint32_t family)        { return isFamilyInGroup(OSKELT, family); }
int isKettirBoard(uint32_t family)        { return isFamilyInGroup(KETTIR, family); }
int isOmbrelBoard(uint32_t family)        { return isFamilyInGroup(OMBREL, family); }
int isCaskelBoard(uint32_t family)        { return isFamilyInGroup(CASKEL, family); }
int isPellixBoard(uint32_t family)        { return isFamilyInGroup(PELLIX, family); }
int isSilvarBoard(uint32_t family)        { return isFamilyInGroup(SILVAR, family); }
int isDrusselFCoEBoard(uint32_t family)   { return isFamilyInGroup(DRUSSEL_FCOE, family); }
int isDrusseliSCSIBoard(uint32_t family)  { return isFamilyInGroup(DRUSSEL_ISCSI, family); }
int isDrusselNICBoard(uint32_t family)    { return isFamilyInGroup(DRUSSEL_NIC, family); }
int isDrusselBoard(uint32_t family)       { return isFamilyInGroup(DRUSSEL, family); }
int isDrusselBoardPhase1(uint32_t family) { return isFamilyInGroup(DRUSSEL_PHASE_1, family); }  // first series
int isBrondelFCoEBoard(uint32_t family)   { return isFamilyInGroup(BRONDEL_FCOE, family); }
int isBrondeliSCSIBoard(uint32_t family)  { return isFamilyInGroup(BRONDEL_ISCSI, family); }
int isBrondelNICBoard(uint32_t family)    { return isFamilyInGroup(BRONDEL_NIC, family); }
int isBrondelBoard(uint32_t family)       { return isFamilyInGroup(BRONDEL, family); }
int isMorvaneFCoEBoard(uint32_t family)   { return isFamilyInGroup(MORVANE_FCOE, family); }
int isMorvaneiSCSIBoard(uint32_t family)  { return isFamilyInGroup(MORVANE_ISCSI, family); }
int isMorvaneNICBoard(uint32_t family)    { return isFamilyInGroup(MORVANE_NIC, family); }
int isMorvaneBoard(uint32_t family)       { return isFamilyInGroup(MORVANE, family); }
int isBandcoreFCoEBoard(uint32_t family)  { return isFamilyInGroup(BANDCORE_FCOE, family); }
int isBandcoreiSCSIBoard(uint32_t family) { return isFamilyInGroup(BANDCORE_ISCSI, family); }
int isBandcoreNICBoard(uint32_t family)   { return isFamilyInGroup(BANDCORE_NIC, family); }
int isBandcoreBoard(uint32_t family)      { return isFamilyInGroup(DRUSSEL | BRONDEL | MORVANE, family); }
int isDirezovFCoEBoard(uint32_t family)   { return isFamilyInGroup(DIREZOV_FCOE, family); }
int isDirezoviSCSIBoard(uint32_t family)  { return isFamilyInGroup(DIREZOV_ISCSI, family); }
int isDirezovNICBoard(uint32_t family)    { return isFamilyInGroup(DIREZOV_NIC, family); }
int isDirezovCNABoard(uint32_t family)    { return isFamilyInGroup(DIREZOV_CNA, family); }
int isDirezovG5Board(uint32_t family)     { return isFamilyInGroup(DIREZOV_G5, family); }
int isDirezovG6Board(uint32_t family)     { return isFamilyInGroup(DIREZOV_G6, family); }
int isDirezovFCBoard(uint32_t family)     { return isFamilyInGroup(DIREZOV_FC, family); }
int isDirezovBoard(uint32_t family)       { return isFamilyInGroup(DIREZOV_FC | DIREZOV_CNA, family); }
int isZevudePlusBoard(uint32_t family)    { return isFamilyInGroup(ZEVUDE_PLUS, family); }
int isZevudeBoard(uint32_t family)        { return isFamilyInGroup(ZEVUDE, family); }
int isZevudeFCBladeBoard(uint32_t)        { return 0; }  // no blades of this family are known
// clang-format on

// Unlike the functions above, this function returns 0 for yes.
int HasExpansionRom(uint32_t family)
{
    return isFamilyInGroup(WITH_EXPANSION_ROM, family) ? HAS_EXPANSION_ROM : HAS_NO_EXPANSION_ROM;
}

uint32_t getSliLevelOfDevice(uint16_t device)
{
    constexpr uint32_t SLI_3 = 3;
    // The device id of an SLI-4 adapter is also the code of its family.
    return isFamilyInGroup(DIREZOV_FC | DIREZOV_FCOE | ZEVUDE | BANDCORE_FCOE, device) ? KDL_SLI_4 : SLI_3;
}

// "Tamrel" is the name of all Fibre Channel adapters that have an additional FCoE chip.
int isTamrelBoard(uint32_t family)
{
    static constexpr uint32_t WITH_FCOE_CHIP[] = FCOE_CHIP_FAMILIES;
    return std::ranges::count(WITH_FCOE_CHIP, family) != 0;
}

// ---- Checks by all PCI ids

namespace {
// Special models, which differ from other adapters only in their subsystem ids.
enum Variant : uint32_t {
    PELLIX_BLADE = 1 << 0,
    GASTREL_BLADE = 1 << 1,
    QUOSTIN = 1 << 2,
    QUENOR = 1 << 3,
    DIREZOV_8GB_BLADE = 1 << 4,
    DIREZOV_16GB_BLADE = 1 << 5,
    DIREZOV_32GB_BLADE = 1 << 6,
    DIREZOV_FCOE_BLADE = 1 << 7,
    DIREZOV_NIC_BLADE = 1 << 8,
    DIREZOV_FC_NIC = 1 << 9,
    BEACONABLE_BLADE = 1 << 10,
    KETTIR_BLADE = 1 << 11,
    OMBREL_BLADE = 1 << 12,
    CASKEL_BLADE = 1 << 13,
    DUAL_DUAL_CHANNEL_PELLIX = 1 << 14,  // two chips with two ports each
    DUAL_DUAL_CHANNEL_CASKEL = 1 << 15,
    BANDCORE_COPPER_PHY = 1 << 16,
    DRUSSEL_ZJ_AV = 1 << 17,
    SILVAR_A = 1 << 18,
    SILVAR_C = 1 << 19,

    DIREZOV_FC_BLADE = DIREZOV_8GB_BLADE | DIREZOV_16GB_BLADE | DIREZOV_32GB_BLADE,
    DIREZOV_CNA_BLADE = DIREZOV_FCOE_BLADE | DIREZOV_NIC_BLADE,
};

// A row of the table VARIANTS: the PCI ids by which a special model is recognized. The same model can have several
// rows.
struct VariantIds {
    Variant variant;
    int (*isDevice)(uint32_t device);
    uint16_t subsystemVendor;
    uint16_t subsystems[16];
};
}  // namespace

template <uint32_t... DEVICES>
static int isOneOf(uint32_t device)
{
    return ((device == DEVICES) || ...);
}

// For the rows of VARIANTS in which only the subsystem ids matter.
static int matchesEveryDevice(uint32_t)
{
    return 1;
}

static constexpr uint16_t MAKER = RIZ_PCI_VENDOR_ID;
static constexpr uint16_t ANY_VENDOR = 0;

// clang-format off
static constexpr VariantIds VARIANTS[] = {
    {PELLIX_BLADE, isOneOf<0xF100>, MAKER, {0xF124, 0xF125, 0xF126, 0xF127, 0xF12A, 0xF12B, 0xF12C, 0xF130, 0xF131,
                                       0xF134, 0xF135, 0xF136, 0xF137, 0xF13A, 0xF13B, 0xF13C}},
    {PELLIX_BLADE, isOneOf<0xF100>, OEM_VENDOR_ZJ, {0x1719}},
    {PELLIX_BLADE, isOneOf<0xF100>, OEM_VENDOR_3, {0x113C}},
    {PELLIX_BLADE, isOneOf<0xF100>, OEM_VENDOR_4, {0x3053}},
    {GASTREL_BLADE, isOneOf<0xF100>, OEM_VENDOR_ZJ, {0x338F}},
    {QUOSTIN, isOneOf<0xF100>, OEM_VENDOR_ZJ, {0x3252}},
    {QUENOR, isOneOf<0xF180>, MAKER, {0xF180}},
    {DIREZOV_8GB_BLADE, isDirezovFCBoard, MAKER, {0xE211, 0xE214, 0xE216, 0xE264, 0xE294}},
    {DIREZOV_8GB_BLADE, isDirezovFCBoard, OEM_VENDOR_5, {0x1055}},
    {DIREZOV_16GB_BLADE, isDirezovFCBoard, MAKER, {0xE202, 0xE209, 0xE20B, 0xE20C, 0xE218, 0xE275,
                                                   0xE276, 0xE277, 0xE282, 0xE287, 0xE293}},
    {DIREZOV_16GB_BLADE, isDirezovFCBoard, OEM_VENDOR_ZJ, {0x8001}},
    {DIREZOV_16GB_BLADE, isDirezovFCBoard, OEM_VENDOR_3, {0x1208}},
    {DIREZOV_16GB_BLADE, isDirezovFCBoard, OEM_VENDOR_4, {0x307E}},
    {DIREZOV_16GB_BLADE, isDirezovFCBoard, OEM_VENDOR_5, {0x1054}},
    {DIREZOV_32GB_BLADE, isDirezovG6Board, MAKER, {0xE374, 0xE375, 0xE3F0}},
    {DIREZOV_FCOE_BLADE, isDirezovFCoEBoard, MAKER, {0xE20C, 0xE263, 0xE264, 0xE266, 0xE272,
                                                     0xE274, 0xE275, 0xE276, 0xE277}},
    {DIREZOV_FCOE_BLADE, isDirezovFCoEBoard, OEM_VENDOR_2, {0x0434, 0x0452, 0x04BB}},
    {DIREZOV_NIC_BLADE, isDirezovNICBoard, MAKER, {0xE20C, 0xE221, 0xE223, 0xE263, 0xE264, 0xE266,
                                                   0xE272, 0xE274, 0xE275, 0xE276, 0xE277}},
    {DIREZOV_NIC_BLADE, isDirezovNICBoard, OEM_VENDOR_2, {0x0433, 0x0451, 0x04BA}},
    {DIREZOV_FC_NIC, isDirezovFCBoard, MAKER, {0xE264}},
    {BEACONABLE_BLADE, isOneOf<0xF100>, MAKER, {0xF134, 0xF135, 0xF136}},
    {BEACONABLE_BLADE, isOneOf<0xE200>, MAKER, {0xE20B, 0xE21C, 0xE264}},
    {KETTIR_BLADE, matchesEveryDevice, OEM_VENDOR_ZJ, {0x1702}},
    {OMBREL_BLADE, matchesEveryDevice, MAKER, {0xFD22, 0xFD23, 0xFD24}},
    {CASKEL_BLADE, matchesEveryDevice, MAKER, {0xFE22, 0xFE24, 0xFE25, 0xFE26}},
    {CASKEL_BLADE, matchesEveryDevice, OEM_VENDOR_3, {0x10F4}},
    {CASKEL_BLADE, matchesEveryDevice, OEM_VENDOR_ZJ, {0x1708}},
    {DUAL_DUAL_CHANNEL_PELLIX, isOneOf<0xF100>, MAKER, {0xF121}},
    {DUAL_DUAL_CHANNEL_PELLIX, isOneOf<0xF100>, OEM_VENDOR_2, {0x0401}},
    {DUAL_DUAL_CHANNEL_CASKEL, isOneOf<0xFE00>, ANY_VENDOR, {0xFE27}},
    {DUAL_DUAL_CHANNEL_CASKEL, isOneOf<0xFE14>, ANY_VENDOR, {0xFE14}},
    {BANDCORE_COPPER_PHY, isBrondelBoard, ANY_VENDOR, {0xE701, 0xE703, 0xE723, 0xE727, 0xE741, 0xE743}},
    {DRUSSEL_ZJ_AV, isDrusselBoard, OEM_VENDOR_ZJ, {0x1747, 0x1749, 0x174B}},
    {SILVAR_A, isOneOf<0xE100>, OEM_VENDOR_ZJ, {0x323A}},
    {SILVAR_C, isOneOf<0xE100>, OEM_VENDOR_ZJ, {0x323C}},
};
// clang-format on

static bool containsSubsystem(const VariantIds& ids, uint16_t subsystem, uint16_t subsystemVendor)
{
    if (ids.subsystemVendor != ANY_VENDOR && ids.subsystemVendor != subsystemVendor)
        return false;
    // Zero is not an id: it fills the unused places of the list.
    return subsystem && std::ranges::find(ids.subsystems, subsystem) != std::end(ids.subsystems);
}

// Returns 1 if these PCI ids belong to one of the special models in `models`, a combination of Variant flags.
static int arePciIdsOfModel(uint32_t models, uint16_t device, uint16_t subsystem, uint16_t subsystemVendor)
{
    for (const VariantIds& ids : VARIANTS)
        if ((ids.variant & models) && ids.isDevice(device) && containsSubsystem(ids, subsystem, subsystemVendor))
            return 1;
    return 0;
}

int isPellixBladeBoard(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(PELLIX_BLADE, device, subsystem, subsystemVendor);
}

int isDirezovFCBladeBoard(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(DIREZOV_FC_BLADE, device, subsystem, subsystemVendor);
}

int isDirezov8GbFCBladeBoard(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(DIREZOV_8GB_BLADE, device, subsystem, subsystemVendor);
}

int isDirezov16GbFCBladeBoard(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(DIREZOV_16GB_BLADE, device, subsystem, subsystemVendor);
}

int isDirezov32GbFCBladeBoard(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(DIREZOV_32GB_BLADE, device, subsystem, subsystemVendor);
}

int isDirezovFCoEBladeBoard(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(DIREZOV_FCOE_BLADE, device, subsystem, subsystemVendor);
}

int isDirezovNICBladeBoard(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(DIREZOV_NIC_BLADE, device, subsystem, subsystemVendor);
}

int isDirezovCNABladeBoard(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(DIREZOV_CNA_BLADE, device, subsystem, subsystemVendor);
}

int isBeaconableBladeBoard(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(BEACONABLE_BLADE, device, subsystem, subsystemVendor);
}

int isPellixGastrelBladeBoard(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(GASTREL_BLADE, device, subsystem, subsystemVendor);
}

int isKettirBladeBoard(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(KETTIR_BLADE, device, subsystem, subsystemVendor);
}

int isOmbrelBladeBoard(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(OMBREL_BLADE, device, subsystem, subsystemVendor);
}

int isCaskelBladeBoard(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(CASKEL_BLADE, device, subsystem, subsystemVendor);
}

// Recognizes adapters with two chips, each of which has two ports.
int isDualDualChannelPellix(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(DUAL_DUAL_CHANNEL_PELLIX, device, subsystem, subsystemVendor);
}

// Recognizes adapters with two chips, each of which has two ports.
int isDualDualChannelCaskel(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(DUAL_DUAL_CHANNEL_CASKEL, device, subsystem, subsystemVendor);
}

// Recognizes the Drussel models that the server manufacturer OEM_VENDOR_ZJ sells.
int isDrusselZJxAVBoard(uint16_t device, uint16_t, uint16_t subsystem, uint16_t subsystemVendor)
{
    return arePciIdsOfModel(DRUSSEL_ZJ_AV, device, subsystem, subsystemVendor);
}

int isDirezovFCNICBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor)
{
    return vendor == MAKER && arePciIdsOfModel(DIREZOV_FC_NIC, device, subsystem, subsystemVendor);
}

int isBandcoreCopperPhyBoard(uint16_t device, uint16_t subsystem)
{
    return arePciIdsOfModel(BANDCORE_COPPER_PHY, device, subsystem, ANY_VENDOR);
}

// ---- Checks by board number

static int matchesDeviceId(int board, int (*isDevice)(uint32_t device))
{
    // The driver library lists the device ids of FC and FCoE ports, so no command to the adapter is needed.
    if (isFCorFCoEAdapterByBoardNum(board))
        return isDevice(getBoardPciInfo(board).device);
    PciIds ids;
    return getOrReadPciIds(board, ids) && isDevice(ids.device);
}

static int arePciIdsOfModel(uint32_t models, const PciIds& ids)
{
    return arePciIdsOfModel(models, ids.device, ids.subsystem, ids.subsystemVendor);
}

// Returns 1 if the adapter is one of the special models in `models`, a combination of Variant flags.
static int isBoardOfModel(int board, uint32_t models)
{
    PciIds ids;
    return getOrReadPciIds(board, ids) && arePciIdsOfModel(models, ids);
}

// clang-format off
int isPellixBlade(int board)              { return isBoardOfModel(board, PELLIX_BLADE); }
int isDirezovFCBlade(int board)           { return isBoardOfModel(board, DIREZOV_FC_BLADE); }
int isBeaconableBlade(int board)          { return isBoardOfModel(board, BEACONABLE_BLADE); }
int isGastrelBlade(int board)             { return isBoardOfModel(board, GASTREL_BLADE); }
int isQuostin(int board)                  { return isBoardOfModel(board, QUOSTIN); }
int isQuenor(int board)                   { return isBoardOfModel(board, QUENOR); }
int IsTamrel(int board)                   { return matchesDeviceId(board, isTamrelBoard); }
int IsPellixEnterprise(int board)         { return matchesDeviceId(board, isOneOf<0xF100, 0xFC40>); }
int isDrussel(int board)                  { return matchesDeviceId(board, isDrusselBoard); }
int isBrondel(int board)                  { return matchesDeviceId(board, isBrondelBoard); }
int isMorvane(int board)                  { return matchesDeviceId(board, isMorvaneBoard); }
int isDirezovG6(int board)                { return matchesDeviceId(board, isDirezovG6Board); }
int isDirezovFC(int board)                { return matchesDeviceId(board, isDirezovFCBoard); }
int isDirezov(int board)                  { return matchesDeviceId(board, isDirezovBoard); }
int isZevude(int board)                   { return matchesDeviceId(board, isZevudeBoard); }
int isZevudePlus(int board)               { return matchesDeviceId(board, isZevudePlusBoard); }
int isDirezovCnaUsingBoardNum(int board)  { return matchesDeviceId(board, isDirezovCNABoard); }
int isDirezovFCoEUsingBoardNum(int board) { return matchesDeviceId(board, isDirezovFCoEBoard); }
// clang-format on

bool isQuostin(const PciIds& ids)
{
    return arePciIdsOfModel(QUOSTIN, ids);
}

bool isQuenor(const PciIds& ids)
{
    return arePciIdsOfModel(QUENOR, ids);
}

uint32_t findSilvarFamily(const PciIds& ids)
{
    if (!isOneOf<0xE100, 0xE131, 0xFC50>(ids.device))
        return 0;
    constexpr uint32_t SILVAR_A_FAMILY = 0xE10A, SILVAR_C_FAMILY = 0xE10C;
    if (arePciIdsOfModel(SILVAR_A, ids))
        return SILVAR_A_FAMILY;
    return arePciIdsOfModel(SILVAR_C, ids) ? SILVAR_C_FAMILY : ids.device;
}

// Returns 1 if this is a Silvar adapter. Then also stores its family code, because there are several codes for Silvar.
int IsSilvar(int board, uint32_t* family)
{
    PciIds ids;
    if (!family || !getOrReadPciIds(board, ids))
        return 0;
    const uint32_t silvarFamily = findSilvarFamily(ids);
    if (!silvarFamily)
        return 0;
    *family = silvarFamily;
    return 1;
}

// The driver library uses the numbers 0 to 255 for FC and FCoE ports. NIC and iSCSI functions have larger numbers.
int isFCorFCoEAdapterByBoardNum(int board)
{
    return board >= 0 && board < MAX_BOARDS;
}

// In spite of its name, this function returns 1 for many converged adapters, and not only for the family Drussel; see
// Families.h.
int IsDrusselUsingBoardNum(int board)
{
    // RizGetCNAHbaName() succeeds only for PCI functions in the list of converged adapters. For all other ports, the
    // device id says whether the adapter is converged.
    HBA_NAME function;
    if (RizGetCNAHbaName(board, &function) == RM_STATUS_OK)
        return IsDrusselUsingHbaName(function);
    return isDrussel(board) || isBrondel(board) || isMorvane(board);
}

// In spite of its name, returns 1 for the ports of all converged adapters, and not only for the family Drussel.
int IsDrusselUsingHbaName(HBA_NAME port)
{
    return hasFeature(port, FEATURE_CNA);
}
