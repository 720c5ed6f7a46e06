// An UncutWork object protects work that must not be interrupted, because no other process could repair the damage. For
// example, an adapter may not start again after an interrupted firmware download.
//
// exit() and RM_ExitLib() wait until the object is destroyed, unless its own thread calls them. This thread does not
// receive the signals that request a process to end.
//
//     const UncutWork uncut;
//     if (!uncut)
//         return RM_STATUS_ERROR_HBA_BUSY;
//
// Guards (Guards.h) do not need this protection: if the process dies, the next holder of the port brings the port back
// into service.
#pragma once

#include <csignal>
#include <functional>

class UncutWork {
public:
    UncutWork();
    ~UncutWork();
    UncutWork(const UncutWork&) = delete;
    UncutWork& operator=(const UncutWork&) = delete;

    // Returns false if the process or the library was already ending when the object was created. Then the work must
    // not begin.
    explicit operator bool() const { return m_canBegin; }
    // Returns false if the process or the library is ending now. Call this function again after waiting for a port.
    static bool isNewUninterruptibleWorkAllowed();
    // Calls "wait" and returns its result. Meanwhile this thread receives signals again, so that the process can end
    // while it waits for a port that another process uses.
    bool waitWithSignalsUnblocked(const std::function<bool()>& wait) const;

    static void forbidNewUninterruptibleWork();        // called when the process or the library begins to end
    static void forbidNewWorkAndWaitForRunningWork();  // also waits until the work of all other threads has finished
    static void allowNewUninterruptibleWork();         // called when the library starts again
    static void discardAfterFork();  // forgets the work of the parent process; called in a forked child

private:
    sigset_t m_previousSignalMask;
    bool m_canBegin;
};

// Blocks the signals that request a process to end, for this thread only. Threads that must not be interrupted, or that
// have guards (Guards.h), call this function. Returns the previous signal mask.
sigset_t blockTerminationSignals();
