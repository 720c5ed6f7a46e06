// What reading a trunk costs, with 1 ms for each command. Compare a host with 256 ports with a small one:
//
//     simhost --scenario 256_trunk_ports.scn -- rmapi_config_links_bench
//     simhost --scenario trunks.scn -- rmapi_config_links_bench
#include <benchmark/benchmark.h>

#include "RmParams.h"
#include "simulation/testing/LocalAdapters.h"

static void trunkInfo(benchmark::State& state)
{
    startLocalAdapters();
    sim::injectFault({.times = 0, .delayMs = 1, .takesEffect = true});
    for (auto _ : state) {
        RM_TRUNK_INFO info{.version = TRUNK_INFO_WITH_LINK_MAP};
        if (RM_GetTrunkInfo({}, _gBoardNumberMap[0].wwpn, &info) != RM_STATUS_OK)
            state.SkipWithError("the trunk cannot be read");
    }
    sim::removeAllFaults();
}
BENCHMARK(trunkInfo)->UseRealTime()->Iterations(100)->Unit(benchmark::kMillisecond);
