#include "simulation/adapters/Names.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "simulation/adapters/Control.h"

namespace sim {
namespace {

struct NameRecord {
    uint8_t isInitialized;  // 1 after the names were copied from the scenario
    uint8_t hasVolatileNames;
    uint8_t hasWrittenFlash;  // 1 after names were written to the flash
    NvParameters flashNames;
    NvParameters volatileNames;
};

NameRecord& getStoredPortNames(const Port& port)
{
    NameRecord& record = port.record<NameRecord>("names");
    if (record.isInitialized)
        return record;
    // At first, the flash contains the names that the port uses.
    memcpy(record.flashNames.wwpn, port->wwpn, sizeof port->wwpn);
    memcpy(record.flashNames.wwnn, port->wwnn, sizeof port->wwnn);
    record.isInitialized = 1;
    return record;
}

// When the driver is loaded, the port starts to use the names that were written after the previous load.
void activateStoredPortNames(Port& port, Change change)
{
    if (change != Change::PowerOn && change != Change::Driver)
        return;
    bool renamed;
    {
        std::lock_guard lock(port);
        NameRecord& record = getStoredPortNames(port);
        // An adapter without power loses its volatile names.
        if (change == Change::PowerOn)
            record.hasVolatileNames = 0;
        const NvParameters& next = getNamesForNextDriverLoad(port);
        renamed = memcmp(port->wwpn, next.wwpn, sizeof next.wwpn) || memcmp(port->wwnn, next.wwnn, sizeof next.wwnn);
        memcpy(port->wwpn, next.wwpn, sizeof next.wwpn);
        memcpy(port->wwnn, next.wwnn, sizeof next.wwnn);
    }
    if (renamed)
        notifyChange(port, Change::Names);
}
const OnChange onChange(activateStoredPortNames);

}  // namespace

const NvParameters& readNvParametersFromFlash(const Port& port)
{
    return getStoredPortNames(port).flashNames;
}

bool hasPortNamesInFlash(const Port& port)
{
    return getStoredPortNames(port).hasWrittenFlash || port.setting("flash-names") != "none";
}

void writeNvParametersToFlash(const Port& port, const NvParameters& parameters)
{
    getStoredPortNames(port).flashNames = parameters;
    getStoredPortNames(port).hasWrittenFlash = 1;
}

const NvParameters& getNamesForNextDriverLoad(const Port& port)
{
    const NameRecord& record = getStoredPortNames(port);
    return record.hasVolatileNames ? record.volatileNames : record.flashNames;
}

void writeVolatileNames(const Port& port, const NvParameters& parameters)
{
    NameRecord& record = getStoredPortNames(port);
    const auto* bytes = reinterpret_cast<const uint8_t*>(&parameters);
    // If all bytes are 0, the port shall use the names in its flash again.
    record.hasVolatileNames = std::any_of(bytes, bytes + sizeof parameters, [](uint8_t byte) { return byte != 0; });
    record.volatileNames = parameters;
}

}  // namespace sim
