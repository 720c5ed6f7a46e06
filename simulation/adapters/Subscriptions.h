// Functions that are called for the events of a port, whichever process causes them. One thread of this process,
// started with the first subscription, calls them all.
#pragma once

#include <functional>

#include "simulation/adapters/Control.h"

namespace sim {

// Returns a number that is never 0 and never repeats.
uint32_t subscribe(const Port& port, std::function<void(const Event&)> function);

// Afterwards the function is not called any more, and has returned unless it is the one that calls this. Called without
// the port's lock, which a function that is waited for may need. False when the port has no such subscription.
bool unsubscribe(const Port& port, uint32_t id);

}  // namespace sim
