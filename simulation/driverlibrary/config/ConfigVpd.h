// What is written into an adapter when it is made.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "simulation/adapters/Store.h"

namespace sim {

// The value of a keyword of the vital product data: PN, EC, SN, VG (ends with the vendor id of some server makers), V1
// description, V2 model, V3 program types, V4 port. The scenario replaces one with "vpd.KEYWORD = TEXT"; an empty one
// is not there. "vpd.further = Z1 one Z2 two" adds others, of any two bytes.
std::string vpdValueOf(const Port& port, const char* keyword);

// An adapter has vital product data unless the scenario says "vpd = none".
bool hasVpd(const Port& port);

// All of them as PCI defines them; empty when there are none.
std::vector<uint8_t> vpdOf(const Port& port);

// EEPROM of the field-replaceable unit.
inline constexpr size_t FRU_SIZE = 1536;
std::vector<uint8_t> fruOf(const Port& port);

}  // namespace sim
