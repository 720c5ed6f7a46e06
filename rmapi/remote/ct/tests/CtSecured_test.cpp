// run: simhost --scenario none --net ct-secured=10.32.0.1
// run: threads
#include <gmock/gmock.h>

#include <thread>

#include "RmHost.h"
#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/TestAccounts.h"

static constexpr char NETWORK[] = "ct-secured=10.32.0.2";
static constexpr char SECURE_HOST[] =
    "useradd -M -G vtmadmin admin && echo admin:s3cret | chpasswd\n"
    "useradd -M -G vtmuser guest && echo guest:s3cret | chpasswd\n"
    "echo SecureManagement:enabled >>" MAIN_SETTINGS_FILE;

static constexpr uint16_t ECHO = 0x1FF;           // a command for which agents expect a login
static constexpr uint16_t GET_KEY = 0x441;        // requests the key that each request with a login needs
static constexpr size_t LOGIN_HEADER_SIZE = 240;  // size of a header that contains a login

class CtSecured : public CtTest {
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

    // Sends an echo request, and checks that the agent sends back the pattern with all bits inverted.
    RM_STATUS sendEcho() const
    {
        CtExchange exchange(ECHO, 124, CT_REPLY_SIZE);
        exchange.payload(16).u32be(0x01020304);
        if (RM_STATUS status = exchange.issue(agent.host(), PORT, 4))
            return status;
        EXPECT_EQ(exchange.reply(120).u32be(), ~0x01020304u);
        return RM_STATUS_OK;
    }

    static uint16_t readOpcode(const std::string& request)
    {
        return uint16_t(uint8_t(request[8]) << 8 | uint8_t(request[9]));
    }
    std::vector<int> listReceivedOpcodes() const
    {
        std::vector<int> opcodes;
        for (const std::string& request : agent.receivedRequests())
            opcodes.push_back(readOpcode(request));
        return opcodes;
    }

    sim::TestAgent agent{NETWORK, SECURE_HOST};
};

TEST_F(CtSecured, RequestsAKeyBeforeTheCommand)
{
    gTransactionId = 50;
    EXPECT_EQ(sendEcho(), RM_STATUS_OK);
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 2u);

    // The request for the key has no login. It has the same kind of header, and contains the port.
    const std::string &keyRequest = received[0], &command = received[1];
    EXPECT_EQ(formatHex(keyRequest),
              formatHex(parseHex("03000000 0a102400 04414000 00000000 00000000 00000032") + std::string(216, 0) +
                        parseHex("000000c9 00000000 100002d0f0010203") + std::string(12, 0)));

    // The command has a longer header than without a login, and the same payload.
    ASSERT_EQ(command.size(), 124u + 136);
    EXPECT_EQ(formatHex(command.substr(0, 24)),
              "03000000"
              "0a102400"
              "01ff4000"
              "00000000"
              "00000000"
              "00000033");
    EXPECT_EQ(formatHex(command.substr(LOGIN_HEADER_SIZE)),
              "000000c9"
              "00000000"
              "00000000"
              "00000000"
              "01020304");
    EXPECT_EQ(formatHex(command.substr(220, 4)), "00000001") << "the flag that says that the header has a login";
}

TEST_F(CtSecured, IsRejectedIfTheSameRequestIsSentAgain)
{
    EXPECT_EQ(sendEcho(), RM_STATUS_OK);
    const std::string recordedRequest = agent.receivedRequests().back();

    // Send the recorded bytes again, as an attacker would do.
    uint32_t handle;
    RM_IP_INFO peer = agent.address();
    peer.port = agent::TRANSPORT_PORT;
    ASSERT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, 0, peer), OOB_OK);
    std::string reply(200, 0);
    uint32_t size = 200;
    EXPECT_EQ(OOB_SendMgmtCommand(handle, nullptr, recordedRequest.data(), uint32_t(recordedRequest.size()),
                                  reply.data(), &size, 10),
              OOB_OK);
    OOB_RizOBTcpSockCloseRemoteHost(handle);
    EXPECT_EQ(formatHex(reply.substr(8, 8)),
              "80014000"
              "00ff0022")
        << "the agent must reject the request with the vendor byte 0x22, which means a wrong digest";
}

