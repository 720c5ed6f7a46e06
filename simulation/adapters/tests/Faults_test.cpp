// CTest runs this file on a simulated host.
#include "simulation/adapters/Faults.h"

#include <chrono>

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using Faults = AdapterTest;

namespace {

// Mailbox commands
constexpr int READ_NV = 0x02, READ_REVISION = 0x11, DUMP_MEMORY = 0x17;
constexpr int CHIP_COMMAND = 2;  // a command of the FCoE chip
constexpr int NO_COMMAND = -1, ANY_BOARD = -1;
constexpr uint32_t MAILBOX_ERROR = 0xFA;

enum Outcome { SUCCESS, FAILURE };

// Does what a simulated library does when a program calls its function `call`: records the call, and returns FAILURE if
// a fault makes the call fail.
Outcome makeCall(int board, const char* call, int command)
{
    sim::Fault fault;
    return sim::recordCallAndApplyFault(board, call, command, fault) ? FAILURE : SUCCESS;
}

}  // namespace

TEST_F(Faults, AffectOnlyMatchingCalls)
{
    // This fault applies to IssueMbox() with the command DUMP_MEMORY for board 2. The first such call succeeds (skip),
    // and the next two fail (times), also if another process makes them.
    const int number =
        sim::injectFault({.board = 2, .call = "IssueMbox", .command = DUMP_MEMORY, .skip = 1, .times = 2});
    EXPECT_EQ(makeCall(2, "IssueMbox", DUMP_MEMORY), SUCCESS) << "the first matching call must succeed";
    EXPECT_EQ(makeCall(3, "IssueMbox", DUMP_MEMORY), SUCCESS) << "the board is different";
    EXPECT_EQ(makeCall(2, "KDL_IssueMboxWithRetry", DUMP_MEMORY), SUCCESS) << "the function is different";
    EXPECT_EQ(makeCall(2, "IssueMbox", READ_REVISION), SUCCESS) << "the command is different";
    EXPECT_EQ(makeCall(2, "IssueMbox", DUMP_MEMORY), FAILURE);
    EXPECT_TRUE(runInOtherProcess([] { return makeCall(2, "IssueMbox", DUMP_MEMORY) == FAILURE; }));
    EXPECT_EQ(makeCall(2, "IssueMbox", DUMP_MEMORY), SUCCESS) << "the fault must end after two failures";
    sim::removeFault(number);

    // This fault applies to GetLinkInfo() for any board. Because of ALL_CALLS, each call fails until the fault is
    // removed. The caller receives the result and the status of the fault.
    constexpr int RESULT = 2;
    const int lastingFault =
        sim::injectFault({.call = "GetLinkInfo", .times = sim::ALL_CALLS, .result = RESULT, .status = MAILBOX_ERROR});
    sim::Fault fault;
    for (int board = 0; board < 20; ++board)
        ASSERT_TRUE(sim::recordCallAndApplyFault(board, "GetLinkInfo", NO_COMMAND, fault)) << "board " << board;
    EXPECT_EQ(fault.result, RESULT);
    EXPECT_EQ(fault.status, MAILBOX_ERROR);
    sim::removeFault(lastingFault);
    EXPECT_EQ(makeCall(0, "GetLinkInfo", NO_COMMAND), SUCCESS);
}

