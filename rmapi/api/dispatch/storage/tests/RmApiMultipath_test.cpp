// run: simhost --scenario storage.scn --net storage=10.60.0.1
#include <gmock/gmock.h>

#include "RmMultipath.h"
#include "simulation/testing/EitherHostTest.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Paths = std::vector<mplPathEntry>;
using PathList = EntryList<mplPathList>;

// Those of the scenario's LUNs up to 255.
constexpr uint32_t ALL_PATHS = 2 * 38 + 3 * 4;

PathList listOf(const mplIdentifier& owner, const Paths& paths)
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
    template <typename Read>
    static Paths pathsBy(Read read, const mplIdentifier& owner = {})
    {
        const PathList list = listOf(owner, Paths(100));
        EXPECT_EQ(read(list.get()), 0u);
        return {list->entries, list->entries + list->pathCount};
    }
    Paths ofDevice(const mplIdentifier& device, int32_t selector) const
    {
        const Paths paths =
            pathsBy([&](auto* list) { return RM_mplGetDevicePathList(host, name, list, selector); }, device);
        int32_t count = -1;
        EXPECT_EQ(RM_mplGetDevicePathListCount(host, name, &device, &count, selector), 0u);
        EXPECT_EQ(size_t(count), paths.size());
        return paths;
    }
    Paths free() const
    {
        return pathsBy([&](auto* list) { return RM_mplGetFreePathList(host, name, list); });
    }
    Paths exported() const
    {
        return pathsBy([&](auto* list) { return RM_mplGetExportedPaths(host, name, list); });
    }
    Paths ofRoute() const
    {
        return pathsBy([&](auto* list) { return RM_mplGetPathList(host, name, list); }, route);
    }
    static std::vector<uint32_t> numbers(const Paths& paths, uint32_t flags = MPL_PATH_VALID)
    {
        std::vector<uint32_t> all;
        for (const mplPathEntry& path : paths)
            if (path.pathFlags & flags)
                all.push_back(path.pathWord);
        return all;
    }

    const HBA_NAME host = startRemoteHost(), name = remoteWwpnOf(port(0xE200));
    const mplIdentifier route = {.idType = MPL_ID_TEXT, .value = "payroll"};
};

}  // namespace

