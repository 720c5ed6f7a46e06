// CTest runs this file on a simulated host.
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

// Mailbox commands. DUMP reads the memory of an adapter, its regions, its transceiver and its sensor. UPDATE writes a
// region.
constexpr uint8_t LOAD_FLASH = 0x01, DUMP = 0x17, UPDATE = 0x1B, DELETE_LOAD_ENTRY = 0x1D;
constexpr uint8_t NO_COMMAND = 0;  // for a mailbox that only receives a reply

// Byte offsets in the mailbox.
constexpr size_t TYPE = 4, NUMBER = 8, ADDRESS = 12, LENGTH = 16, DATA = 20;
constexpr size_t DATA_LENGTH = 10, REGION_LENGTH = 16, UPDATE_RESULT = 12;  // byte offsets that only UPDATE uses
constexpr size_t ERASE_COMMAND = 4, SECTOR = 8;                             // byte offsets that only LOAD_FLASH uses

// Types of a dump.
constexpr uint8_t MEMORY = 1, REGION = KDL_DUMP_REGION, TRANSCEIVER = KDL_DUMP_TRANSCEIVER, SENSOR = 4;
constexpr uint8_t WITH_DATA_BUFFER = 0x30, WITHOUT_DATA_BUFFER = 0x10;  // added to the type

// Mailbox statuses.
constexpr uint16_t MAILBOX_FAILED = 1, MAILBOX_NOT_SUPPORTED = 0xE0;
constexpr uint16_t NEVER_WRITTEN = static_cast<uint16_t>(-9);

constexpr uint32_t REGION_MISSING = static_cast<uint32_t>(-11);  // result of an update
constexpr int DUMP_UNREADABLE = 3, DUMP_EMPTY = 4;               // results of KDL_IssueDumpMBox()
constexpr uint32_t MAILBOX_SIZE = 256;
constexpr uint32_t BUFFER_SIZE = 1000, BUFFER_WORDS = 250;
constexpr uint8_t DATA_BUFFER_MODE = 5;
constexpr uint32_t RETRIES = 3, DELAY_MS = 100;
constexpr uint32_t FIRST_LANE = 0, FROM_BEGIN = 0;  // arguments of KDL_IssueDumpMBox()

constexpr size_t NAME_SIZE = 8;

// Adapters below SLI-4 reverse the bytes of each word. Returns the offset at which such an adapter stores a byte.
constexpr size_t reversedOffset(size_t offset)
{
    return offset ^ 3;
}

// Reads a region or a transceiver page with the command that programs use for adapters below SLI-4. Returns the result
// of the call. `mailbox` receives the reply of the adapter.
int readRegionOrTransceiver(const sim::Port& port, uint8_t type, uint16_t number, Bytes& content, TestMailbox& mailbox)
{
    content.resize(BUFFER_SIZE);
    mailbox = TestMailbox(DUMP)
                  .setByte(TYPE, type | WITH_DATA_BUFFER)
                  .setHalfWord(NUMBER, number)
                  .setWord(LENGTH, BUFFER_WORDS);
    const int result = KDL_IssueMboxWithRetryEx(port->board, mailbox.bytes, content.data(), DATA_BUFFER_MODE,
                                                BUFFER_WORDS, BUFFER_WORDS, RETRIES, DELAY_MS);
    // The request contains a length in words, but the reply contains it in bytes.
    const uint32_t receivedBytes = mailbox.word(LENGTH);
    content.resize(result == KDL_OK ? receivedBytes : 0);
    return result;
}

