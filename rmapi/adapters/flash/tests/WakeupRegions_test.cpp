// run: simhost
#include <algorithm>
#include <numeric>
#include <string>
#include <vector>

#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/Wakeup.h"
#include "simulation/adapters/Names.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/TestFolder.h"

namespace {

class WakeupRegions : public StartedAdapterTest {
protected:
    std::vector<uint8_t> writeRegion(const sim::Port& port, int region, size_t size)
    {
        std::vector<uint8_t> content(size);
        std::iota(content.begin(), content.end(), static_cast<uint8_t>(region));
        port.writeBlob("region/" + std::to_string(region), content.data(), size);
        return content;
    }

    sim::Port& sli3 = port(0xF100);
    uint8_t read[400] = {};
    uint32_t size = 0;
};

}  // namespace

TEST_F(WakeupRegions, AreReadFromOffset)
{
    for (const sim::Port* port : {&sli3, &this->port(0xE300)}) {
        const std::vector<uint8_t> content = writeRegion(*port, 12, 300);
        EXPECT_EQ(DumpConfigurationData((*port)->board, read, 12, 15, 20, &size), 0u);
        EXPECT_EQ(size, 60u);
        EXPECT_TRUE(std::equal(read, read + 60, &content[20]));
        EXPECT_EQ(read[60], 0);
    }
    EXPECT_EQ(DumpConfigurationData(port(0xE300)->board, read, 13, 15, 0, &size), uint32_t{KDL_DUMP_NEVER_WRITTEN});
}

TEST_F(WakeupRegions, AreLimitedToMailboxSize)
{
    writeRegion(sli3, 12, 300);
    EXPECT_EQ(DumpConfigurationData(sli3->board, read, 12, 80, 0, &size), 0u);
    EXPECT_EQ(size, 236u);
    // The adapter reports more bytes than the mailbox contains.
    sli3.changeSetting("claimed-length", "4000");
    std::fill(std::begin(read), std::end(read), 0xEE);
    EXPECT_EQ(DumpConfigurationData(sli3->board, read, 12, 15, 0, &size), 0u);
    EXPECT_EQ(size, 60u);
    EXPECT_EQ(read[60], 0xEE);
}

TEST_F(WakeupRegions, AreReadInPiecesIfLong)
{
    const std::vector<uint8_t> content = writeRegion(sli3, 21, 324);
    EXPECT_EQ(DumpConfigurationData(sli3->board, read, 21, 1, 0, &size), 0u);
    EXPECT_EQ(size, 324u);
    EXPECT_TRUE(std::equal(content.begin(), content.end(), read));
    // The second piece cannot be read.
    sim::injectFault({.board = sli3->board, .skip = 1, .status = MAILBOX_STATUS_HARD_FAILURE});
    EXPECT_EQ(DumpConfigurationData(sli3->board, read, 21, 1, 0, &size), uint32_t{MAILBOX_STATUS_HARD_FAILURE});
    EXPECT_EQ(gErrorData.load(), (ErrorData{MBX_DUMP_MEMORY, MAILBOX_STATUS_HARD_FAILURE}));
}

TEST_F(WakeupRegions, AreWrittenFromFiles)
{
    const TestFolder folder;
    const std::string path = folder.write("region", std::string(68, 'r'));
    const struct {
        uint16_t region;
        uint32_t result;
        size_t size;
    } rows[] = {
        {4, 0, 60}, {7, 0, 68}, {15, 0, 12}, {16, 0, 8}, {8, NO_REGION_IMAGE | 8, 0}, {17, NO_REGION_IMAGE | 17, 0}};
    for (const auto& row : rows) {
        EXPECT_EQ(LoadConfigImage(sli3->board, path.c_str(), row.region), row.result);
        std::vector<uint8_t> stored;
        sli3.readBlob("region/" + std::to_string(row.region), stored);
        EXPECT_EQ(stored, std::vector<uint8_t>(row.size, 'r'));
    }
    // Files that cannot be used
    EXPECT_EQ(LoadConfigImage(sli3->board, folder.path("none").c_str(), 4), IMAGE_CANNOT_OPEN);
    EXPECT_EQ(LoadConfigImage(sli3->board, folder.write("short", "r").c_str(), 4), IMAGE_END_OF_FILE);
    ASSERT_EQ(mkfifo(folder.path("pipe").c_str(), 0600), 0);
    EXPECT_EQ(LoadConfigImage(sli3->board, folder.path("pipe").c_str(), 4), IMAGE_CANNOT_OPEN);
}

TEST_F(WakeupRegions, CanBeCreatedAgain)
{
    writeRegion(sli3, 12, 60);
    EXPECT_EQ(InitializeRegion(sli3->board, 12, 60), 0u);
    EXPECT_EQ(CleanupRegionConfig(sli3->board), 0u);
    EXPECT_EQ(DumpConfigurationData(sli3->board, read, 12, 15, 0, &size), 0xFFFFFFFF);
    constexpr uint16_t NEVER_WRITTEN = 0xFFF7;
    EXPECT_EQ(gErrorData.load(), (ErrorData{MBX_DUMP_MEMORY, NEVER_WRITTEN}));
}

TEST_F(WakeupRegions, ContainNamesInBothKindsOfMailbox)
{
    SliMailbox mailbox;
    EXPECT_EQ(ReadNvramParams(sli3->board, &mailbox), 0u);
    EXPECT_EQ(mailbox.word(5), loadBe<uint32_t>(sim::flashNames(sli3).wwpn));
    const sim::Port& sli4 = port(0xE300);
    Sli4Mailbox extended;
    EXPECT_EQ(ReadNvramParamsSLI4(sli4->board, &extended), 0u);
    EXPECT_EQ(memcmp(extended.bytes + 20, sim::flashNames(sli4).wwpn, 8), 0);

    sim::injectFault({.board = sli4->board, .command = MBX_READ_NV, .result = 2, .status = 0x12});
    EXPECT_EQ(ReadNvramParamsSLI4(sli4->board, &extended), 2u);
    EXPECT_EQ(gErrorData.load(), (ErrorData{MBX_READ_NV, 0x12}));
}
