// CTest runs this file on a simulated host: --scenario storage.scn --net storage=10.60.0.1
#include <gmock/gmock.h>

#include "RmMultipath.h"
#include "simulation/testing/EitherHostTest.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Paths = std::vector<mplPathEntry>;
using PathList = EntryList<mplPathList>;

// The multipath driver of the remote host reports a path for each LUN that a port can reach. Two ports have 38 such
// LUNs, and three ports have 4. The paths are numbered from 0, port by port.
constexpr uint32_t ALL_PATHS = 2 * 38 + 3 * 4;

// Returns a list of paths. `owner` is the route or the device to which the paths belong.
PathList createPathList(const mplIdentifier& owner, const Paths& paths)
{
    PathList list = makeEntryList(&mplPathList::pathCount, uint32_t(paths.size()));
    list->routeId = owner;
    std::ranges::copy(paths, list->entries);
    return list;
}

std::string getIdentifierText(const mplIdentifier& id)
{
    return reinterpret_cast<const char*>(id.value);
}

class Multipath : public TwoHostsTest {
protected:
    // Selects which paths of a device the driver lists: the exported paths, which the operating system uses without the
    // multipath driver, or the free paths, which nobody uses.
    enum DevicePaths : int32_t { EXPORTED = 0, FREE = 1 };

    template <typename Read>
    static Paths readPaths(Read read, const mplIdentifier& owner = {})
    {
        constexpr size_t CAPACITY = 100;
        const PathList list = createPathList(owner, Paths(CAPACITY));
        EXPECT_EQ(read(list.get()), RM_STATUS_OK);
        return {list->entries, list->entries + list->pathCount};
    }
    Paths readPathsOfDevice(const mplIdentifier& device, DevicePaths selector) const
    {
        const Paths paths =
            readPaths([&](auto* list) { return RM_mplGetDevicePathList(host, name, list, selector); }, device);
        int32_t count = -1;
        EXPECT_EQ(RM_mplGetDevicePathListCount(host, name, &device, &count, selector), RM_STATUS_OK);
        EXPECT_EQ(size_t(count), paths.size());
        return paths;
    }
    Paths readFreePaths() const
    {
        return readPaths([&](auto* list) { return RM_mplGetFreePathList(host, name, list); });
    }
    Paths readExportedPaths() const
    {
        return readPaths([&](auto* list) { return RM_mplGetExportedPaths(host, name, list); });
    }
    Paths readPathsOfRoute() const
    {
        return readPaths([&](auto* list) { return RM_mplGetPathList(host, name, list); }, route);
    }
    static std::vector<uint32_t> getPathNumbers(const Paths& paths, uint32_t flags = MPL_PATH_VALID)
    {
        std::vector<uint32_t> numbers;
        for (const mplPathEntry& path : paths)
            if (path.pathFlags & flags)
                numbers.push_back(path.pathWord);
        return numbers;
    }

    // Reads a list with several capacities. Each call must return the number of entries in `count`, a member of the
    // list. If the capacity is too small, functions for multipath drivers return RM_STATUS_ERROR_NOT_SUPPORTED, and not
    // RM_STATUS_ERROR_MORE_DATA.
    template <typename List, typename Read>
    void testCapacities(const char* title, uint32_t List::*count, Read read, uint32_t entries) const
    {
        // One entry less than necessary. For an empty list, no capacity is too small, so use any other capacity.
        const uint32_t anotherCapacity = entries ? entries - 1 : 2;
        for (const uint32_t capacity : {0u, 1u, anotherCapacity, entries}) {
            SCOPED_TRACE(testing::Message() << title << ", capacity " << capacity);
            const EntryList<List> list = makeEntryList(count, capacity);
            EXPECT_EQ(read(host, name, list.get()), capacity < entries ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_OK);
            EXPECT_EQ((*list).*count, entries);
        }
    }
    // Returns a function for testCapacities() that lists only the paths of one route or device.
    template <typename Read, typename... Selector>
    static auto readPathsOf(const mplIdentifier& owner, Read read, Selector... selector)
    {
        return [=](HBA_NAME host, HBA_NAME port, mplPathList* list) {
            list->routeId = owner;  // despite its name, this member can also contain a device
            return read(host, port, list, selector...);
        };
    }

