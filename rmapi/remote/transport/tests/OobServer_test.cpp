// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <condition_variable>
#include <functional>
#include <mutex>

#include "rmapi/remote/transport/tests/OobTest.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// The function that handles each request. A test can replace it.
static std::function<int(const std::string& payload, uint32_t tag, uint32_t handle)> handleRequest;

// The server calls this function for each request. It passes the request to handleRequest.
static int callHandleRequest(void* payload, uint32_t length, uint32_t tag, uint32_t handle)
{
    return handleRequest(std::string(static_cast<char*>(payload), length), tag, handle);
}

// Sends a response to the request with this tag on this connection.
static int respond(uint32_t handle, uint32_t tag, const std::string& text)
{
    return OOB_SendMgmtResponseCommandFunc(UNUSED_ARGUMENT, text.data(), uint32_t(text.size()), tag, handle);
}

class OobServerTest : public testing::Test {
protected:
    // Starts a server that sends each request back as its response, unless the test replaces handleRequest.
    OobServerTest()
    {
        handleRequest = [](const std::string& payload, uint32_t tag, uint32_t handle) {
            return respond(handle, tag, payload);
        };
        EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, callHandleRequest), OOB_OK);
    }
    ~OobServerTest() override { RizOBTcpSockStopServer(); }
};

