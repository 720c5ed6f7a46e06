// run: simhost
// What single commands and calls tell of an adapter.
#include <string>

#include "simulation/adapters/Adapter.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestMailbox.h"

using Answers = AdapterTest;

namespace {

TestMailbox ask(const sim::Port& port, uint8_t command, uint32_t word1 = 0)
{
    TestMailbox mailbox(command);
    EXPECT_EQ(mailbox.setWord(4, word1).issue(port), 0) << std::hex << int{command};
    return mailbox;
}

}  // namespace

TEST_F(Answers, RevisionTellsChipAndPrograms)
{
    constexpr uint8_t READ_REVISION = 0x11;
    constexpr uint32_t WITH_SLI3 = 1u << 27;
    const sim::Port& port = this->port(0xF100);  // firmware 2.02a2
    TestMailbox plain = ask(port, READ_REVISION, 1u << 31);
    EXPECT_EQ(plain.word(8) >> 12, 0x1004u);
    EXPECT_EQ(plain.bytes[7] & 0x44, 0x40);
    EXPECT_EQ(plain.bytes[19], 7);
    EXPECT_EQ(plain.word(32) & 0xFFFF, 0x2092u);
    EXPECT_EQ(plain.word(72) >> 24, 7u);
    TestMailbox more = ask(port, READ_REVISION, 1u << 31 | WITH_SLI3);
    EXPECT_EQ(more.bytes[7] & 0x04, 0x04);
    EXPECT_EQ(more.word(72) >> 24, 11u);

    port.changeSetting("old-revision", "1");
    plain = ask(port, READ_REVISION, 1u << 31);
    EXPECT_EQ(plain.bytes[7] & 0x40, 0);
    EXPECT_EQ(plain.word(16), 2u << 24 | 2u << 16 | 'a' << 8 | 2u);

    const sim::Port& sli4 = this->port(0xE200);
    const TestMailbox revision = ask(sli4, READ_REVISION);
    EXPECT_EQ(revision.word(8) >> 12 & 0xFFFF, sli4->chipId);
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(revision.bytes) + 36), sli4->firmwareVersion);
}

TEST_F(Answers, CountersAreClearedOnRequest)
{
    for (uint16_t device : {0xF100, 0xE200}) {
        const sim::Port& port = this->port(device);
        const TestMailbox status = ask(port, 0x0E, 1);
        const TestMailbox link = ask(port, 0x12, 0xC0000000);
        EXPECT_NE(status.word(28), 0u);
        EXPECT_NE(status.word(28), status.word(48));
        EXPECT_NE(link.word(92), 0u);
        EXPECT_EQ(ask(port, 0x0E).word(28), 0u);
        EXPECT_EQ(ask(port, 0x12).word(92), 0u);
    }
}

// What configuration commands set shows here.
TEST_F(Answers, ConfigurationAndTopologyFollowTheSettings)
{
    const sim::Port& port = this->port(0xF400);
    const auto setFeature = [&](uint32_t feature, uint32_t value) {
        TestMailbox mailbox(0x9B);
        mailbox.setByte(4, 1).setWord(8, 232).setByte(24, 0xBF).setByte(25, 1).setWord(32, 12);
        mailbox.setWord(40, feature).setWord(44, 4).setWord(48, value);
        EXPECT_EQ(mailbox.issue(port), 0) << feature;
    };
    setFeature(21, 1);
    setFeature(19, 20);
    setFeature(32, 2);
    const TestMailbox config = ask(port, 0x0B);
    EXPECT_EQ(config.bytes[7] & 0x40, 0x40);
    EXPECT_EQ(config.bytes[10], 0x80 | 2 << 4);
    EXPECT_EQ(loadLe<uint16_t>(config.bytes + 26), 20);
    EXPECT_EQ(loadLe<uint16_t>(config.bytes + 36), 0x8000);

    setFeature(6, 0x10040);
    EXPECT_EQ(ask(port, 0x95).bytes[9] & 0x20, 0x20);
    setFeature(6, 0x40);
    EXPECT_EQ(ask(port, 0x95).bytes[9] & 0x20, 0);
}

