// run: simhost
#include <algorithm>
#include <string>
#include <vector>

#include "MakerIds.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestMailbox.h"

using Dump = AdapterTest;

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint8_t DUMP = 0x17;
constexpr uint8_t UPDATE = 0x1B;
constexpr uint8_t ERASE = 0x01;
constexpr uint16_t NEVER_WRITTEN = static_cast<uint16_t>(-9);
constexpr uint32_t MISSING = static_cast<uint32_t>(-11);

// A region or page as callers of older boards read it, through a buffer of its own.
int read(const sim::Port& port, uint8_t type, uint16_t number, Bytes& content, TestMailbox& mailbox)
{
    content.resize(1000);
    mailbox = TestMailbox(DUMP).setByte(4, type | 0x30).setHalfWord(8, number).setWord(16, 250);
    const int result = KDL_IssueMboxWithRetryEx(port->board, mailbox.bytes, content.data(), 5, 250, 250, 3, 100);
    content.resize(result == 0 ? mailbox.word(16) : 0);
    return result;
}

int write(const sim::Port& port, uint16_t region, Bytes content, TestMailbox& mailbox)
{
    const auto size = static_cast<uint16_t>(content.size());
    content.resize(1000);
    mailbox = TestMailbox(UPDATE)
                  .setByte(4, KDL_REGION_WRITE | 0x30)
                  .setHalfWord(8, region)
                  .setHalfWord(10, size)
                  .setWord(16, size);
    return KDL_IssueMboxWithRetryEx(port->board, mailbox.bytes, content.data(), 5, size / 4, size / 4, 3, 100);
}

// Words of memory.
std::vector<uint32_t> memory(const sim::Port& port, uint32_t address, uint32_t count)
{
    TestMailbox mailbox(DUMP);
    mailbox.setByte(4, 1).setWord(12, address).setWord(16, count);
    EXPECT_EQ(IssueMbox(port->board, mailbox.bytes, 256, (count + 6) * 4), 0);
    std::vector<uint32_t> words;
    for (uint32_t i = 0; i < count; ++i)
        words.push_back(mailbox.word(20 + i * 4));
    return words;
}

}  // namespace

TEST_F(Dump, OldBoardsKeepRegionsThatOthersCanRead)
{
    const sim::Port& port = this->port(0xF100);
    TestMailbox mailbox(0);
    Bytes content;
    EXPECT_EQ(read(port, 2, 8, content, mailbox), KDL_MAILBOX_FAILED);
    EXPECT_EQ(mailbox.status(), NEVER_WRITTEN);
    EXPECT_EQ(read(port, 2, 200, content, mailbox), KDL_MAILBOX_FAILED);
    EXPECT_EQ(mailbox.status(), 0xE0);

    const Bytes boot = {'B', 'I', 'O', 'S', 1, 2, 3, 4, 5, 6, 7, 8};
    ASSERT_EQ(write(port, 8, boot, mailbox), 0);
    EXPECT_TRUE(runInOtherProcess([&] { return read(port, 2, 8, content, mailbox) == 0 && content == boot; }));
}

TEST_F(Dump, RegionsOfNamesAreInTheOrderOfTheirAdapter)
{
    const sim::Port& old = this->port(0xF100);
    TestMailbox mailbox(0);
    Bytes content;
    for (uint16_t region : {0, 16}) {
        ASSERT_EQ(read(old, 2, region, content, mailbox), 0);
        for (size_t i = 0; i < 8; ++i)
            EXPECT_EQ(content[i ^ 3], old->factoryWwpn[i]) << region;
    }

    const sim::Port& fresh = this->port(0xE200);
    for (uint32_t region : {0, 32}) {
        uint8_t bytes[1000];
        uint32_t length = sizeof bytes;
        ASSERT_EQ(KDL_IssueDumpMBox(fresh->board, KDL_DUMP_REGION, 0, region, 0, bytes, &length), 0);
        EXPECT_EQ(length, region == 0 ? 20u : 8u);
        EXPECT_EQ(bytes[0], region == 0 ? 0x10 : 0);
        EXPECT_EQ(memcmp(bytes + 1, fresh->factoryWwpn + 1, 7), 0) << region;
    }
}

