// Compares how long one thread and eight threads need to read the DCB settings of a port. The eight threads should need
// at most twice the time.
#include <benchmark/benchmark.h>

#include <thread>

#include "rmapi/cna/dcb/MalDcb.h"
#include "simulation/testing/TestService.h"

// Reads all DCB settings of a port once. Only the duration matters, so the settings are not used.
static void readAllSettings(int32_t port)
{
    MalLldpProps lldp;
    MalDcbxPortVars dcbx;
    MalPriorityFlowProps pfc;
    MalPgProps groups;
    MalAppTlvProps applications;
    if (MAL_GetLldpProperties(port, &lldp) || MAL_GetDcbxPortVars(port, &dcbx) || MAL_GetPfcProperties(port, &pfc) ||
        MAL_GetPGProperties(port, &groups) || MAL_GetAppTlvProperties(port, &applications))
        abort();  // a failed read would make the measured time too short
}

// Reads the settings in one thread or in eight threads at the same time: state.range(0) is the number of threads.
static void ReadAllSettingsInParallel(benchmark::State& state)
{
    TestService service;
    service.setRequestRecording(false);
    service.injectFault({.status = MAL_SUCCESS, .delayMs = 1});  // all calls succeed, but each of them takes 1 ms
    const int32_t port = service.tag(converged::PORT);
    for (auto _ : state) {
        std::vector<std::jthread> readers;
        for (int64_t i = 0; i < state.range(0); ++i)
            readers.emplace_back(readAllSettings, port);
    }
}
BENCHMARK(ReadAllSettingsInParallel)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);
