// run: simhost
// Tests the SLI configuration commands. The mailboxes are filled in byte by byte, independently of the code that
// handles them.
#include <string>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Configuration commands: subsystem << 8 | opcode.
enum Command : uint16_t {
    READ_CONTROLLER_ATTRIBUTES = 0x0120,
    READ_FIRMWARE_VERSIONS = 0x0123,
    READ_PORT_NUMBER = 0x013A,
    READ_BOOT_STATE = 0x0142,
    SET_BOOT_STATE = 0x0143,
    SET_BEACON = 0x0145,
    READ_BEACON = 0x0146,
    READ_PORT_NAMES = 0x014D,
    READ_VPD = 0x015B,
    READ_BOOT_ATTRIBUTES = 0x0179,
    READ_PROFILE = 0x01A4,
    WRITE_PROFILE = 0x01A5,
    SET_FEATURE = 0x01BF,
    READ_FEC_REGISTERS = 0x0B3F,
    SET_DIAGNOSTICS = 0x0C22,
    CONTROL_DPORT = 0x0C27,
    READ_DPORT_RESULTS = 0x0C28,
    SET_TRUNK_MODE = 0x0C42,
    READ_EEPROM = 0x1303,
};

// Mailbox commands.
constexpr uint8_t READ_CONFIG = 0x0B, READ_TOPOLOGY = 0x95, SLI_CONFIG = 0x9B;

constexpr size_t MAILBOX_SIZE = 256;
constexpr uint32_t MAILBOX_WORDS = MAILBOX_SIZE / 4;
constexpr size_t EMBEDDED_HEADER = 24;  // byte offset of the header if the request is in the mailbox itself
constexpr size_t HEADER_SIZE = 16;
constexpr uint32_t RETRIES = 1, DELAY_MS = 100;

struct Answer {
    int result;              // of the call
    uint16_t mailboxStatus;  // the other members are from the mailbox
    uint8_t status;
    uint8_t additional;
    uint32_t length;       // of the payload
    uint32_t wholeLength;  // length that a larger buffer would receive
    Bytes payload;
};

Answer parseAnswer(int result, const Bytes& mailbox, size_t header)
{
    const std::span payload = std::span(mailbox).subspan(header + HEADER_SIZE);
    const uint32_t length = loadLe<uint32_t>(&mailbox[header + 8]);
    return {result,
            loadLe<uint16_t>(&mailbox[2]),
            mailbox[header + 4],
            mailbox[header + 5],
            length,
            loadLe<uint32_t>(&mailbox[header + 12]),
            Bytes(payload.begin(), payload.begin() + std::min<long>(length, std::ssize(payload)))};
}

struct Request {
    Command command;
    uint8_t length;  // of the payload, according to the header
    Bytes payload = {};
    uint8_t version = 0;
};

// Writes the request into the mailbox. The parameter header is the byte offset of its header.
void putRequest(Bytes& mailbox, size_t header, const Request& request)
{
    mailbox[1] = SLI_CONFIG;
    mailbox[header] = static_cast<uint8_t>(request.command);
    mailbox[header + 1] = request.command >> 8;
    mailbox[header + 8] = request.length;
    mailbox[header + 12] = request.version;
    std::copy(request.payload.begin(), request.payload.end(),
              mailbox.begin() + static_cast<long>(header + HEADER_SIZE));
}

// Returns a mailbox for an embedded request: one whose header and payload are in the mailbox itself.
Bytes makeEmbeddedMailbox(uint32_t words, const Request& request)
{
    Bytes mailbox(words * 4);
    mailbox[4] = 1;
    mailbox[8] = 232;
    putRequest(mailbox, EMBEDDED_HEADER, request);
    return mailbox;
}

Answer sendMailbox(const sim::Port& port, Bytes& mailbox, size_t header)
{
    const auto words = static_cast<uint32_t>(mailbox.size() / 4);
    const int result = KDL_IssueMboxWithRetryV2(port->board, mailbox.data(), words, RETRIES, DELAY_MS);
    return parseAnswer(result, mailbox, header);
}

