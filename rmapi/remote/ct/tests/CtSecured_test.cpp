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

static constexpr size_t SECURED_HEADER = 240;

class CtSecured : public CtTest {
protected:
    void SetUp() override
    {
        addAccount("admin", "-G vtmadmin", "s3cret");
        addAccount("guest", "-G vtmuser", "s3cret");
        replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled");
        ASSERT_EQ(SM_Init(), 0u);
        login("admin");
    }

    static void login(const char* user)
    {
        uint32_t group;
        EXPECT_EQ(SM_AuthenticateUser(user, "s3cret", &group), 0u);
    }

    // Echoes a pattern, which counts as a change: 0 only when it came back.
    RM_STATUS echo() const
    {
        CtExchange exchange(0x1FF, 124, CT_REPLY_SIZE);
        exchange.payload(16).u32be(0x01020304);
        if (RM_STATUS status = exchange.issue(agent.host(), PORT, 4))
            return status;
        EXPECT_EQ(exchange.reply(120).u32be(), ~0x01020304u);
        return RM_STATUS_OK;
    }

    static uint16_t opcodeOf(const std::string& request)
    {
        return uint16_t(uint8_t(request[8]) << 8 | uint8_t(request[9]));
    }
    std::vector<int> receivedOpcodes() const
    {
        std::vector<int> opcodes;
        for (const std::string& request : agent.receivedRequests())
            opcodes.push_back(opcodeOf(request));
        return opcodes;
    }

    sim::TestAgent agent{NETWORK, SECURE_HOST};
};

TEST_F(CtSecured, RunsWithAKeyThatIsAskedForFirst)
{
    gTransactionId = 50;
    EXPECT_EQ(echo(), 0u);
    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 2u);

    const std::string &key = received[0], &command = received[1];
    EXPECT_EQ(formatHex(key),
              formatHex(parseHex("03000000 0a102400 04414000 00000000 00000000 00000032") + std::string(216, 0) +
                        parseHex("000000c9 00000000 100002d0f0010203") + std::string(12, 0)));
    ASSERT_EQ(command.size(), 124u + 136);
    EXPECT_EQ(formatHex(command.substr(0, 24)),
              "03000000"
              "0a102400"
              "01ff4000"
              "00000000"
              "00000000"
              "00000033");
    EXPECT_EQ(formatHex(command.substr(SECURED_HEADER)),
              "000000c9"
              "00000000"
              "00000000"
              "00000000"
              "01020304");
    EXPECT_EQ(formatHex(command.substr(220, 4)), "00000001");
}

TEST_F(CtSecured, IsGoodOnce)
{
    EXPECT_EQ(echo(), 0u);
    const std::string frame = agent.receivedRequests().back();

    uint32_t handle;
    RM_IP_INFO peer = agent.address();
    peer.port = agent::TRANSPORT_PORT;
    ASSERT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, 0, peer), OOB_OK);
    std::string reply(200, 0);
    uint32_t size = 200;
    EXPECT_EQ(OOB_SendMgmtCommand(handle, nullptr, frame.data(), uint32_t(frame.size()), reply.data(), &size, 10),
              OOB_OK);
    OOB_RizOBTcpSockCloseRemoteHost(handle);
    EXPECT_EQ(formatHex(reply.substr(8, 8)),
              "80014000"
              "00ff0022");
}

TEST_F(CtSecured, IsTriedThreeTimesWhenItsDigestIsNotGood)
{
    agent.sendOrder("refuse 1ff ff 0 22");
    EXPECT_EQ(echo(), 168u);
    EXPECT_THAT(receivedOpcodes(), testing::ElementsAre(0x441, 0x1FF, 0x441, 0x1FF, 0x441, 0x1FF));

    agent.sendOrder("normal");
    agent.sendOrder("refuse 1ff ff 0 22");
    agent.sendOrder("times 1ff 2");
    EXPECT_EQ(echo(), 0u) << "the third time it is good";
}

TEST_F(CtSecured, ThreadsDoNotSpendEachOthersKeys)
{
    constexpr size_t THREADS = 4, ROUNDS = 3;
    std::vector<std::jthread> threads;
    for (size_t i = 0; i < THREADS; ++i)
        threads.emplace_back([this] {
            for (size_t round = 0; round < ROUNDS; ++round)
                EXPECT_EQ(echo(), 0u);
        });
    threads.clear();
    EXPECT_EQ(agent.receivedRequests().size(), 2 * THREADS * ROUNDS) << "none was tried again";
}

