// Takes simulated adapters out of service, puts them back into service, and restarts them.
#pragma once

#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

// Returns CLOCK_MONOTONIC in nanoseconds. All times of the simulated adapters use this clock.
uint64_t steadyTimeNs();

// Returns the current state. Do not read PortState::adapter instead: this member still has the value Restarting after
// the end of a restart.
AdapterState getCurrentAdapterState(const Port& port);

// Returns the current state: Online, Offline, WarmStart or Dead. During a restart, returns the state that the adapter
// will have after the restart. The link is up only if this state is Online.
AdapterState getAdapterStateAfterRestart(const Port& port);
// Sets the state to Online, Offline, WarmStart or Dead, and brings the link up or down. During a restart, the adapter
// gets this state at the end of the restart.
void setAdapterState(Port& port, AdapterState state);

// Starts a restart, and does not wait for its end. The scenario can set the duration with "restart-ms", and the
// additional duration of the self test with "self-test-ms".
void restartAdapter(Port& port, bool selfTest);

// Waits until the restart has finished, but not longer than maxMs milliseconds. Do not hold the lock of the port.
void waitForRestart(const Port& port, uint32_t maxMs);

}  // namespace sim
