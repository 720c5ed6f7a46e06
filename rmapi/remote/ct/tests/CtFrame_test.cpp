// run: simhost --scenario none --net ct-frame=10.31.0.1
// run: threads
#include <gmock/gmock.h>

#include <set>

#include "simulation/testing/CtTest.h"

static constexpr char NETWORK[] = "ct-frame=10.31.0.2";
static constexpr uint16_t READ_DRIVER_TYPE = 0x180;

class CtFrame : public CtTest {
protected:
    sim::TestAgent agent{NETWORK};
};

TEST(CtPreparation, GivesEachTypeItsPreamble)
{
    const struct {
        uint8_t type;
        const char* words;
    } rows[] = {
        {CT_GS3, "02000000 0a102000 00004000"},         {CT_PLAIN, "03000000 01013c00 00004000"},
        {CT_GS3_FDMI, "03000000 fa102000 00004000"},    {CT_NAME_SERVER, "01000000 fc020000 00004000"},
        {CT_GS4, "03000000 0a102400 00004000"},         {CT_FABRIC_OBJECT, "03000000 fa080000 00004000"},
        {CT_TRACE_ROUTE, "03000000 fa010000 00004000"}, {0, "00000000 00000000 00000000"},
    };
    for (const auto& row : rows) {
        CT_Req* request;
        CT_Rsp* answer;
        ASSERT_EQ(CT_Prep(&request, &answer, 109, 112, row.type), 0u);
        const auto* words = reinterpret_cast<uint32_t*>(request);
        std::string preamble;
        for (int i = 0; i < 3; ++i)
            for (int shift = 24; shift >= 0; shift -= 8)
                preamble += char(words[i] >> shift);
        EXPECT_EQ(formatHex(preamble), formatHex(parseHex(row.words))) << int(row.type);
        EXPECT_EQ(CT_Cleanup(request, answer), 0u);
    }
}

TEST_F(CtFrame, TravelsInTheLayoutThatHostsAgreedOn)
{
    gTransactionId = 0x01020304;
    CtExchange exchange(READ_DRIVER_TYPE, 133, 112);
    exchange.address(agent.host(), PORT, 0xA1B2C3D4);
    exchange.payload(24).text("end", 5);
    ASSERT_EQ(exchange.issue(agent.host(), PORT, 4), 0u);

    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 1u);
    EXPECT_EQ(formatHex(received[0]),
              formatHex(parseHex("02000000 0a102000 01804000 00000000 00000000 01020304") + std::string(80, 0) +
                        parseHex("000000c9 a1b2c3d4 100002d0f0010203 ff00255b 0a1f0002 656e6400 00000000")));
    EXPECT_EQ(gTransactionId, 0x01020305u);
    EXPECT_TRUE(exchange.isRejected()) << "nobody answers it yet";
}

TEST_F(CtFrame, IsConvertedForItsOtherCallersAndComesBackAsItWas)
{
    constexpr uint32_t SIZE = 124, ROOM = 1000;
    CT_Req* request;
    CT_Rsp* reply;
    ASSERT_EQ(CT_Prep(&request, &reply, SIZE, ROOM, CT_GS3), 0u);
    auto* words = reinterpret_cast<uint32_t*>(request);
    words[2] |= 0x1FF << 16;
    words[5] = 0x01020304;                                   // transaction
    const uint32_t payload[] = {0xC9, 4, 4, 7, 0x11223344};  // the last is the pattern, which nobody converts
    memcpy(words + 26, payload, sizeof payload);
    const std::string before(reinterpret_cast<char*>(request), SIZE);

    agent.sendOrder("refuse 1ff ff 0 22");  // a digest that is not good, once
    agent.sendOrder("times 1ff 1");
    uint32_t size = ROOM;
    ASSERT_EQ(IssueMgmtCmd(agent.host(), PORT, request, SIZE, reply, &size, 4), 0u);
    EXPECT_EQ(formatHex(before), formatHex(std::string(reinterpret_cast<char*>(request), SIZE)));
    EXPECT_EQ(size, 124u);
    const auto* answer = reinterpret_cast<uint32_t*>(reply);
    EXPECT_EQ(answer[2], 0x80024000);
    EXPECT_EQ(answer[3], 0u) << "left by the first reply";
    EXPECT_EQ(answer[5], 0x01020304u);
    EXPECT_EQ(answer[30], ~0x11223344u);
    CT_Cleanup(request, reply);

    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 2u);
    EXPECT_EQ(formatHex(received[0].substr(104)),
              "000000c9"
              "00000004"
              "00000004"
              "00000007"
              "44332211");
    EXPECT_EQ(received[0], received[1]);
}

