// run: simhost
// Tests what an adapter reports about itself through mailbox commands and calls of the driver library.
#include <string>

#include "simulation/adapters/Adapter.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestMailbox.h"

using Answers = AdapterTest;

namespace {

// Mailbox commands.
constexpr uint8_t READ_CONFIG = 0x0B, READ_STATUS = 0x0E, READ_REVISION = 0x11, READ_LINK_STATUS = 0x12;
constexpr uint8_t READ_FRU = 0x35, READ_TOPOLOGY = 0x95, SLI_CONFIG = 0x9B, COPY_EXPANSION_ROM = 0x9C;

// Sends a command, which must succeed, and returns the reply.
TestMailbox sendCommand(const sim::Port& port, uint8_t command, uint32_t word1 = 0)
{
    TestMailbox mailbox(command);
    EXPECT_EQ(mailbox.setWord(4, word1).issue(port), KDL_OK) << std::hex << int{command};
    return mailbox;
}

}  // namespace

TEST_F(Answers, RevisionReportsChipAndPrograms)
{
    constexpr uint32_t DETAILED_REQUEST = 1u << 31, WITH_SLI3 = 1u << 27;  // flags in word 1
    constexpr uint8_t DETAILED = 0x40, HAS_SLI3 = 0x04;                    // flags in byte 7 of the reply
    constexpr uint32_t SLI2_OVERLAY = 7, SLI3_OVERLAY = 11;                // types of programs

    // An adapter below SLI-4 with the firmware 2.02a2.
    const sim::Port& port = this->port(0xF100);
    TestMailbox revision = sendCommand(port, READ_REVISION, DETAILED_REQUEST);
    EXPECT_EQ(revision.word(8) >> 12, 0x1004u);
    EXPECT_EQ(revision.bytes[7] & (DETAILED | HAS_SLI3), DETAILED);
    EXPECT_EQ(revision.bytes[19], SLI2_OVERLAY);
    EXPECT_EQ(revision.word(32) & 0xFFFF, 0x2092u);
    EXPECT_EQ(revision.word(72) >> 24, SLI2_OVERLAY);

    // The same request, but also for the program for SLI-3.
    TestMailbox revisionWithSli3 = sendCommand(port, READ_REVISION, DETAILED_REQUEST | WITH_SLI3);
    EXPECT_EQ(revisionWithSli3.bytes[7] & HAS_SLI3, HAS_SLI3);
    EXPECT_EQ(revisionWithSli3.word(72) >> 24, SLI3_OVERLAY);

    // The reply of old firmware has a different form.
    port.changeSetting("old-revision", "1");
    revision = sendCommand(port, READ_REVISION, DETAILED_REQUEST);
    EXPECT_EQ(revision.bytes[7] & DETAILED, 0);
    EXPECT_EQ(revision.word(16), 2u << 24 | 2u << 16 | 'a' << 8 | 2u);

    // An SLI-4 adapter reports the version of its firmware as text.
    const sim::Port& sli4 = this->port(0xE200);
    const TestMailbox sli4Revision = sendCommand(sli4, READ_REVISION);
    EXPECT_EQ(sli4Revision.word(8) >> 12 & 0xFFFF, sli4->chipId);
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(sli4Revision.bytes) + 36), sli4->firmwareVersion);
}

TEST_F(Answers, CountersAreClearedOnRequest)
{
    constexpr uint32_t CLEAR_STATUS = 1, CLEAR_LINK_STATUS = 0xC0000000;  // word 1
    for (uint16_t device : {0xF100, 0xE200}) {
        const sim::Port& port = this->port(device);
        const TestMailbox status = sendCommand(port, READ_STATUS, CLEAR_STATUS);
        const TestMailbox link = sendCommand(port, READ_LINK_STATUS, CLEAR_LINK_STATUS);
        EXPECT_NE(status.word(28), 0u);
        EXPECT_NE(status.word(28), status.word(48));
        EXPECT_NE(link.word(92), 0u);
        EXPECT_EQ(sendCommand(port, READ_STATUS).word(28), 0u);
        EXPECT_EQ(sendCommand(port, READ_LINK_STATUS).word(92), 0u);
    }
}

