// run: simhost --scenario none --net ct-timeouts=10.33.0.1 --speed 10
#include <atomic>
#include <optional>
#include <thread>

#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "rmapi/remote/ct/HostTurn.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/Processes.h"

static constexpr uint16_t TEST_RESULTS = 0x128;  // can take long, and needs no login
static constexpr uint16_t QUERY_PORT = 0x151;
static constexpr uint16_t READ_DRIVER_TYPE = 0x180;
static constexpr uint16_t ECHO = 0x1FF;         // needs a login if secure management is enabled
static constexpr uint16_t GET_TARGETS = 0x301;  // can take long

// All time limits are in seconds. The agent of these tests gets its delays in milliseconds.
class CtTimeouts : public CtTest {
protected:
    RM_STATUS sendRequest(uint16_t opcode, uint32_t timeout) { return sendRequest(opcode, timeout, agent.host()); }
    static RM_STATUS sendRequest(uint16_t opcode, uint32_t timeout, HBA_NAME host)
    {
        return CtExchange(opcode, 128, CT_REPLY_SIZE).issue(host, PORT, timeout);
    }

    static void enableSecureManagement()
    {
        replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled");
        ASSERT_EQ(SM_Init(), RM_STATUS_OK);
    }
    static void disableSecureManagement()
    {
        replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled");
        SM_Init();
    }

    sim::TestAgent agent{"ct-timeouts=10.33.0.2"};
};

TEST_F(CtTimeouts, AreSetByTheCallerOnlyForLongOperations)
{
    // The caller waits for one second, and the agent replies after 15 seconds.
    const auto sendToSlowAgent = [this](uint16_t opcode) {
        agent.sendOrder((testing::Message() << "late " << std::hex << opcode << " 15000").GetString());
        return sendRequest(opcode, 1);
    };
    for (const uint16_t opcode :
         {0x128, 0x301, 0x306, 0x319, 0x31F, 0x320, 0x324, 0x325, 0x329, 0x32A, 0x330, 0x331, 0x604, 0x720})
        EXPECT_EQ(sendToSlowAgent(opcode), RM_STATUS_ERROR_OOB_TIMEOUT) << std::hex << opcode;
    EXPECT_EQ(sendToSlowAgent(QUERY_PORT), RM_STATUS_OK) << "not a long operation, so the limit is 30 seconds";

    // The caller waits for longer than the usual limit of 30 seconds.
    agent.sendOrder("late 301 35000");
    EXPECT_EQ(sendRequest(GET_TARGETS, 600), RM_STATUS_OK);
}

TEST_F(CtTimeouts, AreSetByTheCallerIfTheConnectionWasLost)
{
    EXPECT_EQ(sendRequest(QUERY_PORT, 30), RM_STATUS_OK);
    agent.restart();
    agent.sendOrder("late 151 20000");
    EXPECT_EQ(sendRequest(QUERY_PORT, 2), RM_STATUS_ERROR_OOB_TIMEOUT);
}

TEST_F(CtTimeouts, EndTheWaitForAnotherRequestWithALogin)
{
    constexpr uint16_t CANCEL_TEST = 0x129;
    enableSecureManagement();
    {
        // Another request with a login to the same host does not finish.
        const HostTurn unfinished(agent.address(), {});
        EXPECT_EQ(sendRequest(ECHO, 4), RM_STATUS_ERROR_HBA_BUSY);
        EXPECT_TRUE(agent.receivedRequests().empty());

        // Requests without a login, other hosts and file transfers do not have to wait.
        EXPECT_EQ(sendRequest(TEST_RESULTS, 60), RM_STATUS_OK);
        EXPECT_EQ(sendRequest(CANCEL_TEST, 60), RM_STATUS_OK);
        EXPECT_TRUE(HostTurn({{10, 33, 0, 3}}, {})) << "another host";
        EXPECT_TRUE(HostTurn(agent.address(), {}, HostTurn::FILE_TRANSFER));
    }
    EXPECT_TRUE(HostTurn(agent.address(), {}));
    disableSecureManagement();
}

TEST_F(CtTimeouts, AreNotReportedForACommandThatWasNotSent)
{
    // The agent does not reply to the request for a key. So the echo request itself is not sent.
    enableSecureManagement();
    agent.sendOrder("silent 441");
    EXPECT_EQ(sendRequest(ECHO, 4), RM_STATUS_ERROR_HOST_NOT_RESPONDING);
    EXPECT_EQ(agent.receivedRequests().size(), 1u);
    disableSecureManagement();
}

TEST_F(CtTimeouts, OfAQueueStartAgainWithEachTurn)
{
    // Five threads have their turn for 12 seconds each. The last one waits for 48 seconds, although the limit is 30
    // seconds.
    using namespace std::chrono_literals;
    const RM_IP_INFO host = agent.address();
    std::optional<HostTurn> first(std::in_place, host, 0s);
    std::atomic<int> servedCount = 0;
    std::vector<std::jthread> waiters;
    for (int i = 0; i < 4; ++i)
        waiters.emplace_back([&] {
            const HostTurn turn(host, 30s);
            servedCount += bool(turn);
            std::this_thread::sleep_for(12s);
        });
    std::this_thread::sleep_for(12s);
    first.reset();
    waiters.clear();
    EXPECT_EQ(servedCount, 4);

    // A thread that keeps its turn makes the others give up.
    const HostTurn unfinished(host, 0s);
    EXPECT_FALSE(HostTurn(host, 30s));
}

TEST_F(CtTimeouts, OfAQueueDoNotDelayAForkedChild)
{
    // Threads of the parent enter and leave the queue all the time, also during the forks.
    const RM_IP_INFO host = agent.address();
    std::atomic<bool> mustStop = false;
    std::vector<std::jthread> others;
    for (int i = 0; i < 4; ++i)
        others.emplace_back([&] {
            while (!mustStop)
                HostTurn(host, {});
        });
    for (int i = 0; i < 20 && !HasFailure(); ++i)
        EXPECT_TRUE(runInOtherProcess([&] {
            alarm(60);  // ends the child if it waits for a lock
            return bool(HostTurn(host, {}));
        }));
    mustStop = true;
}

TEST_F(CtTimeouts, EndTheWaitForAnAgentThatDoesNotReply)
{
    // The agent sends nothing.
    agent.sendOrder("silent 151");
    EXPECT_EQ(sendRequest(QUERY_PORT, 600), RM_STATUS_ERROR_OOB_TIMEOUT);
    EXPECT_EQ(agent.receivedRequests().size(), 1u);

    // The agent announces a longer reply than it sends.
    agent.sendOrder("announce 5000");
    EXPECT_EQ(sendRequest(READ_DRIVER_TYPE, 600, agent.plainHost()), RM_STATUS_ERROR_OOB_TIMEOUT);
    EXPECT_EQ(sendRequest(READ_DRIVER_TYPE, 600), RM_STATUS_OK);

    // There is no host with this address.
    HBA_NAME nobody = agent.host();
    nobody.wwn[7] = 99;
    EXPECT_EQ(sendRequest(READ_DRIVER_TYPE, 600, nobody), RM_STATUS_ERROR_HOST_NOT_RESPONDING);
}
