// CTest runs this file on a simulated host.
// ./test.sh tsan also runs this file, to find data races.
#include <algorithm>
#include <thread>
#include <vector>

#include "rmapi/fabric/Fabric.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/LocalAdapters.h"

class AdapterMapTest : public StartedAdapterTest {
protected:
    static constexpr int NOT_FOUND = -1;

    // Two local ports, which can be connected to the remote port
    sim::Port& m_first = port(DIREZOV_G5);
    sim::Port& m_second = port(DIREZOV_G6);
    sim::Target m_remote{};

    // Each test has its own remote port with another name, because the library remembers the ports of earlier tests.
    AdapterMapTest()
    {
        static uint8_t number = 0;
        const uint8_t name[8] = {0x50, 0x0A, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA, ++number};
        std::copy(name, name + 8, m_remote.wwpn);
        m_remote.fcId = 0x500000u + number;
    }
    // Connects the remote port to a local port.
    void connectTo(sim::Port& port) { ASSERT_TRUE(sim::addTarget(port, m_remote, {})); }
};

TEST_F(AdapterMapTest, SearchesUntilLocalPortIsFoundAndRemembersIt)
{
    // No local port can reach the remote port. The library must not remember this result.
    EXPECT_EQ(MapRemoteToLocalHba(m_remote.wwpn), NOT_FOUND);

    // The first local port can reach it now.
    connectTo(m_first);
    EXPECT_EQ(MapRemoteToLocalHba(m_remote.wwpn), m_first->board);

    // The result was remembered, so the next call does not search again.
    constexpr int ANY_BOARD = -1;
    sim::resetCallCounts();
    EXPECT_EQ(MapRemoteToLocalHba(m_remote.wwpn), m_first->board);
    EXPECT_EQ(sim::callCount(ANY_BOARD, "HBA_GetPortAttributesByWWN"), 0u);
}

TEST_F(AdapterMapTest, ChoosesAnotherLocalPortIfThereIsOne)
{
    // Only the first local port can reach the remote port. So the second call returns the same local port again.
    connectTo(m_first);
    EXPECT_EQ(RemapRemoteToLocalHba(m_remote.wwpn), m_first->board);
    EXPECT_EQ(RemapRemoteToLocalHba(m_remote.wwpn), m_first->board);

    // Both local ports can reach the remote port. So each call returns the local port that the last call has not
    // returned.
    connectTo(m_second);
    EXPECT_EQ(RemapRemoteToLocalHba(m_remote.wwpn), m_second->board);
    EXPECT_EQ(RemapRemoteToLocalHba(m_remote.wwpn), m_first->board);
}

TEST_F(AdapterMapTest, ReadsStaleDataAgain)
{
    // The HBA API reports once that its data are stale. Then the library refreshes the data, and reads them again.
    connectTo(m_first);
    sim::injectFault(
        {.board = m_first->board, .call = "HBA_GetPortAttributesByWWN", .result = HBA_STATUS_ERROR_STALE_DATA});
    EXPECT_EQ(MapRemoteToLocalHba(m_remote.wwpn), m_first->board);
    EXPECT_EQ(sim::callCount(m_first->board, "HBA_GetPortAttributesByWWN"), 2u);
    EXPECT_EQ(sim::callCount(m_first->board, "HBA_RefreshInformation"), 1u);
}

TEST_F(AdapterMapTest, ManyThreadsCanSearchAtTheSameTime)
{
    // Both local ports can reach the remote port. Some threads request any local port, and others request a local port
    // that the last search has not returned.
    connectTo(m_first);
    connectTo(m_second);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            const bool mustRemap = thread % 2 == 0;
            const int board = mustRemap ? RemapRemoteToLocalHba(m_remote.wwpn) : MapRemoteToLocalHba(m_remote.wwpn);
            EXPECT_TRUE(board == m_first->board || board == m_second->board) << "found board: " << board;
        });
    for (std::thread& thread : threads)
        thread.join();
}
