// CTest runs this file on a simulated host: --scenario out_of_service.scn --clock-speed 10
//
// Tests that a port comes back into service after a process was killed. The next process that acquires the semaphore of
// the port ("the next holder") reads the marks of the port (see SemaphoresMarks.h), and brings the port back.
#include <chrono>

#include "RmAttributes.h"
#include "RmChip.h"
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

// ---- What a process does with a port when it is killed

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

void readChipParameters(HBA_NAME port)
{
    ZozoviParams params;
    RM_GetZozoviParams(LOCAL_HOST, port, &params);
}

void readCounters(HBA_NAME port)
{
    uint32_t block[1024], size = sizeof block;
    RM_GetPortStatistics(LOCAL_HOST, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
}

void readAttributes(HBA_NAME port)
{
    uint32_t block[1024], size = sizeof block;
    EXPECT_EQ(RM_GetPortAttributes(LOCAL_HOST, port, reinterpret_cast<RM_AttributeBlock*>(block), &size), RM_STATUS_OK);
}

// Acquires and releases the semaphore of the port. The test fails if the semaphore cannot be acquired.
void acquireAndReleaseSemaphore(HBA_NAME port)
{
    EXPECT_TRUE(AdapterLock(RizGetBoardNumber(&port)));
}

// The process of the tests must not start the library, because each child process shall start it for the first time.
class PortRecovery : public AdapterTest {
protected:
    static constexpr uint8_t NO_MARKS = 0;

    PortRecovery()
    {
        for (const uint16_t kind : {PELLIX, DIREZOV_G6, TAMREL})
            setMarks(port(kind), NO_MARKS);
    }

    static void setMarks(const sim::Port& port, uint8_t marks)
    {
        SlotLock holder(unsigned(port->board), SlotLock::Clock::now());
        EXPECT_EQ(holder.state(), SlotLock::State::Held);
        holder.setCrashRecoveryMarks(marks);
    }
    static std::optional<uint8_t> readMarks(const sim::Port& port)
    {
        return SlotLock(unsigned(port->board), SlotLock::Clock::now()).readCrashRecoveryMarks();
    }

    // Starts a process that calls work() for the port, and kills the process during the given call to the adapter.
    static void killDuring(const sim::Port& port, void (*work)(HBA_NAME), sim::Fault call)
    {
        call.board = port->board;
        call.blocksCall = true;
        const int heldCall = sim::injectFault(call);
        const ChildProcess killed([&] {
            RM_InitLib();
            work(wwpnOf(port));
            pause();
        });
        EXPECT_TRUE(waitUntil([&] { return sim::isFaultBlockingCall(heldCall); })) << "the process must make this call";
        // The destructor of `killed` kills the process.
    }

    // Starts another process, which calls work() for the port, while the adapter has the fault `fault`. By default, the
    // process only acquires the port and releases it. After that, sim::callCount() returns only the calls of this
    // process.
    static void runNextHolder(const sim::Port& port, const sim::Fault& fault = NO_FAULT,
                              void (*work)(HBA_NAME) = acquireAndReleaseSemaphore)
    {
        ChildProcess next([&] {
            RM_InitLib();
            sim::resetCallCounts();
            sim::injectFault(fault);
            work(wwpnOf(port));
        });
        EXPECT_TRUE(next.waitForSuccess());
    }
    static constexpr sim::Fault NO_FAULT{.call = "none"};

    static void setLinkDown(const sim::Port& port)
    {
        const std::lock_guard lock(port);
        port->link = sim::LinkState::Down;
    }
    static bool isInService(const sim::Port& port)
    {
        const std::lock_guard lock(port);
        const bool hasChipInMaintenance = port->deviceId == TAMREL && sim::getFcoeChip(port).isInMaintenance;
        return sim::isOnline(port) && !hasChipInMaintenance;
    }
};

}  // namespace

