// run: simhost
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <unistd.h>

#include "platform/testing/Processes.h"
#include "rmapi/adapters/boards/BoardMap.h"

// A process under a name of its own. A daemon's parent has ended, so it belongs to process 1.
class NamedProcess {
public:
    enum Kind { DAEMON, CHILD };

    NamedProcess(const char* name, Kind kind)
    {
        int ready[2];
        EXPECT_EQ(pipe(ready), 0);
        const pid_t child = fork();
        if (child == 0) {
            if (kind == DAEMON && fork() != 0)
                _exit(0);
            while (kind == DAEMON && getppid() != 1)
                usleep(1000);
            prctl(PR_SET_NAME, name);
            const pid_t self = getpid();
            _exit(write(ready[1], &self, sizeof self) == sizeof self ? pause() : 1);
        }
        close(ready[1]);
        EXPECT_EQ(read(ready[0], &m_pid, sizeof m_pid), ssize_t(sizeof m_pid));
        close(ready[0]);
        if (kind == DAEMON)
            waitpid(child, nullptr, 0);
    }
    ~NamedProcess()
    {
        kill(m_pid, SIGKILL);
        waitpid(m_pid, nullptr, 0);
    }
    int pid() const { return m_pid; }

private:
    pid_t m_pid = 0;
};

TEST(BoardMapProcesses, DaemonsAreFoundByName)
{
    EXPECT_EQ(GetDizaPid(), 0);
    EXPECT_EQ(GetAdmServerPid(), 0);
    const NamedProcess child("diza2d", NamedProcess::CHILD);
    EXPECT_EQ(GetDizaPid(), 0);
    const NamedProcess service("diza2d", NamedProcess::DAEMON);
    const NamedProcess agent("zadovaziro", NamedProcess::DAEMON);
    EXPECT_EQ(GetDizaPid(), service.pid());
    EXPECT_EQ(GetAdmServerPid(), agent.pid());
}
