#include "discovery/DiscoveryListener.h"

#include <gtest/gtest.h>

constexpr uint32_t NO_CALLBACK = 0;

// Registers a callback with this mask, and reports the notification to it. Returns the reason that the callback
// receives, or NO_CALLBACK.
static uint32_t notifyAndGetReason(uint32_t mask, const DiscoveryNotification& notification, bool changed)
{
    const std::atomic<bool> hasDiscoveryEnded = false;
    uint32_t receivedReason = NO_CALLBACK;
    DiscoveryListener listener;
    listener.Register([](uint32_t reason, void* receivedReason) { *static_cast<uint32_t*>(receivedReason) = reason; },
                      mask, &receivedReason);
    listener.Notify(notification, changed, hasDiscoveryEnded);
    return receivedReason;
}

TEST(DiscoveryListener, MaskDecidesWhichNotificationsTheCallbackReceives)
{
    // Each row contains a notification, and the reason that a callback must receive for each mask:
    // - FORCED selects the end of requested cycles, even if they have found no change.
    // - CHANGED selects only the changes that other cycles find.
    // - Each mask except 0 selects intermediate updates.
    // - EVERY selects all notifications.
    constexpr uint32_t EVERY = DISC_REASON_EVERY, FORCED = DISC_REASON_FORCED, CHANGED = DISC_REASON_CHANGED,
                       DIRECTED = DISC_REASON_DIRECTED, INTERMEDIATE = DISC_REASON_INTERMEDIATE;
    constexpr uint32_t ALL = EVERY | FORCED | CHANGED | DIRECTED;
    const struct {
        const char* what;
        const DiscoveryNotification& notification;
        bool changed;
        // The expected reasons, by the mask of the callback
        uint32_t noMask, every, forced, changes, directed, everyAndDirected, all;
    } cases[] = {
        {.what = "a cycle",
         .notification = CYCLE_NOTIFICATION,
         .changed = false,
         .noMask = NO_CALLBACK,
         .every = EVERY,
         .forced = NO_CALLBACK,
         .changes = NO_CALLBACK,
         .directed = NO_CALLBACK,
         .everyAndDirected = EVERY,
         .all = EVERY},
        {.what = "a change",
         .notification = CHANGE_NOTIFICATION,
         .changed = true,
         .noMask = NO_CALLBACK,
         .every = EVERY | CHANGED,
         .forced = NO_CALLBACK,
         .changes = CHANGED,
         .directed = NO_CALLBACK,
         .everyAndDirected = EVERY | CHANGED,
         .all = EVERY | CHANGED},
        {.what = "a requested cycle",
         .notification = REQUESTED_CYCLE_NOTIFICATION,
         .changed = false,
         .noMask = NO_CALLBACK,
         .every = EVERY | FORCED,
         .forced = FORCED,
         .changes = NO_CALLBACK,
         .directed = NO_CALLBACK,
         .everyAndDirected = EVERY | FORCED,
         .all = EVERY | FORCED},
        {.what = "a requested cycle with a change",
         .notification = REQUESTED_CYCLE_NOTIFICATION,
         .changed = true,
         .noMask = NO_CALLBACK,
         .every = EVERY | FORCED | CHANGED,
         .forced = FORCED | CHANGED,
         .changes = NO_CALLBACK,
         .directed = NO_CALLBACK,
         .everyAndDirected = EVERY | FORCED | CHANGED,
         .all = EVERY | FORCED | CHANGED},
        // The reason of an intermediate update always contains CHANGED, even if `changed` is false.
        {.what = "an intermediate update",
         .notification = INTERMEDIATE_NOTIFICATION,
         .changed = false,
         .noMask = NO_CALLBACK,
         .every = INTERMEDIATE | CHANGED,
         .forced = INTERMEDIATE | CHANGED,
         .changes = INTERMEDIATE | CHANGED,
         .directed = INTERMEDIATE | CHANGED,
         .everyAndDirected = INTERMEDIATE | CHANGED,
         .all = INTERMEDIATE | CHANGED},
        {.what = "a requested port",
         .notification = PORT_NOTIFICATION,
         .changed = false,
         .noMask = NO_CALLBACK,
         .every = EVERY | DIRECTED,
         .forced = NO_CALLBACK,
         .changes = NO_CALLBACK,
         .directed = DIRECTED,
         .everyAndDirected = EVERY | DIRECTED,
         .all = EVERY | DIRECTED},
        {.what = "a requested port that has changed",
         .notification = PORT_NOTIFICATION,
         .changed = true,
         .noMask = NO_CALLBACK,
         .every = EVERY | DIRECTED | CHANGED,
         .forced = NO_CALLBACK,
         .changes = NO_CALLBACK,
         .directed = DIRECTED | CHANGED,
         .everyAndDirected = EVERY | DIRECTED | CHANGED,
         .all = EVERY | DIRECTED | CHANGED},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.what);
        const auto reasonForMask = [&](uint32_t mask) {
            return notifyAndGetReason(mask, row.notification, row.changed);
        };
        EXPECT_EQ(reasonForMask(0), row.noMask);
        EXPECT_EQ(reasonForMask(EVERY), row.every);
        EXPECT_EQ(reasonForMask(FORCED), row.forced);
        EXPECT_EQ(reasonForMask(CHANGED), row.changes);
        EXPECT_EQ(reasonForMask(DIRECTED), row.directed);
        EXPECT_EQ(reasonForMask(EVERY | DIRECTED), row.everyAndDirected);
        EXPECT_EQ(reasonForMask(ALL), row.all);
    }
}
