// run: simhost --net jni-multipath-changes=10.163.0.1
// Tests the natives that change routes, paths and their settings.
#include "RmBindings.h"
#include "jni/multipath/tests/MultipathTest.h"
#include "simulation/testing/AgentSweep.h"

namespace {

// Numbers of the settings that JniMpSetRouteCntrl() can change, and the bits of these options in the control record
enum Setting {
    CONTROL_TYPE = 1,
    OPTION_1 = 16,
    OPTION_2 = 64,
    OPTION_3 = 128,
    OPTION_4 = 256,
    OPTION_5 = 512,
    OPTION_6 = 1024,
    UNKNOWN_SETTING = 32
};
enum OptionBit { BIT_1 = 0x01, BIT_2 = 0x02, BIT_3 = 0x04, BIT_4 = 0x08, BIT_5 = 0x10, BIT_6 = 0x20 };

// Items of the status of a path. A counter can only be set to 0.
enum StatusItem { STATE = 1, COUNTER_1 = 2, COUNTER_2 = 4, COUNTER_3 = 8, COUNTER_4 = 16, UNKNOWN_ITEM = 3 };
constexpr uint32_t ENABLED = 1, DISABLED = 5;

// What a native returns if a target has no binding to its WWPN, or if the driver does not support such bindings
constexpr int NOT_BOUND = 140, NOT_BOUND_BY_WWPN = 144, NO_BINDING_BY_WWPN = 145;

class Changes : public MultipathTest {
protected:
    Changes() : MultipathTest("jni-multipath-changes=10.163.0.2") {}

    // Returns a letter for each of the twelve paths to the shared disk: 'f' for a free path, 'x' for an exported path,
    // 'P' for the primary path of a route, and 'r' for each other path of a route.
    std::string readPlaces() const
    {
        constexpr size_t PATHS_OF_SHARED_DISK = 12;
        std::string places(allPaths.size(), '?');
        for (const mplPathEntry& path : readFreePaths())
            places[path.pathWord] = 'f';
        for (const mplPathEntry& path : readExportedPaths())
            places[path.pathWord] = 'x';
        for (const mplIdentifier& route : readRouteNames())
            for (const mplPathEntry& path : readPaths(RM_mplGetPathList, route))
                places[path.pathWord] = path.pathFlags & MPL_PATH_PRIMARY ? 'P' : 'r';
        return places.substr(0, PATHS_OF_SHARED_DISK);
    }
    std::vector<mplIdentifier> readRouteNames() const
    {
        const auto list = makeEntryList(&mplRouteList::routeCount, 4);
        EXPECT_EQ(RM_mplGetRouteList(host, PORT, list.get()), RM_STATUS_OK);
        std::vector<mplIdentifier> names;
        for (const mplRouteEntry& route : std::span(list->entries, list->routeCount))
            names.push_back(route.routeId);
        return names;
    }
    mplRouteControl readControlOfLastRoute() const
    {
        mplRouteControl control{.set = {}};
        EXPECT_EQ(RM_mplGetRouteControl(host, PORT, &readRouteNames().back(), &control, sizeof control), RM_STATUS_OK);
        return control;
    }
    mplPathStatus readPathStatus(int number) const
    {
        const mplPathEntry& path = allPaths[number];
        mplPathStatus status{};
        EXPECT_EQ(RM_mplGetPathStatus(host, PORT, &path.pathId, &path.validationId, &status), RM_STATUS_OK);
        return status;
    }
    // Returns the identifier at the start of the last request, in the byte order of this host.
    std::string getIdentifierOfLastRequest() const
    {
        constexpr size_t HEADER_SIZE = 108;
        std::string id = agent->receivedRequests().back().substr(HEADER_SIZE, sizeof(mplIdentifier));
        for (auto word = id.begin(); word != id.end(); word += 4)
            std::reverse(word, word + 4);
        return id;
    }

    // Creates the route "payroll" to the shared disk, and selects this disk. Another route precedes it in the list.
    void createPayrollRoute() const
    {
        createRoute("mail", {12}, 12);
        createRoute("payroll", {0, 1, 2}, 0);
        exportPaths({3, 4});
        EXPECT_EQ(selectDevice(0, 1), RM_STATUS_OK);
    }

