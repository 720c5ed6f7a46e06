// Client and server of the transport together, over real connections.
// run: simhost
// run: threads
#include <deque>

#include "rmapi/remote/transport/tests/OobTest.h"

using namespace std::chrono_literals;

static std::string answerTo(const std::string& request)
{
    return "re: " + request;
}

static int answer(void* payload, uint32_t length, uint32_t tag, uint32_t handle)
{
    const std::string text = answerTo(std::string(static_cast<char*>(payload), length));
    return OOB_SendMgmtResponseCommandFunc(0, text.data(), uint32_t(text.size()), tag, handle);
}

class OobTransportTest : public testing::Test {
protected:
    OobTransportTest()
    {
        EXPECT_EQ(RizOBTcpSockInit(), OOB_OK);
        EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, answer), OOB_OK);
    }
    ~OobTransportTest() override
    {
        RizOBTcpSockUninit();
        RizOBTcpSockStopServer();
    }

    static uint32_t open(uint16_t port = TEST_PORT)
    {
        uint32_t handle = 0;
        EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&handle, 0, localHost(port)), OOB_OK);
        return handle;
    }
};

// Passes one connection on, in both directions: the bytes before the cut, and after it the others or the end.
class Proxy {
public:
    enum Behind { A_PAUSE, THE_END };

    Proxy(const PlainListener& listener, size_t cut, Behind behind)
        : m_station(listener.accept()),
          m_agent(connectToLocalServer()),
          m_there([=, this] { pass(m_station, m_agent, cut, behind); }),
          m_back([=, this] { pass(m_agent, m_station, cut, behind); })
    {
    }
    ~Proxy()
    {
        m_there.join();
        m_back.join();
    }

private:
    static void pass(const PlainSocket& from, const PlainSocket& to, size_t cut, Behind behind)
    {
        char bytes[1000];
        for (size_t passed = 0; passed != cut || behind == A_PAUSE;) {
            if (passed == cut)
                std::this_thread::sleep_for(1ms);
            const size_t limit = passed < cut ? cut - passed : sizeof bytes;
            const ssize_t size = recv(from.fd(), bytes, std::min(limit, sizeof bytes), 0);
            if (size <= 0)
                break;
            to.write(std::string(bytes, size));
            passed += size;
        }
        for (const PlainSocket* socket : {&from, &to})
            shutdown(socket->fd(), SHUT_RDWR);
    }

    const PlainSocket m_station, m_agent;
    std::thread m_there, m_back;
};

TEST_F(OobTransportTest, StreamCutAtEveryByte)
{
    const std::string request = "request";
    const size_t answered = OOB_HEADER_SIZE + answerTo(request).size();
    const PlainListener listener(TEST_PORT + 1);
    for (size_t cut = 0; cut <= answered; ++cut) {
        for (const auto behind : {Proxy::A_PAUSE, Proxy::THE_END}) {
            const uint32_t handle = open(TEST_PORT + 1);
            Proxy proxy(listener, cut, behind);
            Exchange exchange(handle, request);
            const bool complete = behind == Proxy::A_PAUSE || cut == answered;
            const int outcome = exchange.sendStatus == OOB_QUEUED ? exchange.wait() : exchange.sendStatus;
            EXPECT_EQ(outcome, complete ? OOB_OK : OOB_CONNECTION_LOST) << cut;
            EXPECT_TRUE(!complete || exchange.reply() == answerTo(request)) << cut;
            RizOBTcpSockCloseRemoteHost(handle);
        }
    }
}

// As many connections as the server can have, and two that lead to a server of another kind.
TEST_F(OobTransportTest, AllConnectionsBusyAtOnce)
{
    constexpr uint16_t OTHER_PORT = TEST_PORT + 1;
    constexpr int CONNECTIONS = OOB_MAX_SERVER_CONNECTIONS + 2;
    const PlainListener other(OTHER_PORT);
    std::vector<uint32_t> handles;
    std::vector<std::thread> threads;
    for (int i = 0; i < CONNECTIONS; ++i) {
        const bool isOther = i >= OOB_MAX_SERVER_CONNECTIONS;
        handles.push_back(open(isOther ? OTHER_PORT : TEST_PORT));
        if (isOther)
            threads.emplace_back([station = other.accept()] {
                for (std::string frame; !(frame = station.readFrame()).empty();)
                    station.write(makeFrame(PlainSocket::tagIn(frame), answerTo(frame.substr(OOB_HEADER_SIZE))));
            });
    }

    std::atomic<int> answered = 0;
    std::vector<std::thread> callers;
    for (const uint32_t handle : handles)
        callers.emplace_back([handle, &answered] {
            for (int round = 0; round < 10; ++round) {
                std::deque<Exchange> exchanges;
                const auto text = [=](int i) { return std::string(i * 500, 'x') + std::to_string(handle * 20 + i); };
                for (int i = 0; i < OOB_MAX_REQUESTS; ++i)
                    ASSERT_EQ(exchanges.emplace_back(handle, text(i), 10000, 60).sendStatus, OOB_QUEUED);
                for (int i = 0; i < OOB_MAX_REQUESTS; ++i) {
                    ASSERT_EQ(exchanges[i].wait(), OOB_OK);
                    ASSERT_EQ(exchanges[i].reply(), answerTo(text(i)));
                    ++answered;
                }
            }
        });
    for (std::thread& caller : callers)
        caller.join();
    EXPECT_EQ(answered, CONNECTIONS * OOB_MAX_REQUESTS * 10);
    for (const uint32_t handle : handles)
        EXPECT_EQ(RizOBTcpSockCloseRemoteHost(handle), OOB_OK);
    for (std::thread& thread : threads)
        thread.join();
}

TEST_F(OobTransportTest, CallersShareTheCache)
{
    std::vector<std::thread> callers;
    for (int i = 0; i < 12; ++i)
        callers.emplace_back([i] {
            for (int round = 0; round < 50; ++round) {
                const std::string request = std::to_string(i) + "/" + std::to_string(round);
                std::string reply(100, 0);
                uint32_t handle = 0, length = uint32_t(reply.size());
                ASSERT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, 0, localHost()), OOB_OK);
                ASSERT_EQ(OOB_SendMgmtCommand(handle, nullptr, request.data(), uint32_t(request.size()), reply.data(),
                                              &length, 10),
                          OOB_OK);
                ASSERT_EQ(reply.substr(0, length), answerTo(request));
                ASSERT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handle), OOB_OK);
            }
        });
    for (std::thread& caller : callers)
        caller.join();
    OOB_RizOBTcpSockUninit();
}
