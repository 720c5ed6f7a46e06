// run: simhost --scenario none --net ct-timeouts=10.33.0.1 --speed 10
#include <atomic>
#include <optional>
#include <thread>

#include "common/Settings.h"
#include "common/security/SecureMgmt.h"
#include "rmapi/remote/ct/HostTurn.h"
#include "simulation/testing/CtTest.h"
#include "simulation/testing/Processes.h"

class CtTimeouts : public CtTest {
protected:
    RM_STATUS ask(uint16_t opcode, uint32_t timeout) { return ask(opcode, timeout, agent.host()); }
    static RM_STATUS ask(uint16_t opcode, uint32_t timeout, HBA_NAME host)
    {
        return CtExchange(opcode, 128, CT_REPLY_SIZE).issue(host, PORT, timeout);
    }

    sim::TestAgent agent{"ct-timeouts=10.33.0.2"};
};

TEST_F(CtTimeouts, AreTheCallersForLongOperationsOnly)
{
    const auto askLate = [this](uint16_t opcode) {
        agent.sendOrder((testing::Message() << "late " << std::hex << opcode << " 15000").GetString());
        return ask(opcode, 1);
    };
    for (const uint16_t opcode :
         {0x128, 0x301, 0x306, 0x319, 0x31F, 0x320, 0x324, 0x325, 0x329, 0x32A, 0x330, 0x331, 0x604, 0x720})
        EXPECT_EQ(askLate(opcode), 302u) << std::hex << opcode;
    EXPECT_EQ(askLate(0x151), 0u);

    agent.sendOrder("late 301 35000");
    EXPECT_EQ(ask(0x301, 600), 0u) << "longer than others wait";
}

TEST_F(CtTimeouts, AreTheCallersOnceTheConnectionWasLost)
{
    EXPECT_EQ(ask(0x151, 30), 0u);
    agent.restart();
    agent.sendOrder("late 151 20000");
    EXPECT_EQ(ask(0x151, 2), 302u);
}

TEST_F(CtTimeouts, WhoGetsNoTurnForASecuredRequestSendsNothing)
{
    constexpr uint16_t ECHO = 0x1FF, RESULTS = 0x128, CANCEL = 0x129;
    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled");
    ASSERT_EQ(SM_Init(), 0u);
    {
        const HostTurn another(agent.address(), {});
        EXPECT_EQ(ask(ECHO, 4), 64u);
        EXPECT_TRUE(agent.receivedRequests().empty());
        EXPECT_EQ(ask(RESULTS, 60), 0u);
        EXPECT_EQ(ask(CANCEL, 60), 0u);
        EXPECT_TRUE(HostTurn({{10, 33, 0, 3}}, {})) << "with another host";
        EXPECT_TRUE(HostTurn(agent.address(), {}, HostTurn::FILE_TRANSFER)) << "whose requests need turns, too";
    }
    EXPECT_TRUE(HostTurn(agent.address(), {}));
    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled");
    SM_Init();
}

TEST_F(CtTimeouts, TellNoTimeOutOfACommandThatWasNotSent)
{
    constexpr uint16_t ECHO = 0x1FF;
    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "enabled");
    ASSERT_EQ(SM_Init(), 0u);
    agent.sendOrder("silent 441");
    EXPECT_EQ(ask(ECHO, 4), 303u);
    EXPECT_EQ(agent.receivedRequests().size(), 1u);
    replaceKeyValue(MAIN_SETTINGS_FILE, "SecureManagement", "disabled");
    SM_Init();
}

TEST_F(CtTimeouts, OfALineOnlyCountWhileItStands)
{
    using namespace std::chrono_literals;
    const RM_IP_INFO host = agent.address();
    std::optional<HostTurn> first(std::in_place, host, 0s);
    std::atomic<int> served = 0;
    std::vector<std::jthread> waiters;
    for (int i = 0; i < 4; ++i)
        waiters.emplace_back([&] {
            const HostTurn turn(host, 30s);
            served += bool(turn);
            std::this_thread::sleep_for(12s);
        });
    std::this_thread::sleep_for(12s);
    first.reset();
    waiters.clear();
    EXPECT_EQ(served, 4) << "the last has waited for 48 s";

    const HostTurn stays(host, 0s);
    EXPECT_FALSE(HostTurn(host, 30s));
}

TEST_F(CtTimeouts, OfALineDoNotHoldUpAForkedChild)
{
    const RM_IP_INFO host = agent.address();
    std::atomic<bool> ends = false;
    std::vector<std::jthread> others;
    for (int i = 0; i < 4; ++i)
        others.emplace_back([&] {
            while (!ends)
                HostTurn(host, {});
        });
    for (int i = 0; i < 20 && !HasFailure(); ++i)
        EXPECT_TRUE(runInOtherProcess([&] {
            alarm(60);
            return bool(HostTurn(host, {}));
        }));
    ends = true;
}

TEST_F(CtTimeouts, EndTheWaitForASilentAgent)
{
    agent.sendOrder("silent 151");
    EXPECT_EQ(ask(0x151, 600), 302u);
    EXPECT_EQ(agent.receivedRequests().size(), 1u);

    agent.sendOrder("announce 5000");
    EXPECT_EQ(ask(0x180, 600, agent.plainHost()), 302u) << "a reply that never arrives whole";
    EXPECT_EQ(ask(0x180, 600), 0u);

    HBA_NAME nobody = agent.host();
    nobody.wwn[7] = 99;
    EXPECT_EQ(ask(0x180, 600, nobody), 303u);
}
