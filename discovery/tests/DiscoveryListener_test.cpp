#include "discovery/DiscoveryListener.h"

#include <gtest/gtest.h>

// The reason that a listener with this mask gets; 0: none.
static uint32_t reasonFor(uint32_t mask, const DiscoveryNotification& news, bool changed)
{
    const std::atomic<bool> ended = false;
    uint32_t heard = 0;
    DiscoveryListener listener;
    listener.Register([](uint32_t reason, void* heard) { *static_cast<uint32_t*>(heard) = reason; }, mask, &heard);
    listener.Notify(news, changed, ended);
    return heard;
}

TEST(DiscoveryListener, HearsWhatItsMaskAsksFor)
{
    constexpr uint32_t MASKS[] = {0, 1, 2, 4, 8, 9, 15};
    const struct {
        const char* what;
        const DiscoveryNotification& news;
        bool changed;
        uint32_t reasons[std::size(MASKS)];
    } cases[] = {
        {"a cycle", CYCLE_NOTIFICATION, false, {0, 1, 0, 0, 0, 1, 1}},
        {"a change", CHANGE_NOTIFICATION, true, {0, 5, 0, 4, 0, 5, 5}},
        {"a requested cycle", REQUESTED_CYCLE_NOTIFICATION, false, {0, 3, 2, 0, 0, 3, 3}},
        {"a requested cycle with a change", REQUESTED_CYCLE_NOTIFICATION, true, {0, 7, 6, 0, 0, 7, 7}},
        {"progress", INTERMEDIATE_NOTIFICATION, false, {0, 20, 20, 20, 20, 20, 20}},
        {"a requested port", PORT_NOTIFICATION, false, {0, 9, 0, 0, 8, 9, 9}},
        {"a requested port that changed", PORT_NOTIFICATION, true, {0, 13, 0, 0, 12, 13, 13}},
    };
    for (const auto& row : cases)
        for (size_t i = 0; i < std::size(MASKS); ++i)
            EXPECT_EQ(reasonFor(MASKS[i], row.news, row.changed), row.reasons[i]) << row.what << ", mask " << MASKS[i];
}
