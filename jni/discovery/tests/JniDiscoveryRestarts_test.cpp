// run: simhost --scenario small_host.scn --speed 2
#include "common/Files.h"
#include "jni/discovery/tests/DiscoveryTest.h"
#include "simulation/testing/Processes.h"

namespace {

class Restarts : public DiscoveryTest {
protected:
    void expectToHearTheCable(int slot) const
    {
        for (const bool isUp : {false, true}) {
            sim::setLink(port(0xE200), isUp ? sim::LinkState::Up : sim::LinkState::Unplugged);
            EXPECT_EQ(waitForEvent(slot, HBALIST_TARGETS_CHANGED, here)["targetList"].size() != 0, isUp);
        }
    }

    const HBA_NAME here = wwpnOf(port(0xE200)), second = wwpnOf(port(0xE200, 1));
};

}  // namespace

TEST_F(Restarts, EventsComeAgainAfterAnUnloadInTheirMidst)
{
    for (int round = 0; round < 2; ++round) {
        const int slot = startSlot(true);
        EXPECT_EQ(slot, 0) << "an unload frees all slots";
        waitForEvent(slot, HBALIST_ADDED, here);
        expectToHearTheCable(slot);
        {
            const std::jthread changes([](std::stop_token stop) {
                for (bool isUp = false; !stop.stop_requested(); isUp = !isUp) {
                    sim::setLink(port(0xE200, 1), isUp ? sim::LinkState::Up : sim::LinkState::Unplugged);
                    HBAList_DoDiscoveryNow();
                    std::this_thread::sleep_for(100ms);
                }
            });
            waitForEvent(slot, HBALIST_INFO_CHANGED, second);
            callNative("JniUnloadRmApi");
        }
        ASSERT_EQ(callNative("JniLoadRmApi"), 0);
    }
}

// Whatever a client is doing: it is told that its slot is gone, or gets whole events.
TEST_F(Restarts, ClientsThatStartAndPollOutliveAnUnload)
{
    std::atomic<int> ports = 0;
    const auto client = [&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            const Java slot = callNative("JniRegisterForRmEvents");
            callNative("JniInitiateDiscovery", {false, slot});
            callNative("JniDirectedDiscoveryUpdate", {here, 0});
            Java status;
            for (Java event; (status = callNative("JniGetNextDiscoveryItem",
                                                  {event = createObject("DiscoveryEvent"), slot})) == 0;) {
                if (event["port"] == nullptr)
                    continue;
                EXPECT_THAT(portOf(event), testing::AnyOf(here, second));
                ++ports;
            }
            EXPECT_EQ(status, 7000);
            callNative("JniUnregisterForRmEvents", {slot});
        }
    };
    {
        const std::jthread clients[] = {std::jthread(client), std::jthread(client), std::jthread(client)};
        for (int round = 0; round < 4; ++round) {
            ASSERT_TRUE(waitUntil([&, before = ports.load()] { return ports > before; }));
            callNative("JniUnloadRmApi");
            ASSERT_EQ(callNative("JniLoadRmApi"), 0);
        }
    }
    const int slot = startSlot(true);
    waitForEvent(slot, HBALIST_ADDED, here);
    expectToHearTheCable(slot);
}

TEST_F(Restarts, EventsGoOnAfterAChangeOfTheManagementPort)
{
    const auto daemon = [] { return findProcess("varezuderozuv", true, [](const char*) {}); };
    const int slot = startSlot(true);
    waitForEvent(slot, HBALIST_ADDED, here);
    const pid_t before = daemon();
    const Java mode = createObject("ManagementMode").set("mode", 1).set("tcpPortNumber", 24000);
    ASSERT_EQ(callNative("JniSetManagementMode", {mode}), 0);
    ASSERT_TRUE(waitUntil([&] { return daemon() && daemon() != before; }));

    // The new daemon may have pushed a list before it had looked at everything.
    adapterctl("add-target 0 50:00:00:00:00:00:00:09 1");
    waitForEvent(slot, HBALIST_TARGETS_CHANGED, here);
    expectToHearTheCable(slot);
}
