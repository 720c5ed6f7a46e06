// What reports cost. Run on simulated hosts:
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

static void writeReports(benchmark::State& state, uint32_t format)
{
    for (auto _ : state)
        RM_GenerateSANReport("/tmp/report", format);
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    state.counters["peak kB"] = double(usage.ru_maxrss);
}

static void localReport(benchmark::State& state)
{
    RM_InitLib();
    writeReports(state, 0);
}
BENCHMARK(localReport)->Name("local: report")->Unit(benchmark::kMillisecond)->UseRealTime();

// Room for what any of the calls fills.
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
} room;

static uint32_t* size(uint32_t value = 4096)
{
    static uint32_t word;
    return &(word = value);
}

static void askTargets(HBA_NAME port)
{
    CallList<RM_FcpTargetMapping, RM_FcpScsiEntry> mapping(1);
    mapping.Fill(nullptr, [&](auto* list) { return RM_GetFcpTargetMapping({}, port, list); });
    HBA_NAME target{};
    for (const RM_FcpScsiEntry& lun : mapping.GetEntries()) {
        if (uint8_t sense[64]; std::exchange(target, lun.PortWWN) != lun.PortWWN)
            RM_ScsiReportLUNs({}, port, target, room.bytes, sizeof room.bytes, sense, sizeof sense);
        RM_GetLunAttributes({}, port, target, lun.FcpLun, &room.block, size());
    }
}

static void askPort(HBA_NAME port)
{
    RM_GetPortAttributes({}, port, &room.block, size());
    RM_GetPortStatistics({}, port, &room.block, size());
    RM_GetDriverType({}, port, size());
    RM_GetDriverParams({}, port, room.params, size(MAX_DRIVER_PARAMS));
    RM_DiagReadPCIRegistersV2({}, port, &room.registers);
    RM_DiagGetLoadListParams({}, port, &room.programs);
    askTargets(port);
    RM_GetSffData({}, port, &room.transceiver, size(sizeof room.transceiver));
    RM_GetVPD({}, port, room.bytes, size());
    RM_GetZozoviParams({}, port, &room.chip);
    RM_DiagGetLoopMap({}, port, &room.loop);
    for (uint32_t kind = WWN_READ_VOLATILE; kind <= WWN_READ_PENDING; ++kind)
        RM_ReadWWN({}, port, kind, &room.name, &room.name, size());
    RM_VPList({}, port, CallList<RM_VPORT_LIST, RM_VPORT_ENTRY>(1).PrepareList());
}

static void localCalls(benchmark::State& state)
{
    RM_InitLib();
    for (auto _ : state) {
        uint32_t boards[512], count = std::size(boards);
        RM_GetAllLocalHBAInstances(&count, boards);
        std::string adapter;
        for (const uint32_t board : std::span(boards, count)) {
            RM_LocalPort port{.adapterIndex = board, .word2 = count};
            HBA_info_v3 info, other;
            RM_GetLocalHBAInfoV3(&port, &info);
            for (RM_DiscoveredPort seen{0, board, count}; seen.portIndex < port.discoveredPorts; ++seen.portIndex)
                RM_GetDiscoveredAdapterInfoV3(&seen, &other);
            if (std::exchange(adapter, info.serialNumber) != info.serialNumber)
                RM_GetHBAAttributes({}, info.wwpn, &room.block, size());
            askPort(info.wwpn);
        }
    }
}
BENCHMARK(localCalls)->Name("local: the same calls, bare")->Unit(benchmark::kMillisecond)->UseRealTime();

// Each port whose link is up brings 1,000.
static void luns(benchmark::State& state)
{
    RM_InitLib();
    for (int i = 0; i < sim::Store::get()->portCount(); ++i)
        sim::setLink(sim::Store::get()->port(i), i * 1000 < state.range(0) ? sim::LinkState::Up : sim::LinkState::Down);
    writeReports(state, uint32_t(state.range(1)));
}
BENCHMARK(luns)
    ->Name("LUNs/format")
    ->Args({1000, 0})
    ->Args({1000, 1})
    ->Args({4000, 0})
    ->Args({4000, 1})
    ->Args({16000, 0})
    ->Args({16000, 1})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

static void hosts(benchmark::State& state)
{
    RM_InitLib();
    std::list<sim::TestAgent> agents;
    std::string lines;
    for (int i = 0; i < state.range(0); ++i) {
        const std::string address = "10.76.0." + std::to_string(2 + i);
        agents.emplace_back("reportbench=" + address, "", "many_targets.scn").sendOrder("slow 5");
        lines += address + " # host-" + address + "\n";
    }
    char directory[256];
    RM_GetAppInstallDirA(directory, sizeof directory);
    replaceFile((directory + std::string("hbahosts.lst")).c_str(), lines);
    writeReports(state, 0);
}
BENCHMARK(hosts)
    ->Name("hosts that answer after 5 ms")
    ->Arg(1)
    ->Arg(8)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
