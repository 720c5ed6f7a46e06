// CTest runs this file on a simulated host: --net jni-multipath-views=10.162.0.1
// docs/testing.md explains this option.
//
// Tests the natives that show the routes and paths of a host or of a disk.
#include <thread>

#include "jni/multipath/tests/MultipathTest.h"

namespace {

// Identifiers of the two disks behind target 1. Paths 12 and 26 lead to the first disk, and paths 13 and 27 lead to the
// second disk.
constexpr char FIRST_DISK[] = "50000000000000BB00", SECOND_DISK[] = "50000000000000BB01";

// Native methods return this code if they do not find the disk of a path.
constexpr int UNKNOWN_DEVICE = 5;

class Views : public MultipathTest {
protected:
    Views() : MultipathTest("jni-multipath-views=10.162.0.2") {}

    // Returns the texts of the paths, separated by commas.
    std::string formatPaths(const Numbers& numbers) const
    {
        std::string texts;
        for (const uint32_t number : numbers)
            texts += (texts.empty() ? "" : ",") + formatPath(int(number));
        return texts;
    }
    std::string formatAllPaths() const
    {
        Numbers numbers;
        for (uint32_t number = 0; number < PATH_COUNT; ++number)
            numbers.push_back(number);
        return formatPaths(numbers);
    }

    // These functions return a Java object with the routes and paths of the host, or of one disk. The front end has a
    // different native for each.
    Java viewHost() const
    {
        const Java view = createObject("RendlowTemplate");
        EXPECT_EQ(callNative("JniGetHostMpConfig", {host, PORT, view}), RM_STATUS_OK);
        return view;
    }
    Java viewDiskOfPath(int path) const
    {
        const Java view = createObject("RendlowTemplate");
        EXPECT_EQ(selectDiskOfPath(path, view), RM_STATUS_OK);
        return view;
    }
    static Java viewDisk(const std::string& disk)
    {
        const Java view = createObject("RendlowTemplate");
        EXPECT_EQ(callNative("JniGetMpRouteConfig", {PORT, disk, view}), RM_STATUS_OK);
        return view;
    }

    // ---- Arguments that a native passes to Java

    // If a disk has no route, the front end expects these texts:
    //
    //     how the disk was chosen                                name   paths
    //     by one of its paths                                    "  "   ""
    //     by its identifier                                      ","    "  "
    //     by its identifier, and the host has no routes at all   "  "   "  "
    struct RouteInfo {
        std::string name;
        int pathCount = 0;
        std::string paths;
        int indexOfPrimaryPath = 0;
    };
    static JavaList formatRouteInfo(PlatformType type, const RouteInfo& route)
    {
        return {type, route.name, route.pathCount, route.paths, route.indexOfPrimaryPath};
    }
    JavaList formatPathInfo(PlatformType type, const Numbers& freePaths, const Numbers& exportedPaths) const
    {
        constexpr char NO_PATHS[] = " ";
        return {type, freePaths.size(), freePaths.empty() ? NO_PATHS : formatPaths(freePaths), exportedPaths.size(),
                exportedPaths.empty() ? NO_PATHS : formatPaths(exportedPaths)};
    }
};

class ViewsOfEachPlatform : public Views, public testing::WithParamInterface<PlatformType> {};
INSTANTIATE_TEST_SUITE_P(, ViewsOfEachPlatform, testing::Values(SCSI_ADDRESSES, PORT_NAMES, UDEV));

}  // namespace

