// CMake runs this file on a simulated host: --net simhost-test=10.9.0.1,fd09::1
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "simulation/testing/AdditionalHost.h"

using sim::AdditionalHost;

// The TCP port to which other hosts connect. These tests run on the host 10.9.0.1.
static constexpr uint16_t PORT = 7000;

static constexpr char NO_CONNECTION[] = "no connection";

// Returns a socket that accepts connections to PORT at all IPv4 and IPv6 addresses of this host.
static int listenForHosts()
{
    const int server = socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in6 address{};
    address.sin6_family = AF_INET6;
    address.sin6_port = htons(PORT);
    EXPECT_EQ(bind(server, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    EXPECT_EQ(listen(server, 5), 0);
    return server;
}

// Waits for a connection, and returns the text that the client sends. Returns NO_CONNECTION after the time limit.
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
    // Another host connects with IPv4, and then with IPv6. Each time it sends its host name.
    const int server = listenForHosts();
    AdditionalHost other({"--net", "simhost-test=10.9.0.2,fd09::2", "--scenario", "none", "--", "bash", "-c",
                          "hostname >/dev/tcp/10.9.0.1/7000; hostname >/dev/tcp/fd09::1/7000; exit 7"});
    EXPECT_EQ(receiveText(server), "simhost-test-2\n");
    EXPECT_EQ(receiveText(server), "simhost-test-2\n");
    EXPECT_EQ(other.wait(), 7) << "the status of the command";

    // A new host can use the address of a host that has just ended.
    AdditionalHost next({"--net", "simhost-test=10.9.0.2", "--scenario", "none", "--", "bash", "-c",
                         "echo next >/dev/tcp/10.9.0.1/7000"});
    EXPECT_EQ(receiveText(server), "next\n");

    // A host without --net cannot connect to this host.
    constexpr int CANNOT_CONNECT = 1;  // exit status of bash
    AdditionalHost unconnected({"--scenario", "none", "--", "bash", "-c", "(: >/dev/tcp/10.9.0.1/7000) 2>/dev/null"});
    EXPECT_EQ(unconnected.wait(), CANNOT_CONNECT);
    close(server);
}

TEST(SimulatedNetwork, HostsCanBeStoppedWhileTheyWaitForTheirAddress)
{
    // The twin has the same address as the host of this test. So it cannot start, and waits for the address.
    constexpr int ENDED_BY_SIGNAL = 128;
    AdditionalHost twin({"--net", "simhost-test=10.9.0.1", "--scenario", "none", "--", "true"});
    EXPECT_EQ(twin.stop(), ENDED_BY_SIGNAL + SIGTERM);
}

TEST(SimulatedNetwork, CablesCanBeUnplugged)
{
    // The other host sends its name repeatedly, until it is unplugged.
    const int server = listenForHosts();
    const AdditionalHost other({"--net", "simhost-test=10.9.0.3", "--scenario", "none", "--", "bash", "-c",
                                "while sleep 0.01; do hostname >/dev/tcp/10.9.0.1/7000; done 2>/dev/null"});
    EXPECT_EQ(receiveText(server), "simhost-test-3\n");
    other.unplug();
    constexpr int SHORT_TIME_MS = 500;
    std::string text;
    do {
        text = receiveText(server, SHORT_TIME_MS);  // some names can have arrived before
    } while (text != NO_CONNECTION);

    other.plugIn();
    EXPECT_EQ(receiveText(server), "simhost-test-3\n");
    close(server);
}
