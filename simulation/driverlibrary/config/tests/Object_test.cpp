// run: simhost
// Flash objects through mailbox command 0x9B, laid out byte by byte.
#include <string>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/images/Images.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"
#include "simulation/testing/TestMailbox.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t LAST = 0x80000000, NO_COMMIT = 0x40000000, END = 0x80000000;

// One round: a request for the object's name in the mailbox, its data in the area behind.
struct Round {
    Bytes mailbox;
    int result = 0;

    Round(const sim::Port& port, uint8_t opcode, const std::string& name, uint32_t first, uint32_t second,
          uint32_t dataSize, const uint8_t* data = nullptr)
        : mailbox(256 + dataSize)
    {
        mailbox[1] = 0x9B;
        mailbox[4] = 1;
        mailbox[8] = 232;
        mailbox[24] = opcode;
        mailbox[25] = 1;
        mailbox[32] = static_cast<uint8_t>(opcode == 0xAE ? 112 : dataSize ? 128 : 116);
        storeLe(&mailbox[40], first);
        storeLe(&mailbox[44], second);
        memcpy(&mailbox[48], name.c_str(), std::min<size_t>(name.size(), 104));
        if (dataSize) {
            mailbox[152] = 1;
            storeLe(&mailbox[156], dataSize);
        }
        if (data)
            memcpy(&mailbox[256], data, first & 0xFFFFFF);
        result =
            KDL_IssueMboxWithRetryV2(port->board, mailbox.data(), static_cast<uint32_t>(mailbox.size() / 4), 1, 300000);
    }
    uint32_t word(size_t offset) const { return loadLe<uint32_t>(&mailbox[offset]); }
    bool missing() const { return result == 2 && mailbox[2] == 1 && mailbox[28] == 1 && mailbox[29] == 0xA0; }
};

// False when a round fails; the last round's answer stays.
bool write(const sim::Port& port, const std::string& name, const Bytes& content, uint32_t lastFlags = LAST,
           uint8_t* change = nullptr)
{
    for (uint32_t offset = 0; offset < content.size();) {
        const uint32_t length = std::min<uint32_t>(1024, static_cast<uint32_t>(content.size()) - offset);
        const uint32_t flags = offset + length == content.size() ? lastFlags : 0;
        const Round round(port, 0xAC, name, length | flags, offset, 1024, &content[offset]);
        if (round.result != 0 || round.word(40) != length)
            return false;
        if (change)
            *change = round.mailbox[44];
        offset += length;
    }
    return true;
}

Bytes read(const sim::Port& port, const std::string& name)
{
    Bytes content;
    for (;;) {
        const Round round(port, 0xAB, name, 1024, static_cast<uint32_t>(content.size()), 1024);
        if (round.result != 0)
            return {};
        const auto data = round.mailbox.begin() + 256;
        content.insert(content.end(), data, data + static_cast<long>(round.word(40)));
        if (round.word(44) & END)
            return content;
    }
}

uint32_t sizeOf(const sim::Port& port, const std::string& name)
{
    const Round round(port, 0xAB, name, 0, 0, 0);
    return round.result == 0 ? round.word(40) : UINT32_MAX;
}

Bytes pattern(size_t size)
{
    Bytes content(size);
    for (size_t i = 0; i < size; ++i)
        content[i] = static_cast<uint8_t>(i * 7 + i / 1024);
    return content;
}

}  // namespace

using Object = AdapterTest;

TEST_F(Object, LargeOneIsReadBackByAnotherProcess)
{
    const sim::Port& port = this->port(0xF400);
    const Bytes content = pattern(1'000'003);
    ASSERT_TRUE(write(port, "/dbg/trace.bin", content));
    EXPECT_EQ(sizeOf(port, "/dbg/trace.bin"), content.size());
    EXPECT_TRUE(runInOtherProcess([&] { return read(port, "/dbg/trace.bin") == content; }));
    EXPECT_EQ(read(this->port(0xF400, 1), "/dbg/trace.bin"), content);  // the same adapter
    EXPECT_TRUE(Round(this->port(0xF500), 0xAB, "/dbg/trace.bin", 0, 0, 0).missing());
    EXPECT_EQ(Round(this->port(0x0714), 0xAB, "/prg", 0, 0, 0).mailbox[28], 2);  // has no objects
}

