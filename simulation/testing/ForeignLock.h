// Simulates a user without rights who locks files of the product. Tests check that programs of root do not wait
// endlessly for such a lock. These tests need a simulated host.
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

// A process of the user STRANGER, which locks the files until this object is destroyed. If only a group can open the
// files, pass this `group`.
class ForeignLock {
public:
    explicit ForeignLock(const std::vector<std::string>& paths, gid_t group = STRANGER)
    {
        int pipeEnds[2];
        EXPECT_EQ(pipe2(pipeEnds, O_CLOEXEC), 0);
        const Descriptor readEnd(pipeEnds[0]);
        Descriptor writeEnd(pipeEnds[1]);
        m_stranger = fork();
        if (m_stranger == 0) {
            char hasLocked = setregid(group, group) == 0 && setreuid(STRANGER, STRANGER) == 0;
            for (const std::string& path : paths)
                hasLocked = hasLocked && flock(open(path.c_str(), O_RDONLY), LOCK_EX) == 0;
            if (write(writeEnd.get(), &hasLocked, 1) == 1)
                pause();
            _exit(1);
        }
        writeEnd.reset();
        char hasLocked = 0;
        EXPECT_EQ(read(readEnd.get(), &hasLocked, 1), 1);
        EXPECT_TRUE(hasLocked);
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
