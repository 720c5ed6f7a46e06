// Compares the time of a download with the time of its mailbox commands alone. Does not measure the fixed pauses and
// the reset.
//
//     simhost --scenario firmware.scn -- rmapi_firmware_bench
#include <benchmark/benchmark.h>
#include <dlfcn.h>

#include <chrono>

#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/firmware/DownloadPaths.h"
#include "rmapi/firmware/checks/BootCode.h"
#include "simulation/images/Images.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/TestFolder.h"

// ---- Measures the time of the mailbox commands. These functions replace those of the driver library, and call them.

using Clock = std::chrono::steady_clock;
static Clock::duration commandTime;

template <auto Function, typename... Arguments>
static int measureCommand(const char* name, Arguments... arguments)
{
    static const auto real = reinterpret_cast<decltype(Function)>(dlsym(RTLD_NEXT, name));
    const Clock::time_point start = Clock::now();
    const int result = real(arguments...);
    commandTime += Clock::now() - start;
    return result;
}

int IssueMbox(int board, void* mailbox, uint32_t in, uint32_t out)
{
    return measureCommand<IssueMbox>(__func__, board, mailbox, in, out);
}

int KDL_IssueMboxWithRetryV2(int board, void* mailbox, uint32_t words, uint32_t retries, uint32_t delay)
{
    return measureCommand<KDL_IssueMboxWithRetryV2>(__func__, board, mailbox, words, retries, delay);
}

static void measure(benchmark::State& state, uint16_t device, const char* name, const std::string& file)
{
    startLocalAdapters();
    int board = 0;
    while (sim::Store::get()->findPortByBoard(board)->state().deviceId != device)
        ++board;
    const TestFolder folder;
    const std::string path = folder.write(name, file);
    Clock::duration totalTime{};
    commandTime = {};
    for (auto _ : state) {
        sim::Store::get()->reset();
        sim::Store::get()->findPortByBoard(board)->changeSetting("flash-capacity", "0x1000000");
        const Clock::time_point start = Clock::now();
        int kind;
        char absolute, bootCode;
        if (const uint32_t result = UpdateDraxilFirmware(board, path.c_str()); result && !isActivation(result))
            state.SkipWithError("the download failed");
        LegacyDownloadLog(path.c_str(), &kind, &absolute, &bootCode);
        const Clock::duration downloadTime = Clock::now() - start;
        state.SetIterationTime(std::chrono::duration<double>(downloadTime).count());
        totalTime += downloadTime;
    }
    state.counters["times bare"] = std::chrono::duration<double>(totalTime) / commandTime;
}

// The argument of each benchmark is the size of the file in MB.
static void allFile(benchmark::State& state)
{
    const sim::image::Release release{"3.21a5", "6.13b2", {}, size_t(state.range(0) << 20) / 4};
    measure(state, PELLIX, "new.all", sim::image::createAllFile(PELLIX, release));
}
BENCHMARK(allFile)->Arg(2)->Arg(4)->Iterations(2)->UseManualTime()->Unit(benchmark::kMillisecond);

static void grpFile(benchmark::State& state)
{
    measure(state, DIREZOV_G5, "new.grp",
            sim::image::createGrpImage(DIREZOV_G5, "14.2.1.7", size_t(state.range(0) << 20)));
}
BENCHMARK(grpFile)->Arg(16)->Arg(32)->Iterations(2)->UseManualTime()->Unit(benchmark::kMillisecond);
