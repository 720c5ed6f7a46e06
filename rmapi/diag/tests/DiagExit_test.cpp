// CTest runs this file on a simulated host: --scenario small_host.scn
// ./test.sh tsan also runs this file, to find data races.
#include <sys/socket.h>

#include "RmLibrary.h"
#include "common/Files.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "simulation/testing/Processes.h"

namespace {

// Each test starts endless diagnostic tests in a child process. Then the child ends the library, or exits. After that,
// the ports must be back in service.
class DiagExit : public DiagTest {
protected:
    void SetUp() override
    {
        slowDownLoopbacks();
        m_dportPort.changeSetting("dport-questions", "1000000");  // its D_Port test never finishes
    }

    // Starts the library, a D_Port test, and two loopbacks on another port. The tests are endless, so the second
    // loopback must wait. Returns true if the other two tests are running.
    bool startEndlessTests()
    {
        uint32_t dportTest = 0;
        if (RM_InitLib() != RM_STATUS_OK || _IntDiagRunDPort(wwpnOf(m_dportPort), &dportTest) != RM_STATUS_OK)
            return false;
        startEndlessLoopback(m_loopbackPort);
        startLoopback(m_loopbackPort, RM_DIAG_UNTIL_CANCELED);
        // RM_DIAG_STATE_COMPLETE means that the adapter has started the D_Port test, and now runs it by itself.
        return waitUntil([&] { return readResults(m_dportPort, dportTest).DiagState == RM_DIAG_STATE_COMPLETE; }) &&
               !isInService(m_loopbackPort) && isInDPortTest(m_dportPort);
    }

    // Checks that both ports are in service, and that their semaphores are free.
    void expectPortsAreRestored()
    {
        for (const sim::Port* port : {&m_loopbackPort, &m_dportPort}) {
            EXPECT_TRUE(isInService(*port));
            EXPECT_TRUE(AdapterLock((*port)->board));
        }
        EXPECT_EQ(sim::callCount(m_loopbackPort->board, "KDL_ConfigLoopback"), 1u)
            << "the waiting loopback must not start";
    }

    sim::Port& m_loopbackPort = simulatedAdapters().port(0);
    sim::Port& m_dportPort = simulatedAdapters().port(1);
};

}  // namespace

TEST_F(DiagExit, EndOfLibraryRestoresPorts)
{
    // The child process starts endless tests, ends the library, and waits until this process has checked the ports. The
    // two processes use these sockets to wait for each other.
    int sockets[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets), 0);
    Descriptor parentSocket(sockets[0]), childSocket(sockets[1]);
    const pid_t child = fork();
    if (child == 0) {
        char isDone = startEndlessTests() && RM_ExitLib() == RM_STATUS_OK;
        const bool isParentInformed = write(childSocket.get(), &isDone, 1) == 1;
        if (!isParentInformed || read(childSocket.get(), &isDone, 1) != 1)
            _exit(1);

        // Now the parent has checked the ports, and lets this process continue. Diagnostic tests must work again after
        // another start of the library.
        constexpr uint32_t CYCLES = 2;
        if (RM_InitLib() != RM_STATUS_OK)
            _exit(1);
        const uint32_t loopback = startLoopback(m_loopbackPort, CYCLES);
        const uint32_t completedCycles = waitForResults(m_loopbackPort, loopback).ComplCycles;
        _exit(completedCycles == CYCLES && RM_ExitLib() == RM_STATUS_OK ? 0 : 1);
    }
    childSocket.reset();

    // The child process has ended the library, but is still running.
    char isDone = 0;
    ASSERT_EQ(read(parentSocket.get(), &isDone, 1), 1);
    EXPECT_TRUE(isDone) << "the child process could not start the tests or end the library";
    expectPortsAreRestored();

    // Lets the child process continue.
    ASSERT_EQ(write(parentSocket.get(), &isDone, 1), 1);
    int exitStatus = -1;
    waitpid(child, &exitStatus, 0);
    EXPECT_EQ(exitStatus, 0) << "the loopback after another start of the library has failed";
}

TEST_F(DiagExit, EndOfProcessRestoresPorts)
{
    // The child process exits while its diagnostic tests are running.
    fflush(nullptr);  // or exit() would print the buffered output a second time
    EXPECT_TRUE(runInOtherProcess([&]() -> bool { exit(startEndlessTests() ? 0 : 1); }));
    expectPortsAreRestored();
}

TEST_F(DiagExit, RestoresPortIfAdapterDoesNotStopDPortTest)
{
    // The adapter reports that the D_Port test is still running, even after the test was canceled. RM_ExitLib() must
    // bring the port back into service nevertheless.
    sim::injectFault({.board = m_dportPort->board,
                      .command = FCOE_GET_DPORT_RESULTS,
                      .times = sim::ALL_CALLS,
                      .result = KDL_MAILBOX_FAILED,
                      .status = CONFIG_COMMAND_FAILED,
                      .responseStatus = DPORT_TEST_IS_RUNNING});
    EXPECT_TRUE(runInOtherProcess([&] { return startEndlessTests() && RM_ExitLib() == RM_STATUS_OK; }));
    expectPortsAreRestored();
}
