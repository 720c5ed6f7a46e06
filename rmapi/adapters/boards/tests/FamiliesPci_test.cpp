// CTest runs this file on a simulated host.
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
    // RizResetBoardMap() also deletes the inventory (Inventory.h), which stores the PCI ids of all ports. Without the
    // inventory, the library must read the ids from the configuration space.
    FamiliesPciTest() { RizResetBoardMap(); }
};

TEST_F(FamiliesPciTest, ReadsIdsFromConfigurationSpaceWithoutInventory)
{
    // The constructor of FamiliesPciTest has deleted the inventory, which stores the PCI ids. The Caskel adapter has
    // two ports, and so two PCI functions.
    const sim::Port& withTwoPorts = port(CASKEL);
    PciIds ids;
    ASSERT_TRUE(getOrReadPciIds(withTwoPorts->board, ids));
    EXPECT_EQ(ids.device, CASKEL);
    EXPECT_EQ(ids.vendor, RIZ_PCI_VENDOR_ID);
    EXPECT_EQ(ids.subsystem, CASKEL) << "the simulated adapter has the same subsystem id";
    EXPECT_EQ(ids.subsystemVendor, RIZ_PCI_VENDOR_ID);
    EXPECT_EQ(ids.revision, 2);
    EXPECT_EQ(ids.singleFunction, 0);

    // The Pellix adapter has only one port.
    ASSERT_TRUE(getOrReadPciIds(port(PELLIX)->board, ids));
    EXPECT_EQ(ids.singleFunction, 1);

    // The library does not read the configuration space of converged adapters. So the number of reads is still 2.
    constexpr int ANY_BOARD = -1, CONVERGED_FUNCTION = 300;
    EXPECT_FALSE(getOrReadPciIds(CONVERGED_FUNCTION, ids));
    EXPECT_EQ(sim::callCount(ANY_BOARD, "KDL_ReadPciCfg"), 2u);
}

TEST_F(FamiliesPciTest, RejectsUnknownBoardsAndNullPointers)
{
    constexpr int UNKNOWN_BOARD = 256;
    const int board = port(CASKEL)->board;
    PciIds ids;
    // Calls ReadHbaPciIds() or GetPciIds() with this board and this pointer. Both functions require all pointers.
    const auto read = [&](auto function, int board, uint8_t* revision) {
        return function(board, &ids.device, &ids.vendor, &ids.subsystem, &ids.subsystemVendor, revision,
                        &ids.singleFunction);
    };
    EXPECT_EQ(read(ReadHbaPciIds, board, &ids.revision), RM_STATUS_OK);
    EXPECT_EQ(read(ReadHbaPciIds, board, nullptr), -1);
    EXPECT_EQ(read(ReadHbaPciIds, UNKNOWN_BOARD, &ids.revision), -1);
    EXPECT_EQ(read(GetPciIds, board, nullptr), -1);
    EXPECT_EQ(read(GetPciIds, UNKNOWN_BOARD, &ids.revision), RM_STATUS_ERROR);
    EXPECT_EQ(ids.device, CASKEL) << "a failure must not change the ids";
}