// Writes a region. `mailbox` receives the reply of the adapter.
int writeRegion(const sim::Port& port, uint16_t region, Bytes content, TestMailbox& mailbox)
{
    const auto size = static_cast<uint16_t>(content.size());
    const uint32_t sizeInWords = size / 4;
    content.resize(BUFFER_SIZE);
    mailbox = TestMailbox(UPDATE)
                  .setByte(TYPE, KDL_REGION_WRITE | WITH_DATA_BUFFER)
                  .setHalfWord(NUMBER, region)
                  .setHalfWord(DATA_LENGTH, size)
                  .setWord(REGION_LENGTH, size);
    return KDL_IssueMboxWithRetryEx(port->board, mailbox.bytes, content.data(), DATA_BUFFER_MODE, sizeInWords,
                                    sizeInWords, RETRIES, DELAY_MS);
}

// Creates a region of this size. Returns the result of the command.
int createRegion(const sim::Port& port, uint16_t region, uint16_t size)
{
    return TestMailbox(UPDATE)
        .setByte(TYPE, KDL_REGION_CREATE | WITHOUT_DATA_BUFFER)
        .setHalfWord(NUMBER, region)
        .setHalfWord(DATA_LENGTH, size)
        .setWord(REGION_LENGTH, size)
        .send(port);
}

// Sends the clean-up command. The management library sends this command after it has erased the sector of a region, and
// before it creates the region. Returns the result of the command.
int sendRegionCleanUpCommand(const sim::Port& port)
{
    return TestMailbox(UPDATE).setByte(TYPE, KDL_REGION_CLEAN_UP | WITHOUT_DATA_BUFFER).send(port);
}

// Erases the sector of the flash at this address. `eraseCommand` is the number that the adapter requires, so that
// nobody erases the flash by accident. Returns the result of the command.
int eraseSector(const sim::Port& port, uint32_t eraseCommand, uint32_t address)
{
    return TestMailbox(LOAD_FLASH).setWord(ERASE_COMMAND, eraseCommand).setWord(SECTOR, address).send(port);
}

std::vector<uint32_t> readMemory(const sim::Port& port, uint32_t address, uint32_t count)
{
    TestMailbox mailbox(DUMP);
    mailbox.setByte(TYPE, MEMORY).setWord(ADDRESS, address).setWord(LENGTH, count);
    EXPECT_EQ(IssueMbox(port->board, mailbox.bytes, MAILBOX_SIZE, DATA + count * 4), KDL_OK);
    std::vector<uint32_t> words;
    for (uint32_t i = 0; i < count; ++i)
        words.push_back(mailbox.word(DATA + i * 4));
    return words;
}

// The load list in the memory of the adapter is a linked list of all programs in flash. Its head is at this address.
constexpr uint32_t LOAD_LIST = 0x79C;

// A node of the load list. It has the address of the next node, and the address and the id of a program.
struct Node {
    uint32_t next, programAddress, firstIdWord, secondIdWord;
    uint32_t programType() const { return firstIdWord >> 24; }
};

uint32_t readFirstNodeAddress(const sim::Port& port)
{
    return readMemory(port, LOAD_LIST, 1)[0];
}

Node readLoadListNode(const sim::Port& port, uint32_t address)
{
    constexpr uint32_t NODE_WORDS = 6;  // the test does not need the words 1 and 3
    const std::vector<uint32_t> words = readMemory(port, address, NODE_WORDS);
    return {.next = words[0], .programAddress = words[2], .firstIdWord = words[4], .secondIdWord = words[5]};
}

}  // namespace

TEST_F(Dump, OtherProcessesReadWrittenRegion)
{
    constexpr uint16_t BOOT_REGION = 8, UNKNOWN_REGION = 200;
    const sim::Port& port = this->port(PELLIX);
    TestMailbox reply(NO_COMMAND);
    Bytes content;

    // Both reads fail, with different statuses. The boot region exists, but was never written. An adapter has no region
    // with the number 200.
    EXPECT_EQ(readRegionOrTransceiver(port, REGION, BOOT_REGION, content, reply), KDL_MAILBOX_FAILED);
    EXPECT_EQ(reply.status(), NEVER_WRITTEN);
    EXPECT_EQ(readRegionOrTransceiver(port, REGION, UNKNOWN_REGION, content, reply), KDL_MAILBOX_FAILED);
    EXPECT_EQ(reply.status(), MAILBOX_NOT_SUPPORTED);

    // This process writes the boot region, and another process reads it.
    const Bytes boot = {'B', 'I', 'O', 'S', 1, 2, 3, 4, 5, 6, 7, 8};
    ASSERT_EQ(writeRegion(port, BOOT_REGION, boot, reply), KDL_OK);
    EXPECT_TRUE(runInOtherProcess([&] {
        return readRegionOrTransceiver(port, REGION, BOOT_REGION, content, reply) == KDL_OK && content == boot;
    }));
}

