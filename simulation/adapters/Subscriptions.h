// Calls functions of this process when a port reports an event, even if another process has caused the event. One
// thread makes all of these calls. The first subscription starts this thread.
#pragma once

#include <functional>

#include "simulation/adapters/Control.h"

namespace sim {

// Calls the function for each event of the port. Returns a number for unsubscribeFromEvents(), which is never 0 and
// never used again.
uint32_t subscribeToEvents(const Port& port, std::function<void(const Event&)> function);

// Ends a subscription, and waits until its function has returned, except if this function itself makes the call. Do not
// hold the lock of the port, because the function may need it. Returns false if there is no such subscription.
bool unsubscribeFromEvents(const Port& port, uint32_t id);

}  // namespace sim
