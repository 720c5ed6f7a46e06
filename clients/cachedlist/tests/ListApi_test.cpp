// CTest runs this file on a simulated host: --scenario small_host.scn --clock-speed 2
// ./test.sh tsan also runs this file, to find data races.
#include <filesystem>

#include "clients/cachedlist/tests/ListTest.h"
#include "common/DiscSettings.h"
#include "simulation/testing/Processes.h"

constexpr size_t PORTS = 2;  // in small_host.scn

using ListLife = ListTest;

TEST_F(ListLife, ContinuesWithTheNextDaemon)
{
    // Both ports have the same number of targets. The daemon ends, and then the port of board 0 gets another target,
    // which has one disk.
    startAndCheckPortCount(PORTS);
    const HBA_NAME firstPort = wwpnOf(port(DIREZOV_G5, 0)), secondPort = wwpnOf(port(DIREZOV_G5, 1));
    const auto countTargets = [&](const HBA_NAME& port) { return mainListener.ports().at(port).targets.size(); };
    daemon.stop();
    runAdapterctl("add-target 0 50:00:00:00:00:00:00:09 1");

    // The program requests a cycle. This starts a new daemon, from which the list must receive the new target. So the
    // first port then has one target more than the second port.
    HBAList_DoDiscoveryNow();
    const size_t oldCount = countTargets(secondPort);
    runCyclesUntil(mainListener, [&] { return countTargets(firstPort) > oldCount; });
    EXPECT_EQ(countTargets(firstPort), oldCount + 1);
}

TEST_F(ListLife, CanBeStartedAgainAfterAFailure)
{
    // Without its start script, the daemon cannot be started. So the list is empty.
    const std::string script = START_VAREZUDEROZUV, movedScript = script + ".aside";
    std::filesystem::rename(script, movedScript);
    HBAList_EnumHbas(Listener::callback, &mainListener);
    std::filesystem::rename(movedScript, script);
    EXPECT_TRUE(mainListener.ports().empty()) << "the callback has received ports without a daemon";

    // The script is in its place again. So the list can be started, and contains both ports of this host.
    startAndCheckPortCount(PORTS);
}

TEST_F(ListLife, CallsNoCallbackAfterItsEnd)
{
    // The test starts and ends the list 30 times, while another thread causes changes. If the list called the callback
    // of a destroyed listener, the sanitizers would report this.
    //
    // This first start ensures that the daemon is running and has found the ports.
    startAndCheckPortCount(PORTS);
    std::atomic<bool> isTestDone = false;
    std::thread changes([&] {
        for (bool isUp = false; !isTestDone; isUp = !isUp) {
            sim::setLink(port(DIREZOV_G5), isUp ? sim::LinkState::Up : sim::LinkState::Unplugged);
            HBAList_DoDiscoveryNow();
            std::this_thread::sleep_for(5ms);
        }
    });
    for (int round = 0; round < 30; ++round) {
        SCOPED_TRACE(testing::Message() << "round " << round);

        // In every second round, a second listener replaces the first one. Every third round waits for a change.
        const bool isCallbackReplaced = round % 2 != 0, waitsForChange = round % 3 == 0;
        const auto firstListener = std::make_unique<Listener>(), secondListener = std::make_unique<Listener>();
        HBAList_EnumHbas(Listener::callback, firstListener.get());
        if (isCallbackReplaced)
            HBAList_EnumHbas(Listener::callback, secondListener.get());
        if (waitsForChange) {
            Listener& currentListener = isCallbackReplaced ? *secondListener : *firstListener;
            EXPECT_TRUE(currentListener.waitFor(HBALIST_INFO_CHANGED, 1)) << "the callback has received no change";
        }
        std::this_thread::sleep_for(round * 1ms);  // so that the list ends at another moment in each round
        HBAList_TerminateEnum();
        for (const Listener* listener : {firstListener.get(), secondListener.get()})
            EXPECT_EQ(listener->count(HBALIST_UNDISCOVERED), 0u) << "the end of the list must not report lost ports";
    }
    isTestDone = true;
    changes.join();
}

TEST_F(ListLife, ReplacesTimesOutsideTheirRanges)
{
    // Each row sets an expiration time in seconds. The library must store the expected time in the settings.
    constexpr int32_t DEFAULT = 1800, MIN = 10;
    const struct {
        int32_t newTime, expectedTime;
    } rows[] = {
        {.newTime = 3, .expectedTime = MIN},
        {.newTime = HBALIST_EXPIRE_AT_ONCE, .expectedTime = HBALIST_EXPIRE_AT_ONCE},
        {.newTime = HBALIST_EXPIRE_NEVER, .expectedTime = HBALIST_EXPIRE_NEVER},
        {.newTime = -5, .expectedTime = DEFAULT},
        {.newTime = 600, .expectedTime = 600},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "new time " << row.newTime);
        HBAList_SetUndiscoveredHbaExpirationTime(row.newTime);
        int32_t storedTime = 7;  // keeps this value if the settings do not contain the time
        getDiscConfigIntValue(&storedTime, "EXP_TIME");
        EXPECT_EQ(storedTime, row.expectedTime);
        EXPECT_EQ(HBAList_GetUndiscoveredHbaExpirationTime(), row.expectedTime);
    }
    setDiscConfigIntValue(-2, "EXP_TIME");
    EXPECT_EQ(HBAList_GetUndiscoveredHbaExpirationTime(), DEFAULT) << "the settings contain an invalid time";

    // The fixture has set the interval of in-band cycles to 0, which is allowed. 3 seconds are not allowed, so the
    // default is reported for out-of-band cycles.
    constexpr uint32_t DEFAULT_INTERVAL = 45, DEFAULT_OOB_INTERVAL = 90, MIN_INTERVAL = 5;
    setDiscConfigIntValue(3, "OOB_DISC_INTERVAL");
    EXPECT_EQ(HBAList_GetDiscoveryInterval(), 0u);
    EXPECT_EQ(HBAList_GetOOBDiscoveryInterval(), DEFAULT_OOB_INTERVAL);
    const auto checkIntervals = [&](uint32_t expectedInterval, uint32_t expectedOobInterval) {
        hbalist_disco_interval_info info;
        HBAList_GetDiscoveryIntervalInfo(&info);
        EXPECT_EQ(info.interval, expectedInterval);
        EXPECT_EQ(info.defaultInterval, DEFAULT_INTERVAL);
        EXPECT_EQ(info.minInterval, MIN_INTERVAL);
        EXPECT_EQ(info.oobInterval, expectedOobInterval);
        EXPECT_EQ(info.defaultOobInterval, DEFAULT_OOB_INTERVAL);
        EXPECT_EQ(info.minOobInterval, MIN_INTERVAL);
    };
    // HBAList_GetDiscoveryIntervalInfo() never reports an interval of 0. It reports the default instead.
    checkIntervals(DEFAULT_INTERVAL, DEFAULT_OOB_INTERVAL);

    // The program sets two new intervals. The daemon has stored them when the calls return.
    HBAList_ChangeDiscoveryInterval(60);
    EXPECT_EQ(HBAList_GetDiscoveryInterval(), 60u);
    HBAList_ChangeOOBDiscoveryInterval(120);
    EXPECT_EQ(HBAList_GetOOBDiscoveryInterval(), 120u);

    // This call must have no effect, because 3 seconds are below the minimum.
    HBAList_ChangeDiscoveryInterval(3);
    checkIntervals(60, 120);
}
