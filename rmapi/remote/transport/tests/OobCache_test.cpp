// run: simhost
// run: threads
#include <mutex>
#include <set>
#include <thread>

#include "rmapi/remote/transport/tests/OobTest.h"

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

    static bool isOpen(uint32_t handle) { return Exchange(handle, "?").queued == OOB_QUEUED; }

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

TEST_F(OobCacheTest, MoreUsersThanPlacesNeverShareAConnection)
{
    std::mutex mutex;
    std::set<uint32_t> inUse;
    const auto isNowInUse = [&](uint32_t handle, bool used) {
        std::lock_guard lock(mutex);
        return used ? inUse.insert(handle).second : inUse.erase(handle) == 1;
    };
    std::vector<std::jthread> users;
    for (int user = 0; user < 20; ++user)
        users.emplace_back([&] {
            for (int request = 0; request < 3; ++request) {  // all fit the backlog of the listener
                const uint32_t handle = open(1);
                EXPECT_TRUE(isNowInUse(handle, true));
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                EXPECT_TRUE(isNowInUse(handle, false));
                EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handle), OOB_OK);
            }
        });
}

TEST_F(OobCacheTest, AnIdleConnectionMakesRoomInAFullTable)
{
    const uint32_t idle = open(1);
    for (int i = 1; i < OOB_MAX_CONNECTIONS; ++i)
        open(2);
    uint32_t handle;
    EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, 0, localHost()), OOB_TABLE_FULL);
    OOB_RizOBTcpSockCloseRemoteHost(idle);
    open(3);
    EXPECT_FALSE(isOpen(idle));
}

TEST_F(OobCacheTest, SixteenConnectionsStayOpen)
{
    std::vector<uint32_t> handles{0};
    for (int host = 1; host <= 16; ++host)
        handles.push_back(open(host));
    const uint32_t outside = open(17);  // all others are in use
    EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(outside), OOB_OK);
    EXPECT_FALSE(isOpen(outside));

    for (int host = 1; host <= 16; ++host)
        EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handles[host]), OOB_OK);
    EXPECT_EQ(open(1), handles[1]);
    OOB_RizOBTcpSockCloseRemoteHost(handles[1]);
    open(17);
    EXPECT_FALSE(isOpen(handles[2]));  // not used for the longest time
    for (const int host : {1, 3, 16})
        EXPECT_TRUE(isOpen(handles[host])) << host;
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
    EXPECT_EQ(OOB_SendMgmtCommand(handle, nullptr, "?", 1, reply, &length, 1), OOB_DEADLINE);
    EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handle), OOB_OK);
    EXPECT_FALSE(isOpen(handle));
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
