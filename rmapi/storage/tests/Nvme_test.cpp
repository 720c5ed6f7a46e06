// CTest runs this file on a simulated host.
#include "rmapi/storage/Nvme.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "rmapi/storage/Luns.h"
#include "simulation/testing/StorageTest.h"

namespace fs = std::filesystem;

using testing::ElementsAre;

namespace {

constexpr HBA_NAME ALL_TARGETS = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
constexpr HBA_NAME UNKNOWN_NAME = {{0x10, 0, 1}};

// Returns an NVMe namespace for addTarget().
sim::Lun makeNamespace(uint32_t id, uint32_t blockSize, uint64_t blocks)
{
    return {.number = id, .isNamespace = 1, .blockSize = blockSize, .blocks = blocks};
}

struct Blocks {
    uint64_t size;  // in bytes
    uint64_t count;

    bool operator==(const Blocks&) const = default;
};

void PrintTo(const Blocks& blocks, std::ostream* out)
{
    *out << blocks.count << " blocks of " << blocks.size << " bytes";
}

class NvmeTest : public StorageTest {
protected:
    // Reads the subsystems that the port is connected to, and stores them in m_subsystems. Checks the status, and
    // returns the names of the subsystems. After a failure, no names are returned.
    std::vector<std::string> readSubsystems(const HBA_NAME& port, const HBA_NAME& target = ALL_TARGETS,
                                            RM_STATUS expectedStatus = RM_STATUS_OK)
    {
        m_subsystems->count = 16;
        EXPECT_EQ(RIZ_GetNVMeSubsystemListLinux(port, target, m_subsystems), expectedStatus);
        std::vector<std::string> names;
        for (uint32_t i = 0; expectedStatus == RM_STATUS_OK && i < m_subsystems->count; ++i)
            names.push_back(m_subsystems->entries[i].nqn);
        return names;
    }

    // Reads the namespaces of a subsystem into m_namespaces.
    RM_STATUS readNamespaces(const HBA_NAME& port, const HBA_NAME& target, const char* nqn, uint32_t capacity = 8)
    {
        strcpy(m_namespaces->nqn, nqn);
        m_namespaces->count = capacity;
        return RIZ_GetNvmeNamespaceListLinux(port, target, m_namespaces);
    }
    Blocks blocksOf(size_t index)
    {
        const auto& entry = m_namespaces->entries[index];
        return {.size = entry.blockSize, .count = entry.blockCount};
    }

    // Returns the sysfs directory of the only namespace on this host.
    static fs::path findNamespaceDirectory()
    {
        for (const auto& entry : fs::recursive_directory_iterator("/sys/class/nvme-fabrics/ctl"))
            if (entry.path().filename() == "nsid")
                return entry.path().parent_path();
        return {};
    }

    // Two ports of one adapter
    sim::Port& m_port1 = port(ZEVUDE);
    sim::Port& m_port2 = port(ZEVUDE, 1);
    HBA_NAME m_name1 = wwpnOf(m_port1);
    HBA_NAME m_name2 = wwpnOf(m_port2);
    ListWithCapacity<RM_NvmeSubsystemList, 16> m_subsystems;
    ListWithCapacity<RM_NvmeSubsystemNsMap> m_namespaces;
};

}  // namespace

