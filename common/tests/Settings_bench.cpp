// These benchmarks write a settings file, and take a lock that all programs of the host share. So run them on a
// simulated host:
//
//     simhost --scenario none -- common_bench
#include "common/Settings.h"

#include <benchmark/benchmark.h>

#include <unistd.h>

#include <string>

#include "common/Files.h"
#include "common/Log.h"

// Reads the key in the last line of a file with 30 lines.
static void readOneKey(benchmark::State& state)
{
    std::string content;
    for (int i = 0; i < 30; ++i)
        content += "SomeSetting" + std::to_string(i) + ":/opt/dovove/value\n";
    const std::string file = "/tmp/settings_bench." + std::to_string(getpid());
    replaceFile(file.c_str(), content);
    char value[256];
    for (auto _ : state)
        benchmark::DoNotOptimize(getKeyValue(file.c_str(), "SomeSetting29", value, sizeof value));
    unlink(file.c_str());
}
BENCHMARK(readOneKey);

// Measures how long trace() takes if it writes nothing: the trace flags are all off, because rm.conf has not been read.
static void traceWhileTraceFlagIsOff(benchmark::State& state)
{
    int board = 0;
    for (auto _ : state) {
        trace(TRACE_DETAIL, "board %d", board);
        benchmark::DoNotOptimize(++board);
    }
}
BENCHMARK(traceWhileTraceFlagIsOff);
