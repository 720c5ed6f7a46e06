// CTest runs this file on a simulated host.
#include <algorithm>

#include "MakerIds.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "simulation/testing/AdapterTest.h"

static constexpr uint32_t ANY_STATUS = 1;  // any mailbox status except for 0, which means success

// The family of an adapter is a code; see Families.h.
class FamiliesDetectionTest : public AdapterTest {
protected:
    // Returns the family of an adapter. The test may have changed the data of the adapter, so the function first reads
    // the list of adapters again.
    static uint32_t findFamily(const sim::Port& port)
    {
        std::fill(std::begin(adapters), std::end(adapters), KdlAdapter{});
        InitDiagEnv(adapters);
        return GetAdapterFamily(port->board);
    }
};

constexpr uint16_t OTHER = 0x1234;        // a device id without a family of its own
constexpr uint32_t OTHER_CHIP = 0x5555u;  // a chip that no SLI-3 adapter has

TEST_F(FamiliesDetectionTest, FindsFamilyByChipAndDeviceId)
{
    // The family depends on the chip and on the device id. Some families have another code for adapters with two ports.
    struct Case {
        uint32_t chip;
        uint16_t device;
        uint32_t family;
        uint32_t twoPortFamily = family;
    };
    constexpr Case CASES[] = {
        {0x4838, OTHER, 0xFB00},
        // Silvar
        {0x2634, 0xFC50, 0xFC50},
        {0x2634, 0xE100, 0xE100},
        {0x2634, 0xE131, 0xE131},
        {0x2634, OTHER, 0xE100},
        // Draxil
        {0x1ACC, OTHER, 0x1AE5},
        // Pellix
        {0x1004, 0xF100, 0xF100},
        {0x1004, 0xF015, 0xF015},
        {0x1004, 0xF011, 0xF011},
        {0x1004, 0xF104, 0xF104},
        {0x1004, 0xF112, 0xF112},
        {0x1004, 0xF111, 0xF111},
        {0x1004, 0xF180, 0xF180},
        {0x1004, 0xFC40, 0xFC40},
        {0x1004, OTHER, 0xF100},
        // Caskel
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
        // Ombrel
        {0x0364, 0xFD00, 0xFD00, 0xFD0D},
        {0x0364, 0xFC10, 0xFC10, 0xFC1D},
        {0x0364, 0xF0D5, 0xF0D5},
        {0x0364, 0xF0D1, 0xF0D1},
        {0x0364, 0xFD11, 0xFD11},
        {0x0364, 0xFD12, 0xFD12},
        {0x0364, OTHER, 0xFD00},
        // Kettir
        {0x12, 0xF0A1, 0xF0A1},
        {0x12, 0xF0A5, 0xF0A5, 0xFDA5},
        {0x12, 0xFC00, 0xFC00},
        {0x12, OTHER, 0xFA00, 0xFA0D},
        // Draxil, with other chips than 0x1ACC
        {0x20, 0xF700, 0xF700},
        {0x20, OTHER, 0xF700},
        {0x21, OTHER, 0xF800},
        {0x25, OTHER, 0xF802},
        {0x26, 0xF095, 0xF295},  // the model KZ950-S has the same device id as the KZ950, but another chip
        {0x26, OTHER, 0xF902},
        {0x28, 0xF095, 0xF095},
        {0x28, OTHER, 0xF900},
        // Oskelt
        {0x38, 0xF098, 0xF098},
        {0x38, OTHER, 0xF980},
        // SLI-4 adapters, whose family does not depend on the chip
        {OTHER_CHIP, 0x0704, 0x0704},
        {OTHER_CHIP, 0x0214, 0x0214},
        {OTHER_CHIP, 0x0714, 0x0714},
        {OTHER_CHIP, 0x0724, 0x0724},
        {OTHER_CHIP, 0xE200, 0xE200},
        {OTHER_CHIP, 0xE260, 0xE260},
        {OTHER_CHIP, 0xE300, 0xE300},
        {OTHER_CHIP, 0xF400, 0xF400},
        {0, 0xF500, 0xF500},
        // ids that belong to no family
        {0, 0xE208, 0},
        {OTHER_CHIP, 0xF100, 0},
    };

    // The test gives the ids of each row to two simulated adapters: one with a single port, and one with two ports.
    sim::Port& onePort = port(PELLIX);
    sim::Port& twoPorts = port(CASKEL);
    for (const Case& row : CASES) {
        SCOPED_TRACE(testing::Message() << "chip " << std::hex << row.chip << ", device " << row.device);
        for (sim::Port* port : {&onePort, &twoPorts}) {
            (*port)->chipId = row.chip;
            (*port)->deviceId = row.device;
        }
        EXPECT_EQ(findFamily(onePort), row.family);
        EXPECT_EQ(findFamily(twoPorts), row.twoPortFamily);
    }
}

