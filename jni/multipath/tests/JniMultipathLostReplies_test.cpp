// CTest runs this file on a simulated host: --clock-speed 10 --net jni-multipath-lost=10.164.0.1
// docs/testing.md explains these options.
//
// Natives move paths between routes and the operating system in two steps. If the second step fails, or a reply is
// lost, the native must export the path again, because the host does not use free paths.
#include <numeric>
#include <thread>

#include "jni/multipath/tests/MultipathTest.h"

namespace {

class LostReplies : public MultipathTest {
protected:
    LostReplies() : MultipathTest("jni-multipath-lost=10.164.0.2") {}

    // Creates a route to the disk that selectDiskOfPath() has selected. The route gets up to eight of the paths that
    // are exported to the operating system. Java passes path 4, which becomes the first path of the route.
    Java createRouteFromExportedPaths() const
    {
        constexpr int BINDINGS_TO_CHECK = 1;  // has no effect for this type of driver
        return callNative("JniMpCreateRoute", {PORT, BINDINGS_TO_CHECK, formatPath(4)});
    }
    Java removePathFromRoute(int number) const
    {
        return callNative("JniMpRemovePathFromRoute", {PORT, LOCAL_HOST, formatPath(number)});
    }
    Java deletePayrollRoute() const { return callNative("JniMpDeleteRoute", {PORT, LOCAL_HOST, "payroll"}); }

    size_t countExportedPaths() const { return readExportedPaths().size(); }
};

}  // namespace