    const HBA_NAME host = startRemoteHost(), name = remoteWwpnOf(port(DIREZOV_G5));
    const mplIdentifier route = {.idType = MPL_ID_TEXT, .value = "payroll"};
};

}  // namespace

// A route combines several paths to the same device. A path belongs to a route, or it is exported, or it is free.
// Exported paths are usable without the multipath driver.

TEST_F(Multipath, CreatesChangesAndRemovesRoute)
{
    // At first, all paths are free. The id of a path consists of the names of both ports and the LUN.
    const Paths all = readFreePaths();
    ASSERT_EQ(all.size(), ALL_PATHS) << "the list must contain all paths, although it arrives in two replies";
    EXPECT_EQ(all[1].pathId.idType, MPL_ID_FC_PATH);
    const std::string LUN_1 = "01";
    EXPECT_EQ(hexText(all[1].pathId.value, 2 * sizeof(HBA_NAME) + 1),
              formatHex(name) + formatHex(targetWwpn(port(DIREZOV_G5), 0)) + LUN_1);

    // The first device has five paths: the first path of each port. The ports have 38, 38, 4, 4 and 4 paths.
    const mplIdentifier device = all[0].validationId;  // despite its name, this member identifies the device
    const Paths paths = readPathsOfDevice(device, FREE);
    ASSERT_THAT(getPathNumbers(paths), ElementsAre(0, 38, 76, 80, 84));
    const mplPathEntry &path0 = paths[0], &path38 = paths[1], &path76 = paths[2], &path80 = paths[3];

    // Create a route with two paths, of which path 38 is the primary path. Then add two paths, and remove one.
    constexpr uint8_t SOME_OPTIONS = 0x3, OTHER_OPTIONS = 0x21;  // only the multipath driver interprets them
    mplRouteControl control{
        .controlType = MPL_CONTROL_ONE_PATH, .optionBits = SOME_OPTIONS, .primary = {path38.pathId, device}};
    ASSERT_EQ(RM_mplCreateRoute(host, name, createPathList(route, {path0, path38}).get(), &control), RM_STATUS_OK);
    EXPECT_EQ(RM_mplCreateRoute(host, name, createPathList(route, {path76}).get(), &control),
              RM_STATUS_ERROR_DUPLICATE);
    EXPECT_EQ(RM_mplAddPathListToRoute(host, name, createPathList(route, {path76, path80}).get()), RM_STATUS_OK);
    EXPECT_EQ(RM_mplRemovePathListFromRoute(host, name, createPathList(route, {path0}).get()), RM_STATUS_OK);
    EXPECT_THAT(getPathNumbers(readPathsOfRoute()), ElementsAre(38, 76, 80));
    EXPECT_THAT(getPathNumbers(readPathsOfRoute(), MPL_PATH_PRIMARY), ElementsAre(38));

    // Let the route use a set of paths instead of one path. The record for a set is larger than the record for one
    // path, and must fit into the buffer.
    constexpr uint32_t SIZE_FOR_ONE_PATH = 160;  // in bytes
    constexpr size_t ANY_SLOT = 7;               // the paths of a set can be in any of its slots
    control = {.controlType = MPL_CONTROL_PATH_SET, .optionBits = OTHER_OPTIONS, .set = {.pathCount = 1}};
    control.set.slots[ANY_SLOT] = {.slotInUse = 1, .pathId = path76.pathId, .validationId = device};
    EXPECT_EQ(RM_mplSetRouteControl(host, name, &route, &control), RM_STATUS_OK);
    mplRouteControl readControl{};
    EXPECT_EQ(RM_mplGetRouteControl(host, name, &route, &readControl, SIZE_FOR_ONE_PATH), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(RM_mplGetRouteControl(host, name, &route, &readControl, sizeof readControl), RM_STATUS_OK);
    EXPECT_EQ(hexText(&readControl, sizeof readControl), hexText(&control, sizeof control))
        << "the record that was written must be read again";

    // The driver also stores a set that counts more paths than it has slots.
    control.set.pathCount = MPL_MAX_PATHS + 1;
    EXPECT_EQ(RM_mplSetRouteControl(host, name, &route, &control), RM_STATUS_OK);
    EXPECT_EQ(RM_mplGetRouteControl(host, name, &route, &readControl, sizeof readControl), RM_STATUS_OK);
    EXPECT_EQ(readControl.set.pathCount, MPL_MAX_PATHS) << "callers must not read behind the last slot";

    // Change the state of path 38, and read its status. The last value of the status is 109 for path 0, 209 for path 1,
    // and so on.
    constexpr uint32_t CHANGE_STATE = 1, NEW_STATE = 5, LAST_VALUE_OF_PATH_38 = 3909;
    mplPathStatus status{.size = sizeof status, .item = CHANGE_STATE, .state = NEW_STATE};
    EXPECT_EQ(RM_mplSetPathStatus(host, name, &route, &path38.pathId, &status), RM_STATUS_OK);
    status = {};
    EXPECT_EQ(RM_mplGetPathStatus(host, name, &path38.pathId, &device, &status), RM_STATUS_OK);
    EXPECT_EQ(status.state, NEW_STATE);
    EXPECT_EQ(status.values[4], LAST_VALUE_OF_PATH_38);

    // Read the description of a path. It contains three texts: the name of the path, and the SCSI address and the
    // device name of its disk.
    mplPathInfo info{};
    EXPECT_EQ(RM_mplGetPathInfo(host, name, &path38.pathId, &device, &info), RM_STATUS_OK);
    EXPECT_STREQ(info.shortText, "path 38");
    const char *const scsiAddress = info.middleText, *const deviceName = info.longText;
    char udevName[256];
    EXPECT_EQ(RM_getUdevDeviceName(host, name, scsiAddress, udevName), RM_STATUS_OK);
    EXPECT_STREQ(udevName, deviceName);
    constexpr char UNKNOWN_DISK[] = "99:0:0:0";
    EXPECT_EQ(RM_getUdevDeviceName(host, name, UNKNOWN_DISK, udevName), RM_STATUS_ERROR_NO_ENTITY);
    EXPECT_STREQ(udevName, "");

    // Export two paths, and import them again. A path that a route uses cannot be exported.
    const mplIdentifier noOwner = {};
    EXPECT_EQ(RM_mplExportPaths(host, name, createPathList(noOwner, {path38}).get()), RM_STATUS_ERROR_DUPLICATE);
    EXPECT_EQ(RM_mplExportPaths(host, name, createPathList(noOwner, {path0, all[1]}).get()), RM_STATUS_OK);
    EXPECT_THAT(getPathNumbers(readExportedPaths()), ElementsAre(0, 1));
    EXPECT_THAT(getPathNumbers(readPathsOfDevice(device, EXPORTED)), ElementsAre(0));
    EXPECT_EQ(RM_mplImportPaths(host, name, createPathList(noOwner, readExportedPaths()).get()), RM_STATUS_OK);
    EXPECT_THAT(readExportedPaths(), IsEmpty());

    // Remove the route. All paths are free again.
    int32_t count = 0;
    EXPECT_EQ(RM_mplGetRouteListCount(host, name, &count), RM_STATUS_OK);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(RM_mplDeleteRoute(host, name, &route), RM_STATUS_OK);
    EXPECT_EQ(RM_mplDeleteRoute(host, name, &route), RM_STATUS_ERROR_NO_ENTITY);
    EXPECT_EQ(RM_mplGetFreePathListCount(host, name, &count), RM_STATUS_OK);
    EXPECT_EQ(uint32_t(count), ALL_PATHS);
}

TEST_F(Multipath, ReadsLongListOfRoutesWithTwoRequests)
{
    constexpr uint32_t ROUTES = 70;  // a reply contains up to 61 complete routes
    agent->sendOrder("routes " + std::to_string(ROUTES));
    const auto list = makeEntryList(&mplRouteList::routeCount, ROUTES);
    ASSERT_EQ(RM_mplGetRouteList(host, name, list.get()), RM_STATUS_OK);
    for (uint32_t i = 0; i < ROUTES; ++i) {
        EXPECT_EQ(getIdentifierText(list->entries[i].routeId), "route " + std::to_string(i));
        EXPECT_EQ(getIdentifierText(list->entries[i].validationId), "device " + std::to_string(i));
    }

    // The first reply ends within a route, at the offset 0x2390 of the list. The second request reads the rest of the
    // list from this offset on. Its other bytes are not used.
    const std::string offset = "00002390";
    constexpr size_t PAYLOAD = 108, UNUSED_BYTES = 156;
    const auto received = agent->receivedRequests();
    ASSERT_EQ(received.size(), 2u);
    EXPECT_EQ(formatHex(received[1].substr(PAYLOAD)), offset + formatHex(std::string(UNUSED_BYTES, '\0')));

    EXPECT_EQ(RM_mplGetFreeRouteList(host, name, list.get()), RM_STATUS_ERROR_BAD_DATA)
        << "this function reads only one reply";
}

TEST_F(Multipath, ReportsCapacityIfListIsTooSmall)
{
    // Empty lists
    testCapacities("no routes", &mplRouteList::routeCount, RM_mplGetRouteList, 0);
    testCapacities("no free routes", &mplRouteList::routeCount, RM_mplGetFreeRouteList, 0);
    testCapacities("no paths", &mplPathList::pathCount, RM_mplGetExportedPaths, 0);

    // Lists of the whole host
    agent->sendOrder("routes 5");
    testCapacities("routes", &mplRouteList::routeCount, RM_mplGetRouteList, 5);
    testCapacities("free routes", &mplRouteList::routeCount, RM_mplGetFreeRouteList, 5);
    testCapacities("paths", &mplPathList::pathCount, RM_mplGetFreePathList, ALL_PATHS);
    testCapacities("ports", &_RM_MPL_PORT_LIST::count, RM_mplGetPortList, 5);
    testCapacities("control types", &_RM_MPL_CONTROL_TYPES::count, RM_mplGetRouteControlTypes, 3);

    // An empty list of paths can also be exported. This changes nothing.
    const mplIdentifier noOwner = {};
    EXPECT_EQ(RM_mplExportPaths(host, name, createPathList(noOwner, {}).get()), RM_STATUS_OK);

    // The five paths of one device, which are free at first
    agent->sendOrder("routes 0");
    const mplIdentifier device = readFreePaths().at(0).validationId;
    const Paths paths = readPathsOfDevice(device, FREE);
    testCapacities("free paths of a device", &mplPathList::pathCount,
                   readPathsOf(device, RM_mplGetDevicePathList, FREE), 5);

    // The same paths after they have been exported
    ASSERT_EQ(RM_mplExportPaths(host, name, createPathList(noOwner, paths).get()), RM_STATUS_OK);
    testCapacities("exported paths", &mplPathList::pathCount, RM_mplGetExportedPaths, 5);
    testCapacities("exported paths of a device", &mplPathList::pathCount,
                   readPathsOf(device, RM_mplGetDevicePathList, EXPORTED), 5);
    // The same paths as members of a route. The import makes them free again, so that a route can use them.
    const mplRouteControl control{.controlType = MPL_CONTROL_ONE_PATH, .primary = {paths[0].pathId, device}};
    ASSERT_EQ(RM_mplImportPaths(host, name, createPathList(noOwner, paths).get()), RM_STATUS_OK);
    ASSERT_EQ(RM_mplCreateRoute(host, name, createPathList(route, paths).get(), &control), RM_STATUS_OK);
    testCapacities("paths of a route", &mplPathList::pathCount, readPathsOf(route, RM_mplGetPathList), 5);

    // The driver has nine parameters. If the list is too small, the status depends on whether its capacity is 0.
    const std::pair<uint32_t, RM_STATUS> CAPACITIES[] = {{0, RM_STATUS_ERROR},
                                                         {1, RM_STATUS_ERROR_NOT_SUPPORTED},
                                                         {8, RM_STATUS_ERROR_NOT_SUPPORTED},
                                                         {9, RM_STATUS_OK}};
    for (const auto& [capacity, status] : CAPACITIES) {
        const auto parameters = std::make_unique<mplCfgParamEntry[]>(capacity);
        uint32_t count = capacity;
        EXPECT_EQ(RM_mplGetCfgParam(host, name, parameters.get(), &count), status) << "capacity " << capacity;
    }
}

TEST_F(Multipath, ReadsDriverVersionParametersAndPortNumbers)
{
    // `host` is a remote host with a multipath driver.
    constexpr int32_t PATHS_BY_WWPN = 4;  // how the multipath driver identifies paths
    int32_t pathType = 0;
    char version[256];
    EXPECT_EQ(RM_IsHostRendlowEnabled(host, name, &pathType, version), RM_STATUS_OK);
    EXPECT_EQ(pathType, PATHS_BY_WWPN);
    EXPECT_STREQ(version, "Rendlow 2.2.44");

    // Two of the nine parameters are changed. A list with a capacity of eight is too small.
    constexpr uint32_t HEARTBEAT_INTERVAL = 255, HEARTBEAT_FAILURES = 7;
    constexpr RM_STATUS LIST_TOO_SMALL = RM_STATUS_ERROR_NOT_SUPPORTED;  // as for all multipath functions
    EXPECT_EQ(RM_mplSetCfgParam(host, name, HEARTBEAT_INTERVAL, HEARTBEAT_FAILURES), RM_STATUS_OK);
    constexpr size_t INTERVAL = 1, FAILURES = 3, LAST = 8;  // the indices of three parameters
    mplCfgParamEntry params[9];
    uint32_t count = 8;
    EXPECT_EQ(RM_mplGetCfgParam(host, name, params, &count), LIST_TOO_SMALL);
    count = std::size(params);
    ASSERT_EQ(RM_mplGetCfgParam(host, name, params, &count), RM_STATUS_OK);
    EXPECT_STREQ(params[INTERVAL].name, "hbeat-interval");
    EXPECT_EQ(params[INTERVAL].value, HEARTBEAT_INTERVAL);
    EXPECT_STREQ(params[FAILURES].name, "hbeat-fail");
    EXPECT_EQ(params[FAILURES].value, HEARTBEAT_FAILURES);
    EXPECT_STREQ(params[LAST].name, "queue-depth");

    // Despite their prefix "mpl", the next two functions use the driver of the adapter. So they also work on this host,
    // which has no multipath driver. The port has the number 3 on both hosts.
    constexpr int32_t THIRD_INSTANCE = 3, UNKNOWN_INSTANCE = 99;
    for (const HBA_NAME& port : {remoteWwpnOf(this->port(SILVAR)), wwpnOf(this->port(SILVAR))}) {
        int32_t instance = 0;
        EXPECT_EQ(RM_mplGetAdapterDriverDeviceInstance(host, port, &instance), RM_STATUS_OK);
        EXPECT_EQ(instance, THIRD_INSTANCE);
        HBA_NAME portOfInstance{};
        EXPECT_EQ(RM_mplGetAdapterWwn(host, port, THIRD_INSTANCE, &portOfInstance), RM_STATUS_OK);
        EXPECT_EQ(portOfInstance, port);
        EXPECT_EQ(RM_mplGetAdapterWwn(host, port, UNKNOWN_INSTANCE, &portOfInstance), RM_STATUS_ERROR);
    }

    // RM_mplGetFreePathList() is not supported for local ports, because this host has no multipath driver. It sends no
    // request to the agent.
    agent->replyNormally();
    const PathList list = createPathList(route, {});
    EXPECT_EQ(RM_mplGetFreePathList(host, wwpnOf(port(DIREZOV_G5)), list.get()), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(getIdentifierText(list->routeId), "") << "the list must be cleared";

    // RM_mplCommitRouteToNonvolatileStorage() is not supported for any port. So it sends no request for a remote port
    // either.
    EXPECT_EQ(RM_mplCommitRouteToNonvolatileStorage(host, name, &route), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_THAT(agent->receivedRequests(), IsEmpty());
}
