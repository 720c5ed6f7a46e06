// run: simhost --scenario none --net rrm-ports=10.42.0.1
// run: threads
#include "rmapi/remote/requests/RrmApiPorts.h"

#include <thread>
#include <vector>

#include "RmStorage.h"
#include "simulation/testing/CtTest.h"

namespace {

class RemotePorts : public CtTest {
protected:
    // Asks for the ports, with room for so many.
    RM_STATUS list(uint32_t room)
    {
        m_words.assign(1 + room, 0);
        names()->count = room;
        return RRM_GetAllNodeAddr(agent.host(), names());
    }
    RM_NodeAddrList* names() { return reinterpret_cast<RM_NodeAddrList*>(m_words.data()); }

    sim::TestAgent agent{"rrm-ports=10.42.0.2", "", "none"};

private:
    std::vector<uint64_t> m_words;  // a head, then the names
};

}  // namespace

TEST_F(RemotePorts, OfAHost)
{
    agent.sendOrder("ports 300");
    ASSERT_EQ(list(300), 0u);
    EXPECT_EQ(names()->count, 300u);
    EXPECT_EQ(names()->ports[299], (HBA_NAME{{0x10, 0, 0, 0, 0xFA, 0xCE, 1, 43}}));

    EXPECT_EQ(list(299), 191u);
    EXPECT_EQ(names()->count, 300u);
    EXPECT_EQ(list(0), 191u);
    EXPECT_EQ(names()->count, 0u);

    agent.sendOrder("surplus 1");  // more than the reply holds
    EXPECT_EQ(list(301), 188u);
    agent.sendOrder("normal");
    EXPECT_EQ(list(5), 0u);
    EXPECT_EQ(names()->count, 0u);
}

TEST_F(RemotePorts, AnswerSmallQuestions)
{
    uint32_t type = 77;
    agent.sendOrder(formatAcceptOrder("180", "00000000 000000"));
    EXPECT_EQ(RRM_GetDriverType(agent.host(), PORT, &type), 188u);
    EXPECT_EQ(type, 77u);
    agent.sendOrder(formatAcceptOrder("180", "00000000 00000005 ffff"));
    EXPECT_EQ(RRM_GetDriverType(agent.host(), PORT, &type), 0u);
    EXPECT_EQ(type, 5u);
    agent.sendOrder("normal");
    agent.sendOrder("refuse 180 ff 5 6");
    EXPECT_EQ(RRM_GetDriverType(agent.host(), PORT, &type), 1u);

    agent.sendOrder("normal");
    agent.sendOrder(formatAcceptOrder("11f", "00000000"));
    EXPECT_EQ(RRM_Clear10GBaseTCounter(agent.host(), PORT), 0u);
    EXPECT_EQ(formatHex(agent.receivedRequests().at(0).substr(104)),
              "000000c9100002d0f0010203" + formatHex(agent.host()));
    agent.sendOrder("normal");
    agent.sendOrder("refuse 11f 9 5 6");
    EXPECT_EQ(RRM_Clear10GBaseTCounter(agent.host(), PORT), 6u);
    agent.sendOrder("refuse 11f 9 5 0");
    EXPECT_EQ(RRM_Clear10GBaseTCounter(agent.host(), PORT), 1u);
}

TEST_F(RemotePorts, AreToldToMoreThreadsThanConnectionsStayOpen)
{
    std::vector<std::jthread> threads;
    for (int i = 0; i < 20; ++i)
        threads.emplace_back([this] {
            RM_NodeAddrList none{};
            for (int round = 0; round < 100; ++round)
                ASSERT_EQ(RRM_GetAllNodeAddr(agent.host(), &none), 0u);
        });
}