TEST_F(Faults, LetEachCallReturnItsUsualErrorInAnOutage)
{
    // In an outage, each function reports a failure in its usual way. GetCfgParam() returns 0 after a failure. If the
    // outage has the status OUTAGE_BUSY, only KDL_IssueMboxWithRetryV2() returns a different value.
    const struct {
        const char* call;
        int command, result, resultIfBusy;
    } rows[] = {
        {.call = "IssueMbox", .command = DUMP_MEMORY, .result = 1, .resultIfBusy = 1},
        {.call = "KDL_IssueMboxWithRetryV2", .command = DUMP_MEMORY, .result = 1, .resultIfBusy = 0xFF},
        {.call = "KDL_IssueDumpMBox", .command = NO_COMMAND, .result = 3, .resultIfBusy = 3},
        {.call = "KDL_SetDumpEnv", .command = NO_COMMAND, .result = -1, .resultIfBusy = -1},
        {.call = "GetCfgParam", .command = NO_COMMAND, .result = 0, .resultIfBusy = 0},
        {.call = "KDL_GetDrvInfo", .command = NO_COMMAND, .result = 1, .resultIfBusy = 1},
        {.call = "KDL_SendZozoviCommand", .command = CHIP_COMMAND, .result = 1, .resultIfBusy = 1},
        {.call = "HBA_GetAdapterAttributes", .command = NO_COMMAND, .result = 1, .resultIfBusy = 1},
    };
    for (const uint32_t status : {0u, sim::OUTAGE_BUSY}) {
        // The outage lasts until each function of the table was called once.
        const bool isBusy = status == sim::OUTAGE_BUSY;
        sim::injectFault({.board = 2, .times = std::size(rows), .status = status});
        for (const auto& row : rows) {
            SCOPED_TRACE(row.call + std::string(isBusy ? ", busy" : ""));
            sim::Fault fault;
            EXPECT_EQ(makeCall(3, row.call, row.command), SUCCESS) << "calls to another board must succeed";
            ASSERT_TRUE(sim::recordCallAndApplyFault(2, row.call, row.command, fault));
            EXPECT_EQ(fault.result, isBusy ? row.resultIfBusy : row.result);
            // A call without a command has no mailbox status. It sets errno instead.
            const bool hasMailbox = row.command != NO_COMMAND;
            if (hasMailbox) {
                EXPECT_EQ(fault.status, status);
            }
        }
        EXPECT_EQ(makeCall(2, "IssueMbox", DUMP_MEMORY), SUCCESS) << "the outage must have ended";
    }

    // An outage can begin at a certain call, here at the second DUMP_MEMORY. This call and the next two fail. The next
    // two can have any command.
    sim::injectFault(
        {.board = 2, .call = "IssueMbox", .command = DUMP_MEMORY, .skip = 1, .times = 3, .startsOutage = true});
    EXPECT_EQ(makeCall(2, "IssueMbox", READ_REVISION), SUCCESS);
    EXPECT_EQ(makeCall(2, "IssueMbox", DUMP_MEMORY), SUCCESS);
    EXPECT_EQ(makeCall(2, "IssueMbox", DUMP_MEMORY), FAILURE);
    EXPECT_EQ(makeCall(2, "IssueMbox", READ_REVISION), FAILURE);
    EXPECT_EQ(makeCall(2, "IssueMbox", READ_NV), FAILURE);
    EXPECT_EQ(makeCall(2, "IssueMbox", DUMP_MEMORY), SUCCESS);
}

TEST_F(Faults, DelayACallThatSucceeds)
{
    // A fault with callTakesEffect, but without a result, only delays the call.
    using Clock = std::chrono::steady_clock;
    constexpr uint32_t DELAY_MS = 30;
    sim::injectFault({.call = "ReadMem", .delayMs = DELAY_MS, .callTakesEffect = true});
    const auto start = Clock::now();
    EXPECT_EQ(makeCall(0, "ReadMem", NO_COMMAND), SUCCESS);
    EXPECT_GE(Clock::now() - start, std::chrono::milliseconds(DELAY_MS));
}

TEST_F(Faults, DoNotChangeTheNumberOfCountedCalls)
{
    // Because of the fault, the first three calls fail, and the last one succeeds. Another process makes the third
    // call. All four calls are counted.
    sim::injectFault({.call = "IssueMbox", .times = sim::ALL_CALLS});
    makeCall(1, "IssueMbox", DUMP_MEMORY);
    makeCall(1, "IssueMbox", READ_REVISION);
    runInOtherProcess([] { return makeCall(2, "IssueMbox", DUMP_MEMORY) == FAILURE; });
    makeCall(ANY_BOARD, "InitDiagEnv", NO_COMMAND);
    EXPECT_EQ(sim::callCount(ANY_BOARD), 4u);
    EXPECT_EQ(sim::callCount(1), 2u);
    EXPECT_EQ(sim::callCount(ANY_BOARD, "IssueMbox", DUMP_MEMORY), 2u);
    EXPECT_EQ(sim::callCount(2, "IssueMbox", READ_REVISION), 0u);

    // After a reset, the counts begin at 0 again.
    sim::resetCallCounts();
    EXPECT_EQ(sim::callCount(ANY_BOARD), 0u);
    makeCall(1, "IssueMbox", DUMP_MEMORY);
    EXPECT_EQ(sim::callCount(1, "IssueMbox"), 1u);
}