TEST_F(CtSecured, IsSentThreeTimesIfTheAgentRejectsTheDigest)
{
    // The agent rejects the digest each time.
    agent.sendOrder("refuse 1ff ff 0 22");
    EXPECT_EQ(sendEcho(), RM_STATUS_ERROR_REPLAY_DIGEST);
    EXPECT_THAT(listReceivedOpcodes(), testing::ElementsAre(GET_KEY, ECHO, GET_KEY, ECHO, GET_KEY, ECHO));

    // The agent rejects the digest twice.
    agent.sendOrder("normal");
    agent.sendOrder("refuse 1ff ff 0 22");
    agent.sendOrder("times 1ff 2");
    EXPECT_EQ(sendEcho(), RM_STATUS_OK) << "the third attempt must succeed";
}

TEST_F(CtSecured, NeedsOneAttemptIfSeveralThreadsSend)
{
    constexpr size_t THREADS = 4, ROUNDS = 3;
    std::vector<std::jthread> threads;
    for (size_t i = 0; i < THREADS; ++i)
        threads.emplace_back([this] {
            for (size_t round = 0; round < ROUNDS; ++round)
                EXPECT_EQ(sendEcho(), RM_STATUS_OK);
        });
    threads.clear();
    EXPECT_EQ(agent.receivedRequests().size(), 2 * THREADS * ROUNDS)
        << "no thread may replace the key that another thread has requested";
}

TEST_F(CtSecured, HasTheSameLengthWhenItIsSentAgain)
{
    constexpr uint16_t SET_ADAPTER_ATTRIBUTE = 0x457;
    agent.sendOrder("refuse 457 ff 0 22");
    agent.sendOrder("times 457 1");
    CtExchange exchange(SET_ADAPTER_ATTRIBUTE, 276, 248, CT_GS4);
    exchange.address(agent.host(), PORT);
    exchange.payload(32).u32be(0x01020304);
    ASSERT_EQ(exchange.issue(agent.host(), PORT, 4), RM_STATUS_OK);
    EXPECT_EQ(exchange.extendedRefusal(), RM_STATUS_ERROR_INVALID_ARG)
        << "the agent must accept the login, and reject the unknown attribute";

    // The second and the fourth request are the two attempts to send the command.
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 4u);
    EXPECT_EQ(received[1].size(), 276u);
    EXPECT_EQ(formatHex(received[1].substr(LOGIN_HEADER_SIZE)), formatHex(received[3].substr(LOGIN_HEADER_SIZE)));
    EXPECT_EQ(formatHex(received[3].substr(0, 24)), formatHex(received[1].substr(0, 24)));
    EXPECT_EQ(formatHex(received[3].substr(LOGIN_HEADER_SIZE + 32)), "01020304");
}

TEST_F(CtSecured, IsSentOnlyForAdministrators)
{
    login("guest");
    EXPECT_EQ(sendEcho(), RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS);
    login("admin");
    EXPECT_EQ(sendEcho(), RM_STATUS_OK);
}

TEST_F(CtSecured, ReportsThatThisHostMayNotManageTheAgent)
{
    const struct {
        const char* vendorByte;
        RM_STATUS status;
    } rows[] = {
        {"19", RM_STATUS_ERROR_MANAGEMENT_HOST_ONLY},     {"20", RM_STATUS_ERROR_REMOTE_NOT_ALLOWED},
        {"21", RM_STATUS_ERROR_ON_VIRTUAL_MACHINE},       {"22", RM_STATUS_ERROR_REPLAY_DIGEST},
        {"23", RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS},
    };
    for (const auto& row : rows) {
        agent.sendOrder(std::string("refuse 1ff ff 0 ") + row.vendorByte);
        EXPECT_EQ(sendEcho(), row.status);
    }
}