// Sends an embedded request.
Answer send(const sim::Port& port, const Request& request, uint32_t words = MAILBOX_WORDS)
{
    Bytes mailbox = makeEmbeddedMailbox(words, request);
    return sendMailbox(port, mailbox, EMBEDDED_HEADER);
}

// Sends a request in a separate buffer after the mailbox. The answer replaces the request in this buffer.
Answer sendInBuffer(const sim::Port& port, const Request& request, uint32_t bufferSize)
{
    Bytes mailbox(MAILBOX_SIZE + bufferSize);
    mailbox[4] = 1 << 3;
    storeLe(&mailbox[8], bufferSize);
    storeLe(&mailbox[32], bufferSize);
    putRequest(mailbox, MAILBOX_SIZE, request);
    return sendMailbox(port, mailbox, MAILBOX_SIZE);
}

// Sends a mailbox command that contains no configuration command. The command must succeed. Returns the mailbox.
Bytes sendMailboxCommand(const sim::Port& port, uint8_t command)
{
    Bytes mailbox(MAILBOX_SIZE);
    mailbox[1] = command;
    EXPECT_EQ(KDL_IssueMboxWithRetryV2(port->board, mailbox.data(), MAILBOX_WORDS, RETRIES, DELAY_MS), KDL_OK);
    return mailbox;
}

// Formats the result of the call and all statuses as "RESULT MAILBOX-STATUS STATUS/ADDITIONAL-STATUS".
std::string outcome(const Answer& answer)
{
    char text[64];
    snprintf(text, sizeof text, "%d 0x%x %u/%u", answer.result, answer.mailboxStatus, answer.status, answer.additional);
    return text;
}

// Outcomes.
constexpr char DONE[] = "0 0x0 0/0";
constexpr char UNSUPPORTED[] = "2 0x1 2/30";
constexpr char BAD_FIELD[] = "2 0x1 3/0";
constexpr char ALREADY_SET[] = "2 0x1 1/103";
constexpr char BUSY[] = "2 0x1 126/0";
constexpr char NO_SWITCH[] = "2 0x1 1/167";

std::string textAt(const Bytes& payload, size_t offset)
{
    const auto text = payload.begin() + static_cast<long>(offset);
    return {text, std::find(text, payload.end(), 0)};
}

}  // namespace

using Config = AdapterTest;

TEST_F(Config, MailboxCommandsReportChangedFeatures)
{
    enum Feature : uint8_t { FEC = 6, SPEED = 19, FABRIC_WWPN = 21, FABRIC_BOOT = 24, TOPOLOGY = 32, UNKNOWN = 99 };
    const struct {
        uint8_t feature;
        Bytes value;
        uint8_t command;  // the mailbox command that reports the feature
        size_t offset;    // of the feature in the reply
        Bytes expected;
    } rows[] = {
        {.feature = FEC, .value = {0x40, 0, 0, 0}, .command = READ_TOPOLOGY, .offset = 9, .expected = {0x00}},
        {.feature = FEC, .value = {0x40, 0, 1, 0}, .command = READ_TOPOLOGY, .offset = 9, .expected = {0x20}},
        // The two features from the fabric are flags of the same byte.
        {.feature = FABRIC_WWPN, .value = {1, 0, 0, 0}, .command = READ_CONFIG, .offset = 7, .expected = {0x40}},
        {.feature = FABRIC_BOOT, .value = {1, 0, 0, 0}, .command = READ_CONFIG, .offset = 7, .expected = {0x60}},
        {.feature = FABRIC_WWPN, .value = {0, 0, 0, 0}, .command = READ_CONFIG, .offset = 7, .expected = {0x20}},
        {.feature = TOPOLOGY, .value = {5, 0, 0, 0}, .command = READ_CONFIG, .offset = 10, .expected = {0xD0}},
        {.feature = TOPOLOGY, .value = {2, 0, 0, 0}, .command = READ_CONFIG, .offset = 10, .expected = {0xA0}},
        {.feature = SPEED, .value = {17, 0, 0, 0}, .command = READ_CONFIG, .offset = 26, .expected = {17, 0}},
        {.feature = SPEED, .value = {0xFF, 0xFF, 0, 0}, .command = READ_CONFIG, .offset = 26, .expected = {0xFF, 0xFF}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "feature " << +row.feature << " value " << +row.value[0]);
        Bytes payload = {row.feature, 0, 0, 0, 4, 0, 0, 0};
        payload.insert(payload.end(), row.value.begin(), row.value.end());
        EXPECT_EQ(outcome(send(port(0xE300), {SET_FEATURE, 12, payload})), DONE);

        const Bytes mailbox = sendMailboxCommand(port(0xE300), row.command);
        for (size_t i = 0; i < row.expected.size(); ++i)
            EXPECT_EQ(mailbox[row.offset + i], row.expected[i]);
    }

    // These are rejected: an unknown speed, a feature that only Fibre Channel ports support, and an unknown feature.
    EXPECT_EQ(outcome(send(port(0xE300), {SET_FEATURE, 12, {SPEED, 0, 0, 0, 4, 0, 0, 0, 3}})), BAD_FIELD);
    EXPECT_EQ(outcome(send(port(0xE260), {SET_FEATURE, 12, {FEC, 0, 0, 0, 4, 0, 0, 0, 0x40}})), UNSUPPORTED);
    EXPECT_EQ(outcome(send(port(0xE300), {SET_FEATURE, 12, {UNKNOWN, 0, 0, 0, 4, 0, 0, 0, 0}})), UNSUPPORTED);
}

