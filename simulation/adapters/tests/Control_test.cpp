// CTest runs this file on a simulated host.
#include "simulation/adapters/Control.h"

#include "simulation/adapters/FcoeChip.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using Control = AdapterTest;

TEST_F(Control, RebootBringsUpLinksThatMayComeUp)
{
    // Three ports have no link, each for a different reason. The first adapter was overheated, and has stopped.
    sim::Port& overheated = port(PELLIX);
    constexpr int CELSIUS = 110;
    constexpr bool IS_OVERHEATED = true;
    sim::setLink(overheated, sim::LinkState::Down);
    sim::setTemperature(overheated, CELSIUS, IS_OVERHEATED);
    overheated->adapter = sim::AdapterState::Dead;

    // The second port is configured to keep its link down.
    sim::Port& keptDown = port(DIREZOV_G6);
    keptDown->persistLinkDown = 1;
    sim::setLink(keptDown, sim::LinkState::Down);

    // The cable of the third port is unplugged.
    sim::Port& unplugged = port(SILVAR);
    sim::setLink(unplugged, sim::LinkState::Unplugged);

    // The reboot restarts the overheated adapter, and brings up its link. The other two ports are still unplugged or
    // configured to stay down, so their links must not come up.
    constexpr bool LOSES_POWER = true;
    sim::reboot(LOSES_POWER);
    EXPECT_EQ(overheated->adapter, sim::AdapterState::Online);
    EXPECT_EQ(overheated->overheated, 0);
    EXPECT_EQ(overheated->link, sim::LinkState::Up);
    EXPECT_EQ(keptDown->link, sim::LinkState::Down);
    EXPECT_EQ(unplugged->link, sim::LinkState::Unplugged);
}

TEST_F(Control, ColdRebootEndsMaintenanceModeOfTheFcoeChip)
{
    sim::FcoeChip& chip = sim::getFcoeChip(port(TAMREL));
    chip.isInMaintenance = true;
    EXPECT_EQ(runAdapterctl("reboot cold"), 0);
    EXPECT_FALSE(chip.isInMaintenance);
}

TEST_F(Control, AdapterctlChangesPortsAndRejectsWrongArguments)
{
    // adapterctl is a program for the shell. In most of its commands, the first argument is the board number of a port,
    // here 2.
    sim::Port& port = *simulatedAdapters().findPortByBoard(2);

    // Two commands change the state of the port: its link and its temperature.
    EXPECT_EQ(runAdapterctl("link 2 unplugged"), 0);
    EXPECT_EQ(port->link, sim::LinkState::Unplugged);
    EXPECT_EQ(runAdapterctl("temperature 2 105 overheated"), 0);
    EXPECT_EQ(port->temperature, 105);
    EXPECT_EQ(port->overheated, 1);
    EXPECT_EQ(runAdapterctl("temperature 2 45"), 0);
    EXPECT_EQ(port->overheated, 0);

    // Two commands add a target with three LUNs, and remove this target.
    const uint8_t target[8] = {0x50, 0, 0, 0, 0, 0, 1, 2};
    EXPECT_EQ(runAdapterctl("link 2 up"), 0);
    EXPECT_EQ(runAdapterctl("add-target 2 50:00:00:00:00:00:01:02 3"), 0);
    ASSERT_TRUE(sim::findTarget(port, target));
    EXPECT_EQ(sim::findTarget(port, target)->lunCount, 3u);
    EXPECT_EQ(runAdapterctl("remove-target 2 50:00:00:00:00:00:01:02"), 0);
    EXPECT_FALSE(sim::findTarget(port, target));

    // The command "fail" adds a fault: each mailbox command 0x17 fails until "heal" removes the fault.
    sim::Fault fault;
    const auto doesCommandFail = [&](int command) {
        return sim::recordCallAndApplyFault(2, "IssueMbox", command, fault);
    };
    EXPECT_EQ(runAdapterctl("fail IssueMbox board=2 command=0x17 times=0 result=1 status=0xFA >/dev/null"), 0);
    ASSERT_TRUE(doesCommandFail(0x17));
    EXPECT_EQ(fault.result, 1);
    EXPECT_EQ(fault.status, 0xFAu);
    EXPECT_EQ(runAdapterctl("heal"), 0);
    EXPECT_FALSE(doesCommandFail(0x17));

    // The name of the function can be empty. Then the mailbox command 0x81 fails in all functions that can send it.
    EXPECT_EQ(runAdapterctl("fail '' command=0x81 >/dev/null"), 0);
    EXPECT_TRUE(doesCommandFail(0x81));

    // adapterctl rejects wrong arguments.
    constexpr int USAGE_ERROR = 2;
    const char* const wrongArguments[] = {
        "",                         // no command
        "link 2",                   // no new state
        "link 99 up",               // there is no board 99
        "link 2 upwards",           // not a state of a link
        "fail IssueMbox colour=1",  // a fault has no colour
        "fail IssueMBox",           // not the name of a function: the "B" must be a "b"
        "reboot warm",              // only "reboot cold" exists
        "add-target 2 50:00",       // the name of a target has 8 bytes
    };
    for (const char* arguments : wrongArguments)
        EXPECT_EQ(runAdapterctl(std::string(arguments) + " 2>/dev/null"), USAGE_ERROR) << arguments;
}
