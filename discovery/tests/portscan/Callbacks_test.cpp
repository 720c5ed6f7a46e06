// CTest runs this file on a simulated host: --scenario small_host.scn --net portscan-calls=10.54.0.1 --clock-speed 2
// ./test.sh tsan also runs this file, to find data races.
// docs/testing.md explains the lines above.
#include <set>

#include "discovery/tests/portscan/PortscanTest.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/adapters/Targets.h"

namespace {

// The local host has two ports, with the boards 0 and 1. The remote host has one port.
class Callbacks : public PortscanTest {
protected:
    Callbacks() : PortscanTest("portscan-calls=10.54.0") {}

    // Requests that discovery reads one port again. `items` are HbaDiscUpdate flags.
    static void requestPort(const HBA_NAME& port, uint32_t items)
    {
        EXPECT_EQ(HBADisc_DirectedDiscoveryUpdate(port, items), ACCEPTED);
    }
    static constexpr uint32_t ALL_ITEMS = 0;

    static void removeFirstTarget(sim::Port& port) { ASSERT_TRUE(sim::removeTarget(port, sim::targets(port)[0].wwpn)); }

    sim::Port &firstPort = port(DIREZOV_G5), &secondPort = port(DIREZOV_G5, 1);
};

}  // namespace

TEST_F(Callbacks, ReportEachCycleAndWhetherItFoundChanges)
{
    // Cycles run every 5 seconds. The first cycle counts as a requested one. waitForReason() waits for the next
    // callback, and returns its reason.
    ASSERT_EQ(HBADisc_StartupEx(5, ON_REQUEST, LOCAL_ONLY), ACCEPTED);
    EXPECT_EQ(HBADisc_StartupEx(5, ON_REQUEST, LOCAL_ONLY), REFUSED) << "discovery is already running";
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);
    EXPECT_EQ(waitForReason(), CYCLE);

    // A cable is unplugged, and later plugged in again. Each change is reported once.
    sim::setLink(firstPort, sim::LinkState::Unplugged);
    EXPECT_EQ(waitForReasonOtherThan(CYCLE), CYCLE_WITH_CHANGE);
    EXPECT_EQ(waitForReason(), CYCLE);
    sim::setLink(firstPort, sim::LinkState::Up);
    EXPECT_EQ(waitForReasonOtherThan(CYCLE), CYCLE_WITH_CHANGE);

    // Both ports see the same storage system, and lose it one after the other. The second loss is a change, too.
    const sim::Target storage = sim::targets(firstPort)[0];
    for (sim::Port* port : {&firstPort, &secondPort}) {
        SCOPED_TRACE(testing::Message() << "board " << (*port)->board);
        ASSERT_TRUE(sim::removeTarget(*port, storage.wwpn));
        EXPECT_EQ(waitForReasonOtherThan(CYCLE), CYCLE_WITH_CHANGE);
        EXPECT_EQ(waitForReason(), CYCLE);
    }
}

TEST_F(Callbacks, ReportWhetherARequestedPortHasChanged)
{
    // A cycle and an update can read the same data from different sources. This must not look like a change:
    // - The driver also uses the local ports for NVMe. Only the cycle reads this.
    // - The agent refuses the request for the attributes, like an older agent (reason 1: unknown command). The
    //   attributes that it reports instead do not contain the link status.
    ASSERT_TRUE(replaceFile("/etc/modprobe.d/riz-frfc.conf", "options frfc frfc_enable_fc4_type=3\n"));
    sim::reloadDriver();
    agent.sendOrder(std::string("refuse ") + opcodes::DISCOVERY_ATTRIBUTES + " 1 0 0");
    startAndFindPorts();

    // Nothing has changed, so an update of any part of a port must report no change.
    for (const sim::Port* port : {&firstPort, &secondPort})
        for (const uint32_t item : {DISC_UPDATE_ATTRIBUTES, DISC_UPDATE_TARGETS, DISC_UPDATE_VPORTS}) {
            requestPort(wwpnOf(*port), item);
            EXPECT_EQ(waitForReason(), PORT_UPDATE) << "board " << (*port)->board << ", item " << item;
        }
    requestPort(findRemotePort(), ALL_ITEMS);
    EXPECT_EQ(waitForReason(), PORT_UPDATE);

    // The port has lost a target. This is only reported if the targets are read.
    removeFirstTarget(firstPort);
    requestPort(wwpnOf(firstPort), DISC_UPDATE_ATTRIBUTES | DISC_UPDATE_VPORTS);
    EXPECT_EQ(waitForReason(), PORT_UPDATE);
    requestPort(wwpnOf(firstPort), ALL_ITEMS);
    EXPECT_EQ(waitForReason(), PORT_UPDATE_WITH_CHANGE);

    EXPECT_EQ(HBADisc_DirectedDiscoveryUpdate({}, ALL_ITEMS), REFUSED) << "no such port";
}