// Makes a thread wait in waitUntilOpen() until another thread calls open().
class Gate {
public:
    void open()
    {
        std::lock_guard lock(m_mutex);
        m_open = true;
        m_change.notify_all();
    }
    void waitUntilOpen()
    {
        std::unique_lock lock(m_mutex);
        m_change.wait(lock, [this] { return m_open; });
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_change;
    bool m_open = false;
};

TEST_F(OobServerTest, ReceivesAndSendsFrames)
{
    // The server must pass the payload and the tag of the request to its callback.
    handleRequest = [](const std::string& payload, uint32_t tag, uint32_t handle) {
        EXPECT_EQ(payload, "ABCDE");
        EXPECT_EQ(tag, 0x01020304u);
        return respond(handle, tag, "xyz");
    };

    // A frame consists of a mark, the version, the length of the payload, a tag and the payload. The response has the
    // tag of the request.
    using namespace std::string_literals;
    const std::string markAndVersion = "!!!TVXOBSTART!!!\0\1\0\0"s, tag = "\1\2\3\4";
    const PlainSocket client = connectToLocalServer();
    client.write(markAndVersion + "\0\0\0\5"s + tag + "ABCDE");
    const std::string response = markAndVersion + "\0\0\0\3"s + tag + "xyz";
    EXPECT_EQ(client.read(response.size()), response);
}

TEST_F(OobServerTest, AcceptsRequestsUpToTheLongestLength)
{
    // The server of the fixture sends each request back as its response, also a request with the largest allowed
    // length.
    const PlainSocket client = connectToLocalServer();
    const std::string longest(OOB_MAX_SERVER_PAYLOAD, 'x');
    client.write(makeFrame(1, longest));
    EXPECT_EQ(client.readFrame(), makeFrame(1, longest));

    // Request 2 is one byte too long. The server ignores it, and responds only to request 3. After the pause, the
    // server has already handled request 2 when request 3 arrives.
    client.write(makeFrame(2, longest + "x"));
    std::this_thread::sleep_for(50ms);
    client.write(makeFrame(3, "after"));
    EXPECT_EQ(client.readFrame(), makeFrame(3, "after"));

    // Request 4 is also too long, and its payload contains bytes that look like request 5. The server ignores all these
    // bytes, and responds only to request 6.
    client.write(makeFrame(4, longest + makeFrame(5, "wrong")) + makeFrame(6, "after"));
    EXPECT_EQ(client.readFrame(), makeFrame(6, "after"));
}

TEST_F(OobServerTest, KeepsManyRequestsWhileTheCallbackIsBusy)
{
    // While the callback waits for the gate, a client sends 100 requests. The server reads only a few of them. All
    // others wait in the buffers of the sockets.
    Gate gate;
    handleRequest = [&](const std::string& payload, uint32_t tag, uint32_t handle) {
        gate.waitUntilOpen();
        return respond(handle, tag, payload);
    };
    constexpr uint32_t REQUESTS = 100;
    const PlainSocket client = connectToLocalServer();
    for (uint32_t i = 0; i < REQUESTS; ++i)
        client.write(makeFrame(i, std::string(1000, char(i))));
    const PlainSocket otherClient = connectToLocalServer();
    otherClient.write(makeFrame(7, "other"));
    std::this_thread::sleep_for(50ms);

    // The callback continues. Both clients get responses to all their requests.
    gate.open();
    EXPECT_EQ(otherClient.readFrame(), makeFrame(7, "other"));
    for (uint32_t i = 0; i < REQUESTS; ++i)
        ASSERT_EQ(client.readFrame(), makeFrame(i, std::string(1000, char(i))));
}

TEST_F(OobServerTest, CallsABusyCallbackUpToThreeTimes)
{
    // If the callback returns OOB_NO_MEMORY, the server must call it again with the same request, but not more than
    // three times in all.
    const struct {
        int busyResults;  // how often the callback returns OOB_NO_MEMORY
        int calls;        // how often the server must call the callback
    } rows[] = {{0, 1}, {1, 2}, {2, 3}, {9, 3}};
    const PlainSocket client = connectToLocalServer();
    for (const auto& row : rows) {
        std::atomic<int> calls = 0;
        handleRequest = [&](const std::string& payload, uint32_t tag, uint32_t handle) {
            if (payload == "end")
                return respond(handle, tag, payload);
            ++calls;
            constexpr int OTHER_RESULT = 5;  // for any result except OOB_NO_MEMORY, the server does not repeat the call
            return calls <= row.busyResults ? int(OOB_NO_MEMORY) : OTHER_RESULT;
        };
        // The response to the second request shows that the server has finished with the first one.
        client.write(makeFrame(1, "request") + makeFrame(2, "end"));
        EXPECT_EQ(client.readFrame(), makeFrame(2, "end"));
        EXPECT_EQ(calls, row.calls) << "after " << row.busyResults << " busy results";
    }
}

TEST_F(OobServerTest, AcceptsManyClientsAtTheirFirstAttemptToConnect)
{
    // If the server's queue for new connections is full, the client's system tries again after a second. But our
    // clients give up after 400 ms. So the queue must be long enough for 300 clients.
    std::vector<PlainSocket> clients;
    for (int i = 0; i < 300; ++i) {
        clients.emplace_back(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        const sockaddr_in address{AF_INET, htons(TEST_PORT), {htonl(INADDR_LOOPBACK)}, {}};
        connect(clients.back().fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address);
    }

    // Each client is connected after a while, and its system has counted no repeated attempt.
    for (const PlainSocket& client : clients) {
        constexpr int ONE_MINUTE = 60000;
        pollfd connected{client.fd(), POLLOUT, 0};
        EXPECT_EQ(poll(&connected, 1, ONE_MINUTE), 1);
        tcp_info info{};
        socklen_t size = sizeof info;
        getsockopt(client.fd(), IPPROTO_TCP, TCP_INFO, &info, &size);
        ASSERT_EQ(info.tcpi_total_retrans, 0u) << "the system of the client had to try again";
    }
}

TEST_F(OobServerTest, ReportsTheAddressOfAClient)
{
    // For each request, the server finds the address of the client. The tag of the request is the index of this address
    // in `peers`.
    std::vector<RM_IP_INFO> peers(2);
    uint32_t lastHandle = 0;
    handleRequest = [&](const std::string& payload, uint32_t tag, uint32_t handle) {
        EXPECT_EQ(OOB_GetConnIpAddress(handle, &peers[tag]), OOB_OK);
        lastHandle = handle;
        return respond(handle, tag, payload);
    };

    // A client with an IPv4 address. The server reports the TCP port in network order, as getsockname() does.
    const PlainSocket client = connectToLocalServer();
    client.write(makeFrame(0, ""));
    client.readFrame();
    sockaddr_in own{};
    socklen_t size = sizeof own;
    getsockname(client.fd(), reinterpret_cast<sockaddr*>(&own), &size);
    const RM_IP_INFO expected{.address = {127, 0, 0, 1}, .port = own.sin_port};
    EXPECT_TRUE(OOB_RizIpInfoEqual(&peers[0], &expected)) << "wrong IPv4 address or port";

    // A client with an IPv6 address. Its second request has the tag 1, so handleRequest stores the address in peers[1].
    ASSERT_EQ(RizOBTcpSockInit(), OOB_OK);
    uint32_t handle = 0;
    RM_IP_INFO loopback{.port = TEST_PORT, .flags = RM_IP_V6};
    loopback.address[15] = 1;
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&handle, ANY_LOCAL_PORT, loopback), OOB_OK);
    Exchange first(handle, ""), second(handle, "");
    EXPECT_EQ(second.wait(), OOB_OK);
    EXPECT_EQ(peers[1].flags, RM_IP_V6);
    EXPECT_EQ(memcmp(peers[1].address, loopback.address, sizeof loopback.address), 0) << "wrong IPv6 address";
    RizOBTcpSockUninit();

