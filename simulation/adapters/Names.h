// World-wide names of a port: those in its flash, those set until power is lost, and which of them are in use
// (PortState). The driver takes up new ones when it is loaded.
#pragma once

#include <cstdint>

#include "simulation/adapters/Store.h"

namespace sim {

// The non-volatile parameters, as the adapter counts them; names most significant byte first.
struct NvParameters {
    uint8_t wwpn[8];
    uint8_t wwnn[8];
    uint8_t hardAlpa;  // 0: none
    uint8_t preferredId[3];
};
static_assert(sizeof(NvParameters) == 20);

const NvParameters& flashNames(const Port& port);
// False until names are written, where the scenario says "flash-names = none"; the port then runs with the factory's.
bool hasFlashNames(const Port& port);
void writeFlashNames(const Port& port, const NvParameters& parameters);

// What the port runs with after the next start of its driver: the volatile ones, if there are any.
const NvParameters& nextNames(const Port& port);
// Parameters that are all zero take the volatile ones back.
void writeVolatileNames(const Port& port, const NvParameters& parameters);

}  // namespace sim
