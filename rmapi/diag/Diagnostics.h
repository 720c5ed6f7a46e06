// Diagnostic tests of adapters.
#pragma once

#include "RmTypes.h"

// 0 with the version of the tests that the port can run; 63: none, 190: unknown port.
RM_STATUS _IntDiagAvailable(HBA_NAME port, uint32_t* version);