    // No connection has one of these handles. The first one differs from the handle of the last connection only in its
    // high 16 bits.
    for (const uint32_t bad : {lastHandle + 0x10000, 0xFFFFu, 0u}) {
        EXPECT_EQ(OOB_GetConnIpAddress(bad, peers.data()), OOB_BAD_HANDLE);
        EXPECT_EQ(respond(bad, 0, ""), OOB_BAD_HANDLE);
    }
}

// Returns true for each status that means that the client has disconnected. The status depends on whether the server
// notices this when it reads or when it writes.
static bool isEndOfConnection(int status)
{
    return status == OOB_CONNECTION_LOST || status == OOB_RESET || status == OOB_REFUSED;
}

TEST_F(OobServerTest, KeepsTheHandleUntilTheCallbackReturns)
{
    // The client disconnects while the callback is running. Then the callback cannot send a response, but it can still
    // read the address of the client.
    Gate clientHasLeft, callbackIsDone;
    handleRequest = [&](const std::string&, uint32_t tag, uint32_t handle) {
        clientHasLeft.waitUntilOpen();
        // Send responses until the server has noticed that the client has disconnected.
        int status = respond(handle, tag, "");
        for (int i = 0; i < 60000 && status == OOB_OK; ++i) {
            std::this_thread::sleep_for(1ms);
            status = respond(handle, tag, "");
        }
        EXPECT_TRUE(isEndOfConnection(status)) << "status " << status;
        RM_IP_INFO peer;
        EXPECT_EQ(OOB_GetConnIpAddress(handle, &peer), OOB_OK);
        callbackIsDone.open();
        return 0;
    };

    // The client disconnects while the callback is handling the first of three requests. The server must notice this
    // although it has not handled the other requests yet.
    PlainSocket client = connectToLocalServer();
    client.write(makeFrame(1, "") + makeFrame(2, "never heard of") + makeFrame(3, "half", 100));
    std::this_thread::sleep_for(20ms);
    client.close();
    clientHasLeft.open();
    callbackIsDone.waitUntilOpen();
}

