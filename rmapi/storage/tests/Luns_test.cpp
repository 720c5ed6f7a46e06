// CTest runs this file on a simulated host.
#include "rmapi/storage/Luns.h"

#include <gmock/gmock.h>

#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "common/Bytes.h"
#include "common/Files.h"
#include "common/Settings.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "simulation/simhost/Host.h"
#include "simulation/testing/StorageTest.h"

using testing::ElementsAre;

namespace {

class LunTest : public StorageTest {
protected:
    LunTest()
    {
        getInstallDirPath(gInstallDir);
        initDirPaths();
        EXPECT_TRUE(replaceFile(sim::STARTED_SCRIPTS_FILE, ""));
    }

    // Builds the attribute list of a LUN in m_list, and stores the status in m_status. Returns the tags of the
    // attributes.
    std::vector<uint16_t> buildList(uint32_t lun, uint16_t capacity = 2000)
    {
        m_list.assign(capacity, 0);
        uint32_t count = 0;
        uint16_t usedSize = 0;
        uint8_t* entries = m_list.data() + sizeof count;
        m_status = buildLunAttributes(m_name, m_target, fcpLun(lun), entries, &count, &usedSize, capacity);
        memcpy(m_list.data(), &count, sizeof count);
        EXPECT_LE(usedSize, capacity);

        std::vector<uint16_t> tags;
        Attribute attribute;
        for (AttributeReader reader(m_list.data(), usedSize); reader.next(attribute);)
            tags.push_back(attribute.tag);
        EXPECT_EQ(tags.size(), count);
        return tags;
    }

    // Returns the value of an attribute in m_list.
    template <typename T>
    T valueOf(uint16_t tag) const
    {
        Attribute attribute{};
        EXPECT_TRUE(AttributeReader(m_list.data(), m_list.size()).find(tag, attribute));
        EXPECT_EQ(attribute.length, sizeof(T));
        return attribute.length == sizeof(T) ? loadLe<T>(attribute.value) : T{};
    }

    // Returns a line for each script that was started on the simulated host.
    static std::string readStartedScripts()
    {
        std::string lines;
        EXPECT_TRUE(readWholeFile(sim::STARTED_SCRIPTS_FILE, lines));
        return lines;
    }

    static constexpr uint32_t DISK = 0, TAPE = 1;  // LUNs of the target
    static constexpr uint8_t TAPE_TYPE = 1;        // SCSI device type
    static constexpr uint32_t BLOCK_SIZE = 4096;   // of the disk
    static constexpr uint64_t BLOCKS = 0x300000000;

    sim::Port& m_port = port(DIREZOV_G5);
    HBA_NAME m_name = wwpnOf(m_port);
    HBA_NAME m_target = addTarget(
        m_port, {{.number = DISK, .blockSize = BLOCK_SIZE, .blocks = BLOCKS}, {.number = TAPE, .type = TAPE_TYPE}});
    std::vector<uint8_t> m_list;
    RM_STATUS m_status = RM_STATUS_OK;
};

}  // namespace

TEST_F(LunTest, OnlyDisksHaveCapacityAndDeviceName)
{
    // buildList() builds the attribute list of a LUN, and returns the tags of the attributes. The list of a disk
    // contains its device name, and three attributes with its capacity.
    EXPECT_THAT(buildList(DISK),
                ElementsAre(LunInquiryData, LunOSDeviceName, LunCapacityData, LunBlockLength, LunLastBlock));
    EXPECT_EQ(valueOf<uint32_t>(LunBlockLength), BLOCK_SIZE);
    EXPECT_EQ(valueOf<uint64_t>(LunLastBlock), BLOCKS - 1);
    Attribute deviceName;
    ASSERT_TRUE(AttributeReader(m_list.data(), m_list.size()).find(LunOSDeviceName, deviceName));
    EXPECT_EQ(reinterpret_cast<const char*>(deviceName.value),
              "/dev/" + std::string(sim::luns(m_port, *sim::findTarget(m_port, m_target.wwn))[0].deviceName));

    // The list of a tape contains only the reply to the SCSI command INQUIRY.
    EXPECT_THAT(buildList(TAPE), ElementsAre(LunInquiryData));

    // If a LUN does not reply, the library starts a script that scans for new LUNs. Both LUNs have replied.
    EXPECT_EQ(readStartedScripts(), "");
}

TEST_F(LunTest, ListHasNoLastBlockIfReadCapacity16Fails)
{
    // The number of the last block needs 64 bits. The library reads it with READ CAPACITY(16), the only command that is
    // sent with SendFcpCmd(). This call fails, so the attribute LunLastBlock is missing.
    sim::injectFault({.call = "SendFcpCmd", .times = 1, .result = KDL_FAILED});
    EXPECT_THAT(buildList(DISK), ElementsAre(LunInquiryData, LunOSDeviceName, LunCapacityData, LunBlockLength));
    EXPECT_EQ(m_status, RM_STATUS_OK);
}