TEST_F(CtSecured, LeavesNoConnectionOpenIfItFails)
{
    // The agent does not send a key. In the first row, it reports the status 0x8F, because it does not support logins.
    // In the last row, it accepts the request, but its reply does not contain a key.
    const struct {
        const char* order;
        RM_STATUS status;
    } rows[] = {
        {"refuse 441 ff 0 8f", 0x8F},
        {"refuse 441 1 0 0", RM_STATUS_ERROR_NO_REQUEST_KEY},
        {"refuse 441 ff 0 0", RM_STATUS_ERROR_NO_REQUEST_KEY},
        {"answer 441 0300000000000000800240000000", RM_STATUS_ERROR_NO_REQUEST_KEY},
    };
    for (const auto& row : rows) {
        agent.sendOrder(row.order);
        for (int i = 0; i < 250; ++i)
            ASSERT_EQ(sendEcho(), row.status) << row.order;
    }
    EXPECT_LE(countOpenSockets(), 1) << "one connection to the agent may stay open for the next request";

    agent.sendOrder("normal");
    EXPECT_EQ(sendEcho(), RM_STATUS_OK);
}

TEST_F(CtSecured, IsLoggedWithoutItsLogin)
{
    const std::string log = captureLog(TRACE_CT_WHOLE, [this] { EXPECT_EQ(sendEcho(), RM_STATUS_OK); });
    const std::string request = agent.receivedRequests().back();
    EXPECT_THAT(log, testing::HasSubstr("IssueMgmtCmd: CT Request"));
    EXPECT_THAT(log, testing::HasSubstr("01020304")) << "the payload must be in the log";
    auto expectNotLogged = [&](size_t position, size_t size) {
        for (size_t i = position; i < position + size; i += 4)
            EXPECT_THAT(log, testing::Not(testing::HasSubstr(formatHex(request.substr(i, 4))))) << i;
    };
    expectNotLogged(offsetof(CtGs4Header, digest), sizeof CtGs4Header::digest);
    expectNotLogged(offsetof(CtGs4Header, user), sizeof CtGs4Header::user + sizeof CtGs4Header::password);
}

TEST_F(CtSecured, IsLoggedWithoutPasswordsInItsPayload)
{
    // Requests and replies of these commands can contain passwords. The agent accepts or rejects the request, and sends
    // the passwords back. The last reply has a short header, although its preamble announces a long one.
    const std::string passwords(1800, 'S');
    for (const char* opcode :
         {"1f1", "1f2", "1f4", "1f5", "302", "308", "30b", "315", "317", "31f", "320", "329", "32b"})
        for (const std::string reply : {"02000000 0a102000 80024000 00000000", "02000000 0a102000 80014000 00ff0005",
                                        "03000000 0a102400 80024000 00000000"}) {
            SCOPED_TRACE(opcode + (": " + reply));
            agent.sendOrder(std::string("answer ") + opcode + " " +
                            formatHex(parseHex(reply) + std::string(88, 0) + passwords));
            const std::string log = captureLog(~0u, [&] {
                CtExchange exchange(uint16_t(std::stoi(opcode, nullptr, 16)), 2000, CT_REPLY_SIZE);
                exchange.payload(4).bytes(passwords.data(), passwords.size());
                EXPECT_EQ(exchange.issue(agent.host(), PORT, 4), RM_STATUS_OK);
            });
            EXPECT_THAT(log, testing::HasSubstr(std::string(" 0") + opcode + "4000 ")) << "the header of the request";
            EXPECT_THAT(log, testing::HasSubstr(reply)) << "the header of the reply";
            EXPECT_THAT(log, testing::Not(testing::HasSubstr("53535353"))) << "a part of the passwords";
        }
}
