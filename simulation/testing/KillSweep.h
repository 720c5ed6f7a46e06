// The sweep of kills: runs an operation once for each of its calls that can change an adapter, and kills its process
// right before that call, then once more right after its effect.
//
//     sim::sweepKills({
//         .operation = [&] { return RM_ResetHBA(LOCAL, name); },
//         .check = [&](const sim::Outcome&) {
//             EXPECT_TRUE(isOnline(port));
//             EXPECT_EQ(RM_ResetHBA(LOCAL, name), 0u);
//         },
//     });
//
// The plan is that of Sweep.h; sources and lasting have no meaning here. The operation and the check each run in a
// process that has just started the library, so the test's own process must not have started it. Before a check,
// its process reads the attributes of the ports that the operation changes, as any program does first. The outcome's
// status is that of this reading.
//
// Each run starts without marks at the ports and without a file of pending names, then comes the plan's own
// preparation. Faults last as long as the operation. Of more than three calls that are alike, only some are killed,
// unless the plan says otherwise.
#pragma once

#include <sys/mman.h>

#include <filesystem>
#include <optional>
#include <set>

#include "RmAttributes.h"
#include "RmLibrary.h"
#include "common/locks/SemaphoresHolders.h"
#include "rmapi/adapters/inventory/FeatureLog.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/Sweep.h"

namespace sim {

// Whether a call can leave an adapter in another state. An unknown one counts as if it could.
inline bool canChangeAdapters(const Call& call)
{
    static constexpr std::string_view ASKING[] = {
        "Get",          "Read",           "InitDiagEnv",        "SendCT",        "HBA_Get",         "HBA_Open",
        "HBA_Refresh",  "HBA_Register",   "HBA_Send",           "KDL_Get",       "KDL_Read",        "KDL_FCoEGet",
        "KDL_VPGet",    "KDL_InitDiag",   "KDL_IssueDump",      "KDL_NPIVReady", "KDL_RegisterFor", "KDL_unRegister",
        "KDL_SendRead", "KDL_SendReport", "KDL_SendScsiInquiry"};
    // Mailbox commands, then configuration commands.
    static constexpr int READING[] = {0x02,  0x0B,  0x0E,  0x11,  0x12,  0x17,  0x35,  0x37,  0x38,  0x120, 0x123,
                                      0x13A, 0x142, 0x146, 0x14D, 0x154, 0x15B, 0x166, 0x179, 0x1A4, 0x1AB, 0x1AD};
    if (call.name != "KDL_SendZozoviCommand" && std::ranges::count(READING, call.command))
        return false;
    return std::ranges::none_of(ASKING, [&](std::string_view start) { return call.name.starts_with(start); });
}

namespace sweeping {

inline void prepareKill(const SweepPlan& plan)
{
    for (int i = 0; i < Store::get()->portCount(); ++i) {
        const int board = Store::get()->port(i)->board;
        if (board < 0)
            continue;
        HolderLock port(unsigned(board), HolderLock::Clock::now());
        EXPECT_EQ(port.state(), HolderLock::State::Held);
        port.setMarks(0);
    }
    std::filesystem::remove(getLogDirectory() + "/wwnmgmt.dat");
    plan.prepare();
}

// Nothing when the process was killed. Calls and faults are counted from behind the start of the library.
inline std::optional<uint32_t> runOperation(const SweepPlan& plan, const std::optional<Fault>& fault)
{
    static auto* const status = static_cast<uint32_t*>(
        mmap(nullptr, sizeof(uint32_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    ChildProcess process([&] {
        ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
        resetCallCounts();
        if (fault)
            injectFault(*fault);
        *status = plan.operation();
    });
    const int end = process.waitForStatus();
    removeAllFaults();
    if (WIFSIGNALED(end) && WTERMSIG(end) == SIGKILL)
        return std::nullopt;
    EXPECT_EQ(end, 0) << "the operation's process";
    return *status;
}

inline uint32_t readAttributes(int board)
{
    alignas(8) uint8_t block[1 << 16];
    uint32_t size = sizeof block;
    return RM_GetPortAttributes({}, wwpnOf(*Store::get()->findPortByBoard(board)),
                                reinterpret_cast<RM_AttributeBlock*>(block), &size);
}

// False when the call did not come this time, as the last of a number of polls may not.
inline bool runWithKill(const SweepPlan& plan, const std::set<int>& boards, const Turn& turn, Kill kill)
{
    SCOPED_TRACE((kill == Kill::BeforeCall ? "killed before " : "killed after ") + describe(turn));
    prepareKill(plan);
    if (runOperation(plan, Fault{.board = turn.call.board,
                                 .call = turn.call.name.c_str(),
                                 .command = turn.call.command,
                                 .skip = turn.callsBefore,
                                 .kill = kill})) {
        EXPECT_GT(std::ranges::count(callsMade(), turn.call), 0) << "the operation did not start from the same state";
        return false;
    }
    ChildProcess next([&] {
        ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
        Outcome outcome{turn.call, turn.callsBefore, RM_STATUS_OK, kill == Kill::AfterEffect};
        for (const int board : boards)
            if (const uint32_t status = readAttributes(board))
                outcome.status = status;
        plan.check(outcome);
    });
    EXPECT_TRUE(next.waitForSuccess());
    return true;
}

}  // namespace sweeping

// Returns how many outcomes were checked. A sweep without any fails.
inline size_t testWithEachCallKilled(SweepPlan plan)
{
    constexpr size_t ALIKE = 3;
    plan.sampleAbove = std::min(plan.sampleAbove, ALIKE);

    SweepPlan learning = plan;
    learning.prepare = [&] { sweeping::prepareKill(plan); };
    learning.operation = [&] { return sweeping::runOperation(plan, {}).value_or(UINT32_MAX); };
    learning.filter = [&](const Call& call) { return canChangeAdapters(call) && (!plan.filter || plan.filter(call)); };
    AdapterCalls adapters;
    const std::vector<sweeping::Turn> turns = sweeping::recordTurns(learning, adapters);

    std::set<int> boards;
    for (const sweeping::Turn& turn : turns)
        if (turn.call.board >= 0)
            boards.insert(turn.call.board);
    size_t checked = 0;
    for (const sweeping::Turn& turn : turns)
        for (const Kill kill : {Kill::BeforeCall, Kill::AfterEffect})
            checked += sweeping::runWithKill(plan, boards, turn, kill);
    EXPECT_GT(checked, 0u) << "the operation makes no call that could change an adapter";
    return checked;
}

}  // namespace sim