TEST_P(ViewsOfEachPlatform, ShowRoutesAndPathsOfHostAndDevices)
{
    // The test runs for each type of multipath driver. Paths 0 to 11 lead to the shared disk, paths 12 and 26 to the
    // first disk of a target, and paths 13 and 27 to its second disk.
    const PlatformType type = GetParam();
    prepareHost(type);

    // All paths are free. So the host uses none of its disks, and no disk can be selected. Java receives " " in place
    // of the missing names.
    EXPECT_EQ(viewHost().lastArguments("SetPlatformMpRouteInfo"), (JavaList{type, 0, " "}));
    EXPECT_EQ(viewHost().lastArguments("SetTargetMpPlatPathListInfo"),
              (JavaList{type, PATH_COUNT, formatAllPaths(), 0, " "}));
    EXPECT_EQ(selectDiskOfPath(13), UNKNOWN_DEVICE);

    // Some paths are exported, but the host has no route. See formatRouteInfo() for the texts that the front end
    // expects.
    //
    // The natives show invalid paths if they are free, such as path 27, but not if they are exported, such as path 6.
    exportPaths({5, 6, 7, 13});
    markPathAsInvalid(6);
    markPathAsInvalid(27);
    const Numbers freePaths = {27}, exportedPaths = {13};
    const JavaList pathsOfSecondDisk = formatPathInfo(type, freePaths, exportedPaths);
    Java view = viewDiskOfPath(13);
    EXPECT_EQ(view.lastArguments("SetMpRouteInfo"), formatRouteInfo(type, {.name = "  ", .paths = ""}));
    EXPECT_EQ(view.lastArguments("SetMpRoutePathInfo"), pathsOfSecondDisk);
    EXPECT_EQ(view.lastArguments("setUdevName"), nullptr) << "only a disk with a route has a udev name";
    view = viewDisk(SECOND_DISK);
    EXPECT_EQ(view.lastArguments("SetMpRouteInfo"), formatRouteInfo(type, {.name = "  ", .paths = "  "}));
    EXPECT_EQ(view.lastArguments("SetMpRoutePathInfo"), pathsOfSecondDisk);

    // The host has two routes, but none to the second disk. In place of the route's name, the two natives that show a
    // disk now return different texts: "  " and ",".
    createRoute({.name = "mail", .paths = {12, 26}, .primaryPath = 12});
    createRoute({.name = "payroll", .paths = {0, 1, 2, 3}, .primaryPath = 2});
    markPathAsInvalid(0);
    EXPECT_EQ(viewDiskOfPath(13).lastArguments("SetMpRouteInfo"), formatRouteInfo(type, {.name = "  ", .paths = ""}));
    EXPECT_EQ(viewDisk(SECOND_DISK).lastArguments("SetMpRouteInfo"),
              formatRouteInfo(type, {.name = ",", .paths = "  "}));

    // Path 0 is invalid, and is not shown. So the primary path, which is path 2, has the index 1. The disk looks the
    // same, no matter how it was chosen.
    for (const Java& sharedDisk : {viewDiskOfPath(3), viewDiskOfPath(5), viewDisk("shared disk")}) {
        EXPECT_EQ(
            sharedDisk.lastArguments("SetMpRouteInfo"),
            formatRouteInfo(
                type, {.name = "payroll", .pathCount = 3, .paths = formatPaths({1, 2, 3}), .indexOfPrimaryPath = 1}));
        EXPECT_EQ(sharedDisk.lastArguments("SetMpRoutePathInfo"), formatPathInfo(type, {4, 8, 9, 10, 11}, {5, 7}));
        EXPECT_THAT(sharedDisk["udevName"].text(),
                    testing::MatchesRegex(type == UDEV ? "/dev/disk/by-id/scsi-.*01" : " "));
    }

    // All paths of the first disk belong to a route.
    EXPECT_EQ(viewDisk(FIRST_DISK).lastArguments("SetMpRoutePathInfo"), formatPathInfo(type, {}, {}));

    // The view of the host contains both routes, the free paths, and the valid exported paths.
    constexpr uint32_t PATHS_OF_ROUTES = 6, EXPORTED_PATHS = 4;
    view = viewHost();
    EXPECT_EQ(view.lastArguments("SetPlatformMpRouteInfo"), (JavaList{type, 2, "mail,payroll"}));
    EXPECT_EQ(view["freeCount"], PATH_COUNT - PATHS_OF_ROUTES - EXPORTED_PATHS);
    EXPECT_EQ(view["exportedNames"], formatPaths({5, 7, 13}));

    // Invalid routes are not shown.
    markRouteAsInvalid(0);
    EXPECT_EQ(viewHost().lastArguments("SetPlatformMpRouteInfo"), (JavaList{type, 1, "payroll"}));
    // If all routes are invalid, the list of their names is empty. (It is " " only if the host has no routes at all.)
    markRouteAsInvalid(1);
    EXPECT_EQ(viewHost().lastArguments("SetPlatformMpRouteInfo"), (JavaList{type, 0, ""}));
    EXPECT_EQ(viewDisk("shared disk")["routeName"], ",");

    // Two natives read the udev name that belongs to a SCSI address. Only drivers of the type UDEV have such names.
    const std::string KNOWN_ADDRESS = "3:0:1:1", UNKNOWN_ADDRESS = "9:0:1:1";
    for (const auto& [native, viewClass] :
         {std::pair("JniGetUdevName", "LunInfo"), {"JniMpGetUdevName", "RendlowTemplate"}})
        for (const std::string& address : {KNOWN_ADDRESS, UNKNOWN_ADDRESS}) {
            SCOPED_TRACE(native + (" with address " + address));
            const bool hasName = type == UDEV && address == KNOWN_ADDRESS;
            view = createObject(viewClass);
            EXPECT_EQ(callNative(native, {PORT, address, view}), hasName ? RM_STATUS_OK : RM_STATUS_ERROR);
            EXPECT_EQ(view["udevName"], hasName ? "/dev/disk/by-id/scsi-50000000000000bb01" : " ");
        }
}

