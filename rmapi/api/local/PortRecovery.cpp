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

// To end exclusive access: a dead adapter may take long for each, and more come with the next calls.
constexpr int ONE_ATTEMPT = 1;

RM_STATUS endLinkTest(int board)
{
    constexpr bool RESET_ANYWAY = true;
    SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_TEST, DPORT_STOP, nullptr, nullptr);
    return LinkDiagnosticState(board).end(RESET_ANYWAY);
}

RM_STATUS makeUpForReset(int board)
{
    const RMDL_ResetRequest request{.board = uint32_t(board)};
    const RM_STATUS status = RMDL_Reset(&request, ONE_ATTEMPT);
    if (status == RM_STATUS_OK)
        clearPortMarks(board, RESET_DUE);
    return status;
}

// Ending one state may end those behind it.
constexpr struct {
    uint8_t mark;
    bool resets;
    RM_STATUS (*end)(int board);
} STATES[] = {
    {IN_EXCLUSIVE_ACCESS, false, [](int board) { return ExclusiveAccess(board, ONE_ATTEMPT).end(); }},
    {IN_DUMP_ENVIRONMENT, false, [](int board) { return DumpEnvironment(board, Reset::Never).end(); }},
    {IN_LOOPBACK, false, [](int board) { return LoopbackMode(board, {}, Reset::Never).end(); }},
    {IN_LINK_TEST, true, endLinkTest},
    {RESET_DUE, true, makeUpForReset},
};

// A mark may be older than the port's state: the port may have come back in another way, or a reloaded driver have
// given its number to another one. So nothing is done to a port that carries traffic, or of which that is not known;
// and no port is reset but one whose link is down, which drivers may also tell as the test that it is in.
bool endState(int board, const auto& state)
{
    uint32_t found = HBA_PORTSTATE_UNKNOWN;
    if (readPortState(board, found) != RM_STATUS_OK || found == HBA_PORTSTATE_UNKNOWN)
        return false;
    if (found == HBA_PORTSTATE_ONLINE) {
        clearPortMarks(board, state.mark);
        return true;
    }
    const bool hasNoLink =
        found == HBA_PORTSTATE_LINKDOWN || (found == HBA_PORTSTATE_DIAGNOSTICS && state.mark == IN_LINK_TEST);
    return (!state.resets || hasNoLink) && state.end(board) == RM_STATUS_OK;
}

}  // namespace

void bringPortBack(int board, uint8_t marks)
{
    static Clock::time_point nextTries[HolderLock::PORT_COUNT];  // each belongs to the port's holder
    constexpr std::chrono::seconds PAUSE(10);                    // a broken adapter must not slow every call
    constexpr uint8_t RESTARTING = IN_EXCLUSIVE_ACCESS | IN_LINK_TEST | RESET_DUE;

    // What takes a restart waits for the download that writes the flash whole, and the system log is not told each
    // time.
    if (marks & RESTARTING && refreshHalfWrittenParts(board))
        marks &= ~RESTARTING;
    Clock::time_point& nextTry = nextTries[board];
    if (!(marks & ~KERNEL_WRITTEN) || Clock::now() < nextTry)
        return;
    std::optional<HolderLock> test;
    if (marks & IN_LINK_TEST &&
        test.emplace(HolderLock::FIRST_LINK_TEST_SLOT + board, Clock::now()).state() != HolderLock::State::Held)
        return;  // somebody who lives runs it

    LogMessage2(LogFp, "bringPortBack: board %d was left out of service; marks=%x\n", board, marks);
    // The mode of the chip does not show in the state of its port.
    bool isBack = !(marks & IN_CHIP_MAINTENANCE) || ChipMaintenance(board).end() == RM_STATUS_OK;
    for (const auto& state : STATES)
        if (marks & state.mark)
            isBack &= endState(board, state);
    if (isBack)
        return;
    LogMessage2(LogFp, "bringPortBack: board %d has not come back and may need a reset\n", board);
    nextTry = Clock::now() + PAUSE;
}
