// run: simhost
// Configuration commands as a caller lays them out: byte by byte, through the public call.
#include <string>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

namespace {

using Bytes = std::vector<uint8_t>;

// The answer of one command: result of the call, then what stands in the mailbox.
struct Answer {
    int result;
    uint16_t mailboxStatus;
    uint8_t status;
    uint8_t additional;
    uint32_t length;
    uint32_t wholeLength;
    Bytes payload;
};

Answer answerIn(int result, const Bytes& mailbox, size_t header)
{
    const std::span payload = std::span(mailbox).subspan(header + 16);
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
    uint8_t subsystem;
    uint8_t opcode;
    uint8_t length;  // of the payload
    Bytes payload = {};
    uint8_t version = 0;
};

void layOut(Bytes& mailbox, size_t header, const Request& request)
{
    mailbox[1] = 0x9B;
    mailbox[header] = request.opcode;
    mailbox[header + 1] = request.subsystem;
    mailbox[header + 8] = request.length;
    mailbox[header + 12] = request.version;
    std::copy(request.payload.begin(), request.payload.end(), mailbox.begin() + static_cast<long>(header) + 16);
}

// The request stands in the mailbox itself.
Answer send(const sim::Port& port, const Request& request, uint32_t words = 64)
{
    Bytes mailbox(words * 4);
    mailbox[4] = 1;
    mailbox[8] = 232;
    layOut(mailbox, 24, request);
    return answerIn(KDL_IssueMboxWithRetryV2(port->board, mailbox.data(), words, 1, 100), mailbox, 24);
}

// The request follows the mailbox in a buffer of this size.
Answer sendBehind(const sim::Port& port, const Request& request, uint32_t size)
{
    Bytes mailbox(256 + size);
    mailbox[4] = 1 << 3;
    storeLe(&mailbox[8], size);
    storeLe(&mailbox[32], size);
    layOut(mailbox, 256, request);
    return answerIn(KDL_IssueMboxWithRetryV2(port->board, mailbox.data(), (256 + size) / 4, 1, 100), mailbox, 256);
}

// "result mailbox status/additional", to be compared at once.
std::string outcome(const Answer& answer)
{
    char text[64];
    snprintf(text, sizeof text, "%d 0x%x %u/%u", answer.result, answer.mailboxStatus, answer.status, answer.additional);
    return text;
}

constexpr char DONE[] = "0 0x0 0/0";
constexpr char UNSUPPORTED[] = "2 0x1 2/30";
constexpr char BAD_FIELD[] = "2 0x1 3/0";
constexpr char ALREADY_SET[] = "2 0x1 1/103";

std::string textAt(const Bytes& payload, size_t offset)
{
    const auto text = payload.begin() + static_cast<long>(offset);
    return {text, std::find(text, payload.end(), 0)};
}

}  // namespace

using Config = AdapterTest;

TEST_F(Config, SetFeatureShowsInReads)
{
    const struct {
        uint8_t feature;
        Bytes value;
        uint8_t command;  // mailbox command that reports it
        size_t offset;
        Bytes expected;
    } rows[] = {
        {6, {0x40, 0, 0, 0}, 0x95, 9, {0x00}},
        {6, {0x40, 0, 1, 0}, 0x95, 9, {0x20}},
        {21, {1, 0, 0, 0}, 0x0B, 7, {0x40}},
        {24, {1, 0, 0, 0}, 0x0B, 7, {0x60}},
        {21, {0, 0, 0, 0}, 0x0B, 7, {0x20}},
        {32, {5, 0, 0, 0}, 0x0B, 10, {0xD0}},
        {32, {2, 0, 0, 0}, 0x0B, 10, {0xA0}},
        {19, {17, 0, 0, 0}, 0x0B, 26, {17, 0}},
        {19, {0xFF, 0xFF, 0, 0}, 0x0B, 26, {0xFF, 0xFF}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "feature " << +row.feature << " value " << +row.value[0]);
        Bytes payload = {row.feature, 0, 0, 0, 4, 0, 0, 0};
        payload.insert(payload.end(), row.value.begin(), row.value.end());
        EXPECT_EQ(outcome(send(port(0xE300), {1, 0xBF, 12, payload})), DONE);

        Bytes mailbox(256);
        mailbox[1] = row.command;
        ASSERT_EQ(KDL_IssueMboxWithRetryV2(port(0xE300)->board, mailbox.data(), 64, 1, 100), 0);
        for (size_t i = 0; i < row.expected.size(); ++i)
            EXPECT_EQ(mailbox[row.offset + i], row.expected[i]);
    }
    EXPECT_EQ(outcome(send(port(0xE300), {1, 0xBF, 12, {19, 0, 0, 0, 4, 0, 0, 0, 3}})), BAD_FIELD);  // no such speed
    EXPECT_EQ(outcome(send(port(0xE260), {1, 0xBF, 12, {6, 0, 0, 0, 4, 0, 0, 0, 0x40}})), UNSUPPORTED);
    EXPECT_EQ(outcome(send(port(0xE300), {1, 0xBF, 12, {99, 0, 0, 0, 4, 0, 0, 0, 0}})), UNSUPPORTED);
}

