// run: simhost
#include <algorithm>

#include "MakerIds.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "simulation/testing/AdapterTest.h"

static constexpr uint32_t ANY_STATUS = 1;  // the status of a mailbox command that has failed

class FamiliesDetectionTest : public AdapterTest {
protected:
    // Lists the adapters again, because tests change their data, and then finds the family.
    static uint32_t findFamily(const sim::Port& port)
    {
        std::fill(std::begin(adapters), std::end(adapters), KdlAdapter{});
        InitDiagEnv(adapters);
        return GetAdapterFamily(port->board);
    }
};

constexpr uint16_t OTHER = 0x1234;  // a device id that no rule contains

TEST_F(FamiliesDetectionTest, FindsFamilyByChipAndDeviceId)
{
    struct Case {
        uint32_t chip;
        uint16_t device;
        uint32_t family;
        uint32_t twoPortFamily = family;  // the family if the adapter has two ports
    };
    constexpr Case CASES[] = {
        {0x4838, OTHER, 0xFB00},
        {0x2634, 0xFC50, 0xFC50},
        {0x2634, 0xE100, 0xE100},
        {0x2634, 0xE131, 0xE131},
        {0x2634, OTHER, 0xE100},
        {0x1ACC, OTHER, 0x1AE5},
        {0x1004, 0xF100, 0xF100},
        {0x1004, 0xF015, 0xF015},
        {0x1004, 0xF011, 0xF011},
        {0x1004, 0xF104, 0xF104},
        {0x1004, 0xF112, 0xF112},
        {0x1004, 0xF111, 0xF111},
        {0x1004, 0xF180, 0xF180},
        {0x1004, 0xFC40, 0xFC40},
        {0x1004, OTHER, 0xF100},
        {0x0577, 0xFE00, 0xFE00, 0xFE0D},
        {0x0577, 0xFC20, 0xFC20, 0xFC2D},
        {0x0577, 0xFE05, 0xFE05, 0xFED5},
        {0x0577, 0xF0E5, 0xF0E5},
        {0x0577, 0xF0E1, 0xF0E1},
        {0x0577, 0xFE11, 0xFE11},
        {0x0577, 0xFE12, 0xFE12},
        {0x0577, 0xFE04, 0xFE04},
        {0x0577, OTHER, 0xFE00},
        {0x0510, 0xF0F5, 0xF0F5},
        {0x0510, 0xF0F6, 0xF0F6},
        {0x0510, 0xF0F7, 0xF0F7},
        {0x0510, OTHER, 0xF0F5},
        {0x0364, 0xFD00, 0xFD00, 0xFD0D},
        {0x0364, 0xFC10, 0xFC10, 0xFC1D},
        {0x0364, 0xF0D5, 0xF0D5},
        {0x0364, 0xF0D1, 0xF0D1},
        {0x0364, 0xFD11, 0xFD11},
        {0x0364, 0xFD12, 0xFD12},
        {0x0364, OTHER, 0xFD00},
        {0x12, 0xF0A1, 0xF0A1},
        {0x12, 0xF0A5, 0xF0A5, 0xFDA5},
        {0x12, 0xFC00, 0xFC00},
        {0x12, OTHER, 0xFA00, 0xFA0D},
        {0x20, 0xF700, 0xF700},
        {0x20, OTHER, 0xF700},
        {0x21, OTHER, 0xF800},
        {0x25, OTHER, 0xF802},
        {0x26, 0xF095, 0xF295},
        {0x26, OTHER, 0xF902},
        {0x28, 0xF095, 0xF095},
        {0x28, OTHER, 0xF900},
        {0x38, 0xF098, 0xF098},
        {0x38, OTHER, 0xF980},
        {0x5555, 0x0704, 0x0704},
        {0x5555, 0x0214, 0x0214},
        {0x5555, 0x0714, 0x0714},
        {0x5555, 0x0724, 0x0724},
        {0x5555, 0xE200, 0xE200},
        {0x5555, 0xE260, 0xE260},
        {0x5555, 0xE300, 0xE300},
        {0x5555, 0xF400, 0xF400},
        {0, 0xF500, 0xF500},
        {0, 0xE208, 0},
        {0x5555, 0xF100, 0},
    };
    sim::Port& onePort = port(0xF100);
    sim::Port& twoPorts = port(0xFE00);
    for (const Case& row : CASES) {
        for (sim::Port* port : {&onePort, &twoPorts}) {
            (*port)->chipId = row.chip;
            (*port)->deviceId = row.device;
        }
        EXPECT_EQ(findFamily(onePort), row.family) << std::hex << row.chip << "/" << row.device;
        EXPECT_EQ(findFamily(twoPorts), row.twoPortFamily) << std::hex << row.chip << "/" << row.device;
    }
}

