// Measures how long it takes to build attribute blocks, in this library and in the other libraries. Run on a simulated
// host with 64 ports:
//
//     simhost --scenario many_ports.scn -- rmapi_attributes_bench
#include <benchmark/benchmark.h>
#include <dlfcn.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "RmAttributes.h"
#include "RmLibrary.h"
#include "simulation/adapters/Faults.h"
#include "simulation/testing/LocalAdapters.h"

// ---- Measures the time of calls to the other libraries. The functions in this section replace their functions with
// the same names, and call the original functions.

using Clock = std::chrono::steady_clock;
static thread_local Clock::duration otherLibrariesTime;
// True during a measured call. The libraries also call each other. Such an inner call must not be measured again,
// because the time of the outer call already includes it.
static thread_local bool isCallMeasured;

// Adds its lifetime to otherLibrariesTime. Sets isCallMeasured during this time.
struct LibraryTimer {
    LibraryTimer() { isCallMeasured = true; }
    ~LibraryTimer()
    {
        otherLibrariesTime += Clock::now() - start;
        isCallMeasured = false;
    }

    const Clock::time_point start = Clock::now();
};

// Calls the original function with this name, and measures the time of the call.
template <auto Function, typename... Arguments>
static auto callOriginalAndMeasureTime(const char* name, Arguments... arguments)
{
    static const auto original = reinterpret_cast<decltype(Function)>(dlsym(RTLD_NEXT, name));
    if (isCallMeasured)
        return original(arguments...);  // an inner call: the time of the outer call includes its time
    const LibraryTimer timer;
    return original(arguments...);
}

#define CALL_ORIGINAL_AND_MEASURE_TIME(function, ...) callOriginalAndMeasureTime<function>(#function, __VA_ARGS__)

int IssueMbox(int board, void* mailbox, uint32_t in, uint32_t out)
{
    return CALL_ORIGINAL_AND_MEASURE_TIME(IssueMbox, board, mailbox, in, out);
}
int KDL_IssueMboxWithRetry(int board, void* mailbox, uint32_t in, uint32_t out, uint32_t retries, uint32_t delay)
{
    return CALL_ORIGINAL_AND_MEASURE_TIME(KDL_IssueMboxWithRetry, board, mailbox, in, out, retries, delay);
}
int KDL_IssueMboxWithRetryV2(int board, void* mailbox, uint32_t words, uint32_t retries, uint32_t delay)
{
    return CALL_ORIGINAL_AND_MEASURE_TIME(KDL_IssueMboxWithRetryV2, board, mailbox, words, retries, delay);
}
int KDL_IssueDumpMBox(int board, uint32_t type, uint32_t port, uint32_t region, uint32_t offset, void* buffer,
                      uint32_t* length)
{
    return CALL_ORIGINAL_AND_MEASURE_TIME(KDL_IssueDumpMBox, board, type, port, region, offset, buffer, length);
}
int KDL_GetDrvInfo(int board, KdlDrvInfo* info)
{
    return CALL_ORIGINAL_AND_MEASURE_TIME(KDL_GetDrvInfo, board, info);
}
int KDL_GetPersistLinkDown(int board, uint16_t* down)
{
    return CALL_ORIGINAL_AND_MEASURE_TIME(KDL_GetPersistLinkDown, board, down);
}
int GetCfgParam(int board, KdlParameter* parameters)
{
    return CALL_ORIGINAL_AND_MEASURE_TIME(GetCfgParam, board, parameters);
}
int GetLinkInfo(int board, KdlLinkEvents* events)
{
    return CALL_ORIGINAL_AND_MEASURE_TIME(GetLinkInfo, board, events);
}
HBA_STATUS HBA_GetAdapterName(HBA_UINT32 index, char* name)
{
    return CALL_ORIGINAL_AND_MEASURE_TIME(HBA_GetAdapterName, index, name);
}
HBA_HANDLE HBA_OpenAdapter(char* name)
{
    return CALL_ORIGINAL_AND_MEASURE_TIME(HBA_OpenAdapter, name);
}
void HBA_CloseAdapter(HBA_HANDLE handle)
{
    CALL_ORIGINAL_AND_MEASURE_TIME(HBA_CloseAdapter, handle);
}
HBA_STATUS HBA_GetAdapterAttributes(HBA_HANDLE handle, HBA_ADAPTERATTRIBUTES* attributes)
{
    return CALL_ORIGINAL_AND_MEASURE_TIME(HBA_GetAdapterAttributes, handle, attributes);
}
HBA_STATUS HBA_GetAdapterPortAttributes(HBA_HANDLE handle, HBA_UINT32 port, HBA_PORTATTRIBUTES* attributes)
{
    return CALL_ORIGINAL_AND_MEASURE_TIME(HBA_GetAdapterPortAttributes, handle, port, attributes);
}
HBA_STATUS HBA_GetPortStatistics(HBA_HANDLE handle, HBA_UINT32 port, HBA_PORTSTATISTICS* statistics)
{
    return CALL_ORIGINAL_AND_MEASURE_TIME(HBA_GetPortStatistics, handle, port, statistics);
}