TEST_F(Dump, Sli4RegionsAreWrittenErasedAndMade)
{
    const sim::Port& port = this->port(0xE200);
    uint8_t bytes[64] = "EFIB";
    uint32_t length = sizeof bytes, result = 0;
    EXPECT_EQ(KDL_IssueDumpMBox(port->board, KDL_DUMP_REGION, 0, 10, 0, bytes, &length), 4);
    ASSERT_EQ(KDL_IssueUpdateCfgMBox(port->board, KDL_REGION_WRITE, 10, bytes, sizeof bytes, &result), 0);
    char tail[16] = {};
    length = sizeof tail;
    ASSERT_EQ(KDL_IssueDumpMBox(port->board, KDL_DUMP_REGION, 0, 10, 2, tail, &length), 0);
    EXPECT_STREQ(tail, "IB");

    ASSERT_EQ(KDL_IssueUpdateCfgMBox(port->board, KDL_REGION_ERASE, 10, nullptr, 0, &result), 0);
    EXPECT_NE(KDL_IssueUpdateCfgMBox(port->board, KDL_REGION_WRITE, 10, bytes, sizeof bytes, &result), 0);
    EXPECT_EQ(result, MISSING);
    ASSERT_EQ(KDL_IssueUpdateCfgMBox(port->board, KDL_REGION_CREATE, 10, nullptr, 64, &result), 0);
    EXPECT_EQ(KDL_IssueUpdateCfgMBox(port->board, KDL_REGION_WRITE, 10, bytes, sizeof bytes, &result), 0);
}

// A missing region is made in the sector that the first program's address leads to.
TEST_F(Dump, MissingRegionsAreRebuilt)
{
    for (uint16_t device : {0xF100, 0xFE00}) {
        SCOPED_TRACE(device);
        const sim::Port& port = this->port(device);
        port.changeSetting("missing-regions", "8 9");
        TestMailbox mailbox(0);
        const Bytes boot(60, 0x42);
        EXPECT_EQ(write(port, 9, boot, mailbox), KDL_MAILBOX_FAILED);
        EXPECT_EQ(mailbox.status(), 1);
        EXPECT_EQ(mailbox.word(12), MISSING);
        TestMailbox create(UPDATE);
        create.setByte(4, KDL_REGION_CREATE | 0x10).setHalfWord(8, 9).setHalfWord(10, 60).setWord(16, 60);
        EXPECT_NE(TestMailbox(create).issue(port), 0) << "nothing was erased yet";

        const uint32_t node = memory(port, 0x79C, 1)[0];
        const uint32_t layout = memory(port, node, 6)[2] & 0xFFFFF;
        ASSERT_EQ(layout, device == 0xF100 ? 0x20000u : 0x40004u);
        const uint32_t sector = (layout == 0x20000 ? 0x70000 : 0x1E0000) + 9 * 4096;
        EXPECT_NE(TestMailbox(ERASE).setWord(4, 0x2A).setWord(8, sector).issue(port), 0) << "locked";
        ASSERT_EQ(TestMailbox(ERASE).setWord(4, FLASH_UNLOCK << 8 | 0x2A).setWord(8, sector).issue(port), 0);
        ASSERT_EQ(TestMailbox(UPDATE).setByte(4, KDL_REGION_CLEAN_UP | 0x10).issue(port), 0);
        ASSERT_EQ(create.issue(port), 0);
        EXPECT_EQ(write(port, 9, boot, mailbox), 0);
    }
}

