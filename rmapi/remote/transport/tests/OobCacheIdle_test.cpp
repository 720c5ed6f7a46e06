// CTest runs this file on a simulated host: --clock-speed 50
#include <cstdlib>

#include "rmapi/remote/transport/tests/OobTest.h"

TEST(OobCacheIdle, KeepsOneConnectionToEachHostForMoreThanAMinute)
{
    // Older agents never close an unused connection, so the cache must close it.
    const PlainListener listener;
    ASSERT_EQ(OOB_RizOBTcpSockInit(), OOB_OK);
    // Opens a connection to the host with the address 127.0.0.host.
    const auto connectToHost = [](int host) {
        uint32_t handle = 0;
        EXPECT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, ANY_LOCAL_PORT, DO_NOT_REOPEN,
                                                 {{127, 0, 0, uint8_t(host)}, TEST_PORT}),
                  OOB_OK);
        return handle;
    };

    // Three connections to host 1 and one connection to host 2 are unused for more than a minute. The clock of the
    // simulated host runs 50 times as fast as usual.
    const uint32_t first = connectToHost(1), second = connectToHost(1), third = connectToHost(1),
                   toHost2 = connectToHost(2);
    for (const uint32_t handle : {first, second, third, toHost2})
        OOB_RizOBTcpSockCloseRemoteHost(handle);
    std::this_thread::sleep_for(std::chrono::seconds(61));

    // Release a connection to a third host. The cache then looks for connections that have been idle for too long.
    OOB_RizOBTcpSockCloseRemoteHost(connectToHost(3));

    // Two connections to host 1 are closed, so they do not accept requests any more. One connection to each host is
    // kept.
    EXPECT_NE(Exchange(first, "?").sendStatus, OOB_QUEUED);
    EXPECT_NE(Exchange(second, "?").sendStatus, OOB_QUEUED);
    EXPECT_EQ(connectToHost(1), third);
    EXPECT_EQ(connectToHost(2), toHost2);
    OOB_RizOBTcpSockUninit();
}

TEST(OobCacheIdle, SendsProbesAndKeepsTheConnectionDuringAnOutage)
{
    // Firewalls forget a connection on which nothing is sent. Therefore the client must regularly send a probe, which
    // is a packet without data.
    const PlainListener listener;
    const Descriptor packetSocket(socket(AF_INET, SOCK_RAW | SOCK_CLOEXEC, IPPROTO_TCP));
    ASSERT_EQ(OOB_RizOBTcpSockInit(), OOB_OK);
    uint32_t handle = 0;
    ASSERT_EQ(OOB_RizOBTcpSockOpenRemoteHost(&handle, ANY_LOCAL_PORT, DO_NOT_REOPEN, localHost()), OOB_OK);
    const PlainSocket agent = listener.accept();
    const auto countNewPackets = [&] {
        int count = 0;
        for (char packet[100]; recv(packetSocket.get(), packet, sizeof packet, MSG_DONTWAIT) > 0;)
            ++count;
        return count;
    };
    countNewPackets();  // discards the packets of the connection setup

    // During four minutes without a request, the client must send a probe, and receive a packet in reply. The clock of
    // the simulated host runs 50 times as fast as usual.
    constexpr int PROBE_AND_REPLY = 2;
    std::this_thread::sleep_for(std::chrono::minutes(4));
    EXPECT_GE(countNewPackets(), PROBE_AND_REPLY);

    // The network fails for five minutes. Afterwards, the connection must still work.
    ASSERT_EQ(system("ip link set lo down"), 0);
    std::this_thread::sleep_for(std::chrono::minutes(5));
    ASSERT_EQ(system("ip link set lo up"), 0);
    constexpr uint32_t REPLY_CAPACITY = 1000, FIVE_MINUTES = 300;
    Exchange exchange(handle, "?", REPLY_CAPACITY, FIVE_MINUTES);
    ASSERT_EQ(exchange.sendStatus, OOB_QUEUED);
    agent.write(makeFrame(PlainSocket::tagIn(agent.readFrame()), "!"));
    EXPECT_EQ(exchange.wait(), OOB_OK);
    OOB_RizOBTcpSockUninit();
}
