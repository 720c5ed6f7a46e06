// Simulates the optical module (transceiver) of a port. It has two pages of 256 bytes, at the addresses 0xA0 and 0xA2.
#pragma once

#include <cstdint>
#include <vector>

#include "simulation/adapters/Store.h"

namespace sim {

// Reads a page, in the byte order of the adapter's firmware. Returns false if the lane has no module, or if the page
// cannot be read. Each lane of an adapter has its own module.
//
// Settings of a port in the scenario:
//   transceiver = sfp | qsfp | none   kind of the modules; "transceiver.2" sets the kind for lane 2 only
//   transceiver.failing = A0 | A2     this page cannot be read
//   transceiver.garbled = A0 | A2     the blanks in the texts of this page are replaced by 0xFF
bool readTransceiver(const Port& port, uint32_t lane, uint32_t page, std::vector<uint8_t>& content);

}  // namespace sim