TEST_F(OobServerTest, OverwritesRequestsThatWereNotUsed)
{
    // Requests can contain passwords, so the server must overwrite its copies. In this test, a client sends many
    // requests with a secret, and disconnects before the callback gets them.
    Gate clientHasLeft;
    handleRequest = [&](const std::string& payload, uint32_t, uint32_t) {
        clientHasLeft.waitUntilOpen();
        // This string is a copy that the test has made (see callHandleRequest()). Overwrite it, because the search at
        // the end of the test must not find it.
        explicit_bzero(const_cast<char*>(payload.data()), payload.size());
        return 0;
    };
    const std::string secret = "secret" + std::to_string(getpid());
    char text[1000];
    for (size_t i = 0; i < sizeof text; ++i)
        text[i] = secret[i % secret.size()];
    // `text` contains the secret many times in succession. isRepeatedInProcessMemory() searches the memory for two
    // copies in succession. So it finds `text` and its copies, but not the variable `secret`.
    EXPECT_TRUE(isRepeatedInProcessMemory(secret)) << "the search must find the secret in `text`";

    // During the first request, the callback waits until the client has disconnected. So the server must keep the other
    // requests, which contain the secret.
    PlainSocket client = connectToLocalServer();
    client.write(makeFrame(0, "wait"));
    for (uint32_t i = 1; i < 40; ++i) {
        client.write(makeFrame(i, "", sizeof text));
        EXPECT_EQ(send(client.fd(), text, sizeof text, 0), ssize_t(sizeof text));
    }
    explicit_bzero(text, sizeof text);
    std::this_thread::sleep_for(50ms);
    client.close();
    clientHasLeft.open();

    // When the server has stopped, it must have overwritten all its copies of the secret.
    EXPECT_EQ(RizOBTcpSockStopServer(), OOB_OK);
    EXPECT_FALSE(isRepeatedInProcessMemory(secret));
}

TEST_F(OobServerTest, SendsResponsesToAClientThatReadsLater)
{
    // The client sends a request. The callback does not respond, but stores the handle of the connection, so that the
    // test can send responses.
    std::atomic<uint32_t> handle = 0;
    handleRequest = [&](const std::string&, uint32_t, uint32_t handleOfRequest) {
        handle = handleOfRequest;
        return 0;
    };
    const PlainSocket client = connectToLocalServer();
    client.write(makeFrame(1, ""));
    while (handle == 0)
        std::this_thread::sleep_for(1ms);

    // A response with a time limit of 0 is never sent.
    constexpr uint32_t NO_TIME = 0;
    EXPECT_EQ(RizOBTcpSockSendResp(handle, 0, "late", 4, NO_TIME), OOB_TIMED_OUT);

    // The client does not read yet, so the server must copy these long responses. The test overwrites each text, to
    // show that the server does not use the original any more.
    std::string texts[] = {std::string(16 << 20, 'x'), std::string(1 << 20, 'y'), "last"};
    std::string expected;
    for (uint32_t tag = 0; tag < std::size(texts); ++tag) {
        expected += makeFrame(tag, texts[tag]);
        EXPECT_EQ(respond(handle, tag, texts[tag]), OOB_OK) << "response " << tag;
        texts[tag].assign(texts[tag].size(), 'z');
    }
    EXPECT_TRUE(client.read(expected.size()) == expected) << "the client must receive all responses unchanged";
}

static void waitUntilServerHasClosed(uint32_t handle)
{
    RM_IP_INFO peer;
    while (OOB_GetConnIpAddress(handle, &peer) == OOB_OK)
        std::this_thread::sleep_for(1ms);
}

TEST_F(OobServerTest, ServesOtherClientsWhileOneDoesNotRead)
{
    // The slow client sends three requests. Their responses are very long, and the client reads only a part of the
    // first one.
    const std::string longResponse(16 << 20, 'x');
    std::atomic<uint32_t> slowRequests = 0, slowHandle = 0;
    handleRequest = [&](const std::string& payload, uint32_t tag, uint32_t handle) {
        if (payload != "slow")
            return respond(handle, tag, payload);
        slowHandle = handle;
        ++slowRequests;
        return respond(handle, tag, longResponse);
    };
    const PlainSocket slow = connectToLocalServer(), other = connectToLocalServer();
    slow.write(makeFrame(1, "slow") + makeFrame(2, "slow") + makeFrame(3, "slow"));
    EXPECT_EQ(slow.read(100000).size(), 100000u);

    // The other client gets its responses. The server has also accepted all requests of the slow client.
    for (uint32_t tag = 0; tag < 100; ++tag) {
        other.write(makeFrame(tag, "now?"));
        EXPECT_EQ(other.readFrame(), makeFrame(tag, "now?"));
    }
    EXPECT_EQ(slowRequests, 3u);

    // The server sends one more response to the slow client, with a time limit of two seconds. When this time is over,
    // the server closes the connection.
    constexpr uint32_t TAG = 4, TIMEOUT_SECONDS = 2;
    const auto start = Clock::now();
    EXPECT_EQ(RizOBTcpSockSendResp(slowHandle, TAG, "last", 4, TIMEOUT_SECONDS), OOB_OK);
    waitUntilServerHasClosed(slowHandle);
    EXPECT_LT(Clock::now() - start, 60s);
    EXPECT_LT(slow.read(longResponse.size()).size(), longResponse.size())
        << "the client must not get the whole response";
}

