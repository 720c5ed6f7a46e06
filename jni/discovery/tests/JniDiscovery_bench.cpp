// Measures how long events need from a scripted daemon to an event queue, and from this queue to Java.
//
//     simhost --scenario none -- jni_discovery_bench
//
// 20 event queues should need less than twice the time of one queue. The time should grow linearly with the number of
// targets.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include "clients/discoveryclient/tests/ScriptedDaemon.h"
#include "hbalist.h"
#include "simulation/testing/Java.h"

namespace {

using sim::FrontEnd;

// Loads the library, and reserves event queues. Each client of the front end reads its events from its own queue. The
// destructor unloads the library.
struct Session {
    explicit Session(int64_t queueCount)
    {
        [[maybe_unused]] static const bool isStarted = (FrontEnd::startVmWithoutJniChecks(), true);
        FrontEnd::callNative("JniLoadRmApi");
        for (int64_t queue = 0; queue < queueCount; ++queue)
            FrontEnd::callNative("JniRegisterForRmEvents");
        FrontEnd::callNative("JniInitiateDiscovery", {true, 0});
        daemon.waitForRegistrations(1);
    }
    ~Session() { FrontEnd::callNative("JniUnloadRmApi"); }

    // Sends a list of `portCount` local ports to the library. The names of their targets differ from those in the last
    // list, so the library reports a change.
    void push(int64_t portCount, int64_t targets)
    {
        std::vector<std::string> ports;
        ++round;
        for (int64_t i = 0; i < portCount; ++i) {
            ports.push_back(portBytes(uint8_t(i), {.targets = uint32_t(targets)}));
            ports.back()[offsetof(hba_discovery_info, localPort)] = 1;
            ports.back()[offsetof(hba_discovery_info, info.modelDescription)] = 'M';
            for (int64_t target = 0; target < targets; ++target)
                ports.back() += targetBytes(std::to_string(round));
        }
        daemon.setPorts(ports);
        daemon.push(DISC_REASON_CHANGED);
    }

    static void waitForEvent()
    {
        while (FrontEnd::callNative("JniAreDiscoveryEntriesAvailable", {0}) == false)
            usleep(100);
    }

    ScriptedDaemon daemon;
    int round = 0;
};

// Each start of discovery creates an event for each port again. The benchmark measures processor time, because the
// start also contains a pause.
void queueEvents(benchmark::State& state)
{
    constexpr int PORTS = 256, TARGETS_OF_PORT = 16;
    Session session(state.range(0));
    session.push(PORTS, TARGETS_OF_PORT);
    Session::waitForEvent();
    sleep(1);  // until the events of all ports have arrived
    const auto getCpuSeconds = [] { return double(clock()) / CLOCKS_PER_SEC; };
    const size_t bytesBefore = mallinfo2().uordblks;
    for (auto _ : state) {
        const double start = getCpuSeconds();
        FrontEnd::callNative("JniInitiateDiscovery", {true, 0});
        state.SetIterationTime(getCpuSeconds() - start);
    }
    state.counters["MB"] = double(mallinfo2().uordblks - bytesBefore) / double(state.iterations() << 20);
}
BENCHMARK(queueEvents)
    ->ArgName("queues")
    ->Arg(1)
    ->Arg(20)
    ->Iterations(3)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// Measures how long it takes to read the event of a port. The argument of the benchmark is the number of targets of
// this port.
void readEvent(benchmark::State& state)
{
    constexpr int QUEUES = 1, PORTS = 1;
    Session session(QUEUES);
    const auto readNextEvent = [] {
        return FrontEnd::callNative("JniGetNextDiscoveryItem", {FrontEnd::createObject("DiscoveryEvent"), 0});
    };
    for (auto _ : state) {
        state.PauseTiming();
        while (readNextEvent() == 0) {  // discard all older events
        }
        session.push(PORTS, state.range(0));
        Session::waitForEvent();
        state.ResumeTiming();
        readNextEvent();
    }
}
BENCHMARK(readEvent)->ArgName("targets")->Arg(16)->Arg(64)->Arg(256)->Iterations(200)->Unit(benchmark::kMicrosecond);

}  // namespace