TEST_F(Views, OnlyOneNativeSelectsDeviceByTextOfPath)
{
    // JniGetMpRouteConfig() can also receive the text of a path, which has 47 to 50 characters. The native then shows
    // the disk that is already selected.
    //
    // Paths 0 to 11 lead to a disk with the route "payroll", path 12 to a disk with the route "mail", and path 13 to a
    // disk without a route.
    constexpr char NO_ROUTE[] = ",";  // Java receives this text in place of a name (see formatRouteInfo())
    prepareHost();
    createRoute({.name = "mail", .paths = {12}, .primaryPath = 12});
    createRoute({.name = "payroll", .paths = {0}, .primaryPath = 0});
    exportPaths({1, 13});

    // In each round, the disk with the route "mail" is selected first. A text with the length of a path keeps this
    // selection, and a text of another length selects an unknown disk.
    for (const auto& [length, expectedRoute] : {std::pair(46, NO_ROUTE), {47, "mail"}, {50, "mail"}, {51, NO_ROUTE}}) {
        SCOPED_TRACE(testing::Message() << "text with " << length << " characters");
        viewDiskOfPath(12);
        EXPECT_EQ(viewDisk(std::string(size_t(length), 'x'))["routeName"], expectedRoute);
        // Path 0 leads to the disk with the route "payroll". But the text of this path does not select the disk.
        EXPECT_EQ(viewDisk(formatPath(0))["routeName"], expectedRoute);
    }

    // Another native, JniMpIsPathTargetARouteTarget(), selects another disk if it receives the text of an exported path
    // (a path that the operating system uses directly). It also reports whether the disk of this path has a route.
    const Java view = createObject("RendlowTemplate");
    const auto selectDiskOfExportedPath = [&](int number) {
        return callNative("JniMpIsPathTargetARouteTarget", {PORT, formatPath(number), view});
    };
    EXPECT_EQ(selectDiskOfExportedPath(13), RM_STATUS_OK);
    EXPECT_EQ(view["hasRoute"], 0);
    EXPECT_EQ(selectDiskOfExportedPath(1), RM_STATUS_OK);
    EXPECT_EQ(view["hasRoute"], 1);

    // Path 2 is not exported, so the native does not find it, and selects no other disk.
    const std::string keepSelectedDisk = formatPath(13);  // the text of any path
    EXPECT_EQ(selectDiskOfExportedPath(2), UNKNOWN_DEVICE);
    EXPECT_EQ(viewDisk(keepSelectedDisk)["routeName"], "payroll");

    // If the route of the disk is marked as invalid, the native reports that the disk has no route.
    markRouteAsInvalid(1);
    EXPECT_EQ(selectDiskOfExportedPath(1), RM_STATUS_OK);
    EXPECT_EQ(view["hasRoute"], 0);
}

TEST_F(Views, UdevNameOfNextPathIsUsedIfFirstPathHasNone)
{
    prepareHost();
    createRoute({.name = "mail", .paths = {12, 26}, .primaryPath = 12});

    // For each path, JniGetMpRouteConfig requests the attributes of the port, its targets, and the udev name. Show a
    // disk once, to find the opcodes of these three requests.
    agent->replyNormally();
    viewDisk(FIRST_DISK);
    std::istringstream lines(agent->query("opcodes"));
    const std::vector<std::string> requests{std::istream_iterator<std::string>(lines), {}};
    const auto nameRequest = std::ranges::find(requests, std::string(opcodes::UDEV_NAME));
    ASSERT_NE(nameRequest, requests.end());

    const std::span requestsForOnePath(nameRequest - 2, 3);  // the request for the name, and the two requests before it
    for (const std::string& opcode : requestsForOnePath) {
        SCOPED_TRACE("refused opcode: " + opcode);

        // The agent refuses requests with this opcode for both paths.
        constexpr char NO_UDEV_NAME[] = " ";
        agent->replyNormally();
        agent->refuse(opcode, RM_STATUS_ERROR);
        EXPECT_EQ(viewDiskOfPath(12)["udevName"], NO_UDEV_NAME);

        // The agent refuses only the request for the first path.
        agent->sendOrder("times " + opcode + " 1");
        EXPECT_EQ(viewDiskOfPath(12)["udevName"], "/dev/disk/by-id/scsi-50000000000000bb00");
    }
}

