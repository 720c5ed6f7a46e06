// CTest runs this file on a simulated host.
#include "rmapi/adapters/flash/LoadList.h"

#include <string>
#include <vector>

#include "rmapi/adapters/commands/Mailbox.h"
#include "simulation/adapters/Control.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

using Words = std::vector<uint32_t>;

// The adapter has two linked lists of programs. These are the addresses of their heads in the adapter's memory.
constexpr uint32_t FLASH_LIST = 0x79C, RAM_LIST = 0x794;

constexpr uint32_t SUCCESS = 0, EMPTY_LIST = 1, END_OF_LIST = 2;  // results of the functions that read a list
constexpr uint32_t PROGRAM_1 = 0x00F81000, PROGRAM_2 = 0x00F81001;

class LoadLists : public StartedAdapterTest {
protected:
    void writeMemory(uint32_t address, const Words& words)
    {
        char name[32];
        snprintf(name, sizeof name, "memory/%08x", address);
        adapter.writeBlob(name, words.data(), words.size() * 4);
    }
    // Returns the address at which the test writes the node with this index.
    static uint32_t nodeAddress(size_t index) { return 0x100 + uint32_t(index) * 0x40; }

    // Writes a linked list. Each element of `ids` is the first word of a program's id, or 0 for a node without a
    // program.
    void writeFlashList(const Words& ids)
    {
        constexpr uint32_t UNUSED = 0, ADDRESS = 0x900000, SIZE = 0x1000;
        writeMemory(FLASH_LIST, {nodeAddress(0)});
        for (uint32_t i = 0; i < ids.size(); ++i) {
            const uint32_t next = i + 1 < ids.size() ? nodeAddress(i + 1) : FLASH_LIST;
            writeMemory(nodeAddress(i), {next, UNUSED, ADDRESS, SIZE, ids[i], i});
        }
    }
    // Changes the first word of a node, which is the address of the next node.
    void setNextNode(size_t index, uint32_t next) { writeMemory(nodeAddress(index), {next}); }

    // Reads a list into the member "list", and returns the first word of each program id.
    Words readIds(uint32_t (*read)(int, LoadList*), uint32_t expectedResult = SUCCESS)
    {
        EXPECT_EQ(read(adapter->board, &list), expectedResult);
        Words ids;
        for (uint32_t i = 0; i < list.count; ++i)
            ids.push_back(list.entries[i].id.words[0]);
        return ids;
    }

    const sim::Port& adapter = port(PELLIX);
    LoadList list{};
};

}  // namespace

TEST_F(LoadLists, ContainIdsAndDescriptions)
{
    // The programs in the flash of each simulated adapter. readIds() also stores the whole list in the member "list".
    constexpr uint32_t FIRMWARE = 0x02732092, SLI1 = 0x06732092, SLI2 = 0x07732092, SLI3 = 0x0B732092,
                       BOOT_BIOS = 0x03795317, TEST_PROGRAM = 0x00F81011;
    EXPECT_EQ(readIds(ReadFlashLoadList), (Words{FIRMWARE, SLI1, SLI2, SLI3, BOOT_BIOS, TEST_PROGRAM}));
    EXPECT_STREQ(list.entries[0].description, "Functional Firmware");
    EXPECT_STREQ(list.entries[4].description, "UB5.30A7") << "a boot BIOS is described by its version";
    EXPECT_STREQ(list.entries[5].description, "Test Program");

    // The adapter has loaded four of the programs into its RAM.
    EXPECT_EQ(readIds(ReadRamLoadList), (Words{FIRMWARE, SLI1, SLI2, SLI3}));
    EXPECT_STREQ(list.entries[3].description, "SLI-3 Overlay");
}

