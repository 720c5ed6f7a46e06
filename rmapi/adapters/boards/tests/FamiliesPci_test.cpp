// run: simhost
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <vector>

#include "MakerIds.h"
#include "common/Bytes.h"
#include "rmapi/adapters/boards/Families.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

using testing::Each;
using testing::ElementsAre;

namespace fs = std::filesystem;

class FamiliesPciTest : public AdapterTest {
protected:
    FamiliesPciTest() { RizResetBoardMap(); }  // also deletes the inventory
};

TEST_F(FamiliesPciTest, ReadsIdsFromConfigurationSpaceWithoutInventory)
{
    const sim::Port& withTwoPorts = port(0xFE00);
    PciIds ids;
    ASSERT_TRUE(getOrReadPciIds(withTwoPorts->board, ids));
    EXPECT_EQ(ids.device, 0xFE00);
    EXPECT_EQ(ids.vendor, RIZ_PCI_VENDOR_ID);
    EXPECT_EQ(ids.subsystem, 0xFE00);
    EXPECT_EQ(ids.subsystemVendor, RIZ_PCI_VENDOR_ID);
    EXPECT_EQ(ids.revision, 2);
    EXPECT_EQ(ids.singleFunction, 0);
    ASSERT_TRUE(getOrReadPciIds(port(0xF100)->board, ids));
    EXPECT_EQ(ids.singleFunction, 1);

    // Numbers from 256 are functions of converged adapters, so no adapter is read.
    constexpr int ANY_BOARD = -1;
    EXPECT_FALSE(getOrReadPciIds(300, ids));
    EXPECT_EQ(sim::callCount(ANY_BOARD, "KDL_ReadPciCfg"), 2u);
}

TEST_F(FamiliesPciTest, RejectsUnknownBoardsAndNullPointers)
{
    constexpr int UNKNOWN_BOARD = 256;
    const int board = port(0xFE00)->board;
    PciIds ids;
    const auto read = [&](auto function, int board, uint8_t* revision) {
        return function(board, &ids.device, &ids.vendor, &ids.subsystem, &ids.subsystemVendor, revision,
                        &ids.singleFunction);
    };
    EXPECT_EQ(read(ReadHbaPciIds, board, &ids.revision), RM_STATUS_OK);
    EXPECT_EQ(read(ReadHbaPciIds, board, nullptr), -1);
    EXPECT_EQ(read(ReadHbaPciIds, UNKNOWN_BOARD, &ids.revision), -1);
    EXPECT_EQ(read(GetPciIds, board, nullptr), -1);
    EXPECT_EQ(read(GetPciIds, UNKNOWN_BOARD, &ids.revision), RM_STATUS_ERROR);
    EXPECT_EQ(ids.device, 0xFE00) << "a failure must not change the ids";
}

TEST_F(FamiliesPciTest, RecognizesFamilyEvenIfSubsystemIdsCannotBeRead)
{
    constexpr uint16_t BLADE = 0xE374;
    sim::Port& board = port(0xE300);
    board->subsystemId = BLADE;
    enumerateAdapters();
    EXPECT_TRUE(isDirezovFCBlade(board->board));

    sim::injectFault({.board = board->board, .call = "KDL_ReadPciCfg", .times = 0, .result = KDL_FAILED});
    EXPECT_FALSE(isDirezovFCBlade(board->board));
    EXPECT_TRUE(isDirezov(board->board));
}

TEST_F(FamiliesPciTest, RecognizesAdaptersByBoardNumber)
{
    // A subsystem of 0 means that the function ignores the subsystem ids.
    struct Case {
        int (*predicate)(int board);
        uint16_t device, subsystemVendor, subsystem;
    };
    constexpr Case CASES[] = {
        {isPellixBlade, 0xF100, RIZ_PCI_VENDOR_ID, 0xF124},
        {isDirezovFCBlade, 0xE300, RIZ_PCI_VENDOR_ID, 0xE374},
        {isBeaconableBlade, 0xE200, RIZ_PCI_VENDOR_ID, 0xE21C},
        {isGastrelBlade, 0xF100, OEM_VENDOR_ZJ, 0x338F},
        {isQuostin, 0xF100, OEM_VENDOR_ZJ, 0x3252},
        {isQuenor, 0xF180, RIZ_PCI_VENDOR_ID, 0xF180},
        {IsTamrel, 0xFED5, 0, 0},
        {IsPellixEnterprise, 0xFC40, 0, 0},
        {isDrussel, 0x0702, 0, 0},
        {isBrondel, 0x071B, 0, 0},
        {isMorvane, 0x0728, 0, 0},
        {isDirezovG6, 0xE300, 0, 0},
        {isDirezovFC, 0xE208, 0, 0},
        {isDirezov, 0xE228, 0, 0},
        {isZevude, 0xF400, 0, 0},
        {isZevudePlus, 0xF500, 0, 0},
        {isDirezovCnaUsingBoardNum, 0xE228, 0, 0},
        {isDirezovFCoEUsingBoardNum, 0xE268, 0, 0},
        {IsDrusselUsingBoardNum, 0x0728, 0, 0},
    };
    sim::Port& board = store().port(0);
    for (const Case& row : CASES) {
        // The original ids of the adapter do not match, the ids in the table do.
        EXPECT_FALSE(row.predicate(board->board)) << std::hex << row.device;
        const sim::PortState before = board.state();
        board->deviceId = row.device;
        board->subsystemVendorId = row.subsystemVendor;
        board->subsystemId = row.subsystem;
        enumerateAdapters();
        EXPECT_TRUE(row.predicate(board->board)) << std::hex << row.device;
        board->deviceId = before.deviceId;
        board->subsystemVendorId = before.subsystemVendorId;
        board->subsystemId = before.subsystemId;
        enumerateAdapters();
    }
}

