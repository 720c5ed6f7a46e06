// Tests how the client reuses and shares its connections. After a request, a connection usually stays open in a cache.
//
// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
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
        closeIdleConnections();
    }
    ~OobCacheTest() override { OOB_RizOBTcpSockUninit(); }

    static RM_IP_INFO makeAddress(int host) { return {{127, 0, 0, uint8_t(host)}, TEST_PORT}; }

    // Returns the handle of a connection to a host. Host 1 has the address 127.0.0.1, and so on. The connection can be
    // new, reused or shared.
    static uint32_t connectToHost(int host)
    {
        uint32_t handle = 0;
        EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, ANY_LOCAL_PORT, DO_NOT_REOPEN, makeAddress(host)), OOB_OK);
        return handle;
    }
    // Replaces a connection that was lost. Returns the new handle.
    static uint32_t reconnectToHost(int host, uint32_t lostHandle)
    {
        uint32_t handle = lostHandle;
        EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, ANY_LOCAL_PORT, REOPEN, makeAddress(host)), OOB_OK);
        return handle;
    }
    // Ends the use of a connection. The cache decides whether the connection stays open.
    static void release(uint32_t handle) { EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handle), OOB_OK); }

    // Returns whether the client can still send a request on this connection.
    static bool isOpen(uint32_t handle) { return Exchange(handle, "?").sendStatus == OOB_QUEUED; }

    // Closes all connections that no request is using. OOB_CACHE_FLUSH closes them once. OOB_CACHE_KEEP_OPEN means that
    // later connections are still kept open after their use.
    static void closeIdleConnections() { OOB_RizOBTcpSockOpenCacheControl(OOB_CACHE_KEEP_OPEN | OOB_CACHE_FLUSH); }

    const PlainListener listener;
};

TEST_F(OobCacheTest, ReusesAConnectionForTheNextRequest)
{
    // Open a connection to host 1. After its release, the connection stays open in the cache.
    const uint32_t first = connectToHost(1);
    release(first);
    EXPECT_EQ(connectToHost(1), first);
    EXPECT_NE(connectToHost(2), first) << "a connection to another host must not be reused";
}

TEST_F(OobCacheTest, GivesEachOfSeveralRequestsItsOwnConnection)
{
    // Three requests to the same host use their connections at the same time.
    const uint32_t first = connectToHost(1), second = connectToHost(1), third = connectToHost(1);
    EXPECT_NE(second, first);
    EXPECT_NE(third, second);

    // Release one connection at a time. The next request reuses it, because the other two connections are being used.
    for (const uint32_t handle : {first, second, third}) {
        release(handle);
        EXPECT_EQ(connectToHost(1), handle);
    }
}

TEST_F(OobCacheTest, PrefersTheConnectionThatTheSameThreadHasUsed)
{
    // Two threads have used one connection each to the same host.
    const uint32_t ofThisThread = connectToHost(1);
    uint32_t ofOtherThread = 0;
    std::jthread([&] { ofOtherThread = connectToHost(1); }).join();
    for (const uint32_t handle : {ofThisThread, ofOtherThread})
        release(handle);

    // The first request gets the connection that this thread has used. The second request gets the other connection.
    EXPECT_EQ(connectToHost(1), ofThisThread);
    EXPECT_EQ(connectToHost(1), ofOtherThread);
}

TEST_F(OobCacheTest, ClosesAnIdleConnectionIfTheClientHasNoFreeSlot)
{
    // Use all connections that the client can have, but at most 16 for each host. A seventeenth request to the same
    // host would share one of these connections.
    constexpr int CONNECTIONS_PER_HOST = 16;
    const uint32_t idle = connectToHost(1);
    for (int i = 1; i < OOB_MAX_CONNECTIONS; ++i)
        connectToHost(2 + i / CONNECTIONS_PER_HOST);
    uint32_t handle;
    EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, ANY_LOCAL_PORT, DO_NOT_REOPEN, localHost()), OOB_TABLE_FULL);

    // One connection becomes idle. A connection to another host takes its slot.
    constexpr int OTHER_HOST = 100;
    release(idle);
    connectToHost(OTHER_HOST);
    EXPECT_FALSE(isOpen(idle));
}