    // ---- Natives

    static Java setControl(int setting, int value, int slot = 0)
    {
        return callNative("JniMpSetRouteCntrl", {PORT, LOCAL_HOST, "payroll", setting, value, slot});
    }
    static Java readControlInJava()
    {
        const Java view = createObject("RendlowTemplate");
        EXPECT_EQ(callNative("JniMpGetRouteCntrl", {PORT, "shared disk", view}), RM_STATUS_OK);
        return view.lastArguments("SetTargetMpRouteCntrl");
    }
    Java createRouteInJava(int firstPath, int slotsToCheck = 1) const
    {
        return callNative("JniMpCreateRoute", {PORT, slotsToCheck, formatPath(firstPath)});
    }
    static Java deleteRoute(const std::string& name)
    {
        return callNative("JniMpDeleteRoute", {PORT, LOCAL_HOST, name});
    }
    Java addPath(int number) const { return callNative("JniMpAddPathToRoute", {PORT, formatPath(number)}); }
    Java removePath(int number) const
    {
        return callNative("JniMpRemovePathFromRoute", {PORT, LOCAL_HOST, formatPath(number)});
    }
    Java exportPath(int number) const { return callNative("JniExportMpPath", {PORT, LOCAL_HOST, formatPath(number)}); }
    Java importPath(int number) const { return callNative("JniImportMpPath", {PORT, LOCAL_HOST, formatPath(number)}); }
    Java makePrimary(const std::string& route, int number) const
    {
        return callNative("JniMpMakePathPrimaryPath", {PORT, LOCAL_HOST, route, formatPath(number)});
    }
    Java setPathStatus(const std::string& device, int number, int item, bool value) const
    {
        return callNative("JniMpSetPathStatus", {PORT, LOCAL_HOST, device, formatPath(number), item, value});
    }
    Java readPathStatusInJava(int number, const Java& view) const
    {
        return callNative("JniMpGetPathStatus", {PORT, LOCAL_HOST, formatPath(number), view});
    }
    Java readPathInfo(int number, const Java& view) const
    {
        return callNative("JniMpGetPathInfo", {PORT, LOCAL_HOST, formatPath(number), view});
    }
};

}  // namespace

TEST_F(Changes, RouteCanBeCreatedChangedAndDeleted)
{
    prepareHost();
    createRoute("mail", {12}, 12);
    for (int number = 0; number < 12; ++number)
        EXPECT_EQ(exportPath(number), RM_STATUS_OK);
    ASSERT_EQ(selectDevice(0, 1), RM_STATUS_OK);

    // The first path has to lead to the selected device. Path 13 leads to another one.
    EXPECT_EQ(createRouteInJava(13), RM_STATUS_ERROR);
    EXPECT_EQ(readPlaces(), "xxxxxxxxxxxx");

    // A new route has the name of its first path, and at most eight paths.
    constexpr int FIRST_PATH = 9, OPTIONS = BIT_1 | BIT_2, RECORD_SIZE = 160, ROUTE_PATHS = 8;
    const std::string route = formatPath(FIRST_PATH);
    ASSERT_EQ(createRouteInJava(FIRST_PATH), RM_STATUS_OK);
    EXPECT_EQ(readPlaces(), "frrrrrrrfPff");
    EXPECT_EQ(bytesOf(readControlOfLastRoute()).substr(0, RECORD_SIZE),
              bytesOf(int(MPL_CONTROL_ONE_PATH), OPTIONS, RECORD_SIZE, ROUTE_PATHS, allPaths[FIRST_PATH].pathId,
                      allPaths[FIRST_PATH].validationId));
    agent->sendOrder("normal");
    EXPECT_EQ(addPath(8), RM_STATUS_ERROR) << "the route is full";
    EXPECT_THAT(agent->query("opcodes"), testing::Not(testing::HasSubstr(COUNT_EXPORTED_PATHS_OF_DEVICE)));

    // Only a path of the route can become its primary path.
    EXPECT_EQ(makePrimary(route, 8), RM_STATUS_ERROR);
    EXPECT_EQ(makePrimary(route, 2), RM_STATUS_OK);
    EXPECT_EQ(readPlaces(), "frPrrrrrfrff");

    // An exported path can be added to the route, and a free path too. The requests begin with different identifiers.
    EXPECT_EQ(removePath(4), RM_STATUS_OK);
    EXPECT_EQ(readPlaces(), "frPrxrrrfrff");
    EXPECT_EQ(addPath(4), RM_STATUS_OK);
    EXPECT_EQ(getIdentifierOfLastRequest(), bytesOf(createIdentifier("shared disk")));
    EXPECT_EQ(readPlaces(), "frPrrrrrfrff");
    EXPECT_EQ(removePath(5), RM_STATUS_OK);
    EXPECT_EQ(addPath(11), RM_STATUS_OK);
    EXPECT_EQ(getIdentifierOfLastRequest(), bytesOf(allPaths[FIRST_PATH].pathId));
    EXPECT_EQ(readPlaces(), "frPrrxrrfrfr");

    // The paths of a deleted route are exported.
    EXPECT_EQ(deleteRoute(route + "0"), RM_STATUS_ERROR) << "no route has this name";
    EXPECT_EQ(deleteRoute(route), RM_STATUS_OK);
    EXPECT_EQ(readPlaces(), "fxxxxxxxfxfx");
    EXPECT_EQ(readRouteNames().size(), 1u);
    EXPECT_EQ(importPath(11), RM_STATUS_OK);
    EXPECT_EQ(readPlaces(), "fxxxxxxxfxff");
}

