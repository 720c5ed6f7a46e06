// run: simhost
#include "rmapi/storage/Nvme.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "platform/testing/StorageTest.h"
#include "rmapi/storage/Luns.h"

namespace fs = std::filesystem;

using testing::ElementsAre;

namespace {

constexpr HBA_NAME EVERY_TARGET = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
constexpr HBA_NAME STRANGER = {{0x10, 0, 1}};

sim::Lun space(uint32_t id, uint32_t blockSize, uint64_t blocks)
{
    return {.number = id, .isNamespace = 1, .blockSize = blockSize, .blocks = blocks};
}

class NvmeTest : public StorageTest {
protected:
    // The subsystems behind a port, and the status when it is none that comes with them.
    std::vector<std::string> subsystems(const HBA_NAME& port, const HBA_NAME& target = EVERY_TARGET,
                                        RM_STATUS expected = 0)
    {
        m_list->count = 16;
        EXPECT_EQ(RIZ_GetNVMeSubsystemListLinux(port, target, m_list), expected);
        std::vector<std::string> names;
        for (uint32_t i = 0; !expected && i < m_list->count; ++i)
            names.push_back(m_list->entries[i].nqn);
        return names;
    }

    RM_STATUS readNamespaces(const HBA_NAME& port, const HBA_NAME& target, const char* nqn, uint32_t room = 8)
    {
        strcpy(m_map->nqn, nqn);
        m_map->count = room;
        return RIZ_GetNvmeNamespaceListLinux(port, target, m_map);
    }

    // Block size and number of blocks.
    std::pair<uint64_t, uint64_t> blocks(size_t place)
    {
        return {m_map->entries[place].blockSize, m_map->entries[place].blockCount};
    }

    // The directory of the only namespace on the host.
    static fs::path onlyNamespace()
    {
        for (const auto& entry : fs::recursive_directory_iterator("/sys/class/nvme-fabrics/ctl"))
            if (entry.path().filename() == "nsid")
                return entry.path().parent_path();
        return {};
    }

    sim::Port& m_port = port(0xF400);
    sim::Port& m_second = port(0xF400, 1);
    HBA_NAME m_name = nameOf(m_port);
    HBA_NAME m_secondName = nameOf(m_second);
    ListWithRoom<RM_NvmeSubsystemList, 16> m_list;
    ListWithRoom<RM_NvmeSubsystemNsMap> m_map;
};

}  // namespace

TEST_F(NvmeTest, EachPortOfAnAdapterHasItsOwnControllers)
{
    std::copy_n(m_port->wwnn, 8, m_second->wwnn);  // one node
    sim::announce(m_second, sim::Change::Names);
    const HBA_NAME first = addTarget(m_port, {space(1, 512, 2000), space(7, 4096, 1000)}, "nqn.first");
    const HBA_NAME second = addTarget(m_second, {space(1, 512, 3000)}, "nqn.second");

    EXPECT_THAT(subsystems(m_secondName), ElementsAre("nqn.second"));
    EXPECT_THAT(subsystems(m_name), ElementsAre("nqn.first"));
    EXPECT_EQ(m_list->entries[0].targetPort, first);
    EXPECT_EQ(m_list->entries[0].targetNode, nameOf(sim::findTarget(m_port, first.wwn)->wwnn));

    ASSERT_EQ(readNamespaces(m_name, first, "nqn.first"), 0u);
    EXPECT_EQ(m_map->count, 8u) << "as it was";
    EXPECT_EQ(m_map->entries[0].namespaceId, 1u);
    EXPECT_EQ(blocks(0), std::pair(512ul, 2000ul));
    EXPECT_EQ(m_map->entries[1].namespaceId, 7u);
    EXPECT_EQ(blocks(1), std::pair(4096ul, 1000ul));
    EXPECT_EQ(std::string(m_map->entries[1].osDeviceName).substr(5), "n7") << "the device of all paths";

    EXPECT_EQ(readNamespaces(m_name, first, "nqn.first", 1), 7u);
    EXPECT_EQ(m_map->count, 2u);
    EXPECT_EQ(readNamespaces(m_secondName, first, "nqn.first"), 821u);
    EXPECT_EQ(readNamespaces(m_name, second, "nqn.first"), 821u);
    EXPECT_EQ(readNamespaces(m_name, first, "nqn"), 821u);
}