TEST_F(Config, NvmeBootDeviceIsALargeFeature)
{
    // The length leaves out the 8 bytes before the record.
    const Request query{1, 0xBF, 0, {29, 0, 0, 0, 0x1C, 1, 0, 0}};
    const auto outcomeOn = [&](uint16_t device, uint32_t words) {
        Bytes mailbox(words * 4);
        mailbox[4] = 1;
        mailbox[8] = 232;
        layOut(mailbox, 24, query);
        storeLe<uint32_t>(&mailbox[32], 284);
        return outcome(
            answerIn(KDL_IssueMboxWithRetryV2(port(device)->board, mailbox.data(), words, 1, 100), mailbox, 24));
    };
    EXPECT_EQ(outcomeOn(0xE300, 83), DONE);
    EXPECT_EQ(outcomeOn(0xE300, 82), BAD_FIELD);
    EXPECT_EQ(outcomeOn(0xE200, 83), UNSUPPORTED);
}

TEST_F(Config, InjectedStatusesReachTheCaller)
{
    const struct {
        int32_t result;
        uint32_t mailbox, response, additional;
        const char* expected;
    } rows[] = {
        {0, 0, 5, 103, "0 0x0 5/103"},         {0, 0, 5, 0, "0 0x0 5/0"},     {1, 0, 0, 0, "1 0x0 0/0"},
        {2, 0x4001, 1, 103, "2 0x4001 1/103"}, {2, 1, 126, 0, "2 0x1 126/0"}, {2, 1, 4, 0, "2 0x1 4/0"},
        {2, 1, 1, 167, "2 0x1 1/167"},         {2, 1, 2, 30, "2 0x1 2/30"},   {2, 1, 1, 28, "2 0x1 1/28"},
        {2, 1, 1, 103, "2 0x1 1/103"},         {2, 1, 3, 0, "2 0x1 3/0"},     {2, 0x12, 68, 0, "2 0x12 68/0"},
        {2, 1, 1, 75, "2 0x1 1/75"},           {2, 0x77, 0, 0, "2 0x77 0/0"},
    };
    for (const auto& row : rows) {
        sim::injectFault({.board = port(0xF400)->board,
                          .command = 12 << 8 | 0x42,
                          .result = row.result,
                          .status = row.mailbox,
                          .responseStatus = row.response,
                          .additionalStatus = row.additional});
        EXPECT_EQ(outcome(send(port(0xF400), {12, 0x42, 12, {1}})), row.expected);
    }
    EXPECT_EQ(outcome(send(port(0xF400), {12, 0x42, 12, {1}})), DONE);  // no injected one took effect
}

TEST_F(Config, BootBiosIsKept)
{
    const sim::Port& port = this->port(0xE200);
    EXPECT_EQ(send(port, {1, 0x42, 0}).payload[0], 1);
    ASSERT_TRUE(runInOtherProcess([&] { return outcome(send(port, {1, 0x43, 4, {0, 1}})) == DONE; }));
    EXPECT_EQ(send(port, {1, 0x42, 0}).payload[0], 0);
    EXPECT_EQ(send(this->port(0xE200, 1), {1, 0x42, 0}).payload[0], 1);
}

