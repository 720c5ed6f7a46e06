// CTest runs this file on a simulated host: --scenario small_host.scn --clock-speed 2
// The clock runs twice as fast as a real clock, so the tests wait less. docs/testing.md explains these options.
#include "common/Files.h"
#include "jni/discovery/tests/DiscoveryTest.h"
#include "simulation/testing/Processes.h"

namespace {

class Restarts : public DiscoveryTest {
protected:
    // Unplugs the cable of port 1 and plugs it in again. Expects that the event queue receives an event for both
    // changes: the targets of the port must disappear and come back.
    void expectEventsForCable(int queue) const
    {
        sim::setLink(port(DIREZOV_G5), sim::LinkState::Unplugged);
        EXPECT_EQ(waitForEvent(queue, HBALIST_TARGETS_CHANGED, port1)["targetList"].size(), 0);
        sim::setLink(port(DIREZOV_G5), sim::LinkState::Up);
        EXPECT_GT(waitForEvent(queue, HBALIST_TARGETS_CHANGED, port1)["targetList"].size(), 0);
    }

    // Unplugs the cable of port 2 and plugs it in again, and repeats this until the thread has to stop.
    static void changeLinkOfPort2(std::stop_token stop)
    {
        for (bool isUp = false; !stop.stop_requested(); isUp = !isUp) {
            sim::setLink(port(DIREZOV_G5, 1), isUp ? sim::LinkState::Up : sim::LinkState::Unplugged);
            HBAList_DoDiscoveryNow();
            std::this_thread::sleep_for(100ms);
        }
    }

    // Behaves like a client of the front end until the thread has to stop. Each event that the client receives must be
    // complete, even if the library is unloaded at this time.
    void runClient(std::stop_token stop)
    {
        while (!stop.stop_requested()) {
            const Java queue = callNative("JniRegisterForRmEvents");
            callNative("JniInitiateDiscovery", {ALL_PORTS, queue});
            constexpr int ALL_ITEMS = 0;  // read everything about the port
            callNative("JniDirectedDiscoveryUpdate", {port1, ALL_ITEMS});
            readWaitingEvents(queue);
            callNative("JniUnregisterForRmEvents", {queue});
        }
    }
    void readWaitingEvents(const Java& queue)
    {
        for (;;) {
            const Java event = createObject("DiscoveryEvent");
            const Java status = callNative("JniGetNextDiscoveryItem", {event, queue});
            if (status != RM_STATUS_OK) {
                EXPECT_EQ(status, BRIDGE_NO_EVENT);
                return;
            }
            const bool isEndOfCycle = event["port"] == nullptr;
            if (isEndOfCycle)
                continue;
            EXPECT_THAT(getPortName(event), testing::AnyOf(port1, port2));
            ++portEventCount;
        }
    }

    static constexpr pid_t NO_PROCESS = 0;
    static pid_t findDaemonPid()
    {
        constexpr bool IS_DAEMON = true;
        return findProcess("varezuderozuv", IS_DAEMON, [](const char*) {});
    }

    const HBA_NAME port1 = wwpnOf(port(DIREZOV_G5)), port2 = wwpnOf(port(DIREZOV_G5, 1));
    std::atomic<int> portEventCount = 0;  // sum of the events of all clients, without ends of cycles
};

}  // namespace

TEST_F(Restarts, EventsContinueAfterUnloadAndLoad)
{
    // In the second round, events must arrive as before the unload and load. expectEventsForCable() unplugs the cable
    // of port 1, and plugs it in again.
    for (int round = 0; round < 2; ++round) {
        const int queue = startDiscovery(LOCAL_PORTS);
        EXPECT_EQ(queue, 0) << "an unload must release all event queues";
        waitForEvent(queue, HBALIST_ADDED, port1);
        expectEventsForCable(queue);

        // Unload the library while events arrive.
        {
            const std::jthread changes(changeLinkOfPort2);
            waitForEvent(queue, HBALIST_INFO_CHANGED, port2);
            callNative("JniUnloadRmApi");
        }
        ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
    }
}

TEST_F(Restarts, ClientsCanCallNativesDuringUnload)
{
    // Unload and load the library four times while three clients are running. Each time, wait until a client has
    // received another event.
    {
        const auto run = [this](std::stop_token stop) { runClient(stop); };
        const std::jthread clients[] = {std::jthread(run), std::jthread(run), std::jthread(run)};
        for (int round = 0; round < 4; ++round) {
            ASSERT_TRUE(waitUntil([&, before = portEventCount.load()] { return portEventCount > before; }));
            callNative("JniUnloadRmApi");
            ASSERT_EQ(callNative("JniLoadRmApi"), RM_STATUS_OK);
        }
    }

    // After the last JniLoadRmApi(), a client must receive all events again, also when the cable of port 1 is unplugged
    // and plugged in.
    const int queue = startDiscovery(LOCAL_PORTS);
    waitForEvent(queue, HBALIST_ADDED, port1);
    expectEventsForCable(queue);
}

TEST_F(Restarts, EventsContinueAfterChangeOfAgentPort)
{
    const int queue = startDiscovery(LOCAL_PORTS);
    waitForEvent(queue, HBALIST_ADDED, port1);

    // Change the TCP port of the agent. This restarts the daemon.
    constexpr int LOCAL_MODE = 1, NEW_TCP_PORT = 24000;
    const pid_t oldDaemon = findDaemonPid();
    const Java mode = createObject("ManagementMode").set("mode", LOCAL_MODE).set("tcpPortNumber", NEW_TCP_PORT);
    ASSERT_EQ(callNative("JniSetManagementMode", {mode}), RM_STATUS_OK);
    ASSERT_TRUE(waitUntil([&] {
        const pid_t daemon = findDaemonPid();
        return daemon != NO_PROCESS && daemon != oldDaemon;
    }));

    // The new daemon can first send an incomplete list of ports, which can cause additional events. So wait until it
    // has found a new target, and only then change the cable.
    runAdapterctl("add-target 0 50:00:00:00:00:00:00:09 1");
    waitForEvent(queue, HBALIST_TARGETS_CHANGED, port1);
    expectEventsForCable(queue);
}
