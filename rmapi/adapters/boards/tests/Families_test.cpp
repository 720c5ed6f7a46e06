// The tables below list all family codes and PCI ids for which a function such as isPellixBoard() must return true.
#include "rmapi/adapters/boards/Families.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <set>
#include <string_view>
#include <vector>

#include "MakerIds.h"
#include "simulation/testing/AdapterKinds.h"

using testing::UnorderedElementsAreArray;

namespace {

using Codes = std::vector<uint32_t>;

// Returns all codes for which a function such as isPellixBoard() returns true. Its argument is a family code or a
// device id.
Codes findAcceptedCodes(int (*predicate)(uint32_t code))
{
    constexpr uint32_t END = 0x20000;  // the codes have 16 bits; the test also includes larger numbers
    Codes codes;
    for (uint32_t code = 0; code < END; ++code)
        if (predicate(code))
            codes.push_back(code);
    return codes;
}

// HasExpansionRom() returns 0 for "yes". This function returns 1, like the other functions in the table.
int hasRom(uint32_t family)
{
    return HasExpansionRom(family) == 0;
}

// A family code is the device id of one adapter that stands for the family.
struct FamilyCase {
    const char* name;
    int (*predicate)(uint32_t family);
    Codes codes;
};

const FamilyCase FAMILY_CASES[] = {
    {"isDraxilBoard",
     isDraxilBoard,
     {0x1AE5, 0xF085, 0xF095, 0xF185, 0xF295, 0xF300, 0xF700, 0xF800, 0xF802, 0xF900, 0xF902, 0xF912}},
    {"isOskeltBoard", isOskeltBoard, {0xF098, 0xF980, 0xF98D}},
    {"isKettirBoard", isKettirBoard, {0xF0A1, 0xF0A5, 0xFA00, 0xFA0D, 0xFC00, 0xFDA5}},
    {"isOmbrelBoard", isOmbrelBoard, {0xF0D1, 0xF0D5, 0xFC10, 0xFC1D, 0xFD00, 0xFD0D, 0xFD11, 0xFD12}},
    {"isCaskelBoard",
     isCaskelBoard,
     {0xF0E1, 0xF0E5, 0xF0F5, 0xF0F6, 0xF0F7, 0xFC20, 0xFC2D, 0xFE00, 0xFE04, 0xFE05, 0xFE0D, 0xFE11, 0xFE12, 0xFED5}},
    {"isPellixBoard",
     isPellixBoard,
     {0x338F, 0xF011, 0xF015, 0xF100, 0xF104, 0xF10A, 0xF10B, 0xF111, 0xF112, 0xF180, 0xFC40}},
    {"isSilvarBoard", isSilvarBoard, {0xE100, 0xE10A, 0xE10C, 0xE131, 0xFC50}},
    {"isDrusselFCoEBoard", isDrusselFCoEBoard, {0x0214, 0x0704}},
    {"isDrusseliSCSIBoard", isDrusseliSCSIBoard, {0x0212, 0x0702}},
    {"isDrusselNICBoard", isDrusselNICBoard, {0x0211, 0x0700}},
    {"isDrusselBoard", isDrusselBoard, {0x0214, 0x0704, 0x0212, 0x0702, 0x0211, 0x0700}},
    {"isDrusselBoardPhase1", isDrusselBoardPhase1, {0x0700, 0x0702, 0x0704}},
    {"isBrondelFCoEBoard", isBrondelFCoEBoard, {0x0714, 0x071C}},
    {"isBrondeliSCSIBoard", isBrondeliSCSIBoard, {0x0712, 0x0713, 0x071A, 0x071B}},
    {"isBrondelNICBoard", isBrondelNICBoard, {0x0710, 0x0718}},
    {"isBrondelBoard", isBrondelBoard, {0x0714, 0x071C, 0x0712, 0x0713, 0x071A, 0x071B, 0x0710, 0x0718}},
    {"isMorvaneFCoEBoard", isMorvaneFCoEBoard, {0x0724, 0x072C}},
    {"isMorvaneiSCSIBoard", isMorvaneiSCSIBoard, {0x0722, 0x0723, 0x072A, 0x072B}},
    {"isMorvaneNICBoard", isMorvaneNICBoard, {0x0720, 0x0728}},
    {"isMorvaneBoard", isMorvaneBoard, {0x0724, 0x072C, 0x0722, 0x0723, 0x072A, 0x072B, 0x0720, 0x0728}},
    {"isBandcoreFCoEBoard", isBandcoreFCoEBoard, {0x0214, 0x0704, 0x0714, 0x071C, 0x0724, 0x072C}},
    {"isBandcoreiSCSIBoard",
     isBandcoreiSCSIBoard,
     {0x0212, 0x0702, 0x0712, 0x0713, 0x071A, 0x071B, 0x0722, 0x0723, 0x072A, 0x072B}},
    {"isBandcoreNICBoard", isBandcoreNICBoard, {0x0211, 0x0700, 0x0710, 0x0718, 0x0720, 0x0728}},
    {"isBandcoreBoard", isBandcoreBoard, {0x0214, 0x0704, 0x0212, 0x0702, 0x0211, 0x0700, 0x0714, 0x071C,
                                          0x0712, 0x0713, 0x071A, 0x071B, 0x0710, 0x0718, 0x0724, 0x072C,
                                          0x0722, 0x0723, 0x072A, 0x072B, 0x0720, 0x0728}},
    {"isDirezovFCoEBoard", isDirezovFCoEBoard, {0xE260, 0xE268}},
    {"isDirezoviSCSIBoard", isDirezoviSCSIBoard, {0xE240, 0xE248}},
    {"isDirezovNICBoard", isDirezovNICBoard, {0xE220, 0xE228}},
    {"isDirezovCNABoard", isDirezovCNABoard, {0xE260, 0xE268, 0xE220, 0xE228}},
    {"isDirezovG5Board", isDirezovG5Board, {0xE200, 0xE208}},
    {"isDirezovG6Board", isDirezovG6Board, {0xE300}},
    {"isDirezovFCBoard", isDirezovFCBoard, {0xE200, 0xE208, 0xE300}},
    {"isDirezovBoard", isDirezovBoard, {0xE200, 0xE208, 0xE300, 0xE260, 0xE268, 0xE220, 0xE228}},
    {"isZevudePlusBoard", isZevudePlusBoard, {0xF500}},
    {"isZevudeBoard", isZevudeBoard, {0xF400, 0xF500}},
    {"isZevudeFCBladeBoard", isZevudeFCBladeBoard, {}},
    {"HasExpansionRom", hasRom, {0x338F, 0xE100, 0xE10A, 0xE10C, 0xE131, 0xF011, 0xF015, 0xF098, 0xF0A1, 0xF0A5,
                                 0xF0D1, 0xF0D5, 0xF0E1, 0xF0E5, 0xF0F5, 0xF0F6, 0xF0F7, 0xF100, 0xF104, 0xF10A,
                                 0xF10B, 0xF111, 0xF112, 0xF180, 0xF980, 0xF98D, 0xFA00, 0xFA0D, 0xFB00, 0xFC00,
                                 0xFC10, 0xFC1D, 0xFC20, 0xFC2D, 0xFC40, 0xFC50, 0xFD00, 0xFD0D, 0xFD11, 0xFD12,
                                 0xFDA5, 0xFE00, 0xFE04, 0xFE05, 0xFE0D, 0xFE11, 0xFE12, 0xFED5}},
};

// ---- Checks by all PCI ids

constexpr uint16_t MAKER = RIZ_PCI_VENDOR_ID;
constexpr uint16_t ANY_VENDOR = 0;

// Some functions recognize single models of a family, which only the subsystem ids distinguish.
struct SubsystemCase {
    const char* name;
    int (*predicate)(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
    std::vector<uint16_t> devices;  // empty if the function ignores the device id
    uint16_t subsystemVendor;
    std::vector<uint16_t> subsystems;
};

const SubsystemCase SUBSYSTEM_CASES[] = {
    {"isPellixBladeBoard",
     isPellixBladeBoard,
     {0xF100},
     MAKER,
     {0xF124, 0xF125, 0xF126, 0xF127, 0xF12A, 0xF12B, 0xF12C, 0xF130, 0xF131, 0xF134, 0xF135, 0xF136, 0xF137, 0xF13A,
      0xF13B, 0xF13C}},
    {"isPellixBladeBoard", isPellixBladeBoard, {0xF100}, OEM_VENDOR_ZJ, {0x1719}},
    {"isPellixBladeBoard", isPellixBladeBoard, {0xF100}, OEM_VENDOR_3, {0x113C}},
    {"isPellixBladeBoard", isPellixBladeBoard, {0xF100}, OEM_VENDOR_4, {0x3053}},
    {"isDirezov8GbFCBladeBoard",
     isDirezov8GbFCBladeBoard,
     {0xE200, 0xE208, 0xE300},
     MAKER,
     {0xE211, 0xE214, 0xE216, 0xE264, 0xE294}},
    {"isDirezov8GbFCBladeBoard", isDirezov8GbFCBladeBoard, {0xE200, 0xE208, 0xE300}, OEM_VENDOR_5, {0x1055}},
    {"isDirezov16GbFCBladeBoard",
     isDirezov16GbFCBladeBoard,
     {0xE200, 0xE208, 0xE300},
     MAKER,
     {0xE202, 0xE209, 0xE20B, 0xE20C, 0xE218, 0xE275, 0xE276, 0xE277, 0xE282, 0xE287, 0xE293}},
    {"isDirezov16GbFCBladeBoard", isDirezov16GbFCBladeBoard, {0xE200, 0xE208, 0xE300}, OEM_VENDOR_ZJ, {0x8001}},
    {"isDirezov16GbFCBladeBoard", isDirezov16GbFCBladeBoard, {0xE200, 0xE208, 0xE300}, OEM_VENDOR_3, {0x1208}},
    {"isDirezov16GbFCBladeBoard", isDirezov16GbFCBladeBoard, {0xE200, 0xE208, 0xE300}, OEM_VENDOR_4, {0x307E}},
    {"isDirezov16GbFCBladeBoard", isDirezov16GbFCBladeBoard, {0xE200, 0xE208, 0xE300}, OEM_VENDOR_5, {0x1054}},
    {"isDirezov32GbFCBladeBoard", isDirezov32GbFCBladeBoard, {0xE300}, MAKER, {0xE374, 0xE375, 0xE3F0}},
    {"isDirezovFCoEBladeBoard",
     isDirezovFCoEBladeBoard,
     {0xE260, 0xE268},
     MAKER,
     {0xE20C, 0xE263, 0xE264, 0xE266, 0xE272, 0xE274, 0xE275, 0xE276, 0xE277}},
    {"isDirezovFCoEBladeBoard", isDirezovFCoEBladeBoard, {0xE260, 0xE268}, OEM_VENDOR_2, {0x0434, 0x0452, 0x04BB}},
    {"isDirezovNICBladeBoard",
     isDirezovNICBladeBoard,
     {0xE220, 0xE228},
     MAKER,
     {0xE20C, 0xE221, 0xE223, 0xE263, 0xE264, 0xE266, 0xE272, 0xE274, 0xE275, 0xE276, 0xE277}},
    {"isDirezovNICBladeBoard", isDirezovNICBladeBoard, {0xE220, 0xE228}, OEM_VENDOR_2, {0x0433, 0x0451, 0x04BA}},
    {"isBeaconableBladeBoard", isBeaconableBladeBoard, {0xF100}, MAKER, {0xF134, 0xF135, 0xF136}},
    {"isBeaconableBladeBoard", isBeaconableBladeBoard, {0xE200}, MAKER, {0xE20B, 0xE21C, 0xE264}},
    {"isPellixGastrelBladeBoard", isPellixGastrelBladeBoard, {0xF100}, OEM_VENDOR_ZJ, {0x338F}},
    {"isKettirBladeBoard", isKettirBladeBoard, {}, OEM_VENDOR_ZJ, {0x1702}},
    {"isOmbrelBladeBoard", isOmbrelBladeBoard, {}, MAKER, {0xFD22, 0xFD23, 0xFD24}},
    {"isCaskelBladeBoard", isCaskelBladeBoard, {}, MAKER, {0xFE22, 0xFE24, 0xFE25, 0xFE26}},
    {"isCaskelBladeBoard", isCaskelBladeBoard, {}, OEM_VENDOR_3, {0x10F4}},
    {"isCaskelBladeBoard", isCaskelBladeBoard, {}, OEM_VENDOR_ZJ, {0x1708}},
    {"isDualDualChannelPellix", isDualDualChannelPellix, {0xF100}, MAKER, {0xF121}},
    {"isDualDualChannelPellix", isDualDualChannelPellix, {0xF100}, OEM_VENDOR_2, {0x0401}},
    {"isDualDualChannelCaskel", isDualDualChannelCaskel, {0xFE00}, ANY_VENDOR, {0xFE27}},
    {"isDualDualChannelCaskel", isDualDualChannelCaskel, {0xFE14}, ANY_VENDOR, {0xFE14}},
    {"isDrusselZJxAVBoard",
     isDrusselZJxAVBoard,
     {0x0214, 0x0704, 0x0212, 0x0702, 0x0211, 0x0700},
     OEM_VENDOR_ZJ,
     {0x1747, 0x1749, 0x174B}},
    {"isDirezovFCNICBoard", isDirezovFCNICBoard, {0xE200, 0xE208, 0xE300}, MAKER, {0xE264}},
};

// Returns true if a row of SUBSYSTEM_CASES has this name and contains these ids.
bool isInSubsystemCases(const char* name, uint16_t device, uint16_t subsystem, uint16_t subsystemVendor)
{
    return std::ranges::any_of(SUBSYSTEM_CASES, [&](const SubsystemCase& row) {
        return row.name == std::string_view(name) && (row.devices.empty() || std::ranges::count(row.devices, device)) &&
               (row.subsystemVendor == ANY_VENDOR || row.subsystemVendor == subsystemVendor) &&
               std::ranges::count(row.subsystems, subsystem);
    });
}

}  // namespace

TEST(Families, RecognizesEachFamilyByItsCodes)
{
    // Each row contains a function, and all family codes for which this function must return true. findAcceptedCodes()
    // calls the function with all possible codes.
    for (const FamilyCase& row : FAMILY_CASES) {
        SCOPED_TRACE(row.name);
        EXPECT_THAT(findAcceptedCodes(row.predicate), UnorderedElementsAreArray(row.codes));
    }
}

TEST(Families, RecognizesSpecialModelsBySubsystemIds)
{
    // SUBSYSTEM_CASES lists all ids that each function must accept. Collect the ids of all rows, and some unknown ids.
    constexpr uint16_t UNKNOWN = 0x1234;
    std::set<uint16_t> devices = {0}, vendors = {UNKNOWN}, subsystems = {0, UNKNOWN};
    for (const SubsystemCase& row : SUBSYSTEM_CASES) {
        devices.insert(row.devices.begin(), row.devices.end());
        vendors.insert(row.subsystemVendor);
        subsystems.insert(row.subsystems.begin(), row.subsystems.end());
    }

    // Call each function with all combinations of these ids. A function must accept only the combinations that the
    // table lists for this function. The vendor of the device is always MAKER.
    for (const uint16_t device : devices)
        for (const uint16_t vendor : vendors)
            for (const uint16_t subsystem : subsystems)
                for (const SubsystemCase& row : SUBSYSTEM_CASES)
                    ASSERT_EQ(row.predicate(device, MAKER, subsystem, vendor),
                              isInSubsystemCases(row.name, device, subsystem, vendor))
                        << row.name << std::hex << " device " << device << ", subsystem " << vendor << "/" << subsystem;
}

TEST(Families, RecognizesAllKindsOfBladesOfOneFamily)
{
    // The arguments are device, vendor, subsystem and subsystem vendor. Three blades with 8, 16 and 32 Gbit/s, and an
    // adapter whose subsystem id belongs to another device id.
    EXPECT_TRUE(isDirezovFCBladeBoard(0xE208, MAKER, 0xE211, MAKER));
    EXPECT_TRUE(isDirezovFCBladeBoard(0xE200, MAKER, 0x1208, OEM_VENDOR_3));
    EXPECT_TRUE(isDirezovFCBladeBoard(0xE300, MAKER, 0xE374, MAKER));
    EXPECT_FALSE(isDirezovFCBladeBoard(0xE200, MAKER, 0xE374, MAKER));

    // The FCoE port and the NIC of a converged blade, and a NIC with the subsystem id of an FCoE port.
    EXPECT_TRUE(isDirezovCNABladeBoard(0xE260, MAKER, 0x0434, OEM_VENDOR_2));
    EXPECT_TRUE(isDirezovCNABladeBoard(0xE220, MAKER, 0x0433, OEM_VENDOR_2));
    EXPECT_FALSE(isDirezovCNABladeBoard(0xE220, MAKER, 0x0434, OEM_VENDOR_2));
}

TEST(Families, RecognizesModelsByDeviceAndSubsystemIds)
{
    // The arguments are device, vendor, subsystem and subsystem vendor. Most functions ignore the vendor of the device.
    // isDirezovFCNICBoard() checks the vendor.
    constexpr uint16_t FC_NIC_SUBSYSTEM = 0xE264;
    EXPECT_TRUE(isDirezovFCNICBoard(DIREZOV_G5, MAKER, FC_NIC_SUBSYSTEM, MAKER));
    EXPECT_FALSE(isDirezovFCNICBoard(DIREZOV_G5, CNA_PCI_VENDOR_ID, FC_NIC_SUBSYSTEM, MAKER));

    // isBandcoreCopperPhyBoard() checks only the device and the subsystem. The device must belong to the family
    // Brondel.
    constexpr uint16_t BRONDEL_NIC = 0x0710, MORVANE_NIC = 0x0720;
    constexpr uint16_t COPPER_SUBSYSTEM = 0xE743, OTHER_SUBSYSTEM = 0xE742;
    EXPECT_TRUE(isBandcoreCopperPhyBoard(BRONDEL_NIC, COPPER_SUBSYSTEM));
    EXPECT_FALSE(isBandcoreCopperPhyBoard(BRONDEL_NIC, OTHER_SUBSYSTEM));
    EXPECT_FALSE(isBandcoreCopperPhyBoard(MORVANE_NIC, COPPER_SUBSYSTEM));
}

TEST(Families, FindsShortModelNameOfFamily)
{
    constexpr uint32_t LOCAL_ADAPTER = 0x80000000;  // a flag in the upper byte, which must be ignored
    char name[16] = "old";
    EXPECT_EQ(GetAdapterType(LOCAL_ADAPTER | PELLIX, name), RM_STATUS_OK);
    EXPECT_STREQ(name, "KZ8000");

    // Only the families of SLI-3 adapters have a short model name.
    EXPECT_EQ(GetAdapterType(DIREZOV_G5, name), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_STREQ(name, "");
}
