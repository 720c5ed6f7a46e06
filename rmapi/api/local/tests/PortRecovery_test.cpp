// run: simhost --scenario out_of_service.scn --speed 10
//
// Tests that a port comes back into service after a process was killed while the port was out of service. The next
// process that acquires the port brings it back.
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

constexpr int RUN_SELF_TEST = 0x1A;      // a mailbox command
constexpr int CHANGE_CHIP_MODE = 0x102;  // a command to the FCoE chip

void runSelfTest(HBA_NAME port)
{
    uint32_t handle = 0;
    RM_DiagRunPOST(LOCAL_HOST, port, &handle);
}

void runLoopbackTest(HBA_NAME port)
{
    uint32_t handle = 0;
    constexpr uint8_t INTERNAL = 1, CONTINUE_ON_ERROR = 0;
    constexpr uint32_t CYCLES = 10;
    RM_DiagLoopBackTest(LOCAL_HOST, port, INTERNAL, CYCLES, CONTINUE_ON_ERROR, &handle);
}

void writeDump(HBA_NAME port)
{
    RM_GenerateDump(LOCAL_HOST, port);
}

void readCounters(HBA_NAME port)
{
    uint32_t block[1024], size = sizeof block;
    RM_GetPortStatistics(LOCAL_HOST, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
}

void acquireAndRelease(HBA_NAME port)
{
    EXPECT_TRUE(AdapterLock(RizGetBoardNumber(&port)));
}

// Replaces the marks of a port, and returns the old marks. The process that calls this function must not start the
// library: otherwise it would bring the port back, and clear the marks.
uint8_t replaceMarks(const sim::Port& port, uint8_t marks)
{
    startLocalAdapters();
    const AdapterLock lock(port->board);
    const uint8_t oldMarks = readPortMarks(port->board).value_or(0xFF);
    clearPortMarks(port->board, oldMarks);
    addPortMarks(port->board, marks);
    return oldMarks;
}

class KilledHolder : public AdapterTest {
protected:
    static constexpr uint8_t NO_MARKS = 0;

    KilledHolder()
    {
        for (const uint16_t device : {0xF100, 0xE300, 0xFE05})
            setMarks(port(device), NO_MARKS);
    }

    static void setMarks(const sim::Port& port, uint8_t marks)
    {
        EXPECT_TRUE(ChildProcess([&] { replaceMarks(port, marks); }).waitForSuccess());
    }
    static void expectMarks(const sim::Port& port, uint8_t marks)
    {
        EXPECT_TRUE(ChildProcess([&] { EXPECT_EQ(replaceMarks(port, marks), marks); }).waitForSuccess());
    }

    // Starts a process that calls work() for the port, and kills the process during the given call to the adapter.
    static void killDuring(const sim::Port& port, void (*work)(HBA_NAME), sim::Fault call)
    {
        call.board = port->board;
        call.blocksCall = true;
        const int held = sim::injectFault(call);
        const ChildProcess killed([&] {
            RM_InitLib();
            work(wwpnOf(port));
            pause();
        });
        EXPECT_TRUE(waitUntil([&] { return sim::isHoldingCall(held); }));
        // The destructor of `killed` kills the process.
    }

    // Starts another process that only acquires and releases the port. Returns how many calls to the adapter it makes.
    static uint32_t countCallsOfNextHolder(const sim::Port& port, const sim::Fault& fault = {.call = "none"})
    {
        ChildProcess next([&] {
            RM_InitLib();
            sim::resetCallCounts();
            sim::injectFault(fault);
            acquireAndRelease(wwpnOf(port));
        });
        EXPECT_TRUE(next.waitForSuccess());
        return sim::callCount(port->board);
    }

    static bool isInService(const sim::Port& port)
    {
        constexpr uint16_t HAS_FCOE_CHIP = 0xFE05;
        const std::lock_guard lock(port);
        return sim::isOnline(port) && !(port->deviceId == HAS_FCOE_CHIP && sim::fcoeChipOf(port).isInMaintenance);
    }
};

}  // namespace

