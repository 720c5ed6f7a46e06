// run: simhost --scenario small_host.scn --net portscan-callbacks=10.54.0.1 --speed 2
// run: threads
#include "discovery/tests/portscan/PortscanTest.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/adapters/Targets.h"

namespace {
class Callbacks : public PortscanTest {
protected:
    Callbacks() : PortscanTest("portscan-callbacks=10.54.0") {}

    static void update(const HBA_NAME& port, uint32_t items)
    {
        EXPECT_EQ(HBADisc_DirectedDiscoveryUpdate(port, items), ACCEPTED);
    }
};
}  // namespace

// Orders to the test agent. 182 is the request for the list of ports, and 1b6 the request for the attributes of a port.
constexpr char SKIP_PORT_LIST_REPLY[] = "silent 182", DELAY_PORT_LIST_REPLY[] = "late 182 6000";
constexpr char SKIP_ATTRIBUTES_REPLY[] = "silent 1b6", DELAY_ATTRIBUTES_REPLY[] = "late 1b6 6000";
constexpr char REFUSE_ATTRIBUTES[] = "refuse 1b6 1 0 0";

TEST_F(Callbacks, ReportEachCycleAndWhetherItFoundChanges)
{
    ASSERT_EQ(HBADisc_StartupEx(5, ON_REQUEST, LOCAL_ONLY), ACCEPTED);
    EXPECT_EQ(HBADisc_StartupEx(5, ON_REQUEST, LOCAL_ONLY), REFUSED) << "discovery is already running";
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);
    EXPECT_EQ(waitForReason(), CYCLE);
    sim::Port& port = this->port(0xE200);
    sim::setLink(port, sim::LinkState::Unplugged);
    EXPECT_EQ(waitForReasonAfter(CYCLE), CYCLE_WITH_CHANGE);
    EXPECT_EQ(waitForReason(), CYCLE);
    sim::setLink(port, sim::LinkState::Up);
    EXPECT_EQ(waitForReasonAfter(CYCLE), CYCLE_WITH_CHANGE);

    // Both ports see the same storage system, and lose it one after the other.
    const sim::Target storage = sim::targets(port)[0];
    for (int board = 0; board < 2; ++board) {
        ASSERT_TRUE(sim::removeTarget(this->port(0xE200, board), storage.wwpn));
        EXPECT_EQ(waitForReasonAfter(CYCLE), CYCLE_WITH_CHANGE);
        EXPECT_EQ(waitForReason(), CYCLE);
    }
}

TEST_F(Callbacks, ReportWhetherARequestedPortHasChanged)
{
    // RM_GetLocalHBAInfoV4() reports that the driver also uses the ports for NVMe, but the attributes do not contain
    // this. Reading the attributes again must not count as a change.
    ASSERT_TRUE(replaceFile("/etc/modprobe.d/riz-frfc.conf", "options frfc frfc_enable_fc4_type=3\n"));
    sim::reloadDriver();
    agent.sendOrder(REFUSE_ATTRIBUTES);  // like an older agent, which does not support the attributes for discovery
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);
    for (int board = 0; board < 2; ++board)
        for (const uint32_t item : {DISC_UPDATE_ATTRIBUTES, DISC_UPDATE_TARGETS, DISC_UPDATE_VPORTS}) {
            update(wwpnOf(port(0xE200, board)), item);
            EXPECT_EQ(waitForReason(), PORT_UPDATE) << item;
        }
    update(findRemotePort(), 0);
    EXPECT_EQ(waitForReason(), PORT_UPDATE);
    sim::Port& port = this->port(0xE200);
    const sim::Target target = sim::targets(port)[0];
    ASSERT_TRUE(sim::removeTarget(port, target.wwpn));
    update(wwpnOf(port), DISC_UPDATE_ATTRIBUTES | DISC_UPDATE_VPORTS);
    EXPECT_EQ(waitForReason(), PORT_UPDATE);
    update(wwpnOf(port), 0);
    EXPECT_EQ(waitForReason(), PORT_UPDATE_WITH_CHANGE);
    EXPECT_EQ(HBADisc_DirectedDiscoveryUpdate({}, 0), REFUSED) << "no such port";
}

TEST_F(Callbacks, ReportEachPortThatIsRequestedWhileAnotherOneIsRead)
{
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);
    const HBA_NAME first = wwpnOf(port(0xE200)), second = wwpnOf(port(0xE200, 1));
    ASSERT_TRUE(sim::removeTarget(port(0xE200, 1), sim::targets(port(0xE200, 1))[0].wwpn));
    sim::HeldCall reading({.board = 0});
    update(first, 0);
    reading.waitUntilMade();
    update(second, DISC_UPDATE_TARGETS);
    update(second, DISC_UPDATE_VPORTS);
    update(findRemotePort(), 0);
    update(first, 0);  // requested again, because the running read may return old data
    reading.release();

    // Three ports are read, the first one twice. The two requests for the second port are one update.
    uint32_t sumOfReasons = 0;
    for (int end = 0; end < 4; ++end)
        sumOfReasons += waitForReason();
    EXPECT_EQ(sumOfReasons, 3 * PORT_UPDATE + PORT_UPDATE_WITH_CHANGE);
    update(findRemotePort(), 0);
    EXPECT_EQ(waitForReason(), PORT_UPDATE) << "there must be no fifth callback before this one";
}

