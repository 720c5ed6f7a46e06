// run: simhost
// run: threads
#include <array>
#include <atomic>
#include <latch>
#include <set>
#include <thread>

#include "rmapi/remote/transport/tests/OobTest.h"
#include "simulation/testing/Processes.h"

class OobCacheTest : public testing::Test {
protected:
    OobCacheTest()
    {
        EXPECT_EQ(OOB_RizOBTcpSockInit(), OOB_OK);
        OOB_RizOBTcpSockOpenCacheControl(OOB_CACHE_KEEP_OPEN | OOB_CACHE_FLUSH);
    }
    ~OobCacheTest() override { OOB_RizOBTcpSockUninit(); }

    // Opens a connection to the host with the address 127.0.0.host. If reopen is REOPEN, replaces the connection with
    // this handle, which was lost.
    static constexpr int REOPEN = 1;
    static uint32_t open(int host, int reopen = 0, uint32_t handle = 0)
    {
        EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, reopen, {{127, 0, 0, uint8_t(host)}, TEST_PORT}), OOB_OK);
        return handle;
    }

    static bool isOpen(uint32_t handle) { return Exchange(handle, "?").sendStatus == OOB_QUEUED; }

    const PlainListener listener;
};

TEST_F(OobCacheTest, ReusesAConnectionForTheNextRequest)
{
    const uint32_t first = open(1);
    EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(first), OOB_OK);
    EXPECT_EQ(open(1), first);
    EXPECT_NE(open(2), first);
}

TEST_F(OobCacheTest, GivesEachOfSeveralRequestsItsOwnConnection)
{
    const uint32_t first = open(1), second = open(1), third = open(1);
    EXPECT_NE(second, first);
    EXPECT_NE(third, second);

    // Each connection is released and used again while the others are being used.
    for (const uint32_t handle : {first, second, third}) {
        EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handle), OOB_OK);
        EXPECT_EQ(open(1), handle);
    }
}

TEST_F(OobCacheTest, PrefersTheConnectionThatTheSameThreadHasUsed)
{
    const uint32_t mine = open(1);
    uint32_t other = 0;
    std::jthread([&] { other = open(1); }).join();
    for (const uint32_t handle : {mine, other})
        OOB_RizOBTcpSockCloseRemoteHost(handle);
    EXPECT_EQ(open(1), mine);
    EXPECT_EQ(open(1), other);
}

TEST_F(OobCacheTest, ClosesAnIdleConnectionIfTheClientHasNoFreeSlot)
{
    // All connections are being used.
    const uint32_t idle = open(1);
    for (int i = 1; i < OOB_MAX_CONNECTIONS; ++i)
        open(2 + i / 16);
    uint32_t handle;
    EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, 0, localHost()), OOB_TABLE_FULL);

    // One connection becomes idle. A connection to another host takes its slot.
    OOB_RizOBTcpSockCloseRemoteHost(idle);
    open(100);
    EXPECT_FALSE(isOpen(idle));
}

TEST_F(OobCacheTest, KeepsSixteenIdleConnectionsOpen)
{
    std::vector<uint32_t> handles{0};
    for (int host = 1; host <= 17; ++host)
        handles.push_back(open(host));
    for (int host = 1; host <= 17; ++host)
        EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handles[host]), OOB_OK);
    EXPECT_FALSE(isOpen(handles[1])) << "this connection has been idle for the longest time";
    for (const int host : {2, 3, 17})
        EXPECT_EQ(open(host), handles[host]);
}

TEST_F(OobCacheTest, KeepsAConnectionWhileOtherHostsDoNotReply)
{
    // 32 requests to two other hosts are unfinished.
    for (int i = 0; i < 32; ++i)
        open(1 + i % 2);
    const uint32_t handle = open(3);
    for (int i = 0; i < 100; ++i) {
        OOB_RizOBTcpSockCloseRemoteHost(handle);
        ASSERT_EQ(open(3), handle);
    }
}

