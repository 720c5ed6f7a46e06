// Cycles over 64 ports of this host with 16 targets each, and the same questions one after the other. Run on a
// simulated host:
//
//     simhost --scenario many_ports.scn -- discovery_bench --benchmark_filter=local
#include "discovery/Discover.h"

#include <benchmark/benchmark.h>
#include <semaphore.h>
#include <unistd.h>

#include <fstream>

#include "RmApi.h"
#include "discovery/PortWorker.h"
#include "platform/adapters/Targets.h"

static constexpr int TARGETS = 16;  // of each port

static void addTargets()
{
    sim::Store& store = *sim::Store::get();
    for (int i = 0; i < store.portCount(); ++i) {
        sim::Port& port = store.port(i);
        const sim::Lun disk = sim::luns(port, sim::targets(port)[0])[0];
        for (int number = int(sim::targets(port).size()); number < TARGETS; ++number) {
            sim::Target target = sim::targets(port)[0];
            target.wwpn[6] = target.wwnn[6] = uint8_t(0x80 + number);
            target.fcId += uint32_t(number);
            sim::addTarget(port, target, {disk});
        }
    }
}

namespace {
struct Engine {
    Engine()
    {
        addTargets();
        sem_init(&heard, 0, 0);
        discovery.RegisterCallBack([](uint32_t, void* self) { sem_post(&static_cast<Engine*>(self)->heard); },
                                   DISC_REASON_EVERY, this);
        discovery.Startup(0, DISC_NO_OUT_OF_BAND, true);
        sem_wait(&heard);
    }
    void runFullCycle()
    {
        discovery.StartDiscoveryCycle();
        sem_wait(&heard);
    }
    void runLiteCycle()
    {
        discovery.ChangeDiscoveryInterval(3600);  // begins with one
        sem_wait(&heard);
    }

    sem_t heard;
    CHbaDiscover discovery;
};
}  // namespace

static double residentMegabytes()
{
    std::ifstream statm("/proc/self/statm");
    long size = 0, resident = 0;
    statm >> size >> resident;
    return double(resident) * double(sysconf(_SC_PAGESIZE)) / (1 << 20);
}

static void localCycles(benchmark::State& state, void (Engine::*run)())
{
    Engine engine;
    for (int i = 0; i < 10; ++i)
        (engine.*run)();
    state.counters["MB_before"] = residentMegabytes();
    for (auto _ : state)
        (engine.*run)();
    state.counters["MB_after"] = residentMegabytes();
}
BENCHMARK_CAPTURE(localCycles, full, &Engine::runFullCycle)->Unit(benchmark::kMillisecond)->Iterations(100);
BENCHMARK_CAPTURE(localCycles, lite, &Engine::runLiteCycle)->Unit(benchmark::kMillisecond)->Iterations(100);

static void localPortsOneAfterTheOther(benchmark::State& state)
{
    Engine engine;
    CRizTpThread worker;
    worker.Enable();
    const std::shared_ptr<CHbaList> ports = engine.discovery.GetCurrentHbaList();
    for (auto _ : state) {
        for (auto& [name, port] : *ports) {
            uint32_t board = 0;
            RM_GetBoardNumber({}, name, &board);
            RM_LocalPort request{.adapterIndex = board, .word2 = 1};
            HBA_info_v4 info;
            RM_GetLocalHBAInfoV4(&request, &info);
            AddTargetInfo(&port, &worker, false, true);
            AddVPortInfo(&port, &worker, true);
        }
    }
}
BENCHMARK(localPortsOneAfterTheOther)->Unit(benchmark::kMillisecond)->Iterations(20);