TEST_F(OobCacheTest, KeepsSixteenIdleConnectionsOpen)
{
    // Release the connections to 17 hosts. handles[host] is the connection to this host.
    constexpr int HOSTS = 17;
    std::vector<uint32_t> handles(HOSTS + 1);
    for (int host = 1; host <= HOSTS; ++host)
        handles[host] = connectToHost(host);
    for (int host = 1; host <= HOSTS; ++host)
        release(handles[host]);

    // Only the connection to host 1 is closed, because it has been idle for the longest time.
    EXPECT_FALSE(isOpen(handles[1]));
    for (const int host : {2, 3, HOSTS})
        EXPECT_EQ(connectToHost(host), handles[host]) << "host " << host;
}

TEST_F(OobCacheTest, KeepsAConnectionWhileOtherHostsDoNotReply)
{
    // These 32 connections are being used. They must not count as idle, because the cache keeps at most 16 idle
    // connections open.
    for (int i = 0; i < 16; ++i) {
        connectToHost(1);
        connectToHost(2);
    }

    // Requests to host 3 always reuse the same connection.
    const uint32_t handle = connectToHost(3);
    for (int i = 0; i < 100; ++i) {
        release(handle);
        ASSERT_EQ(connectToHost(3), handle);
    }
}

TEST_F(OobCacheTest, CanBeSwitchedOffAndFlushed)
{
    // One connection is being used, and another one is idle. The control function returns the previous flags of the
    // cache.
    constexpr int ONLY_READ = -1, NO_CACHE = 0;
    const uint32_t used = connectToHost(1), idle = connectToHost(2);
    release(idle);

    // Read the flags of the cache. This changes nothing.
    EXPECT_EQ(OOB_RizOBTcpSockOpenCacheControl(ONLY_READ), OOB_CACHE_KEEP_OPEN);
    EXPECT_TRUE(isOpen(idle));

    // A flush closes only the idle connection.
    EXPECT_EQ(OOB_RizOBTcpSockOpenCacheControl(OOB_CACHE_KEEP_OPEN | OOB_CACHE_FLUSH), OOB_CACHE_KEEP_OPEN);
    EXPECT_FALSE(isOpen(idle));
    EXPECT_TRUE(isOpen(used));

    // Without the cache, each connection is closed when it is released.
    EXPECT_EQ(OOB_RizOBTcpSockOpenCacheControl(NO_CACHE), OOB_CACHE_KEEP_OPEN);
    EXPECT_EQ(OOB_RizOBTcpSockOpenCacheControl(ONLY_READ), NO_CACHE);
    const uint32_t openedWithoutCache = connectToHost(2);
    for (const uint32_t handle : {used, openedWithoutCache}) {
        EXPECT_TRUE(isOpen(handle));
        release(handle);
        EXPECT_FALSE(isOpen(handle));
    }
}

TEST_F(OobCacheTest, ReplacesOnlyTheConnectionThatWasLost)
{
    // A request must be able to replace a lost connection, whether the cache is enabled or not.
    constexpr int NO_CACHE = 0;
    for (const int control : {int(OOB_CACHE_KEEP_OPEN), NO_CACHE}) {
        SCOPED_TRACE(control == NO_CACHE ? "without the cache" : "with the cache");
        OOB_RizOBTcpSockOpenCacheControl(control);

        // Two requests to host 1 and a request to host 2 have a connection each. The second request to host 1 has lost
        // its connection, and replaces it.
        const uint32_t ofFirstRequest = connectToHost(1);
        connectToHost(2);
        const uint32_t lost = connectToHost(1);
        const uint32_t replacement = reconnectToHost(1, lost);
        EXPECT_NE(replacement, lost);
        EXPECT_FALSE(isOpen(lost));
        EXPECT_TRUE(isOpen(ofFirstRequest));
        EXPECT_TRUE(isOpen(replacement));
    }
}

TEST_F(OobCacheTest, ClosesAConnectionAfterATimeOut)
{
    // No reply arrives within a second. A late reply could be taken for the reply to the next request, so the
    // connection must not be used again.
    constexpr uint32_t TIMEOUT_SECONDS = 1;
    const uint32_t handle = connectToHost(1);
    char reply[10];
    uint32_t length = sizeof reply;
    EXPECT_EQ(OOB_SendMgmtCommand(handle, nullptr, "?", 1, reply, &length, TIMEOUT_SECONDS), OOB_TIMED_OUT);
    release(handle);
    EXPECT_FALSE(isOpen(handle));
}

// ---- Shared connections

// Sixteen connections to host 1 are being used. Further requests to this host must share them.
class OobSharedConnections : public OobCacheTest {
protected:
    OobSharedConnections()
    {
        for (uint32_t& handle : used)
            handle = connectToHost(1);
    }