// The text of path 1 ends with ":lun:1", and that of path 0 with ":lun:12". So the first text is the beginning of the
// second one.
TEST_F(Changes, PathToLun1IsNotConfusedWithPathToLun12)
{
    prepareHost();
    EXPECT_EQ(exportPath(1), RM_STATUS_OK);
    EXPECT_EQ(exportPath(1), RM_STATUS_ERROR) << "the path is already exported";
    EXPECT_EQ(readPlaces(), "fxffffffffff");
    exportPaths({0});
    ASSERT_EQ(selectDevice(0, 1), RM_STATUS_OK);
    EXPECT_EQ(createRouteInJava(1, 0), RM_STATUS_OK);
    EXPECT_EQ(readPlaces(), "rPffffffffff");

    // Path 1 is added to a route.
    agent->sendOrder("routes 0");
    createRoute("payroll", {2}, 2);
    EXPECT_EQ(addPath(1), RM_STATUS_OK);
    EXPECT_EQ(readPlaces(), "frPfffffffff");
    EXPECT_EQ(addPath(1), RM_STATUS_ERROR) << "the route already has this path";
    EXPECT_EQ(removePath(1), RM_STATUS_OK);
    refuseRequests(IMPORT_PATHS);
    EXPECT_EQ(addPath(1), RM_STATUS_ERROR) << "the exported path cannot be imported";
    EXPECT_EQ(readPlaces(), "fxPfffffffff");

    // The beginning of a text is enough, if it is no complete text. This one finds path 0, which is the first free
    // path.
    const std::string beginning = formatPath(1).substr(0, formatPath(1).rfind(':'));
    EXPECT_EQ(callNative("JniMpAddPathToRoute", {PORT, beginning}), RM_STATUS_OK);
    EXPECT_EQ(readPlaces(), "rxPfffffffff");
}

TEST_F(Changes, InvalidPathsDoNotChange)
{
    prepareHost();
    createRoute("payroll", {0}, 0);
    exportPaths({1, 2});
    ASSERT_EQ(selectDevice(0, 2), RM_STATUS_OK);
    agent->sendOrder("invalid-path 0");
    agent->sendOrder("invalid-path 1");
    EXPECT_EQ(deleteRoute("payroll"), RM_STATUS_ERROR);
    EXPECT_EQ(removePath(0), RM_STATUS_ERROR);
    EXPECT_EQ(importPath(1), RM_STATUS_ERROR);
    EXPECT_EQ(createRouteInJava(1), RM_STATUS_ERROR);
    EXPECT_EQ(readPlaces(), "Pxxfffffffff");
}