TEST_F(Config, BeaconShinesOnOnePortOfAnAdapter)
{
    const sim::Port& first = port(0xE200);
    const sim::Port& second = port(0xE200, 1);
    const auto shines = [](const sim::Port& port) {
        return send(port, {1, 0x46, 20, {static_cast<uint8_t>(0x40 | port->portNumber)}}).payload[0] == 1;
    };
    EXPECT_EQ(outcome(send(first, {1, 0x45, 20, {0x40, 1}})), DONE);
    EXPECT_EQ(outcome(send(second, {1, 0x45, 20, {0x41, 1}})), ALREADY_SET);
    EXPECT_EQ(outcome(send(second, {1, 0x45, 20, {0x41, 0}})), DONE);
    EXPECT_TRUE(shines(first));
    EXPECT_FALSE(shines(second));
    EXPECT_EQ(outcome(send(port(0xE300), {1, 0x45, 20, {0x40, 1}})), DONE);

    EXPECT_EQ(outcome(send(first, {1, 0x45, 20, {0x40, 0}})), DONE);
    EXPECT_EQ(outcome(send(second, {1, 0x45, 20, {1, 1, 60, 0}, 1})), DONE);  // for a minute
    EXPECT_TRUE(shines(second));
    sim::sharedStateOf(second).beaconEndNs = 1;
    EXPECT_FALSE(shines(second));
}

TEST_F(Config, AttributesTellWhatTheAdapterIs)
{
    const sim::Port& port = this->port(0xF400, 1);
    const Bytes versions = send(port, {1, 0x23, 64}).payload;
    EXPECT_EQ(textAt(versions, 0), port->firmwareVersion);
    EXPECT_EQ(textAt(versions, 32), port->firmwareVersion);
    EXPECT_EQ(send(port, {1, 0x3A, 16}).payload[8], 1);
    EXPECT_EQ(textAt(send(port, {1, 0x4D, 4, {1}, 1}).payload, 0), "01");
    EXPECT_EQ(textAt(send(port, {1, 0x4D, 4, {2}, 1}).payload, 0), "0123");
    EXPECT_EQ(sendBehind(port, {1, 0x20, 0}, 556).payload[70], 3);
    EXPECT_EQ(send(port, {1, 0xBF, 8, {20}}).payload[8], 0);

    const Bytes boot = sendBehind(port, {1, 0x79, 0}, 620).payload;
    const std::string version = port->optionRomVersion;
    EXPECT_EQ(textAt(boot, 388), version);
    EXPECT_EQ(textAt(boot, 420), version + " x86");
    EXPECT_EQ(textAt(boot, 452), version + " EFI");
    EXPECT_EQ(textAt(boot, 484), version + " FCode");
    EXPECT_EQ(textAt(boot, 524), "RZBOOT.IPL");
}

