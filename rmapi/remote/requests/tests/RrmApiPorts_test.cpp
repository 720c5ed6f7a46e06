// CTest runs this file on a simulated host: --scenario none --net rrm-ports=10.42.0.1
// ./test.sh tsan also runs this file, to find data races.
#include "rmapi/remote/requests/RrmApiPorts.h"

#include <thread>
#include <vector>

#include "RmStorage.h"
#include "rmapi/remote/ct/tests/AgentMessages.h"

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

    // The remote host has this address, and no adapters (the scenario "none").
    sim::TestAgent agent{"rrm-ports=10.42.0.2", "", "none"};

private:
    std::vector<uint64_t> m_words;  // the header of the list, and then the names
};

}  // namespace

TEST_F(RemotePorts, ListsThePortsOfAHost)
{
    // The order lets the agent report 300 ports. The name of each port ends with its index.
    agent.sendOrder("ports 300");
    ASSERT_EQ(readList(300), RM_STATUS_OK);
    EXPECT_EQ(names()->count, 300u);
    EXPECT_EQ(names()->ports[299], (HBA_NAME{{0x10, 0, 0, 0, 0xFA, 0xCE, 299 >> 8, 299 & 0xFF}}));

    // The list is too small. The function returns the needed capacity, but not if the capacity of the list is 0.
    EXPECT_EQ(readList(299), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(names()->count, 300u);
    EXPECT_EQ(readList(0), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(names()->count, 0u);

    // The reply contains 300 names, but reports one more.
    agent.sendOrder("surplus 1");
    EXPECT_EQ(readList(301), RM_STATUS_ERROR_BAD_DATA);

    // The host has no ports.
    agent.replyNormally();
    EXPECT_EQ(readList(5), RM_STATUS_OK);
    EXPECT_EQ(names()->count, 0u);
}

TEST_F(RemotePorts, ReadsTheDriverTypeAndClearsTheCounters)
{
    constexpr uint32_t UNUSED_EXPLANATION = 5;  // the functions must not return this byte of a refusal

    // Read the driver type, which is the second word of the payload. This reply ends within the word.
    constexpr uint32_t UNCHANGED = 77;
    uint32_t type = UNCHANGED;
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::DRIVER_TYPE, "00000000 000000"));
    EXPECT_EQ(RRM_GetDriverType(agent.host(), PORT, &type), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(type, UNCHANGED);

    // Additional bytes after the word are ignored.
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::DRIVER_TYPE, "00000000 00000005 ffff"));
    EXPECT_EQ(RRM_GetDriverType(agent.host(), PORT, &type), RM_STATUS_OK);
    EXPECT_EQ(type, 5u);

    // The agent refuses the request. The function does not return the vendor byte.
    constexpr uint32_t UNUSED_VENDOR_BYTE = 6;
    agent.replyNormally();
    agent.sendOrder(
        formatRefuseOrder(opcodes::DRIVER_TYPE, {.explanation = UNUSED_EXPLANATION, .vendorByte = UNUSED_VENDOR_BYTE}));
    EXPECT_EQ(RRM_GetDriverType(agent.host(), PORT, &type), RM_STATUS_ERROR);

    // Clear the counters. The agent accepts the request.
    agent.replyNormally();
    agent.sendOrder(formatOrderToReplyWithPayload(opcodes::CLEAR_PHY_COUNTERS, "00000000"));
    EXPECT_EQ(RRM_Clear10GBaseTCounter(agent.host(), PORT), RM_STATUS_OK);
    EXPECT_EQ(formatHex(agent.receivedRequests().at(0).substr(CT_GS3_HEADER_SIZE)),
              PAYLOAD_MARK + formatHex(PORT) + formatHex(agent.host()));

    // The agent refuses the request with a status, and without one.
    agent.replyNormally();
    agent.sendOrder(formatRefuseOrder(
        opcodes::CLEAR_PHY_COUNTERS,
        {.reason = REASON_OTHER, .explanation = UNUSED_EXPLANATION, .vendorByte = RM_STATUS_ERROR_ILLEGAL_INDEX}));
    EXPECT_EQ(RRM_Clear10GBaseTCounter(agent.host(), PORT), RM_STATUS_ERROR_ILLEGAL_INDEX);
    agent.sendOrder(
        formatRefuseOrder(opcodes::CLEAR_PHY_COUNTERS, {.reason = REASON_OTHER, .explanation = UNUSED_EXPLANATION}));
    EXPECT_EQ(RRM_Clear10GBaseTCounter(agent.host(), PORT), RM_STATUS_ERROR);
}

// The client has up to 16 connections to a host. In this test, 20 threads send requests, so they must share the
// connections.
TEST_F(RemotePorts, ListsPortsForMoreThreadsThanThereAreOpenConnections)
{
    constexpr int THREADS = 20, ROUNDS = 100;
    std::vector<std::jthread> threads;
    for (int i = 0; i < THREADS; ++i)
        threads.emplace_back([this] {
            RM_NodeAddrList emptyList{};  // has the capacity 0, which is sufficient: the remote host has no ports
            for (int round = 0; round < ROUNDS; ++round)
                ASSERT_EQ(RRM_GetAllNodeAddr(agent.host(), &emptyList), RM_STATUS_OK);
        });
}
