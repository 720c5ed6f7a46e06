// Measures how long it takes until a change of a link is reported to all clients, and the memory of the daemon. Run it
// on a simulated host:
//
//     simhost --scenario many_ports.scn -- discoveryclient_bench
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
#include "clients/discoveryclient/Connection.h"
#include "hbadisc.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/Faults.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {
// Clients of the daemon, all in this process. Each has a callback with a thread of its own.
class Clients {
public:
    explicit Clients(int64_t count) : m_count(count)
    {
        RM_InitLib();  // sets the path of the daemon's start script
        const auto callback = [](uint32_t, void* clients) { static_cast<Clients*>(clients)->countCallback(); };
        for (int64_t i = 0; i < count; ++i)
            HBADisc_RegisterCallBack(callback, DISC_REASON_CHANGED, this);
        HBADisc_Startup(/* interval */ 0);

        // The first changes can occur before the daemon has accepted all registrations.
        constexpr int MAX_ATTEMPTS = 5;
        for (int attempt = 0; attempt < MAX_ATTEMPTS && !m_isReady; ++attempt) {
            changeLink();
            m_isReady = waitForCallbacks();
        }
    }
    ~Clients()
    {
        HBADisc_Terminate();
        RM_ExitLib();
    }

    // Returns whether the daemon serves all clients.
    bool isReady() const { return m_isReady; }

    void changeLink()
    {
        sim::Port& port = sim::Store::get()->port(0);
        sim::setLink(port, port->link == sim::LinkState::Up ? sim::LinkState::Unplugged : sim::LinkState::Up);
        std::lock_guard lock(m_lock);
        ++m_changeNumber;
        m_callbackCount = 0;
    }

    // Starts a discovery cycle, and waits until all clients have reported the change of the link. Returns false after 5
    // seconds, before the daemon disconnects a client that does not read.
    bool waitForCallbacks()
    {
        constexpr int ALL_BOARDS = -1;
        static uint32_t interval = 3600;
        // A new interval begins with a scheduled cycle. HBADisc_StartDiscoveryCycle() would start a requested cycle,
        // which also reads the ports of remote hosts.
        HBADisc_ChangeDiscoveryInterval(++interval);
        const Clock::time_point limit = Clock::now() + 5s;
        uint32_t adapterCalls = 0;
        for (;;) {
            // Note the time of the last call to an adapter, for timeSinceLastAdapterCall(). This process is not
            // notified of such calls, so it must check their number again and again.
            if (const uint32_t newAdapterCalls = sim::callCount(ALL_BOARDS); newAdapterCalls != adapterCalls) {
                adapterCalls = newAdapterCalls;
                m_lastAdapterCall = Clock::now();
            }
            std::unique_lock lock(m_lock);
            if (m_allCalled.wait_for(lock, 500us, [this] { return m_callbackCount >= m_count; }))
                return true;
            if (Clock::now() > limit)
                return false;
        }
    }

    // Returns the approximate time since the end of the discovery cycle. The last call to an adapter happens shortly
    // before this end.
    Clock::duration timeSinceLastAdapterCall() const { return Clock::now() - m_lastAdapterCall; }

private:
    // Counts each client only once for each change. Each client has its own thread, and so its own countedChange: the
    // number of the last change for which this client was counted.
    void countCallback()
    {
        static thread_local int64_t countedChange = 0;
        std::lock_guard lock(m_lock);
        if (std::exchange(countedChange, m_changeNumber) != m_changeNumber && ++m_callbackCount == m_count)
            m_allCalled.notify_one();
    }

    const int64_t m_count;
    bool m_isReady = false;
    Clock::time_point m_lastAdapterCall;
    std::mutex m_lock;
    std::condition_variable m_allCalled;
    int64_t m_changeNumber = 0;
    int64_t m_callbackCount = 0;  // clients that have called their callbacks after the last change
};
}  // namespace

// Measures the time from a change of a port's link until all clients have called their callbacks. The counter "ms after
// the last adapter call" is the part of this time after the discovery cycle.
//
// The arguments are the number of clients, and whether another client never reads.
static void measureTimeFromLinkChangeToCallbacks(benchmark::State& state)
{
    const bool hasSilentClient = state.range(1) != 0;
    Clients clients(state.range(0));
    const Descriptor silentClient = hasSilentClient ? ConnectToServer(DISC_REQ_REGISTER) : Descriptor();
    if (!clients.isReady() || (hasSilentClient && !silentClient))
        return state.SkipWithError("the daemon does not serve all clients");
    std::chrono::duration<double, std::milli> timeAfterCycles{};  // the sum for all changes
    for (auto _ : state) {
        state.PauseTiming();
        clients.changeLink();
        state.ResumeTiming();
        if (!clients.waitForCallbacks())
            return state.SkipWithError("a client has not heard of the change");
        timeAfterCycles += clients.timeSinceLastAdapterCall();
    }
    state.counters["ms after the last adapter call"] = {timeAfterCycles.count(), benchmark::Counter::kAvgIterations};
}
BENCHMARK(measureTimeFromLinkChangeToCallbacks)
    ->Name("from a changed link to all callbacks, with the cycle that finds it")
    ->ArgNames({"clients", "others that never read"})
    ->Args({1, 0})
    ->Args({49, 0})
    ->Args({49, 1})
    ->Iterations(20)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

static double readDaemonMegabytes()
{
    long totalPages = 0, residentPages = 0;
    std::ifstream("/proc/" + std::to_string(GetDiscServerPid()) + "/statm") >> totalPages >> residentPages;
    return double(residentPages) * double(sysconf(_SC_PAGESIZE)) / (1 << 20);
}

static void endDaemon()
{
    if (const pid_t daemon = GetDiscServerPid())
        kill(daemon, SIGTERM);
    while (GetDiscServerPid())
        std::this_thread::sleep_for(10ms);
}

constexpr int MEMORY_CYCLES = 1000;  // the number of cycles in the next benchmark

static void measureDaemonMemory(benchmark::State& state)
{
    // Begin with a new daemon. The old daemon has released memory after its earlier cycles. It could use this memory
    // again, which would hide a leak.
    endDaemon();
    Clients clients(1);
    if (!clients.isReady())
        return state.SkipWithError("the daemon does not serve its client");
    int cycles = 0;
    for (auto _ : state) {
        clients.changeLink();
        if (!clients.waitForCallbacks())
            return state.SkipWithError("the client has not heard of the change");
        if (++cycles == 10)  // the daemon has reached its normal size; more memory later would be a leak
            state.counters["MB after 10"] = readDaemonMegabytes();
    }
    state.counters["MB after " + std::to_string(MEMORY_CYCLES)] = readDaemonMegabytes();
}
BENCHMARK(measureDaemonMemory)
    ->Name("memory of the daemon after cycles with a change")
    ->Iterations(MEMORY_CYCLES)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
