// The attributes of a simulated Fibre Channel port. The HBA API and sysfs both use these functions, so they always
// report the same values.
#pragma once

#include "HbaApi.h"

#include "simulation/adapters/Store.h"
#include "simulation/adapters/Targets.h"

namespace sim {

// Returns true for a Fibre Channel port, and for the FCoE function of a converged adapter.
bool isFcPort(const Port& port);

// Returns whether the link is up and the adapter is in service.
bool isOnline(const Port& port);

void fillHbaAdapterAttributes(const Port& port, HBA_ADAPTERATTRIBUTES& attributes);
void fillHbaPortAttributes(Port& port, HBA_PORTATTRIBUTES& attributes);
void fillHbaPortAttributes(Port& port, const Target& remote, HBA_PORTATTRIBUTES& attributes);

// Returns the counters of the port. Tests can change them. A scenario can set their first values, for example with
// "statistics.TxFrames = 5".
HBA_PORTSTATISTICS& portStatistics(const Port& port);

// Changes a counter of the port, for example "TxFrames". Returns false if there is no counter with this name.
bool setCounter(const Port& port, std::string_view name, HBA_INT64 value);

}  // namespace sim
