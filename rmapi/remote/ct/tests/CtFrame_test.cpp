// CTest runs this file on a simulated host: --scenario none --net ct-frame=10.31.0.1
// ./test.sh tsan also runs this file, to find data races.
#include <gmock/gmock.h>

#include <set>

#include "rmapi/remote/ct/tests/AgentMessages.h"

static constexpr char NETWORK[] = "ct-frame=10.31.0.2";
static constexpr uint16_t READ_DRIVER_TYPE = 0x180;                  // the command that most tests send
static constexpr uint32_t REQUEST_SIZE = 128, REPLY_CAPACITY = 128;  // for the command READ_DRIVER_TYPE
static constexpr uint16_t CLOSED_PORT = 4000;                        // a TCP port on which no agent listens
static constexpr uint32_t TIMEOUT_SECONDS = 4;

// Sizes and positions in bytes, in the messages on the network
static constexpr uint32_t HEADER_SIZE = 104, TRANSACTION_ID_POSITION = 20;

class CtRequest : public CtTest {
protected:
    sim::TestAgent agent{NETWORK};
};

TEST(CtPreparation, WritesThePreambleOfEachRequestType)
{
    constexpr uint8_t UNKNOWN_TYPE = 0;
    constexpr uint32_t ANY_REQUEST_SIZE = 109, ANY_REPLY_SIZE = 112;
    // The preamble contains the revision of the protocol, the type and the subtype of the service with options, the
    // opcode (0 in this test), and 4000, the maximum size of a message.
    const struct {
        uint8_t type;
        const char* preamble;
    } rows[] = {
        {CT_GS3, "02000000 0a102000 00004000"},         {CT_PLAIN, "03000000 01013c00 00004000"},
        {CT_GS3_FDMI, "03000000 fa102000 00004000"},    {CT_NAME_SERVER, "01000000 fc020000 00004000"},
        {CT_GS4, "03000000 0a102400 00004000"},         {CT_FABRIC_OBJECT, "03000000 fa080000 00004000"},
        {CT_TRACE_ROUTE, "03000000 fa010000 00004000"}, {UNKNOWN_TYPE, "00000000 00000000 00000000"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "request type " << int(row.type));
        CT_Req* request;
        CT_Rsp* reply;
        ASSERT_EQ(CT_Prep(&request, &reply, ANY_REQUEST_SIZE, ANY_REPLY_SIZE, row.type), RM_STATUS_OK);
        const auto* words = reinterpret_cast<uint32_t*>(request);
        EXPECT_EQ(formatWord(words[0]) + " " + formatWord(words[1]) + " " + formatWord(words[2]), row.preamble);
        EXPECT_EQ(CT_Cleanup(request, reply), RM_STATUS_OK);
    }
}

TEST_F(CtRequest, IsSentInTheFormatThatAgentsExpect)
{
    // Send a request whose payload contains a parameter, the port, the host and a text.
    constexpr uint32_t TRANSACTION_ID = 0x01020304, PARAMETER = 0xA1B2C3D4;
    constexpr uint32_t TEXT_OFFSET = 24, TEXT_WIDTH = 5;
    gTransactionId = TRANSACTION_ID;
    CtExchange exchange(READ_DRIVER_TYPE, HEADER_SIZE + TEXT_OFFSET + TEXT_WIDTH, REPLY_CAPACITY);
    exchange.writePortAndHost(agent.host(), PORT, PARAMETER);
    exchange.getPayloadWriterAt(TEXT_OFFSET).text("end", TEXT_WIDTH);
    ASSERT_EQ(exchange.send(agent.host(), PORT), RM_STATUS_OK);

    // The header begins with the type of the request (2 words), the opcode (0x0180), the maximum size of a message
    // (0x4000), 2 unused words and the transaction id.
    const std::string headerStart = "02000000 0a102000 01804000 00000000 00000000" + formatWord(TRANSACTION_ID);
    const std::string header = removeBlanks(headerStart) + formatZeros(80);
    // The payload contains the parameter, the port, the host and the text. It is sent in whole words.
    const std::string host = "ff00255b0a1f0002";  // out of band, TCP port 23333, address 10.31.0.2
    const std::string payload =
        PAYLOAD_MARK + formatWord(PARAMETER) + formatHex(PORT) + host + formatTextField("end", 8);
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 1u);
    EXPECT_EQ(formatHex(received[0]), header + payload);

    EXPECT_EQ(gTransactionId, TRANSACTION_ID + 1) << "the next request must have another id";
    EXPECT_TRUE(exchange.isRejected()) << "the test agent does not accept this request";
}

