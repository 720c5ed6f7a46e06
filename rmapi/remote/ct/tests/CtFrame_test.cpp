// run: simhost --scenario none --net ct-frame=10.31.0.1
// run: threads
#include <gmock/gmock.h>

#include <set>

#include "simulation/testing/CtTest.h"

static constexpr char NETWORK[] = "ct-frame=10.31.0.2";
static constexpr uint16_t READ_DRIVER_TYPE = 0x180;
static constexpr uint16_t CLOSED_PORT = 4000;  // a TCP port on which no agent listens

class CtFrame : public CtTest {
protected:
    sim::TestAgent agent{NETWORK};
};

TEST(CtPreparation, WritesThePreambleOfEachRequestType)
{
    // The last row is an unknown type, which has no preamble.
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
        CT_Rsp* reply;
        ASSERT_EQ(CT_Prep(&request, &reply, 109, 112, row.type), RM_STATUS_OK);
        const auto* words = reinterpret_cast<uint32_t*>(request);
        std::string preamble;
        for (int i = 0; i < 3; ++i)
            for (int shift = 24; shift >= 0; shift -= 8)
                preamble += char(words[i] >> shift);
        EXPECT_EQ(formatHex(preamble), formatHex(parseHex(row.words))) << int(row.type);
        EXPECT_EQ(CT_Cleanup(request, reply), RM_STATUS_OK);
    }
}

TEST_F(CtFrame, IsSentInTheFormatThatAgentsExpect)
{
    gTransactionId = 0x01020304;
    CtExchange exchange(READ_DRIVER_TYPE, 133, 112);
    exchange.address(agent.host(), PORT, 0xA1B2C3D4);
    exchange.payload(24).text("end", 5);
    ASSERT_EQ(exchange.issue(agent.host(), PORT, 4), RM_STATUS_OK);

    // The header contains the transaction id. The payload contains the parameter, the port, the host and the text.
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 1u);
    EXPECT_EQ(formatHex(received[0]),
              formatHex(parseHex("02000000 0a102000 01804000 00000000 00000000 01020304") + std::string(80, 0) +
                        parseHex("000000c9 a1b2c3d4 100002d0f0010203 ff00255b 0a1f0002 656e6400 00000000")));
    EXPECT_EQ(gTransactionId, 0x01020305u);
    EXPECT_TRUE(exchange.isRejected()) << "the test agent does not accept this request";
}

