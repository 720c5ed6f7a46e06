// run: simhost --scenario none --net oob-discovery=10.53.0.1,fd00:53::1
// run: threads
#include <fstream>
#include <future>

#include "HbaApi.h"
#include "RmHost.h"
#include "RmLibrary.h"
#include "common/Files.h"
#include "common/Settings.h"
#include "common/locks/Semaphores.h"
#include "discovery/tests/OobTest.h"
#include "simulation/testing/NoMoreThreads.h"
#include "simulation/testing/TestAgent.h"
#include "simulation/testing/TestFolder.h"

using namespace std::chrono_literals;

namespace {

constexpr char FIRST[] = "oob-discovery=10.53.0.2,fd00:53::2", SECOND[] = "oob-discovery=10.53.0.3,fd00:53::3";

// Orders to the test agent. 182 is the request for the list of ports, and 1b6 the request for the attributes of a port.
constexpr char SKIP_PORT_LIST_REPLY[] = "silent 182", SKIP_ATTRIBUTES_REPLY[] = "silent 1b6";

// The number of ports that were found through IPv4, and through IPv6. The first host has two ports, and an IPv4 address
// in the host list. The second host has one port, and an IPv6 address.
using Ports = std::pair<int, int>;

class OobDiscovery : public testing::Test {
protected:
    OobDiscovery()
    {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        listHosts("10.53.0.2 # first\n[fd00:53::3]:23333 # second\n");
    }
    ~OobDiscovery() override
    {
        discoverer.reset();
        EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK);
    }

    static std::string hostList() { return std::string(gInstallDir) + "hbahosts.lst"; }
    static void listHosts(const char* lines) { ASSERT_TRUE(replaceFile(hostList().c_str(), lines)); }
    Ports countPorts()
    {
        std::lock_guard lock(*owner.ports);
        Ports count;
        for (const auto& [name, port] : *owner.ports)
            ++(port.GetProxyIpInfo()->flags & RM_IP_V6 ? count.second : count.first);
        return count;
    }
    static void waitForRequest(const sim::TestAgent& agent)
    {
        while (agent.receivedRequests().empty())
            std::this_thread::sleep_for(10ms);
    }

    sim::TestAgent first{FIRST, "", "small_host.scn"}, second{SECOND, "", "small_host2.scn"};
    TestOwner owner;
    std::unique_ptr<COOBHbaDiscover> discoverer = std::make_unique<COOBHbaDiscover>(&owner);
};

}  // namespace

TEST_F(OobDiscovery, PortsAreAddedAndRemovedWithTheirHosts)
{
    runCycle(*discoverer);
    EXPECT_EQ(countPorts(), Ports(2, 1));
    runCycle(*discoverer);
    EXPECT_TRUE(discoverer->ClearListChanged()) << "the change of the first cycle has not been reported yet";
    for (const auto& [name, port] : *owner.ports) {
        EXPECT_FALSE(port.GetHostName().empty());
        EXPECT_EQ(port.GetLinkStatus() & 0xFF, uint32_t(HBA_PORTSTATE_ONLINE));
        EXPECT_GT(port.GetTargetCount(), 0u);
        EXPECT_TRUE(port.ProxyOnly());
    }
    runCycle(*discoverer);
    EXPECT_FALSE(discoverer->DiscoveryListChanged());

    // A host that ends during a cycle loses its ports. They come back with the host.
    second.sendOrder("normal");
    second.sendOrder("late 1b6 60000");
    EXPECT_TRUE(discoverer->StartDiscoveryCycle());
    waitForRequest(second);
    second.stop();
    waitForCycle(*discoverer);
    EXPECT_EQ(countPorts(), Ports(2, 0));
    second.restart();
    runCycle(*discoverer);
    EXPECT_EQ(countPorts(), Ports(2, 1));
    EXPECT_EQ(owner.callbacks, 0) << "forced cycles must be reported by the owner";

    // The changes of a scheduled cycle are reported. Here, the callback also pauses discovery.
    discoverer->ClearListChanged();
    listHosts("");
    owner.onCallback = [this] { discoverer->ChangeDiscoveryInterval(0); };
    discoverer->ChangeDiscoveryInterval(3600);  // a new interval begins with a cycle
    waitForCycle(*discoverer);
    EXPECT_EQ(countPorts(), Ports(0, 0));
    EXPECT_EQ(owner.callbacks, 1);
    EXPECT_FALSE(discoverer->DiscoveryListChanged());
    EXPECT_EQ(discoverer->GetDiscoveryState(), OOB_THREAD_RUNNING) << "the callback has paused discovery";
}

