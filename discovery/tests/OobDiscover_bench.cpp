// Measures a cycle over 200 ports on 20 remote hosts, and for comparison the calls of the management API that a cycle
// needs. Run it on a simulated host, in the folder of the project:
//
//     simhost --scenario none --net oob-bench=10.54.0.1 -- discovery_bench --benchmark_filter=remote
#include <benchmark/benchmark.h>

#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>

#include "RmLibrary.h"
#include "common/Settings.h"
#include "discovery/OobDiscover.h"
#include "discovery/PortWorker.h"
#include "simulation/testing/AdditionalHost.h"

static constexpr int HOSTS = 20, PORTS = 10;  // each host has this number of ports

// Returns the IP address of the remote host with this number.
static std::string getHostAddress(int host)
{
    return "10.54.0." + std::to_string(2 + host);
}

// Starts the hosts with their agents, and waits until all agents are ready. The ports of each host have different
// names.
static void startHosts(std::deque<sim::AdditionalHost>& hosts)
{
    constexpr char READY[] = "ready\n";  // each agent writes this text to the pipe when it is ready
    // Process 1 of a simulated host is the program simhost. The program testagent is in the same folder.
    const std::filesystem::path folder = "/tmp/hosts", simhost = std::filesystem::read_symlink("/proc/1/exe");
    std::filesystem::create_directory(folder);
    std::filesystem::copy_file("simulation/scenarios/kinds.scn", folder / "kinds.scn",
                               std::filesystem::copy_options::overwrite_existing);
    int ready[2];
    (void)!pipe(ready);  // the result is ignored: a failure shows when the hosts do not report that they are ready
    for (int host = 0; host < HOSTS; ++host) {
        // The number of a host selects the names of its ports. All remote hosts can have number 2, because
        // "factory-wwpn" gives them different names.
        const std::string scenario = folder / (std::to_string(host) + ".scn");
        std::ofstream(scenario) << "include kinds.scn\n[host]\nnumber = 2\n[adapter 0xE200]\nports = 2\ncount = "
                                << PORTS / 2 << "\nfactory-wwpn = " << 10 + host << ":00\n";
        hosts.emplace_back(std::vector<std::string>{"--net", "oob-bench=" + getHostAddress(host), "--scenario",
                                                    scenario, "--", simhost.parent_path() / "testagent",
                                                    std::to_string(ready[1])});
    }
    std::string replies;
    for (char byte; replies.size() < HOSTS * strlen(READY) && read(ready[0], &byte, 1) == 1;)
        replies += byte;
}

namespace {

// Replaces DiscoveryRun. It only stores the main list.
struct Owner : DiscoveryOwner {
    std::shared_ptr<CHbaList> GetMainList() const override { return ports; }
    void DoCallBack(bool, bool, bool) override {}
    uint32_t GetIntermediateCBInterval() const override { return 0; }
    bool IsFullDiscovery() const override { return false; }
    bool IsFirstCyclePending() const override { return false; }

    std::shared_ptr<CHbaList> ports = std::make_shared<CHbaList>();
};

// Starts the remote hosts, and runs the cycles that discover their ports.
struct Hosts {
    Hosts()
    {
        startHosts(hosts);
        RM_InitLib();
        std::ofstream list(std::string(gInstallDir) + "hbahosts.lst");
        for (int host = 0; host < HOSTS; ++host)
            list << getHostAddress(host) << "\n";
    }
    static Hosts& get()
    {
        static Hosts hosts;
        return hosts;
    }

    void runCycle()
    {
        constexpr uint32_t ON_REQUEST = 0;  // an interval of 0: cycles run only on request
        constexpr int ONE_MINUTE = 60'000;
        if (discoverer.GetDiscoveryState())
            discoverer.StartDiscoveryCycle();
        else
            discoverer.Startup(ON_REQUEST);
        discoverer.WaitUntilIdle(ONE_MINUTE);
    }

    std::deque<sim::AdditionalHost> hosts;
    Owner owner;
    COOBHbaDiscover discoverer{&owner};
};

}  // namespace

static void measureRemoteCycle(benchmark::State& state)
{
    Hosts& hosts = Hosts::get();
    hosts.runCycle();
    for (auto _ : state)
        hosts.runCycle();
    if (hosts.owner.ports->GetCount() != HOSTS * PORTS)
        state.SkipWithError("ports are missing");
}
BENCHMARK(measureRemoteCycle)
    ->Name("200 remote ports on 20 hosts: cycle")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

static void measureRemoteCalls(benchmark::State& state)
{
    Hosts& hosts = Hosts::get();
    CRizTpThread worker;
    worker.Enable();
    for (auto _ : state) {
        for (const auto& [name, port] : *hosts.owner.ports) {
            CHbaEntry copy = port;
            GetRemotePortAttr(&copy, &worker);
            AddTargetInfo(&copy, &worker, KNOWN_TARGETS, OUT_OF_BAND);
            AddVPortInfo(&copy, &worker, OUT_OF_BAND);
        }
    }
}
BENCHMARK(measureRemoteCalls)
    ->Name("200 remote ports on 20 hosts: the same calls one after the other")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
