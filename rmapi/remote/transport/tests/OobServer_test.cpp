// run: simhost
// run: threads
#include <condition_variable>
#include <functional>
#include <mutex>

#include "rmapi/remote/transport/tests/OobTest.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// What the callback does is up to each test.
static std::function<int(const std::string& payload, uint32_t tag, uint32_t handle)> react;

static int callback(void* payload, uint32_t length, uint32_t tag, uint32_t handle)
{
    return react(std::string(static_cast<char*>(payload), length), tag, handle);
}

static int respond(uint32_t handle, uint32_t tag, const std::string& text)
{
    return OOB_SendMgmtResponseCommandFunc(0, text.data(), uint32_t(text.size()), tag, handle);
}

class OobServerTest : public testing::Test {
protected:
    OobServerTest()
    {
        react = [](const std::string& payload, uint32_t tag, uint32_t handle) { return respond(handle, tag, payload); };
        EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, callback), OOB_OK);
    }
    ~OobServerTest() override { RizOBTcpSockStopServer(); }
};

// Lets a callback wait for its test.
class Gate {
public:
    void open()
    {
        std::lock_guard lock(m_mutex);
        m_open = true;
        m_change.notify_all();
    }
    void pass()
    {
        std::unique_lock lock(m_mutex);
        m_change.wait(lock, [this] { return m_open; });
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_change;
    bool m_open = false;
};

TEST_F(OobServerTest, FramesOnTheWire)
{
    react = [](const std::string& payload, uint32_t tag, uint32_t handle) {
        EXPECT_EQ(payload, "ABCDE");
        EXPECT_EQ(tag, 0x01020304u);
        return respond(handle, tag, "xyz");
    };
    const PlainSocket station = connectToLocalServer();
    station.write(
        std::string("!!!TVXOBSTART!!!"
                    "\0\1\0\0"
                    "\0\0\0\5"
                    "\1\2\3\4"
                    "ABCDE",
                    33));
    EXPECT_EQ(station.read(31), std::string("!!!TVXOBSTART!!!"
                                            "\0\1\0\0"
                                            "\0\0\0\3"
                                            "\1\2\3\4"
                                            "xyz",
                                            31));
}

TEST_F(OobServerTest, LongestRequest)
{
    const PlainSocket station = connectToLocalServer();
    const std::string longest(OOB_MAX_SERVER_PAYLOAD, 'x');
    station.write(makeFrame(1, longest));
    EXPECT_EQ(station.readFrame(), makeFrame(1, longest));

    station.write(makeFrame(2, longest + "x"));
    std::this_thread::sleep_for(50ms);
    station.write(makeFrame(3, "after"));
    EXPECT_EQ(station.readFrame(), makeFrame(3, "after"));

    // What lies in a longer one is no request.
    station.write(makeFrame(4, longest + makeFrame(5, "wrong")) + makeFrame(6, "after"));
    EXPECT_EQ(station.readFrame(), makeFrame(6, "after"));
}

// More than one connection may hold: the others wait in buffers, and none is lost.
TEST_F(OobServerTest, ManyRequestsWhileTheCallbackIsBusy)
{
    Gate gate;
    react = [&](const std::string& payload, uint32_t tag, uint32_t handle) {
        gate.pass();
        return respond(handle, tag, payload);
    };
    constexpr uint32_t REQUESTS = 100;
    const PlainSocket station = connectToLocalServer();
    for (uint32_t i = 0; i < REQUESTS; ++i)
        station.write(makeFrame(i, std::string(1000, char(i))));
    const PlainSocket other = connectToLocalServer();
    other.write(makeFrame(7, "other"));
    std::this_thread::sleep_for(50ms);
    gate.open();
    EXPECT_EQ(other.readFrame(), makeFrame(7, "other"));
    for (uint32_t i = 0; i < REQUESTS; ++i)
        ASSERT_EQ(station.readFrame(), makeFrame(i, std::string(1000, char(i))));
}

TEST_F(OobServerTest, BusyCallbackIsCalledAgain)
{
    const struct {
        int busy, calls;
    } cases[] = {{0, 1}, {1, 2}, {2, 3}, {9, 3}};
    const PlainSocket station = connectToLocalServer();
    for (const auto& row : cases) {
        std::atomic<int> calls = 0;
        react = [&](const std::string& payload, uint32_t tag, uint32_t handle) {
            if (payload == "end")
                return respond(handle, tag, payload);
            return calls++ < row.busy ? int(OOB_NO_MEMORY) : 5;
        };
        station.write(makeFrame(1, "request") + makeFrame(2, "end"));
        EXPECT_EQ(station.readFrame(), makeFrame(2, "end"));
        EXPECT_EQ(calls, row.calls) << row.busy;
    }
}

// A station whose knock is lost repeats it after a second, and has given up by then.
TEST_F(OobServerTest, NobodyKnocksInVain)
{
    std::vector<PlainSocket> stations;
    for (int i = 0; i < 300; ++i) {
        stations.emplace_back(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        const sockaddr_in address{AF_INET, htons(TEST_PORT), {htonl(INADDR_LOOPBACK)}, {}};
        connect(stations.back().fd(), reinterpret_cast<const sockaddr*>(&address), sizeof address);
    }
    for (const PlainSocket& station : stations) {
        pollfd ready{station.fd(), POLLOUT, 0};
        EXPECT_EQ(poll(&ready, 1, 60000), 1);
        tcp_info info{};
        socklen_t size = sizeof info;
        getsockopt(station.fd(), IPPROTO_TCP, TCP_INFO, &info, &size);
        ASSERT_EQ(info.tcpi_total_retrans, 0u);
    }
}

TEST_F(OobServerTest, TellsWhoAsks)
{
    std::vector<RM_IP_INFO> peers(2);
    uint32_t lastHandle = 0;
    react = [&](const std::string& payload, uint32_t tag, uint32_t handle) {
        EXPECT_EQ(OOB_GetConnIpAddress(handle, &peers[tag]), OOB_OK);
        lastHandle = handle;
        return respond(handle, tag, payload);
    };
    const PlainSocket station = connectToLocalServer();
    station.write(makeFrame(0, ""));
    station.readFrame();
    sockaddr_in own{};
    socklen_t size = sizeof own;
    getsockname(station.fd(), reinterpret_cast<sockaddr*>(&own), &size);
    EXPECT_TRUE(OOB_RizIpInfoEqual(&peers[0], std::array{RM_IP_INFO{{127, 0, 0, 1}, own.sin_port}}.data()));

    ASSERT_EQ(RizOBTcpSockInit(), OOB_OK);
    uint32_t handle = 0;
    RM_IP_INFO loopback{.port = TEST_PORT, .flags = RM_IP_V6};
    loopback.address[15] = 1;
    EXPECT_EQ(RizOBTcpSockOpenRemoteHost(&handle, 0, loopback), OOB_OK);
    Exchange first(handle, ""), second(handle, "");
    EXPECT_EQ(second.wait(), OOB_OK);
    EXPECT_EQ(peers[1].flags, RM_IP_V6);
    EXPECT_EQ(memcmp(peers[1].address, loopback.address, sizeof loopback.address), 0);
    RizOBTcpSockUninit();

    for (const uint32_t bad : {lastHandle + 0x10000, 0xFFFFu, 0u}) {
        EXPECT_EQ(OOB_GetConnIpAddress(bad, peers.data()), OOB_BAD_HANDLE);
        EXPECT_EQ(respond(bad, 0, ""), OOB_BAD_HANDLE);
    }
}

// Which of them depends on whether a read or a write meets it.
static bool isEndOfConnection(int status)
{
    return status == OOB_CONNECTION_LOST || status == OOB_RESET || status == OOB_REFUSED;
}

TEST_F(OobServerTest, StationLeavesWhileItsRequestIsWorkedOn)
{
    Gate left, done;
    react = [&](const std::string&, uint32_t tag, uint32_t handle) {
        left.pass();
        RM_IP_INFO peer;
        int status;
        for (int i = 0; i < 60000 && (status = respond(handle, tag, "")) == OOB_OK; ++i)
            std::this_thread::sleep_for(1ms);
        EXPECT_TRUE(isEndOfConnection(status)) << status;
        EXPECT_EQ(OOB_GetConnIpAddress(handle, &peer), OOB_OK);
        done.open();
        return 0;
    };
    PlainSocket station = connectToLocalServer();
    station.write(makeFrame(1, "") + makeFrame(2, "never heard of") + makeFrame(3, "half", 100));
    std::this_thread::sleep_for(20ms);
    station.close();
    left.open();
    done.pass();
}

// More of them than the connection has room for, and the station leaves before the callback has come to one.
TEST_F(OobServerTest, NothingOfAnUnusedRequestStaysInMemory)
{
    Gate left;
    react = [&](const std::string& payload, uint32_t, uint32_t) {
        left.pass();
        explicit_bzero(const_cast<char*>(payload.data()), payload.size());  // one more may come, and this is a copy
        return 0;
    };
    const std::string secret = "secret" + std::to_string(getpid());
    char text[1000];
    for (size_t i = 0; i < sizeof text; ++i)
        text[i] = secret[i % secret.size()];
    EXPECT_TRUE(isInMemoryTwice(secret));

    PlainSocket station = connectToLocalServer();
    station.write(makeFrame(0, "wait"));
    for (uint32_t i = 1; i < 40; ++i) {
        station.write(makeFrame(i, "", sizeof text));
        EXPECT_EQ(send(station.fd(), text, sizeof text, 0), ssize_t(sizeof text));
    }
    explicit_bzero(text, sizeof text);
    std::this_thread::sleep_for(50ms);
    station.close();
    left.open();
    EXPECT_EQ(RizOBTcpSockStopServer(), OOB_OK);
    EXPECT_FALSE(isInMemoryTwice(secret));
}

// The station does not read at first, so the socket soon takes no more.
TEST_F(OobServerTest, ResponsesAreWrittenAfterTheirSenderHasGone)
{
    std::atomic<uint32_t> own = 0;
    react = [&](const std::string&, uint32_t, uint32_t handle) {
        own = handle;
        return 0;
    };
    const PlainSocket station = connectToLocalServer();
    station.write(makeFrame(1, ""));
    while (own == 0)
        std::this_thread::sleep_for(1ms);

    std::string texts[] = {std::string(16 << 20, 'x'), std::string(1 << 20, 'y'), "last"};
    std::string expected;
    EXPECT_EQ(RizOBTcpSockSendResp(own, 0, "late", 4, 0), OOB_TIMED_OUT);
    for (uint32_t tag = 0; tag < std::size(texts); ++tag) {
        expected += makeFrame(tag, texts[tag]);
        EXPECT_EQ(respond(own, tag, texts[tag]), OOB_OK);
        texts[tag].assign(texts[tag].size(), 'z');
    }
    EXPECT_TRUE(station.read(expected.size()) == expected);
}

// It takes a part of its first response. The others are answered meanwhile, and its connection ends in time.
TEST_F(OobServerTest, AStationThatStopsReadingHoldsUpNobody)
{
    const std::string text(16 << 20, 'x');
    std::atomic<uint32_t> calls = 0, handle = 0;
    react = [&](const std::string& payload, uint32_t tag, uint32_t own) {
        if (payload != "deaf")
            return respond(own, tag, payload);
        handle = own;
        ++calls;
        return respond(own, tag, text);
    };
    const PlainSocket deaf = connectToLocalServer(), other = connectToLocalServer();
    deaf.write(makeFrame(1, "deaf") + makeFrame(2, "deaf") + makeFrame(3, "deaf"));
    EXPECT_EQ(deaf.read(100000).size(), 100000u);
    for (uint32_t tag = 0; tag < 100; ++tag) {
        other.write(makeFrame(tag, "now?"));
        EXPECT_EQ(other.readFrame(), makeFrame(tag, "now?"));
    }
    EXPECT_EQ(calls, 3u);

    const auto start = Clock::now();
    EXPECT_EQ(RizOBTcpSockSendResp(handle, 4, "last", 4, 2), OOB_OK);
    RM_IP_INFO peer;
    while (OOB_GetConnIpAddress(handle, &peer) == OOB_OK)
        std::this_thread::sleep_for(1ms);
    EXPECT_LT(Clock::now() - start, 60s);
    EXPECT_LT(deaf.read(text.size()).size(), text.size());
}

// It reads no response, its requests fill the buffer, and then it is gone.
TEST_F(OobServerTest, StationLeavesWithAFullBuffer)
{
    const std::string text(1 << 20, 'x');
    std::atomic<uint32_t> calls = 0, handle = 0;
    react = [&](const std::string&, uint32_t tag, uint32_t own) {
        handle = own;
        ++calls;
        return respond(own, tag, text);
    };
    PlainSocket station = connectToLocalServer();
    for (uint32_t i = 0; i < 100; ++i)
        station.write(makeFrame(i, std::string(1000, 'x')));
    while (calls < OOB_MAX_REQUESTS - 1)
        std::this_thread::sleep_for(1ms);
    std::this_thread::sleep_for(50ms);
    EXPECT_LT(calls, 100u) << "no more than it has room for";
    station.close();
    RM_IP_INFO peer;
    while (OOB_GetConnIpAddress(handle, &peer) == OOB_OK)
        std::this_thread::sleep_for(1ms);
}

TEST_F(OobServerTest, StopsWhileAResponseWaits)
{
    EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, callback), OOB_ALREADY_RUNNING);
    const std::string text(16 << 20, 'x');
    react = [&](const std::string&, uint32_t tag, uint32_t handle) { return respond(handle, tag, text); };
    const PlainSocket station = connectToLocalServer();
    station.write(makeFrame(1, "") + makeFrame(2, "half", 100));
    ASSERT_EQ(station.read(1).size(), 1u);  // the response has begun
    EXPECT_EQ(RizOBTcpSockStopServer(), OOB_OK);
    EXPECT_EQ(RizOBTcpSockStopServer(), OOB_NOT_RUNNING);
    EXPECT_EQ(respond(1, 1, ""), OOB_NOT_RUNNING);
    EXPECT_TRUE(station.waitUntilClosed());
}

