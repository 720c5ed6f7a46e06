// Starts a process with a given name and user. The process only waits until the destructor kills it.
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "simulation/testing/Processes.h"

class NamedProcess {
public:
    enum Kind { DAEMON, CHILD };  // the parent of a DAEMON has ended, so process 1 is its parent

    NamedProcess(const char* name, Kind kind, uid_t user = 0)
    {
        int ready[2];
        EXPECT_EQ(pipe(ready), 0);
        const pid_t child = forkWhenOtherThreadsSleep();
        if (child == 0) {
            if (kind == DAEMON) {
                // Ends the parent, and waits until process 1 has become the new parent.
                if (fork() != 0)
                    _exit(0);
                while (getppid() != 1)
                    usleep(1000);
            }
            if (setgid(user) || setuid(user) || prctl(PR_SET_NAME, name))
                _exit(1);
            const pid_t self = getpid();
            if (write(ready[1], &self, sizeof self) == sizeof self)
                pause();  // until the destructor kills this process
            _exit(1);
        }
        close(ready[1]);
        EXPECT_EQ(read(ready[0], &m_pid, sizeof m_pid), ssize_t(sizeof m_pid));
        close(ready[0]);
        if (kind == DAEMON)
            waitpid(child, nullptr, 0);
    }
    ~NamedProcess()
    {
        // A killed process exists until its parent has collected its status. For a CHILD, this is done by waitpid().
        // For a DAEMON, waitpid() has no effect, and process 1 collects the status.
        while (m_pid > 0 && kill(m_pid, SIGKILL) == 0) {
            waitpid(m_pid, nullptr, WNOHANG);
            usleep(1000);
        }
    }
    NamedProcess(const NamedProcess&) = delete;
    NamedProcess& operator=(const NamedProcess&) = delete;

    int pid() const { return m_pid; }

private:
    pid_t m_pid = 0;
};
