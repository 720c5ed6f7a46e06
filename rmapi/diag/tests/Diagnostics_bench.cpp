// Measures how much time the diagnostics take in addition to the driver library. Run this benchmark on a simulated host
// with 64 ports:
//
//     simhost --scenario many_ports.scn -- rmapi_diag_bench
#include <benchmark/benchmark.h>

#include <optional>
#include <thread>
#include <vector>

#include "rmapi/diag/Diagnostics.h"
#include "simulation/testing/LocalAdapters.h"

static constexpr HBA_NAME LOCAL_HOST{};
static constexpr uint32_t CYCLES = 10'000;  // of each loopback
static constexpr int FIRST_PORT = 0;        // the index of a port on the simulated host

// Returns a port of the simulated host. The first call also starts the library.
static sim::Port& port(int index)
{
    [[maybe_unused]] static const int boards = initializeLocalAdapters();
    return sim::Store::get()->port(index);
}

static uint32_t startLoopback(int index, uint32_t cycles)
{
    constexpr uint8_t CONTINUE_ON_ERROR = 0;
    uint32_t handle = 0;
    RM_DiagLoopBackTest(LOCAL_HOST, sim::wwpnOf(port(index)), RM_DIAG_LB_INTERNAL, cycles, CONTINUE_ON_ERROR, &handle);
    return handle;
}

static void waitForLoopback(benchmark::State& state, int index, uint32_t handle, uint32_t cycles)
{
    rm_diag_results results;
    while (RM_DiagGetResults(LOCAL_HOST, sim::wwpnOf(port(index)), handle, &results) == RM_STATUS_ERROR_TEST_RUNNING)
        std::this_thread::sleep_for(std::chrono::microseconds(200));
    if (results.DiagStatus != RM_DIAG_STATUS_OK || results.ComplCycles != cycles)
        state.SkipWithError("the loopback failed");
}

// Runs the same cycles as the benchmark Loopback, but by direct calls of the driver library. Entering and leaving
// loopback takes long on the simulated host.
static void LoopbackByDriverCalls(benchmark::State& state)
{
    constexpr uint32_t DATA_SIZE = 4096, TIMEOUT = 15;  // in seconds
    constexpr uint8_t ANY_BYTE = 7;
    const int board = port(FIRST_PORT)->board;
    std::vector<uint8_t> sent(DATA_SIZE, ANY_BYTE), received(DATA_SIZE);
    KdlLoopbackRequest request{.length = DATA_SIZE, .transmit = sent.data(), .receive = received.data()};
    for (auto _ : state) {
        KDL_ConfigLoopback(board, KDL_LOOPBACK_INTERNAL, TIMEOUT);
        for (uint32_t cycle = 0; cycle < CYCLES; ++cycle) {
            memset(received.data(), 0, received.size());
            if (KDL_RunLoopbackTest(board, &request) != KDL_OK ||
                memcmp(received.data(), sent.data(), sent.size()) != 0)
                state.SkipWithError("the loopback failed");
        }
        KDL_EndLoopback(board);
    }
}
BENCHMARK(LoopbackByDriverCalls)->Unit(benchmark::kMillisecond)->UseRealTime();

// Runs loopbacks on one port through the diagnostics service.
static void Loopback(benchmark::State& state)
{
    for (auto _ : state)
        waitForLoopback(state, FIRST_PORT, startLoopback(FIRST_PORT, CYCLES), CYCLES);
}
BENCHMARK(Loopback)->Unit(benchmark::kMillisecond)->UseRealTime();

// Runs loopbacks on several adapters at the same time. Each adapter takes 5 ms for a cycle. The argument is the number
// of adapters, which have two ports each.
static void SlowAdapters(benchmark::State& state)
{
    constexpr uint32_t SLOW_CYCLES = 200;
    port(FIRST_PORT);  // starts the library before the first call is delayed
    sim::injectFault({.call = "KDL_RunLoopbackTest", .times = sim::ALL_CALLS, .delayMs = 5, .callTakesEffect = true});
    std::vector<uint32_t> handles(size_t(state.range(0)));
    for (auto _ : state) {
        for (size_t i = 0; i < handles.size(); ++i)
            handles[i] = startLoopback(int(2 * i), SLOW_CYCLES);
        for (size_t i = 0; i < handles.size(); ++i)
            waitForLoopback(state, int(2 * i), handles[i], SLOW_CYCLES);
    }
    sim::removeAllFaults();
}
BENCHMARK(SlowAdapters)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

// Reads the results of a loopback, and whether the port supports diagnostics. If the argument is 1, the loopback still
// waits for the port's semaphore.
static void ReadResults(benchmark::State& state)
{
    constexpr uint32_t ONE_CYCLE = 1;
    const bool isWaiting = state.range(0) != 0;
    const HBA_NAME name = sim::wwpnOf(port(FIRST_PORT));
    std::optional<AdapterLock> semaphore(port(FIRST_PORT)->board);
    const uint32_t handle = startLoopback(FIRST_PORT, ONE_CYCLE);
    if (!isWaiting) {
        semaphore.reset();
        waitForLoopback(state, FIRST_PORT, handle, ONE_CYCLE);
    }
    rm_diag_results results;
    uint32_t version;
    for (auto _ : state)
        benchmark::DoNotOptimize(RM_DiagGetResults(LOCAL_HOST, name, handle, &results) +
                                 _IntDiagAvailable(name, &version));
    semaphore.reset();
    waitForLoopback(state, FIRST_PORT, handle, ONE_CYCLE);
}
BENCHMARK(ReadResults)->Arg(0)->Arg(1)->UseRealTime();
