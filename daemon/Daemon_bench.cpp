// How fast a change reaches the clients, and what the daemon holds after many of them. Run on a simulated host.
#include <benchmark/benchmark.h>

#include <fstream>
#include <memory>

#include "daemon/testing/DaemonTest.h"
#include "daemon/testing/DirectedDiscovery.h"

static double residentMegabytes(pid_t process)
{
    std::ifstream statm("/proc/" + std::to_string(process) + "/statm");
    long size = 0, resident = 0;
    statm >> size >> resident;
    return double(resident) * double(sysconf(_SC_PAGESIZE)) / (1 << 20);
}

// From the callback of discovery to the last client's last byte. 264 ports with 16 targets each.
static void pushToClients(benchmark::State& state)
{
    directed::prepare();
    PushedPort port;
    port.info.targetCount = 16;
    port.targets.resize(port.info.targetCount);
    directed::ports.assign(264, port);
    RunningDaemon daemon([] { return runDaemonWith(""); });
    if (!daemon.waitUntilServing())
        return state.SkipWithError("no daemon");

    std::vector<std::unique_ptr<RegisteredClient>> deaf(state.range(1)), clients(state.range(0));
    for (auto* all : {&deaf, &clients}) {
        for (auto& client : *all)
            client = std::make_unique<RegisteredClient>();
    }
    const auto pushOnce = [&] {
        directed::callBack(DISC_REASON_CHANGED);
        for (const auto& client : clients)
            benchmark::DoNotOptimize(client->receivePush());
    };
    for (int i = 0; i < 10; ++i)
        pushOnce();
    state.counters["MB_before"] = residentMegabytes(daemon.process());
    for (auto _ : state)
        pushOnce();
    state.counters["MB_after"] = residentMegabytes(daemon.process());
}
BENCHMARK(pushToClients)
    ->ArgNames({"clients", "deaf"})
    ->Args({1, 0})
    ->Args({49, 0})
    ->Args({49, 1})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(pushToClients)->ArgNames({"clients", "deaf"})->Args({1, 0})->Iterations(1000)->Unit(benchmark::kMillisecond);
