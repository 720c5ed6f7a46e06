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

#include "platform/testing/Processes.h"

class Actor {
public:
    explicit Actor(const std::function<void()>& part)
    {
        fflush(nullptr);
        m_process = forkWhileOthersSleep();
        if (m_process < 0)
            throw std::runtime_error("no further process");
        if (m_process == 0)
            play(part);
    }
    Actor(const Actor&) = delete;
    Actor& operator=(const Actor&) = delete;
    ~Actor() { end(SIGKILL); }

    pid_t process() const { return m_process; }

    // Waits for its end: true when all that it expected was so.
    bool endsWell() { return end(0); }
    bool end(int signal) { return endStatus(signal) == 0; }
    // As waitpid tells it, once.
    int endStatus(int signal = 0)
    {
        int status = -1;
        if (!std::exchange(m_hasEnded, true) && kill(m_process, signal) == 0)
            waitpid(m_process, &status, 0);
        return status;
    }

private:
    static int failures()
    {
        return testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count();
    }

    [[noreturn]] static void play(const std::function<void()>& part)
    {
        const int inherited = failures();
        try {
            part();
        } catch (const std::exception& thrown) {
            ADD_FAILURE() << thrown.what();
        }
        fflush(nullptr);
        _exit(failures() != inherited);
    }

    pid_t m_process;
    bool m_hasEnded = false;
};