TEST_F(Dump, LoadListsLeadToReadablePrograms)
{
    const sim::Port& port = this->port(0xF100);
    std::vector<std::string> texts;
    std::vector<uint32_t> types;
    for (uint32_t node = memory(port, 0x79C, 1)[0]; node != 0x79C && texts.size() < 20;) {
        const std::vector<uint32_t> entry = memory(port, node, 6);
        const std::vector<uint32_t> header = memory(port, entry[2], 12);
        EXPECT_EQ(header[1], entry[4]);
        types.push_back(entry[4] >> 24);
        const uint32_t body = entry[2] + 48;
        const uint32_t pointer = memory(port, body + (types.back() ? 8 : 4), 1)[0];
        std::string text;
        for (uint32_t word : memory(port, body + pointer - header[7], 6)) {
            for (int shift = 24; shift >= 0 && word >> shift & 0xFF; shift -= 8)
                text += static_cast<char>(word >> shift);
        }
        texts.push_back(text);
        node = entry[0];
    }
    EXPECT_EQ(types, (std::vector<uint32_t>{2, 6, 7, 11, 3, 0}));
    EXPECT_EQ(texts[1], "SLI-1 Overlay");

    // One that is deleted is gone from the list.
    const std::vector<uint32_t> first = memory(port, memory(port, 0x79C, 1)[0], 6);
    ASSERT_EQ(TestMailbox(0x1D).setByte(4, 1).setWord(8, first[4]).setWord(12, first[5]).issue(port), 0);
    EXPECT_EQ(memory(port, memory(port, 0x79C, 1)[0], 6)[4] >> 24, 6u);
}

TEST_F(Dump, TestsLayTheirOwnWordsIntoMemory)
{
    const sim::Port& port = this->port(0xF100);
    const uint32_t loop[] = {0x79C, 0x12345678};
    port.writeBlob("memory/0000079c", loop, sizeof loop);
    EXPECT_EQ(memory(port, 0x79C, 2), (std::vector<uint32_t>{0x79C, 0x12345678}));
    uint8_t bytes[2];
    ASSERT_EQ(ReadMem(port->board, bytes, 0x7A1, sizeof bytes), 0);
    EXPECT_EQ(bytes[0], 0x56);
    EXPECT_EQ(bytes[1], 0x34);
}

TEST_F(Dump, TransceiverPagesComeAsEachKindHandsThemOut)
{
    Bytes old;
    TestMailbox mailbox(0);
    ASSERT_EQ(read(this->port(0xF100), 3, 0xA0, old, mailbox), 0);
    ASSERT_EQ(old.size(), 256u);
    EXPECT_EQ(old[0 ^ 3], 0x03);
    EXPECT_EQ(old[60 ^ 3] << 8 | old[61 ^ 3], 850);

    const sim::Port& port = this->port(0xE200);
    uint8_t page[256];
    uint32_t length = sizeof page;
    ASSERT_EQ(KDL_IssueDumpMBox(port->board, KDL_DUMP_TRANSCEIVER, 0, 0xA2, 0, page, &length), 0);
    EXPECT_EQ(loadLe<uint16_t>(page + 96), port->temperature * 256);
    port.changeSetting("transceiver", "none");
    EXPECT_EQ(KDL_IssueDumpMBox(port->board, KDL_DUMP_TRANSCEIVER, 0, 0xA2, 0, page, &length), 3);
}

TEST_F(Dump, SensorTellsTemperatureAndLimits)
{
    sim::Port& port = this->port(0xF100);
    sim::setTemperature(port, 77, false);
    TestMailbox mailbox(DUMP);
    ASSERT_EQ(mailbox.setByte(4, 0x14).setHalfWord(8, 0x1040).setWord(16, 5).issue(port), 0);
    EXPECT_EQ(mailbox.word(20), 77u);
    EXPECT_EQ(mailbox.word(24), port.settingNumber("temperature.critical"));
    EXPECT_EQ(mailbox.word(28), port.settingNumber("temperature.warning"));
    EXPECT_NE(TestMailbox(DUMP).setByte(4, 0x14).setHalfWord(8, 0x1040).setWord(16, 5).issue(this->port(0xF900)), 0);
}
