// CTest runs this file on a simulated host.
// Tests what an adapter reports about itself through mailbox commands and calls of the driver library.
#include <string>

#include "simulation/adapters/Adapter.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestMailbox.h"

using Responses = AdapterTest;

namespace {

// Mailbox commands.
constexpr uint8_t READ_CONFIG = 0x0B, READ_STATUS = 0x0E, READ_REVISION = 0x11, READ_LINK_STATUS = 0x12;
constexpr uint8_t READ_FRU = 0x35, READ_TOPOLOGY = 0x95, SLI_CONFIG = 0x9B, COPY_EXPANSION_ROM = 0x9C;

constexpr size_t PARAMETER = 4;  // byte offset of a command's parameter in the mailbox

// Sends a command, which must succeed, and returns the reply.
TestMailbox sendCommand(const sim::Port& port, uint8_t command, uint32_t parameter = 0)
{
    TestMailbox mailbox(command);
    EXPECT_EQ(mailbox.setWord(PARAMETER, parameter).send(port), KDL_OK) << std::hex << int{command};
    return mailbox;
}

// Creates a mailbox with a configuration command. Its payload begins at byte CONFIG_PAYLOAD.
constexpr size_t CONFIG_PAYLOAD = 40;
TestMailbox makeConfigCommand(uint8_t subsystem, uint8_t opcode, uint32_t payloadLength)
{
    // Byte offsets in the mailbox.
    constexpr size_t FORM = 4, REQUEST_SIZE = 8, OPCODE = 24, SUBSYSTEM = 25, PAYLOAD_LENGTH = 32;
    constexpr uint8_t IS_EMBEDDED = 1;         // the request is in the mailbox itself, and not in a separate buffer
    constexpr uint32_t LARGEST_REQUEST = 232;  // the adapter also accepts this size for shorter requests
    return TestMailbox(SLI_CONFIG)
        .setByte(FORM, IS_EMBEDDED)
        .setWord(REQUEST_SIZE, LARGEST_REQUEST)
        .setByte(OPCODE, opcode)
        .setByte(SUBSYSTEM, subsystem)
        .setWord(PAYLOAD_LENGTH, payloadLength);
}

}  // namespace

TEST_F(Responses, RevisionReportsChipAndPrograms)
{
    // An overlay is the program for one command interface, for example SLI-2.
    constexpr uint32_t DETAILED_REQUEST = 1u << 31, WITH_SLI3 = 1u << 27;           // flags of the parameter
    constexpr size_t REPLY_FLAGS = 7, CHIP = 8, FIRMWARE = 32, FIRMWARE_TEXT = 36;  // byte offsets
    constexpr size_t RUNNING_PROGRAM = 16;               // id of the running overlay, or the version of old firmware
    constexpr size_t OVERLAY = 72;                       // the SLI-2 or the SLI-3 overlay, as requested
    constexpr uint8_t DETAILED = 0x40, HAS_SLI3 = 0x04;  // flags in REPLY_FLAGS
    constexpr uint32_t SLI2_OVERLAY = 7, SLI3_OVERLAY = 11;  // types of programs

    // The chip is in the highest 20 bits of its word. The type of a program is in the highest byte, and its version in
    // the lower half.
    const auto chipIn = [](const TestMailbox& revision) { return revision.word(CHIP) >> 12; };
    const auto typeAt = [](const TestMailbox& revision, size_t offset) { return revision.word(offset) >> 24; };

    // An adapter below SLI-4 reports the version of its firmware, 2.02a2, as a number of 16 bits.
    constexpr uint32_t VERSION_2_02A2 = 0b0010'0000'10'01'0010;  // the characters 2, 0, 2, a (with the code 1) and 2
    const sim::Port& port = this->port(PELLIX);
    TestMailbox revision = sendCommand(port, READ_REVISION, DETAILED_REQUEST);
    EXPECT_EQ(chipIn(revision), 0x1004u);
    EXPECT_EQ(revision.bytes[REPLY_FLAGS] & (DETAILED | HAS_SLI3), DETAILED);
    EXPECT_EQ(typeAt(revision, RUNNING_PROGRAM), SLI2_OVERLAY);
    EXPECT_EQ(revision.word(FIRMWARE) & 0xFFFF, VERSION_2_02A2);
    EXPECT_EQ(typeAt(revision, OVERLAY), SLI2_OVERLAY);

    // With the flag WITH_SLI3, the adapter reports its SLI-3 overlay instead of its SLI-2 overlay.
    TestMailbox revisionWithSli3 = sendCommand(port, READ_REVISION, DETAILED_REQUEST | WITH_SLI3);
    EXPECT_EQ(revisionWithSli3.bytes[REPLY_FLAGS] & HAS_SLI3, HAS_SLI3);
    EXPECT_EQ(typeAt(revisionWithSli3, OVERLAY), SLI3_OVERLAY);

    // Old firmware does not support the detailed reply. It reports the version 2.02a2 in four bytes: 2, 2, 'a' and 2.
    port.changeSetting("old-revision", "1");
    revision = sendCommand(port, READ_REVISION, DETAILED_REQUEST);
    EXPECT_EQ(revision.bytes[REPLY_FLAGS] & DETAILED, 0);
    EXPECT_EQ(revision.word(RUNNING_PROGRAM), 2u << 24 | 2u << 16 | 'a' << 8 | 2u);

    // An SLI-4 adapter reports the version of its firmware as a number, and then as a text.
    const sim::Port& sli4 = this->port(DIREZOV_G5);
    const TestMailbox sli4Revision = sendCommand(sli4, READ_REVISION);
    EXPECT_EQ(chipIn(sli4Revision) & 0xFFFF, sli4->chipId);
    EXPECT_STREQ(reinterpret_cast<const char*>(sli4Revision.bytes + FIRMWARE_TEXT), sli4->firmwareVersion);
}