TEST_F(Answers, ConfigurationAndTopologyReportChangedFeatures)
{
    enum Feature : uint32_t { ERROR_CORRECTION = 6, FORCED_SPEED = 19, FABRIC_WWPN = 21, TOPOLOGY = 32 };
    const sim::Port& port = this->port(0xF400);
    const auto setFeature = [&](uint32_t feature, uint32_t value) {
        // The configuration command SET FEATURE.
        TestMailbox mailbox(SLI_CONFIG);
        mailbox.setByte(4, 1).setWord(8, 232).setByte(24, 0xBF).setByte(25, 1).setWord(32, 12);
        mailbox.setWord(40, feature).setWord(44, 4).setWord(48, value);
        EXPECT_EQ(mailbox.issue(port), KDL_OK) << feature;
    };

    // The name from the fabric, the speed and the topology are in the configuration.
    setFeature(FABRIC_WWPN, 1);
    setFeature(FORCED_SPEED, 20);
    setFeature(TOPOLOGY, 2);
    const TestMailbox config = sendCommand(port, READ_CONFIG);
    EXPECT_EQ(config.bytes[7] & 0x40, 0x40);
    EXPECT_EQ(config.bytes[10], 0x80 | 2 << 4);
    EXPECT_EQ(loadLe<uint16_t>(config.bytes + 26), 20);
    EXPECT_EQ(loadLe<uint16_t>(config.bytes + 36), 0x8000);

    // The error correction is in the topology. Bit 16 of its value enables it.
    setFeature(ERROR_CORRECTION, 0x10040);
    EXPECT_EQ(sendCommand(port, READ_TOPOLOGY).bytes[9] & 0x20, 0x20);
    setFeature(ERROR_CORRECTION, 0x40);
    EXPECT_EQ(sendCommand(port, READ_TOPOLOGY).bytes[9] & 0x20, 0);
}

TEST_F(Answers, NewTrunkModeTakesEffectAtNextReset)
{
    constexpr uint8_t ONE_TRUNK_OF_FOUR_LINKS = 2;
    const sim::Port& port = this->port(0xF400);
    KdlTrunkInfo info{};
    ASSERT_EQ(KDL_GetTrunkInfo(port->board, &info), KDL_OK);
    EXPECT_EQ(info.linkMasks >> 4, 0);

    // The configuration command SET TRUNK MODE.
    TestMailbox mailbox(SLI_CONFIG);
    mailbox.setByte(4, 1).setWord(8, 28).setByte(24, 0x42).setByte(25, 12).setWord(32, 12);
    mailbox.setByte(40, ONE_TRUNK_OF_FOUR_LINKS);
    ASSERT_EQ(mailbox.issue(port), KDL_OK);
    EXPECT_EQ(sendCommand(port, READ_TOPOLOGY).bytes[55], ONE_TRUNK_OF_FOUR_LINKS);

    // After the reset, all four links belong to the trunk, and are up.
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
    ASSERT_EQ(KDL_GetTrunkInfo(port->board, &info), KDL_OK);
    EXPECT_EQ(info.linkMasks, 0xFF);
    EXPECT_EQ(info.speed, 176);  // code for 128 Gbit/s: four links of 32 Gbit/s
    EXPECT_EQ(sendCommand(port, READ_TOPOLOGY).bytes[52], 0xFF);

    EXPECT_EQ(KDL_GetTrunkInfo(this->port(0xE200)->board, &info), KDL_NOT_SUPPORTED);
}

TEST_F(Answers, VpdAndFruDataDescribeAdapter)
{
    // An adapter without VPD reports empty texts.
    const sim::Port& port = this->port(0xF100);
    KdlVpdInfo info{.version = 1};
    ASSERT_EQ(GetVPDInfo(port->board, &info), KDL_OK);
    EXPECT_STREQ(info.model, port->model);
    ASSERT_EQ(GetVPDInfo(this->port(0xF900)->board, &info), KDL_OK);
    EXPECT_STREQ(info.model, "");

    // The EEPROM of the unit is read in pieces, as one mailbox cannot hold it.
    constexpr uint32_t FRU_SIZE = 1536, PIECE_SIZE = 116, MODEL_OFFSET = 60;
    std::string image;
    for (uint32_t offset = 0; offset + PIECE_SIZE < FRU_SIZE; offset += PIECE_SIZE) {
        TestMailbox piece(READ_FRU);
        ASSERT_EQ(piece.setWord(4, PIECE_SIZE).setWord(8, offset).issue(port), KDL_OK);
        image.append(reinterpret_cast<const char*>(piece.bytes) + 12, piece.word(4));
    }
    EXPECT_EQ(image.size(), 1508u);
    EXPECT_EQ(image.substr(MODEL_OFFSET, strlen(port->model)), port->model);
}

