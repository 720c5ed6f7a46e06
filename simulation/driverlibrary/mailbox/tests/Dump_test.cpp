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

// Mailbox commands.
constexpr uint8_t LOAD_FLASH = 0x01;
constexpr uint8_t DUMP = 0x17;
constexpr uint8_t UPDATE = 0x1B;
constexpr uint8_t DELETE_LOAD_ENTRY = 0x1D;

// Byte offsets in the mailbox.
constexpr size_t TYPE = 4, NUMBER = 8, SIZE = 10, ADDRESS = 12, LENGTH = 16, DATA = 20;
constexpr size_t UPDATE_RESULT = 12;

// Types of a dump.
constexpr uint8_t MEMORY = 1, REGION = KDL_DUMP_REGION, TRANSCEIVER = KDL_DUMP_TRANSCEIVER, SENSOR = 4;
constexpr uint8_t WITH_DATA_BUFFER = 0x30, WITHOUT_DATA_BUFFER = 0x10;  // added to the type

// Mailbox statuses.
constexpr uint16_t MAILBOX_FAILED = 1, MAILBOX_NOT_SUPPORTED = 0xE0;
constexpr uint16_t NEVER_WRITTEN = static_cast<uint16_t>(-9);

constexpr uint32_t REGION_MISSING = static_cast<uint32_t>(-11);  // result of an update
constexpr int DUMP_UNREADABLE = 3, DUMP_EMPTY = 4;               // results of KDL_IssueDumpMBox()
constexpr uint32_t FLASH_LOAD_LIST = 0x79C;                      // address in the memory of the adapter
constexpr uint32_t BUFFER_SIZE = 1000, BUFFER_WORDS = 250;
constexpr uint8_t DATA_BUFFER_MODE = 5;
constexpr uint32_t RETRIES = 3, DELAY_MS = 100;

// Reads a region or a transceiver page, as programs do it for adapters below SLI-4. Returns the result of the call.
int readContent(const sim::Port& port, uint8_t type, uint16_t number, Bytes& content, TestMailbox& mailbox)
{
    content.resize(BUFFER_SIZE);
    mailbox = TestMailbox(DUMP)
                  .setByte(TYPE, type | WITH_DATA_BUFFER)
                  .setHalfWord(NUMBER, number)
                  .setWord(LENGTH, BUFFER_WORDS);
    const int result = KDL_IssueMboxWithRetryEx(port->board, mailbox.bytes, content.data(), DATA_BUFFER_MODE,
                                                BUFFER_WORDS, BUFFER_WORDS, RETRIES, DELAY_MS);
    content.resize(result == KDL_OK ? mailbox.word(LENGTH) : 0);
    return result;
}

int writeRegion(const sim::Port& port, uint16_t region, Bytes content, TestMailbox& mailbox)
{
    const auto size = static_cast<uint16_t>(content.size());
    content.resize(BUFFER_SIZE);
    mailbox = TestMailbox(UPDATE)
                  .setByte(TYPE, KDL_REGION_WRITE | WITH_DATA_BUFFER)
                  .setHalfWord(NUMBER, region)
                  .setHalfWord(SIZE, size)
                  .setWord(LENGTH, size);
    return KDL_IssueMboxWithRetryEx(port->board, mailbox.bytes, content.data(), DATA_BUFFER_MODE, size / 4, size / 4,
                                    RETRIES, DELAY_MS);
}

// Reads words from the memory of the adapter.
std::vector<uint32_t> readMemory(const sim::Port& port, uint32_t address, uint32_t count)
{
    TestMailbox mailbox(DUMP);
    mailbox.setByte(TYPE, MEMORY).setWord(ADDRESS, address).setWord(LENGTH, count);
    EXPECT_EQ(IssueMbox(port->board, mailbox.bytes, 256, (count + 6) * 4), KDL_OK);
    std::vector<uint32_t> words;
    for (uint32_t i = 0; i < count; ++i)
        words.push_back(mailbox.word(DATA + i * 4));
    return words;
}

// A node of a load list. It has the address of the next node, and the address and the id of a program.
struct Node {
    uint32_t next, programAddress, firstIdWord, secondIdWord;
    uint32_t programType() const { return firstIdWord >> 24; }
};

