// CTest runs this file on a simulated host: --scenario none --net oob-discovery=10.53.0.1,fd00:53::1
// ./test.sh tsan also runs this file, to find data races.
// docs/testing.md explains the lines above.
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

// The remote hosts, with their addresses for IPv4 and IPv6
constexpr char FIRST_HOST[] = "oob-discovery=10.53.0.2,fd00:53::2",
               SECOND_HOST[] = "oob-discovery=10.53.0.3,fd00:53::3";

// The numbers of ports that were found through IPv4 (on the first host) and through IPv6 (on the second host).
using PortCounts = std::pair<int, int>;
constexpr PortCounts NO_PORTS{0, 0}, PORTS_OF_FIRST_HOST{2, 0}, PORTS_OF_BOTH_HOSTS{2, 1};

constexpr uint32_t ONE_HOUR = 3600;

class OobDiscovery : public testing::Test {
protected:
    OobDiscovery()
    {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        writeHostList("10.53.0.2 # first\n[fd00:53::3]:23333 # second\n");
    }
    ~OobDiscovery() override
    {
        discoverer.reset();
        EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK);
    }

    static std::string hostListPath() { return std::string(gInstallDir) + "hbahosts.lst"; }
    static void writeHostList(const char* lines) { ASSERT_TRUE(replaceFile(hostListPath().c_str(), lines)); }

    // Starts a scheduled cycle at once, because a new interval begins with a cycle. The next cycle follows only after
    // an hour.
    void startScheduledCycle() { discoverer->ChangeDiscoveryInterval(ONE_HOUR); }

    PortCounts countPorts()
    {
        std::lock_guard lock(*owner.ports);
        PortCounts count;
        for (const auto& [name, port] : *owner.ports) {
            if (port.GetProxyIpInfo()->flags & RM_IP_V6)
                ++count.second;
            else
                ++count.first;
        }
        return count;
    }
    void waitForPorts(const PortCounts& ports)
    {
        while (countPorts() != ports)
            std::this_thread::sleep_for(10ms);
    }
    // Waits until the agent has received a request. To ignore older requests, first call agent.replyNormally(), which
    // clears the list of received requests.
    static void waitForRequest(const sim::TestAgent& agent)
    {
        while (agent.receivedRequests().empty())
            std::this_thread::sleep_for(10ms);
    }

    sim::TestAgent first{FIRST_HOST, "", "small_host.scn"}, second{SECOND_HOST, "", "small_host2.scn"};
    TestOwner owner;
    std::unique_ptr<COOBHbaDiscover> discoverer = std::make_unique<COOBHbaDiscover>(&owner);
};

}  // namespace

