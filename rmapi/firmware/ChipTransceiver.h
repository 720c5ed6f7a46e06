// The transceiver of an adapter with a converged FCoE chip.
#pragma once

#include "RmTypes.h"

// Both pages of 256 bytes, in the module's own order.
RM_API RM_STATUS CRM_GetTamrelSfpData(int board, uint8_t* pageA0, uint8_t* pageA2);
