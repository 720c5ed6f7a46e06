// Guards: objects that take a port out of service, and bring it back when they are destroyed. There is one class for
// each state. Create the guard before the port enters the state, because a command that reports a failure may still
// have changed the state:
//
//     LoopbackMode loopback(board);
//     if (loopback.enter(KDL_LOOPBACK_INTERNAL) == KDL_OK)
//         ...
//     return loopback.end();  // the destructor also calls end(), but ignores the status
//
// If the port does not come back into service, end() resets it, unless the guard was created with Reset::Never. If the
// port is still out of service, end() returns RM_STATUS_ERROR_LIBKDL. A second call does nothing and returns
// RM_STATUS_OK. Call leavePortAsItIs() if the port should stay in the state, or has already left it.
//
// The caller must hold the semaphore of the port, except for FirmwareLogPause.
//
// If the process is killed, or if end() fails, the port stays out of service. Therefore the guard marks the port (see
// common/locks/SemaphoresMarks.h). The next holder of the port, in any process, reads the mark and brings the port
// back.
//
// The guard of the FCoE chip is in rmapi/fcoechip/ChipSession.h.
#pragma once

#include <optional>
#include <utility>

#include "RmTypes.h"
#include "common/locks/SemaphoresMarks.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/outofservice/Restarts.h"

// Says whether end() may reset a port that has not come back into service.
enum class Reset { WhenNeeded, Never };

class PortGuard {
public:
    PortGuard(const PortGuard&) = delete;
    PortGuard& operator=(const PortGuard&) = delete;

    // After this call, end() does nothing. If this guard has marked the port as out of service, the mark is cleared.
    void leavePortAsItIs();

protected:
    static constexpr uint8_t NO_MARK = 0;

    PortGuard(int board, uint8_t mark, Reset reset = Reset::WhenNeeded) : m_board(board), m_reset(reset), m_mark(mark)
    {
    }
    ~PortGuard() = default;

    // Marks the port as out of service, for all processes.
    void markPortAsOutOfService();
    // Returns false if end() must do nothing, because it has already run, or because disableEnd() was called.
    bool isEndEnabled() const { return m_isEndEnabled; }
    // Makes later calls of end() do nothing. Returns what isEndEnabled() returned before.
    bool disableEnd() { return std::exchange(m_isEndEnabled, false); }
    void clearOutOfServiceMark() const { clearCrashRecoveryMarks(m_board, m_mark); }
    // If the status is RM_STATUS_OK, the port is back in service, and its mark is cleared. Returns the status.
    RM_STATUS clearOutOfServiceMarkOnSuccess(RM_STATUS status) const;

    const int m_board;
    const Reset m_reset;

private:
    const uint8_t m_mark;  // the RecoveryMark for the state of this guard
    bool m_hasMarked = false;
    bool m_isEndEnabled = true;
};

// Takes an adapter offline, or starts it in a special mode. This is needed for dumps, for the self test, and before the
// names of a port are changed.
class DumpEnvironment : public PortGuard {
public:
    explicit DumpEnvironment(int board, Reset reset = Reset::WhenNeeded) : PortGuard(board, IN_DUMP_ENVIRONMENT, reset)
    {
    }
    ~DumpEnvironment() { end(); }

    int enterMode(uint32_t mode);  // expects a KDL_ENV_* mode, and returns the mode that the adapter has reached
    RM_STATUS end();
    // Returns the mode that the adapter reached when end() tried to bring it online. If this was not KDL_ENV_ONLINE,
    // end() then reset the port, unless the guard was created with Reset::Never.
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

    // Takes the adapter away from the driver. Returns the result of the driver library. If the adapter must not restart
    // (see Restarts.h), does nothing and returns KDL_NOT_SUPPORTED.
    int enter();
    // Returns the adapter to the driver. If this fails, end() does not reset the port, unlike end() of DumpEnvironment
    // and LoopbackMode.
    RM_STATUS end();

private:
    const int m_attempts;  // how often end() tries to return the adapter to the driver
};

// Puts a port, or one link of a trunk, into loopback mode.
class LoopbackMode : public PortGuard {
public:
    // The results of the driver library for the three steps of end(): end the loopback of the link, end the loopback
    // mode, and reset the port. 0 for a step that was not needed.
    struct EndResults {
        int link, mode, reset;
    };

    explicit LoopbackMode(int board, std::optional<uint32_t> link = {}, Reset reset = Reset::WhenNeeded)
        : PortGuard(board, IN_LOOPBACK, reset), m_link(link)
    {
    }
    ~LoopbackMode() { end(); }

    bool isTrunked() const { return m_link.has_value(); }
    // Expects a KDL_LOOPBACK_* mode, and returns the result of the driver library. After a failure, the caller may call
    // this function again.
    int enter(uint32_t mode);
    RM_STATUS end();
    const EndResults& getEndResults() const { return m_endResults; }

private:
    const std::optional<uint32_t> m_link;
    EndResults m_endResults{};
};

// Puts a link into the diagnostic state for a D_Port test, which can continue after this guard was destroyed (see
// keepStateAfterGuard). After the test, call end() of another guard for the same port, but not its enter().
class LinkDiagnosticState : public PortGuard {
public:
    static constexpr uint8_t LEAVE = 4, ENTER = 5;

    explicit LinkDiagnosticState(int board) : PortGuard(board, IN_LINK_TEST) {}
    ~LinkDiagnosticState() { end(); }

    // Enters the diagnostic state. After a failure, tries to leave the state again, but never resets the port. Then
    // end() does nothing.
    RM_STATUS enter();
    // The port remains in the diagnostic state, and marked as out of service. A later guard ends the state.
    void keepStateAfterGuard() { disableEnd(); }
    // Resets the port if the state cannot be ended, or if resetAnyway is true.
    RM_STATUS end(bool resetAnyway = false);
    RM_STATUS leaveResult() const { return m_leaveResult; }  // the status of the command that ended the state

private:
    RM_STATUS m_leaveResult = RM_STATUS_OK;
};

// Pauses the recording of the firmware log, because the log must not change while it is read. end() ends this pause:
// the recording starts again.
class FirmwareLogPause : public PortGuard {
public:
    FirmwareLogPause(int board, uint8_t logLevel) : PortGuard(board, NO_MARK), m_logLevel(logLevel) {}
    ~FirmwareLogPause() { end(); }

    // These functions return the result of the driver library. end() restores the log level that the driver reported to
    // enter(). If enter() failed, end() sets the log level from the constructor.
    int enter(KdlFwLogConfig& config);
    int end();

private:
    uint8_t m_logLevel;
};
