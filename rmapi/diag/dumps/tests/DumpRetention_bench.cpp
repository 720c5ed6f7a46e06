// Measures how long it takes to remove old dump files before a new dump. Run this benchmark on a simulated host:
//
//     simhost -- rmapi_diag_dumps_bench
#include <benchmark/benchmark.h>

#include <fstream>

#include "common/Settings.h"
#include "rmapi/diag/dumps/DumpDirectory.h"

// The argument is the number of old files.
static void PurgeDumpFiles(benchmark::State& state)
{
    getOptDirPath(gOptDir);
    initDirPaths();
    for (auto _ : state) {
        state.PauseTiming();
        for (int i = 0; i < state.range(); ++i)
            std::ofstream(std::string(DUMP_PATH_DEFAULT) + "/host_S1_" + std::to_string(i) + ".txt");
        state.ResumeTiming();
        Dump_PurgeDumpFilesUnix("S1", DUMP_TEXT);
    }
    constexpr uint32_t REMAINING_FILES = DEFAULT_RETENTION_COUNT - 1;  // so that there is space for the new dump
    if (listDirectory(DUMP_PATH_DEFAULT).size() != REMAINING_FILES)
        state.SkipWithError("the old files were not removed");
    state.SetComplexityN(state.range());
}
BENCHMARK(PurgeDumpFiles)
    ->RangeMultiplier(10)
    ->Range(100, 10'000)
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond)
    ->Complexity();
