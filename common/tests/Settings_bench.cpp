// They write a file under a lock of the whole host:
//
//     simhost --scenario none -- common_bench
#include "common/Settings.h"

#include <benchmark/benchmark.h>

#include <unistd.h>

#include <string>

#include "common/Files.h"
#include "common/Log.h"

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

static void traceThatIsOff(benchmark::State& state)
{
    int board = 0;
    for (auto _ : state) {
        trace(TRACE_DETAIL, "board %d", board);
        benchmark::DoNotOptimize(++board);
    }
}
BENCHMARK(traceThatIsOff);