// An option is switched on by an odd value, and switched off by an even value. The options 3, 4 and 5 have an
// additional rule: if one of them is set to 1, the other two are switched off. Other odd values do not have this
// effect.
TEST_F(Changes, OptionsOfRouteCanBeChangedAndRead)
{
    prepareHost();
    createPayrollRoute();
    const struct {
        int setting, value, expectedBits;
    } steps[] = {
        {OPTION_1, 1, BIT_1},
        {OPTION_2, 3, BIT_1 | BIT_2},
        {OPTION_6, 1, BIT_1 | BIT_2 | BIT_6},
        {OPTION_3, 3, BIT_1 | BIT_2 | BIT_3 | BIT_6},
        {OPTION_5, 3, BIT_1 | BIT_2 | BIT_3 | BIT_5 | BIT_6},
        {OPTION_4, 3, BIT_1 | BIT_2 | BIT_3 | BIT_4 | BIT_5 | BIT_6},
        {OPTION_4, 0, BIT_1 | BIT_2 | BIT_3 | BIT_5 | BIT_6},
        {OPTION_4, 1, BIT_1 | BIT_2 | BIT_4 | BIT_6},
        {OPTION_3, 1, BIT_1 | BIT_2 | BIT_3 | BIT_6},
        {OPTION_5, 1, BIT_1 | BIT_2 | BIT_5 | BIT_6},
        {UNKNOWN_SETTING, 0, BIT_1 | BIT_2 | BIT_5 | BIT_6},
        {OPTION_1, 2, BIT_2 | BIT_5 | BIT_6},
        {OPTION_6, 0, BIT_2 | BIT_5},
        {OPTION_2, 0, BIT_5},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(testing::Message() << "setting " << step.setting << " = " << step.value);
        EXPECT_EQ(setControl(step.setting, step.value), RM_STATUS_OK);
        EXPECT_EQ(readControlOfLastRoute().optionBits, step.expectedBits);
        const auto isOn = [&](OptionBit bit) { return int((step.expectedBits & bit) != 0); };
        EXPECT_EQ(readControlInJava(), (JavaList{"payroll", MPL_CONTROL_ONE_PATH, isOn(BIT_1), isOn(BIT_2), isOn(BIT_3),
                                                 isOn(BIT_4), isOn(BIT_5), 0, 0, 0, isOn(BIT_6)}));
    }

    constexpr int NO_ROUTE = 5;
    EXPECT_EQ(callNative("JniMpGetRouteCntrl", {PORT, "payroll", createObject("RendlowTemplate")}), NO_ROUTE)
        << "the native expects the name of a device, and not of a route";
}

TEST_F(Changes, NewControlTypeReplacesWholeRecord)
{
    // The old record contains some bytes that a set of paths must not contain.
    prepareHost();
    createPayrollRoute();
    ASSERT_EQ(removePath(0), RM_STATUS_OK);
    mplRouteControl oldControl = readControlOfLastRoute();
    oldControl.set.reserved = oldControl.set.slots[0].reserved = 0xEE;
    ASSERT_EQ(RM_mplSetRouteControl(host, PORT, &readRouteNames().back(), &oldControl), RM_STATUS_OK);

    // A new set contains all paths of the route. The slot argument is not used then.
    constexpr int ANY_SLOT = 99;
    EXPECT_EQ(setControl(CONTROL_TYPE, MPL_CONTROL_PATH_SET, ANY_SLOT), RM_STATUS_OK);
    mplPathSet expectedSet{.pathCount = 2};
    for (const int slot : {0, 1})
        expectedSet.slots[slot] = {1, 0, allPaths[slot + 1].pathId, allPaths[0].validationId};
    EXPECT_EQ(bytesOf(readControlOfLastRoute().set), bytesOf(expectedSet));
    EXPECT_EQ(readControlInJava(), (JavaList{"payroll", MPL_CONTROL_PATH_SET, 0, 0, 0, 0, 0, 1, 1, 0, 0}));

    // A route with a set has no primary path.
    constexpr int HAS_NO_PRIMARY_PATH = 6;
    EXPECT_EQ(makePrimary("payroll", 2), HAS_NO_PRIMARY_PATH);

    // If the route already has a set, the native marks one of its eight slots as used.
    EXPECT_EQ(setControl(CONTROL_TYPE, MPL_CONTROL_PATH_SET, 8), RM_STATUS_ERROR);
    EXPECT_EQ(setControl(CONTROL_TYPE, MPL_CONTROL_PATH_SET, -1), RM_STATUS_ERROR);
    EXPECT_EQ(setControl(CONTROL_TYPE, MPL_CONTROL_PATH_SET, 7), RM_STATUS_OK);
    expectedSet.slots[7].slotInUse = 1;
    EXPECT_EQ(bytesOf(readControlOfLastRoute().set), bytesOf(expectedSet));

    // The control type can also be changed to types that are not a set of paths.
    constexpr uint32_t OTHER_TYPE = 3;
    EXPECT_EQ(setControl(CONTROL_TYPE, OTHER_TYPE), RM_STATUS_OK);
    EXPECT_EQ(readControlOfLastRoute().controlType, OTHER_TYPE);
    EXPECT_EQ(setControl(CONTROL_TYPE, MPL_CONTROL_ONE_PATH), RM_STATUS_OK);
    EXPECT_EQ(readPlaces(), "xPrxxfffffff");
}