TEST_F(Views, FormatsEachTypeOfIdentifier)
{
    // Identifiers of routes, paths and disks have a type, and a value of 64 bytes. The type determines how natives
    // format the value.
    constexpr uint16_t TEXT = 0, UNKNOWN_FORMAT = 2, UNKNOWN_TYPE = 9;
    struct Identifier {
        uint16_t type;
        std::string value;
        uint16_t format = 0, length = 0;  // only for MPL_ID_NAME and MPL_ID_NAME_2
    };
    const auto convert = [](const Identifier& id) {
        mplIdentifier converted{.idType = id.type, .idFormat = id.format, .idLength = id.length};
        std::ranges::copy(id.value, converted.value);
        return converted;
    };

    const std::string longText(64, 'z');
    std::string longTextInHex;
    for (size_t i = 0; i < longText.size(); ++i)
        longTextInHex += "7A";  // the letter z

    const std::string wwpn = "\x01\x23\x45\x67\x89\xAB\xCD\xEF", otherWwpn = "@ABCDEFG";
    const std::string lun = "\xFF";
    // driver instance 1, unused, target 259, LUN 12: two bytes each, the lower byte first
    const std::string scsiAddress("\x01\x00\x09\x00\x03\x01\x0C\x00", 8);

    const struct {
        const char* title;
        Identifier id;
        std::string expectedText;
    } rows[] = {
        {"no identifier", {MPL_ID_NONE, "none"}, ""},
        {"binary name of 3 bytes", {MPL_ID_NAME, wwpn, MPL_ID_BINARY, 3}, "012345"},
        {"binary name with a length over 64", {MPL_ID_NAME, longText, MPL_ID_BINARY, 65535}, longTextInHex},
        {"text name, whose length is ignored", {MPL_ID_NAME_2, "text", TEXT, 2}, "text"},
        {"name in an unknown format", {MPL_ID_NAME_2, longText, UNKNOWN_FORMAT}, longText},
        {"WWN with additional bytes", {MPL_ID_WWN, wwpn + "more"}, "0123456789ABCDEF"},
        {"WWN of the second type", {MPL_ID_WWN_2, wwpn}, "0123456789ABCDEF"},
        {"number, lower bytes first", {MPL_ID_NUMBER, "\xCD\xAB\x01"}, "1ABCD"},
        {"SCSI address", {MPL_ID_SCSI_ADDRESS, scsiAddress}, "frfc1t259d12"},
        {"text of 64 bytes", {MPL_ID_TEXT, longText}, longText},
        {"path with the WWPNs of port and target, and a LUN",
         {MPL_ID_FC_PATH, wwpn + otherWwpn + lun},
         "hba:0123456789ABCDEF:tgt:4041424344454647:lun:255"},
        {"unknown type", {UNKNOWN_TYPE, "none"}, ""},
    };
    prepareHost();
    agent->sendOrder("routes 1");
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);

        // The host has one route with this identifier. The bytes behind the identifier must not appear in its text.
        const mplRouteEntry route{convert(row.id), convert({MPL_ID_TEXT, "behind it"}), MPL_ROUTE_VALID};
        const int offset = 0, routeCount = 1, reserved = 0;
        setReply(opcodes::ROUTES, bytesOf(offset, routeCount, reserved, route));
        EXPECT_EQ(viewHost().lastArguments("SetPlatformMpRouteInfo"), (JavaList{UDEV, routeCount, row.expectedText}));
    }
}