TEST_F(Config, NvmeBootDeviceNeedsCompleteRecord)
{
    constexpr uint8_t NVME_BOOT_DEVICE = 29;
    constexpr uint32_t RECORD_SIZE = 284, ENOUGH_WORDS = 83;

    // For this feature, the length in the header does not include the 8 bytes before the record.
    const Request request{SET_FEATURE, 0, {NVME_BOOT_DEVICE, 0, 0, 0, 0x1C, 1, 0, 0}};
    const auto outcomeOn = [&](uint16_t device, uint32_t words) {
        Bytes mailbox = makeEmbeddedMailbox(words, request);
        storeLe<uint32_t>(&mailbox[32], RECORD_SIZE);
        return outcome(sendMailbox(port(device), mailbox, EMBEDDED_HEADER));
    };
    EXPECT_EQ(outcomeOn(0xE300, ENOUGH_WORDS), DONE);
    EXPECT_EQ(outcomeOn(0xE300, ENOUGH_WORDS - 1), BAD_FIELD);
    EXPECT_EQ(outcomeOn(0xE200, ENOUGH_WORDS), UNSUPPORTED);
}

TEST_F(Config, CallerReceivesStatusesOfFault)
{
    const struct {
        int32_t result;
        uint32_t mailbox, response, additional;  // statuses of the fault
        const char* expected;
    } rows[] = {
        {.result = 0, .mailbox = 0, .response = 5, .additional = 103, .expected = "0 0x0 5/103"},
        {.result = 0, .mailbox = 0, .response = 5, .additional = 0, .expected = "0 0x0 5/0"},
        {.result = 1, .mailbox = 0, .response = 0, .additional = 0, .expected = "1 0x0 0/0"},
        {.result = 2, .mailbox = 0x4001, .response = 1, .additional = 103, .expected = "2 0x4001 1/103"},
        {.result = 2, .mailbox = 1, .response = 126, .additional = 0, .expected = "2 0x1 126/0"},
        {.result = 2, .mailbox = 1, .response = 4, .additional = 0, .expected = "2 0x1 4/0"},
        {.result = 2, .mailbox = 1, .response = 1, .additional = 167, .expected = "2 0x1 1/167"},
        {.result = 2, .mailbox = 1, .response = 2, .additional = 30, .expected = "2 0x1 2/30"},
        {.result = 2, .mailbox = 1, .response = 1, .additional = 28, .expected = "2 0x1 1/28"},
        {.result = 2, .mailbox = 1, .response = 1, .additional = 103, .expected = "2 0x1 1/103"},
        {.result = 2, .mailbox = 1, .response = 3, .additional = 0, .expected = "2 0x1 3/0"},
        {.result = 2, .mailbox = 0x12, .response = 68, .additional = 0, .expected = "2 0x12 68/0"},
        {.result = 2, .mailbox = 1, .response = 1, .additional = 75, .expected = "2 0x1 1/75"},
        {.result = 2, .mailbox = 0x77, .response = 0, .additional = 0, .expected = "2 0x77 0/0"},
    };
    for (const auto& row : rows) {
        sim::injectFault({.board = port(0xF400)->board,
                          .command = SET_TRUNK_MODE,
                          .result = row.result,
                          .status = row.mailbox,
                          .responseStatus = row.response,
                          .additionalStatus = row.additional});
        EXPECT_EQ(outcome(send(port(0xF400), {SET_TRUNK_MODE, 12, {1}})), row.expected);
    }
    // None of the failed commands has set the mode. Otherwise the outcome would be ALREADY_SET.
    EXPECT_EQ(outcome(send(port(0xF400), {SET_TRUNK_MODE, 12, {1}})), DONE);
}

