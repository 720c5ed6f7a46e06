// run: simhost
// run: threads
#include <dlfcn.h>
#include <pthread.h>

#include <algorithm>
#include <array>
#include <functional>
#include <mutex>
#include <set>
#include <thread>
#include <utility>

#include "platform/testing/Processes.h"
#include "rmapi/remote/transport/tests/OobTest.h"

// A wait for a connection is too short for another thread to meet it for sure. So the waiter himself does what the
// others would, when he is about to sleep and has let go of the lock.
static thread_local std::function<void()> duringNextWait;

int pthread_cond_clockwait(pthread_cond_t* condition, pthread_mutex_t* mutex, clockid_t clock, const timespec* end)
{
    static const auto real = reinterpret_cast<decltype(&pthread_cond_clockwait)>(dlsym(RTLD_NEXT, __func__));
    if (!duringNextWait)
        return real(condition, mutex, clock, end);
    pthread_mutex_unlock(mutex);
    std::exchange(duringNextWait, nullptr)();
    pthread_mutex_lock(mutex);
    return 0;
}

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

// ---- All places are in use: the last for host 2, the others for host 1

class OobFullCacheTest : public OobCacheTest {
protected:
    OobFullCacheTest()
    {
        for (uint32_t& handle : used)
            handle = open(&handle == &used.back() ? 2 : 1);
    }
    ~OobFullCacheTest() override { EXPECT_FALSE(std::exchange(duringNextWait, nullptr)) << "nobody has waited"; }

    static uint32_t openWhile(std::function<void()> meanwhile)
    {
        duringNextWait = std::move(meanwhile);
        return open(1);
    }

    static void release(uint32_t handle) { EXPECT_EQ(OOB_RizOBTcpSockCloseRemoteHost(handle), OOB_OK); }
    static void outlastPatience() { std::this_thread::sleep_for(std::chrono::milliseconds(2)); }
    bool isNew(uint32_t handle) const { return handle != 0 && !std::ranges::count(used, handle); }

    std::array<uint32_t, 16> used;
};

TEST_F(OobFullCacheTest, AWaiterConnectsWhenNothingComesFree)
{
    EXPECT_TRUE(isNew(openWhile([] {})));
}

TEST_F(OobFullCacheTest, AWaiterFindsAConnectionThatWasLeftIdle)
{
    EXPECT_EQ(openWhile([&] { release(used[3]); }), used[3]);
    EXPECT_TRUE(isNew(open(1)));
}

TEST_F(OobFullCacheTest, ABusyCallerDoesNotStarveAWaiter)
{
    const auto askAgain = [&] {
        outlastPatience();
        release(used[3]);
        EXPECT_TRUE(isNew(open(1)));
    };
    EXPECT_EQ(openWhile(askAgain), used[3]);
}

TEST_F(OobFullCacheTest, WaitersAreServedInTurnAndOnceEach)
{
    const auto releaseTwo = [&] {
        outlastPatience();
        release(used[3]);
        release(used[7]);
    };
    EXPECT_EQ(openWhile([&] { EXPECT_EQ(openWhile(releaseTwo), used[7]); }), used[3]);
}

TEST_F(OobFullCacheTest, OtherHostsNeitherWaitNorServeAWaiter)
{
    bool hasWaited = false;
    duringNextWait = [&] { hasWaited = true; };
    EXPECT_TRUE(isNew(open(3)));
    EXPECT_FALSE(hasWaited);

    EXPECT_TRUE(isNew(openWhile([&] {
        outlastPatience();
        release(used.back());
    })));
}

TEST_F(OobFullCacheTest, ALostConnectionIsNotHandedOver)
{
    listener.accept().close();
    Exchange last(used[0], "?");
    EXPECT_NE(last.wait(), OOB_OK);
    const uint32_t next = openWhile([&] {
        outlastPatience();
        release(used[0]);
    });
    EXPECT_TRUE(isNew(next));
    release(next);
    EXPECT_TRUE(isOpen(next));  // it has got the place
}

TEST_F(OobFullCacheTest, AWaiterOutlivesTheTransport)
{
    duringNextWait = OOB_RizOBTcpSockUninit;
    uint32_t handle = 0;
    EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, 0, 0, localHost()), OOB_NOT_RUNNING);
}

TEST_F(OobFullCacheTest, AForkedChildAsksAndEndsBesideItsParentsWaiter)
{
    const auto askAndEnd = [&] {
        const bool isRefused = !isOpen(used[3]);
        release(open(1, 1, used[3]));  // its own goes to a waiter who is not here
        const uint32_t next = open(1);
        return isRefused && isNew(next) && isOpen(next) && OOB_RizOBTcpSockUninit() == OOB_OK;
    };
    const auto forkAndRelease = [&] {
        outlastPatience();
        EXPECT_TRUE(inOtherProcess(askAndEnd));
        release(used[3]);
    };
    EXPECT_EQ(openWhile(forkAndRelease), used[3]);
    EXPECT_TRUE(isOpen(used[3]));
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
