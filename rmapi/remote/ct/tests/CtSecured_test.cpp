// Tests requests that contain the login of the user, and a key that the agent has sent.
//
// CTest runs this file on a simulated host: --scenario none --net ct-secured=10.32.0.1
// ./test.sh tsan also runs this file, to find data races.
#include <gmock/gmock.h>

#include <thread>

#include "RmHost.h"
#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "rmapi/remote/ct/tests/AgentMessages.h"
#include "simulation/testing/TestAccounts.h"

static constexpr char NETWORK[] = "ct-secured=10.32.0.2";
static constexpr char SECURE_HOST[] =
    "useradd -M -G vtmadmin admin && echo admin:s3cret | chpasswd\n"
    "useradd -M -G vtmuser guest && echo guest:s3cret | chpasswd\n"
    "echo SecureManagement:enabled >>" MAIN_SETTINGS_FILE;

// Vendor bytes by which an agent refuses a request because of its login or its sender
static constexpr uint8_t MANAGEMENT_HOST_ONLY = 0x19, IS_MANAGEMENT_HOST = 0x20, ON_VIRTUAL_MACHINE = 0x21,
                         WRONG_DIGEST = 0x22, NO_ADMINISTRATOR = 0x23;

// In the header of each message, this field follows the opcode. It contains the maximum size of a message, here in
// hexadecimal digits.
static constexpr char MAXIMUM_SIZE_DIGITS[] = "4000";

// The sizes of the parts of a message, in bytes
static constexpr size_t HEADER_SIZE = 104, LOGIN_HEADER_SIZE = 240;  // headers without and with a login
static constexpr size_t ECHO_PAYLOAD_SIZE = 20, ECHO_PATTERN_OFFSET = 16;
static constexpr uint32_t ECHO_PATTERN = 0x01020304;

class SecuredRequest : public CtTest {
protected:
    void SetUp() override
    {
        addAccount("admin", "-G vtmadmin", "s3cret");
        addAccount("guest", "-G vtmuser", "s3cret");
        replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled");
        ASSERT_EQ(SM_Init(), RM_STATUS_OK);
        login("admin");
    }

    static void login(const char* user)
    {
        uint32_t group;
        EXPECT_EQ(SM_AuthenticateUser(user, "s3cret", &group), RM_STATUS_OK);
    }

    // Sends an echo request, which needs a login. Checks that the agent sends back the pattern with all bits inverted.
    RM_STATUS sendEcho() const
    {
        CtExchange exchange(parseOpcode(opcodes::ECHO), HEADER_SIZE + ECHO_PAYLOAD_SIZE, CT_REPLY_SIZE);
        exchange.getPayloadWriterAt(ECHO_PATTERN_OFFSET).u32be(ECHO_PATTERN);
        if (RM_STATUS status = exchange.send(agent.host(), PORT))
            return status;
        EXPECT_EQ(exchange.readReplyFrom(HEADER_SIZE + ECHO_PATTERN_OFFSET).u32be(), ~ECHO_PATTERN);
        return RM_STATUS_OK;
    }

    std::vector<std::string> listReceivedOpcodes() const
    {
        std::vector<std::string> opcodes;
        for (const std::string& request : agent.receivedRequests())
            opcodes.push_back(readOpcode(request));
        return opcodes;
    }

    // The beginning of each header: all fields up to the transaction id.
    static constexpr size_t HEADER_START_SIZE = 24;
    // Returns the expected beginning of a long header, which has fields for a login. The result is in hexadecimal.
    static std::string formatLoginHeaderStart(const std::string& opcode, uint32_t transactionId)
    {
        const std::string revisionAndType = "03000000 0a102400", reserved = "00000000 00000000";
        const std::string start =
            revisionAndType + "0" + opcode + MAXIMUM_SIZE_DIGITS + reserved + formatWord(transactionId);
        return removeBlanks(start);
    }

