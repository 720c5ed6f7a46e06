// run: simhost --scenario small_host.scn --net portscan-callbacks=10.54.0.1 --speed 4
#include "discovery/portscantests/PortscanTest.h"
#include "platform/adapters/Targets.h"

namespace {
class Callbacks : public PortscanTest {
protected:
    Callbacks() : PortscanTest("portscan-callbacks=10.54.0") {}

    // Whether the request was accepted; the one before may still be at its end.
    static void update(const HBA_NAME& port, uint32_t items)
    {
        while (!HBADisc_DirectedDiscoveryUpdate(port, items))
            std::this_thread::sleep_for(10ms);
    }
};
}  // namespace

TEST_F(Callbacks, TellOfEachCycleAndOfChanges)
{
    ASSERT_EQ(HBADisc_StartupEx(5, ON_REQUEST, 1), 1);
    EXPECT_EQ(HBADisc_StartupEx(5, ON_REQUEST, 1), 0);
    EXPECT_EQ(nextReason(), 7u);
    EXPECT_EQ(nextReason(), 1u);
    sim::Port& port = this->port(0xE200);
    sim::setLink(port, sim::LinkState::Unplugged);
    EXPECT_EQ(nextReasonBut(1), 5u);
    EXPECT_EQ(nextReason(), 1u);
    sim::setLink(port, sim::LinkState::Up);
    EXPECT_EQ(nextReasonBut(1), 5u);

    const sim::Target storage = sim::targets(port)[0];
    for (int board = 0; board < 2; ++board)
        ASSERT_TRUE(sim::removeTarget(this->port(0xE200, board), storage.wwpn));
    EXPECT_EQ(nextReasonBut(1), 5u);
    EXPECT_EQ(nextReason(), 1u);
}

TEST_F(Callbacks, TellWhetherARequestedPortChanged)
{
    // Only the summary of a local port tells that it is offered for NVMe, too.
    ASSERT_TRUE(replaceFile("/etc/modprobe.d/riz-frfc.conf", "options frfc frfc_enable_fc4_type=3\n"));
    sim::reloadDriver();
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, 0), 1);
    EXPECT_EQ(nextReason(), 7u);
    for (int board = 0; board < 2; ++board)
        for (const uint32_t item : {DISC_UPDATE_ATTRIBUTES, DISC_UPDATE_TARGETS, DISC_UPDATE_VPORTS}) {
            update(nameOf(port(0xE200, board)), item);
            EXPECT_EQ(nextReason(), 9u) << item;
        }
    sim::Port& port = this->port(0xE200);
    const sim::Target target = sim::targets(port)[0];
    ASSERT_TRUE(sim::removeTarget(port, target.wwpn));
    update(nameOf(port), DISC_UPDATE_ATTRIBUTES | DISC_UPDATE_VPORTS);
    EXPECT_EQ(nextReason(), 9u);
    update(nameOf(port), 0);
    EXPECT_EQ(nextReason(), 13u);
    EXPECT_EQ(HBADisc_DirectedDiscoveryUpdate({}, 0), 0) << "no such port";
}

TEST_F(Callbacks, TellInBetweenWhileOtherHostsLetARequestedCycleWait)
{
    constexpr char PORTS_AFTER_6_S[] = "late 182 6000", ATTRIBUTES_AFTER_6_S[] = "late 1b6 6000";
    agent.tell(PORTS_AFTER_6_S);
    agent.tell(ATTRIBUTES_AFTER_6_S);
    ASSERT_EQ(HBADisc_StartupEx(ON_REQUEST, ON_REQUEST, 0), 1);
    EXPECT_EQ(nextReason(), 20u) << "the ports of this host are there";
    EXPECT_EQ(HBADisc_InDiscoveryCycle(), 1);
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 0);
    EXPECT_EQ(nextReason(), 7u);
    EXPECT_EQ(HBADisc_InDiscoveryCycle(), 0);
    agent.tell("normal");
    EXPECT_EQ(HBADisc_StartDiscoveryCycle(), 1);
    EXPECT_EQ(nextReason(), 3u);
}
