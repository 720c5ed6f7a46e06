// CTest runs this file on a simulated host: --net port-worker=10.51.0.1
// ./test.sh tsan also runs this file, to find data races.
// docs/testing.md explains the lines above.
#include "discovery/PortWorker.h"

#include "HbaApi.h"
#include "RmLibrary.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestAgent.h"

using namespace std::chrono_literals;

namespace {

// A port of a remote host, with one virtual port. The local host has the same adapters, but the names of its ports
// differ.
class RemotePort : public AdapterTest {
protected:
    RemotePort()
    {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        worker.Enable();
        port.SetProxyAddress(agent.host());
    }
    ~RemotePort() override { EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK); }

    // Returns the local port that is the model of the remote port. Both ports have the same targets and board number.
    static sim::Port& localModel() { return AdapterTest::port(DIREZOV_G6); }
    static std::string boardNumber() { return std::to_string(localModel()->board); }
    static HBA_NAME remotePortName()
    {
        // The upper half of byte 5 is the number of the host: 1 for the local host, and 2 for the remote host.
        constexpr uint8_t ONE_HOST = 0x10;
        HBA_NAME name = wwpnOf(localModel());
        name.wwn[5] += ONE_HOST;
        return name;
    }

    // The functions below let the agent report that the adapter is busy (RM_STATUS_ERROR_HBA_BUSY, 0x40).
    // simulation/testagent/Orders.h explains the order "refuse". For attributes, the library reads the status from its
    // word EXPLANATION.
    static constexpr char REASON_AND_CODES[] = " ff 40 40";
    // For targets, the library reads the status from the word at byte 112 of the reply.
    static constexpr char POSITION_AND_WORD[] = " 112 40";
    void refuseAttributesAsBusy() const
    {
        agent.sendOrder(std::string("refuse ") + opcodes::DISCOVERY_ATTRIBUTES + REASON_AND_CODES);
    }
    void refuseTargetsAsBusy() const
    {
        agent.sendOrder(std::string("refuse ") + opcodes::TARGETS + REASON_AND_CODES + POSITION_AND_WORD);
    }

    // The next two functions read data of the remote port into the entry `port`.
    uint32_t readTargets() { return AddTargetInfo(&port, &worker, KNOWN_TARGETS, OUT_OF_BAND); }
    RM_STATUS readVPorts() { return AddVPortInfo(&port, &worker, OUT_OF_BAND); }

    sim::TestAgent agent{"port-worker=10.51.0.2",
                         "adapterctl add-virtual-port " + boardNumber() + " 28:00:00:00:00:00:00:01"};
    CRizTpThread worker;
    CHbaEntry port{remotePortName()};
};

}  // namespace

TEST_F(RemotePort, IsReadThroughItsAgent)
{
    // All calls read the remote port through its agent, and store the data in the entry `port`. At first, the agent
    // reports that the adapter is busy. The call must return this status.
    refuseAttributesAsBusy();
    EXPECT_EQ(GetRemotePortAttr(&port, &worker), RM_STATUS_ERROR_HBA_BUSY);

    // The agent replies 1.5 seconds late. The attributes must be read nevertheless.
    agent.replyNormally();
    agent.delayReplies(opcodes::DISCOVERY_ATTRIBUTES, 1500);
    ASSERT_EQ(GetRemotePortAttr(&port, &worker), RM_STATUS_OK);
    EXPECT_EQ(port.GetHbaInfo().adapterType, DIREZOV_G6);
    EXPECT_EQ(port.GetLinkStatus(), uint32_t(HBA_PORTSTATE_ONLINE));

    // The targets are read, and then once more while the adapter is busy.
    const uint32_t count = sim::targets(localModel()).size();
    ASSERT_GT(count, 0u);
    EXPECT_EQ(readTargets(), count);
    refuseTargetsAsBusy();
    EXPECT_EQ(readTargets(), count) << "the entry must keep its targets";

    // The agent announces 40 entries more than it sends, and then 4 billion more. This failure is not temporary, so the
    // entry loses its old targets.
    agent.replyNormally();
    agent.sendOrder("surplus 40");
    EXPECT_EQ(readTargets(), 0u);
    agent.sendOrder("surplus 4000000000");
    EXPECT_EQ(readTargets(), 0u);
    EXPECT_NE(readVPorts(), RM_STATUS_OK);
    EXPECT_EQ(port.GetVPortCount(), 0u);

    agent.replyNormally();
    EXPECT_EQ(readVPorts(), RM_STATUS_OK);
    EXPECT_EQ(port.GetVPortCount(), 1u);
}

TEST_F(RemotePort, ListsThatAreTooSmallAreReadAgain)
{
    // The lists of virtual ports, of their targets and of virtual functions are too small at the first attempt. So
    // these lists must be read again, until they contain all entries.

    // The remote port gets a second virtual port, and two more targets. One of them has 140 LUNs, and so needs 140
    // entries in the list.
    agent.sendOrder("adapterctl add-virtual-port " + boardNumber() + " 28:00:00:00:00:00:00:02");
    agent.sendOrder("adapterctl add-target " + boardNumber() + " 50:00:00:00:00:00:00:01 140");
    agent.sendOrder("adapterctl add-target " + boardNumber() + " 50:00:00:00:00:00:00:02 1");
    EXPECT_EQ(readVPorts(), RM_STATUS_OK);
    std::vector<discovery_vport_info> vports(3);
    uint32_t count = 3;
    port.GetVPorts(vports.data(), &count);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(vports[1].targetCount, 4u)
        << "two old targets and two new ones; all LUNs of a target count as one target";

    // For a NIC function, readVPorts() reads the virtual functions instead of virtual ports.
    agent.sendOrder("adapterctl set " + boardNumber() + " virtual-functions 70");
    port.GetHbaInfo().functionFlags = FUNCTION_NIC;
    EXPECT_EQ(readVPorts(), RM_STATUS_OK);
    EXPECT_EQ(port.GetVFCount(), 70u);
}

TEST_F(RemotePort, WorkerKeepsListsUntilItsRequestHasEnded)
{
    // A stopped cycle releases its lists, while a worker may still wait for a reply.

    // One worker reads the port, but the agent does not reply.
    agent.carryOutWithoutReply(opcodes::DISCOVERY_ATTRIBUTES);
    PortJobHolder jobs;
    CRizThreadPool pool;
    auto ports = std::make_shared<CHbaList>();
    const std::weak_ptr<CHbaList> portsObserver = ports;
    const auto results = std::make_shared<CHbaList>(), slowPorts = std::make_shared<CHbaList>();
    ports->AddEntry(port);
    jobs.Set({.ports = std::move(ports), .results = results, .slowPorts = slowPorts});
    pool.AdjustThreadCount(/* count */ 1, PortDiscoveryThreadProc, &jobs);
    pool.EnableThreads();
    while (agent.receivedRequests().empty())
        std::this_thread::sleep_for(20ms);

    // Request the end of the worker, and release the lists, like a cycle that is stopped. Now only the worker owns the
    // list of ports.
    pool.TerminateThreadsImmediate();
    jobs.Set({});
    EXPECT_FALSE(portsObserver.expired()) << "the worker must still own the list";

    // When the agent ends, the worker's request fails. The worker then releases the list, and adds nothing to the
    // results.
    agent.stop();
    pool.WaitUntilRemovedThreadsHaveEnded();
    EXPECT_TRUE(portsObserver.expired());
    EXPECT_EQ(results->GetCount(), 0u);
}
