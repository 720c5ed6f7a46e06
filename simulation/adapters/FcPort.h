// What a Fibre Channel port of the simulated host tells of itself: the HBA API hands it on and sysfs shows it, so the
// two always agree.
#pragma once

#include "HbaApi.h"

#include "simulation/adapters/Store.h"
#include "simulation/adapters/Targets.h"

namespace sim {

// A Fibre Channel port, or the Fibre Channel function of a converged adapter.
bool isFcPort(const Port& port);

// Its link is up and its adapter at work.
bool isOnline(const Port& port);

void fillHbaAdapterAttributes(const Port& port, HBA_ADAPTERATTRIBUTES& attributes);
void fillHbaPortAttributes(Port& port, HBA_PORTATTRIBUTES& attributes);
void fillHbaPortAttributes(Port& port, const Target& remote, HBA_PORTATTRIBUTES& attributes);

// The port's counters. They stand still: they begin with what the scenario gives for "statistics.TxFrames" and the
// like, or with values that all differ, and change when a test writes them.
HBA_PORTSTATISTICS& portStatistics(const Port& port);

}  // namespace sim