TEST_F(Changes, StatusAndInformationOfPathCanBeRead)
{
    prepareHost();
    createPayrollRoute();

    // At first, the path is enabled, and its counters are 201 to 204. The other values never change.
    const struct {
        StatusItem item;
        bool value;
        Numbers expected;  // the state and the four counters
    } steps[] = {
        {STATE, false, {DISABLED, 201, 202, 203, 204}},
        {COUNTER_2, true, {DISABLED, 201, 0, 203, 204}},
        {UNKNOWN_ITEM, true, {DISABLED, 201, 0, 203, 204}},
        {COUNTER_4, false, {DISABLED, 201, 0, 203, 0}},
        {COUNTER_1, true, {DISABLED, 0, 0, 203, 0}},
        {COUNTER_3, true, {DISABLED, 0, 0, 0, 0}},
        {STATE, true, {ENABLED, 0, 0, 0, 0}},
    };
    const Java view = createObject("RendlowTemplate");
    for (const auto& step : steps) {
        SCOPED_TRACE(testing::Message() << "item " << step.item);
        EXPECT_EQ(setPathStatus(formatPath(1), 1, step.item, step.value), RM_STATUS_OK);
        const mplPathStatus status = readPathStatus(1);
        EXPECT_EQ(
            (Numbers{status.state, status.counters[0], status.counters[1], status.counters[2], status.counters[3]}),
            step.expected);

        JavaList expectedInJava(step.expected.begin(), step.expected.end());
        for (const int value : {205, 206, 207, 208, 209})
            expectedInJava.push_back(value);
        EXPECT_EQ(readPathStatusInJava(1, view), RM_STATUS_OK);
        EXPECT_EQ(view.lastArguments("SetTargetMpPathStatus"), expectedInJava);
    }
    EXPECT_EQ(readPathStatus(0).counters[0], 101u) << "the counters of another path must not change";

    // Path 12 leads to another device. Its status can be read after this device was selected.
    EXPECT_EQ(readPathStatusInJava(12, view), RM_STATUS_ERROR);
    EXPECT_EQ(readPathInfo(12, view), RM_STATUS_ERROR);
    EXPECT_EQ(setPathStatus("50000000000000BB00", 12, STATE, false), RM_STATUS_OK);
    EXPECT_EQ(readPathStatus(12).state, DISABLED);
    EXPECT_EQ(readPathInfo(12, view), RM_STATUS_OK);
    EXPECT_EQ(view.lastArguments("SetTargetMpPathInfo"),
              (JavaList{"path 12", "2:0:1:0", "/dev/disk/by-id/scsi-50000000000000bb00", 1012, 2012, 3012, 4012}));

    // A text without a NUL ends at the end of its field.
    setReply(READ_PATH_INFO, std::string(sizeof(mplPathInfo), 'a'));
    EXPECT_EQ(readPathInfo(12, view), RM_STATUS_OK);
    EXPECT_EQ(view["text1"], std::string(16, 'a'));
    EXPECT_EQ(view["text3"], std::string(80, 'a'));
}