    sim::TestAgent agent{NETWORK, SECURE_HOST};
};

TEST_F(SecuredRequest, RequestsAKeyBeforeTheCommand)
{
    // The fixture has enabled secure management, and has logged in an administrator. So the library sends two requests
    // for one command. Their transaction ids begin with this number.
    constexpr uint32_t TRANSACTION_ID = 50;
    gTransactionId = TRANSACTION_ID;
    EXPECT_EQ(sendEcho(), RM_STATUS_OK);
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 2u);
    const std::string &keyRequest = received[0], &echoRequest = received[1];

    // The request for the key: its header has space for a login, but contains none. Its payload contains the port.
    const std::string noLogin = formatZeros(LOGIN_HEADER_SIZE - HEADER_START_SIZE);
    EXPECT_EQ(formatHex(keyRequest), formatLoginHeaderStart(opcodes::CREATE_KEY, TRANSACTION_ID) + noLogin +
                                         PAYLOAD_MARK + formatWord(0) + formatHex(PORT) + formatZeros(12));

    // The echo request: it has a longer header than without a login, but the same payload.
    ASSERT_EQ(echoRequest.size(), LOGIN_HEADER_SIZE + ECHO_PAYLOAD_SIZE);
    EXPECT_EQ(formatHex(echoRequest.substr(0, HEADER_START_SIZE)),
              formatLoginHeaderStart(opcodes::ECHO, TRANSACTION_ID + 1));
    EXPECT_EQ(formatHex(echoRequest.substr(LOGIN_HEADER_SIZE)),
              PAYLOAD_MARK + formatZeros(12) + formatWord(ECHO_PATTERN));
    constexpr size_t HAS_LOGIN_POSITION = 220;
    EXPECT_EQ(formatHex(echoRequest.substr(HAS_LOGIN_POSITION, 4)), formatWord(1))
        << "the header must say that it contains a login";
}

TEST_F(SecuredRequest, IsRejectedIfAnAttackerSendsItAgain)
{
    // The test agent records the bytes of each request that it receives.
    EXPECT_EQ(sendEcho(), RM_STATUS_OK);
    const std::string recordedRequest = agent.receivedRequests().back();

    // Send the recorded bytes again, as an attacker would do.
    uint32_t handle;
    RM_IP_INFO peer = agent.address();
    peer.port = agent::TRANSPORT_PORT;
    constexpr uint16_t ANY_LOCAL_PORT = 0;
    constexpr int NEW_CONNECTION = 0;
    ASSERT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, ANY_LOCAL_PORT, NEW_CONNECTION, peer), OOB_OK);
    std::string reply(200, 0);
    uint32_t size = uint32_t(reply.size());
    constexpr uint32_t TIMEOUT_SECONDS = 10;
    constexpr const HBA_NAME* UNUSED = nullptr;
    EXPECT_EQ(OOB_SendMgmtCommand(handle, UNUSED, recordedRequest.data(), uint32_t(recordedRequest.size()),
                                  reply.data(), &size, TIMEOUT_SECONDS),
              OOB_OK);
    OOB_RizOBTcpSockCloseRemoteHost(handle);

    // The agent must refuse the request, because each key is valid only once.
    // These bytes of the header say whether and why the agent has refused the request.
    constexpr size_t RESPONSE_POSITION = 8, RESPONSE_SIZE = 8;
    const std::string reject = std::string("8001") + MAXIMUM_SIZE_DIGITS, wrongDigest = "00ff0022";
    EXPECT_EQ(formatHex(reply.substr(RESPONSE_POSITION, RESPONSE_SIZE)), reject + wrongDigest);
}