TEST_F(FamiliesPciTest, RecognizesFamilyEvenIfSubsystemIdsCannotBeRead)
{
    // An adapter of the family Direzov with this subsystem id is a blade.
    constexpr uint16_t BLADE = 0xE374;
    sim::Port& board = port(DIREZOV_G6);
    board->subsystemId = BLADE;
    readAndCountAdapters();
    EXPECT_TRUE(isDirezovFCBlade(board->board));

    // The subsystem id cannot be read, so the adapter does not count as a blade. But the driver still reports the
    // device id, which is enough to recognize the family.
    sim::injectFault({.board = board->board, .call = "KDL_ReadPciCfg", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    EXPECT_FALSE(isDirezovFCBlade(board->board));
    EXPECT_TRUE(isDirezov(board->board));
}

TEST_F(FamiliesPciTest, RecognizesAdaptersByBoardNumber)
{
    // Each function recognizes one kind of adapters. The row contains the ids of such an adapter.
    struct Case {
        const char* name;
        int (*predicate)(int board);
        uint16_t device, subsystemVendor = 0, subsystem = 0;  // the last two are 0 if the predicate ignores them
    };
    constexpr Case CASES[] = {
        {"isPellixBlade", isPellixBlade, 0xF100, RIZ_PCI_VENDOR_ID, 0xF124},
        {"isDirezovFCBlade", isDirezovFCBlade, 0xE300, RIZ_PCI_VENDOR_ID, 0xE374},
        {"isBeaconableBlade", isBeaconableBlade, 0xE200, RIZ_PCI_VENDOR_ID, 0xE21C},
        {"isGastrelBlade", isGastrelBlade, 0xF100, OEM_VENDOR_ZJ, 0x338F},
        {"isQuostin", isQuostin, 0xF100, OEM_VENDOR_ZJ, 0x3252},
        {"isQuenor", isQuenor, 0xF180, RIZ_PCI_VENDOR_ID, 0xF180},
        {"IsTamrel", IsTamrel, 0xFED5},
        {"IsPellixEnterprise", IsPellixEnterprise, 0xFC40},
        {"isDrussel", isDrussel, 0x0702},
        {"isBrondel", isBrondel, 0x071B},
        {"isMorvane", isMorvane, 0x0728},
        {"isDirezovG6", isDirezovG6, 0xE300},
        {"isDirezovFC", isDirezovFC, 0xE208},
        {"isDirezov", isDirezov, 0xE228},
        {"isZevude", isZevude, 0xF400},
        {"isZevudePlus", isZevudePlus, 0xF500},
        {"isDirezovCnaUsingBoardNum", isDirezovCnaUsingBoardNum, 0xE228},
        {"isDirezovFCoEUsingBoardNum", isDirezovFCoEUsingBoardNum, 0xE268},
        {"IsDrusselUsingBoardNum", IsDrusselUsingBoardNum, 0x0728},
    };
    sim::Port& board = simulatedAdapters().port(0);
    for (const Case& row : CASES) {
        SCOPED_TRACE(row.name);
        EXPECT_FALSE(row.predicate(board->board)) << "the original ids belong to another family";

        // The simulated adapter gets the ids in the table, and then its original ids again.
        const sim::PortState before = board.state();
        board->deviceId = row.device;
        board->subsystemVendorId = row.subsystemVendor;
        board->subsystemId = row.subsystem;
        readAndCountAdapters();
        EXPECT_TRUE(row.predicate(board->board));
        board->deviceId = before.deviceId;
        board->subsystemVendorId = before.subsystemVendorId;
        board->subsystemId = before.subsystemId;
        readAndCountAdapters();
    }
}

// ---- Configuration space
//
// CopyToPcieConfig() copies the capabilities of a device from its PCI configuration space into a record, in which each
// capability has a fixed place.

using Bytes = std::vector<uint8_t>;

// Ids of PCI capabilities
constexpr uint8_t POWER_MANAGEMENT = 0x01, VPD = 0x03, MSI = 0x05, EXPRESS = 0x10, MSIX = 0x11;
// Ids of extended capabilities
constexpr uint16_t ERROR_REPORTING = 0x01, POWER_BUDGET = 0x04;

// Sizes of the configuration space: only the standard header, the usual size, and with extended capabilities
constexpr uint32_t HEADER_SIZE = 64, SPACE_SIZE = 256, LARGE_SPACE_SIZE = 4096;

// Offsets of the capabilities in the record. The record begins with the standard header.
constexpr size_t OWN_REGISTER_PLACE = 64, POWER_MANAGEMENT_PLACE = 88, MSI_PLACE = 96, MSIX_PLACE = 120,
                 VPD_PLACE = 132, EXPRESS_PLACE = 148, ERROR_REPORTING_PLACE = 256, POWER_BUDGET_PLACE = 300,
                 RECORD_SIZE = 316;
constexpr size_t EXPRESS_SIZE = 60, ERROR_REPORTING_SIZE = 44, POWER_BUDGET_SIZE = 12;

constexpr int ANY_BOARD_NUMBER = 0;

struct Capability {
    uint8_t offset;
    uint8_t id;
};

// Creates a configuration space with a list of capabilities. Each capability points to the next one. The other bytes
// are all different from their neighbours.
static Bytes makeConfigSpace(size_t size, const std::vector<Capability>& capabilities)
{
    constexpr size_t FIRST_CAPABILITY = 0x34;
    Bytes space(size);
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

// Writes the first word of an extended capability. If nextOffset is 0, the capability is the last one.
static void writeExtendedCapability(Bytes& space, size_t offset, uint16_t id, uint32_t nextOffset)
{
    constexpr uint32_t VERSION_1 = 1 << 16;
    storeLe<uint32_t>(&space[offset], nextOffset << 20 | VERSION_1 | id);
}

// These functions return the bytes from an offset of the record or of the configuration space.
static Bytes copyPart(const PcieConfigRecord& record, size_t offset, size_t length)
{
    return {record.bytes + offset, record.bytes + offset + length};
}

static Bytes copyPart(const Bytes& space, size_t offset, size_t length)
{
    return {space.begin() + offset, space.begin() + offset + length};
}

TEST_F(FamiliesPciTest, CopiesEachCapabilityToItsPlace)
{
    // The configuration space contains five capabilities. The test passes the offset and the id of each capability to
    // makeConfigSpace(). In the record, each capability has a fixed place.
    const Bytes space = makeConfigSpace(
        SPACE_SIZE, {{0x50, POWER_MANAGEMENT}, {0x60, EXPRESS}, {0xA0, MSI}, {0xC0, MSIX}, {0xD0, VPD}});
    PcieConfigRecord record;
    ASSERT_EQ(CopyToPcieConfig(port(DIREZOV_G5)->board, &record, space.data(), SPACE_SIZE), RM_STATUS_OK);
    const struct {
        const char* name;
        size_t place, offsetInSpace, length;
    } parts[] = {
        {"standard header", 0, 0, HEADER_SIZE},
        {"power management", POWER_MANAGEMENT_PLACE, 0x50, 8},
        {"MSI", MSI_PLACE, 0xA0, 24},
        {"MSI-X", MSIX_PLACE, 0xC0, 12},
        {"VPD", VPD_PLACE, 0xD0, 8},
        {"PCI Express", EXPRESS_PLACE, 0x60, EXPRESS_SIZE},
    };
    for (const auto& row : parts)
        EXPECT_EQ(copyPart(record, row.place, row.length), copyPart(space, row.offsetInSpace, row.length)) << row.name;

    // All other bytes of the record are 0: the bytes between the header and the first capability, and the bytes after
    // the last capability.
    constexpr size_t END = EXPRESS_PLACE + EXPRESS_SIZE;
    EXPECT_THAT(copyPart(record, HEADER_SIZE, POWER_MANAGEMENT_PLACE - HEADER_SIZE), Each(0));
    EXPECT_THAT(copyPart(record, END, ERROR_REPORTING_PLACE - END), Each(0));
}

TEST_F(FamiliesPciTest, CopiesRegisterBeforeCapabilities)
{
    // Caskel and Pellix adapters have an additional register directly after the standard header. If the first
    // capability begins at this place, there is no such register.
    initializeLocalAdapters();
    const Bytes withRegister = makeConfigSpace(SPACE_SIZE, {{0x50, POWER_MANAGEMENT}});
    const Bytes withoutRegister = makeConfigSpace(SPACE_SIZE, {{HEADER_SIZE, POWER_MANAGEMENT}});
    PcieConfigRecord record;
    for (const uint16_t deviceId : {CASKEL, PELLIX}) {
        const sim::Port& adapter = port(deviceId);
        SCOPED_TRACE(adapter->model);
        ASSERT_EQ(CopyToPcieConfig(adapter->board, &record, withRegister.data(), SPACE_SIZE), RM_STATUS_OK);
        EXPECT_EQ(copyPart(record, OWN_REGISTER_PLACE, 4), copyPart(withRegister, HEADER_SIZE, 4));
        ASSERT_EQ(CopyToPcieConfig(adapter->board, &record, withoutRegister.data(), SPACE_SIZE), RM_STATUS_OK);
        EXPECT_THAT(copyPart(record, OWN_REGISTER_PLACE, 4), Each(0));
    }
}

TEST_F(FamiliesPciTest, CopiesExtendedCapabilitiesOnlyFromLargeSpace)
{
    // This large configuration space also contains two extended capabilities. The last argument of
    // writeExtendedCapability() is the offset of the next one.
    constexpr uint32_t FIRST = SPACE_SIZE, SECOND = 0x140;
    Bytes space = makeConfigSpace(LARGE_SPACE_SIZE, {{0x50, POWER_MANAGEMENT}});
    writeExtendedCapability(space, FIRST, ERROR_REPORTING, SECOND);
    writeExtendedCapability(space, SECOND, POWER_BUDGET, 0);
    PcieConfigRecord record;
    ASSERT_EQ(CopyToPcieConfig(ANY_BOARD_NUMBER, &record, space.data(), LARGE_SPACE_SIZE), RM_STATUS_OK);
    EXPECT_EQ(copyPart(record, ERROR_REPORTING_PLACE, ERROR_REPORTING_SIZE),
              copyPart(space, FIRST, ERROR_REPORTING_SIZE));
    EXPECT_EQ(copyPart(record, POWER_BUDGET_PLACE, POWER_BUDGET_SIZE), copyPart(space, SECOND, POWER_BUDGET_SIZE));

    // Now the caller passes fewer bytes: only the first 256 bytes, and then 4 bytes less than the record has. In both
    // cases, CopyToPcieConfig() must not copy the extended capabilities.
    for (const uint32_t length : {SPACE_SIZE, uint32_t(RECORD_SIZE - 4)}) {
        SCOPED_TRACE("length " + std::to_string(length));
        record = {};
        ASSERT_EQ(CopyToPcieConfig(ANY_BOARD_NUMBER, &record, space.data(), length), RM_STATUS_OK);
        EXPECT_THAT(copyPart(record, ERROR_REPORTING_PLACE, RECORD_SIZE - ERROR_REPORTING_PLACE), Each(0));
    }
}

TEST_F(FamiliesPciTest, DoesNotReadBeyondSpaceIfListIsWrong)
{
    // The capabilities form a list: each capability contains the offset of the next one.
    //
    // This capability should have 60 bytes, but begins 8 bytes before the end of the space. So only 8 bytes are copied.
    constexpr uint8_t SHORTLY_BEFORE_END = SPACE_SIZE - 8;
    PcieConfigRecord record;
    Bytes space = makeConfigSpace(SPACE_SIZE, {{SHORTLY_BEFORE_END, EXPRESS}});
    ASSERT_EQ(CopyToPcieConfig(ANY_BOARD_NUMBER, &record, space.data(), SPACE_SIZE), RM_STATUS_OK);
    EXPECT_EQ(copyPart(record, EXPRESS_PLACE, 8), copyPart(space, SHORTLY_BEFORE_END, 8));
    EXPECT_THAT(copyPart(record, EXPRESS_PLACE + 8, EXPRESS_SIZE - 8), Each(0));

    // The first capability points to an offset at which the space has only two more bytes. Then it points to itself.
    // CopyToPcieConfig() must succeed in both cases.
    constexpr uint8_t FIRST = 0x50;
    space = makeConfigSpace(SPACE_SIZE, {{FIRST, POWER_MANAGEMENT}});
    uint8_t& nextCapability = space[FIRST + 1];
    nextCapability = SPACE_SIZE - 2;
    EXPECT_EQ(CopyToPcieConfig(ANY_BOARD_NUMBER, &record, space.data(), SPACE_SIZE), RM_STATUS_OK);
    nextCapability = FIRST;
    EXPECT_EQ(CopyToPcieConfig(ANY_BOARD_NUMBER, &record, space.data(), SPACE_SIZE), RM_STATUS_OK);

    // Extended capabilities need a larger space, which is as long as the record. The last one begins 4 bytes before the
    // end of the space, and points beyond the end. Only these 4 bytes may be copied.
    constexpr uint32_t FIRST_EXTENDED = 256, LAST_WORD = RECORD_SIZE - 4, BEYOND_END = 0xFFF;
    space = makeConfigSpace(RECORD_SIZE, {{FIRST, POWER_MANAGEMENT}});
    writeExtendedCapability(space, FIRST_EXTENDED, ERROR_REPORTING, LAST_WORD);
    writeExtendedCapability(space, LAST_WORD, ERROR_REPORTING, BEYOND_END);
    ASSERT_EQ(CopyToPcieConfig(ANY_BOARD_NUMBER, &record, space.data(), RECORD_SIZE), RM_STATUS_OK);
    // Both capabilities have the same id, and so the same place in the record. The last one replaces the first 4 bytes.
    EXPECT_EQ(copyPart(record, ERROR_REPORTING_PLACE, 4), copyPart(space, LAST_WORD, 4));
}

TEST_F(FamiliesPciTest, ChecksSizeOfConfigurationSpace)
{
    // The length must be a multiple of 4 from 64 to 4096.
    const Bytes space = makeConfigSpace(LARGE_SPACE_SIZE + 4, {{0x50, POWER_MANAGEMENT}});
    PcieConfigRecord record;
    for (const uint32_t length : {0u, HEADER_SIZE - 4, HEADER_SIZE - 1, SPACE_SIZE + 2, LARGE_SPACE_SIZE + 4})
        EXPECT_EQ(CopyToPcieConfig(ANY_BOARD_NUMBER, &record, space.data(), length), RM_STATUS_ERROR_INVALID_ARG)
            << "length " << length;
    EXPECT_EQ(CopyToPcieConfig(ANY_BOARD_NUMBER, nullptr, space.data(), SPACE_SIZE), RM_STATUS_ERROR_INVALID_ARG);

    // 64 bytes are enough for the standard header.
    EXPECT_EQ(CopyToPcieConfig(ANY_BOARD_NUMBER, &record, space.data(), HEADER_SIZE), RM_STATUS_OK);
    EXPECT_EQ(copyPart(record, 0, HEADER_SIZE), copyPart(space, 0, HEADER_SIZE));

    // A configuration space of 256 bytes must have a list of capabilities.
    const Bytes withoutCapabilities = makeConfigSpace(SPACE_SIZE, {});
    EXPECT_EQ(CopyToPcieConfig(ANY_BOARD_NUMBER, &record, withoutCapabilities.data(), SPACE_SIZE), RM_STATUS_ERROR);
}

TEST_F(FamiliesPciTest, ReadsSpeedAndWidthOfPcieLink)
{
    // The result contains the speed in its bits 16 to 19, and the number of lanes in its bits 20 to 25.
    constexpr uint32_t SPEED_5_GT = 2, EIGHT_LANES = 8;
    uint32_t status = 0;
    ASSERT_EQ(ReadPCIELinkStatusCtl(port(DIREZOV_G5)->board, &status), RM_STATUS_OK);
    EXPECT_EQ(status >> 16 & 0xF, SPEED_5_GT);
    EXPECT_EQ(status >> 20 & 0x3F, EIGHT_LANES);

    // The configuration space cannot be read.
    sim::injectFault({.call = "KDL_ReadPciCfg", .result = KDL_FAILED});
    EXPECT_EQ(ReadPCIELinkStatusCtl(port(DIREZOV_G5)->board, &status), RM_STATUS_ERROR);
}

// ---- PCI domain

TEST_F(FamiliesPciTest, FindsPciDomainOfPort)
{
    // All simulated ports have the PCI domain 0. The second port is not in sysfs yet.
    constexpr int NOT_FOUND = -1;
    EXPECT_EQ(GetDomainNumber(wwpnOf(port(PELLIX))), 0);
    const HBA_NAME addedPort = {{0x10, 0, 0, 0, 0, 0, 0, 0x77}};
    EXPECT_EQ(GetDomainNumber(addedPort), NOT_FOUND);

    // The test adds this port to sysfs. The domain is 10a3. The folder of the file port_name depends on the version of
    // the kernel.
    constexpr int DOMAIN = 0x10A3;
    const fs::path host = "/sys/bus/pci/drivers/frfc/10a3:05:00.1/host77";
    const fs::path folders[] = {host / "fc_host/host77", host / "fc_host:host77", "/sys/class/fc_host/host77",
                                "/sys/class/scsi_host/host77"};
    fs::create_directories(host);
    for (const fs::path& folder : folders) {
        SCOPED_TRACE(folder);
        fs::create_directories(folder);
        std::ofstream(folder / "port_name") << "0x1000000000000077\n";
        EXPECT_EQ(GetDomainNumber(addedPort), DOMAIN);
        fs::remove_all(folder);
        EXPECT_EQ(GetDomainNumber(addedPort), NOT_FOUND);
    }
    fs::remove_all(host.parent_path());
}
