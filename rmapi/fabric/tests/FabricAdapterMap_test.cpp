// run: simhost
// run: threads
#include <algorithm>
#include <thread>
#include <vector>

#include "rmapi/fabric/Fabric.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/LocalAdapters.h"

class AdapterMapTest : public StartedAdapterTest {
protected:
    // The two local ports can be connected to the remote port. The name of the remote port is different in each test,
    // because the map remembers all ports.
    sim::Port& m_first = port(0xE200);
    sim::Port& m_second = port(0xE300);
    sim::Target m_remote{};

    AdapterMapTest()
    {
        static uint8_t number = 0;
        const uint8_t name[8] = {0x50, 0x0A, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA, ++number};
        std::copy(name, name + 8, m_remote.wwpn);
        m_remote.fcId = 0x500000u + number;
    }
    void connectTo(sim::Port& port) { ASSERT_TRUE(sim::addTarget(port, m_remote, {})); }
};

TEST_F(AdapterMapTest, SearchesUntilLocalPortIsFoundAndRemembersIt)
{
    EXPECT_EQ(MapRemoteToLocalHba(m_remote.wwpn), -1);
    connectTo(m_first);
    EXPECT_EQ(MapRemoteToLocalHba(m_remote.wwpn), m_first->board);

    sim::resetCallCounts();
    EXPECT_EQ(MapRemoteToLocalHba(m_remote.wwpn), m_first->board);
    EXPECT_EQ(sim::callCount(-1, "HBA_GetPortAttributesByWWN"), 0u);  // the result was remembered
}

TEST_F(AdapterMapTest, ChoosesAnotherLocalPortIfThereIsOne)
{
    connectTo(m_first);
    EXPECT_EQ(RemapRemoteToLocalHba(m_remote.wwpn), m_first->board);
    EXPECT_EQ(RemapRemoteToLocalHba(m_remote.wwpn), m_first->board);
    connectTo(m_second);
    EXPECT_EQ(RemapRemoteToLocalHba(m_remote.wwpn), m_second->board);
    EXPECT_EQ(RemapRemoteToLocalHba(m_remote.wwpn), m_first->board);
}

TEST_F(AdapterMapTest, ReadsStaleDataAgain)
{
    connectTo(m_first);
    sim::injectFault(
        {.board = m_first->board, .call = "HBA_GetPortAttributesByWWN", .result = HBA_STATUS_ERROR_STALE_DATA});
    EXPECT_EQ(MapRemoteToLocalHba(m_remote.wwpn), m_first->board);
    EXPECT_EQ(sim::callCount(m_first->board, "HBA_GetPortAttributesByWWN"), 2u);
    EXPECT_EQ(sim::callCount(m_first->board, "HBA_RefreshInformation"), 1u);
}

TEST_F(AdapterMapTest, CanBeCalledByManyThreads)
{
    connectTo(m_first);
    connectTo(m_second);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            const int board = thread % 2 ? MapRemoteToLocalHba(m_remote.wwpn) : RemapRemoteToLocalHba(m_remote.wwpn);
            EXPECT_TRUE(board == m_first->board || board == m_second->board);
        });
    for (std::thread& thread : threads)
        thread.join();
}