// Returns the offset of a PCI capability. Returns 0 if the adapter does not have it.
static size_t findCapability(const uint8_t (&space)[256], uint8_t id)
{
    constexpr size_t FIRST_CAPABILITY = 0x34;
    size_t offset = space[FIRST_CAPABILITY];
    while (offset && space[offset] != id)
        offset = space[offset + 1];
    return offset;
}

TEST_F(Answers, PciConfigurationSpaceDependsOnBusAndFunctions)
{
    constexpr uint8_t PCI_EXPRESS = 0x10;                                             // id of the capability
    constexpr size_t HEADER_TYPE = 0x0E, SUBSYSTEM_ID = 0x2E, FIRMWARE_FLAGS = 0x5C;  // offsets
    constexpr uint8_t MULTI_FUNCTION = 0x80;

    // An adapter with PCI Express, 8 lanes and a single function.
    uint8_t space[256];
    const sim::Port& port = this->port(0xF500);
    ASSERT_EQ(KDL_ReadPciCfg(port->board, space, 0, sizeof space), KDL_OK);
    EXPECT_EQ(loadLe<uint16_t>(space), port->vendorId);
    EXPECT_EQ(loadLe<uint16_t>(space + 2), 0xF500);
    EXPECT_EQ(loadLe<uint16_t>(space + SUBSYSTEM_ID), port->subsystemId);
    EXPECT_EQ(loadLe<uint32_t>(space + FIRMWARE_FLAGS), 9u);
    EXPECT_EQ(space[HEADER_TYPE], 0);
    const size_t express = findCapability(space, PCI_EXPRESS);
    ASSERT_NE(express, 0u);
    EXPECT_EQ(loadLe<uint32_t>(space + express + 16) >> 20 & 0x3F, 8u);

    // Only PCI Express has more than 256 bytes, with extended capabilities.
    uint8_t extendedSpace[4096];
    EXPECT_EQ(KDL_ReadPciCfg(port->board, extendedSpace, 0, sizeof extendedSpace), KDL_OK);
    EXPECT_EQ(extendedSpace[0x100], 1);
    const sim::Port& conventional = this->port(0xF900);
    EXPECT_NE(KDL_ReadPciCfg(conventional->board, extendedSpace, 0, sizeof extendedSpace), KDL_OK);
    ASSERT_EQ(ReadPciCfg(conventional->board, space, 0, sizeof space), KDL_OK);
    EXPECT_EQ(findCapability(space, PCI_EXPRESS), 0u);

    ASSERT_EQ(ReadPciCfg(this->port(0xE200)->board, space, 0, sizeof space), KDL_OK);
    EXPECT_EQ(space[HEADER_TYPE], MULTI_FUNCTION) << "this adapter has two functions";
}

TEST_F(Answers, ExpansionRomIsCopiedInSteps)
{
    constexpr size_t PROGRESS = 5, STEP = 6, CONTEXT = 8, PROGRAM = 16;  // byte offsets in the mailbox
    constexpr uint8_t START = 8, CONTINUE_ERASE = 9, CONTINUE_COPY = 10;
    constexpr uint8_t ERASE_STARTED = 8, ERASE_COMPLETE = 9, COPY_COMPLETE = 11;
    const sim::Port& port = this->port(0xF100);
    TestMailbox copy(COPY_EXPANSION_ROM);
    ASSERT_NE(TestMailbox(copy).setByte(STEP, CONTINUE_COPY).issue(port), KDL_OK) << "no copy was started";
    ASSERT_NE(TestMailbox(copy).setByte(STEP, START).setWord(PROGRAM, 0x03795300).issue(port), KDL_OK)
        << "this program is not in flash";

    // The first command starts the erase.
    ASSERT_EQ(copy.setByte(STEP, START).setWord(PROGRAM, 0x03795317).setWord(PROGRAM + 4, 5).issue(port), KDL_OK);
    EXPECT_EQ(copy.bytes[PROGRESS], ERASE_STARTED);

    // Each phase needs several commands.
    for (int step : {CONTINUE_ERASE, CONTINUE_COPY}) {
        const uint8_t end = step == CONTINUE_ERASE ? ERASE_COMPLETE : COPY_COMPLETE;
        for (int i = 0; i < 10 && copy.bytes[PROGRESS] != end; ++i)
            ASSERT_EQ(copy.setByte(STEP, static_cast<uint8_t>(step)).issue(port), KDL_OK);
        EXPECT_EQ(copy.bytes[PROGRESS], end);
    }

    EXPECT_NE(copy.setWord(CONTEXT, 0).issue(port), KDL_OK) << "the copy has finished";
}
