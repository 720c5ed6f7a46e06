// Measures how long natives take to read the configuration of a host with many routes, and the route to its last
// device. For comparison, the benchmark also sends the requests for the device without the native.
//
//     simhost --net jni-multipath-bench=10.164.0.1 -- jni_multipath_bench
#include <benchmark/benchmark.h>

#include "RmMultipath.h"
#include "common/Bytes.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "simulation/testing/Java.h"
#include "simulation/testing/TestAgent.h"

namespace {

using sim::FrontEnd;

constexpr HBA_NAME PORT{{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};
constexpr uint32_t MAX_ROUTES = 2048;

// Prepares a remote host with this number of routes, free paths and exported paths. Its multipath driver is of a type
// without udev names, so the natives do not request these names.
HBA_NAME prepareHost(int64_t routes)
{
    static const sim::TestAgent agent = [] {
        FrontEnd::startVmWithoutJniChecks();
        FrontEnd::callNative("JniLoadRmApi");
        return sim::TestAgent("jni-multipath-bench=10.164.0.2", "adapterctl set 0 multipath.type 3", "multipath.scn");
    }();
    agent.sendOrder("crowd " + std::to_string(routes));  // creates the routes and the paths
    return agent.host();
}

template <typename Call>
void measureCall(benchmark::State& state, Call call)
{
    for (auto _ : state)
        if (call() != 0)
            state.SkipWithError("the call failed");
}

void readConfigurationOfHost(benchmark::State& state)
{
    const HBA_NAME host = prepareHost(state.range());
    measureCall(state, [&] {
        return FrontEnd::callNative("JniGetHostMpConfig", {host, PORT, FrontEnd::createObject("RendlowTemplate")})
            .number();
    });
    state.SetComplexityN(state.range());
}
BENCHMARK(readConfigurationOfHost)
    ->RangeMultiplier(4)
    ->Range(128, MAX_ROUTES)
    ->Complexity(benchmark::oN)
    ->UseRealTime();

void readRouteToLastDevice(benchmark::State& state)
{
    const HBA_NAME host = prepareHost(MAX_ROUTES);
    // The remote host has a target for each route. The name of a target is the index of its route.
    HBA_NAME target;
    storeLe<uint64_t>(&target, MAX_ROUTES - 1);
    measureCall(state, [&] {
        constexpr int TARGET_NUMBER = 0, LUN = 0, UNUSED = 0;
        constexpr bool SELECT_HOST_AND_DISK = false;  // with `true`, the native would not read the route
        const sim::Java view = FrontEnd::createObject("RendlowTemplate");
        return FrontEnd::callNative("JniGetTargetMpRouteInfo",
                                    {host, PORT, target, TARGET_NUMBER, LUN, UNUSED, view, SELECT_HOST_AND_DISK})
            .number();
    });
}
BENCHMARK(readRouteToLastDevice)->UseRealTime();

// Sends the same requests as JniGetTargetMpRouteInfo, the native that readRouteToLastDevice() measures. This native
// reads the routes twice: first it searches them for the device, and then it shows the route to this device.
void readRouteToLastDeviceWithoutNative(benchmark::State& state)
{
    const HBA_NAME host = prepareHost(MAX_ROUTES);
    const auto routes = makeEntryList(&mplRouteList::routeCount, MAX_ROUTES);
    const auto paths = makeEntryList(&mplPathList::pathCount, MAX_ROUTES);
    int32_t number;
    char version[256];
    const auto readRoutes = [&] {
        return RM_mplGetRouteListCount(host, PORT, &number) | RM_mplGetRouteList(host, PORT, routes.get());
    };
    const auto readPaths = [&](auto read, const mplIdentifier& owner, uint32_t capacity) {
        paths->routeId = owner;
        paths->pathCount = capacity;
        return read(host, PORT, paths.get());
    };
    // Each call returns 0 if it succeeds. So if one of them fails, the combined status is not 0.
    measureCall(state, [&] {
        // Read the paths of all routes. The native searches them for the device.
        RM_STATUS status = RM_IsHostRendlowEnabled(host, PORT, &number, version) | readRoutes();
        for (uint32_t i = 0; i < MAX_ROUTES; ++i)
            status |= readPaths(RM_mplGetPathList, routes->entries[i].routeId, MPL_MAX_PATHS);
        // Read the paths in the route to this device, which is the last route. Then read the free paths and the
        // exported paths.
        status |= readRoutes() | readPaths(RM_mplGetPathList, routes->entries[MAX_ROUTES - 1].routeId, MPL_MAX_PATHS);
        status |= RM_mplGetFreePathListCount(host, PORT, &number) | readPaths(RM_mplGetFreePathList, {}, MAX_ROUTES);
        // Like the native, read the exported paths with two calls. The first call has a buffer for only one path, and
        // fails, but returns the number of paths.
        readPaths(RM_mplGetExportedPaths, {}, 1);
        return status | readPaths(RM_mplGetExportedPaths, {}, MAX_ROUTES);
    });
}
BENCHMARK(readRouteToLastDeviceWithoutNative)->UseRealTime();

}  // namespace
