// run: simhost --speed 10 --net jni-multipath-end=10.165.0.1
#include <csignal>
#include <thread>

#include "jni/multipath/tests/MultipathTest.h"
#include "platform/testing/Actor.h"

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
                 call("JniMpCreateRoute", {PORT, 0, path(4)});
             }},
            {"19a",
             [&] {
                 call("JniMpRemovePathFromRoute", {PORT, HERE, path(12)});
             }},
            {"19c",
             [&] {
                 call("JniMpDeleteRoute", {PORT, HERE, "mail"});
             }},
        };
        for (const auto& [firstStep, move] : moves) {
            SCOPED_TRACE(firstStep);
            Actor frontEnd([&] {
                atexit([] { _exit(0); });  // the rest of the test program is not taken down
                ASSERT_EQ(native("JniLoadRmApi"), 0);
                start();
                makeRoute("mail", {12}, 12);
                exportPaths({3, 4});
                ASSERT_EQ(viewTarget(0, 3), 0);
                agent->tell("late " + firstStep + " 3000");
                std::thread(move).detach();
                while (agent->ask("opcodes").find(firstStep) == std::string::npos)
                    std::this_thread::sleep_for(std::chrono::milliseconds(1));
                end();
            });
            EXPECT_TRUE(frontEnd.endsWell());
            Actor next([&] {
                ASSERT_EQ(native("JniLoadRmApi"), 0);
                EXPECT_EQ(freePaths().size(), 25u) << "of 28";
            });
            EXPECT_TRUE(next.endsWell());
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
    expectItToBeAwaited([] { native("JniUnloadRmApi"); });
}

TEST_F(EndDuringAMove, ByExit)
{
    expectItToBeAwaited([] { exit(0); });
}