TEST_F(OobServerTest, NoticesThatAClientWithTooManyRequestsHasLeft)
{
    // The client sends 100 requests, but reads no responses. The server accepts one request less than OOB_MAX_REQUESTS
    // at a time, because it keeps space for one response. The next requests fill its receive buffer.
    constexpr uint32_t REQUESTS = 100, ACCEPTED_AT_ONCE = OOB_MAX_REQUESTS - 1;
    const std::string longResponse(1 << 20, 'x');
    std::atomic<uint32_t> acceptedRequests = 0, lastHandle = 0;
    handleRequest = [&](const std::string&, uint32_t tag, uint32_t handle) {
        lastHandle = handle;
        ++acceptedRequests;
        return respond(handle, tag, longResponse);
    };
    PlainSocket client = connectToLocalServer();
    for (uint32_t i = 0; i < REQUESTS; ++i)
        client.write(makeFrame(i, std::string(1000, 'x')));
    while (acceptedRequests < ACCEPTED_AT_ONCE)
        std::this_thread::sleep_for(1ms);
    std::this_thread::sleep_for(50ms);
    EXPECT_LT(acceptedRequests, REQUESTS) << "the server must not accept all requests at the same time";

    // The client disconnects. The server must notice this, although it does not read from the connection while the
    // receive buffer is full.
    client.close();
    waitUntilServerHasClosed(lastHandle);
}

TEST_F(OobServerTest, StopsWhileAResponseIsNotCompletelySent)
{
    // The fixture has already started the server.
    EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, callHandleRequest), OOB_ALREADY_RUNNING);

    // The client sends a complete request and an incomplete one. It reads only the first byte of the long response.
    const std::string longResponse(16 << 20, 'x');
    handleRequest = [&](const std::string&, uint32_t tag, uint32_t handle) {
        return respond(handle, tag, longResponse);
    };
    const PlainSocket client = connectToLocalServer();
    constexpr uint32_t ANNOUNCED_LENGTH = 100;  // of the second request, which only contains the word "half"
    client.write(makeFrame(1, "") + makeFrame(2, "half", ANNOUNCED_LENGTH));
    ASSERT_EQ(client.read(1).size(), 1u);  // the server has begun to send the response

    // The server stops, and closes the connection.
    EXPECT_EQ(RizOBTcpSockStopServer(), OOB_OK);
    EXPECT_EQ(RizOBTcpSockStopServer(), OOB_NOT_RUNNING);
    constexpr uint32_t ANY_HANDLE = 1, ANY_TAG = 1;
    EXPECT_EQ(respond(ANY_HANDLE, ANY_TAG, ""), OOB_NOT_RUNNING);
    EXPECT_TRUE(client.waitUntilClosed()) << "the connection is still open";
}

