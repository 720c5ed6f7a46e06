// What the diagnostics cost beside the driver library. Run on a simulated host with 64 ports:
//
//     simhost --scenario many_ports.scn -- rmapi_diag_bench
#include <benchmark/benchmark.h>

#include <optional>
#include <thread>
#include <vector>

#include "platform/testing/LocalAdapters.h"
#include "rmapi/diag/Diagnostics.h"

static constexpr HBA_NAME HERE{};
static constexpr uint32_t CYCLES = 10'000;

static sim::Port& port(int index)
{
    [[maybe_unused]] static const int boards = startLocalAdapters();
    return sim::Store::get()->port(index);
}

static uint32_t start(int index, uint32_t cycles)
{
    uint32_t handle = 0;
    RM_DiagLoopBackTest(HERE, sim::nameOf(port(index)), 1, cycles, 0, &handle);
    return handle;
}

static void wait(benchmark::State& state, int index, uint32_t handle, uint32_t cycles)
{
    rm_diag_results results;
    while (RM_DiagGetResults(HERE, sim::nameOf(port(index)), handle, &results) == RM_STATUS_ERROR_TEST_RUNNING)
        std::this_thread::sleep_for(std::chrono::microseconds(200));
    if (results.DiagStatus != RM_DIAG_STATUS_OK || results.ComplCycles != cycles)
        state.SkipWithError("the loopback failed");
}

// With the two changes of the link that every loopback needs: a simulated host rewrites its sysfs for each.
static void BareCycles(benchmark::State& state)
{
    const int board = port(0)->board;
    std::vector<uint8_t> sent(4096, 7), received(4096);
    KdlLoopbackRequest request{.length = 4096, .transmit = sent.data(), .receive = received.data()};
    for (auto _ : state) {
        KDL_ConfigLoopback(board, KDL_LOOPBACK_INTERNAL, 15);
        for (uint32_t cycle = 0; cycle < CYCLES; ++cycle) {
            memset(received.data(), 0, received.size());
            if (KDL_RunLoopbackTest(board, &request) != KDL_OK ||
                memcmp(received.data(), sent.data(), sent.size()) != 0)
                state.SkipWithError("the loopback failed");
        }
        KDL_EndLoopback(board);
    }
}
BENCHMARK(BareCycles)->Unit(benchmark::kMillisecond)->UseRealTime();

static void Loopback(benchmark::State& state)
{
    for (auto _ : state)
        wait(state, 0, start(0, CYCLES), CYCLES);
}
BENCHMARK(Loopback)->Unit(benchmark::kMillisecond)->UseRealTime();

// On so many adapters at once, each of which takes 5 ms for a cycle.
static void SlowAdapters(benchmark::State& state)
{
    constexpr uint32_t SLOW_CYCLES = 200;
    port(0);
    sim::inject({.call = "KDL_RunLoopbackTest", .times = 0, .delayMs = 5, .execute = true});
    std::vector<uint32_t> handles(size_t(state.range(0)));
    for (auto _ : state) {
        for (size_t i = 0; i < handles.size(); ++i)
            handles[i] = start(int(2 * i), SLOW_CYCLES);
        for (size_t i = 0; i < handles.size(); ++i)
            wait(state, int(2 * i), handles[i], SLOW_CYCLES);
    }
    sim::withdrawAll();
}
BENCHMARK(SlowAdapters)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

// With 1, while a worker waits for the port's semaphore.
static void Questions(benchmark::State& state)
{
    const HBA_NAME name = sim::nameOf(port(0));
    std::optional<AdapterLock> held(port(0)->board);
    const uint32_t handle = start(0, 1);
    if (!state.range(0)) {
        held.reset();
        wait(state, 0, handle, 1);
    }
    rm_diag_results results;
    uint32_t version;
    for (auto _ : state)
        benchmark::DoNotOptimize(RM_DiagGetResults(HERE, name, handle, &results) + _IntDiagAvailable(name, &version));
    held.reset();
    wait(state, 0, handle, 1);
}
BENCHMARK(Questions)->Arg(0)->Arg(1)->UseRealTime();