TEST_F(PortRecovery, BringsPortBackWhenNextProcessAcquiresIt)
{
    // Each row is an operation that takes the port out of service. The process is killed during the given call. At this
    // point, the port is out of service.
    const struct {
        const char* title;
        uint16_t kind;
        void (*work)(HBA_NAME);
        sim::Fault killedCall;
    } cases[] = {
        {"self test", PELLIX, runSelfTest, {.command = RUN_SELF_TEST}},
        // The first four calls take the adapter offline, and prepare it for a dump. The fifth call brings it back.
        {"dump", PELLIX, writeDump, {.call = "KDL_SetDumpEnv", .skip = 4}},
        {"loopback test", DIREZOV_G6, runLoopbackTest, {.call = "KDL_RunLoopbackTest"}},
        // The first call puts the chip into maintenance mode. The second call ends this mode.
        {"dump of the FCoE chip", TAMREL, writeDump, {.call = sim::CHIP_CALL, .command = CHANGE_CHIP_MODE, .skip = 1}},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.title);
        const sim::Port& port = this->port(row.kind);
        killDuring(port, row.work, row.killedCall);
        EXPECT_FALSE(isInService(port));

        // The next process that acquires the port brings it back. RmDiag.h promises this for RM_GetPortAttributes().
        runNextHolder(port, NO_FAULT, readAttributes);
        EXPECT_GT(sim::callCount(port->board), 0u);
        EXPECT_TRUE(isInService(port));

        // For further processes, there is nothing to do. callCount() returns only the calls of the last process.
        runNextHolder(port);
        EXPECT_EQ(sim::callCount(port->board), 0u) << "the port is already back in service";
    }
}

TEST_F(PortRecovery, EndsMaintenanceModeOfTheChipThroughTheOtherPort)
{
    // The chip needs maintenance mode to read the settings of a port without a link. This takes both ports of the
    // adapter out of service. The process is killed before the command that ends this mode.
    const sim::Port &withoutLink = port(TAMREL), &other = port(TAMREL, 1);
    setLinkDown(withoutLink);
    killDuring(withoutLink, readChipParameters, {.call = sim::CHIP_CALL, .command = CHANGE_CHIP_MODE, .skip = 1});
    EXPECT_FALSE(isInService(other));

    // A program that only uses the other port must end maintenance mode, too.
    runNextHolder(other, NO_FAULT, readAttributes);
    EXPECT_TRUE(isInService(other));
}

TEST_F(PortRecovery, SucceedsInThirdProcessIfFirstTwoAreKilled)
{
    // The first process is killed during a test. The second process is killed while it ends this test. The third
    // process must bring the port back.
    const sim::Port& port = this->port(DIREZOV_G6);
    killDuring(port, runLoopbackTest, {.call = "KDL_RunLoopbackTest"});
    killDuring(port, acquireAndReleaseSemaphore, {.call = "KDL_EndLoopback"});
    runNextHolder(port);
    EXPECT_TRUE(isInService(port));
}

TEST_F(PortRecovery, IsNotNecessaryIfPortIsAlreadyBackInService)
{
    // A process is killed during a loopback test.
    const sim::Port& port = this->port(DIREZOV_G6);
    killDuring(port, runLoopbackTest, {.call = "KDL_RunLoopbackTest"});

    // Before the loopback test, the killed process has marked the port as out of service. Another program ends the
    // loopback test without this library, so this mark remains.
    EXPECT_TRUE(ChildProcess([&] { KDL_EndLoopback(port->board); }).waitForSuccess());
    ASSERT_TRUE(isInService(port));

    // The next process that acquires the port finds the mark, but it must not end the loopback test again. callCount()
    // returns only the calls of this process (see runNextHolder()).
    runNextHolder(port);
    EXPECT_EQ(sim::callCount(port->board, "KDL_EndLoopback"), 0u);
}

