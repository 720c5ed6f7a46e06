// Whether the adapter works: taken offline, restarted, back again. Control registers and the calls that change it.
#pragma once

#include <cstdint>

#include "platform/adapters/Store.h"

namespace sim {

// The port's state now; a restart ends by itself.
AdapterState stateOf(const Port& port);

// Restarts the adapter. With the self test it takes longer. It comes back in the state that it is in now.
void restart(Port& port, bool selfTest);

// Waits until the adapter is up again, at most so many ms. Called without the port's lock.
void waitForRestart(const Port& port, uint32_t ms);

}  // namespace sim
