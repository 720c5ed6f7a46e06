// Measures requests to a remote host: first through a function of the API, then the same bytes over a plain TCP
// connection. The remote host is a server in this program. Run the program on a simulated host, where the TCP port of
// the server is free:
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
constexpr int MAX_THREADS = 20;
constexpr int MAX_CONNECTIONS = 80;
constexpr uint32_t REPLY_SIZE = CT_GS3_REPLY_DATA + sizeof(uint32_t);
using RequestFrame = std::array<uint8_t, OOB_HEADER_SIZE + CT_REQUEST_SIZE>;
using ReplyFrame = std::array<uint8_t, OOB_HEADER_SIZE + REPLY_SIZE>;

static const sockaddr_in SERVER{.sin_family = AF_INET, .sin_port = htons(PORT), .sin_addr = {htonl(INADDR_LOOPBACK)}};
static std::atomic<int> acceptedConnections, delayedRequests;
// The server has the IP addresses 127.0.0.1 to 127.0.0.3. It always replies at once at the first address. At the
// others, it replies only while this value is true.
static std::atomic<bool> otherAddressesReply = true;

static bool receiveFrame(const Descriptor& socket, auto& frame)
{
    return recv(socket.get(), frame.data(), frame.size(), MSG_WAITALL) == ssize_t(frame.size());
}

static bool sendFrame(const Descriptor& socket, const auto& frame)
{
    return send(socket.get(), frame.data(), frame.size(), MSG_NOSIGNAL) == ssize_t(frame.size());
}

// Disables Nagle's algorithm, with which TCP delays small messages. Returns an object that owns the socket, and closes
// it.
static Descriptor takeSocketAndDisableNagle(int socket)
{
    const int on = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return Descriptor(socket);
}

// ---- The server

// Returns whether this connection goes to the first address of the server (see otherAddressesReply).
static bool isConnectionToFirstServerAddress(const Descriptor& socket)
{
    sockaddr_in own{};
    socklen_t size = sizeof own;
    getsockname(socket.get(), reinterpret_cast<sockaddr*>(&own), &size);
    return own.sin_addr.s_addr == SERVER.sin_addr.s_addr;
}

// Waits until a benchmark sets otherAddressesReply to true. Also counts the waiting requests, so that the benchmark can
// wait for them.
static void delayReply()
{
    ++delayedRequests;
    delayedRequests.notify_one();
    otherAddressesReply.wait(false);  // returns when the value is no longer false
}

static void serveConnection(Descriptor socket)
{
    // Offsets in a frame: the last word of its header identifies the request. The CT message follows after the header,
    // and its byte 8 says whether the request has been accepted.
    constexpr size_t TAG = OOB_HEADER_SIZE - sizeof(uint32_t), RESPONSE = OOB_HEADER_SIZE + 8;
    const bool repliesAtOnce = isConnectionToFirstServerAddress(socket);
    ReplyFrame reply{};
    storeBe<uint16_t>(&reply[RESPONSE], CT_ACCEPT);
    RequestFrame request;
    while (receiveFrame(socket, request)) {
        if (!repliesAtOnce)
            delayReply();
        std::ranges::copy(packFrameHeader({REPLY_SIZE, loadBe<uint32_t>(&request[TAG])}), reply.begin());
        sendFrame(socket, reply);
    }
}

static bool startServer()
{
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    const sockaddr_in anyAddress{.sin_family = AF_INET, .sin_port = htons(PORT)};
    if (bind(listener, reinterpret_cast<const sockaddr*>(&anyAddress), sizeof anyAddress) != 0 ||
        listen(listener, SOMAXCONN) != 0)
        return false;
    for (int i = 0; i < MAX_CONNECTIONS; ++i)
        std::thread([listener] {
            for (;;) {
                const int socket = accept(listener, nullptr, nullptr);
                if (socket < 0)
                    return;
                ++acceptedConnections;
                serveConnection(takeSocketAndDisableNagle(socket));
            }
        }).detach();
    return true;
}

// Starts the server and the library when it is called for the first time. Returns whether both have started.
static bool startServerAndLibraryOnce()
{
    static const bool isStarted = startServer() && RM_InitLib() == RM_STATUS_OK;
    return isStarted;
}

// ---- The clients

// Sends a request to the address 127.0.0.x of the server, where x is the last byte.
static bool requestDriverType(uint8_t lastByte)
{
    HBA_NAME host{{HOST_OUT_OF_BAND, 0, 0, 0, 127, 0, 0, lastByte}};
    storeLe(host.wwn + 2, PORT);
    constexpr HBA_NAME REMOTE_PORT{{0x10, 0, 0, 0, 0, 0, 0, 9}};
    uint32_t type;
    return RM_GetDriverType(host, REMOTE_PORT, &type) == RM_STATUS_OK;
}

// Measures RM_GetDriverType(), which sends one request and receives a short reply.
static void callGetDriverType(benchmark::State& state)
{
    if (!startServerAndLibraryOnce())
        state.SkipWithError("no start");
    constexpr uint8_t FIRST_ADDRESS = 1;  // 127.0.0.1, which replies at once
    double failed = 0;
    for (auto _ : state)
        failed += !requestDriverType(FIRST_ADDRESS);
    state.counters["failed"] = failed;
    state.counters["connects"] = {double(acceptedConnections.exchange(0)), benchmark::Counter::kAvgIterations};
}
BENCHMARK(callGetDriverType)->Threads(1)->Threads(4)->Threads(16)->Threads(MAX_THREADS)->UseRealTime();

// Like callGetDriverType(), while other requests wait for their replies. These requests go to the second and to the
// third address of the server.
static void callGetDriverTypeWhileOtherRequestsWait(benchmark::State& state)
{
    const int otherCalls = int(state.range(0));
    if (!startServerAndLibraryOnce())
        state.SkipWithError("no start");
    otherAddressesReply = false;
    delayedRequests = 0;
    std::vector<std::jthread> others;
    for (int i = 0; i < otherCalls; ++i) {
        const uint8_t secondOrThirdAddress = uint8_t(2 + i % 2);
        others.emplace_back([=] { requestDriverType(secondOrThirdAddress); });
    }
    // Wait until all these requests have arrived at the server.
    for (int count = delayedRequests; count < otherCalls; count = delayedRequests)
        delayedRequests.wait(count);
    acceptedConnections = 0;
    callGetDriverType(state);
    otherAddressesReply = true;
    otherAddressesReply.notify_all();
}
BENCHMARK(callGetDriverTypeWhileOtherRequestsWait)->Arg(0)->Arg(32)->UseRealTime();

// For comparison with callGetDriverType(): sends requests of the same size over a TCP connection, and receives the
// replies, without functions of the library.
static void exchangeFramesWithoutLibrary(benchmark::State& state)
{
    const Descriptor client = takeSocketAndDisableNagle(socket(AF_INET, SOCK_STREAM, 0));
    if (!startServerAndLibraryOnce() ||
        connect(client.get(), reinterpret_cast<const sockaddr*>(&SERVER), sizeof SERVER) != 0)
        state.SkipWithError("no connection");
    const RequestFrame request{};
    ReplyFrame reply;
    for (auto _ : state)
        if (!sendFrame(client, request) || !receiveFrame(client, reply))
            state.SkipWithError("no reply");
}
BENCHMARK(exchangeFramesWithoutLibrary)->Threads(1)->Threads(4)->Threads(MAX_THREADS)->UseRealTime();