TEST_F(PortRecovery, MakesOneAttemptAndResetsPortOnlyIfResetIsDue)
{
    // Two ports are out of service after a test: a port of an SLI-3 adapter in its dump environment, and a port of an
    // SLI-4 adapter in loopback mode.
    killDuring(port(PELLIX), runSelfTest, {.command = RUN_SELF_TEST});
    killDuring(port(DIREZOV_G6), runLoopbackTest, {.call = "KDL_RunLoopbackTest"});

    // The next process that acquires these ports fails to end these states, and must not reset the ports.
    // KDL_SetDumpEnv() returns the new state of the adapter, which is not online.
    sim::injectFault({.call = "KDL_SetDumpEnv", .times = sim::ALL_CALLS, .result = KDL_ENV_WARM_START});
    sim::injectFault({.call = "KDL_EndLoopback", .result = KDL_FAILED});
    for (const uint16_t kind : {PELLIX, DIREZOV_G6}) {
        SCOPED_TRACE(kind == PELLIX ? "SLI-3 adapter" : "SLI-4 adapter");
        runNextHolder(port(kind));
        EXPECT_GT(sim::callCount(port(kind)->board), 0u);
        EXPECT_FALSE(isInService(port(kind)));
        EXPECT_EQ(sim::callCount(port(kind)->board, "KDL_ResetAdapter"), 0u);
    }

    // A third adapter cannot leave exclusive access, because SetBrdEnv(), which changes its state, fails. The next
    // process that acquires the port makes only one attempt, because each attempt can take a long time.
    sim::Port& port = this->port(TAMREL);
    sim::setAdapterState(port, sim::AdapterState::Offline);
    setMarks(port, IN_EXCLUSIVE_ACCESS);
    sim::injectFault({.call = "SetBrdEnv", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    runNextHolder(port);
    EXPECT_EQ(sim::callCount(port->board, "SetBrdEnv"), 1u);

    // The mark RESET_DUE makes the next process reset the adapter, but the reset fails. The process makes only one
    // attempt, which consists of two calls: one takes the adapter offline, and the other brings it online.
    sim::removeAllFaults();
    sim::setAdapterState(port, sim::AdapterState::Online);
    setMarks(port, RESET_DUE);
    setLinkDown(port);  // a port with a link would not be reset
    sim::injectFault({.call = "SetBrdEnv", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    runNextHolder(port);
    EXPECT_EQ(sim::callCount(port->board, "SetBrdEnv"), 2u);
}

TEST_F(PortRecovery, MakesNoCallsToAdapterIfPortWasInService)
{
    // The first process is killed during a test. The second process brings the port back into service, and is killed
    // while it reads counters.
    const sim::Port& port = this->port(DIREZOV_G6);
    killDuring(port, runLoopbackTest, {.call = "KDL_RunLoopbackTest"});
    killDuring(port, readCounters, {.call = "HBA_GetPortStatistics"});

    // The third process must not touch the adapter: a killed process can also have been writing to the flash, and then
    // a reset would do damage.
    runNextHolder(port);
    EXPECT_EQ(sim::callCount(port->board), 0u);
}

TEST_F(PortRecovery, ResetsPortOnlyIfItHasNoLink)
{
    using enum sim::LinkState;
    using enum sim::AdapterState;
    constexpr sim::Fault STATE_UNREADABLE{.call = "HBA_GetAdapterPortAttributes", .times = sim::ALL_CALLS, .result = 1};
    // The adapter of this test has no FCoE chip. But it can have the mark IN_CHIP_MAINTENANCE of another adapter, which
    // had this board number before the driver was loaded again.
    constexpr uint8_t ALL_MARKS = 0x7F;
    constexpr uint8_t TEST_MARKS = IN_LINK_TEST | RESET_DUE | IN_LOOPBACK;
    // The marks of a port say what the killed process was doing. Each case sets the marks and the state of the port.
    // Then another process acquires the port. By default, the adapter is online, but the port has no link.
    const struct {
        const char* title;
        uint8_t marks;
        uint8_t remainingMarks = NO_MARKS;  // after the recovery
        sim::LinkState link = Down;
        sim::AdapterState adapter = Online;
        sim::Fault fault = NO_FAULT;
        uint32_t resetCount = 0;  // how many times the next process must reset the port
    } cases[] = {
        {.title = "link test", .marks = IN_LINK_TEST, .resetCount = 1},
        {.title = "pending reset", .marks = RESET_DUE, .resetCount = 1},
        // The end of loopback mode is sufficient, although the port has no link.
        {.title = "loopback, which ends without a reset", .marks = IN_LOOPBACK},
        // KERNEL_WRITTEN remains in each case, because it is only a note for the next firmware download.
        {.title = "already back in service", .marks = ALL_MARKS, .remainingMarks = KERNEL_WRITTEN, .link = Up},
        {.title = "unknown state, in which nothing may be changed",
         .marks = TEST_MARKS,
         .remainingMarks = TEST_MARKS,
         .fault = STATE_UNREADABLE},
        {.title = "adapter offline for another reason",
         .marks = RESET_DUE,
         .remainingMarks = RESET_DUE,
         .adapter = Offline},
        // The end of exclusive access restarts the adapter, and brings its link up. So no reset is necessary after
        // that.
        {.title = "adapter offline because of exclusive access",
         .marks = IN_EXCLUSIVE_ACCESS | RESET_DUE,
         .adapter = Offline},
        {.title = "mark that does not mean out of service", .marks = KERNEL_WRITTEN, .remainingMarks = KERNEL_WRITTEN},
    };
    const sim::Port& port = this->port(DIREZOV_G6);
    for (const auto& row : cases) {
        SCOPED_TRACE(row.title);
        setMarks(port, row.marks);
        {
            const std::lock_guard lock(port);
            port->link = row.link;
            port->adapter = row.adapter;
        }
        runNextHolder(port, row.fault);
        sim::removeAllFaults();
        EXPECT_EQ(sim::callCount(port->board, "KDL_ResetAdapter"), row.resetCount);
        EXPECT_EQ(readMarks(port), row.remainingMarks);
        simulatedAdapters().restoreInitialState();
    }
}

TEST_F(PortRecovery, DoesNotBeginWhileAnotherProcessTestsTheLink)
{
    // This mark says that a process has started a link test.
    const sim::Port& port = this->port(DIREZOV_G6);
    setMarks(port, IN_LINK_TEST);
    setLinkDown(port);

    // This process tests the link, and therefore has the lock of the link test. Another process that acquires the port
    // must not end this test.
    {
        const SlotLock::Clock::time_point doNotWait = SlotLock::Clock::now();
        const SlotLock linkTest(SlotLock::FIRST_LINK_TEST_SLOT + port->board, doNotWait);
        ASSERT_EQ(linkTest.state(), SlotLock::State::Held);
        runNextHolder(port);
        EXPECT_EQ(sim::callCount(port->board), 0u);
    }

    // The lock is released, but the port still has the mark, as if the process had been killed. The next process that
    // acquires the port brings it back.
    runNextHolder(port);
    EXPECT_TRUE(isInService(port));
}

TEST_F(PortRecovery, MakesSecondAttemptAfterTenSeconds)
{
    using Clock = std::chrono::steady_clock;
    const sim::Port& port = this->port(DIREZOV_G6);
    killDuring(port, runLoopbackTest, {.call = "KDL_RunLoopbackTest"});

    // The first attempt to end the loopback mode fails. The library must wait at least 10 seconds before the second
    // attempt.
    sim::injectFault({.call = "KDL_EndLoopback", .result = KDL_FAILED});
    const Clock::time_point start = Clock::now();
    ChildProcess next([&] {
        RM_InitLib();
        EXPECT_TRUE(waitUntil([&] {
            acquireAndReleaseSemaphore(wwpnOf(port));
            return sim::callCount(port->board, "KDL_EndLoopback") == 2;
        }));
    });
    EXPECT_TRUE(next.waitForSuccess());
    EXPECT_GE(Clock::now() - start, std::chrono::seconds(10));
    EXPECT_TRUE(isInService(port));
}
