// run: simhost --net jni-multipath-views=10.162.0.1
// Tests the natives that show the routes and paths of a host or of a device.
#include <thread>

#include "jni/multipath/tests/MultipathTest.h"

namespace {

// Device IDs of the two disks behind target 1. The first disk has the paths 12 and 26, and the second one the paths 13
// and 27.
constexpr char FIRST_DISK[] = "50000000000000BB00", SECOND_DISK[] = "50000000000000BB01";

// Natives return this code if no device belongs to a path.
constexpr int UNKNOWN_DEVICE = 5;

class Views : public MultipathTest {
protected:
    Views() : MultipathTest("jni-multipath-views=10.162.0.2") {}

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

    // These functions return a Java object with the routes and paths of the host, or of one device.
    Java viewHost() const
    {
        const Java view = createObject("RendlowTemplate");
        EXPECT_EQ(callNative("JniGetHostMpConfig", {host, PORT, view}), RM_STATUS_OK);
        return view;
    }
    Java viewTarget(int target, int lun) const
    {
        const Java view = createObject("RendlowTemplate");
        EXPECT_EQ(selectDevice(target, lun, view), RM_STATUS_OK);
        return view;
    }
    static Java viewDevice(const std::string& device)
    {
        const Java view = createObject("RendlowTemplate");
        EXPECT_EQ(callNative("JniGetMpRouteConfig", {PORT, device, view}), RM_STATUS_OK);
        return view;
    }
};

class ViewsOfEachPlatform : public Views, public testing::WithParamInterface<PlatformType> {};
INSTANTIATE_TEST_SUITE_P(, ViewsOfEachPlatform, testing::Values(SCSI_ADDRESSES, PORT_NAMES, UDEV));

}  // namespace

