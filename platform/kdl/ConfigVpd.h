// What is written into an adapter when it is made.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/adapters/Store.h"

namespace sim {

// PCI vital product data: identifier string, read-only keywords (PN, SN, EC, VG, V0 to V4, RV) and one that can be
// written. Empty when the scenario says "vpd = none".
std::vector<uint8_t> vpdOf(const Port& port);

// EEPROM of the field-replaceable unit, 1536 bytes.
inline constexpr size_t FRU_SIZE = 1536;
std::vector<uint8_t> fruOf(const Port& port);

}  // namespace sim