TEST_F(OobCacheTest, CanBeSwitchedOffAndFlushed)
{
    constexpr int ONLY_READ = -1, NO_CACHE = 0;
    const uint32_t used = open(1), idle = open(2);
    OOB_RizOBTcpSockCloseRemoteHost(idle);
    EXPECT_EQ(OOB_RizOBTcpSockOpenCacheControl(ONLY_READ), OOB_CACHE_KEEP_OPEN);
    EXPECT_TRUE(isOpen(idle));

    // A flush closes only the idle connection.
    EXPECT_EQ(OOB_RizOBTcpSockOpenCacheControl(OOB_CACHE_KEEP_OPEN | OOB_CACHE_FLUSH), OOB_CACHE_KEEP_OPEN);
    EXPECT_FALSE(isOpen(idle));
    EXPECT_TRUE(isOpen(used));

    // Without the cache, each connection is closed when it is released.
    EXPECT_EQ(OOB_RizOBTcpSockOpenCacheControl(NO_CACHE), OOB_CACHE_KEEP_OPEN);
    EXPECT_EQ(OOB_RizOBTcpSockOpenCacheControl(ONLY_READ), NO_CACHE);
    const uint32_t single = open(2);
    for (const uint32_t handle : {used, single}) {
        EXPECT_TRUE(isOpen(handle));
        EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handle), OOB_OK);
        EXPECT_FALSE(isOpen(handle));
    }
}

TEST_F(OobCacheTest, ReplacesOnlyTheConnectionThatWasLost)
{
    // With the cache, and without it.
    for (const int control : {int(OOB_CACHE_KEEP_OPEN), 0}) {
        OOB_RizOBTcpSockOpenCacheControl(control);
        const uint32_t ofAnother = open(1);
        open(2);
        const uint32_t failed = open(1);
        const uint32_t next = open(1, REOPEN, failed);
        EXPECT_NE(next, failed);
        EXPECT_FALSE(isOpen(failed));
        EXPECT_TRUE(isOpen(ofAnother));
        EXPECT_TRUE(isOpen(next));
    }
}

TEST_F(OobCacheTest, ClosesAConnectionAfterATimeOut)
{
    const uint32_t handle = open(1);
    char reply[10];
    uint32_t length = sizeof reply;
    EXPECT_EQ(OOB_SendMgmtCommand(handle, nullptr, "?", 1, reply, &length, 1), OOB_TIMED_OUT);
    EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handle), OOB_OK);
    EXPECT_FALSE(isOpen(handle));
}

// ---- Shared connections

// Sixteen connections to host 1 are being used. Further requests to this host must share them.
class OobSharedConnections : public OobCacheTest {
protected:
    OobSharedConnections()
    {
        for (uint32_t& handle : used)
            handle = open(1);
    }

    std::array<uint32_t, 16> used;
};

TEST_F(OobSharedConnections, HaveAtMostSixteenUsersEach)
{
    EXPECT_EQ(std::set(used.begin(), used.end()).size(), used.size());
    std::multiset<uint32_t> users(used.begin(), used.end());
    for (size_t round = 2; round <= 16; ++round) {
        for (size_t i = 0; i < used.size(); ++i)
            users.insert(open(1));
        for (const uint32_t handle : used)
            ASSERT_EQ(users.count(handle), round);
    }
    // Now each connection has 16 users. The next request gets a new connection, and so does a request to another host.
    EXPECT_EQ(users.count(open(1)), 0u);
    EXPECT_EQ(users.count(open(2)), 0u);
}

TEST_F(OobSharedConnections, BecomeIdleWhenTheLastUserReleasesThem)
{
    // A flush closes only idle connections. The connection has two users, and the first one releases it.
    const uint32_t shared = open(1);
    OOB_RizOBTcpSockCloseRemoteHost(shared);
    OOB_RizOBTcpSockOpenCacheControl(OOB_CACHE_KEEP_OPEN | OOB_CACHE_FLUSH);
    OOB_RizOBTcpSockCloseRemoteHost(shared);
    EXPECT_EQ(open(1), shared) << "the connection must still be open";

    // Now the last user has released the connection.
    OOB_RizOBTcpSockCloseRemoteHost(shared);
    OOB_RizOBTcpSockOpenCacheControl(OOB_CACHE_KEEP_OPEN | OOB_CACHE_FLUSH);
    EXPECT_FALSE(isOpen(shared));
}

TEST_F(OobSharedConnections, AreNotThoseOfAFailedRequest)
{
    char reply[10];
    uint32_t length = sizeof reply;

    // The agent closes the first connection, and does not reply on the second one.
    listener.accept().close();
    EXPECT_EQ(OOB_SendMgmtCommand(used[0], nullptr, "?", 1, reply, &length, 10), OOB_CONNECTION_LOST);
    length = sizeof reply;
    EXPECT_EQ(OOB_SendMgmtCommand(used[1], nullptr, "?", 1, reply, &length, 1), OOB_TIMED_OUT);
    for (size_t i = 0; i < 2 * used.size(); ++i) {
        const uint32_t shared = open(1);
        EXPECT_NE(shared, used[0]);
        EXPECT_NE(shared, used[1]);
    }
}