Node readNode(const sim::Port& port, uint32_t address)
{
    const std::vector<uint32_t> words = readMemory(port, address, 6);
    return {.next = words[0], .programAddress = words[2], .firstIdWord = words[4], .secondIdWord = words[5]};
}

}  // namespace

TEST_F(Dump, OtherProcessesReadWrittenRegion)
{
    constexpr uint16_t BOOT_REGION = 8, UNKNOWN_REGION = 200;
    const sim::Port& port = this->port(0xF100);
    TestMailbox mailbox(0);
    Bytes content;
    EXPECT_EQ(readContent(port, REGION, BOOT_REGION, content, mailbox), KDL_MAILBOX_FAILED);
    EXPECT_EQ(mailbox.status(), NEVER_WRITTEN);
    EXPECT_EQ(readContent(port, REGION, UNKNOWN_REGION, content, mailbox), KDL_MAILBOX_FAILED);
    EXPECT_EQ(mailbox.status(), MAILBOX_NOT_SUPPORTED);

    const Bytes boot = {'B', 'I', 'O', 'S', 1, 2, 3, 4, 5, 6, 7, 8};
    ASSERT_EQ(writeRegion(port, BOOT_REGION, boot, mailbox), KDL_OK);
    EXPECT_TRUE(runInOtherProcess(
        [&] { return readContent(port, REGION, BOOT_REGION, content, mailbox) == KDL_OK && content == boot; }));
}

TEST_F(Dump, RegionsHoldNamesInByteOrderOfAdapter)
{
    // Below SLI-4, the regions 0 (names) and 16 (factory's port name) have reversed words.
    const sim::Port& old = this->port(0xF100);
    TestMailbox mailbox(0);
    Bytes content;
    for (uint16_t region : {0, 16}) {
        ASSERT_EQ(readContent(old, REGION, region, content, mailbox), KDL_OK);
        for (size_t i = 0; i < 8; ++i)
            EXPECT_EQ(content[i ^ 3], old->factoryWwpn[i]) << region;
    }

    // SLI-4 adapters have the factory's port name in region 32, and do not reverse words.
    const sim::Port& sli4 = this->port(0xE200);
    for (uint32_t region : {0, 32}) {
        uint8_t bytes[BUFFER_SIZE];
        uint32_t length = sizeof bytes;
        ASSERT_EQ(KDL_IssueDumpMBox(sli4->board, KDL_DUMP_REGION, 0, region, 0, bytes, &length), KDL_OK);
        EXPECT_EQ(length, region == 0 ? 20u : 8u);
        EXPECT_EQ(bytes[0], region == 0 ? 0x10 : 0);
        EXPECT_EQ(memcmp(bytes + 1, sli4->factoryWwpn + 1, 7), 0) << region;
    }
}

TEST_F(Dump, ErasedSli4RegionMustBeCreatedBeforeWriting)
{
    constexpr uint32_t EFI_REGION = 10;
    const sim::Port& port = this->port(0xE200);
    uint8_t bytes[64] = "EFIB";
    uint32_t length = sizeof bytes, result = 0;

    // The empty region is written, and read from its third byte on.
    EXPECT_EQ(KDL_IssueDumpMBox(port->board, KDL_DUMP_REGION, 0, EFI_REGION, 0, bytes, &length), DUMP_EMPTY);
    ASSERT_EQ(KDL_IssueUpdateCfgMBox(port->board, KDL_REGION_WRITE, EFI_REGION, bytes, sizeof bytes, &result), KDL_OK);
    char tail[16] = {};
    length = sizeof tail;
    ASSERT_EQ(KDL_IssueDumpMBox(port->board, KDL_DUMP_REGION, 0, EFI_REGION, 2, tail, &length), KDL_OK);
    EXPECT_STREQ(tail, "IB");

    // After the erase, the region does not exist until it is created again.
    ASSERT_EQ(KDL_IssueUpdateCfgMBox(port->board, KDL_REGION_ERASE, EFI_REGION, nullptr, 0, &result), KDL_OK);
    EXPECT_NE(KDL_IssueUpdateCfgMBox(port->board, KDL_REGION_WRITE, EFI_REGION, bytes, sizeof bytes, &result), KDL_OK);
    EXPECT_EQ(result, REGION_MISSING);
    ASSERT_EQ(KDL_IssueUpdateCfgMBox(port->board, KDL_REGION_CREATE, EFI_REGION, nullptr, 64, &result), KDL_OK);
    EXPECT_EQ(KDL_IssueUpdateCfgMBox(port->board, KDL_REGION_WRITE, EFI_REGION, bytes, sizeof bytes, &result), KDL_OK);
}

