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

    // Each number stands for a host: 127.0.0.number.
    static uint32_t open(int host, int reopen = 0, uint32_t handle = 0)
    {
        EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, reopen, {{127, 0, 0, uint8_t(host)}, TEST_PORT}), OOB_OK);
        return handle;
    }

    static bool isOpen(uint32_t handle) { return Exchange(handle, "?").sendStatus == OOB_QUEUED; }

    const PlainListener listener;
};

TEST_F(OobCacheTest, RequestsInARowShareAConnection)
{
    const uint32_t first = open(1);
    EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(first), OOB_OK);
    EXPECT_EQ(open(1), first);
    EXPECT_NE(open(2), first);
}

TEST_F(OobCacheTest, UsersAtOnceKeepTheirConnectionsAndAnyIdleOneIsTaken)
{
    const uint32_t first = open(1), second = open(1), third = open(1);
    EXPECT_NE(second, first);
    EXPECT_NE(third, second);
    for (const uint32_t handle : {first, second, third}) {  // while the others are in use
        EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handle), OOB_OK);
        EXPECT_EQ(open(1), handle);
    }
}

TEST_F(OobCacheTest, AThreadKeepsToItsConnection)
{
    const uint32_t mine = open(1);
    uint32_t other = 0;
    std::jthread([&] { other = open(1); }).join();
    for (const uint32_t handle : {mine, other})
        OOB_RizOBTcpSockCloseRemoteHost(handle);
    EXPECT_EQ(open(1), mine);  // though the other was used later
    EXPECT_EQ(open(1), other);
}

TEST_F(OobCacheTest, AnIdleConnectionMakesRoomInAFullTable)
{
    const uint32_t idle = open(1);
    for (int i = 1; i < OOB_MAX_CONNECTIONS; ++i)
        open(2 + i / 16);
    uint32_t handle;
    EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, 0, localHost()), OOB_TABLE_FULL);
    OOB_RizOBTcpSockCloseRemoteHost(idle);
    open(100);
    EXPECT_FALSE(isOpen(idle));
}

TEST_F(OobCacheTest, SixteenIdleConnectionsStayOpen)
{
    std::vector<uint32_t> handles{0};
    for (int host = 1; host <= 17; ++host)
        handles.push_back(open(host));
    for (int host = 1; host <= 17; ++host)
        EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handles[host]), OOB_OK);
    EXPECT_FALSE(isOpen(handles[1]));  // not used for the longest time
    for (const int host : {2, 3, 17})
        EXPECT_EQ(open(host), handles[host]);
}

TEST_F(OobCacheTest, HostsThatHangCostOthersNoConnection)
{
    for (int i = 0; i < 32; ++i)
        open(1 + i % 2);
    const uint32_t handle = open(3);
    for (int i = 0; i < 100; ++i) {
        OOB_RizOBTcpSockCloseRemoteHost(handle);
        ASSERT_EQ(open(3), handle);
    }
}

TEST_F(OobCacheTest, Control)
{
    const uint32_t used = open(1), idle = open(2);
    OOB_RizOBTcpSockCloseRemoteHost(idle);
    EXPECT_EQ(OOB_RizOBTcpSockOpenCacheControl(-1), 1);
    EXPECT_TRUE(isOpen(idle));
    EXPECT_EQ(OOB_RizOBTcpSockOpenCacheControl(3), 1);
    EXPECT_FALSE(isOpen(idle));
    EXPECT_TRUE(isOpen(used));
    EXPECT_EQ(OOB_RizOBTcpSockOpenCacheControl(0), 1);
    EXPECT_EQ(OOB_RizOBTcpSockOpenCacheControl(-1), 0);
    const uint32_t single = open(2);
    for (const uint32_t handle : {used, single}) {
        EXPECT_TRUE(isOpen(handle));
        EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handle), OOB_OK);
        EXPECT_FALSE(isOpen(handle));
    }
}