TEST_F(KilledHolder, LeavesAPortThatTheNextHolderBringsBack)
{
    const struct {
        uint16_t device;
        void (*work)(HBA_NAME);
        sim::Fault killedCall;
    } cases[] = {
        {0xF100, runSelfTest, {.command = RUN_SELF_TEST}},
        {0xF100, writeDump, {.call = "KDL_SetDumpEnv", .skip = 4}},
        {0xE300, runLoopbackTest, {.call = "KDL_RunLoopbackTest"}},
        {0xFE05, writeDump, {.call = sim::CHIP_CALL, .command = CHANGE_CHIP_MODE, .skip = 1}},
    };
    for (const auto& [device, work, killedCall] : cases) {
        SCOPED_TRACE(device);
        killDuring(port(device), work, killedCall);
        EXPECT_FALSE(isInService(port(device)));
        EXPECT_GT(countCallsOfNextHolder(port(device)), 0u);
        EXPECT_TRUE(isInService(port(device)));
        EXPECT_EQ(countCallsOfNextHolder(port(device)), 0u) << "the port is already back in service";
    }
}

TEST_F(KilledHolder, LeavesAPortThatComesBackEvenIfTheNextHolderIsKilled)
{
    const sim::Port& adapter = port(0xE300);
    killDuring(adapter, runLoopbackTest, {.call = "KDL_RunLoopbackTest"});
    killDuring(adapter, acquireAndRelease, {.call = "KDL_EndLoopback"});
    countCallsOfNextHolder(adapter);
    EXPECT_TRUE(isInService(adapter));
}

TEST_F(KilledHolder, DoesNotAffectAPortThatAnotherProgramHasBroughtBack)
{
    const sim::Port& adapter = port(0xE300);
    killDuring(adapter, runLoopbackTest, {.call = "KDL_RunLoopbackTest"});
    EXPECT_TRUE(ChildProcess([&] { KDL_EndLoopback(adapter->board); }).waitForSuccess());
    ASSERT_TRUE(isInService(adapter));
    countCallsOfNextHolder(adapter);
    EXPECT_EQ(sim::callCount(adapter->board, "KDL_EndLoopback"), 0u);
}

TEST_F(KilledHolder, DoesNotCauseAResetIfThePortDoesNotComeBack)
{
    killDuring(port(0xF100), runSelfTest, {.command = RUN_SELF_TEST});
    killDuring(port(0xE300), runLoopbackTest, {.call = "KDL_RunLoopbackTest"});
    sim::injectFault({.call = "KDL_SetDumpEnv", .times = 0, .result = KDL_ENV_WARM_START});
    sim::injectFault({.call = "KDL_EndLoopback", .result = KDL_FAILED});
    for (const uint16_t device : {0xF100, 0xE300}) {
        EXPECT_GT(countCallsOfNextHolder(port(device)), 0u);
        EXPECT_FALSE(isInService(port(device)));
        EXPECT_EQ(sim::callCount(port(device)->board, "KDL_ResetAdapter"), 0u);
    }

    // The adapter does not leave exclusive access. Only one attempt is made, because it can take a long time.
    sim::Port& exclusive = port(0xFE05);
    sim::setEnvironment(exclusive, sim::AdapterState::Offline);
    setMarks(exclusive, IN_EXCLUSIVE_ACCESS);
    sim::injectFault({.call = "SetBrdEnv", .times = 0, .result = KDL_FAILED});
    countCallsOfNextHolder(exclusive);
    EXPECT_EQ(sim::callCount(exclusive->board, "SetBrdEnv"), 1u);

    // A pending reset fails. It consists of two calls: one takes the adapter offline, the other brings it back.
    sim::removeAllFaults();
    sim::setEnvironment(exclusive, sim::AdapterState::Online);
    setMarks(exclusive, RESET_DUE);
    {
        const std::lock_guard lock(exclusive);
        exclusive->link = sim::LinkState::Down;
    }
    sim::injectFault({.call = "SetBrdEnv", .times = 0, .result = KDL_FAILED});
    countCallsOfNextHolder(exclusive);
    EXPECT_EQ(sim::callCount(exclusive->board, "SetBrdEnv"), 2u);
}

// The killed process may have been writing to the flash. Then the adapter must not be reset.
TEST_F(KilledHolder, CausesNoCallsIfThePortWasInService)
{
    const sim::Port& adapter = port(0xE300);
    killDuring(adapter, runLoopbackTest, {.call = "KDL_RunLoopbackTest"});
    killDuring(adapter, readCounters, {.call = "HBA_GetPortStatistics"});
    EXPECT_EQ(countCallsOfNextHolder(adapter), 0u);
}

