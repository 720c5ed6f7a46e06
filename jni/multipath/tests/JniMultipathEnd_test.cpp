// run: simhost --speed 10 --net jni-multipath-end=10.165.0.1
#include <csignal>
#include <thread>

#include "jni/multipath/tests/MultipathTest.h"
#include "simulation/testing/ChildProcess.h"

namespace {

class EndDuringAMove : public MultipathTest {
protected:
    EndDuringAMove() : MultipathTest("jni-multipath-end=10.165.0.2") {}

    // Each front end is a process with a VM of its own, and the test has none.
    void SetUp() override {}
    void TearDown() override {}

    void expectItToBeAwaited(void (*end)())
    {
        const std::pair<std::string, std::function<void()>> moves[] = {
            // The opcode of the first step.
            {"1a4",
             [&] {
                 callNative("JniMpCreateRoute", {PORT, 0, path(4)});
             }},
            {"19a",
             [&] {
                 callNative("JniMpRemovePathFromRoute", {PORT, LOCAL_HOST, path(12)});
             }},
            {"19c",
             [&] {
                 callNative("JniMpDeleteRoute", {PORT, LOCAL_HOST, "mail"});
             }},
        };
        for (const auto& [firstStep, move] : moves) {
            SCOPED_TRACE(firstStep);
            ChildProcess frontEnd([&] {
                atexit([] { _exit(0); });  // the rest of the test program is not taken down
                ASSERT_EQ(callNative("JniLoadRmApi"), 0);
                prepareHost();
                createRoute("mail", {12}, 12);
                exportPaths({3, 4});
                ASSERT_EQ(viewTarget(0, 3), 0);
                agent->sendOrder("late " + firstStep + " 3000");
                std::thread(move).detach();
                while (agent->query("opcodes").find(firstStep) == std::string::npos)
                    std::this_thread::sleep_for(std::chrono::milliseconds(1));
                end();
            });
            EXPECT_TRUE(frontEnd.waitForSuccess());
            ChildProcess next([&] {
                ASSERT_EQ(callNative("JniLoadRmApi"), 0);
                EXPECT_EQ(freePaths().size(), 25u) << "of 28";
            });
            EXPECT_TRUE(next.waitForSuccess());
        }
    }
};

}  // namespace

TEST_F(EndDuringAMove, BySignal)
{
    expectItToBeAwaited([] {
        raise(SIGTERM);
        for (;;)
            pause();
    });
}

TEST_F(EndDuringAMove, ByTheUnload)
{
    expectItToBeAwaited([] { callNative("JniUnloadRmApi"); });
}

TEST_F(EndDuringAMove, ByExit)
{
    expectItToBeAwaited([] { exit(0); });
}