// The arguments of SetMpRouteInfo() are: platform, name of the route, number of its paths, their texts, and index of
// the primary path. Those of SetMpRoutePathInfo() are: platform, number and texts of the free paths, number and texts
// of the exported paths.
TEST_P(ViewsOfEachPlatform, ShowRoutesAndPathsOfHostAndDevices)
{
    const PlatformType type = GetParam();
    prepareHost(type);

    // All paths are free. A free path does not lead to its device.
    EXPECT_EQ(viewHost().lastArguments("SetPlatformMpRouteInfo"), (JavaList{type, 0, " "}));
    EXPECT_EQ(viewHost().lastArguments("SetTargetMpPlatPathListInfo"),
              (JavaList{type, PATH_COUNT, formatAllPaths(), 0, " "}));
    EXPECT_EQ(selectDevice(1, 1), UNKNOWN_DEVICE);

    // There is no route on the host. An invalid path is shown if it is free, but not if it is exported.
    exportPaths({5, 6, 7, 13});
    agent->sendOrder("invalid-path 6");
    agent->sendOrder("invalid-path 27");
    const JavaList pathsOfSecondDisk = {type, 1, formatPath(27), 1, formatPath(13)};
    Java view = viewTarget(1, 1);
    EXPECT_EQ(view.lastArguments("SetMpRouteInfo"), (JavaList{type, "  ", 0, "", 0}));
    EXPECT_EQ(view.lastArguments("SetMpRoutePathInfo"), pathsOfSecondDisk);
    EXPECT_EQ(view.lastArguments("setUdevName"), nullptr);
    view = viewDevice(SECOND_DISK);
    EXPECT_EQ(view.lastArguments("SetMpRouteInfo"), (JavaList{type, "  ", 0, "  ", 0}));
    EXPECT_EQ(view.lastArguments("SetMpRoutePathInfo"), pathsOfSecondDisk);

    // There are two routes, but none to the second disk.
    createRoute("mail", {12, 26}, 12);
    createRoute("payroll", {0, 1, 2, 3}, 2);
    agent->sendOrder("invalid-path 0");
    EXPECT_EQ(viewTarget(1, 1).lastArguments("SetMpRouteInfo"), (JavaList{type, "  ", 0, "", 0}));
    EXPECT_EQ(viewDevice(SECOND_DISK).lastArguments("SetMpRouteInfo"), (JavaList{type, ",", 0, "  ", 0}));

    // The shared disk has a route, whose first path is invalid. All ways to select this disk show the same.
    for (const Java& sharedDisk : {viewTarget(0, 3), viewTarget(0, 5), viewDevice("shared disk")}) {
        EXPECT_EQ(sharedDisk.lastArguments("SetMpRouteInfo"),
                  (JavaList{type, "payroll", 3, formatPaths({1, 2, 3}), 1}));
        EXPECT_EQ(sharedDisk.lastArguments("SetMpRoutePathInfo"),
                  (JavaList{type, 5, formatPaths({4, 8, 9, 10, 11}), 2, formatPaths({5, 7})}));
        EXPECT_THAT(sharedDisk["udevName"].text(),
                    testing::MatchesRegex(type == UDEV ? "/dev/disk/by-id/scsi-.*01" : " "));
    }
    EXPECT_EQ(viewDevice(FIRST_DISK).lastArguments("SetMpRoutePathInfo"), (JavaList{type, 0, " ", 0, " "}));

    // The view of the host
    view = viewHost();
    EXPECT_EQ(view.lastArguments("SetPlatformMpRouteInfo"), (JavaList{type, 2, "mail,payroll"}));
    EXPECT_EQ(view["freeCount"], 18);
    EXPECT_EQ(view["exportedNames"], formatPaths({5, 7, 13}));

    // Invalid routes are not shown.
    agent->sendOrder("invalid-route 0");
    EXPECT_EQ(viewHost().lastArguments("SetPlatformMpRouteInfo"), (JavaList{type, 1, "payroll"}));
    agent->sendOrder("invalid-route 1");
    EXPECT_EQ(viewHost().lastArguments("SetPlatformMpRouteInfo"), (JavaList{type, 0, ""}));
    EXPECT_EQ(viewDevice("shared disk")["routeName"], ",");

    // Two natives read the udev name that belongs to a SCSI address.
    const std::string KNOWN_ADDRESS = "3:0:1:1", UNKNOWN_ADDRESS = "9:0:1:1";
    for (const auto& [native, viewClass] :
         {std::pair("JniGetUdevName", "LunInfo"), {"JniMpGetUdevName", "RendlowTemplate"}})
        for (const std::string& address : {KNOWN_ADDRESS, UNKNOWN_ADDRESS}) {
            const bool hasName = type == UDEV && address == KNOWN_ADDRESS;
            view = createObject(viewClass);
            EXPECT_EQ(callNative(native, {PORT, address, view}), hasName ? RM_STATUS_OK : RM_STATUS_ERROR);
            EXPECT_EQ(view["udevName"], hasName ? "/dev/disk/by-id/scsi-50000000000000bb01" : " ");
        }
}

TEST_F(Views, TextWithLengthOfPathKeepsSelectedDevice)
{
    prepareHost();
    createRoute("mail", {12}, 12);
    createRoute("payroll", {0}, 0);
    exportPaths({1, 13});

    // A path has 47 to 50 characters. Longer and shorter texts select an unknown device, which has no route.
    for (const size_t length : {46, 47, 50, 51}) {
        viewTarget(1, 0);
        const char* const expectedRoute = length == 47 || length == 50 ? "mail" : ",";
        EXPECT_EQ(viewDevice(std::string(length, 'x'))["routeName"], expectedRoute) << length;
        EXPECT_EQ(viewDevice(formatPath(0))["routeName"], expectedRoute) << length;
    }

    // JniMpIsPathTargetARouteTarget() selects the device of an exported path.
    const Java view = createObject("RendlowTemplate");
    const auto selectDeviceOfPath = [&](int number) {
        return callNative("JniMpIsPathTargetARouteTarget", {PORT, formatPath(number), view});
    };
    EXPECT_EQ(selectDeviceOfPath(13), RM_STATUS_OK);
    EXPECT_EQ(view["hasRoute"], 0);
    EXPECT_EQ(selectDeviceOfPath(1), RM_STATUS_OK);
    EXPECT_EQ(view["hasRoute"], 1);
    EXPECT_EQ(selectDeviceOfPath(2), UNKNOWN_DEVICE) << "path 2 is free, and not exported";
    EXPECT_EQ(viewDevice(formatPath(13))["routeName"], "payroll");
    agent->sendOrder("invalid-route 1");
    EXPECT_EQ(selectDeviceOfPath(1), RM_STATUS_OK);
    EXPECT_EQ(view["hasRoute"], 0);
}

