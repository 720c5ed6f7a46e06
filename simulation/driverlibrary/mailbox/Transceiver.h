// Simulates the transceivers (optical modules) of an adapter. A transceiver has two pages of 256 bytes, with the
// numbers 0xA0 and 0xA2.
#pragma once

#include <cstdint>
#include <vector>

#include "simulation/adapters/Store.h"

namespace sim {

// Reads a page of the transceiver of a lane, in the byte order of the adapter's firmware. Returns false if the lane has
// no transceiver, or if the page cannot be read.
//
// Settings of a port in the scenario:
//   transceiver = sfp | qsfp | none   kind of the transceivers; "transceiver.2" is for lane 2 only
//   transceiver.failing = A0 | A2     this page cannot be read
//   transceiver.garbled = A0 | A2     this page contains the byte 0xFF instead of blanks
bool readTransceiver(const Port& port, uint32_t lane, uint32_t page, std::vector<uint8_t>& content);

}  // namespace sim
