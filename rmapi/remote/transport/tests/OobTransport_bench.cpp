// Measures a request and its reply over the transport, and compares this with a plain TCP connection. Run the benchmark
// on a simulated host, where its port is free:
//     simhost --scenario none -- rmapi_remote_transport_bench
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <thread>
#include <vector>

#include "rmapi/remote/transport/OobTransport.h"

constexpr uint16_t PORT = 23400;
constexpr uint32_t SIZE = 1024;   // of a request and of its reply, in bytes
constexpr uint32_t TIMEOUT = 10;  // in seconds

// The server calls this function for each request. If the request has SIZE bytes, the reply consists of the same bytes.
// For any other request, the reply is 16 MB long.
static int sendShortOrLongReply(void* payload, uint32_t length, uint32_t tag, uint32_t handle)
{
    constexpr int UNUSED_ARGUMENT = 0;
    static const std::string longReply(16 << 20, 'x');
    if (length != SIZE)
        return OOB_SendMgmtResponseCommandFunc(UNUSED_ARGUMENT, longReply.data(), uint32_t(longReply.size()), tag,
                                               handle);
    return OOB_SendMgmtResponseCommandFunc(UNUSED_ARGUMENT, payload, length, tag, handle);
}

// Measures requests and their replies over the transport. The first argument is the number of requests at the same
// time. If the second argument is true, another connection has a long reply that the client does not read.
static void exchangeOverTransport(benchmark::State& state)
{
    const size_t atOnce = size_t(state.range(0));
    uint32_t handle = 0;
    if (RizOBTcpSockInit() != OOB_OK || RizOBTcpSockStartServer(PORT, sendShortOrLongReply) != OOB_OK ||
        RizOBTcpSockOpenRemoteHost(&handle, 0, {{127, 0, 0, 1}, PORT}) != OOB_OK)
        state.SkipWithError("no connection");

    // The server sends a long reply to each request that does not have SIZE bytes (see sendShortOrLongReply()).
    uint32_t unreadHandle = 0, unreadLength = 0;
    OobRequest unread;
    if (state.range(1) && (RizOBTcpSockOpenRemoteHost(&unreadHandle, 0, {{127, 0, 0, 1}, PORT}) != OOB_OK ||
                           unread.send(unreadHandle, "?", 1, nullptr, &unreadLength, TIMEOUT) != OOB_QUEUED))
        state.SkipWithError("no connection");

    struct Exchange {
        uint8_t request[SIZE] = {}, reply[SIZE];
        uint32_t length;
    };
    std::vector<Exchange> exchanges(atOnce);
    for (auto _ : state) {
        std::vector<OobRequest> requests(atOnce);
        for (size_t i = 0; i < atOnce; ++i) {
            Exchange& exchange = exchanges[i];
            exchange.length = SIZE;
            requests[i].send(handle, exchange.request, SIZE, exchange.reply, &exchange.length, TIMEOUT);
        }
        for (OobRequest& request : requests)
            if (request.wait() != OOB_OK)
                state.SkipWithError("no reply");
    }
    RizOBTcpSockUninit();
    RizOBTcpSockStopServer();
}
BENCHMARK(exchangeOverTransport)->ArgsProduct({{1, OOB_MAX_REQUESTS}, {false, true}})->UseRealTime();

static bool echoFrame(int socket, uint8_t* frame, size_t size)
{
    return recv(socket, frame, size, MSG_WAITALL) == ssize_t(size) && send(socket, frame, size, 0) == ssize_t(size);
}

// Measures how long the same number of bytes take over a TCP connection without the transport. The argument is the
// number of frames that are sent at the same time.
static void exchangeOverPlainTcp(benchmark::State& state)
{
    const size_t atOnce = size_t(state.range(0));
    sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(PORT), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    const int on = 1;
    setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    if (bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 || listen(listener, 1) != 0)
        state.SkipWithError("no connection");
    const int client = socket(AF_INET, SOCK_STREAM, 0);
    connect(client, reinterpret_cast<sockaddr*>(&address), sizeof address);
    const int server = accept(listener, nullptr, nullptr);
    for (int socket : {client, server})
        setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);

    uint8_t frame[OOB_HEADER_SIZE + SIZE] = {};
    std::thread agent([server] {
        uint8_t received[sizeof frame];
        while (echoFrame(server, received, sizeof received))
            ;
    });
    for (auto _ : state) {
        for (size_t i = 0; i < atOnce; ++i)
            send(client, frame, sizeof frame, 0);
        for (size_t i = 0; i < atOnce; ++i)
            if (recv(client, frame, sizeof frame, MSG_WAITALL) != sizeof frame)
                state.SkipWithError("no reply");
    }
    close(client);
    agent.join();
    close(server);
    close(listener);
}
BENCHMARK(exchangeOverPlainTcp)->Arg(1)->Arg(OOB_MAX_REQUESTS)->UseRealTime();
