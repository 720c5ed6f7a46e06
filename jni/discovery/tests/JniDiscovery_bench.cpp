// Events from a scripted daemon, through the list into the slots, and from there to Java:
//
//     simhost --scenario none -- jni_discovery_bench
//
// Twenty slots are to cost less than twice what one does, and an event is to grow linearly with its targets.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include "clients/discoveryclient/tests/ScriptedDaemon.h"
#include "hbalist.h"
#include "simulation/testing/Java.h"

namespace {

using sim::FrontEnd;

// Between a load and an unload, with so many slots.
struct Session {
    explicit Session(int64_t slots)
    {
        [[maybe_unused]] static const bool isStarted = (FrontEnd::startUncheckedVm(), true);
        FrontEnd::callNative("JniLoadRmApi");
        while (slots--)
            FrontEnd::callNative("JniRegisterForRmEvents");
        FrontEnd::callNative("JniInitiateDiscovery", {true, 0});
        daemon.waitForRegistrations(1);
    }
    ~Session() { FrontEnd::callNative("JniUnloadRmApi"); }

    // Local ports, which differ from those of the push before.
    void push(int64_t count, int64_t targets)
    {
        std::vector<std::string> ports;
        ++round;
        for (int64_t i = 0; i < count; ++i) {
            ports.push_back(portBytes(uint8_t(i), {.targets = uint32_t(targets)}));
            ports.back()[offsetof(hba_discovery_info, localPort)] = 1;
            ports.back()[offsetof(hba_discovery_info, info.modelDescription)] = 'M';
            for (int64_t target = 0; target < targets; ++target)
                ports.back() += targetBytes(std::to_string(round));
        }
        daemon.setPorts(ports);
        daemon.push(DISC_REASON_CHANGED);
    }

    static void awaitEvent()
    {
        while (FrontEnd::callNative("JniAreDiscoveryEntriesAvailable", {0}) == false)
            usleep(100);
    }

    ScriptedDaemon daemon;
    int round = 0;
};

// Each start has every port told anew. Its pause takes no processor time, which is what counts here.
void queueing(benchmark::State& state)
{
    Session session(state.range(0));
    session.push(256, 16);
    Session::awaitEvent();
    sleep(1);
    const auto cpuSeconds = [] { return double(clock()) / CLOCKS_PER_SEC; };
    const size_t before = mallinfo2().uordblks;
    for (auto _ : state) {
        const double start = cpuSeconds();
        FrontEnd::callNative("JniInitiateDiscovery", {true, 0});
        state.SetIterationTime(cpuSeconds() - start);
    }
    state.counters["MB"] = double(mallinfo2().uordblks - before) / double(state.iterations() << 20);
}
BENCHMARK(queueing)->ArgName("slots")->Arg(1)->Arg(20)->Iterations(3)->UseManualTime()->Unit(benchmark::kMillisecond);

void oneEvent(benchmark::State& state)
{
    Session session(1);
    const auto take = [] {
        return FrontEnd::callNative("JniGetNextDiscoveryItem", {FrontEnd::createObject("DiscoveryEvent"), 0});
    };
    for (auto _ : state) {
        state.PauseTiming();
        while (take() == 0) {
        }
        session.push(1, state.range(0));
        Session::awaitEvent();
        state.ResumeTiming();
        take();
    }
}
BENCHMARK(oneEvent)->ArgName("targets")->Arg(16)->Arg(64)->Arg(256)->Iterations(200)->Unit(benchmark::kMicrosecond);

}  // namespace
