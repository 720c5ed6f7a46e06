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
    FamiliesPciTest() { RizResetBoardMap(); }  // and with it the inventory
};

TEST_F(FamiliesPciTest, IdsComeFromConfigurationSpaceUntilTheInventoryKnowsThem)
{
    const sim::Port& two = port(0xFE00);
    PciIds ids;
    ASSERT_TRUE(getOrReadPciIds(two->board, ids));
    EXPECT_EQ(ids.device, 0xFE00);
    EXPECT_EQ(ids.vendor, RIZ_PCI_VENDOR_ID);
    EXPECT_EQ(ids.subsystem, 0xFE00);
    EXPECT_EQ(ids.subsystemVendor, RIZ_PCI_VENDOR_ID);
    EXPECT_EQ(ids.revision, 2);
    EXPECT_EQ(ids.singleFunction, 0);
    ASSERT_TRUE(getOrReadPciIds(port(0xF100)->board, ids));
    EXPECT_EQ(ids.singleFunction, 1);

    EXPECT_FALSE(getOrReadPciIds(300, ids));
    EXPECT_EQ(sim::callCount(-1, "KDL_ReadPciCfg"), 2u);
}

TEST_F(FamiliesPciTest, IdsNeedABoardAndRoomForAll)
{
    const int board = port(0xFE00)->board;
    PciIds ids;
    const auto ask = [&](auto function, int which, uint8_t* revision) {
        return function(which, &ids.device, &ids.vendor, &ids.subsystem, &ids.subsystemVendor, revision,
                        &ids.singleFunction);
    };
    EXPECT_EQ(ask(ReadHbaPciIds, board, &ids.revision), 0);
    EXPECT_EQ(ask(ReadHbaPciIds, board, nullptr), -1);
    EXPECT_EQ(ask(ReadHbaPciIds, 256, &ids.revision), -1);
    EXPECT_EQ(ask(GetPciIds, board, nullptr), -1);
    EXPECT_EQ(ask(GetPciIds, 256, &ids.revision), 1);
    EXPECT_EQ(ids.device, 0xFE00);
}

TEST_F(FamiliesPciTest, OnlyAVariantNeedsIdsThatTheBoardItselfTells)
{
    sim::Port& board = port(0xE300);
    board->subsystemId = 0xE374;
    enumerateAdapters();
    EXPECT_TRUE(isDirezovFCBlade(board->board));
    sim::injectFault({.board = board->board, .call = "KDL_ReadPciCfg", .times = 0, .result = 1});
    EXPECT_FALSE(isDirezovFCBlade(board->board));
    EXPECT_TRUE(isDirezov(board->board));
}

