// Tries 40 addresses without a host: first with a call of JniAddOOBHost() for each address, and then with a single
// scan. The scan should need about a tenth of the time.
//
//     simhost --scenario small_host.scn --net scan=10.94.0.1 -- jni_hosts_bench
#include <benchmark/benchmark.h>

#include "simulation/testing/Java.h"

namespace {

using sim::FrontEnd;

constexpr int FIRST_HOST = 100, HOST_COUNT = 40;

void loadLibrary()
{
    [[maybe_unused]] static const bool isLoaded = [] {
        FrontEnd::startVmWithoutJniChecks();
        FrontEnd::callNative("JniLoadRmApi");
        return FrontEnd::callNative("JniDoDiscoveryNow") == 0;  // starts the daemon
    }();
}

void addHostsOneByOne(benchmark::State& state)
{
    constexpr int WITH_AGENT = 0;
    loadLibrary();
    for (auto _ : state)
        for (int host = FIRST_HOST; host < FIRST_HOST + HOST_COUNT; ++host)
            FrontEnd::callNative(
                "JniAddOOBHost",
                {FrontEnd::createObject("Host").set("hostName", "10.94.0." + std::to_string(host)), WITH_AGENT});
}
BENCHMARK(addHostsOneByOne)->Iterations(1)->Unit(benchmark::kSecond);

void scanRange(benchmark::State& state)
{
    // Use other addresses than the first benchmark, because the daemon remembers which addresses it could not reach.
    constexpr int NETWORK = 0x0A5E0000;  // 10.94.0.0
    constexpr int START = NETWORK + FIRST_HOST + HOST_COUNT;
    loadLibrary();
    constexpr bool ADD_CIM_HOSTS = false;
    const sim::JavaList ranges = {
        FrontEnd::createObject("HostRange").set("startAddr", START).set("endAddr", START + HOST_COUNT - 1)};
    for (auto _ : state)
        FrontEnd::callNative("JniStartOOBHostRangeDiscovery", {ranges, ADD_CIM_HOSTS});
}
BENCHMARK(scanRange)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