TEST_F(Views, UdevNameOfNextPathIsUsedIfFirstPathHasNone)
{
    prepareHost();
    createRoute("mail", {12, 26}, 12);

    // For each path, the native sends three requests: for the attributes of the port, for its targets, and for the
    // name.
    agent->sendOrder("normal");
    viewDevice(FIRST_DISK);
    std::istringstream opcodes(agent->query("opcodes"));
    const std::vector<std::string> requests{std::istream_iterator<std::string>(opcodes), {}};
    const auto nameRequest = std::ranges::find(requests, READ_UDEV_NAME);
    ASSERT_NE(nameRequest, requests.end());

    for (const std::string& opcode : std::span(nameRequest - 2, 3)) {
        SCOPED_TRACE(opcode);
        agent->sendOrder("normal");
        refuseRequests(opcode);
        EXPECT_EQ(viewTarget(1, 0)["udevName"], " ") << "the agent refuses the request for each path";
        agent->sendOrder("times " + opcode + " 1");
        EXPECT_EQ(viewTarget(1, 0)["udevName"], "/dev/disk/by-id/scsi-50000000000000bb00")
            << "the agent refuses the request only for the first path";
    }
}

TEST_F(Views, FormatsEachTypeOfIdentifier)
{
    constexpr uint16_t TEXT = 0, UNKNOWN_FORMAT = 2, UNKNOWN_TYPE = 9;
    const auto createIdentifier = [](uint16_t type, const std::string& value, uint16_t format = 0,
                                     uint16_t length = 0) {
        mplIdentifier id{type, format, length};
        std::ranges::copy(value, id.value);
        return id;
    };
    const std::string longText(64, 'z'), name = "\x01\x23\x45\x67\x89\xAB\xCD\xEF";
    std::string longTextInHex;
    while (longTextInHex.size() < 128)
        longTextInHex += "7A";
    const struct {
        mplIdentifier id;
        std::string text;
    } rows[] = {
        {createIdentifier(MPL_ID_NONE, "none"), ""},
        {createIdentifier(MPL_ID_NAME, name, MPL_ID_BINARY, 3), "012345"},
        {createIdentifier(MPL_ID_NAME, longText, MPL_ID_BINARY, 65535), longTextInHex},
        {createIdentifier(MPL_ID_NAME_2, "text", TEXT, 2), "text"},
        {createIdentifier(MPL_ID_NAME_2, longText, UNKNOWN_FORMAT), longText},
        {createIdentifier(MPL_ID_WWN, name + "more"), "0123456789ABCDEF"},
        {createIdentifier(MPL_ID_WWN_2, name), "0123456789ABCDEF"},
        {createIdentifier(MPL_ID_NUMBER, "\xCD\xAB\x01"), "1ABCD"},
        {createIdentifier(MPL_ID_SCSI_ADDRESS, std::string("\1\0\x09\0\3\1\x0C\0", 8)), "frfc1t259d12"},
        {createIdentifier(MPL_ID_TEXT, longText), longText},
        {createIdentifier(MPL_ID_FC_PATH, name + "@ABCDEFG\xFF"), "hba:0123456789ABCDEF:tgt:4041424344454647:lun:255"},
        {createIdentifier(UNKNOWN_TYPE, "none"), ""},
    };
    prepareHost();
    agent->sendOrder("routes 1");
    for (const auto& row : rows) {
        const mplRouteEntry route{row.id, createIdentifier(MPL_ID_TEXT, "behind it"), MPL_ROUTE_VALID};
        setReply(READ_ROUTES, bytesOf(0, 1, 0, route));
        EXPECT_EQ(viewHost().lastArguments("SetPlatformMpRouteInfo"), (JavaList{UDEV, 1, row.text}))
            << "type " << row.id.idType;
    }
}

