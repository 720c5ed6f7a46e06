// run: simhost --scenario none --net ct-request=10.39.0.1
#include "rmapi/remote/ct/Request.h"

#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/CtTest.h"

namespace {

// A record that has a gap of two bytes between its members.
struct Pair {
    uint16_t number;
    uint32_t word;
};

}  // namespace

TRAVELS(Pair, FIELD(number), FIELD(word))

namespace {

constexpr uint16_t OPCODE = 0x7F0;  // a command that agents do not have, so the tests define the replies
constexpr RequestStyle STYLE = {.rule = rule::acceptStatusOr<rule::vendorReject>};
constexpr RequestRow ROW = {STYLE, OPCODE};

class RequestRows : public CtTest {
protected:
    Request request(const RequestRow& row = ROW) const { return Request(row, agent.host(), PORT); }

    sim::TestAgent agent{"ct-request=10.39.0.2"};
};

}  // namespace

TEST_F(RequestRows, WriteFieldsAtTheirOffsets)
{
    const Pair pair{0x0102, 0x03040506}, *none = nullptr;
    agent.sendOrder(formatAcceptOrder("7f0", ""));
    EXPECT_EQ(
        request({.style = STYLE, .opcode = OPCODE, .size = 160, .replyCapacity = 108, .nameOffsets = {4, NO_OFFSET}})
            .word(12, 0x0A0B0C0D)
            .wordLe(16, 0x0A0B0C0D)
            .text(20, "abcdef", 4)
            .optionalRecord(24, 48, &pair, convertByFields)
            .optionalRecord(32, 49, none, convertByFields)
            .words(40, &pair.word, 1)
            .byte(55, 7)
            .send(),
        RM_STATUS_OK);
    EXPECT_EQ(
        formatHex(agent.receivedRequests().at(0).substr(104)),
        formatHex(parseHex("000000c9 100002d0f0010203 0a0b0c0d 0d0c0b0a 61626300 0102000003040506 0000000000000000"
                           "03040506 00000000 01000000 00000007")));
}

