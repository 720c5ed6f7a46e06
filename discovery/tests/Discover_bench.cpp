// Measures cycles over 64 local ports with 16 targets each, and for comparison the calls of the management API that a
// cycle needs. Run it on a simulated host:
//
//     simhost --scenario many_ports.scn -- discovery_bench --benchmark_filter=local
//
// Other benchmarks use 16 ports with up to 64 virtual ports each:
//
//     simhost --scenario sixteen_ports.scn -- discovery_bench --benchmark_filter=virtual
#include <benchmark/benchmark.h>
#include <semaphore.h>

#include "RmAdapterInfo.h"
#include "RmLibrary.h"
#include "RmVirtualPorts.h"
#include "discovery/Discover.h"
#include "discovery/PortWorker.h"
#include "simulation/testing/AdapterTest.h"

namespace {
// Discovery of the local ports. The functions run one cycle, and wait for the callback at its end.
struct Engine {
    Engine()
    {
        constexpr uint32_t ON_REQUEST = 0;  // an interval of 0: cycles run only on request
        constexpr bool LOCAL_ONLY = true;
        sem_init(&callbackReceived, /* pshared */ 0, /* value */ 0);
        discovery.RegisterCallBack(
            [](uint32_t, void* self) { sem_post(&static_cast<Engine*>(self)->callbackReceived); }, DISC_REASON_EVERY,
            this);
        discovery.Startup(ON_REQUEST, DISC_NO_OUT_OF_BAND, LOCAL_ONLY);
        sem_wait(&callbackReceived);
    }
    void runFullCycle()
    {
        discovery.StartDiscoveryCycle();
        sem_wait(&callbackReceived);
    }
    void runLiteCycle()
    {
        constexpr uint32_t ONE_HOUR = 3600;
        discovery.ChangeDiscoveryInterval(ONE_HOUR);  // begins with a lite cycle, which only looks for changes
        sem_wait(&callbackReceived);
    }

    sem_t callbackReceived;
    CHbaDiscover discovery;
};
}  // namespace

static void measureLocalCycle(benchmark::State& state, void (Engine::*run)())
{
    Engine engine;
    for (auto _ : state)
        (engine.*run)();
}
BENCHMARK_CAPTURE(measureLocalCycle, full, &Engine::runFullCycle)
    ->Name("64 local ports: full cycle")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(measureLocalCycle, lite, &Engine::runLiteCycle)
    ->Name("64 local ports: lite cycle")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

static void measureLocalCalls(benchmark::State& state)
{
    RM_InitLib();
    CRizTpThread worker;
    worker.Enable();
    for (auto _ : state) {
        uint32_t boards[256], count = std::size(boards);
        RM_GetAllLocalHBAInstances(&count, boards);
        for (uint32_t i = 0; i < count; ++i) {
            RM_LocalPort request{.adapterIndex = boards[i], .word2 = 1};  // word2 must not be 0
            HBA_info_v4 info;
            RM_GetLocalHBAInfoV4(&request, &info);
            CHbaEntry port(info, /* localPort */ true);
            AddTargetInfo(&port, &worker, REFRESH_TARGETS, IN_BAND);
            AddVPortInfo(&port, &worker, IN_BAND);
        }
    }
    RM_ExitLib();
}
BENCHMARK(measureLocalCalls)
    ->Name("64 local ports: calls of a full cycle one after the other")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// ---- Cycles over ports that have virtual ports

// Calls measure() while each port has virtual ports. The argument of the benchmark is the number of virtual ports for
// each port.
static void withVirtualPorts(benchmark::State& state, void (*measure)(benchmark::State&))
{
    RM_InitLib();
    sim::Store& store = *sim::Store::get();
    for (int i = 0; i < store.portCount() * state.range(); ++i) {
        RM_VPORT_ATTRIBUTES attributes{.version = RM_VPORT_VERSION};
        if (RM_VPAutoGenCreate({}, sim::wwpnOf(store.port(i % store.portCount())), &attributes, ""))
            return state.SkipWithError("a virtual port was refused");
    }
    measure(state);
    store.restoreInitialState();
    RM_ExitLib();
}
BENCHMARK_CAPTURE(withVirtualPorts, cycle,
                  [](benchmark::State& state) { measureLocalCycle(state, &Engine::runFullCycle); })
    ->Name("virtual ports on each port: full cycle")
    ->Arg(16)
    ->Arg(32)
    ->Arg(64)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(withVirtualPorts, calls, measureLocalCalls)
    ->Name("virtual ports on each port: its calls one after the other")
    ->Arg(64)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
