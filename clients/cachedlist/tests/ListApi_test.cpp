// run: simhost --scenario small_host.scn --speed 2
// run: threads
#include <filesystem>

#include "clients/cachedlist/tests/ListTest.h"
#include "common/DiscSettings.h"
#include "simulation/testing/Processes.h"

using ListLife = ListTest;

TEST_F(ListLife, ContinuesWithTheNextDaemon)
{
    startAndCheckPortCount(2);
    daemon.stop();
    adapterctl("add-target 0 50:00:00:00:00:00:00:09 1");
    HBAList_DoDiscoveryNow();  // starts a daemon
    const HBA_NAME name = wwpnOf(port(0xE200));
    const size_t before = mainListener.ports().at(wwpnOf(port(0xE200, 1))).targets.size();
    runCyclesUntil(mainListener, [&] { return mainListener.ports().at(name).targets.size() > before; });
    EXPECT_EQ(mainListener.ports().at(name).targets.size(), before + 1);
}

TEST_F(ListLife, CanBeStartedAgainAfterAFailure)
{
    const std::string script = START_VAREZUDEROZUV, movedScript = script + ".aside";
    std::filesystem::rename(script, movedScript);
    HBAList_EnumHbas(Listener::callback, &mainListener);
    std::filesystem::rename(movedScript, script);
    EXPECT_TRUE(mainListener.ports().empty());
    startAndCheckPortCount(2);
}

TEST_F(ListLife, CallsNoCallbackAfterItsEnd)
{
    startAndCheckPortCount(2);
    std::atomic<bool> isStopped = false;
    std::thread pushes([&] {
        for (bool isUp = false; !isStopped; isUp = !isUp) {
            sim::setLink(port(0xE200), isUp ? sim::LinkState::Up : sim::LinkState::Unplugged);
            HBAList_DoDiscoveryNow();
            std::this_thread::sleep_for(5ms);
        }
    });
    for (int round = 0; round < 30; ++round) {
        // If a callback used a destroyed listener, the sanitizers would report it.
        const auto first = std::make_unique<Listener>(), second = std::make_unique<Listener>();
        HBAList_EnumHbas(Listener::callback, first.get());
        if (round % 2)
            HBAList_EnumHbas(Listener::callback, second.get());
        if (round % 3 == 0) {
            EXPECT_TRUE((round % 2 ? second : first)->waitFor(HBALIST_INFO_CHANGED, 1));
        }
        std::this_thread::sleep_for(round * 1ms);
        HBAList_TerminateEnum();
        for (const Listener* listener : {first.get(), second.get()})
            EXPECT_EQ(listener->count(HBALIST_UNDISCOVERED), 0u) << "the end of the list must not report lost ports";
    }
    isStopped = true;
    pushes.join();
}

TEST_F(ListLife, LimitsTimesToTheirRanges)
{
    // Expiration times. Read the new value from the settings, and with the function of the list.
    constexpr int32_t DEFAULT = 1800, MIN = 10;
    const std::pair<int32_t, int32_t> newAndExpectedTimes[] = {
        {3, MIN},
        {HBALIST_EXPIRE_AT_ONCE, HBALIST_EXPIRE_AT_ONCE},
        {HBALIST_EXPIRE_NEVER, HBALIST_EXPIRE_NEVER},
        {-5, DEFAULT},
        {600, 600},
    };
    for (const auto& [newTime, expectedTime] : newAndExpectedTimes) {
        HBAList_SetUndiscoveredHbaExpirationTime(newTime);
        int32_t stored = 7;
        getDiscConfigIntValue(&stored, "EXP_TIME");
        EXPECT_EQ(std::pair(stored, HBAList_GetUndiscoveredHbaExpirationTime()), std::pair(expectedTime, expectedTime));
    }
    setDiscConfigIntValue(-2, "EXP_TIME");
    EXPECT_EQ(HBAList_GetUndiscoveredHbaExpirationTime(), DEFAULT);

    // Intervals. 3 seconds are not allowed, so the list reports the default.
    const auto info = [] {
        hbalist_disco_interval_info info;
        HBAList_GetDiscoveryIntervalInfo(&info);
        return std::bit_cast<std::array<uint32_t, 6>>(info);
    };
    setDiscConfigIntValue(3, "OOB_DISC_INTERVAL");
    EXPECT_EQ(std::pair(HBAList_GetDiscoveryInterval(), HBAList_GetOOBDiscoveryInterval()), std::pair(0u, 90u));
    EXPECT_THAT(info(), testing::ElementsAre(45, 45, 5, 90, 90, 5));
    HBAList_ChangeDiscoveryInterval(60);
    HBAList_ChangeOOBDiscoveryInterval(120);
    HBAList_ChangeDiscoveryInterval(3);
    EXPECT_THAT(info(), testing::ElementsAre(60, 45, 5, 120, 90, 5));
}