TEST_F(FamiliesDetectionTest, FindsChipIdInSecondPlace)
{
    // The id of the chip is usually in word 2 of the reply, but this adapter reports it in word 3.
    const sim::Port& board = port(PELLIX);
    board.changeSetting("chip-word", "3");
    EXPECT_EQ(findFamily(board), PELLIX);
}

TEST_F(FamiliesDetectionTest, FindsSpecialModelsBySubsystemIds)
{
    // Server manufacturers sell special models, which have the same device id as the original adapters. Their subsystem
    // ids are different, and they have their own family codes.
    struct Case {
        uint16_t device, subsystemVendor, subsystem;
        uint32_t family;
    };
    constexpr Case CASES[] = {
        {PELLIX, RIZ_PCI_VENDOR_ID, 0xF13C, 0xF10B}, {PELLIX, OEM_VENDOR_ZJ, 0x3252, 0xF10A},
        {PELLIX, OEM_VENDOR_ZJ, 0x338F, 0x338F},     {SILVAR, OEM_VENDOR_ZJ, 0x323A, 0xE10A},
        {SILVAR, OEM_VENDOR_ZJ, 0x323C, 0xE10C},
    };
    for (const Case& row : CASES) {
        sim::Port& board = port(row.device);
        board->subsystemVendorId = row.subsystemVendor;
        board->subsystemId = row.subsystem;
        EXPECT_EQ(findFamily(board), row.family) << "PCI subsystem ID 0x" << std::hex << row.subsystem;
    }
}

TEST_F(FamiliesDetectionTest, FindsSpecialModelsByFlagOfDriver)
{
    // The driver marks some special models with the flag KDL_BOARD_VARIANT. They have the same ids as the original
    // model, but another family code.
    struct Case {
        uint32_t chip;
        uint16_t device;
        uint32_t family;
    };
    constexpr Case CASES[] = {
        {0x21, OTHER, 0xF185},   // the original model has the code 0xF800
        {0x25, OTHER, 0xF185},   // 0xF802
        {0x26, 0xF095, 0xF912},  // 0xF295
        {0, 0xF085, 0xF185},     // 0xF085
        {0x28, OTHER, DRAXIL},   // there is no special model with this chip, so the flag has no effect
    };
    sim::Port& board = port(DRAXIL);
    board->familyFlags |= KDL_BOARD_VARIANT;
    for (const Case& row : CASES) {
        board->chipId = row.chip;
        board->deviceId = row.device;
        EXPECT_EQ(findFamily(board), row.family) << "chip " << std::hex << row.chip << ", device " << row.device;
    }
}

