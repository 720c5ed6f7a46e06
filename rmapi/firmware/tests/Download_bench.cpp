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

// ---- Measures the time of the mailbox commands. IssueMbox() and KDL_IssueMboxWithRetryV2() replace the functions of
// the driver library that have the same names, and call them.

using Clock = std::chrono::steady_clock;
static Clock::duration commandTime;

// Calls the function of the driver library with this name, and measures its time. Two functions must not have the same
// type, because they would share the variable `real`.
template <typename Function, typename... Arguments>
static int callDriverAndMeasure(const char* name, Arguments... arguments)
{
    static const auto real = reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
    const Clock::time_point start = Clock::now();
    const int result = real(arguments...);
    commandTime += Clock::now() - start;
    return result;
}

// Replaces the function of the driver library that sends a mailbox command, to measure the time of each command.
int IssueMbox(int board, void* mailbox, uint32_t commandSize, uint32_t replySize)
{
    return callDriverAndMeasure<decltype(&IssueMbox)>(__func__, board, mailbox, commandSize, replySize);
}

// Replaces the function of the driver library that sends a mailbox command, and repeats it after a failure. Measures
// the time of all attempts together.
int KDL_IssueMboxWithRetryV2(int board, void* mailbox, uint32_t words, uint32_t retries, uint32_t delay)
{
    return callDriverAndMeasure<decltype(&KDL_IssueMboxWithRetryV2)>(__func__, board, mailbox, words, retries, delay);
}

// Measures the download of a file. Like RMDL_DownloadFirmware(), also calls LegacyDownloadLog(), which reads the file
// again for the system log.
static void measureDownload(benchmark::State& state, uint16_t device, const char* name, const std::string& file)
{
    initializeLocalAdapters();
    int board = 0;  // the first port of the device
    while (sim::Store::get()->findPortByBoard(board)->state().deviceId != device)
        ++board;
    const TestFolder folder;
    const std::string path = folder.write(name, file);
    Clock::duration totalTime{};
    commandTime = {};  // callDriverAndMeasure() adds the time of each mailbox command
    for (auto _ : state) {
        sim::Store::get()->restoreInitialState();
        // The measured files are larger than the flash of a real adapter.
        sim::Store::get()->findPortByBoard(board)->changeSetting("flash-capacity", "0x1000000");
        const Clock::time_point start = Clock::now();
        int kind;
        char absolute, bootCode;
        // For a newer adapter, the result can name the reset that activates the firmware (an ObjectActivation). This is
        // no failure.
        if (const uint32_t result = UpdateDraxilFirmware(board, path.c_str()); result && !isActivation(result))
            state.SkipWithError("the download failed");
        LegacyDownloadLog(path.c_str(), &kind, &absolute, &bootCode);
        const Clock::duration downloadTime = Clock::now() - start;
        state.SetIterationTime(std::chrono::duration<double>(downloadTime).count());
        totalTime += downloadTime;
    }
    // How many times longer the whole download takes than its mailbox commands alone
    state.counters["times bare"] = std::chrono::duration<double>(totalTime) / commandTime;
}

// Downloads a .all file, which contains the complete firmware of an adapter. The argument of each benchmark is the size
// of the file in MB.
static void downloadAllFile(benchmark::State& state)
{
    // Nearly the whole file consists of the four programs of a Pellix adapter.
    constexpr size_t PROGRAMS = 4;
    const size_t fileSize = size_t(state.range(0) << 20);
    const sim::image::Release release{.version = "3.21a5", .bootVersion = "6.13b2", .programSize = fileSize / PROGRAMS};
    measureDownload(state, PELLIX, "new.all", sim::image::createCompleteFirmwareFile(PELLIX, release));
}
BENCHMARK(downloadAllFile)->Arg(2)->Arg(4)->Iterations(2)->UseManualTime()->Unit(benchmark::kMillisecond);

static void downloadGrpFile(benchmark::State& state)
{
    measureDownload(state, DIREZOV_G5, "new.grp",
                    sim::image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7", size_t(state.range(0) << 20)));
}
BENCHMARK(downloadGrpFile)->Arg(16)->Arg(32)->Iterations(2)->UseManualTime()->Unit(benchmark::kMillisecond);
