// Measures functions for remote converged adapters. For comparison, also measures the same request over a TCP
// connection without our libraries. Run this program as
//
//     simhost --scenario none --net cna-bench=10.67.0.1 -- rmapi_remote_requests_cna_bench
#include <benchmark/benchmark.h>
#include <netinet/tcp.h>

#include "RmCna.h"
#include "RmIscsi.h"
#include "rmapi/remote/transport/OobFrame.h"
#include "simulation/testing/ConvergedTest.h"

struct RemoteHost {
    RemoteHost() { OOB_RizOBTcpSockInit(); }
    ~RemoteHost() { OOB_RizOBTcpSockUninit(); }

    sim::TestAgent agent{"cna-bench=10.67.0.2", "", "converged.scn"};
    const HBA_NAME host = agent.host();
};

static void readDcbSettingsThroughLibrary(benchmark::State& state)
{
    const RemoteHost remote;
    RM_CEE_PARAMS params{};
    for (auto _ : state)
        if (RM_CNA_GetCEE_Params(remote.host, ROCE_NIC, &params) != RM_STATUS_OK)
            state.SkipWithError("no reply");
}
BENCHMARK(readDcbSettingsThroughLibrary)->UseRealTime();

// Sends the same request as readDcbSettingsThroughLibrary(), but without the library. The difference between the two
// results is the time that the library needs.
static void readDcbSettingsOverBareTcp(benchmark::State& state)
{
    const RemoteHost remote;
    RM_CEE_PARAMS params{};
    RM_CNA_GetCEE_Params(remote.host, ROCE_NIC, &params);
    const std::string request = remote.agent.receivedRequests().at(0);
    const std::string frame = bytesOf(packFrameHeader({uint32_t(request.size()), 1})) + request;
    std::string reply(OOB_HEADER_SIZE + CT_GS3_REPLY_DATA + sizeof params, 0);

    const Descriptor connection(socket(AF_INET, SOCK_STREAM, 0));
    const sockaddr_in address{AF_INET, htons(agent::TRANSPORT_PORT), loadLe<in_addr>(remote.agent.address().address)};
    const int on = 1;
    setsockopt(connection.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    if (connect(connection.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        state.SkipWithError("no connection");
    for (auto _ : state)
        if (send(connection.get(), frame.data(), frame.size(), 0) < 0 ||
            recv(connection.get(), reply.data(), reply.size(), MSG_WAITALL) != ssize_t(reply.size()))
            state.SkipWithError("no reply");
}
BENCHMARK(readDcbSettingsOverBareTcp)->UseRealTime();

// Measures how long it takes to read a list of iSCSI targets. The argument is the number of targets.
static void readIscsiTargets(benchmark::State& state)
{
    constexpr uint32_t EXISTING_TARGETS = 2;
    const RemoteHost remote;
    const auto count = uint32_t(state.range(0));
    const RM_IP_INFO portal = parseIp("192.168.20.80", 3260);
    for (uint32_t i = EXISTING_TARGETS; i < count; ++i)
        RM_iSCSI_AddTarget(remote.host, ISCSI_FUNCTION, 0, std::to_string(i).c_str(), &portal, nullptr, nullptr);
    remote.agent.sendOrder("forget");  // clears the list of received requests, which are counted below

    const SizedList<_RM_ISCSI_TARGET_LIST> list(count);
    for (auto _ : state)
        if (RM_iSCSI_GetTargets(remote.host, ISCSI_FUNCTION, 0, list) != RM_STATUS_OK || list->num_entries != count)
            state.SkipWithError("not all targets");
    const auto requests = double(std::ranges::count(remote.agent.query("opcodes"), '\n'));
    state.counters["requests"] = benchmark::Counter(requests, benchmark::Counter::kAvgIterations);
}
BENCHMARK(readIscsiTargets)->Arg(100)->Arg(1000)->UseRealTime();
