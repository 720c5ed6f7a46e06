// Simulates a full disk: while a FullDisk exists, this process cannot make any file longer.
#pragma once

#include <sys/resource.h>

#include <csignal>

class FullDisk {
public:
    FullDisk()
    {
        getrlimit(RLIMIT_FSIZE, &m_limit);
        const struct sigaction ignoreSignal = {{SIG_IGN}};
        sigaction(SIGXFSZ, &ignoreSignal, &m_action);
        const rlimit noBytes = {0, m_limit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &noBytes);
    }
    ~FullDisk()
    {
        setrlimit(RLIMIT_FSIZE, &m_limit);
        sigaction(SIGXFSZ, &m_action, nullptr);
    }
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

private:
    rlimit m_limit;
    struct sigaction m_action;
};
