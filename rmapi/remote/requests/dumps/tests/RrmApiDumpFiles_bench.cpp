// Measures how long it takes to copy a dump file of 64 MB from a remote host. For comparison, also measures the same
// requests without further work, together with a local copy of the file. Run this program on a simulated host:
//
//     simhost --scenario none --net dump-bench=10.74.0.1 -- rmapi_remote_requests_dumps_bench
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include "RmDiag.h"
#include "common/Settings.h"
#include "rmapi/remote/ct/CtFrame.h"
#include "rmapi/remote/transport/OobTransport.h"
#include "simulation/testing/TestAgent.h"

constexpr uint32_t SIZE = 64 << 20, PIECE = 9100;

static HBA_NAME getRemoteHost()
{
    static const sim::TestAgent agent = [] {
        getOptDirPath(gOptDir);
        initDirPaths();
        OOB_RizOBTcpSockInit();
        return sim::TestAgent("dump-bench=10.74.0.2", std::string("truncate -s 64M ") + DUMP_PATH_DEFAULT + "/big",
                              "none");
    }();
    return agent.host();
}

static void Fetch(benchmark::State& state)
{
    const HBA_NAME remoteHost = getRemoteHost();
    for (auto _ : state)
        if (RM_GetDumpFile(remoteHost, {}, "big") != RM_STATUS_OK)
            state.SkipWithError("the file did not come");
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    state.counters["peak MB"] = double(usage.ru_maxrss) / 1024;
}
BENCHMARK(Fetch)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

// For comparison with Fetch: sends the same requests, but does not use the replies. Instead, copies the file that Fetch
// has already fetched, because Fetch also writes a file.
static void BareRequestsAndCopy(benchmark::State& state)
{
    const HBA_NAME remoteHost = getRemoteHost();
    const std::string fetched = std::string(DUMP_PATH_DEFAULT) + "/big";
    for (auto _ : state) {
        for (uint32_t offset = 0; offset < SIZE; offset += PIECE) {
            constexpr uint16_t READ_PIECE = 0x110;
            constexpr uint32_t REQUEST_SIZE = 388, POSITION = 24, NAME = 28;
            CtExchange exchange(READ_PIECE, REQUEST_SIZE, CT_REPLY_SIZE);
            exchange.writePayloadFrom(POSITION).u32be(offset);
            exchange.writePayloadFrom(NAME).text("big", 256);
            if (exchange.issue(remoteHost, {}) != RM_STATUS_OK || !exchange.isAccepted())
                state.SkipWithError("a piece did not come");
        }
        std::filesystem::copy_file(fetched, fetched + ".copy");
    }
}
BENCHMARK(BareRequestsAndCopy)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
