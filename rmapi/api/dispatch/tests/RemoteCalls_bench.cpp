// Threads that ask one host through a public call, and the same bytes over bare TCP connections. The peer answers each
// connection on a thread of its own. The ports are free on a simulated host:
//     simhost --scenario none -- rmapi_api_dispatch_bench
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <array>
#include <atomic>
#include <thread>

#include "RmApi.h"
#include "common/Files.h"
#include "rmapi/remote/ct/CtFrame.h"
#include "rmapi/remote/transport/OobFrame.h"

constexpr uint16_t PORT = 23401;
constexpr int MOST_THREADS = 20;
constexpr int MOST_CONNECTIONS = 80;
constexpr uint32_t REPLY_SIZE = CT_GS3_REPLY_DATA + sizeof(uint32_t);
using RequestFrame = std::array<uint8_t, OOB_HEADER_SIZE + CT_REQUEST_SIZE>;
using ReplyFrame = std::array<uint8_t, OOB_HEADER_SIZE + REPLY_SIZE>;

static const sockaddr_in PEER{.sin_family = AF_INET, .sin_port = htons(PORT), .sin_addr = {htonl(INADDR_LOOPBACK)}};
static std::atomic<int> connections, hanging;
static std::atomic<bool> othersAnswer = true;

static bool receive(const Descriptor& socket, auto& frame)
{
    return recv(socket.get(), frame.data(), frame.size(), MSG_WAITALL) == ssize_t(frame.size());
}

static bool transmit(const Descriptor& socket, const auto& frame)
{
    return send(socket.get(), frame.data(), frame.size(), MSG_NOSIGNAL) == ssize_t(frame.size());
}

static Descriptor withoutDelay(int socket)
{
    const int on = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return Descriptor(socket);
}

// ---- The peer

// Each address of this host is a peer, and only the first always answers.
static bool isFirstPeer(const Descriptor& socket)
{
    sockaddr_in own{};
    socklen_t size = sizeof own;
    getsockname(socket.get(), reinterpret_cast<sockaddr*>(&own), &size);
    return own.sin_addr.s_addr == PEER.sin_addr.s_addr;
}

static void hang()
{
    ++hanging;
    hanging.notify_one();
    othersAnswer.wait(false);
}

static void answer(Descriptor socket)
{
    constexpr size_t TAG = OOB_HEADER_SIZE - sizeof(uint32_t), RESPONSE = OOB_HEADER_SIZE + 8;
    const bool answersAlways = isFirstPeer(socket);
    ReplyFrame reply{};
    storeBe<uint16_t>(&reply[RESPONSE], CT_ACCEPT);
    for (RequestFrame request; receive(socket, request);) {
        if (!answersAlways)
            hang();
        std::ranges::copy(packFrameHeader({REPLY_SIZE, loadBe<uint32_t>(&request[TAG])}), reply.begin());
        transmit(socket, reply);
    }
}

static bool startPeer()
{
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    const sockaddr_in all{.sin_family = AF_INET, .sin_port = htons(PORT)};
    if (bind(listener, reinterpret_cast<const sockaddr*>(&all), sizeof all) != 0 || listen(listener, SOMAXCONN) != 0)
        return false;
    for (int i = 0; i < MOST_CONNECTIONS; ++i)
        std::thread([listener] {
            for (int socket; (socket = accept(listener, nullptr, nullptr)) >= 0;) {
                ++connections;
                answer(withoutDelay(socket));
            }
        }).detach();
    return true;
}

static bool isReady()
{
    static const bool ready = startPeer() && RM_InitLib() == RM_STATUS_OK;
    return ready;
}

// ---- Those who ask

static bool ask(uint8_t number)
{
    HBA_NAME host{{HOST_OUT_OF_BAND, 0, 0, 0, 127, 0, 0, number}};
    storeLe(host.wwn + 2, PORT);
    constexpr HBA_NAME ITS_PORT{{0x10, 0, 0, 0, 0, 0, 0, 9}};
    uint32_t type;
    return RM_GetDriverType(host, ITS_PORT, &type) == RM_STATUS_OK;
}

static void publicCall(benchmark::State& state)
{
    if (!isReady())
        state.SkipWithError("no start");
    double failed = 0;
    for (auto _ : state)
        failed += !ask(1);
    state.counters["failed"] = failed;
    state.counters["connects"] = {double(connections.exchange(0)), benchmark::Counter::kAvgIterations};
}
BENCHMARK(publicCall)->Threads(1)->Threads(4)->Threads(16)->Threads(MOST_THREADS)->UseRealTime();

static void besideHangingCalls(benchmark::State& state)
{
    const int calls = int(state.range(0));
    if (!isReady())
        state.SkipWithError("no start");
    othersAnswer = false;
    hanging = 0;
    std::vector<std::jthread> others;
    for (int i = 0; i < calls; ++i)
        others.emplace_back([i] { ask(uint8_t(2 + i % 2)); });
    for (int seen; (seen = hanging) < calls;)
        hanging.wait(seen);
    connections = 0;
    publicCall(state);
    othersAnswer = true;
    othersAnswer.notify_all();
}
BENCHMARK(besideHangingCalls)->Arg(0)->Arg(32)->UseRealTime();

static void bareExchange(benchmark::State& state)
{
    const Descriptor client = withoutDelay(socket(AF_INET, SOCK_STREAM, 0));
    if (!isReady() || connect(client.get(), reinterpret_cast<const sockaddr*>(&PEER), sizeof PEER) != 0)
        state.SkipWithError("no connection");
    const RequestFrame request{};
    ReplyFrame reply;
    for (auto _ : state)
        if (!transmit(client, request) || !receive(client, reply))
            state.SkipWithError("no reply");
}
BENCHMARK(bareExchange)->Threads(1)->Threads(4)->Threads(MOST_THREADS)->UseRealTime();
