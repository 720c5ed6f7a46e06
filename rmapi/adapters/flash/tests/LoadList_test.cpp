// run: simhost
#include "rmapi/adapters/flash/LoadList.h"

#include <string>
#include <vector>

#include "rmapi/adapters/commands/Mailbox.h"
#include "simulation/adapters/Control.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

constexpr uint32_t FLASH_LIST = 0x79C, RAM_LIST = 0x794;
constexpr uint32_t TEST_PROGRAM = 0x00F81000;

class LoadLists : public StartedAdapterTest {
protected:
    void writeMemory(uint32_t address, const std::vector<uint32_t>& words)
    {
        char name[32];
        snprintf(name, sizeof name, "memory/%08x", address);
        adapter.writeBlob(name, words.data(), words.size() * 4);
    }
    // Writes a linked list with nodes at 0x100, 0x140 and so on. The last node points to the head. The caller passes
    // the first word of each program id.
    void writeFlashList(const std::vector<uint32_t>& ids)
    {
        writeMemory(FLASH_LIST, {0x100});
        for (uint32_t i = 0; i < ids.size(); ++i) {
            const uint32_t node = 0x100 + i * 0x40;
            writeMemory(node, {i + 1 < ids.size() ? node + 0x40 : FLASH_LIST, 0, 0x900000, 0x1000, ids[i], i});
        }
    }
    std::vector<uint32_t> readIds(uint32_t (*read)(int, LoadList*), uint32_t expectedStatus = 0)
    {
        EXPECT_EQ(read(adapter->board, &list), expectedStatus);
        std::vector<uint32_t> ids;
        for (uint32_t i = 0; i < list.count; ++i)
            ids.push_back(list.entries[i].id.words[0]);
        return ids;
    }

    const sim::Port& adapter = port(0xF100);
    LoadList list{};
};

}  // namespace

TEST_F(LoadLists, ContainIdsAndDescriptions)
{
    EXPECT_EQ(readIds(ReadFlashLoadList),
              (std::vector<uint32_t>{0x02732092, 0x06732092, 0x07732092, 0x0B732092, 0x03795317, 0x00F81011}));
    EXPECT_STREQ(list.entries[0].description, "Functional Firmware");
    EXPECT_STREQ(list.entries[4].description, "UB5.30A7");
    EXPECT_STREQ(list.entries[5].description, "Test Program");
    EXPECT_EQ(readIds(ReadRamLoadList), (std::vector<uint32_t>{0x02732092, 0x06732092, 0x07732092, 0x0B732092}));
    EXPECT_STREQ(list.entries[3].description, "SLI-3 Overlay");
}

TEST_F(LoadLists, CanBeReadOneByOne)
{
    constexpr uint32_t END_OF_LIST = 2;
    uint32_t cursor = 0, count = 0;
    LoadListEntry entry;
    while (GetNextFlashEntry(adapter->board, &entry, &cursor) == 0)
        ++count;
    EXPECT_EQ(count, 6u);
    EXPECT_EQ(GetNextFlashEntry(adapter->board, &entry, &cursor), END_OF_LIST);
    for (cursor = count = 0; GetNextRamEntry(adapter->board, &entry, &cursor) == 0;)
        ++count;
    EXPECT_EQ(count, 4u);
}

TEST_F(LoadLists, CanBeEmpty)
{
    writeMemory(FLASH_LIST, {FLASH_LIST});
    writeMemory(RAM_LIST, {0});
    constexpr uint32_t EMPTY_LIST = 1;
    EXPECT_TRUE(readIds(ReadFlashLoadList, EMPTY_LIST).empty());
    EXPECT_TRUE(readIds(ReadRamLoadList, EMPTY_LIST).empty());
}

TEST_F(LoadLists, SkipEmptyNodes)
{
    writeFlashList({0, TEST_PROGRAM, 0xFFFFFFFF, 0, TEST_PROGRAM + 1, 0, 0});
    EXPECT_EQ(readIds(ReadFlashLoadList), (std::vector<uint32_t>{TEST_PROGRAM, TEST_PROGRAM + 1}));
}

