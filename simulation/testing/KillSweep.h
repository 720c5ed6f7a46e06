// A kill sweep tests what happens if the process of an operation is killed. It repeats the operation twice for each
// call that can change an adapter, and kills the process immediately before or after this call.
//
//     sim::testWithProcessKilledAtEachCall({
//         .operation = [&] { return RM_ResetHBA(LOCAL_HOST, name); },
//         .check = [&](const sim::Outcome&) { EXPECT_TRUE(isOnline(port)); },
//     });
//
// The options are those of SweepPlan in Sweep.h, except for sources and isLasting.
//
// - The operation and the check each run in a new process, in which the library has just been started. So the process
//   of the test itself must not start the library.
// - Before each run, the marks of all ports and the file of pending port names are removed.
// - Before each check, its process reads the attributes of the changed ports, as most programs do. The status of the
//   outcome is the status of this call.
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

// The commands that only read from an adapter. Codes below 0x100 are mailbox commands, the others are configuration
// commands.
inline constexpr int READING_COMMANDS[] = {
    0x02,   // port names
    0x0B,   // configuration
    0x0E,   // status
    0x11,   // revision
    0x12,   // link status
    0x17,   // memory, or a region of the flash
    0x35,   // product data
    0x37,   // size of the event log
    0x38,   // event log
    0x120,  // controller attributes
    0x123,  // firmware versions
    0x13A,  // port number
    0x142,  // whether booting is enabled
    0x146,  // beacon
    0x14D,  // port names
    0x154,  // which reset is needed
    0x15B,  // product data
    0x166,  // port types and speeds
    0x179,  // boot attributes
    0x1A4,  // profile of the PCI functions
    0x1AB,  // object (a named file in the flash)
    0x1AD,  // list of objects
};

// Returns whether the call can change the state of an adapter. Unknown calls count as changes.
inline bool canChangeAdapters(const Call& call)
{
    static constexpr std::string_view READING_CALLS[] = {
        "Get",          "Read",           "InitDiagEnv",        "SendCT",        "HBA_Get",         "HBA_Open",
        "HBA_Refresh",  "HBA_Register",   "HBA_Send",           "KDL_Get",       "KDL_Read",        "KDL_FCoEGet",
        "KDL_VPGet",    "KDL_InitDiag",   "KDL_IssueDump",      "KDL_NPIVReady", "KDL_RegisterFor", "KDL_unRegister",
        "KDL_SendRead", "KDL_SendReport", "KDL_SendScsiInquiry"};
    // The FCoE chip has its own command codes, so READING_COMMANDS does not apply to commands to this chip.
    const bool isChipCommand = call.name == "KDL_SendZozoviCommand";
    if (!isChipCommand && std::ranges::count(READING_COMMANDS, call.command))
        return false;
    return std::ranges::none_of(READING_CALLS, [&](std::string_view prefix) { return call.name.starts_with(prefix); });
}

namespace sweeping {

// Prepares a run of the operation: removes the file of pending port names, and the marks that earlier runs have left on
// ports (see common/locks/SemaphoresMarks.h). Then calls the prepare function of the plan.
inline void resetPortMarksAndPrepareOperation(const SweepPlan& plan)
{
    for (int i = 0; i < Store::get()->portCount(); ++i) {
        const int board = Store::get()->port(i)->board;
        if (board < 0)
            continue;
        SlotLock port(unsigned(board), SlotLock::Clock::now());
        EXPECT_EQ(port.state(), SlotLock::State::Held);
        port.setCrashRecoveryMarks(0);
    }
    std::filesystem::remove(getLogDirectory() + "/wwnmgmt.dat");
    plan.prepare();
}

// Runs the operation in a new process. Returns its status, or std::nullopt if the process was killed. The fault does
// not affect the start of the library.
inline std::optional<uint32_t> runOperationInNewProcess(const SweepPlan& plan, const std::optional<Fault>& fault)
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
    const int exitStatus = process.waitForStatus();
    removeAllFaults();
    if (WIFSIGNALED(exitStatus) && WTERMSIG(exitStatus) == SIGKILL)
        return std::nullopt;
    EXPECT_EQ(exitStatus, 0) << "an expectation has failed in the process of the operation";
    return *status;
}