TEST_F(FamiliesPciTest, BoardNumbersLeadToTheIds)
{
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

// A space whose capability list is the given entries, one pointing to the next.
static std::vector<uint8_t> makeSpace(size_t size, const std::vector<std::pair<uint8_t, uint8_t>>& entries)
{
    std::vector<uint8_t> space(size);
    for (size_t i = 0; i < size; ++i)
        space[i] = uint8_t(i * 7 + 1);
    uint8_t* pointer = &space[0x34];
    for (const auto& [offset, id] : entries) {
        *pointer = offset;
        space[offset] = id;
        pointer = &space[offset + 1];
    }
    *pointer = 0;
    return space;
}

static std::vector<uint8_t> piece(const PcieConfigRecord& record, size_t offset, size_t length)
{
    return {record.bytes + offset, record.bytes + offset + length};
}

static std::vector<uint8_t> piece(const std::vector<uint8_t>& space, size_t offset, size_t length)
{
    return {space.begin() + offset, space.begin() + offset + length};
}

TEST_F(FamiliesPciTest, CapabilitiesGoToTheirPlaces)
{
    const auto space = makeSpace(256, {{0x50, 0x01}, {0x60, 0x10}, {0xA0, 0x05}, {0xC0, 0x11}, {0xD0, 0x03}});
    PcieConfigRecord record;
    ASSERT_EQ(CopyToPcieConfig(port(0xE200)->board, &record, space.data(), 256), 0);
    EXPECT_EQ(piece(record, 0, 64), piece(space, 0, 64));
    EXPECT_EQ(piece(record, 88, 8), piece(space, 0x50, 8));
    EXPECT_EQ(piece(record, 96, 24), piece(space, 0xA0, 24));
    EXPECT_EQ(piece(record, 120, 12), piece(space, 0xC0, 12));
    EXPECT_EQ(piece(record, 132, 8), piece(space, 0xD0, 8));
    EXPECT_EQ(piece(record, 148, 60), piece(space, 0x60, 60));
    EXPECT_THAT(piece(record, 64, 24), Each(0));
    EXPECT_THAT(piece(record, 208, 48), Each(0));
}

TEST_F(FamiliesPciTest, SomeGenerationsHaveARegisterBeforeTheirCapabilities)
{
    startLocalAdapters();
    const auto space = makeSpace(256, {{0x50, 0x01}});
    const auto withoutRoom = makeSpace(256, {{0x40, 0x01}});
    PcieConfigRecord record;
    for (const uint16_t device : {0xFE00, 0xF100}) {
        const int board = port(device)->board;
        ASSERT_EQ(CopyToPcieConfig(board, &record, space.data(), 256), 0);
        EXPECT_EQ(piece(record, 64, 4), piece(space, 0x40, 4)) << std::hex << device;
        ASSERT_EQ(CopyToPcieConfig(board, &record, withoutRoom.data(), 256), 0);
        EXPECT_THAT(piece(record, 64, 4), Each(0)) << std::hex << device;
    }
}

TEST_F(FamiliesPciTest, ExtendedCapabilitiesNeedTheWholeSpace)
{
    auto space = makeSpace(4096, {{0x50, 0x01}});
    storeLe<uint32_t>(&space[0x100], 0x14010001);
    storeLe<uint32_t>(&space[0x140], 0x00010004);
    PcieConfigRecord record;
    ASSERT_EQ(CopyToPcieConfig(0, &record, space.data(), 4096), 0);
    EXPECT_EQ(piece(record, 256, 44), piece(space, 0x100, 44));
    EXPECT_EQ(piece(record, 300, 12), piece(space, 0x140, 12));

    for (const uint32_t length : {256, 312}) {
        record = {};
        ASSERT_EQ(CopyToPcieConfig(0, &record, space.data(), length), 0);
        EXPECT_THAT(piece(record, 256, 60), Each(0)) << length;
    }
}

TEST_F(FamiliesPciTest, BrokenCapabilityListsStayInsideTheSpace)
{
    PcieConfigRecord record;
    auto space = makeSpace(256, {{0xF8, 0x10}});  // 60 bytes are wanted, 8 are left
    ASSERT_EQ(CopyToPcieConfig(0, &record, space.data(), 256), 0);
    EXPECT_EQ(piece(record, 148, 8), piece(space, 0xF8, 8));
    EXPECT_THAT(piece(record, 156, 52), Each(0));

    space = makeSpace(256, {{0x50, 0x01}});
    space[0x51] = 0xFE;  // not even a header fits there
    EXPECT_EQ(CopyToPcieConfig(0, &record, space.data(), 256), 0);
    space[0x51] = 0x50;  // a ring
    EXPECT_EQ(CopyToPcieConfig(0, &record, space.data(), 256), 0);

    space = makeSpace(316, {{0x50, 0x01}});
    storeLe<uint32_t>(&space[0x100], 0x13810001);  // the next entry is the last word
    storeLe<uint32_t>(&space[0x138], 0xFFF10001);
    ASSERT_EQ(CopyToPcieConfig(0, &record, space.data(), 316), 0);
    EXPECT_THAT(piece(record, 256, 4), ElementsAre(0x01, 0x00, 0xF1, 0xFF));
}

TEST_F(FamiliesPciTest, ConfigurationSpacesOfOtherSizes)
{
    const auto space = makeSpace(4100, {{0x50, 0x01}});
    PcieConfigRecord record;
    for (const uint32_t length : {0, 60, 63, 258, 4100})
        EXPECT_EQ(CopyToPcieConfig(0, &record, space.data(), length), RM_STATUS_ERROR_INVALID_ARG) << length;
    EXPECT_EQ(CopyToPcieConfig(0, nullptr, space.data(), 256), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(CopyToPcieConfig(0, &record, space.data(), 64), 0);
    EXPECT_EQ(piece(record, 0, 64), piece(space, 0, 64));

    const auto withoutList = makeSpace(256, {});
    EXPECT_EQ(CopyToPcieConfig(0, &record, withoutList.data(), 256), RM_STATUS_ERROR);
}

TEST_F(FamiliesPciTest, LinkStatusOfAPort)
{
    uint32_t status = 0;
    ASSERT_EQ(ReadPCIELinkStatusCtl(port(0xE200)->board, &status), 0);
    EXPECT_EQ(status >> 16 & 0xF, 2u);   // 5 GT/s
    EXPECT_EQ(status >> 20 & 0x3F, 8u);  // lanes

    sim::injectFault({.call = "KDL_ReadPciCfg", .result = 1});
    EXPECT_EQ(ReadPCIELinkStatusCtl(port(0xE200)->board, &status), RM_STATUS_ERROR);
}

// ---- PCI domain

TEST_F(FamiliesPciTest, DomainOfAPort)
{
    EXPECT_EQ(GetDomainNumber(wwpnOf(port(0xF100))), 0);
    const HBA_NAME unknown = {{0x10, 0, 0, 0, 0, 0, 0, 0x77}};
    EXPECT_EQ(GetDomainNumber(unknown), -1);

    // Where the name stands depends on the kernel.
    const fs::path host = "/sys/bus/pci/drivers/frfc/10a3:05:00.1/host77";
    const fs::path places[] = {host / "fc_host/host77", host / "fc_host:host77", "/sys/class/fc_host/host77",
                               "/sys/class/scsi_host/host77"};
    fs::create_directories(host);
    for (const fs::path& place : places) {
        fs::create_directories(place);
        std::ofstream(place / "port_name") << "0x1000000000000077\n";
        EXPECT_EQ(GetDomainNumber(unknown), 0x10A3) << place;
        fs::remove_all(place);
        EXPECT_EQ(GetDomainNumber(unknown), -1) << place;
    }
    fs::remove_all(host.parent_path());
}
