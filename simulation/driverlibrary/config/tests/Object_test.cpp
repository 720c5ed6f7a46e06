// CTest runs this file on a simulated host.
// Tests the configuration commands for flash objects. The mailboxes are filled in byte by byte, independently of the
// code that handles them.
#include <string>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/images/Images.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestMailbox.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Opcodes of the configuration commands.
constexpr uint8_t READ_VERSIONS = 0x23, READ_NEEDED_RESET = 0x54;
constexpr uint8_t READ_OBJECT = 0xAB, WRITE_OBJECT = 0xAC, LIST_OBJECTS = 0xAD, REMOVE_OBJECT = 0xAE;

constexpr uint8_t SLI_CONFIG = 0x9B;  // the mailbox command that contains a configuration command

// Byte offsets in the mailbox.
constexpr size_t FORM = 4, REQUEST_SIZE = 8;
constexpr size_t OPCODE = 24, SUBSYSTEM = 25, STATUS = 28, ADDITIONAL_STATUS = 29, PAYLOAD_LENGTH = 32, VERSION = 36;
constexpr size_t FIRST_WORD = 40, SECOND_WORD = 44;  // the first words of the payload
constexpr size_t NAME = 48, BUFFER_COUNT = 152, BUFFER_SIZE = 156;
constexpr size_t DATA = 256;  // the data of an object

constexpr uint8_t EMBEDDED = 1, LARGEST_REQUEST = 232, COMMON = 1;  // values of FORM, REQUEST_SIZE and SUBSYSTEM

// Flags of the first word of WRITE_OBJECT. The last piece of an object replaces the old contents, unless it has the
// flag NO_COMMIT.
constexpr uint32_t LAST = 0x80000000, NO_COMMIT = 0x40000000;
constexpr uint32_t END = 0x80000000;  // flag in the second word of the response to READ_OBJECT

constexpr uint32_t PIECE_SIZE = 1024;

struct ObjectRequest {
    uint8_t opcode;
    std::string name;
    // Length of the data. For WRITE_OBJECT, the highest bits are the flags LAST and NO_COMMIT. For LIST_OBJECTS, this
    // is the number of entries.
    uint32_t length = 0;
    uint32_t offset = 0;      // in the object
    uint32_t bufferSize = 0;  // size of the data area, which is after the mailbox
    const uint8_t* data = nullptr;
};

// The constructor sends a command for an object. The members then contain the response.
struct ObjectCommand {
    Bytes mailbox;
    int result = 0;

    ObjectCommand(const sim::Port& port, const ObjectRequest& request) : mailbox(DATA + request.bufferSize)
    {
        constexpr uint8_t WORDS_AND_NAME = 112, BUFFER_COUNT_WIDTH = 4, BUFFER_DESCRIPTOR = 12;  // sizes
        uint8_t payloadLength = WORDS_AND_NAME;
        if (request.opcode != REMOVE_OBJECT)
            payloadLength += BUFFER_COUNT_WIDTH;
        if (request.bufferSize)
            payloadLength += BUFFER_DESCRIPTOR;

        mailbox[1] = SLI_CONFIG;
        mailbox[FORM] = EMBEDDED;
        mailbox[REQUEST_SIZE] = LARGEST_REQUEST;
        mailbox[OPCODE] = request.opcode;
        mailbox[SUBSYSTEM] = COMMON;
        mailbox[PAYLOAD_LENGTH] = payloadLength;
        storeLe(&mailbox[FIRST_WORD], request.length);
        storeLe(&mailbox[SECOND_WORD], request.offset);
        memcpy(&mailbox[NAME], request.name.c_str(), std::min(request.name.size(), BUFFER_COUNT - NAME));
        if (request.bufferSize) {
            mailbox[BUFFER_COUNT] = 1;
            storeLe(&mailbox[BUFFER_SIZE], request.bufferSize);
        }
        constexpr uint32_t WITHOUT_FLAGS = 0xFFFFFF;
        if (request.data)
            memcpy(&mailbox[DATA], request.data, request.length & WITHOUT_FLAGS);

        constexpr uint32_t RETRIES = 1, DELAY_MS = 300000;
        result = KDL_IssueMboxWithRetryV2(port->board, mailbox.data(), static_cast<uint32_t>(mailbox.size() / 4),
                                          RETRIES, DELAY_MS);
    }
    uint32_t word(size_t offset) const { return loadLe<uint32_t>(&mailbox[offset]); }
    std::string text(size_t offset) const { return reinterpret_cast<const char*>(&mailbox[offset]); }
    uint8_t status() const { return mailbox[STATUS]; }
    // Returns whether the command has failed because there is no such object.
    bool isMissing() const
    {
        constexpr uint8_t MAILBOX_FAILED = 1, FAILED = 1, NO_SUCH_OBJECT = 0xA0;
        return result == KDL_MAILBOX_FAILED && mailbox[2] == MAILBOX_FAILED && status() == FAILED &&
               mailbox[ADDITIONAL_STATUS] == NO_SUCH_OBJECT;
    }
};

