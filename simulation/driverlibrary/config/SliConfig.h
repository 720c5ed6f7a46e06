// Mailbox command 0x9B: the envelope of the SLI configuration commands.
#pragma once

#include "simulation/driverlibrary/Handlers.h"

namespace sim {

inline constexpr uint8_t SLI_CONFIG = 0x9B;

// subsystem << 8 | opcode of the command in the mailbox.
int configCommandOf(const Mailbox& mailbox);

// What the answer's header says; a second additional status stands in the upper byte.
void putConfigStatus(Mailbox& mailbox, uint8_t status, uint16_t additional);

}  // namespace sim