TEST_F(OobServerTest, LateResponseAfterARestart)
{
    std::atomic<uint32_t> last = 0;
    react = [&](const std::string& payload, uint32_t tag, uint32_t handle) {
        last = handle;
        return respond(handle, tag, payload);
    };
    const PlainSocket before = connectToLocalServer();
    before.write(makeFrame(1, ""));
    before.readFrame();
    const uint32_t old = last;

    RizOBTcpSockStopServer();
    EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, callback), OOB_OK);
    const PlainSocket after = connectToLocalServer();
    after.write(makeFrame(1, "mine"));
    EXPECT_EQ(after.readFrame(), makeFrame(1, "mine"));
    EXPECT_EQ(respond(old, 1, "not for this station"), OOB_BAD_HANDLE);
}

TEST_F(OobServerTest, StoppedByItsCallback)
{
    RizOBTcpSockStopServer();
    const auto stop = [](void*, uint32_t, uint32_t, uint32_t) { return RizOBTcpSockStopServer(); };
    EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, stop), OOB_OK);
    const PlainSocket station = connectToLocalServer();
    station.write(makeFrame(1, ""));
    EXPECT_TRUE(station.waitUntilClosed());
    while (RizOBTcpSockStartServer(TEST_PORT, callback) != OOB_OK)  // once the port is free
        std::this_thread::sleep_for(1ms);
}