TEST_F(LostReplies, PathsAreExportedAgainIfRouteWasNotCreated)
{
    // At first, all paths to the shared disk are exported: the operating system uses each path directly. A route
    // combines several paths, which are then no longer exported.
    prepareHost();
    Numbers pathsOfSharedDisk(PATHS_OF_SHARED_DISK);
    std::iota(pathsOfSharedDisk.begin(), pathsOfSharedDisk.end(), 0);  // the paths 0 to 11
    exportPaths(pathsOfSharedDisk);
    ASSERT_EQ(selectDiskOfPath(3), RM_STATUS_OK);  // any path to the shared disk selects it

    // The agent refuses to create the route. All paths must be exported again, even after RM_STATUS_ERROR, which is
    // also the status of a lost reply.
    for (const RM_STATUS refusal : {RM_STATUS_ERROR_TARGET_MODE, RM_STATUS_ERROR}) {
        SCOPED_TRACE(testing::Message() << "refused with status " << refusal);
        agent->refuse(opcodes::CREATE_ROUTE, refusal);
        EXPECT_EQ(createRouteFromExportedPaths(), refusal);
        EXPECT_EQ(countExportedPaths(), PATHS_OF_SHARED_DISK);
    }

    // The agent creates the route, but its reply is lost. The paths must stay in the route, which has at most eight
    // paths. The other four paths are free.
    constexpr size_t MAX_PATHS_OF_ROUTE = 8;
    agent->replyNormallyTo(opcodes::CREATE_ROUTE);
    agent->carryOutWithoutReply(opcodes::CREATE_ROUTE);
    EXPECT_EQ(createRouteFromExportedPaths(), RM_STATUS_ERROR);
    EXPECT_EQ(countExportedPaths(), 0u);
    const mplIdentifier newRoute = allPaths[4].pathId;  // Java has passed path 4, which therefore identifies the route
    EXPECT_EQ(readPathsOfRoute(newRoute).size(), MAX_PATHS_OF_ROUTE);

    // The agent creates no route, and sends a reply that is too short. All paths must be exported again.
    agent->replyNormallyTo(opcodes::CREATE_ROUTE);
    makeAllPathsFree();
    exportPaths(pathsOfSharedDisk);
    setReply(opcodes::CREATE_ROUTE, "");
    EXPECT_EQ(createRouteFromExportedPaths(), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(countExportedPaths(), PATHS_OF_SHARED_DISK);
}

TEST_F(LostReplies, PathsAreExportedAgainIfTheirImportFailed)
{
    prepareHost();
    exportPaths({3, 4});
    ASSERT_EQ(selectDiskOfPath(3), RM_STATUS_OK);

    // To create a route, the native first imports both exported paths. The agent carries this out, but its reply is
    // lost. So the native must export both paths again.
    agent->carryOutWithoutReply(opcodes::IMPORT_PATHS);
    EXPECT_EQ(createRouteFromExportedPaths(), RM_STATUS_ERROR);
    EXPECT_EQ(countExportedPaths(), 2u);

    // The reply to the import is still lost, but the native finds out that path 4 is free. Then the agent refuses to
    // add this path to the route.
    constexpr RM_STATUS REFUSED = 77;  // natives return this status only if the agent sends it
    createRoute({.name = "payroll", .paths = {0}, .primaryPath = 0});
    agent->refuse(opcodes::ADD_PATHS_TO_ROUTE, REFUSED);
    EXPECT_EQ(callNative("JniMpAddPathToRoute", {PORT, formatPath(4)}), REFUSED);
    EXPECT_EQ(countExportedPaths(), 2u);
}

TEST_F(LostReplies, PathsStayInRouteIfRepeatedRequestIsRefused)
{
    // If a reply is lost, the request can be sent again. The agent refuses the second request, because the route
    // already exists. The native must then not export the paths.
    prepareHost();
    exportPaths({3, 4});
    ASSERT_EQ(selectDiskOfPath(3), RM_STATUS_OK);

    ASSERT_EQ(createRouteFromExportedPaths(), RM_STATUS_OK);

    // Repeat the request. The agent replies as if the route did not exist yet, and path 4 were still exported. Only the
    // request that creates the route reaches the driver.
    const int success = RM_STATUS_OK, offset = 0, count = 1, reserved = 0;
    const mplPathEntry& path = allPaths[4];
    const mplIdentifier disk = path.validationId;
    setReply(opcodes::EXPORTED_PATH_COUNT_OF_DEVICE, bytesOf(count));
    setReply(opcodes::EXPORTED_PATHS_OF_DEVICE, bytesOf(offset, disk, count, reserved, path));
    setReply(opcodes::IMPORT_PATHS, bytesOf(success));
    forgetReceivedRequests();
    EXPECT_EQ(createRouteFromExportedPaths(), RM_STATUS_ERROR_DUPLICATE);
    EXPECT_TRUE(hasReceivedRequest(opcodes::CREATE_ROUTE)) << "the native must try to create the route";
    EXPECT_FALSE(hasReceivedRequest(opcodes::EXPORT_PATHS)) << "the paths must stay in the route";
}

TEST_F(LostReplies, PathsAreExportedIfReplyToRemovalIsLost)
{
    // The agent removes one of three paths from a route, but its reply is lost. The native must export this path, so
    // that the operating system of the remote host can use it.
    prepareHost();
    createRoute({.name = "payroll", .paths = {0, 1, 2}, .primaryPath = 0});
    agent->carryOutWithoutReply(opcodes::REMOVE_PATHS_FROM_ROUTE);
    EXPECT_EQ(removePathFromRoute(1), RM_STATUS_ERROR);
    EXPECT_EQ(countExportedPaths(), 1u);
    EXPECT_EQ(readPathsOfRoute(createIdentifier("payroll")).size(), 2u);

    // The agent deletes the route, but its reply is lost. The native must then export the remaining two paths, so that
    // the operating system of the remote host can use them, too.
    agent->carryOutWithoutReply(opcodes::DELETE_ROUTE);
    EXPECT_EQ(deletePayrollRoute(), RM_STATUS_ERROR);
    EXPECT_EQ(countExportedPaths(), 3u);

    // The agent replies normally. A route can still be deleted after its only path was removed.
    agent->replyNormally();
    createRoute({.name = "payroll", .paths = {3}, .primaryPath = 3});
    EXPECT_EQ(removePathFromRoute(3), RM_STATUS_OK);
    EXPECT_EQ(deletePayrollRoute(), RM_STATUS_OK);
    EXPECT_EQ(countExportedPaths(), 4u);
}

TEST_F(LostReplies, NoPathIsLostIfItIsRemovedWhileRouteIsDeleted)
{
    prepareHost();
    createRoute({.name = "payroll", .paths = {0, 1, 2}, .primaryPath = 0});

    // A second thread deletes the route. The agent delays the list of the route's paths, which this thread needs.
    constexpr int LONG_DELAY_MS = 20000;
    agent->delayReplies(opcodes::PATHS_OF_ROUTE, LONG_DELAY_MS);
    std::thread deletion(
        [&] { EXPECT_NE(deletePayrollRoute(), RM_STATUS_OK) << "one path of the list has already been exported"; });
    while (!hasReceivedRequest(opcodes::PATHS_OF_ROUTE))
        std::this_thread::sleep_for(std::chrono::milliseconds(1));

    // Meanwhile the first thread removes one of the paths. In the end, all three paths must be exported.
    // replyNormallyTo() does not affect the list for the second thread, which is still delayed.
    agent->replyNormallyTo(opcodes::PATHS_OF_ROUTE);
    EXPECT_EQ(removePathFromRoute(0), RM_STATUS_OK);
    deletion.join();
    EXPECT_EQ(countExportedPaths(), 3u);
}
