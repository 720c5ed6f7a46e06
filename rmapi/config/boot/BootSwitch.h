// Enables or disables the boot code of an adapter, and booting from the network.
#pragma once

#include "RmTypes.h"

// Enables the boot code of the port's adapter if bit 0 of `state` is set. Otherwise disables the boot code.
//
// Returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the adapter cannot boot a host;
// RM_STATUS_ERROR_NO_BOOT_BIOS if its flash contains no boot code;
// RM_STATUS_ERROR_READ_WAKEUP, RM_STATUS_ERROR_UPDATE_WAKEUP or RM_STATUS_ERROR_DISABLE_BOOT_BIOS if an SLI-3 adapter
// rejects the change.
RM_STATUS SetBootBiosState(HBA_NAME port, uint32_t state);
// Like SetBootBiosState(), for a caller that holds the port's semaphore.
RM_STATUS setBootBiosStateOfLockedPort(HBA_NAME port, uint32_t state);
// Makes the expansion ROM of an SLI-4 adapter visible, so that the host finds the boot code. Returns RM_STATUS_OK also
// if the adapter does not allow this. The caller must hold the port's semaphore.
RM_STATUS makeBootRomVisibleToHost(int board);
// Enables or disables booting from the network, which only converged adapters support. `method` is the protocol, for
// example "PXE". It can be null if `enable` is 0.
RM_STATUS SetNetbootParams(HBA_NAME port, uint32_t enable, const char* method);
