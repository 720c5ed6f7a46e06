// Update passes over lists that a scripted daemon pushes, and a pulled cable through the real one. Run on a simulated
// host:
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

static std::counting_semaphore<> heard(0);

static void hearOfLink(uint32_t type, hbalist_entry_info*, void*)
{
    if (type == HBALIST_INFO_CHANGED)
        heard.release();
}

// Of 16 targets each; only the last one's link differs.
static std::vector<std::string> portsWith(int64_t count, char link)
{
    std::vector<std::string> ports;
    for (int64_t i = 0; i < count; ++i) {
        std::string port = portBytes(uint8_t(i), {.targets = 16});
        port[offsetof(hba_discovery_info, info.wwpn) + 6] = char(i >> 8);
        port[offsetof(hba_discovery_info, linkStatus)] = i == count - 1 ? link : 0;
        for (int target = 0; target < 16; ++target)
            port += targetBytes("/dev/sd" + std::to_string(target));
        ports.push_back(port);
    }
    return ports;
}

static void updatePass(benchmark::State& state)
{
    ScriptedDaemon daemon(portsWith(state.range(0), 0));
    HBAList_EnumHbas(hearOfLink, nullptr);
    daemon.waitForRegistrations(1);
    daemon.push(DISC_REASON_CHANGED);
    std::this_thread::sleep_for(200ms);
    int passes = 0;
    for (auto _ : state) {
        state.PauseTiming();
        daemon.setPorts(portsWith(state.range(0), char(1 + passes % 2)));
        state.ResumeTiming();
        daemon.push(DISC_REASON_CHANGED);
        heard.acquire();
        if (++passes == 10 || passes == 1000)
            state.counters["MB after " + std::to_string(passes)] = double(mallinfo2().uordblks) / (1 << 20);
    }
    HBAList_TerminateEnum();
}
BENCHMARK(updatePass)
    ->Name("a push and its pass")
    ->ArgName("ports")
    ->Arg(50)
    ->Iterations(1000)
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(updatePass)
    ->Name("a push and its pass")
    ->ArgName("ports")
    ->Arg(500)
    ->Iterations(50)
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

static void pulledCable(benchmark::State& state)
{
    RM_InitLib();  // tells where the daemon is
    if (state.range(0)) {
        HBAList_EnumHbas(hearOfLink, nullptr);
    } else {
        HBADisc_RegisterCallBack([](uint32_t, void*) { heard.release(); }, DISC_REASON_CHANGED, nullptr);
        HBADisc_Startup(0);
    }
    HBADisc_StartDiscoveryCycle();
    sim::Port& port = sim::Store::get()->port(0);
    for (auto _ : state) {
        state.PauseTiming();
        while (heard.try_acquire_for(2s)) {  // until the cycle before has ended
        }
        sim::setLink(port, port->link == sim::LinkState::Up ? sim::LinkState::Unplugged : sim::LinkState::Up);
        state.ResumeTiming();
        HBADisc_StartDiscoveryCycle();
        heard.acquire();
    }
    HBAList_TerminateEnum();
    RM_ExitLib();
}
BENCHMARK(pulledCable)
    ->Name("from a changed link to the callback, with the cycle that finds it")
    ->ArgName("of the list")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(10)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