TEST_F(OobDiscovery, CycleWaitsWhileAnotherProgramRewritesTheHostList)
{
    runCycle(*discoverer);
    {
        const FileLock lock(HOST_LIST_LOCK);
        const std::string hosts = contentOf(hostList());
        std::ofstream list(hostList());
        EXPECT_TRUE(discoverer->StartDiscoveryCycle());
        EXPECT_FALSE(discoverer->WaitUntilIdle(300));
        list << hosts;
    }
    waitForCycle(*discoverer);
    EXPECT_EQ(countPorts(), Ports(2, 1));
}

TEST_F(OobDiscovery, ForcedCycleListsPortsBeforeAllHostsHaveReplied)
{
    second.sendOrder("late 182 7000");
    owner.intermediateInterval = 5;
    discoverer->Startup(0);
    while (countPorts() != Ports(2, 0) || !discoverer->DiscoveryListChanged())
        std::this_thread::sleep_for(10ms);
    EXPECT_TRUE(discoverer->GetDiscoveryState() & OOB_IN_CYCLE);
    EXPECT_TRUE(discoverer->ClearListChanged());
    waitForCycle(*discoverer);
    EXPECT_EQ(countPorts(), Ports(2, 1));
}

TEST_F(OobDiscovery, ScheduledCycleReportsChangesBeforeAllHostsHaveReplied)
{
    runCycle(*discoverer);
    discoverer->ClearListChanged();
    std::promise<Ports> portsInFirstCallback;
    owner.onCallback = [&] {
        if (owner.callbacks == 0)
            portsInFirstCallback.set_value(countPorts());
    };
    owner.intermediateInterval = 5;
    const auto waitForPorts = [&](const Ports& ports) {
        while (countPorts() != ports)
            std::this_thread::sleep_for(10ms);
    };
    second.sendOrder(SKIP_ATTRIBUTES_REPLY);  // the host lists its port, but does not return the attributes of the port
    first.sendOrder("adapterctl link 0 unplugged");
    discoverer->ChangeDiscoveryInterval(3600);  // a new interval begins with a cycle
    EXPECT_EQ(portsInFirstCallback.get_future().get(), Ports(2, 1))
        << "ports must not be removed before the end of the cycle";
    second.stop();
    waitForPorts({2, 0});
    waitForCycle(*discoverer);
    second.restart();
    discoverer->ChangeDiscoveryInterval(3600);
    waitForPorts({2, 1});
}

TEST_F(OobDiscovery, EndsWithoutWaitingForAHost)
{
    const auto secondsSince = [](auto start) { return (std::chrono::steady_clock::now() - start) / 1s; };
    second.sendOrder(SKIP_PORT_LIST_REPLY);
    discoverer->Startup(3600);
    waitForRequest(second);
    auto start = std::chrono::steady_clock::now();
    discoverer->KillDiscoveryCycle(true);
    EXPECT_EQ(discoverer->GetDiscoveryState(), uint32_t(OOB_THREAD_RUNNING | OOB_PERIODIC));
    EXPECT_EQ(countPorts(), Ports(0, 0)) << "a stopped cycle must not change the list";
    second.sendOrder("normal");
    second.sendOrder(SKIP_PORT_LIST_REPLY);
    EXPECT_TRUE(discoverer->StartDiscoveryCycle());
    waitForRequest(second);
    discoverer->Terminate();
    EXPECT_EQ(discoverer->GetDiscoveryState(), 0u);
    EXPECT_LT(secondsSince(start), 10) << "discovery has waited for the time-out of the request";
    second.stop();
    discoverer.reset();  // waits for the workers
}

TEST_F(OobDiscovery, PortsStayIfNoWorkerCanBeStarted)
{
    runCycle(*discoverer);
    second.sendOrder("late 182 500");
    EXPECT_TRUE(discoverer->StartDiscoveryCycle());
    waitForRequest(second);
    const NoMoreThreads noMoreThreads;
    discoverer->KillDiscoveryCycle(true);  // also ends the workers, so the next cycle needs new threads
    runCycle(*discoverer);
    EXPECT_EQ(countPorts(), Ports(2, 1));
}

TEST_F(OobDiscovery, HostsThatReplyCanBeAdded)
{
    listHosts("");
    runCycle(*discoverer);
    EXPECT_EQ(discoverer->AddOOBHost("10.53.0.2"), OOB_HOST_ADDED);
    EXPECT_EQ(discoverer->AddOOBHost("[fd00:53::3]:23333"), OOB_HOST_ADDED);
    EXPECT_EQ(discoverer->AddOOBHost("fd00:53:0::3"), OOB_HOST_LISTED);
    EXPECT_EQ(discoverer->AddOOBHost("10.53.0.1"), OOB_HOST_NO_ANSWER);
    std::string content;
    EXPECT_TRUE(readWholeFile(hostList().c_str(), content));
    EXPECT_EQ(content,
              "10.53.0.2                                       # oob-discovery-2\n"
              "[fd00:53::3]:23333                              # oob-discovery-3\n");
    runCycle(*discoverer);
    EXPECT_EQ(countPorts(), Ports(2, 1));
}
