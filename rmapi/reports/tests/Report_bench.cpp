// Measures the time and the memory that reports need. Run these benchmarks on simulated hosts:
//
//     simhost --scenario many_ports.scn -- rmapi_reports_bench --benchmark_filter=local
//     simhost --scenario many_luns.scn -- rmapi_reports_bench --benchmark_filter=LUNs
//     simhost --scenario none --net reportbench=10.76.0.1 -- rmapi_reports_bench --benchmark_filter=hosts
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <list>

#include "RmApi.h"
#include "common/CallList.h"
#include "simulation/adapters/Control.h"
#include "simulation/testing/TestAgent.h"

enum Format : uint32_t { CSV, XML };

// Writes reports until the benchmark has measured enough of them. Also measures the peak memory use of the process.
static void writeReports(benchmark::State& state, uint32_t format)
{
    for (auto _ : state)
        RM_GenerateSANReport("/tmp/report", format);
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    state.counters["peak kB"] = double(usage.ru_maxrss);
}

static void writeLocalReport(benchmark::State& state)
{
    RM_InitLib();
    writeReports(state, CSV);
}
BENCHMARK(writeLocalReport)->Name("local: report")->Unit(benchmark::kMillisecond)->UseRealTime();

// makeCallsOfLocalReport() makes the same calls as a report, but ignores their results, which all go to this variable.
// The difference between the two times is the time that the report itself needs.
static union {
    RM_AttributeBlock block;
    RM_DriverParam params[MAX_DRIVER_PARAMS];
    RM_PCI_REGISTERS_V2 registers;
    RM_FLASHLOADLIST_PARAMS programs;
    RM_SFF_DATA transceiver;
    ZozoviParams chip;
    _RM_LOOPMAP loop;
    HBA_NAME name;
    uint8_t bytes[4104];
} unusedResult;

constexpr HBA_NAME LOCAL_HOST = {};
constexpr uint32_t NO_INPUT = 0;       // for a variable that only receives a result
constexpr uint32_t BLOCK_SIZE = 4096;  // in bytes; reports read attributes into buffers of the same size

// Returns a pointer to a variable with this value, from which functions read the size of a buffer, or to which they
// write a result.
static uint32_t* getPointerTo(uint32_t value)
{
    static uint32_t number;
    number = value;
    return &number;
}

// Makes the calls with which a report reads the targets and LUNs of a port. The results are not used.
static void readTargets(HBA_NAME port)
{
    constexpr uint32_t INITIAL_CAPACITY = 1;  // Fill() enlarges the list
    constexpr CRizTpThread* NOT_CANCELLABLE = nullptr;
    CallList<RM_FcpTargetMapping, RM_FcpScsiEntry> mapping(INITIAL_CAPACITY);
    mapping.Fill(NOT_CANCELLABLE, [&](auto* list) { return RM_GetFcpTargetMapping(LOCAL_HOST, port, list); });
    HBA_NAME formerTarget{};
    for (const RM_FcpScsiEntry& lun : mapping.GetEntries()) {
        uint8_t sense[64];
        const bool isNewTarget = std::exchange(formerTarget, lun.PortWWN) != lun.PortWWN;
        if (isNewTarget)
            RM_ScsiReportLUNs(LOCAL_HOST, port, lun.PortWWN, unusedResult.bytes, sizeof unusedResult.bytes, sense,
                              sizeof sense);
        RM_GetLunAttributes(LOCAL_HOST, port, lun.PortWWN, lun.FcpLun, &unusedResult.block, getPointerTo(BLOCK_SIZE));
    }
}