TEST_F(CtRequest, IsSentInNetworkOrderButUnchangedForTheCaller)
{
    // Prepare an echo request: the agent inverts all bits of the last payload word, and sends this word back.
    // IssueMgmtCmd() converts only the first four payload words (see getSwapCounts()).
    constexpr uint32_t PAYLOAD_WORDS = 5, SIZE = HEADER_SIZE + PAYLOAD_WORDS * sizeof(uint32_t);
    constexpr uint32_t TRANSACTION_ID = 0x01020304, ECHO_PATTERN = 0x11223344;
    constexpr size_t COMMAND_WORD = 2, REASON_WORD = 3, ID_WORD = 5, PAYLOAD = HEADER_SIZE / sizeof(uint32_t);
    constexpr size_t PATTERN_WORD = PAYLOAD + PAYLOAD_WORDS - 1;
    CT_Req* request;
    CT_Rsp* reply;
    ASSERT_EQ(CT_Prep(&request, &reply, SIZE, REPLY_CAPACITY, CT_GS3), RM_STATUS_OK);
    auto* words = reinterpret_cast<uint32_t*>(request);
    words[COMMAND_WORD] |= parseOpcode(opcodes::ECHO) << 16;
    words[ID_WORD] = TRANSACTION_ID;
    const uint32_t payload[PAYLOAD_WORDS] = {
        0xC9,  // all payloads begin with this word
        4,     // length of the pattern
        4,     // length to compare
        7,     // sequence number
        ECHO_PATTERN,
    };
    memcpy(words + PAYLOAD, payload, sizeof payload);
    const std::string before(reinterpret_cast<char*>(request), SIZE);

    // Send the request. The agent rejects the digest of the first attempt, so the library sends the request again.
    constexpr uint8_t WRONG_DIGEST = 0x22;
    agent.refuse(opcodes::ECHO, WRONG_DIGEST);
    agent.sendOrder(formatLimitOrder(opcodes::ECHO, 1));
    uint32_t size = REPLY_CAPACITY;
    ASSERT_EQ(IssueMgmtCmd(agent.host(), PORT, request, SIZE, reply, &size, TIMEOUT_SECONDS), RM_STATUS_OK);

    // The request is unchanged, and the reply is in host order.
    EXPECT_EQ(formatHex(before), formatHex(std::string(reinterpret_cast<char*>(request), SIZE)));
    EXPECT_EQ(size, SIZE);
    const auto* replyWords = reinterpret_cast<uint32_t*>(reply);
    constexpr uint32_t ACCEPTED = uint32_t{CT_ACCEPT} << 16 | CT_MAXIMUM_SIZE;  // two fields of 16 bits
    EXPECT_EQ(replyWords[COMMAND_WORD], ACCEPTED) << "the agent must have accepted the request";
    EXPECT_EQ(replyWords[REASON_WORD], 0u) << "nothing of the first reply must remain";
    EXPECT_EQ(replyWords[ID_WORD], TRANSACTION_ID);
    EXPECT_EQ(replyWords[PATTERN_WORD], ~ECHO_PATTERN);
    CT_Cleanup(request, reply);

    // The agent has received the same request twice. Its payload is in network order, except for the pattern, which is
    // sent as it was in the little-endian memory of this host.
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 2u);
    EXPECT_EQ(formatHex(received[0].substr(HEADER_SIZE)),
              formatWord(0xC9) + formatWord(4) + formatWord(4) + formatWord(7) + "44332211");
    EXPECT_EQ(received[0], received[1]);
}

TEST_F(CtRequest, ReportsTheWholeLengthOfAReplyThatIsTooLong)
{
    // Prepare a request whose reply buffer has space only for the header. CREATE_KEY always uses the long GS4 header.
    constexpr uint32_t SIZE = 268, ONLY_HEADER = CT_GS4_HEADER_SIZE, REPLY_LENGTH = 300;
    constexpr size_t COMMAND_WORD = 2;
    CT_Req* request;
    CT_Rsp* reply;
    ASSERT_EQ(CT_Prep(&request, &reply, SIZE, ONLY_HEADER, CT_GS4), RM_STATUS_OK);
    reinterpret_cast<uint32_t*>(request)[COMMAND_WORD] |= parseOpcode(opcodes::CREATE_KEY) << 16;

    // The reply is longer than its buffer. It begins with the revision of the protocol, the type of the service, and
    // CT_ACCEPT (8002) with the maximum size of a message (4000).
    const std::string accept = parseHex("03000000 0a102400 80024000");
    agent.sendOrder(std::string("reply ") + opcodes::CREATE_KEY + " " +
                    formatHex(accept + std::string(REPLY_LENGTH - accept.size(), 'x')));
    uint32_t size = ONLY_HEADER;
    // With this trace flag, the reply is also written to the log. The address sanitizer reports each access past the
    // end of the reply buffer.
    captureLog(TRACE_CT_WHOLE, [&] {
        EXPECT_EQ(IssueMgmtCmd(agent.host(), PORT, request, SIZE, reply, &size, TIMEOUT_SECONDS), RM_STATUS_OK);
    });
    EXPECT_EQ(size, REPLY_LENGTH);
    CT_Cleanup(request, reply);
}