TEST_F(Callbacks, ReportACycleWhileTheHostOfARequestedPortDoesNotReply)
{
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);
    agent.sendOrder(SKIP_ATTRIBUTES_REPLY);
    agent.sendOrder("times 1b6 1");  // only the first request gets no reply
    agent.sendOrder("forget");
    update(findRemotePort(), DISC_UPDATE_ATTRIBUTES);
    while (agent.query("opcodes").find("1b6") == std::string::npos)
        std::this_thread::sleep_for(10ms);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE);
    EXPECT_EQ(waitForReason(), PORT_UPDATE);
}

TEST_F(Callbacks, RequestedPortThatWaitsForACycleDoesNotBlockOtherRequests)
{
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);
    agent.sendOrder(SKIP_PORT_LIST_REPLY);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    update(wwpnOf(port(0xE200)), DISC_UPDATE_TARGETS);
    std::this_thread::sleep_for(1s);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), REFUSED) << "a requested cycle is already running";

    // The cycle and the update of the port can end in any order.
    const uint32_t firstReason = waitForCycleEnd();
    EXPECT_EQ(firstReason | waitForReason(), REQUESTED_CYCLE_WITH_CHANGE | PORT_UPDATE);
}

TEST_F(Callbacks, ReportLocalPortsWhileARequestedCycleWaitsForRemoteHosts)
{
    agent.sendOrder(DELAY_PORT_LIST_REPLY);
    agent.sendOrder(DELAY_ATTRIBUTES_REPLY);
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS), ACCEPTED);
    EXPECT_EQ(waitForReason(), INTERMEDIATE_UPDATE) << "the local ports must be reported early";
    EXPECT_EQ(HBADisc_InDiscoveryCycle(), 1);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), REFUSED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);
    EXPECT_EQ(HBADisc_InDiscoveryCycle(), 0);
    agent.sendOrder("normal");
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE);
}

TEST_F(Callbacks, ReportChangesOfAStoppedCycleAfterTheNextCycle)
{
    const sim::TestAgent silentHost("portscan-callbacks=10.54.0.3", "", "second_host.scn");
    silentHost.sendOrder(SKIP_PORT_LIST_REPLY);
    writeHostList("");
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);
    writeHostList("10.54.0.2\n10.54.0.3\n");
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    while (countPorts() != 3)
        std::this_thread::sleep_for(20ms);
    HBADisc_KillDiscoveryCycle();

    // On a slow machine, an intermediate update can already have reported the new ports.
    const bool isReported = hasReason();
    if (isReported) {
        EXPECT_EQ(waitForReason(), INTERMEDIATE_UPDATE);
    }
    writeHostList("10.54.0.2\n");
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), isReported ? REQUESTED_CYCLE : REQUESTED_CYCLE_WITH_CHANGE);
}

TEST_F(Callbacks, ReportRemotePortsOnceWhileLocalPortsAreReadSlowly)
{
    writeHostList("");
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, 5, ALL_HOSTS), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);
    sim::injectFault({.board = 0, .call = "GetFcpBindList", .delayMs = 7000, .takesEffect = true});
    writeHostList("10.54.0.2\n");
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    uint32_t reportedReasons = 0;
    for (uint32_t reason = 1; reason && !(reportedReasons & DISC_REASON_FORCED); reportedReasons |= reason)
        reason = waitForReason();
    EXPECT_GT(std::chrono::steady_clock::now() - start, 7s);
    EXPECT_TRUE(reportedReasons & DISC_REASON_CHANGED);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE) << "the change must be reported only once";
}

TEST_F(Callbacks, AreNotCalledWhileDiscoveryIsPaused)
{
    ASSERT_EQ(HBADisc_StartupEx(5, ON_REQUEST, LOCAL_ONLY), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);
    HBADisc_PauseDiscovery();
    while (hasReason())
        waitForReason();
    sim::setLink(port(0xE200), sim::LinkState::Unplugged);
    HBADisc_ChangeDiscoveryInterval(3600);
    std::this_thread::sleep_for(10s);
    EXPECT_FALSE(hasReason());
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);
    HBADisc_ChangeDiscoveryInterval(1);  // below the minimum of 5 s, so ignored
    EXPECT_FALSE(hasReason());
    HBADisc_ChangeDiscoveryInterval(5);
    EXPECT_EQ(waitForReason(), CYCLE) << "a new interval must begin with a cycle";
    EXPECT_EQ(waitForReason(), CYCLE);
}
