// The data that the factory has written into an adapter: the vital product data (VPD), and the EEPROM with the data of
// the field-replaceable unit (FRU).
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "simulation/adapters/Store.h"

namespace sim {

// Returns the value of a keyword in the VPD:
//
//     PN  part number               V1  description
//     EC  version of the adapter    V2  model
//     SN  serial number             V3  types of programs
//     VG  text of a server maker    V4  number of the port
//
// The scenario can replace a value with "vpd.KEYWORD = TEXT". An empty text removes the keyword. The setting
// "vpd.further = Z1 one Z2 two" adds the keywords Z1 and Z2.
std::string getVpdValue(const Port& port, const char* keyword);

// Returns false if the scenario contains "vpd = none".
bool hasVpd(const Port& port);

// Returns the whole VPD in the format of the PCI standard. Returns an empty vector if the adapter has no VPD.
std::vector<uint8_t> makeVpd(const Port& port);

inline constexpr size_t FRU_SIZE = 1536;
// Returns the content of the EEPROM.
std::vector<uint8_t> makeFruEepromImage(const Port& port);

}  // namespace sim
