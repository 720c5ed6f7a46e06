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
        EXPECT_EQ(HBADisc_DirectedDiscoveryUpdate(port, items), 1);
    }
};
}  // namespace

TEST_F(Callbacks, TellOfEachCycleAndOfChanges)
{
    ASSERT_EQ(HBADisc_StartupEx(5, ON_REQUEST, 1), 1);
    EXPECT_EQ(HBADisc_StartupEx(5, ON_REQUEST, 1), 0);
    EXPECT_EQ(waitForCycleEnd(), 7u);
    EXPECT_EQ(waitForReason(), 1u);
    sim::Port& port = this->port(0xE200);
    sim::setLink(port, sim::LinkState::Unplugged);
    EXPECT_EQ(waitForOtherReason(1), 5u);
    EXPECT_EQ(waitForReason(), 1u);
    sim::setLink(port, sim::LinkState::Up);
    EXPECT_EQ(waitForOtherReason(1), 5u);

    const sim::Target storage = sim::targets(port)[0];
    for (int board = 0; board < 2; ++board) {  // the second port sees it after the first one has lost it
        ASSERT_TRUE(sim::removeTarget(this->port(0xE200, board), storage.wwpn));
        EXPECT_EQ(waitForOtherReason(1), 5u);
        EXPECT_EQ(waitForReason(), 1u);
    }
}

TEST_F(Callbacks, TellWhetherARequestedPortChanged)
{
    // Only the summary of a local port tells that it is offered for NVMe, too.
    ASSERT_TRUE(replaceFile("/etc/modprobe.d/riz-frfc.conf", "options frfc frfc_enable_fc4_type=3\n"));
    sim::reloadDriver();
    agent.sendOrder("refuse 1b6 1 0 0");  // it is of an older kind, which does not know attributes for discovery
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, 0), 1);
    EXPECT_EQ(waitForCycleEnd(), 7u);
    for (int board = 0; board < 2; ++board)
        for (const uint32_t item : {DISC_UPDATE_ATTRIBUTES, DISC_UPDATE_TARGETS, DISC_UPDATE_VPORTS}) {
            update(wwpnOf(port(0xE200, board)), item);
            EXPECT_EQ(waitForReason(), 9u) << item;
        }
    update(findRemotePort(), 0);
    EXPECT_EQ(waitForReason(), 9u);
    sim::Port& port = this->port(0xE200);
    const sim::Target target = sim::targets(port)[0];
    ASSERT_TRUE(sim::removeTarget(port, target.wwpn));
    update(wwpnOf(port), DISC_UPDATE_ATTRIBUTES | DISC_UPDATE_VPORTS);
    EXPECT_EQ(waitForReason(), 9u);
    update(wwpnOf(port), 0);
    EXPECT_EQ(waitForReason(), 13u);
    EXPECT_EQ(HBADisc_DirectedDiscoveryUpdate({}, 0), 0) << "no such port";
}

TEST_F(Callbacks, TellOfEachPortThatIsRequestedWhileOneIsRead)
{
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, 0), 1);
    EXPECT_EQ(waitForCycleEnd(), 7u);
    const HBA_NAME first = wwpnOf(port(0xE200)), second = wwpnOf(port(0xE200, 1));
    ASSERT_TRUE(sim::removeTarget(port(0xE200, 1), sim::targets(port(0xE200, 1))[0].wwpn));
    sim::HeldCall reading({.board = 0});
    update(first, 0);
    reading.waitUntilMade();
    update(second, DISC_UPDATE_TARGETS);
    update(second, DISC_UPDATE_VPORTS);
    update(findRemotePort(), 0);
    update(first, 0);  // what is read already may be out of date
    reading.release();
    uint32_t reasons = 0;
    for (int end = 0; end < 4; ++end)
        reasons += waitForReason();
    EXPECT_EQ(reasons, 3 * 9u + 13);
    update(findRemotePort(), 0);
    EXPECT_EQ(waitForReason(), 9u) << "and no more ends than that";
}

TEST_F(Callbacks, OfACycleComeBeforeThatOfAPortWhoseHostIsSilent)
{
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, 0), 1);
    EXPECT_EQ(waitForCycleEnd(), 7u);
    agent.sendOrder("silent 1b6");
    agent.sendOrder("times 1b6 1");
    agent.sendOrder("forget");
    update(findRemotePort(), DISC_UPDATE_ATTRIBUTES);
    while (agent.query("opcodes").find("1b6") == std::string::npos)
        std::this_thread::sleep_for(10ms);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 1);
    EXPECT_EQ(waitForCycleEnd(), 3u);
    EXPECT_EQ(waitForReason(), 9u);
}

