// Tests the client and the server of the transport together.
//
// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <deque>

#include "rmapi/remote/transport/tests/OobTest.h"

using namespace std::chrono_literals;

static std::string makeReply(const std::string& request)
{
    return "re: " + request;
}

static int sendReply(void* payload, uint32_t length, uint32_t tag, uint32_t handle)
{
    const std::string text = makeReply(std::string(static_cast<char*>(payload), length));
    return OOB_SendMgmtResponseCommandFunc(UNUSED_ARGUMENT, text.data(), uint32_t(text.size()), tag, handle);
}

class OobTransportTest : public testing::Test {
protected:
    OobTransportTest()
    {
        EXPECT_EQ(RizOBTcpSockInit(), OOB_OK);
        EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, sendReply), OOB_OK);
    }
    ~OobTransportTest() override
    {
        RizOBTcpSockUninit();
        RizOBTcpSockStopServer();
    }

    static uint32_t open(uint16_t port = TEST_PORT)
    {
        uint32_t handle = 0;
        EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&handle, ANY_LOCAL_PORT, localHost(port)), OOB_OK);
        return handle;
    }
};

// Forwards the data of one connection, in both directions. After the given number of bytes, each direction makes a
// pause (PAUSE), or the proxy closes the connection (CLOSE).
class Proxy {
public:
    enum Interruption { PAUSE, CLOSE };

    Proxy(const PlainListener& listener, size_t bytesBefore, Interruption interruption)
        : m_client(listener.accept()),
          m_server(connectToLocalServer()),
          m_requestThread([=, this] { forward(m_client, m_server, bytesBefore, interruption); }),
          m_replyThread([=, this] { forward(m_server, m_client, bytesBefore, interruption); })
    {
    }
    ~Proxy()
    {
        m_requestThread.join();
        m_replyThread.join();
    }

private:
    // Copies the data of one direction. After `bytesBefore` bytes, makes a pause or closes the connection.
    static void forward(const PlainSocket& from, const PlainSocket& to, size_t bytesBefore, Interruption interruption)
    {
        char bytes[1000];
        size_t forwarded = 0;
        for (;;) {
            if (forwarded == bytesBefore && interruption == CLOSE)
                break;
            if (forwarded == bytesBefore)
                std::this_thread::sleep_for(1ms);
            // If the interruption is still to come, do not read more than the bytes that are forwarded before it.
            const size_t limit = forwarded < bytesBefore ? bytesBefore - forwarded : sizeof bytes;
            const ssize_t size = recv(from.fd(), bytes, std::min(limit, sizeof bytes), 0);
            if (size <= 0)
                break;
            to.write(std::string(bytes, size));
            forwarded += size;
        }
        for (const PlainSocket* socket : {&from, &to})
            shutdown(socket->fd(), SHUT_RDWR);
    }

    const PlainSocket m_client, m_server;
    std::thread m_requestThread, m_replyThread;
};

TEST_F(OobTransportTest, WorksIfTheDataPauseOrEndAfterAnyByte)
{
    // A proxy forwards the data between the client and the server. In each round, it interrupts the data after a
    // different number of bytes. The server replies to each request with makeReply(request).
    const std::string request = "request";
    const size_t replyFrameSize = OOB_HEADER_SIZE + makeReply(request).size();
    const PlainListener listener(TEST_PORT + 1);
    for (size_t bytesBefore = 0; bytesBefore <= replyFrameSize; ++bytesBefore) {
        for (const auto interruption : {Proxy::PAUSE, Proxy::CLOSE}) {
            SCOPED_TRACE(testing::Message()
                         << (interruption == Proxy::PAUSE ? "pause" : "end") << " after " << bytesBefore << " bytes");
            const uint32_t handle = open(TEST_PORT + 1);
            Proxy proxy(listener, bytesBefore, interruption);
            Exchange exchange(handle, request);

            // After a pause, the client gets its reply. If the proxy closes the connection before the end of the reply,
            // the client notices that the connection was lost.
            const bool isReplyComplete = interruption == Proxy::PAUSE || bytesBefore == replyFrameSize;
            const int status = exchange.sendStatus == OOB_QUEUED ? exchange.wait() : exchange.sendStatus;
            EXPECT_EQ(status, isReplyComplete ? OOB_OK : OOB_CONNECTION_LOST);
            if (isReplyComplete) {
                EXPECT_EQ(exchange.reply(), makeReply(request));
            }
            RizOBTcpSockCloseRemoteHost(handle);
        }
    }
}

