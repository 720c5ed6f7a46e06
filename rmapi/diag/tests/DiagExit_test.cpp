// run: simhost --scenario small_host.scn
// run: threads
#include <sys/socket.h>

#include "RmLibrary.h"
#include "common/Files.h"
#include "platform/testing/Processes.h"
#include "rmapi/diag/tests/DiagTest.h"

namespace {

class DiagExit : public DiagTest {
protected:
    // In a process of its own: one port is left in an endless loopback, the other in a D_Port test that never ends.
    bool leaveTestsRunning()
    {
        uint32_t handle = 0;
        if (RM_InitLib() != 0 || _IntDiagRunDPort(nameOf(second), &handle) != 0)
            return false;
        endlessLoopback(first);
        startLoopback(first, RM_DIAG_UNTIL_CANCELED);
        return eventually([&] { return resultsOf(second, handle).DiagState == 6; }) && !isInService(first) &&
               isUnderDPortTest(second);
    }

    void expectPortsAreBack()
    {
        for (const sim::Port* port : {&first, &second}) {
            EXPECT_TRUE(isInService(*port));
            EXPECT_TRUE(AdapterLock((*port)->board));
        }
        EXPECT_EQ(sim::callCount(first->board, "KDL_ConfigLoopback"), 1u) << "the test that waited has not begun";
    }

    void SetUp() override
    {
        slowCycles();
        second.changeSetting("dport-questions", "1000000");
    }

    sim::Port& first = store().port(0);
    sim::Port& second = store().port(1);
};

}  // namespace

TEST_F(DiagExit, TheEndOfTheLibraryBringsThePortsBack)
{
    int pair[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
    Descriptor own(pair[0]), other(pair[1]);
    const pid_t child = fork();
    if (child == 0) {
        char done = leaveTestsRunning() && RM_ExitLib() == 0;
        if (write(other.get(), &done, 1) != 1 || read(other.get(), &done, 1) != 1 || RM_InitLib() != 0)
            _exit(1);
        _exit(waitFor(first, startLoopback(first, 2)).ComplCycles == 2 && RM_ExitLib() == 0 ? 0 : 1);
    }
    other.reset();
    char done = 0;
    ASSERT_EQ(read(own.get(), &done, 1), 1);
    EXPECT_TRUE(done);
    expectPortsAreBack();  // while that process lives
    ASSERT_EQ(write(own.get(), &done, 1), 1);
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0) << "tests run again after a new start";
}

TEST_F(DiagExit, SoDoesTheEndOfTheProcess)
{
    fflush(nullptr);
    EXPECT_TRUE(inOtherProcess([&]() -> bool { exit(leaveTestsRunning() ? 0 : 1); }));
    expectPortsAreBack();
}

TEST_F(DiagExit, AlsoWhenTheAdapterDoesNotStopItsDPortTest)
{
    sim::inject(
        {.board = second->board, .command = 12 << 8 | 0x28, .times = 0, .result = 2, .status = 1, .response = 126});
    EXPECT_TRUE(inOtherProcess([&] { return leaveTestsRunning() && RM_ExitLib() == 0; }));
    expectPortsAreBack();
}