TEST_F(Multipath, ARouteLivesItsLife)
{
    const Paths all = free();
    ASSERT_EQ(all.size(), ALL_PATHS) << "in two chunks";
    EXPECT_EQ(all[1].pathId.idType, MPL_ID_FC_PATH);
    EXPECT_EQ(hexText(all[1].pathId.value, 17), formatHex(name) + formatHex(targetWwpn(port(0xE200), 0)) + "01");
    const mplIdentifier device = all[0].validationId;
    const Paths paths = ofDevice(device, 1);
    ASSERT_THAT(numbers(paths), ElementsAre(0, 38, 76, 80, 84));

    mplRouteControl control{
        .controlType = MPL_CONTROL_ONE_PATH, .optionBits = 0x3, .primary = {paths[1].pathId, device}};
    ASSERT_EQ(RM_mplCreateRoute(host, name, listOf(route, {paths[0], paths[1]}).get(), &control), 0u);
    EXPECT_EQ(RM_mplCreateRoute(host, name, listOf(route, {paths[2]}).get(), &control), 120u);
    EXPECT_EQ(RM_mplAddPathListToRoute(host, name, listOf(route, {paths[2], paths[3]}).get()), 0u);
    EXPECT_EQ(RM_mplRemovePathListFromRoute(host, name, listOf(route, {paths[0]}).get()), 0u);
    EXPECT_THAT(numbers(ofRoute()), ElementsAre(38, 76, 80));
    EXPECT_THAT(numbers(ofRoute(), MPL_PATH_PRIMARY), ElementsAre(38));

    control = {.controlType = MPL_CONTROL_PATH_SET, .optionBits = 0x21, .set = {.pathCount = 1}};
    control.set.slots[7] = {1, 0, paths[2].pathId, device};
    EXPECT_EQ(RM_mplSetRouteControl(host, name, &route, &control), 0u);
    mplRouteControl read{};
    EXPECT_EQ(RM_mplGetRouteControl(host, name, &route, &read, 160), 188u);
    EXPECT_EQ(RM_mplGetRouteControl(host, name, &route, &read, sizeof read), 0u);
    EXPECT_EQ(memcmp(&read, &control, sizeof read), 0);

    mplPathStatus status{.size = sizeof status, .item = 1, .state = 5};
    EXPECT_EQ(RM_mplSetPathStatus(host, name, &route, &paths[1].pathId, &status), 0u);
    EXPECT_EQ(RM_mplGetPathStatus(host, name, &paths[1].pathId, &device, &(status = {})), 0u);
    EXPECT_EQ(std::pair(status.state, status.values[4]), std::pair(5u, 3909u));
    mplPathInfo info{};
    EXPECT_EQ(RM_mplGetPathInfo(host, name, &paths[1].pathId, &device, &info), 0u);
    EXPECT_STREQ(info.shortText, "path 38");
    char udevName[256];
    EXPECT_EQ(RM_getUdevDeviceName(host, name, info.middleText, udevName), 0u);
    EXPECT_STREQ(udevName, info.longText);
    EXPECT_EQ(RM_getUdevDeviceName(host, name, "99:0:0:0", udevName), 108u);
    EXPECT_STREQ(udevName, "");

    EXPECT_EQ(RM_mplExportPaths(host, name, listOf({}, {paths[1]}).get()), 120u) << "it is in a route";
    EXPECT_EQ(RM_mplExportPaths(host, name, listOf({}, {paths[0], all[1]}).get()), 0u);
    EXPECT_THAT(numbers(exported()), ElementsAre(0, 1));
    EXPECT_THAT(numbers(ofDevice(device, 0)), ElementsAre(0));
    EXPECT_EQ(RM_mplImportPaths(host, name, listOf({}, exported()).get()), 0u);
    EXPECT_THAT(exported(), IsEmpty());

    int32_t count = 0;
    EXPECT_EQ(RM_mplGetRouteListCount(host, name, &count), 0u);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(RM_mplDeleteRoute(host, name, &route), 0u);
    EXPECT_EQ(RM_mplDeleteRoute(host, name, &route), 108u);
    EXPECT_EQ(RM_mplGetFreePathListCount(host, name, &count), 0u);
    EXPECT_EQ(uint32_t(count), ALL_PATHS);
}

TEST_F(Multipath, SeventyRoutesTakeTwoExchanges)
{
    agent->sendOrder("routes 70");
    const auto list = makeEntryList(&mplRouteList::routeCount, 70);
    ASSERT_EQ(RM_mplGetRouteList(host, name, list.get()), 0u);
    for (uint32_t i = 0; i < 70; ++i) {
        EXPECT_EQ(textOf(list->entries[i].routeId), "route " + std::to_string(i));
        EXPECT_EQ(textOf(list->entries[i].validationId), "device " + std::to_string(i));
    }
    const auto received = agent->receivedRequests();
    ASSERT_EQ(received.size(), 2u);
    EXPECT_EQ(formatHex(received[1].substr(108)), "00002390" + std::string(2 * 156, '0')) << "within the 62nd";

    EXPECT_EQ(RM_mplGetFreeRouteList(host, name, list.get()), 188u) << "one reply holds only 61";
}