TEST_F(OobSharedConnections, AreReplacedForAllTheirUsersIfTheyAreLost)
{
    // Two requests share a connection. In each round, the agent sends one byte more of both replies, and then closes
    // the connection.
    const std::string first = makeFrame(0, "first"), replies = first + makeFrame(1, "second");
    std::vector<PlainSocket> agents;
    for (size_t i = 0; i < used.size(); ++i)
        agents.push_back(listener.accept());
    for (size_t cut = 0; cut <= replies.size(); ++cut) {
        SCOPED_TRACE(cut);
        const uint32_t shared = open(1);
        const size_t index = size_t(std::ranges::find(used, shared) - used.begin());
        ASSERT_LT(index, used.size());
        Exchange one(shared, "1"), other(shared, "2");
        const PlainSocket& agent = agents[index];
        const uint32_t tags[] = {PlainSocket::tagIn(agent.readFrame()), PlainSocket::tagIn(agent.readFrame())};
        agent.write((makeFrame(tags[0], "first") + makeFrame(tags[1], "second")).substr(0, cut));
        agents[index].close();

        // Only complete replies are received.
        std::jthread waiter([&] { EXPECT_EQ(other.wait(), cut == replies.size() ? OOB_OK : OOB_CONNECTION_LOST); });
        EXPECT_EQ(one.wait(), cut >= first.size() ? OOB_OK : OOB_CONNECTION_LOST);
        waiter.join();
        EXPECT_EQ(one.reply(), cut >= first.size() ? "first" : "");
        EXPECT_EQ(other.reply(), cut == replies.size() ? "second" : "");

        // Each of the two users gets a new connection.
        used[index] = open(1, REOPEN, shared);
        agents[index] = listener.accept();
        const uint32_t ofTheOther = open(1, REOPEN, shared);
        EXPECT_NE(ofTheOther, used[index]);
        EXPECT_FALSE(isOpen(shared));
        listener.accept();
        OOB_RizOBTcpSockCloseRemoteHost(ofTheOther);
        OOB_RizOBTcpSockOpenCacheControl(OOB_CACHE_KEEP_OPEN | OOB_CACHE_FLUSH);
    }
}

TEST_F(OobSharedConnections, AreNotSharedWithAForkedChild)
{
    EXPECT_TRUE(runInOtherProcess([&] {
        const uint32_t own = open(1);
        return std::ranges::count(used, own) == 0 && isOpen(own) && OOB_RizOBTcpSockUninit() == OOB_OK;
    }));
    EXPECT_TRUE(isOpen(used[3]));
}

// ---- Many threads

// An agent that sends each request back as its reply.
class EchoingAgent {
public:
    explicit EchoingAgent(const PlainListener& listener) : m_listener(listener) {}
    ~EchoingAgent()
    {
        m_mustStop = true;
        connectToLocalServer().close();  // wakes the thread that accepts connections
    }

    std::atomic<int> connections = 0;
    // Number of requests that arrived before the agent had replied to the previous request on the same connection.
    std::atomic<int> overlappingRequests = 0;
    // If this is true, the agent closes each connection during the reply to its 15th request.
    std::atomic<bool> losesConnections = false;

private:
    void serve()
    {
        std::vector<std::jthread> threads;
        for (;;) {
            PlainSocket client = m_listener.accept();
            if (m_mustStop)
                return;
            ++connections;
            threads.emplace_back([this, client = std::move(client)] {
                int requests = 0;
                for (std::string frame; !(frame = client.readFrame()).empty();) {
                    pollfd next{client.fd(), POLLIN, 0};
                    overlappingRequests += poll(&next, 1, 1) == 1;
                    const bool isLast = losesConnections && ++requests == 15;
                    client.write(isLast ? frame.substr(0, frame.size() - 1) : frame);
                    if (isLast)
                        return;
                }
            });
        }
    }

    const PlainListener& m_listener;
    std::atomic<bool> m_mustStop = false;
    std::jthread m_thread{[this] { serve(); }};
};

