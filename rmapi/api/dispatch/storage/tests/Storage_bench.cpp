// Measures how much time the library needs in addition to the functions that it calls:
// - for long lists of a remote host, compared with IssueMgmtCmd()
// - for SCSI commands of this host, compared with the HBA API
//
// Run this program on a simulated host:
//
//     simhost --scenario storage.scn --net storage=10.60.0.1 -- rmapi_api_dispatch_storage_bench
#include <benchmark/benchmark.h>

#include "RmLibrary.h"
#include "RmLuns.h"
#include "RmMultipath.h"
#include "RmScsi.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/EntryList.h"
#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/CtFrame.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestAgent.h"

namespace {

// The remote host, and the ports and the target that all benchmarks use.
struct Environment {
    Environment()
    {
        RM_InitLib();
        constexpr size_t HOST_NUMBER = 5;
        remotePort.wwn[HOST_NUMBER] = 0x20;
        agent.sendOrder("routes 2048");
    }

    sim::TestAgent agent{"storage=10.60.0.2", "adapterctl set 0 oas.entries 10000", "storage_2.scn"};
    const HBA_NAME localPort = sim::wwpnOf(*sim::Store::get()->findPortByBoard(0));
    const HBA_NAME target = loadLe<HBA_NAME>(sim::targets(*sim::Store::get()->findPortByBoard(0))[2].wwpn);
    HBA_NAME remotePort = localPort;
};

Environment& environment()
{
    static Environment environment;
    return environment;
}

template <typename Call>
void repeat(benchmark::State& state, Call call)
{
    environment();  // the first call starts the remote host, which must happen before the measurement
    for (auto _ : state)
        if (call() != RM_STATUS_OK)
            state.SkipWithError("the call failed");
}

// ---- Lists

RM_STATUS readRoutes()
{
    return RM_mplGetRouteList(environment().agent.host(), environment().remotePort,
                              makeEntryList(&mplRouteList::routeCount, 2048).get());
}

RM_STATUS readPriorities()
{
    const auto list = makeEntryList(&RM_OAS_LUN_LIST_V2::count, 10000);
    const HBA_NAME& initiator = environment().remotePort;  // the port itself, and not one of its virtual ports
    return RM_GetOASLunListV2(environment().agent.host(), environment().remotePort, initiator, environment().target,
                              OAS_CURRENT, list.get());
}

void readWholeList(benchmark::State& state, RM_STATUS (*read)())
{
    repeat(state, read);
}

// Reads a list once, and then measures how long the same requests take through IssueMgmtCmd() alone.
void sendSameRequests(benchmark::State& state, RM_STATUS (*read)())
{
    constexpr size_t OPCODE_OFFSET = 8;
    constexpr uint32_t TIMEOUT_SECONDS = 4;
    environment().agent.sendOrder("normal");
    read();
    std::vector<std::string> requests = environment().agent.receivedRequests();
    // The requests have arrived in network byte order. IssueMgmtCmd() expects the header and the first words of the
    // payload in host byte order.
    for (std::string& request : requests) {
        uint32_t words, replyWords;
        getSwapCounts(loadBe<uint16_t>(&request[OPCODE_OFFSET]), &words, &replyWords);
        convertCtByteOrder(request.data(), CT_GS3_HEADER_SIZE / sizeof(uint32_t) + words);
    }
    state.counters["requests"] = double(requests.size());
    std::vector<uint8_t> reply(CT_REPLY_SIZE);
    repeat(state, [&] {
        RM_STATUS failure = RM_STATUS_OK;
        for (std::string& request : requests) {
            uint32_t size = CT_REPLY_SIZE;
            failure |= IssueMgmtCmd(environment().agent.host(), environment().remotePort,
                                    reinterpret_cast<CT_Req*>(request.data()), uint32_t(request.size()),
                                    reinterpret_cast<CT_Rsp*>(reply.data()), &size, TIMEOUT_SECONDS);
        }
        return failure;
    });
}

BENCHMARK_CAPTURE(readWholeList, routes, readRoutes)->UseRealTime();
BENCHMARK_CAPTURE(sendSameRequests, routes, readRoutes)->UseRealTime();
BENCHMARK_CAPTURE(readWholeList, priorities, readPriorities)->UseRealTime();
BENCHMARK_CAPTURE(sendSameRequests, priorities, readPriorities)->UseRealTime();

// ---- Commands

constexpr uint32_t INQUIRY_SIZE = 252;
uint8_t data[16384], sense[255];

void inquiry(benchmark::State& state)
{
    repeat(state, [] {
        return RM_ScsiInquiry({}, environment().localPort, environment().target, 0, data, INQUIRY_SIZE, sense,
                              sizeof sense);
    });
}
// The simulated adapters record all calls until their journal is full. So the first calls are slower. The warm-up
// excludes them from the measurement.
BENCHMARK(inquiry)->MinWarmUpTime(1)->MinTime(0.5);

void inquiryThroughHbaApi(benchmark::State& state)
{
    repeat(state, [] {
        const LocalAdapterHandle adapter(environment().localPort);
        return HBA_SendScsiInquiry(adapter.handle(), toHbaWwn(environment().target), 0, 0, 0, data, INQUIRY_SIZE, sense,
                                   sizeof sense);
    });
}
BENCHMARK(inquiryThroughHbaApi);

void reportLuns(benchmark::State& state)
{
    repeat(state, [] {
        return RM_ScsiReportLUNs({}, environment().localPort, environment().target, data, sizeof data, sense,
                                 sizeof sense);
    });
}
BENCHMARK(reportLuns);

void reportLunsThroughHbaApi(benchmark::State& state)
{
    repeat(state, [] {
        const LocalAdapterHandle adapter(environment().localPort);
        return HBA_SendReportLUNs(adapter.handle(), toHbaWwn(environment().target), data, sizeof data, sense,
                                  sizeof sense);
    });
}
BENCHMARK(reportLunsThroughHbaApi);

}  // namespace