TEST_F(Responses, CountersAreClearedOnRequest)
{
    constexpr uint32_t CLEAR_STATUS = 1, CLEAR_LINK_STATUS = 0xC0000000;             // parameters
    constexpr size_t FIRST_COUNTER = 28, LAST_COUNTER = 48, LAST_LINK_COUNTER = 92;  // byte offsets
    for (const uint16_t family : {PELLIX, DIREZOV_G5}) {
        SCOPED_TRACE(family == PELLIX ? "SLI-3" : "SLI-4");
        const sim::Port& port = this->port(family);

        // These requests clear the counters. Their replies still contain the old values, which are all different and
        // not 0.
        const TestMailbox status = sendCommand(port, READ_STATUS, CLEAR_STATUS);
        const TestMailbox link = sendCommand(port, READ_LINK_STATUS, CLEAR_LINK_STATUS);
        EXPECT_NE(status.word(FIRST_COUNTER), 0u);
        EXPECT_NE(status.word(FIRST_COUNTER), status.word(LAST_COUNTER));
        EXPECT_NE(link.word(LAST_LINK_COUNTER), 0u);

        // The next replies contain the cleared counters.
        EXPECT_EQ(sendCommand(port, READ_STATUS).word(FIRST_COUNTER), 0u);
        EXPECT_EQ(sendCommand(port, READ_LINK_STATUS).word(LAST_LINK_COUNTER), 0u);
    }
}

