// run: simhost --speed 10 --net jni-multipath-lost=10.164.0.1
#include <numeric>
#include <thread>

#include "jni/multipath/tests/MultipathTest.h"

namespace {

class NewRoute : public MultipathTest {
protected:
    NewRoute() : MultipathTest("jni-multipath-lost=10.164.0.2") {}

    Java create() const { return callNative("JniMpCreateRoute", {PORT, 1, path(4)}); }
    Java remove(int number) const { return callNative("JniMpRemovePathFromRoute", {PORT, LOCAL_HOST, path(number)}); }
    Java deletePayroll() const { return callNative("JniMpDeleteRoute", {PORT, LOCAL_HOST, "payroll"}); }
    size_t exported() const { return read(RM_mplGetExportedPaths).size(); }
};

}  // namespace

TEST_F(NewRoute, LeavesItsPathsExportedUnlessItHasThem)
{
    prepareHost();
    Numbers paths(12);
    std::iota(paths.begin(), paths.end(), 0);
    exportPaths(paths);
    ASSERT_EQ(viewTarget(0, 3), 0);

    for (const int status : {9, 1}) {  // 1 is also that of a request that was lost
        agent->sendOrder("refuse 19b ff 0 " + std::to_string(status));
        EXPECT_EQ(create(), status);
        EXPECT_EQ(exported(), 12u);
    }

    agent->sendOrder("heal 19b");
    agent->sendOrder("silent 19b");
    EXPECT_EQ(create(), 1);
    EXPECT_EQ(exported(), 0u);
    EXPECT_EQ(read(RM_mplGetPathList, allPaths[4].pathId).size(), 8u);

    agent->sendOrder("heal 19b");
    agent->sendOrder("multipath 4");
    exportPaths(paths);
    setReply("19b", "");
    EXPECT_EQ(create(), 188);
    EXPECT_EQ(exported(), 12u) << "the answer was cut, and there is no route";
}

TEST_F(NewRoute, LeavesItsPathsExportedWhenTheAnswerToTheirImportIsLost)
{
    prepareHost();
    exportPaths({3, 4});
    ASSERT_EQ(viewTarget(0, 3), 0);
    agent->sendOrder("silent 1a4");
    EXPECT_EQ(create(), 1);
    EXPECT_EQ(exported(), 2u);

    createRoute("payroll", {0}, 0);
    agent->sendOrder("refuse 199 ff 0 4d");
    EXPECT_EQ(callNative("JniMpAddPathToRoute", {PORT, path(4)}), 77);
    EXPECT_EQ(exported(), 2u) << "nor does a path that another route refuses";
}

// As when the first request made the route, its answer was lost, and the one that was sent again is refused.
TEST_F(NewRoute, LeavesPathsAloneThatAreInUseAfterARefusal)
{
    prepareHost();
    exportPaths({3, 4});
    ASSERT_EQ(viewTarget(0, 3), 0);
    const std::string count = bytesOf(1);
    const std::string list = bytesOf(0, mplIdentifier(allPaths[4].validationId), 1, 0, allPaths[4]);
    ASSERT_EQ(create(), 0);

    setReply("1ac", count);
    setReply("1ad", list);
    setReply("1a4", bytesOf(0));
    agent->sendOrder("forget");
    EXPECT_EQ(create(), RM_STATUS_ERROR_DUPLICATE);
    EXPECT_THAT(agent->query("opcodes"),
                testing::AllOf(testing::HasSubstr("19b"), testing::Not(testing::HasSubstr("1a3"))));
}

TEST_F(NewRoute, GivesItsPathsBackWhenTheAnswerToItsEndIsLost)
{
    prepareHost();
    createRoute("payroll", {0, 1, 2}, 0);
    agent->sendOrder("silent 19a");
    EXPECT_EQ(remove(1), 1);
    EXPECT_EQ(exported(), 1u);
    EXPECT_EQ(read(RM_mplGetPathList, createIdentifier("payroll")).size(), 2u);

    agent->sendOrder("silent 19c");
    EXPECT_EQ(deletePayroll(), 1);
    EXPECT_EQ(exported(), 3u);

    agent->sendOrder("normal");
    createRoute("payroll", {3}, 3);
    EXPECT_EQ(remove(3), 0);
    EXPECT_EQ(deletePayroll(), 0) << "it has lost its last path";
    EXPECT_EQ(exported(), 4u);
}

TEST_F(NewRoute, LosesNoPathWhenOneIsRemovedDuringItsEnd)
{
    prepareHost();
    createRoute("payroll", {0, 1, 2}, 0);
    agent->sendOrder("late 193 20000");  // the list of its paths
    std::thread ending([&] { EXPECT_NE(deletePayroll(), 0); });
    while (agent->query("opcodes").find("193") == std::string::npos)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    agent->sendOrder("heal 193");
    EXPECT_EQ(remove(0), 0);
    ending.join();
    EXPECT_EQ(exported(), 3u);
}
