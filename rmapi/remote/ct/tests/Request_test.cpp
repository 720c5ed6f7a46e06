// run: simhost --scenario none --net ct-request=10.39.0.1
#include "rmapi/remote/ct/Request.h"

#include "simulation/testing/AgentSweep.h"
#include "simulation/testing/CtTest.h"

namespace {

struct Pair {
    uint16_t number;
    uint32_t word;
};

}  // namespace

TRAVELS(Pair, FIELD(number), FIELD(word))

namespace {

constexpr RequestStyle STYLE = {.rule = rule::acceptStatusOr<rule::vendorReject>};
constexpr RequestRow ROW = {STYLE, 0x7F0};

class RequestRows : public CtTest {
protected:
    Request request(const RequestRow& row = ROW) const { return Request(row, agent.host(), PORT); }

    sim::TestAgent agent{"ct-request=10.39.0.2"};
};

}  // namespace

TEST_F(RequestRows, FieldsStandWhereTheyAreNamed)
{
    const Pair pair{0x0102, 0x03040506}, *none = nullptr;
    agent.sendOrder(formatAcceptOrder("7f0", ""));
    EXPECT_EQ(request({STYLE, 0x7F0, 160, 108, {4, NO_OFFSET}})
                  .word(12, 0x0A0B0C0D)
                  .wordLe(16, 0x0A0B0C0D)
                  .text(20, "abcdef", 4)
                  .optionalRecord(24, 48, &pair, convertByFields)
                  .optionalRecord(32, 49, none, convertByFields)
                  .words(40, &pair.word, 1)
                  .byte(55, 7)
                  .send(),
              0u);
    EXPECT_EQ(
        formatHex(agent.receivedRequests().at(0).substr(104)),
        formatHex(parseHex("000000c9 100002d0f0010203 0a0b0c0d 0d0c0b0a 61626300 0102000003040506 0000000000000000"
                           "03040506 00000000 01000000 00000007")));
}

TEST_F(RequestRows, TheFirstFailureStandsAndNothingIsSent)
{
    const Pair* none = nullptr;
    constexpr RequestRow OUT_OF_BAND = {{.otherHostStatus = 106}, 0x7F0};
    EXPECT_EQ(Request(OUT_OF_BAND, {}, PORT).require(false, 21).send(), 106u);
    EXPECT_EQ(request(OUT_OF_BAND).require(false, 21).require(false, 186).send(), 21u);
    EXPECT_EQ(request().word(21, 1).send(), 4u) << "it ends outside the request";
    EXPECT_EQ(request().record(4, none, copyUnchanged).send(), 4u);
    EXPECT_EQ(request().read(4, const_cast<Pair*>(none), copyUnchanged), 4u);
    EXPECT_TRUE(agent.receivedRequests().empty());

    agent.stop();
    EXPECT_EQ(request({{.noReplyStatus = 1}, 0x7F0}).send(), 1u);
    EXPECT_GT(request().send(), 300u);
}

TEST_F(RequestRows, RulesTellWhyAndNeverSuccess)
{
    const char* const replies[] = {"1 0 0", "1 8 9", "5 8 9", "ff 0 0", "ff 8 9 112 1f4"};
    const struct {
        ReplyRule rule;
        RM_STATUS statuses[std::size(replies)];
    } rows[] = {
        {rule::okOrError, {1, 1, 1, 1, 1}},
        {rule::explanation, {1, 8, 8, 1, 8}},
        {rule::explanationOrUnknown, {2, 2, 8, 1, 8}},
        {rule::vendorByte, {1, 9, 9, 1, 9}},
        {rule::vendorByteOrUnknown, {2, 9, 9, 1, 9}},
        {rule::vendorReject, {1, 1, 1, 1, 9}},
        {rule::statusWord, {1, 1, 1, 1, 500}},
        {rule::statusWordOrUnknown, {2, 2, 1, 1, 500}},
        {rule::statusWordOrReboot, {2, 2, 1, 1, 500}},
        {rule::gs4StatusWord, {2, 2, 2, 2, 2}},
    };
    for (size_t i = 0; i < std::size(replies); ++i) {
        agent.sendOrder(std::string("refuse 7f0 ") + replies[i]);
        for (const auto& row : rows)
            EXPECT_EQ(request({{row.rule}, 0x7F0}).send(), row.statuses[i]) << &row - rows << ": " << replies[i];
    }

    agent.sendOrder("answer 7f0 " + formatHex(parseHex("03000000 0a102400 80024000 00ff0018")));
    EXPECT_EQ(request({{rule::statusWordOrReboot}, 0x7F0}).send(), 247u);
    EXPECT_EQ(request({{rule::gs4StatusWord}, 0x7F0}).send(), 0u);
    EXPECT_EQ(request().send(), 0x18u);
}

