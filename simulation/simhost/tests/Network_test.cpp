// run: simhost --net simhost-test=10.9.0.1,fd09::1
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "simulation/testing/AdditionalHost.h"

using sim::AdditionalHost;

static constexpr char NO_CONNECTION[] = "no connection";

// Returns a socket that accepts connections to all IPv4 and IPv6 addresses of this host.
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

// Waits for a connection, and returns the text that the client sends.
static std::string receiveText(int server, int milliseconds = 300000)
{
    pollfd ready{server, POLLIN, 0};
    if (poll(&ready, 1, milliseconds) != 1)
        return NO_CONNECTION;
    const int connection = accept(server, nullptr, nullptr);
    // Without a time limit, read() would wait endlessly if the cable is unplugged now.
    const timeval limit{milliseconds / 1000, milliseconds % 1000 * 1000};
    setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    std::string text;
    char buffer[100];
    for (ssize_t size; (size = read(connection, buffer, sizeof buffer)) > 0;)
        text.append(buffer, size);
    close(connection);
    return text;
}

TEST(SimulatedNetwork, HostsReachEachOther)
{
    // Another host connects with IPv4, and then with IPv6.
    const int server = listenAt(7000);
    AdditionalHost other({"--net", "simhost-test=10.9.0.2,fd09::2", "--scenario", "none", "--", "bash", "-c",
                          "hostname >/dev/tcp/10.9.0.1/7000; hostname >/dev/tcp/fd09::1/7000; exit 7"});
    EXPECT_EQ(receiveText(server), "simhost-test-2\n");
    EXPECT_EQ(receiveText(server), "simhost-test-2\n");
    EXPECT_EQ(other.wait(), 7);

    // A new host can use the address of a host that has just ended.
    AdditionalHost next({"--net", "simhost-test=10.9.0.2", "--scenario", "none", "--", "bash", "-c",
                         "echo next >/dev/tcp/10.9.0.1/7000"});
    EXPECT_EQ(receiveText(server), "next\n");

    // A host without --net is not connected.
    AdditionalHost unconnected({"--scenario", "none", "--", "bash", "-c", "(: >/dev/tcp/10.9.0.1/7000) 2>/dev/null"});
    EXPECT_EQ(unconnected.wait(), 1);
    close(server);
}

TEST(SimulatedNetwork, HostsCanBeStoppedWhileTheyWaitForTheirAddress)
{
    AdditionalHost twin({"--net", "simhost-test=10.9.0.1", "--scenario", "none", "--", "true"});
    EXPECT_EQ(twin.stop(), 128 + SIGTERM);
}

TEST(SimulatedNetwork, CablesCanBeUnplugged)
{
    const int server = listenAt(7000);
    const AdditionalHost other({"--net", "simhost-test=10.9.0.3", "--scenario", "none", "--", "bash", "-c",
                                "while sleep 0.01; do hostname >/dev/tcp/10.9.0.1/7000; done 2>/dev/null"});
    EXPECT_EQ(receiveText(server), "simhost-test-3\n");
    other.unplug();
    while (receiveText(server, 500) != NO_CONNECTION)
        ;
    other.plugIn();
    EXPECT_EQ(receiveText(server), "simhost-test-3\n");
    close(server);
}