TEST_F(CtSecured, KeepsTheLengthOfALongRequest)
{
    constexpr uint16_t SET_ADAPTER_ATTRIBUTE = 0x457;
    agent.sendOrder("refuse 457 ff 0 22");
    agent.sendOrder("times 457 1");
    CtExchange exchange(SET_ADAPTER_ATTRIBUTE, 276, 248, CT_GS4);
    exchange.address(agent.host(), PORT);
    exchange.payload(32).u32be(0x01020304);
    ASSERT_EQ(exchange.issue(agent.host(), PORT, 4), 0u);
    EXPECT_EQ(exchange.extendedRefusal(), RM_STATUS_ERROR_INVALID_ARG) << "it passed the check, and names no attribute";

    const auto received = agent.receivedRequests();
    ASSERT_EQ(received.size(), 4u);
    EXPECT_EQ(received[1].size(), 276u);
    EXPECT_EQ(formatHex(received[1].substr(SECURED_HEADER)), formatHex(received[3].substr(SECURED_HEADER)));
    EXPECT_EQ(formatHex(received[3].substr(0, 24)), formatHex(received[1].substr(0, 24)));
    EXPECT_EQ(formatHex(received[3].substr(SECURED_HEADER + 32)), "01020304");
}

TEST_F(CtSecured, IsForAdministrators)
{
    login("guest");
    EXPECT_EQ(echo(), 181u);
    login("admin");
    EXPECT_EQ(echo(), 0u);
}

TEST_F(CtSecured, TellsWhoMayNotManageTheHost)
{
    const struct {
        const char* vendorByte;
        RM_STATUS status;
    } rows[] = {{"19", 306}, {"20", 307}, {"21", 262}, {"22", 168}, {"23", 181}};
    for (const auto& row : rows) {
        agent.sendOrder(std::string("refuse 1ff ff 0 ") + row.vendorByte);
        EXPECT_EQ(echo(), row.status);
    }
}

TEST_F(CtSecured, LeavesNoConnectionOpenWhenItFails)
{
    const struct {
        const char* order;
        RM_STATUS status;
    } rows[] = {
        {"refuse 441 ff 0 8f", 143},  // an agent without secure management
        {"refuse 441 1 0 0", 184},
        {"refuse 441 ff 0 0", 184},
        {"answer 441 0300000000000000800240000000", 184},  // an accept without a key
    };
    for (const auto& row : rows) {
        agent.sendOrder(row.order);
        for (int i = 0; i < 250; ++i)
            ASSERT_EQ(echo(), row.status) << row.order;
    }
    EXPECT_LE(countOpenSockets(), 1) << "one to the agent is kept for the next request";
    agent.sendOrder("normal");
    EXPECT_EQ(echo(), 0u);
}

TEST_F(CtSecured, KeepsSecretsOutOfTheLog)
{
    const std::string log = captureLog(TRACE_CT_WHOLE, [this] { EXPECT_EQ(echo(), 0u); });
    const std::string request = agent.receivedRequests().back();
    EXPECT_THAT(log, testing::HasSubstr("IssueMgmtCmd: CT Request"));
    EXPECT_THAT(log, testing::HasSubstr("01020304")) << "the payload";
    auto expectHidden = [&](size_t position, size_t size) {
        for (size_t i = position; i < position + size; i += 4)
            EXPECT_THAT(log, testing::Not(testing::HasSubstr(formatHex(request.substr(i, 4))))) << i;
    };
    expectHidden(40, 20);        // digest
    expectHidden(120, 32 + 64);  // credentials
}

// Whatever the agent makes of them, and also where it repeats them behind a header of the wrong length.
TEST_F(CtSecured, KeepsSecretsOfPayloadsOutOfTheLog)
{
    const std::string secrets(1800, 'S');
    for (const char* opcode :
         {"1f1", "1f2", "1f4", "1f5", "302", "308", "30b", "315", "317", "31f", "320", "329", "32b"})
        for (const std::string reply : {"02000000 0a102000 80024000 00000000", "02000000 0a102000 80014000 00ff0005",
                                        "03000000 0a102400 80024000 00000000"}) {
            SCOPED_TRACE(opcode + (": " + reply));
            agent.sendOrder(std::string("answer ") + opcode + " " +
                            formatHex(parseHex(reply) + std::string(88, 0) + secrets));
            const std::string log = captureLog(~0u, [&] {
                CtExchange exchange(uint16_t(std::stoi(opcode, nullptr, 16)), 2000, CT_REPLY_SIZE);
                exchange.payload(4).bytes(secrets.data(), secrets.size());
                EXPECT_EQ(exchange.issue(agent.host(), PORT, 4), 0u);
            });
            EXPECT_THAT(log, testing::HasSubstr(std::string(" 0") + opcode + "4000 "));
            EXPECT_THAT(log, testing::HasSubstr(reply));
            EXPECT_THAT(log, testing::Not(testing::HasSubstr("53535353")));
        }
}
