// run: simhost --scenario small_host.scn --speed 10
// run: threads
#include "discovery/SlowDiscover.h"

#include "RmLibrary.h"
#include "common/Files.h"
#include "discovery/tests/OobTest.h"
#include "simulation/adapters/HeldCall.h"
#include "simulation/testing/AdapterTest.h"

using namespace std::chrono_literals;

namespace {

constexpr HBA_NAME MISSING_PORT{{0x10, 1}};

class SlowDiscovery : public AdapterTest {
protected:
    SlowDiscovery()
    {
        EXPECT_EQ(RM_InitLib(), RM_STATUS_OK);
        EXPECT_TRUE(replaceFile("/etc/dovove_disc.conf", "DISCO_SLOW_INTERVAL:10\n"));
        discoverer = std::make_unique<CSlowHbaDiscover>();
        EXPECT_EQ(discoverer->GetHbaList(), nullptr);
        discoverer->Startup(&owner);
    }
    ~SlowDiscovery() override
    {
        discoverer.reset();
        EXPECT_EQ(RM_ExitLib(), RM_STATUS_OK);
    }

    void addPorts(std::initializer_list<HBA_NAME> ports)
    {
        const std::shared_ptr<CHbaList> slowList = discoverer->GetHbaList();
        std::lock_guard lock(*slowList);
        for (const HBA_NAME& port : ports)
            slowList->AddEntry(CHbaEntry(port));
    }
    // Adds a port that can be read, and one that does not exist.
    void addTwoPorts() { addPorts({wwpnOf(port(0xE200)), MISSING_PORT}); }
    uint32_t countListedPorts() const { return discoverer->GetHbaList()->InterlockedGetCount(); }

    TestOwner owner;
    std::unique_ptr<CSlowHbaDiscover> discoverer;
};

}  // namespace

TEST_F(SlowDiscovery, MovesReadablePortsToTheMainList)
{
    addTwoPorts();
    while (!owner.callbacks)
        std::this_thread::sleep_for(100ms);
    EXPECT_EQ(countListedPorts(), 1u);
    EXPECT_TRUE(discoverer->GetHbaList()->CopyEntry(MISSING_PORT));
    const auto found = owner.ports->CopyEntry(wwpnOf(port(0xE200)));
    ASSERT_TRUE(found && owner.ports->GetCount() == 1);
    EXPECT_EQ(found->GetTargetCount(), 2u);
    std::this_thread::sleep_for(25s);
    EXPECT_EQ(owner.callbacks, 1) << "a cycle without new results must not be reported";
}

TEST_F(SlowDiscovery, ReadsNoPortsDuringAPause)
{
    discoverer->Pause(true);
    addTwoPorts();
    std::this_thread::sleep_for(25s);
    EXPECT_EQ(countListedPorts(), 2u);
    discoverer->Pause(false);
    while (!owner.callbacks)
        std::this_thread::sleep_for(100ms);
    discoverer->Reset();
    EXPECT_EQ(countListedPorts(), 0u);
}

TEST_F(SlowDiscovery, AdaptsItsIntervalToTheNormalCycles)
{
    discoverer->ChangeDiscoveryInterval(0);
    addTwoPorts();
    std::this_thread::sleep_for(15s);
    EXPECT_EQ(countListedPorts(), 2u) << "an interval of 0 must pause slow discovery";
    const auto start = std::chrono::steady_clock::now();
    discoverer->ChangeDiscoveryInterval(12);
    while (!owner.callbacks)
        std::this_thread::sleep_for(100ms);
    addPorts({wwpnOf(port(0xE200, 1))});
    while (owner.callbacks < 2)
        std::this_thread::sleep_for(100ms);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 30s)
        << "the interval must be two and a half times as long as that of normal cycles";
}

TEST_F(SlowDiscovery, TerminateDoesNotWaitForAPort)
{
    sim::HeldCall call({.board = int(port(0xE200)->board)});
    addTwoPorts();
    call.waitUntilMade();
    EXPECT_FALSE(discoverer->Terminate()) << "the cycle must still be running";
    call.release();
    discoverer.reset();
    EXPECT_EQ(owner.ports->GetCount(), 0u);
    EXPECT_EQ(owner.callbacks, 0);
}
