// run: simhost --net port-worker=10.51.0.1
// run: threads
#include "discovery/PortWorker.h"

#include "HbaApi.h"
#include "RmLibrary.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestAgent.h"

using namespace std::chrono_literals;

namespace {

// The numbers of requests, in orders to the test agent
constexpr char ATTRIBUTES[] = "1b6", TARGETS[] = "178";

class RemotePort : public AdapterTest {
protected:
    RemotePort()
    {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        worker.Enable();
        port.SetProxyAddress(agent.host());
    }
    ~RemotePort() override { EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK); }

    // Returns the name of a port of the remote host. This host has the same adapters as the local one, but with other
    // names.
    static HBA_NAME remotePortName()
    {
        HBA_NAME name = wwpnOf(AdapterTest::port(0xE300));
        name.wwn[5] += 0x10;
        return name;
    }
    uint32_t readTargets() { return AddTargetInfo(&port, &worker, false, false); }

    static std::string setupCommand()
    {
        return "adapterctl add-virtual-port " + std::to_string(AdapterTest::port(0xE300)->board) +
               " 28:00:00:00:00:00:00:01";
    }

    sim::TestAgent agent{"port-worker=10.51.0.2", setupCommand()};
    CRizTpThread worker;
    CHbaEntry port{remotePortName()};
};

}  // namespace

TEST_F(RemotePort, IsReadThroughItsAgent)
{
    // Attributes: a busy adapter is reported as a failure. A reply that comes 1.5 seconds late is accepted.
    agent.sendOrder(std::string("refuse ") + ATTRIBUTES + " ff 40 40");  // the adapter is busy
    EXPECT_EQ(GetRemotePortAttr(&port, &worker), RM_STATUS_ERROR_HBA_BUSY);
    agent.sendOrder("normal");
    agent.sendOrder(std::string("late ") + ATTRIBUTES + " 1500");
    ASSERT_EQ(GetRemotePortAttr(&port, &worker), RM_STATUS_OK);
    EXPECT_EQ(port.GetHbaInfo().adapterType, 0xE300u);
    EXPECT_EQ(port.GetLinkStatus(), uint32_t(HBA_PORTSTATE_ONLINE));

    // Targets: if the adapter is busy, the entry keeps its targets.
    const uint32_t count = sim::targets(AdapterTest::port(0xE300)).size();
    ASSERT_GT(count, 0u);
    EXPECT_EQ(readTargets(), count);
    agent.sendOrder(std::string("refuse ") + TARGETS + " ff 40 40 112 40");
    EXPECT_EQ(readTargets(), count) << "the entry must keep its targets";

    // The agent replies with wrong counts.
    agent.sendOrder("normal");
    agent.sendOrder("surplus 40");  // the agent announces more entries than it sends
    EXPECT_EQ(readTargets(), 0u);
    agent.sendOrder("surplus 4000000000");
    EXPECT_EQ(readTargets(), 0u);
    EXPECT_NE(AddVPortInfo(&port, &worker, false), RM_STATUS_OK);
    EXPECT_EQ(port.GetVPortCount(), 0u);
    agent.sendOrder("normal");
    EXPECT_EQ(AddVPortInfo(&port, &worker, false), RM_STATUS_OK);
    EXPECT_EQ(port.GetVPortCount(), 1u);
}

// If a list is too small, some agents return only the entries that fit, and report success. Others return all entries.
TEST_F(RemotePort, ListsThatAreTooSmallAreReadAgain)
{
    const std::string board = std::to_string(AdapterTest::port(0xE300)->board);
    agent.sendOrder("adapterctl add-virtual-port " + board + " 28:00:00:00:00:00:00:02");
    agent.sendOrder("adapterctl add-target " + board + " 50:00:00:00:00:00:00:01 140");  // the number of LUNs
    agent.sendOrder("adapterctl add-target " + board + " 50:00:00:00:00:00:00:02 1");
    agent.sendOrder("adapterctl set " + board + " virtual-functions 70");
    EXPECT_EQ(AddVPortInfo(&port, &worker, false), RM_STATUS_OK);
    std::vector<discovery_vport_info> vports(3);
    uint32_t count = 3;
    port.GetVPorts(vports.data(), &count);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(vports[1].targetCount, 4u);

    port.GetHbaInfo().functionFlags = FUNCTION_NIC;
    EXPECT_EQ(AddVPortInfo(&port, &worker, false), RM_STATUS_OK);
    EXPECT_EQ(port.GetVFCount(), 70u);
}

// A stopped cycle releases its lists, while a worker may still wait for a reply.
TEST_F(RemotePort, WorkerKeepsListsUntilItsRequestHasEnded)
{
    agent.sendOrder(std::string("silent ") + ATTRIBUTES);
    PortJobHolder jobs;
    CRizThreadPool pool;
    auto ports = std::make_shared<CHbaList>();
    const std::weak_ptr<CHbaList> portsObserver = ports;
    const auto results = std::make_shared<CHbaList>();
    ports->AddEntry(port);
    jobs.Set({std::move(ports), results, std::make_shared<CHbaList>()});
    pool.AdjustThreadCount(1, PortDiscoveryThreadProc, &jobs);
    pool.EnableThreads();
    while (agent.receivedRequests().empty())
        std::this_thread::sleep_for(20ms);
    pool.TerminateThreadsImmediate();
    jobs.Set({});
    EXPECT_FALSE(portsObserver.expired()) << "the worker must still own the list";
    agent.stop();
    pool.WaitUntilTerminated();
    EXPECT_TRUE(portsObserver.expired());
    EXPECT_EQ(results->GetCount(), 0u);
}