// Writes an object in pieces. Returns false if a command fails. The last piece has the flags `lastFlags`: LAST stores
// the new content, and LAST | NO_COMMIT discards it.
bool writeObject(const sim::Port& port, const std::string& name, const Bytes& content, uint32_t lastFlags = LAST,
                 uint8_t* neededReset = nullptr)
{
    constexpr size_t WRITTEN_LENGTH = FIRST_WORD, NEEDED_RESET = SECOND_WORD;  // offsets in the response
    for (uint32_t offset = 0; offset < content.size();) {
        const uint32_t length = std::min<uint32_t>(PIECE_SIZE, static_cast<uint32_t>(content.size()) - offset);
        const uint32_t flags = offset + length == content.size() ? lastFlags : 0;
        const ObjectCommand piece(port, {.opcode = WRITE_OBJECT,
                                         .name = name,
                                         .length = length | flags,
                                         .offset = offset,
                                         .bufferSize = PIECE_SIZE,
                                         .data = &content[offset]});
        if (piece.result != KDL_OK || piece.word(WRITTEN_LENGTH) != length)
            return false;
        if (neededReset)
            *neededReset = piece.mailbox[NEEDED_RESET];
        offset += length;
    }
    return true;
}

// Reads a whole object in pieces. Returns an empty vector if a command fails.
Bytes readObject(const sim::Port& port, const std::string& name)
{
    constexpr size_t READ_LENGTH = FIRST_WORD, FLAGS = SECOND_WORD;  // offsets in the response
    Bytes content;
    for (;;) {
        const ObjectCommand piece(port, {.opcode = READ_OBJECT,
                                         .name = name,
                                         .length = PIECE_SIZE,
                                         .offset = static_cast<uint32_t>(content.size()),
                                         .bufferSize = PIECE_SIZE});
        if (piece.result != KDL_OK)
            return {};
        const auto data = piece.mailbox.begin() + DATA;
        content.insert(content.end(), data, data + static_cast<long>(piece.word(READ_LENGTH)));
        if (piece.word(FLAGS) & END)
            return content;
    }
}

// Sends a command that reports the size of an object: READ_OBJECT with the requested length 0. The constructor of
// ObjectCommand sends the command.
ObjectCommand sendSizeRequest(const sim::Port& port, const std::string& name)
{
    return {port, {.opcode = READ_OBJECT, .name = name}};
}

constexpr uint32_t NO_OBJECT = UINT32_MAX;

// Returns the size of an object in bytes. Returns NO_OBJECT if the command fails, because there is no such object.
uint32_t readObjectSize(const sim::Port& port, const std::string& name)
{
    const ObjectCommand command = sendSizeRequest(port, name);
    return command.result == KDL_OK ? command.word(FIRST_WORD) : NO_OBJECT;
}

ObjectCommand removeObject(const sim::Port& port, const std::string& name)
{
    // The constructor of ObjectCommand sends the command.
    return {port, {.opcode = REMOVE_OBJECT, .name = name}};
}

// Returns bytes that differ from piece to piece, so that a test notices if pieces are confused.
Bytes makePattern(size_t size)
{
    Bytes content(size);
    for (size_t i = 0; i < size; ++i)
        content[i] = static_cast<uint8_t>(i * 7 + i / PIECE_SIZE);
    return content;
}

}  // namespace

using Object = AdapterTest;