TEST_F(Config, EachPortKeepsItsBootState)
{
    const sim::Port& port = this->port(0xE200);
    EXPECT_EQ(send(port, {READ_BOOT_STATE, 0}).payload[0], 1);
    ASSERT_TRUE(runInOtherProcess([&] { return outcome(send(port, {SET_BOOT_STATE, 4, {0, 1}})) == DONE; }));
    EXPECT_EQ(send(port, {READ_BOOT_STATE, 0}).payload[0], 0);
    EXPECT_EQ(send(this->port(0xE200, 1), {READ_BOOT_STATE, 0}).payload[0], 1);
}

TEST_F(Config, BeaconIsOnAtOnlyOnePortOfAdapter)
{
    const sim::Port& first = port(0xE200);
    const sim::Port& second = port(0xE200, 1);
    const auto isBeaconOn = [](const sim::Port& port) {
        return send(port, {READ_BEACON, 20, {static_cast<uint8_t>(0x40 | port->portNumber)}}).payload[0] == 1;
    };

    // The second port cannot switch its beacon on, but it can switch it off. The beacons of different adapters are
    // independent. The first byte of a request names the port: 0x40 is the first port of an adapter, and 0x41 the
    // second one.
    EXPECT_EQ(outcome(send(first, {SET_BEACON, 20, {0x40, 1}})), DONE);
    EXPECT_EQ(outcome(send(second, {SET_BEACON, 20, {0x41, 1}})), ALREADY_SET);
    EXPECT_EQ(outcome(send(second, {SET_BEACON, 20, {0x41, 0}})), DONE);
    EXPECT_TRUE(isBeaconOn(first));
    EXPECT_FALSE(isBeaconOn(second));
    EXPECT_EQ(outcome(send(port(0xE300), {SET_BEACON, 20, {0x40, 1}})), DONE);

    // In version 1 of the command, the beacon can be switched on for some time: here for 60 seconds.
    EXPECT_EQ(outcome(send(first, {SET_BEACON, 20, {0x40, 0}})), DONE);
    EXPECT_EQ(outcome(send(second, {SET_BEACON, 20, {1, 1, 60, 0}, 1})), DONE);
    EXPECT_TRUE(isBeaconOn(second));
    sim::sharedStateOf(second).beaconEndNs = 1;
    EXPECT_FALSE(isBeaconOn(second));
}

TEST_F(Config, AttributesDescribeAdapter)
{
    const sim::Port& port = this->port(0xF400, 1);
    const Bytes versions = send(port, {READ_FIRMWARE_VERSIONS, 64}).payload;
    EXPECT_EQ(textAt(versions, 0), port->firmwareVersion);
    EXPECT_EQ(textAt(versions, 32), port->firmwareVersion);
    EXPECT_EQ(send(port, {READ_PORT_NUMBER, 16}).payload[8], 1);
    EXPECT_EQ(textAt(send(port, {READ_PORT_NAMES, 4, {1}, 1}).payload, 0), "01");
    EXPECT_EQ(textAt(send(port, {READ_PORT_NAMES, 4, {2}, 1}).payload, 0), "0123");
    EXPECT_EQ(sendInBuffer(port, {READ_CONTROLLER_ATTRIBUTES, 0}, 556).payload[70], 3);
    EXPECT_EQ(send(port, {SET_FEATURE, 8, {20}}).payload[8], 0);

    // The versions of the four boot images, and the name of their file.
    const Bytes boot = sendInBuffer(port, {READ_BOOT_ATTRIBUTES, 0}, 620).payload;
    const std::string version = port->optionRomVersion;
    EXPECT_EQ(textAt(boot, 388), version);
    EXPECT_EQ(textAt(boot, 420), version + " x86");
    EXPECT_EQ(textAt(boot, 452), version + " EFI");
    EXPECT_EQ(textAt(boot, 484), version + " FCode");
    EXPECT_EQ(textAt(boot, 524), "RZBOOT.IPL");
}