TEST_F(Dump, MissingRegionIsCreatedInErasedSector)
{
    constexpr uint16_t REGION_NUMBER = 9, SIZE_OF_REGION = 60;
    constexpr uint32_t ERASE_SECTOR = 0x2A;
    for (uint16_t device : {0xF100, 0xFE00}) {
        SCOPED_TRACE(device);
        const sim::Port& port = this->port(device);
        port.changeSetting("missing-regions", "8 9");
        TestMailbox mailbox(0);
        const Bytes content(SIZE_OF_REGION, 0x42);
        EXPECT_EQ(writeRegion(port, REGION_NUMBER, content, mailbox), KDL_MAILBOX_FAILED);
        EXPECT_EQ(mailbox.status(), MAILBOX_FAILED);
        EXPECT_EQ(mailbox.word(UPDATE_RESULT), REGION_MISSING);
        TestMailbox create(UPDATE);
        create.setByte(TYPE, KDL_REGION_CREATE | WITHOUT_DATA_BUFFER)
            .setHalfWord(NUMBER, REGION_NUMBER)
            .setHalfWord(SIZE, SIZE_OF_REGION)
            .setWord(LENGTH, SIZE_OF_REGION);
        EXPECT_NE(TestMailbox(create).issue(port), KDL_OK) << "the sector is not erased yet";

        // The address of the first program shows the layout of the flash, and so the sector of the region.
        const uint32_t firstNode = readMemory(port, FLASH_LOAD_LIST, 1)[0];
        const uint32_t layout = readNode(port, firstNode).programAddress & 0xFFFFF;
        ASSERT_EQ(layout, device == 0xF100 ? 0x20000u : 0x40004u);
        const uint32_t sector = (layout == 0x20000 ? 0x70000 : 0x1E0000) + REGION_NUMBER * 4096;
        EXPECT_NE(TestMailbox(LOAD_FLASH).setWord(4, ERASE_SECTOR).setWord(8, sector).issue(port), KDL_OK)
            << "the flash is locked";
        ASSERT_EQ(TestMailbox(LOAD_FLASH).setWord(4, FLASH_UNLOCK << 8 | ERASE_SECTOR).setWord(8, sector).issue(port),
                  KDL_OK);
        ASSERT_EQ(TestMailbox(UPDATE).setByte(TYPE, KDL_REGION_CLEAN_UP | WITHOUT_DATA_BUFFER).issue(port), KDL_OK);
        ASSERT_EQ(create.issue(port), KDL_OK);
        EXPECT_EQ(writeRegion(port, REGION_NUMBER, content, mailbox), KDL_OK);
    }
}

TEST_F(Dump, LoadListContainsAllPrograms)
{
    constexpr uint32_t TEST_PROGRAM = 0, FIRMWARE = 2, BOOT_BIOS = 3, SLI1 = 6, SLI2 = 7,
                       SLI3 = 11;  // types of programs
    constexpr uint32_t HEADER_SIZE = 48;
    const sim::Port& port = this->port(0xF100);

    // The last node points back at the head of the list.
    std::vector<std::string> texts;
    std::vector<uint32_t> types;
    for (uint32_t address = readMemory(port, FLASH_LOAD_LIST, 1)[0]; address != FLASH_LOAD_LIST && texts.size() < 20;) {
        const Node node = readNode(port, address);
        const std::vector<uint32_t> header = readMemory(port, node.programAddress, 12);
        EXPECT_EQ(header[1], node.firstIdWord);
        types.push_back(node.programType());

        // The body of the program contains a pointer to its description. Word 7 of the header is the address of the
        // body in RAM. The first character of a text is in the highest byte of its word.
        const uint32_t body = node.programAddress + HEADER_SIZE;
        const uint32_t pointer = readMemory(port, body + (types.back() == TEST_PROGRAM ? 4 : 8), 1)[0];
        std::string text;
        for (uint32_t word : readMemory(port, body + pointer - header[7], 6)) {
            for (int shift = 24; shift >= 0 && word >> shift & 0xFF; shift -= 8)
                text += static_cast<char>(word >> shift);
        }
        texts.push_back(text);
        address = node.next;
    }
    EXPECT_EQ(types, (std::vector<uint32_t>{FIRMWARE, SLI1, SLI2, SLI3, BOOT_BIOS, TEST_PROGRAM}));
    EXPECT_EQ(texts[1], "SLI-1 Overlay");

    // A deleted program disappears from the list.
    const Node first = readNode(port, readMemory(port, FLASH_LOAD_LIST, 1)[0]);
    ASSERT_EQ(TestMailbox(DELETE_LOAD_ENTRY)
                  .setByte(4, 1)
                  .setWord(8, first.firstIdWord)
                  .setWord(12, first.secondIdWord)
                  .issue(port),
              KDL_OK);
    EXPECT_EQ(readNode(port, readMemory(port, FLASH_LOAD_LIST, 1)[0]).programType(), SLI1);
}