TEST_F(OobDiscovery, PortsAreAddedAndRemovedWithTheirHosts)
{
    // The first cycle finds the ports of both hosts, and adds them to owner.ports. The second cycle changes nothing,
    // but the change of the first cycle has not been reported yet.
    runCycle(*discoverer);
    EXPECT_EQ(countPorts(), PORTS_OF_BOTH_HOSTS);
    runCycle(*discoverer);
    EXPECT_TRUE(discoverer->ClearListChanged()) << "the change of the first cycle must not be forgotten";
    // All ports are on remote hosts. ProxyOnly() means that a port can be managed only through the agent of its host.
    for (const auto& [name, port] : *owner.ports) {
        constexpr uint32_t PORT_STATE_MASK = 0xFF;
        EXPECT_FALSE(port.GetHostName().empty());
        EXPECT_EQ(port.GetLinkStatus() & PORT_STATE_MASK, uint32_t(HBA_PORTSTATE_ONLINE));
        EXPECT_GT(port.GetTargetCount(), 0u);
        EXPECT_TRUE(port.ProxyOnly());
    }
    runCycle(*discoverer);
    EXPECT_FALSE(discoverer->DiscoveryListChanged()) << "nothing has changed since the last report";

    // The second host ends before it has returned the attributes of its port. The cycle must remove this port, and the
    // next cycle must add it again.
    second.replyNormally();  // also clears the list of received requests, which waitForRequest() reads
    second.delayReplies(opcodes::DISCOVERY_ATTRIBUTES, 60'000);
    EXPECT_TRUE(discoverer->StartDiscoveryCycle());
    waitForRequest(second);
    second.stop();
    waitForCycle(*discoverer);
    EXPECT_EQ(countPorts(), PORTS_OF_FIRST_HOST);
    second.restart();
    runCycle(*discoverer);
    EXPECT_EQ(countPorts(), PORTS_OF_BOTH_HOSTS);
    // All cycles so far were requested ("forced"). The owner of the discoverer reports the end of such cycles itself,
    // so the discoverer must not have called DoCallBack().
    EXPECT_EQ(owner.callbacks, 0) << "forced cycles must be reported by the owner";

    // The next scheduled cycle removes the ports of both hosts, and calls the callback. The callback pauses discovery
    // with ChangeDiscoveryInterval(0). This call must not wait for the cycle, which itself waits for the callback.
    discoverer->ClearListChanged();
    writeHostList("");
    owner.onCallback = [this] { discoverer->ChangeDiscoveryInterval(0); };
    startScheduledCycle();
    waitForCycle(*discoverer);
    EXPECT_EQ(countPorts(), NO_PORTS);
    EXPECT_EQ(owner.callbacks, 1);
    EXPECT_FALSE(discoverer->DiscoveryListChanged());
    // During a pause, the thread is running, but OOB_PERIODIC is not set.
    EXPECT_EQ(discoverer->GetDiscoveryState(), OOB_THREAD_RUNNING) << "the callback has paused discovery";
}

TEST_F(OobDiscovery, CycleWaitsWhileAnotherProgramRewritesTheHostList)
{
    // The first cycle finds the ports of both hosts.
    runCycle(*discoverer);
    {
        // Another program holds the lock of the host list, and has cleared the file. Without the lock, the cycle would
        // read the empty file, and remove all ports.
        const FileLock lock(HOST_LIST_LOCK);
        const std::string hosts = readFileContent(hostListPath());
        std::ofstream hostList(hostListPath());
        EXPECT_TRUE(discoverer->StartDiscoveryCycle());
        EXPECT_FALSE(discoverer->WaitUntilIdle(300)) << "the cycle must wait for the lock";
        hostList << hosts;
    }
    waitForCycle(*discoverer);
    EXPECT_EQ(countPorts(), PORTS_OF_BOTH_HOSTS);
}

TEST_F(OobDiscovery, FirstCycleListsPortsBeforeAllHostsHaveReplied)
{
    // A running cycle lists the ports that it has found every 3 seconds (intermediateInterval minus 2). The second host
    // replies after 7 seconds. Until then, only the ports of the first host may be listed.
    second.delayReplies(opcodes::PORT_LIST, 7000);
    owner.intermediateInterval = 5;  // in seconds
    discoverer->Startup(ON_REQUEST);
    while (countPorts() != PORTS_OF_FIRST_HOST || !discoverer->DiscoveryListChanged()) {
        ASSERT_NE(countPorts(), PORTS_OF_BOTH_HOSTS) << "the ports of the first host were not listed separately";
        std::this_thread::sleep_for(10ms);
    }
    EXPECT_TRUE(discoverer->GetDiscoveryState() & OOB_IN_CYCLE) << "the cycle must still be running";
    EXPECT_TRUE(discoverer->ClearListChanged());

    waitForCycle(*discoverer);
    EXPECT_EQ(countPorts(), PORTS_OF_BOTH_HOSTS);
}

TEST_F(OobDiscovery, ScheduledCycleReportsChangesBeforeAllHostsHaveReplied)
{
    // The first cycle finds the ports of both hosts. The next cycle must not report this change.
    runCycle(*discoverer);
    discoverer->ClearListChanged();

    // The first callback counts the listed ports.
    std::promise<PortCounts> portsInFirstCallback;
    owner.onCallback = [&] {
        const bool isFirstCallback = owner.callbacks == 0;  // the owner counts each callback at its end
        if (isFirstCallback)
            portsInFirstCallback.set_value(countPorts());
    };
    owner.intermediateInterval = 5;  // seconds after which a running cycle reports changes

    // A link of the first host is unplugged. This must be reported while the cycle waits for the second host, which
    // does not return the attributes of its port until it is restarted.
    second.carryOutWithoutReply(opcodes::DISCOVERY_ATTRIBUTES);
    first.sendOrder("adapterctl link 0 unplugged");
    startScheduledCycle();
    EXPECT_EQ(portsInFirstCallback.get_future().get(), PORTS_OF_BOTH_HOSTS)
        << "ports must not be removed before the end of the cycle";

    // When the second host ends, its port must be removed from the list. After the host has started again, the port
    // must be added again.
    second.stop();
    waitForPorts(PORTS_OF_FIRST_HOST);
    waitForCycle(*discoverer);
    second.restart();
    startScheduledCycle();
    waitForPorts(PORTS_OF_BOTH_HOSTS);
}

TEST_F(OobDiscovery, EndsWithoutWaitingForAHost)
{
    const auto secondsSince = [](auto start) { return (std::chrono::steady_clock::now() - start) / 1s; };

    // The second host does not reply. Startup() begins the first cycle at once. The test stops this cycle while it
    // waits for the second host. The cycle must not change the list.
    second.carryOutWithoutReply(opcodes::PORT_LIST);
    discoverer->Startup(ONE_HOUR);
    waitForRequest(second);
    auto start = std::chrono::steady_clock::now();
    discoverer->KillDiscoveryCycle(WAIT_WITH_LIMIT);
    EXPECT_EQ(discoverer->GetDiscoveryState(), uint32_t(OOB_THREAD_RUNNING | OOB_PERIODIC));
    EXPECT_EQ(countPorts(), NO_PORTS) << "a stopped cycle must not change the list";

    // Discovery ends while the next cycle waits for the second host.
    second.replyNormally();  // clears the list of received requests, which waitForRequest() reads
    second.carryOutWithoutReply(opcodes::PORT_LIST);
    EXPECT_TRUE(discoverer->StartDiscoveryCycle());
    waitForRequest(second);
    discoverer->Terminate();
    EXPECT_EQ(discoverer->GetDiscoveryState(), 0u);
    constexpr int REQUEST_TIMEOUT = 10;  // in seconds; set by Startup()
    EXPECT_LT(secondsSince(start), REQUEST_TIMEOUT) << "discovery has waited for the time-out of the request";
    second.stop();
    discoverer.reset();  // waits for the workers
}

TEST_F(OobDiscovery, PortsStayIfNoWorkerCanBeStarted)
{
    // A cycle is stopped, which also ends its workers. So the next cycle needs new threads, but cannot start any. It
    // must not remove the ports that it has not read.
    runCycle(*discoverer);
    second.delayReplies(opcodes::PORT_LIST, 500);
    EXPECT_TRUE(discoverer->StartDiscoveryCycle());
    waitForRequest(second);
    const NoMoreThreads noMoreThreads;  // from now on, no thread can be created
    discoverer->KillDiscoveryCycle(WAIT_WITH_LIMIT);
    runCycle(*discoverer);
    EXPECT_EQ(countPorts(), PORTS_OF_BOTH_HOSTS);
}

TEST_F(OobDiscovery, HostsThatReplyCanBeAdded)
{
    // The host list is empty. The test adds both hosts.
    writeHostList("");
    runCycle(*discoverer);
    EXPECT_EQ(discoverer->AddOOBHost("10.53.0.2"), OOB_HOST_ADDED);
    EXPECT_EQ(discoverer->AddOOBHost("[fd00:53::3]:23333"), OOB_HOST_ADDED);
    EXPECT_EQ(discoverer->AddOOBHost("fd00:53:0::3"), OOB_HOST_LISTED) << "this is the same address";
    EXPECT_EQ(discoverer->AddOOBHost("10.53.0.1"), OOB_HOST_NO_ANSWER) << "no agent runs on the local host";

    // The host list contains the names that the hosts have reported.
    std::string content;
    EXPECT_TRUE(readWholeFile(hostListPath().c_str(), content));
    EXPECT_EQ(content,
              "10.53.0.2                                       # oob-discovery-2\n"
              "[fd00:53::3]:23333                              # oob-discovery-3\n");
    runCycle(*discoverer);
    EXPECT_EQ(countPorts(), PORTS_OF_BOTH_HOSTS);
}
