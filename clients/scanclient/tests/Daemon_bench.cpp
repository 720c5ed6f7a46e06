// From a link that changes to the callbacks of clients, through the daemon, and the memory that the daemon has after
// many cycles. Run on a simulated host:
//
//     simhost --scenario many_ports.scn -- scanclient_bench
#include <benchmark/benchmark.h>
#include <signal.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <fstream>
#include <mutex>
#include <thread>
#include <utility>

#include "RmLibrary.h"
#include "clients/scanclient/Connection.h"
#include "hbadisc.h"
#include "platform/adapters/Control.h"
#include "platform/adapters/Faults.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {
class Clients {
public:
    explicit Clients(int64_t count) : m_count(count)
    {
        RM_InitLib();  // tells where the daemon is
        for (int64_t i = 0; i < count; ++i)
            HBADisc_RegisterCallBack([](uint32_t, void* self) { static_cast<Clients*>(self)->hear(); },
                                     DISC_REASON_CHANGED, this);
        HBADisc_Startup(0);
        for (int attempt = 0; attempt < 5 && !m_ready; ++attempt) {  // until the daemon knows them all
            changeLink();
            m_ready = hearOfChange();
        }
    }
    ~Clients()
    {
        HBADisc_Terminate();
        RM_ExitLib();
    }

    bool isReady() const { return m_ready; }

    void changeLink()
    {
        sim::Port& port = sim::Store::get()->port(0);
        sim::setLink(port, port->link == sim::LinkState::Up ? sim::LinkState::Unplugged : sim::LinkState::Up);
        std::lock_guard lock(m_lock);
        ++m_change;
        m_heard = 0;
    }

    // False: not all clients have, in less time than the daemon has patience with one that does not read.
    bool hearOfChange()
    {
        static uint32_t interval = 3600;
        HBADisc_ChangeDiscoveryInterval(++interval);  // begins with a cycle
        const Clock::time_point limit = Clock::now() + 5s;
        uint32_t calls = 0;
        for (;;) {
            if (const uint32_t now = sim::callCount(-1); now != calls) {
                calls = now;
                m_lastAdapterCall = Clock::now();
            }
            std::unique_lock lock(m_lock);
            if (m_allHeard.wait_for(lock, 500us, [this] { return m_heard >= m_count; }))
                return true;
            if (Clock::now() > limit)
                return false;
        }
    }

    // The end of the cycle cannot be seen from here; its last question to an adapter can.
    Clock::duration sinceLastAdapterCall() const { return Clock::now() - m_lastAdapterCall; }

private:
    void hear()
    {
        static thread_local int64_t known = 0;  // each client has a thread, and counts once for a change
        std::lock_guard lock(m_lock);
        if (std::exchange(known, m_change) != m_change && ++m_heard == m_count)
            m_allHeard.notify_one();
    }

    const int64_t m_count;
    bool m_ready = false;
    Clock::time_point m_lastAdapterCall;
    std::mutex m_lock;
    std::condition_variable m_allHeard;
    int64_t m_change = 0, m_heard = 0;
};
}  // namespace

static void linkToCallbacks(benchmark::State& state)
{
    Clients clients(state.range(0));
    const Descriptor silent = state.range(1) ? ConnectToServer(DISC_REQ_REGISTER) : Descriptor();
    if (!clients.isReady() || (state.range(1) && !silent))
        return state.SkipWithError("the daemon does not serve all clients");
    std::chrono::duration<double, std::milli> afterCycles{};
    for (auto _ : state) {
        state.PauseTiming();
        clients.changeLink();
        state.ResumeTiming();
        if (!clients.hearOfChange())
            return state.SkipWithError("a client has not heard of the change");
        afterCycles += clients.sinceLastAdapterCall();
    }
    state.counters["ms after the last adapter call"] = {afterCycles.count(), benchmark::Counter::kAvgIterations};
}
BENCHMARK(linkToCallbacks)
    ->Name("from a changed link to all callbacks, with the cycle that finds it")
    ->ArgNames({"clients", "others that never read"})
    ->Args({1, 0})
    ->Args({49, 0})
    ->Args({49, 1})
    ->Iterations(20)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

static double daemonMegabytes()
{
    long size = 0, resident = 0;
    std::ifstream("/proc/" + std::to_string(GetDiscServerPid()) + "/statm") >> size >> resident;
    return double(resident) * double(sysconf(_SC_PAGESIZE)) / (1 << 20);
}

static void endDaemon()
{
    if (const pid_t daemon = GetDiscServerPid())
        kill(daemon, SIGTERM);
    while (GetDiscServerPid())
        std::this_thread::sleep_for(10ms);
}

static void daemonMemory(benchmark::State& state)
{
    endDaemon();  // it has run cycles already, and what it has freed since would take up what it loses
    Clients clients(1);
    if (!clients.isReady())
        return state.SkipWithError("the daemon does not serve its client");
    int cycles = 0;
    for (auto _ : state) {
        clients.changeLink();
        if (!clients.hearOfChange())
            return state.SkipWithError("the client has not heard of the change");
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