TEST_F(OobCacheTest, ReopeningDropsTheFailedConnectionOnly)
{
    for (const int control : {1, 0}) {
        OOB_RizOBTcpSockOpenCacheControl(control);
        const uint32_t ofAnother = open(1);
        open(2);
        const uint32_t failed = open(1);
        const uint32_t next = open(1, 1, failed);
        EXPECT_NE(next, failed);
        EXPECT_FALSE(isOpen(failed));
        EXPECT_TRUE(isOpen(ofAnother));
        EXPECT_TRUE(isOpen(next));
    }
}

TEST_F(OobCacheTest, ConnectionWithAnOverdueReplyIsClosed)
{
    const uint32_t handle = open(1);
    char reply[10];
    uint32_t length = sizeof reply;
    EXPECT_EQ(OOB_SendMgmtCommand(handle, nullptr, "?", 1, reply, &length, 1), OOB_TIMED_OUT);
    EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handle), OOB_OK);
    EXPECT_FALSE(isOpen(handle));
}

// ---- As many connections are in use as one host gets

class OobSharedConnections : public OobCacheTest {
protected:
    OobSharedConnections()
    {
        for (uint32_t& handle : used)
            handle = open(1);
    }

    std::array<uint32_t, 16> used;
};

TEST_F(OobSharedConnections, HaveSixteenUsersEachAtMost)
{
    EXPECT_EQ(std::set(used.begin(), used.end()).size(), used.size());
    std::multiset<uint32_t> users(used.begin(), used.end());
    for (size_t round = 2; round <= 16; ++round) {
        for (size_t i = 0; i < used.size(); ++i)
            users.insert(open(1));
        for (const uint32_t handle : used)
            ASSERT_EQ(users.count(handle), round);
    }
    EXPECT_EQ(users.count(open(1)), 0u);
    EXPECT_EQ(users.count(open(2)), 0u);
}

TEST_F(OobSharedConnections, AreGivenBackByTheLastUser)
{
    const uint32_t shared = open(1);
    OOB_RizOBTcpSockCloseRemoteHost(shared);
    OOB_RizOBTcpSockOpenCacheControl(OOB_CACHE_KEEP_OPEN | OOB_CACHE_FLUSH);
    OOB_RizOBTcpSockCloseRemoteHost(shared);
    EXPECT_EQ(open(1), shared) << "it was not idle before";
    OOB_RizOBTcpSockCloseRemoteHost(shared);
    OOB_RizOBTcpSockOpenCacheControl(OOB_CACHE_KEEP_OPEN | OOB_CACHE_FLUSH);
    EXPECT_FALSE(isOpen(shared));
}

