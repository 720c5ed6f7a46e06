// run: simhost --scenario small_host.scn --speed 2
// run: threads
#include <filesystem>

#include "clients/cachedlist/tests/ListTest.h"
#include "common/DiscSettings.h"
#include "simulation/testing/Processes.h"

using ListLife = ListTest;

TEST_F(ListLife, EventsGoOnWithTheNextDaemon)
{
    startAndExpectPorts(2);
    daemon.stop();
    adapterctl("add-target 0 50:00:00:00:00:00:00:09 1");
    HBAList_DoDiscoveryNow();  // starts one
    const HBA_NAME name = wwpnOf(port(0xE200));
    const size_t before = mainListener.ports().at(wwpnOf(port(0xE200, 1))).targets.size();
    runCyclesUntil(mainListener, [&] { return mainListener.ports().at(name).targets.size() > before; });
    EXPECT_EQ(mainListener.ports().at(name).targets.size(), before + 1);
}

TEST_F(ListLife, AStartThatFailedIsMadeUpForByTheNext)
{
    const std::string script = START_VAREZUDEROZUV, aside = script + ".aside";
    std::filesystem::rename(script, aside);
    HBAList_EnumHbas(Listener::callback, &mainListener);
    std::filesystem::rename(aside, script);
    EXPECT_TRUE(mainListener.ports().empty());
    startAndExpectPorts(2);
}

TEST_F(ListLife, NoCallbackComesAfterATermination)
{
    startAndExpectPorts(2);
    std::atomic<bool> isOver = false;
    std::thread pushes([&] {
        for (bool up = false; !isOver; up = !up) {
            sim::setLink(port(0xE200), up ? sim::LinkState::Up : sim::LinkState::Unplugged);
            HBAList_DoDiscoveryNow();
            std::this_thread::sleep_for(5ms);
        }
    });
    for (int round = 0; round < 30; ++round) {
        // The sanitizers tell when a callback finds its listener gone.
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
            EXPECT_EQ(listener->count(HBALIST_UNDISCOVERED), 0u) << "the end of discovery is not that of the ports";
    }
    isOver = true;
    pushes.join();
}

TEST_F(ListLife, TimesHaveTheirBounds)
{
    for (const auto& [given, taken] : {std::pair{3, 10}, {0, 0}, {-1, -1}, {-5, 1800}, {600, 600}}) {
        HBAList_SetUndiscoveredHbaExpirationTime(given);
        int32_t stored = 7;
        getDiscConfigIntValue(&stored, "EXP_TIME");
        EXPECT_EQ(std::pair(stored, HBAList_GetUndiscoveredHbaExpirationTime()), std::pair(taken, taken));
    }
    setDiscConfigIntValue(-2, "EXP_TIME");
    EXPECT_EQ(HBAList_GetUndiscoveredHbaExpirationTime(), 1800);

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