TEST_F(CtRequest, ReportsWhyTheAgentRejectedTheRequest)
{
    // Agents report the status in the explanation, the vendor byte, or the third word of the payload. Each row contains
    // the results of the three functions that read these places.
    constexpr RM_STATUS OK = RM_STATUS_OK, ERROR = RM_STATUS_ERROR, NOT_SUPPORTED = RM_STATUS_ERROR_NOT_SUPPORTED;
    constexpr RM_STATUS OVERHEAT = RM_STATUS_ERROR_HBA_OVERHEAT, ANY_STATUS = 0x105;
    constexpr uint8_t ANY_VENDOR_BYTE = 5;
    const std::string oneWord = formatZeros(4), twoWords = formatZeros(8);
    const struct {
        const char* scenario;
        WrittenReply reply;
        RM_STATUS byExplanation, byVendorByte, byStatusWord;
    } rows[] = {
        {"accepted", {.isAccepted = true, .payload = oneWord}, OK, OK, OK},
        {"unknown command",
         {.isAccepted = false, .reason = REASON_UNKNOWN_COMMAND, .payload = oneWord},
         NOT_SUPPORTED,
         ERROR,  // for all reasons except REASON_VENDOR
         NOT_SUPPORTED},
        {"explanation",
         {.isAccepted = false, .reason = REASON_OTHER, .explanation = OVERHEAT, .payload = oneWord},
         OVERHEAT,
         ERROR,
         ERROR},
        {"vendor byte",
         {.isAccepted = false, .reason = REASON_VENDOR, .vendorByte = ANY_VENDOR_BYTE, .payload = twoWords},
         ERROR,
         ANY_VENDOR_BYTE,
         ERROR},
        {"status word",
         {.isAccepted = false, .reason = REASON_VENDOR, .payload = twoWords + formatWord(ANY_STATUS)},
         ERROR,
         ERROR,
         ANY_STATUS},
        {"no status",
         {.isAccepted = false, .reason = REASON_VENDOR, .payload = twoWords + formatWord(0)},
         ERROR,
         ERROR,
         ERROR},
    };
    // Sends a request, and checks what the three functions return for its reply.
    const auto checkNextReply = [this](RM_STATUS byExplanation, RM_STATUS byVendorByte, RM_STATUS byStatusWord) {
        CtExchange exchange(READ_DRIVER_TYPE, REQUEST_SIZE, REPLY_CAPACITY);
        ASSERT_EQ(exchange.send(agent.host(), PORT), RM_STATUS_OK);
        EXPECT_EQ(exchange.getErrorIfRejected(exchange.explanation()), byExplanation);
        EXPECT_EQ(exchange.getStatusFromVendorByte(), byVendorByte);
        EXPECT_EQ(exchange.getStatusFromStatusWord(), byStatusWord);
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        agent.sendOrder(formatReplyOrder(opcodes::DRIVER_TYPE, row.reply));
        checkNextReply(row.byExplanation, row.byVendorByte, row.byStatusWord);
    }

    // The reply has only two bytes, so it contains no status.
    constexpr char ANY_TWO_BYTES[] = " 8002";
    agent.sendOrder(std::string("reply ") + opcodes::DRIVER_TYPE + ANY_TWO_BYTES);
    checkNextReply(ERROR, ERROR, ERROR);
}

