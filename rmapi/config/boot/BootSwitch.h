// Whether the host boots from a port.
#pragma once

#include "RmTypes.h"

// Lets the host boot from the port, or not (bit 0). 251: it cannot, 155: there is no boot image in its flash, 152 to
// 154: the adapter refused, 64: busy.
RM_STATUS SetBootBiosState(HBA_NAME port, uint32_t state);
RM_STATUS setBootBiosStateUnderSemaphore(HBA_NAME port, uint32_t state);  // the same for who holds the port's semaphore
// The host finds no boot code in an expansion ROM that an SLI-4 adapter hides from it. One that cannot be changed stays
// as it is, with 0. The caller holds the port's semaphore.
RM_STATUS showHiddenRom(int board);
RM_STATUS SetNetbootParams(HBA_NAME port, uint32_t enable, const char* method);  // 251: no converged function
