// Measures how long it takes to read a trunk. Compare a host with 256 ports and a host with few ports:
//
//     simhost --scenario 256_trunk_ports.scn -- rmapi_config_links_bench
//     simhost --scenario trunks.scn -- rmapi_config_links_bench
#include <benchmark/benchmark.h>

#include "RmParams.h"
#include "simulation/testing/LocalAdapters.h"

static void readTrunkInfo(benchmark::State& state)
{
    initializeLocalAdapters();
    // Commands to a simulated adapter take almost no time. With this delay, the result shows how many commands are
    // sent.
    sim::injectFault({.times = sim::ALL_CALLS, .delayMs = 1, .callTakesEffect = true});
    constexpr HBA_NAME LOCAL_HOST = {};
    for (auto _ : state) {
        RM_TRUNK_INFO info{.version = TRUNK_INFO_WITH_LINK_MAP};
        if (RM_GetTrunkInfo(LOCAL_HOST, _gBoardNumberMap[0].wwpn, &info) != RM_STATUS_OK)
            state.SkipWithError("the trunk cannot be read");
    }
    sim::removeAllFaults();
}
BENCHMARK(readTrunkInfo)->UseRealTime()->Iterations(100)->Unit(benchmark::kMillisecond);
