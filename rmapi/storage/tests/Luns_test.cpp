// run: simhost
#include "rmapi/storage/Luns.h"

#include <gmock/gmock.h>

#include "RmAttributes.h"
#include "common/AttributeList.h"
#include "common/Bytes.h"
#include "common/Files.h"
#include "common/Settings.h"
#include "platform/simhost/Host.h"
#include "platform/testing/StorageTest.h"
#include "rmapi/adapters/commands/Mailbox.h"

using testing::ElementsAre;

namespace {

class LunTest : public StorageTest {
protected:
    LunTest()
    {
        getInstallDirPath(gInstallDir);
        initDirPaths();
        EXPECT_TRUE(replaceFile(sim::STARTED_SCRIPTS, ""));
    }

    // The tags of the list, which must be as long as it says.
    std::vector<uint16_t> build(uint32_t lun, uint16_t size = 2000)
    {
        m_list.assign(size, 0);
        uint32_t count = 0;
        uint16_t used = 0;
        m_status = buildLunAttributes(m_name, m_target, fcpLun(lun), m_list.data() + 4, &count, &used, size);
        memcpy(m_list.data(), &count, sizeof count);
        EXPECT_LE(used, size);
        std::vector<uint16_t> tags;
        Attribute entry;
        for (AttributeReader reader(m_list.data(), used); reader.next(entry);)
            tags.push_back(entry.tag);
        EXPECT_EQ(tags.size(), count);
        return tags;
    }

    template <typename T>
    T valueOf(uint16_t tag) const
    {
        Attribute entry{};
        EXPECT_TRUE(AttributeReader(m_list.data(), m_list.size()).find(tag, entry));
        EXPECT_EQ(entry.length, sizeof(T));
        return entry.length == sizeof(T) ? loadLe<T>(entry.value) : T{};
    }

    static std::string startedScripts()
    {
        std::string lines;
        EXPECT_TRUE(readWholeFile(sim::STARTED_SCRIPTS, lines));
        return lines;
    }

    sim::Port& m_port = port(0xE200);
    HBA_NAME m_name = nameOf(m_port);
    HBA_NAME m_target = addTarget(
        m_port, {{.number = 0, .blockSize = 4096, .blocks = 0x300000000}, {.number = 1, .type = 1}, {.number = 2}});
    std::vector<uint8_t> m_list;
    RM_STATUS m_status = 0;
};

}  // namespace

TEST_F(LunTest, DisksTellTheirSizeAndName)
{
    EXPECT_THAT(build(0), ElementsAre(LunInquiryData, LunOSDeviceName, LunCapacityData, LunBlockLength, LunLastBlock));
    EXPECT_EQ(valueOf<uint32_t>(LunBlockLength), 4096u);
    EXPECT_EQ(valueOf<uint64_t>(LunLastBlock), 0x2FFFFFFFFu);
    Attribute name;
    ASSERT_TRUE(AttributeReader(m_list.data(), m_list.size()).find(LunOSDeviceName, name));
    EXPECT_EQ(reinterpret_cast<const char*>(name.value),
              "/dev/" + std::string(sim::luns(m_port, *sim::findTarget(m_port, m_target.wwn))[0].device));

    EXPECT_THAT(build(1), ElementsAre(LunInquiryData)) << "a tape has neither";
    EXPECT_EQ(startedScripts(), "");
}

TEST_F(LunTest, TheLastBlockIsLeftOutIfTheCommandFor64BitsFails)
{
    sim::inject({.call = "SendFcpCmd", .times = 1, .result = 1});
    EXPECT_THAT(build(0), ElementsAre(LunInquiryData, LunOSDeviceName, LunCapacityData, LunBlockLength));
    EXPECT_EQ(m_status, RM_STATUS_OK);
}

TEST_F(LunTest, AListThatIsFullIsWhole)
{
    const std::vector<uint16_t> whole = build(0);
    std::vector<uint16_t> longest;
    for (uint16_t size = 4; longest != whole; ++size) {
        ASSERT_LT(size, 2000);
        const std::vector<uint16_t> tags = build(0, size);
        ASSERT_GE(tags.size(), longest.size()) << size;
        ASSERT_TRUE(std::equal(tags.begin(), tags.end(), whole.begin())) << size;
        EXPECT_EQ(m_status, tags.size() < 3 ? 191u : 0u) << size;
        longest = tags;
    }
}

TEST_F(LunTest, LunsThatDoNotAnswerAreLookedForOnce)
{
    sim::inject({.call = "HBA_SendScsiInquiry", .times = 1, .result = 1});
    sim::inject({.call = "HBA_SendReadCapacity", .times = 1, .result = 9});
    EXPECT_EQ(build(0).size(), 5u);
    EXPECT_EQ(startedScripts(), "lun_scan all\n");

    sim::inject({.call = "HBA_SendScsiInquiry", .times = 2, .result = 1});
    EXPECT_THAT(build(0), ElementsAre(LunOSDeviceName));
    EXPECT_EQ(m_status, 0u);
    EXPECT_EQ(startedScripts(), "lun_scan all\nlun_scan all\n");

    sim::inject({.call = "HBA_SendReadCapacity", .times = 2, .result = 9});
    EXPECT_THAT(build(0), ElementsAre(LunInquiryData, LunOSDeviceName));
    EXPECT_EQ(m_status, 0u);
}

TEST_F(LunTest, ListsOfOtherHostsChangeTheirByteOrder)
{
    ListWithRoom<RM_LUN_LIST> list;
    const uint8_t wire[] = {0, 0, 0, 1, 0, 0, 0, 2, 1, 2, 3, 4, 5, 6, 7, 8, 0, 3, 9, 6};
    memcpy(list.bytes, wire, sizeof wire);
    gHostEndian = 1;
    Swap_GLL_RM_LunList(list, 1);
    gHostEndian = 0;
    EXPECT_EQ(memcmp(list.bytes, wire, sizeof wire), 0);
    Swap_GLL_RM_LunList(list, 1);
    EXPECT_EQ(list->count, 1u);
    EXPECT_EQ(list->reserved, 2u);
    EXPECT_EQ(list->entries[0].maskState, 3);
    EXPECT_EQ(memcmp(list->entries[0].fcpLun, wire + 8, 8), 0);
    EXPECT_EQ(list->entries[0].flags, 6);
}
