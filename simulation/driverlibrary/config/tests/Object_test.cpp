// run: simhost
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

constexpr uint8_t SLI_CONFIG = 0x9B;  // mailbox command
constexpr uint32_t LAST = 0x80000000, NO_COMMIT = 0x40000000, END = 0x80000000;

constexpr size_t DATA = 256;                         // byte offset of the data in the mailbox
constexpr size_t FIRST_WORD = 40, SECOND_WORD = 44;  // byte offsets of the first words of a request or an answer
constexpr uint32_t PIECE_SIZE = 1024;

// Sends one command for an object. The data of the object are in the area after the mailbox.
struct ObjectCommand {
    Bytes mailbox;
    int result = 0;

    // The meaning of the words first and second depends on the command: lengths with flags, and the offset in the
    // object.
    ObjectCommand(const sim::Port& port, uint8_t opcode, const std::string& name, uint32_t first, uint32_t second,
                  uint32_t dataSize, const uint8_t* data = nullptr)
        : mailbox(DATA + dataSize)
    {
        mailbox[1] = SLI_CONFIG;
        mailbox[4] = 1;
        mailbox[8] = 232;
        mailbox[24] = opcode;
        mailbox[25] = 1;
        mailbox[32] = static_cast<uint8_t>(opcode == REMOVE_OBJECT ? 112 : dataSize ? 128 : 116);
        storeLe(&mailbox[FIRST_WORD], first);
        storeLe(&mailbox[SECOND_WORD], second);
        memcpy(&mailbox[48], name.c_str(), std::min<size_t>(name.size(), 104));
        if (dataSize) {
            mailbox[152] = 1;
            storeLe(&mailbox[156], dataSize);
        }
        if (data)
            memcpy(&mailbox[DATA], data, first & 0xFFFFFF);
        result =
            KDL_IssueMboxWithRetryV2(port->board, mailbox.data(), static_cast<uint32_t>(mailbox.size() / 4), 1, 300000);
    }
    uint32_t word(size_t offset) const { return loadLe<uint32_t>(&mailbox[offset]); }
    uint8_t status() const { return mailbox[28]; }
    // Returns whether the command has failed because there is no such object.
    bool isMissing() const
    {
        return result == KDL_MAILBOX_FAILED && mailbox[2] == 1 && status() == 1 && mailbox[29] == 0xA0;
    }
};

// Writes an object in pieces. Returns false if a command fails. The parameter change receives what is needed until the
// object takes effect.
bool writeObject(const sim::Port& port, const std::string& name, const Bytes& content, uint32_t lastFlags = LAST,
                 uint8_t* change = nullptr)
{
    for (uint32_t offset = 0; offset < content.size();) {
        const uint32_t length = std::min<uint32_t>(PIECE_SIZE, static_cast<uint32_t>(content.size()) - offset);
        const uint32_t flags = offset + length == content.size() ? lastFlags : 0;
        const ObjectCommand piece(port, WRITE_OBJECT, name, length | flags, offset, PIECE_SIZE, &content[offset]);
        if (piece.result != KDL_OK || piece.word(FIRST_WORD) != length)
            return false;
        if (change)
            *change = piece.mailbox[SECOND_WORD];
        offset += length;
    }
    return true;
}

// Returns nothing if a command fails.
Bytes readObject(const sim::Port& port, const std::string& name)
{
    Bytes content;
    for (;;) {
        const ObjectCommand piece(port, READ_OBJECT, name, PIECE_SIZE, static_cast<uint32_t>(content.size()),
                                  PIECE_SIZE);
        if (piece.result != KDL_OK)
            return {};
        const auto data = piece.mailbox.begin() + DATA;
        content.insert(content.end(), data, data + static_cast<long>(piece.word(FIRST_WORD)));
        if (piece.word(SECOND_WORD) & END)
            return content;
    }
}

constexpr uint32_t NO_OBJECT = UINT32_MAX;

// Returns NO_OBJECT if the object does not exist.
uint32_t readObjectSize(const sim::Port& port, const std::string& name)
{
    const ObjectCommand command(port, READ_OBJECT, name, 0, 0, 0);
    return command.result == KDL_OK ? command.word(FIRST_WORD) : NO_OBJECT;
}

Bytes makePattern(size_t size)
{
    Bytes content(size);
    for (size_t i = 0; i < size; ++i)
        content[i] = static_cast<uint8_t>(i * 7 + i / 1024);
    return content;
}

}  // namespace

using Object = AdapterTest;

