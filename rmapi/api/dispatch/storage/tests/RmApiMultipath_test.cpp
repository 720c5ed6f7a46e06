// run: simhost --scenario storage.scn --net storage=10.60.0.1
#include <gmock/gmock.h>

#include "RmMultipath.h"
#include "simulation/testing/EitherHostTest.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Paths = std::vector<mplPathEntry>;
using PathList = EntryList<mplPathList>;

// The paths that the multipath driver of the remote host reports: one for each LUN up to 255 of each target.
constexpr uint32_t ALL_PATHS = 2 * 38 + 3 * 4;

// The owner of a list is a route or a device.
PathList createPathList(const mplIdentifier& owner, const Paths& paths)
{
    PathList list = makeEntryList(&mplPathList::pathCount, uint32_t(paths.size()));
    list->routeId = owner;
    std::ranges::copy(paths, list->entries);
    return list;
}

std::string textOf(const mplIdentifier& id)
{
    return reinterpret_cast<const char*>(id.value);
}

class Multipath : public TwoHostsTest {
protected:
    // Selects which paths of a device the driver lists: those that are exported, or those that no route uses.
    enum DevicePaths : int32_t { EXPORTED = 0, FREE = 1 };

    template <typename Read>
    static Paths readPaths(Read read, const mplIdentifier& owner = {})
    {
        constexpr size_t CAPACITY = 100;
        const PathList list = createPathList(owner, Paths(CAPACITY));
        EXPECT_EQ(read(list.get()), RM_STATUS_OK);
        return {list->entries, list->entries + list->pathCount};
    }
    Paths pathsOfDevice(const mplIdentifier& device, DevicePaths selector) const
    {
        const Paths paths =
            readPaths([&](auto* list) { return RM_mplGetDevicePathList(host, name, list, selector); }, device);
        int32_t count = -1;
        EXPECT_EQ(RM_mplGetDevicePathListCount(host, name, &device, &count, selector), RM_STATUS_OK);
        EXPECT_EQ(size_t(count), paths.size());
        return paths;
    }
    Paths freePaths() const
    {
        return readPaths([&](auto* list) { return RM_mplGetFreePathList(host, name, list); });
    }
    Paths exportedPaths() const
    {
        return readPaths([&](auto* list) { return RM_mplGetExportedPaths(host, name, list); });
    }
    Paths pathsOfRoute() const
    {
        return readPaths([&](auto* list) { return RM_mplGetPathList(host, name, list); }, route);
    }
    static std::vector<uint32_t> pathNumbers(const Paths& paths, uint32_t flags = MPL_PATH_VALID)
    {
        std::vector<uint32_t> numbers;
        for (const mplPathEntry& path : paths)
            if (path.pathFlags & flags)
                numbers.push_back(path.pathWord);
        return numbers;
    }

    const HBA_NAME host = startRemoteHost(), name = remoteWwpnOf(port(0xE200));
    const mplIdentifier route = {.idType = MPL_ID_TEXT, .value = "payroll"};
};

}  // namespace