TEST_F(Dump, BlobOfTestReplacesMemory)
{
    const sim::Port& port = this->port(0xF100);
    const uint32_t words[] = {0x79C, 0x12345678};
    port.writeBlob("memory/0000079c", words, sizeof words);
    EXPECT_EQ(readMemory(port, 0x79C, 2), (std::vector<uint32_t>{0x79C, 0x12345678}));

    // Bytes can be read from any address.
    uint8_t bytes[2];
    ASSERT_EQ(ReadMem(port->board, bytes, 0x7A1, sizeof bytes), KDL_OK);
    EXPECT_EQ(bytes[0], 0x56);
    EXPECT_EQ(bytes[1], 0x34);
}

TEST_F(Dump, TransceiverPagesAreInByteOrderOfFirmware)
{
    constexpr uint16_t IDENTIFICATION_PAGE = 0xA0, DIAGNOSTICS_PAGE = 0xA2;
    constexpr size_t KIND = 0, WAVELENGTH = 60, TEMPERATURE = 96;  // byte offsets in the pages

    // Below SLI-4, the bytes of each word are reversed.
    Bytes reversed;
    TestMailbox mailbox(0);
    ASSERT_EQ(readContent(this->port(0xF100), TRANSCEIVER, IDENTIFICATION_PAGE, reversed, mailbox), KDL_OK);
    ASSERT_EQ(reversed.size(), 256u);
    EXPECT_EQ(reversed[KIND ^ 3], 0x03);
    EXPECT_EQ(reversed[WAVELENGTH ^ 3] << 8 | reversed[(WAVELENGTH + 1) ^ 3], 850);

    // SLI-4 firmware only converts the numbers to little-endian.
    const sim::Port& port = this->port(0xE200);
    uint8_t page[256];
    uint32_t length = sizeof page;
    ASSERT_EQ(KDL_IssueDumpMBox(port->board, KDL_DUMP_TRANSCEIVER, 0, DIAGNOSTICS_PAGE, 0, page, &length), KDL_OK);
    EXPECT_EQ(loadLe<uint16_t>(page + TEMPERATURE), port->temperature * 256);

    port.changeSetting("transceiver", "none");
    EXPECT_EQ(KDL_IssueDumpMBox(port->board, KDL_DUMP_TRANSCEIVER, 0, DIAGNOSTICS_PAGE, 0, page, &length),
              DUMP_UNREADABLE);
}

TEST_F(Dump, SensorReportsTemperatureAndLimits)
{
    constexpr uint16_t SENSOR_ENTRY = 0x1040;
    sim::Port& port = this->port(0xF100);
    sim::setTemperature(port, 77, false);
    TestMailbox request(DUMP);
    request.setByte(TYPE, SENSOR | WITHOUT_DATA_BUFFER).setHalfWord(NUMBER, SENSOR_ENTRY).setWord(LENGTH, 5);
    TestMailbox reply = request;
    ASSERT_EQ(reply.issue(port), KDL_OK);
    EXPECT_EQ(reply.word(DATA), 77u);
    EXPECT_EQ(reply.word(DATA + 4), port.settingNumber("temperature.critical"));
    EXPECT_EQ(reply.word(DATA + 8), port.settingNumber("temperature.warning"));

    EXPECT_NE(request.issue(this->port(0xF900)), KDL_OK) << "this adapter has no sensor";
}
