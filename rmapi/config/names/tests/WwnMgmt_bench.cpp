// Measures how long it takes to read names on a host with 256 ports and on a host with two ports:
//
//     simhost --scenario 256_ports.scn -- rmapi_config_names_bench --benchmark_filter=firstRead
//     simhost --scenario old_and_new.scn -- rmapi_config_names_bench
#include <benchmark/benchmark.h>

#include <chrono>

#include "RmNames.h"
#include "simulation/testing/LocalAdapters.h"
#include "simulation/testing/Processes.h"

using Clock = std::chrono::steady_clock;

// Reads names without returning them. Returns false if they cannot be read.
static bool readAndDropNames(const HBA_NAME& port, uint32_t kind)
{
    HBA_NAME wwpn, wwnn;
    RM_WWN_STATUS status;
    return RM_ReadWWN({}, port, kind, &wwpn, &wwnn, &status) == RM_STATUS_OK;
}

// Measures how long a new process needs to read the names of the last port, without the call of `before`. The result
// also shows whether the library reads all other ports first.
static void measureReadingOfNames(benchmark::State& state, uint32_t kind, void (*before)())
{
    const int portCount = initializeLocalAdapters();
    const HBA_NAME lastPort = _gBoardNumberMap[portCount - 1].wwpn;
    // Commands to a simulated adapter take almost no time. With this delay, the result shows how many commands are
    // sent.
    sim::injectFault({.times = sim::ALL_CALLS, .delayMs = 1, .callTakesEffect = true});
    int channel[2];
    if (pipe(channel) != 0)
        return state.SkipWithError("no pipe");
    for (auto _ : state) {
        double seconds = 0;  // the new process has its own copy, and sends the value through the channel
        fflush(stdout);
        const bool isRead = runInOtherProcess([&] {
            before();
            const Clock::time_point start = Clock::now();
            if (!readAndDropNames(lastPort, kind))
                return false;
            seconds = std::chrono::duration<double>(Clock::now() - start).count();
            const bool isSent = write(channel[1], &seconds, sizeof seconds) > 0;
            exit(isSent ? 0 : 1);  // unlike a return, exit() lets a change of names from `before` finish
        });
        if (!isRead || read(channel[0], &seconds, sizeof seconds) <= 0)
            state.SkipWithError("the names cannot be read");
        state.SetIterationTime(seconds);
        sim::Store::get()->restoreInitialState();
    }
    sim::removeAllFaults();
}

static void doNothing() {}

static void readFirstPortAndWait()
{
    readAndDropNames(_gBoardNumberMap[0].wwpn, WWN_READ_CURRENT);
    usleep(100'000);  // meanwhile, the library reads the names of the other ports
}

// An SLI-3 adapter restarts when volatile names are set. The restart takes more than a second. This function returns
// while the adapter is restarting.
static void beginRestartOfFirstPort()
{
    RM_WWN_STATUS status;
    RM_ChangeWWN({}, _gBoardNumberMap[0].wwpn, {{0x10, 0, 1}}, {{0x20, 0, 1}}, WWN_CHANGE_VOLATILE | WWN_UNCHECKED,
                 &status);
    usleep(100'000);  // RM_ChangeWWN() only starts a thread, which begins the restart in this time
}

#define TIMED UseManualTime()->Iterations(10)->Unit(benchmark::kMillisecond)
BENCHMARK_CAPTURE(measureReadingOfNames, firstRead, WWN_READ_CURRENT, doNothing)->TIMED;
BENCHMARK_CAPTURE(measureReadingOfNames, besideAnIdlePort, WWN_READ_PENDING, readFirstPortAndWait)->TIMED;
BENCHMARK_CAPTURE(measureReadingOfNames, besideARestart, WWN_READ_PENDING, beginRestartOfFirstPort)->TIMED;