TEST_F(RequestRows, AReplyIsReadInStepsAndOnlyAsFarAsItGoes)
{
    agent.sendOrder(formatAcceptOrder("7f0", "00000000 00000040 0102ffff03040506"));
    Request steps = request();
    Pair pair{};
    EXPECT_EQ(steps.sendAndCheckLength(120, 120), 0u);
    EXPECT_EQ(steps.readStatus(0), 0u);
    EXPECT_EQ(steps.read(8, &pair, convertByFields), 0u);
    EXPECT_EQ(steps.read(9, &pair, convertByFields), 188u);
    EXPECT_EQ(pair.number, 0x0102);
    EXPECT_EQ(pair.word, 0x03040506u);
    EXPECT_EQ(agent.receivedRequests().size(), 1u);

    EXPECT_EQ(request().readStatus(4), 64u);
    EXPECT_EQ(request().sendAndCheckLength(121), 188u);
    EXPECT_EQ(request(ROW.withReplyCapacity(119)).read(8, &pair, convertByWords), 188u) << "the room cuts it";
}

TEST_F(RequestRows, AListNeverCountsMoreThanItHolds)
{
    constexpr uint32_t OLD = 0xEE;
    const struct {
        const char* vendorByte;
        const char* payload;
        uint32_t room;
        RM_STATUS status;
        uint32_t count, first;
    } rows[] = {
        {"00", "00000000 00000002 00000000 00000005 00000006", 2, 0, 2, 5},
        {"00", "00000000 00000000", 2, 0, 0, OLD},
        {"00", "00000000 00000003 00000000 00000005 00000006 00000007", 2, 7, 3, OLD},
        {"00", "00000000 00000002 00000000 00000005 000000", 2, 188, 2, OLD},
        {"00", "00000000 40000000 00000000 00000005", UINT32_MAX, 188, UINT32_MAX, OLD},
        {"00", "00000000 0000", 2, 188, 2, OLD},
        {"07", "00000000 00000000 00000009", 2, 7, 9, OLD},
        {"07", "00000000 00000000", 2, 188, 2, OLD},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.payload);
        std::string order = formatAcceptOrder("7f0", row.payload);
        agent.sendOrder(order.replace(strlen("answer 7f0 ") + 2 * 15, 2, row.vendorByte));
        uint32_t entries[2] = {OLD, OLD}, count = row.room;
        EXPECT_EQ(request().readList({.count = 4, .entries = 12, .neededCount = 8}, entries, &count, convertByWords),
                  row.status);
        EXPECT_EQ(count, row.count);
        EXPECT_EQ(entries[0], row.first);
    }
}

TEST_F(RequestRows, TheSweepRefusesEachRequestInTurn)
{
    constexpr uint16_t LIST_OF_PORTS = 0x182;
    sim::AgentCalls refused(agent);
    int sent = 0;
    std::vector<int> failedAt;
    sim::testWithEachCallFailing({
        .prepare = [] {},
        .operation =
            [&] {
                for (sent = 0; sent < 9; ++sent)
                    if (const RM_STATUS failed = request({STYLE, LIST_OF_PORTS}).send())
                        return failed;
                return RM_STATUS(0);
            },
        .check = [&](const sim::Outcome& outcome) { failedAt.push_back(outcome.status == 1 ? sent : -1); },
        .sources = {&refused},
        .sampleAbove = 3,
    });
    EXPECT_EQ(failedAt, (std::vector{0, 4, 8}));
}
