// run: simhost --net simhost-test=10.9.0.1,fd09::1
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "simulation/testing/AdditionalHost.h"

using sim::AdditionalHost;

// Listens on all addresses of both kinds.
static int listenAt(uint16_t port)
{
    const int server = socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in6 address{};
    address.sin6_family = AF_INET6;
    address.sin6_port = htons(port);
    EXPECT_EQ(bind(server, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    EXPECT_EQ(listen(server, 5), 0);
    return server;
}

static std::string received(int server, int milliseconds = 300000)
{
    pollfd ready{server, POLLIN, 0};
    if (poll(&ready, 1, milliseconds) != 1)
        return "nobody came";
    const int connection = accept(server, nullptr, nullptr);
    const timeval limit{milliseconds / 1000, milliseconds % 1000 * 1000};  // the cable may be gone by now
    setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    std::string text;
    char part[100];
    for (ssize_t size; (size = read(connection, part, sizeof part)) > 0;)
        text.append(part, size);
    close(connection);
    return text;
}

TEST(SimulatedNetwork, HostsReachEachOther)
{
    const int server = listenAt(7000);
    AdditionalHost other({"--net", "simhost-test=10.9.0.2,fd09::2", "--scenario", "none", "--", "bash", "-c",
                          "hostname >/dev/tcp/10.9.0.1/7000; hostname >/dev/tcp/fd09::1/7000; exit 7"});
    EXPECT_EQ(received(server), "simhost-test-2\n");
    EXPECT_EQ(received(server), "simhost-test-2\n");
    EXPECT_EQ(other.wait(), 7);

    // In the place of one that has just ended; and one that is in no network.
    AdditionalHost next({"--net", "simhost-test=10.9.0.2", "--scenario", "none", "--", "bash", "-c",
                         "echo next >/dev/tcp/10.9.0.1/7000"});
    EXPECT_EQ(received(server), "next\n");
    AdditionalHost lonely({"--scenario", "none", "--", "bash", "-c", "(: >/dev/tcp/10.9.0.1/7000) 2>/dev/null"});
    EXPECT_EQ(lonely.wait(), 1);
    close(server);
}

TEST(SimulatedNetwork, AHostThatWaitsForItsAddressCanBeEnded)
{
    AdditionalHost twin({"--net", "simhost-test=10.9.0.1", "--scenario", "none", "--", "true"});
    EXPECT_EQ(twin.stop(), 128 + SIGTERM);
}

TEST(SimulatedNetwork, HostsHaveCables)
{
    const int server = listenAt(7000);
    const AdditionalHost other({"--net", "simhost-test=10.9.0.3", "--scenario", "none", "--", "bash", "-c",
                                "while sleep 0.01; do hostname >/dev/tcp/10.9.0.1/7000; done 2>/dev/null"});
    EXPECT_EQ(received(server), "simhost-test-3\n");
    other.unplug();
    while (received(server, 500) != "nobody came")
        ;
    other.plugIn();
    EXPECT_EQ(received(server), "simhost-test-3\n");
    close(server);
}
