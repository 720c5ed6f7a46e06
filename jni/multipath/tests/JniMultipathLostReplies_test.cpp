// run: simhost --speed 10 --net jni-multipath-lost=10.164.0.1
// Tests that natives lose no path if a request fails or if its reply is lost. After a failed move, the paths must be
// exported again, unless they belong to a route.
#include <numeric>
#include <thread>

#include "jni/multipath/tests/MultipathTest.h"

namespace {

class LostReplies : public MultipathTest {
protected:
    LostReplies() : MultipathTest("jni-multipath-lost=10.164.0.2") {}

    // Creates a route whose first path is path 4. It contains all exported paths of the device, but at most eight.
    Java createRouteWithPath4() const { return callNative("JniMpCreateRoute", {PORT, 1, formatPath(4)}); }
    Java removePathFromRoute(int number) const
    {
        return callNative("JniMpRemovePathFromRoute", {PORT, LOCAL_HOST, formatPath(number)});
    }
    Java deletePayrollRoute() const { return callNative("JniMpDeleteRoute", {PORT, LOCAL_HOST, "payroll"}); }

    // From now on, the agent carries out requests with this number, but does not reply to them.
    void loseReplies(const std::string& opcode) const { agent->sendOrder("silent " + opcode); }
    void replyAgain(const std::string& opcode) const { agent->sendOrder("heal " + opcode); }

    size_t countExportedPaths() const { return readExportedPaths().size(); }
};

}  // namespace

TEST_F(LostReplies, PathsAreExportedAgainIfRouteWasNotCreated)
{
    constexpr size_t ALL = 12;
    prepareHost();
    Numbers sharedDisk(ALL);
    std::iota(sharedDisk.begin(), sharedDisk.end(), 0);
    exportPaths(sharedDisk);
    ASSERT_EQ(selectDevice(0, 3), RM_STATUS_OK);

    // The agent refuses to create the route. RM_STATUS_ERROR is also the status of a lost reply.
    for (const RM_STATUS status : {RM_STATUS_ERROR_TARGET_MODE, RM_STATUS_ERROR}) {
        agent->sendOrder("refuse " + CREATE_ROUTE + " ff 0 " + std::to_string(status));
        EXPECT_EQ(createRouteWithPath4(), status);
        EXPECT_EQ(countExportedPaths(), ALL);
    }

    // The agent creates the route, but its reply is lost. Then the paths must stay in the route.
    replyAgain(CREATE_ROUTE);
    loseReplies(CREATE_ROUTE);
    EXPECT_EQ(createRouteWithPath4(), RM_STATUS_ERROR);
    EXPECT_EQ(countExportedPaths(), 0u);
    EXPECT_EQ(readPaths(RM_mplGetPathList, allPaths[4].pathId).size(), 8u);

    // The reply is too short, and the agent has not created a route.
    replyAgain(CREATE_ROUTE);
    agent->sendOrder("multipath 4");
    exportPaths(sharedDisk);
    setReply(CREATE_ROUTE, "");
    EXPECT_EQ(createRouteWithPath4(), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(countExportedPaths(), ALL);
}

TEST_F(LostReplies, PathsAreExportedAgainIfTheirImportFailed)
{
    prepareHost();
    exportPaths({3, 4});
    ASSERT_EQ(selectDevice(0, 3), RM_STATUS_OK);

    // The agent imports the paths, but its reply is lost.
    loseReplies(IMPORT_PATHS);
    EXPECT_EQ(createRouteWithPath4(), RM_STATUS_ERROR);
    EXPECT_EQ(countExportedPaths(), 2u);

    // An existing route refuses the imported path.
    constexpr uint8_t REFUSED = 77;
    createRoute("payroll", {0}, 0);
    agent->sendOrder("refuse " + ADD_PATH_TO_ROUTE + " ff 0 4d");
    EXPECT_EQ(callNative("JniMpAddPathToRoute", {PORT, formatPath(4)}), REFUSED);
    EXPECT_EQ(countExportedPaths(), 2u);
}

// If a reply is lost, the request can be sent again. The agent then refuses the second request, because the first one
// has already created the route.
TEST_F(LostReplies, PathsStayInRouteIfRepeatedRequestIsRefused)
{
    prepareHost();
    exportPaths({3, 4});
    ASSERT_EQ(selectDevice(0, 3), RM_STATUS_OK);
    const std::string countBeforeMove = bytesOf(1);
    const std::string listBeforeMove = bytesOf(0, mplIdentifier(allPaths[4].validationId), 1, 0, allPaths[4]);
    ASSERT_EQ(createRouteWithPath4(), RM_STATUS_OK);

    // The agent replies as if the route did not exist yet, until the native tries to create it.
    setReply(COUNT_EXPORTED_PATHS_OF_DEVICE, countBeforeMove);
    setReply(READ_EXPORTED_PATHS_OF_DEVICE, listBeforeMove);
    setReply(IMPORT_PATHS, bytesOf(0));
    agent->sendOrder("forget");
    EXPECT_EQ(createRouteWithPath4(), RM_STATUS_ERROR_DUPLICATE);
    const std::string requests = agent->query("opcodes");
    EXPECT_THAT(requests, testing::HasSubstr(CREATE_ROUTE));
    EXPECT_THAT(requests, testing::Not(testing::HasSubstr(EXPORT_PATHS)));
}

TEST_F(LostReplies, PathsAreExportedIfReplyToRemovalIsLost)
{
    // A path is removed from its route.
    prepareHost();
    createRoute("payroll", {0, 1, 2}, 0);
    loseReplies(REMOVE_PATH_FROM_ROUTE);
    EXPECT_EQ(removePathFromRoute(1), RM_STATUS_ERROR);
    EXPECT_EQ(countExportedPaths(), 1u);
    EXPECT_EQ(readPaths(RM_mplGetPathList, createIdentifier("payroll")).size(), 2u);

    // The route is deleted.
    loseReplies(DELETE_ROUTE);
    EXPECT_EQ(deletePayrollRoute(), RM_STATUS_ERROR);
    EXPECT_EQ(countExportedPaths(), 3u);

    // A route can also be deleted after its last path was removed.
    agent->sendOrder("normal");
    createRoute("payroll", {3}, 3);
    EXPECT_EQ(removePathFromRoute(3), RM_STATUS_OK);
    EXPECT_EQ(deletePayrollRoute(), RM_STATUS_OK);
    EXPECT_EQ(countExportedPaths(), 4u);
}

TEST_F(LostReplies, NoPathIsLostIfItIsRemovedWhileRouteIsDeleted)
{
    prepareHost();
    createRoute("payroll", {0, 1, 2}, 0);

    // The deletion waits for the list of paths. Meanwhile another thread removes one of them.
    agent->sendOrder("late " + READ_PATHS_OF_ROUTE + " 20000");
    std::thread deletion([&] { EXPECT_NE(deletePayrollRoute(), RM_STATUS_OK); });
    while (agent->query("opcodes").find(READ_PATHS_OF_ROUTE) == std::string::npos)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    replyAgain(READ_PATHS_OF_ROUTE);
    EXPECT_EQ(removePathFromRoute(0), RM_STATUS_OK);
    deletion.join();
    EXPECT_EQ(countExportedPaths(), 3u);
}
