// From a link that changes to the callbacks of clients, through the daemon, and the memory that the daemon has after
// many cycles. Run on a simulated host:
//
//     simhost --scenario many_ports.scn -- scanclient_bench
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <semaphore>

#include "RmApi.h"
#include "clients/scanclient/Connection.h"
#include "hbadisc.h"
#include "platform/adapters/Control.h"

using namespace std::chrono_literals;

namespace {
class Clients {
public:
    explicit Clients(int64_t count) : m_count(count)
    {
        RM_InitLib();  // tells where the daemon is
        for (int64_t i = 0; i < count; ++i)
            HBADisc_RegisterCallBack([](uint32_t, void* self) { static_cast<Clients*>(self)->m_heard.release(); },
                                     DISC_REASON_CHANGED, this);
        HBADisc_Startup(0);
        do
            changeLink();
        while (!hearOfChange());  // until the daemon knows them all
    }
    ~Clients()
    {
        HBADisc_Terminate();
        RM_ExitLib();
    }

    static void changeLink()
    {
        sim::Port& port = sim::Store::get()->port(0);
        sim::setLink(port, port->link == sim::LinkState::Up ? sim::LinkState::Unplugged : sim::LinkState::Up);
    }
    bool hearOfChange()  // false: not all clients have
    {
        static uint32_t interval = 3600;
        HBADisc_ChangeDiscoveryInterval(++interval);  // begins with a cycle
        for (int64_t i = 0; i < m_count; ++i)
            if (!m_heard.try_acquire_for(1s))
                return false;
        return true;
    }

private:
    const int64_t m_count;
    std::counting_semaphore<> m_heard{0};
};
}  // namespace

static void linkToCallbacks(benchmark::State& state)
{
    Clients clients(state.range(0));
    const Descriptor silent = state.range(1) ? ConnectToServer(DISC_REQ_REGISTER) : Descriptor();
    for (auto _ : state) {
        state.PauseTiming();
        clients.changeLink();
        state.ResumeTiming();
        if (!clients.hearOfChange())
            return state.SkipWithError("a client has not heard of the change");
    }
}
BENCHMARK(linkToCallbacks)
    ->Name("from a changed link to all callbacks, with the cycle that finds it")
    ->ArgNames({"clients", "others that never read"})
    ->Args({1, 0})
    ->Args({49, 0})
    ->Args({49, 1})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

static double daemonMegabytes()
{
    int process = 0;
    long size = 0, resident = 0;
    std::ifstream("/run/varezuderozuv.pid") >> process;
    std::ifstream("/proc/" + std::to_string(process) + "/statm") >> size >> resident;
    return double(resident) * double(sysconf(_SC_PAGESIZE)) / (1 << 20);
}

static void daemonMemory(benchmark::State& state)
{
    Clients clients(1);
    int cycles = 0;
    for (auto _ : state) {
        clients.changeLink();
        clients.hearOfChange();
        if (++cycles == 10)
            state.counters["MB after 10"] = daemonMegabytes();
    }
    state.counters["MB after 1000"] = daemonMegabytes();
}
BENCHMARK(daemonMemory)
    ->Name("memory of the daemon after cycles with a change")
    ->Iterations(1000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
