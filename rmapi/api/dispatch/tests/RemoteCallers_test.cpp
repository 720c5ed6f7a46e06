// CTest runs this file on a simulated host: --clock-speed 5 --scenario none --net remotecallers=10.84.0.1
// Many threads send requests to an agent that does not always reply, closes connections and restarts.
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "RmAttributes.h"
#include "RmLibrary.h"
#include "RmStorage.h"
#include "common/AttributeList.h"
#include "common/CallList.h"
#include "simulation/testing/CtTest.h"

struct RemotePort {
    HBA_NAME host, name;

    RM_STATUS readAttributes() const
    {
        alignas(RM_AttributeBlock) uint8_t block[4096];
        uint32_t size = sizeof block;
        const RM_STATUS status = RM_GetPortAttributes(host, name, reinterpret_cast<RM_AttributeBlock*>(block), &size);
        EXPECT_TRUE(status != RM_STATUS_OK || AttributeValues(block, size).name(PortWWN) == name)
            << "the reply belongs to another thread";
        return status;
    }
};

// Lists each port of the remote host twice: for both TCP ports of the agent.
static std::vector<RemotePort> listPorts(const sim::TestAgent& agent)
{
    std::vector<RemotePort> ports;
    for (const HBA_NAME host : {agent.host(), agent.plainHost()}) {
        CallList<RM_NodeAddrList, HBA_NAME> names(16);
        EXPECT_EQ(RM_GetAllNodeAddr(host, names.PrepareList()), RM_STATUS_OK);
        for (const HBA_NAME& name : names.GetEntries())
            ports.push_back({host, name});
    }
    return ports;
}

TEST(RemoteCallers, GetOwnReplyOrFailureAndCloseConnections)
{
    ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
    sim::TestAgent agent("remotecallers=10.84.0.2", "", "ten_ports.scn");
    // The remote host has ten ports. The list contains each of them twice, because the agent has two TCP ports.
    const std::vector<RemotePort> ports = listPorts(agent);
    ASSERT_EQ(ports.size(), 20u);

    // Each thread reads the attributes of all ports in turn. Each call must succeed, or report that the agent did not
    // reply. readAttributes() also checks that the reply belongs to the requested port.
    constexpr size_t CALLERS = 40;
    std::atomic<bool> mustStop = false;
    std::atomic<int> replies = 0;
    std::vector<std::jthread> callers;
    for (size_t i = 0; i < CALLERS; ++i)
        callers.emplace_back([&, i] {
            for (size_t call = i; !mustStop; call += 7) {  // 7 steps forward in the list, so that all ports are used
                const RM_STATUS status = ports[call % ports.size()].readAttributes();
                EXPECT_THAT(status, testing::AnyOf(RM_STATUS_OK, RM_STATUS_ERROR, RM_STATUS_ERROR_HOST_UNREACHABLE,
                                                   RM_STATUS_ERROR_OOB_TIMEOUT, RM_STATUS_ERROR_HOST_NOT_RESPONDING,
                                                   RM_STATUS_ERROR_SERVICE_NOT_RESPONDING));
                if (status == RM_STATUS_OK)
                    ++replies;
            }
        });
    // Waits until the threads have received 40 more replies.
    const auto waitForMoreReplies = [&] {
        const int repliesBefore = replies;
        while (replies < repliesBefore + 40)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
    };

    // The agent does not reply to ten requests.
    const std::string onlyTenTimes = std::string("times ") + opcodes::PORT_ATTRIBUTES + " 10";
    agent.carryOutWithoutReply(opcodes::PORT_ATTRIBUTES);
    agent.sendOrder(onlyTenTimes);
    waitForMoreReplies();

    // Ten replies arrive too late: a request waits 30 seconds for its reply.
    agent.delayReplies(opcodes::PORT_ATTRIBUTES, 40'000);
    agent.sendOrder(onlyTenTimes);
    waitForMoreReplies();

    // The agent closes each connection after some bytes of a reply, but only on one of its two TCP ports.
    for (const char* order : {"cut 0", "cut 20", "cut 200"}) {
        agent.sendOrder(order);
        waitForMoreReplies();
    }

    // The agent restarts, and all connections are lost.
    agent.restart();
    waitForMoreReplies();

    // When all threads have ended, each port can be read. The first attempt can fail, because the agent has closed the
    // old connection.
    mustStop = true;
    callers.clear();
    for (const RemotePort& port : ports) {
        port.readAttributes();
        EXPECT_EQ(port.readAttributes(), RM_STATUS_OK);
    }
    constexpr int MAX_IDLE_CONNECTIONS = 16;  // the library keeps this number of connections open for further requests
    EXPECT_LE(countOpenSockets(), MAX_IDLE_CONNECTIONS) << "the library must close the other connections";
    RM_ExitLib();
    EXPECT_EQ(countOpenSockets(), 0);
}
