// What a Fibre Channel port of the simulated host tells of itself: the HBA API hands it on and sysfs shows it, so the
// two always agree.
#pragma once

#include "HbaApi.h"

#include "platform/adapters/Store.h"

namespace sim {

// A Fibre Channel port, or the Fibre Channel function of a converged adapter.
bool isFcPort(const Port& port);

// Its link is up and its adapter at work.
bool isOnline(const Port& port);

void adapterAttributes(const Port& port, HBA_ADAPTERATTRIBUTES& attributes);
void portAttributes(Port& port, HBA_PORTATTRIBUTES& attributes);

// The bit of a speed in Gbit/s among the port-speed bits of the HBA API; 0 for a speed that it has no bit for.
HBA_PORTSPEED speedBit(uint32_t gbit);

// Speed bits as a text: "8 Gbit, 16 Gbit".
std::string speedText(HBA_PORTSPEED bits);

}  // namespace sim