TEST_F(Multipath, CreatesChangesAndRemovesRoute)
{
    const Paths all = freePaths();
    ASSERT_EQ(all.size(), ALL_PATHS) << "the list arrives in two replies";
    EXPECT_EQ(all[1].pathId.idType, MPL_ID_FC_PATH);
    EXPECT_EQ(hexText(all[1].pathId.value, 17), formatHex(name) + formatHex(targetWwpn(port(0xE200), 0)) + "01");
    const mplIdentifier device = all[0].validationId;
    const Paths paths = pathsOfDevice(device, FREE);
    ASSERT_THAT(pathNumbers(paths), ElementsAre(0, 38, 76, 80, 84));

    // Create a route with a primary path. Then add and remove some paths.
    mplRouteControl control{
        .controlType = MPL_CONTROL_ONE_PATH, .optionBits = 0x3, .primary = {paths[1].pathId, device}};
    ASSERT_EQ(RM_mplCreateRoute(host, name, createPathList(route, {paths[0], paths[1]}).get(), &control), RM_STATUS_OK);
    EXPECT_EQ(RM_mplCreateRoute(host, name, createPathList(route, {paths[2]}).get(), &control),
              RM_STATUS_ERROR_DUPLICATE);
    EXPECT_EQ(RM_mplAddPathListToRoute(host, name, createPathList(route, {paths[2], paths[3]}).get()), RM_STATUS_OK);
    EXPECT_EQ(RM_mplRemovePathListFromRoute(host, name, createPathList(route, {paths[0]}).get()), RM_STATUS_OK);
    EXPECT_THAT(pathNumbers(pathsOfRoute()), ElementsAre(38, 76, 80));
    EXPECT_THAT(pathNumbers(pathsOfRoute(), MPL_PATH_PRIMARY), ElementsAre(38));

    // Let the route use a set of paths instead of one path.
    constexpr uint32_t SIZE_FOR_ONE_PATH = 160;
    control = {.controlType = MPL_CONTROL_PATH_SET, .optionBits = 0x21, .set = {.pathCount = 1}};
    control.set.slots[7] = {1, 0, paths[2].pathId, device};
    EXPECT_EQ(RM_mplSetRouteControl(host, name, &route, &control), RM_STATUS_OK);
    mplRouteControl read{};
    EXPECT_EQ(RM_mplGetRouteControl(host, name, &route, &read, SIZE_FOR_ONE_PATH), RM_STATUS_ERROR_BAD_DATA);
    EXPECT_EQ(RM_mplGetRouteControl(host, name, &route, &read, sizeof read), RM_STATUS_OK);
    EXPECT_EQ(memcmp(&read, &control, sizeof read), 0);

    // Change the status of a path, and read what the driver reports about this path.
    mplPathStatus status{.size = sizeof status, .item = 1, .state = 5};
    EXPECT_EQ(RM_mplSetPathStatus(host, name, &route, &paths[1].pathId, &status), RM_STATUS_OK);
    EXPECT_EQ(RM_mplGetPathStatus(host, name, &paths[1].pathId, &device, &(status = {})), RM_STATUS_OK);
    EXPECT_EQ(std::pair(status.state, status.values[4]), std::pair(5u, 3909u));
    mplPathInfo info{};
    EXPECT_EQ(RM_mplGetPathInfo(host, name, &paths[1].pathId, &device, &info), RM_STATUS_OK);
    EXPECT_STREQ(info.shortText, "path 38");
    char udevName[256];
    EXPECT_EQ(RM_getUdevDeviceName(host, name, info.middleText, udevName), RM_STATUS_OK);
    EXPECT_STREQ(udevName, info.longText);
    EXPECT_EQ(RM_getUdevDeviceName(host, name, "99:0:0:0", udevName), RM_STATUS_ERROR_NO_ENTITY);
    EXPECT_STREQ(udevName, "");

    // Export two paths, and import them again. A path that a route uses cannot be exported.
    EXPECT_EQ(RM_mplExportPaths(host, name, createPathList({}, {paths[1]}).get()), RM_STATUS_ERROR_DUPLICATE);
    EXPECT_EQ(RM_mplExportPaths(host, name, createPathList({}, {paths[0], all[1]}).get()), RM_STATUS_OK);
    EXPECT_THAT(pathNumbers(exportedPaths()), ElementsAre(0, 1));
    EXPECT_THAT(pathNumbers(pathsOfDevice(device, EXPORTED)), ElementsAre(0));
    EXPECT_EQ(RM_mplImportPaths(host, name, createPathList({}, exportedPaths()).get()), RM_STATUS_OK);
    EXPECT_THAT(exportedPaths(), IsEmpty());

    // Remove the route. Its paths are free again.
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
    constexpr uint32_t ROUTES = 70;  // a reply contains up to 61 routes
    constexpr size_t REQUEST_PAYLOAD = 108;
    agent->sendOrder("routes " + std::to_string(ROUTES));
    const auto list = makeEntryList(&mplRouteList::routeCount, ROUTES);
    ASSERT_EQ(RM_mplGetRouteList(host, name, list.get()), RM_STATUS_OK);
    for (uint32_t i = 0; i < ROUTES; ++i) {
        EXPECT_EQ(textOf(list->entries[i].routeId), "route " + std::to_string(i));
        EXPECT_EQ(textOf(list->entries[i].validationId), "device " + std::to_string(i));
    }
    const auto received = agent->receivedRequests();
    ASSERT_EQ(received.size(), 2u);
    EXPECT_EQ(formatHex(received[1].substr(REQUEST_PAYLOAD)), "00002390" + std::string(2 * 156, '0'))
        << "the second request must ask for the bytes from 0x2390 on, which is within the 62nd route";

    EXPECT_EQ(RM_mplGetFreeRouteList(host, name, list.get()), RM_STATUS_ERROR_BAD_DATA)
        << "this function reads only one reply";
}

