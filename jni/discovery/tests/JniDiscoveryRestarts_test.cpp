// run: simhost --scenario small_host.scn --speed 2
#include "common/Files.h"
#include "jni/discovery/tests/DiscoveryTest.h"
#include "platform/testing/Processes.h"

namespace {

class Restarts : public DiscoveryTest {
protected:
    void expectToHearTheCable(int slot) const
    {
        for (const bool isUp : {false, true}) {
            sim::setLink(port(0xE200), isUp ? sim::LinkState::Up : sim::LinkState::Unplugged);
            EXPECT_EQ(awaitEvent(slot, HBALIST_TARGETS_CHANGED, here)["targetList"].size() != 0, isUp);
        }
    }

    const HBA_NAME here = nameOf(port(0xE200)), second = nameOf(port(0xE200, 1));
};

}  // namespace

TEST_F(Restarts, EventsComeAgainAfterAnUnloadInTheirMidst)
{
    for (int round = 0; round < 2; ++round) {
        const int slot = startSlot(true);
        EXPECT_EQ(slot, 0) << "an unload frees all slots";
        awaitEvent(slot, HBALIST_ADDED, here);
        expectToHearTheCable(slot);
        {
            const std::jthread changes([](std::stop_token stop) {
                for (bool isUp = false; !stop.stop_requested(); isUp = !isUp) {
                    sim::setLink(port(0xE200, 1), isUp ? sim::LinkState::Up : sim::LinkState::Unplugged);
                    HBAList_DoDiscoveryNow();
                    std::this_thread::sleep_for(100ms);
                }
            });
            awaitEvent(slot, HBALIST_INFO_CHANGED, second);
            native("JniUnloadRmApi");
        }
        ASSERT_EQ(native("JniLoadRmApi"), 0);
    }
}

// Whatever a client is doing: it is told that its slot is gone, or gets whole events.
TEST_F(Restarts, ClientsThatStartAndPollOutliveAnUnload)
{
    std::atomic<int> ports = 0;
    const auto client = [&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            const Java slot = native("JniRegisterForRmEvents");
            native("JniInitiateDiscovery", {false, slot});
            native("JniDirectedDiscoveryUpdate", {here, 0});
            Java status;
            for (Java event;
                 (status = native("JniGetNextDiscoveryItem", {event = make("DiscoveryEvent"), slot})) == 0;) {
                if (event["port"] == nullptr)
                    continue;
                EXPECT_THAT(portOf(event), testing::AnyOf(here, second));
                ++ports;
            }
            EXPECT_EQ(status, 7000);
            native("JniUnregisterForRmEvents", {slot});
        }
    };
    {
        const std::jthread clients[] = {std::jthread(client), std::jthread(client), std::jthread(client)};
        for (int round = 0; round < 4; ++round) {
            ASSERT_TRUE(eventually([&, before = ports.load()] { return ports > before; }));
            native("JniUnloadRmApi");
            ASSERT_EQ(native("JniLoadRmApi"), 0);
        }
    }
    const int slot = startSlot(true);
    awaitEvent(slot, HBALIST_ADDED, here);
    expectToHearTheCable(slot);
}

TEST_F(Restarts, EventsGoOnAfterAChangeOfTheManagementPort)
{
    const auto daemon = [] { return findProcess("varezuderozuv", true, [](const char*) {}); };
    const int slot = startSlot(true);
    awaitEvent(slot, HBALIST_ADDED, here);
    const pid_t before = daemon();
    const Java mode = make("ManagementMode").set("mode", 1).set("tcpPortNumber", 24000);
    ASSERT_EQ(native("JniSetManagementMode", {mode}), 0);
    ASSERT_TRUE(eventually([&] { return daemon() && daemon() != before; }));

    // The new daemon may have pushed a list before it had looked at everything.
    adapterctl("add-target 0 50:00:00:00:00:00:00:09 1");
    awaitEvent(slot, HBALIST_TARGETS_CHANGED, here);
    expectToHearTheCable(slot);
}
