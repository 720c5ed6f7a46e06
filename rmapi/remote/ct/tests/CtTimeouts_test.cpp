// run: simhost --scenario none --net ct-timeouts=10.33.0.1 --speed 20
#include "platform/testing/CtTest.h"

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
    for (const char* opcode : {"128", "151", "301"})
        agent.tell(std::string("late ") + opcode + " 5000");
    EXPECT_EQ(ask(0x128, 2), 302u);
    EXPECT_EQ(ask(0x301, 60), 0u);
    EXPECT_EQ(ask(0x151, 2), 0u);
}

TEST_F(CtTimeouts, AreTheCallersOnceTheConnectionWasLost)
{
    EXPECT_EQ(ask(0x151, 2), 0u);
    agent.restart();
    agent.tell("late 151 5000");
    EXPECT_EQ(ask(0x151, 2), 302u);
}

TEST_F(CtTimeouts, EndTheWaitForASilentAgent)
{
    agent.tell("silent 151");
    EXPECT_EQ(ask(0x151, 600), 302u);
    EXPECT_EQ(agent.received().size(), 1u);

    agent.tell("announce 5000");
    EXPECT_EQ(ask(0x180, 600, agent.plainHost()), 302u) << "a reply that never arrives whole";
    EXPECT_EQ(ask(0x180, 600), 0u);

    HBA_NAME nobody = agent.host();
    nobody.wwn[7] = 99;
    EXPECT_EQ(ask(0x180, 600, nobody), 303u);
}
