#include "simulation/adapters/Driver.h"

#include <mutex>

#include "simulation/adapters/Control.h"

namespace sim {
namespace {

void updateDriverCounters(Port& port, Change change)
{
    std::lock_guard lock(port);
    DriverRecord& driver = getDriverRecord(port);
    if (change == Change::Driver)
        driver = {.reloadCount = driver.reloadCount + 1, .linkTransitions = 0};
    else if (change == Change::Link)
        ++driver.linkTransitions;
}
const OnChange onChange(updateDriverCounters);

}  // namespace

DriverRecord& getDriverRecord(const Port& port)
{
    return port.record<DriverRecord>("driver");
}

uint8_t getDriverInstance(const Port& port)
{
    return static_cast<uint8_t>(port.getNumericSetting("driver-instance", static_cast<uint64_t>(port->board)));
}

}  // namespace sim
