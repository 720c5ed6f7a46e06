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
    // Reads the list of ports into m_words, which has this capacity.
    RM_STATUS readList(uint32_t capacity)
    {
        m_words.assign(1 + capacity, 0);
        names()->count = capacity;
        return RRM_GetAllNodeAddr(agent.host(), names());
    }
    RM_NodeAddrList* names() { return reinterpret_cast<RM_NodeAddrList*>(m_words.data()); }

    sim::TestAgent agent{"rrm-ports=10.42.0.2", "", "none"};

private:
    std::vector<uint64_t> m_words;  // the header of the list, and then the names
};

}  // namespace

TEST_F(RemotePorts, ListsThePortsOfAHost)
{
    agent.sendOrder("ports 300");
    ASSERT_EQ(readList(300), RM_STATUS_OK);
    EXPECT_EQ(names()->count, 300u);
    EXPECT_EQ(names()->ports[299], (HBA_NAME{{0x10, 0, 0, 0, 0xFA, 0xCE, 1, 43}}));

    // The list is too small. With a capacity of 0, the needed capacity is not reported.
    EXPECT_EQ(readList(299), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(names()->count, 300u);
    EXPECT_EQ(readList(0), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(names()->count, 0u);

    // The count is larger than the number of names in the reply.
    agent.sendOrder("surplus 1");
    EXPECT_EQ(readList(301), RM_STATUS_ERROR_BAD_DATA);

    // The host has no ports.
    agent.sendOrder("normal");
    EXPECT_EQ(readList(5), RM_STATUS_OK);
    EXPECT_EQ(names()->count, 0u);
}

TEST_F(RemotePorts, ReadsTheDriverTypeAndClearsTheCounters)
{
    // The driver type: a reply that is too short, one that is too long, and a refusal
    uint32_t type = 77;
    agent.sendOrder(formatAcceptOrder("180", "00000000 000000"));
    EXPECT_EQ(RRM_GetDriverType(agent.host(), PORT, &type), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(type, 77u);
    agent.sendOrder(formatAcceptOrder("180", "00000000 00000005 ffff"));
    EXPECT_EQ(RRM_GetDriverType(agent.host(), PORT, &type), RM_STATUS_OK);
    EXPECT_EQ(type, 5u);
    agent.sendOrder("normal");
    agent.sendOrder("refuse 180 ff 5 6");
    EXPECT_EQ(RRM_GetDriverType(agent.host(), PORT, &type), RM_STATUS_ERROR);

    // The counters: an accepted request, and refusals with and without a status
    agent.sendOrder("normal");
    agent.sendOrder(formatAcceptOrder("11f", "00000000"));
    EXPECT_EQ(RRM_Clear10GBaseTCounter(agent.host(), PORT), RM_STATUS_OK);
    EXPECT_EQ(formatHex(agent.receivedRequests().at(0).substr(CT_GS3_HEADER_SIZE)),
              "000000c9100002d0f0010203" + formatHex(agent.host()));
    agent.sendOrder("normal");
    agent.sendOrder("refuse 11f 9 5 6");
    EXPECT_EQ(RRM_Clear10GBaseTCounter(agent.host(), PORT), RM_STATUS_ERROR_ILLEGAL_INDEX);
    agent.sendOrder("refuse 11f 9 5 0");
    EXPECT_EQ(RRM_Clear10GBaseTCounter(agent.host(), PORT), RM_STATUS_ERROR);
}

TEST_F(RemotePorts, ListsPortsForMoreThreadsThanThereAreOpenConnections)
{
    std::vector<std::jthread> threads;
    for (int i = 0; i < 20; ++i)
        threads.emplace_back([this] {
            RM_NodeAddrList none{};
            for (int round = 0; round < 100; ++round)
                ASSERT_EQ(RRM_GetAllNodeAddr(agent.host(), &none), RM_STATUS_OK);
        });
}
