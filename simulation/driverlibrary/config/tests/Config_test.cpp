// CTest runs this file on a simulated host.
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

// The lengths of the payloads of requests.
constexpr uint32_t NO_PAYLOAD = 0, PORT_NUMBER_LENGTH = 16, PORT_NAMES_LENGTH = 4, BOOT_STATE_LENGTH = 4;
constexpr uint32_t BEACON_LENGTH = 20, EEPROM_REQUEST_LENGTH = 8, PROFILE_LENGTH = 4, FEC_REGISTERS_LENGTH = 88;
constexpr uint32_t DIAGNOSTICS_LENGTH = 4, DPORT_CONTROL_LENGTH = 20, DPORT_RESULTS_LENGTH = 4, TRUNK_MODE_LENGTH = 12;

// Mailbox commands.
constexpr uint8_t READ_CONFIG = 0x0B, READ_TOPOLOGY = 0x95, SLI_CONFIG = 0x9B;

constexpr size_t MAILBOX_SIZE = 256;
constexpr uint32_t MAILBOX_WORDS = MAILBOX_SIZE / 4;
constexpr size_t EMBEDDED_HEADER = 24;  // byte offset of the header if the request is in the mailbox itself
constexpr size_t HEADER_SIZE = 16;
constexpr uint32_t RETRIES = 1, DELAY_MS = 100;

// Many requests name a port. Bits 0 to 5 are its number on the adapter, and bit 6 says that the port is a Fibre Channel
// port.
constexpr uint8_t FIRST_PORT = 0x40, SECOND_PORT = 0x41;

struct Response {
    int result;              // return value of the call
    uint16_t mailboxStatus;  // this member and the members below are read from the mailbox
    uint8_t status;
    uint8_t additional;
    uint32_t length = 0;       // length of the payload
    uint32_t wholeLength = 0;  // length that a larger buffer would receive
    Bytes payload = {};
};

// Reads the response from the mailbox. `header` is the byte offset at which the header of the response begins.
Response parseResponse(int result, const Bytes& mailbox, size_t header)
{
    constexpr size_t MAILBOX_STATUS = 2;                                                // byte offset in the mailbox
    constexpr size_t STATUS = 4, ADDITIONAL_STATUS = 5, LENGTH = 8, WHOLE_LENGTH = 12;  // byte offsets in the header
    const std::span payload = std::span(mailbox).subspan(header + HEADER_SIZE);
    const uint32_t length = loadLe<uint32_t>(&mailbox[header + LENGTH]);
    return {.result = result,
            .mailboxStatus = loadLe<uint16_t>(&mailbox[MAILBOX_STATUS]),
            .status = mailbox[header + STATUS],
            .additional = mailbox[header + ADDITIONAL_STATUS],
            .length = length,
            .wholeLength = loadLe<uint32_t>(&mailbox[header + WHOLE_LENGTH]),
            .payload = Bytes(payload.begin(), payload.begin() + std::min<long>(length, std::ssize(payload)))};
}

struct Request {
    Command command;
    uint32_t length;     // length of the payload
    Bytes payload = {};  // if it is shorter than `length`, the missing bytes are 0
    uint8_t version = 0;
};

// Writes the request into the mailbox. `header` is the byte offset at which the header of the request begins.
void putRequest(Bytes& mailbox, size_t header, const Request& request)
{
    constexpr size_t MAILBOX_COMMAND = 1;                                  // byte offset in the mailbox
    constexpr size_t OPCODE = 0, SUBSYSTEM = 1, LENGTH = 8, VERSION = 12;  // byte offsets in the header
    mailbox[MAILBOX_COMMAND] = SLI_CONFIG;
    mailbox[header + OPCODE] = static_cast<uint8_t>(request.command);
    mailbox[header + SUBSYSTEM] = request.command >> 8;
    storeLe(&mailbox[header + LENGTH], request.length);
    mailbox[header + VERSION] = request.version;
    std::copy(request.payload.begin(), request.payload.end(),
              mailbox.begin() + static_cast<long>(header + HEADER_SIZE));
}

// Sends the mailbox, and returns the response in it. `header` is the byte offset at which the header of the request,
// and then of the response, begins.
Response sendMailbox(const sim::Port& port, Bytes& mailbox, size_t header)
{
    const auto words = static_cast<uint32_t>(mailbox.size() / 4);
    const int result = KDL_IssueMboxWithRetryV2(port->board, mailbox.data(), words, RETRIES, DELAY_MS);
    return parseResponse(result, mailbox, header);
}

// Sends an embedded request: its header and payload are in the mailbox itself, which has this number of words.
Response sendRequest(const sim::Port& port, const Request& request, uint32_t words = MAILBOX_WORDS)
{
    constexpr size_t FORM = 4, MAX_REQUEST_SIZE = 8;  // byte offsets in the mailbox
    constexpr uint8_t IS_EMBEDDED = 1;
    constexpr uint8_t LARGEST_REQUEST = 232;  // the adapter accepts this size also for shorter requests
    Bytes mailbox(words * 4);
    mailbox[FORM] = IS_EMBEDDED;
    mailbox[MAX_REQUEST_SIZE] = LARGEST_REQUEST;
    putRequest(mailbox, EMBEDDED_HEADER, request);
    return sendMailbox(port, mailbox, EMBEDDED_HEADER);
}

