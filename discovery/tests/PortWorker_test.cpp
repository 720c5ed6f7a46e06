// run: simhost --net port-worker=10.51.0.1
// run: threads
#include "discovery/PortWorker.h"

#include "RmLibrary.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestAgent.h"

using namespace std::chrono_literals;

namespace {

constexpr char ATTRIBUTES[] = "1b6", TARGETS[] = "178";

class RemotePort : public AdapterTest {
protected:
    RemotePort()
    {
        EXPECT_EQ(RM_InitLib(), 0u);
        worker.Enable();
        port.SetProxyAddress(agent.host());
    }
    ~RemotePort() override { EXPECT_EQ(RM_ExitLib(), 0u); }

    // The second host has the same adapters under names of its own.
    static HBA_NAME nameThere()
    {
        HBA_NAME name = wwpnOf(AdapterTest::port(0xE300));
        name.wwn[5] += 0x10;
        return name;
    }
    uint32_t targets() { return AddTargetInfo(&port, &worker, false, false); }

    static std::string setup()
    {
        return "adapterctl add-virtual-port " + std::to_string(AdapterTest::port(0xE300)->board) +
               " 28:00:00:00:00:00:00:01";
    }

    sim::TestAgent agent{"port-worker=10.51.0.2", setup()};
    CRizTpThread worker;
    CHbaEntry port{nameThere()};
};

}  // namespace

TEST_F(RemotePort, IsReadThroughItsAgent)
{
    agent.sendOrder(std::string("refuse ") + ATTRIBUTES + " ff 40 40");  // the adapter is busy
    EXPECT_EQ(GetRemotePortAttr(&port, &worker), 64u);
    agent.sendOrder("normal");
    agent.sendOrder(std::string("late ") + ATTRIBUTES + " 1500");
    ASSERT_EQ(GetRemotePortAttr(&port, &worker), 0u);
    EXPECT_EQ(port.GetHbaInfo().adapterType, 0xE300u);
    EXPECT_EQ(port.GetLinkStatus(), 2u);

    const uint32_t count = sim::targets(AdapterTest::port(0xE300)).size();
    ASSERT_GT(count, 0u);
    EXPECT_EQ(targets(), count);
    agent.sendOrder(std::string("refuse ") + TARGETS + " ff 40 40 112 40");
    EXPECT_EQ(targets(), count) << "the known ones stay";
    agent.sendOrder("normal");
    agent.sendOrder("surplus 40");  // more than it has
    EXPECT_EQ(targets(), 0u);
    agent.sendOrder("surplus 4000000000");
    EXPECT_EQ(targets(), 0u);
    EXPECT_NE(AddVPortInfo(&port, &worker, false), 0u);
    EXPECT_EQ(port.GetVPortCount(), 0u);
    agent.sendOrder("normal");
    EXPECT_EQ(AddVPortInfo(&port, &worker, false), 0u);
    EXPECT_EQ(port.GetVPortCount(), 1u);
}

// The agent accepts requests whose lists have too little room: with all there is, or with what fits.
TEST_F(RemotePort, LosesNothingThatFindsNoRoom)
{
    const std::string board = std::to_string(AdapterTest::port(0xE300)->board);
    agent.sendOrder("adapterctl add-virtual-port " + board + " 28:00:00:00:00:00:00:02");
    agent.sendOrder("adapterctl add-target " + board + " 50:00:00:00:00:00:00:01 140");  // LUNs
    agent.sendOrder("adapterctl add-target " + board + " 50:00:00:00:00:00:00:02 1");
    agent.sendOrder("adapterctl set " + board + " virtual-functions 70");
    EXPECT_EQ(AddVPortInfo(&port, &worker, false), 0u);
    std::vector<discovery_vport_info> vports(3);
    uint32_t count = 3;
    port.GetVPorts(vports.data(), &count);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(vports[1].targetCount, 4u);

    port.GetHbaInfo().functionFlags = FUNCTION_NIC;
    EXPECT_EQ(AddVPortInfo(&port, &worker, false), 0u);
    EXPECT_EQ(port.GetVFCount(), 70u);
}

// Whoever stops a cycle drops its lists, while a worker may still wait for an answer.
TEST_F(RemotePort, CanBeLeftWhileItsAgentIsAsked)
{
    agent.sendOrder(std::string("silent ") + ATTRIBUTES);
    PortJobHolder jobs;
    CRizThreadPool pool;
    auto ports = std::make_shared<CHbaList>();
    const std::weak_ptr<CHbaList> watched = ports;
    const auto results = std::make_shared<CHbaList>();
    ports->AddEntry(port);
    jobs.Set({std::move(ports), results, std::make_shared<CHbaList>()});
    pool.AdjustThreadCount(1, PortDiscoveryThreadProc, &jobs);
    pool.EnableThreads();
    while (agent.receivedRequests().empty())
        std::this_thread::sleep_for(20ms);
    pool.TerminateThreadsImmediate();
    jobs.Set({});
    EXPECT_FALSE(watched.expired()) << "the worker needs it";
    agent.stop();
    pool.WaitUntilTerminated();
    EXPECT_TRUE(watched.expired());
    EXPECT_EQ(results->GetCount(), 0u);
}
