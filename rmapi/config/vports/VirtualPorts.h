// Manages the virtual ports of a local port (see RmVirtualPorts.h). Most functions return RM_STATUS_ERROR_TARGET_MODE
// for a port in target mode.
#pragma once

#include <vector>

#include "RmVirtualPorts.h"

// ---- Virtual ports. These functions do not acquire the semaphore of the port.

// Creates a virtual port, and waits until it has logged in to the fabric. Normally, this takes at most one second more
// than the driver parameter "nodev-tmo".
RM_STATUS VPCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);
RM_STATUS VPDelete(HBA_NAME port, HBA_NAME virtualPort);
// Lists the virtual ports. If the list is too small, returns RM_STATUS_ERROR_MORE_DATA, and the list contains only the
// first virtual ports. Returns RM_STATUS_ERROR_MEMORY if there is not enough memory for list->count entries.
RM_STATUS VPList(HBA_NAME port, RM_VPORT_LIST* list);
// Lists the WWPNs of the virtual ports of all ports of this host. VPCreate() does not notice the virtual ports of other
// physical ports. Reads only sysfs, because an adapter can take minutes to reply.
std::vector<HBA_NAME> listWwpnsOfLocalVirtualPorts();
// Lists the targets that a virtual port has found. If the list is too small, list->count receives a sufficient
// capacity, which can be more than the number of targets.
RM_STATUS VPListTargets(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list);
RM_STATUS VPGetAttributes(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_ATTRIBUTES* attributes);
RM_STATUS VPReadyStatus(HBA_NAME port, uint32_t* readiness, int32_t* supported);

// ---- Generated names
//
// The WWNN is the factory WWNN of the adapter. The WWPN is the same name with a counter in its second byte.

// Returns the names for the next virtual port. If the adapter does not have the counter yet, writes its first value.
RM_STATUS VPAutoGenGetNext(HBA_NAME port, HBA_NAME* wwpn, HBA_NAME* wwnn);
// Creates a virtual port with generated names, and increments the counter. Acquires the semaphore of the port.
RM_STATUS VPAutoGenCreate(HBA_NAME port, RM_VPORT_ATTRIBUTES* attributes, const char* name);
RM_STATUS VPAutoGenRegionInitialize(int board);  // sets the counter to 1
void SwapWWN(HBA_NAME* name);                    // converts a name to the byte order of the adapter, or back

// ---- Checks, with which the functions above begin

// Checks the arguments of the calling function, and finds the board of its port. Pass false as `arePointersValid` if
// the function has received a null pointer. Returns RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if the port does not support
// virtual ports.
RM_STATUS checkPointersAndFindVportCapableBoard(const HBA_NAME& port, bool arePointersValid, int& board,
                                                const char* call = __builtin_FUNCTION());
// Like checkPointersAndFindVportCapableBoard(), but returns RM_STATUS_ERROR_TARGET_MODE for a port in target mode.
RM_STATUS checkPointersAndFindInitiatorBoard(const HBA_NAME& port, bool arePointersValid, int& board,
                                             const char* call = __builtin_FUNCTION());
