// A user's dump keeps an older port off line for a while, and nobody else would bring it back. So a process that is
// asked to end finishes that first: exit and the last RM_ExitLib wait, and the dumping thread takes no such signal.
#pragma once

#include <csignal>

class AwaitedDump {
public:
    AwaitedDump();
    ~AwaitedDump();
    AwaitedDump(const AwaitedDump&) = delete;
    AwaitedDump& operator=(const AwaitedDump&) = delete;

    explicit operator bool() const { return m_mayBegin; }  // false once the process is ending

    static void awaitAll();

private:
    sigset_t m_blockedBefore;
    bool m_mayBegin;
};
