// Measures two durations:
// - from a push of a scripted daemon until the library has updated its cached list
// - from the change of a link until the callback is called, with the real daemon
//
// Run the benchmark on a simulated host:
//
//     simhost --scenario many_ports.scn -- cachedlist_bench
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <semaphore>

#include "RmLibrary.h"
#include "clients/discoveryclient/tests/ScriptedDaemon.h"
#include "hbalist.h"
#include "simulation/adapters/Control.h"

using namespace std::chrono_literals;

static std::counting_semaphore<> changes(0);

// A callback that counts the changed ports. In these benchmarks, ports change only the state of their link.
static void countChangedPort(uint32_t type, hbalist_entry_info*, void*)
{
    if (type == HBALIST_INFO_CHANGED)
        changes.release();
}

// Returns this number of ports, which have 16 targets each. The last port has this link status, and the others have 0.
static std::vector<std::string> createPorts(int64_t count, char linkStatus)
{
    constexpr int TARGETS = 16;
    std::vector<std::string> ports;
    for (int64_t i = 0; i < count; ++i) {
        std::string port = portBytes(uint8_t(i), {.targets = TARGETS});
        constexpr size_t SECOND_LAST_BYTE = 6;  // in the WWPN; portBytes() sets only the last byte
        port[offsetof(hba_discovery_info, info.wwpn) + SECOND_LAST_BYTE] = char(i >> 8);
        port[offsetof(hba_discovery_info, linkStatus)] = i == count - 1 ? linkStatus : 0;
        for (int target = 0; target < TARGETS; ++target)
            port += targetBytes("/dev/sd" + std::to_string(target));
        ports.push_back(port);
    }
    return ports;
}

// Measures how long the cached list needs to process a push in which one port has changed. The argument of the
// benchmark is the number of ports.
static void measureListUpdate(benchmark::State& state)
{
    ScriptedDaemon daemon(createPorts(state.range(0), 0));
    HBAList_EnumHbas(countChangedPort, nullptr);
    daemon.waitForRegistrations(1);
    daemon.push(DISC_REASON_CHANGED);
    std::this_thread::sleep_for(200ms);  // until the list has processed this push
    // Each pass changes the last port. If the memory after 1000 passes is much larger than after 10, the list has a
    // memory leak.
    int passes = 0;
    for (auto _ : state) {
        state.PauseTiming();
        daemon.setPorts(createPorts(state.range(0), char(1 + passes % 2)));
        state.ResumeTiming();
        daemon.push(DISC_REASON_CHANGED);
        changes.acquire();
        if (++passes == 10 || passes == 1000)
            state.counters["MB after " + std::to_string(passes)] = double(mallinfo2().uordblks) / (1 << 20);
    }
    HBAList_TerminateEnum();
}
BENCHMARK(measureListUpdate)
    ->Name("a push and its pass")
    ->ArgName("ports")
    ->Arg(50)
    ->Iterations(1000)
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(measureListUpdate)
    ->Name("a push and its pass")
    ->ArgName("ports")
    ->Arg(500)
    ->Iterations(50)
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// Measures the time from a change of a port's link until the callback of HBAList_EnumHbas() is called, or with the
// argument 0, the callback of HBADisc_RegisterCallBack().
static void measureLinkChange(benchmark::State& state)
{
    const bool usesCachedList = state.range(0) != 0;
    RM_InitLib();  // sets the path of the script by which the client library starts the daemon
    if (usesCachedList) {
        HBAList_EnumHbas(countChangedPort, nullptr);
    } else {
        HBADisc_RegisterCallBack([](uint32_t, void*) { changes.release(); }, DISC_REASON_CHANGED, nullptr);
        HBADisc_Startup(/* interval */ 0);
    }
    HBADisc_StartDiscoveryCycle();
    sim::Port& port = sim::Store::get()->port(0);
    for (auto _ : state) {
        state.PauseTiming();
        while (changes.try_acquire_for(2s)) {  // waits until the last cycle causes no more callbacks
        }
        sim::setLink(port, port->link == sim::LinkState::Up ? sim::LinkState::Unplugged : sim::LinkState::Up);
        state.ResumeTiming();
        HBADisc_StartDiscoveryCycle();
        changes.acquire();
    }
    HBAList_TerminateEnum();  // also ends the discovery client, even if the cached list was not used
    RM_ExitLib();
}
BENCHMARK(measureLinkChange)
    ->Name("from a changed link to the callback, with the cycle that finds it")
    ->ArgName("of the list")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(10)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
