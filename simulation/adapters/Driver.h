// The data that the simulated driver has for each port.
#pragma once

#include <optional>
#include <string>
#include <vector>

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

// Returns the lines of the driver's configuration file that can contain parameters, without their comments. Later
// drivers share the file with other drivers, so only the lines for this driver count.
std::vector<std::string> readDriverParameterLines(const Port& port);
// Returns the value that these lines contain for a parameter. Ignores values that are not between `low` and `high`. A
// line for this port has priority over other lines.
std::optional<uint32_t> findConfiguredParameterValue(const std::vector<std::string>& lines, const Port& port,
                                                     const char* parameter, uint32_t low, uint32_t high);

}  // namespace sim