TEST_F(Views, EachFailureHasItsStatus)
{
    constexpr int OK = RM_STATUS_OK, ERROR = RM_STATUS_ERROR, NO_DRIVER = RM_STATUS_ERROR_NOT_SUPPORTED;
    prepareHost(SCSI_ADDRESSES);
    createRoute("mail", {12}, 12);
    exportPaths({26});

    // The agent refuses a request, or reports too many entries.
    const Java view = createObject("RendlowTemplate");
    struct Results {
        Java host, target, device, exportedPath;
    };
    const struct {
        std::string order;
        Results expected;
    } rows[] = {
        {"refuse " + READ_PLATFORM_TYPE + " ff 1 9", {NO_DRIVER, NO_DRIVER, NO_DRIVER, OK}},
        {"refuse " + READ_ADAPTER_NUMBER + " ff 1 9", {OK, UNKNOWN_DEVICE, OK, OK}},
        {"refuse " + COUNT_ROUTES + " ff 1 9", {ERROR, UNKNOWN_DEVICE, ERROR, ERROR}},
        {"refuse " + READ_ROUTES + " ff 1 9", {ERROR, UNKNOWN_DEVICE, ERROR, ERROR}},
        {"refuse " + READ_PATHS_OF_ROUTE + " ff 1 9", {OK, UNKNOWN_DEVICE, ERROR, OK}},
        {"refuse " + COUNT_FREE_PATHS + " ff 1 9", {ERROR, ERROR, ERROR, OK}},
        {"refuse " + READ_FREE_PATHS + " ff 1 9", {ERROR, ERROR, ERROR, OK}},
        {"refuse " + READ_EXPORTED_PATHS + " ff 1 9", {OK, OK, OK, ERROR}},
        {"surplus 2048", {ERROR, UNKNOWN_DEVICE, ERROR, ERROR}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.order);
        agent->sendOrder(row.order);
        EXPECT_EQ(callNative("JniGetHostMpConfig", {host, PORT, view}), row.expected.host);
        EXPECT_EQ(selectDevice(1, 0, view), row.expected.target);
        EXPECT_EQ(callNative("JniGetMpRouteConfig", {PORT, FIRST_DISK, view}), row.expected.device);
        EXPECT_EQ(callNative("JniMpIsPathTargetARouteTarget", {PORT, formatPath(26), view}), row.expected.exportedPath);
        agent->sendOrder("normal");
    }

    // Java throws an exception. Both views of a device ignore the exceptions of some methods.
    const struct {
        const char* method;
        int target, device;
    } methods[] = {{"SetMpRouteInfo", OK, OK},
                   {"setUdevName", BRIDGE_EXCEPTION, OK},
                   {"SetMpRoutePathInfo", BRIDGE_EXCEPTION, BRIDGE_EXCEPTION}};
    for (const auto& row : methods) {
        failCall(row.method);
        EXPECT_EQ(selectDevice(1, 0), row.target) << row.method;
        failCall(row.method);
        EXPECT_EQ(callNative("JniGetMpRouteConfig", {PORT, FIRST_DISK, view}), row.device) << row.method;
    }

    // Invalid arguments cause no request.
    constexpr bool FAILS_ALWAYS = true;
    agent->sendOrder("normal");
    EXPECT_EQ(callNative("JniGetTargetMpRouteInfo", {host, PORT, TARGETS[1], 1, 0, 0, view, FAILS_ALWAYS}), ERROR);
    EXPECT_EQ(callNative("JniGetMpRouteConfig", {PORT, std::string(256, 'x'), view}), ERROR);
    EXPECT_EQ(FrontEnd::callNative("JniGetMpRouteConfig", {PORT, "x", -1, view}), ERROR);
    EXPECT_EQ(FrontEnd::callNative("JniGetMpRouteConfig", {PORT, "x", 2, view}), BRIDGE_NO_OBJECT)
        << "the length must not exceed the text";
    EXPECT_EQ(callNative("JniMpGetUdevName", {PORT, std::string(17, '1'), view}), ERROR);
    EXPECT_EQ(callNative("JniGetMpHostEnabled", {nullptr, PORT}), 0);
    EXPECT_EQ(FrontEnd::callNative("JniGetMpAdapterNumber", {host, "short"}), -1);
    EXPECT_THAT(agent->receivedRequests(), testing::IsEmpty());
}

