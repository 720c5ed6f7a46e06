// The qualified names (NQN) by which NVMe boot devices name their subsystem.
#pragma once

#include "RmTypes.h"

// 0 for up to 223 letters, digits and "-.:_", also for none; else 21. 4 without a text.
RM_API RM_STATUS CRM_ValidateNQN(const char* name);