TEST_F(FamiliesDetectionTest, FindsFamilyByMemorySize)
{
    // The family of an adapter with this chip also depends on the size of the adapter's memory.
    constexpr uint32_t OSKELT_CHIP = 0x38, OSKELT_WITH_LARGE_MEMORY = 0xF98D;
    constexpr char LARGE_MEMORY[] = "0x7FFFC";  // only this exact number means the larger memory
    sim::Port& board = port(DRAXIL);
    board->chipId = OSKELT_CHIP;
    board.changeSetting("sram-size", LARGE_MEMORY);
    EXPECT_EQ(findFamily(board), OSKELT_WITH_LARGE_MEMORY);

    // The size cannot be read. Then the family is unknown.
    sim::injectFault({.call = "IssueMbox",
                      .command = MBX_DUMP_MEMORY,
                      .times = sim::ALL_CALLS,
                      .result = KDL_MAILBOX_FAILED,
                      .status = ANY_STATUS});
    EXPECT_EQ(findFamily(board), 0u);
}

TEST_F(FamiliesDetectionTest, FindsSomeFamiliesWithoutCommandToAdapter)
{
    // All device ids that begin with F3 belong to one family.
    sim::Port& board = port(DRAXIL);
    board->deviceId = 0xF3AB;
    EXPECT_EQ(findFamily(board), 0xF300u);

    // The device ids of these adapters are also their family codes.
    for (const uint16_t deviceId : {uint16_t{0xF085}, DIREZOV_G5, BRONDEL_FCOE, ZEVUDE}) {
        board->deviceId = deviceId;
        EXPECT_EQ(findFamily(board), deviceId);
    }
    EXPECT_EQ(sim::callCount(board->board), 0u);
}

TEST_F(FamiliesDetectionTest, FindsOnlySli4FamiliesIfCommandsFail)
{
    // The id of the chip cannot be read. The family of an SLI-4 adapter does not depend on this id, but the family of a
    // Caskel adapter does.
    sim::Port& direzov = port(DIREZOV_G5);
    sim::Port& twoPorts = port(CASKEL);
    sim::injectFault(
        {.command = MBX_READ_REV, .times = sim::ALL_CALLS, .result = KDL_MAILBOX_FAILED, .status = ANY_STATUS});
    EXPECT_EQ(findFamily(direzov), DIREZOV_G5);
    EXPECT_EQ(ReadJedecID(direzov->board), 0);
    EXPECT_EQ(findFamily(twoPorts), 0u);
    sim::removeAllFaults();

    // The family of a Caskel adapter also depends on its number of PCI functions, which the library reads from the
    // configuration space. The first attempt fails.
    constexpr uint32_t CASKEL_WITH_TWO_PORTS = 0xFE0D;
    sim::injectFault({.call = "KDL_ReadPciCfg", .times = 1, .result = KDL_FAILED});
    EXPECT_EQ(findFamily(twoPorts), 0u);
    EXPECT_EQ(findFamily(twoPorts), CASKEL_WITH_TWO_PORTS);
}

TEST_F(FamiliesDetectionTest, ReadsChipIdWithSecondFormOfCommand)
{
    // The command that reads the id of the chip has two forms. The adapter refuses the first form, so the library sends
    // the second one.
    const int board = port(DRAXIL)->board;
    sim::injectFault(
        {.board = board, .command = MBX_READ_REV, .times = 1, .result = KDL_MAILBOX_FAILED, .status = ANY_STATUS});
    EXPECT_EQ(findFamily(port(DRAXIL)), DRAXIL);
    constexpr char ANY_FUNCTION[] = "";  // counts the calls of all functions that send the command
    EXPECT_EQ(sim::callCount(board, ANY_FUNCTION, MBX_READ_REV), 2u);
}

TEST_F(FamiliesDetectionTest, ReturnsZeroForUnknownBoards)
{
    constexpr int UNUSED_NUMBER = 200, FIRST_INVALID_NUMBER = 256;
    EXPECT_EQ(GetAdapterFamily(-1), 0u);
    EXPECT_EQ(GetAdapterFamily(UNUSED_NUMBER), 0u);
    EXPECT_EQ(GetAdapterFamily(FIRST_INVALID_NUMBER), 0u);
}
