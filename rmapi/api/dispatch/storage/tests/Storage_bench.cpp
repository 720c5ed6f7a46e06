// Long lists of another host beside the same requests through a bare IssueMgmtCmd, and SCSI commands of this host
// beside the bare HBA API. Run on a simulated host:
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

struct Site {
    Site()
    {
        RM_InitLib();
        there.wwn[5] = 0x20;
        agent.sendOrder("routes 2048");
    }

    sim::TestAgent agent{"storage=10.60.0.2", "adapterctl set 0 oas.entries 10000", "storage_2.scn"};
    const HBA_NAME here = sim::wwpnOf(*sim::Store::get()->findPortByBoard(0));
    const HBA_NAME target = loadLe<HBA_NAME>(sim::targets(*sim::Store::get()->findPortByBoard(0))[2].wwpn);
    HBA_NAME there = here;
};

Site& site()
{
    static Site site;
    return site;
}

template <typename Call>
void repeat(benchmark::State& state, Call call)
{
    site();
    for (auto _ : state)
        if (call() != RM_STATUS_OK)
            state.SkipWithError("the call failed");
}

// ---- Lists

RM_STATUS readRoutes()
{
    return RM_mplGetRouteList(site().agent.host(), site().there, makeEntryList(&mplRouteList::routeCount, 2048).get());
}

RM_STATUS readPriorities()
{
    const auto list = makeEntryList(&RM_OAS_LUN_LIST_V2::count, 10000);
    return RM_GetOASLunListV2(site().agent.host(), site().there, site().there, site().target, OAS_CURRENT, list.get());
}

void list(benchmark::State& state, RM_STATUS (*read)())
{
    repeat(state, read);
}

// Sends again what the agent received for one list.
void bareRequests(benchmark::State& state, RM_STATUS (*read)())
{
    site().agent.sendOrder("normal");
    read();
    std::vector<std::string> requests = site().agent.receivedRequests();
    for (std::string& request : requests) {
        uint32_t words, replyWords;
        getSwapCounts(loadBe<uint16_t>(&request[8]), &words, &replyWords);
        convertCtByteOrder(request.data(), CT_GS3_HEADER_SIZE / 4 + words);
    }
    state.counters["requests"] = double(requests.size());
    std::vector<uint8_t> reply(CT_REPLY_SIZE);
    repeat(state, [&] {
        RM_STATUS failed = RM_STATUS_OK;
        for (std::string& request : requests) {
            uint32_t size = CT_REPLY_SIZE;
            failed |= IssueMgmtCmd(site().agent.host(), site().there, reinterpret_cast<CT_Req*>(request.data()),
                                   uint32_t(request.size()), reinterpret_cast<CT_Rsp*>(reply.data()), &size, 4);
        }
        return failed;
    });
}

BENCHMARK_CAPTURE(list, routes, readRoutes)->UseRealTime();
BENCHMARK_CAPTURE(bareRequests, routes, readRoutes)->UseRealTime();
BENCHMARK_CAPTURE(list, priorities, readPriorities)->UseRealTime();
BENCHMARK_CAPTURE(bareRequests, priorities, readPriorities)->UseRealTime();

// ---- Commands

uint8_t data[16384], sense[255];

void inquiry(benchmark::State& state)
{
    repeat(state, [] { return RM_ScsiInquiry({}, site().here, site().target, 0, data, 252, sense, sizeof sense); });
}
BENCHMARK(inquiry)->MinWarmUpTime(1)->MinTime(0.5);  // the simulated adapters keep a journal of their first calls

void bareInquiry(benchmark::State& state)
{
    repeat(state, [] {
        const LocalAdapterHandle adapter(site().here);
        return HBA_SendScsiInquiry(adapter.handle(), toHbaWwn(site().target), 0, 0, 0, data, 252, sense, sizeof sense);
    });
}
BENCHMARK(bareInquiry);

void reportLuns(benchmark::State& state)
{
    repeat(state,
           [] { return RM_ScsiReportLUNs({}, site().here, site().target, data, sizeof data, sense, sizeof sense); });
}
BENCHMARK(reportLuns);

void bareReportLuns(benchmark::State& state)
{
    repeat(state, [] {
        const LocalAdapterHandle adapter(site().here);
        return HBA_SendReportLUNs(adapter.handle(), toHbaWwn(site().target), data, sizeof data, sense, sizeof sense);
    });
}
BENCHMARK(bareReportLuns);

}  // namespace