TEST_F(Object, WrittenObjectIsVisibleToAllProcessesAndPortsOfAdapter)
{
    constexpr char NAME[] = "/dbg/trace.bin";
    const sim::Port &firstPort = port(ZEVUDE), &secondPort = port(ZEVUDE, 1), &otherAdapter = port(ZEVUDE_PLUS);

    // The test writes the object through the first port of an adapter. Another process and the second port read the
    // same content. The last piece is shorter than the others.
    const Bytes content = makePattern(1'000'003);
    ASSERT_TRUE(writeObject(firstPort, NAME, content));
    EXPECT_EQ(readObjectSize(firstPort, NAME), content.size());
    EXPECT_TRUE(runInOtherProcess([&] { return readObject(firstPort, NAME) == content; }));
    EXPECT_EQ(readObject(secondPort, NAME), content);
    EXPECT_TRUE(sendSizeRequest(otherAdapter, NAME).isMissing());

    // This family of adapters has no flash objects.
    constexpr uint8_t UNSUPPORTED = 2;
    EXPECT_EQ(sendSizeRequest(port(BRONDEL_FCOE), "/prg").status(), UNSUPPORTED);
}

TEST_F(Object, ObjectKeepsOldContentsUntilLastPiece)
{
    constexpr char NAME[] = "/cfg/port.cfg";
    const sim::Port& port = this->port(DIREZOV_G5);
    const Bytes before = readObject(port, NAME);
    ASSERT_EQ(before.size(), 32u) << "the factory has written 32 bytes";
    const Bytes newContent = makePattern(2 * PIECE_SIZE);

    // The adapter accepts the first piece. But it rejects the next piece, because there is a gap between the two
    // pieces. The object keeps its old contents.
    ObjectRequest piece{.opcode = WRITE_OBJECT,
                        .name = NAME,
                        .length = PIECE_SIZE,
                        .offset = 0,
                        .bufferSize = PIECE_SIZE,
                        .data = newContent.data()};
    EXPECT_EQ(ObjectCommand(port, piece).result, KDL_OK);
    piece.offset = 4 * PIECE_SIZE;
    EXPECT_EQ(ObjectCommand(port, piece).result, KDL_MAILBOX_FAILED);
    EXPECT_EQ(readObject(port, NAME), before);

    // All pieces are written, but the last one has the flag NO_COMMIT. So the object keeps its old contents.
    ASSERT_TRUE(writeObject(port, NAME, newContent, LAST | NO_COMMIT));
    EXPECT_EQ(readObject(port, NAME), before);

    // Without the flag NO_COMMIT, the object has its new content, but only on this port. Each port of the adapter has
    // its own configuration object.
    ASSERT_TRUE(writeObject(port, NAME, newContent));
    EXPECT_EQ(readObject(port, NAME), newContent);
    EXPECT_EQ(readObject(this->port(DIREZOV_G5, 1), NAME), before);
}

TEST_F(Object, DirectoriesListTheirEntries)
{
    const sim::Port& port = this->port(DIREZOV_G6);

    // The directory contains an object from the factory, and the object that this test adds.
    ASSERT_TRUE(writeObject(port, "/xrom/nvme.cfg", Bytes(5120)));

    // Without a length, the command reports the number of entries.
    const ObjectCommand count(port, {.opcode = LIST_OBJECTS, .name = "/xrom"});
    ASSERT_EQ(count.result, KDL_OK);
    ASSERT_EQ(count.word(FIRST_WORD), 2u);

    // With a length, the command returns entries. The upper half of the length is the index of the first entry.
    constexpr uint32_t ENTRY_SIZE = 160;
    constexpr size_t KIND = DATA + 3, SIZE = DATA + 4, ENTRY_NAME = DATA + 8;  // byte offsets in the mailbox
    const auto readEntry = [&](const std::string& directory, uint32_t index) {
        const uint32_t oneEntryAtIndex = index << 16 | 1;
        return ObjectCommand(
            port, {.opcode = LIST_OBJECTS, .name = directory, .length = oneEntryAtIndex, .bufferSize = ENTRY_SIZE});
    };
    const auto isDirectory = [](const ObjectCommand& entry) { return entry.mailbox[KIND] >> 5 == 1; };
    std::string entries;
    for (uint32_t i = 0; i < 3; ++i) {
        const ObjectCommand entry = readEntry("/xrom", i);
        ASSERT_EQ(entry.result, KDL_OK);
        const bool isAfterEnd = entry.word(FIRST_WORD) == 0;
        if (isAfterEnd)
            break;
        entries += entry.text(ENTRY_NAME) + (isDirectory(entry) ? " directory " : " object ") +
                   std::to_string(entry.word(SIZE)) + ";";
    }
    EXPECT_EQ(entries, "fc.xrom object 2192;nvme.cfg object 5120;");

    // The first entry of the root directory is the directory "cfg". The size of a directory is the number of its
    // entries.
    const ObjectCommand firstOfRoot = readEntry("/", 0);
    EXPECT_EQ(firstOfRoot.text(ENTRY_NAME), "cfg");
    EXPECT_TRUE(isDirectory(firstOfRoot));
    EXPECT_EQ(firstOfRoot.word(SIZE), 1u);

    EXPECT_TRUE(ObjectCommand(port, {.opcode = LIST_OBJECTS, .name = "/none"}).isMissing());
}