TEST_F(CtFrame, TakesNoMoreOfAReplyThanThereIsRoom)
{
    constexpr uint32_t SIZE = 268, ROOM = CT_GS4_HEADER_SIZE, LENGTH = 300;
    CT_Req* request;
    CT_Rsp* reply;
    ASSERT_EQ(CT_Prep(&request, &reply, SIZE, ROOM, CT_GS4), 0u);
    reinterpret_cast<uint32_t*>(request)[2] |= 0x441 << 16;
    agent.sendOrder("answer 441 " + formatHex(parseHex("03000000 0a102400 80024000") + std::string(LENGTH - 12, 'x')));
    uint32_t size = ROOM;
    captureLog(TRACE_CT_WHOLE,
               [&] { EXPECT_EQ(IssueMgmtCmd(agent.host(), PORT, request, SIZE, reply, &size, 4), 0u); });
    EXPECT_EQ(size, LENGTH);
    CT_Cleanup(request, reply);
}

// The reply to a plain request, written out.
static std::string reply(const std::string& code, const std::string& reason, const std::string& payload)
{
    return "answer 180 " +
           formatHex(parseHex("02000000 0a102000" + code + "4000" + reason) + std::string(88, 0) + parseHex(payload));
}

TEST_F(CtFrame, TellsWhyTheAgentRefused)
{
    const struct {
        const char* what;
        std::string answer;
        RM_STATUS byExplanation, byVendorByte, byStatusWord;
    } rows[] = {
        {"accept", reply("8002", "00000000", "00000000"), 0, 0, 0},
        {"unknown command", reply("8001", "00010000", "00000000"), 2, 1, 2},
        {"explanation", reply("8001", "0009e700", "00000000"), 231, 1, 1},
        {"vendor byte", reply("8001", "00ff0005", "00000000 00000000"), 1, 5, 1},
        {"status word", reply("8001", "00ff0000", "00000000 00000000 00000105"), 1, 1, 0x105},
        {"no status at all", reply("8001", "00ff0000", "00000000 00000000 00000000"), 1, 1, 1},
        {"no reply to speak of", "answer 180 8002", 1, 1, 1},
    };
    for (const auto& row : rows) {
        agent.sendOrder(row.answer);
        CtExchange exchange(READ_DRIVER_TYPE, 128, 128);
        ASSERT_EQ(exchange.issue(agent.host(), PORT, 4), 0u);
        EXPECT_EQ(exchange.refusal(exchange.explanation()), row.byExplanation) << row.what;
        EXPECT_EQ(exchange.vendorRefusal(), row.byVendorByte) << row.what;
        EXPECT_EQ(exchange.extendedRefusal(), row.byStatusWord) << row.what;
    }
}

TEST_F(CtFrame, HandsOutOnlyWhatArrivedAndOnlyWhatFits)
{
    const struct {
        const char* what;
        uint32_t replyRoom;
        std::string payload;
        uint32_t room;
        RM_STATUS status;
        uint32_t size;
    } rows[] = {
        {"fits exactly", 118, "00000000 0102030405060708090a", 10, 0, 10},
        {"no data", 118, "00000000", 10, 188, 10},
        {"shorter than the preamble", 118, "", 10, 188, 10},
        {"longer than the buffer", 118, "00000000 0102030405060708090a", 9, 191, 10},
        {"longer than the reply's room", 117, "00000000 0102030405060708090a", 10, 188, 10},
    };
    for (const auto& row : rows) {
        agent.sendOrder(reply("8002", "00000000", row.payload));
        CtExchange exchange(READ_DRIVER_TYPE, 128, row.replyRoom);
        ASSERT_EQ(exchange.issue(agent.host(), PORT, 4), 0u);
        std::string buffer(10, '-');
        uint32_t size = row.room;
        EXPECT_EQ(exchange.copyData(CT_GS3_REPLY_DATA, buffer.data(), &size), row.status) << row.what;
        EXPECT_EQ(size, row.size) << row.what;
        EXPECT_EQ(buffer, row.status ? std::string(10, '-') : parseHex("0102030405060708090a")) << row.what;
    }
    EXPECT_EQ(CtExchange::getReplyCapacity(9200), 9216u);
    EXPECT_EQ(CtExchange::getReplyCapacity(UINT32_MAX), 9216u);
    EXPECT_EQ(CtExchange::getReplyCapacity(100), 208u);
}

