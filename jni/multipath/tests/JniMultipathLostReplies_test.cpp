// CTest runs this file on a simulated host: --clock-speed 10 --net jni-multipath-lost=10.164.0.1
// The remote host of these tests is in the simulated network "jni-multipath-lost". docs/testing.md explains the options
// above.
//
// Tests that native methods lose no path if a request fails or if its reply is lost. They move paths between routes and
// the operating system in two steps. After the first step, a path is free, and the host does not use free paths. So if
// the second step fails, the native must export the path. The operating system of the host then uses the path directly.
#include <numeric>
#include <thread>

#include "jni/multipath/tests/MultipathTest.h"

namespace {

class LostReplies : public MultipathTest {
protected:
    LostReplies() : MultipathTest("jni-multipath-lost=10.164.0.2") {}

    // Creates a route to the disk that selectDiskOfPath() has selected. The route gets up to eight of the paths that
    // are exported to the operating system. Its first path is path 4.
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
    prepareHost();
    Numbers pathsOfSharedDisk(PATHS_OF_SHARED_DISK);
    std::iota(pathsOfSharedDisk.begin(), pathsOfSharedDisk.end(), 0);  // the paths 0 to 11
    exportPaths(pathsOfSharedDisk);
    ASSERT_EQ(selectDiskOfPath(3), RM_STATUS_OK);  // createRouteFromExportedPaths() uses this disk

    // The agent refuses to create the route. All paths must be exported again, even after RM_STATUS_ERROR, which is
    // also the status of a lost reply.
    for (const RM_STATUS refusal : {RM_STATUS_ERROR_TARGET_MODE, RM_STATUS_ERROR}) {
        SCOPED_TRACE(testing::Message() << "refused with status " << refusal);
        agent->refuse(opcodes::CREATE_ROUTE, refusal);
        EXPECT_EQ(createRouteFromExportedPaths(), refusal);
        EXPECT_EQ(countExportedPaths(), PATHS_OF_SHARED_DISK);
    }

    // The agent creates the route, but its reply is lost. The paths must stay in the route. A route has at most eight
    // paths, so the other four paths of the disk are free.
    constexpr size_t MAX_PATHS_OF_ROUTE = 8;
    agent->replyNormallyTo(opcodes::CREATE_ROUTE);
    agent->carryOutWithoutReply(opcodes::CREATE_ROUTE);
    EXPECT_EQ(createRouteFromExportedPaths(), RM_STATUS_ERROR);
    EXPECT_EQ(countExportedPaths(), 0u);
    const mplIdentifier newRoute = allPaths[4].pathId;  // path 4 is the first path of the route, and identifies it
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

    // The native wants to create a route from both exported paths. First it imports them, which takes them away from
    // the operating system. The agent carries this out, but its reply is lost. So the native must export both paths
    // again.
    agent->carryOutWithoutReply(opcodes::IMPORT_PATHS);
    EXPECT_EQ(createRouteFromExportedPaths(), RM_STATUS_ERROR);
    EXPECT_EQ(countExportedPaths(), 2u);

    // Now the native wants to add path 4 to an existing route. The reply to the import is still lost. But the native
    // finds out that path 4 is free, and continues. Then the agent refuses to add this path to the route.
    constexpr RM_STATUS REFUSED = 77;  // natives return this status only if the agent sends it
    createRoute({.name = "payroll", .paths = {0}, .primaryPath = 0});
    agent->refuse(opcodes::ADD_PATHS_TO_ROUTE, REFUSED);
    EXPECT_EQ(callNative("JniMpAddPathToRoute", {PORT, formatPath(4)}), REFUSED);
    EXPECT_EQ(countExportedPaths(), 2u);
}

TEST_F(LostReplies, PathsStayInRouteIfRepeatedRequestIsRefused)
{
    // If a reply is lost, the request can be sent again. The agent then refuses the second request, because the first
    // one has already created the route. After this refusal, the native must not export the paths.
    prepareHost();
    exportPaths({3, 4});
    ASSERT_EQ(selectDiskOfPath(3), RM_STATUS_OK);

    ASSERT_EQ(createRouteFromExportedPaths(), RM_STATUS_OK);

    // Call the native again, to repeat the request. For this, the agent replies as if the route did not exist yet, and
    // path 4 were still exported. Only the request that creates the route reaches the driver.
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

    // While the second thread waits for the list, the first thread removes one of the paths. In the end, all three
    // paths must be exported to the operating system. replyNormallyTo() only concerns later requests: the list for the
    // second thread is still delayed.
    agent->replyNormallyTo(opcodes::PATHS_OF_ROUTE);
    EXPECT_EQ(removePathFromRoute(0), RM_STATUS_OK);
    deletion.join();
    EXPECT_EQ(countExportedPaths(), 3u);
}
