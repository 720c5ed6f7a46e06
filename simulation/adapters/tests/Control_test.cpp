// run: simhost
#include "simulation/adapters/Control.h"

#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using Control = AdapterTest;

TEST_F(Control, RebootBringsUpLinksThatMayComeUp)
{
    // The first link may come up. The second is configured to stay down, and the third has no cable.
    sim::Port& down = port(0xF100);
    sim::Port& persistentlyDown = port(0xE300);
    sim::Port& unplugged = port(0xE100);
    persistentlyDown->persistLinkDown = 1;
    sim::setLink(down, sim::LinkState::Down);
    sim::setLink(persistentlyDown, sim::LinkState::Down);
    sim::setLink(unplugged, sim::LinkState::Unplugged);
    sim::setTemperature(down, 110, true);
    down->adapter = sim::AdapterState::Dead;

    constexpr bool IS_COLD = true;
    sim::reboot(IS_COLD);
    EXPECT_EQ(down->adapter, sim::AdapterState::Online);
    EXPECT_EQ(down->overheated, 0);
    EXPECT_EQ(down->link, sim::LinkState::Up);
    EXPECT_EQ(persistentlyDown->link, sim::LinkState::Down);
    EXPECT_EQ(unplugged->link, sim::LinkState::Unplugged);
}

TEST_F(Control, AdapterctlChangesAdapters)
{
    sim::Port& port = *store().findPortByBoard(2);

    // State of a port
    EXPECT_EQ(adapterctl("link 2 unplugged"), 0);
    EXPECT_EQ(port->link, sim::LinkState::Unplugged);
    EXPECT_EQ(adapterctl("temperature 2 105 overheated"), 0);
    EXPECT_EQ(port->temperature, 105);
    EXPECT_EQ(port->overheated, 1);

    // Targets
    const uint8_t target[8] = {0x50, 0, 0, 0, 0, 0, 1, 2};
    EXPECT_EQ(adapterctl("link 2 up"), 0);
    EXPECT_EQ(adapterctl("add-target 2 50:00:00:00:00:00:01:02 3"), 0);
    ASSERT_TRUE(sim::findTarget(port, target));
    EXPECT_EQ(sim::findTarget(port, target)->lunCount, 3u);
    EXPECT_EQ(adapterctl("remove-target 2 50:00:00:00:00:00:01:02"), 0);
    EXPECT_FALSE(sim::findTarget(port, target));

    // Faults. Without the name of a function, the command fails in each function that sends it.
    EXPECT_EQ(adapterctl("fail IssueMbox board=2 command=0x17 times=0 result=1 status=0xFA >/dev/null"), 0);
    sim::Fault fault;
    ASSERT_TRUE(sim::applyFaultBeforeCall(2, "IssueMbox", 0x17, fault));
    EXPECT_EQ(fault.result, 1);
    EXPECT_EQ(fault.status, 0xFAu);
    EXPECT_EQ(adapterctl("heal"), 0);
    EXPECT_FALSE(sim::applyFaultBeforeCall(2, "IssueMbox", 0x17, fault));
    EXPECT_EQ(adapterctl("fail '' command=0x81 >/dev/null"), 0);
    EXPECT_TRUE(sim::applyFaultBeforeCall(2, "IssueMbox", 0x81, fault));

    // Wrong arguments
    constexpr int USAGE_ERROR = 2;
    for (const char* wrong : {"", "link 2", "link 99 up", "link 2 upwards", "fail IssueMbox colour=1", "fail IssueMBox",
                              "reboot warm", "add-target 2 50:00"})
        EXPECT_EQ(adapterctl(std::string(wrong) + " 2>/dev/null"), USAGE_ERROR) << wrong;
}
