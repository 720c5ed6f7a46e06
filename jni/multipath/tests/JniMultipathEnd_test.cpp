// run: simhost --speed 10 --net jni-multipath-end=10.165.0.1
#include <csignal>
#include <thread>

#include "jni/multipath/tests/MultipathTest.h"
#include "simulation/testing/ChildProcess.h"

namespace {

class EndDuringMove : public MultipathTest {
protected:
    EndDuringMove() : MultipathTest("jni-multipath-end=10.165.0.2") {}

    // Each front end is a child process with a Java VM. The process of the test has no VM, and does not load the
    // library.
    void SetUp() override {}
    void TearDown() override {}

    // Ends a front end while it moves paths, once for each native that moves paths in several steps. Checks that the
    // native still completes its move, so that no path is left between an old and a new place.
    void expectMoveToBeCompleted(void (*endFrontEnd)())
    {
        const struct {
            std::string firstRequest;
            std::function<void()> move;
        } rows[] = {
            {IMPORT_PATHS,
             [&] {
                 callNative("JniMpCreateRoute", {PORT, 0, formatPath(4)});
             }},
            {REMOVE_PATH_FROM_ROUTE,
             [&] {
                 callNative("JniMpRemovePathFromRoute", {PORT, LOCAL_HOST, formatPath(12)});
             }},
            {DELETE_ROUTE,
             [&] {
                 callNative("JniMpDeleteRoute", {PORT, LOCAL_HOST, "mail"});
             }},
        };
        for (const auto& row : rows) {
            SCOPED_TRACE("first request " + row.firstRequest);
            ChildProcess frontEnd([&] {
                atexit([] { _exit(0); });  // skips the other exit functions of the test program
                ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
                prepareHost();
                createRoute("mail", {12}, 12);
                exportPaths({3, 4});
                ASSERT_EQ(selectDevice(0, 3), RM_STATUS_OK);

                // The agent delays its reply to the first request of the move. The front end ends during this delay.
                agent->sendOrder("late " + row.firstRequest + " 3000");
                std::thread(row.move).detach();
                while (agent->query("opcodes").find(row.firstRequest) == std::string::npos)
                    std::this_thread::sleep_for(std::chrono::milliseconds(1));
                endFrontEnd();
            });
            EXPECT_TRUE(frontEnd.waitForSuccess());

            ChildProcess nextFrontEnd([&] {
                ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
                EXPECT_EQ(readFreePaths().size(), PATH_COUNT - 3) << "three paths are exported, or belong to a route";
            });
            EXPECT_TRUE(nextFrontEnd.waitForSuccess());
        }
    }
};

}  // namespace

TEST_F(EndDuringMove, SignalWaitsForMove)
{
    expectMoveToBeCompleted([] {
        raise(SIGTERM);
        for (;;)
            pause();
    });
}

TEST_F(EndDuringMove, UnloadWaitsForMove)
{
    expectMoveToBeCompleted([] { callNative("JniUnloadRmApi"); });
}

TEST_F(EndDuringMove, ExitWaitsForMove)
{
    expectMoveToBeCompleted([] { exit(0); });
}