TEST_F(OobServerTest, DoesWithoutIpv6)
{
    RizOBTcpSockStopServer();
    const Descriptor taken(socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int on = 1;
    setsockopt(taken.get(), IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
    sockaddr_in6 address{};
    address.sin6_family = AF_INET6;
    address.sin6_port = htons(TEST_PORT);
    ASSERT_EQ(bind(taken.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(listen(taken.get(), 1), 0);

    EXPECT_EQ(RizOBTcpSockStartServer(TEST_PORT, callback), OOB_OK);
    const PlainSocket station = connectToLocalServer();
    station.write(makeFrame(1, "there?"));
    EXPECT_EQ(station.readFrame(), makeFrame(1, "there?"));
}

TEST_F(OobServerTest, PortOfTheAgent)
{
    const struct {
        uint32_t asked;
        uint16_t used;
    } cases[] = {{0, 23333}, {80, 23333}, {1023, 23333}, {1024, 1024}, {5000, 5000}};
    int32_t status = 0;
    EXPECT_EQ(OOB_RegisterForCTEventsFunc(5000, 0, nullptr, callback, &status), OOB_OK);
    EXPECT_EQ(status, OOB_ALREADY_RUNNING);
    RizOBTcpSockStopServer();
    for (const auto& row : cases) {
        EXPECT_EQ(OOB_RegisterForCTEventsFunc(row.asked, 0, nullptr, callback, &status), OOB_OK);
        EXPECT_EQ(status, OOB_OK);
        connectToLocalServer(row.used);
        OOB_UnregisterForCTEventsFunc();
    }
    const PlainListener taken;
    OOB_RegisterForCTEventsFunc(TEST_PORT, 0, nullptr, callback, &status);
    EXPECT_EQ(status, OOB_BIND_FAILED);
}
