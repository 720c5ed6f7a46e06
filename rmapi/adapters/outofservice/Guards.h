// One guard for each state that takes a port out of service; nobody enters such a state without it. The guard stands
// before the state is entered, because a command that failed may have taken effect all the same:
//
//     LoopbackMode loopback(board);
//     if (loopback.enter(KDL_LOOPBACK_INTERNAL) == KDL_OK)
//         ...
//     return loopback.end();  // or left to the destructor, when nobody asks
//
// end() brings the port back, by a reset when nothing else helps, unless the guard was made to do without. It gives 0
// when that worked; 0 also the second time. Where the state is meant to stay, or has ended in another way, the guard is
// dismissed. Whoever has a guard holds the port's semaphore, but for the firmware log, which is the driver's.
//
// A process that is killed ends no guard, and an end may fail. So the port is marked before it enters a state, until it
// is back (common/locks/SemaphoresMarks.h), and its next holder, in whichever process, ends what is marked. The guard
// of the FCoE chip stands with the chip's commands (rmapi/fcoechip/ChipSession.h).
#pragma once

#include <optional>
#include <utility>

#include "RmTypes.h"
#include "common/locks/SemaphoresMarks.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/outofservice/Restarts.h"

enum class Reset { WhenNeeded, Never };

class PortGuard {
public:
    PortGuard(const PortGuard&) = delete;
    PortGuard& operator=(const PortGuard&) = delete;

    void dismiss();  // takes away the mark that this guard has set

protected:
    PortGuard(int board, uint8_t mark, Reset reset = Reset::WhenNeeded) : m_board(board), m_reset(reset), m_mark(mark)
    {
    }
    ~PortGuard() = default;

    void setMark();
    bool disarm() { return std::exchange(m_isArmed, false); }  // true when there is something to end
    void clearMark() const { clearPortMarks(m_board, m_mark); }
    RM_STATUS clearMarkOnSuccess(RM_STATUS status) const;  // passes it on; with 0 the port is back

    const int m_board;
    const Reset m_reset;

private:
    const uint8_t m_mark;
    bool m_hasMarked = false;
    bool m_isArmed = true;
};

// An adapter that is off line or warm-started, for a dump, its self test or other names.
class DumpEnvironment : public PortGuard {
public:
    explicit DumpEnvironment(int board, Reset reset = Reset::WhenNeeded) : PortGuard(board, IN_DUMP_ENVIRONMENT, reset)
    {
    }
    ~DumpEnvironment() { end(); }

    int enter(uint32_t mode);                            // KDL_ENV_*; the mode that was reached
    RM_STATUS end();                                     // 12
    int onlineResult() const { return m_onlineResult; }  // the mode that end() reached before it thought of a reset

private:
    int m_onlineResult = KDL_ENV_ONLINE;
};

// The driver leaves the adapter to the caller alone; it starts anew when the driver has it back.
class ExclusiveAccess : public PortGuard {
public:
    explicit ExclusiveAccess(int board, int attempts = ONLINE_ATTEMPTS)
        : PortGuard(board, IN_EXCLUSIVE_ACCESS), m_attempts(attempts)
    {
    }
    ~ExclusiveAccess() { end(); }

    int enter();      // the driver library's result; refused for an adapter that must not restart (Restarts.h)
    RM_STATUS end();  // 12. Never by a reset

private:
    const int m_attempts;  // to end it
};

// Loopback of a port, or of one link of its trunk.
class LoopbackMode : public PortGuard {
public:
    // What the driver library answered to the steps of the end; 0 for one that was not needed.
    struct EndResults {
        int link, mode, reset;
    };

    explicit LoopbackMode(int board, std::optional<uint32_t> link = {}, Reset reset = Reset::WhenNeeded)
        : PortGuard(board, IN_LOOPBACK, reset), m_link(link)
    {
    }
    ~LoopbackMode() { end(); }

    bool isTrunked() const { return m_link.has_value(); }
    int enter(uint32_t mode);  // KDL_LOOPBACK_*; the driver library's result. It may be tried again
    RM_STATUS end();           // 12
    const EndResults& getEndResults() const { return m_endResults; }

private:
    const std::optional<uint32_t> m_link;
    EndResults m_endResults{};
};

// The state in which a link takes a D_Port test. A later guard, which enters nothing, can end it.
class LinkDiagnosticState : public PortGuard {
public:
    static constexpr uint8_t LEAVE = 4, ENTER = 5;

    explicit LinkDiagnosticState(int board) : PortGuard(board, IN_LINK_TEST) {}
    ~LinkDiagnosticState() { end(); }

    // After a failure the guard has ended, without a reset: a port that knows no such state stays in service.
    RM_STATUS enter();
    void keepStateAfterGuard() { disarm(); }  // the state stays, and the mark, for the guard that ends it
    RM_STATUS end(bool resetAnyway = false);  // 12
    RM_STATUS leaveResult() const { return m_leaveResult; }  // of the command with which end() began

private:
    RM_STATUS m_leaveResult = RM_STATUS_OK;
};

// A capture of the firmware log that runs, and is stopped while the log is read.
class StoppedFirmwareLog : public PortGuard {
public:
    StoppedFirmwareLog(int board, uint8_t level) : PortGuard(board, 0), m_level(level) {}
    ~StoppedFirmwareLog() { end(); }

    // The driver library's results. The capture goes on at the level that the stop reports, else at the one above.
    int enter(KdlFwLogConfig& config);
    int end();

private:
    uint8_t m_level;
};
