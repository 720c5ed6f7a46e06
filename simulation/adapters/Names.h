// The world-wide names that a port will use when the driver is loaded again. PortState contains the current names.
//
// A program can set volatile names. They replace the names in the flash until the power is switched off.
#pragma once

#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

// The names and addresses of a port in the format of the adapter (the "non-volatile parameters"). The names are
// big-endian.
struct NvParameters {
    uint8_t wwpn[8];
    uint8_t wwnn[8];
    uint8_t hardAlpa;  // 0 for none
    uint8_t preferredId[3];
};
static_assert(sizeof(NvParameters) == 20);

const NvParameters& readNvParametersFromFlash(const Port& port);
// Returns false if the scenario says "flash-names = none" and no names have been written. The port then uses its
// factory names.
bool hasPortNamesInFlash(const Port& port);
void writeNvParametersToFlash(const Port& port, const NvParameters& parameters);

// Returns the volatile names if there are any, otherwise the names in the flash.
const NvParameters& getNamesForNextDriverLoad(const Port& port);
// Sets the volatile names. If all bytes of `parameters` are zero, removes the volatile names.
void writeVolatileNames(const Port& port, const NvParameters& parameters);

}  // namespace sim
