// While one exists, no file that this process writes takes another byte.
#pragma once

#include <sys/resource.h>

#include <csignal>

class FullDisk {
public:
    FullDisk()
    {
        getrlimit(RLIMIT_FSIZE, &m_limit);
        const struct sigaction ignore = {{SIG_IGN}};
        sigaction(SIGXFSZ, &ignore, &m_action);
        const rlimit none = {0, m_limit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &none);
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
