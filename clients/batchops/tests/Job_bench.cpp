// Measures jobs with many hosts, and many jobs in succession. Run the benchmark on a simulated host:
//
//     simhost --scenario none --net batch=10.67.0.1 -- batchops_bench
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <list>

#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

using Clock = std::chrono::steady_clock;

static double readHeapMegabytes()
{
    const auto memory = mallinfo2();
    const size_t smallBlocks = memory.uordblks, largeBlocks = memory.hblkhd;
    constexpr int MEGABYTE = 1 << 20;
    return double(smallBlocks + largeBlocks) / MEGABYTE;
}

// Adds hosts with this number of ports to the job. One agent serves all hosts, so they have the same ports.
static void addHosts(const Batch& batch, int64_t hosts, uint8_t ports, HBA_NAME hostAddress)
{
    for (int64_t host = 0; host < hosts; ++host)
        for (uint8_t port = 0; port < ports; ++port)
            batch.addPort("host " + std::to_string(host), {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, port}}, hostAddress);
}

// Measures a job with 60 hosts, whose agent rejects each download after a delay. With the argument 1, another host does
// not reply, and so blocks one of the 15 worker threads.
static void measureDownloads(benchmark::State& state)
{
    constexpr int HOSTS = 60, PORTS_PER_HOST = 5, WORKERS = 15;
    const int64_t silentHosts = state.range(0);
    RM_InitLib();
    const sim::TestAgent agent("batch=10.67.0.2"), silentAgent("batch=10.67.0.3");
    const TestFolder folder;
    Batch batch(BOE_JOB_FIRMWARE, folder.write("new.grp", sim::image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7")));
    addHosts(batch, HOSTS, PORTS_PER_HOST, agent.host());
    if (silentHosts)
        batch.addPort("a silent one", {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20}}, silentAgent.host());
    BOE_PreExecuteBatchJob(batch.id, WAIT);

    // An agent runs a firmware download like a diagnostic test, so this is the request that starts a download.
    agent.refuse(opcodes::DOWNLOAD_AS_TEST, RM_STATUS_ERROR_HBA_BUSY);
    constexpr int DELAY_MS = 200;
    agent.delayReplies(opcodes::DOWNLOAD_AS_TEST, DELAY_MS);
    silentAgent.carryOutWithoutReply(opcodes::DOWNLOAD_AS_TEST);

    // Add up the durations of all downloads. Each worker processes one host at a time, so the start and the end of a
    // download are reported on the same thread.
    std::mutex lock;
    std::chrono::duration<double> sum{};
    Clock::time_point lastEnd;  // the end of the latest download, without the host that does not reply
    batch.afterRecorded = [&](const Batch::Event& event) {
        static thread_local Clock::time_point start;
        const std::lock_guard locked(lock);
        if (event.reason == BOE_CB_FWDL_START) {
            start = Clock::now();
        } else if (event.host.starts_with("host")) {
            lastEnd = Clock::now();
            sum += lastEnd - start;
        }
    };
    const Clock::time_point begin = Clock::now();
    for (auto _ : state)
        batch.runToEnd();
    // The job would need the ideal time if all workers downloaded without a pause, except the worker that the silent
    // host blocks. So the best ratio is 1.
    const auto idealTime = sum / (WORKERS - silentHosts);
    state.counters["real time / ideal time"] = (lastEnd - begin) / idealTime;
    RM_ExitLib();
}
BENCHMARK(measureDownloads)->ArgName("silent hosts")->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kMillisecond);

// Measures the time and memory for copying a file to all hosts. The arguments are the size of the file in megabytes,
// and the number of hosts.
static void measureCopies(benchmark::State& state)
{
    RM_InitLib();
    const TestFolder folder;
    const size_t fileSize = size_t(state.range(0)) << 20;  // in bytes
    const int64_t hostCount = state.range(1);
    Batch batch(BOE_JOB_FIRMWARE,
                folder.write("new.grp", sim::image::createSli4FirmwareImage(DIREZOV_G5, "14.2.1.7", fileSize)));
    // Each host needs its own agent, because the library sends files to the same agent one after the other.
    std::list<sim::TestAgent> agents;
    constexpr HBA_NAME PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50}};  // each of the hosts has this port
    while (std::ssize(agents) < hostCount) {
        const std::string network = "batch=10.67.0." + std::to_string(10 + agents.size());
        batch.addPort(network, PORT, agents.emplace_back(network, "", "small_host2.scn").host());
    }
    const double oldMegabytes = readHeapMegabytes();
    double maxMegabytes = oldMegabytes;
    for (auto _ : state) {
        BOE_PreExecuteBatchJob(batch.id, NO_WAIT);
        // Wait for the end of the copies. The benchmark has only one iteration, so the count is 0 until then.
        while (!batch.count(BOE_CB_PREEXEC_DONE)) {
            maxMegabytes = std::max(maxMegabytes, readHeapMegabytes());
            std::this_thread::sleep_for(5ms);
        }
    }
    state.counters["additional MB during the copies"] = maxMegabytes - oldMegabytes;
    state.counters["copies"] = double(batch.count(BOE_CB_COPY_SUCCESS));
    RM_ExitLib();
}
BENCHMARK(measureCopies)
    ->ArgNames({"MB", "hosts"})
    ->Args({1, 15})
    ->Args({8, 15})
    ->Args({1, 30})
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

// Measures 1000 jobs in succession, and whether they leave memory or threads behind.
static void measureManyJobs(benchmark::State& state)
{
    constexpr int HOSTS = 20, PORTS_PER_HOST = 2;
    constexpr HBA_NAME NO_ADDRESS = {};  // the parameter file is empty, so the hosts need not exist
    const TestFolder folder;
    const std::string file = folder.write("none.dpv", sim::image::createDriverParameterFile({}));
    int jobs = 0;
    for (auto _ : state) {
        {
            Batch batch(BOE_JOB_DRIVER_PARAMS, file);
            addHosts(batch, HOSTS, PORTS_PER_HOST, NO_ADDRESS);
            batch.runToEnd();
        }
        if (++jobs == 10 || jobs == 1000) {
            state.counters["MB after " + std::to_string(jobs)] = readHeapMegabytes();
            state.counters["threads after " + std::to_string(jobs)] = double(listDirectory("/proc/self/task").size());
        }
    }
}
BENCHMARK(measureManyJobs)->Iterations(1000)->Unit(benchmark::kMillisecond)->UseRealTime();