TEST_F(SecuredRequest, IsSentThreeTimesIfTheAgentRejectsTheDigest)
{
    // The agent rejects the digest each time. Each attempt needs a new key.
    agent.refuse(opcodes::ECHO, WRONG_DIGEST);
    EXPECT_EQ(sendEcho(), RM_STATUS_ERROR_REPLAY_DIGEST);
    EXPECT_THAT(listReceivedOpcodes(), testing::ElementsAre(opcodes::CREATE_KEY, opcodes::ECHO, opcodes::CREATE_KEY,
                                                            opcodes::ECHO, opcodes::CREATE_KEY, opcodes::ECHO));

    // The agent rejects the digest twice. The third attempt must succeed.
    agent.replyNormally();
    agent.refuse(opcodes::ECHO, WRONG_DIGEST);
    agent.sendOrder(formatLimitOrder(opcodes::ECHO, 2));
    EXPECT_EQ(sendEcho(), RM_STATUS_OK);
}

// The agent accepts only the last key that this host has requested. If threads replaced each other's keys, some of
// their requests would be rejected, and sent again with a new key.
TEST_F(SecuredRequest, NeedsOneAttemptIfSeveralThreadsSend)
{
    // Several threads send echo requests at the same time. Each of these requests needs its own key.
    constexpr size_t THREADS = 4, ROUNDS = 3;
    std::vector<std::jthread> threads;
    for (size_t i = 0; i < THREADS; ++i)
        threads.emplace_back([this] {
            for (size_t round = 0; round < ROUNDS; ++round)
                EXPECT_EQ(sendEcho(), RM_STATUS_OK);
        });
    threads.clear();  // waits for the threads

    constexpr size_t REQUESTS_PER_ATTEMPT = 2;  // the request for the key, and the echo request
    EXPECT_EQ(agent.receivedRequests().size(), REQUESTS_PER_ATTEMPT * THREADS * ROUNDS)
        << "no thread may replace the key that another thread has requested";
}

TEST_F(SecuredRequest, HasTheSameLengthInTheSecondAttempt)
{
    // refuse() makes the agent reject the digest of the login, and sendOrder() limits this to one request. So the
    // command below is sent twice.
    agent.refuse(opcodes::SET_ADAPTER_ATTRIBUTE, WRONG_DIGEST);
    agent.sendOrder(formatLimitOrder(opcodes::SET_ADAPTER_ATTRIBUTE, 1));

    // Commands of the type CT_GS4 always have the long header with space for a login. So the login must not make the
    // request longer.
    constexpr size_t VALUE_OFFSET = 32, REQUEST_SIZE = LOGIN_HEADER_SIZE + VALUE_OFFSET + sizeof(uint32_t);
    constexpr uint32_t REPLY_CAPACITY = 248;
    CtExchange exchange(parseOpcode(opcodes::SET_ADAPTER_ATTRIBUTE), REQUEST_SIZE, REPLY_CAPACITY, CT_GS4);
    exchange.writePortAndHost(agent.host(), PORT);
    exchange.getPayloadWriterAt(VALUE_OFFSET).u32be(0x01020304);
    ASSERT_EQ(exchange.send(agent.host(), PORT), RM_STATUS_OK);
    EXPECT_EQ(exchange.getStatusFromStatusWord(), RM_STATUS_ERROR_INVALID_ARG)
        << "the agent must accept the login, and reject the unknown attribute";

    // The command was sent twice, each time after a request for a key. Both times, it must have the same size and
    // content, except for the login.
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 4u);
    const std::string &firstAttempt = received[1], &secondAttempt = received[3];
    EXPECT_EQ(firstAttempt.size(), REQUEST_SIZE);
    EXPECT_EQ(formatHex(firstAttempt.substr(LOGIN_HEADER_SIZE)), formatHex(secondAttempt.substr(LOGIN_HEADER_SIZE)));
    EXPECT_EQ(formatHex(secondAttempt.substr(0, HEADER_START_SIZE)),
              formatHex(firstAttempt.substr(0, HEADER_START_SIZE)));
    EXPECT_EQ(formatHex(secondAttempt.substr(LOGIN_HEADER_SIZE + VALUE_OFFSET)), "01020304");
}