TEST_F(CtRequest, CopiesOnlyDataThatArrivedAndThatFit)
{
    // The payload of the reply consists of a word that is not copied, and of ten bytes of data. replyCapacity is the
    // buffer size for the whole reply, and bufferSize the buffer size for the data.
    constexpr uint32_t DATA_SIZE = 10, EXACT_CAPACITY = CT_GS3_REPLY_DATA + DATA_SIZE;
    const std::string skippedWord = formatWord(0), data = "0102030405060708090a";
    const struct {
        const char* scenario;
        uint32_t replyCapacity;
        std::string payload;
        uint32_t bufferSize;
        RM_STATUS status;
        uint32_t size;
    } rows[] = {
        {"fits exactly", EXACT_CAPACITY, skippedWord + data, DATA_SIZE, RM_STATUS_OK, DATA_SIZE},
        {"no data", EXACT_CAPACITY, skippedWord, DATA_SIZE, RM_STATUS_ERROR_BAD_DATA, DATA_SIZE},
        {"no payload", EXACT_CAPACITY, "", DATA_SIZE, RM_STATUS_ERROR_BAD_DATA, DATA_SIZE},
        {"longer than the caller's buffer", EXACT_CAPACITY, skippedWord + data, DATA_SIZE - 1,
         RM_STATUS_ERROR_BUFFER_TOO_SMALL, DATA_SIZE},
        {"longer than the reply buffer", EXACT_CAPACITY - 1, skippedWord + data, DATA_SIZE, RM_STATUS_ERROR_BAD_DATA,
         DATA_SIZE},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        agent.sendOrder(formatReplyOrder(opcodes::DRIVER_TYPE, {.payload = row.payload}));
        CtExchange exchange(READ_DRIVER_TYPE, REQUEST_SIZE, row.replyCapacity);
        ASSERT_EQ(exchange.send(agent.host(), PORT), RM_STATUS_OK);
        const std::string unchanged(DATA_SIZE, '-');
        std::string buffer = unchanged;
        uint32_t size = row.bufferSize;
        EXPECT_EQ(exchange.copyReplyData(CT_GS3_REPLY_DATA, buffer.data(), &size), row.status);
        EXPECT_EQ(size, row.size);
        EXPECT_EQ(buffer, row.status == RM_STATUS_OK ? parseHex(data) : unchanged);
    }

    // getReplySizeForData() adds 108 bytes: the header, and the first word of the payload, which is not copied. The
    // result is never larger than 9216, the length of the longest reply.
    EXPECT_EQ(CtExchange::getReplySizeForData(100), 208u);
    EXPECT_EQ(CtExchange::getReplySizeForData(9200), 9216u);
    EXPECT_EQ(CtExchange::getReplySizeForData(UINT32_MAX), 9216u);
}

TEST_F(CtRequest, ReadsTheListOfAHostWithManyPorts)
{
    // The reply contains the number of ports, and then their names.
    constexpr uint16_t LIST_PORTS = 0x182, QUERY_PORT = 0x151;
    constexpr uint32_t PORTS = 300;
    agent.sendOrder("ports " + std::to_string(PORTS));
    CtExchange list(LIST_PORTS, REQUEST_SIZE, CT_REPLY_SIZE);
    ASSERT_EQ(list.send(agent.host(), {}), RM_STATUS_OK);
    EXPECT_TRUE(list.isAccepted());
    ByteReader reply = list.readReplyFrom(CT_GS3_REPLY_DATA);
    EXPECT_EQ(reply.u32be(), PORTS);
    constexpr size_t GAP = 4;  // bytes between the number of ports and the first name
    reply.skip(GAP + (PORTS - 1) * sizeof(HBA_NAME));
    const HBA_NAME last = reply.raw<HBA_NAME>();
    EXPECT_TRUE(reply.ok()) << "the reply is too short for the names of all ports";
    EXPECT_EQ(reply.remaining(), 0u);

    // The last name is the name of a port: the agent accepts a query for this port.
    CtExchange query(QUERY_PORT, REQUEST_SIZE, CT_REPLY_SIZE);
    query.writePortAndHost(agent.host(), last);
    ASSERT_EQ(query.send(agent.host(), last), RM_STATUS_OK);
    EXPECT_TRUE(query.isAccepted());
}

