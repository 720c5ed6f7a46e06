// The one who is told about discovery.
#pragma once

#include <atomic>
#include <mutex>

#include "hbadisc.h"

struct DiscoveryNews {
    uint32_t reason;    // HbaDiscReason
    uint32_t wantedBy;  // masks with one of these bits ask for it; those with DISC_REASON_EVERY do, too
    const char* logLine;
};
constexpr DiscoveryNews NEWS_OF_CYCLE = {0, 0, "Doing discovery callback (no change)"};
constexpr DiscoveryNews NEWS_OF_CHANGE = {DISC_REASON_CHANGED, DISC_REASON_CHANGED, "Doing Update discovery callback"};
constexpr DiscoveryNews NEWS_OF_REQUESTED_CYCLE = {DISC_REASON_FORCED, DISC_REASON_FORCED,
                                                   "Doing forced discovery callback"};
constexpr DiscoveryNews NEWS_IN_BETWEEN = {DISC_REASON_INTERMEDIATE | DISC_REASON_CHANGED, ~0u,
                                           "Doing intermediate update discovery callback"};
constexpr DiscoveryNews NEWS_OF_PORT = {DISC_REASON_DIRECTED, DISC_REASON_DIRECTED,
                                        "Directed Discovery - doing callback"};

class DiscoveryListener {
public:
    // Replaces the one before; waits while that one is being told something.
    void Register(HbaDiscCallBack callback, uint32_t mask, void* userArgument);
    // Nothing is told once the discovery that the news come from has ended.
    void Tell(const DiscoveryNews& news, bool changed, const std::atomic<bool>& ended, const HBA_NAME* port = nullptr);
    void WaitUntilTold();  // until a callback that runs has returned

private:
    std::recursive_mutex m_lock;  // one callback at a time; it may register another one
    HbaDiscCallBack m_callback = nullptr;
    uint32_t m_mask = 0;
    void* m_userArgument = nullptr;
};