TEST_F(NvmeTest, ListsFitOrTellTheirLength)
{
    std::vector<HBA_NAME> targets;
    for (int i = 0; i < 11; ++i)
        targets.push_back(addTarget(m_port, {}, ("nqn." + std::to_string(i)).c_str()));
    addTarget(m_port, {}, "nqn.(null)");
    EXPECT_THAT(subsystems(m_name), ElementsAre("nqn.0", "nqn.1", "nqn.10", "nqn.2", "nqn.3", "nqn.4", "nqn.5", "nqn.6",
                                                "nqn.7", "nqn.8", "nqn.9"));
    EXPECT_THAT(subsystems(m_name, targets[3]), ElementsAre("nqn.3"));

    const struct {
        HBA_NAME target;
        uint32_t room;
        RM_STATUS status;
        uint32_t count;
    } ROWS[] = {{EVERY_TARGET, 10, 7, 11}, {targets[3], 0, 7, 1}, {targets[3], 1, 0, 1}, {STRANGER, 5, 824, 5}};
    for (const auto& row : ROWS) {
        m_list->count = row.room;
        EXPECT_EQ(RIZ_GetNVMeSubsystemListLinux(m_name, row.target, m_list), row.status);
        EXPECT_EQ(m_list->count, row.count);
    }
}

TEST_F(NvmeTest, BlocksAreCountedInTheSizeThatIsKnown)
{
    const HBA_NAME target = addTarget(m_port, {space(1, 512, 2097152)}, "nqn.one");
    const fs::path directory = onlyNamespace();
    const struct {
        const char *physical, *logical, *hidden;
        uint64_t blockSize, blocks;
        std::string device;
    } ROWS[] = {
        {"4096", "512", "1", 4096, 262144, "nvme0n1"},
        {"0", "2048", "0", 2048, 524288, "nvme0c0n1"},
        {"0", "0", "1", 512, 2097152, "nvme0n1"},
    };
    for (const auto& row : ROWS) {
        std::ofstream(directory / "queue/physical_block_size") << row.physical << '\n';
        std::ofstream(directory / "queue/logical_block_size") << row.logical << '\n';
        std::ofstream(directory / "hidden") << row.hidden << '\n';
        ASSERT_EQ(readNamespaces(m_name, target, "nqn.one"), 0u);
        EXPECT_EQ(blocks(0), std::pair(row.blockSize, row.blocks));
        EXPECT_EQ(m_map->entries[0].osDeviceName, row.device);
    }
    fs::remove(directory / "size");
    EXPECT_EQ(readNamespaces(m_name, target, "nqn.one"), 1u);
}

TEST_F(NvmeTest, TellsWhatIsMissing)
{
    EXPECT_THAT(subsystems(m_name), ElementsAre()) << "no controller on the host";
    EXPECT_EQ(readNamespaces(m_name, EVERY_TARGET, "nqn.one"), 1u);

    const HBA_NAME target = addTarget(m_port, {}, "nqn.one");
    EXPECT_THAT(subsystems(m_secondName), ElementsAre());
    subsystems(STRANGER, EVERY_TARGET, 72);
    EXPECT_EQ(readNamespaces(STRANGER, target, "nqn.one"), 72u);
    EXPECT_EQ(RIZ_GetNVMeSubsystemListLinux(m_name, target, nullptr), 1u);
    EXPECT_EQ(RIZ_GetNvmeNamespaceListLinux(m_name, target, nullptr), 1u);

    sim::setLink(m_second, sim::LinkState::Down);
    subsystems(m_secondName, EVERY_TARGET, 351);
    EXPECT_EQ(readNamespaces(m_secondName, target, "nqn.one"), 351u);

    // The host of another driver.
    const std::string host = std::to_string(m_port->scsiHost);
    const std::string driver = "/sys/class/scsi_host/host" + host + "/proc_name";
    std::ofstream(driver) << "other\n";
    subsystems(m_name, EVERY_TARGET, 72);
    EXPECT_EQ(readNamespaces(m_name, target, "nqn.one"), 821u);
    std::ofstream(driver) << "frfc\n";
    EXPECT_THAT(subsystems(m_name), ElementsAre("nqn.one"));
}

TEST_F(NvmeTest, RemotePortsBelongToTheirHost)
{
    const HBA_NAME target = addTarget(m_port, {}, "nqn.one");
    char name[256] = "";
    EXPECT_EQ(getSysfsNvmeTargetOSDeviceName(m_second->scsiHost, 0, target, name), 1);
    EXPECT_EQ(getSysfsNvmeTargetOSDeviceName(m_port->scsiHost, 1, target, name), 1) << "another channel";
    ASSERT_EQ(getSysfsNvmeTargetOSDeviceName(m_port->scsiHost, 0, target, name), 0);
    EXPECT_EQ(name, "rport-" + std::to_string(m_port->scsiHost) + ":0-" +
                        std::to_string(sim::findTarget(m_port, target.wwn)->number));
}

TEST_F(NvmeTest, ControllerIdsAreNotOffered)
{
    const HBA_NAME target = addTarget(m_port, {}, "nqn.one");
    uint16_t id = 7;
    EXPECT_EQ(RIZ_GetCtrlID(m_name, 0, target, "nqn.one", &id), 2u);
    EXPECT_EQ(id, 7);
}
