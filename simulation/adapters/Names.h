// The world-wide names of a port: the names in its flash, and volatile names, which are lost when the power is switched
// off. PortState contains the names that the port uses now. They change when the driver is loaded.
#pragma once

#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

// The non-volatile parameters in the format of the adapter. The names are big-endian.
struct NvParameters {
    uint8_t wwpn[8];
    uint8_t wwnn[8];
    uint8_t hardAlpa;  // 0 for none
    uint8_t preferredId[3];
};
static_assert(sizeof(NvParameters) == 20);

const NvParameters& flashNames(const Port& port);
// Returns false if the scenario says "flash-names = none" and no names have been written. The port then uses its
// factory names.
bool hasFlashNames(const Port& port);
void writeFlashNames(const Port& port, const NvParameters& parameters);

// Returns the names that the port will use when the driver is loaded: the volatile names if there are any, otherwise
// the names in the flash.
const NvParameters& nextNames(const Port& port);
// Sets the volatile names. If all parameters are zero, the volatile names are removed.
void writeVolatileNames(const Port& port, const NvParameters& parameters);

}  // namespace sim