TEST_F(Callbacks, ReportEachPortThatIsRequestedWhileAnotherOneIsRead)
{
    // After discovery has found all ports, the second port loses a target.
    startAndFindPorts();
    removeFirstTarget(secondPort);

    // While discovery is reading the first port, four other requests follow. The first port is requested again, because
    // the running read may return old data.
    sim::HeldCall reading({.board = 0});
    requestPort(wwpnOf(firstPort), ALL_ITEMS);
    reading.waitUntilCallIsMade();
    requestPort(wwpnOf(secondPort), DISC_UPDATE_TARGETS);
    requestPort(wwpnOf(secondPort), DISC_UPDATE_VPORTS);
    requestPort(findRemotePort(), ALL_ITEMS);
    requestPort(wwpnOf(firstPort), ALL_ITEMS);
    reading.release();

    // Three ports are read, the first one twice. Discovery combines the two requests for the second port into one
    // update, which finds a change. The four updates can end in any order.
    std::multiset<uint32_t> reasons;
    for (int update = 0; update < 4; ++update)
        reasons.insert(waitForReason());
    const std::multiset<uint32_t> expectedReasons = {PORT_UPDATE, PORT_UPDATE, PORT_UPDATE, PORT_UPDATE_WITH_CHANGE};
    EXPECT_EQ(reasons, expectedReasons);

    requestPort(findRemotePort(), ALL_ITEMS);
    EXPECT_EQ(waitForReason(), PORT_UPDATE) << "there must be no fifth callback before this one";
}

TEST_F(Callbacks, ReportACycleWhileTheHostOfARequestedPortDoesNotReply)
{
    startAndFindPorts();

    // The agent does not reply to the first request for the attributes of its port, but to all later ones.
    agent.carryOutWithoutReply(opcodes::DISCOVERY_ATTRIBUTES);
    agent.sendOrder(std::string("times ") + opcodes::DISCOVERY_ATTRIBUTES + " 1");  // only for the next request
    agent.sendOrder("forget");  // clears the list of received requests
    requestPort(findRemotePort(), DISC_UPDATE_ATTRIBUTES);
    while (agent.query("opcodes").find(opcodes::DISCOVERY_ATTRIBUTES) == std::string::npos)
        std::this_thread::sleep_for(10ms);

    // The cycle must end before the update of the port, which waits for the time-out of its request.
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE);
    EXPECT_EQ(waitForReason(), PORT_UPDATE);
}

TEST_F(Callbacks, RequestedPortThatWaitsForACycleDoesNotBlockOtherRequests)
{
    startAndFindPorts();

    // The cycle waits for the agent, and the update of the port waits for the cycle. A second request for a cycle must
    // be refused at once, and must not wait for the update.
    agent.carryOutWithoutReply(opcodes::PORT_LIST);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    requestPort(wwpnOf(firstPort), DISC_UPDATE_TARGETS);
    std::this_thread::sleep_for(1s);  // until the update waits for the cycle
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), REFUSED) << "a requested cycle is already running";

    // The cycle and the update of the port can end in any order. The cycle finds a change, because it loses the remote
    // port.
    const uint32_t firstReason = waitForCycleEnd();
    EXPECT_EQ(firstReason | waitForReason(), REQUESTED_CYCLE_WITH_CHANGE | PORT_UPDATE);
}

