// run: simhost --scenario out_of_service.scn --speed 10
//
// A process is killed while it has a port out of service.
#include "RmAttributes.h"
#include "RmLibrary.h"
#include "platform/adapters/FcoeChip.h"
#include "platform/testing/Actor.h"
#include "rmapi/diag/tests/DiagTest.h"

namespace {

void selfTest(HBA_NAME port)
{
    uint32_t handle = 0;
    RM_DiagRunPOST(HERE, port, &handle);
}

void loopback(HBA_NAME port)
{
    uint32_t handle = 0;
    RM_DiagLoopBackTest(HERE, port, 1, 10, 0, &handle);
}

void dump(HBA_NAME port)
{
    RM_GenerateDump(HERE, port);
}

void readCounters(HBA_NAME port)
{
    uint32_t block[1024], size = sizeof block;
    RM_GetPortStatistics(HERE, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
}

void takeAndGiveBack(HBA_NAME port)
{
    EXPECT_TRUE(AdapterLock(RizGetBoardNumber(&port)));
}

class KilledHolder : public AdapterTest {
protected:
    static void killIn(const sim::Port& port, void (*work)(HBA_NAME), sim::Fault call)
    {
        call.board = port->board;
        call.holds = true;
        const int held = sim::inject(call);
        const Actor victim([&] {
            RM_InitLib();
            work(nameOf(port));
            pause();
        });
        EXPECT_TRUE(eventually([&] { return sim::isHolding(held); }));
    }

    // How many calls another process makes to the adapter when it only takes the port.
    static uint32_t callsOfNextHolder(const sim::Port& port)
    {
        Actor next([&] {
            RM_InitLib();
            sim::resetCallCounts();
            takeAndGiveBack(nameOf(port));
        });
        EXPECT_TRUE(next.endsWell());
        return sim::callCount(port->board);
    }

    static bool carriesTraffic(const sim::Port& port)
    {
        const std::lock_guard lock(port);
        return sim::isOnline(port) && !(port->deviceId == 0xFE05 && sim::fcoeChipOf(port).maintenance);
    }
};

}  // namespace

TEST_F(KilledHolder, TheNextOneBringsThePortBack)
{
    const struct {
        uint16_t device;
        void (*work)(HBA_NAME);
        sim::Fault place;
    } cases[] = {
        {0xF100, selfTest, {.command = 0x1A}},
        {0xF100, dump, {.call = "KDL_SetDumpEnv", .skip = 4}},
        {0xE300, loopback, {.call = "KDL_RunLoopbackTest"}},
        {0xFE05, dump, {.call = sim::CHIP_CALL, .command = 0x102, .skip = 1}},
    };
    for (const auto& [device, work, place] : cases) {
        SCOPED_TRACE(device);
        killIn(port(device), work, place);
        EXPECT_FALSE(carriesTraffic(port(device)));
        EXPECT_GT(callsOfNextHolder(port(device)), 0u);
        EXPECT_TRUE(carriesTraffic(port(device)));
        EXPECT_EQ(callsOfNextHolder(port(device)), 0u) << "once is enough";
    }
}

TEST_F(KilledHolder, AlsoWhenOneIsKilledAtThat)
{
    const sim::Port& adapter = port(0xE300);
    killIn(adapter, loopback, {.call = "KDL_RunLoopbackTest"});
    killIn(adapter, takeAndGiveBack, {.call = "KDL_EndLoopback"});
    callsOfNextHolder(adapter);
    EXPECT_TRUE(carriesTraffic(adapter));
}

TEST_F(KilledHolder, APortThatIsBackInServiceIsLeftAlone)
{
    const sim::Port& adapter = port(0xE300);
    killIn(adapter, loopback, {.call = "KDL_RunLoopbackTest"});
    EXPECT_TRUE(Actor([&] { KDL_EndLoopback(adapter->board); }).endsWell());  // as another program would
    ASSERT_TRUE(carriesTraffic(adapter));
    callsOfNextHolder(adapter);
    EXPECT_EQ(sim::callCount(adapter->board, "KDL_EndLoopback"), 0u);
}

TEST_F(KilledHolder, APortThatDoesNotComeBackIsNotReset)
{
    killIn(port(0xF100), selfTest, {.command = 0x1A});
    killIn(port(0xE300), loopback, {.call = "KDL_RunLoopbackTest"});
    sim::inject({.call = "KDL_SetDumpEnv", .result = KDL_ENV_WARM_START});
    sim::inject({.call = "KDL_EndLoopback", .result = KDL_FAILED});
    for (const uint16_t device : {0xF100, 0xE300}) {
        EXPECT_GT(callsOfNextHolder(port(device)), 0u);
        EXPECT_FALSE(carriesTraffic(port(device)));
        EXPECT_EQ(sim::callCount(port(device)->board, "KDL_ResetAdapter"), 0u);
    }
}

// It may have been writing flash, which no reset must follow.
TEST_F(KilledHolder, WhoHadThePortInServiceLeavesNothingToDo)
{
    const sim::Port& adapter = port(0xE300);
    killIn(adapter, loopback, {.call = "KDL_RunLoopbackTest"});
    killIn(adapter, readCounters, {.call = "HBA_GetPortStatistics"});
    EXPECT_EQ(callsOfNextHolder(adapter), 0u);
}
