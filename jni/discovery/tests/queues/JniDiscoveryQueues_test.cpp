// run: threads
#include "jni/discovery/JniDiscoveryQueues.h"

#include <gtest/gtest.h>

#include <thread>

void jniTrace(const char*, ...) {}

TEST(DiscEventQueues, EventsKeepTheirOrderWhileOtherSlotsAreReservedAndReleased)
{
    constexpr uint32_t EVENT_COUNT = 2000;
    openDiscEventQueues();
    const int slot = reserveDiscEventSlot();
    const auto reportEvents = [](uint32_t producer) {
        for (uint32_t eventNumber = 0; eventNumber < EVENT_COUNT; ++eventNumber) {
            // invalid before the event is read, so the queue must have copied it
            RM_NodeInfoEntry target{.pathID = producer, .targetID = eventNumber};
            hbalist_entry_info_v5 record{{.localPort = 1, .targetCount = 1}, &target};
            HbaListCB(HBALIST_TARGETS_CHANGED, &record, nullptr);
        }
    };
    const auto reserveAndReleaseSlots = [](std::stop_token stop) {
        while (!stop.stop_requested()) {
            const int otherSlot = reserveDiscEventSlot();
            setShowLocalHBAsOnly(otherSlot, false);
            getNextDiscEvent(otherSlot);
            EXPECT_TRUE(releaseDiscEventSlot(otherSlot));
            std::this_thread::yield();
        }
    };
    const std::jthread threads[] = {std::jthread(reportEvents, 0), std::jthread(reportEvents, 1),
                                    std::jthread(reserveAndReleaseSlots), std::jthread(reserveAndReleaseSlots)};

    // The events of each producer arrive in their order.
    uint32_t nextNumbers[2] = {};
    while (nextNumbers[0] + nextNumbers[1] < 2 * EVENT_COUNT) {
        if (const DiscEventPtr event = getNextDiscEvent(slot)) {
            const uint32_t producer = event->targets.at(0).pathID;
            ASSERT_EQ(event->targets[0].targetID, nextNumbers[producer]);
            ++nextNumbers[producer];
        }
        std::this_thread::yield();
    }
    EXPECT_FALSE(isDiscEventWaiting(slot));
}
