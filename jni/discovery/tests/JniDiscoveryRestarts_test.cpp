// run: simhost --scenario small_host.scn --speed 2
#include "common/Files.h"
#include "jni/discovery/tests/DiscoveryTest.h"
#include "simulation/testing/Processes.h"

namespace {

class Restarts : public DiscoveryTest {
protected:
    // Unplugs the cable of port 1 and plugs it in again. The targets of the port disappear and come back.
    void expectEventsForCable(int slot) const
    {
        for (const sim::LinkState link : {sim::LinkState::Unplugged, sim::LinkState::Up}) {
            sim::setLink(port(0xE200), link);
            const Java targets = waitForEvent(slot, HBALIST_TARGETS_CHANGED, port1)["targetList"];
            EXPECT_EQ(targets.size() != 0, link == sim::LinkState::Up);
        }
    }

    // Changes the link of port 2 until the thread has to stop.
    static void changeLinkOfPort2(std::stop_token stop)
    {
        for (bool isUp = false; !stop.stop_requested(); isUp = !isUp) {
            sim::setLink(port(0xE200, 1), isUp ? sim::LinkState::Up : sim::LinkState::Unplugged);
            HBAList_DoDiscoveryNow();
            std::this_thread::sleep_for(100ms);
        }
    }

    const HBA_NAME port1 = wwpnOf(port(0xE200)), port2 = wwpnOf(port(0xE200, 1));
};

}  // namespace

TEST_F(Restarts, EventsContinueAfterUnloadAndLoad)
{
    for (int round = 0; round < 2; ++round) {
        const int slot = startDiscovery(true);
        EXPECT_EQ(slot, 0) << "an unload must release all slots";
        waitForEvent(slot, HBALIST_ADDED, port1);
        expectEventsForCable(slot);

        // Unload the library while events arrive.
        {
            const std::jthread changes(changeLinkOfPort2);
            waitForEvent(slot, HBALIST_INFO_CHANGED, port2);
            callNative("JniUnloadRmApi");
        }
        ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    }
}

// At any time, a client either learns that its slot is not in use any more, or receives complete events.
TEST_F(Restarts, ClientsCanCallNativesDuringUnload)
{
    std::atomic<int> portEventCount = 0;
    const auto runClient = [&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            const Java slot = callNative("JniRegisterForRmEvents");
            callNative("JniInitiateDiscovery", {false, slot});
            callNative("JniDirectedDiscoveryUpdate", {port1, 0});
            for (;;) {
                const Java event = createObject("DiscoveryEvent");
                const Java status = callNative("JniGetNextDiscoveryItem", {event, slot});
                if (status != RM_STATUS_OK) {
                    EXPECT_EQ(status, BRIDGE_NO_EVENT);
                    break;
                }
                if (event["port"] == nullptr)
                    continue;
                EXPECT_THAT(getPortName(event), testing::AnyOf(port1, port2));
                ++portEventCount;
            }
            callNative("JniUnregisterForRmEvents", {slot});
        }
    };
    {
        const std::jthread clients[] = {std::jthread(runClient), std::jthread(runClient), std::jthread(runClient)};
        for (int round = 0; round < 4; ++round) {
            ASSERT_TRUE(waitUntil([&, before = portEventCount.load()] { return portEventCount > before; }));
            callNative("JniUnloadRmApi");
            ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
        }
    }

    // After that, discovery works as usual.
    const int slot = startDiscovery(true);
    waitForEvent(slot, HBALIST_ADDED, port1);
    expectEventsForCable(slot);
}

TEST_F(Restarts, EventsContinueAfterChangeOfAgentPort)
{
    const auto findDaemon = [] {
        constexpr bool IS_DAEMON = true;
        return findProcess("varezuderozuv", IS_DAEMON, [](const char*) {});
    };
    const int slot = startDiscovery(true);
    waitForEvent(slot, HBALIST_ADDED, port1);

    // A new TCP port of the agent restarts the daemon.
    const pid_t oldDaemon = findDaemon();
    const Java mode = createObject("ManagementMode").set("mode", 1).set("tcpPortNumber", 24000);
    ASSERT_EQ(callNative("JniSetManagementMode", {mode}), RM_STATUS_OK);
    ASSERT_TRUE(waitUntil([&] {
        const pid_t daemon = findDaemon();
        return daemon && daemon != oldDaemon;
    }));

    // The first push of the new daemon can be incomplete, and so cause an event. Wait for the event of a new target
    // before the test changes the cable.
    adapterctl("add-target 0 50:00:00:00:00:00:00:09 1");
    waitForEvent(slot, HBALIST_TARGETS_CHANGED, port1);
    expectEventsForCable(slot);
}
