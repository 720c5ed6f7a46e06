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

constexpr HBA_NAME GONE{{0x10, 1}};

class SlowDiscovery : public AdapterTest {
protected:
    SlowDiscovery()
    {
        EXPECT_EQ(RM_InitLib(), 0u);
        EXPECT_TRUE(replaceFile("/etc/dovove_disc.conf", "DISCO_SLOW_INTERVAL:10\n"));
        discoverer = std::make_unique<CSlowHbaDiscover>();
        EXPECT_EQ(discoverer->GetHbaList(), nullptr);
        discoverer->Startup(&owner);
    }
    ~SlowDiscovery() override
    {
        discoverer.reset();
        EXPECT_EQ(RM_ExitLib(), 0u);
    }

    void list(std::initializer_list<HBA_NAME> ports)
    {
        const std::shared_ptr<CHbaList> slowList = discoverer->GetHbaList();
        std::lock_guard lock(*slowList);
        for (const HBA_NAME& port : ports)
            slowList->AddEntry(CHbaEntry(port));
    }
    void listTwo() { list({wwpnOf(port(0xE200)), GONE}); }
    uint32_t listed() const { return discoverer->GetHbaList()->InterlockedGetCount(); }

    TestOwner owner;
    std::unique_ptr<CSlowHbaDiscover> discoverer;
};

}  // namespace

TEST_F(SlowDiscovery, PortsThatCanBeReadAgainMoveToTheMainList)
{
    listTwo();
    while (!owner.callbacks)
        std::this_thread::sleep_for(100ms);
    EXPECT_EQ(listed(), 1u);
    EXPECT_TRUE(discoverer->GetHbaList()->CopyEntry(GONE));
    const auto found = owner.ports->CopyEntry(wwpnOf(port(0xE200)));
    ASSERT_TRUE(found && owner.ports->GetCount() == 1);
    EXPECT_EQ(found->GetTargetCount(), 2u);
    std::this_thread::sleep_for(25s);
    EXPECT_EQ(owner.callbacks, 1) << "nothing new";
}

TEST_F(SlowDiscovery, RestsWhilePaused)
{
    discoverer->Pause(true);
    listTwo();
    std::this_thread::sleep_for(25s);
    EXPECT_EQ(listed(), 2u);
    discoverer->Pause(false);
    while (!owner.callbacks)
        std::this_thread::sleep_for(100ms);
    discoverer->Reset();
    EXPECT_EQ(listed(), 0u);
}

TEST_F(SlowDiscovery, FollowsTheIntervalOfTheCycles)
{
    discoverer->ChangeDiscoveryInterval(0);
    listTwo();
    std::this_thread::sleep_for(15s);
    EXPECT_EQ(listed(), 2u) << "paused";
    const auto start = std::chrono::steady_clock::now();
    discoverer->ChangeDiscoveryInterval(12);
    while (!owner.callbacks)
        std::this_thread::sleep_for(100ms);
    list({wwpnOf(port(0xE200, 1))});
    while (owner.callbacks < 2)
        std::this_thread::sleep_for(100ms);
    EXPECT_GE(std::chrono::steady_clock::now() - start, 30s) << "two and a half times as long";
}

TEST_F(SlowDiscovery, EndsWithoutWaitingForAPort)
{
    sim::HeldCall call({.board = int(port(0xE200)->board)});
    listTwo();
    call.waitUntilMade();
    EXPECT_FALSE(discoverer->Terminate());
    call.release();
    discoverer.reset();
    EXPECT_EQ(owner.ports->GetCount(), 0u);
    EXPECT_EQ(owner.callbacks, 0);
}