// ---- The blocks of one port

using Reader = RM_STATUS (*)(HBA_NAME host, HBA_NAME port, RM_AttributeBlock* block, uint32_t* size);

// Reads an attribute block of the adapter's first port.
static bool readBlock(Reader reader, int adapter)
{
    constexpr int PORTS_PER_ADAPTER = 2;
    constexpr HBA_NAME LOCAL_HOST = {};
    uint32_t block[1024], size = sizeof block;
    const HBA_NAME port = _gBoardNumberMap[PORTS_PER_ADAPTER * adapter].wwpn;
    return reader(LOCAL_HOST, port, reinterpret_cast<RM_AttributeBlock*>(block), &size) == RM_STATUS_OK;
}

constexpr int ADAPTERS = 16;

// While this object exists, each command to an adapter takes 1 ms.
struct SlowAdapters {
    SlowAdapters()
    {
        RM_InitLib();
        for (int adapter = 0; adapter < ADAPTERS; ++adapter)  // the library keeps some values, so read them first
            readBlock(RM_GetHBAAttributes, adapter);
        for (const char* call : {"KDL_IssueMboxWithRetryV2", "KDL_IssueDumpMBox"})
            sim::injectFault({.call = call, .times = sim::ALL_CALLS, .delayMs = 1, .callTakesEffect = true});
    }
    ~SlowAdapters()
    {
        sim::removeAllFaults();
        RM_ExitLib();
    }
};

static void measureBlock(benchmark::State& state, Reader reader)
{
    using Microseconds = std::chrono::duration<double, std::micro>;
    const SlowAdapters adapters;
    constexpr int FIRST_ADAPTER = 0;
    otherLibrariesTime = {};  // the calls below add their time in the driver library and the HBA API
    const Clock::time_point start = Clock::now();
    for (auto _ : state)
        if (!readBlock(reader, FIRST_ADAPTER))
            state.SkipWithError("the block cannot be read");
    // The own time is the time that is not spent in the driver library or the HBA API.
    const Microseconds totalTime = Clock::now() - start, ownTime = totalTime - otherLibrariesTime;
    state.counters["own us"] = {ownTime.count(), benchmark::Counter::kAvgIterations};
    state.counters["own per mille"] = 1000 * ownTime / totalTime;
}
BENCHMARK_CAPTURE(measureBlock, adapter, RM_GetHBAAttributes)->UseRealTime();
BENCHMARK_CAPTURE(measureBlock, port, RM_GetPortAttributes)->UseRealTime();
BENCHMARK_CAPTURE(measureBlock, statistics, RM_GetPortStatistics)->UseRealTime();
BENCHMARK_CAPTURE(measureBlock, discovery, RM_GetDiscoveryAttributes)->UseRealTime();

// ---- Several threads, each with its own adapter

// Measures how many blocks per second the threads read together.
static void measureThreads(benchmark::State& state)
{
    constexpr int CALLS = 20;  // for each thread
    const SlowAdapters adapters;
    std::atomic<bool> isFailed{false};
    for (auto _ : state) {
        std::vector<std::jthread> threads;
        for (int adapter = 0; adapter < state.range(); ++adapter)
            threads.emplace_back([&, adapter] {
                for (int call = 0; call < CALLS; ++call)
                    if (!readBlock(RM_GetHBAAttributes, adapter))
                        isFailed = true;
            });
    }
    if (isFailed)
        state.SkipWithError("a block cannot be read");
    state.counters["calls"] = {double(CALLS * state.range()), benchmark::Counter::kIsIterationInvariantRate};
}
BENCHMARK(measureThreads)
    ->ArgName("threads")
    ->Arg(1)
    ->Arg(8)
    ->Arg(ADAPTERS)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
