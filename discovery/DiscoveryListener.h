// Calls the callback that a program has registered for events of discovery.
#pragma once

#include <atomic>
#include <mutex>

#include "hbadisc.h"

struct DiscoveryNotification {
    uint32_t reason;    // the HbaDiscReason flags that the callback receives
    uint32_t maskBits;  // the callback is called if its mask contains one of these flags, or DISC_REASON_EVERY
    const char* logLine;
};
constexpr DiscoveryNotification CYCLE_NOTIFICATION = {0, 0, "Doing discovery callback (no change)"};
constexpr DiscoveryNotification CHANGE_NOTIFICATION = {DISC_REASON_CHANGED, DISC_REASON_CHANGED,
                                                       "Doing Update discovery callback"};
constexpr DiscoveryNotification REQUESTED_CYCLE_NOTIFICATION = {DISC_REASON_FORCED, DISC_REASON_FORCED,
                                                                "Doing forced discovery callback"};
constexpr uint32_t ANY_MASK_BIT = ~0u;
constexpr DiscoveryNotification INTERMEDIATE_NOTIFICATION = {
    DISC_REASON_INTERMEDIATE | DISC_REASON_CHANGED, ANY_MASK_BIT, "Doing intermediate update discovery callback"};
constexpr DiscoveryNotification PORT_NOTIFICATION = {DISC_REASON_DIRECTED, DISC_REASON_DIRECTED,
                                                     "Directed Discovery - doing callback"};

class DiscoveryListener {
public:
    // Replaces the callback that was registered before. If that callback is running on another thread, the function
    // waits for its end.
    void Register(HbaDiscCallBack callback, uint32_t mask, void* userArgument);
    // Calls the callback if its mask contains the bits for this notification. If `changed` is true, the callback also
    // receives DISC_REASON_CHANGED. Does nothing if discovery has ended.
    void Notify(const DiscoveryNotification& notification, bool changed, const std::atomic<bool>& ended,
                const HBA_NAME* port = nullptr);
    void WaitForEndOfCallback();  // returns when no callback is running

private:
    std::recursive_mutex m_lock;  // allows one callback at a time; recursive, because a callback may call Register()
    HbaDiscCallBack m_callback = nullptr;
    uint32_t m_mask = 0;
    void* m_userArgument = nullptr;
};
