// A fixture with a table of three ports, and a class for other processes that acquire the semaphores of ports.
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <semaphore.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

#include "common/locks/Semaphores.h"

// Three ports, named after their board numbers: 0, 1 and 2. PORT_1 and PORT_2 have the same serial number, so they
// belong to the same adapter.
inline constexpr SemaphorePort PORT_0 = {{0x10, 0, 0, 0, 0, 0, 0, 2}, "S2", 0};
inline constexpr SemaphorePort PORT_1 = {{0x10, 0, 0, 0, 0, 0, 0, 3}, "S1", 1};
inline constexpr SemaphorePort PORT_2 = {{0x10, 0, 0, 0, 0, 0, 0, 1}, "S1", 2};

// The ports are not sorted by their board numbers. So a test fails if the library confuses the position of a port in
// this table with its board number.
inline constexpr SemaphorePort PORTS[] = {PORT_2, PORT_0, PORT_1};

inline bool acquire(const SemaphorePort& port)
{
    return acquireHbaSemaphoreByBoardNumber(port.board) == RM_STATUS_OK;
}
inline bool release(const SemaphorePort& port)
{
    return releaseHbaSemaphoreByBoardNumber(port.board) == RM_STATUS_OK;
}

// After each test, the semaphores of all ports must be free.
class SemaphoresFixture : public testing::Test {
protected:
    SemaphoresFixture() { openSemaphores(); }
    static void openSemaphores() { EXPECT_EQ(openSemaphoresOfPorts(PORTS), RM_STATUS_OK); }
    ~SemaphoresFixture() override
    {
        closeHbaSemaphore();
        EXPECT_EQ(readSemaphoreCounts(), ALL_FREE) << "all semaphores must be released, and only once";
    }

    // The results of readSemaphoreCounts(): the values of the semaphores of PORT_0, PORT_1 and PORT_2 as a text. A
    // value is 1 if the semaphore is free, and 0 if it is taken.
    static constexpr char ALL_FREE[] = "111", PORT_0_TAKEN[] = "011", PORT_1_TAKEN[] = "101", PORT_2_TAKEN[] = "110",
                          PORTS_1_AND_2_TAKEN[] = "100";

    static std::string readSemaphoreCounts()
    {
        std::string counts;
        for (const char* name : {"/RizHbaSem_000", "/RizHbaSem_001", "/RizHbaSem_002"}) {
            sem_t* semaphore = sem_open(name, 0);
            int count = -1;
            if (semaphore == SEM_FAILED || sem_getvalue(semaphore, &count) != 0)
                ADD_FAILURE() << name;
            else
                sem_close(semaphore);
            counts += std::to_string(count);
        }
        return counts;
    }
};

// Another process that calls acquire(), for example to acquire a port. The test fails if the result is false. The
// process then waits for finish() or kill(). After finish(), it calls beforeExit().
class OtherProcess {
public:
    explicit OtherProcess(
        const std::function<bool()>& acquire, const std::function<void()>& beforeExit = [] {})
    {
        int readyPipe[2], continuePipe[2];
        if (pipe2(readyPipe, O_CLOEXEC) != 0 || pipe2(continuePipe, O_CLOEXEC) != 0)
            abort();
        m_process = fork();
        if (m_process == 0) {
            close(continuePipe[1]);
            char byte = acquire();
            (void)!write(readyPipe[1], &byte, 1);
            (void)!read(continuePipe[0], &byte, 1);
            beforeExit();
            _exit(0);
        }
        close(readyPipe[1]);
        close(continuePipe[0]);
        char byte = 0;
        EXPECT_EQ(read(readyPipe[0], &byte, 1), 1);
        EXPECT_TRUE(byte) << "the other process must succeed";
        close(readyPipe[0]);
        m_continuePipe = continuePipe[1];
    }
    ~OtherProcess() { finish(); }
    OtherProcess(const OtherProcess&) = delete;
    OtherProcess& operator=(const OtherProcess&) = delete;

    void kill()
    {
        ::kill(m_process, SIGKILL);
        finish();
    }
    // Lets the process continue, and waits for its end.
    void finish()
    {
        if (m_process <= 0)
            return;
        close(m_continuePipe);
        waitpid(m_process, nullptr, 0);
        m_process = 0;
    }

private:
    pid_t m_process;
    int m_continuePipe;
};
