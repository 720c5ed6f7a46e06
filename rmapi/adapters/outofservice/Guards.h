// Guards: objects that take a port out of service, and bring it back when they are destroyed. There is one class for
// each state. Create the guard before the port enters the state, because a command that reports a failure may still
// have changed the state:
//
//     LoopbackMode loopback(board);
//     if (loopback.enter(KDL_LOOPBACK_INTERNAL) == KDL_OK)
//         ...
//     return loopback.end();  // the destructor also calls end(), but ignores the status
//
// end() brings the port back into service. If this fails, it resets the port, unless the guard was created with
// Reset::Never. It returns RM_STATUS_OK if the port is back in service, also at the second call, and
// RM_STATUS_ERROR_LIBKDL otherwise. Call dismiss() if the port should stay in the state, or has left it in another way.
//
// The caller must hold the semaphore of the port. StoppedFirmwareLog does not need it, because the log belongs to the
// driver.
//
// If the process is killed, or if end() fails, the port stays out of service. Therefore the guard marks the port before
// it changes the state, and clears the mark when the port is back (see common/locks/SemaphoresMarks.h). The next holder
// of the port, in any process, reads the mark and brings the port back. The guard of the FCoE chip is in
// rmapi/fcoechip/ChipSession.h.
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

    void dismiss();  // also clears the mark, if this guard has set it

protected:
    PortGuard(int board, uint8_t mark, Reset reset = Reset::WhenNeeded) : m_board(board), m_reset(reset), m_mark(mark)
    {
    }
    ~PortGuard() = default;

    void setMark();
    // Returns true only at the first call. After that, end() does nothing.
    bool disarm() { return std::exchange(m_isArmed, false); }
    void clearMark() const { clearPortMarks(m_board, m_mark); }
    RM_STATUS clearMarkOnSuccess(RM_STATUS status) const;  // returns the status that it receives

    const int m_board;
    const Reset m_reset;

private:
    const uint8_t m_mark;
    bool m_hasMarked = false;
    bool m_isArmed = true;
};

// Takes an adapter off line, or starts it in a special mode. This is needed for dumps, for the self test and to change
// names.
class DumpEnvironment : public PortGuard {
public:
    explicit DumpEnvironment(int board, Reset reset = Reset::WhenNeeded) : PortGuard(board, IN_DUMP_ENVIRONMENT, reset)
    {
    }
    ~DumpEnvironment() { end(); }

    int enter(uint32_t mode);  // expects a KDL_ENV_* mode, and returns the mode that the adapter has reached
    RM_STATUS end();
    // The mode that the adapter had reached when end() decided whether to reset it.
    int onlineResult() const { return m_onlineResult; }

private:
    int m_onlineResult = KDL_ENV_ONLINE;
};

// Takes an adapter away from the driver. The adapter restarts when the guard returns it to the driver.
class ExclusiveAccess : public PortGuard {
public:
    explicit ExclusiveAccess(int board, int attempts = ONLINE_ATTEMPTS)
        : PortGuard(board, IN_EXCLUSIVE_ACCESS), m_attempts(attempts)
    {
    }
    ~ExclusiveAccess() { end(); }

    // Returns the result of the driver library, or KDL_NOT_SUPPORTED if the adapter must not restart (see Restarts.h).
    int enter();
    RM_STATUS end();  // never resets the port

private:
    const int m_attempts;  // how often end() tries to return the adapter to the driver
};

// Loopback mode of a port, or of one link of a trunk.
class LoopbackMode : public PortGuard {
public:
    // The results of the driver library for the steps of end(). The result of a step that was not needed is 0.
    struct EndResults {
        int link, mode, reset;
    };

    explicit LoopbackMode(int board, std::optional<uint32_t> link = {}, Reset reset = Reset::WhenNeeded)
        : PortGuard(board, IN_LOOPBACK, reset), m_link(link)
    {
    }
    ~LoopbackMode() { end(); }

    bool isTrunked() const { return m_link.has_value(); }
    // Expects a KDL_LOOPBACK_* mode, and returns the result of the driver library. After a failure it may be called
    // again.
    int enter(uint32_t mode);
    RM_STATUS end();
    const EndResults& getEndResults() const { return m_endResults; }

private:
    const std::optional<uint32_t> m_link;
    EndResults m_endResults{};
};

// The diagnostic state of a link, which is needed for a D_Port test. The test may continue after the guard has gone:
// then another guard, which never called enter(), ends the state.
class LinkDiagnosticState : public PortGuard {
public:
    static constexpr uint8_t LEAVE = 4, ENTER = 5;

    explicit LinkDiagnosticState(int board) : PortGuard(board, IN_LINK_TEST) {}
    ~LinkDiagnosticState() { end(); }

    // If this fails, the guard leaves the state again and end() does nothing. It does not reset the port, because ports
    // that do not support this state are still in service.
    RM_STATUS enter();
    void keepStateAfterGuard() { disarm(); }  // keeps the state and the mark, for a later guard
    RM_STATUS end(bool resetAnyway = false);
    RM_STATUS leaveResult() const { return m_leaveResult; }  // the status of the command that leaves the state

private:
    RM_STATUS m_leaveResult = RM_STATUS_OK;
};

// Stops the capture of the firmware log while the log is read. end() starts the capture again.
class StoppedFirmwareLog : public PortGuard {
public:
    StoppedFirmwareLog(int board, uint8_t level) : PortGuard(board, 0), m_level(level) {}
    ~StoppedFirmwareLog() { end(); }

    // These functions return the result of the driver library. end() uses the level that the driver reported when the
    // capture stopped, or the level from the constructor if enter() failed.
    int enter(KdlFwLogConfig& config);
    int end();

private:
    uint8_t m_level;
};