TEST_F(NvmeTest, ListsSubsystemsOfPortAndTheirNamespaces)
{
    // Each port sees one subsystem. Both ports have the same WWNN, so only their WWPNs can be used to distinguish them.
    std::copy_n(m_port1->wwnn, 8, m_port2->wwnn);
    sim::notifyChange(m_port2, sim::Change::Names);
    // The arguments of makeNamespace() are the id, the block size and the number of blocks.
    const HBA_NAME target1 =
        addTarget(m_port1, {makeNamespace(1, 512, 2000), makeNamespace(7, 4096, 1000)}, "nqn.first");
    const HBA_NAME target2 = addTarget(m_port2, {makeNamespace(1, 512, 3000)}, "nqn.second");
    EXPECT_THAT(readSubsystems(m_name2), ElementsAre("nqn.second"));
    EXPECT_THAT(readSubsystems(m_name1), ElementsAre("nqn.first"));
    EXPECT_EQ(m_subsystems->entries[0].targetPort, target1);
    EXPECT_EQ(m_subsystems->entries[0].targetNode, nameFromBytes(sim::findTarget(m_port1, target1.wwn)->wwnn));

    // The first subsystem has two namespaces. The host gives each of them a device name, such as nvme0n7. The last
    // number is the id of the namespace.
    constexpr uint32_t CAPACITY = 8;
    ASSERT_EQ(readNamespaces(m_name1, target1, "nqn.first", CAPACITY), RM_STATUS_OK);
    EXPECT_EQ(m_namespaces->count, CAPACITY) << "a successful call must not change the count";
    EXPECT_EQ(m_namespaces->entries[0].namespaceId, 1u);
    EXPECT_EQ(blocksOf(0), (Blocks{.size = 512, .count = 2000}));
    EXPECT_EQ(m_namespaces->entries[1].namespaceId, 7u);
    EXPECT_EQ(blocksOf(1), (Blocks{.size = 4096, .count = 1000}));
    EXPECT_EQ(std::string(m_namespaces->entries[1].osDeviceName).substr(strlen("nvme0")), "n7");

    // The list has space for only one of the two namespaces.
    EXPECT_EQ(readNamespaces(m_name1, target1, "nqn.first", 1), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(m_namespaces->count, 2u);

    // One argument is wrong in each of these calls: the port, the target, or the name of the subsystem.
    EXPECT_EQ(readNamespaces(m_name2, target1, "nqn.first"), RM_STATUS_ERROR_NVME_NO_SUBSYSTEM);
    EXPECT_EQ(readNamespaces(m_name1, target2, "nqn.first"), RM_STATUS_ERROR_NVME_NO_SUBSYSTEM);
    EXPECT_EQ(readNamespaces(m_name1, target1, "nqn"), RM_STATUS_ERROR_NVME_NO_SUBSYSTEM);
}

TEST_F(NvmeTest, ReportsSizeOfSubsystemList)
{
    // The port sees 11 targets with one subsystem each. A subsystem without a name must not be listed. The list has the
    // alphabetical order of the controllers' directories in sysfs, so the number 10 comes before 2.
    constexpr uint32_t SUBSYSTEMS = 11;
    std::vector<HBA_NAME> targets;
    for (uint32_t i = 0; i < SUBSYSTEMS; ++i)
        targets.push_back(addTarget(m_port1, {}, ("nqn." + std::to_string(i)).c_str()));
    addTarget(m_port1, {}, "nqn.(null)");
    EXPECT_THAT(readSubsystems(m_name1), ElementsAre("nqn.0", "nqn.1", "nqn.10", "nqn.2", "nqn.3", "nqn.4", "nqn.5",
                                                     "nqn.6", "nqn.7", "nqn.8", "nqn.9"));
    EXPECT_THAT(readSubsystems(m_name1, targets[3]), ElementsAre("nqn.3"));

    // If the list is too small, its count becomes the number of subsystems.
    const struct {
        const char* situation;
        HBA_NAME target;
        uint32_t capacity;
        RM_STATUS expectedStatus;
        uint32_t expectedCount;
    } rows[] = {
        {.situation = "all targets, one entry too few",
         .target = ALL_TARGETS,
         .capacity = SUBSYSTEMS - 1,
         .expectedStatus = RM_STATUS_ERROR_MORE_DATA,
         .expectedCount = SUBSYSTEMS},
        {.situation = "one target, no entry",
         .target = targets[3],
         .capacity = 0,
         .expectedStatus = RM_STATUS_ERROR_MORE_DATA,
         .expectedCount = 1},
        {.situation = "one target, one entry",
         .target = targets[3],
         .capacity = 1,
         .expectedStatus = RM_STATUS_OK,
         .expectedCount = 1},
        {.situation = "an unknown target",
         .target = UNKNOWN_NAME,
         .capacity = 5,
         .expectedStatus = RM_STATUS_ERROR_NVME_NO_TARGET,
         .expectedCount = 5},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.situation);
        m_subsystems->count = row.capacity;
        EXPECT_EQ(RIZ_GetNVMeSubsystemListLinux(m_name1, row.target, m_subsystems), row.expectedStatus);
        EXPECT_EQ(m_subsystems->count, row.expectedCount);
    }
}

TEST_F(NvmeTest, UsesFirstKnownBlockSizeOfNamespace)
{
    // Sysfs contains two block sizes for a namespace. The library reports the physical block size, or the logical block
    // size if the physical one is 0. If both are 0, it reports 512 bytes.
    constexpr uint64_t SIZE = 1 << 30, SECTOR_SIZE = 512;
    const HBA_NAME target = addTarget(m_port1, {makeNamespace(1, SECTOR_SIZE, SIZE / SECTOR_SIZE)}, "nqn.one");
    const fs::path directory = findNamespaceDirectory();

    // Sysfs also says whether the device nvme0c0n1 is hidden from users. If it is hidden, the library reports the
    // device that users see instead: nvme0n1.
    const struct {
        const char *physicalBlockSize, *logicalBlockSize, *isHidden;  // contents of the files in sysfs
        uint64_t expectedBlockSize;
        std::string expectedDevice;
    } rows[] = {
        {.physicalBlockSize = "4096",
         .logicalBlockSize = "512",
         .isHidden = "1",
         .expectedBlockSize = 4096,
         .expectedDevice = "nvme0n1"},
        {.physicalBlockSize = "0",
         .logicalBlockSize = "2048",
         .isHidden = "0",
         .expectedBlockSize = 2048,
         .expectedDevice = "nvme0c0n1"},
        {.physicalBlockSize = "0",
         .logicalBlockSize = "0",
         .isHidden = "1",
         .expectedBlockSize = 512,
         .expectedDevice = "nvme0n1"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "block size " << row.expectedBlockSize);
        std::ofstream(directory / "queue/physical_block_size") << row.physicalBlockSize << '\n';
        std::ofstream(directory / "queue/logical_block_size") << row.logicalBlockSize << '\n';
        std::ofstream(directory / "hidden") << row.isHidden << '\n';
        ASSERT_EQ(readNamespaces(m_name1, target, "nqn.one"), RM_STATUS_OK);
        EXPECT_EQ(blocksOf(0), (Blocks{.size = row.expectedBlockSize, .count = SIZE / row.expectedBlockSize}));
        EXPECT_EQ(m_namespaces->entries[0].osDeviceName, row.expectedDevice);
    }

    // Sysfs does not contain the size of the namespace.
    fs::remove(directory / "size");
    EXPECT_EQ(readNamespaces(m_name1, target, "nqn.one"), RM_STATUS_ERROR);
}

