#pragma once

#include "RmTypes.h"

namespace agent {

// Returns true if an active mask hides the LUN from the operating system.
bool isLunMasked(HBA_NAME port, HBA_NAME target, uint64_t fcpLun);

}  // namespace agent
