// The view of a host as its routes grow, and that of the last device beside its requests made bare. Run on a simulated
// host:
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
constexpr uint32_t MOST = 2048;

// With so many routes, free and exported paths. It is of the type without udev names.
HBA_NAME crowdedHost(int64_t routes)
{
    static const sim::TestAgent agent = [] {
        FrontEnd::startUncheckedVm();
        FrontEnd::callNative("JniLoadRmApi");
        return sim::TestAgent("jni-multipath-bench=10.164.0.2", "adapterctl set 0 multipath.type 3", "multipath.scn");
    }();
    agent.sendOrder("crowd " + std::to_string(routes));
    return agent.host();
}

template <typename Call>
void repeat(benchmark::State& state, Call call)
{
    for (auto _ : state)
        if (call() != 0)
            state.SkipWithError("the call failed");
}

void hostView(benchmark::State& state)
{
    const HBA_NAME host = crowdedHost(state.range());
    repeat(state, [&] {
        return FrontEnd::callNative("JniGetHostMpConfig", {host, PORT, FrontEnd::createObject("RendlowTemplate")})
            .number();
    });
    state.SetComplexityN(state.range());
}
BENCHMARK(hostView)->RangeMultiplier(4)->Range(128, MOST)->Complexity(benchmark::oN)->UseRealTime();

void lastDevice(benchmark::State& state)
{
    const HBA_NAME host = crowdedHost(MOST);
    HBA_NAME target;
    storeLe<uint64_t>(&target, MOST - 1);
    repeat(state, [&] {
        const sim::Java view = FrontEnd::createObject("RendlowTemplate");
        return FrontEnd::callNative("JniGetTargetMpRouteInfo", {host, PORT, target, 0, 0, 0, view, false}).number();
    });
}
BENCHMARK(lastDevice)->UseRealTime();

void bareRequestsOfLastDevice(benchmark::State& state)
{
    const HBA_NAME host = crowdedHost(MOST);
    const auto routes = makeEntryList(&mplRouteList::routeCount, MOST);
    const auto paths = makeEntryList(&mplPathList::pathCount, MOST);
    int32_t number;
    char version[256];
    const auto readRoutes = [&] {
        return RM_mplGetRouteListCount(host, PORT, &number) | RM_mplGetRouteList(host, PORT, routes.get());
    };
    const auto readPaths = [&](auto read, const mplIdentifier& owner, uint32_t room) {
        paths->routeId = owner;
        paths->pathCount = room;
        return read(host, PORT, paths.get());
    };
    repeat(state, [&] {
        RM_STATUS failed = RM_IsHostRendlowEnabled(host, PORT, &number, version) | readRoutes();
        for (uint32_t place = 0; place < MOST; ++place)
            failed |= readPaths(RM_mplGetPathList, routes->entries[place].routeId, MPL_MAX_PATHS);
        failed |= readRoutes() | readPaths(RM_mplGetPathList, routes->entries[MOST - 1].routeId, MPL_MAX_PATHS);
        failed |= RM_mplGetFreePathListCount(host, PORT, &number) | readPaths(RM_mplGetFreePathList, {}, MOST);
        readPaths(RM_mplGetExportedPaths, {}, 1);
        return failed | readPaths(RM_mplGetExportedPaths, {}, MOST);
    });
}
BENCHMARK(bareRequestsOfLastDevice)->UseRealTime();

}  // namespace