// ---- Configuration space

// Ids of PCI capabilities
constexpr uint8_t POWER_MANAGEMENT = 0x01, VPD = 0x03, MSI = 0x05, EXPRESS = 0x10, MSIX = 0x11;

// A capability in the configuration space.
struct Capability {
    uint8_t offset;
    uint8_t id;
};

// Creates a configuration space with a list of capabilities. Each capability points to the next one. The other bytes
// are all different from their neighbours.
static std::vector<uint8_t> makeSpace(size_t size, const std::vector<Capability>& capabilities)
{
    constexpr size_t FIRST_CAPABILITY = 0x34;
    std::vector<uint8_t> space(size);
    for (size_t i = 0; i < size; ++i)
        space[i] = uint8_t(i * 7 + 1);
    uint8_t* pointer = &space[FIRST_CAPABILITY];
    for (const auto& [offset, id] : capabilities) {
        *pointer = offset;
        space[offset] = id;
        pointer = &space[offset + 1];
    }
    *pointer = 0;
    return space;
}

// These functions return the bytes from an offset of the record or of the configuration space.
static std::vector<uint8_t> part(const PcieConfigRecord& record, size_t offset, size_t length)
{
    return {record.bytes + offset, record.bytes + offset + length};
}

static std::vector<uint8_t> part(const std::vector<uint8_t>& space, size_t offset, size_t length)
{
    return {space.begin() + offset, space.begin() + offset + length};
}

TEST_F(FamiliesPciTest, CopiesEachCapabilityToItsPlace)
{
    const auto space =
        makeSpace(256, {{0x50, POWER_MANAGEMENT}, {0x60, EXPRESS}, {0xA0, MSI}, {0xC0, MSIX}, {0xD0, VPD}});
    PcieConfigRecord record;
    ASSERT_EQ(CopyToPcieConfig(port(0xE200)->board, &record, space.data(), 256), RM_STATUS_OK);
    const struct {
        const char* name;
        size_t offsetInRecord, offsetInSpace, length;
    } parts[] = {
        {"standard header", 0, 0, 64}, {"power management", 88, 0x50, 8},
        {"MSI", 96, 0xA0, 24},         {"MSI-X", 120, 0xC0, 12},
        {"VPD", 132, 0xD0, 8},         {"PCI Express", 148, 0x60, 60},
    };
    for (const auto& row : parts)
        EXPECT_EQ(part(record, row.offsetInRecord, row.length), part(space, row.offsetInSpace, row.length)) << row.name;
    EXPECT_THAT(part(record, 64, 24), Each(0)) << "the bytes between header and capabilities must be zero";
    EXPECT_THAT(part(record, 208, 48), Each(0)) << "the bytes after the last capability must be zero";
}

// Caskel and Pellix adapters have a register of their own after the standard header, if the capabilities leave a place.
TEST_F(FamiliesPciTest, CopiesRegisterBeforeCapabilities)
{
    startLocalAdapters();
    const auto space = makeSpace(256, {{0x50, POWER_MANAGEMENT}});
    const auto withoutRegister = makeSpace(256, {{0x40, POWER_MANAGEMENT}});
    PcieConfigRecord record;
    for (const uint16_t device : {0xFE00, 0xF100}) {
        const int board = port(device)->board;
        ASSERT_EQ(CopyToPcieConfig(board, &record, space.data(), 256), RM_STATUS_OK);
        EXPECT_EQ(part(record, 64, 4), part(space, 0x40, 4)) << std::hex << device;
        ASSERT_EQ(CopyToPcieConfig(board, &record, withoutRegister.data(), 256), RM_STATUS_OK);
        EXPECT_THAT(part(record, 64, 4), Each(0)) << std::hex << device;
    }
}

TEST_F(FamiliesPciTest, CopiesExtendedCapabilitiesOnlyFromLargeSpace)
{
    // Each entry consists of the offset of the next one (12 bits), a version (4 bits) and the id (16 bits).
    auto space = makeSpace(4096, {{0x50, POWER_MANAGEMENT}});
    storeLe<uint32_t>(&space[0x100], 0x14010001);
    storeLe<uint32_t>(&space[0x140], 0x00010004);
    PcieConfigRecord record;
    ASSERT_EQ(CopyToPcieConfig(0, &record, space.data(), 4096), RM_STATUS_OK);
    EXPECT_EQ(part(record, 256, 44), part(space, 0x100, 44));
    EXPECT_EQ(part(record, 300, 12), part(space, 0x140, 12));

    for (const uint32_t length : {256, 312}) {
        record = {};
        ASSERT_EQ(CopyToPcieConfig(0, &record, space.data(), length), RM_STATUS_OK);
        EXPECT_THAT(part(record, 256, 60), Each(0)) << length;
    }
}

