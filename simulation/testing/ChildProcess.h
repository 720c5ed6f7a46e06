// Runs a part of a test in a fork of the test's process. Do not start the library or any threads before the fork: if a
// thread holds a lock, the new process waits for this lock endlessly.
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <functional>
#include <utility>

#include "simulation/testing/Processes.h"

class ChildProcess {
public:
    explicit ChildProcess(const std::function<void()>& work)
    {
        fflush(nullptr);
        m_process = forkWhenOtherThreadsSleep();
        if (m_process < 0)
            throw std::runtime_error("fork() failed");
        if (m_process == 0)
            runAndExit(work);
    }
    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;
    ~ChildProcess() { stop(SIGKILL); }

    pid_t pid() const { return m_process; }

    // Waits until the process has ended. Returns false if an expectation in this process has failed.
    bool waitForSuccess() { return stop(0); }
    // Sends the signal, and waits until the process has ended. Returns whether its exit status is 0.
    bool stop(int signal) { return waitForStatus(signal) == 0; }
    // Sends the signal (0 sends none), and waits until the process has ended. Returns its status in the format of
    // waitpid(), or -1 if this function was called before.
    int waitForStatus(int signal = 0)
    {
        int status = -1;
        if (!std::exchange(m_hasEnded, true) && kill(m_process, signal) == 0)
            waitpid(m_process, &status, 0);
        return status;
    }

private:
    static int countFailures()
    {
        return testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count();
    }

    [[noreturn]] static void runAndExit(const std::function<void()>& work)
    {
        const int failuresBeforeFork = countFailures();
        try {
            work();
        } catch (const std::exception& error) {
            ADD_FAILURE() << error.what();
        }
        fflush(nullptr);
        _exit(countFailures() != failuresBeforeFork);
    }

    pid_t m_process;
    bool m_hasEnded = false;
};