TEST_F(Config, VitalProductDataFollowPci)
{
    const sim::Port& port = this->port(0xE300);
    port.changeSetting("vpd.VG", "RZ-FD3F");
    const Answer answer = sendBehind(port, {1, 0x5B, 0, {0, 0, 2}}, 1040);
    ASSERT_EQ(outcome(answer), DONE);
    const Bytes& vpd = answer.payload;

    ASSERT_EQ(vpd[0], 0x82);
    size_t position = 3 + size_t{vpd[1]} + 256 * vpd[2];
    EXPECT_EQ(std::string(vpd.begin() + 3, vpd.begin() + static_cast<long>(position)), port->modelDescription);
    ASSERT_EQ(vpd[position], 0x90);
    const size_t end = position + 3 + vpd[position + 1] + size_t{256} * vpd[position + 2];
    std::string keywords;
    for (position += 3; position < end; position += 3 + vpd[position + 2]) {
        const auto entry = vpd.begin() + static_cast<long>(position);
        const std::string name(entry, entry + 2);
        keywords += name + "=" + (name == "RV" ? "" : std::string(entry + 3, entry + 3 + entry[2])) + ";";
    }
    EXPECT_EQ(keywords, std::string("PN=") + port->model + ";EC=A0;SN=" + port->serialNumber +
                            ";VG=RZ-FD3F;V1=" + port->modelDescription + ";V2=" + port->model + ";V4=0;RV=;");
    uint8_t sum = 0;
    for (size_t i = 0; i < end; ++i)
        sum = static_cast<uint8_t>(sum + vpd[i]);
    EXPECT_EQ(sum, 0);
    EXPECT_EQ(vpd[end], 0x91);
    EXPECT_EQ(vpd[answer.length - 1], 0x78);

    // Room for a part only: the answer says how much there is.
    const Answer cut = sendBehind(port, {1, 0x5B, 0, {0, 0, 2}}, 64);
    EXPECT_EQ(cut.length, 48u);
    EXPECT_EQ(cut.wholeLength, answer.length);
}

TEST_F(Config, EepromIsReadInPieces)
{
    const sim::Port& port = this->port(0xE200, 1);
    Bytes image;
    for (uint32_t offset = 0; offset < 1536; offset += 128) {
        const Answer answer =
            send(port, {19, 3, 8, {128, 0, 0, 0, static_cast<uint8_t>(offset), static_cast<uint8_t>(offset >> 8)}});
        ASSERT_EQ(outcome(answer), DONE);
        ASSERT_EQ(answer.length, 128u);
        image.insert(image.end(), answer.payload.begin(), answer.payload.begin() + 128);
    }
    const auto text = [&](long offset, long length) {
        return std::string(image.begin() + offset, image.begin() + offset + length);
    };
    EXPECT_EQ(text(90, 6) + text(84, 6), std::string(port->serialNumber).append(2, ' '));
    EXPECT_EQ(memcmp(&image[270 + 8], port->factoryWwpn, 8), 0);
    EXPECT_EQ(outcome(send(port, {19, 3, 8, {128, 0, 0, 0, 0, 6}})), BAD_FIELD);
}

TEST_F(Config, ProfileHoldsThePresentationOfTheRom)
{
    const sim::Port& port = this->port(0xE200, 1);
    const auto descriptor = [&](size_t index) {
        const Bytes all = sendBehind(port, {1, 0xA4, 4}, 5 * 72 + 20).payload;
        return Bytes(all.begin() + 4 + static_cast<long>(index) * 72,
                     all.begin() + 4 + static_cast<long>(index + 1) * 72);
    };
    const Answer two = sendBehind(port, {1, 0xA4, 4}, 2 * 72 + 20);
    EXPECT_EQ(two.payload[0], 5);
    EXPECT_LT(two.length, two.wholeLength);

    const Bytes before = descriptor(3);
    ASSERT_EQ(before[0], 0x40);
    EXPECT_EQ(before[6], 1);  // PCI function
    EXPECT_EQ(before[23], 0xA0);

    Bytes payload(8 + 72);
    payload[4] = 1;
    std::copy(before.begin(), before.end(), payload.begin() + 8);
    std::fill_n(&payload[8 + 12], 3, uint8_t{0xFF});
    std::fill_n(&payload[8 + 16], 2, uint8_t{0xFF});
    payload[8 + 23] = 0x40;
    EXPECT_EQ(outcome(send(port, {1, 0xA5, 80, payload})), DONE);
    Bytes expected = before;
    expected[23] = 0x60;
    EXPECT_EQ(descriptor(3), expected);

    payload[8 + 6] = 0;  // another function
    EXPECT_EQ(outcome(send(port, {1, 0xA5, 80, payload})), BAD_FIELD);
}

