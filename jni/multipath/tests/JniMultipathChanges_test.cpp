// CTest runs this file on a simulated host: --net jni-multipath-changes=10.163.0.1
// docs/testing.md explains this option.
//
// Tests the natives that change routes, paths and their settings.
#include "RmBindings.h"
#include "jni/multipath/tests/MultipathTest.h"
#include "simulation/testing/AgentSweep.h"

namespace {

// Numbers of the settings that JniMpSetRouteCntrl() can change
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
// In the control record of a route, these bits show which options are on.
enum OptionBit { ON_1 = 0x01, ON_2 = 0x02, ON_3 = 0x04, ON_4 = 0x08, ON_5 = 0x10, ON_6 = 0x20 };

// Items of the status of a path that JniMpSetPathStatus() can change. A counter can only be set to 0.
enum StatusItem { STATE = 1, COUNTER_1 = 2, COUNTER_2 = 4, COUNTER_3 = 8, COUNTER_4 = 16, UNKNOWN_ITEM = 3 };
constexpr uint32_t ENABLED = 1, DISABLED = 5;  // states of a path

// A target must be bound to its WWPN. Otherwise natives return one of these codes.
enum BindingStatus {
    NOT_BOUND = 140,          // the target has no binding
    HAS_OTHER_BINDING = 144,  // the target has a binding, for example to its WWNN
    WWPN_BINDINGS_NOT_SUPPORTED = 145,
};

// Opcodes of requests that only this file uses
constexpr char FREE_PATHS_OF_DEVICE[] = "194", FREE_PATH_COUNT_OF_DEVICE[] = "195", SET_ROUTE_CONTROL[] = "19e",
               PATH_STATUS[] = "19f", SET_PATH_STATUS[] = "1a0", SET_MULTIPATH_PARAMETERS[] = "1ab";

class Changes : public MultipathTest {
protected:
    Changes() : MultipathTest("jni-multipath-changes=10.163.0.2") {}