// Reads the attributes of a port, and returns the status of this call.
inline uint32_t readAttributes(int board)
{
    alignas(8) uint8_t block[1 << 16];
    uint32_t size = sizeof block;
    return RM_GetPortAttributes({}, wwpnOf(*Store::get()->findPortByBoard(board)),
                                reinterpret_cast<RM_AttributeBlock*>(block), &size);
}

// Runs the operation and kills its process, and then runs the check in a new process. Returns false without a check if
// the operation did not make the call `tested` this time, for example because it needed fewer polls.
inline bool killProcessAtCallAndCheckRecovery(const SweepPlan& plan, const std::set<int>& changedBoards,
                                              const TestedCall& tested, Kill kill)
{
    SCOPED_TRACE((kill == Kill::BeforeCall ? "killed before " : "killed after ") + describe(tested));
    resetPortMarksAndPrepareOperation(plan);
    const Fault fault{.board = tested.call.board,
                      .call = tested.call.name.c_str(),
                      .command = tested.call.command,
                      .skip = tested.callsBefore,
                      .kill = kill};
    const bool wasKilled = !runOperationInNewProcess(plan, fault).has_value();
    if (!wasKilled) {
        // The operation can make this call fewer times than before, but must make it at least once.
        EXPECT_GT(std::ranges::count(listRecordedCalls(), tested.call), 0)
            << "the operation did not repeat a call: prepare() must restore its initial state";
        return false;
    }
    ChildProcess nextProcess([&] {
        ASSERT_EQ(RM_InitLib(), RM_STATUS_OK);
        Outcome outcome{.failedCall = tested.call,
                        .callsBefore = tested.callsBefore,
                        .status = RM_STATUS_OK,
                        .tookEffect = kill == Kill::AfterEffect};
        // Most programs first read the attributes of the ports. So the test does this, too.
        for (const int board : changedBoards)
            if (const uint32_t status = readAttributes(board))
                outcome.status = status;
        plan.check(outcome);
    });
    EXPECT_TRUE(nextProcess.waitForSuccess());
    return true;
}

}  // namespace sweeping

// Repeats the operation twice for each call that can change an adapter. Kills its process immediately before the call,
// and then immediately after the call has taken effect. Returns how often the check has run, which must be at least
// once.
inline size_t testWithProcessKilledAtEachCall(SweepPlan plan)
{
    // Saves time: if the operation repeats a call more than three times, only three of these calls are tested.
    constexpr size_t MAX_SIMILAR_CALLS = 3;
    plan.maxSimilarCalls = std::min(plan.maxSimilarCalls, MAX_SIMILAR_CALLS);

    // First runs the operation without killing its process, to find its calls to adapters.
    SweepPlan planWithoutKill = plan;
    planWithoutKill.prepare = [&] { sweeping::resetPortMarksAndPrepareOperation(plan); };
    planWithoutKill.operation = [&] { return sweeping::runOperationInNewProcess(plan, {}).value_or(UINT32_MAX); };
    planWithoutKill.filter = [&](const Call& call) {
        return canChangeAdapters(call) && (!plan.filter || plan.filter(call));
    };
    AdapterCalls source;
    const std::vector<sweeping::TestedCall> calls = sweeping::runOperationAndChooseCallsToTest(planWithoutKill, source);

    std::set<int> changedBoards;  // each check begins by reading the attributes of these ports
    for (const sweeping::TestedCall& tested : calls)
        if (tested.call.board >= 0)
            changedBoards.insert(tested.call.board);
    size_t checked = 0;
    for (const sweeping::TestedCall& tested : calls)
        for (const Kill kill : {Kill::BeforeCall, Kill::AfterEffect})
            checked += sweeping::killProcessAtCallAndCheckRecovery(plan, changedBoards, tested, kill);
    EXPECT_GT(checked, 0u) << "the operation must make a call that can change an adapter";
    return checked;
}

}  // namespace sim