    // If this number of connections to a host are in use, further requests to this host share them.
    static constexpr size_t MAX_UNSHARED_CONNECTIONS = 16;
    std::array<uint32_t, MAX_UNSHARED_CONNECTIONS> used;
};

TEST_F(OobSharedConnections, HaveAtMostSixteenUsersEach)
{
    // The fixture has opened 16 connections to host 1. Each of them has one user.
    EXPECT_EQ(std::set(used.begin(), used.end()).size(), used.size()) << "the first 16 connections must be different";

    // In each round, each connection gets one more user.
    std::multiset<uint32_t> users(used.begin(), used.end());  // contains a handle once for each user
    for (size_t round = 2; round <= 16; ++round) {
        for (size_t i = 0; i < used.size(); ++i)
            users.insert(connectToHost(1));
        for (const uint32_t handle : used)
            ASSERT_EQ(users.count(handle), round) << "number of users";
    }

    // Each connection now has 16 users. So the next request to host 1 gets a new connection. A request to host 2 never
    // shares a connection to host 1.
    EXPECT_EQ(users.count(connectToHost(1)), 0u);
    EXPECT_EQ(users.count(connectToHost(2)), 0u);
}

TEST_F(OobSharedConnections, BecomeIdleWhenTheLastUserReleasesThem)
{
    // The fixture has opened 16 connections to host 1, which is the limit. So one more request shares a used
    // connection. When one of the two users releases this connection, it stays open.
    const uint32_t shared = connectToHost(1);
    release(shared);
    closeIdleConnections();

    // The second user releases the connection, and the next request reuses it.
    release(shared);
    EXPECT_EQ(connectToHost(1), shared) << "the connection must still be open";

    // Now the connection has only one user, the request above. When this request releases the connection, it is idle.
    release(shared);
    closeIdleConnections();
    EXPECT_FALSE(isOpen(shared));
}

TEST_F(OobSharedConnections, AreOnlyThoseWithoutAFailedRequest)
{
    // Sends a request on one of the 16 connections that the fixture has opened, and waits for the reply. Returns the
    // status.
    const auto sendRequest = [](uint32_t handle, uint32_t timeoutSeconds) {
        char reply[10];
        uint32_t length = sizeof reply;
        return OOB_SendMgmtCommand(handle, nullptr, "?", 1, reply, &length, timeoutSeconds);
    };

    // The agent closes the first connection, and does not reply on the second one.
    constexpr uint32_t TEN_SECONDS = 10, ONE_SECOND = 1;
    listener.accept().close();
    EXPECT_EQ(sendRequest(used[0], TEN_SECONDS), OOB_CONNECTION_LOST);
    EXPECT_EQ(sendRequest(used[1], ONE_SECOND), OOB_TIMED_OUT);

    // Further requests to host 1 must not share these two connections. There are twice as many requests as connections,
    // so that each connection would be chosen if this were possible.
    for (size_t i = 0; i < 2 * used.size(); ++i) {
        const uint32_t shared = connectToHost(1);
        EXPECT_NE(shared, used[0]);
        EXPECT_NE(shared, used[1]);
    }
}

TEST_F(OobSharedConnections, AreReplacedForAllTheirUsersIfTheyAreLost)
{
    // The fixture has opened the 16 connections in `used`. agents[i] is the agent's end of the connection used[i].
    std::vector<PlainSocket> agents;
    for (size_t i = 0; i < used.size(); ++i)
        agents.push_back(listener.accept());

    // In each round, two requests share a connection. The agent sends only the first bytes of the two replies, one byte
    // more in each round, and then closes the connection.
    const size_t firstReplyEnd = makeFrame(0, "first").size(), end = firstReplyEnd + makeFrame(0, "second").size();
    for (size_t sentSize = 0; sentSize <= end; ++sentSize) {
        SCOPED_TRACE(testing::Message() << sentSize << " bytes of the two replies");
        // All 16 connections to host 1 are being used, so this call shares one of them. `index` is its index in `used`
        // and in `agents`.
        const uint32_t shared = connectToHost(1);
        const size_t index = size_t(std::ranges::find(used, shared) - used.begin());
        ASSERT_LT(index, used.size());
        Exchange first(shared, "1"), second(shared, "2");
        const PlainSocket& agent = agents[index];
        const uint32_t firstTag = PlainSocket::tagIn(agent.readFrame()),
                       secondTag = PlainSocket::tagIn(agent.readFrame());
        agent.write((makeFrame(firstTag, "first") + makeFrame(secondTag, "second")).substr(0, sentSize));
        agents[index].close();

        // A request succeeds only if the agent has sent its complete reply. The two requests wait at the same time, as
        // requests of different threads do.
        const bool hasFirst = sentSize >= firstReplyEnd, hasSecond = sentSize == end;
        std::jthread waiter([&] { EXPECT_EQ(second.wait(), hasSecond ? OOB_OK : OOB_CONNECTION_LOST); });
        EXPECT_EQ(first.wait(), hasFirst ? OOB_OK : OOB_CONNECTION_LOST);
        waiter.join();
        EXPECT_EQ(first.reply(), hasFirst ? "first" : "");
        EXPECT_EQ(second.reply(), hasSecond ? "second" : "");

        // Each of the two requests replaces the lost connection, and gets a new connection of its own.
        const uint32_t firstNew = reconnectToHost(1, shared);
        PlainSocket firstNewAgent = listener.accept();
        const uint32_t secondNew = reconnectToHost(1, shared);
        EXPECT_NE(secondNew, firstNew);
        EXPECT_FALSE(isOpen(shared));
        listener.accept();  // the agent's end of the second new connection is not needed

        // The first new connection takes the place of the lost one. Close the second one, so that 16 connections are in
        // use again. Only then does the next round share a connection.
        used[index] = firstNew;
        agents[index] = std::move(firstNewAgent);
        release(secondNew);
        closeIdleConnections();
    }
}

