#include "discovery/DiscoveryListener.h"

#include "discovery/DiscLog.h"

void DiscoveryListener::Register(HbaDiscCallBack callback, uint32_t mask, void* userArgument)
{
    std::lock_guard lock(m_lock);
    m_callback = callback;
    m_mask = mask;
    m_userArgument = userArgument;
}

void DiscoveryListener::Notify(const DiscoveryNotification& notification, bool changed, const std::atomic<bool>& ended,
                               const HBA_NAME* port)
{
    std::lock_guard lock(m_lock);
    if (ended || !m_callback || !(m_mask & (notification.maskBits | DISC_REASON_EVERY)))
        return;
    uint32_t reason = notification.reason;
    if (changed)
        reason |= DISC_REASON_CHANGED;
    // A callback with DISC_REASON_EVERY in its mask receives all events. hbadisc.h promises that the reason then
    // contains this flag, too, except for intermediate updates.
    if (!(reason & DISC_REASON_INTERMEDIATE))
        reason |= m_mask & DISC_REASON_EVERY;
    disco_printf(DISC_LOG_IN_BAND | DISC_LOG_OOB, port, "%s", notification.logLine);
    m_callback(reason, m_userArgument);
}

void DiscoveryListener::WaitForEndOfCallback()
{
    std::lock_guard lock(m_lock);  // Notify() holds this mutex while the callback is running
}