TEST_F(Object, KeepsItsContentsUntilTheLastPiece)
{
    const sim::Port& port = this->port(0xE200);
    const Bytes before = read(port, "/cfg/port.cfg");
    ASSERT_EQ(before.size(), 32u);
    const Bytes fresh = pattern(2048);
    EXPECT_EQ(Round(port, 0xAC, "/cfg/port.cfg", 1024, 0, 1024, &fresh[0]).result, 0);
    EXPECT_EQ(Round(port, 0xAC, "/cfg/port.cfg", 1000, 4096, 1024, &fresh[0]).result, 2);  // leaves a gap
    EXPECT_EQ(read(port, "/cfg/port.cfg"), before);
    ASSERT_TRUE(write(port, "/cfg/port.cfg", fresh, LAST | NO_COMMIT));
    EXPECT_EQ(read(port, "/cfg/port.cfg"), before);
    ASSERT_TRUE(write(port, "/cfg/port.cfg", fresh));
    EXPECT_EQ(read(port, "/cfg/port.cfg"), fresh);
    EXPECT_EQ(read(this->port(0xE200, 1), "/cfg/port.cfg"), before);  // each port has its own
}

TEST_F(Object, DirectoriesListTheirEntries)
{
    const sim::Port& port = this->port(0xE300);
    ASSERT_TRUE(write(port, "/xrom/nvme.cfg", Bytes(5120)));
    const Round count(port, 0xAD, "/xrom", 0, 0, 0);
    ASSERT_EQ(count.result, 0);
    ASSERT_EQ(count.word(40), 2u);
    std::string entries;
    for (uint32_t i = 0; i < 3; ++i) {
        const Round round(port, 0xAD, "/xrom", i << 16 | 1, 0, 160);
        ASSERT_EQ(round.result, 0);
        if (round.word(40) == 0)
            break;
        entries += reinterpret_cast<const char*>(&round.mailbox[256 + 8]);
        entries += " " + std::to_string(round.mailbox[256 + 3] >> 5) + " " + std::to_string(round.word(256 + 4)) + ";";
    }
    EXPECT_EQ(entries, "fc.xrom 0 2192;nvme.cfg 0 5120;");
    const Round root(port, 0xAD, "/", 1, 0, 160);
    EXPECT_STREQ(reinterpret_cast<const char*>(&root.mailbox[256 + 8]), "cfg");
    EXPECT_EQ(root.mailbox[256 + 3] >> 5, 1);
    EXPECT_EQ(root.word(256 + 4), 1u);
    EXPECT_TRUE(Round(port, 0xAD, "/none", 0, 0, 0).missing());
}

TEST_F(Object, RemovedOnesAreGone)
{
    const sim::Port& port = this->port(0xE300);
    const std::string name = "/vpd/" + std::string(98, 'x');  // 103 characters, the longest
    ASSERT_TRUE(write(port, name, Bytes(8)));
    for (const std::string& each : {name, std::string("/xrom/fc.xrom")}) {
        ASSERT_NE(sizeOf(port, each), UINT32_MAX);
        EXPECT_EQ(Round(port, 0xAE, each, 0, 0, 0).result, 0);
        EXPECT_TRUE(Round(port, 0xAB, each, 0, 0, 0).missing());
        EXPECT_TRUE(Round(port, 0xAE, each, 0, 0, 0).missing());
        ASSERT_TRUE(write(port, each, Bytes(8)));
        EXPECT_EQ(sizeOf(port, each), 8u);
    }
}