// SCSI addresses contain the number of a target. So this number must not change: the target has to be bound to its
// WWPN.
TEST_F(Changes, PathWithScsiAddressNeedsBindingToWwpn)
{
    constexpr int SLOTS_TO_CHECK = 3;
    const std::string READ_BINDING_SUPPORT = "176";
    prepareHost(SCSI_ADDRESSES);
    exportPaths({0, 1, 12});
    ASSERT_EQ(selectDevice(0, 1), RM_STATUS_OK);

    // Two natives check the binding, and must return the same status.
    const auto tryToUsePath = [&](const std::string& path) {
        const Java status = callNative("JniMpAddPathToRoute", {PORT, path});
        EXPECT_EQ(callNative("JniMpCreateRoute", {PORT, SLOTS_TO_CHECK, path}), status) << path;
        return status;
    };
    EXPECT_EQ(tryToUsePath(formatPath(1)), NOT_BOUND);
    for (const char* invalidPath : {"t5", "frf0t0d1", "frfc129t0d1", "frfc9t0d1", "frfc0t1025d1", "frfc0t4294967296d1"})
        EXPECT_EQ(tryToUsePath(invalidPath), RM_STATUS_ERROR) << invalidPath;

    // There are 20 bindings, which is more than the first buffer holds. Only the last one binds target 0 to its WWPN.
    const auto bindings = makeEntryList(&RM_BindingList::NumberOfEntries, 20);
    for (uint8_t i = 0; i < 18; ++i)
        bindings->entries[i] = {.Type = NODE_BY_WWPN, .targetID = 30u + i, .wwpn = {{0x50, 1, i}}};
    bindings->entries[18] = {.Type = NODE_BY_WWNN, .targetID = 1, .wwnn = {{0x50, 0, 0, 0, 0, 0, 0, 0xBB}}};
    bindings->entries[19] = {.Type = NODE_BY_WWPN, .targetID = 0, .wwpn = TARGETS[0]};
    ASSERT_EQ(RM_SetPersistentBinding(host, PORT, BIND_NOW, bindings.get()), RM_STATUS_OK);
    EXPECT_EQ(tryToUsePath(formatPath(12)), NOT_BOUND_BY_WWPN) << "target 1 is bound to its WWNN";
    EXPECT_EQ(tryToUsePath(formatPath(15)), NOT_BOUND) << "this path uses the other port, which has no bindings";
    setReply(READ_BINDING_SUPPORT, bytesOf(int{BIND_TO_WWNN}));
    EXPECT_EQ(tryToUsePath(formatPath(1)), NO_BINDING_BY_WWPN);
    agent->sendOrder("normal");
    EXPECT_EQ(readPlaces(), "xxffffffffff");

    // With this binding, the paths can be used.
    EXPECT_EQ(createRouteInJava(1, SLOTS_TO_CHECK), RM_STATUS_OK);
    EXPECT_EQ(addPath(2), RM_STATUS_OK);
    EXPECT_EQ(readPlaces(), "rPrfffffffff");

    // The front end can switch this check off.
    constexpr int CHECK_NO_SLOTS = 0;
    ASSERT_EQ(selectDevice(1, 0), RM_STATUS_OK);
    EXPECT_EQ(createRouteInJava(12, CHECK_NO_SLOTS), RM_STATUS_OK);
}