TEST_F(OobSharedConnections, AreNotSharedWithAForkedChild)
{
    // The parent is using 16 connections to host 1. The child opens a connection of its own, and then closes all its
    // connections.
    EXPECT_TRUE(runInOtherProcess([&] {
        const uint32_t own = connectToHost(1);
        return std::ranges::count(used, own) == 0 && isOpen(own) && OOB_RizOBTcpSockUninit() == OOB_OK;
    })) << "the child could not use a connection of its own";
    EXPECT_TRUE(isOpen(used.back())) << "the connections of the parent must stay open";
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
    // If this is true, the agent closes each connection during the reply to its last request.
    std::atomic<bool> losesConnections = false;

private:
    // The number of requests on a connection that the agent closes. Any small number is suitable.
    static constexpr int LAST_REQUEST = 15;

    void serve()
    {
        std::vector<std::jthread> threads;
        for (;;) {
            PlainSocket client = m_listener.accept();
            if (m_mustStop)
                return;
            ++connections;
            threads.emplace_back([this, client = std::move(client)] {
                constexpr int ONE_MILLISECOND = 1;
                int requests = 0;
                for (std::string frame; !(frame = client.readFrame()).empty();) {
                    pollfd nextRequest{client.fd(), POLLIN, 0};
                    overlappingRequests += poll(&nextRequest, 1, ONE_MILLISECOND) == 1;
                    const bool mustLoseConnection = losesConnections && ++requests == LAST_REQUEST;
                    const std::string incompleteReply = frame.substr(0, frame.size() - 1);
                    client.write(mustLoseConnection ? incompleteReply : frame);
                    if (mustLoseConnection)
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
    // The client opens up to 16 connections to a host. In the first two rows, this is enough for all threads. In the
    // last row, threads must share connections.
    EchoingAgent agent(listener);
    constexpr int MAX_CONNECTIONS = 16;  // to one host
    constexpr struct {
        int threads, hosts;
    } ROWS[] = {{16, 1}, {64, 4}, {40, 1}};
    for (const auto [threadCount, hosts] : ROWS) {
        SCOPED_TRACE(testing::Message() << threadCount << " threads, " << hosts << " hosts");
        agent.connections = 0;

        // All threads start at the same time. Each thread sends 20 requests to its host, and receives its own replies.
        std::latch start(threadCount);
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < threadCount; ++thread)
            threads.emplace_back([thread, host = 1 + thread % hosts, &start] {
                start.arrive_and_wait();
                for (int round = 0; round < 20; ++round) {
                    const std::string text = std::to_string(thread) + "/" + std::to_string(round);
                    const uint32_t handle = connectToHost(host);
                    constexpr uint32_t TIMEOUT_SECONDS = 60;
                    std::string reply(100, 0);
                    uint32_t length = uint32_t(reply.size());
                    EXPECT_EQ(OOB_SendMgmtCommand(handle, nullptr, text.data(), uint32_t(text.size()), reply.data(),
                                                  &length, TIMEOUT_SECONDS),
                              OOB_OK);
                    EXPECT_EQ(reply.substr(0, length), text);
                    release(handle);
                }
            });
        threads.clear();  // waits for the threads

        if (hosts == 1) {
            EXPECT_LE(agent.connections, MAX_CONNECTIONS);
        }
        if (threadCount <= MAX_CONNECTIONS * hosts) {
            EXPECT_EQ(agent.overlappingRequests, 0) << "two requests used the same connection at the same time";
        }
        closeIdleConnections();
    }
}

TEST_F(OobCacheTest, FinishesAllRequestsAndFreesAllSlotsIfConnectionsAreLost)
{
    // 40 threads send 20 requests each, while the agent often closes connections.
    {
        EchoingAgent agent(listener);
        agent.losesConnections = true;
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 40; ++thread)
            threads.emplace_back([thread] {
                for (int round = 0; round < 20; ++round) {
                    // Send each request once, and once more if its connection was lost.
                    const std::string text = std::to_string(thread) + "/" + std::to_string(round);
                    uint32_t handle = connectToHost(1);
                    for (const bool isRetry : {false, true}) {
                        if (isRetry)
                            handle = reconnectToHost(1, handle);
                        constexpr uint32_t REPLY_CAPACITY = 100, TIMEOUT_SECONDS = 60;
                        Exchange exchange(handle, text, REPLY_CAPACITY, TIMEOUT_SECONDS);
                        const int status = exchange.sendStatus == OOB_QUEUED ? exchange.wait() : exchange.sendStatus;
                        EXPECT_TRUE(status != OOB_OK || exchange.reply() == text) << text << " has a wrong reply";
                        EXPECT_NE(status, OOB_TIMED_OUT);
                        EXPECT_NE(status, OOB_BAD_HANDLE);
                        if (status != OOB_CONNECTION_LOST)
                            break;
                    }
                    release(handle);
                }
            });
        threads.clear();  // waits for the threads
        closeIdleConnections();
    }

    // All slots are free, so the client can open as many connections as at the beginning. connectToHost() checks that
    // each connection is opened.
    constexpr int CONNECTIONS_PER_HOST = 16;
    for (int i = 0; i < OOB_MAX_CONNECTIONS; ++i)
        connectToHost(2 + i / CONNECTIONS_PER_HOST);
}

TEST_F(OobCacheTest, ReportsToAllThreadsThatAHostRefusesConnections)
{
    // Forty threads try to connect at the same time. Each of them must get the status OOB_REFUSED.
    constexpr uint16_t OTHER_PORT = TEST_PORT + 1;  // nobody listens on this port yet
    std::vector<std::jthread> threads;
    for (int i = 0; i < 40; ++i)
        threads.emplace_back([] {
            uint32_t handle = 0;
            EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, ANY_LOCAL_PORT, DO_NOT_REOPEN, localHost(OTHER_PORT)),
                      OOB_REFUSED);
        });
    threads.clear();  // waits for the threads

    // After the host has begun to accept connections, a new attempt succeeds.
    const PlainListener otherListener(OTHER_PORT);
    uint32_t handle = 0;
    EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, ANY_LOCAL_PORT, DO_NOT_REOPEN, localHost(OTHER_PORT)), OOB_OK);
}

