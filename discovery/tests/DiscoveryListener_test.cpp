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
    // Each row contains a notification, and the reasons that callbacks with different masks must receive:
    // - EVERY selects all notifications, also together with other flags.
    // - FORCED selects the end of requested cycles, even if they have found no change.
    // - CHANGED selects only the changes that other cycles find.
    // - DIRECTED selects the ports that were read on request.
    // - Each mask except 0 selects intermediate updates.
    constexpr uint32_t EVERY = DISC_REASON_EVERY, FORCED = DISC_REASON_FORCED, CHANGED = DISC_REASON_CHANGED,
                       DIRECTED = DISC_REASON_DIRECTED, INTERMEDIATE = DISC_REASON_INTERMEDIATE;
    constexpr uint32_t ALL = EVERY | FORCED | CHANGED | DIRECTED;
    const struct {
        const char* what;
        const DiscoveryNotification& notification;
        bool changed;
        // The expected reasons, by the mask of the callback
        uint32_t every, forced = NO_CALLBACK, changes = NO_CALLBACK, directed = NO_CALLBACK;
    } cases[] = {
        {.what = "a cycle", .notification = CYCLE_NOTIFICATION, .changed = false, .every = EVERY},
        {.what = "a change",
         .notification = CHANGE_NOTIFICATION,
         .changed = true,
         .every = EVERY | CHANGED,
         .changes = CHANGED},
        {.what = "a requested cycle",
         .notification = REQUESTED_CYCLE_NOTIFICATION,
         .changed = false,
         .every = EVERY | FORCED,
         .forced = FORCED},
        {.what = "a requested cycle with a change",
         .notification = REQUESTED_CYCLE_NOTIFICATION,
         .changed = true,
         .every = EVERY | FORCED | CHANGED,
         .forced = FORCED | CHANGED},
        // The reason of an intermediate update always contains CHANGED, even if `changed` is false.
        {.what = "an intermediate update",
         .notification = INTERMEDIATE_NOTIFICATION,
         .changed = false,
         .every = INTERMEDIATE | CHANGED,
         .forced = INTERMEDIATE | CHANGED,
         .changes = INTERMEDIATE | CHANGED,
         .directed = INTERMEDIATE | CHANGED},
        {.what = "a requested port",
         .notification = PORT_NOTIFICATION,
         .changed = false,
         .every = EVERY | DIRECTED,
         .directed = DIRECTED},
        {.what = "a requested port that has changed",
         .notification = PORT_NOTIFICATION,
         .changed = true,
         .every = EVERY | DIRECTED | CHANGED,
         .directed = DIRECTED | CHANGED},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.what);
        const auto reasonForMask = [&](uint32_t mask) {
            return notifyAndGetReason(mask, row.notification, row.changed);
        };
        EXPECT_EQ(reasonForMask(0), NO_CALLBACK);
        EXPECT_EQ(reasonForMask(EVERY), row.every);
        EXPECT_EQ(reasonForMask(EVERY | DIRECTED), row.every);
        EXPECT_EQ(reasonForMask(ALL), row.every);
        EXPECT_EQ(reasonForMask(FORCED), row.forced);
        EXPECT_EQ(reasonForMask(CHANGED), row.changes);
        EXPECT_EQ(reasonForMask(DIRECTED), row.directed);
    }
}