TEST_F(Object, WrittenObjectIsVisibleToAllProcessesAndPortsOfAdapter)
{
    const sim::Port& port = this->port(0xF400);
    const Bytes content = makePattern(1'000'003);
    ASSERT_TRUE(writeObject(port, "/dbg/trace.bin", content));
    EXPECT_EQ(readObjectSize(port, "/dbg/trace.bin"), content.size());
    EXPECT_TRUE(runInOtherProcess([&] { return readObject(port, "/dbg/trace.bin") == content; }));
    EXPECT_EQ(readObject(this->port(0xF400, 1), "/dbg/trace.bin"), content);
    EXPECT_TRUE(ObjectCommand(this->port(0xF500), READ_OBJECT, "/dbg/trace.bin", 0, 0, 0).isMissing());

    constexpr uint8_t UNSUPPORTED = 2;
    EXPECT_EQ(ObjectCommand(this->port(0x0714), READ_OBJECT, "/prg", 0, 0, 0).status(), UNSUPPORTED)
        << "this adapter has no flash objects";
}

TEST_F(Object, ObjectKeepsOldContentsUntilLastPiece)
{
    const sim::Port& port = this->port(0xE200);
    const Bytes before = readObject(port, "/cfg/port.cfg");
    ASSERT_EQ(before.size(), 32u);
    const Bytes newContent = makePattern(2048);

    // One piece is accepted. The next one is rejected, because it would leave a gap.
    EXPECT_EQ(ObjectCommand(port, WRITE_OBJECT, "/cfg/port.cfg", 1024, 0, 1024, &newContent[0]).result, KDL_OK);
    EXPECT_EQ(ObjectCommand(port, WRITE_OBJECT, "/cfg/port.cfg", 1000, 4096, 1024, &newContent[0]).result,
              KDL_MAILBOX_FAILED);
    EXPECT_EQ(readObject(port, "/cfg/port.cfg"), before);

    // All pieces are written, first without a commit.
    ASSERT_TRUE(writeObject(port, "/cfg/port.cfg", newContent, LAST | NO_COMMIT));
    EXPECT_EQ(readObject(port, "/cfg/port.cfg"), before);
    ASSERT_TRUE(writeObject(port, "/cfg/port.cfg", newContent));
    EXPECT_EQ(readObject(port, "/cfg/port.cfg"), newContent);
    EXPECT_EQ(readObject(this->port(0xE200, 1), "/cfg/port.cfg"), before) << "each port has its own object";
}

TEST_F(Object, DirectoriesListTheirEntries)
{
    const sim::Port& port = this->port(0xE300);
    ASSERT_TRUE(writeObject(port, "/xrom/nvme.cfg", Bytes(5120)));
    const ObjectCommand count(port, LIST_OBJECTS, "/xrom", 0, 0, 0);
    ASSERT_EQ(count.result, KDL_OK);
    ASSERT_EQ(count.word(FIRST_WORD), 2u);

    // The entries are read one by one: name, kind (0 object, 1 directory) and size.
    constexpr uint32_t ENTRY_SIZE = 160;
    constexpr size_t KIND = DATA + 3, SIZE = DATA + 4, NAME = DATA + 8;  // byte offsets in the mailbox
    std::string entries;
    for (uint32_t i = 0; i < 3; ++i) {
        const ObjectCommand entry(port, LIST_OBJECTS, "/xrom", i << 16 | 1, 0, ENTRY_SIZE);
        ASSERT_EQ(entry.result, KDL_OK);
        if (entry.word(FIRST_WORD) == 0)
            break;
        entries += reinterpret_cast<const char*>(&entry.mailbox[NAME]);
        entries += " " + std::to_string(entry.mailbox[KIND] >> 5) + " " + std::to_string(entry.word(SIZE)) + ";";
    }
    EXPECT_EQ(entries, "fc.xrom 0 2192;nvme.cfg 0 5120;");

    // The size of a directory is the number of its entries.
    const ObjectCommand root(port, LIST_OBJECTS, "/", 1, 0, ENTRY_SIZE);
    EXPECT_STREQ(reinterpret_cast<const char*>(&root.mailbox[NAME]), "cfg");
    EXPECT_EQ(root.mailbox[KIND] >> 5, 1);
    EXPECT_EQ(root.word(SIZE), 1u);
    EXPECT_TRUE(ObjectCommand(port, LIST_OBJECTS, "/none", 0, 0, 0).isMissing());
}

TEST_F(Object, RemovedObjectIsMissingUntilWrittenAgain)
{
    const sim::Port& port = this->port(0xE300);
    const std::string name = "/vpd/" + std::string(98, 'x');  // 103 characters, the longest
    ASSERT_TRUE(writeObject(port, name, Bytes(8)));
    for (const std::string& objectName : {name, std::string("/xrom/fc.xrom")}) {
        ASSERT_NE(readObjectSize(port, objectName), NO_OBJECT);
        EXPECT_EQ(ObjectCommand(port, REMOVE_OBJECT, objectName, 0, 0, 0).result, KDL_OK);
        EXPECT_TRUE(ObjectCommand(port, READ_OBJECT, objectName, 0, 0, 0).isMissing());
        EXPECT_TRUE(ObjectCommand(port, REMOVE_OBJECT, objectName, 0, 0, 0).isMissing());
        ASSERT_TRUE(writeObject(port, objectName, Bytes(8)));
        EXPECT_EQ(readObjectSize(port, objectName), 8u);
    }
}