TEST_F(Changes, HeartbeatIntervalsCanBeChangedAndRead)
{
    prepareHost();
    EXPECT_EQ(callNative("JniMpSetHeartbeatIntervals", {PORT, 255, 7}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniMpSetHeartbeatIntervals", {PORT, 256, 8}), RM_STATUS_ERROR);
    mplCfgParamEntry parameters[9];
    uint32_t count = 9;
    ASSERT_EQ(RM_mplGetCfgParam(host, PORT, parameters, &count), RM_STATUS_OK);
    EXPECT_EQ(parameters[1].value, 255u);
    EXPECT_EQ(parameters[3].value, 7u);

    // The native fails if one of the two parameters is missing, and then does not change the Java object.
    const Java view = createObject("RendlowTemplate");
    EXPECT_EQ(callNative("JniMpGetHeartbeatIntervals", {PORT, view}), RM_STATUS_OK);
    setReply(READ_PARAMETERS, bytesOf(0, 1, mplCfgParamEntry{"hbeat-interval", 5}));
    EXPECT_EQ(callNative("JniMpGetHeartbeatIntervals", {PORT, view}), RM_STATUS_ERROR);
    EXPECT_EQ(view.recordedCalls("SetMpHeartbeatIntervals"), JavaList(1, JavaList{255, 7}));
}

// In each repetition, the agent refuses another request of the native with the status REFUSED. These natives call no
// Java methods that could fail.
TEST_F(Changes, NoPathIsLostIfRequestFails)
{
    constexpr int REFUSED = 77, ERROR = RM_STATUS_ERROR, NO_BINDINGS = RM_STATUS_ERROR_BUFFER_ALLOC;
    enum Request {
        READ_BINDINGS = 0x171,
        READ_BINDING_SUPPORT = 0x176,
        READ_FREE_PATHS_OF_DEVICE = 0x194,
        COUNT_FREE_PATHS_OF_DEVICE = 0x195,
        ADD_PATH = 0x199,
        REMOVE_PATH = 0x19A,
        CREATE = 0x19B,
        DELETE = 0x19C,
        READ_CONTROL = 0x19D,
        SET_CONTROL = 0x19E,
        READ_STATUS = 0x19F,
        SET_STATUS = 0x1A0,
        READ_EXPORTED = 0x1A2,
        EXPORT = 0x1A3,
        IMPORT = 0x1A4,
        READ_WWPN_OF_ADAPTER = 0x1A8,
        SET_PARAMETERS = 0x1AB,
        COUNT_EXPORTED_OF_DEVICE = 0x1AC,
    };
    static constexpr char WITH_ROUTE[] = "Prrxxfffffff", WITHOUT_ROUTE[] = "fffxxfffffff";
    struct Failure {
        int status;
        const char* places = nullptr;  // null if the paths do not change
    };
    const struct {
        std::function<Java()> change;
        const char* placesBefore;
        const char* placesAfterSuccess;
        // What is expected if the request that is the key fails. For a request that is not listed, the native must
        // return ERROR, and the paths must not change.
        std::map<int, Failure> failures;
    } rows[] = {
        {.change = [&] { return createRouteInJava(4); },
         .placesBefore = WITHOUT_ROUTE,
         .placesAfterSuccess = "fffrPfffffff",
         .failures = {{READ_WWPN_OF_ADAPTER, {ERROR}},
                      {READ_BINDING_SUPPORT, {NO_BINDING_BY_WWPN}},
                      {READ_BINDINGS, {NO_BINDINGS}},
                      {COUNT_EXPORTED_OF_DEVICE, {REFUSED}},
                      {CREATE, {REFUSED}}}},
        // Path 4 is exported, and path 5 is free.
        {.change = [&] { return addPath(4); },
         .placesBefore = WITH_ROUTE,
         .placesAfterSuccess = "Prrxrfffffff",
         .failures = {{READ_BINDING_SUPPORT, {NO_BINDING_BY_WWPN}},
                      {READ_BINDINGS, {NO_BINDINGS}},
                      {COUNT_EXPORTED_OF_DEVICE, {REFUSED}},
                      {ADD_PATH, {REFUSED}}}},
        {.change = [&] { return addPath(5); },
         .placesBefore = WITH_ROUTE,
         .placesAfterSuccess = "Prrxxrffffff",
         .failures = {{READ_BINDING_SUPPORT, {NO_BINDING_BY_WWPN}},
                      {READ_BINDINGS, {NO_BINDINGS}},
                      {COUNT_EXPORTED_OF_DEVICE, {REFUSED}},
                      {COUNT_FREE_PATHS_OF_DEVICE, {REFUSED}},
                      {READ_FREE_PATHS_OF_DEVICE, {REFUSED}},
                      {ADD_PATH, {REFUSED}}}},
        // After a failed export, the native tries again to export the paths.
        {.change = [&] { return removePath(1); },
         .placesBefore = WITH_ROUTE,
         .placesAfterSuccess = "Pxrxxfffffff",
         .failures = {{REMOVE_PATH, {REFUSED}}, {EXPORT, {REFUSED, "Pxrxxfffffff"}}}},
        {.change = [&] { return deleteRoute("payroll"); },
         .placesBefore = WITH_ROUTE,
         .placesAfterSuccess = "xxxxxfffffff",
         .failures = {{DELETE, {REFUSED}}, {EXPORT, {REFUSED, "xxxxxfffffff"}}}},
        {.change = [&] { return makePrimary("payroll", 2); },
         .placesBefore = WITH_ROUTE,
         .placesAfterSuccess = "rrPxxfffffff",
         .failures = {{READ_CONTROL, {REFUSED}}, {SET_CONTROL, {REFUSED}}}},
        {.change = [&] { return setControl(CONTROL_TYPE, MPL_CONTROL_PATH_SET); },
         .placesBefore = WITH_ROUTE,
         .placesAfterSuccess = "rrrxxfffffff",
         .failures = {{SET_CONTROL, {REFUSED}}}},
        {.change = [&] { return setPathStatus("shared disk", 1, STATE, false); },
         .placesBefore = WITH_ROUTE,
         .placesAfterSuccess = WITH_ROUTE,
         .failures = {{READ_STATUS, {REFUSED}}, {SET_STATUS, {REFUSED}}}},
        {.change = [&] { return exportPath(5); },
         .placesBefore = WITH_ROUTE,
         .placesAfterSuccess = "Prrxxxffffff",
         .failures = {{EXPORT, {REFUSED}}}},
        {.change = [&] { return importPath(3); },
         .placesBefore = WITH_ROUTE,
         .placesAfterSuccess = "Prrfxfffffff",
         .failures = {{READ_EXPORTED, {REFUSED}}, {IMPORT, {REFUSED}}}},
        {.change =
             [&] {
                 return callNative("JniMpSetHeartbeatIntervals", {PORT, 1, 2});
             },
         .placesBefore = WITH_ROUTE,
         .placesAfterSuccess = WITH_ROUTE,
         .failures = {{SET_PARAMETERS, {REFUSED}}}},
    };

    prepareHost(SCSI_ADDRESSES);
    const auto binding = makeEntryList(&RM_BindingList::NumberOfEntries, 1);
    binding->entries[0] = {.Type = NODE_BY_WWPN, .wwpn = TARGETS[0]};
    ASSERT_EQ(RM_SetPersistentBinding(host, PORT, BIND_NOW, binding.get()), RM_STATUS_OK);
    exportPaths({3});
    ASSERT_EQ(selectDevice(0, 3), RM_STATUS_OK);

    sim::AgentCalls requests(*agent, "refuse", "ff 0 4d");  // 4d is REFUSED
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows);
        const auto prepare = [&] {
            agent->sendOrder("routes 0");
            if (row.placesBefore == std::string(WITH_ROUTE))
                createRoute("payroll", {0, 1, 2}, 0);
            exportPaths({3, 4});
        };
        const auto check = [&](const sim::Outcome& outcome) {
            const auto found = row.failures.find(outcome.failedCall.command);
            const Failure expected = found == row.failures.end() ? Failure{ERROR} : found->second;
            EXPECT_EQ(int(outcome.status), expected.status);
            EXPECT_EQ(readPlaces(), expected.places ? expected.places : row.placesBefore);
            EXPECT_EQ(readPathStatus(1).state, ENABLED);
        };
        sim::testWithEachCallFailing({.prepare = prepare,
                                      .operation = [&] { return uint32_t(row.change().number()); },
                                      .check = check,
                                      .sources = {&requests}});

        // Without a failure, the change succeeds.
        prepare();
        EXPECT_EQ(row.change(), RM_STATUS_OK);
        EXPECT_EQ(readPlaces(), row.placesAfterSuccess);
    }
}