TEST_F(Config, VpdHasFormatOfPci)
{
    const sim::Port& port = this->port(0xE300);
    port.changeSetting("vpd.VG", "RZ-FD3F");
    const Answer answer = sendInBuffer(port, {READ_VPD, 0, {0, 0, 2}}, 1040);
    ASSERT_EQ(outcome(answer), DONE);
    const Bytes& vpd = answer.payload;

    // A resource begins with a tag and a length of 16 bits. The first resource is the description of the adapter.
    constexpr uint8_t IDENTIFIER = 0x82, READ_ONLY = 0x90, READ_WRITE = 0x91, END = 0x78;
    ASSERT_EQ(vpd[0], IDENTIFIER);
    size_t position = 3 + size_t{vpd[1]} + 256 * vpd[2];
    EXPECT_EQ(std::string(vpd.begin() + 3, vpd.begin() + static_cast<long>(position)), port->modelDescription);

    // The second resource has the keywords.
    ASSERT_EQ(vpd[position], READ_ONLY);
    const size_t end = position + 3 + vpd[position + 1] + size_t{256} * vpd[position + 2];
    std::string keywords;
    for (position += 3; position < end; position += 3 + vpd[position + 2]) {
        const auto entry = vpd.begin() + static_cast<long>(position);
        const std::string name(entry, entry + 2);
        keywords += name + "=" + (name == "RV" ? "" : std::string(entry + 3, entry + 3 + entry[2])) + ";";
    }
    EXPECT_EQ(keywords, std::string("PN=") + port->model + ";EC=A0;SN=" + port->serialNumber +
                            ";VG=RZ-FD3F;V1=" + port->modelDescription + ";V2=" + port->model + ";V4=0;RV=;");

    // The sum of all bytes up to the checksum is 0.
    uint8_t sum = 0;
    for (size_t i = 0; i < end; ++i)
        sum = static_cast<uint8_t>(sum + vpd[i]);
    EXPECT_EQ(sum, 0);
    EXPECT_EQ(vpd[end], READ_WRITE);
    EXPECT_EQ(vpd[answer.length - 1], END);

    // A small buffer receives only the first part, and the length of the whole data.
    const Answer part = sendInBuffer(port, {READ_VPD, 0, {0, 0, 2}}, 64);
    EXPECT_EQ(part.length, 48u);
    EXPECT_EQ(part.wholeLength, answer.length);
}

TEST_F(Config, EepromIsReadInPieces)
{
    constexpr uint32_t EEPROM_SIZE = 1536, PIECE_SIZE = 128;
    const sim::Port& port = this->port(0xE200, 1);
    Bytes image;
    for (uint32_t offset = 0; offset < EEPROM_SIZE; offset += PIECE_SIZE) {
        const Answer answer = send(
            port,
            {READ_EEPROM, 8, {PIECE_SIZE, 0, 0, 0, static_cast<uint8_t>(offset), static_cast<uint8_t>(offset >> 8)}});
        ASSERT_EQ(outcome(answer), DONE);
        ASSERT_EQ(answer.length, PIECE_SIZE);
        image.insert(image.end(), answer.payload.begin(), answer.payload.begin() + PIECE_SIZE);
    }
    const auto text = [&](long offset, long length) {
        return std::string(image.begin() + offset, image.begin() + offset + length);
    };

    // The halves of the serial number are swapped. The names of all ports begin at byte 270.
    EXPECT_EQ(text(90, 6) + text(84, 6), std::string(port->serialNumber).append(2, ' '));
    EXPECT_EQ(memcmp(&image[270 + 8], port->factoryWwpn, 8), 0);

    // A read beyond the end fails.
    EXPECT_EQ(outcome(send(port, {READ_EEPROM, 8, {128, 0, 0, 0, 0, 6}})), BAD_FIELD);
}

