// run: simhost --scenario small_host.scn --net list-requests=10.65.0.1 --speed 10
#include <random>

#include "clients/cachedlist/tests/ListTest.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/Processes.h"

namespace {

// A client that asks for one thing after the other without waiting for their ends.
class Asker {
public:
    explicit Asker(unsigned seed) : m_random(seed)
    {
        EXPECT_EQ(RM_InitLib(), 0u);
        HBAList_EnumHbasV5(Listener::callback, &m_heard);
        EXPECT_TRUE(m_heard.waitFor(HBALIST_ADDED, 2));
        for (const auto& [name, port] : m_heard.ports())
            m_ports.push_back(name);
    }
    ~Asker()
    {
        HBAList_TerminateEnum();
        RM_ExitLib();
    }

    void ask()
    {
        char host[] = "10.65.0.2";
        char* hosts[] = {host};
        switch (m_random() % 6) {
            case 0:
            case 1:
                expect(HBALIST_ON_DEMAND_CYCLE_DONE);
                return HBAList_DoDiscoveryNow();
            case 2:
                return update({{1}});  // there is none
            case 3:
                return update(m_ports[0]);
            case 4:
                std::ranges::for_each(m_ports, [this](const HBA_NAME& port) { update(port); });
                break;
            case 5:
                HBAList_RemoveOOBHostsA(hosts, 1);
                HBAList_AddOOBHostA(host, 1);
        }
    }

    // An end that came after the last request of its kind came after all of them.
    bool hasHeardTheEnds()
    {
        return std::ranges::all_of(m_expected,
                                   [this](const auto& end) { return m_heard.waitFor(end.first, end.second, 60min); });
    }

private:
    void expect(uint32_t end) { m_expected[end] = m_heard.count(end) + 1; }
    void update(const HBA_NAME& port)
    {
        expect(HBALIST_DIRECTED_DONE);
        EXPECT_EQ(HBAList_DirectedDiscoveryUpdate(port, 0), 1);
    }

    std::minstd_rand m_random;
    Listener m_heard;
    std::vector<HBA_NAME> m_ports;
    std::map<uint32_t, size_t> m_expected;
};

}  // namespace

TEST(ListRequests, OfTwoProcessesHaveTheirEnds)
{
    const sim::TestAgent agent("list-requests=10.65.0.2", "", "small_host2.scn");
    std::ofstream(DISC_SETTINGS_FILE) << "DISC_INTERVAL:5\nOOB_DISC_INTERVAL:5\n";
    const auto play = [](unsigned seed) {
        Asker asker(seed);
        for (int round = 0; round < 10; ++round) {
            for (int request = 0; request < 5; ++request)
                asker.ask();
            ASSERT_TRUE(asker.hasHeardTheEnds()) << "seed " << seed << ", round " << round;
        }
    };
    ChildProcess first([&] { play(1); }), second([&] { play(2); });
    EXPECT_TRUE(first.waitForSuccess());
    EXPECT_TRUE(second.waitForSuccess());
    sim::DaemonOnRequest::stop();
}

// The new daemon looks only on request, so it pushes nothing more.
TEST(ListRequests, OfOthersReachAClientThatRegistersAfterTheirEnds)
{
    const sim::DaemonOnRequest daemon;
    ChildProcess client([] {
        EXPECT_EQ(RM_InitLib(), 0u);
        Listener heard;
        HBAList_EnumHbasV5(Listener::callback, &heard);
        EXPECT_TRUE(heard.waitFor(HBALIST_ADDED, 2));
        raise(SIGSTOP);
        EXPECT_TRUE(heard.waitFor(HBALIST_TARGETS_CHANGED, 1));
    });
    ASSERT_EQ(waitpid(client.pid(), nullptr, WUNTRACED), client.pid());
    sim::DaemonOnRequest::stop();
    adapterctl("add-target 0 50:00:00:00:00:00:00:09 1");
    ChildProcess other([] {
        EXPECT_EQ(RM_InitLib(), 0u);
        Listener heard;
        HBAList_EnumHbasV5(Listener::callback, &heard);
        HBAList_DoDiscoveryNow();
        EXPECT_TRUE(heard.waitFor(HBALIST_ON_DEMAND_CYCLE_DONE, 1));
    });
    EXPECT_TRUE(other.waitForSuccess());
    kill(client.pid(), SIGCONT);
    EXPECT_TRUE(client.waitForSuccess());
}