TEST_F(Responses, ConfigurationAndTopologyReportChangedFeatures)
{
    enum Feature : uint32_t { ERROR_CORRECTION = 6, FORCED_SPEED = 19, FABRIC_WWPN = 21, TOPOLOGY = 32 };
    const sim::Port& port = this->port(ZEVUDE);
    const auto setFeature = [&](Feature feature, uint32_t value) {
        constexpr uint8_t COMMON = 1, SET_FEATURE = 0xBF;
        constexpr uint32_t PAYLOAD_LENGTH = 12;  // the feature, the size of the value, and the value
        TestMailbox mailbox = makeConfigCommand(COMMON, SET_FEATURE, PAYLOAD_LENGTH);
        mailbox.setWord(CONFIG_PAYLOAD, feature)
            .setWord(CONFIG_PAYLOAD + 4, sizeof value)
            .setWord(CONFIG_PAYLOAD + 8, value);
        EXPECT_EQ(mailbox.send(port), KDL_OK) << feature;
    };

    // The test changes three features: whether the fabric assigns the port name, the speed, and the topology. The reply
    // to READ_CONFIG reports them.
    constexpr uint32_t ON = 1, SPEED_CODE = 20, LOOP = 2;
    setFeature(FABRIC_WWPN, ON);
    setFeature(FORCED_SPEED, SPEED_CODE);
    setFeature(TOPOLOGY, LOOP);
    constexpr size_t FABRIC_FLAGS = 7, CONFIGURED_TOPOLOGY = 10, CONFIGURED_SPEED = 26, ABILITIES = 36;
    constexpr uint8_t HAS_FABRIC_WWPN = 0x40, TOPOLOGY_VALID = 0x80;
    constexpr uint16_t CAN_FORCE_SPEED = 0x8000;
    const TestMailbox config = sendCommand(port, READ_CONFIG);
    EXPECT_EQ(config.bytes[FABRIC_FLAGS] & HAS_FABRIC_WWPN, HAS_FABRIC_WWPN);
    EXPECT_EQ(config.bytes[CONFIGURED_TOPOLOGY], TOPOLOGY_VALID | LOOP << 4);
    EXPECT_EQ(loadLe<uint16_t>(config.bytes + CONFIGURED_SPEED), SPEED_CODE);
    EXPECT_EQ(loadLe<uint16_t>(config.bytes + ABILITIES), CAN_FORCE_SPEED);

    // The test switches the error correction on, and then off. The reply to READ_TOPOLOGY says whether it is on.
    constexpr uint32_t FIRST_PORT = 0x40, ENABLE = 0x10000;  // parts of the feature's value
    constexpr size_t LINK_FLAGS = 9;
    constexpr uint8_t HAS_ERROR_CORRECTION = 0x20;
    setFeature(ERROR_CORRECTION, ENABLE | FIRST_PORT);
    EXPECT_EQ(sendCommand(port, READ_TOPOLOGY).bytes[LINK_FLAGS] & HAS_ERROR_CORRECTION, HAS_ERROR_CORRECTION);
    setFeature(ERROR_CORRECTION, FIRST_PORT);
    EXPECT_EQ(sendCommand(port, READ_TOPOLOGY).bytes[LINK_FLAGS] & HAS_ERROR_CORRECTION, 0);
}

TEST_F(Responses, NewTrunkModeTakesEffectAtNextReset)
{
    constexpr uint8_t ONE_TRUNK_OF_FOUR_LINKS = 2;
    const sim::Port& port = this->port(ZEVUDE);

    // At first, the port has no trunk. Bits 4 to 7 of the masks are the links of the trunk.
    KdlTrunkInfo info{};
    ASSERT_EQ(KDL_GetTrunkInfo(port->board, &info), KDL_OK);
    EXPECT_EQ(info.linkMasks >> 4, 0);

    // The test sets a new mode. The reply to READ_TOPOLOGY contains the new mode at once, before the reset.
    constexpr uint8_t FCOE = 12, SET_TRUNK_MODE = 0x42;
    constexpr uint32_t PAYLOAD_LENGTH = 12;
    constexpr size_t LINK_MASKS = 52, TRUNK_MODE = 55;  // byte offsets in the reply with the topology
    TestMailbox mailbox = makeConfigCommand(FCOE, SET_TRUNK_MODE, PAYLOAD_LENGTH);
    ASSERT_EQ(mailbox.setByte(CONFIG_PAYLOAD, ONE_TRUNK_OF_FOUR_LINKS).send(port), KDL_OK);
    EXPECT_EQ(sendCommand(port, READ_TOPOLOGY).bytes[TRUNK_MODE], ONE_TRUNK_OF_FOUR_LINKS);

    // After the reset, all four links belong to the trunk, and are up.
    constexpr uint8_t FOUR_LINKS_IN_TRUNK = 0xF0, FOUR_LINKS_UP = 0x0F;
    constexpr uint16_t SPEED_CODE = 176;  // 128 Gbit/s: four links of 32 Gbit/s
    ASSERT_EQ(KDL_ResetAdapter(port->board, KDL_RESET_PORT), KDL_OK);
    ASSERT_EQ(KDL_GetTrunkInfo(port->board, &info), KDL_OK);
    EXPECT_EQ(info.linkMasks, FOUR_LINKS_IN_TRUNK | FOUR_LINKS_UP);
    EXPECT_EQ(info.speed, SPEED_CODE);
    EXPECT_EQ(sendCommand(port, READ_TOPOLOGY).bytes[LINK_MASKS], FOUR_LINKS_IN_TRUNK | FOUR_LINKS_UP);

    EXPECT_EQ(KDL_GetTrunkInfo(this->port(DIREZOV_G5)->board, &info), KDL_NOT_SUPPORTED);
}

