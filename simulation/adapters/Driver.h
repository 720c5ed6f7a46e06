// What the driver of a port knows since it was loaded.
#pragma once

#include "simulation/adapters/Store.h"

namespace sim {

struct DriverRecord {
    uint32_t reloadCount;      // beyond the first
    uint32_t linkTransitions;  // how often the link went up or down
};
DriverRecord& driverRecordOf(const Port& port);

// The number N by which the driver's configuration file names the port, frfcN: its board number, unless the scenario
// says "driver-instance = N".
uint8_t driverInstanceOf(const Port& port);

}  // namespace sim
