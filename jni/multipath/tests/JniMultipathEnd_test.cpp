// CTest runs this file on a simulated host: --clock-speed 10 --net jni-multipath-end=10.165.0.1
// The remote host of these tests is in the simulated network "jni-multipath-end". docs/testing.md explains the options
// above.
#include <csignal>
#include <thread>

#include "jni/multipath/tests/MultipathTest.h"
#include "simulation/testing/ChildProcess.h"

namespace {

// Each front end of these tests is a child process with a Java VM. The process of the test itself has no VM, and does
// not load the library that contains the natives.
class EndDuringMove : public MultipathTest {
protected:
    EndDuringMove() : MultipathTest("jni-multipath-end=10.165.0.2") {}
    void SetUp() override {}
    void TearDown() override {}

    // Starts the native in a thread, and returns while the agent delays its reply to the given request.
    void startAndWaitForRequest(const std::function<void()>& native, const std::string& request) const
    {
        constexpr int DELAY_MS = 3000;
        agent->delayReplies(request, DELAY_MS);
        std::thread(native).detach();
        while (!hasReceivedRequest(request))
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }

    // Ends a front end during the first step of three natives that move paths. Each native must still do its other
    // steps. Otherwise the host could not use the moved paths.
    void expectMoveToBeCompleted(void (*endFrontEnd)())
    {
        const auto createRouteWithPath4 = [&] {
            constexpr int CHECK_NO_BINDINGS = 0;
            callNative("JniMpCreateRoute", {PORT, CHECK_NO_BINDINGS, formatPath(4)});
        };
        const auto removePath12 = [&] { callNative("JniMpRemovePathFromRoute", {PORT, LOCAL_HOST, formatPath(12)}); };
        const auto deleteMailRoute = [&] { callNative("JniMpDeleteRoute", {PORT, LOCAL_HOST, "mail"}); };
        const struct {
            std::string title;
            std::function<void()> native;
            std::string firstStep;  // the opcode of the first request by which the native moves paths
        } moves[] = {
            {"create a route", createRouteWithPath4, opcodes::IMPORT_PATHS},
            {"remove a path from its route", removePath12, opcodes::REMOVE_PATHS_FROM_ROUTE},
            {"delete a route", deleteMailRoute, opcodes::DELETE_ROUTE},
        };
        for (const auto& move : moves) {
            SCOPED_TRACE(move.title);
            ChildProcess frontEnd([&] {
                // exit() calls this function before the exit functions that the process has inherited from the test
                // program. These would stop the remote host.
                atexit([] { _exit(0); });
                ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
                prepareHost();
                createRoute({.name = "mail", .paths = {12}, .primaryPath = 12});
                exportPaths({3, 4});
                ASSERT_EQ(selectDiskOfPath(3), RM_STATUS_OK);
                startAndWaitForRequest(move.native, move.firstStep);
                endFrontEnd();
            });
            EXPECT_TRUE(frontEnd.waitForSuccess()) << "the front end must end with exit status 0";

            // The host uses paths 3, 4 and 12: a route contains them, or they are exported to the operating system. All
            // other paths are free.
            ChildProcess nextFrontEnd([&] {
                ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
                EXPECT_EQ(readFreePaths().size(), PATH_COUNT - 3);
            });
            EXPECT_TRUE(nextFrontEnd.waitForSuccess()) << "paths 3, 4 and 12 must not be free";
        }
    }
};

}  // namespace

TEST_F(EndDuringMove, SignalWaitsForMove)
{
    // The front end ends itself with a signal, while another thread moves paths into a route or out of it. The process
    // must end only after the move.
    expectMoveToBeCompleted([] {
        raise(SIGTERM);
        for (;;)
            pause();
    });
}

TEST_F(EndDuringMove, UnloadWaitsForMove)
{
    // The front end unloads the library, while another thread moves paths into a route or out of it. The unload must
    // wait for the end of the move.
    expectMoveToBeCompleted([] { callNative("JniUnloadRmApi"); });
}

TEST_F(EndDuringMove, ExitWaitsForMove)
{
    // The front end calls exit(), while another thread moves paths into a route or out of it. The process must end only
    // after the move.
    expectMoveToBeCompleted([] { exit(0); });
}
