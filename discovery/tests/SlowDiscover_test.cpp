// CTest runs this file on a simulated host: --scenario small_host.scn --clock-speed 10
// ./test.sh tsan also runs this file, to find data races.
// docs/testing.md explains the lines above. The clock is fast because the tests wait for slow cycles.
#include "discovery/SlowDiscover.h"

#include "RmLibrary.h"
#include "common/Files.h"
#include "discovery/tests/OobTest.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/AdapterTest.h"

using namespace std::chrono_literals;

namespace {

constexpr HBA_NAME MISSING_PORT{{0x10, 1}};  // no adapter has this port

// Slow discovery tries again to read the ports of its list. In these tests, it does so every 10 seconds.
class SlowDiscovery : public AdapterTest {
protected:
    SlowDiscovery()
    {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        EXPECT_TRUE(replaceFile("/etc/dovove_disc.conf", "DISCO_SLOW_INTERVAL:10\n"));
        discoverer = std::make_unique<CSlowHbaDiscover>();
        EXPECT_EQ(discoverer->GetHbaList(), nullptr) << "the list must not exist before the start";
        discoverer->Startup(&owner);
    }
    ~SlowDiscovery() override
    {
        discoverer.reset();
        EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK);
    }

    void addToSlowList(std::initializer_list<HBA_NAME> ports)
    {
        const std::shared_ptr<CHbaList> slowList = discoverer->GetHbaList();
        std::lock_guard lock(*slowList);
        for (const HBA_NAME& port : ports)
            slowList->AddEntry(CHbaEntry(port));
    }
    void addReadablePortAndMissingPort() { addToSlowList({wwpnOf(readablePort), MISSING_PORT}); }
    uint32_t countPortsInSlowList() const { return discoverer->GetHbaList()->InterlockedGetCount(); }

    // Waits until the callback has been called this often since the start of the test. It is called only after a cycle
    // that has read a port.
    void waitForCallbacks(int count)
    {
        while (owner.callbacks < count)
            std::this_thread::sleep_for(100ms);
    }

    sim::Port& readablePort = port(DIREZOV_G5);
    TestOwner owner;
    std::unique_ptr<CSlowHbaDiscover> discoverer;
};

}  // namespace

TEST_F(SlowDiscovery, MovesReadablePortsToTheMainList)
{
    // Every 10 seconds, slow discovery tries to read the ports of its list. It calls its callback only after a cycle
    // that has read a port.
    addReadablePortAndMissingPort();
    waitForCallbacks(1);

    // Only the missing port stays in the slow list.
    EXPECT_EQ(countPortsInSlowList(), 1u);
    EXPECT_TRUE(discoverer->GetHbaList()->CopyEntry(MISSING_PORT));
    const auto found = owner.ports->CopyEntry(wwpnOf(readablePort));
    ASSERT_TRUE(found && owner.ports->GetCount() == 1) << "the main list must contain only the readable port";
    EXPECT_EQ(found->GetTargetCount(), 2u);

    // Two further cycles run within 25 seconds. They still cannot read the missing port.
    std::this_thread::sleep_for(25s);
    EXPECT_EQ(owner.callbacks, 1) << "a cycle without new results must not be reported";
}

TEST_F(SlowDiscovery, ReadsNoPortsDuringAPause)
{
    // Without the pause, two cycles would run in 25 seconds, and would remove the readable port from the slow list.
    discoverer->Pause(BEGIN_PAUSE);
    addReadablePortAndMissingPort();
    std::this_thread::sleep_for(25s);
    EXPECT_EQ(countPortsInSlowList(), 2u);

    // After the pause, a cycle reads the readable port. Only the missing port remains in the slow list.
    discoverer->Pause(END_PAUSE);
    waitForCallbacks(1);
    EXPECT_EQ(countPortsInSlowList(), 1u);

    discoverer->Reset();
    EXPECT_EQ(countPortsInSlowList(), 0u);
}

TEST_F(SlowDiscovery, AdaptsItsIntervalToTheNormalCycles)
{
    // With an interval of 0, normal cycles run only on request. Slow discovery then pauses.
    discoverer->ChangeDiscoveryInterval(0);
    addReadablePortAndMissingPort();
    std::this_thread::sleep_for(15s);
    EXPECT_EQ(countPortsInSlowList(), 2u) << "an interval of 0 must pause slow discovery";

    // Normal cycles run every 12 seconds. The interval of slow discovery is two and a half times as long: 30 seconds.
    // The test waits for two slow cycles with a result.
    const auto start = std::chrono::steady_clock::now();
    discoverer->ChangeDiscoveryInterval(12);
    waitForCallbacks(1);
    addToSlowList({wwpnOf(port(DIREZOV_G5, 1))});  // another readable port, so that the second cycle has a result
    waitForCallbacks(2);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 30s)
        << "the interval must be two and a half times as long as that of normal cycles";
}

TEST_F(SlowDiscovery, TerminateDoesNotWaitForAPort)
{
    // The cycle has called the driver to read a port, and this call does not return before call.release().
    sim::HeldCall call({.board = int(readablePort->board)});
    addReadablePortAndMissingPort();
    call.waitUntilCallIsMade();
    EXPECT_FALSE(discoverer->Terminate()) << "the cycle must still be running";

    // The cycle ends without a result.
    call.release();
    discoverer.reset();
    EXPECT_EQ(owner.ports->GetCount(), 0u);
    EXPECT_EQ(owner.callbacks, 0);
}
