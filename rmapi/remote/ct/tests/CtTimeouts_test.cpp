// CTest runs this file on a simulated host: --scenario none --net ct-timeouts=10.33.0.1 --clock-speed 10
#include <atomic>
#include <optional>
#include <thread>

#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "rmapi/remote/ct/HostTurn.h"
#include "rmapi/remote/ct/tests/AgentMessages.h"
#include "simulation/testing/Processes.h"

using namespace std::chrono_literals;

// All time limits are in seconds. The agent of these tests gets its delays in milliseconds.
class CtTimeouts : public CtTest {
protected:
    // Sends a request with this opcode. `timeout` is the time limit of the caller.
    RM_STATUS sendRequest(const std::string& opcode, uint32_t timeout)
    {
        return sendRequest(opcode, timeout, agent.host());
    }
    static RM_STATUS sendRequest(const std::string& opcode, uint32_t timeout, HBA_NAME host)
    {
        return CtExchange(parseOpcode(opcode), 128, CT_REPLY_SIZE).send(host, PORT, timeout);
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

    static constexpr uint32_t ANY_TIMEOUT = 4;  // for requests that ignore the time limit of the caller
    static constexpr auto DO_NOT_WAIT = 0s;     // lets HostTurn give up at once if another thread uses the host

    sim::TestAgent agent{"ct-timeouts=10.33.0.2"};
};

TEST_F(CtTimeouts, AreSetByTheCallerOnlyForLongOperations)
{
    // Sends a request with a time limit of one second. The agent replies after 15 seconds. The clock of the simulated
    // host runs ten times as fast as usual.
    const auto sendToSlowAgent = [this](const std::string& opcode) {
        agent.delayReplies(opcode, 15000);
        return sendRequest(opcode, 1);
    };

    // A request for a long operation has the time limit that the caller passes. So it fails after one second.
    const std::string longOperations[] = {
        opcodes::TEST_RESULTS,
        opcodes::ISCSI_TARGETS,
        opcodes::ISCSI_LUNS,
        "319",  // change the network settings of an iSCSI port
        "31f",  // add an iSCSI portal
        "320",  // add an iSCSI target
        "324",  // remove an iSCSI portal
        "325",  // remove an iSCSI target
        "329",  // log in to an iSCSI target
        "32a",  // log out from an iSCSI target
        "330",  // add an iSNS server
        "331",  // remove an iSNS server
        "604",  // change channels
        opcodes::DPORT_RESULTS,
    };
    for (const std::string& opcode : longOperations)
        EXPECT_EQ(sendToSlowAgent(opcode), RM_STATUS_ERROR_OOB_TIMEOUT) << "opcode " << opcode;

    // All other requests ignore the time limit of the caller. They always wait for up to 30 seconds.
    EXPECT_EQ(sendToSlowAgent(opcodes::QUERY_PORT), RM_STATUS_OK);

    // For a long operation, the caller can also choose a limit of more than 30 seconds. The agent replies after 35
    // seconds.
    agent.delayReplies(opcodes::ISCSI_TARGETS, 35000);
    EXPECT_EQ(sendRequest(opcodes::ISCSI_TARGETS, 600), RM_STATUS_OK);
}

TEST_F(CtTimeouts, AreSetByTheCallerIfTheConnectionWasLost)
{
    // The restart closes the connection, so the library repeats the second request. Repeated requests have the limit of
    // the caller (2 seconds), and not the usual 30 seconds.
    EXPECT_EQ(sendRequest(opcodes::QUERY_PORT, 30), RM_STATUS_OK);
    agent.restart();
    agent.delayReplies(opcodes::QUERY_PORT, 20000);
    EXPECT_EQ(sendRequest(opcodes::QUERY_PORT, 2), RM_STATUS_ERROR_OOB_TIMEOUT);
}

// Only one thread at a time may send requests with a login to a host. The other threads wait for their turn.
TEST_F(CtTimeouts, EndTheWaitIfAnotherThreadKeepsItsTurn)
{
    enableSecureManagement();
    {
        // An earlier request with a login keeps the agent reserved. The echo request also needs a login. So it waits
        // for its turn, gives up, and is not sent.
        const HostTurn unfinished(agent.address(), DO_NOT_WAIT);
        EXPECT_EQ(sendRequest(opcodes::ECHO, ANY_TIMEOUT), RM_STATUS_ERROR_HBA_BUSY);
        EXPECT_TRUE(agent.receivedRequests().empty());

        // Requests without a login do not have to wait. Only TEST_RESULTS uses the time limit that the caller passes.
        constexpr uint32_t ONE_MINUTE = 60;
        EXPECT_EQ(sendRequest(opcodes::TEST_RESULTS, ONE_MINUTE), RM_STATUS_OK);
        EXPECT_EQ(sendRequest(opcodes::CANCEL_TEST, ANY_TIMEOUT), RM_STATUS_OK);

        // Requests to other hosts and file transfers do not have to wait.
        const RM_IP_INFO otherHost = {{10, 33, 0, 3}};
        EXPECT_TRUE(HostTurn(otherHost, DO_NOT_WAIT)) << "another host must have its own queue";
        EXPECT_TRUE(HostTurn(agent.address(), DO_NOT_WAIT, HostTurn::FILE_TRANSFER))
            << "file transfers must have their own queue";
    }
    EXPECT_TRUE(HostTurn(agent.address(), DO_NOT_WAIT)) << "the other request has finished";
    disableSecureManagement();
}

TEST_F(CtTimeouts, AreNotReportedForACommandThatWasNotSent)
{
    // The agent does not send a key, so the echo request is not sent. RM_STATUS_ERROR_OOB_TIMEOUT would mean that the
    // agent may have carried it out.
    enableSecureManagement();
    agent.carryOutWithoutReply(opcodes::CREATE_KEY);
    EXPECT_EQ(sendRequest(opcodes::ECHO, ANY_TIMEOUT), RM_STATUS_ERROR_HOST_NOT_RESPONDING);
    EXPECT_EQ(agent.receivedRequests().size(), 1u);
    disableSecureManagement();
}

TEST_F(CtTimeouts, StartAgainWithEachTurnInAQueue)
{
    // This thread and four waiters have their turn for 12 seconds each. The last one waits for longer than its limit of
    // 30 seconds, because the limit starts again with each turn. The clock of the simulated host runs ten times as fast
    // as usual.
    const RM_IP_INFO host = agent.address();
    std::optional<HostTurn> first(std::in_place, host, DO_NOT_WAIT);
    std::atomic<int> servedCount = 0;
    std::vector<std::jthread> waiters;
    for (int i = 0; i < 4; ++i)
        waiters.emplace_back([&] {
            const HostTurn turn(host, 30s);
            servedCount += bool(turn);
            std::this_thread::sleep_for(12s);
        });
    std::this_thread::sleep_for(12s);
    first.reset();    // ends the turn of this thread
    waiters.clear();  // waits for the threads
    EXPECT_EQ(servedCount, 4) << "each waiter must have had its turn";

    // If a thread keeps its turn for too long, the next thread gives up when its limit of 30 seconds is over.
    const HostTurn unfinished(host, DO_NOT_WAIT);
    EXPECT_FALSE(HostTurn(host, 30s));
}

TEST_F(CtTimeouts, DoNotDelayTheTurnOfAForkedChild)
{
    // Four threads of the parent enter and leave the queue all the time. They do not exist in the child, so the child
    // must get its turn at once.
    const RM_IP_INFO host = agent.address();
    std::atomic<bool> mustStop = false;
    std::vector<std::jthread> others;
    for (int i = 0; i < 4; ++i)
        others.emplace_back([&] {
            while (!mustStop)
                HostTurn(host, DO_NOT_WAIT);
        });
    for (int i = 0; i < 20 && !HasFailure(); ++i)
        EXPECT_TRUE(runInOtherProcess([&] {
            alarm(60);  // ends the child if it waits for a lock
            return bool(HostTurn(host, DO_NOT_WAIT));
        })) << "the child did not get its turn";
    mustStop = true;
}

TEST_F(CtTimeouts, EndTheWaitForAnAgentThatDoesNotReply)
{
    // These requests ignore the time limit of the caller. They wait for up to 30 seconds.
    constexpr uint32_t TEN_MINUTES = 600;

    // The agent sends nothing.
    agent.carryOutWithoutReply(opcodes::QUERY_PORT);
    EXPECT_EQ(sendRequest(opcodes::QUERY_PORT, TEN_MINUTES), RM_STATUS_ERROR_OOB_TIMEOUT);
    EXPECT_EQ(agent.receivedRequests().size(), 1u);

    // On the plain port, a second TCP port, the test agent can send incomplete replies. This order makes each reply
    // announce more bytes than the agent sends.
    agent.sendOrder("announce 5000");
    EXPECT_EQ(sendRequest(opcodes::DRIVER_TYPE, TEN_MINUTES, agent.plainHost()), RM_STATUS_ERROR_OOB_TIMEOUT);
    EXPECT_EQ(sendRequest(opcodes::DRIVER_TYPE, TEN_MINUTES), RM_STATUS_OK);

    // No host has this address.
    HBA_NAME nobody = agent.host();
    nobody.wwn[7] = 99;  // the last byte of the IP address
    EXPECT_EQ(sendRequest(opcodes::DRIVER_TYPE, TEN_MINUTES, nobody), RM_STATUS_ERROR_HOST_NOT_RESPONDING);
}
