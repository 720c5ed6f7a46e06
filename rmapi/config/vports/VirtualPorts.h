// Functions that create, remove and list the virtual ports of a local port. Parameters and status codes are explained
// in RmVirtualPorts.h. The functions that create, remove or list virtual ports return RM_STATUS_ERROR_TARGET_MODE for a
// port in target mode.
#pragma once

#include "RmVirtualPorts.h"

// The functions of this group do not acquire the semaphore of the port.

// Creates a virtual port, and waits until it has logged in to the fabric. The longest time is one second more than the
// driver parameter "nodev-tmo", plus the time in which the adapter does not reply.
RM_STATUS VPCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);
RM_STATUS VPDelete(HBA_NAME port, HBA_NAME virtualPort);
// Returns RM_STATUS_ERROR_MORE_DATA if the list is too small. It then contains as many entries as fit. Returns
// RM_STATUS_ERROR_MEMORY if there is not enough memory for list->count entries.
RM_STATUS VPList(HBA_NAME port, RM_VPORT_LIST* list);
// If this function returns RM_STATUS_ERROR_MORE_DATA, list->count is larger than the number of targets, because it
// includes the addresses of the fabric's own services. The list does not contain these addresses.
RM_STATUS VPListTargets(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list);
RM_STATUS VPGetAttributes(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_ATTRIBUTES* attributes);
RM_STATUS VPReadyStatus(HBA_NAME port, uint32_t* readiness, int32_t* supported);

// ---- Generated names
//
// The WWNN of a virtual port is the factory WWNN of the adapter. The WWPN is the same name with a counter in its second
// byte. The adapter stores the counter.

// Returns the names for the next virtual port. Initialises the counter if it has never been written.
RM_STATUS VPAutoGenGetNext(HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn);
// Creates a virtual port with generated names, and increments the counter. Holds the semaphore of the port meanwhile.
RM_STATUS VPAutoGenCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);
RM_STATUS VPAutoGenRegionInitialize(int board);  // sets the counter to 1
void SwapWWN(HBA_NAME* name);                    // converts a name to the byte order of the adapter, or back

// ---- Checks at the beginning of the functions above

// Finds the board of a port. Returns
// - RM_STATUS_ERROR_NULL_BUFFER if hasRecords is false, which means that the caller passed a null pointer,
// - RM_STATUS_ERROR_INVALID_HANDLE if no local port has this WWPN,
// - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support virtual ports.
RM_STATUS findVportBoard(const HBA_NAME& port, bool hasRecords, int& board, const char* call = __builtin_FUNCTION());
// Like findVportBoard(), but first returns RM_STATUS_ERROR_TARGET_MODE for a port in target mode.
RM_STATUS findInitiatorBoard(const HBA_NAME& port, bool hasRecords, int& board,
                             const char* call = __builtin_FUNCTION());