TEST_F(Object, VpdObjectHasHeaderDataAndChecksum)
{
    for (const auto& [device, name] : {std::pair{0xE200, "/vpd/fc_pf.vpd"}, {0xE260, "/vpd/fcoe_pf.vpd"}}) {
        const sim::Port& port = this->port(static_cast<uint16_t>(device));
        const Bytes object = readObject(port, name);
        ASSERT_GT(object.size(), 144u);
        EXPECT_LE(object.size(), 2048u);
        // The data begin with the tag for the description, and end with the end tag before a checksum of 4 bytes.
        EXPECT_EQ(object[140], 0x82);
        EXPECT_EQ(object[object.size() - 5], 0x78);
        const std::string text(object.begin(), object.end());
        EXPECT_NE(text.find(std::string("SN\x0A") + port->serialNumber), std::string::npos);
    }
}

TEST_F(Object, NewFirmwareRunsAfterNeededReset)
{
    constexpr uint8_t NEEDS_REBOOT = 1, NEEDS_RESET = 3;
    const sim::Port& port = this->port(0xE200);

    // Returns the running version, the version in flash, and what is needed to run that version (0 for nothing).
    const auto readState = [&] {
        const auto sendCommand = [&](uint8_t opcode, uint32_t length, uint8_t version) {
            TestMailbox mailbox(SLI_CONFIG);
            mailbox.setByte(4, 1)
                .setWord(8, 232)
                .setByte(24, opcode)
                .setByte(25, 1)
                .setWord(32, length)
                .setByte(36, version);
            EXPECT_EQ(mailbox.issue(port), KDL_OK);
            return mailbox;
        };
        const TestMailbox versions = sendCommand(READ_VERSIONS, 64, 0);
        std::string text = reinterpret_cast<const char*>(versions.bytes + 40);
        text += std::string(" ") + reinterpret_cast<const char*>(versions.bytes + 72);
        const TestMailbox needed = sendCommand(READ_NEEDED_RESET, 4, 1);
        EXPECT_EQ(needed.bytes[43], 0x80);
        return text + " " + std::to_string(needed.bytes[40]);
    };
    const std::string old = port->firmwareVersion;
    EXPECT_EQ(readState(), old + " " + old + " 0");

    // Damaged, incomplete and foreign firmware is rejected, and changes nothing.
    const auto bytesOf = [](const std::string& file) { return Bytes(file.begin(), file.end()); };
    const Bytes image = bytesOf(sim::image::createGrpImage(0xE200, "13.0.1.2"));
    Bytes damaged = image;
    ++damaged[2000];
    EXPECT_FALSE(writeObject(port, "/prg", damaged));
    EXPECT_FALSE(writeObject(port, "/prg", Bytes(image.begin(), image.end() - 4)));
    EXPECT_FALSE(writeObject(port, "/prg", bytesOf(sim::image::createGrpImage(0xE300, "13.0.1.2"))));
    EXPECT_EQ(readState(), old + " " + old + " 0");

    // The port runs the new firmware after a reset.
    uint8_t change = 0;
    ASSERT_TRUE(writeObject(port, "/prg", image, LAST, &change));
    EXPECT_EQ(change, NEEDS_RESET);
    EXPECT_EQ(readState(), old + " 13.0.1.2 3");
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
    EXPECT_EQ(readState(), "13.0.1.2 13.0.1.2 0");
    EXPECT_EQ(readObject(port, "/prg"), image);

    // The other port of the adapter runs it after a reset of all firmware.
    const sim::Port& other = this->port(0xE200, 1);
    EXPECT_EQ(other->firmwareVersion, old);
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_ALL_FIRMWARE), KDL_OK);
    EXPECT_STREQ(other->firmwareVersion, "13.0.1.2");

    // If the firmware needs a reboot, a reset is not enough.
    port.changeSetting("activation", std::to_string(NEEDS_REBOOT));
    ASSERT_TRUE(writeObject(port, "/prg", bytesOf(sim::image::createGrpImage(0xE200, "13.0.1.3"))));
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PCI), KDL_OK);
    EXPECT_EQ(readState(), "13.0.1.2 13.0.1.3 1");
    sim::reboot(false);
    EXPECT_EQ(readState(), "13.0.1.3 13.0.1.3 0");
}

TEST_F(Object, FirmwareDumpExistsUntilRemoved)
{
    const sim::Port& port = this->port(0xF500);
    EXPECT_EQ(readObjectSize(port, "/dbg/dump.bin"), 0u);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_FIRMWARE_DUMP), KDL_ENV_FIRMWARE_DUMP);
    EXPECT_EQ(readObjectSize(port, "/dbg/dump.bin"), 5000u);
    EXPECT_EQ(ObjectCommand(port, REMOVE_OBJECT, "/dbg/dump.bin", 0, 0, 0).result, KDL_OK);
    EXPECT_EQ(readObjectSize(port, "/dbg/dump.bin"), 0u);
}
