// Mailbox command 0x9B, which contains an SLI configuration command.
#pragma once

#include "simulation/driverlibrary/Handlers.h"

namespace sim {

inline constexpr uint8_t SLI_CONFIG = 0x9B;

// Returns subsystem << 8 | opcode of the configuration command. Returns -1 if the mailbox is too short.
int configCommandOf(const Mailbox& mailbox);

// Writes the status into the header of the answer. The upper byte of additional is the second additional status.
void putConfigStatus(Mailbox& mailbox, uint8_t status, uint16_t additional);

}  // namespace sim
