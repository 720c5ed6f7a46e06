// Data that the factory writes into an adapter: vital product data (VPD), and the EEPROM of the field-replaceable unit
// (FRU).
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "simulation/adapters/Store.h"

namespace sim {

// Returns the value of a keyword of the VPD. Keywords: PN part number, EC version of the adapter, SN serial number, VG
// (its text ends with the vendor id of some server makers), V1 description, V2 model, V3 program types, V4 port number.
//
// The scenario replaces a value with "vpd.KEYWORD = TEXT". Keywords without a value do not appear in the VPD. The
// setting "vpd.further = Z1 one Z2 two" adds the keywords Z1 and Z2. Their names can be any two bytes.
std::string vpdValueOf(const Port& port, const char* keyword);

// Returns false if the scenario says "vpd = none".
bool hasVpd(const Port& port);

// Returns the whole VPD in the format that PCI defines. Returns nothing if the adapter has no VPD.
std::vector<uint8_t> vpdOf(const Port& port);

// EEPROM of the field-replaceable unit.
inline constexpr size_t FRU_SIZE = 1536;
std::vector<uint8_t> fruOf(const Port& port);

}  // namespace sim
