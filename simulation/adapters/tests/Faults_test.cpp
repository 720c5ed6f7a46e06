// run: simhost
#include "simulation/adapters/Faults.h"

#include <chrono>

#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

using Faults = AdapterTest;

namespace {

bool fails(int board, const char* call, int command)
{
    sim::Fault fault;
    return sim::applyFaultBeforeCall(board, call, command, fault);
}

}  // namespace

TEST_F(Faults, AnswerTheCallsThatTheyAreMeantFor)
{
    const int number = sim::injectFault({.board = 2, .call = "IssueMbox", .command = 0x17, .skip = 1, .times = 2});
    EXPECT_FALSE(fails(2, "IssueMbox", 0x17));  // skipped
    EXPECT_FALSE(fails(3, "IssueMbox", 0x17));
    EXPECT_FALSE(fails(2, "KDL_IssueMboxWithRetry", 0x17));
    EXPECT_FALSE(fails(2, "IssueMbox", 0x11));
    EXPECT_TRUE(fails(2, "IssueMbox", 0x17));
    EXPECT_TRUE(runInOtherProcess([] { return fails(2, "IssueMbox", 0x17); }));
    EXPECT_FALSE(fails(2, "IssueMbox", 0x17));  // both times used up
    sim::removeFault(number);

    const int always = sim::injectFault({.call = "GetLinkInfo", .times = 0, .result = 2, .status = 0xFA});
    sim::Fault fault;
    for (int i = 0; i < 20; ++i)
        ASSERT_TRUE(sim::applyFaultBeforeCall(i, "GetLinkInfo", -1, fault));
    EXPECT_EQ(fault.result, 2);
    EXPECT_EQ(fault.status, 0xFAu);
    sim::removeFault(always);
    EXPECT_FALSE(fails(0, "GetLinkInfo", -1));
}

TEST_F(Faults, AnOutageFailsEachCallInItsOwnWay)
{
    const struct {
        const char* call;
        int command, result, whenBusy;
    } rows[] = {{"IssueMbox", 0x17, 1, 1},          {"KDL_IssueMboxWithRetryV2", 0x17, 1, 0xFF},
                {"KDL_IssueDumpMBox", -1, 3, 3},    {"KDL_SetDumpEnv", -1, -1, -1},
                {"GetCfgParam", -1, 0, 0},          {"KDL_GetDrvInfo", -1, 1, 1},
                {"KDL_SendZozoviCommand", 2, 1, 1}, {"HBA_GetAdapterAttributes", -1, 1, 1}};
    for (const uint32_t status : {0u, sim::OUTAGE_BUSY}) {
        sim::injectFault({.board = 2, .times = std::size(rows), .status = status});
        for (const auto& row : rows) {
            SCOPED_TRACE(row.call);
            sim::Fault fault;
            EXPECT_FALSE(fails(3, row.call, row.command));
            ASSERT_TRUE(sim::applyFaultBeforeCall(2, row.call, row.command, fault));
            EXPECT_EQ(fault.result, status ? row.whenBusy : row.result);
            if (row.command >= 0) {
                EXPECT_EQ(fault.status, status);
            }
        }
        EXPECT_FALSE(fails(2, "IssueMbox", 0x17)) << "it is over";
    }

    sim::injectFault({.board = 2, .call = "IssueMbox", .command = 0x17, .skip = 1, .times = 3, .startsOutage = true});
    const int commands[] = {0x11, 0x17, 0x17, 0x11, 0x02, 0x17};
    std::string failed;
    for (const int command : commands)
        failed += fails(2, "IssueMbox", command) ? 'x' : '.';
    EXPECT_EQ(failed, "..xxx.");
}

TEST_F(Faults, DelayWithoutFailure)
{
    using Clock = std::chrono::steady_clock;
    sim::injectFault({.call = "ReadMem", .delayMs = 30, .takesEffect = true});
    const auto start = Clock::now();
    EXPECT_FALSE(fails(0, "ReadMem", -1));
    EXPECT_GE(Clock::now() - start, std::chrono::milliseconds(30));
}

TEST_F(Faults, CallsAreCounted)
{
    sim::injectFault({.call = "IssueMbox", .times = 0});
    fails(1, "IssueMbox", 0x17);
    fails(1, "IssueMbox", 0x11);
    runInOtherProcess([] { return fails(2, "IssueMbox", 0x17); });
    fails(-1, "InitDiagEnv", -1);
    EXPECT_EQ(sim::callCount(-1), 4u);
    EXPECT_EQ(sim::callCount(1), 2u);
    EXPECT_EQ(sim::callCount(-1, "IssueMbox", 0x17), 2u);
    EXPECT_EQ(sim::callCount(2, "IssueMbox", 0x11), 0u);
    sim::resetCallCounts();
    EXPECT_EQ(sim::callCount(-1), 0u);
    fails(1, "IssueMbox", 0x17);
    EXPECT_EQ(sim::callCount(1, "IssueMbox"), 1u);
}