    // Describes the twelve paths to the shared disk, for example "primary 0, route 1 2, exported 3". Path 0 is then the
    // primary path of a route. Free paths are left out.
    std::string describePaths() const
    {
        std::vector<std::string> places(allPaths.size(), "lost");
        for (const mplPathEntry& path : readFreePaths())
            places[path.pathWord] = "free";
        for (const mplPathEntry& path : readExportedPaths())
            places[path.pathWord] = "exported";
        for (const mplIdentifier& route : readRouteNames())
            for (const mplPathEntry& path : readPathsOfRoute(route))
                places[path.pathWord] = path.pathFlags & MPL_PATH_PRIMARY ? "primary" : "route";

        std::string text;
        for (const std::string place : {"primary", "route", "exported", "lost"}) {
            std::string numbers;
            for (size_t number = 0; number < PATHS_OF_SHARED_DISK; ++number)
                if (places[number] == place)
                    numbers += " " + std::to_string(number);
            if (!numbers.empty())
                text += (text.empty() ? "" : ", ") + place + numbers;
        }
        return text.empty() ? "all free" : text;
    }
    std::vector<mplIdentifier> readRouteNames() const
    {
        constexpr uint32_t MAX_ROUTES = 4;
        const auto list = makeEntryList(&mplRouteList::routeCount, MAX_ROUTES);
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
    static constexpr uint32_t CONTROL_SIZE = 160;  // of a record with a primary path
    // Returns the control record that a new route with eight paths must have. The options 1 and 2 are on. The reserved
    // fields contain the size of the record, and the number of paths.
    std::string createExpectedControl(int primaryPath) const
    {
        constexpr uint32_t PATHS_OF_ROUTE = 8;
        const mplPathEntry& primary = allPaths[primaryPath];
        const mplRouteControl control{.controlType = MPL_CONTROL_ONE_PATH,
                                      .optionBits = ON_1 | ON_2,
                                      .reserved = {CONTROL_SIZE, PATHS_OF_ROUTE},
                                      .primary = {primary.pathId, primary.validationId}};
        return bytesOf(control).substr(0, CONTROL_SIZE);
    }
    mplPathStatus readPathStatus(int number) const
    {
        const mplPathEntry& path = allPaths[number];
        mplPathStatus status{};
        EXPECT_EQ(RM_mplGetPathStatus(host, PORT, &path.pathId, &path.validationId, &status), RM_STATUS_OK);
        return status;
    }
    // Returns the identifier of the route or device at the start of the list of paths that a native has just sent. The
    // identifier has the byte order of this host.
    std::string getOwnerInLastRequest() const
    {
        std::string id = agent->receivedRequests().back().substr(HEADER_SIZE, sizeof(mplIdentifier));
        for (auto word = id.begin(); word != id.end(); word += 4)
            std::reverse(word, word + 4);
        return id;
    }

    // Creates the route "payroll" to the shared disk, and selects this disk. In the list of routes, "payroll" stands
    // behind another route.
    void createPayrollRoute() const
    {
        createRoute({.name = "mail", .paths = {12}, .primaryPath = 12});
        createRoute({.name = "payroll", .paths = {0, 1, 2}, .primaryPath = 0});
        exportPaths({3, 4});
        EXPECT_EQ(selectDiskOfPath(1), RM_STATUS_OK);
    }

    // ---- Natives. They work on the selected host, and do not use their host argument.

    // Changes a setting of the route "payroll".
    static Java setControl(int setting, int value, int slot = 0)
    {
        return callNative("JniMpSetRouteCntrl", {PORT, LOCAL_HOST, "payroll", setting, value, slot});
    }
    // Returns the values of the control record that Java receives: the name of the route, the control type, options 1
    // to 5, whether the first three slots contain a path, and option 6.
    static Java readControlWithNative()
    {
        const Java view = createObject("RendlowTemplate");
        EXPECT_EQ(callNative("JniMpGetRouteCntrl", {PORT, "shared disk", view}), RM_STATUS_OK);
        return view.lastArguments("SetTargetMpRouteCntrl");
    }
    // Creates a route to the selected disk, from the paths that are exported to the operating system.
    Java createRouteWithNative(int firstPath, int bindingsToCheck = 1) const
    {
        return callNative("JniMpCreateRoute", {PORT, bindingsToCheck, formatPath(firstPath)});
    }
    static Java deleteRoute(const std::string& name)
    {
        return callNative("JniMpDeleteRoute", {PORT, LOCAL_HOST, name});
    }
    // Adds a path to the route of the selected disk.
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
    // Selects the disk `device`, and changes the status of the path `number` to this disk. If `device` is the text of a
    // path, the selected disk does not change.
    Java setPathStatus(const std::string& device, int number, int item, bool value) const
    {
        return callNative("JniMpSetPathStatus", {PORT, LOCAL_HOST, device, formatPath(number), item, value});
    }
    Java readPathStatusWithNative(int number, const Java& view) const
    {
        return callNative("JniMpGetPathStatus", {PORT, LOCAL_HOST, formatPath(number), view});
    }
    Java readPathInfo(int number, const Java& view) const
    {
        return callNative("JniMpGetPathInfo", {PORT, LOCAL_HOST, formatPath(number), view});
    }

    // ---- Failures of requests

    // Lets the driver identify paths by SCSI addresses. Such a path can only be used if its target is bound to its
    // WWPN. So binds target 0, to which all paths of the shared disk lead. Then selects this disk.
    void prepareHostWithBinding()
    {
        prepareHost(SCSI_ADDRESSES);
        const auto binding = makeEntryList(&RM_BindingList::NumberOfEntries, 1);
        binding->entries[0] = {.Type = NODE_BY_WWPN, .wwpn = TARGETS[0]};
        ASSERT_EQ(RM_SetPersistentBinding(host, PORT, BIND_NOW, binding.get()), RM_STATUS_OK);
        exportPaths({3});  // a disk can only be selected if one of its paths is exported
        ASSERT_EQ(selectDiskOfPath(3), RM_STATUS_OK);
    }

    static constexpr int REFUSED = 77;  // natives return this status only if the agent sends it
    static constexpr char WITH_ROUTE[] = "primary 0, route 1 2, exported 3 4", WITHOUT_ROUTE[] = "exported 3 4";

    // What is expected of a native if the agent refuses one of its requests
    struct Failure {
        int status;                   // of the native
        const char* paths = nullptr;  // result of describePaths(); null if the paths must not change
    };
    struct Change {
        std::string title;
        std::function<Java()> run;
        const char* pathsBefore;
        const char* pathsAfterSuccess;
        // The keys are opcodes. If the agent refuses a request that is not listed, the native must return
        // RM_STATUS_ERROR, and the paths must not change.
        std::map<std::string, Failure> failures;

        bool needsRoute() const { return pathsBefore == std::string(WITH_ROUTE); }
        // Returns what is expected if the agent refuses a request with this opcode.
        Failure getExpectedFailure(const std::string& opcode) const
        {
            const auto found = failures.find(opcode);
            Failure expected = found == failures.end() ? Failure{RM_STATUS_ERROR} : found->second;
            if (!expected.paths)
                expected.paths = pathsBefore;
            return expected;
        }
    };

    // Returns a call of each native that changes paths, routes or settings. Also says what is expected of this native
    // if one of its requests fails.
    std::vector<Change> listChanges() const
    {
        // Before a native uses a path for a route, it checks that the target has a binding. If the agent refuses one of
        // the two requests of this check, the native returns a special status.
        const std::pair<const std::string, Failure> READING_BINDING_SUPPORT{opcodes::BINDING_SUPPORT,
                                                                            {WWPN_BINDINGS_NOT_SUPPORTED}},
            READING_BINDINGS{opcodes::BINDINGS, {RM_STATUS_ERROR_BUFFER_ALLOC}};

        return {
            {.title = "create a route",
             .run = [&] { return createRouteWithNative(4); },
             .pathsBefore = WITHOUT_ROUTE,
             .pathsAfterSuccess = "primary 4, route 3",
             .failures = {READING_BINDING_SUPPORT,
                          READING_BINDINGS,
                          {opcodes::EXPORTED_PATH_COUNT_OF_DEVICE, {REFUSED}},
                          {opcodes::CREATE_ROUTE, {REFUSED}}}},
            {.title = "add an exported path to a route",
             .run = [&] { return addPath(4); },
             .pathsBefore = WITH_ROUTE,
             .pathsAfterSuccess = "primary 0, route 1 2 4, exported 3",
             .failures = {READING_BINDING_SUPPORT,
                          READING_BINDINGS,
                          {opcodes::EXPORTED_PATH_COUNT_OF_DEVICE, {REFUSED}},
                          {opcodes::ADD_PATHS_TO_ROUTE, {REFUSED}}}},
            {.title = "add a free path to a route",
             .run = [&] { return addPath(5); },
             .pathsBefore = WITH_ROUTE,
             .pathsAfterSuccess = "primary 0, route 1 2 5, exported 3 4",
             .failures = {READING_BINDING_SUPPORT,
                          READING_BINDINGS,
                          {opcodes::EXPORTED_PATH_COUNT_OF_DEVICE, {REFUSED}},
                          {FREE_PATH_COUNT_OF_DEVICE, {REFUSED}},
                          {FREE_PATHS_OF_DEVICE, {REFUSED}},
                          {opcodes::ADD_PATHS_TO_ROUTE, {REFUSED}}}},
            // If the agent refuses EXPORT_PATHS, the natives of the next two rows send this request again. The second
            // request succeeds.
            {.title = "remove a path from a route",
             .run = [&] { return removePath(1); },
             .pathsBefore = WITH_ROUTE,
             .pathsAfterSuccess = "primary 0, route 2, exported 1 3 4",
             .failures = {{opcodes::REMOVE_PATHS_FROM_ROUTE, {REFUSED}},
                          {opcodes::EXPORT_PATHS, {REFUSED, "primary 0, route 2, exported 1 3 4"}}}},
            {.title = "delete a route",
             .run = [&] { return deleteRoute("payroll"); },
             .pathsBefore = WITH_ROUTE,
             .pathsAfterSuccess = "exported 0 1 2 3 4",
             .failures = {{opcodes::DELETE_ROUTE, {REFUSED}},
                          {opcodes::EXPORT_PATHS, {REFUSED, "exported 0 1 2 3 4"}}}},
            {.title = "change the primary path",
             .run = [&] { return makePrimary("payroll", 2); },
             .pathsBefore = WITH_ROUTE,
             .pathsAfterSuccess = "primary 2, route 0 1, exported 3 4",
             .failures = {{opcodes::ROUTE_CONTROL, {REFUSED}}, {SET_ROUTE_CONTROL, {REFUSED}}}},
            {.title = "change the control type",
             .run = [&] { return setControl(CONTROL_TYPE, MPL_CONTROL_PATH_SET); },
             .pathsBefore = WITH_ROUTE,
             .pathsAfterSuccess = "route 0 1 2, exported 3 4",
             .failures = {{SET_ROUTE_CONTROL, {REFUSED}}}},
            {.title = "disable a path",
             .run = [&] { return setPathStatus("shared disk", 1, STATE, false); },
             .pathsBefore = WITH_ROUTE,
             .pathsAfterSuccess = WITH_ROUTE,
             .failures = {{PATH_STATUS, {REFUSED}}, {SET_PATH_STATUS, {REFUSED}}}},
            {.title = "export a path",
             .run = [&] { return exportPath(5); },
             .pathsBefore = WITH_ROUTE,
             .pathsAfterSuccess = "primary 0, route 1 2, exported 3 4 5",
             .failures = {{opcodes::EXPORT_PATHS, {REFUSED}}}},
            {.title = "import a path",
             .run = [&] { return importPath(3); },
             .pathsBefore = WITH_ROUTE,
             .pathsAfterSuccess = "primary 0, route 1 2, exported 4",
             .failures = {{opcodes::EXPORTED_PATHS, {REFUSED}}, {opcodes::IMPORT_PATHS, {REFUSED}}}},
            {.title = "change the heartbeat",
             .run =
                 [] {
                     return callNative("JniMpSetHeartbeatIntervals", {PORT, 1, 2});
                 },
             .pathsBefore = WITH_ROUTE,
             .pathsAfterSuccess = WITH_ROUTE,
             .failures = {{SET_MULTIPATH_PARAMETERS, {REFUSED}}}},
        };
    }
};

}  // namespace

TEST_F(Changes, RouteCanBeCreatedChangedAndDeleted)
{
    // At first, all 12 paths to the shared disk are exported, and this disk is selected. Another disk already has a
    // route. describePaths() leaves out free paths.
    prepareHost();
    createRoute({.name = "mail", .paths = {12}, .primaryPath = 12});
    for (int number = 0; number < 12; ++number)
        EXPECT_EQ(exportPath(number), RM_STATUS_OK) << "path " << number;
    ASSERT_EQ(selectDiskOfPath(1), RM_STATUS_OK);

    // The first path of a new route has to lead to the selected disk. Path 13 leads to another disk.
    EXPECT_EQ(createRouteWithNative(13), RM_STATUS_ERROR);
    EXPECT_EQ(describePaths(), "exported 0 1 2 3 4 5 6 7 8 9 10 11");

    // The native creates a route from at most eight exported paths. Java requests path 9 as the first path, so path 9
    // replaces path 0. The paths 0, 8, 10 and 11 become free.
    constexpr int FIRST_PATH = 9;
    ASSERT_EQ(createRouteWithNative(FIRST_PATH), RM_STATUS_OK);
    EXPECT_EQ(describePaths(), "primary 9, route 1 2 3 4 5 6 7");
    EXPECT_EQ(bytesOf(readControlOfLastRoute()).substr(0, CONTROL_SIZE), createExpectedControl(FIRST_PATH));

    // A ninth path cannot be added. The native returns before it searches for the path.
    forgetReceivedRequests();
    EXPECT_EQ(addPath(8), RM_STATUS_ERROR);
    EXPECT_FALSE(hasReceivedRequest(opcodes::EXPORTED_PATH_COUNT_OF_DEVICE));

    // Only a path of the route can become its primary path. The name of the route is the text of its first path.
    const std::string route = formatPath(FIRST_PATH);
    EXPECT_EQ(makePrimary(route, 8), RM_STATUS_ERROR);
    EXPECT_EQ(makePrimary(route, 2), RM_STATUS_OK);
    EXPECT_EQ(describePaths(), "primary 2, route 1 3 4 5 6 7 9");

    // A path that is removed from the route is exported to the operating system. It can be added to the route again.
    // The request for this contains the identifier of the disk.
    EXPECT_EQ(removePath(4), RM_STATUS_OK);
    EXPECT_EQ(describePaths(), "primary 2, route 1 3 5 6 7 9, exported 4");
    EXPECT_EQ(addPath(4), RM_STATUS_OK);
    EXPECT_EQ(getOwnerInLastRequest(), bytesOf(createIdentifier("shared disk")));
    EXPECT_EQ(describePaths(), "primary 2, route 1 3 4 5 6 7 9");

    // A free path, which is not exported, can be added too. The request for this contains the identifier of the route,
    // which is the identifier of its first path.
    EXPECT_EQ(removePath(5), RM_STATUS_OK);
    EXPECT_EQ(addPath(11), RM_STATUS_OK);
    EXPECT_EQ(getOwnerInLastRequest(), bytesOf(allPaths[FIRST_PATH].pathId));
    EXPECT_EQ(describePaths(), "primary 2, route 1 3 4 6 7 9 11, exported 5");

    // If the route is deleted, its paths are exported to the operating system. Only the route "mail" remains.
    EXPECT_EQ(deleteRoute(route + "0"), RM_STATUS_ERROR) << "no route has this name";
    EXPECT_EQ(deleteRoute(route), RM_STATUS_OK);
    EXPECT_EQ(describePaths(), "exported 1 2 3 4 5 6 7 9 11");
    EXPECT_EQ(readRouteNames().size(), 1u);

    // An exported path becomes free if it is imported.
    EXPECT_EQ(importPath(11), RM_STATUS_OK);
    EXPECT_EQ(describePaths(), "exported 1 2 3 4 5 6 7 9");
}

TEST_F(Changes, PathToLun1IsNotConfusedWithPathToLun12)
{
    // The text of path 1 ends with ":lun:1". It is the beginning of the text of path 0, which ends with ":lun:12".
    //
    // A path is free, or is exported to the operating system, or belongs to a route. Only free paths can be added to a
    // route, so natives first import exported paths. describePaths() leaves out free paths.

    // Export path 1, while path 0 is free. A second attempt must fail, and must not export path 0 instead.
    prepareHost();
    EXPECT_EQ(exportPath(1), RM_STATUS_OK);
    EXPECT_EQ(exportPath(1), RM_STATUS_ERROR) << "the path is already exported";
    EXPECT_EQ(describePaths(), "exported 1");

    // Create a route with path 1, while both paths are exported to the operating system. Path 1, and not path 0, must
    // become its primary path.
    constexpr int CHECK_NO_BINDINGS = 0;
    exportPaths({0});
    ASSERT_EQ(selectDiskOfPath(1), RM_STATUS_OK);
    EXPECT_EQ(createRouteWithNative(1, CHECK_NO_BINDINGS), RM_STATUS_OK);
    EXPECT_EQ(describePaths(), "primary 1, route 0");

    // Add path 1 to a route, while both paths are free. A second attempt must fail, and must not add path 0 instead.
    makeAllPathsFree();
    createRoute({.name = "payroll", .paths = {2}, .primaryPath = 2});
    EXPECT_EQ(addPath(1), RM_STATUS_OK);
    EXPECT_EQ(describePaths(), "primary 2, route 1");
    EXPECT_EQ(addPath(1), RM_STATUS_ERROR) << "the route already has this path";

    // Remove path 1 from the route. Now this path is exported. It cannot be added again, because the agent refuses its
    // import. The native must not add path 0 instead.
    EXPECT_EQ(removePath(1), RM_STATUS_OK);
    agent->refuse(opcodes::IMPORT_PATHS, RM_STATUS_ERROR);
    EXPECT_EQ(addPath(1), RM_STATUS_ERROR);
    EXPECT_EQ(describePaths(), "primary 2, exported 1");

    // Without the number of its LUN, the text of path 1 is the beginning of several texts. JniMpAddPathToRoute() then
    // adds the first free path whose text begins like this, which is path 0. A free path needs no import.
    const std::string path = formatPath(1), textWithoutLun = path.substr(0, path.rfind(':'));
    EXPECT_EQ(callNative("JniMpAddPathToRoute", {PORT, textWithoutLun}), RM_STATUS_OK);
    EXPECT_EQ(describePaths(), "primary 2, route 0, exported 1");
}

TEST_F(Changes, InvalidPathsDoNotChange)
{
    // Natives must refuse to move paths that the driver marks as invalid: path 0 of the route, and the exported path 1.
    // The valid path 2 only selects the disk.
    prepareHost();
    createRoute({.name = "payroll", .paths = {0}, .primaryPath = 0});
    exportPaths({1, 2});
    ASSERT_EQ(selectDiskOfPath(2), RM_STATUS_OK);
    markPathAsInvalid(0);
    markPathAsInvalid(1);

    EXPECT_EQ(deleteRoute("payroll"), RM_STATUS_ERROR) << "the only path of this route is invalid";
    EXPECT_EQ(removePath(0), RM_STATUS_ERROR);
    EXPECT_EQ(importPath(1), RM_STATUS_ERROR);
    EXPECT_EQ(createRouteWithNative(1), RM_STATUS_ERROR);
    EXPECT_EQ(describePaths(), "primary 0, exported 1 2");
}

TEST_F(Changes, OptionsOfRouteCanBeChangedAndRead)
{
    // An odd value switches an option on, and an even value switches it off. For the options 3, 4 and 5, the value 1
    // also switches off the other two, but the value 3 does not.

    // Each step changes one option of the same route. The other options stay as the steps before have left them.
    const struct {
        int setting, value, optionsAfterwards;
    } steps[] = {
        {OPTION_1, 1, ON_1},
        {OPTION_2, 3, ON_1 | ON_2},
        {OPTION_6, 1, ON_1 | ON_2 | ON_6},
        {OPTION_3, 3, ON_1 | ON_2 | ON_3 | ON_6},
        {OPTION_5, 3, ON_1 | ON_2 | ON_3 | ON_5 | ON_6},
        {OPTION_4, 3, ON_1 | ON_2 | ON_3 | ON_4 | ON_5 | ON_6},
        {OPTION_4, 0, ON_1 | ON_2 | ON_3 | ON_5 | ON_6},
        {OPTION_4, 1, ON_1 | ON_2 | ON_4 | ON_6},  // switches off options 3 and 5
        {OPTION_3, 1, ON_1 | ON_2 | ON_3 | ON_6},  // switches off option 4
        {OPTION_5, 1, ON_1 | ON_2 | ON_5 | ON_6},  // switches off option 3
        {UNKNOWN_SETTING, 0, ON_1 | ON_2 | ON_5 | ON_6},
        {OPTION_1, 2, ON_2 | ON_5 | ON_6},
        {OPTION_6, 0, ON_2 | ON_5},
        {OPTION_2, 0, ON_5},
    };
    // At first, all options of the new route are off.
    prepareHost();
    createPayrollRoute();
    for (const auto& step : steps) {
        SCOPED_TRACE(testing::Message() << "setting " << step.setting << " changes to " << step.value);
        EXPECT_EQ(setControl(step.setting, step.value), RM_STATUS_OK);
        EXPECT_EQ(readControlOfLastRoute().optionBits, step.optionsAfterwards);

        // Java must receive the same options.
        const auto isOn = [&](OptionBit bit) { return int((step.optionsAfterwards & bit) != 0); };
        constexpr int UNUSED_SLOT = 0;
        EXPECT_EQ(readControlWithNative(),
                  (JavaList{"payroll", MPL_CONTROL_ONE_PATH, isOn(ON_1), isOn(ON_2), isOn(ON_3), isOn(ON_4), isOn(ON_5),
                            UNUSED_SLOT, UNUSED_SLOT, UNUSED_SLOT, isOn(ON_6)}));
    }

    constexpr int NO_ROUTE = 5;
    EXPECT_EQ(callNative("JniMpGetRouteCntrl", {PORT, "payroll", createObject("RendlowTemplate")}), NO_ROUTE)
        << "the native expects the name of a device, and not of a route";
}

TEST_F(Changes, NewControlTypeReplacesWholeRecord)
{
    // The control record of a route contains either one primary path, or a set with eight slots for paths. The control
    // type says which of them the record contains.

    // Create a route with the paths 0, 1 and 2, and remove path 0. Store some bytes in the record at places that a set
    // of paths does not use.
    constexpr uint8_t OLD_BYTE = 0xEE;
    prepareHost();
    createPayrollRoute();
    ASSERT_EQ(removePath(0), RM_STATUS_OK);
    mplRouteControl oldControl = readControlOfLastRoute();
    oldControl.set.reserved = oldControl.set.slots[0].reserved = OLD_BYTE;
    ASSERT_EQ(RM_mplSetRouteControl(host, PORT, &readRouteNames().back(), &oldControl), RM_STATUS_OK);

    // Change the type from a primary path to a set, which contains the paths 1 and 2, and no old bytes.
    constexpr int INVALID_SLOT = 99;  // has no effect, because the slot is only used if the record already has a set
    const mplIdentifier& sharedDisk = allPaths[0].validationId;
    EXPECT_EQ(setControl(CONTROL_TYPE, MPL_CONTROL_PATH_SET, INVALID_SLOT), RM_STATUS_OK);
    mplPathSet expectedSet{.pathCount = 2};
    expectedSet.slots[0] = {.slotInUse = 1, .pathId = allPaths[1].pathId, .validationId = sharedDisk};
    expectedSet.slots[1] = {.slotInUse = 1, .pathId = allPaths[2].pathId, .validationId = sharedDisk};
    EXPECT_EQ(bytesOf(readControlOfLastRoute().set), bytesOf(expectedSet))
        << "mplPathSet defines the order of the bytes";

    constexpr int OFF = 0, USED = 1, UNUSED = 0;
    EXPECT_EQ(readControlWithNative(), (JavaList{"payroll", MPL_CONTROL_PATH_SET,  //
                                                 OFF, OFF, OFF, OFF, OFF,          // options 1 to 5
                                                 USED, USED, UNUSED,               // the first three of eight slots
                                                 OFF}));                           // option 6

    // A route whose record contains a set of paths has no primary path.
    constexpr int HAS_NO_PRIMARY_PATH = 6;
    EXPECT_EQ(makePrimary("payroll", 2), HAS_NO_PRIMARY_PATH);

    // If the record already has a set of paths, the native only marks the slot as used, even if the slot contains no
    // path. The last slot is slot 7.
    EXPECT_EQ(setControl(CONTROL_TYPE, MPL_CONTROL_PATH_SET, 8), RM_STATUS_ERROR);
    EXPECT_EQ(setControl(CONTROL_TYPE, MPL_CONTROL_PATH_SET, -1), RM_STATUS_ERROR);
    EXPECT_EQ(setControl(CONTROL_TYPE, MPL_CONTROL_PATH_SET, 7), RM_STATUS_OK);
    expectedSet.slots[7].slotInUse = 1;
    EXPECT_EQ(bytesOf(readControlOfLastRoute().set), bytesOf(expectedSet));

    // The route can also have a control type without a set of paths.
    constexpr uint32_t OTHER_TYPE = 3;
    EXPECT_EQ(setControl(CONTROL_TYPE, OTHER_TYPE), RM_STATUS_OK);
    EXPECT_EQ(readControlOfLastRoute().controlType, OTHER_TYPE);
    // With MPL_CONTROL_ONE_PATH, the first path of the route becomes its primary path. This is path 1, because the test
    // has removed path 0 from the route. createPayrollRoute() has exported the paths 3 and 4.
    EXPECT_EQ(setControl(CONTROL_TYPE, MPL_CONTROL_ONE_PATH), RM_STATUS_OK);
    EXPECT_EQ(describePaths(), "primary 1, route 2, exported 0 3 4");
}

TEST_F(Changes, StatusOfPathCanBeChangedAndInformationCanBeRead)
{
    // The new route "payroll" contains the paths 0, 1 and 2 to the shared disk. createPayrollRoute() also selects this
    // disk.
    prepareHost();
    createPayrollRoute();

    // The test agent starts with the counters and other values 101 to 109 for path 0, and 201 to 209 for path 1. Each
    // step changes the state or one counter of path 1.
    const struct {
        StatusItem item;
        bool isEnabled;  // only for STATE; a counter is always set to 0
        Numbers expectedStateAndCounters;
    } steps[] = {
        {STATE, false, {DISABLED, 201, 202, 203, 204}},
        {COUNTER_2, true, {DISABLED, 201, 0, 203, 204}},
        {UNKNOWN_ITEM, true, {DISABLED, 201, 0, 203, 204}},
        {COUNTER_4, false, {DISABLED, 201, 0, 203, 0}},
        {COUNTER_1, true, {DISABLED, 0, 0, 203, 0}},
        {COUNTER_3, true, {DISABLED, 0, 0, 0, 0}},
        {STATE, true, {ENABLED, 0, 0, 0, 0}},
    };
    const auto readStateAndCounters = [&](int path) {
        const mplPathStatus status = readPathStatus(path);
        const auto& counters = status.counters;
        return Numbers{status.state, counters[0], counters[1], counters[2], counters[3]};
    };
    const Java view = createObject("RendlowTemplate");
    const std::string keepSelectedDisk = formatPath(1);  // the text of a path selects no other disk
    for (const auto& step : steps) {
        SCOPED_TRACE(testing::Message() << "item " << step.item << " changes to " << step.isEnabled);
        EXPECT_EQ(setPathStatus(keepSelectedDisk, 1, step.item, step.isEnabled), RM_STATUS_OK);
        EXPECT_EQ(readStateAndCounters(1), step.expectedStateAndCounters);

        // Java receives the same numbers, and then the five other values of the status, which never change.
        JavaList expectedInJava(step.expectedStateAndCounters.begin(), step.expectedStateAndCounters.end());
        for (const int value : {205, 206, 207, 208, 209})
            expectedInJava.push_back(value);
        EXPECT_EQ(readPathStatusWithNative(1, view), RM_STATUS_OK);
        EXPECT_EQ(view.lastArguments("SetTargetMpPathStatus"), expectedInJava);
    }
    EXPECT_EQ(readPathStatus(0).counters[0], 101u) << "the counters of another path must not change";

    // Path 12 leads to another disk. The natives that read a path find it only after this disk was selected, for
    // example by setPathStatus().
    constexpr char OTHER_DISK[] = "50000000000000BB00";
    EXPECT_EQ(readPathStatusWithNative(12, view), RM_STATUS_ERROR);
    EXPECT_EQ(readPathInfo(12, view), RM_STATUS_ERROR);
    EXPECT_EQ(setPathStatus(OTHER_DISK, 12, STATE, false), RM_STATUS_OK);
    EXPECT_EQ(readPathStatus(12).state, DISABLED);
    EXPECT_EQ(readPathInfo(12, view), RM_STATUS_OK);

    // The information consists of a name, a SCSI address, a udev name, and four numbers. For the numbers, the test
    // agent adds 1000, 2000, 3000 and 4000 to the number of the path.
    EXPECT_EQ(view.lastArguments("SetTargetMpPathInfo"),
              (JavaList{"path 12", "2:0:1:0", "/dev/disk/by-id/scsi-50000000000000bb00", 1012, 2012, 3012, 4012}));

    // The agent sends texts without a terminating NUL. Each text must end at the end of its field.
    constexpr size_t NAME_SIZE = 16, UDEV_NAME_SIZE = 80;
    setReply(opcodes::PATH_INFO, std::string(sizeof(mplPathInfo), 'a'));
    EXPECT_EQ(readPathInfo(12, view), RM_STATUS_OK);
    EXPECT_EQ(view["text1"], std::string(NAME_SIZE, 'a'));
    EXPECT_EQ(view["text3"], std::string(UDEV_NAME_SIZE, 'a'));
}

TEST_F(Changes, PathWithScsiAddressNeedsBindingToWwpn)
{
    // SCSI addresses contain the number of a target, so the target must be bound to its WWPN. The paths 0 to 11 lead to
    // target 0, and path 12 leads to target 1. Path 15 uses another port of the host.
    constexpr int BINDINGS_TO_CHECK = 3;  // any number except 0 lets JniMpCreateRoute() check the binding
    prepareHost(SCSI_ADDRESSES);
    exportPaths({0, 1, 12});
    ASSERT_EQ(selectDiskOfPath(1), RM_STATUS_OK);  // JniMpCreateRoute() creates a route to this disk

    // Two natives check the binding, and must return the same status.
    const auto tryToUsePath = [&](const std::string& path) {
        const Java status = callNative("JniMpAddPathToRoute", {PORT, path});
        EXPECT_EQ(callNative("JniMpCreateRoute", {PORT, BINDINGS_TO_CHECK, path}), status) << path;
        return status;
    };

    // The remote host has no bindings at first.
    EXPECT_EQ(tryToUsePath(formatPath(1)), NOT_BOUND);

    // These texts do not identify a path. Valid texts look like "frfc0t0d1". Some of these texts have another format,
    // others have a number that is too large or belongs to no port.
    for (const char* invalidPath : {"t5", "frf0t0d1", "frfc129t0d1", "frfc9t0d1", "frfc0t1025d1", "frfc0t4294967296d1"})
        EXPECT_EQ(tryToUsePath(invalidPath), RM_STATUS_ERROR) << invalidPath;

    // The 20 bindings do not fit into the first buffer of the native. The first 18 bindings are for targets that no
    // path uses. Target 1 is bound to its WWNN, and target 0 to its WWPN.
    constexpr uint32_t OTHER_TARGETS = 18, FIRST_OTHER_TARGET = 30;
    constexpr HBA_NAME WWNN_OF_TARGET_1{{0x50, 0, 0, 0, 0, 0, 0, 0xBB}};
    const auto bindings = makeEntryList(&RM_BindingList::NumberOfEntries, OTHER_TARGETS + 2);
    for (uint8_t i = 0; i < OTHER_TARGETS; ++i)
        bindings->entries[i] = {.Type = NODE_BY_WWPN, .targetID = FIRST_OTHER_TARGET + i, .wwpn = {{0x50, 1, i}}};
    bindings->entries[OTHER_TARGETS] = {.Type = NODE_BY_WWNN, .targetID = 1, .wwnn = WWNN_OF_TARGET_1};
    bindings->entries[OTHER_TARGETS + 1] = {.Type = NODE_BY_WWPN, .targetID = 0, .wwpn = TARGETS[0]};
    ASSERT_EQ(RM_SetPersistentBinding(host, PORT, BIND_NOW, bindings.get()), RM_STATUS_OK);
    EXPECT_EQ(tryToUsePath(formatPath(12)), HAS_OTHER_BINDING) << "target 1 is bound to its WWNN";
    EXPECT_EQ(tryToUsePath(formatPath(15)), NOT_BOUND) << "this path uses the other port, which has no bindings";

    // The driver only supports bindings to WWNNs.
    setReply(opcodes::BINDING_SUPPORT, bytesOf(int{BIND_TO_WWNN}));
    EXPECT_EQ(tryToUsePath(formatPath(1)), WWPN_BINDINGS_NOT_SUPPORTED);
    agent->replyNormally();
    // Path 12 is exported, too, but describePaths() lists only the paths 0 to 11.
    EXPECT_EQ(describePaths(), "exported 0 1") << "none of these attempts may create a route";

    // Target 0 is bound to its WWPN, so its paths can be used. Create a route from the exported paths 0 and 1, and add
    // the free path 2.
    EXPECT_EQ(createRouteWithNative(1, BINDINGS_TO_CHECK), RM_STATUS_OK);
    EXPECT_EQ(addPath(2), RM_STATUS_OK);
    EXPECT_EQ(describePaths(), "primary 1, route 0 2");

    // If Java passes 0 as the number of bindings, JniMpCreateRoute() does not check the binding. So the native accepts
    // target 1, which is only bound to its WWNN.
    constexpr int CHECK_NO_BINDINGS = 0;
    ASSERT_EQ(selectDiskOfPath(12), RM_STATUS_OK);
    EXPECT_EQ(createRouteWithNative(12, CHECK_NO_BINDINGS), RM_STATUS_OK);
}

TEST_F(Changes, HeartbeatIntervalsCanBeChangedAndRead)
{
    // The largest interval is 255. The second number says how many heartbeats may fail.
    constexpr uint32_t INTERVAL = 255, FAILURES = 7;
    prepareHost();
    EXPECT_EQ(callNative("JniMpSetHeartbeatIntervals", {PORT, INTERVAL, FAILURES}), RM_STATUS_OK);
    EXPECT_EQ(callNative("JniMpSetHeartbeatIntervals", {PORT, INTERVAL + 1, FAILURES + 1}), RM_STATUS_ERROR);

    // The driver of the test agent has nine parameters. The second and the fourth belong to the heartbeat.
    constexpr size_t PARAMETER_COUNT = 9;
    mplCfgParamEntry parameters[PARAMETER_COUNT];
    uint32_t count = std::size(parameters);
    ASSERT_EQ(RM_mplGetCfgParam(host, PORT, parameters, &count), RM_STATUS_OK);
    EXPECT_EQ(parameters[1].value, INTERVAL);
    EXPECT_EQ(parameters[3].value, FAILURES);

    // Java must receive the interval and the number of failures.
    const Java view = createObject("RendlowTemplate");
    EXPECT_EQ(callNative("JniMpGetHeartbeatIntervals", {PORT, view}), RM_STATUS_OK);
    EXPECT_EQ(view.lastArguments("SetMpHeartbeatIntervals"), (JavaList{INTERVAL, FAILURES}));

    // The agent reports only one of the two parameters. The native must fail, and not call Java a second time.
    const int success = RM_STATUS_OK, parameterCount = 1;
    setReply(opcodes::MULTIPATH_PARAMETERS,
             bytesOf(success, parameterCount, mplCfgParamEntry{.name = "hbeat-interval", .value = 5}));
    EXPECT_EQ(callNative("JniMpGetHeartbeatIntervals", {PORT, view}), RM_STATUS_ERROR);
    EXPECT_EQ(view.recordedCalls("SetMpHeartbeatIntervals"), JavaList(1, JavaList{INTERVAL, FAILURES}))
        << "there must be only the call from above";
}

TEST_F(Changes, NoPathIsLostIfRequestFails)
{
    // If one request of a native fails, the host must still be able to use all paths that it could use before: paths
    // that are exported or belong to a route.
    prepareHostWithBinding();

    // The agent refuses each request of a native in turn. listChanges() defines the expected status and paths, which
    // depend on the refused request.
    sim::AgentCalls requests(*agent, "refuse", "ff 0 4d");  // reason, explanation, and the status REFUSED (0x4d)
    for (const Change& change : listChanges()) {
        SCOPED_TRACE(change.title);
        const auto prepare = [&] {
            makeAllPathsFree();
            if (change.needsRoute())
                createRoute({.name = "payroll", .paths = {0, 1, 2}, .primaryPath = 0});
            exportPaths({3, 4});
        };
        const auto check = [&](const sim::Outcome& outcome) {
            const std::string opcode = (testing::Message() << std::hex << outcome.failedCall.command).GetString();
            const Failure expected = change.getExpectedFailure(opcode);
            EXPECT_EQ(int(outcome.status), expected.status);
            EXPECT_EQ(describePaths(), expected.paths);
            // One of the changes disables path 1. This must not happen if one of its requests fails.
            EXPECT_EQ(readPathStatus(1).state, ENABLED) << "a failed request must not disable the path";
        };
        sim::testWithEachCallFailing({.prepare = prepare,
                                      .operation = [&] { return uint32_t(change.run().number()); },
                                      .check = check,
                                      .sources = {&requests}});

        prepare();
        EXPECT_EQ(change.run(), RM_STATUS_OK);
        EXPECT_EQ(describePaths(), change.pathsAfterSuccess);
    }
}
