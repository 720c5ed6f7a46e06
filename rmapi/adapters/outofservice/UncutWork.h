// Work that nobody could make up for if it were cut off: a download, after which an adapter may not come up again, or
// the dump of an older adapter. So a process that is asked to end finishes it first: exit and the library's end wait
// for it, unless they are called on its own thread, and that takes none of the signals that ask a process to end.
//
//     const UncutWork uncut;
//     if (!uncut)
//         return RM_STATUS_ERROR_HBA_BUSY;
//
// The guards of ports have none: what they leave undone the next holder ends (Guards.h).
#pragma once

#include <csignal>
#include <functional>

class UncutWork {
public:
    UncutWork();
    ~UncutWork();
    UncutWork(const UncutWork&) = delete;
    UncutWork& operator=(const UncutWork&) = delete;

    explicit operator bool() const { return m_canBegin; }  // false once an end has begun
    static bool canBegin();                                // for who still waits for his port
    // For a wait in its course. The signals come through meanwhile: an end does not wait for who else has the port.
    bool waitInterruptibly(const std::function<bool()>& wait) const;

    static void forbidNewWork();   // an end begins
    static void forbidAndWait();   // the same, and waits until none is left
    static void allowNewWork();    // the library starts anew
    static void abandon();  // in a forked child: all of it is its parent's

private:
    sigset_t m_previousSignalMask;
    bool m_canBegin;
};

// For threads that do such work or have guards: the signals that ask a process to end go to others, or wait. The mask
// as it was.
sigset_t blockTerminationSignals();
