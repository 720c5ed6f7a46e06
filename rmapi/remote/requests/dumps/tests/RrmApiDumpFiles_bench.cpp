// Measures how long it takes to copy a dump file of 64 MB from a remote host. For comparison, also sends the same
// requests without using the replies, and copies a local file of the same size. Run this program on a simulated host:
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

// Returns the remote host. The first call starts this host, which has the dump file "big" of 64 MB.
static HBA_NAME getOrStartRemoteHost()
{
    static const sim::TestAgent agent = [] {
        getOptDirPath(gOptDir);
        initDirPaths();
        OOB_RizOBTcpSockInit();
        const char* const networkAndAddress = "dump-bench=10.74.0.2";
        const std::string createFile = std::string("truncate -s 64M ") + DUMP_PATH_DEFAULT + "/big";
        const char* const noAdapters = "none";
        return sim::TestAgent(networkAndAddress, createFile, noAdapters);
    }();
    return agent.host();
}

static void copyRemoteDumpFile(benchmark::State& state)
{
    const HBA_NAME remoteHost = getOrStartRemoteHost();
    for (auto _ : state)
        if (RM_GetDumpFile(remoteHost, {}, "big") != RM_STATUS_OK)
            state.SkipWithError("the file did not come");
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    state.counters["peak MB"] = double(usage.ru_maxrss) / 1024;
}
BENCHMARK(copyRemoteDumpFile)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

// For comparison with copyRemoteDumpFile(): sends the same requests, but does not use the replies. Instead, copies the
// local file that copyRemoteDumpFile() has written.
static void sendRequestsAndCopyLocalFile(benchmark::State& state)
{
    const HBA_NAME remoteHost = getOrStartRemoteHost();
    const std::string fetched = std::string(DUMP_PATH_DEFAULT) + "/big";
    for (auto _ : state) {
        for (uint32_t offset = 0; offset < SIZE; offset += PIECE) {
            constexpr uint16_t READ_PIECE = 0x110;
            constexpr uint32_t REQUEST_SIZE = 388, POSITION = 24, NAME = 28;
            CtExchange exchange(READ_PIECE, REQUEST_SIZE, CT_REPLY_SIZE);
            exchange.getPayloadWriterAt(POSITION).u32be(offset);
            exchange.getPayloadWriterAt(NAME).text("big", 256);
            if (exchange.send(remoteHost, {}) != RM_STATUS_OK || !exchange.isAccepted())
                state.SkipWithError("a piece did not come");
        }
        std::filesystem::copy_file(fetched, fetched + ".copy");
    }
}
BENCHMARK(sendRequestsAndCopyLocalFile)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
