// Forty addresses at which nobody answers, through the real daemon. A scan is to take about a tenth of the additions:
//
//     simhost --scenario small_host.scn --net scan=10.94.0.1 -- jni_hosts_bench
#include <benchmark/benchmark.h>

#include "simulation/testing/Java.h"

namespace {

using sim::FrontEnd;

constexpr int FIRST = 100, COUNT = 40;

void load()
{
    [[maybe_unused]] static const bool isLoaded = [] {
        FrontEnd::startUncheckedVm();
        FrontEnd::callNative("JniLoadRmApi");
        return FrontEnd::callNative("JniDoDiscoveryNow") == 0;  // starts the daemon
    }();
}

void oneByOne(benchmark::State& state)
{
    load();
    for (auto _ : state)
        for (int host = FIRST; host < FIRST + COUNT; ++host)
            FrontEnd::callNative(
                "JniAddOOBHost",
                {FrontEnd::createObject("Host").set("hostName", "10.94.0." + std::to_string(host)), 0});
}
BENCHMARK(oneByOne)->Iterations(1)->Unit(benchmark::kSecond);

void scan(benchmark::State& state)
{
    constexpr int START = 0x0A5E0000 + FIRST + COUNT;  // others, which nobody remembers as unreachable
    load();
    const sim::JavaList ranges = {
        FrontEnd::createObject("HostRange").set("startAddr", START).set("endAddr", START + COUNT - 1)};
    for (auto _ : state)
        FrontEnd::callNative("JniStartOOBHostRangeDiscovery", {ranges, false});
}
BENCHMARK(scan)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
