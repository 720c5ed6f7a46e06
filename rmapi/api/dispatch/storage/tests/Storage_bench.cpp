// Measures the time that the library needs in addition:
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

// The remote host has this number of multipath routes, and of LUNs with priority. The benchmarks read both lists.
constexpr uint32_t ROUTE_COUNT = 2048, PRIORITY_COUNT = 10000;

// The remote host, and the ports and the target that all benchmarks use.
struct Environment {
    Environment()
    {
        RM_InitLib();
        constexpr size_t HOST_NUMBER = 5;
        remotePort.wwn[HOST_NUMBER] = 0x20;
        agent.sendOrder("routes " + std::to_string(ROUTE_COUNT));
    }

    sim::TestAgent agent{"storage=10.60.0.2", "adapterctl set 0 oas.entries " + std::to_string(PRIORITY_COUNT),
                         "storage_2.scn"};
    const HBA_NAME localPort = sim::wwpnOf(*sim::Store::get()->findPortByBoard(0));
    const HBA_NAME target = loadLe<HBA_NAME>(sim::targets(*sim::Store::get()->findPortByBoard(0))[2].wwpn);
    HBA_NAME remotePort = localPort;
};

Environment& getEnvironment()
{
    static Environment environment;
    return environment;
}

template <typename Call>
void measureCalls(benchmark::State& state, Call call)
{
    getEnvironment();  // the first call starts the remote host, which must happen before the measurement
    for (auto _ : state)
        if (call() != RM_STATUS_OK)
            state.SkipWithError("the call failed");
}

// ---- Lists

// Reads the routes of the remote host. The benchmarks only need the status.
RM_STATUS readAllRoutes()
{
    return RM_mplGetRouteList(getEnvironment().agent.host(), getEnvironment().remotePort,
                              makeEntryList(&mplRouteList::routeCount, ROUTE_COUNT).get());
}

// Reads the LUNs with priority from the remote host. The benchmarks only need the status.
RM_STATUS readAllPriorities()
{
    const auto list = makeEntryList(&RM_OAS_LUN_LIST_V2::count, PRIORITY_COUNT);
    const HBA_NAME& initiator = getEnvironment().remotePort;  // the port itself, and not one of its virtual ports
    return RM_GetOASLunListV2(getEnvironment().agent.host(), getEnvironment().remotePort, initiator,
                              getEnvironment().target, OAS_CURRENT, list.get());
}

// Measures a public function that reads a list. For comparison, measureSameRequestsWithIssueMgmtCmd() sends the same
// requests without this function.
void measurePublicFunction(benchmark::State& state, RM_STATUS (*read)())
{
    measureCalls(state, read);
}

// Reads a list once with a public function, and records the requests that arrive at the remote host. Then measures how
// long it takes to send the same requests directly with IssueMgmtCmd().
void measureSameRequestsWithIssueMgmtCmd(benchmark::State& state, RM_STATUS (*read)())
{
    constexpr size_t OPCODE_OFFSET = 8;
    constexpr uint32_t TIMEOUT_SECONDS = 4;
    getEnvironment().agent.sendOrder("normal");
    read();
    std::vector<std::string> requests = getEnvironment().agent.receivedRequests();
    // The recorded requests are in network byte order. IssueMgmtCmd() needs the header and the first words of the
    // payload in host order, and leaves them in this order.
    for (std::string& request : requests) {
        uint32_t payloadWords, unusedReplyWords;
        getSwapCounts(loadBe<uint16_t>(&request[OPCODE_OFFSET]), &payloadWords, &unusedReplyWords);
        convertCtByteOrder(request.data(), CT_GS3_HEADER_SIZE / sizeof(uint32_t) + payloadWords);
    }
    state.counters["requests"] = double(requests.size());
    std::vector<uint8_t> reply(CT_REPLY_SIZE);
    measureCalls(state, [&] {
        RM_STATUS failure = RM_STATUS_OK;
        for (std::string& request : requests) {
            uint32_t size = CT_REPLY_SIZE;
            failure |= IssueMgmtCmd(getEnvironment().agent.host(), getEnvironment().remotePort,
                                    reinterpret_cast<CT_Req*>(request.data()), uint32_t(request.size()),
                                    reinterpret_cast<CT_Rsp*>(reply.data()), &size, TIMEOUT_SECONDS);
        }
        return failure;
    });
}

BENCHMARK_CAPTURE(measurePublicFunction, routes, readAllRoutes)->UseRealTime();
BENCHMARK_CAPTURE(measureSameRequestsWithIssueMgmtCmd, routes, readAllRoutes)->UseRealTime();
BENCHMARK_CAPTURE(measurePublicFunction, priorities, readAllPriorities)->UseRealTime();
BENCHMARK_CAPTURE(measureSameRequestsWithIssueMgmtCmd, priorities, readAllPriorities)->UseRealTime();

// ---- Commands

constexpr HBA_NAME LOCAL_HOST = {};
constexpr uint64_t FIRST_LUN = 0;
constexpr uint32_t INQUIRY_SIZE = 252;
uint8_t data[16384], sense[255];

void measureInquiries(benchmark::State& state)
{
    measureCalls(state, [] {
        return RM_ScsiInquiry(LOCAL_HOST, getEnvironment().localPort, getEnvironment().target, FIRST_LUN, data,
                              INQUIRY_SIZE, sense, sizeof sense);
    });
}
// The simulated adapters record all calls until their journal is full. So the first calls are slower. The warm-up
// excludes them from the measurement.
BENCHMARK(measureInquiries)->MinWarmUpTime(1)->MinTime(0.5);

void measureInquiriesThroughHbaApi(benchmark::State& state)
{
    measureCalls(state, [] {
        const LocalAdapterHandle adapter(getEnvironment().localPort);
        constexpr uint8_t NO_EVPD = 0, NO_PAGE = 0;  // request the usual data
        return HBA_SendScsiInquiry(adapter.handle(), toHbaWwn(getEnvironment().target), FIRST_LUN, NO_EVPD, NO_PAGE,
                                   data, INQUIRY_SIZE, sense, sizeof sense);
    });
}
BENCHMARK(measureInquiriesThroughHbaApi);

void measureReportLuns(benchmark::State& state)
{
    measureCalls(state, [] {
        return RM_ScsiReportLUNs(LOCAL_HOST, getEnvironment().localPort, getEnvironment().target, data, sizeof data,
                                 sense, sizeof sense);
    });
}
BENCHMARK(measureReportLuns);

void measureReportLunsThroughHbaApi(benchmark::State& state)
{
    measureCalls(state, [] {
        const LocalAdapterHandle adapter(getEnvironment().localPort);
        return HBA_SendReportLUNs(adapter.handle(), toHbaWwn(getEnvironment().target), data, sizeof data, sense,
                                  sizeof sense);
    });
}
BENCHMARK(measureReportLunsThroughHbaApi);

}  // namespace
