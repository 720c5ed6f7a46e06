// The optical module in a port: its two pages of 256 bytes, at the addresses 0xA0 and 0xA2.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/adapters/Store.h"

namespace sim {

// As the adapter hands it out; false when there is none. A scenario chooses "transceiver = sfp", "qsfp" or "none".
bool readTransceiver(const Port& port, uint32_t page, std::vector<uint8_t>& content);

}  // namespace sim