TEST_F(Callbacks, ReportLocalPortsWhileARequestedCycleWaitsForRemoteHosts)
{
    // The agent replies to each request only after 6 seconds. The first cycle is still running when the local ports are
    // reported.
    agent.delayReplies(opcodes::PORT_LIST, 6000);
    agent.delayReplies(opcodes::DISCOVERY_ATTRIBUTES, 6000);
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, ALL_HOSTS), ACCEPTED);
    EXPECT_EQ(waitForReason(), INTERMEDIATE_UPDATE) << "the local ports must be reported early";
    EXPECT_EQ(HBADisc_InDiscoveryCycle(), 1);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), REFUSED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);
    EXPECT_EQ(HBADisc_InDiscoveryCycle(), 0);

    // The next cycle finds no change.
    agent.replyNormally();
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE);
}

TEST_F(Callbacks, ReportChangesOfAStoppedCycleAfterTheNextCycle)
{
    // A cycle is stopped after it has added a port. Its end is not reported, so the next cycle must report the new
    // port.
    const sim::TestAgent silentHost("portscan-calls=10.54.0.3", "", "second_host.scn");
    silentHost.carryOutWithoutReply(opcodes::PORT_LIST);
    writeHostList("");
    startAndFindPorts();

    // The host list now contains the usual remote host and the silent one. The cycle adds the port of the usual host,
    // and is then stopped while it waits for the silent host.
    constexpr int PORTS_WITHOUT_SILENT_HOST = 3;
    writeHostList("10.54.0.2\n10.54.0.3\n");
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    while (countPorts() != PORTS_WITHOUT_SILENT_HOST)
        std::this_thread::sleep_for(20ms);
    HBADisc_KillDiscoveryCycle();

    // On a slow machine, an intermediate update can already have reported the new port. If there was no such update,
    // the next cycle must report the port.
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
    // Out-of-band cycles run every 5 seconds.
    writeHostList("");
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, 5, ALL_HOSTS), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);

    // Reading the first local port takes 7 seconds. Meanwhile, discovery finds a remote port. The cycle must wait for
    // the local port, and the remote port must be reported.
    constexpr bool SUCCEEDS_AFTER_DELAY = true;
    sim::injectFault({.board = 0, .call = "GetFcpBindList", .delayMs = 7000, .callTakesEffect = SUCCEEDS_AFTER_DELAY});
    writeHostList("10.54.0.2\n");
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    uint32_t reportedReasons = 0;
    while (!(reportedReasons & DISC_REASON_FORCED)) {
        const uint32_t reason = waitForReason();
        if (reason == 0)
            break;  // waitForReason() has reached its time limit
        reportedReasons |= reason;
    }
    EXPECT_GT(std::chrono::steady_clock::now() - start, 7s);
    EXPECT_TRUE(reportedReasons & DISC_REASON_CHANGED) << "the new port has not been reported";

    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE) << "the change must be reported only once";
}

TEST_F(Callbacks, AreNotCalledWhileDiscoveryIsPaused)
{
    // Cycles run every 5 seconds.
    ASSERT_EQ(HBADisc_StartupEx(5, ON_REQUEST, LOCAL_ONLY), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);

    // During the pause, a cable is unplugged. Even a new interval does not end the pause.
    HBADisc_PauseDiscovery();
    forgetReasons();
    sim::setLink(firstPort, sim::LinkState::Unplugged);
    HBADisc_ChangeDiscoveryInterval(3600);
    std::this_thread::sleep_for(10s);
    EXPECT_FALSE(hasReason()) << "a callback has come during the pause";

    // A requested cycle ends the pause, and reports the change.
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), ACCEPTED);
    EXPECT_EQ(waitForCycleEnd(), REQUESTED_CYCLE_WITH_CHANGE);

    // A new interval begins with a cycle. But 1 second is below the minimum of 5 seconds, so it is ignored.
    HBADisc_ChangeDiscoveryInterval(1);
    EXPECT_FALSE(hasReason()) << "an interval below the minimum must not start a cycle";
    HBADisc_ChangeDiscoveryInterval(5);
    EXPECT_EQ(waitForReason(), CYCLE) << "a new interval must begin with a cycle";
    EXPECT_EQ(waitForReason(), CYCLE);
}