TEST_F(OobCacheTest, SharesConnectionsOnlyIfMoreThanSixteenThreadsUseAHost)
{
    EchoingAgent agent(listener);
    constexpr struct {
        int callers, hosts;
    } CASES[] = {{16, 1}, {64, 4}, {40, 1}};
    for (const auto [callers, hosts] : CASES) {
        SCOPED_TRACE(callers);
        agent.connections = 0;
        std::latch start(callers);
        std::vector<std::jthread> threads;
        for (int caller = 0; caller < callers; ++caller)
            threads.emplace_back([caller, host = 1 + caller % hosts, &start] {
                start.arrive_and_wait();
                for (int round = 0; round < 20; ++round) {
                    const std::string text = std::to_string(caller) + "/" + std::to_string(round);
                    const uint32_t handle = open(host);
                    std::string reply(100, 0);
                    uint32_t length = 100;
                    EXPECT_EQ(OOB_SendMgmtCommand(handle, nullptr, text.data(), uint32_t(text.size()), reply.data(),
                                                  &length, 60),
                              OOB_OK);
                    EXPECT_EQ(reply.substr(0, length), text);
                    EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handle), OOB_OK);
                }
            });
        threads.clear();
        // A single host gets at most 16 connections. Requests overlap only if there are more callers than connections.
        EXPECT_TRUE(agent.connections <= 16 || hosts > 1) << agent.connections;
        EXPECT_TRUE(agent.overlappingRequests == 0 || callers > 16 * hosts) << agent.overlappingRequests;
        OOB_RizOBTcpSockOpenCacheControl(OOB_CACHE_KEEP_OPEN | OOB_CACHE_FLUSH);
    }
}

TEST_F(OobCacheTest, FinishesAllRequestsAndFreesAllSlotsIfConnectionsAreLost)
{
    {
        EchoingAgent agent(listener);
        agent.losesConnections = true;
        std::vector<std::jthread> threads;
        for (int caller = 0; caller < 40; ++caller)
            threads.emplace_back([caller] {
                for (int round = 0; round < 20; ++round) {
                    const std::string text = std::to_string(caller) + "/" + std::to_string(round);
                    uint32_t handle = open(1);
                    for (const bool isRetry : {false, true}) {
                        if (isRetry)
                            handle = open(1, REOPEN, handle);
                        Exchange exchange(handle, text, 100, 60);
                        const int status = exchange.sendStatus == OOB_QUEUED ? exchange.wait() : exchange.sendStatus;
                        EXPECT_TRUE(status != OOB_OK || exchange.reply() == text) << text;
                        EXPECT_NE(status, OOB_TIMED_OUT);
                        EXPECT_NE(status, OOB_BAD_HANDLE);
                        if (status != OOB_CONNECTION_LOST)
                            break;
                    }
                    EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handle), OOB_OK);
                }
            });
        threads.clear();
        OOB_RizOBTcpSockOpenCacheControl(OOB_CACHE_KEEP_OPEN | OOB_CACHE_FLUSH);
    }
    // All slots are free: the client can open as many connections as at the beginning.
    for (int i = 0; i < OOB_MAX_CONNECTIONS; ++i)
        open(2 + i / 16);
}

TEST_F(OobCacheTest, ReportsToAllThreadsThatAHostRefusesConnections)
{
    std::vector<std::jthread> threads;
    for (int caller = 0; caller < 40; ++caller)
        threads.emplace_back([] {
            uint32_t handle = 0;
            EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, 0, localHost(TEST_PORT + 1)), OOB_REFUSED);
        });
    threads.clear();

    // Later, the host accepts connections.
    const PlainListener restarted(TEST_PORT + 1);
    uint32_t handle = 0;
    EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, 0, localHost(TEST_PORT + 1)), OOB_OK);
}

TEST(OobIpInfo, IsEqualIfAddressAndPortAreEqual)
{
    // Bytes behind an IPv4 address, and other flags than RM_IP_V6, are ignored.
    const RM_IP_INFO ipv4{{10, 1, 2, 3}, 5000}, ipv6{{10, 1, 2, 3}, 5000, RM_IP_V6};
    const struct {
        RM_IP_INFO a, b;
        int isEqual;
    } cases[] = {
        {ipv4, {{10, 1, 2, 3, 9}, 5000, RM_IP_CIM, 7}, 1},
        {ipv4, {{10, 1, 2, 4}, 5000}, 0},
        {ipv4, {{10, 1, 2, 3}, 5001}, 0},
        {ipv4, ipv6, 0},
        {ipv6, ipv6, 1},
        {ipv6, {{10, 1, 2, 3, 9}, 5000, RM_IP_V6}, 0},
    };
    for (const auto& row : cases)
        EXPECT_EQ(OOB_RizIpInfoEqual(&row.a, &row.b), row.isEqual) << &row - cases;
}