TEST_F(SecuredRequest, IsSentOnlyForAdministrators)
{
    // The account "guest" belongs to a group whose members are not administrators.
    login("guest");
    EXPECT_EQ(sendEcho(), RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS);
    login("admin");
    EXPECT_EQ(sendEcho(), RM_STATUS_OK);
}

TEST_F(SecuredRequest, ReportsThatThisHostMayNotManageTheAgent)
{
    // The agent refuses the request. The vendor byte says why, and each vendor byte has its own status.
    const struct {
        uint8_t vendorByte;
        RM_STATUS status;
    } rows[] = {
        {MANAGEMENT_HOST_ONLY, RM_STATUS_ERROR_MANAGEMENT_HOST_ONLY},
        {IS_MANAGEMENT_HOST, RM_STATUS_ERROR_REMOTE_NOT_ALLOWED},
        {ON_VIRTUAL_MACHINE, RM_STATUS_ERROR_ON_VIRTUAL_MACHINE},
        {WRONG_DIGEST, RM_STATUS_ERROR_REPLAY_DIGEST},
        {NO_ADMINISTRATOR, RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS},
    };
    for (const auto& row : rows) {
        agent.refuse(opcodes::ECHO, row.vendorByte);
        EXPECT_EQ(sendEcho(), row.status) << "vendor byte 0x" << std::hex << int(row.vendorByte);
    }
}

TEST_F(SecuredRequest, LeavesNoConnectionOpenIfItFails)
{
    // Before a request with a login, the library requests a key from the agent. In each row below, the agent does not
    // send this key. So the echo request fails.
    constexpr uint8_t LOGIN_NOT_SUPPORTED = 0x8F;                            // the status in the reply of the first row
    const std::string acceptWithoutKey = "03000000 00000000 80024000 0000";  // the first 14 bytes of an accepting reply
    const struct {
        const char* scenario;
        std::string order;
        RM_STATUS status;
    } rows[] = {
        {"the agent refuses the request with a status",
         formatRefuseOrder(opcodes::CREATE_KEY, {.vendorByte = LOGIN_NOT_SUPPORTED}), LOGIN_NOT_SUPPORTED},
        {"the agent does not support the request",
         formatRefuseOrder(opcodes::CREATE_KEY, {.reason = REASON_UNKNOWN_COMMAND}), RM_STATUS_ERROR_NO_REQUEST_KEY},
        {"the agent refuses the request without a status", formatRefuseOrder(opcodes::CREATE_KEY, {}),
         RM_STATUS_ERROR_NO_REQUEST_KEY},
        {"the agent accepts the request, but its reply ends before the key",
         std::string("reply ") + opcodes::CREATE_KEY + " " + removeBlanks(acceptWithoutKey),
         RM_STATUS_ERROR_NO_REQUEST_KEY},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.scenario);
        agent.sendOrder(row.order);
        // Make many attempts. If a failed request did not release its connection, the client would open more and more
        // connections.
        for (int i = 0; i < 250; ++i)
            ASSERT_EQ(sendEcho(), row.status);
    }
    EXPECT_LE(countOpenSockets(), 1) << "one connection to the agent may stay open for the next request";

    // When the agent replies normally again, requests succeed.
    agent.replyNormally();
    EXPECT_EQ(sendEcho(), RM_STATUS_OK);
}

TEST_F(SecuredRequest, IsLoggedWithoutItsLogin)
{
    // Send a request while the log contains all bytes of the requests, except for the login.
    const std::string log = captureLog(TRACE_CT_WHOLE, [this] { EXPECT_EQ(sendEcho(), RM_STATUS_OK); });
    const std::string request = agent.receivedRequests().back();
    EXPECT_THAT(log, testing::HasSubstr("IssueMgmtCmd: CT Request"));
    EXPECT_THAT(log, testing::HasSubstr(formatWord(ECHO_PATTERN))) << "the payload must be in the log";

    // The digest, the user and the password must not be in the log, which consists of 32-bit words in hexadecimal.
    auto expectNotLogged = [&](size_t position, size_t size) {
        for (size_t i = position; i < position + size; i += sizeof(uint32_t))
            EXPECT_THAT(log, testing::Not(testing::HasSubstr(formatHex(request.substr(i, sizeof(uint32_t))))))
                << "the word at byte " << i << " of the request";
    };
    expectNotLogged(offsetof(CtGs4Header, digest), sizeof CtGs4Header::digest);
    expectNotLogged(offsetof(CtGs4Header, user), sizeof CtGs4Header::user + sizeof CtGs4Header::password);
}

