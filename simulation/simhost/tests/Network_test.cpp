// CTest runs this file on a simulated host: --net simhost-test=10.9.0.1,fd09::1
#include <gmock/gmock.h>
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
    // Another host sends its host name to the IPv4 address of this host, and then to its IPv6 address. In bash, writing
    // to /dev/tcp/ADDRESS/PORT opens a connection.
    constexpr int STATUS_OF_COMMAND = 7;
    const int server = listenForHosts();
    AdditionalHost other({"--net", "simhost-test=10.9.0.2,fd09::2", "--scenario", "none", "--", "bash", "-c",
                          "hostname >/dev/tcp/10.9.0.1/7000; hostname >/dev/tcp/fd09::1/7000; exit 7"});
    EXPECT_EQ(receiveText(server), "simhost-test-2\n");
    EXPECT_EQ(receiveText(server), "simhost-test-2\n");
    EXPECT_EQ(other.wait(), STATUS_OF_COMMAND);

    // The other host has just ended. So a new host can use its address, 10.9.0.2.
    AdditionalHost next({"--net", "simhost-test=10.9.0.2", "--scenario", "none", "--", "bash", "-c",
                         "echo next >/dev/tcp/10.9.0.1/7000"});
    EXPECT_EQ(receiveText(server), "next\n");

    // A host without the option --net is not connected to any network. So it cannot reach this host.
    constexpr int CANNOT_CONNECT = 1;  // exit status of bash
    AdditionalHost unconnected({"--scenario", "none", "--", "bash", "-c", "(: >/dev/tcp/10.9.0.1/7000) 2>/dev/null"});
    EXPECT_EQ(unconnected.wait(), CANNOT_CONNECT);
    close(server);
}

TEST(SimulatedNetwork, WarnsIfTwoHostsHaveSamePorts)
{
    // Starts another host with this scenario, and returns its error output.
    const auto startHost = [](const char* scenario) {
        testing::internal::CaptureStderr();
        AdditionalHost other({"--net", "simhost-test=10.9.0.2", "--scenario", scenario, "--", "true"});
        EXPECT_EQ(other.wait(), 0);
        return testing::internal::GetCapturedStderr();
    };
    EXPECT_THAT(startHost("default.scn"), testing::HasSubstr("same WWPNs")) << "this host has the same scenario";
    EXPECT_EQ(startHost("second_host.scn"), "");
}

TEST(SimulatedNetwork, HostsCanBeStoppedWhileTheyWaitForTheirAddress)
{
    // The new host shall have the same address as the host of this test. So it waits until this host ends. The test
    // stops the new host while it waits.
    constexpr int ENDED_BY_SIGNAL = 128;
    AdditionalHost newHost({"--net", "simhost-test=10.9.0.1", "--scenario", "none", "--", "true"});
    sleep(1);  // simhost handles signals only after its start; it waits for the address for 5 seconds
    EXPECT_EQ(newHost.stop(), ENDED_BY_SIGNAL + SIGTERM);
}

TEST(SimulatedNetwork, CablesCanBeUnplugged)
{
    // The other host sends its name again and again: bash connects to this host by writing to /dev/tcp/ADDRESS/PORT.
    const int server = listenForHosts();
    const AdditionalHost other({"--net", "simhost-test=10.9.0.3", "--scenario", "none", "--", "bash", "-c",
                                "while sleep 0.01; do hostname >/dev/tcp/10.9.0.1/7000; done 2>/dev/null"});
    EXPECT_EQ(receiveText(server), "simhost-test-3\n");

    // After its cable has been unplugged, no new name arrives. The test first receives the names that have arrived
    // before.
    other.unplug();
    constexpr int SHORT_TIME_MS = 500;
    std::string text;
    do {
        text = receiveText(server, SHORT_TIME_MS);
    } while (text != NO_CONNECTION);

    // When the cable is plugged in again, the next name arrives.
    other.plugIn();
    EXPECT_EQ(receiveText(server), "simhost-test-3\n");
    close(server);
}