// Sends a request in a separate buffer after the mailbox. The response replaces the request in this buffer.
Response sendRequestInBuffer(const sim::Port& port, const Request& request, uint32_t bufferSize)
{
    constexpr size_t FORM = 4, REQUEST_SIZE = 8, BUFFER_SIZE = 32;  // byte offsets in the mailbox
    constexpr uint8_t ONE_BUFFER = 1 << 3;
    Bytes mailbox(MAILBOX_SIZE + bufferSize);
    mailbox[FORM] = ONE_BUFFER;
    storeLe(&mailbox[REQUEST_SIZE], bufferSize);
    storeLe(&mailbox[BUFFER_SIZE], bufferSize);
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

// Formats the result of the call and all statuses as "RESULT MAILBOX-STATUS STATUS/ADDITIONAL-STATUS". So a failed test
// shows all of them.
std::string formatOutcome(const Response& response)
{
    char text[64];
    snprintf(text, sizeof text, "%d 0x%x %u/%u", response.result, response.mailboxStatus, response.status,
             response.additional);
    return text;
}

// The outcomes that formatOutcome() returns: "RESULT MAILBOX-STATUS STATUS/ADDITIONAL-STATUS".
constexpr char DONE[] = "0 0x0 0/0";
constexpr char UNSUPPORTED[] = "2 0x1 2/30";
constexpr char BAD_FIELD[] = "2 0x1 3/0";
constexpr char ALREADY_SET[] = "2 0x1 1/103";
constexpr char BUSY[] = "2 0x1 126/0";
constexpr char NO_SWITCH[] = "2 0x1 1/167";

// Returns the bytes of these 32-bit fields of a request.
Bytes makeWords(std::initializer_list<uint32_t> words)
{
    Bytes bytes(words.size() * sizeof(uint32_t));
    size_t offset = 0;
    for (const uint32_t word : words) {
        storeLe(&bytes[offset], word);
        offset += sizeof word;
    }
    return bytes;
}

std::string readTextAt(const Bytes& payload, size_t offset)
{
    const auto text = payload.begin() + static_cast<long>(offset);
    return {text, std::find(text, payload.end(), 0)};
}

// Sends SET FEATURE, which sets a numbered feature to a value. Returns the outcome, see formatOutcome().
std::string setFeature(const sim::Port& port, uint32_t feature, uint32_t value)
{
    const Bytes payload = makeWords({feature, sizeof value, value});
    return formatOutcome(sendRequest(port, {SET_FEATURE, static_cast<uint32_t>(payload.size()), payload}));
}

}  // namespace

using Config = AdapterTest;