TEST_F(Object, RemovedObjectIsMissingUntilWrittenAgain)
{
    // The test removes two objects: one that it has written itself, with the longest possible name, and one that the
    // factory has written.
    const sim::Port& port = this->port(DIREZOV_G6);
    constexpr size_t MAX_NAME_LENGTH = 103;
    std::string longestName = "/vpd/";
    longestName.resize(MAX_NAME_LENGTH, 'x');
    ASSERT_TRUE(writeObject(port, longestName, Bytes(8)));
    const std::string nameOfFactoryObject = "/xrom/fc.xrom";
    for (const std::string& name : {longestName, nameOfFactoryObject}) {
        SCOPED_TRACE(name);
        ASSERT_NE(readObjectSize(port, name), NO_OBJECT);
        EXPECT_EQ(removeObject(port, name).result, KDL_OK);
        EXPECT_TRUE(sendSizeRequest(port, name).isMissing());
        EXPECT_TRUE(removeObject(port, name).isMissing());
        ASSERT_TRUE(writeObject(port, name, Bytes(8)));
        EXPECT_EQ(readObjectSize(port, name), 8u);
    }
}

TEST_F(Object, VpdObjectHasHeaderDataAndChecksum)
{
    constexpr size_t HEADER_SIZE = 140, CHECKSUM_SIZE = 4, MAX_SIZE = 2048;
    constexpr uint8_t DESCRIPTION_TAG = 0x82, END_TAG = 0x78;  // the data begin and end with these tags
    for (const auto& [device, name] :
         {std::pair{DIREZOV_G5, "/vpd/fc_pf.vpd"}, std::pair{DIREZOV_FCOE, "/vpd/fcoe_pf.vpd"}}) {
        SCOPED_TRACE(name);
        const sim::Port& port = this->port(device);
        const Bytes object = readObject(port, name);
        ASSERT_GT(object.size(), HEADER_SIZE + CHECKSUM_SIZE);
        EXPECT_LE(object.size(), MAX_SIZE);
        EXPECT_EQ(object[HEADER_SIZE], DESCRIPTION_TAG);
        EXPECT_EQ(object[object.size() - CHECKSUM_SIZE - 1], END_TAG);

        // The data contain the keyword SN with its length, which is 10, and the serial number.
        const std::string text(object.begin(), object.end());
        EXPECT_NE(text.find(std::string("SN\x0A") + port->serialNumber), std::string::npos);
    }
}

// The firmware of a port, as the port reports it.
struct FirmwareState {
    std::string running, inFlash;
    int neededReset;  // the reset or reboot after which the port runs the firmware in its flash

    bool operator==(const FirmwareState&) const = default;
};

static void PrintTo(const FirmwareState& state, std::ostream* out)
{
    *out << "running " << state.running << ", in flash " << state.inFlash << ", needed reset " << state.neededReset;
}

static FirmwareState readFirmwareState(const sim::Port& port)
{
    const auto sendCommand = [&](uint8_t opcode, uint32_t payloadLength, uint8_t version) {
        TestMailbox mailbox(SLI_CONFIG);
        mailbox.setByte(FORM, EMBEDDED)
            .setWord(REQUEST_SIZE, LARGEST_REQUEST)
            .setByte(OPCODE, opcode)
            .setByte(SUBSYSTEM, COMMON)
            .setWord(PAYLOAD_LENGTH, payloadLength)
            .setByte(VERSION, version);
        EXPECT_EQ(mailbox.send(port), KDL_OK);
        return mailbox;
    };
    constexpr uint8_t VERSION_0 = 0, VERSION_1 = 1;  // versions of the commands
    constexpr size_t PAYLOAD = 40, VERSION_WIDTH = 32;
    const TestMailbox versions = sendCommand(READ_VERSIONS, 2 * VERSION_WIDTH, VERSION_0);
    const auto versionAt = [&](size_t offset) {
        return std::string(reinterpret_cast<const char*>(versions.bytes + offset));
    };

    constexpr uint8_t SUPPORTS_VERSION_1 = 0x80;
    constexpr uint32_t NEEDED_RESET_LENGTH = 4;
    const TestMailbox needed = sendCommand(READ_NEEDED_RESET, NEEDED_RESET_LENGTH, VERSION_1);
    EXPECT_EQ(needed.bytes[PAYLOAD + 3], SUPPORTS_VERSION_1) << "the last byte contains the supported version";
    return {versionAt(PAYLOAD), versionAt(PAYLOAD + VERSION_WIDTH), needed.bytes[PAYLOAD]};
}