TEST_F(Responses, VpdAndFruDataDescribeAdapter)
{
    const sim::Port& port = this->port(PELLIX);
    KdlVpdInfo info{.version = 1};
    ASSERT_EQ(GetVPDInfo(port->board, &info), KDL_OK);
    EXPECT_STREQ(info.model, port->model);

    // An adapter without VPD reports empty texts.
    ASSERT_EQ(GetVPDInfo(this->port(DRAXIL)->board, &info), KDL_OK);
    EXPECT_STREQ(info.model, "");

    // The data of the field-replaceable unit (FRU) do not fit into a mailbox, so they are read in pieces. The test does
    // not read the last 28 bytes.
    constexpr size_t LENGTH = 4, OFFSET = 8, DATA = 12;  // byte offsets in the mailbox
    constexpr uint32_t FRU_SIZE = 1536, PIECE_SIZE = 116, MODEL_OFFSET = 60;
    std::string image;
    for (uint32_t offset = 0; offset + PIECE_SIZE < FRU_SIZE; offset += PIECE_SIZE) {
        TestMailbox piece(READ_FRU);
        ASSERT_EQ(piece.setWord(LENGTH, PIECE_SIZE).setWord(OFFSET, offset).send(port), KDL_OK);
        image.append(reinterpret_cast<const char*>(piece.bytes) + DATA, piece.word(LENGTH));
    }
    EXPECT_EQ(image.size(), FRU_SIZE / PIECE_SIZE * PIECE_SIZE) << "each reply must contain a whole piece";
    EXPECT_EQ(image.substr(MODEL_OFFSET, strlen(port->model)), port->model);
}

// Returns the offset of a PCI capability. Returns 0 if the adapter does not have it. Each capability begins with its id
// and the offset of the next capability.
static size_t findCapability(const uint8_t (&space)[256], uint8_t id)
{
    constexpr size_t FIRST_CAPABILITY = 0x34;
    size_t offset = space[FIRST_CAPABILITY];
    while (offset && space[offset] != id)
        offset = space[offset + 1];
    return offset;
}

TEST_F(Responses, PciConfigurationSpaceDependsOnBusAndFunctions)
{
    constexpr uint8_t PCI_EXPRESS = 0x10;  // id of the capability
    // Byte offsets in the configuration space
    constexpr size_t VENDOR_ID = 0, DEVICE_ID = 2, HEADER_TYPE = 0x0E, SUBSYSTEM_ID = 0x2E, FIRMWARE_FLAGS = 0x5C;
    constexpr size_t LINK_STATUS = 16;  // byte offset in the capability
    constexpr uint8_t SINGLE_FUNCTION = 0, MULTI_FUNCTION = 0x80;
    constexpr uint32_t ONLY_SIGNED_FIRMWARE = 1, SUPPORTS_TRUNKS = 8;

    // This adapter has a PCI Express bus with 8 lanes, and a single function.
    uint8_t space[256];
    const sim::Port& port = this->port(ZEVUDE_PLUS);
    ASSERT_EQ(KDL_ReadPciCfg(port->board, space, 0, sizeof space), KDL_OK);
    EXPECT_EQ(loadLe<uint16_t>(space + VENDOR_ID), port->vendorId);
    EXPECT_EQ(loadLe<uint16_t>(space + DEVICE_ID), ZEVUDE_PLUS);
    EXPECT_EQ(loadLe<uint16_t>(space + SUBSYSTEM_ID), port->subsystemId);
    EXPECT_EQ(loadLe<uint32_t>(space + FIRMWARE_FLAGS), ONLY_SIGNED_FIRMWARE | SUPPORTS_TRUNKS);
    EXPECT_EQ(space[HEADER_TYPE], SINGLE_FUNCTION);
    const size_t express = findCapability(space, PCI_EXPRESS);
    ASSERT_NE(express, 0u);
    const uint32_t laneCount = loadLe<uint32_t>(space + express + LINK_STATUS) >> 20 & 0x3F;
    EXPECT_EQ(laneCount, 8u);

    // With PCI Express, the configuration space has 4096 bytes. An extended capability follows the first 256 bytes.
    constexpr size_t EXTENDED_CAPABILITY = 0x100;
    constexpr uint8_t ERROR_REPORTING = 1;  // id of the extended capability
    uint8_t extendedSpace[4096];
    EXPECT_EQ(KDL_ReadPciCfg(port->board, extendedSpace, 0, sizeof extendedSpace), KDL_OK);
    EXPECT_EQ(extendedSpace[EXTENDED_CAPABILITY], ERROR_REPORTING);

    // This old adapter has a conventional PCI bus, so it has only 256 bytes, and no PCI Express capability.
    // ReadPciCfg() works like KDL_ReadPciCfg().
    const sim::Port& conventional = this->port(DRAXIL);
    EXPECT_NE(KDL_ReadPciCfg(conventional->board, extendedSpace, 0, sizeof extendedSpace), KDL_OK);
    ASSERT_EQ(ReadPciCfg(conventional->board, space, 0, sizeof space), KDL_OK);
    EXPECT_EQ(findCapability(space, PCI_EXPRESS), 0u);

    ASSERT_EQ(ReadPciCfg(this->port(DIREZOV_G5)->board, space, 0, sizeof space), KDL_OK);
    EXPECT_EQ(space[HEADER_TYPE], MULTI_FUNCTION) << "this adapter has two functions";
}

