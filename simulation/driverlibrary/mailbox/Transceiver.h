// The optical module in a port: its two pages of 256 bytes, at the addresses 0xA0 and 0xA2.
#pragma once

#include <cstdint>
#include <vector>

#include "simulation/adapters/Store.h"

namespace sim {

// As the adapter hands it out; false when there is none. Each lane of an adapter has a module of its own. A scenario
// says:
//
//   transceiver = sfp | qsfp | none        and "transceiver.2" the same of one lane
//   transceiver.failing = A0 | A2          this page cannot be read
//   transceiver.garbled = A0 | A2          its texts are noise
bool readTransceiver(const Port& port, uint32_t lane, uint32_t page, std::vector<uint8_t>& content);

}  // namespace sim