TEST_F(Config, MailboxCommandsReportChangedFeatures)
{
    enum Feature : uint32_t { FEC = 6, SPEED = 19, FABRIC_WWPN = 21, FABRIC_BOOT = 24, TOPOLOGY = 32, UNKNOWN = 99 };

    // Values of the features. The value of the error correction (FEC) contains the port.
    constexpr uint32_t OFF = 0, ON = 1, FEC_OFF = FIRST_PORT, FEC_ON = 0x10000 | FIRST_PORT;
    constexpr uint32_t POINT_TO_POINT_ELSE_LOOP = 5, LOOP = 2;
    constexpr uint32_t SPEED_CODE = 17, AUTOMATIC_SPEED = 0xFFFF, UNKNOWN_SPEED = 3;

    // Byte offsets in the replies of the mailbox commands.
    constexpr size_t FEC_FLAG = 9, FABRIC_FLAGS = 7, CONFIGURED_TOPOLOGY = 10, CONFIGURED_SPEED = 26;
    // Flags in these bytes
    constexpr uint8_t HAS_FEC = 0x20, HAS_FABRIC_WWPN = 0x40, HAS_FABRIC_BOOT = 0x20;
    constexpr uint8_t IS_VALID = 0x80, HAS_FAILOVER = 0x40, POINT_TO_POINT_FIRST = 1 << 4, LOOP_FIRST = 2 << 4;

    // Each row sets a feature. Then it sends a mailbox command, and compares the bytes at an offset of the reply. Later
    // rows do not reset the features of earlier rows.
    const struct {
        const char* title;
        Feature feature;
        uint32_t value;
        uint8_t command;
        size_t offset;
        Bytes expected;
    } rows[] = {
        {"FEC off", FEC, FEC_OFF, READ_TOPOLOGY, FEC_FLAG, {0}},
        {"FEC on", FEC, FEC_ON, READ_TOPOLOGY, FEC_FLAG, {HAS_FEC}},
        {"port name from the fabric", FABRIC_WWPN, ON, READ_CONFIG, FABRIC_FLAGS, {HAS_FABRIC_WWPN}},
        {"boot target too", FABRIC_BOOT, ON, READ_CONFIG, FABRIC_FLAGS, {HAS_FABRIC_WWPN | HAS_FABRIC_BOOT}},
        {"only the boot target", FABRIC_WWPN, OFF, READ_CONFIG, FABRIC_FLAGS, {HAS_FABRIC_BOOT}},
        {"topology with failover",
         TOPOLOGY,
         POINT_TO_POINT_ELSE_LOOP,
         READ_CONFIG,
         CONFIGURED_TOPOLOGY,
         {IS_VALID | HAS_FAILOVER | POINT_TO_POINT_FIRST}},
        {"topology", TOPOLOGY, LOOP, READ_CONFIG, CONFIGURED_TOPOLOGY, {IS_VALID | LOOP_FIRST}},
        {"fixed speed", SPEED, SPEED_CODE, READ_CONFIG, CONFIGURED_SPEED, {SPEED_CODE, 0}},
        {"automatic speed", SPEED, AUTOMATIC_SPEED, READ_CONFIG, CONFIGURED_SPEED, {0xFF, 0xFF}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        EXPECT_EQ(setFeature(port(DIREZOV_G6), row.feature, row.value), DONE);

        const Bytes reply = sendMailboxCommand(port(DIREZOV_G6), row.command);
        const auto reported = reply.begin() + static_cast<long>(row.offset);
        EXPECT_EQ(Bytes(reported, reported + std::ssize(row.expected)), row.expected);
    }

    // An adapter rejects an unknown value, an unknown feature, and a feature that it does not support.
    EXPECT_EQ(setFeature(port(DIREZOV_G6), SPEED, UNKNOWN_SPEED), BAD_FIELD);
    EXPECT_EQ(setFeature(port(DIREZOV_G6), UNKNOWN, OFF), UNSUPPORTED);
    EXPECT_EQ(setFeature(port(DIREZOV_FCOE), FEC, FEC_OFF), UNSUPPORTED) << "only Fibre Channel ports have FEC";
}

TEST_F(Config, NvmeBootDeviceNeedsCompleteRecord)
{
    constexpr uint32_t NVME_BOOT_DEVICE = 29;  // the feature
    constexpr uint32_t RECORD_SIZE = 284;

    // The payload consists of the feature, the size of the record, and the record. For this feature, the length in the
    // header does not include the 8 bytes before the record.
    const Request request{SET_FEATURE, RECORD_SIZE, makeWords({NVME_BOOT_DEVICE, RECORD_SIZE})};
    // The record begins after the header of the configuration command and two words of the payload.
    constexpr uint32_t RECORD_OFFSET = EMBEDDED_HEADER + HEADER_SIZE + 2 * sizeof(uint32_t);
    constexpr uint32_t ENOUGH_WORDS = (RECORD_OFFSET + RECORD_SIZE) / 4;

    // The command succeeds if the mailbox has space for the whole record. If the mailbox is one word shorter, the
    // record is not complete.
    EXPECT_EQ(formatOutcome(sendRequest(port(DIREZOV_G6), request, ENOUGH_WORDS)), DONE);
    EXPECT_EQ(formatOutcome(sendRequest(port(DIREZOV_G6), request, ENOUGH_WORDS - 1)), BAD_FIELD);
    EXPECT_EQ(formatOutcome(sendRequest(port(DIREZOV_G5), request, ENOUGH_WORDS)), UNSUPPORTED)
        << "this adapter cannot boot from NVMe devices";
}

TEST_F(Config, CallerReceivesStatusesOfFault)
{
    // The caller must receive exactly the numbers of the fault. The rows are the outcomes that the management library
    // distinguishes, see SC_ProcessSliConfigResponseStatus().
    const struct {
        const char* title;
        Response fault;
    } rows[] = {
        {"OK, already set", {.result = KDL_OK, .mailboxStatus = 0, .status = 5, .additional = 103}},
        {"OK, but a wrong status", {.result = KDL_OK, .mailboxStatus = 0, .status = 5, .additional = 0}},
        {"call failed", {.result = KDL_FAILED, .mailboxStatus = 0, .status = 0, .additional = 0}},
        {"accepted, already set",
         {.result = KDL_MAILBOX_FAILED, .mailboxStatus = 0x4001, .status = 1, .additional = 103}},
        {"test is running", {.result = KDL_MAILBOX_FAILED, .mailboxStatus = 1, .status = 126, .additional = 0}},
        {"more data", {.result = KDL_MAILBOX_FAILED, .mailboxStatus = 1, .status = 4, .additional = 0}},
        {"no switch", {.result = KDL_MAILBOX_FAILED, .mailboxStatus = 1, .status = 1, .additional = 167}},
        {"unsupported command", {.result = KDL_MAILBOX_FAILED, .mailboxStatus = 1, .status = 2, .additional = 30}},
        {"unsupported by the switch",
         {.result = KDL_MAILBOX_FAILED, .mailboxStatus = 1, .status = 1, .additional = 28}},
        {"already set", {.result = KDL_MAILBOX_FAILED, .mailboxStatus = 1, .status = 1, .additional = 103}},
        {"wrong field", {.result = KDL_MAILBOX_FAILED, .mailboxStatus = 1, .status = 3, .additional = 0}},
        {"unsupported by firmware",
         {.result = KDL_MAILBOX_FAILED, .mailboxStatus = 0x12, .status = 68, .additional = 0}},
        {"unsupported by hardware", {.result = KDL_MAILBOX_FAILED, .mailboxStatus = 1, .status = 1, .additional = 75}},
        {"unknown status", {.result = KDL_MAILBOX_FAILED, .mailboxStatus = 0x77, .status = 0, .additional = 0}},
    };
    constexpr uint8_t TRUNKS_OF_TWO_LINKS = 1;
    const Request setTrunkMode{SET_TRUNK_MODE, TRUNK_MODE_LENGTH, {TRUNKS_OF_TWO_LINKS}};
    for (const auto& [title, fault] : rows) {
        SCOPED_TRACE(title);
        sim::injectFault({.board = port(ZEVUDE)->board,
                          .command = SET_TRUNK_MODE,
                          .result = fault.result,
                          .status = fault.mailboxStatus,
                          .responseStatus = fault.status,
                          .additionalStatus = fault.additional});
        EXPECT_EQ(formatOutcome(sendRequest(port(ZEVUDE), setTrunkMode)), formatOutcome(fault));
    }

    // The failed commands must not have set the mode. So the same command now succeeds. If the mode were already set,
    // the outcome would be ALREADY_SET.
    EXPECT_EQ(formatOutcome(sendRequest(port(ZEVUDE), setTrunkMode)), DONE);
}

TEST_F(Config, EachPortKeepsItsBootState)
{
    const sim::Port &first = port(DIREZOV_G5), &second = port(DIREZOV_G5, 1);
    const auto isBootEnabled = [](const sim::Port& port) {
        return sendRequest(port, {READ_BOOT_STATE, NO_PAYLOAD}).payload[0] == 1;
    };
    EXPECT_TRUE(isBootEnabled(first));

    // At first, booting is enabled for both ports. Another process disables it for the first port.
    constexpr uint8_t DISABLED = 0, CHANGE = 1;
    ASSERT_TRUE(runInOtherProcess([&] {
        return formatOutcome(sendRequest(first, {SET_BOOT_STATE, BOOT_STATE_LENGTH, {DISABLED, CHANGE}})) == DONE;
    }));
    EXPECT_FALSE(isBootEnabled(first));
    EXPECT_TRUE(isBootEnabled(second));
}

TEST_F(Config, BeaconIsOnAtOnlyOnePortOfAdapter)
{
    constexpr uint8_t OFF = 0, ON = 1;
    const sim::Port& first = port(DIREZOV_G5);
    const sim::Port& second = port(DIREZOV_G5, 1);
    const auto isBeaconOn = [](const sim::Port& port) {
        const uint8_t portField = port->portNumber == 0 ? FIRST_PORT : SECOND_PORT;
        return sendRequest(port, {READ_BEACON, BEACON_LENGTH, {portField}}).payload[0] == 1;
    };

    // While the beacon of the first port is on, the second port cannot switch its own beacon on. It can switch its own
    // beacon off, although this has no effect.
    EXPECT_EQ(formatOutcome(sendRequest(first, {SET_BEACON, BEACON_LENGTH, {FIRST_PORT, ON}})), DONE);
    EXPECT_EQ(formatOutcome(sendRequest(second, {SET_BEACON, BEACON_LENGTH, {SECOND_PORT, ON}})), ALREADY_SET);
    EXPECT_EQ(formatOutcome(sendRequest(second, {SET_BEACON, BEACON_LENGTH, {SECOND_PORT, OFF}})), DONE);
    EXPECT_TRUE(isBeaconOn(first));
    EXPECT_FALSE(isBeaconOn(second));

    // The beacon of another adapter can be on at the same time.
    EXPECT_EQ(formatOutcome(sendRequest(port(DIREZOV_G6), {SET_BEACON, BEACON_LENGTH, {FIRST_PORT, ON}})), DONE);

    // In version 1 of the command, the request also contains a duration, here 60 seconds. In this version, a port is
    // identified by its number alone, without the bit for Fibre Channel.
    constexpr uint8_t SECOND_PORT_NUMBER = 1, SECONDS = 60, VERSION = 1;
    EXPECT_EQ(formatOutcome(sendRequest(first, {SET_BEACON, BEACON_LENGTH, {FIRST_PORT, OFF}})), DONE);
    EXPECT_EQ(
        formatOutcome(sendRequest(second, {SET_BEACON, BEACON_LENGTH, {SECOND_PORT_NUMBER, ON, SECONDS}, VERSION})),
        DONE);
    EXPECT_TRUE(isBeaconOn(second));

    // The beacon goes off when its time has ended. The test does not wait, but moves this time into the past.
    sim::getSharedAdapterState(second).beaconEndNs = 1;
    EXPECT_FALSE(isBeaconOn(second));
}

TEST_F(Config, AdapterReportsVersionsPortNamesAndFlashChip)
{
    const sim::Port& port = this->port(ZEVUDE, 1);

    // The adapter reports two versions: of the firmware that it runs, and of the firmware in its flash. Both are the
    // version in the scenario.
    constexpr size_t VERSION_WIDTH = 32;
    const Bytes versions = sendRequest(port, {READ_FIRMWARE_VERSIONS, 2 * VERSION_WIDTH}).payload;
    EXPECT_EQ(readTextAt(versions, 0), port->firmwareVersion);
    EXPECT_EQ(readTextAt(versions, VERSION_WIDTH), port->firmwareVersion);

    // The number of this port is 1, because it is the second one of its adapter.
    constexpr size_t PORT_NUMBER = 8;  // byte offset
    EXPECT_EQ(sendRequest(port, {READ_PORT_NUMBER, PORT_NUMBER_LENGTH}).payload[PORT_NUMBER], 1);

    // The adapter has two ports and four links. The name of each port and of each link is one character.
    constexpr uint8_t PORTS = 1, LINKS = 2, VERSION = 1;
    EXPECT_EQ(readTextAt(sendRequest(port, {READ_PORT_NAMES, PORT_NAMES_LENGTH, {PORTS}, VERSION}).payload, 0), "01");
    EXPECT_EQ(readTextAt(sendRequest(port, {READ_PORT_NAMES, PORT_NAMES_LENGTH, {LINKS}, VERSION}).payload, 0), "0123");

    // The type of the flash chip is 3, unless the scenario contains another number.
    constexpr size_t FLASH_CHIP_TYPE = 70;  // byte offset
    constexpr uint32_t ATTRIBUTES_SIZE = HEADER_SIZE + 540;
    const Bytes attributes =
        sendRequestInBuffer(port, {READ_CONTROLLER_ATTRIBUTES, NO_PAYLOAD}, ATTRIBUTES_SIZE).payload;
    EXPECT_EQ(attributes[FLASH_CHIP_TYPE], 3);

    // For this feature, the command SET FEATURE changes nothing. It only reports whether the adapter was made for
    // another company. The value 0 means no.
    constexpr uint8_t MADE_FOR_OTHER_COMPANY = 20;
    constexpr size_t FEATURE_VALUE = 8;           // byte offset
    constexpr uint32_t LENGTH_WITHOUT_VALUE = 8;  // length of the request; the response also contains the value
    EXPECT_EQ(sendRequest(port, {SET_FEATURE, LENGTH_WITHOUT_VALUE, {MADE_FOR_OTHER_COMPANY}}).payload[FEATURE_VALUE],
              0);

    // The adapter reports the versions of its four boot images, and the name of the file that contained them. A comment
    // such as "EFI" can follow the version.
    constexpr size_t UNIVERSAL = 388, X86 = 420, EFI = 452, FCODE = 484, FILE_NAME = 524;  // byte offsets
    constexpr uint32_t BOOT_ATTRIBUTES_SIZE = HEADER_SIZE + 604;
    const Bytes boot = sendRequestInBuffer(port, {READ_BOOT_ATTRIBUTES, NO_PAYLOAD}, BOOT_ATTRIBUTES_SIZE).payload;
    const std::string version = port->optionRomVersion;
    EXPECT_EQ(readTextAt(boot, UNIVERSAL), version);
    EXPECT_EQ(readTextAt(boot, X86), version + " x86");
    EXPECT_EQ(readTextAt(boot, EFI), version + " EFI");
    EXPECT_EQ(readTextAt(boot, FCODE), version + " FCode");
    EXPECT_EQ(readTextAt(boot, FILE_NAME), "RZBOOT.IPL");
}

// A resource of the VPD: a tag, a length of 16 bits, and the content.
struct VpdResource {
    uint8_t tag;
    std::string content;
    size_t end;  // byte offset of the next resource
};

static VpdResource readVpdResource(const Bytes& vpd, size_t offset)
{
    constexpr size_t TAG_AND_LENGTH = 3;
    const size_t begin = offset + TAG_AND_LENGTH, end = begin + loadLe<uint16_t>(&vpd[offset + 1]);
    return {vpd[offset], std::string(vpd.begin() + long(begin), vpd.begin() + long(end)), end};
}

// Returns "NAME=VALUE;" for each keyword of a VPD resource. The value of RV is left out, because it is the checksum.
static std::string formatVpdKeywords(const std::string& content)
{
    std::string text;
    for (size_t offset = 0; offset < content.size();) {
        const std::string name = content.substr(offset, 2);
        const auto length = static_cast<uint8_t>(content[offset + 2]);
        text += name + "=" + (name == "RV" ? "" : content.substr(offset + 3, length)) + ";";
        offset += 3 + size_t{length};
    }
    return text;
}

TEST_F(Config, VpdHasFormatOfPci)
{
    const sim::Port& port = this->port(DIREZOV_G6);
    port.changeSetting("vpd.VG", "RZ-FD3F");
    constexpr uint32_t MAX_VPD_SIZE = HEADER_SIZE + 1024;
    // Programs send these three bytes, although the length in the header is 0. Their meaning is unknown.
    const Request readVpd{READ_VPD, NO_PAYLOAD, {0, 0, 2}};
    const Response response = sendRequestInBuffer(port, readVpd, MAX_VPD_SIZE);
    ASSERT_EQ(formatOutcome(response), DONE);
    const Bytes& vpd = response.payload;

    // The first resource is the description of the adapter.
    constexpr uint8_t IDENTIFIER = 0x82, READ_ONLY = 0x90, READ_WRITE = 0x91, END = 0x78;  // tags
    const VpdResource description = readVpdResource(vpd, 0);
    ASSERT_EQ(description.tag, IDENTIFIER);
    EXPECT_EQ(description.content, port->modelDescription);

    // The second resource contains the keywords. VG has the value that this test has set, and the other values are from
    // the scenario.
    const VpdResource keywords = readVpdResource(vpd, description.end);
    ASSERT_EQ(keywords.tag, READ_ONLY);
    EXPECT_EQ(formatVpdKeywords(keywords.content),
              std::string("PN=") + port->model + ";EC=A0;SN=" + port->serialNumber +
                  ";VG=RZ-FD3F;V1=" + port->modelDescription + ";V2=" + port->model + ";V4=0;RV=;");

    // The second resource ends with a checksum. With this checksum, the sum of all bytes up to the end of the resource
    // is 0.
    uint8_t sum = 0;
    for (size_t i = 0; i < keywords.end; ++i)
        sum = static_cast<uint8_t>(sum + vpd[i]);
    EXPECT_EQ(sum, 0);

    // A third resource and the end tag follow.
    EXPECT_EQ(vpd[keywords.end], READ_WRITE);
    EXPECT_EQ(vpd[response.length - 1], END);

    // A small buffer receives only the first part, and the length of the whole data.
    constexpr uint32_t SMALL_BUFFER = 64;
    const Response part = sendRequestInBuffer(port, readVpd, SMALL_BUFFER);
    EXPECT_EQ(part.length, SMALL_BUFFER - HEADER_SIZE);
    EXPECT_EQ(part.wholeLength, response.length);
}

TEST_F(Config, EepromIsReadInPieces)
{
    // One command can read only a part of the EEPROM. So the test reads the whole EEPROM in 12 pieces.
    constexpr uint32_t EEPROM_SIZE = 1536, PIECE_SIZE = 128;
    const sim::Port& port = this->port(DIREZOV_G5, 1);
    const auto readPiece = [&](uint32_t offset) {
        return sendRequest(port, {READ_EEPROM, EEPROM_REQUEST_LENGTH, makeWords({PIECE_SIZE, offset})});
    };
    Bytes image;
    for (uint32_t offset = 0; offset < EEPROM_SIZE; offset += PIECE_SIZE) {
        const Response response = readPiece(offset);
        ASSERT_EQ(formatOutcome(response), DONE);
        ASSERT_EQ(response.length, PIECE_SIZE);
        image.insert(image.end(), response.payload.begin(), response.payload.begin() + PIECE_SIZE);
    }

    // The EEPROM stores the second half of the serial number before the first half. The field has 12 characters, and
    // the serial number only 10, so two blanks follow.
    constexpr long SECOND_HALF = 84, FIRST_HALF = 90, HALF_SIZE = 6;  // byte offsets, and a size
    const auto readText = [&](long offset) {
        return std::string(image.begin() + offset, image.begin() + offset + HALF_SIZE);
    };
    EXPECT_EQ(readText(FIRST_HALF) + readText(SECOND_HALF), std::string(port->serialNumber) + "  ");

    // The list of names contains the WWPN of each port. This port is the second one of its adapter.
    constexpr size_t PORT_NAMES = 270, NAME_SIZE = 8, PORT_INDEX = 1;
    const auto name = image.begin() + PORT_NAMES + PORT_INDEX * NAME_SIZE;
    EXPECT_EQ(Bytes(name, name + NAME_SIZE), Bytes(port->factoryWwpn, port->factoryWwpn + NAME_SIZE));

    EXPECT_EQ(formatOutcome(readPiece(EEPROM_SIZE)), BAD_FIELD) << "a read beyond the end must fail";
}

// A profile is a list of descriptors. The descriptor of the PCI function says whether the host sees the expansion ROM.
TEST_F(Config, ProfileControlsVisibilityOfExpansionRom)
{
    constexpr uint8_t DESCRIPTOR_COUNT = 5;
    constexpr uint32_t DESCRIPTOR_SIZE = 72, COUNT_SIZE = 4;
    constexpr size_t PCI_FUNCTION_INDEX = 3;
    const sim::Port& port = this->port(DIREZOV_G5, 1);
    const auto readProfile = [&](uint32_t maxDescriptors) {
        return sendRequestInBuffer(port, {READ_PROFILE, PROFILE_LENGTH},
                                   HEADER_SIZE + COUNT_SIZE + maxDescriptors * DESCRIPTOR_SIZE);
    };
    const auto readPciFunction = [&] {
        const Bytes profile = readProfile(DESCRIPTOR_COUNT).payload;
        const auto begin = profile.begin() + COUNT_SIZE + PCI_FUNCTION_INDEX * DESCRIPTOR_SIZE;
        return Bytes(begin, begin + DESCRIPTOR_SIZE);
    };

    // A small buffer receives only the first two descriptors, and the number of all descriptors.
    const Response firstTwo = readProfile(2);
    EXPECT_EQ(firstTwo.payload[0], DESCRIPTOR_COUNT);
    EXPECT_LT(firstTwo.length, firstTwo.wholeLength);

    // At first, the ROM is visible to the host (ROM_ON). The function number is 1, because this is the second port of
    // its adapter.
    constexpr size_t KIND = 0, FUNCTION_NUMBER = 6, ROM = 23;  // byte offsets in the descriptor
    constexpr uint8_t PCI_FUNCTION = 0x40, ROM_ON = 0x80, ROM_OFF = 0x40, ROM_CHANGEABLE = 0x20;
    const Bytes before = readPciFunction();
    ASSERT_EQ(before[KIND], PCI_FUNCTION);
    EXPECT_EQ(before[FUNCTION_NUMBER], 1);
    EXPECT_EQ(before[ROM], ROM_ON | ROM_CHANGEABLE);

    // A program changes the descriptor to ROM_OFF, and writes it back. If the program writes 0xFF to an optional field,
    // this field keeps its old value.
    constexpr size_t OPTIONAL_FIELDS[] = {12, 13, 14, 16, 17};  // byte offsets; the content does not matter here
    Bytes changed = before;
    changed[ROM] = ROM_OFF;
    for (const size_t optionalField : OPTIONAL_FIELDS)
        changed[optionalField] = 0xFF;
    const auto writePciFunction = [&](const Bytes& descriptor) {
        constexpr uint32_t UNUSED = 0, ONE_DESCRIPTOR = 1;
        Bytes payload = makeWords({UNUSED, ONE_DESCRIPTOR});
        payload.insert(payload.end(), descriptor.begin(), descriptor.end());
        return formatOutcome(sendRequest(port, {WRITE_PROFILE, static_cast<uint32_t>(payload.size()), payload}));
    };
    EXPECT_EQ(writePciFunction(changed), DONE);
    Bytes expected = before;
    expected[ROM] = ROM_OFF | ROM_CHANGEABLE;
    EXPECT_EQ(readPciFunction(), expected) << "only the byte ROM (index " << ROM << ") must change";

    // The port has the function number 1, and so it rejects the descriptor of function 0.
    changed[FUNCTION_NUMBER] = 0;
    EXPECT_EQ(writePciFunction(changed), BAD_FIELD);
}

// A D_Port test checks the link between the port and its switch.
TEST_F(Config, DPortTestReportsBusyUntilItHasFinished)
{
    sim::Port& port = this->port(DIREZOV_G6);

    // A D_Port test needs the diagnostic state of the link. The request for this state must identify the port by its
    // number, and by the bit for Fibre Channel.
    constexpr uint8_t SWITCH_ON = 5, UNUSED = 0, FIRST_PORT_WITHOUT_FIBRE_CHANNEL_BIT = FIRST_PORT & 0x3F;
    const auto switchDiagnosticsOn = [&](uint8_t portField) {
        return formatOutcome(sendRequest(port, {SET_DIAGNOSTICS, DIAGNOSTICS_LENGTH, {SWITCH_ON, UNUSED, portField}}));
    };
    EXPECT_EQ(switchDiagnosticsOn(SECOND_PORT), BAD_FIELD);
    EXPECT_EQ(switchDiagnosticsOn(FIRST_PORT_WITHOUT_FIBRE_CHANNEL_BIT), BAD_FIELD);
    EXPECT_EQ(switchDiagnosticsOn(FIRST_PORT), DONE);

    // The first byte of the control command consists of the mode and two flags. NO_START has an effect only in the mode
    // START_TEST. But programs also send it in the other modes.
    constexpr uint8_t SET_DYNAMIC_MODE = 1 << 1, START_TEST = 2 << 1, QUERY = 3 << 1;  // modes
    constexpr uint8_t NO_START = 0x01, DYNAMIC = 0x10;                                 // flags
    const auto makeControlRequest = [](uint8_t modeAndFlags) {
        return Request{CONTROL_DPORT, DPORT_CONTROL_LENGTH, {modeAndFlags, 0, 0, 0, FIRST_PORT}};
    };
    EXPECT_EQ(formatOutcome(sendRequest(port, makeControlRequest(START_TEST))), DONE);

    // The simulated test is still running when the port receives the first two requests for the results. The third
    // reply contains the results.
    const Request readResults{READ_DPORT_RESULTS, DPORT_RESULTS_LENGTH, {FIRST_PORT}};
    EXPECT_EQ(formatOutcome(sendRequest(port, readResults)), BUSY);
    EXPECT_EQ(formatOutcome(sendRequest(port, readResults)), BUSY);
    constexpr uint32_t WORDS_FOR_ALL_RESULTS = 110;
    const Response response = sendRequest(port, readResults, WORDS_FOR_ALL_RESULTS);
    ASSERT_EQ(formatOutcome(response), DONE);

    // The results begin with a header, and have a record for each phase of the test.
    constexpr size_t RESULT = 0, PHASE_COUNT = 1, CABLE_LENGTH = 8;  // byte offsets
    constexpr uint8_t PASSED = 1;
    constexpr uint32_t RESULTS_HEADER_SIZE = 16, PHASE_SIZE = 12, CABLE_METERS = 20;
    EXPECT_EQ(response.payload[RESULT], PASSED);
    EXPECT_EQ(response.length, RESULTS_HEADER_SIZE + PHASE_SIZE * response.payload[PHASE_COUNT]);
    EXPECT_EQ(loadLe<uint32_t>(&response.payload[CABLE_LENGTH]), CABLE_METERS);

    // Without a cable, the port is not connected to a switch.
    sim::setLink(port, sim::LinkState::Unplugged);
    EXPECT_EQ(formatOutcome(sendRequest(port, readResults)), NO_SWITCH);

    // A query reports whether the port supports D_Port tests, and whether the dynamic mode is on.
    constexpr uint8_t IS_SUPPORTED = 1, IS_DYNAMIC = 2;
    const Request query = makeControlRequest(QUERY | NO_START);
    EXPECT_EQ(sendRequest(port, query).payload[0], IS_SUPPORTED);
    EXPECT_EQ(formatOutcome(sendRequest(port, makeControlRequest(SET_DYNAMIC_MODE | NO_START | DYNAMIC))), DONE);
    EXPECT_EQ(sendRequest(port, query).payload[0], IS_SUPPORTED | IS_DYNAMIC);
    EXPECT_EQ(formatOutcome(sendRequest(this->port(DIREZOV_FCOE), query)), UNSUPPORTED)
        << "an FCoE port has no D_Port tests";
}

// A trunk consists of several links of an adapter that work as one port.
TEST_F(Config, NewTrunkModeTakesEffectAtNextReset)
{
    constexpr uint8_t NO_TRUNKS = 0, TRUNKS_OF_TWO_LINKS = 1;
    const sim::Port& first = port(ZEVUDE);
    const sim::Port& second = port(ZEVUDE, 1);
    const auto setTrunkMode = [](const sim::Port& port, uint8_t mode) {
        return formatOutcome(sendRequest(port, {SET_TRUNK_MODE, TRUNK_MODE_LENGTH, {mode}}));
    };

    // The mode belongs to the whole adapter, so the second port cannot set the same mode again. Both ports report the
    // new mode before the reset.
    EXPECT_EQ(setTrunkMode(first, NO_TRUNKS), ALREADY_SET);
    EXPECT_EQ(setTrunkMode(first, TRUNKS_OF_TWO_LINKS), DONE);
    EXPECT_EQ(setTrunkMode(second, TRUNKS_OF_TWO_LINKS), ALREADY_SET);
    constexpr size_t TRUNK_FLAGS = 54, TRUNK_MODE = 55;  // byte offsets in the mailbox
    constexpr uint8_t CAN_TRUNK = 1;
    EXPECT_EQ(sendMailboxCommand(second, READ_TOPOLOGY)[TRUNK_FLAGS] & CAN_TRUNK, CAN_TRUNK);
    EXPECT_EQ(sendMailboxCommand(second, READ_TOPOLOGY)[TRUNK_MODE], TRUNKS_OF_TWO_LINKS);

    // The ports get their links at the reset: the first port links 0 and 1, and the second port links 2 and 3.
    const auto readTrunkLinks = [](const sim::Port& port) {
        KdlTrunkInfo info{};
        EXPECT_EQ(KDL_GetTrunkInfo(port->board, &info), KDL_OK);
        constexpr int BITS_FOR_LINKS_THAT_ARE_UP = 4;  // the upper bits say which links belong to the trunk
        return info.linkMasks >> BITS_FOR_LINKS_THAT_ARE_UP;
    };
    constexpr int LINKS_0_AND_1 = 0x3, LINKS_2_AND_3 = 0xC;
    EXPECT_EQ(readTrunkLinks(first), 0);
    ASSERT_EQ(KDL_ResetAdapter(first->board, KDL_RESET_PORT), KDL_OK);
    EXPECT_EQ(readTrunkLinks(first), LINKS_0_AND_1);
    EXPECT_EQ(readTrunkLinks(second), LINKS_2_AND_3);

    EXPECT_EQ(setTrunkMode(port(DIREZOV_G6), TRUNKS_OF_TWO_LINKS), UNSUPPORTED) << "this adapter has no trunks";
}

TEST_F(Config, FecRegistersAreClearedOnRequest)
{
    // The registers count errors of the forward error correction: one register of 8 bytes, and 16 registers of 4 bytes.
    constexpr long REGISTERS = 72, REGISTERS_SIZE = 8 + 16 * 4;  // offset in the payload, and size
    constexpr uint8_t PORT_NUMBER = 0, KEEP = 0, CLEAR = 1;
    const sim::Port& port = this->port(ZEVUDE_PLUS);
    const auto makeRequest = [](uint8_t keepOrClear) {
        return Request{READ_FEC_REGISTERS, FEC_REGISTERS_LENGTH, {PORT_NUMBER, keepOrClear}};
    };
    const auto readRegisters = [&](uint8_t keepOrClear) {
        const Bytes payload = sendRequest(port, makeRequest(keepOrClear)).payload;
        return Bytes(payload.begin() + REGISTERS, payload.begin() + REGISTERS + REGISTERS_SIZE);
    };

    // At first, all registers have small values. So only one byte of each register is not 0.
    const Bytes before = readRegisters(KEEP);
    EXPECT_EQ(std::count(before.begin(), before.end(), 0), (8 - 1) + 16 * (4 - 1));

    // The request to clear the registers still returns their old values.
    EXPECT_EQ(readRegisters(CLEAR), before);
    EXPECT_EQ(readRegisters(KEEP), Bytes(REGISTERS_SIZE)) << "all registers must be 0";

    EXPECT_EQ(formatOutcome(sendRequest(this->port(DIREZOV_G6), makeRequest(KEEP))), UNSUPPORTED)
        << "it has no such registers";
}
