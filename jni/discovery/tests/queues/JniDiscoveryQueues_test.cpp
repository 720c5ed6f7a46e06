// run: threads
#include "jni/discovery/JniDiscoveryQueues.h"

#include <gtest/gtest.h>

#include <thread>

void jniTrace(const char*, ...) {}

TEST(DiscEventQueues, AClientGetsAllInOrderWhileOthersComeAndGo)
{
    constexpr uint32_t EVENTS = 2000;
    openDiscEventQueues();
    const int slot = reserveDiscEventSlot();
    const auto report = [](uint32_t producer) {
        for (uint32_t number = 0; number < EVENTS; ++number) {
            RM_NodeInfoEntry target{.pathID = producer, .targetID = number};  // gone before anybody reads the event
            hbalist_entry_info_v5 record{{.localPort = 1, .targetCount = 1}, &target};
            HbaListCB(HBALIST_TARGETS_CHANGED, &record, nullptr);
        }
    };
    const auto comeAndGo = [](std::stop_token stop) {
        while (!stop.stop_requested()) {
            const int own = reserveDiscEventSlot();
            setShowLocalHBAsOnly(own, false);
            getNextDiscEvent(own);
            EXPECT_TRUE(releaseDiscEventSlot(own));
            std::this_thread::yield();
        }
    };
    const std::jthread threads[] = {std::jthread(report, 0), std::jthread(report, 1), std::jthread(comeAndGo),
                                    std::jthread(comeAndGo)};
    for (uint32_t next[2] = {}; next[0] + next[1] < 2 * EVENTS; std::this_thread::yield()) {
        if (const DiscEventPtr event = getNextDiscEvent(slot)) {
            ASSERT_EQ(event->targets.at(0).targetID, next[event->targets[0].pathID]++);
        }
    }
    EXPECT_FALSE(isDiscEventWaiting(slot));
}
