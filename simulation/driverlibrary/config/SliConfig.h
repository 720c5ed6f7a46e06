// Mailbox command 0x9B. It contains a configuration command.
#pragma once

#include "simulation/driverlibrary/Handlers.h"

namespace sim {

inline constexpr uint8_t SLI_CONFIG = 0x9B;

// Returns subsystem << 8 | opcode of the configuration command. Returns -1 if the mailbox is too short.
int getConfigCommandCode(const Mailbox& mailbox);

// Writes the status into the header of the response. `additional` consists of the additional status (lower byte) and
// the second additional status (upper byte).
void putConfigCommandStatus(Mailbox& mailbox, uint8_t status, uint16_t additional);

}  // namespace sim