TEST_F(CtFrame, IsConvertedByIssueMgmtCmdAndThenRestored)
{
    // The command 0x1FF is an echo: the agent inverts all bits of the last payload word and sends it back. This word is
    // in network order; the header and the other words are in host order.
    constexpr uint32_t SIZE = 124, REPLY_CAPACITY = 1000;
    constexpr uint32_t TRANSACTION_ID = 0x01020304, ECHO_PATTERN = 0x11223344;
    CT_Req* request;
    CT_Rsp* reply;
    ASSERT_EQ(CT_Prep(&request, &reply, SIZE, REPLY_CAPACITY, CT_GS3), RM_STATUS_OK);
    auto* words = reinterpret_cast<uint32_t*>(request);
    words[2] |= 0x1FF << 16;
    words[5] = TRANSACTION_ID;
    const uint32_t payload[] = {0xC9, 4, 4, 7, ECHO_PATTERN};
    memcpy(words + 26, payload, sizeof payload);
    const std::string before(reinterpret_cast<char*>(request), SIZE);

    // The agent rejects the digest of the first attempt.
    agent.sendOrder("refuse 1ff ff 0 22");
    agent.sendOrder("times 1ff 1");
    uint32_t size = REPLY_CAPACITY;
    ASSERT_EQ(IssueMgmtCmd(agent.host(), PORT, request, SIZE, reply, &size, 4), RM_STATUS_OK);

    // The request is unchanged, and the reply is in host order.
    EXPECT_EQ(formatHex(before), formatHex(std::string(reinterpret_cast<char*>(request), SIZE)));
    EXPECT_EQ(size, 124u);
    const auto* replyWords = reinterpret_cast<uint32_t*>(reply);
    EXPECT_EQ(replyWords[2], 0x80024000) << "the agent accepted the request";
    EXPECT_EQ(replyWords[3], 0u) << "nothing of the first reply must remain";
    EXPECT_EQ(replyWords[5], TRANSACTION_ID);
    EXPECT_EQ(replyWords[30], ~ECHO_PATTERN);
    CT_Cleanup(request, reply);

    // The agent received the same request twice, in network order.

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

TEST_F(CtFrame, ReportsTheWholeLengthOfAReplyThatIsTooLong)
{
    constexpr uint32_t SIZE = 268, REPLY_CAPACITY = CT_GS4_HEADER_SIZE, LENGTH = 300;
    CT_Req* request;
    CT_Rsp* reply;
    ASSERT_EQ(CT_Prep(&request, &reply, SIZE, REPLY_CAPACITY, CT_GS4), RM_STATUS_OK);
    reinterpret_cast<uint32_t*>(request)[2] |= 0x441 << 16;
    agent.sendOrder("answer 441 " + formatHex(parseHex("03000000 0a102400 80024000") + std::string(LENGTH - 12, 'x')));
    uint32_t size = REPLY_CAPACITY;
    // With this trace flag, the whole reply is also written to the log. The address sanitizer checks both.
    captureLog(TRACE_CT_WHOLE,
               [&] { EXPECT_EQ(IssueMgmtCmd(agent.host(), PORT, request, SIZE, reply, &size, 4), RM_STATUS_OK); });
    EXPECT_EQ(size, LENGTH);
    CT_Cleanup(request, reply);
}

// Returns the order that makes the agent send this reply to READ_DRIVER_TYPE. The arguments are hexadecimal digits:
// `code` is 8002 if the agent accepts the request, and 8001 if it rejects the request. `reason` contains the reason,
// the explanation and the vendor byte.
static std::string formatReplyOrder(const std::string& code, const std::string& reason, const std::string& payload)
{
    return "answer 180 " +
           formatHex(parseHex("02000000 0a102000" + code + "4000" + reason) + std::string(88, 0) + parseHex(payload));
}

TEST_F(CtFrame, ReportsWhyTheAgentRejectedTheRequest)
{
    // Agents report the status in one of three places: the explanation, the vendor byte, or a word of the payload.
    constexpr RM_STATUS OK = RM_STATUS_OK, ERROR = RM_STATUS_ERROR, NOT_SUPPORTED = RM_STATUS_ERROR_NOT_SUPPORTED;
    const struct {
        const char* scenario;
        std::string order;
        RM_STATUS byExplanation, byVendorByte, byStatusWord;
    } rows[] = {
        {"accepted", formatReplyOrder("8002", "00000000", "00000000"), OK, OK, OK},
        {"unknown command", formatReplyOrder("8001", "00010000", "00000000"), NOT_SUPPORTED, ERROR, NOT_SUPPORTED},
        {"explanation", formatReplyOrder("8001", "0009e700", "00000000"), RM_STATUS_ERROR_HBA_OVERHEAT, ERROR, ERROR},
        {"vendor byte", formatReplyOrder("8001", "00ff0005", "00000000 00000000"), ERROR, 5, ERROR},
        {"status word", formatReplyOrder("8001", "00ff0000", "00000000 00000000 00000105"), ERROR, ERROR, 0x105},
        {"no status", formatReplyOrder("8001", "00ff0000", "00000000 00000000 00000000"), ERROR, ERROR, ERROR},
        {"a reply of two bytes", "answer 180 8002", ERROR, ERROR, ERROR},
    };
    for (const auto& row : rows) {
        agent.sendOrder(row.order);
        CtExchange exchange(READ_DRIVER_TYPE, 128, 128);
        ASSERT_EQ(exchange.issue(agent.host(), PORT, 4), RM_STATUS_OK);
        EXPECT_EQ(exchange.refusal(exchange.explanation()), row.byExplanation) << row.scenario;
        EXPECT_EQ(exchange.checkVendorByte(), row.byVendorByte) << row.scenario;
        EXPECT_EQ(exchange.extendedRefusal(), row.byStatusWord) << row.scenario;
    }
}

TEST_F(CtFrame, CopiesOnlyDataThatArrivedAndThatFit)
{
    constexpr uint32_t EXACT_CAPACITY = CT_GS3_REPLY_DATA + 10;
    const std::string tenBytes = "00000000 0102030405060708090a";  // the first word of the payload is not data
    const struct {
        const char* scenario;
        uint32_t replyCapacity;
        std::string payload;
        uint32_t bufferSize;
        RM_STATUS status;
        uint32_t size;
    } rows[] = {
        {"fits exactly", EXACT_CAPACITY, tenBytes, 10, RM_STATUS_OK, 10},
        {"no data", EXACT_CAPACITY, "00000000", 10, RM_STATUS_ERROR_BAD_DATA, 10},
        {"no payload", EXACT_CAPACITY, "", 10, RM_STATUS_ERROR_BAD_DATA, 10},
        {"longer than the caller's buffer", EXACT_CAPACITY, tenBytes, 9, RM_STATUS_ERROR_BUFFER_TOO_SMALL, 10},
        {"longer than the reply buffer", EXACT_CAPACITY - 1, tenBytes, 10, RM_STATUS_ERROR_BAD_DATA, 10},
    };
    for (const auto& row : rows) {
        agent.sendOrder(formatReplyOrder("8002", "00000000", row.payload));
        CtExchange exchange(READ_DRIVER_TYPE, 128, row.replyCapacity);
        ASSERT_EQ(exchange.issue(agent.host(), PORT, 4), RM_STATUS_OK);
        const std::string unchanged(10, '-');
        std::string buffer = unchanged;
        uint32_t size = row.bufferSize;
        EXPECT_EQ(exchange.copyData(CT_GS3_REPLY_DATA, buffer.data(), &size), row.status) << row.scenario;
        EXPECT_EQ(size, row.size) << row.scenario;
        EXPECT_EQ(buffer, row.status == RM_STATUS_OK ? parseHex("0102030405060708090a") : unchanged) << row.scenario;
    }

    // The reply buffer has space for the header and the data, but not more than CT_REPLY_SIZE.
    EXPECT_EQ(CtExchange::getReplyCapacity(9200), 9216u);
    EXPECT_EQ(CtExchange::getReplyCapacity(UINT32_MAX), 9216u);
    EXPECT_EQ(CtExchange::getReplyCapacity(100), 208u);
}

TEST_F(CtFrame, ReadsTheListOfAHostWithManyPorts)
{
    constexpr uint16_t LIST_PORTS = 0x182, QUERY_PORT = 0x151;
    agent.sendOrder("ports 300");
    CtExchange list(LIST_PORTS, 128, CT_REPLY_SIZE);
    ASSERT_EQ(list.issue(agent.host(), {}, 4), RM_STATUS_OK);
    EXPECT_TRUE(list.isAccepted());
    ByteReader reply = list.reply(CT_GS3_REPLY_DATA);
    EXPECT_EQ(reply.u32be(), 300u);
    reply.skip(4 + 299 * sizeof(HBA_NAME));
    const HBA_NAME last = reply.raw<HBA_NAME>();
    EXPECT_TRUE(reply.ok());
    EXPECT_EQ(reply.remaining(), 0u);

    // The last name in the list is that of a port.
    CtExchange query(QUERY_PORT, 128, CT_REPLY_SIZE);
    query.address(agent.host(), last);
    ASSERT_EQ(query.issue(agent.host(), last, 4), RM_STATUS_OK);
    EXPECT_TRUE(query.isAccepted());
}

TEST_F(CtFrame, IsNotSentIfAFieldDoesNotFit)
{
    CtExchange exchange(READ_DRIVER_TYPE, 128, 128);
    exchange.payload(20).raw(PORT);
    EXPECT_EQ(exchange.issue(agent.host(), PORT, 4), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_TRUE(agent.receivedRequests().empty());
}

static RM_STATUS sendRequest(HBA_NAME host, HBA_NAME port = {})
{
    return CtExchange(READ_DRIVER_TYPE, 128, 128).issue(host, port, 4);
}

TEST_F(CtFrame, IsSentAgainIfTheAgentWasRestarted)
{
    EXPECT_EQ(sendRequest(agent.host()), RM_STATUS_OK);
    agent.restart();
    EXPECT_EQ(sendRequest(agent.host()), RM_STATUS_OK);
    EXPECT_EQ(agent.receivedRequests().size(), 1u);
}

TEST_F(CtFrame, ReportsWhyThereIsNoReply)
{
    // The agent closes the connection after a part of its reply.
    agent.sendOrder("cut 100");
    EXPECT_EQ(sendRequest(agent.plainHost()), RM_STATUS_ERROR);
    EXPECT_EQ(agent.receivedRequests().size(), 2u) << "the request must be repeated on a new connection";

    // Nobody listens on the port, or the host is not in the address table.
    EXPECT_EQ(sendRequest(agent.host(CLOSED_PORT)), RM_STATUS_ERROR_SERVICE_NOT_RESPONDING);
    EXPECT_EQ(sendRequest({{HOST_OUT_OF_BAND, HOST_IN_TABLE, 0, 0, 9, 9, 9, 9}}), RM_STATUS_ERROR_HOST_UNREACHABLE);

    // Hosts that have no agent. These requests get a transaction id, too.
    gTransactionId = 7;
    EXPECT_EQ(sendRequest({}), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(sendRequest({{HOST_CIM}}), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(gTransactionId, 9u);
}

TEST_F(CtFrame, IsLoggedIfTheAgentRejectsIt)
{
    // The vendor byte 0x19 means that the agent accepts requests only from the management host.
    agent.sendOrder("refuse 180 ff 0 19");
    EXPECT_THAT(
        captureLog(0, [&] { EXPECT_EQ(sendRequest(agent.host(), PORT), RM_STATUS_ERROR_MANAGEMENT_HOST_ONLY); }),
        testing::HasSubstr("SendMgmtCommand - Host=10.31.0.2, adapter 10:00:02:d0:f0:01:02:03, OpCode 0x180, "
                           "Status=306 - ERROR: Request to non-managment host"));
    agent.sendOrder("normal");
    EXPECT_EQ(captureLog(0, [&] { EXPECT_EQ(sendRequest(agent.host()), RM_STATUS_OK); }), "");
    EXPECT_EQ(
        captureLog(0, [&] { EXPECT_EQ(sendRequest(agent.host(CLOSED_PORT)), RM_STATUS_ERROR_SERVICE_NOT_RESPONDING); }),
        "")
        << "hosts without an agent must not fill the log";
}

TEST_F(CtFrame, HasItsOwnTransactionIdIfManyThreadsSend)
{
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([this] {
            for (int round = 0; round < 10; ++round)
                EXPECT_EQ(sendRequest(agent.host()), RM_STATUS_OK);
        });
    for (std::thread& thread : threads)
        thread.join();
    std::set<std::string> transactions;
    for (const std::string& request : agent.receivedRequests())
        transactions.insert(request.substr(20, 4));
    EXPECT_EQ(transactions.size(), 80u) << "each of the 80 requests must have a different id";
}
