// The state of an adapter: in service, out of service, or restarting.
#pragma once

#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

// Returns CLOCK_MONOTONIC in nanoseconds. All times of the simulated adapters use this clock.
uint64_t steadyTimeNs();

// Returns the current state. Use this function instead of PortState::adapter, which still says "Restarting" after the
// end of a restart.
AdapterState adapterStateOf(const Port& port);

// The state that the driver has requested: Online, Offline, WarmStart or Dead. It does not change while the adapter
// restarts. The link is up only if the state is Online.
AdapterState getRequestedState(const Port& port);
void setEnvironment(Port& port, AdapterState state);

// Restarts the adapter. The scenario can set the duration with "restart-ms", and the additional duration of the self
// test with "self-test-ms".
void restartAdapter(Port& port, bool selfTest);

// Waits until the restart has finished, but not longer than this number of milliseconds. Do not hold the lock of the
// port.
void waitForRestart(const Port& port, uint32_t ms);

}  // namespace sim
