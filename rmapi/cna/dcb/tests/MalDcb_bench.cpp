// With a service that takes 1 ms for each call, eight threads that read a port's DCB settings need at most twice the
// time of one: compare the times of a round.
#include <benchmark/benchmark.h>

#include <thread>

#include "rmapi/cna/dcb/MalDcb.h"
#include "simulation/testing/TestService.h"

static void readSettings(int32_t port)
{
    MalLldpProps lldp;
    MalDcbxPortVars dcbx;
    MalPriorityFlowProps pfc;
    MalPgProps groups;
    MalAppTlvProps applications;
    if (MAL_GetLldpProperties(port, &lldp) || MAL_GetDcbxPortVars(port, &dcbx) || MAL_GetPfcProperties(port, &pfc) ||
        MAL_GetPGProperties(port, &groups) || MAL_GetAppTlvProperties(port, &applications))
        abort();
}

static void DcbReadsSideBySide(benchmark::State& state)
{
    TestService service;
    service.recordRequests(false);
    service.injectFault({.status = 0, .delayMs = 1});
    const int32_t port = service.tag(converged::PORT);
    for (auto _ : state) {
        std::vector<std::jthread> readers;
        for (int64_t i = 0; i < state.range(0); ++i)
            readers.emplace_back(readSettings, port);
    }
}
BENCHMARK(DcbReadsSideBySide)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);