TEST_F(FamiliesDetectionTest, FindsChipIdInSecondPlace)
{
    const sim::Port& board = port(0xF100);
    board.changeSetting("chip-word", "3");
    EXPECT_EQ(findFamily(board), 0xF100u);
}

TEST_F(FamiliesDetectionTest, FindsSpecialModelsBySubsystemIds)
{
    struct Case {
        uint16_t device, subsystemVendor, subsystem;
        uint32_t family;
    };
    constexpr Case CASES[] = {
        {0xF100, RIZ_PCI_VENDOR_ID, 0xF13C, 0xF10B}, {0xF100, OEM_VENDOR_ZJ, 0x3252, 0xF10A},
        {0xF100, OEM_VENDOR_ZJ, 0x338F, 0x338F},     {0xE100, OEM_VENDOR_ZJ, 0x323A, 0xE10A},
        {0xE100, OEM_VENDOR_ZJ, 0x323C, 0xE10C},
    };
    for (const Case& row : CASES) {
        sim::Port& board = port(row.device);
        board->subsystemVendorId = row.subsystemVendor;
        board->subsystemId = row.subsystem;
        EXPECT_EQ(findFamily(board), row.family) << std::hex << row.subsystem;
    }
}

TEST_F(FamiliesDetectionTest, FindsVariantsByFlag)
{
    struct Case {
        uint32_t chip;
        uint16_t device;
        uint32_t family;
    };
    constexpr Case CASES[] = {
        {0x21, OTHER, 0xF185}, {0x25, OTHER, 0xF185}, {0x26, 0xF095, 0xF912},
        {0, 0xF085, 0xF185},   {0x28, OTHER, 0xF900},
    };
    sim::Port& board = port(0xF900);
    board->familyFlags |= KDL_BOARD_VARIANT;
    for (const Case& row : CASES) {
        board->chipId = row.chip;
        board->deviceId = row.device;
        EXPECT_EQ(findFamily(board), row.family) << std::hex << row.chip << "/" << row.device;
    }
}

TEST_F(FamiliesDetectionTest, FindsFamilyByMemorySize)
{
    sim::Port& board = port(0xF900);
    board->chipId = 0x38;  // the family of this chip depends on the size of the memory
    board.changeSetting("sram-size", "0x7FFFC");
    EXPECT_EQ(findFamily(board), 0xF98Du);
    sim::injectFault({.call = "IssueMbox",
                      .command = MBX_DUMP_MEMORY,
                      .times = 0,
                      .result = KDL_MAILBOX_FAILED,
                      .status = ANY_STATUS});
    EXPECT_EQ(findFamily(board), 0u) << "the size cannot be read, so the family is unknown";
}

TEST_F(FamiliesDetectionTest, FindsSomeFamiliesWithoutCommand)
{
    sim::Port& board = port(0xF900);
    board->deviceId = 0xF3AB;
    EXPECT_EQ(findFamily(board), 0xF300u);
    for (const uint16_t device : {0xF085, 0xE200, 0x0714, 0xF400}) {
        board->deviceId = device;
        EXPECT_EQ(findFamily(board), device);
    }
    EXPECT_EQ(sim::callCount(board->board), 0u);
}

TEST_F(FamiliesDetectionTest, FindsOnlySli4FamiliesIfCommandsFail)
{
    // The chip id cannot be read.
    sim::Port& direzov = port(0xE200);
    sim::Port& twoPorts = port(0xFE00);
    sim::injectFault({.command = MBX_READ_REV, .times = 0, .result = KDL_MAILBOX_FAILED, .status = ANY_STATUS});
    EXPECT_EQ(findFamily(direzov), 0xE200u);
    EXPECT_EQ(ReadJedecID(direzov->board), 0);
    EXPECT_EQ(findFamily(twoPorts), 0u);
    sim::removeAllFaults();

    // The family also depends on whether the adapter has several functions. This is read from the configuration space,
    // and the first attempt fails.
    sim::injectFault({.call = "KDL_ReadPciCfg", .result = KDL_FAILED});
    EXPECT_EQ(findFamily(twoPorts), 0u);
    EXPECT_EQ(findFamily(twoPorts), 0xFE0Du);
}

TEST_F(FamiliesDetectionTest, ReadsChipIdWithSecondFormOfCommand)
{
    sim::Port& board = port(0xF900);
    sim::injectFault({.board = board->board,
                      .command = MBX_READ_REV,
                      .times = 1,
                      .result = KDL_MAILBOX_FAILED,
                      .status = ANY_STATUS});
    EXPECT_EQ(findFamily(board), 0xF900u);
    EXPECT_EQ(sim::callCount(board->board, "", MBX_READ_REV), 2u);
}

TEST_F(FamiliesDetectionTest, ReturnsZeroForUnknownBoards)
{
    EXPECT_EQ(GetAdapterFamily(-1), 0u);
    EXPECT_EQ(GetAdapterFamily(200), 0u);
    EXPECT_EQ(GetAdapterFamily(256), 0u);
}