// Replies to each request with makeReply(request), like the server of the fixture, until the client closes the
// connection.
static void replyUntilClosed(const PlainSocket& client)
{
    for (std::string frame; !(frame = client.readFrame()).empty();)
        client.write(makeFrame(PlainSocket::tagIn(frame), makeReply(frame.substr(OOB_HEADER_SIZE))));
}

TEST_F(OobTransportTest, DeliversAllRepliesIfAllConnectionsAreUsed)
{
    // The client has as many connections to the server as the server accepts, and two connections to another server.
    constexpr uint16_t OTHER_PORT = TEST_PORT + 1;
    constexpr int CONNECTIONS = OOB_MAX_SERVER_CONNECTIONS + 2;
    const PlainListener other(OTHER_PORT);
    std::vector<uint32_t> handles;
    std::vector<std::thread> otherServer;  // one thread for each connection to the other server
    for (int i = 0; i < CONNECTIONS; ++i) {
        const bool isOther = i >= OOB_MAX_SERVER_CONNECTIONS;
        handles.push_back(open(isOther ? OTHER_PORT : TEST_PORT));
        if (isOther)
            otherServer.emplace_back([client = other.accept()] { replyUntilClosed(client); });
    }

    // Returns the text of request i. It ends with a number that no other request has at the same time, because i is
    // smaller than OOB_MAX_REQUESTS.
    const auto makeRequestText = [](uint32_t handle, int i) {
        return std::string(i * 500, 'x') + std::to_string(handle * OOB_MAX_REQUESTS + i);
    };

    // A thread for each connection sends as many requests at the same time as possible.
    constexpr int ROUNDS = 10;
    std::atomic<int> replyCount = 0;
    std::vector<std::thread> callers;
    for (const uint32_t handle : handles)
        callers.emplace_back([handle, &replyCount, makeRequestText] {
            constexpr uint32_t REPLY_CAPACITY = 10000, TIMEOUT_SECONDS = 60;
            for (int round = 0; round < ROUNDS; ++round) {
                std::deque<Exchange> exchanges;
                for (int i = 0; i < OOB_MAX_REQUESTS; ++i) {
                    exchanges.emplace_back(handle, makeRequestText(handle, i), REPLY_CAPACITY, TIMEOUT_SECONDS);
                    ASSERT_EQ(exchanges.back().sendStatus, OOB_QUEUED);
                }
                for (int i = 0; i < OOB_MAX_REQUESTS; ++i) {
                    ASSERT_EQ(exchanges[i].wait(), OOB_OK);
                    ASSERT_EQ(exchanges[i].reply(), makeReply(makeRequestText(handle, i)));
                    ++replyCount;
                }
            }
        });
    for (std::thread& caller : callers)
        caller.join();
    EXPECT_EQ(replyCount, CONNECTIONS * OOB_MAX_REQUESTS * ROUNDS);

    // The other server ends when its connections are closed.
    for (const uint32_t handle : handles)
        EXPECT_EQ(RizOBTcpSockCloseRemoteHost(handle), OOB_OK);
    for (std::thread& thread : otherServer)
        thread.join();
}

TEST_F(OobTransportTest, DeliversRepliesToManyThreadsThatUseTheCache)
{
    // Each of 12 threads sends 50 requests. It takes a connection from the cache for each request, and releases the
    // connection afterwards.
    std::vector<std::thread> callers;
    for (int i = 0; i < 12; ++i)
        callers.emplace_back([i] {
            for (int round = 0; round < 50; ++round) {
                const std::string request = std::to_string(i) + "/" + std::to_string(round);
                std::string reply(100, 0);
                uint32_t handle = 0, length = uint32_t(reply.size());
                ASSERT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, ANY_LOCAL_PORT, DO_NOT_REOPEN, localHost()), OOB_OK);
                constexpr uint32_t TIMEOUT_SECONDS = 10;
                ASSERT_EQ(OOB_SendMgmtCommand(handle, nullptr, request.data(), uint32_t(request.size()), reply.data(),
                                              &length, TIMEOUT_SECONDS),
                          OOB_OK);
                ASSERT_EQ(reply.substr(0, length), makeReply(request));
                ASSERT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handle), OOB_OK);
            }
        });
    for (std::thread& caller : callers)
        caller.join();
    OOB_RizOBTcpSockUninit();
}