TEST_F(Object, VitalProductDataStandBetweenHeaderAndChecksum)
{
    for (const auto& [device, name] : {std::pair{0xE200, "/vpd/fc_pf.vpd"}, {0xE260, "/vpd/fcoe_pf.vpd"}}) {
        const sim::Port& port = this->port(static_cast<uint16_t>(device));
        const Bytes object = read(port, name);
        ASSERT_GT(object.size(), 144u);
        EXPECT_LE(object.size(), 2048u);
        EXPECT_EQ(object[140], 0x82);
        EXPECT_EQ(object[object.size() - 5], 0x78);
        const std::string text(object.begin(), object.end());
        EXPECT_NE(text.find(std::string("SN\x0A") + port->serialNumber), std::string::npos);
    }
}

TEST_F(Object, NewFirmwareRunsAfterARestart)
{
    const sim::Port& port = this->port(0xE200);
    const auto state = [&] {  // active and stored version, what it takes to run the stored one
        const auto ask = [&](uint8_t opcode, uint32_t length, uint8_t version) {
            TestMailbox mailbox(0x9B);
            mailbox.setByte(4, 1)
                .setWord(8, 232)
                .setByte(24, opcode)
                .setByte(25, 1)
                .setWord(32, length)
                .setByte(36, version);
            EXPECT_EQ(mailbox.issue(port), 0);
            return mailbox;
        };
        const TestMailbox versions = ask(0x23, 64, 0);
        std::string text = reinterpret_cast<const char*>(versions.bytes + 40);
        text += std::string(" ") + reinterpret_cast<const char*>(versions.bytes + 72);
        const TestMailbox needed = ask(0x54, 4, 1);
        EXPECT_EQ(needed.bytes[43], 0x80);
        return text + " " + std::to_string(needed.bytes[40]);
    };
    const std::string old = port->firmwareVersion;
    EXPECT_EQ(state(), old + " " + old + " 0");

    const auto bytesOf = [](const std::string& file) { return Bytes(file.begin(), file.end()); };
    const Bytes image = bytesOf(sim::image::createGrpImage(0xE200, "13.0.1.2"));
    Bytes damaged = image;
    ++damaged[2000];
    EXPECT_FALSE(write(port, "/prg", damaged));
    EXPECT_FALSE(write(port, "/prg", Bytes(image.begin(), image.end() - 4)));
    EXPECT_FALSE(write(port, "/prg", bytesOf(sim::image::createGrpImage(0xE300, "13.0.1.2"))));
    EXPECT_EQ(state(), old + " " + old + " 0");

    uint8_t change = 0;
    ASSERT_TRUE(write(port, "/prg", image, LAST, &change));
    EXPECT_EQ(change, 3);
    EXPECT_EQ(state(), old + " 13.0.1.2 3");
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), 0);
    EXPECT_EQ(state(), "13.0.1.2 13.0.1.2 0");
    EXPECT_EQ(read(port, "/prg"), image);

    const sim::Port& other = this->port(0xE200, 1);
    EXPECT_EQ(other->firmwareVersion, old);
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_ALL_FIRMWARE), 0);
    EXPECT_STREQ(other->firmwareVersion, "13.0.1.2");

    port.changeSetting("activation", "1");
    ASSERT_TRUE(write(port, "/prg", bytesOf(sim::image::createGrpImage(0xE200, "13.0.1.3"))));
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PCI), 0);
    EXPECT_EQ(state(), "13.0.1.2 13.0.1.3 1");
    sim::reboot(false);
    EXPECT_EQ(state(), "13.0.1.3 13.0.1.3 0");
}

TEST_F(Object, FirmwareDumpWaitsUntilItIsRemoved)
{
    const sim::Port& port = this->port(0xF500);
    EXPECT_EQ(sizeOf(port, "/dbg/dump.bin"), 0u);
    EXPECT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_FIRMWARE_DUMP), KDL_ENV_FIRMWARE_DUMP);
    EXPECT_EQ(sizeOf(port, "/dbg/dump.bin"), 5000u);
    EXPECT_EQ(Round(port, 0xAE, "/dbg/dump.bin", 0, 0, 0).result, 0);
    EXPECT_EQ(sizeOf(port, "/dbg/dump.bin"), 0u);
}
