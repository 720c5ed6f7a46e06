// What attribute blocks cost: our own time beside that of the driver library, the HBA API and the adapter behind them.
// Run on a simulated host with 64 ports:
//
//     simhost --scenario many_ports.scn -- rmapi_attributes_bench
#include <benchmark/benchmark.h>
#include <dlfcn.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "platform/adapters/Faults.h"
#include "platform/testing/LocalAdapters.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/attributes/AttributeBlocks.h"

// ---- The time that calls into the libraries take. They pass through here on their way.

using Clock = std::chrono::steady_clock;
static thread_local Clock::duration elsewhere;

template <typename Result, typename... Arguments>
static Result passOn(const char* function, Result (*)(Arguments...), std::type_identity_t<Arguments>... arguments)
{
    static thread_local bool isInside = false;  // the libraries call each other
    const auto real = reinterpret_cast<Result (*)(Arguments...)>(dlsym(RTLD_NEXT, function));
    if (isInside)
        return real(arguments...);
    isInside = true;
    const Clock::time_point start = Clock::now();
    const Result result = real(arguments...);
    elsewhere += Clock::now() - start;
    isInside = false;
    return result;
}

#define PASS_ON(function, ...) passOn(#function, function, __VA_ARGS__)

int IssueMbox(int board, void* mailbox, uint32_t in, uint32_t out)
{
    return PASS_ON(IssueMbox, board, mailbox, in, out);
}
int KDL_IssueMboxWithRetry(int board, void* mailbox, uint32_t in, uint32_t out, uint32_t retries, uint32_t delay)
{
    return PASS_ON(KDL_IssueMboxWithRetry, board, mailbox, in, out, retries, delay);
}
int KDL_IssueMboxWithRetryV2(int board, void* mailbox, uint32_t words, uint32_t retries, uint32_t delay)
{
    return PASS_ON(KDL_IssueMboxWithRetryV2, board, mailbox, words, retries, delay);
}
int KDL_IssueDumpMBox(int board, uint32_t type, uint32_t port, uint32_t region, uint32_t offset, void* buffer,
                      uint32_t* length)
{
    return PASS_ON(KDL_IssueDumpMBox, board, type, port, region, offset, buffer, length);
}
int KDL_GetDrvInfo(int board, KdlDrvInfo* info)
{
    return PASS_ON(KDL_GetDrvInfo, board, info);
}
int KDL_GetPersistLinkDown(int board, uint16_t* down)
{
    return PASS_ON(KDL_GetPersistLinkDown, board, down);
}
int GetCfgParam(int board, KdlParameter* parameters)
{
    return PASS_ON(GetCfgParam, board, parameters);
}
int GetLinkInfo(int board, KdlLinkEvents* events)
{
    return PASS_ON(GetLinkInfo, board, events);
}
HBA_STATUS HBA_GetAdapterName(HBA_UINT32 index, char* name)
{
    return PASS_ON(HBA_GetAdapterName, index, name);
}
HBA_HANDLE HBA_OpenAdapter(char* name)
{
    return PASS_ON(HBA_OpenAdapter, name);
}
HBA_STATUS HBA_GetAdapterAttributes(HBA_HANDLE handle, HBA_ADAPTERATTRIBUTES* attributes)
{
    return PASS_ON(HBA_GetAdapterAttributes, handle, attributes);
}
HBA_STATUS HBA_GetAdapterPortAttributes(HBA_HANDLE handle, HBA_UINT32 port, HBA_PORTATTRIBUTES* attributes)
{
    return PASS_ON(HBA_GetAdapterPortAttributes, handle, port, attributes);
}
HBA_STATUS HBA_GetPortStatistics(HBA_HANDLE handle, HBA_UINT32 port, HBA_PORTSTATISTICS* statistics)
{
    return PASS_ON(HBA_GetPortStatistics, handle, port, statistics);
}

// ---- The blocks of one port

static RM_STATUS buildStatistics(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size)
{
    return buildPortStatistics(port, entries, count, used, size, 1);
}

using Builder = PortBlock::Builder;

static bool build(Builder builder, int board)
{
    uint8_t entries[4092];
    uint32_t count;
    uint16_t used;
    HBA_NAME port;
    RizGetWwpn(board, &port);
    return builder(&port, entries, &count, &used, sizeof entries + sizeof count) == RM_STATUS_OK;
}

// Adapters that need this long for a command.
static void startAdapters(uint32_t milliseconds)
{
    sim::withdrawAll();
    startLocalAdapters();
    for (int board = 0; board < int(RizGetDovoveBoardCount()); ++board) {  // what is asked only once
        HBA_NAME port;
        RizGetWwpn(board, &port);
        hasFeature(port, FEATURE_STATISTICS);
    }
    for (const char* call : {"KDL_IssueMboxWithRetryV2", "KDL_IssueDumpMBox"})
        sim::inject({.call = call, .times = 0, .delayMs = milliseconds, .execute = true});
}

static void oneBlock(benchmark::State& state, Builder builder)
{
    startAdapters(1);
    elsewhere = {};
    const Clock::time_point start = Clock::now();
    for (auto _ : state)
        if (!build(builder, 0))
            state.SkipWithError("the block cannot be built");
    const auto perBlock = [&](Clock::duration time) {
        return benchmark::Counter(std::chrono::duration<double, std::micro>(time).count(),
                                  benchmark::Counter::kAvgIterations);
    };
    state.counters["own_us"] = perBlock(Clock::now() - start - elsewhere);
    state.counters["elsewhere_us"] = perBlock(elsewhere);
    sim::withdrawAll();
}
BENCHMARK_CAPTURE(oneBlock, adapter, buildHbaAttributes)->UseRealTime();
BENCHMARK_CAPTURE(oneBlock, port, buildPortAttributes)->UseRealTime();
BENCHMARK_CAPTURE(oneBlock, statistics, buildStatistics)->UseRealTime();
BENCHMARK_CAPTURE(oneBlock, discovery, buildDiscoveryAttributes)->UseRealTime();

// ---- All blocks of all ports, shared among so many threads

static void allPorts(benchmark::State& state)
{
    startAdapters(1);
    const int ports = int(RizGetDovoveBoardCount()), readers = int(state.range());
    std::atomic<bool> isFailed{false};
    const auto read = [&](int first) {
        for (int board = first; board < ports; board += readers)
            for (const Builder builder : {buildHbaAttributes, buildPortAttributes, buildStatistics})
                if (!build(builder, board))
                    isFailed = true;
    };
    for (auto _ : state) {
        std::vector<std::thread> threads;
        for (int first = 0; first < readers; ++first)
            threads.emplace_back(read, first);
        for (std::thread& thread : threads)
            thread.join();
    }
    if (isFailed)
        state.SkipWithError("a block cannot be built");
    sim::withdrawAll();
}
BENCHMARK(allPorts)->ArgName("threads")->RangeMultiplier(2)->Range(1, 8)->UseRealTime()->Unit(benchmark::kMillisecond);
