// run: simhost --scenario small_host.scn --net list-requests=10.65.0.1 --speed 10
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
        char host[] = "10.65.0.2";
        char* hosts[] = {host};
        switch (m_random() % 6) {
            case 0:
            case 1:
                expectEnd(HBALIST_ON_DEMAND_CYCLE_DONE);
                return HBAList_DoDiscoveryNow();
            case 2:
                return update({{1}});  // an unknown port
            case 3:
                return update(m_ports[0]);
            case 4:
                std::ranges::for_each(m_ports, [this](const HBA_NAME& port) { update(port); });
                break;
            case 5:
                HBAList_RemoveOOBHostsA(hosts, 1);
                HBAList_AddOOBHostA(host, START_CYCLE);
        }
    }

    // Waits until the callback has received the ends of all requests. For each type of request, one event after the
    // last request is enough. Returns false after a time limit.
    bool waitForAllEnds()
    {
        return std::ranges::all_of(m_expectedEndCounts, [this](const auto& expected) {
            return m_listener.waitFor(expected.first, expected.second, 60min);
        });
    }

private:
    void expectEnd(uint32_t eventType) { m_expectedEndCounts[eventType] = m_listener.count(eventType) + 1; }
    void update(const HBA_NAME& port)
    {
        expectEnd(HBALIST_DIRECTED_DONE);
        EXPECT_EQ(HBAList_DirectedDiscoveryUpdate(port, ALL_ITEMS), REQUEST_SENT);
    }

    std::minstd_rand m_random;
    Listener m_listener;
    std::vector<HBA_NAME> m_ports;
    std::map<uint32_t, size_t> m_expectedEndCounts;
};

}  // namespace

TEST(ListRequests, OfTwoProcessesAreAllReportedAsFinished)
{
    const sim::TestAgent agent("list-requests=10.65.0.2", "", "small_host2.scn");
    std::ofstream(DISC_SETTINGS_FILE) << "DISC_INTERVAL:5\nOOB_DISC_INTERVAL:5\n";
    const auto sendRequests = [](unsigned seed) {
        RequestingClient requester(seed);
        for (int round = 0; round < 10; ++round) {
            for (int request = 0; request < 5; ++request)
                requester.sendRandomRequest();
            ASSERT_TRUE(requester.waitForAllEnds()) << "seed " << seed << ", round " << round;
        }
    };
    ChildProcess first([&] { sendRequests(1); }), second([&] { sendRequests(2); });
    EXPECT_TRUE(first.waitForSuccess());
    EXPECT_TRUE(second.waitForSuccess());
    sim::DaemonOnRequest::stop();
}

// A client is stopped while the daemon is replaced, and while another process runs a cycle. The client must notice the
// change when it registers with the new daemon, because this daemon runs no further cycle.
TEST(ListRequests, OfAnotherProcessAreReportedToAClientThatRegistersLater)
{
    const sim::DaemonOnRequest daemon;
    ChildProcess client([] {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        Listener listener;
        HBAList_EnumHbasV5(Listener::callback, &listener);
        EXPECT_TRUE(listener.waitFor(HBALIST_ADDED, 2));
        raise(SIGSTOP);
        EXPECT_TRUE(listener.waitFor(HBALIST_TARGETS_CHANGED, 1));
    });
    ASSERT_EQ(waitpid(client.pid(), nullptr, WUNTRACED), client.pid());
    sim::DaemonOnRequest::stop();
    adapterctl("add-target 0 50:00:00:00:00:00:00:09 1");
    ChildProcess other([] {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        Listener listener;
        HBAList_EnumHbasV5(Listener::callback, &listener);
        HBAList_DoDiscoveryNow();
        EXPECT_TRUE(listener.waitFor(HBALIST_ON_DEMAND_CYCLE_DONE, 1));
    });
    EXPECT_TRUE(other.waitForSuccess());
    kill(client.pid(), SIGCONT);
    EXPECT_TRUE(client.waitForSuccess());
}
