// The one who is told about discovery.
#pragma once

#include <atomic>
#include <mutex>

#include "hbadisc.h"

struct DiscoveryNotification {
    uint32_t reason;    // HbaDiscReason
    uint32_t maskBits;  // masks with one of these bits ask for it; those with DISC_REASON_EVERY do, too
    const char* logLine;
};
constexpr DiscoveryNotification CYCLE_NOTIFICATION = {0, 0, "Doing discovery callback (no change)"};
constexpr DiscoveryNotification CHANGE_NOTIFICATION = {DISC_REASON_CHANGED, DISC_REASON_CHANGED, "Doing Update discovery callback"};
constexpr DiscoveryNotification REQUESTED_CYCLE_NOTIFICATION = {DISC_REASON_FORCED, DISC_REASON_FORCED,
                                                   "Doing forced discovery callback"};
constexpr DiscoveryNotification INTERMEDIATE_NOTIFICATION = {DISC_REASON_INTERMEDIATE | DISC_REASON_CHANGED, ~0u,
                                           "Doing intermediate update discovery callback"};
constexpr DiscoveryNotification PORT_NOTIFICATION = {DISC_REASON_DIRECTED, DISC_REASON_DIRECTED,
                                        "Directed Discovery - doing callback"};

class DiscoveryListener {
public:
    // Replaces the one before; waits while that one is being told something.
    void Register(HbaDiscCallBack callback, uint32_t mask, void* userArgument);
    // Nothing is told once the discovery that the news come from has ended.
    void Notify(const DiscoveryNotification& news, bool changed, const std::atomic<bool>& ended, const HBA_NAME* port = nullptr);
    void WaitForCallback();  // until a callback that runs has returned

private:
    std::recursive_mutex m_lock;  // one callback at a time; it may register another one
    HbaDiscCallBack m_callback = nullptr;
    uint32_t m_mask = 0;
    void* m_userArgument = nullptr;
};
