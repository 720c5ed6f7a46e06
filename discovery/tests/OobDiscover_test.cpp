// run: simhost --scenario none --net oob-discovery=10.53.0.1,fd00:53::1
// run: threads
#include <fstream>
#include <future>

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

class OobDiscovery : public testing::Test {
protected:
    OobDiscovery()
    {
        EXPECT_EQ(RM_InitLib(), 0u);
        listHosts("10.53.0.2 # first\n[fd00:53::3]:23333 # second\n");
    }
    ~OobDiscovery() override
    {
        discoverer.reset();
        EXPECT_EQ(RM_ExitLib(), 0u);
    }

    static std::string hostList() { return std::string(gInstallDir) + "hbahosts.lst"; }
    static void listHosts(const char* lines) { ASSERT_TRUE(replaceFile(hostList().c_str(), lines)); }
    // How many ports came through IPv4, and through IPv6.
    std::pair<int, int> found()
    {
        std::lock_guard lock(*owner.ports);
        std::pair<int, int> count;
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

using Ports = std::pair<int, int>;

}  // namespace

TEST_F(OobDiscovery, PortsComeAndGoWithTheirHosts)
{
    runCycle(*discoverer);
    EXPECT_EQ(found(), Ports(2, 1));
    runCycle(*discoverer);
    EXPECT_TRUE(discoverer->ClearListChanged()) << "nobody has told it yet";
    for (const auto& [name, port] : *owner.ports) {
        EXPECT_FALSE(port.GetHostName().empty());
        EXPECT_EQ(port.GetLinkStatus() & 0xFF, 2u);
        EXPECT_GT(port.GetTargetCount(), 0u);
        EXPECT_TRUE(port.ProxyOnly());
    }
    runCycle(*discoverer);
    EXPECT_FALSE(discoverer->DiscoveryListChanged());

    second.sendOrder("normal");
    second.sendOrder("late 1b6 60000");
    EXPECT_TRUE(discoverer->StartDiscoveryCycle());
    waitForRequest(second);
    second.stop();
    waitForCycle(*discoverer);
    EXPECT_EQ(found(), Ports(2, 0));
    second.restart();
    runCycle(*discoverer);
    EXPECT_EQ(found(), Ports(2, 1));
    EXPECT_EQ(owner.callbacks, 0) << "forced cycles are the engine's to report";

    discoverer->ClearListChanged();
    listHosts("");
    owner.onCallback = [this] { discoverer->ChangeDiscoveryInterval(0); };
    discoverer->ChangeDiscoveryInterval(3600);  // begins with a cycle
    waitForCycle(*discoverer);
    EXPECT_EQ(found(), Ports(0, 0));
    EXPECT_EQ(owner.callbacks, 1);
    EXPECT_FALSE(discoverer->DiscoveryListChanged());
    EXPECT_EQ(discoverer->GetDiscoveryState(), OOB_THREAD_RUNNING) << "the callback paused it";
}

TEST_F(OobDiscovery, PortsStayWhileSomebodyRewritesTheHostList)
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
    EXPECT_EQ(found(), Ports(2, 1));
}

TEST_F(OobDiscovery, ForcedCyclesShowWhatIsThereAlready)
{
    second.sendOrder("late 182 7000");
    owner.intermediateInterval = 5;
    discoverer->Startup(0);
    while (found() != Ports(2, 0) || !discoverer->DiscoveryListChanged())
        std::this_thread::sleep_for(10ms);
    EXPECT_TRUE(discoverer->GetDiscoveryState() & OOB_IN_CYCLE);
    EXPECT_TRUE(discoverer->ClearListChanged());
    waitForCycle(*discoverer);
    EXPECT_EQ(found(), Ports(2, 1));
}

TEST_F(OobDiscovery, OrdinaryCyclesTellWhatChangedWhileAHostIsSilent)
{
    runCycle(*discoverer);
    discoverer->ClearListChanged();
    std::promise<Ports> told;
    owner.onCallback = [&] {
        if (owner.callbacks == 0)
            told.set_value(found());
    };
    owner.intermediateInterval = 5;
    const auto waitForPorts = [&](const Ports& ports) {
        while (found() != ports)
            std::this_thread::sleep_for(10ms);
    };
    second.sendOrder("silent 1b6");  // it still lists its port
    first.sendOrder("adapterctl link 0 unplugged");
    discoverer->ChangeDiscoveryInterval(3600);  // begins with a cycle
    EXPECT_EQ(told.get_future().get(), Ports(2, 1)) << "nothing is missed before the end";
    second.stop();
    waitForPorts({2, 0});
    waitForCycle(*discoverer);
    second.restart();
    discoverer->ChangeDiscoveryInterval(3600);
    waitForPorts({2, 1});
}

TEST_F(OobDiscovery, EndsWhileAHostLetsItWait)
{
    const auto secondsSince = [](auto start) { return (std::chrono::steady_clock::now() - start) / 1s; };
    second.sendOrder("silent 182");
    discoverer->Startup(3600);
    waitForRequest(second);
    auto start = std::chrono::steady_clock::now();
    discoverer->KillDiscoveryCycle(true);
    EXPECT_EQ(discoverer->GetDiscoveryState(), uint32_t(OOB_THREAD_RUNNING | OOB_PERIODIC));
    EXPECT_EQ(found(), Ports(0, 0)) << "a stopped cycle changes nothing";
    second.sendOrder("normal");
    second.sendOrder("silent 182");
    EXPECT_TRUE(discoverer->StartDiscoveryCycle());
    waitForRequest(second);
    discoverer->Terminate();
    EXPECT_EQ(discoverer->GetDiscoveryState(), 0u);
    EXPECT_LT(secondsSince(start), 10) << "as long as a request waits";
    second.stop();
    discoverer.reset();  // waits for the workers
}

TEST_F(OobDiscovery, PortsStayWhenNobodyCanAskForThem)
{
    runCycle(*discoverer);
    second.sendOrder("late 182 500");
    EXPECT_TRUE(discoverer->StartDiscoveryCycle());
    waitForRequest(second);
    const NoMoreThreads none;
    discoverer->KillDiscoveryCycle(true);  // and with it the workers
    runCycle(*discoverer);
    EXPECT_EQ(found(), Ports(2, 1));
}

TEST_F(OobDiscovery, HostsAreAddedThatAnswer)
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
    EXPECT_EQ(found(), Ports(2, 1));
}