TEST_F(LoadLists, EndIfLinkedListContainsLoop)
{
    const std::vector<uint32_t> expected = {TEST_PROGRAM, TEST_PROGRAM + 1};
    writeFlashList({TEST_PROGRAM, 0, TEST_PROGRAM + 1, 0});
    // The fourth node points to the first one, then to the second one, and then to no node.
    writeMemory(0x1C0, {0x100});
    EXPECT_EQ(readIds(ReadFlashLoadList), expected);
    writeMemory(0x1C0, {0x140});
    EXPECT_EQ(readIds(ReadFlashLoadList), expected);
    writeMemory(0x1C0, {0});
    EXPECT_EQ(readIds(ReadFlashLoadList), expected);

    // A loop that contains only empty nodes
    writeFlashList({0, 0});
    writeMemory(0x140, {0x100});
    uint32_t cursor = 0;
    LoadListEntry entry;
    EXPECT_EQ(GetNextFlashEntry(adapter->board, &entry, &cursor), 2u);
}

TEST_F(LoadLists, EndAtMaximumLength)
{
    std::vector<uint32_t> ids(25, TEST_PROGRAM);
    writeFlashList(ids);
    ids.resize(LOAD_LIST_ENTRIES);
    EXPECT_EQ(readIds(ReadFlashLoadList), ids);
}

TEST_F(LoadLists, KeepProgramsReadBeforeFailure)
{
    // Reading the head needs one command, and each program five: one for its node and four for its description.
    sim::injectFault(
        {.board = adapter->board, .command = MBX_DUMP_MEMORY, .skip = 1 + 2 * 5, .result = 1, .status = 1});
    EXPECT_EQ(readIds(ReadFlashLoadList, MBX_READ_FAILED).size(), 2u);
}

TEST_F(LoadLists, ReadDescriptionsOnlyFromTheirProgram)
{
    constexpr uint32_t PROGRAM = 0x900000, LINK = 0x20000, FIRMWARE = 0x02731000;
    const auto describe = [&](uint32_t id, uint32_t size, short fromFlash = 1) {
        LoadListEntry entry{{0, 0, PROGRAM, size}, {id, 0}, "before"};
        const int result = GetProgramDescription(adapter->board, fromFlash, &entry);
        return result ? std::to_string(result) : entry.description;
    };
    const auto text = [](const char(&characters)[25]) {
        std::vector<uint32_t> words;
        for (int i = 0; i < 24; i += 4)
            words.push_back(loadBe<uint32_t>(characters + i));
        return words;
    };
    // The header contains the link address. The pointer at byte 8 of the body leads to the description.
    writeMemory(PROGRAM + 28, {LINK});
    writeMemory(PROGRAM + 48 + 8, {LINK + 0x42});  // the lower two bits of the pointer are ignored
    writeMemory(PROGRAM + 48 + 0x40, text("A line\nand more........."));
    EXPECT_EQ(describe(FIRMWARE, 0x1000), "A line");
    EXPECT_EQ(describe(FIRMWARE, 48 + 0x40), "A line");
    EXPECT_EQ(describe(FIRMWARE, 48 + 0x3C), "-1");
    EXPECT_EQ(describe(FIRMWARE, 48 + 4), "-1");
    writeMemory(PROGRAM + 48 + 0x40, text("a text that does not end"));
    EXPECT_EQ(describe(FIRMWARE, 0x1000), "");
    writeMemory(PROGRAM + 48 + 8, {LINK - 4});
    EXPECT_EQ(describe(FIRMWARE, 0x1000), "-1");

    writeMemory(PROGRAM + 12, {0x08});  // the program has a longer header, and so its body begins later
    writeMemory(PROGRAM + 100 + 8, {LINK + 0x80});
    writeMemory(PROGRAM + 100 + 0x80, text("Extended\0..............."));
    EXPECT_EQ(describe(FIRMWARE, 0x1000), "Extended");

    EXPECT_EQ(describe(0, 0), "<Available>");
    EXPECT_EQ(describe(0xFFFFFFFF, 0), "<Available>");
    EXPECT_EQ(describe(0x0C000000, 0), "<Unknown>");
}
