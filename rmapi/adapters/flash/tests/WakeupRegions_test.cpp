// run: simhost
#include <algorithm>
#include <numeric>
#include <string>
#include <vector>

#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/Wakeup.h"
#include "simulation/adapters/Names.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/TestFolder.h"

namespace {

class WakeupRegions : public StartedAdapterTest {
protected:
    std::vector<uint8_t> fill(const sim::Port& port, int region, size_t size)
    {
        std::vector<uint8_t> content(size);
        std::iota(content.begin(), content.end(), static_cast<uint8_t>(region));
        port.writeBlob("region/" + std::to_string(region), content.data(), size);
        return content;
    }

    sim::Port& old = port(0xF100);
    uint8_t read[400] = {};
    uint32_t size = 0;
};

}  // namespace

TEST_F(WakeupRegions, AreReadFromAnOffset)
{
    for (const sim::Port* port : {&old, &this->port(0xE300)}) {
        const std::vector<uint8_t> content = fill(*port, 12, 300);
        EXPECT_EQ(DumpConfigurationData((*port)->board, read, 12, 15, 20, &size), 0u);
        EXPECT_EQ(size, 60u);
        EXPECT_TRUE(std::equal(read, read + 60, &content[20]));
        EXPECT_EQ(read[60], 0);
    }
    EXPECT_EQ(DumpConfigurationData(port(0xE300)->board, read, 13, 15, 0, &size), 4u);  // never written
}

TEST_F(WakeupRegions, MailboxBoundsWhatTheAdapterClaims)
{
    fill(old, 12, 300);
    EXPECT_EQ(DumpConfigurationData(old->board, read, 12, 80, 0, &size), 0u);
    EXPECT_EQ(size, 236u);
    old.changeSetting("claimed-length", "4000");
    std::fill(std::begin(read), std::end(read), 0xEE);
    EXPECT_EQ(DumpConfigurationData(old->board, read, 12, 15, 0, &size), 0u);
    EXPECT_EQ(size, 60u);
    EXPECT_EQ(read[60], 0xEE);
}

TEST_F(WakeupRegions, OneIsReadInPieces)
{
    const std::vector<uint8_t> content = fill(old, 21, 324);
    EXPECT_EQ(DumpConfigurationData(old->board, read, 21, 1, 0, &size), 0u);
    EXPECT_EQ(size, 324u);
    EXPECT_TRUE(std::equal(content.begin(), content.end(), read));
    sim::injectFault({.board = old->board, .skip = 1, .status = 0xFC});
    EXPECT_EQ(DumpConfigurationData(old->board, read, 21, 1, 0, &size), 252u);
    EXPECT_EQ(gErrorData.load(), (ErrorData{MBX_DUMP_MEMORY, 0xFC}));
}

TEST_F(WakeupRegions, AreWrittenFromFiles)
{
    const TestFolder folder;
    const std::string path = folder.write("region", std::string(68, 'r'));
    const struct {
        uint16_t region;
        uint32_t result;
        size_t size;
    } rows[] = {{4, 0, 60}, {7, 0, 68}, {15, 0, 12}, {16, 0, 8}, {8, 0xFFF30008, 0}, {17, 0xFFF30011, 0}};
    for (const auto& row : rows) {
        EXPECT_EQ(LoadConfigImage(old->board, path.c_str(), row.region), row.result);
        std::vector<uint8_t> stored;
        old.readBlob("region/" + std::to_string(row.region), stored);
        EXPECT_EQ(stored, std::vector<uint8_t>(row.size, 'r'));
    }
    EXPECT_EQ(LoadConfigImage(old->board, folder.path("none").c_str(), 4), IMAGE_CANNOT_OPEN);
    EXPECT_EQ(LoadConfigImage(old->board, folder.write("short", "r").c_str(), 4), IMAGE_END_OF_FILE);
    ASSERT_EQ(mkfifo(folder.path("pipe").c_str(), 0600), 0);
    EXPECT_EQ(LoadConfigImage(old->board, folder.path("pipe").c_str(), 4), IMAGE_CANNOT_OPEN);
}

TEST_F(WakeupRegions, AreMadeAnew)
{
    fill(old, 12, 60);
    EXPECT_EQ(InitializeRegion(old->board, 12, 60), 0u);
    EXPECT_EQ(CleanupRegionConfig(old->board), 0u);
    EXPECT_EQ(DumpConfigurationData(old->board, read, 12, 15, 0, &size), 0xFFFFFFFF);
    EXPECT_EQ(gErrorData.load(), (ErrorData{MBX_DUMP_MEMORY, 0xFFF7}));
}

TEST_F(WakeupRegions, NamesComeInBothMailboxes)
{
    SliMailbox mailbox;
    EXPECT_EQ(ReadNvramParams(old->board, &mailbox), 0u);
    EXPECT_EQ(mailbox.word(5), loadBe<uint32_t>(sim::flashNames(old).wwpn));
    const sim::Port& sli4 = port(0xE300);
    Sli4Mailbox extended;
    EXPECT_EQ(ReadNvramParamsSLI4(sli4->board, &extended), 0u);
    EXPECT_EQ(memcmp(extended.bytes + 20, sim::flashNames(sli4).wwpn, 8), 0);

    sim::injectFault({.board = sli4->board, .command = MBX_READ_NV, .result = 2, .status = 0x12});
    EXPECT_EQ(ReadNvramParamsSLI4(sli4->board, &extended), 2u);
    EXPECT_EQ(gErrorData.load(), (ErrorData{MBX_READ_NV, 0x12}));
}