TEST_F(LoadLists, CanBeReadOneByOne)
{
    // The flash of the simulated adapter contains six programs, and its RAM four. The functions store their position in
    // the cursor. The cursor 0 stands for the start of the list.
    uint32_t cursor = 0, count = 0;
    LoadListEntry entry;
    while (GetNextFlashEntry(adapter->board, &entry, &cursor) == SUCCESS)
        ++count;
    EXPECT_EQ(count, 6u);
    EXPECT_EQ(GetNextFlashEntry(adapter->board, &entry, &cursor), END_OF_LIST);

    cursor = count = 0;
    while (GetNextRamEntry(adapter->board, &entry, &cursor) == SUCCESS)
        ++count;
    EXPECT_EQ(count, 4u);
}

TEST_F(LoadLists, CanBeEmpty)
{
    // The head of an empty list points to itself, or contains 0. The second argument of readIds() is the expected
    // result of the function.
    writeMemory(FLASH_LIST, {FLASH_LIST});
    writeMemory(RAM_LIST, {0});
    EXPECT_EQ(readIds(ReadFlashLoadList, EMPTY_LIST), Words{});
    EXPECT_EQ(readIds(ReadRamLoadList, EMPTY_LIST), Words{});
}

TEST_F(LoadLists, SkipEmptyNodes)
{
    // A node does not contain a program if its id is 0, or if it consists only of ones.
    constexpr uint32_t ERASED = 0xFFFFFFFF;
    writeFlashList({0, PROGRAM_1, ERASED, 0, PROGRAM_2, 0, 0});
    EXPECT_EQ(readIds(ReadFlashLoadList), (Words{PROGRAM_1, PROGRAM_2}));
}

TEST_F(LoadLists, EndIfLinkedListContainsLoop)
{
    const Words expected = {PROGRAM_1, PROGRAM_2};
    writeFlashList({PROGRAM_1, 0, PROGRAM_2, 0});

    // The last node should point to the head of the list. Here it points to the first node, to the second node, or to
    // nothing.
    constexpr size_t LAST_NODE = 3;
    setNextNode(LAST_NODE, nodeAddress(0));
    EXPECT_EQ(readIds(ReadFlashLoadList), expected);
    setNextNode(LAST_NODE, nodeAddress(1));
    EXPECT_EQ(readIds(ReadFlashLoadList), expected);
    setNextNode(LAST_NODE, 0);
    EXPECT_EQ(readIds(ReadFlashLoadList), expected);

    // This loop contains only nodes without a program. The search for the first program must end.
    writeFlashList({0, 0});
    setNextNode(1, nodeAddress(0));
    uint32_t cursor = 0;
    LoadListEntry entry;
    EXPECT_EQ(GetNextFlashEntry(adapter->board, &entry, &cursor), END_OF_LIST);
}

TEST_F(LoadLists, EndAtMaximumLength)
{
    // The flash contains five more programs than a LoadList can contain.
    writeFlashList(Words(LOAD_LIST_ENTRIES + 5, PROGRAM_1));
    EXPECT_EQ(readIds(ReadFlashLoadList), Words(LOAD_LIST_ENTRIES, PROGRAM_1));
}

TEST_F(LoadLists, KeepProgramsReadBeforeFailure)
{
    // ReadFlashLoadList() sends one command for the head of the list, and five for each program: one for the node, and
    // four for the description. The first command after two programs fails.
    constexpr uint32_t COMMANDS_FOR_HEAD = 1, COMMANDS_FOR_PROGRAM = 5;
    constexpr uint32_t SUCCEEDING_COMMANDS = COMMANDS_FOR_HEAD + 2 * COMMANDS_FOR_PROGRAM;
    sim::injectFault(
        {.board = adapter->board, .command = MBX_DUMP_MEMORY, .skip = SUCCEEDING_COMMANDS, .result = 1, .status = 1});
    EXPECT_EQ(readIds(ReadFlashLoadList, MBX_READ_FAILED).size(), 2u);
}

