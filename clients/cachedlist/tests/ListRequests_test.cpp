// CTest runs this file on a simulated host: --scenario small_host.scn --net list-requests=10.65.0.1 --clock-speed 10
//
// Several processes send requests to one daemon. docs/testing.md explains the options above.
#include <random>

#include "clients/cachedlist/tests/ListTest.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/Processes.h"

namespace {

// A client that sends random requests, without waiting until the earlier ones have finished.
class RequestingClient {
public:
    explicit RequestingClient(unsigned seed) : m_random(seed)
    {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        HBAList_EnumHbasV5(Listener::callback, &m_listener);
        EXPECT_TRUE(m_listener.waitFor(HBALIST_ADDED, 2));
        for (const auto& [name, port] : m_listener.ports())
            m_ports.push_back(name);
    }
    ~RequestingClient()
    {
        HBAList_TerminateEnum();
        RM_ExitLib();
    }

    void sendRandomRequest()
    {
        constexpr HBA_NAME UNKNOWN_PORT = {{1}};
        char host[] = "10.65.0.2";
        char* hosts[] = {host};
        switch (m_random() % 6) {
            case 0:
            case 1:
                expectEnd(HBALIST_ON_DEMAND_CYCLE_DONE);
                return HBAList_DoDiscoveryNow();
            case 2:
                return requestPort(UNKNOWN_PORT);
            case 3:
                return requestPort(m_ports[0]);
            case 4:
                std::ranges::for_each(m_ports, [this](const HBA_NAME& port) { requestPort(port); });
                break;
            case 5:
                // The callback does not receive the end of this cycle, so expectEnd() is not necessary. It receives
                // only the ends of cycles that HBAList_DoDiscoveryNow() has requested.
                HBAList_RemoveOOBHostsA(hosts, 1);
                HBAList_AddOOBHostA(host, START_CYCLE);
        }
    }

    // Waits until no request is running any more. Returns false after a time limit. The callback may receive a single
    // event for several requests of one type, so only the event after the last of them counts.
    bool waitForAllEnds()
    {
        return std::ranges::all_of(m_expectedEndCounts, [this](const auto& expected) {
            return m_listener.waitFor(expected.first, expected.second, 60min);
        });
    }

private:
    // Call this before each request whose end the callback receives. `eventType` is the type of the event that reports
    // this end.
    void expectEnd(uint32_t eventType) { m_expectedEndCounts[eventType] = m_listener.count(eventType) + 1; }
    void requestPort(const HBA_NAME& port)
    {
        expectEnd(HBALIST_DIRECTED_DONE);
        EXPECT_EQ(HBAList_DirectedDiscoveryUpdate(port, ALL_ITEMS), REQUEST_SENT);
    }

    std::minstd_rand m_random;
    Listener m_listener;
    std::vector<HBA_NAME> m_ports;
    std::map<uint32_t, size_t> m_expectedEndCounts;  // by event type; waitForAllEnds() waits for these counts
};

}  // namespace

TEST(ListRequests, OfTwoProcessesAreAllReportedAsFinished)
{
    // Two processes send random requests at the same time, while the daemon also runs scheduled cycles. Each process
    // must receive the ends of all its requests.
    const sim::TestAgent agent("list-requests=10.65.0.2", "", "small_host2.scn");
    std::ofstream(DISC_SETTINGS_FILE) << "DISC_INTERVAL:5\nOOB_DISC_INTERVAL:5\n";
    const auto sendRequests = [](unsigned seed) {
        RequestingClient requester(seed);
        for (int round = 0; round < 10; ++round) {
            for (int request = 0; request < 5; ++request)
                requester.sendRandomRequest();
            ASSERT_TRUE(requester.waitForAllEnds())
                << "the end of a request was not reported; seed " << seed << ", round " << round;
        }
    };
    ChildProcess first([&] { sendRequests(1); }), second([&] { sendRequests(2); });
    EXPECT_TRUE(first.waitForSuccess()) << "see the failures of the first process";
    EXPECT_TRUE(second.waitForSuccess()) << "see the failures of the second process";
    sim::DaemonOnRequest::stop();
}

// Starts the management library, and a cached list of ports, whose events the listener receives.
static void startList(Listener& listener)
{
    EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
    HBAList_EnumHbasV5(Listener::callback, &listener);
}

TEST(ListRequests, SleepingClientReceivesTheMissedChange)
{
    // A client sleeps while a new daemon replaces the old daemon, and runs a single discovery cycle for another
    // process. After the client has woken up, it must receive the change that this cycle has found.

    // The client receives both ports of this host, and then sleeps.
    const sim::DaemonOnRequest daemon;
    ChildProcess client([] {
        Listener listener;
        startList(listener);
        EXPECT_TRUE(listener.waitFor(HBALIST_ADDED, 2)) << "the client has not received the two ports";
        raise(SIGSTOP);
        EXPECT_TRUE(listener.waitFor(HBALIST_TARGETS_CHANGED, 1)) << "the client has missed the new target";
    });
    ASSERT_EQ(waitpid(client.pid(), nullptr, WUNTRACED), client.pid());  // waits until the client sleeps

    // The daemon ends, and a port gets a new target. Another process starts a new daemon, whose cycle finds the target.
    sim::DaemonOnRequest::stop();
    runAdapterctl("add-target 0 50:00:00:00:00:00:00:09 1");
    ChildProcess otherProcess([] {
        Listener listener;
        startList(listener);
        HBAList_DoDiscoveryNow();
        EXPECT_TRUE(listener.waitFor(HBALIST_ON_DEMAND_CYCLE_DONE, 1)) << "the requested cycle has not ended";
    });
    EXPECT_TRUE(otherProcess.waitForSuccess()) << "see the failures of the other process";

    // The client wakes up. Its library notices the new daemon, and registers with it.
    kill(client.pid(), SIGCONT);
    EXPECT_TRUE(client.waitForSuccess()) << "see the failures of the client";
}
