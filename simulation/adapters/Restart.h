// Whether an adapter works: driven by its driver, taken offline by it, or restarting.
#pragma once

#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

// CLOCK_MONOTONIC in nanoseconds, as all times of adapters count.
uint64_t steadyTimeNs();

// The state now: a restart ends by itself. PortState knows only how it was when somebody asked last.
AdapterState adapterStateOf(const Port& port);

// What the driver does with the adapter: Online, Offline, WarmStart or Dead, also while it restarts. The link is up
// only while it is Online.
AdapterState environmentOf(const Port& port);
void setEnvironment(Port& port, AdapterState state);

// Restarts the adapter; with the self test it takes longer. "restart-ms" and "self-test-ms" say how long.
void restartAdapter(Port& port, bool selfTest);

// Waits until the adapter is up again, at most so many ms. Called without the port's lock.
void waitForRestart(const Port& port, uint32_t ms);

}  // namespace sim
