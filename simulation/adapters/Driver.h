// The data that the simulated driver has for each port.
#pragma once

#include "simulation/adapters/Store.h"

namespace sim {

struct DriverRecord {
    uint32_t reloadCount;
    uint32_t linkTransitions;  // how often the link has gone up or down since the driver was loaded
};
DriverRecord& getDriverRecord(const Port& port);

// Returns the number N of the name frfcN, by which the configuration file of the driver identifies the port. This is
// the board number, or the value of "driver-instance" in the scenario.
uint8_t getDriverInstance(const Port& port);

}  // namespace sim
