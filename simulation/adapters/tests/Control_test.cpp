// CTest runs this file with: simhost
#include "simulation/adapters/Control.h"

#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using Control = AdapterTest;

TEST_F(Control, RebootBringsUpLinksThatMayComeUp)
{
    // All three links are down. Only the first one may come up: the second one is configured to stay down, and the
    // third one has no cable.
    sim::Port& down = port(PELLIX);
    sim::Port& persistentlyDown = port(DIREZOV_G6);
    sim::Port& unplugged = port(SILVAR);
    persistentlyDown->persistLinkDown = 1;
    sim::setLink(down, sim::LinkState::Down);
    sim::setLink(persistentlyDown, sim::LinkState::Down);
    sim::setLink(unplugged, sim::LinkState::Unplugged);

    // The first adapter is also overheated, and has stopped. After the reboot, it must be online again.
    constexpr int CELSIUS = 110;
    constexpr bool IS_OVERHEATED = true, LOSES_POWER = true;
    sim::setTemperature(down, CELSIUS, IS_OVERHEATED);
    down->adapter = sim::AdapterState::Dead;

    sim::reboot(LOSES_POWER);
    EXPECT_EQ(down->adapter, sim::AdapterState::Online);
    EXPECT_EQ(down->overheated, 0);
    EXPECT_EQ(down->link, sim::LinkState::Up);
    EXPECT_EQ(persistentlyDown->link, sim::LinkState::Down);
    EXPECT_EQ(unplugged->link, sim::LinkState::Unplugged);
}

TEST_F(Control, AdapterctlChangesAdapters)
{
    // The first argument of most commands is the board.
    sim::Port& port = *store().findPortByBoard(2);

    // The state of a port
    EXPECT_EQ(adapterctl("link 2 unplugged"), 0);
    EXPECT_EQ(port->link, sim::LinkState::Unplugged);
    EXPECT_EQ(adapterctl("temperature 2 105 overheated"), 0);
    EXPECT_EQ(port->temperature, 105);
    EXPECT_EQ(port->overheated, 1);

    // Targets. The last argument is the number of LUNs.
    const uint8_t target[8] = {0x50, 0, 0, 0, 0, 0, 1, 2};
    EXPECT_EQ(adapterctl("link 2 up"), 0);
    EXPECT_EQ(adapterctl("add-target 2 50:00:00:00:00:00:01:02 3"), 0);
    ASSERT_TRUE(sim::findTarget(port, target));
    EXPECT_EQ(sim::findTarget(port, target)->lunCount, 3u);
    EXPECT_EQ(adapterctl("remove-target 2 50:00:00:00:00:00:01:02"), 0);
    EXPECT_FALSE(sim::findTarget(port, target));

    // Faults: the mailbox command 0x17 fails until "heal" removes the fault.
    sim::Fault fault;
    const auto doesCommandFail = [&](int command) { return sim::applyFaultBeforeCall(2, "IssueMbox", command, fault); };
    EXPECT_EQ(adapterctl("fail IssueMbox board=2 command=0x17 times=0 result=1 status=0xFA >/dev/null"), 0);
    ASSERT_TRUE(doesCommandFail(0x17));
    EXPECT_EQ(fault.result, 1);
    EXPECT_EQ(fault.status, 0xFAu);
    EXPECT_EQ(adapterctl("heal"), 0);
    EXPECT_FALSE(doesCommandFail(0x17));

    // Without the name of a function, the command fails in each function that sends it.
    EXPECT_EQ(adapterctl("fail '' command=0x81 >/dev/null"), 0);
    EXPECT_TRUE(doesCommandFail(0x81));

    // Wrong arguments: too few, an unknown board, and unknown or incomplete values
    constexpr int USAGE_ERROR = 2;
    for (const char* wrong : {"", "link 2", "link 99 up", "link 2 upwards", "fail IssueMbox colour=1", "fail IssueMBox",
                              "reboot warm", "add-target 2 50:00"})
        EXPECT_EQ(adapterctl(std::string(wrong) + " 2>/dev/null"), USAGE_ERROR) << wrong;
}
