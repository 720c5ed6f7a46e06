// run: simhost --scenario out_of_service.scn --speed 10
//
// Ports that somebody has left out of service, as a process that is killed leaves them.
#include <chrono>

#include "RmAttributes.h"
#include "RmLibrary.h"
#include "common/locks/SemaphoresHolders.h"
#include "common/locks/SemaphoresMarks.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "simulation/adapters/FcoeChip.h"
#include "simulation/adapters/Restart.h"
#include "simulation/testing/ChildProcess.h"

namespace {

void selfTest(HBA_NAME port)
{
    uint32_t handle = 0;
    RM_DiagRunPOST(LOCAL_HOST, port, &handle);
}

void loopback(HBA_NAME port)
{
    uint32_t handle = 0;
    RM_DiagLoopBackTest(LOCAL_HOST, port, 1, 10, 0, &handle);
}

void dump(HBA_NAME port)
{
    RM_GenerateDump(LOCAL_HOST, port);
}

void readCounters(HBA_NAME port)
{
    uint32_t block[1024], size = sizeof block;
    RM_GetPortStatistics(LOCAL_HOST, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
}

void takeAndGiveBack(HBA_NAME port)
{
    EXPECT_TRUE(AdapterLock(RizGetBoardNumber(&port)));
}

// The process starts no library, and so has no restorer.
uint8_t exchangeMarks(const sim::Port& port, uint8_t marks)
{
    startLocalAdapters();
    const AdapterLock lock(port->board);
    const uint8_t found = readPortMarks(port->board).value_or(0xFF);
    clearPortMarks(port->board, found);
    addPortMarks(port->board, marks);
    return found;
}

class KilledHolder : public AdapterTest {
protected:
    KilledHolder()
    {
        for (const uint16_t device : {0xF100, 0xE300, 0xFE05})
            leave(port(device), 0);
    }

    static void leave(const sim::Port& port, uint8_t marks)
    {
        EXPECT_TRUE(ChildProcess([&] { exchangeMarks(port, marks); }).waitForSuccess());
    }
    static void expectMarks(const sim::Port& port, uint8_t marks)
    {
        EXPECT_TRUE(ChildProcess([&] { EXPECT_EQ(exchangeMarks(port, marks), marks); }).waitForSuccess());
    }

    static void killIn(const sim::Port& port, void (*work)(HBA_NAME), sim::Fault call)
    {
        call.board = port->board;
        call.blocksCall = true;
        const int held = sim::injectFault(call);
        const ChildProcess victim([&] {
            RM_InitLib();
            work(wwpnOf(port));
            pause();
        });
        EXPECT_TRUE(waitUntil([&] { return sim::isHoldingCall(held); }));
    }

    // How many calls another process makes to the adapter when it only takes the port.
    static uint32_t callsOfNextHolder(const sim::Port& port, const sim::Fault& fault = {.call = "none"})
    {
        ChildProcess next([&] {
            RM_InitLib();
            sim::resetCallCounts();
            sim::injectFault(fault);
            takeAndGiveBack(wwpnOf(port));
        });
        EXPECT_TRUE(next.waitForSuccess());
        return sim::callCount(port->board);
    }

    static bool carriesTraffic(const sim::Port& port)
    {
        const std::lock_guard lock(port);
        return sim::isOnline(port) && !(port->deviceId == 0xFE05 && sim::fcoeChipOf(port).isInMaintenance);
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
    EXPECT_TRUE(ChildProcess([&] { KDL_EndLoopback(adapter->board); }).waitForSuccess());  // as another program would
    ASSERT_TRUE(carriesTraffic(adapter));
    callsOfNextHolder(adapter);
    EXPECT_EQ(sim::callCount(adapter->board, "KDL_EndLoopback"), 0u);
}

TEST_F(KilledHolder, APortThatDoesNotComeBackIsNotReset)
{
    killIn(port(0xF100), selfTest, {.command = 0x1A});
    killIn(port(0xE300), loopback, {.call = "KDL_RunLoopbackTest"});
    sim::injectFault({.call = "KDL_SetDumpEnv", .times = 0, .result = KDL_ENV_WARM_START});
    sim::injectFault({.call = "KDL_EndLoopback", .result = KDL_FAILED});
    for (const uint16_t device : {0xF100, 0xE300}) {
        EXPECT_GT(callsOfNextHolder(port(device)), 0u);
        EXPECT_FALSE(carriesTraffic(port(device)));
        EXPECT_EQ(sim::callCount(port(device)->board, "KDL_ResetAdapter"), 0u);
    }

    sim::Port& exclusive = port(0xFE05);
    sim::setEnvironment(exclusive, sim::AdapterState::Offline);
    leave(exclusive, IN_EXCLUSIVE_ACCESS);
    sim::injectFault({.call = "SetBrdEnv", .times = 0, .result = KDL_FAILED});
    callsOfNextHolder(exclusive);
    EXPECT_EQ(sim::callCount(exclusive->board, "SetBrdEnv"), 1u) << "a dead adapter may take long for each";
    sim::removeAllFaults();
    sim::setEnvironment(exclusive, sim::AdapterState::Online);
    leave(exclusive, RESET_DUE);
    {
        const std::lock_guard lock(exclusive);
        exclusive->link = sim::LinkState::Down;
    }
    sim::injectFault({.call = "SetBrdEnv", .times = 0, .result = KDL_FAILED});
    callsOfNextHolder(exclusive);
    EXPECT_EQ(sim::callCount(exclusive->board, "SetBrdEnv"), 2u) << "off line, and back";
}

// It may have been writing flash, which no reset must follow.
TEST_F(KilledHolder, WhoHadThePortInServiceLeavesNothingToDo)
{
    const sim::Port& adapter = port(0xE300);
    killIn(adapter, loopback, {.call = "KDL_RunLoopbackTest"});
    killIn(adapter, readCounters, {.call = "HBA_GetPortStatistics"});
    EXPECT_EQ(callsOfNextHolder(adapter), 0u);
}

TEST_F(KilledHolder, OnlyAPortWithoutLinkIsReset)
{
    using enum sim::LinkState;
    using enum sim::AdapterState;
    constexpr sim::Fault NONE{.call = "none"},
        UNREADABLE{.call = "HBA_GetAdapterPortAttributes", .times = 0, .result = 1};
    const struct {
        const char* what;
        uint8_t marks, stay;
        sim::LinkState link;
        sim::AdapterState state;
        sim::Fault fault;
        uint32_t resets;
    } cases[] = {
        {"link test", IN_LINK_TEST, 0, Down, Online, NONE, 1},
        {"due reset", RESET_DUE, 0, Down, Online, NONE, 1},
        {"loopback", IN_LOOPBACK, 0, Down, Online, NONE, 0},
        {"back already", 0x7F & ~IN_CHIP_MAINTENANCE, KERNEL_WRITTEN, Up, Online, NONE, 0},
        {"unknown", IN_LINK_TEST | RESET_DUE | IN_LOOPBACK, IN_LINK_TEST | RESET_DUE | IN_LOOPBACK, Down, Online,
         UNREADABLE, 0},
        {"off line", RESET_DUE, RESET_DUE, Down, Offline, NONE, 0},
        {"driver has it back", IN_EXCLUSIVE_ACCESS | RESET_DUE, 0, Down, Offline, NONE, 0},
        {"no matter of ours", KERNEL_WRITTEN, KERNEL_WRITTEN, Down, Online, NONE, 0},
    };
    const sim::Port& adapter = port(0xE300);
    for (const auto& row : cases) {
        SCOPED_TRACE(row.what);
        leave(adapter, row.marks);
        {
            const std::lock_guard lock(adapter);
            adapter->link = row.link;
            adapter->adapter = row.state;
        }
        callsOfNextHolder(adapter, row.fault);
        sim::removeAllFaults();
        EXPECT_EQ(sim::callCount(adapter->board, "KDL_ResetAdapter"), row.resets);
        expectMarks(adapter, row.stay);
        store().reset();
    }
}

TEST_F(KilledHolder, ALinkTestOfTheLivingGoesOn)
{
    const sim::Port& adapter = port(0xE300);
    leave(adapter, IN_LINK_TEST);
    {
        const std::lock_guard lock(adapter);
        adapter->link = sim::LinkState::Down;
    }
    {
        const HolderLock test(HolderLock::FIRST_LINK_TEST_SLOT + adapter->board, HolderLock::Clock::now());
        ASSERT_EQ(test.state(), HolderLock::State::Held);
        EXPECT_EQ(callsOfNextHolder(adapter), 0u);
    }
    callsOfNextHolder(adapter);
    EXPECT_TRUE(carriesTraffic(adapter));
}

TEST_F(KilledHolder, AFailedAttemptIsRepeatedButNotAtOnce)
{
    using Clock = std::chrono::steady_clock;
    const sim::Port& adapter = port(0xE300);
    killIn(adapter, loopback, {.call = "KDL_RunLoopbackTest"});
    sim::injectFault({.call = "KDL_EndLoopback", .result = KDL_FAILED});
    const Clock::time_point start = Clock::now();
    EXPECT_TRUE(ChildProcess([&] {
                    RM_InitLib();
                    EXPECT_TRUE(waitUntil([&] {
                        takeAndGiveBack(wwpnOf(adapter));
                        return sim::callCount(adapter->board, "KDL_EndLoopback") == 2;
                    }));
                }).waitForSuccess());
    EXPECT_GE(Clock::now() - start, std::chrono::seconds(10));
    EXPECT_TRUE(carriesTraffic(adapter));
}
