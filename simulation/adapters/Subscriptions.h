// Calls functions of this process when a port reports an event, even if another process has caused the event. One
// thread makes all of these calls. The first subscription starts this thread.
#pragma once

#include <functional>

#include "simulation/adapters/Control.h"

namespace sim {

// Calls the function for each event of the port. Returns a number for unsubscribeFromEvents(), which is never 0 and
// never used again.
uint32_t subscribeToEvents(const Port& port, std::function<void(const Event&)> function);

// Ends a subscription. If the function is running, waits until it has returned, except if the function itself has
// called unsubscribeFromEvents(). Do not hold the lock of the port, because the function may need it. Returns false if
// the port has no subscription with this number.
bool unsubscribeFromEvents(const Port& port, uint32_t id);

}  // namespace sim