TEST_F(OobServerTest, RejectsAHandleFromBeforeItsRestart)
{
    // A client connects, and the callback stores the handle of the connection.
    std::atomic<uint32_t> lastHandle = 0;
    handleRequest = [&](const std::string& payload, uint32_t tag, uint32_t handle) {
        lastHandle = handle;
        return respond(handle, tag, payload);
    };
    const PlainSocket before = connectToLocalServer();
    before.write(makeFrame(1, ""));
    before.readFrame();
    const uint32_t oldHandle = lastHandle;

    // After the restart, another client connects. The old handle must not lead to this client.
    RizOBTcpSockStopServer();
    EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, callHandleRequest), OOB_OK);
    const PlainSocket after = connectToLocalServer();
    after.write(makeFrame(1, "mine"));
    EXPECT_EQ(after.readFrame(), makeFrame(1, "mine"));
    EXPECT_EQ(respond(oldHandle, 1, "not for this client"), OOB_BAD_HANDLE);
}

TEST_F(OobServerTest, CanBeStoppedByItsCallback)
{
    // Restart the server with a callback that stops the server. Then send a request, so that the server calls this
    // callback.
    RizOBTcpSockStopServer();
    const auto stop = [](void*, uint32_t, uint32_t, uint32_t) { return RizOBTcpSockStopServer(); };
    EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, stop), OOB_OK);
    const PlainSocket client = connectToLocalServer();
    client.write(makeFrame(1, ""));
    EXPECT_TRUE(client.waitUntilClosed()) << "the server must close the connection";

    // The server can be started again as soon as its port is free.
    int status = RizOBTcpSockStartServer(TEST_PORT, callHandleRequest);
    for (const auto start = Clock::now(); status != OOB_OK && Clock::now() < start + 60s;) {
        std::this_thread::sleep_for(1ms);
        status = RizOBTcpSockStartServer(TEST_PORT, callHandleRequest);
    }
    EXPECT_EQ(status, OOB_OK) << "the server must start again within a minute";
}

TEST_F(OobServerTest, StartsWithoutIpv6)
{
    // Stop the server of the fixture. Then another socket uses its port with IPv6.
    RizOBTcpSockStopServer();
    const Descriptor taken(socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int on = 1;
    setsockopt(taken.get(), IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
    sockaddr_in6 address{};
    address.sin6_family = AF_INET6;
    address.sin6_port = htons(TEST_PORT);
    ASSERT_EQ(bind(taken.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(listen(taken.get(), 1), 0);

    // The server cannot use IPv6, but it must serve clients with IPv4. handleRequest sends each request back as its
    // response.
    EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, callHandleRequest), OOB_OK);
    const PlainSocket client = connectToLocalServer();
    client.write(makeFrame(1, "there?"));
    EXPECT_EQ(client.readFrame(), makeFrame(1, "there?"));
}

TEST_F(OobServerTest, UsesTheDefaultPortInsteadOfAReservedOne)
{
    // Starts the server, and returns the status. OOB_RegisterForCTEventsFunc() always returns OOB_OK, and stores the
    // status in its last argument.
    const auto startServer = [](uint32_t port) {
        int32_t status = OOB_PENDING;
        EXPECT_EQ(OOB_RegisterForCTEventsFunc(port, 0, nullptr, callHandleRequest, &status), OOB_OK);
        return status;
    };
    EXPECT_EQ(startServer(5000), OOB_ALREADY_RUNNING) << "the fixture has already started the server";
    RizOBTcpSockStopServer();

    // The ports below 1024 are reserved. If the caller requests one of them, the server uses its default port.
    constexpr uint16_t DEFAULT_PORT = 23333;
    const struct {
        uint32_t requestedPort;
        uint16_t usedPort;
    } rows[] = {{0, DEFAULT_PORT}, {80, DEFAULT_PORT}, {1023, DEFAULT_PORT}, {1024, 1024}, {5000, 5000}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "port " << row.requestedPort);
        EXPECT_EQ(startServer(row.requestedPort), OOB_OK);
        connectToLocalServer(row.usedPort);  // fails the test if no server uses this port
        OOB_UnregisterForCTEventsFunc();
    }

    // Another server already uses the port.
    const PlainListener taken(TEST_PORT);
    EXPECT_EQ(startServer(TEST_PORT), OOB_BIND_FAILED);
}