TEST_F(Callbacks, OfAPortThatWaitForACycleKeepNobodyFromAskingForOne)
{
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, 0), 1);
    EXPECT_EQ(waitForCycleEnd(), 7u);
    agent.sendOrder("silent 182");
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 1);
    update(wwpnOf(port(0xE200)), DISC_UPDATE_TARGETS);
    std::this_thread::sleep_for(1s);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 0) << "one is running";
    const uint32_t firstEnd = waitForCycleEnd();
    EXPECT_EQ(firstEnd | waitForReason(), 7u | 9u);
}

TEST_F(Callbacks, TellInBetweenWhileOtherHostsLetARequestedCycleWait)
{
    constexpr char PORTS_AFTER_6_S[] = "late 182 6000", ATTRIBUTES_AFTER_6_S[] = "late 1b6 6000";
    agent.sendOrder(PORTS_AFTER_6_S);
    agent.sendOrder(ATTRIBUTES_AFTER_6_S);
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, 0), 1);
    EXPECT_EQ(waitForReason(), 20u) << "the ports of this host are there";
    EXPECT_EQ(HBADisc_InDiscoveryCycle(), 1);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 0);
    EXPECT_EQ(waitForCycleEnd(), 7u);
    EXPECT_EQ(HBADisc_InDiscoveryCycle(), 0);
    agent.sendOrder("normal");
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 1);
    EXPECT_EQ(waitForCycleEnd(), 3u);
}

TEST_F(Callbacks, TellLaterWhatAStoppedCycleChanged)
{
    const sim::TestAgent silent("portscan-callbacks=10.54.0.3", "", "second_host.scn");
    silent.sendOrder("silent 182");
    writeHostList("");
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, 0), 1);
    EXPECT_EQ(waitForCycleEnd(), 7u);
    writeHostList("10.54.0.2\n10.54.0.3\n");
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 1);
    while (countPorts() != 3)
        std::this_thread::sleep_for(20ms);
    HBADisc_KillDiscoveryCycle();
    const bool isTold = hasReason();  // on a slow machine
    if (isTold) {
        EXPECT_EQ(waitForReason(), 20u);
    }
    writeHostList("10.54.0.2\n");
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 1);
    EXPECT_EQ(waitForCycleEnd(), isTold ? 3u : 7u);
}

TEST_F(Callbacks, TellOfAnotherHostWhenTheLocalPartOutlastsTheirInterval)
{
    writeHostList("");
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, 5, 0), 1);
    EXPECT_EQ(waitForCycleEnd(), 7u);
    sim::injectFault({.board = 0, .call = "GetFcpBindList", .delayMs = 7000, .takesEffect = true});
    writeHostList("10.54.0.2\n");
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 1);
    uint32_t told = 0;
    for (uint32_t reason = 1; reason && !(told & DISC_REASON_FORCED); told |= reason)
        reason = waitForReason();
    EXPECT_GT(std::chrono::steady_clock::now() - start, 7s);
    EXPECT_TRUE(told & DISC_REASON_CHANGED);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 1);
    EXPECT_EQ(waitForCycleEnd(), 3u) << "it is told once";
}

TEST_F(Callbacks, RestWhileDiscoveryIsPaused)
{
    ASSERT_EQ(HBADisc_StartupEx(5, ON_REQUEST, 1), 1);
    EXPECT_EQ(waitForCycleEnd(), 7u);
    HBADisc_PauseDiscovery();
    while (hasReason())
        waitForReason();
    sim::setLink(port(0xE200), sim::LinkState::Unplugged);
    HBADisc_ChangeDiscoveryInterval(3600);
    std::this_thread::sleep_for(10s);
    EXPECT_FALSE(hasReason());
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 1);
    EXPECT_EQ(waitForCycleEnd(), 7u);
    HBADisc_ChangeDiscoveryInterval(1);  // too short to be taken
    EXPECT_FALSE(hasReason());
    HBADisc_ChangeDiscoveryInterval(5);
    EXPECT_EQ(waitForReason(), 1u) << "at once";
    EXPECT_EQ(waitForReason(), 1u);
}