TEST_F(CtRequest, IsNotSentIfAFieldDoesNotFit)
{
    // The payload has 24 bytes. The name has 8 bytes, and begins 4 bytes before the end of the payload.
    constexpr uint32_t PAYLOAD_SIZE = 24;
    CtExchange exchange(READ_DRIVER_TYPE, HEADER_SIZE + PAYLOAD_SIZE, REPLY_CAPACITY);
    exchange.getPayloadWriterAt(PAYLOAD_SIZE - 4).raw(PORT);
    EXPECT_EQ(exchange.send(agent.host(), PORT), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_TRUE(agent.receivedRequests().empty());
}

static RM_STATUS sendRequest(HBA_NAME host, HBA_NAME port = {})
{
    return CtExchange(READ_DRIVER_TYPE, REQUEST_SIZE, REPLY_CAPACITY).send(host, port);
}

TEST_F(CtRequest, IsSentAgainIfTheAgentWasRestarted)
{
    // The restart closes the connection of the first request. The second request notices this, and connects again.
    EXPECT_EQ(sendRequest(agent.host()), RM_STATUS_OK);
    agent.restart();
    EXPECT_EQ(sendRequest(agent.host()), RM_STATUS_OK);
    EXPECT_EQ(agent.receivedRequests().size(), 1u) << "the restarted agent must receive the request once";
}

TEST_F(CtRequest, ReportsWhyThereIsNoReply)
{
    // On the plain port, a second TCP port, the test agent can send incomplete replies. This order makes it close each
    // connection after 100 bytes of the reply.
    agent.sendOrder("cut 100");
    EXPECT_EQ(sendRequest(agent.plainHost()), RM_STATUS_ERROR);
    EXPECT_EQ(agent.receivedRequests().size(), 2u) << "the request must be repeated on a new connection";

    // No agent listens on the TCP port.
    EXPECT_EQ(sendRequest(agent.host(CLOSED_PORT)), RM_STATUS_ERROR_SERVICE_NOT_RESPONDING);

    // The host address contains an id that is not in the table of IP addresses.
    EXPECT_EQ(sendRequest({{HOST_OUT_OF_BAND, HOST_IN_TABLE, 0, 0, 9, 9, 9, 9}}), RM_STATUS_ERROR_HOST_UNREACHABLE);

    // The local host and CIM hosts have no agent, so nothing is sent. But each of these two requests uses a transaction
    // id.
    constexpr HBA_NAME LOCAL_HOST = {}, CIM_HOST = {{HOST_CIM}};
    constexpr uint32_t TRANSACTION_ID = 7;
    gTransactionId = TRANSACTION_ID;
    EXPECT_EQ(sendRequest(LOCAL_HOST), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(sendRequest(CIM_HOST), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(gTransactionId, TRANSACTION_ID + 2);
}

TEST_F(CtRequest, IsLoggedIfTheAgentRejectsIt)
{
    // The agent refuses the request, because this host is not the management host. This must be logged even without
    // trace flags, so the first argument of captureLog() is 0.
    constexpr uint8_t MANAGEMENT_HOST_ONLY = 0x19;
    agent.refuse(opcodes::DRIVER_TYPE, MANAGEMENT_HOST_ONLY);
    const std::string logOfRefusal =
        captureLog(0, [&] { EXPECT_EQ(sendRequest(agent.host(), PORT), RM_STATUS_ERROR_MANAGEMENT_HOST_ONLY); });
    EXPECT_THAT(logOfRefusal,
                testing::HasSubstr("SendMgmtCommand - Host=10.31.0.2, adapter 10:00:02:d0:f0:01:02:03, OpCode 0x180, "
                                   "Status=306 - ERROR: Request to non-managment host"));

    // Nothing is logged if the agent accepts the request.
    agent.replyNormally();
    EXPECT_EQ(captureLog(0, [&] { EXPECT_EQ(sendRequest(agent.host()), RM_STATUS_OK); }), "");

    // Nothing is logged if the host has no agent. Otherwise, such hosts would fill the log.
    const std::string logWithoutAgent =
        captureLog(0, [&] { EXPECT_EQ(sendRequest(agent.host(CLOSED_PORT)), RM_STATUS_ERROR_SERVICE_NOT_RESPONDING); });
    EXPECT_EQ(logWithoutAgent, "");
}

TEST_F(CtRequest, HasItsOwnTransactionIdIfManyThreadsSend)
{
    constexpr size_t THREADS = 8, ROUNDS = 10;
    std::vector<std::thread> threads;
    for (size_t i = 0; i < THREADS; ++i)
        threads.emplace_back([this] {
            for (size_t round = 0; round < ROUNDS; ++round)
                EXPECT_EQ(sendRequest(agent.host()), RM_STATUS_OK);
        });
    for (std::thread& thread : threads)
        thread.join();

    // A set contains each value only once. So it has fewer elements if two requests have the same id.
    std::set<std::string> transactionIds;
    for (const std::string& request : agent.receivedRequests())
        transactionIds.insert(request.substr(TRANSACTION_ID_POSITION, 4));
    EXPECT_EQ(transactionIds.size(), THREADS * ROUNDS) << "each request must have a different id";
}