TEST_F(Config, DPortTestRunsUntilItsResultsAreThere)
{
    sim::Port& port = this->port(0xE300);
    const Request results{12, 0x28, 4, {0x40}};
    EXPECT_EQ(outcome(send(port, {12, 0x22, 4, {5, 0, 0x41}})), BAD_FIELD) << "another port";
    EXPECT_EQ(outcome(send(port, {12, 0x22, 4, {5, 0, 0x00}})), BAD_FIELD) << "no kind of link";
    EXPECT_EQ(outcome(send(port, {12, 0x22, 4, {5, 0, 0x40}})), DONE);
    EXPECT_EQ(outcome(send(port, {12, 0x27, 20, {2 << 1, 0, 0, 0, 0x40}})), DONE);
    EXPECT_EQ(outcome(send(port, results)), "2 0x1 126/0");
    EXPECT_EQ(outcome(send(port, results)), "2 0x1 126/0");
    const Answer answer = send(port, results, 110);
    ASSERT_EQ(outcome(answer), DONE);
    EXPECT_EQ(answer.payload[0], 1);
    EXPECT_EQ(answer.length, 16u + 12u * answer.payload[1]);
    EXPECT_EQ(loadLe<uint32_t>(&answer.payload[8]), 20u);

    sim::setLink(port, sim::LinkState::Unplugged);
    EXPECT_EQ(outcome(send(port, results)), "2 0x1 1/167");

    const Request query{12, 0x27, 20, {3 << 1 | 1, 0, 0, 0, 0x40}};
    EXPECT_EQ(send(port, query).payload[0], 1);
    EXPECT_EQ(outcome(send(port, {12, 0x27, 20, {0x10 | 1 << 1 | 1, 0, 0, 0, 0x40}})), DONE);
    EXPECT_EQ(send(port, query).payload[0], 3);
    EXPECT_EQ(outcome(send(this->port(0xE260), query)), UNSUPPORTED);
}

TEST_F(Config, TrunksFormWithTheNextRestart)
{
    const sim::Port& first = port(0xF400);
    const sim::Port& second = port(0xF400, 1);
    const auto topology = [](const sim::Port& port) {
        Bytes mailbox(256);
        mailbox[1] = 0x95;
        EXPECT_EQ(KDL_IssueMboxWithRetryV2(port->board, mailbox.data(), 64, 1, 100), 0);
        return Bytes(mailbox.begin() + 52, mailbox.begin() + 56);
    };
    const auto links = [](const sim::Port& port) {
        KdlTrunkInfo info{};
        EXPECT_EQ(KDL_GetTrunkInfo(port->board, &info), 0);
        return info.linkMasks >> 4;
    };
    EXPECT_EQ(outcome(send(first, {12, 0x42, 12, {0}})), ALREADY_SET);
    EXPECT_EQ(outcome(send(first, {12, 0x42, 12, {1}})), DONE);
    EXPECT_EQ(outcome(send(second, {12, 0x42, 12, {1}})), ALREADY_SET);
    EXPECT_EQ(topology(second)[2] & 1, 1);  // can trunk
    EXPECT_EQ(topology(second)[3], 1);
    EXPECT_EQ(links(first), 0);
    ASSERT_EQ(KDL_ResetAdapter(first->board, KDL_RESET_PORT), 0);
    EXPECT_EQ(links(first), 0x3);
    EXPECT_EQ(links(second), 0xC);
    EXPECT_EQ(outcome(send(port(0xE300), {12, 0x42, 12, {1}})), UNSUPPORTED);
}

TEST_F(Config, ErrorRegistersAreClearedAfterTheRead)
{
    const Request read{11, 0x3F, 88, {0, 0}}, clear{11, 0x3F, 88, {0, 1}};
    const sim::Port& port = this->port(0xF500);
    const auto registers = [&](const Request& request) {
        const Bytes payload = send(port, request).payload;
        return Bytes(payload.begin() + 72, payload.begin() + 144);
    };
    const Bytes before = registers(read);
    EXPECT_EQ(std::count(before.begin(), before.end(), 0), 8 * 1 - 1 + 16 * 3);
    EXPECT_EQ(registers(clear), before);
    EXPECT_EQ(registers(read), Bytes(72));
    EXPECT_EQ(outcome(send(this->port(0xE300), read)), UNSUPPORTED);
}