// Makes the calls with which a report reads a port. The results are not used.
static void readPort(HBA_NAME port)
{
    RM_GetPortAttributes(LOCAL_HOST, port, &unusedResult.block, getPointerTo(BLOCK_SIZE));
    RM_GetPortStatistics(LOCAL_HOST, port, &unusedResult.block, getPointerTo(BLOCK_SIZE));
    RM_GetDriverType(LOCAL_HOST, port, getPointerTo(NO_INPUT));
    RM_GetDriverParams(LOCAL_HOST, port, unusedResult.params, getPointerTo(MAX_DRIVER_PARAMS));
    RM_DiagReadPCIRegistersV2(LOCAL_HOST, port, &unusedResult.registers);
    RM_DiagGetLoadListParams(LOCAL_HOST, port, &unusedResult.programs);
    readTargets(port);
    RM_GetSffData(LOCAL_HOST, port, &unusedResult.transceiver, getPointerTo(sizeof unusedResult.transceiver));
    RM_GetVPD(LOCAL_HOST, port, unusedResult.bytes, getPointerTo(BLOCK_SIZE));
    RM_GetZozoviParams(LOCAL_HOST, port, &unusedResult.chip);
    RM_DiagGetLoopMap(LOCAL_HOST, port, &unusedResult.loop);
    for (uint32_t kind = WWN_READ_VOLATILE; kind <= WWN_READ_PENDING; ++kind)
        RM_ReadWWN(LOCAL_HOST, port, kind, &unusedResult.name, &unusedResult.name, getPointerTo(NO_INPUT));
    RM_VPList(LOCAL_HOST, port, CallList<RM_VPORT_LIST, RM_VPORT_ENTRY>(1).PrepareList());
}

static void makeCallsOfLocalReport(benchmark::State& state)
{
    RM_InitLib();
    for (auto _ : state) {
        constexpr size_t MAX_BOARDS = 512;
        uint32_t boards[MAX_BOARDS], count = MAX_BOARDS;
        RM_GetAllLocalHBAInstances(&count, boards);
        std::string serialNumber;
        for (const uint32_t board : std::span(boards, count)) {
            constexpr uint32_t NOT_ZERO = 1;  // word2 has no meaning, but the functions fail if it is 0
            RM_LocalPort port{.adapterIndex = board, .word2 = NOT_ZERO};
            HBA_info_v3 info, otherInfo;
            RM_GetLocalHBAInfoV3(&port, &info);
            RM_DiscoveredPort discovered{.adapterIndex = board, .word2 = NOT_ZERO};
            for (; discovered.portIndex < port.discoveredPorts; ++discovered.portIndex)
                RM_GetDiscoveredAdapterInfoV3(&discovered, &otherInfo);
            // A report reads each adapter only once. The ports of an adapter follow each other.
            const bool isNewAdapter = std::exchange(serialNumber, info.serialNumber) != info.serialNumber;
            if (isNewAdapter)
                RM_GetHBAAttributes(LOCAL_HOST, info.wwpn, &unusedResult.block, getPointerTo(BLOCK_SIZE));
            readPort(info.wwpn);
        }
    }
}
BENCHMARK(makeCallsOfLocalReport)->Name("local: the same calls, bare")->Unit(benchmark::kMillisecond)->UseRealTime();

// The first argument of the benchmark is the number of LUNs, the second the format.
static void writeReportWithLuns(benchmark::State& state)
{
    constexpr int LUNS_OF_PORT = 1000;  // a port whose link is down has no LUNs
    RM_InitLib();
    // Enable as many ports as this number of LUNs requires.
    for (int i = 0; i < sim::Store::get()->portCount(); ++i)
        sim::setLink(sim::Store::get()->port(i),
                     i * LUNS_OF_PORT < state.range(0) ? sim::LinkState::Up : sim::LinkState::Down);
    writeReports(state, uint32_t(state.range(1)));
}
BENCHMARK(writeReportWithLuns)
    ->Name("LUNs/format")
    ->Args({1000, CSV})
    ->Args({1000, XML})
    ->Args({4000, CSV})
    ->Args({4000, XML})
    ->Args({16000, CSV})
    ->Args({16000, XML})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

static void writeReportWithRemoteHosts(benchmark::State& state)
{
    constexpr char NO_SETUP[] = "";  // the hosts run no additional commands before the agent starts
    RM_InitLib();
    std::list<sim::TestAgent> agents;
    std::string lines;
    for (int i = 0; i < state.range(0); ++i) {
        // Each agent replies after 5 ms. So the times for one host and for eight hosts show whether the report reads
        // the hosts in parallel.
        const std::string address = "10.76.0." + std::to_string(2 + i);
        agents.emplace_back("reportbench=" + address, NO_SETUP, "many_targets.scn").sendOrder("slow 5");
        lines += address + " # host-" + address + "\n";
    }
    char directory[256];
    RM_GetAppInstallDirA(directory, sizeof directory);
    replaceFile((directory + std::string("hbahosts.lst")).c_str(), lines);
    writeReports(state, CSV);
}
BENCHMARK(writeReportWithRemoteHosts)
    ->Name("hosts that answer after 5 ms")
    ->Arg(1)
    ->Arg(8)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
