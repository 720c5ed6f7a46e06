// A process of a test that plays somebody's part. The test's own process should start no library and no thread, so that
// it can make such processes at any time.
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
        m_process = forkWhileOtherThreadsSleep();
        if (m_process < 0)
            throw std::runtime_error("no further process");
        if (m_process == 0)
            runAndExit(work);
    }
    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;
    ~ChildProcess() { stop(SIGKILL); }

    pid_t pid() const { return m_process; }

    // Waits for its end: true when all that it expected was so.
    bool waitForSuccess() { return stop(0); }
    bool stop(int signal) { return waitForStatus(signal) == 0; }
    // As waitpid tells it, once.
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
        const int inherited = countFailures();
        try {
            work();
        } catch (const std::exception& thrown) {
            ADD_FAILURE() << thrown.what();
        }
        fflush(nullptr);
        _exit(countFailures() != inherited);
    }

    pid_t m_process;
    bool m_hasEnded = false;
};