TEST_F(LoadLists, FindDescriptionInsideItsProgram)
{
    // The body of a program contains a pointer to the description. This pointer minus the link address from the header
    // is the offset of the description in the body.
    constexpr uint32_t PROGRAM = 0x900000, HEADER_SIZE = 48, LONG_HEADER_SIZE = 100;
    constexpr uint32_t FLAGS_OFFSET = 12, LINK_ADDRESS_OFFSET = 28;  // in the header
    constexpr uint32_t POINTER_OFFSET = 8, TEXT_OFFSET = 0x40;       // in the body
    constexpr uint32_t LINK_ADDRESS = 0x20000;
    constexpr uint32_t FIRMWARE = 0x02731000;
    constexpr uint32_t SIZE = 0x1000;  // more than enough for the description

    // Returns the description that GetProgramDescription() finds. If it fails, returns the text "failure" and its
    // result.
    const auto describe = [&](uint32_t id, uint32_t size) {
        constexpr short FROM_FLASH = 1;
        constexpr uint32_t UNUSED = 0;
        LoadListEntry entry{.words = {UNUSED, UNUSED, PROGRAM, size}, .id = {id, UNUSED}, .description = "before"};
        const int result = GetProgramDescription(adapter->board, FROM_FLASH, &entry);
        return result == 0 ? std::string(entry.description) : "failure " + std::to_string(result);
    };
    // The adapter stores text as big-endian words. GetProgramDescription() always reads 24 characters.
    const auto writeText = [&](uint32_t address, const char(&characters)[25]) {
        constexpr size_t TEXT_SIZE = 24, WORD_SIZE = 4;
        Words words;
        for (size_t i = 0; i < TEXT_SIZE; i += WORD_SIZE)
            words.push_back(loadBe<uint32_t>(characters + i));
        writeMemory(address, words);
    };

    // The description ends at the new line. The lower two bits of the pointer are ignored. The size of the program only
    // needs to reach the start of the description.
    uint32_t body = PROGRAM + HEADER_SIZE;
    writeMemory(PROGRAM + LINK_ADDRESS_OFFSET, {LINK_ADDRESS});
    writeMemory(body + POINTER_OFFSET, {LINK_ADDRESS + TEXT_OFFSET + 2});
    writeText(body + TEXT_OFFSET, "A line\nand more.........");
    EXPECT_EQ(describe(FIRMWARE, SIZE), "A line");
    EXPECT_EQ(describe(FIRMWARE, HEADER_SIZE + TEXT_OFFSET), "A line");

    // The size of the program is too small: the program ends before the description, or before the pointer.
    EXPECT_EQ(describe(FIRMWARE, HEADER_SIZE + TEXT_OFFSET - 4), "failure -1");
    EXPECT_EQ(describe(FIRMWARE, HEADER_SIZE + 4), "failure -1");

    // All 24 characters belong to the text, and no end was found. Then the description is empty.
    writeText(body + TEXT_OFFSET, "a text that does not end");
    EXPECT_EQ(describe(FIRMWARE, SIZE), "");

    // The pointer leads to an address before the program.
    writeMemory(body + POINTER_OFFSET, {LINK_ADDRESS - 4});
    EXPECT_EQ(describe(FIRMWARE, SIZE), "failure -1");

    // A flag says that the program has a longer header. So its body begins later.
    constexpr uint32_t HAS_LONG_HEADER = 0x08, OTHER_TEXT_OFFSET = 0x80;
    body = PROGRAM + LONG_HEADER_SIZE;
    writeMemory(PROGRAM + FLAGS_OFFSET, {HAS_LONG_HEADER});
    writeMemory(body + POINTER_OFFSET, {LINK_ADDRESS + OTHER_TEXT_OFFSET});
    writeText(body + OTHER_TEXT_OFFSET, "Extended\0...............");
    EXPECT_EQ(describe(FIRMWARE, SIZE), "Extended");

    // These ids do not belong to a program.
    EXPECT_EQ(describe(0, 0), "<Available>");
    EXPECT_EQ(describe(0xFFFFFFFF, 0), "<Available>");
    constexpr uint32_t UNKNOWN_TYPE = 0x0C000000;
    EXPECT_EQ(describe(UNKNOWN_TYPE, 0), "<Unknown>");
}