// In buffers of just that size, so that the sanitizer sees every byte too many.
TEST_F(Multipath, ListsStayWithinTheirRoom)
{
    const auto check = [&]<typename List>(const char* what, uint32_t List::*count, auto read, uint32_t needed) {
        for (const uint32_t room : {0u, 1u, needed ? needed - 1 : 2, needed}) {
            const EntryList<List> list = makeEntryList(count, room);
            EXPECT_EQ(read(host, name, list.get()), room < needed ? 2u : 0u) << what << " " << room;
            EXPECT_EQ((*list).*count, needed) << what << " " << room;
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
    EXPECT_EQ(RM_mplExportPaths(host, name, listOf({}, {}).get()), 0u);

    // Of the five paths of one device.
    agent->sendOrder("routes 0");
    const mplIdentifier device = free().at(0).validationId;
    const Paths paths = ofDevice(device, 1);
    const auto of = [](const mplIdentifier& owner, auto read, auto... selector) {
        return [=](HBA_NAME host, HBA_NAME port, mplPathList* list) {
            list->routeId = owner;
            return read(host, port, list, selector...);
        };
    };
    check("free paths of a device", &mplPathList::pathCount, of(device, RM_mplGetDevicePathList, 1), 5);
    ASSERT_EQ(RM_mplExportPaths(host, name, listOf({}, paths).get()), 0u);
    check("exported paths", &mplPathList::pathCount, RM_mplGetExportedPaths, 5);
    check("exported paths of a device", &mplPathList::pathCount, of(device, RM_mplGetDevicePathList, 0), 5);
    const mplRouteControl control{.controlType = MPL_CONTROL_ONE_PATH, .primary = {paths[0].pathId, device}};
    ASSERT_EQ(RM_mplImportPaths(host, name, listOf({}, paths).get()), 0u);
    ASSERT_EQ(RM_mplCreateRoute(host, name, listOf(route, paths).get(), &control), 0u);
    check("paths of a route", &mplPathList::pathCount, of(route, RM_mplGetPathList), 5);

    for (auto [room, status] : {std::pair{0u, 1u}, {1, 2}, {8, 2}, {9, 0}}) {
        const auto parameters = std::make_unique<mplCfgParamEntry[]>(room);
        EXPECT_EQ(RM_mplGetCfgParam(host, name, parameters.get(), &room), status) << room;
    }
}

TEST_F(Multipath, DriverTellsOfItself)
{
    int32_t number = 0;
    char version[256];
    EXPECT_EQ(RM_IsHostRendlowEnabled(host, name, &number, version), 0u);
    EXPECT_EQ(number, 4);
    EXPECT_STREQ(version, "Rendlow 2.2.44");

    EXPECT_EQ(RM_mplSetCfgParam(host, name, 255, 7), 0u);
    mplCfgParamEntry params[9];
    uint32_t count = 8;
    EXPECT_EQ(RM_mplGetCfgParam(host, name, params, &count), 2u);
    ASSERT_EQ(RM_mplGetCfgParam(host, name, params, &(count = 9)), 0u);
    EXPECT_EQ(params[1].name + std::to_string(params[1].value), "hbeat-interval255");
    EXPECT_EQ(params[3].name + std::to_string(params[3].value), "hbeat-fail7");
    EXPECT_STREQ(params[8].name, "queue-depth");

    for (const HBA_NAME& third : {remoteWwpnOf(port(0xE100)), wwpnOf(port(0xE100))}) {
        HBA_NAME found{};
        EXPECT_EQ(RM_mplGetAdapterDriverDeviceInstance(host, third, &number), 0u);
        EXPECT_EQ(number, 3);
        EXPECT_EQ(RM_mplGetAdapterWwn(host, third, 3, &found), 0u);
        EXPECT_EQ(found, third);
        EXPECT_EQ(RM_mplGetAdapterWwn(host, third, 99, &found), 1u);
    }

    agent->sendOrder("normal");
    const PathList list = listOf(route, {});
    EXPECT_EQ(RM_mplGetFreePathList(host, wwpnOf(port(0xE200)), list.get()), 2u) << "a port of this host";
    EXPECT_EQ(textOf(list->routeId), "");
    EXPECT_EQ(RM_mplCommitRouteToNonvolatileStorage(host, name, &route), 2u);
    EXPECT_THAT(agent->receivedRequests(), IsEmpty());
}