TEST_F(Answers, TrunksShowAfterARestart)
{
    const sim::Port& port = this->port(0xF400);
    KdlTrunkInfo info{};
    ASSERT_EQ(KDL_GetTrunkInfo(port->board, &info), 0);
    EXPECT_EQ(info.linkMasks >> 4, 0);
    TestMailbox mailbox(0x9B);
    mailbox.setByte(4, 1).setWord(8, 28).setByte(24, 0x42).setByte(25, 12).setWord(32, 12).setByte(40, 2);
    ASSERT_EQ(mailbox.issue(port), 0);
    EXPECT_EQ(ask(port, 0x95).bytes[55], 2);
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), 0);
    ASSERT_EQ(KDL_GetTrunkInfo(port->board, &info), 0);
    EXPECT_EQ(info.linkMasks, 0xFF);
    EXPECT_EQ(info.speed, 176);  // four links of 32 Gbit/s
    EXPECT_EQ(ask(port, 0x95).bytes[52], 0xFF);
    EXPECT_EQ(KDL_GetTrunkInfo(this->port(0xE200)->board, &info), KDL_NOT_SUPPORTED);
}

TEST_F(Answers, VitalProductDataComeInPieces)
{
    const sim::Port& port = this->port(0xF100);
    KdlVpdInfo info{.version = 1};
    ASSERT_EQ(GetVPDInfo(port->board, &info), 0);
    EXPECT_STREQ(info.model, port->model);
    ASSERT_EQ(GetVPDInfo(this->port(0xF900)->board, &info), 0);
    EXPECT_STREQ(info.model, "");

    std::string image;
    for (uint32_t offset = 0; offset + 116 < 1536; offset += 116) {
        TestMailbox piece(0x35);
        ASSERT_EQ(piece.setWord(4, 116).setWord(8, offset).issue(port), 0);
        image.append(reinterpret_cast<const char*>(piece.bytes) + 12, piece.word(4));
    }
    EXPECT_EQ(image.size(), 1508u);
    EXPECT_EQ(image.substr(60, strlen(port->model)), port->model);
}

// Finds a capability the way that PCI tells to.
static size_t capability(const uint8_t (&space)[256], uint8_t id)
{
    size_t offset = space[0x34];
    while (offset && space[offset] != id)
        offset = space[offset + 1];
    return offset;
}

TEST_F(Answers, ConfigurationSpace)
{
    uint8_t space[256];
    const sim::Port& port = this->port(0xF500);
    ASSERT_EQ(KDL_ReadPciCfg(port->board, space, 0, sizeof space), 0);
    EXPECT_EQ(loadLe<uint16_t>(space), port->vendorId);
    EXPECT_EQ(loadLe<uint16_t>(space + 2), 0xF500);
    EXPECT_EQ(loadLe<uint16_t>(space + 0x2E), port->subsystemId);
    EXPECT_EQ(loadLe<uint32_t>(space + 0x5C), 9u);
    EXPECT_EQ(space[0x0E], 0);
    const size_t express = capability(space, 0x10);
    ASSERT_NE(express, 0u);
    EXPECT_EQ(loadLe<uint32_t>(space + express + 16) >> 20 & 0x3F, 8u);

    uint8_t whole[4096];
    EXPECT_EQ(KDL_ReadPciCfg(port->board, whole, 0, sizeof whole), 0);
    EXPECT_EQ(whole[0x100], 1);
    const sim::Port& conventional = this->port(0xF900);
    EXPECT_NE(KDL_ReadPciCfg(conventional->board, whole, 0, sizeof whole), 0);
    ASSERT_EQ(ReadPciCfg(conventional->board, space, 0, sizeof space), 0);
    EXPECT_EQ(capability(space, 0x10), 0u);
    ASSERT_EQ(ReadPciCfg(this->port(0xE200)->board, space, 0, sizeof space), 0);
    EXPECT_EQ(space[0x0E], 0x80) << "two functions";
}

TEST_F(Answers, TheExpansionRomIsCopiedStepByStep)
{
    const sim::Port& port = this->port(0xF100);
    TestMailbox copy(0x9C);
    ASSERT_NE(TestMailbox(copy).setByte(6, 10).issue(port), 0) << "nothing was begun";
    ASSERT_NE(TestMailbox(copy).setByte(6, 8).setWord(16, 0x03795300).issue(port), 0) << "it is not in flash";
    ASSERT_EQ(copy.setByte(6, 8).setWord(16, 0x03795317).setWord(20, 5).issue(port), 0);
    EXPECT_EQ(copy.bytes[5], 8);
    for (int step : {9, 10}) {
        const uint8_t end = step == 9 ? 9 : 11;
        for (int i = 0; i < 10 && copy.bytes[5] != end; ++i)
            ASSERT_EQ(copy.setByte(6, static_cast<uint8_t>(step)).issue(port), 0);
        EXPECT_EQ(copy.bytes[5], end);
    }
    EXPECT_NE(copy.setWord(8, 0).issue(port), 0);
}
