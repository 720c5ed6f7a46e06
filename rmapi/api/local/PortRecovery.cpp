#include "rmapi/api/local/PortRecovery.h"

#include <chrono>
#include <optional>

#include "common/Log.h"
#include "common/locks/SemaphoresHolders.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/fcoechip/ChipSession.h"
#include "rmapi/firmware/Download.h"

using Clock = std::chrono::steady_clock;

namespace {

// A dead adapter can take a long time for each attempt. So each call makes only one attempt, and later calls try again.
constexpr int ONE_ATTEMPT = 1;

RM_STATUS endLinkTest(int board)
{
    constexpr bool RESET_ANYWAY = true;
    SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_TEST, DPORT_STOP, nullptr, nullptr);
    return LinkDiagnosticState(board).end(RESET_ANYWAY);
}

RM_STATUS doPendingReset(int board)
{
    const RMDL_ResetRequest request{.board = uint32_t(board)};
    const RM_STATUS status = RMDL_Reset(&request, ONE_ATTEMPT);
    if (status == RM_STATUS_OK)
        clearPortMarks(board, RESET_DUE);
    return status;
}

// The states in which a port can remain if a process is killed or cannot bring the port back. Each state has a mark,
// and a function that ends the state. The order matters, because ending one state can also end states that follow later
// in this table.
constexpr struct {
    uint8_t mark;
    bool resetsPort;
    RM_STATUS (*end)(int board);
} STATES[] = {
    {IN_EXCLUSIVE_ACCESS, false, [](int board) { return ExclusiveAccess(board, ONE_ATTEMPT).end(); }},
    {IN_DUMP_ENVIRONMENT, false, [](int board) { return DumpEnvironment(board, Reset::Never).end(); }},
    {IN_LOOPBACK, false, [](int board) { return LoopbackMode(board, {}, Reset::Never).end(); }},
    {IN_LINK_TEST, true, endLinkTest},
    {RESET_DUE, true, doPendingReset},
};

// Ends the state of a port, and returns whether the port is back in service.
//
// A mark can be out of date: the port may have come back in another way, or the driver may have been loaded again, and
// given the board number to another port. Therefore:
// - A port is not changed if it is online, or if its state cannot be read.
// - A port is only reset if its link is down. Some drivers report HBA_PORTSTATE_DIAGNOSTICS during a link test instead.
bool endState(int board, const auto& state)
{
    uint32_t portState = HBA_PORTSTATE_UNKNOWN;
    if (readPortState(board, portState) != RM_STATUS_OK || portState == HBA_PORTSTATE_UNKNOWN)
        return false;
    if (portState == HBA_PORTSTATE_ONLINE) {
        clearPortMarks(board, state.mark);
        return true;
    }
    const bool hasNoLink =
        portState == HBA_PORTSTATE_LINKDOWN || (portState == HBA_PORTSTATE_DIAGNOSTICS && state.mark == IN_LINK_TEST);
    return (!state.resetsPort || hasNoLink) && state.end(board) == RM_STATUS_OK;
}

}  // namespace

void bringPortBack(int board, uint8_t marks)
{
    static Clock::time_point nextTries[HolderLock::PORT_COUNT];  // only the holder of a port uses the port's entry
    constexpr std::chrono::seconds PAUSE(10);                    // so that a broken adapter does not delay each call
    constexpr uint8_t NEED_RESTART = IN_EXCLUSIVE_ACCESS | IN_LINK_TEST | RESET_DUE;

    // These states end with a restart of the adapter, and a half-written adapter would not start again. So they remain
    // until a download has completed the flash. The check is made here, because each restart that is refused later
    // would write a line to the system log.
    if (marks & NEED_RESTART && refreshHalfWrittenParts(board))
        marks &= ~NEED_RESTART;
    Clock::time_point& nextTry = nextTries[board];
    if (!(marks & ~KERNEL_WRITTEN) || Clock::now() < nextTry)
        return;
    std::optional<HolderLock> linkTest;
    if (marks & IN_LINK_TEST &&
        linkTest.emplace(HolderLock::FIRST_LINK_TEST_SLOT + board, Clock::now()).state() != HolderLock::State::Held)
        return;  // a running process still tests the link

    LogMessage2(LogFp, "bringPortBack: board %d was left out of service; marks=%x\n", board, marks);
    // The state of a port does not show whether its FCoE chip is in maintenance mode. So this mode is ended in any
    // case.
    bool isBack = !(marks & IN_CHIP_MAINTENANCE) || ChipMaintenance(board).end() == RM_STATUS_OK;
    for (const auto& state : STATES)
        if (marks & state.mark)
            isBack &= endState(board, state);
    if (isBack)
        return;
    LogMessage2(LogFp, "bringPortBack: board %d has not come back and may need a reset\n", board);
    nextTry = Clock::now() + PAUSE;
}
