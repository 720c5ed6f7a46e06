#include "rmapi/api/local/PortRecovery.h"

#include <chrono>
#include <optional>

#include "common/Log.h"
#include "common/locks/SemaphoresHolders.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/HbaApiPort.h"
#include "rmapi/adapters/commands/SliConfig.h"
#include "rmapi/adapters/flash/HalfWritten.h"
#include "rmapi/fcoechip/ChipSession.h"
#include "rmapi/firmware/Download.h"

using Clock = std::chrono::steady_clock;

namespace {

// If an adapter is defective, each attempt to bring a port back into service can take a long time. So
// bringPortBackIntoService() makes only one attempt. The next call tries again.
constexpr int ONE_ATTEMPT = 1;

// Ends the maintenance mode of the FCoE chip. The state of the port does not show this mode, so there is no check
// whether the chip is in this mode. But the mark can be out of date, and now belong to an adapter without this chip.
bool endChipMaintenance(int board)
{
    const uint32_t family = AdapterFamily(board);  // 0 if the family is unknown
    if (!family || isTamrelBoard(family))
        return ChipMaintenance(board).end() == RM_STATUS_OK;
    clearCrashRecoveryMarks(board, IN_CHIP_MAINTENANCE);
    return true;
}

// Ends a link test that a killed process has started.
RM_STATUS stopLinkTestAndResetPort(int board)
{
    constexpr bool ALWAYS_RESET = true;  // even if the port leaves the diagnostic state without a reset
    SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_TEST, DPORT_STOP, nullptr, nullptr);
    return LinkDiagnosticState(board).end(ALWAYS_RESET);
}

// Resets a port for a process that was killed before it could reset the port.
RM_STATUS doPendingPortReset(int board)
{
    const RMDL_ResetRequest request{.board = uint32_t(board)};
    const RM_STATUS status = RMDL_Reset(&request, ONE_ATTEMPT);
    if (status == RM_STATUS_OK)
        clearCrashRecoveryMarks(board, RESET_DUE);
    return status;
}

// The states in which a killed process can leave a port. The order of the rows matters: when a state ends, later states
// in the table can end as well.
constexpr struct {
    uint8_t mark;
    bool resetsPort;
    RM_STATUS (*end)(int board);
} STATES[] = {
    {IN_EXCLUSIVE_ACCESS, false, [](int board) { return ExclusiveAccess(board, ONE_ATTEMPT).end(); }},
    {IN_DUMP_ENVIRONMENT, false, [](int board) { return DumpEnvironment(board, Reset::Never).end(); }},
    {IN_LOOPBACK, false, [](int board) { return LoopbackMode(board, {}, Reset::Never).end(); }},
    {IN_LINK_TEST, true, stopLinkTestAndResetPort},
    {RESET_DUE, true, doPendingPortReset},
};

// Ends a state in which a killed process has left the port. `state` is a row of the table STATES. Returns true if the
// port is back in service.
//
// The mark of the state can be out of date: if the driver was loaded again, the board number may belong to another
// port. So this function does not change a port that is online, or whose state cannot be read, and resets a port only
// if its link is down.
bool bringPortBackFromState(int board, const auto& state)
{
    uint32_t portState = HBA_PORTSTATE_UNKNOWN;
    if (readPortState(board, portState) != RM_STATUS_OK || portState == HBA_PORTSTATE_UNKNOWN)
        return false;
    if (portState == HBA_PORTSTATE_ONLINE) {
        clearCrashRecoveryMarks(board, state.mark);
        return true;
    }
    // During a link test, some drivers report HBA_PORTSTATE_DIAGNOSTICS if the link is down.
    const bool hasNoLink =
        portState == HBA_PORTSTATE_LINKDOWN || (portState == HBA_PORTSTATE_DIAGNOSTICS && state.mark == IN_LINK_TEST);
    return (!state.resetsPort || hasNoLink) && state.end(board) == RM_STATUS_OK;
}

// Returns `marks` without the marks of the states that cannot be ended before another firmware download. After an
// interrupted download, the flash is half-written, and the adapter would not start again. So a state whose end needs a
// restart must wait.
uint8_t removeMarksThatMustWaitForDownload(int board, uint8_t marks)
{
    constexpr uint8_t NEED_RESTART = IN_EXCLUSIVE_ACCESS | IN_LINK_TEST | RESET_DUE;
    const bool mustWaitForDownload = marks & NEED_RESTART && findHalfWrittenFirmwareParts(board);
    return mustWaitForDownload ? marks & ~NEED_RESTART : marks;
}

}  // namespace

// Brings a port back into service after the process that had taken it out of service was killed. `marks` says what this
// process was doing. The caller holds the semaphore of the port.
void bringPortBackIntoService(int board, uint8_t marks)
{
    // The time of the next attempt for each port. This array needs no lock, because a thread uses the entry of a port
    // only while it holds the semaphore of the port.
    static Clock::time_point nextTries[SlotLock::PORT_COUNT];
    // The time between two attempts, because a failed attempt delays the caller.
    constexpr std::chrono::seconds PAUSE(10);

    marks = removeMarksThatMustWaitForDownload(board, marks);
    // The mark KERNEL_WRITTEN needs no recovery: it is only a note for the next firmware download.
    const bool needsRecovery = marks & ~KERNEL_WRITTEN;
    Clock::time_point& nextTry = nextTries[board];
    if (!needsRecovery || Clock::now() < nextTry)
        return;
    // A process that tests the link of a port holds this lock until the test ends. So if this process gets the lock,
    // the other process was killed.
    std::optional<SlotLock> linkTestLock;
    if (marks & IN_LINK_TEST) {
        const Clock::time_point doNotWait = Clock::now();
        linkTestLock.emplace(SlotLock::FIRST_LINK_TEST_SLOT + board, doNotWait);
        if (linkTestLock->state() != SlotLock::State::Held)
            return;  // another process is still testing the link
    }

    LogMessage2(LogFp, "bringPortBack: board %d was left out of service; marks=%x\n", board, marks);
    bool isBack = !(marks & IN_CHIP_MAINTENANCE) || endChipMaintenance(board);
    for (const auto& state : STATES)
        if (marks & state.mark)
            isBack &= bringPortBackFromState(board, state);
    if (isBack)
        return;
    LogMessage2(LogFp, "bringPortBack: board %d has not come back and may need a reset\n", board);
    nextTry = Clock::now() + PAUSE;
}
