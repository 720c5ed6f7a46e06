#include "simulation/adapters/Oas.h"

#include <mutex>

#include "simulation/adapters/Control.h"

namespace sim {

OasRecord& getOasRecord(const Port& port)
{
    return port.record<OasRecord>("oas");
}

// Replaces the current list by the configured list when the driver is loaded.
static void activateConfiguredLunList(Port& port, Change change)
{
    if (change != Change::Driver)
        return;
    std::lock_guard lock(port);
    OasRecord& oas = getOasRecord(port);
    for (uint32_t i = 0; i < oas.count; ++i)
        oas.entries[i].settings[KDL_OAS_CURRENT] = oas.entries[i].settings[KDL_OAS_CONFIGURED];
}
static const OnChange onChange(activateConfiguredLunList);

}  // namespace sim