TEST_F(Views, RefusedRequestsAndInvalidArgumentsHaveExpectedStatus)
{
    constexpr int OK = RM_STATUS_OK, ERROR = RM_STATUS_ERROR, NO_DRIVER = RM_STATUS_ERROR_NOT_SUPPORTED;
    prepareHost(SCSI_ADDRESSES);
    createRoute({.name = "mail", .paths = {12}, .primaryPath = 12});
    exportPaths({26});

    // Each row lists the results of four natives, in this order. If the second native cannot find the disk of the path,
    // it returns UNKNOWN_DEVICE.
    const Java view = createObject("RendlowTemplate");
    const auto callFourNatives = [&] {
        return JavaList{
            callNative("JniGetHostMpConfig", {host, PORT, view}),
            selectDiskOfPath(12, view),
            callNative("JniGetMpRouteConfig", {PORT, FIRST_DISK, view}),
            callNative("JniMpIsPathTargetARouteTarget", {PORT, formatPath(26), view}),
        };
    };
    const struct {
        std::string title, refusedOpcode;
        JavaList expectedResults;
    } rows[] = {
        // The first three natives need the type of the driver.
        {"type of the driver", opcodes::MULTIPATH_DRIVER_KIND, {NO_DRIVER, NO_DRIVER, NO_DRIVER, OK}},
        // The text of a path contains the number of the adapter. Only the second native formats such a text.
        {"number of the adapter", opcodes::DEVICE_INSTANCE, {OK, UNKNOWN_DEVICE, OK, OK}},
        // All four natives read the routes.
        {"number of routes", opcodes::ROUTE_COUNT, {ERROR, UNKNOWN_DEVICE, ERROR, ERROR}},
        {"routes", opcodes::ROUTES, {ERROR, UNKNOWN_DEVICE, ERROR, ERROR}},
        // Only the second and the third native read the paths of a route.
        {"paths of a route", opcodes::PATHS_OF_ROUTE, {OK, UNKNOWN_DEVICE, ERROR, OK}},
        // The first three natives show the free paths.
        {"number of free paths", opcodes::FREE_PATH_COUNT, {ERROR, ERROR, ERROR, OK}},
        {"free paths", opcodes::FREE_PATHS, {ERROR, ERROR, ERROR, OK}},
        // Without the exported paths, the first three natives still show the rest. But the last native must find path
        // 26 among the exported paths.
        {"exported paths", opcodes::EXPORTED_PATHS, {OK, OK, OK, ERROR}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE("the agent does not send: " + row.title);
        agent->refuse(row.refusedOpcode, RM_STATUS_ERROR_TARGET_MODE);  // the natives must not return this status
        EXPECT_EQ(callFourNatives(), row.expectedResults);
        agent->replyNormally();
    }

    // The agent reports 2048 routes and paths more than it has. The natives accept at most 2048.
    agent->sendOrder("surplus 2048");
    EXPECT_EQ(callFourNatives(), (JavaList{ERROR, UNKNOWN_DEVICE, ERROR, ERROR}));
    agent->replyNormally();

    // In each row, one Java method throws an exception. The two natives that show a disk, JniGetTargetMpRouteInfo and
    // JniGetMpRouteConfig, continue after the exceptions of some methods.
    const struct {
        const char* method;
        int resultForDiskOfPath, resultForDisk;
    } methods[] = {{"SetMpRouteInfo", OK, OK},
                   {"setUdevName", BRIDGE_EXCEPTION, OK},
                   {"SetMpRoutePathInfo", BRIDGE_EXCEPTION, BRIDGE_EXCEPTION}};
    for (const auto& row : methods) {
        SCOPED_TRACE(row.method);
        makeCallFail(row.method);
        EXPECT_EQ(selectDiskOfPath(12), row.resultForDiskOfPath);
        makeCallFail(row.method);
        EXPECT_EQ(callNative("JniGetMpRouteConfig", {PORT, FIRST_DISK, view}), row.resultForDisk);
    }

    // These calls send no request to the agent. With ONLY_SELECT_HOST, the native always fails. All other calls have an
    // invalid argument. callNative() adds the length of each text, and FrontEnd::callNative() does not.
    forgetReceivedRequests();
    constexpr int TARGET_NUMBER = 1, LUN = 0, UNUSED = 0;
    EXPECT_EQ(callNative("JniGetTargetMpRouteInfo",
                         {host, PORT, TARGETS[1], TARGET_NUMBER, LUN, UNUSED, view, ONLY_SELECT_HOST}),
              ERROR);
    const std::string longText(256, 'x'), longAddress(17, '1');  // one character more than the natives accept
    EXPECT_EQ(callNative("JniGetMpRouteConfig", {PORT, longText, view}), ERROR);
    EXPECT_EQ(callNative("JniMpGetUdevName", {PORT, longAddress, view}), ERROR);
    EXPECT_EQ(FrontEnd::callNative("JniGetMpRouteConfig", {PORT, "x", -1, view}), ERROR) << "the length is negative";
    EXPECT_EQ(FrontEnd::callNative("JniGetMpRouteConfig", {PORT, "x", 2, view}), BRIDGE_NO_OBJECT)
        << "the text is shorter than the length";
    EXPECT_EQ(callNative("JniGetMpHostEnabled", {nullptr, PORT}), 0) << "0 means that there is no multipath driver";
    EXPECT_EQ(FrontEnd::callNative("JniGetMpAdapterNumber", {host, "short"}), -1) << "a WWPN has eight bytes";
    EXPECT_THAT(agent->receivedRequests(), testing::IsEmpty());
}

TEST_F(Views, NativesSelectTheirHostEvenIfPortIsLocal)
{
    // Natives for the multipath driver do not support local ports. But most natives with a host argument select the
    // host in this argument, even if they fail. Later natives use the selected host.
    constexpr int NO_MULTIPATH_DRIVER = 0;  // a result of JniGetMpHostEnabled()
    prepareHost();
    const sim::Port& localPort = port(DIREZOV_G5);
    const HBA_NAME localName = wwpnOf(localPort);
    const Java view = createObject("RendlowTemplate");
    // Reads from the selected host. This only succeeds if the remote host is selected.
    const auto readFromSelectedHost = [&] { return callNative("JniMpGetHeartbeatIntervals", {PORT, view}); };
    ASSERT_EQ(callNative("JniGetMpHostEnabled", {LOCAL_HOST, PORT}), NO_MULTIPATH_DRIVER);  // selects this host
    agent->replyNormally();

    // JniGetMpAdapterNumber() is the exception: it does not select the remote host that it receives. So the local host
    // is still selected.
    EXPECT_EQ(callNative("JniGetMpAdapterNumber", {host, localName}), localPort->board);
    EXPECT_EQ(readFromSelectedHost(), RM_STATUS_ERROR);

    // These natives fail, because they receive the WWPN of a local port. But they still select the remote host if they
    // receive it.
    constexpr int TARGET_NUMBER = 0, LUN = 1, UNUSED = 0;
    EXPECT_EQ(callNative("JniGetHostMpConfig", {host, localName, view}), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(callNative("JniGetTargetMpRouteInfo",
                         {host, localName, TARGETS[0], TARGET_NUMBER, LUN, UNUSED, view, SELECT_HOST_AND_DISK}),
              RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(callNative("JniGetMpRouteConfig", {localName, FIRST_DISK, view}), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(callNative("JniGetMpHostEnabled", {host, localName}), NO_MULTIPATH_DRIVER);
    EXPECT_THAT(agent->receivedRequests(), testing::IsEmpty());
    EXPECT_EQ(view["platformType"], nullptr) << "the failed natives must not change the Java object";

    // The remote host is selected now. The names of its two ports differ only in the last byte.
    constexpr size_t LAST_BYTE = 7;
    HBA_NAME secondPort = PORT;
    secondPort.wwn[LAST_BYTE] = 1;
    EXPECT_EQ(readFromSelectedHost(), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniGetMpAdapterNumber", {host, secondPort}), 1);
    EXPECT_EQ(callNative("JniGetMpAdapterNumber", {host, TARGETS[0]}), -1) << "this is the WWPN of a target";
}

TEST_F(Views, NativeKeepsItsHostAndDeviceIfAnotherThreadSelectsOthers)
{
    prepareHost();
    createRoute({.name = "mail", .paths = {12}, .primaryPath = 12});

    // A second thread reads the first disk, to which paths 12 and 26 lead. The agent delays the number of routes, so
    // that the first thread can change the selection.
    constexpr int DELAY_MS = 500;
    agent->replyNormally();
    agent->delayReplies(opcodes::ROUTE_COUNT, DELAY_MS);
    agent->sendOrder(std::string("times ") + opcodes::ROUTE_COUNT + " 1");
    std::jthread viewer([&] {
        EXPECT_EQ(viewDisk(FIRST_DISK)["freeNames"], formatPath(26)) << "path 12 belongs to a route, path 26 is free";
    });
    while (!hasReceivedRequest(opcodes::ROUTE_COUNT))
        std::this_thread::yield();

    // While the second thread waits, the first thread selects another disk and another host. The second thread must
    // still receive the paths of the first disk.
    callNative("JniMpGetRouteCntrl", {PORT, "shared disk", createObject("RendlowTemplate")});
    callNative("JniGetMpHostEnabled", {LOCAL_HOST, wwpnOf(port(DIREZOV_G5))});
}