TEST_F(KilledHolder, CausesAResetOnlyIfThePortHasNoLink)
{
    using enum sim::LinkState;
    using enum sim::AdapterState;
    constexpr sim::Fault NO_FAULT{.call = "none"},
        STATE_UNREADABLE{.call = "HBA_GetAdapterPortAttributes", .times = 0, .result = 1};
    constexpr uint8_t ALL_MARKS = 0x7F;
    const struct {
        const char* description;
        uint8_t marks, remainingMarks;
        sim::LinkState link;
        sim::AdapterState state;
        sim::Fault fault;
        uint32_t resetCount;
    } cases[] = {
        {"link test", IN_LINK_TEST, 0, Down, Online, NO_FAULT, 1},
        {"pending reset", RESET_DUE, 0, Down, Online, NO_FAULT, 1},
        {"loopback", IN_LOOPBACK, 0, Down, Online, NO_FAULT, 0},
        {"already back in service", ALL_MARKS & ~IN_CHIP_MAINTENANCE, KERNEL_WRITTEN, Up, Online, NO_FAULT, 0},
        {"unknown state", IN_LINK_TEST | RESET_DUE | IN_LOOPBACK, IN_LINK_TEST | RESET_DUE | IN_LOOPBACK, Down, Online,
         STATE_UNREADABLE, 0},
        {"adapter offline", RESET_DUE, RESET_DUE, Down, Offline, NO_FAULT, 0},
        {"adapter offline because of exclusive access", IN_EXCLUSIVE_ACCESS | RESET_DUE, 0, Down, Offline, NO_FAULT, 0},
        {"mark that does not mean out of service", KERNEL_WRITTEN, KERNEL_WRITTEN, Down, Online, NO_FAULT, 0},
    };
    const sim::Port& adapter = port(0xE300);
    for (const auto& row : cases) {
        SCOPED_TRACE(row.description);
        setMarks(adapter, row.marks);
        {
            const std::lock_guard lock(adapter);
            adapter->link = row.link;
            adapter->adapter = row.state;
        }
        countCallsOfNextHolder(adapter, row.fault);
        sim::removeAllFaults();
        EXPECT_EQ(sim::callCount(adapter->board, "KDL_ResetAdapter"), row.resetCount);
        expectMarks(adapter, row.remainingMarks);
        store().reset();
    }
}

TEST_F(KilledHolder, DoesNotEndALinkTestOfARunningProcess)
{
    const sim::Port& adapter = port(0xE300);
    setMarks(adapter, IN_LINK_TEST);
    {
        const std::lock_guard lock(adapter);
        adapter->link = sim::LinkState::Down;
    }
    // While a process has the lock of the link test, other processes do not change the port.
    {
        const HolderLock test(HolderLock::FIRST_LINK_TEST_SLOT + adapter->board, HolderLock::Clock::now());
        ASSERT_EQ(test.state(), HolderLock::State::Held);
        EXPECT_EQ(countCallsOfNextHolder(adapter), 0u);
    }
    // After that, the next holder brings the port back.
    countCallsOfNextHolder(adapter);
    EXPECT_TRUE(isInService(adapter));
}

TEST_F(KilledHolder, LeavesAPortThatIsTriedAgainAfterTenSeconds)
{
    using Clock = std::chrono::steady_clock;
    const sim::Port& adapter = port(0xE300);
    killDuring(adapter, runLoopbackTest, {.call = "KDL_RunLoopbackTest"});
    sim::injectFault({.call = "KDL_EndLoopback", .result = KDL_FAILED});
    const Clock::time_point start = Clock::now();
    EXPECT_TRUE(ChildProcess([&] {
                    RM_InitLib();
                    EXPECT_TRUE(waitUntil([&] {
                        acquireAndRelease(wwpnOf(adapter));
                        return sim::callCount(adapter->board, "KDL_EndLoopback") == 2;
                    }));
                }).waitForSuccess());
    EXPECT_GE(Clock::now() - start, std::chrono::seconds(10));
    EXPECT_TRUE(isInService(adapter));
}