TEST_F(Object, NewFirmwareRunsAfterNeededReset)
{
    enum NeededReset : uint8_t { NO_RESET = 0, NEEDS_REBOOT = 1, NEEDS_RESET = 3 };
    const auto makeFirmware = [](uint16_t device, const char* version) {
        const std::string file = sim::image::createSli4FirmwareImage(device, version);
        return Bytes(file.begin(), file.end());
    };
    const sim::Port& port = this->port(DIREZOV_G5);
    const std::string old = port->firmwareVersion;
    EXPECT_EQ(readFirmwareState(port), (FirmwareState{old, old, NO_RESET}));

    // The adapter rejects damaged, incomplete and foreign firmware. The firmware in flash does not change.
    const Bytes image = makeFirmware(DIREZOV_G5, "13.0.1.2");
    Bytes damaged = image;
    ++damaged[2000];
    EXPECT_FALSE(writeObject(port, "/prg", damaged));
    EXPECT_FALSE(writeObject(port, "/prg", Bytes(image.begin(), image.end() - 4)));
    EXPECT_FALSE(writeObject(port, "/prg", makeFirmware(DIREZOV_G6, "13.0.1.2")));
    EXPECT_EQ(readFirmwareState(port), (FirmwareState{old, old, NO_RESET}));

    // The port runs the new firmware after a reset.
    uint8_t neededReset = NO_RESET;
    ASSERT_TRUE(writeObject(port, "/prg", image, LAST, &neededReset));
    EXPECT_EQ(neededReset, NEEDS_RESET);
    EXPECT_EQ(readFirmwareState(port), (FirmwareState{old, "13.0.1.2", NEEDS_RESET}));
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
    EXPECT_EQ(readFirmwareState(port), (FirmwareState{"13.0.1.2", "13.0.1.2", NO_RESET}));
    EXPECT_EQ(readObject(port, "/prg"), image);

    // This reset has restarted only one port. The other port of the adapter runs the old firmware until a reset
    // restarts all ports.
    const sim::Port& other = this->port(DIREZOV_G5, 1);
    EXPECT_EQ(other->firmwareVersion, old);
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_ALL_FIRMWARE), KDL_OK);
    EXPECT_STREQ(other->firmwareVersion, "13.0.1.2");

    // The next firmware needs a reboot of the host. A reset is not enough: the port still runs the old firmware.
    port.changeSetting("activation", std::to_string(NEEDS_REBOOT));
    ASSERT_TRUE(writeObject(port, "/prg", makeFirmware(DIREZOV_G5, "13.0.1.3")));
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PCI), KDL_OK);
    EXPECT_EQ(readFirmwareState(port), (FirmwareState{"13.0.1.2", "13.0.1.3", NEEDS_REBOOT}));
    constexpr bool POWER_STAYS_ON = false;
    sim::reboot(POWER_STAYS_ON);
    EXPECT_EQ(readFirmwareState(port), (FirmwareState{"13.0.1.3", "13.0.1.3", NO_RESET}));
}

TEST_F(Object, FirmwareDumpExistsUntilRemoved)
{
    constexpr char DUMP[] = "/dbg/dump.bin";  // always exists, and is empty if there is no dump
    constexpr uint32_t DUMP_SIZE = 5000;      // unless the scenario contains another size
    const sim::Port& port = this->port(ZEVUDE_PLUS);
    EXPECT_EQ(readObjectSize(port, DUMP), 0u);

    // The test requests a dump, and the simulated firmware writes it. KDL_SetDumpEnv() returns its argument if it
    // succeeds. Then the test removes the dump.
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_FIRMWARE_DUMP), KDL_ENV_FIRMWARE_DUMP);
    EXPECT_EQ(readObjectSize(port, DUMP), DUMP_SIZE);
    EXPECT_EQ(removeObject(port, DUMP).result, KDL_OK);
    EXPECT_EQ(readObjectSize(port, DUMP), 0u);
}