TEST_F(Views, LocalPortCausesNoRequestButSelectsHost)
{
    prepareHost();
    const sim::Port& localPort = port(0xE200);
    const Java view = createObject("RendlowTemplate");
    ASSERT_EQ(callNative("JniGetMpHostEnabled", {LOCAL_HOST, PORT}), 0);
    agent->sendOrder("normal");

    // JniGetMpAdapterNumber() is the only one of these natives that does not select the remote host.
    EXPECT_EQ(callNative("JniGetMpAdapterNumber", {host, wwpnOf(localPort)}), localPort->board);
    EXPECT_EQ(callNative("JniMpGetHeartbeatIntervals", {PORT, view}), RM_STATUS_ERROR);
    EXPECT_EQ(callNative("JniGetHostMpConfig", {host, wwpnOf(localPort), view}), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(callNative("JniGetTargetMpRouteInfo", {host, wwpnOf(localPort), TARGETS[0], 0, 1, 0, view, false}),
              RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(callNative("JniGetMpRouteConfig", {wwpnOf(localPort), FIRST_DISK, view}), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(callNative("JniGetMpHostEnabled", {host, wwpnOf(localPort)}), 0);
    EXPECT_THAT(agent->receivedRequests(), testing::IsEmpty());
    EXPECT_EQ(view["platformType"], nullptr);

    // Now the remote host is selected, and natives reach it through its own ports.
    EXPECT_EQ(callNative("JniMpGetHeartbeatIntervals", {PORT, view}), RM_STATUS_OK);
    HBA_NAME secondPort = PORT;
    secondPort.wwn[7] = 1;
    EXPECT_EQ(callNative("JniGetMpAdapterNumber", {host, secondPort}), 1);
    EXPECT_EQ(callNative("JniGetMpAdapterNumber", {host, TARGETS[0]}), -1) << "this is the WWPN of a target";
}

TEST_F(Views, NativeKeepsItsHostAndDeviceIfAnotherThreadSelectsOthers)
{
    prepareHost();
    createRoute("mail", {12}, 12);

    // The agent delays the second reply to a native. Meanwhile another thread selects another device and another host.
    agent->sendOrder("normal");
    agent->sendOrder("late " + COUNT_ROUTES + " 500");
    agent->sendOrder("times " + COUNT_ROUTES + " 1");
    std::jthread viewer([&] { EXPECT_EQ(viewDevice(FIRST_DISK)["freeNames"], formatPath(26)); });
    while (agent->receivedRequests().size() < 2)
        std::this_thread::yield();
    callNative("JniMpGetRouteCntrl", {PORT, "shared disk", createObject("RendlowTemplate")});
    callNative("JniGetMpHostEnabled", {LOCAL_HOST, wwpnOf(port(0xE200))});
}