TEST_F(FamiliesPciTest, DoesNotReadBeyondSpaceIfListIsWrong)
{
    // The capability has 60 bytes, but only 8 are left before the end of the space.
    PcieConfigRecord record;
    auto space = makeSpace(256, {{0xF8, EXPRESS}});
    ASSERT_EQ(CopyToPcieConfig(0, &record, space.data(), 256), RM_STATUS_OK);
    EXPECT_EQ(part(record, 148, 8), part(space, 0xF8, 8));
    EXPECT_THAT(part(record, 156, 52), Each(0));

    space = makeSpace(256, {{0x50, POWER_MANAGEMENT}});
    uint8_t& nextCapability = space[0x51];
    nextCapability = 0xFE;  // too close to the end of the space
    EXPECT_EQ(CopyToPcieConfig(0, &record, space.data(), 256), RM_STATUS_OK);
    nextCapability = 0x50;  // the capability points to itself
    EXPECT_EQ(CopyToPcieConfig(0, &record, space.data(), 256), RM_STATUS_OK);

    // The second extended capability begins 4 bytes before the end of the space.
    space = makeSpace(316, {{0x50, POWER_MANAGEMENT}});
    storeLe<uint32_t>(&space[0x100], 0x13810001);
    storeLe<uint32_t>(&space[0x138], 0xFFF10001);
    ASSERT_EQ(CopyToPcieConfig(0, &record, space.data(), 316), RM_STATUS_OK);
    EXPECT_THAT(part(record, 256, 4), ElementsAre(0x01, 0x00, 0xF1, 0xFF));
}

TEST_F(FamiliesPciTest, ChecksSizeOfConfigurationSpace)
{
    const auto space = makeSpace(4100, {{0x50, POWER_MANAGEMENT}});
    PcieConfigRecord record;
    for (const uint32_t length : {0, 60, 63, 258, 4100})
        EXPECT_EQ(CopyToPcieConfig(0, &record, space.data(), length), RM_STATUS_ERROR_INVALID_ARG) << length;
    EXPECT_EQ(CopyToPcieConfig(0, nullptr, space.data(), 256), RM_STATUS_ERROR_INVALID_ARG);

    // Only the standard header
    EXPECT_EQ(CopyToPcieConfig(0, &record, space.data(), 64), RM_STATUS_OK);
    EXPECT_EQ(part(record, 0, 64), part(space, 0, 64));

    const auto withoutList = makeSpace(256, {});
    EXPECT_EQ(CopyToPcieConfig(0, &record, withoutList.data(), 256), RM_STATUS_ERROR);
}

TEST_F(FamiliesPciTest, ReadsSpeedAndWidthOfPcieLink)
{
    constexpr uint32_t SPEED_5_GT = 2, EIGHT_LANES = 8;
    uint32_t status = 0;
    ASSERT_EQ(ReadPCIELinkStatusCtl(port(0xE200)->board, &status), RM_STATUS_OK);
    EXPECT_EQ(status >> 16 & 0xF, SPEED_5_GT);
    EXPECT_EQ(status >> 20 & 0x3F, EIGHT_LANES);

    sim::injectFault({.call = "KDL_ReadPciCfg", .result = KDL_FAILED});
    EXPECT_EQ(ReadPCIELinkStatusCtl(port(0xE200)->board, &status), RM_STATUS_ERROR);
}

// ---- PCI domain

TEST_F(FamiliesPciTest, FindsPciDomainOfPort)
{
    EXPECT_EQ(GetDomainNumber(wwpnOf(port(0xF100))), 0);
    const HBA_NAME addedPort = {{0x10, 0, 0, 0, 0, 0, 0, 0x77}};
    EXPECT_EQ(GetDomainNumber(addedPort), -1);

    // Each version of the kernel has the file with the port name in one of these folders.
    const fs::path host = "/sys/bus/pci/drivers/frfc/10a3:05:00.1/host77";
    const fs::path folders[] = {host / "fc_host/host77", host / "fc_host:host77", "/sys/class/fc_host/host77",
                                "/sys/class/scsi_host/host77"};
    fs::create_directories(host);
    for (const fs::path& folder : folders) {
        fs::create_directories(folder);
        std::ofstream(folder / "port_name") << "0x1000000000000077\n";
        EXPECT_EQ(GetDomainNumber(addedPort), 0x10A3) << folder;
        fs::remove_all(folder);
        EXPECT_EQ(GetDomainNumber(addedPort), -1) << folder;
    }
    fs::remove_all(host.parent_path());
}
