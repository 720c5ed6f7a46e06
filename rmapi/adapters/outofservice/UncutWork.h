// An UncutWork object protects work that must not be interrupted, because no other process could repair the damage.
// Examples are a download, after which the adapter might not start again, and the dump of an older adapter.
//
// While the object exists, exit() and RM_ExitLib() wait for it, unless the thread of the work itself calls them. This
// thread does not receive the signals that request a process to end.
//
//     const UncutWork uncut;
//     if (!uncut)
//         return RM_STATUS_ERROR_HBA_BUSY;
//
// Guards of ports do not need this protection: the next holder of the port brings the port back (see Guards.h).
#pragma once

#include <csignal>
#include <functional>

class UncutWork {
public:
    UncutWork();
    ~UncutWork();
    UncutWork(const UncutWork&) = delete;
    UncutWork& operator=(const UncutWork&) = delete;

    // False if the process or the library is already ending. The work must not begin then.
    explicit operator bool() const { return m_canBegin; }
    static bool canBegin();  // the current state, for callers that are still waiting for a port
    // Calls "wait" and returns its result. Meanwhile this thread receives signals again, so that the process can end
    // while it waits for another holder of the port.
    bool waitInterruptibly(const std::function<bool()>& wait) const;

    static void forbidNewWork();         // when the process or the library begins to end
    static void forbidNewWorkAndWait();  // also waits until the work of all other threads has finished
    static void allowNewWork();          // when the library starts again
    static void abandon();               // in a forked child, which does not have the work of its parent

private:
    sigset_t m_previousSignalMask;
    bool m_canBegin;
};

// Blocks the signals that request a process to end, for this thread only. Threads that do such work or have guards call
// this function. Returns the previous signal mask.
sigset_t blockTerminationSignals();
