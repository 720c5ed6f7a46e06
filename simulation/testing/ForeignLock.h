// For tests on a simulated host: an account without any rights that locks whatever it can open.
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <string>
#include <vector>

#include "common/Files.h"

constexpr uid_t STRANGER = 1234;

// From the constructor's end to that of the object. As a member of the group he can open more.
class ForeignLock {
public:
    explicit ForeignLock(const std::vector<std::string>& paths, gid_t group = STRANGER)
    {
        int ends[2];
        EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
        const Descriptor result(ends[0]);
        Descriptor report(ends[1]);
        m_stranger = fork();
        if (m_stranger == 0) {
            char held = setregid(group, group) == 0 && setreuid(STRANGER, STRANGER) == 0;
            for (const std::string& path : paths)
                held = held && flock(open(path.c_str(), O_RDONLY), LOCK_EX) == 0;
            if (write(report.get(), &held, 1) == 1)
                pause();
            _exit(1);
        }
        report.reset();
        char held = 0;
        EXPECT_EQ(read(result.get(), &held, 1), 1);
        EXPECT_TRUE(held);
    }
    ~ForeignLock()
    {
        kill(m_stranger, SIGKILL);
        waitpid(m_stranger, nullptr, 0);
    }
    ForeignLock(const ForeignLock&) = delete;
    ForeignLock& operator=(const ForeignLock&) = delete;

private:
    pid_t m_stranger;
};
