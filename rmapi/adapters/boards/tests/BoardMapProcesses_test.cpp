// CTest runs this file on a simulated host.
#include <gtest/gtest.h>

#include "rmapi/adapters/boards/BoardMap.h"
#include "simulation/testing/NamedProcess.h"

TEST(BoardMapProcesses, FindsDaemonsByName)
{
    // GetDizaPid() returns the process id of the management service "diza2d", and GetAdmServerPid() that of the agent
    // "zadovaziro". None of these daemons is running yet.
    EXPECT_EQ(GetDizaPid(), 0);
    EXPECT_EQ(GetAdmServerPid(), 0);

    // This process has the right name, but it is not a daemon.
    const NamedProcess child("diza2d", NamedProcess::CHILD);
    EXPECT_EQ(GetDizaPid(), 0);

    // Now both daemons are running.
    const NamedProcess service("diza2d", NamedProcess::DAEMON);
    const NamedProcess agent("zadovaziro", NamedProcess::DAEMON);
    EXPECT_EQ(GetDizaPid(), service.pid());
    EXPECT_EQ(GetAdmServerPid(), agent.pid());
}