TEST_F(SecuredRequest, IsLoggedWithoutPasswordsInItsPayload)
{
    // Commands whose requests and replies can contain passwords.
    const std::pair<const char*, const char*> commands[] = {
        {"1f1", "set the DH-CHAP settings"},
        {"1f2", "delete the DH-CHAP settings"},
        {opcodes::DHCHAP_SECRETS, "read the DH-CHAP secrets"},
        {"1f5", "set the DH-CHAP secrets"},
        {opcodes::INITIATOR, "read the iSCSI initiator"},
        {"308", "read the properties of an iSCSI portal"},
        {"30b", "read the login of an iSCSI target"},
        {"315", "set the properties of an iSCSI portal"},
        {"317", "set the login of an iSCSI target"},
        {"31f", "add an iSCSI portal"},
        {"320", "add an iSCSI target"},
        {"329", "log in to an iSCSI target"},
        {"32b", "set the iSCSI initiator"},
    };
    // The first 16 bytes of three reply headers, as they appear in the log. The last header announces a GS4 header of
    // 240 bytes, but the reply has only the short header of 104 bytes. So the passwords begin earlier than announced.
    const std::string accept = "02000000 0a102000 80024000 00000000";
    const std::string reject = "02000000 0a102000 80014000 00ff0005";
    const std::string acceptWithWrongHeader = "03000000 0a102400 80024000 00000000";

    // Each request contains passwords that consist of the letter S, and the agent sends the same passwords back.
    // Neither of the two messages may be logged with its passwords.
    const std::string passwords(1800, 'S'), passwordsInLog = formatHex("SSSS");
    const std::string restOfHeader(HEADER_SIZE - 16, 0);
    for (const auto& [opcode, command] : commands)
        for (const std::string& reply : {accept, reject, acceptWithWrongHeader}) {
            SCOPED_TRACE(command + (", with the reply " + reply));
            agent.sendOrder(std::string("reply ") + opcode + " " +
                            formatHex(parseHex(reply) + restOfHeader + passwords));
            constexpr uint32_t ALL_TRACE_FLAGS = ~0u;
            const std::string log = captureLog(ALL_TRACE_FLAGS, [&] {
                constexpr uint32_t REQUEST_SIZE = 2000;  // sufficient for the header and the passwords
                constexpr uint32_t AFTER_MARK = 4;       // offset after the word with which each payload begins
                CtExchange exchange(parseOpcode(opcode), REQUEST_SIZE, CT_REPLY_SIZE);
                exchange.getPayloadWriterAt(AFTER_MARK).bytes(passwords.data(), passwords.size());
                EXPECT_EQ(exchange.send(agent.host(), PORT), RM_STATUS_OK) << "a reply must arrive, even a refusal";
            });
            // The log contains words of 32 bits. This word of the header consists of the opcode and the maximum size of
            // a message.
            const std::string opcodeWord = std::string("0") + opcode + MAXIMUM_SIZE_DIGITS;
            EXPECT_THAT(log, testing::HasSubstr(" " + opcodeWord + " ")) << "the header of the request";
            EXPECT_THAT(log, testing::HasSubstr(reply)) << "the header of the reply";
            EXPECT_THAT(log, testing::Not(testing::HasSubstr(passwordsInLog))) << "a part of the passwords";
        }
}