TEST_F(LunTest, ListThatIsFullContainsOnlyWholeAttributes)
{
    // A list with enough space contains five attributes. The last two of them only repeat values, and can be missing
    // without an error.
    constexpr size_t REQUIRED_ATTRIBUTES = 3;
    constexpr uint16_t SMALLEST_CAPACITY = 4, ENOUGH_FOR_ALL = 2000;
    const std::vector<uint16_t> allTags = buildList(DISK);

    // The list is built again and again, each time with one byte more. It must never contain fewer attributes than
    // before. The loop ends when the list contains all attributes.
    std::vector<uint16_t> previousTags;
    for (uint16_t capacity = SMALLEST_CAPACITY; previousTags != allTags; ++capacity) {
        SCOPED_TRACE(testing::Message() << "capacity " << capacity);
        ASSERT_LT(capacity, ENOUGH_FOR_ALL);
        const std::vector<uint16_t> tags = buildList(DISK, capacity);
        ASSERT_GE(tags.size(), previousTags.size());
        ASSERT_TRUE(std::equal(tags.begin(), tags.end(), allTags.begin())) << "the attributes must keep their order";
        EXPECT_EQ(m_status, tags.size() < REQUIRED_ATTRIBUTES ? RM_STATUS_ERROR_BUFFER_TOO_SMALL : RM_STATUS_OK);
        previousTags = tags;
    }
}

TEST_F(LunTest, ScansForLunOnceIfItDoesNotReply)
{
    // If INQUIRY or READ CAPACITY fails, the library sends the command a second time. Before the second INQUIRY, it
    // starts a script that scans for new LUNs.
    const std::string SCAN = "lun_scan all\n";

    // Both commands fail once, and succeed at the second attempt. So the list contains all five attributes.
    sim::injectFault({.call = "HBA_SendScsiInquiry", .times = 1, .result = HBA_STATUS_ERROR});
    sim::injectFault({.call = "HBA_SendReadCapacity", .times = 1, .result = HBA_STATUS_SCSI_CHECK_CONDITION});
    EXPECT_EQ(buildList(DISK).size(), 5u);
    EXPECT_EQ(readStartedScripts(), SCAN);

    // INQUIRY fails twice. So it is unknown whether the LUN is a disk, and its capacity is not read either.
    sim::injectFault({.call = "HBA_SendScsiInquiry", .times = 2, .result = HBA_STATUS_ERROR});
    EXPECT_THAT(buildList(DISK), ElementsAre(LunOSDeviceName));
    EXPECT_EQ(m_status, RM_STATUS_OK);
    EXPECT_EQ(readStartedScripts(), SCAN + SCAN);

    // READ CAPACITY fails twice. Only the capacity is missing.
    sim::injectFault({.call = "HBA_SendReadCapacity", .times = 2, .result = HBA_STATUS_SCSI_CHECK_CONDITION});
    EXPECT_THAT(buildList(DISK), ElementsAre(LunInquiryData, LunOSDeviceName));
    EXPECT_EQ(m_status, RM_STATUS_OK);
}

TEST_F(LunTest, ConvertsListOfRemoteHostToHostByteOrder)
{
    constexpr size_t FCP_LUN = 8;  // offset of the first entry's fcpLun
    const uint8_t sentList[] = {
        0, 0, 0, 1,              // count
        0, 0, 0, 2,              // reserved
        1, 2, 3, 4, 5, 6, 7, 8,  // fcpLun of the first entry
        0, 3,                    // maskState
        9,                       // reserved
        6,                       // flags
    };
    constexpr uint32_t LITTLE_ENDIAN_HOST = 0, BIG_ENDIAN_HOST = 1;
    constexpr int ENTRIES = 1;
    ListWithCapacity<RM_LUN_LIST> list;
    memcpy(list.bytes, sentList, sizeof sentList);

    // A big-endian host does not change the list.
    gHostEndian = BIG_ENDIAN_HOST;
    Swap_GLL_RM_LunList(list, ENTRIES);
    gHostEndian = LITTLE_ENDIAN_HOST;
    EXPECT_EQ(memcmp(list.bytes, sentList, sizeof sentList), 0);

    // A little-endian host reverses the bytes of each number. fcpLun is not a number, and does not change.
    Swap_GLL_RM_LunList(list, ENTRIES);
    EXPECT_EQ(list->count, 1u);
    EXPECT_EQ(list->reserved, 2u);
    EXPECT_EQ(list->entries[0].maskState, 3);
    EXPECT_EQ(memcmp(list->entries[0].fcpLun, sentList + FCP_LUN, 8), 0);
    EXPECT_EQ(list->entries[0].flags, 6);
}