TEST_F(NvmeTest, ReportsWhySubsystemsCannotBeListed)
{
    // No port of this host is connected to an NVMe controller.
    EXPECT_THAT(readSubsystems(m_name1), ElementsAre());
    EXPECT_EQ(readNamespaces(m_name1, ALL_TARGETS, "nqn.one"), RM_STATUS_ERROR);

    // Only the first port is connected to a controller.
    const HBA_NAME target = addTarget(m_port1, {}, "nqn.one");
    EXPECT_THAT(readSubsystems(m_name2), ElementsAre());

    // An unknown port, and missing lists
    readSubsystems(UNKNOWN_NAME, ALL_TARGETS, RM_STATUS_ERROR_NOT_FOUND);
    EXPECT_EQ(readNamespaces(UNKNOWN_NAME, target, "nqn.one"), RM_STATUS_ERROR_NOT_FOUND);
    EXPECT_EQ(RIZ_GetNVMeSubsystemListLinux(m_name1, target, nullptr), RM_STATUS_ERROR);
    EXPECT_EQ(RIZ_GetNvmeNamespaceListLinux(m_name1, target, nullptr), RM_STATUS_ERROR);

    // The second port has no link.
    sim::setLink(m_port2, sim::LinkState::Down);
    readSubsystems(m_name2, ALL_TARGETS, RM_STATUS_ERROR_LINK_DOWN);
    EXPECT_EQ(readNamespaces(m_name2, target, "nqn.one"), RM_STATUS_ERROR_LINK_DOWN);

    // The SCSI host of the first port belongs to another driver. So the library does not find this port in sysfs. The
    // two functions have different status codes for this.
    const std::string driverFile = "/sys/class/scsi_host/host" + std::to_string(m_port1->scsiHost) + "/proc_name";
    std::ofstream(driverFile) << "other\n";
    readSubsystems(m_name1, ALL_TARGETS, RM_STATUS_ERROR_NOT_FOUND);
    EXPECT_EQ(readNamespaces(m_name1, target, "nqn.one"), RM_STATUS_ERROR_NVME_NO_SUBSYSTEM);

    // With the right driver, the subsystem is listed.
    std::ofstream(driverFile) << "frfc\n";
    EXPECT_THAT(readSubsystems(m_name1), ElementsAre("nqn.one"));
}

TEST_F(NvmeTest, FindsRemotePortOnlyOnItsScsiHost)
{
    // Only m_port1 sees the target. getSysfsNvmeTargetOSDeviceName() finds the name of the target's remote port in
    // sysfs, such as "rport-2:0-3".
    constexpr int FOUND = 0, NOT_FOUND = 1;
    constexpr int SCSI_BUS = 0, OTHER_BUS = 1;
    const HBA_NAME target = addTarget(m_port1, {}, "nqn.one");
    char name[256] = "";
    EXPECT_EQ(getSysfsNvmeTargetOSDeviceName(m_port2->scsiHost, SCSI_BUS, target, name), NOT_FOUND);
    EXPECT_EQ(getSysfsNvmeTargetOSDeviceName(m_port1->scsiHost, OTHER_BUS, target, name), NOT_FOUND);
    ASSERT_EQ(getSysfsNvmeTargetOSDeviceName(m_port1->scsiHost, SCSI_BUS, target, name), FOUND);
    EXPECT_EQ(name, "rport-" + std::to_string(m_port1->scsiHost) + ":0-" +
                        std::to_string(sim::findTarget(m_port1, target.wwn)->number));
}

TEST_F(NvmeTest, DoesNotSupportControllerIds)
{
    constexpr uint64_t UNUSED = 0;
    constexpr uint16_t OLD_ID = 7;
    const HBA_NAME target = addTarget(m_port1, {}, "nqn.one");
    uint16_t controllerId = OLD_ID;
    EXPECT_EQ(RIZ_GetCtrlID(m_name1, UNUSED, target, "nqn.one", &controllerId), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(controllerId, OLD_ID) << "the id must stay unchanged";
}