TEST_F(CtFrame, BringsTheListOfALargeHost)
{
    constexpr uint16_t LIST_PORTS = 0x182, QUERY_PORT = 0x151;
    agent.sendOrder("ports 300");
    CtExchange list(LIST_PORTS, 128, CT_REPLY_SIZE);
    ASSERT_EQ(list.issue(agent.host(), {}, 4), 0u);
    EXPECT_TRUE(list.isAccepted());
    ByteReader reply = list.reply(CT_GS3_REPLY_DATA);
    EXPECT_EQ(reply.u32be(), 300u);
    reply.skip(4 + 299 * sizeof(HBA_NAME));
    const HBA_NAME last = reply.raw<HBA_NAME>();
    EXPECT_TRUE(reply.ok());
    EXPECT_EQ(reply.remaining(), 0u);

    CtExchange query(QUERY_PORT, 128, CT_REPLY_SIZE);
    query.address(agent.host(), last);
    ASSERT_EQ(query.issue(agent.host(), last, 4), 0u);
    EXPECT_TRUE(query.isAccepted());
}

TEST_F(CtFrame, SendsNoFieldThatIsCut)
{
    CtExchange exchange(READ_DRIVER_TYPE, 128, 128);
    exchange.payload(20).raw(PORT);
    EXPECT_EQ(exchange.issue(agent.host(), PORT, 4), 4u);
    EXPECT_TRUE(agent.receivedRequests().empty());
}

static RM_STATUS ask(HBA_NAME host, HBA_NAME port = {})
{
    return CtExchange(READ_DRIVER_TYPE, 128, 128).issue(host, port, 4);
}

TEST_F(CtFrame, ReachesAnAgentThatWasStartedAnew)
{
    EXPECT_EQ(ask(agent.host()), 0u);
    agent.restart();
    EXPECT_EQ(ask(agent.host()), 0u);
    EXPECT_EQ(agent.receivedRequests().size(), 1u);
}

TEST_F(CtFrame, TellsWhyThereIsNoReply)
{
    agent.sendOrder("cut 100");
    EXPECT_EQ(ask(agent.plainHost()), 1u);
    EXPECT_EQ(agent.receivedRequests().size(), 2u) << "once more on a new connection";
    EXPECT_EQ(ask(agent.host(4000)), 304u);
    EXPECT_EQ(ask({{0xFF, 0xAE, 0, 0, 9, 9, 9, 9}}), 301u);

    gTransactionId = 7;
    EXPECT_EQ(ask({}), 2u);
    EXPECT_EQ(ask({{0xFE}}), 2u);
    EXPECT_EQ(gTransactionId, 9u);
}

TEST_F(CtFrame, LeavesALineInTheLogWhenItFailsAtTheAgent)
{
    agent.sendOrder("refuse 180 ff 0 19");
    EXPECT_THAT(captureLog(0, [&] { EXPECT_EQ(ask(agent.host(), PORT), 306u); }),
                testing::HasSubstr("SendMgmtCommand - Host=10.31.0.2, adapter 10:00:02:d0:f0:01:02:03, OpCode 0x180, "
                                   "Status=306 - ERROR: Request to non-managment host"));
    agent.sendOrder("normal");
    EXPECT_EQ(captureLog(0, [&] { EXPECT_EQ(ask(agent.host()), 0u); }), "");
    EXPECT_EQ(captureLog(0, [&] { EXPECT_EQ(ask(agent.host(4000)), 304u); }), "")
        << "hosts that are away would fill it";
}

TEST_F(CtFrame, IsSentFromManyThreads)
{
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([this] {
            for (int round = 0; round < 10; ++round)
                EXPECT_EQ(ask(agent.host()), 0u);
        });
    for (std::thread& thread : threads)
        thread.join();
    std::set<std::string> transactions;
    for (const std::string& request : agent.receivedRequests())
        transactions.insert(request.substr(20, 4));
    EXPECT_EQ(transactions.size(), 80u);
}