TEST_F(Dump, RegionsHoldNamesInByteOrderOfAdapter)
{
    constexpr uint16_t NAMES_REGION = 0, FACTORY_REGION_OF_SLI3 = 16, FACTORY_REGION_OF_SLI4 = 32;

    // An SLI-3 adapter has the port name in two regions, and reverses the bytes of each word.
    const sim::Port& sli3 = this->port(PELLIX);
    TestMailbox reply(NO_COMMAND);
    Bytes content;
    for (const uint16_t region : {NAMES_REGION, FACTORY_REGION_OF_SLI3}) {
        SCOPED_TRACE(region == NAMES_REGION ? "SLI-3, names" : "SLI-3, factory's port name");
        ASSERT_EQ(readRegionOrTransceiver(sli3, REGION, region, content, reply), KDL_OK);
        for (size_t i = 0; i < NAME_SIZE; ++i)
            EXPECT_EQ(content[reversedOffset(i)], sli3->factoryWwpn[i]) << "byte " << i;
    }

    // An SLI-4 adapter also has the port name in two regions, but does not reverse the bytes of the name. In the
    // factory's region, the first byte of the name is 0.
    const sim::Port& sli4 = this->port(DIREZOV_G5);
    const struct {
        const char* title;
        uint32_t region, size;
        uint8_t firstByte;
    } rows[] = {
        {.title = "SLI-4, names", .region = NAMES_REGION, .size = 20, .firstByte = 0x10},
        {.title = "SLI-4, factory's port name", .region = FACTORY_REGION_OF_SLI4, .size = 8, .firstByte = 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        uint8_t bytes[BUFFER_SIZE];
        uint32_t length = sizeof bytes;
        ASSERT_EQ(KDL_IssueDumpMBox(sli4->board, KDL_DUMP_REGION, FIRST_LANE, row.region, FROM_BEGIN, bytes, &length),
                  KDL_OK);
        EXPECT_EQ(length, row.size);
        EXPECT_EQ(bytes[0], row.firstByte);
        EXPECT_EQ(Bytes(bytes + 1, bytes + NAME_SIZE), Bytes(sli4->factoryWwpn + 1, sli4->factoryWwpn + NAME_SIZE));
    }
}

TEST_F(Dump, ErasedSli4RegionMustBeCreatedBeforeWriting)
{
    constexpr uint32_t EFI_REGION = 10;
    const sim::Port& port = this->port(DIREZOV_G5);
    uint8_t bytes[64] = "EFIB";
    uint32_t length = sizeof bytes, result = 0;
    const auto writeEfiRegion = [&] {
        return KDL_IssueUpdateCfgMBox(port->board, KDL_REGION_WRITE, EFI_REGION, bytes, sizeof bytes, &result);
    };

    // At first, the region is empty. But it exists, because the factory has created it. So a program can write it.
    EXPECT_EQ(KDL_IssueDumpMBox(port->board, KDL_DUMP_REGION, FIRST_LANE, EFI_REGION, FROM_BEGIN, bytes, &length),
              DUMP_EMPTY);
    ASSERT_EQ(writeEfiRegion(), KDL_OK);

    // A program can read a part of the region, here from its third byte on.
    constexpr uint32_t FROM_THIRD_BYTE = 2;
    char part[16] = {};
    length = sizeof part;
    ASSERT_EQ(KDL_IssueDumpMBox(port->board, KDL_DUMP_REGION, FIRST_LANE, EFI_REGION, FROM_THIRD_BYTE, part, &length),
              KDL_OK);
    EXPECT_STREQ(part, "IB");

    // After the erase, the region does not exist until it is created again.
    ASSERT_EQ(KDL_IssueUpdateCfgMBox(port->board, KDL_REGION_ERASE, EFI_REGION, nullptr, 0, &result), KDL_OK);
    EXPECT_NE(writeEfiRegion(), KDL_OK);
    EXPECT_EQ(result, REGION_MISSING);
    ASSERT_EQ(KDL_IssueUpdateCfgMBox(port->board, KDL_REGION_CREATE, EFI_REGION, nullptr, sizeof bytes, &result),
              KDL_OK);
    EXPECT_EQ(writeEfiRegion(), KDL_OK);
}

TEST_F(Dump, MissingRegionIsCreatedInErasedSector)
{
    // A region that does not exist can be created only after its sector of the flash was erased. The address of this
    // sector depends on the family of the adapter.
    constexpr uint16_t REGION_NUMBER = 9, SIZE_OF_REGION = 60;
    constexpr uint32_t SECTOR_SIZE = 4096, ERASE_SECTOR = 0x2A;
    const struct {
        const char* title;
        uint16_t family;
        uint32_t firstProgram;  // address of the first program
        uint32_t firstSector;   // address of the sector of region 0
    } layouts[] = {
        {.title = "PELLIX", .family = PELLIX, .firstProgram = 0x20000, .firstSector = 0x70000},
        {.title = "CASKEL", .family = CASKEL, .firstProgram = 0x40004, .firstSector = 0x1E0000},
    };
    for (const auto& layout : layouts) {
        SCOPED_TRACE(layout.title);
        const sim::Port& port = this->port(layout.family);
        port.changeSetting("missing-regions", "8 9");  // the setting can contain several regions

        // The region does not exist, so it cannot be written. Its sector is not erased, so it cannot be created.
        TestMailbox reply(NO_COMMAND);
        const Bytes content(SIZE_OF_REGION, 0x42);
        EXPECT_EQ(writeRegion(port, REGION_NUMBER, content, reply), KDL_MAILBOX_FAILED);
        EXPECT_EQ(reply.status(), MAILBOX_FAILED);
        EXPECT_EQ(reply.word(UPDATE_RESULT), REGION_MISSING);
        EXPECT_NE(createRegion(port, REGION_NUMBER, SIZE_OF_REGION), KDL_OK);

        // The management library calculates the address of the sector from the address of the first firmware program.
        // So this address in the load list must be right, although the test does not need it.
        constexpr uint32_t ADDRESS_BITS = 0xFFFFF;
        const Node firstNode = readLoadListNode(port, readFirstNodeAddress(port));
        ASSERT_EQ(firstNode.programAddress & ADDRESS_BITS, layout.firstProgram);

        // The flash is locked. The command erases the sector only if it also contains the number FLASH_UNLOCK.
        const uint32_t sector = layout.firstSector + REGION_NUMBER * SECTOR_SIZE;
        EXPECT_NE(eraseSector(port, ERASE_SECTOR, sector), KDL_OK);
        ASSERT_EQ(eraseSector(port, FLASH_UNLOCK << 8 | ERASE_SECTOR, sector), KDL_OK);

        // Now the region can be created and written. Before that, the test sends a clean-up command, as the management
        // library does.
        ASSERT_EQ(sendRegionCleanUpCommand(port), KDL_OK);
        ASSERT_EQ(createRegion(port, REGION_NUMBER, SIZE_OF_REGION), KDL_OK);
        EXPECT_EQ(writeRegion(port, REGION_NUMBER, content, reply), KDL_OK);
    }
}

// Reads the description of a program from the flash.
static std::string readDescription(const sim::Port& port, const Node& node)
{
    // The body of a program contains a pointer to the description, which is valid after the body has been copied into
    // the RAM. The header contains the address of the body in the RAM.
    constexpr uint32_t TEST_PROGRAM = 0, HEADER_WORDS = 12, RAM_ADDRESS = 7, DESCRIPTION_WORDS = 6;
    const std::vector<uint32_t> header = readMemory(port, node.programAddress, HEADER_WORDS);
    EXPECT_EQ(header[1], node.firstIdWord);
    const uint32_t body = node.programAddress + HEADER_WORDS * 4;
    // In the body of a test program, the pointer is the second word. In all other programs, it is the third word.
    constexpr uint32_t SECOND_WORD = 4, THIRD_WORD = 8;
    const uint32_t pointerOffset = node.programType() == TEST_PROGRAM ? SECOND_WORD : THIRD_WORD;
    const uint32_t pointer = readMemory(port, body + pointerOffset, 1)[0];

    // The first character of a text is in the highest byte of its word.
    std::string text;
    for (const uint32_t word : readMemory(port, body + pointer - header[RAM_ADDRESS], DESCRIPTION_WORDS)) {
        for (int shift = 24; shift >= 0 && word >> shift & 0xFF; shift -= 8)
            text += static_cast<char>(word >> shift);
    }
    return text;
}

TEST_F(Dump, LoadListContainsAllPrograms)
{
    enum Type : uint32_t { TEST_PROGRAM = 0, FIRMWARE = 2, BOOT_BIOS = 3, SLI1 = 6, SLI2 = 7, SLI3 = 11 };
    constexpr size_t MORE_THAN_ALL = 20;  // ends the loop if the list is damaged
    const sim::Port& port = this->port(PELLIX);

    // The test follows the list to its end. The last node contains the address of the head of the list.
    std::vector<std::string> descriptions;
    std::vector<uint32_t> types;
    uint32_t address = readFirstNodeAddress(port);
    while (address != LOAD_LIST && types.size() < MORE_THAN_ALL) {
        const Node node = readLoadListNode(port, address);
        types.push_back(node.programType());
        descriptions.push_back(readDescription(port, node));
        address = node.next;
    }
    EXPECT_EQ(types, (std::vector<uint32_t>{FIRMWARE, SLI1, SLI2, SLI3, BOOT_BIOS, TEST_PROGRAM}));
    EXPECT_EQ(descriptions[1], "SLI-1 Overlay");

    // The test deletes the first program of the list, which is the firmware. After that, the list begins with the
    // program SLI1.
    constexpr size_t FLAGS = 4, FIRST_ID_WORD = 8, SECOND_ID_WORD = 12;  // byte offsets in the mailbox
    constexpr uint8_t USUAL_FLAGS = 1;  // the management library always sends this value
    const Node first = readLoadListNode(port, readFirstNodeAddress(port));
    ASSERT_EQ(TestMailbox(DELETE_LOAD_ENTRY)
                  .setByte(FLAGS, USUAL_FLAGS)
                  .setWord(FIRST_ID_WORD, first.firstIdWord)
                  .setWord(SECOND_ID_WORD, first.secondIdWord)
                  .send(port),
              KDL_OK);
    EXPECT_EQ(readLoadListNode(port, readFirstNodeAddress(port)).programType(), SLI1);
}

TEST_F(Dump, BlobOfTestReplacesMemory)
{
    // A test can replace a part of the memory by writing a blob, whose name contains the address. This blob replaces
    // the words at the addresses 0x79C and 0x7A0.
    const sim::Port& port = this->port(PELLIX);
    const std::vector<uint32_t> words = {0xA1B2C3D4, 0x12345678};  // any data
    port.writeBlob("memory/0000079c", words.data(), words.size() * sizeof words[0]);
    EXPECT_EQ(readMemory(port, 0x79C, 2), words);

    // ReadMem() can read from any address, here the second and the third byte of the word at 0x7A0. The lowest byte of
    // a word comes first.
    uint8_t bytes[2];
    ASSERT_EQ(ReadMem(port->board, bytes, 0x7A1, sizeof bytes), KDL_OK);
    EXPECT_EQ(bytes[0], 0x56);
    EXPECT_EQ(bytes[1], 0x34);
}

TEST_F(Dump, TransceiverPagesAreInByteOrderOfFirmware)
{
    constexpr uint16_t IDENTIFICATION_PAGE = 0xA0, DIAGNOSTICS_PAGE = 0xA2;
    constexpr size_t PAGE_SIZE = 256;
    constexpr size_t KIND = 0, WAVELENGTH = 60, TEMPERATURE = 96;  // byte offsets in the pages
    constexpr uint8_t SFP = 0x03;                                  // the kind of the simulated transceivers
    constexpr int WAVELENGTH_NM = 850;

    // In a transceiver, numbers begin with their highest byte. The firmware of an SLI-3 adapter reverses the bytes of
    // each word, see reversedOffset().
    const sim::Port& sli3 = this->port(PELLIX);
    Bytes page;
    TestMailbox reply(NO_COMMAND);
    ASSERT_EQ(readRegionOrTransceiver(sli3, TRANSCEIVER, IDENTIFICATION_PAGE, page, reply), KDL_OK);
    ASSERT_EQ(page.size(), PAGE_SIZE);
    EXPECT_EQ(page[reversedOffset(KIND)], SFP);
    EXPECT_EQ(page[reversedOffset(WAVELENGTH)] << 8 | page[reversedOffset(WAVELENGTH + 1)], WAVELENGTH_NM);

    // SLI-4 firmware does not reverse the words, but converts the numbers to little-endian.
    constexpr int UNITS_PER_DEGREE = 256;
    const sim::Port& port = this->port(DIREZOV_G5);
    uint8_t sli4Page[PAGE_SIZE];
    uint32_t length = sizeof sli4Page;
    const auto readDiagnostics = [&] {
        return KDL_IssueDumpMBox(port->board, KDL_DUMP_TRANSCEIVER, FIRST_LANE, DIAGNOSTICS_PAGE, FROM_BEGIN, sli4Page,
                                 &length);
    };
    ASSERT_EQ(readDiagnostics(), KDL_OK);
    EXPECT_EQ(loadLe<uint16_t>(sli4Page + TEMPERATURE), port->temperature * UNITS_PER_DEGREE);

    // Without a transceiver, the page cannot be read.
    port.changeSetting("transceiver", "none");
    EXPECT_EQ(readDiagnostics(), DUMP_UNREADABLE);
}

TEST_F(Dump, SensorReportsTemperatureAndLimits)
{
    constexpr uint16_t SENSOR_ENTRY = 0x1040;
    constexpr uint32_t REPLY_WORDS = 5;
    constexpr int CELSIUS = 77;
    constexpr bool IS_OVERHEATED = false;
    sim::Port& port = this->port(PELLIX);
    sim::setTemperature(port, CELSIUS, IS_OVERHEATED);
    TestMailbox request(DUMP);
    request.setByte(TYPE, SENSOR | WITHOUT_DATA_BUFFER).setHalfWord(NUMBER, SENSOR_ENTRY).setWord(LENGTH, REPLY_WORDS);

    // The reply contains the temperature, the critical temperature, and the temperature that causes a warning.
    TestMailbox reply = request;
    ASSERT_EQ(reply.send(port), KDL_OK);
    EXPECT_EQ(reply.word(DATA), uint32_t{CELSIUS});
    EXPECT_EQ(reply.word(DATA + 4), port.getNumericSetting("temperature.critical"));
    EXPECT_EQ(reply.word(DATA + 8), port.getNumericSetting("temperature.warning"));

    EXPECT_NE(request.send(this->port(DRAXIL)), KDL_OK) << "this adapter has no sensor";
}
