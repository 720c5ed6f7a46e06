// Large jobs, and many. Run on a simulated host:
//
//     simhost --scenario none --net batch=10.67.0.1 -- batchops_bench
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <list>

#include "clients/batchops/tests/BatchTest.h"
#include "simulation/testing/TestAgent.h"

using Clock = std::chrono::steady_clock;

static double megabytes()
{
    const auto memory = mallinfo2();
    return double(memory.uordblks + memory.hblkhd) / (1 << 20);
}

static void addHosts(const Batch& batch, int64_t hosts, uint8_t ports, HBA_NAME address)
{
    for (int64_t host = 0; host < hosts; ++host)
        for (uint8_t port = 0; port < ports; ++port)
            batch.add("host " + std::to_string(host), {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, port}}, address);
}

// The hosts are names for one agent, which takes its time to refuse each download.
static void downloadPhase(benchmark::State& state)
{
    RM_InitLib();
    const sim::TestAgent agent("batch=10.67.0.2"), silent("batch=10.67.0.3");
    const TestFolder folder;
    Batch batch(BOE_JOB_FIRMWARE, folder.write("new.grp", sim::image::createGrpImage(0xE200, "14.2.1.7")));
    addHosts(batch, 60, 5, agent.host());
    if (state.range(0))
        batch.add("a silent one", {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20}}, silent.host());
    BOE_PreExecuteBatchJob(batch.id, 1);
    agent.sendOrder("refuse 12c ff 0 40");
    agent.sendOrder("late 12c 200");
    silent.sendOrder("silent 12c");

    std::mutex lock;
    std::chrono::duration<double> sum{};
    Clock::time_point last;
    batch.afterRecorded = [&](const Batch::Event& event) {
        static thread_local Clock::time_point start;
        const std::lock_guard locked(lock);
        if (event.reason == BOE_CB_FWDL_START)
            start = Clock::now();
        else if (event.host.starts_with("host"))
            sum += (last = Clock::now()) - start;
    };
    const Clock::time_point begin = Clock::now();
    for (auto _ : state)
        batch.runToEnd();
    state.counters["of the downloads' sum by the free workers"] = (last - begin) / (sum / (15 - state.range(0)));
    RM_ExitLib();
}
BENCHMARK(downloadPhase)->ArgName("silent hosts")->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kMillisecond);

static void copyPhase(benchmark::State& state)
{
    RM_InitLib();
    const TestFolder folder;
    Batch batch(BOE_JOB_FIRMWARE,
                folder.write("new.grp", sim::image::createGrpImage(0xE200, "14.2.1.7", size_t(state.range(0)) << 20)));
    std::list<sim::TestAgent> agents;  // one each: an agent takes one file of a name at a time
    while (std::ssize(agents) < state.range(1)) {
        const std::string network = "batch=10.67.0." + std::to_string(10 + agents.size());
        batch.add(network, {{0x10, 0, 0x02, 0xD0, 0xF0, 0x50}},
                  agents.emplace_back(network, "", "small_host2.scn").host());
    }
    const double before = megabytes();
    double most = before;
    for (auto _ : state) {
        for (BOE_PreExecuteBatchJob(batch.id, 0); !batch.count(BOE_CB_PREEXEC_DONE); std::this_thread::sleep_for(5ms))
            most = std::max(most, megabytes());
    }
    state.counters["more MB at most"] = most - before;
    state.counters["copies"] = double(batch.count(BOE_CB_COPY_SUCCESS));
    RM_ExitLib();
}
BENCHMARK(copyPhase)
    ->ArgNames({"MB", "hosts"})
    ->Args({1, 15})
    ->Args({8, 15})
    ->Args({1, 30})
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

static void manyJobs(benchmark::State& state)
{
    const TestFolder folder;
    const std::string file = folder.write("none.dpv", sim::image::createDpvFile({}));
    int jobs = 0;
    for (auto _ : state) {
        {
            Batch batch(BOE_JOB_DRIVER_PARAMS, file);
            addHosts(batch, 20, 2, {});
            batch.runToEnd();
        }
        if (++jobs == 10 || jobs == 1000) {
            state.counters["MB after " + std::to_string(jobs)] = megabytes();
            state.counters["threads after " + std::to_string(jobs)] = double(listDirectory("/proc/self/task").size());
        }
    }
}
BENCHMARK(manyJobs)->Iterations(1000)->Unit(benchmark::kMillisecond)->UseRealTime();