// Each buffer has exactly the size of its list. So the address sanitizer finds each write beyond the end.
TEST_F(Multipath, ReportsCapacityIfListIsTooSmall)
{
    const auto check = [&]<typename List>(const char* what, uint32_t List::*count, auto read, uint32_t needed) {
        for (const uint32_t capacity : {0u, 1u, needed ? needed - 1 : 2, needed}) {
            const EntryList<List> list = makeEntryList(count, capacity);
            EXPECT_EQ(read(host, name, list.get()), capacity < needed ? RM_STATUS_ERROR_NOT_SUPPORTED : RM_STATUS_OK)
                << what << " " << capacity;
            EXPECT_EQ((*list).*count, needed) << what << " " << capacity;
        }
    };
    check("no routes", &mplRouteList::routeCount, RM_mplGetRouteList, 0);
    check("no free routes", &mplRouteList::routeCount, RM_mplGetFreeRouteList, 0);
    check("no paths", &mplPathList::pathCount, RM_mplGetExportedPaths, 0);
    agent->sendOrder("routes 5");
    check("routes", &mplRouteList::routeCount, RM_mplGetRouteList, 5);
    check("free routes", &mplRouteList::routeCount, RM_mplGetFreeRouteList, 5);
    check("paths", &mplPathList::pathCount, RM_mplGetFreePathList, ALL_PATHS);
    check("ports", &_RM_MPL_PORT_LIST::count, RM_mplGetPortList, 5);
    check("control types", &_RM_MPL_CONTROL_TYPES::count, RM_mplGetRouteControlTypes, 3);
    EXPECT_EQ(RM_mplExportPaths(host, name, createPathList({}, {}).get()), RM_STATUS_OK);

    // The five paths of one device: free, exported, and in a route.
    agent->sendOrder("routes 0");
    const mplIdentifier device = freePaths().at(0).validationId;
    const Paths paths = pathsOfDevice(device, FREE);
    const auto readWithOwner = [](const mplIdentifier& owner, auto read, auto... selector) {
        return [=](HBA_NAME host, HBA_NAME port, mplPathList* list) {
            list->routeId = owner;
            return read(host, port, list, selector...);
        };
    };
    check("free paths of a device", &mplPathList::pathCount, readWithOwner(device, RM_mplGetDevicePathList, FREE), 5);
    ASSERT_EQ(RM_mplExportPaths(host, name, createPathList({}, paths).get()), RM_STATUS_OK);
    check("exported paths", &mplPathList::pathCount, RM_mplGetExportedPaths, 5);
    check("exported paths of a device", &mplPathList::pathCount,
          readWithOwner(device, RM_mplGetDevicePathList, EXPORTED), 5);
    const mplRouteControl control{.controlType = MPL_CONTROL_ONE_PATH, .primary = {paths[0].pathId, device}};
    ASSERT_EQ(RM_mplImportPaths(host, name, createPathList({}, paths).get()), RM_STATUS_OK);
    ASSERT_EQ(RM_mplCreateRoute(host, name, createPathList(route, paths).get(), &control), RM_STATUS_OK);
    check("paths of a route", &mplPathList::pathCount, readWithOwner(route, RM_mplGetPathList), 5);

    // The driver has nine parameters.
    for (auto [capacity, status] : {std::pair{0u, RM_STATUS_ERROR},
                                    {1, RM_STATUS_ERROR_NOT_SUPPORTED},
                                    {8, RM_STATUS_ERROR_NOT_SUPPORTED},
                                    {9, RM_STATUS_OK}}) {
        const auto parameters = std::make_unique<mplCfgParamEntry[]>(capacity);
        EXPECT_EQ(RM_mplGetCfgParam(host, name, parameters.get(), &capacity), status) << capacity;
    }
}

TEST_F(Multipath, ReadsVersionAndParametersOfDriver)
{
    int32_t number = 0;
    char version[256];
    EXPECT_EQ(RM_IsHostRendlowEnabled(host, name, &number, version), RM_STATUS_OK);
    EXPECT_EQ(number, 4);
    EXPECT_STREQ(version, "Rendlow 2.2.44");

    EXPECT_EQ(RM_mplSetCfgParam(host, name, 255, 7), RM_STATUS_OK);
    mplCfgParamEntry params[9];
    uint32_t count = 8;
    EXPECT_EQ(RM_mplGetCfgParam(host, name, params, &count), RM_STATUS_ERROR_NOT_SUPPORTED);
    count = std::size(params);
    ASSERT_EQ(RM_mplGetCfgParam(host, name, params, &count), RM_STATUS_OK);
    EXPECT_EQ(params[1].name + std::to_string(params[1].value), "hbeat-interval255");
    EXPECT_EQ(params[3].name + std::to_string(params[3].value), "hbeat-fail7");
    EXPECT_STREQ(params[8].name, "queue-depth");

    // The third instance of the adapter driver, on the remote host and on this host.
    for (const HBA_NAME& third : {remoteWwpnOf(port(0xE100)), wwpnOf(port(0xE100))}) {
        HBA_NAME found{};
        EXPECT_EQ(RM_mplGetAdapterDriverDeviceInstance(host, third, &number), RM_STATUS_OK);
        EXPECT_EQ(number, 3);
        EXPECT_EQ(RM_mplGetAdapterWwn(host, third, 3, &found), RM_STATUS_OK);
        EXPECT_EQ(found, third);
        EXPECT_EQ(RM_mplGetAdapterWwn(host, third, 99, &found), RM_STATUS_ERROR);
    }

    // For a local port, no request is sent.
    agent->sendOrder("normal");
    const PathList list = createPathList(route, {});
    EXPECT_EQ(RM_mplGetFreePathList(host, wwpnOf(port(0xE200)), list.get()), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(textOf(list->routeId), "");
    EXPECT_EQ(RM_mplCommitRouteToNonvolatileStorage(host, name, &route), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_THAT(agent->receivedRequests(), IsEmpty());
}