TEST_F(Config, ProfileControlsVisibilityOfExpansionRom)
{
    constexpr uint8_t DESCRIPTORS = 5, PCI_FUNCTION = 0x40;
    constexpr uint32_t DESCRIPTOR_SIZE = 72, ANSWER_HEADER_SIZE = 20;
    constexpr size_t PCI_FUNCTION_INDEX = 3, FUNCTION_NUMBER = 6, ROM = 23;  // the last two are byte offsets
    constexpr uint8_t ROM_ON = 0x80, ROM_OFF = 0x40, ROM_CHANGEABLE = 0x20;
    const sim::Port& port = this->port(0xE200, 1);
    const auto readPciFunction = [&] {
        const Bytes all =
            sendInBuffer(port, {READ_PROFILE, 4}, DESCRIPTORS * DESCRIPTOR_SIZE + ANSWER_HEADER_SIZE).payload;
        const auto begin = all.begin() + 4 + static_cast<long>(PCI_FUNCTION_INDEX) * DESCRIPTOR_SIZE;
        return Bytes(begin, begin + DESCRIPTOR_SIZE);
    };

    // A small buffer receives only the first two descriptors.
    const Answer two = sendInBuffer(port, {READ_PROFILE, 4}, 2 * DESCRIPTOR_SIZE + ANSWER_HEADER_SIZE);
    EXPECT_EQ(two.payload[0], DESCRIPTORS);
    EXPECT_LT(two.length, two.wholeLength);

    const Bytes before = readPciFunction();
    ASSERT_EQ(before[0], PCI_FUNCTION);
    EXPECT_EQ(before[FUNCTION_NUMBER], 1);
    EXPECT_EQ(before[ROM], ROM_ON | ROM_CHANGEABLE);

    // The ROM is switched off. The bytes with the value 0xFF keep their old values.
    constexpr size_t DESCRIPTOR = 8;  // byte offset in the payload
    Bytes payload(DESCRIPTOR + DESCRIPTOR_SIZE);
    payload[4] = 1;
    std::copy(before.begin(), before.end(), payload.begin() + DESCRIPTOR);
    std::fill_n(&payload[DESCRIPTOR + 12], 3, uint8_t{0xFF});
    std::fill_n(&payload[DESCRIPTOR + 16], 2, uint8_t{0xFF});
    payload[DESCRIPTOR + ROM] = ROM_OFF;
    EXPECT_EQ(outcome(send(port, {WRITE_PROFILE, 80, payload})), DONE);
    Bytes expected = before;
    expected[ROM] = ROM_OFF | ROM_CHANGEABLE;
    EXPECT_EQ(readPciFunction(), expected);

    // The descriptor of another PCI function is rejected.
    payload[DESCRIPTOR + FUNCTION_NUMBER] = 0;
    EXPECT_EQ(outcome(send(port, {WRITE_PROFILE, 80, payload})), BAD_FIELD);
}

TEST_F(Config, DPortTestReportsBusyUntilItHasFinished)
{
    sim::Port& port = this->port(0xE300);
    const Request results{READ_DPORT_RESULTS, 4, {0x40}};
    EXPECT_EQ(outcome(send(port, {SET_DIAGNOSTICS, 4, {5, 0, 0x41}})), BAD_FIELD) << "the request names another port";
    EXPECT_EQ(outcome(send(port, {SET_DIAGNOSTICS, 4, {5, 0, 0x00}})), BAD_FIELD)
        << "the request does not name the kind of the link";

    // The diagnostic state is switched on, and the test is started. Its results are ready at the third request.
    EXPECT_EQ(outcome(send(port, {SET_DIAGNOSTICS, 4, {5, 0, 0x40}})), DONE);
    EXPECT_EQ(outcome(send(port, {CONTROL_DPORT, 20, {2 << 1, 0, 0, 0, 0x40}})), DONE);
    EXPECT_EQ(outcome(send(port, results)), BUSY);
    EXPECT_EQ(outcome(send(port, results)), BUSY);
    const Answer answer = send(port, results, 110);
    ASSERT_EQ(outcome(answer), DONE);
    EXPECT_EQ(answer.payload[0], 1);
    EXPECT_EQ(answer.length, 16u + 12u * answer.payload[1]);
    EXPECT_EQ(loadLe<uint32_t>(&answer.payload[8]), 20u);

    sim::setLink(port, sim::LinkState::Unplugged);
    EXPECT_EQ(outcome(send(port, results)), NO_SWITCH);

    // The answer to a query has bit 0 if the port supports D_Port tests, and bit 1 if the dynamic mode is on.
    const Request query{CONTROL_DPORT, 20, {3 << 1 | 1, 0, 0, 0, 0x40}};
    EXPECT_EQ(send(port, query).payload[0], 1);
    EXPECT_EQ(outcome(send(port, {CONTROL_DPORT, 20, {0x10 | 1 << 1 | 1, 0, 0, 0, 0x40}})), DONE);
    EXPECT_EQ(send(port, query).payload[0], 3);
    EXPECT_EQ(outcome(send(this->port(0xE260), query)), UNSUPPORTED);
}