TEST_F(Responses, ExpansionRomIsCopiedInSteps)
{
    constexpr size_t PROGRESS = 5, STEP = 6, CONTEXT = 8, PROGRAM = 16;  // byte offsets in the mailbox
    constexpr uint8_t START = 8, CONTINUE_ERASE = 9, CONTINUE_COPY = 10;
    constexpr uint8_t ERASE_STARTED = 8, ERASE_COMPLETE = 9, COPY_COMPLETE = 11;
    constexpr uint32_t BOOT_BIOS[] = {0x03795317, 5};  // the id of the program that is copied
    constexpr uint32_t MISSING_PROGRAM = 0x03795300;

    // The adapter refuses a continuation before the start, and a program that is not in its flash. Each of these two
    // commands uses its own copy of `mailbox`, so that `mailbox` stays unchanged.
    const sim::Port& port = this->port(PELLIX);
    TestMailbox mailbox(COPY_EXPANSION_ROM);
    ASSERT_NE(TestMailbox(mailbox).setByte(STEP, CONTINUE_COPY).send(port), KDL_OK);
    ASSERT_NE(TestMailbox(mailbox).setByte(STEP, START).setWord(PROGRAM, MISSING_PROGRAM).send(port), KDL_OK);

    // The first command starts to erase the ROM.
    mailbox.setByte(STEP, START).setWord(PROGRAM, BOOT_BIOS[0]).setWord(PROGRAM + 4, BOOT_BIOS[1]);
    ASSERT_EQ(mailbox.send(port), KDL_OK);
    EXPECT_EQ(mailbox.bytes[PROGRESS], ERASE_STARTED);

    // The test repeats the command of each phase until the adapter reports the end of this phase. Each command must
    // contain the context word from the previous reply, so the test reuses the mailbox.
    constexpr int MAX_COMMANDS = 10;
    for (const auto& [step, lastProgress] :
         {std::pair{CONTINUE_ERASE, ERASE_COMPLETE}, std::pair{CONTINUE_COPY, COPY_COMPLETE}}) {
        for (int i = 0; i < MAX_COMMANDS && mailbox.bytes[PROGRESS] != lastProgress; ++i)
            ASSERT_EQ(mailbox.setByte(STEP, step).send(port), KDL_OK);
        EXPECT_EQ(mailbox.bytes[PROGRESS], lastProgress);
    }

    // After the ROM was copied, the adapter accepts no context word any more, not even 0.
    constexpr uint32_t NO_CONTEXT = 0;
    EXPECT_NE(mailbox.setWord(CONTEXT, NO_CONTEXT).send(port), KDL_OK) << "the copy has finished";
}