TEST(OobIpInfo, IsEqualIfAddressAndPortAreEqual)
{
    const RM_IP_INFO ipv4{.address = {10, 1, 2, 3}, .port = 5000};
    const RM_IP_INFO ipv6{.address = {10, 1, 2, 3}, .port = 5000, .flags = RM_IP_V6};
    const struct {
        const char* scenario;
        RM_IP_INFO first, second;
        int isEqual;
    } rows[] = {
        // An IPv4 address has only four bytes. Of the flags, only RM_IP_V6 counts.
        {"other unused bytes", ipv4, {.address = {10, 1, 2, 3, 9}, .port = 5000, .flags = RM_IP_CIM, .spare = 7}, 1},
        {"other address", ipv4, {.address = {10, 1, 2, 4}, .port = 5000}, 0},
        {"other port", ipv4, {.address = {10, 1, 2, 3}, .port = 5001}, 0},
        {"IPv4 and IPv6", ipv4, ipv6, 0},
        {"same IPv6 address", ipv6, ipv6, 1},
        {"other fifth byte of an IPv6 address",
         ipv6,
         {.address = {10, 1, 2, 3, 9}, .port = 5000, .flags = RM_IP_V6},
         0},
    };
    for (const auto& row : rows)
        EXPECT_EQ(OOB_RizIpInfoEqual(&row.first, &row.second), row.isEqual) << row.scenario;
}