TEST_F(Config, NewTrunkModeTakesEffectAtNextReset)
{
    constexpr uint8_t NO_TRUNKS = 0, TRUNKS_OF_TWO_LINKS = 1;
    const sim::Port& first = port(0xF400);
    const sim::Port& second = port(0xF400, 1);
    const auto readTrunkLinks = [](const sim::Port& port) {
        KdlTrunkInfo info{};
        EXPECT_EQ(KDL_GetTrunkInfo(port->board, &info), KDL_OK);
        return info.linkMasks >> 4;
    };

    // The mode belongs to the whole adapter. Both ports report the new mode at once.
    EXPECT_EQ(outcome(send(first, {SET_TRUNK_MODE, 12, {NO_TRUNKS}})), ALREADY_SET);
    EXPECT_EQ(outcome(send(first, {SET_TRUNK_MODE, 12, {TRUNKS_OF_TWO_LINKS}})), DONE);
    EXPECT_EQ(outcome(send(second, {SET_TRUNK_MODE, 12, {TRUNKS_OF_TWO_LINKS}})), ALREADY_SET);
    constexpr size_t TRUNK_FLAGS = 54, TRUNK_MODE = 55;  // byte offsets in the mailbox
    constexpr uint8_t CAN_TRUNK = 1;
    EXPECT_EQ(sendMailboxCommand(second, READ_TOPOLOGY)[TRUNK_FLAGS] & CAN_TRUNK, CAN_TRUNK);
    EXPECT_EQ(sendMailboxCommand(second, READ_TOPOLOGY)[TRUNK_MODE], TRUNKS_OF_TWO_LINKS);

    // The ports get their links at the reset: two for each of them.
    EXPECT_EQ(readTrunkLinks(first), 0);
    ASSERT_EQ(KDL_ResetAdapter(first->board, KDL_RESET_PORT), KDL_OK);
    EXPECT_EQ(readTrunkLinks(first), 0x3);
    EXPECT_EQ(readTrunkLinks(second), 0xC);

    EXPECT_EQ(outcome(send(port(0xE300), {SET_TRUNK_MODE, 12, {TRUNKS_OF_TWO_LINKS}})), UNSUPPORTED);
}

TEST_F(Config, FecRegistersAreClearedAfterRead)
{
    const Request read{READ_FEC_REGISTERS, 88, {0, 0}}, clear{READ_FEC_REGISTERS, 88, {0, 1}};
    const sim::Port& port = this->port(0xF500);
    const auto readRegisters = [&](const Request& request) {
        const Bytes payload = send(port, request).payload;
        return Bytes(payload.begin() + 72, payload.begin() + 144);
    };

    // All registers have small values: one register of 8 bytes, and 16 registers of 4 bytes. So only one byte of each
    // is not 0.
    const Bytes before = readRegisters(read);
    EXPECT_EQ(std::count(before.begin(), before.end(), 0), 8 * 1 - 1 + 16 * 3);
    EXPECT_EQ(readRegisters(clear), before);
    EXPECT_EQ(readRegisters(read), Bytes(72));
    EXPECT_EQ(outcome(send(this->port(0xE300), read)), UNSUPPORTED);
}