TEST_F(RequestRows, ReturnTheFirstFailureAndSendNothing)
{
    // Several checks fail. The check of the host comes first.
    constexpr HBA_NAME HOST_WITHOUT_AGENT = {};
    constexpr RequestRow ONLY_FOR_AGENTS = {{.otherHostStatus = RM_STATUS_ERROR_ILLEGAL_MAC}, OPCODE};
    EXPECT_EQ(Request(ONLY_FOR_AGENTS, HOST_WITHOUT_AGENT, PORT).require(false, RM_STATUS_ERROR_PARAM_VALUE).send(),
              RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(request(ONLY_FOR_AGENTS)
                  .require(false, RM_STATUS_ERROR_PARAM_VALUE)
                  .require(false, RM_STATUS_ERROR_NULL_BUFFER)
                  .send(),
              RM_STATUS_ERROR_PARAM_VALUE);

    // A field that does not fit, and null pointers.
    const Pair* none = nullptr;
    EXPECT_EQ(request().word(21, 1).send(), RM_STATUS_ERROR_INVALID_ARG) << "the field ends outside the request";
    EXPECT_EQ(request().record(4, none, copyUnchanged).send(), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(request().read(4, const_cast<Pair*>(none), copyUnchanged), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_TRUE(agent.receivedRequests().empty());

    // The status if no reply arrives can be defined by the row. Otherwise, it says why there is no reply.
    agent.stop();
    EXPECT_EQ(request({{.noReplyStatus = RM_STATUS_ERROR}, OPCODE}).send(), RM_STATUS_ERROR);
    EXPECT_GT(request().send(), 300u) << "a status from RM_STATUS_ERROR_HOST_UNREACHABLE on";
}

TEST_F(RequestRows, FindTheStatusByTheirRule)
{
    // Five replies of an agent that rejects the request: reason, explanation and vendor byte. The last reply also has
    // the status word 0x1F4 at byte 112. The reason 1 means that the agent does not support the command, and ff is
    // CT_REASON_VENDOR.
    const char* const replies[] = {"1 0 0", "1 8 9", "5 8 9", "ff 0 0", "ff 8 9 112 1f4"};
    constexpr RM_STATUS ERROR = RM_STATUS_ERROR, UNSUPPORTED = RM_STATUS_ERROR_NOT_SUPPORTED;
    constexpr RM_STATUS EXPLANATION = 8, VENDOR_BYTE = 9, STATUS_WORD = 0x1F4;
    // For each rule, the status that it must find in each reply. No rule may return RM_STATUS_OK.
    const struct {
        ReplyRule rule;
        RM_STATUS statuses[std::size(replies)];
    } rows[] = {
        {rule::okOrError, {ERROR, ERROR, ERROR, ERROR, ERROR}},
        {rule::explanation, {ERROR, EXPLANATION, EXPLANATION, ERROR, EXPLANATION}},
        {rule::explanationOrUnknown, {UNSUPPORTED, UNSUPPORTED, EXPLANATION, ERROR, EXPLANATION}},
        {rule::vendorByte, {ERROR, VENDOR_BYTE, VENDOR_BYTE, ERROR, VENDOR_BYTE}},
        {rule::vendorByteOrUnknown, {UNSUPPORTED, VENDOR_BYTE, VENDOR_BYTE, ERROR, VENDOR_BYTE}},
        {rule::vendorReject, {ERROR, ERROR, ERROR, ERROR, VENDOR_BYTE}},
        {rule::statusWord, {ERROR, ERROR, ERROR, ERROR, STATUS_WORD}},
        {rule::statusWordOrUnknown, {UNSUPPORTED, UNSUPPORTED, ERROR, ERROR, STATUS_WORD}},
        {rule::statusWordOrReboot, {UNSUPPORTED, UNSUPPORTED, ERROR, ERROR, STATUS_WORD}},
        {rule::gs4StatusWord, {UNSUPPORTED, UNSUPPORTED, UNSUPPORTED, UNSUPPORTED, UNSUPPORTED}},
    };
    for (size_t i = 0; i < std::size(replies); ++i) {
        agent.sendOrder(std::string("refuse 7f0 ") + replies[i]);
        for (const auto& row : rows)
            EXPECT_EQ(request({{row.rule}, OPCODE}).send(), row.statuses[i]) << &row - rows << ": " << replies[i];
    }

    // The agent accepts the request, and its reply says that the remote host must be restarted.
    agent.sendOrder("answer 7f0 " + formatHex(parseHex("03000000 0a102400 80024000 00ff0018")));
    EXPECT_EQ(request({{rule::statusWordOrReboot}, OPCODE}).send(), RM_STATUS_ERROR_REBOOT_REQUIRED);
    EXPECT_EQ(request({{rule::gs4StatusWord}, OPCODE}).send(), RM_STATUS_OK);
    EXPECT_EQ(request().send(), ADAPTER_REBOOT_NEEDED);
}

TEST_F(RequestRows, ReadAReplyInStepsUpToItsEnd)
{
    // The payload contains a status, a second status and a record. The last read goes beyond the end of the reply.
    agent.sendOrder(formatAcceptOrder("7f0", "00000000 00000040 0102ffff03040506"));
    Request steps = request();
    Pair pair{};
    EXPECT_EQ(steps.sendAndCheckLength(120, 120), RM_STATUS_OK);
    EXPECT_EQ(steps.readStatus(0), RM_STATUS_OK);
    EXPECT_EQ(steps.read(8, &pair, convertByFields), RM_STATUS_OK);
    EXPECT_EQ(steps.read(9, &pair, convertByFields), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(pair.number, 0x0102);
    EXPECT_EQ(pair.word, 0x03040506u);
    EXPECT_EQ(agent.receivedRequests().size(), 1u) << "the request must be sent only once";

    EXPECT_EQ(request().readStatus(4), RM_STATUS_ERROR_HBA_BUSY);
    EXPECT_EQ(request().sendAndCheckLength(121), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(request(ROW.withReplyCapacity(119)).read(8, &pair, convertByWords), RM_STATUS_ERROR_BAD_DATA)
        << "the reply buffer is too small for the whole record";
}

TEST_F(RequestRows, ReadAListOnlyIfItIsCompleteAndFits)
{
    // The payload contains the number of entries in its second word, and the entries from its fourth word on. A reply
    // with the status "more data" contains the number of entries in its third word.
    constexpr char ACCEPTED[] = "00", MORE_DATA[] = "07";
    constexpr RM_STATUS OK = RM_STATUS_OK, TOO_SMALL = RM_STATUS_ERROR_MORE_DATA, BAD_DATA = RM_STATUS_ERROR_BAD_DATA;
    constexpr uint32_t UNCHANGED = 0xEE;
    const struct {
        const char* scenario;
        const char* vendorByte;
        const char* payload;
        uint32_t capacity;
        RM_STATUS status;
        uint32_t count, firstEntry;
    } rows[] = {
        {"fits", ACCEPTED, "00000000 00000002 00000000 00000005 00000006", 2, OK, 2, 5},
        {"empty", ACCEPTED, "00000000 00000000", 2, OK, 0, UNCHANGED},
        {"too long", ACCEPTED, "00000000 00000003 00000000 00000005 00000006 00000007", 2, TOO_SMALL, 3, UNCHANGED},
        {"incomplete entry", ACCEPTED, "00000000 00000002 00000000 00000005 000000", 2, BAD_DATA, 2, UNCHANGED},
        {"size of all entries is 0 in 32 bits", ACCEPTED, "00000000 40000000 00000000 00000005", UINT32_MAX, BAD_DATA,
         UINT32_MAX, UNCHANGED},
        {"incomplete count", ACCEPTED, "00000000 0000", 2, BAD_DATA, 2, UNCHANGED},
        {"more data", MORE_DATA, "00000000 00000000 00000009", 2, TOO_SMALL, 9, UNCHANGED},
        {"more data without a number", MORE_DATA, "00000000 00000000", 2, BAD_DATA, 2, UNCHANGED},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        std::string order = formatAcceptOrder("7f0", row.payload);
        constexpr size_t VENDOR_BYTE_POSITION = 15;
        agent.sendOrder(order.replace(strlen("answer 7f0 ") + 2 * VENDOR_BYTE_POSITION, 2, row.vendorByte));
        uint32_t entries[2] = {UNCHANGED, UNCHANGED}, count = row.capacity;
        EXPECT_EQ(request().readList({.count = 4, .entries = 12, .neededCount = 8}, entries, &count, convertByWords),
                  row.status);
        EXPECT_EQ(count, row.count);
        EXPECT_EQ(entries[0], row.firstEntry);
    }
}

// Tests the sweep of AgentSweep.h, which other tests use.
TEST_F(RequestRows, FailInTurnInASweep)
{
    // The operation sends nine requests, and stops at the first failure. With this sampleAbove, the sweep does not let
    // each of the nine requests fail, but only the first, the middle and the last one.
    constexpr uint16_t LIST_PORTS = 0x182;
    sim::AgentCalls refused(agent);
    int sent = 0;
    std::vector<int> failedAt;
    sim::testWithEachCallFailing({
        .prepare = [] {},
        .operation =
            [&] {
                for (sent = 0; sent < 9; ++sent)
                    if (const RM_STATUS failed = request({STYLE, LIST_PORTS}).send())
                        return failed;
                return RM_STATUS(RM_STATUS_OK);
            },
        .check =
            [&](const sim::Outcome& outcome) { failedAt.push_back(outcome.status == RM_STATUS_ERROR ? sent : -1); },
        .sources = {&refused},
        .sampleAbove = 3,
    });
    EXPECT_EQ(failedAt, (std::vector{0, 4, 8}));
}
