// ./test.sh tsan also runs this file, to find data races.
#include "jni/discovery/JniDiscoveryQueues.h"

#include <gtest/gtest.h>

#include <thread>

void jniTrace(const char*, ...) {}  // replaces the function of the library, which prints traces

namespace {

constexpr uint32_t EVENT_COUNT = 2000;  // events of each producer

// Reports events that contain a target. Two fields of the target contain the number of the producer and the number of
// the event.
void reportEvents(uint32_t producer)
{
    for (uint32_t eventNumber = 0; eventNumber < EVENT_COUNT; ++eventNumber) {
        // The target does not exist any more when the test reads the event. So the queue must copy the target.
        RM_NodeInfoEntry target{.pathID = producer, .targetID = eventNumber};
        hbalist_entry_info_v5 record{{.localPort = 1, .targetCount = 1}, &target};
        HbaListCB(HBALIST_TARGETS_CHANGED, &record, nullptr);
    }
}

// Reserves, uses and releases a queue again and again, until the thread has to stop.
void reserveAndReleaseQueues(std::stop_token stop)
{
    while (!stop.stop_requested()) {
        const int queue = reserveEventQueue();
        setLocalPortsOnly(queue, false);
        getNextDiscEvent(queue);
        EXPECT_TRUE(releaseEventQueue(queue));
        std::this_thread::yield();
    }
}

}  // namespace

TEST(DiscEventQueues, EventsKeepTheirOrderWhileOtherQueuesAreReservedAndReleased)
{
    resetEventQueues();
    const int queue = reserveEventQueue();
    // Two threads report events. Each event contains a target with the number of its producer (pathID) and the number
    // of the event (targetID). Two other threads reserve and release queues.
    const std::jthread threads[] = {std::jthread(reportEvents, 0), std::jthread(reportEvents, 1),
                                    std::jthread(reserveAndReleaseQueues), std::jthread(reserveAndReleaseQueues)};

    // The events of each producer must arrive in their order.
    uint32_t nextEventNumber[2] = {};  // the index is the number of the producer
    while (nextEventNumber[0] + nextEventNumber[1] < 2 * EVENT_COUNT) {
        if (const DiscoveryEventPtr event = getNextDiscEvent(queue)) {
            const uint32_t producer = event->targets.at(0).pathID;
            ASSERT_EQ(event->targets[0].targetID, nextEventNumber[producer]) << "producer " << producer;
            ++nextEventNumber[producer];
        }
        std::this_thread::yield();
    }
    EXPECT_FALSE(hasDiscoveryEvent(queue)) << "no event must arrive twice";
}