TEST_F(OobSharedConnections, AreNoneWithAnOverdueOrLostReply)
{
    char reply[10];
    uint32_t length = sizeof reply;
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

TEST_F(OobSharedConnections, EndForAllOfTheirUsersWhoConnectAnew)
{
    const std::string first = makeFrame(0, "first"), replies = first + makeFrame(1, "second");
    std::vector<PlainSocket> agents;
    for (size_t i = 0; i < used.size(); ++i)
        agents.push_back(listener.accept());
    for (size_t cut = 0; cut <= replies.size(); ++cut) {
        SCOPED_TRACE(cut);
        const uint32_t shared = open(1);
        const size_t place = size_t(std::ranges::find(used, shared) - used.begin());
        ASSERT_LT(place, used.size());
        Exchange one(shared, "1"), other(shared, "2");
        const PlainSocket& agent = agents[place];
        const uint32_t tags[] = {PlainSocket::tagIn(agent.readFrame()), PlainSocket::tagIn(agent.readFrame())};
        agent.write((makeFrame(tags[0], "first") + makeFrame(tags[1], "second")).substr(0, cut));
        agents[place].close();

        std::jthread waiter([&] { EXPECT_EQ(other.wait(), cut == replies.size() ? OOB_OK : OOB_CONNECTION_LOST); });
        EXPECT_EQ(one.wait(), cut >= first.size() ? OOB_OK : OOB_CONNECTION_LOST);
        waiter.join();
        EXPECT_EQ(one.reply(), cut >= first.size() ? "first" : "");
        EXPECT_EQ(other.reply(), cut == replies.size() ? "second" : "");

        used[place] = open(1, 1, shared);
        agents[place] = listener.accept();
        const uint32_t ofTheOther = open(1, 1, shared);
        EXPECT_NE(ofTheOther, used[place]);
        EXPECT_FALSE(isOpen(shared));
        listener.accept();
        OOB_RizOBTcpSockCloseRemoteHost(ofTheOther);
        OOB_RizOBTcpSockOpenCacheControl(OOB_CACHE_KEEP_OPEN | OOB_CACHE_FLUSH);
    }
}

TEST_F(OobSharedConnections, AreNotThoseOfAForkedChild)
{
    EXPECT_TRUE(runInOtherProcess([&] {
        const uint32_t own = open(1);
        return std::ranges::count(used, own) == 0 && isOpen(own) && OOB_RizOBTcpSockUninit() == OOB_OK;
    }));
    EXPECT_TRUE(isOpen(used[3]));
}

// ---- Callers at once

// Answers each request with itself, and counts those that came before the last one of their connection was answered.
class EchoingAgent {
public:
    explicit EchoingAgent(const PlainListener& listener) : m_listener(listener) {}
    ~EchoingAgent()
    {
        m_ends = true;
        connectToLocalServer().close();
    }

    std::atomic<int> connections = 0, early = 0;
    std::atomic<bool> losesConnections = false;  // each after some requests, within a reply

private:
    void serve()
    {
        std::vector<std::jthread> threads;
        for (;;) {
            PlainSocket station = m_listener.accept();
            if (m_ends)
                return;
            ++connections;
            threads.emplace_back([this, station = std::move(station)] {
                int requests = 0;
                for (std::string frame; !(frame = station.readFrame()).empty();) {
                    pollfd next{station.fd(), POLLIN, 0};
                    early += poll(&next, 1, 1) == 1;
                    const bool isLast = losesConnections && ++requests == 15;
                    station.write(isLast ? frame.substr(0, frame.size() - 1) : frame);
                    if (isLast)
                        return;
                }
            });
        }
    }

    const PlainListener& m_listener;
    std::atomic<bool> m_ends = false;
    std::jthread m_thread{[this] { serve(); }};
};

TEST_F(OobCacheTest, OnlyMoreThanSixteenCallersOfAHostShareConnections)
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
        EXPECT_TRUE(agent.connections <= 16 || hosts > 1) << agent.connections;
        EXPECT_TRUE(agent.early == 0 || callers > 16 * hosts) << agent.early;
        OOB_RizOBTcpSockOpenCacheControl(OOB_CACHE_KEEP_OPEN | OOB_CACHE_FLUSH);
    }
}

TEST_F(OobCacheTest, LostConnectionsLeaveNoCallerWaitingAndNoPlaceTaken)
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
                            handle = open(1, 1, handle);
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
    for (int i = 0; i < OOB_MAX_CONNECTIONS; ++i)
        open(2 + i / 16);
}

TEST_F(OobCacheTest, CallersOfAHostThatRefusesAreAllTold)
{
    std::vector<std::jthread> threads;
    for (int caller = 0; caller < 40; ++caller)
        threads.emplace_back([] {
            uint32_t handle = 0;
            EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, 0, localHost(TEST_PORT + 1)), OOB_REFUSED);
        });
    threads.clear();
    const PlainListener back(TEST_PORT + 1);
    uint32_t handle = 0;
    EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, 0, localHost(TEST_PORT + 1)), OOB_OK);
}

TEST(OobIpInfo, Equality)
{
    const RM_IP_INFO ipv4{{10, 1, 2, 3}, 5000}, ipv6{{10, 1, 2, 3}, 5000, RM_IP_V6};
    const struct {
        RM_IP_INFO a, b;
        int equal;
    } cases[] = {
        {ipv4, {{10, 1, 2, 3, 9}, 5000, RM_IP_CIM, 7}, 1},
        {ipv4, {{10, 1, 2, 4}, 5000}, 0},
        {ipv4, {{10, 1, 2, 3}, 5001}, 0},
        {ipv4, ipv6, 0},
        {ipv6, ipv6, 1},
        {ipv6, {{10, 1, 2, 3, 9}, 5000, RM_IP_V6}, 0},
    };
    for (const auto& row : cases)
        EXPECT_EQ(OOB_RizIpInfoEqual(&row.a, &row.b), row.equal) << &row - cases;
}
